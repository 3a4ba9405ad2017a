// The script class "Light": a node with a light. What belongs to the light reads as undefined while
// the node has none.
#pragma once

#include "Scripting/Modules/V4CWqNode3.h"

#include <array>

class LIGHT3D;
class V4CWqVector3;

class V4CWqLight final : public V4CWqNode3
{
public:
    static constexpr char mClassName[] = "Light";
    static V4CWqClass& Class();

    V4CWqLight(V4CTeruInstance* instance, e3_NODE* node);
    ~V4CWqLight() override;

    LIGHT3D* GetLight() const; // the node's present one, or null

protected:
    void AfterPut() override;

private:
    template<float LIGHT3D::*FIELD> static constexpr Access Number();
    template<float LIGHT3D::*FIELD> std::optional<float> GetNumber() const;
    template<float LIGHT3D::*FIELD> void SetNumber(Loose<double> value);
    std::optional<const char*> GetAttenuation() const;
    void SetAttenuation(Loose<QxCore::String> name);
    std::optional<const char*> GetType() const;
    void SetType(Loose<QxCore::String> name);
    template<class T> void Change(T LIGHT3D::*field, T value);
    void Repaint() const;
    QxCore::LiveObject* Color() const;
    template<int KIND> QxCore::LiveObject* Vector() const;

    mutable QxCore::InterfacePtr<V4CWqColor> color; // these are made when first read
    // direction and position, each in the world and in the node
    mutable std::array<QxCore::InterfacePtr<V4CWqVector3>, 4> vectors;
};
