// The soft shadow under the model: a square on the floor, textured with a picture into which all
// visible geometry is drawn as seen from straight above and then blurred. The picture is made anew
// before the next frame whenever it doesn't match the scene any more.
#pragma once

#include "E3Types.h"
#include "Math/E3GCMatrix3d.h"

#include <vector>

class e3_MESH;
class e3_NODE;
class e3_PICTURE;
class e3_SCENE;
class MATERIAL3D;
class TPicture;

struct e3_SHADOW {
    e3_NODE* node = nullptr;        // a child of the scene, which holds the reference
    MATERIAL3D* material = nullptr; // in the scene's list
    TPicture* picture = nullptr;    // one reference; 32 bits, square
    MATRIX3D projection;            // from the world to the picture's pixels
    uint32_t colorStamp = 0;        // the shadow colour that the picture was made with
    bool valid = false;             // the picture matches the scene
};

// Fills the silhouettes of triangles with opaque black: no shading, no depth. What is covered is
// kept as one bit a pixel until the end. A bit only ever goes on, so threads may share triangles.
class e3_ShadowRender
{
public:
    explicit e3_ShadowRender(e3_SHADOW* shadow);

    void SetMatrix(const MATRIX3D* matrix); // of the object whose points follow; null: the world
    void SetPoints(const POINT3D* points, int count); // must stay while they are drawn
    void RenderPoints();                              // a pixel for each
    void RenderTriangle(uint32_t i, uint32_t j, uint32_t k);
    void Finish(); // writes the covered pixels into the picture and leaves the others

private:
    struct PIXEL {
        int x, y;
    };
    struct EDGE;

    PIXEL Round(const POINT3D& p) const;
    int Outside(const PIXEL& p) const;
    int Clip(POINT3D* corners) const;
    void FillPolygon(const PIXEL* corners, int count);
    void FillSpan(int row, int begin, int end);

    uint32_t* bits; // row 0 first
    int stride;     // pixels
    int width;
    int height;
    const MATRIX3D* projection;
    MATRIX3D matrix; // object to pixels
    const POINT3D* points = nullptr;
    int pointCount = 0;
    std::vector<PIXEL> pixels; // where the points lie
    int rowWords;              // of covered
    std::vector<uint64_t> covered;
};

// Draws one node into the e3_ShadowRender that user points at: the callback of e3_NODE::EnumEx.
int ShadowEnumProc(e3_NODE* node, const MATRIX3D* object, const MATRIX3D* children, e3_WORD user);

int GetEdgeSize(e3_SCENE* scene); // of the picture: a power of two, 64 to 2048

// Blurs the alpha channel of a 32-bit picture and gives every pixel the colour 0x00RRGGBB.
void fastblur(e3_PICTURE* picture, int radius, uint32_t color);
