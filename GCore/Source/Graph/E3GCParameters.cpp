// What keys and people know of numbered parameters. The tables of the classes tell it for those
// that are plain members.
#include "Animation/E3GCSubd.h"
#include "Graph/E3GCBone.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCProperty.h"

namespace
{

constexpr struct {
    e3_TYPE owner;
    e3_PARAMETER (*find)(int id);
} CLASSES[] = {
    {e3_TYPE_NODE, e3_NODE::FindParameter},  {e3_TYPE_MATERIAL, MATERIAL3D::FindParameter},
    {e3_TYPE_LIGHT, LIGHT3D::FindParameter}, {e3_TYPE_CAMERA, CAMERA3D::FindParameter},
    {e3_TYPE_BONE, TBONE3D::FindParameter},
};

// These are worked out, or have another type than their member.
constexpr struct {
    e3_TYPE owner;
    e3_PARAMETER parameter;
} OTHERS[] = {
    {e3_TYPE_NODE, {e3_PARAM_VISIBLE, 0, e3_VALUE_INT}},
    {e3_TYPE_NODE, {e3_PARAM_WIRECOLOR, 0, e3_VALUE_POINT3D}},
    {e3_TYPE_NODE, {e3_PARAM_RENDERMODE, 0, e3_VALUE_INT}},
    {e3_TYPE_NODE, {e3_PARAM_ROLL, 701, e3_VALUE_FLOAT}},
    {e3_TYPE_NODE, {e3_PARAM_LOCALMATRIX, 720}},
    {e3_TYPE_MATERIAL, {e3_PARAM_TEXTUREALPHA, 0, e3_VALUE_INT}},
    {e3_TYPE_MATERIAL, {e3_PARAM_PHONG, 716, e3_VALUE_FLOAT}},
    {e3_TYPE_MATERIAL, {e3_PARAM_USE233, 0, e3_VALUE_INT}},
    {e3_TYPE_MATERIAL, {e3_PARAM_MAP0USCALE, 0, e3_VALUE_FLOAT}},
    {e3_TYPE_MATERIAL, {e3_PARAM_MAP0VSCALE, 0, e3_VALUE_FLOAT}},
    {e3_TYPE_MATERIAL, {e3_PARAM_MAP0UOFFSET, 0, e3_VALUE_FLOAT}},
    {e3_TYPE_MATERIAL, {e3_PARAM_MAP0VOFFSET, 0, e3_VALUE_FLOAT}},
    {e3_TYPE_CAMERA, {e3_PARAM_CAMERAPERSPECTIVE, 0, e3_VALUE_INT}},
    {e3_TYPE_ANY, {e3_PARAM_LODLEVEL, 721}},
    {e3_TYPE_ANY, {e3_PARAM_CALLERS1, 722}},
    {e3_TYPE_ANY, {e3_PARAM_CALLERS2, 723}},
    {e3_TYPE_MODIFIER, {e3_PARAM_SUBDLEVEL, 0, e3_VALUE_INT}},
};

} // namespace

e3_PARAMETER e3FindParameter(int id, e3_GENERIC* object)
{
    const auto isOf = [object](e3_TYPE owner) { return !object || object->IsTypeOf(owner); };
    if (isOf(e3_TYPE_MATERIAL) && id >= e3_PARAM_MAP && id <= e3_PARAM_MAPEND) {
        const int part = (id - e3_PARAM_MAP) % e3_PARAM_MAPSTEP;
        const bool isFloat = part >= MAPPARAM_USCALE && part <= MAPPARAM_AMOUNT;
        return {id, 0, isFloat ? e3_VALUE_FLOAT : e3_VALUE_ANY};
    }
    for (const auto& [owner, parameter] : OTHERS)
        if (parameter.id == id && isOf(owner))
            return parameter;
    for (const auto& [owner, find] : CLASSES)
        if (const e3_PARAMETER parameter = find(id); parameter.id && isOf(owner))
            return parameter;
    return 0;
}
