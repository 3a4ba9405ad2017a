// How a skin is shown: the weights of its vertices as colours, and its bones as properties.
#include "Animation/E3GCSkin.h"
#include "common/Saturate.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCXmlNode.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPropertyInfo.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCViewport.h"

#include <string>

// --- Colours

const uint32_t* e3_SKIN::GetWeightColors(e3_NODE* bone)
{
    if (weightColors.empty() || weightColorsBone != bone)
        UpdateWeightColors(bone);
    return weightColors.empty() ? nullptr : weightColors.data();
}

// For one bone white at weight 1 and no colour without weight; for all of them a mixture of their
// wire colours.
void e3_SKIN::UpdateWeightColors(e3_NODE* bone)
{
    if (!isUsable)
        return;
    const std::vector<int> places = FindPlaces();
    std::vector<POINT3D> colors(named.size(), {1, 1, 1});
    for (size_t i = 0; i < named.size(); ++i) {
        if (bone)
            colors[i] = named[i].node == bone ? POINT3D(1, 1, 1) : POINT3D();
        else if (places[i] >= 0)
            colors[i] = e3GetPoint(named[i].node, e3_PARAM_WIRECOLOR, colors[i]);
    }

    weightColorsBone = bone;
    weightColors.assign(vertexCount, 0);
    for (uint32_t vertex = 0; vertex < vertexCount; ++vertex) {
        POINT3D color;
        for (const INFLUENCE& influence : Row(vertex))
            color += colors[influence.bone] * influence.weight;
        if (bone && !(color.x > 0))
            continue;
        color.Limit(0, 1);
        const auto part = [](float value) { return Saturate<uint32_t>(value * 255); };
        weightColors[vertex] =
            0xFF000000 | part(color.x) | part(color.y) << 8 | part(color.z) << 16;
    }
}

// --- Drawing

E3RESULT e3_SKIN::Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                         RENDER_SPEC& spec, e3_CONTEXT* context)
{
    const E3RESULT result = e3_MODIFIER::Render(viewport, node, matrix, spec, context);
    if (result < 1 || !scene || !(scene->render->drawOptions & RENDER_DRAW_SKINWEIGHTS) ||
        !scene->selection->count)
        return result;
    if (node->flags & e3_FLAG_SELECTED) {
        DrawWeights(viewport, matrix, nullptr);
        return result;
    }
    for (e3_NODE* bone : e3Each<e3_NODE>(bones))
        if (bone->flags & e3_FLAG_SELECTED)
            DrawWeights(viewport, matrix, bone);
    return result;
}

void e3_SKIN::DrawWeights(e3_VIEWPORT* viewport, const MATRIX3D* matrix, e3_NODE* bone)
{
    const uint32_t* const colors = GetWeightColors(bone);
    if (!colors || !evaluatedMesh || evaluatedMesh->pointcount != weightColors.size())
        return;
    viewport->driver->SetModelMatrix(matrix);
    viewport->driver->DrawPoints(evaluatedMesh, nullptr, colors,
                                 static_cast<int>(weightColors.size()));
    viewport->driver->SetModelMatrix(nullptr);
}

// --- Description

E3RESULT e3_SKIN::QueryInfo(e3_XMLNODE* node, uint32_t)
{
    e3_XMLNODE* const category = AddCategory(AddProperties(node), L"Bones");
    std::vector<int> uses(GetNumberOfWidgets());
    const std::vector<int> places = FindPlaces();
    for (const INFLUENCE& influence : influences)
        if (const int place = places[influence.bone]; place >= 0)
            ++uses[place];
    for (size_t i = 0; i < uses.size(); ++i) {
        char name[128] = "";
        GetWidget(static_cast<int>(i))->GetDisplayNameA(name, sizeof name);
        e3_XMLNODE* const property = category->AddChild("Property");
        property->SetAttribute("name", name);
        property->SetAttribute("default", std::to_string(uses[i]).c_str());
    }
    return 1;
}
