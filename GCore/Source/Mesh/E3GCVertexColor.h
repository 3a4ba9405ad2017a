// Lighting on the processor, for drivers that don't light themselves: the colour of one point of a
// surface under all lights of the scene. The passes over vertices and facets are operations of the
// mesh.
#pragma once

#include "Mesh/E3GCRenderVertex.h"

class e3_COLLECTION;
class MATERIAL3D;

// Up to this cosine or factor a light counts as not reaching the surface.
constexpr float e3_LIGHTTHRESHOLD = 5.0f / 256;

struct VERTEXCOLOR {
    e3_COLLECTION* lights = nullptr; // LIGHTCACHE*, from TSCENE3D::GetLights; not null
    const POINT3D* normal = nullptr; // unit length, in the world like the point
    const POINT3D* point = nullptr;
    const MATERIAL3D* material = nullptr;
    RColor* front = nullptr; // out, both triples
    RColor* back = nullptr;  // the same for the other side; null: not wanted
    uint32_t lightMask = 0;  // out: bit k for light k, the first eight only
};

void _CalcVertexColor(VERTEXCOLOR& color);

// Only the first light, as a point light that shines through the surface.
void _CalcVertexColor2(VERTEXCOLOR& color);

// Sets the shown colour to the base colour plus a highlight of 0 to 1.
void spec_LimitColor(const POINT3D& highlight, RColor* color);
