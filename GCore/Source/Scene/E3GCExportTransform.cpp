#include "Scene/E3GCExportTransform.h"

#include "Animation/E3GCSkin.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPalette.h"
#include "Graph/E3GCParam.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <tuple>

// --- Size and place

TTransform::TTransform(TSCENE3D* scene, const e3_GUID* settings, e3_CONTEXT* context) : scene(scene)
{
    if (!context || !context->GetValueI(settings, "tm\\enable", 0) || !scene->nodeList->count)
        return;
    const MATRIX3D matrix = GetMatrix(settings, context);
    if (matrix.IsIdentity(0))
        return;
    scene->SetParam(e3_PARAM_EXPORTMATRIX, reinterpret_cast<e3_WORD>(&matrix), e3_VALUE_MATRIX);
    Transform(matrix);
}

TTransform::~TTransform()
{
    Restore();
    if (scene->params)
        scene->params->DeleteValue(e3_PARAM_EXPORTMATRIX);
}

MATRIX3D TTransform::GetMatrix(const e3_GUID* settings, e3_CONTEXT* context) const
{
    enum : uint32_t { SCALE_NONE, SCALE_FIT };
    const auto point = [&](const char* x, const char* y, const char* z) {
        return POINT3D(context->GetValueF(settings, x, 0), context->GetValueF(settings, y, 0),
                       context->GetValueF(settings, z, 0));
    };
    MATRIX3D matrix;
    BOX3D box;
    if (!scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_ALL | e3_FILTER_HIDDEN) ||
        box.IsEmpty())
        return matrix;
    const POINT3D size = box.max - box.min;
    const float largest = std::max({size.x, size.y, size.z});
    if (!(largest > 0))
        return matrix;

    POINT3D scale(1, 1, 1);
    const uint32_t mode = context->GetValueI(settings, "tm\\ScaleMode", SCALE_NONE);
    if (mode == SCALE_FIT) {
        scale = point("tm\\FX", "tm\\FY", "tm\\FZ") / largest;
        if (context->GetValueI(settings, "tm\\PropScale", 1))
            scale.x = scale.y = scale.z = std::max({scale.x, scale.y, scale.z});
    } else if (mode != SCALE_NONE) {
        scale = point("tm\\SX", "tm\\SY", "tm\\SZ");
    }
    for (int axis = 0; axis < 3; ++axis)
        if (!scale[axis] || !std::isfinite(scale[axis])) // never set: nobody wants a flat model
            scale[axis] = 1;

    constexpr double RADIANS = std::numbers::pi / 180;
    POINT3D angles = point("tm\\RX", "tm\\RY", "tm\\RZ");
    for (int axis = 0; axis < 3; ++axis)
        angles[axis] = static_cast<float>(angles[axis] * RADIANS);
    if (context->GetValueI(settings, "tm\\CenterPos", 1))
        matrix.Offset(-(box.min + box.max) / 2);
    matrix.Scale(scale);
    matrix.Rotate(angles);
    matrix.Offset(point("tm\\X", "tm\\Y", "tm\\Z"));
    return matrix;
}

void TTransform::Transform(const MATRIX3D& matrix)
{
    for (e3_NODE* node = scene->firstChild; node; node = node->next) {
        MATRIX3D local;
        node->GetMatrix(&local, false);
        saved.emplace_back(e3Share(node), local);
    }
    for (e3_NODE* node : e3Each<e3_NODE>(scene->nodeList)) {
        if (node->restMatrix)
            boneRests.emplace_back(e3Share(node), *node->restMatrix);
        auto* const skin = dynamic_cast<e3_SKIN*>(node->object.get());
        MATRIX3D rest;
        if (skin && std::ranges::none_of(skinRests, [&](auto& each) { return each.first == skin; }))
            skinRests.emplace_back(e3Share(skin), (skin->GetSkinnedObjectRestMatrix(&rest), rest));
    }
    const auto move = [&](MATRIX3D from) {
        from.Transform(matrix);
        return from;
    };
    for (const auto& [node, local] : saved) {
        const MATRIX3D moved = move(local);
        node->SetMatrix(&moved, false);
    }
    for (const auto& [node, rest] : boneRests) {
        const MATRIX3D moved = move(rest);
        node->SetRestMatrix(&moved);
    }
    for (const auto& [skin, rest] : skinRests)
        skin->SetSkinnedObjectRestMatrix(move(rest));
    scene->InvalidateBoundingBox();
}

