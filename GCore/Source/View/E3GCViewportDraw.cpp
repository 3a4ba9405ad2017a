// What overlays and sprites draw in a view without building meshes.
#include "common/Saturate.h"
#include "Graph/E3GCNode.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCClip.h"
#include "View/E3GCDriver.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <iterator>
#include <numbers>

namespace
{

bool IsTranslucent(uint32_t color) { return color >> 24; }

uint32_t Face(uint32_t color)
{
    return IsTranslucent(color) ? DRIVER_FACE_TRANSLUCENT : DRIVER_FACE_OPAQUE;
}

uint32_t Shaded(uint32_t color, float shade)
{
    uint32_t shaded = 0;
    for (int shift = 0; shift < 24; shift += 8)
        shaded |= Saturate<uint8_t>((color >> shift & 0xFF) * shade) << shift;
    return shaded;
}

uint32_t Packed(const POINT3D& color)
{
    return Saturate<uint8_t>(color.x * 255) | Saturate<uint8_t>(color.y * 255) << 8 |
           Saturate<uint8_t>(color.z * 255) << 16;
}

POINT3D Parts(uint32_t color)
{
    return {(color & 0xFF) / 255.0f, (color >> 8 & 0xFF) / 255.0f, (color >> 16 & 0xFF) / 255.0f};
}

// Corners differ in one bit.
constexpr int BOXEDGES[12][2] = {{0, 1}, {1, 3}, {2, 3}, {2, 0}, {4, 5}, {5, 7},
                                 {6, 7}, {6, 4}, {0, 4}, {1, 5}, {2, 6}, {3, 7}};

struct BOXFACE {
    int corners[4];
    float shade;
};
constexpr BOXFACE BOXFACES[6] = {{{2, 3, 1, 0}, 1},    {{4, 5, 7, 6}, 1},    {{0, 1, 5, 4}, 0.7f},
                                 {{1, 3, 7, 5}, 0.7f}, {{3, 2, 6, 7}, 0.4f}, {{2, 0, 4, 6}, 0.4f}};

} // namespace

void e3_VIEWPORT::g_DrawLine(const POINT3D* points, int count, uint32_t color)
{
    for (int i = 1; i < count; ++i)
        PaintLine(&points[i - 1], &points[i], color);
}

void e3_VIEWPORT::g_DrawPoints(const POINT3D* points, const uint32_t* colors, int count)
{
    driver->DrawPoints(nullptr, points, colors, count);
}

void e3_VIEWPORT::g_DrawMarker(const POINT3D* point, uint32_t color)
{
    const POINT3D parts = Parts(color);
    PaintBall(point, &parts);
}

void e3_VIEWPORT::g_DrawTriangle(const POINT3D* a, const POINT3D* b, const POINT3D* c,
                                 uint32_t color)
{
    const POINT3D points[] = {*a, *b, *c};
    driver->DrawPolygon(points, nullptr, 3, color, Face(color));
}

void e3_VIEWPORT::PaintLine(const POINT3D* a, const POINT3D* b, uint32_t color)
{
    const POINT3D points[] = {*a, *b};
    driver->DrawLines(points, 2, color);
}

void e3_VIEWPORT::PaintFace(const POINT3D* const* points, int count, uint32_t color, uint32_t face)
{
    POINT3D corners[4];
    count = std::min<int>(count, std::size(corners));
    for (int i = 0; i < count; ++i)
        corners[i] = *points[i];
    driver->DrawPolygon(corners, nullptr, count, color, face);
}

void e3_VIEWPORT::PaintFace4(const POINT3D* points, int a, int b, int c, int d, uint32_t color,
                             float shade)
{
    constexpr uint32_t HALF = 0x80000000; // opacity
    const POINT3D* const corners[] = {&points[a], &points[b], &points[c], &points[d]};
    PaintFace(corners, 4, Shaded(color, shade) | (IsTranslucent(color) ? HALF : 0), Face(color));
}

void e3_VIEWPORT::PaintBOX(const MATRIX3D* matrix, const BOX3D& box, uint32_t color, uint32_t flags)
{
    if (box.IsEmpty())
        return;
    POINT3D corners[8];
    GetBoundPoints(&box.min, &box.max, corners);
    if (matrix)
        driver->SetModelMatrix(matrix);
    if (flags & e3_PAINTBOX_FACES) {
        const uint32_t faceColor =
            cameraNode->scene->colors[SCENE_COLOR_TRANSPARENTBOUNDS] | 0x01000000;
        for (const auto& [c, shade] : BOXFACES)
            PaintFace4(corners, c[0], c[1], c[2], c[3], faceColor, shade);
    }
    if (flags & e3_PAINTBOX_EDGES)
        for (const auto& [from, to] : BOXEDGES)
            PaintLine(&corners[from], &corners[to], color);
    if (matrix)
        driver->SetModelMatrix(nullptr);
}

