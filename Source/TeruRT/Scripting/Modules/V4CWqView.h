// The script classes "Canvas", the view that every event names, and "Background", what is behind
// the model in it.
#pragma once

#include "Scripting/Modules/V4CWqObject.h"

class V4CWqCamera;
class V4CWqColor;
class V4CWqImage;
class V4CWqScene;

class V4CWqBackground final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Background";
    static V4CWqClass& Class();

    explicit V4CWqBackground(V4CTeruInstance* instance);

protected:
    bool IsGone() const override;

private:
    V4CWqScene* GetScene() const; // what all is read from and written to
    QxCore::InterfacePtr<V4CWqColor> GetColor(Rest);
    QxCore::ErrorCode SetColor(Rest args);
    QxCore::InterfacePtr<V4CWqImage> GetImage() const;
    QxCore::ErrorCode SetImage(QxCore::Variant value);
};

class V4CWqView final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Canvas";
    static V4CWqClass& Class();

    explicit V4CWqView(V4CTeruInstance* instance);

private:
    Answer<QxCore::LiveObject*> GetCamera(std::optional<double> index);
    QxCore::ErrorCode SetCamera(V4CWqCamera* camera);

    const QxCore::InterfacePtr<V4CWqBackground> background;
};
