// The script class "Texture": one map of a material.
#pragma once

#include "Graph/E3GCMaterial.h"
#include "Scripting/Modules/V4CWqObject.h"

class V4CWqTexture final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Texture";
    static V4CWqClass& Class();

    V4CWqTexture(V4CTeruInstance* instance, e3_MATERIAL* material, int slot);

protected:
    bool IsGone() const override { return !material.get() || V4CWqObject::IsGone(); }

private:
    const e3_LINK<e3_MATERIAL> material;
    const int slot; // of the material's maps
};