void e3_VIEWPORT::DrawArrow(const POINT3D& tip, const POINT3D& direction, float length, float width,
                            const POINT3D& color)
{
    constexpr int SIDES = 7;
    constexpr float PIXELS = 30;
    const float size = TSCENE3D::CalcWidgetScaleFactor(this, tip, PIXELS);
    POINT3D along = direction;
    along.Normalize();
    const POINT3D across = Cross(along, {along.y, along.z, along.x});
    const POINT3D first = tip + along * (size * length / 2) + across * (size / 5 * width / 2);
    POINT3D rim[SIDES + 1];
    for (int k = 0; k <= SIDES; ++k) {
        const ANGLEAXISex turn(tip, along, 2 * std::numbers::pi_v<float> * (k % SIDES) / SIDES);
        RotatePoints3d(&turn, &first, &rim[k], 1);
    }
    for (int k = 0; k < SIDES; ++k)
        g_DrawTriangle(&tip, &rim[k], &rim[k + 1], Packed(color));
}

namespace
{

void Place(const MATRIX3D* matrix, const POINT3D* points, RVert* out, int count, int stride)
{
    for (int i = 0; i < count; ++i, out = NextRecord(out, stride)) {
        static_cast<POINT3D&>(*out) = matrix ? matrix->PointTransform(points[i]) : points[i];
        out->clip = 0;
    }
}

} // namespace

int e3_VIEWPORT::gpuLocalToCameraAndClip(const MATRIX3D* matrix, const POINT3D* points, RVert* out,
                                         int count, int stride)
{
    if (!gpuTransform)
        return lens->LocalToCameraAndClip(matrix, points, out, count, stride);
    Place(matrix, points, out, count, stride);
    return 0;
}

int e3_VIEWPORT::gpuWorldToCameraAndClip(const POINT3D* points, RVert* out, int count, int stride)
{
    return gpuLocalToCameraAndClip(nullptr, points, out, count, stride);
}

// --- Axis tripods, in units of an axis

