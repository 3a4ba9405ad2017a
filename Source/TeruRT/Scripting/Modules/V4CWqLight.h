// The script class "Light": a node with a light.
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

private:
    mutable QxCore::InterfacePtr<V4CWqColor> color; // these are made when first read
    // direction and position, each in the world and in the node
    mutable std::array<QxCore::InterfacePtr<V4CWqVector3>, 4> vectors;
};
