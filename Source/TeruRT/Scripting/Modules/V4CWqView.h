// The script classes "Canvas", the view that every event names, and "Background", what is behind
// the model in it.
#pragma once

#include "Scripting/Modules/V4CWqObject.h"

class V4CWqBackground final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Background";
    static V4CWqClass& Class();

    explicit V4CWqBackground(V4CTeruInstance* instance);
};

class V4CWqView final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Canvas";
    static V4CWqClass& Class();

    explicit V4CWqView(V4CTeruInstance* instance);
    V4CWqBackground* GetBackground() const { return background.get(); }

private:
    const QxCore::InterfacePtr<V4CWqBackground> background;
};