namespace
{

constexpr float H = 0.0434783f; // half the height of a letter
constexpr uint32_t HIGHLIGHT = 0x0000FFFF, GRAY = 0x00C0C0C0;

struct LINE3D {
    int axis;
    POINT3D from, to;
};

constexpr POINT3D TIPS[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

constexpr LINE3D LETTERS[] = {
    {0, {1.1f, -H, 0}, {1.24f, H, 0}},  {0, {1.1f, H, 0}, {1.24f, -H, 0}},
    {2, {0, -H, 1.24f}, {0, H, 1.1f}},  {2, {0, -H, 1.1f}, {0, H, 1.1f}},
    {2, {0, H, 1.24f}, {0, -H, 1.24f}}, {1, {0, 1.1f, 0}, {0, 1.17f, 0}},
    {1, {0, 1.17f, 0}, {-H, 1.24f, 0}}, {1, {0, 1.17f, 0}, {H, 1.24f, 0}},
};

constexpr LINE3D ARROWHEADS[] = {
    {0, TIPS[0], {0.9f, -H, 0}}, {0, TIPS[0], {0.9f, H, 0}}, {2, TIPS[2], {0, -H, 0.9f}},
    {2, TIPS[2], {0, H, 0.9f}},  {1, TIPS[1], {H, 0.9f, 0}}, {1, TIPS[1], {-H, 0.9f, 0}},
};

// The bases of solid arrowheads.
constexpr POINT3D PYRAMIDS[3][4] = {
    {{0.7f, -0.05f, 0.05f}, {0.7f, 0.05f, 0.05f}, {0.7f, 0.05f, -0.05f}, {0.7f, -0.05f, -0.05f}},
    {{-0.05f, 0.7f, 0.05f}, {0.05f, 0.7f, 0.05f}, {0.05f, 0.7f, -0.05f}, {-0.05f, 0.7f, -0.05f}},
    {{-0.05f, 0.05f, 0.7f}, {0.05f, 0.05f, 0.7f}, {0.05f, -0.05f, 0.7f}, {-0.05f, -0.05f, 0.7f}},
};

// Corners of the cube at the origin to which the rays from each tip lead.
constexpr int RAYS[3][4] = {{1, 3, 5, 7}, {2, 3, 6, 7}, {4, 5, 6, 7}};

constexpr int PLANES[3][2] = {{0, 1}, {0, 2}, {1, 2}}; // by their axes

class TRIPOD
{
public:
    TRIPOD(e3_VIEWPORT& viewport, const MATRIX3D* matrix, float size, int flags)
        : viewport(viewport), flags(flags)
    {
        TSCENE3D::CreateAxisMatrix(matrix, size, place);
        const uint32_t* const table = viewport.cameraNode->scene->colors;
        for (int axis = 0; axis < 3; ++axis)
            colors[axis] = IsPlain(axis) ? table[SCENE_COLOR_XAXIS + axis] : HIGHLIGHT;
    }

    void Draw()
    {
        if (flags & e3_PAINTAXIS_BOX)
            DrawCube();
        else
            for (int axis = 0; axis < 3; ++axis)
                Line(POINT3D(), TIPS[axis], colors[axis]);
        for (const auto& [axis, from, to] : LETTERS)
            Line(from, to, colors[axis]);
        if (flags & e3_PAINTAXIS_SCALE)
            DrawScaleHandles();
        else if (flags & e3_PAINTAXIS_MOVE)
            DrawMoveHandles();
        else
            for (const auto& [axis, from, to] : ARROWHEADS)
                Line(from, to, colors[axis]);
        if (flags & e3_PAINTAXIS_BALL) {
            const POINT3D origin = At(POINT3D());
            viewport.PaintBall(&origin, nullptr);
        }
    }

private:
    bool IsPlain(int axis) const { return flags & e3_PAINTAXIS_X << axis; }
    POINT3D At(const POINT3D& point) const { return place.PointTransform(point); }

    void Line(const POINT3D& from, const POINT3D& to, uint32_t color)
    {
        const POINT3D a = At(from), b = At(to);
        viewport.PaintLine(&a, &b, color);
    }

    template<size_t count> void Fill(const POINT3D (&points)[count], uint32_t color, uint32_t face)
    {
        POINT3D placed[count];
        const POINT3D* corners[count];
        for (size_t i = 0; i < count; ++i) {
            placed[i] = At(points[i]);
            corners[i] = &placed[i];
        }
        viewport.PaintFace(corners, count, color, face);
    }

    void DrawCube()
    {
        constexpr POINT3D MIN(-0.05f, -0.05f, -0.05f), MAX(0.05f, 0.05f, 0.05f);
        POINT3D corners[8];
        GetBoundPoints(&MIN, &MAX, corners);
        for (const int axis : {2, 0, 1})
            for (const int corner : RAYS[axis])
                Line(TIPS[axis], corners[corner], colors[axis]);
        for (const auto& [from, to] : BOXEDGES)
            Line(corners[from], corners[to], GRAY);
    }

    // The bands lie between two axes, near their middles.
    void DrawScaleHandles()
    {
        for (int axis = 0; axis < 3; ++axis) {
            const POINT3D tip = At(TIPS[axis]), color = Parts(colors[axis]);
            viewport.PaintBall(&tip, &color);
        }
        for (const auto& [a, b] : {std::pair(0, 1), {2, 1}, {0, 2}})
            for (const float distance : {0.5f, 0.55f})
                Line(TIPS[a] * distance, TIPS[b] * distance,
                     IsPlain(a) || IsPlain(b) ? GRAY : HIGHLIGHT);
    }

    void DrawMoveHandles()
    {
        for (int axis = 0; axis < 3; ++axis)
            for (int i = 0; i < 4; ++i)
                Fill({TIPS[axis], PYRAMIDS[axis][i], PYRAMIDS[axis][(i + 1) % 4]}, colors[axis],
                     DRIVER_FACE_OPAQUE);
        for (const auto& [a, b] : PLANES) {
            const POINT3D onA = TIPS[a] * 0.4f, onB = TIPS[b] * 0.4f, outer = onA + onB;
            const bool isHighlit = !IsPlain(a) && !IsPlain(b);
            if (isHighlit)
                Fill({onA, outer, onB, POINT3D()}, 0x80000000 | HIGHLIGHT, DRIVER_FACE_TRANSLUCENT);
            Line(onA, outer, isHighlit ? HIGHLIGHT : GRAY);
            Line(onB, outer, isHighlit ? HIGHLIGHT : GRAY);
        }
    }

    e3_VIEWPORT& viewport;
    const int flags; // e3_PAINTAXIS
    MATRIX3D place;
    uint32_t colors[3];
};

} // namespace

void e3_VIEWPORT::PaintAxis(const MATRIX3D* matrix, float size, int flags)
{
    TRIPOD(*this, matrix, size, flags).Draw();
}

void TSCENE3D::CreateAxisMatrix(const MATRIX3D* matrix, float size, MATRIX3D& out)
{
    const MATRIX3D from = matrix ? *matrix : MATRIX3D();
    float scale[3];
    for (int axis = 0; axis < 3; ++axis) {
        const float length = from.VectorTransform(TIPS[axis]).Length();
        scale[axis] = size / (length == 0 ? 1 : length);
    }
    MATRIX3D stretch;
    stretch.SetScale({scale[0], scale[1], scale[2]});
    out.SetMul(stretch, from);
}
