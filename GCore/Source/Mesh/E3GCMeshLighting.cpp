// The passes that light the vertices or the facets of a mesh on the processor, and add highlights.
// The geometry cache decides when each runs, and makes the arrays.

#include "common/Saturate.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCMaterial.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCVertexColor.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <cmath>

namespace
{

constexpr uint8_t ALLLIGHTS = 0xFF;

// Of a surface without lights, or without a material: that is black.
void SetUnlit(const MATERIAL3D* material, RColor* front, RColor* back)
{
    const POINT3D color = material ? material->litBase : POINT3D();
    for (int k = 0; k < 3; ++k)
        front->base[k] = front->shown[k] = Saturate<uint8_t>(color[k] * 255);
    if (back)
        *back = *front;
}

// Answers the lights that reach the point.
uint32_t Light(e3_COLLECTION* lights, const POINT3D& point, const POINT3D& normal,
               const MATERIAL3D* material, RColor* front, RColor* back)
{
    if (!lights || !material) {
        SetUnlit(material, front, back);
        return 0;
    }
    VERTEXCOLOR color{lights, &normal, &point, material, front, back};
    _CalcVertexColor(color);
    return color.lightMask;
}

// Normals may still lie as in the mesh, while the lights are in the world.
POINT3D Turned(const POINT3D& normal, const MATRIX3D* turn)
{
    return turn ? turn->VectorTransform(normal).Normalize() : normal;
}

const MATERIAL3D* FacetMaterial(const TOBJ3D& mesh, uint32_t triangle)
{
    return static_cast<MATERIAL3D*>(mesh.GetFaceMaterial(mesh.tris[triangle].face));
}

} // namespace

void TOBJ3D::CalcVertexesColors(POINT3D* working, const MATRIX3D* turn)
{
    e3_COLLECTION* const lights = scene ? scene->GetLights() : nullptr;
    e3Parallel(rvcount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i)
            rvcolors[i].lightMask =
                uint8_t(Light(lights, working[rverts[i].point], Turned(*rverts[i].normal, turn),
                              static_cast<MATERIAL3D*>(rvcolors[i].material), &rvcolors[i].color,
                              rvbackcolors ? &rvbackcolors[i] : nullptr));
    });
}

void TOBJ3D::CalcFacetColors(POINT3D* working, const MATRIX3D* turn)
{
    e3_COLLECTION* const lights = scene ? scene->GetLights() : nullptr;
    e3Parallel(tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i)
            Light(lights, GetTriMiddle(i, working), Turned(trinormals[i], turn),
                  FacetMaterial(*this, i), &facetcolors[i],
                  facetbackcolors ? &facetbackcolors[i] : nullptr);
    });
}

void TOBJ3D::CalcSpecular(e3_VIEWPORT* viewport, POINT3D* working, const MATRIX3D* turn)
{
    e3_COLLECTION* const lights = scene ? scene->GetLights() : nullptr;
    if (!viewport || !lights)
        return;
    const e3_VIEWDIRECTION view(viewport->lens);
    e3Parallel(rvcount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i) {
            RVertColor& color = rvcolors[i];
            const POINT3D& point = working[rverts[i].point];
            if (color.lightMask)
                e3AddHighlight(lights, color.lightMask, point, Turned(*rverts[i].normal, turn),
                               view.From(point), e3_LIGHTTHRESHOLD,
                               static_cast<MATERIAL3D*>(color.material), &color.color,
                               rvbackcolors ? &rvbackcolors[i] : nullptr);
        }
    });
}

void TOBJ3D::CalcSpecularFacets(e3_VIEWPORT* viewport, POINT3D* working, const MATRIX3D* turn)
{
    e3_COLLECTION* const lights = scene ? scene->GetLights() : nullptr;
    if (!viewport || !lights)
        return;
    const e3_VIEWDIRECTION view(viewport->lens);
    e3Parallel(tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i) {
            const POINT3D middle = GetTriMiddle(i, working);
            e3AddHighlight(lights, ALLLIGHTS, middle, Turned(trinormals[i], turn),
                           view.From(middle),
                           std::nextafter(e3_LIGHTTHRESHOLD, 0.f), // facets count from there on
                           FacetMaterial(*this, i), &facetcolors[i],
                           facetbackcolors ? &facetbackcolors[i] : nullptr);
        }
    });
}

// --- With the first light alone, which shines through the surface

void TOBJ3D::CalcVertexesColors2(POINT3D* working)
{
    e3_COLLECTION* const lights = scene ? scene->GetLights() : nullptr;
    for (uint32_t i = 0; lights && i < rvcount; ++i)
        if (const MATERIAL3D* const its = static_cast<MATERIAL3D*>(rvcolors[i].material)) {
            VERTEXCOLOR color{lights, rverts[i].normal, &working[rverts[i].point], its,
                              &rvcolors[i].color};
            _CalcVertexColor2(color);
        }
}

void TOBJ3D::CalcFacetColors2(POINT3D* working)
{
    e3_COLLECTION* const lights = scene ? scene->GetLights() : nullptr;
    for (uint32_t i = 0; lights && i < tricount; ++i)
        if (const MATERIAL3D* const its = FacetMaterial(*this, i)) {
            const POINT3D middle = GetTriMiddle(i, working);
            VERTEXCOLOR color{lights, &trinormals[i], &middle, its, &facetcolors[i]};
            _CalcVertexColor2(color);
        }
}
