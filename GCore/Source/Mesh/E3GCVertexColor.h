// Lighting on the processor, for drivers that don't light themselves: the colour of one point of a
// surface under all lights of the scene, and its highlight. The passes over vertices and facets are
// operations of the mesh (E3GCMeshLighting.cpp).
#pragma once

#include "Mesh/E3GCRenderVertex.h"

class e3_COLLECTION;
class e3_LENS;
class MATRIX3D;
struct MATERIALVALUES;

// Up to this cosine or factor a light counts as not reaching the surface.
constexpr float e3_LIGHTTHRESHOLD = 5.0f / 256;

struct VERTEXCOLOR {
    e3_COLLECTION* lights = nullptr; // LIGHTCACHE*, from TSCENE3D::GetLights; not null
    const POINT3D* normal = nullptr; // unit length, in the world like the point
    const POINT3D* point = nullptr;
    const MATERIALVALUES* material = nullptr;
    RColor* front = nullptr; // out, both triples
    RColor* back = nullptr;  // the same for the other side; null: not wanted
    uint32_t lightMask = 0;  // out: bit k for light k, the first eight only
};

void _CalcVertexColor(VERTEXCOLOR& color);

// Only the first light, as a point light that shines through the surface.
void _CalcVertexColor2(VERTEXCOLOR& color);

// Where the viewer is, seen from any point.
class e3_VIEWDIRECTION
{
public:
    explicit e3_VIEWDIRECTION(e3_LENS* lens);

    void ToObject(const MATRIX3D& world);     // for points in the space of an object
    POINT3D From(const POINT3D& point) const; // unit length

private:
    bool isOrtho;
    POINT3D eye;
    POINT3D toViewer; // of an orthographic lens
};

// The sum of the lights' highlights. Of the first eight lights, only those in the mask count.
POINT3D e3Highlight(const e3_COLLECTION* lights, uint8_t lightMask, const MATERIALVALUES* material,
                    const POINT3D& point, const POINT3D& normal, const POINT3D& toViewer);

// Adds the highlight to the colour of the side that the viewer sees: the front for cosines above
// the limit. Nothing happens without a material, or when only the missing back is seen.
void e3AddHighlight(const e3_COLLECTION* lights, uint8_t lightMask, const POINT3D& point,
                    const POINT3D& normal, const POINT3D& toViewer, float limit,
                    const MATERIALVALUES* material, RColor* front, RColor* back);

// Sets the shown colour to the base colour plus a highlight of 0 to 1.
void spec_LimitColor(const POINT3D& highlight, RColor* color);