void TTransform::Restore()
{
    if (saved.empty())
        return;
    for (const auto& [node, local] : saved)
        node->SetMatrix(&local, false);
    for (const auto& [node, rest] : boneRests)
        node->SetRestMatrix(&rest);
    for (const auto& [skin, rest] : skinRests)
        skin->SetSkinnedObjectRestMatrix(rest);
    scene->InvalidateBoundingBox();
}

// --- The look of materials

namespace
{

struct COLORSETTING {
    POINT3D MATERIALVALUES::*value;
    const char* mode;
    const char* color;
    const char* scale;
};

constexpr COLORSETTING COLORSETTINGS[] = {
    {&MATERIAL3D::ambient, "mat\\ambient_mode", "mat\\ambient_color", "mat\\ambient_scale"},
    {&MATERIAL3D::diffuse, "mat\\diffuse_mode", "mat\\diffuse_color", "mat\\diffuse_scale"},
    {&MATERIAL3D::specular, "mat\\specular_mode", "mat\\specular_color", "mat\\specular_scale"},
    {&MATERIAL3D::emissive, "mat\\emissive_mode", "mat\\emissive_color", "mat\\emissive_scale"},
};

// Of a material or its copy.
template<class Look> auto Parts(Look& look)
{
    return std::tie(look.ambient, look.diffuse, look.specular, look.emissive, look.opacity,
                    look.phong, look.glossiness);
}

} // namespace

MATCOPY::MATCOPY(const MATERIAL3D* material) { Parts(*this) = Parts(*material); }

void MATCOPY::Restore(MATERIAL3D* material) const { Parts(*material) = Parts(*this); }

TMatTransform::TMatTransform(TSCENE3D* scene, const e3_GUID* settings, e3_CONTEXT* context)
{
    enum : uint32_t { COLOR_KEEP, COLOR_SET, COLOR_SCALE };
    if (!context || !context->GetValueI(settings, "mat\\enable", 0))
        return;
    const auto color = [&](const char* name) {
        return UnpackColor(context->GetValueI(settings, name, 0xFFFFFF));
    };
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(scene->materials)) {
        saved.emplace_back(e3Share(material), MATCOPY(material));
        for (const COLORSETTING& setting : COLORSETTINGS) {
            const uint32_t mode = context->GetValueI(settings, setting.mode, COLOR_KEEP);
            if (mode == COLOR_SET)
                material->*setting.value = color(setting.color);
            else if (mode == COLOR_SCALE)
                material->*setting.value *= context->GetValueF(settings, setting.scale, 0);
        }
        if (material->maps[MAP_DIFFUSE].picture && context->GetValueI(settings, "mat\\txt", 0))
            material->diffuse = color("mat\\txt_color");
        if (context->GetValueI(settings, "mat\\gloss_mode", 0)) {
            material->glossiness = context->GetValueF(settings, "mat\\gloss", 20) / 100;
            material->phong = static_cast<float>(GlossinessToPhong(material->glossiness));
        }
        if (material->opacity < 1 && context->GetValueI(settings, "mat\\opacity_mode", 0))
            material->opacity = context->GetValueF(settings, "mat\\opacity", 0.5f);
    }
}

TMatTransform::~TMatTransform()
{
    for (const auto& [material, copy] : saved)
        copy.Restore(material);
}
