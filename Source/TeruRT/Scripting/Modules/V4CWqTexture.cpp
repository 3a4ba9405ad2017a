#include "Scripting/Modules/V4CWqTexture.h"

#include "Images/E3GCPicture.h"
#include "Scripting/Modules/V4CWqImage.h"

using namespace QxCore;

template<MATERIAL_MAPPARAM ITEM> constexpr Access V4CWqTexture::Number()
{
    return ReadsAndWrites<&V4CWqTexture::GetNumber<ITEM>, &V4CWqTexture::SetNumber<ITEM>>(REPAINTS);
}

template<MATERIAL_MAPFLAG FLAG> constexpr Access V4CWqTexture::Flag()
{
    return ReadsAndWrites<&V4CWqTexture::GetFlag<FLAG>, &V4CWqTexture::SetFlag<FLAG>>(REPAINTS);
}

V4CWqClass& V4CWqTexture::Class()
{
    static constexpr Member ROWS[] = {
        {"getImage", 0, "Image, undefined", Calls<&V4CWqTexture::GetImage>()},
        {"setImage", 1, "undefined, Image", Calls<&V4CWqTexture::SetImage>(REPAINTS)},
        {"angle", 2, "number", Number<MAPPARAM_ANGLE>()},
        {"clampU", 3, "boolean", Flag<MAPFLAG_CLAMPU>()},
        {"clampV", 4, "boolean", Flag<MAPFLAG_CLAMPV>()},
        {"amount", 7, "number", Number<MAPPARAM_AMOUNT>()},
        {"image", 5, "Image",
         ReadsAndWrites<&V4CWqTexture::GetImage, &V4CWqTexture::SetImage>(REPAINTS)},
        {"modulate", 6, "boolean", Flag<MAPFLAG_MODULATE>()},
        {"uOffset", 8, "number", Number<MAPPARAM_UOFFSET>()},
        {"uScale", 9, "number", Number<MAPPARAM_USCALE>()},
        {"use3DSStyleMapping", 10, "boolean", Flag<MAPFLAG_CENTERED>()},
        {"vOffset", 11, "number", Number<MAPPARAM_VOFFSET>()},
        {"vScale", 12, "number", Number<MAPPARAM_VSCALE>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqTexture::V4CWqTexture(V4CTeruInstance* instance, e3_MATERIAL* material, int slot)
    : V4CWqObject(Class(), instance), material(material), slot(slot)
{
}

template<MATERIAL_MAPPARAM ITEM> float V4CWqTexture::GetNumber() const
{
    return e3GetFloat(material, e3MapParam(slot, ITEM));
}

template<MATERIAL_MAPPARAM ITEM> void V4CWqTexture::SetNumber(double value)
{
    e3SetFloat(material, e3MapParam(slot, ITEM), static_cast<float>(value));
}

template<MATERIAL_MAPFLAG FLAG> bool V4CWqTexture::GetFlag() const
{
    return material->GetParam(e3MapParam(slot, MAPPARAM_FLAGS), 0, e3_VALUE_INT) & FLAG;
}

template<MATERIAL_MAPFLAG FLAG> void V4CWqTexture::SetFlag(bool on)
{
    const int id = e3MapParam(slot, MAPPARAM_FLAGS);
    const e3_WORD flags = material->GetParam(id, 0, e3_VALUE_INT);
    material->SetParam(id, on ? flags | FLAG : flags & ~e3_WORD{FLAG}, e3_VALUE_INT);
}

Answer<InterfacePtr<V4CWqImage>> V4CWqTexture::GetImage() const
{
    e3_PICTURE* const picture = material->GetPicture(slot);
    if (!picture)
        return ERR_GENERAL;
    return V4CNew<V4CWqImage>(GetInstance(), picture);
}

ErrorCode V4CWqTexture::SetImage(Variant image)
{
    const int id = e3MapParam(slot, MAPPARAM_PICTURE);
    if (!image.getLiveObject()) {
        material->SetParam(e3MapParam(slot, MAPPARAM_FILEW), 0, e3_VALUE_STRINGW);
        material->SetParam(id, 0, e3_VALUE_INT); // one that didn't come from the file
        return OK;
    }
    V4CWqImage* source;
    if (!Read(image, source))
        return ERR_BADARGUMENTLIST;
    if (!source->GetPicture())
        return ERR_INVALIDOBJECT;
    const auto picture = reinterpret_cast<e3_WORD>(source->GetPicture());
    return material->SetParam(id, picture, e3_VALUE_INT) ? OK : ERR_GENERAL;
}
