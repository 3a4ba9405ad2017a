// The script class "Texture": one map of a material.
#pragma once

#include "Graph/E3GCMaterial.h"
#include "Scripting/Modules/V4CWqObject.h"

class V4CWqImage;

class V4CWqTexture final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Texture";
    static V4CWqClass& Class();

    V4CWqTexture(V4CTeruInstance* instance, e3_MATERIAL* material, int slot);

protected:
    bool IsGone() const override { return !material.get() || V4CWqObject::IsGone(); }

private:
    template<MATERIAL_MAPPARAM ITEM> static constexpr Access Number();
    template<MATERIAL_MAPFLAG FLAG> static constexpr Access Flag();
    template<MATERIAL_MAPPARAM ITEM> float GetNumber() const;
    template<MATERIAL_MAPPARAM ITEM> void SetNumber(double value);
    template<MATERIAL_MAPFLAG FLAG> bool GetFlag() const;
    template<MATERIAL_MAPFLAG FLAG> void SetFlag(bool on);
    Answer<QxCore::InterfacePtr<V4CWqImage>> GetImage() const; // a new object each time
    QxCore::ErrorCode SetImage(QxCore::Variant image);         // what is no object removes it

    const e3_LINK<e3_MATERIAL> material;
    const int slot; // of the material's maps
};
