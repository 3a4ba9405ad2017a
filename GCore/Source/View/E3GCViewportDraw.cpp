// What overlays and sprites draw in a view without building meshes.
#include "common/Saturate.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPalette.h"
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
#include "View/E3GCWidget.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <numbers>
#include <span>

namespace
{

bool IsTranslucent(uint32_t color) { return color >> 24; }

uint32_t Face(uint32_t color)
{
    return IsTranslucent(color) ? DRIVER_FACE_TRANSLUCENT : DRIVER_FACE_OPAQUE;
}

// Scales the red, green and blue bytes one by one and leaves the top byte 0, so a caller that
// wants opacity adds it afterwards. 0x000000C8 at shade 0.4 gives 0x00000050, since 200 * 0.4 is
// 80.
uint32_t Shaded(uint32_t color, float shade)
{
    uint32_t shaded = 0;
    for (int shift = 0; shift < 24; shift += 8)
        shaded |= Saturate<uint8_t>((color >> shift & 0xFF) * shade) << shift;
    return shaded;
}

// Corners differ in one bit.
constexpr int BOXEDGES[12][2] = {{0, 1}, {1, 3}, {2, 3}, {2, 0}, {4, 5}, {5, 7},
                                 {6, 7}, {6, 4}, {0, 4}, {1, 5}, {2, 6}, {3, 7}};

struct BOXFACE {
    int corners[4];
    float shade;
};
// Neighbouring corners in a row differ in one bit, so a row runs round its face. The first two
// faces lie opposite each other and keep the full colour; of the other two opposite pairs, one
// face gets 0.7 and the other 0.4, which keeps adjoining sides apart.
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
    const POINT3D parts = UnpackColor(color);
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

// Gathers the scattered points into one array for the driver. Points beyond the fourth are
// dropped, and the caller must choose face to suit the top byte of color, since it isn't derived
// here.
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
    // Whatever opacity color had becomes one half: 0x01C8C8C8 at shade 0.4 is painted as
    // 0x80505050. Face looks at the original color because Shaded has cleared the top byte.
    PaintFace(corners, 4, Shaded(color, shade) | (IsTranslucent(color) ? HALF : 0), Face(color));
}

// The corners stay in the box's own space and the driver's model matrix moves them, so it is set
// before the first face or edge and taken off after the last; otherwise later painting would be
// moved too. color goes to the edges; the faces take theirs from the scene, so cameraNode must be
// in one.
void e3_VIEWPORT::PaintBOX(const MATRIX3D* matrix, const BOX3D& box, uint32_t color, uint32_t flags)
{
    if (box.IsEmpty())
        return;
    POINT3D corners[8];
    GetBoundPoints(&box.min, &box.max, corners);
    if (matrix)
        driver->SetModelMatrix(matrix);
    if (flags & e3_PAINTBOX_FACES) {
        // The 1 in the top byte merely marks the colour as translucent; PaintFace4 replaces it
        // with its own opacity.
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

// Paints an open cone of seven triangles: one rim point is placed behind the tip and turned about
// the shaft to get the others.
void e3_VIEWPORT::DrawArrow(const POINT3D& tip, const POINT3D& direction, float length, float width,
                            const POINT3D& color)
{
    constexpr int SIDES = 7;
    constexpr float PIXELS = 30;
    const float size = TSCENE3D::CalcWidgetScaleFactor(this, tip, PIXELS);
    POINT3D along = direction;
    along.Normalize();
    // Crossing the direction with its own components shifted round gives a perpendicular: (1, 0,
    // 0) against (0, 0, 1) gives (0, -1, 0). This fails when all three components are about equal,
    // as the two vectors then nearly coincide.
    POINT3D across = Cross(along, {along.y, along.z, along.x});
    if (across.Length() < 0.1f) // it points along a diagonal
        across = Cross(along, {1, 0, 0});
    across.Normalize();
    // With length and width 1 the rim lies half of size behind the tip, at a radius of a tenth of
    // size.
    const POINT3D first = tip + along * (size * length / 2) + across * (size / 5 * width / 2);
    POINT3D rim[SIDES + 1];
    for (int k = 0; k <= SIDES; ++k) {
        // k % SIDES gives the last rim point angle 0 like the first, so the cone closes without a
        // gap from rounding.
        const ANGLEAXISex turn(tip, along, 2 * std::numbers::pi_v<float> * (k % SIDES) / SIDES);
        RotatePoints3d(&turn, &first, &rim[k], 1);
    }
    for (int k = 0; k < SIDES; ++k)
        g_DrawTriangle(&tip, &rim[k], &rim[k + 1], PackColor(color));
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

// --- Axis tripods

namespace
{

constexpr float H = 0.0434783f; // half the height of a letter
constexpr float B = 0.05f;      // half the width of an arrowhead

} // namespace

// A row for each thing that is painted.
// clang-format off
const POINT3D axc::v[] = {
    {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1},
    {1.1f, -H, 0}, {1.24f, -H, 0}, {1.1f, H, 0}, {1.24f, H, 0}, // from 4: letter X
    {0, -H, 1.1f}, {0, -H, 1.24f}, {0, H, 1.1f}, {0, H, 1.24f}, // 8: Z
    {0, 1.1f, 0}, {0, 1.17f, 0}, {-H, 1.24f, 0}, {H, 1.24f, 0}, // 12: Y
    {0.9f, -H, 0}, {0.9f, H, 0}, {0, -H, 0.9f}, {0, H, 0.9f}, {H, 0.9f, 0}, {-H, 0.9f, 0}, // 16
    {0.5f, 0, 0}, {0.55f, 0, 0}, {0, 0.5f, 0}, {0, 0.55f, 0}, {0, 0, 0.5f}, {0, 0, 0.55f}, // 22
};
// The four base corners of an arrowhead run round its square and start at 4 + 4 * axis;
// DrawMoveHandles relies on both.
const POINT3D axc::v2[] = {
    {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1},
    {0.7f, -B, B}, {0.7f, B, B}, {0.7f, B, -B}, {0.7f, -B, -B}, // from 4: base of the X arrowhead
    {-B, 0.7f, B}, {B, 0.7f, B}, {B, 0.7f, -B}, {-B, 0.7f, -B}, // 8: Y
    {-B, B, 0.7f}, {B, B, 0.7f}, {B, -B, 0.7f}, {-B, -B, 0.7f}, // 12: Z
    {0.4f, 0, 0}, {0, 0.4f, 0}, {0, 0, 0.4f},                   // 16
    {0.4f, 0.4f, 0}, {0.4f, 0, 0.4f}, {0, 0.4f, 0.4f},          // 19
};
// clang-format on

const axc::LINE axc::AXES[] = {
    {e3_WIDGETPART_X, 0, 1}, {e3_WIDGETPART_Y, 0, 2}, {e3_WIDGETPART_Z, 0, 3}};
const axc::LINE axc::BANDS[] = {{e3_WIDGETPART_XY, 22, 24}, {e3_WIDGETPART_XY, 23, 25},
                                {e3_WIDGETPART_YZ, 26, 24}, {e3_WIDGETPART_YZ, 27, 25},
                                {e3_WIDGETPART_XZ, 22, 26}, {e3_WIDGETPART_XZ, 23, 27}};
// Rows go in pairs that end in the same outer corner, as 16 and 17 both lead to 19 at (0.4, 0.4,
// 0). DrawMoveHandles takes two at a time and needs this order.
const axc::LINE axc::PLANES[] = {{e3_WIDGETPART_XY, 16, 19}, {e3_WIDGETPART_XY, 17, 19},
                                 {e3_WIDGETPART_XZ, 16, 20}, {e3_WIDGETPART_XZ, 18, 20},
                                 {e3_WIDGETPART_YZ, 18, 21}, {e3_WIDGETPART_YZ, 17, 21}};

namespace
{

constexpr axc::LINE LETTERS[] = {{e3_WIDGETPART_X, 4, 7},   {e3_WIDGETPART_X, 6, 5},
                                 {e3_WIDGETPART_Z, 9, 10},  {e3_WIDGETPART_Z, 8, 10},
                                 {e3_WIDGETPART_Z, 11, 9},  {e3_WIDGETPART_Y, 12, 13},
                                 {e3_WIDGETPART_Y, 13, 14}, {e3_WIDGETPART_Y, 13, 15}};
constexpr axc::LINE ARROWHEADS[] = {{e3_WIDGETPART_X, 1, 16}, {e3_WIDGETPART_X, 1, 17},
                                    {e3_WIDGETPART_Z, 3, 18}, {e3_WIDGETPART_Z, 3, 19},
                                    {e3_WIDGETPART_Y, 2, 20}, {e3_WIDGETPART_Y, 2, 21}};

// Corners of the cube at the origin to which the rays from each tip lead.
constexpr int RAYS[3][4] = {{1, 3, 5, 7}, {2, 3, 6, 7}, {4, 5, 6, 7}};

// Paints one tripod for PaintAxis. The constructor carries table v into the world once, so points
// keeps v's indices and the line tables can be used on it directly.
class TRIPOD
{
public:
    TRIPOD(e3_VIEWPORT& viewport, const MATRIX3D* matrix, float size, int flags)
        : viewport(viewport), flags(flags)
    {
        TSCENE3D::CreateAxisMatrix(matrix, size, place);
        place.TransformPoints(axc::v, points, std::size(points));
    }

    void Draw()
    {
        if (flags & e3_PAINTAXIS_BOX)
            DrawCube();
        else
            DrawLines(axc::AXES);
        DrawLines(LETTERS);
        if (flags & e3_PAINTAXIS_SCALE)
            DrawScaleHandles();
        else if (flags & e3_PAINTAXIS_MOVE)
            DrawMoveHandles();
        else
            DrawLines(ARROWHEADS);
        if (flags & e3_PAINTAXIS_BALL)
            viewport.PaintBall(&points[0], nullptr);
    }

private:
    // What belongs to several axes is highlighted when all of them are.
    uint32_t GetColor(int part) const
    {
        // With flags 0x1, part XY (3) shares a bit and stays grey, while YZ (6) shares none and is
        // highlighted.
        if (!(flags & part))
            return WIDGET_HIGHLIGHT;
        const bool isAxis = std::has_single_bit(static_cast<unsigned>(part));
        // The bit's position is the offset in the colour table: Z is 4, so 2 past
        // SCENE_COLOR_XAXIS. The three axis colours must therefore stay in a row there.
        return isAxis ? viewport.cameraNode->scene
                            ->colors[SCENE_COLOR_XAXIS + std::countr_zero(unsigned(part))]
                      : GRAY;
    }

    void DrawLines(std::span<const axc::LINE> lines)
    {
        for (const auto& [part, from, to] : lines)
            viewport.PaintLine(&points[from], &points[to], GetColor(part));
    }

    void DrawCube()
    {
        constexpr POINT3D MIN(-0.05f, -0.05f, -0.05f), MAX(0.05f, 0.05f, 0.05f);
        POINT3D corners[8];
        GetBoundPoints(&MIN, &MAX, corners);
        place.TransformPoints(corners, std::size(corners));
        // RAYS[axis] names the corners whose number has the bit 1 << axis: 2, 3, 6 and 7 for Y.
        for (const int axis : {2, 0, 1})
            for (const int corner : RAYS[axis])
                viewport.PaintLine(&points[1 + axis], &corners[corner], GetColor(1 << axis));
        for (const auto& [from, to] : BOXEDGES)
            viewport.PaintLine(&corners[from], &corners[to], GRAY);
    }

    void DrawScaleHandles()
    {
        for (int axis = 0; axis < 3; ++axis) {
            const POINT3D color = UnpackColor(GetColor(1 << axis));
            viewport.PaintBall(&points[1 + axis], &color);
        }
        DrawLines(axc::BANDS);
    }

    void DrawMoveHandles()
    {
        POINT3D solid[std::size(axc::v2)];
        place.TransformPoints(axc::v2, solid, std::size(solid));
        for (int axis = 0; axis < 3; ++axis) {
            const POINT3D* const base = &solid[4 + 4 * axis];
            for (int i = 0; i < 4; ++i) {
                const POINT3D* const side[] = {&solid[1 + axis], &base[i], &base[(i + 1) % 4]};
                viewport.PaintFace(side, 3, GetColor(1 << axis), DRIVER_FACE_OPAQUE);
            }
        }
        for (size_t i = 0; i < std::size(axc::PLANES); i += 2) {
            const axc::LINE &first = axc::PLANES[i], &second = axc::PLANES[i + 1];
            const uint32_t color = GetColor(first.part);
            const POINT3D* const corners[] = {&solid[first.from], &solid[first.to],
                                              &solid[second.from], &solid[0]};
            // For a part with two axes GetColor gives grey or the highlight, so comparing the
            // colour tells whether both axes are active. Otherwise the handle gets just its two
            // outer edges.
            if (color == WIDGET_HIGHLIGHT)
                viewport.PaintFace(corners, 4, 0x80000000 | color, DRIVER_FACE_TRANSLUCENT);
            viewport.PaintLine(corners[0], corners[1], color);
            viewport.PaintLine(corners[2], corners[1], color);
        }
    }

    static constexpr uint32_t GRAY = 0x00C0C0C0;

    e3_VIEWPORT& viewport;
    const int flags; // e3_PAINTAXIS
    MATRIX3D place;
    POINT3D points[std::size(axc::v)]; // in the world
};

} // namespace

void e3_VIEWPORT::PaintAxis(const MATRIX3D* matrix, float size, int flags)
{
    TRIPOD(*this, matrix, size, flags).Draw();
}

// Makes the axes size long whatever scale matrix has, by measuring how long it makes each unit
// axis and dividing by that. If it stretches X by 4 and size is 2, the scale is 0.5 and the axis
// comes out as 0.5 * 4 = 2.
void TSCENE3D::CreateAxisMatrix(const MATRIX3D* matrix, float size, MATRIX3D& out)
{
    // A copy, so out may be the very matrix that was passed in.
    const MATRIX3D from = matrix ? *matrix : MATRIX3D();
    float scale[3];
    for (int axis = 0; axis < 3; ++axis) {
        const float length = from.VectorTransform(axc::v[1 + axis]).Length();
        // An axis that the matrix flattens to nothing is divided by 1 instead of 0; it stays flat,
        // but no infinity gets into the result.
        scale[axis] = size / (length == 0 ? 1 : length);
    }
    MATRIX3D stretch;
    stretch.SetScale({scale[0], scale[1], scale[2]});
    // The stretch has to act first, along the tripod's own axes; after a rotation it would distort
    // them.
    out.SetMul(stretch, from);
}
