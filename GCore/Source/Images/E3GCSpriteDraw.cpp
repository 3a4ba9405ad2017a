// How sprites are drawn and picked. Markup lies in the world, but its circles are round on the
// screen: points are projected, moved by pixels and turned back.
#include "common/Saturate.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Images/E3GCSprite.h"
#include "Math/E3GCBox.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <cmath>
#include <numbers>

namespace
{

// Unpacks 0x00BBGGRR with red in the lowest byte, so 0xD5FFFF becomes x = 1, y = 1 and z = 213 /
// 255, about 0.84. The top byte is ignored.
POINT3D ColorOf(uint32_t color)
{
    const auto part = [color](int shift) {
        return static_cast<float>(color >> shift & 0xFF) / 255;
    };
    return {part(0), part(8), part(16)};
}

// The inverse of ColorOf. Since just the low eight bits of a product are kept, the parts of the
// colour must lie between 0 and 1.
uint32_t WordOf(const POINT3D& color)
{
    const auto part = [](float value) { return Saturate<int>(value * 255) & 0xFFu; };
    return part(color.x) | part(color.y) << 8 | part(color.z) << 16;
}

} // namespace

bool ClipLineByCircle(e3_VIEWPORT* viewport, POINT3D* p, const POINT3D* q, float radius,
                      const POINT3D* center)
{
    // A given centre is taken as already projected. Without one, p itself is projected, so p has
    // to be a world point in either case.
    POINT3D from = center ? *center : *p;
    if (!center)
        viewport->lens->WorldToView(from);
    POINT3D towards = *q;
    viewport->lens->WorldToView(towards);
    // The depth is left out, because the radius counts pixels on the screen.
    const float distance = POINT3D(towards.x - from.x, towards.y - from.y, 0).Length();
    // This test comes before the one for zero, so with a positive radius two points that coincide
    // on the screen end here. With p at q, the piece between them has no length left.
    if (distance < radius) {
        *p = *q;
        return false;
    }
    // Reached when the radius is not positive either. It keeps the division below from dividing by
    // zero, and p stays where it was.
    if (distance == 0)
        return true;
    // Radius 10 and distance 40 give 0.25, so p lands a quarter of the way to q. The depth is
    // blended by the same share, which keeps p on the projected line before it is turned back.
    const float part = radius / distance;
    *p = from * (1 - part) + towards * part;
    viewport->lens->ViewToWorld(*p);
    return true;
}

void TSPRITE::g_DrawCircle(e3_VIEWPORT* viewport, POINT3D* a, const POINT3D* b, float radius,
                           const POINT3D& color)
{
    constexpr int SEGMENTS = 32;
    // A copy in screen coordinates. The point a stays in the world until the clipping at the end.
    POINT3D center = *a;
    viewport->lens->WorldToView(center);
    POINT3D points[SEGMENTS + 1];
    for (int i = 0; i < SEGMENTS; ++i) {
        // 32 steps of 11.25 degrees. The offset is added in pixels after projecting, which makes
        // the ring round on the screen from any direction of view.
        const double angle = static_cast<float>(i * 2 * std::numbers::pi / SEGMENTS);
        points[i] = center + POINT3D(static_cast<float>(std::cos(angle)),
                                     static_cast<float>(std::sin(angle)), 0) *
                                 radius;
        viewport->lens->ViewToWorld(points[i]);
    }
    // The first point is repeated to close the ring, hence 33 points for 32 segments.
    points[SEGMENTS] = points[0];
    viewport->g_DrawLine(points, SEGMENTS + 1, WordOf(color));
    // The centre goes along already projected. Without b there is no direction in which a could
    // leave the circle, so a stays at the centre.
    if (b && radius != 0)
        ClipLineByCircle(viewport, a, b, radius, &center);
}

bool TSPRITE::DrawSpriteLineMarker(e3_VIEWPORT* viewport, uint32_t marker, POINT3D* a, POINT3D* b,
                                   const POINT3D& color, const POINT3D& size)
{
    // The marker is a set of bits, and several shapes may be drawn for one end. Zero draws nothing
    // and moves nothing.
    if (!marker)
        return true;
    constexpr float CIRCLESIZE = 10; // pixels
    constexpr float STUBLENGTH = 0.1f;
    const float zoom = scene ? scene->exportScale : 1;
    const POINT3D scaled = size * zoom;
    // The circle comes first because it may move a to its rim. The shapes below then start at the
    // rim, not at the centre.
    if (marker & E3MLINE_CIRCLE)
        g_DrawCircle(viewport, a, b, CIRCLESIZE * scaled.x * zoom, color);
    if (marker & E3MLINE_STUB) {
        // The stub continues the line beyond a by a tenth of its length: a = (10, 0, 0) and b =
        // (0, 0, 0) give an end at (11, 0, 0).
        const POINT3D end = *a + (*a - *b) * STUBLENGTH;
        viewport->PaintLine(a, &end, WordOf(color));
    }
    if (marker & E3MLINE_BALL)
        viewport->g_DrawMarker(a, WordOf(color));
    // The two arrows differ in direction alone: this one gets the vector from a into the line, the
    // next one the vector away from it.
    if (marker & E3MLINE_ARROW)
        viewport->DrawArrow(*a, *b - *a, scaled.x, scaled.y, color);
    if (marker & E3MLINE_ARROWOUT)
        viewport->DrawArrow(*a, *a - *b, scaled.x, scaled.y, color);
    return true;
}

// The end markers sit on the straight line between the first and the last vertex. The line begins
// where the start marker left its first one, and in front of the handle it ends at the label's
// circle.
void TSPRITE::DrawLine(e3_VIEWPORT* viewport, const E3MLINE& line, const POINT3D& color,
                       const POINT3D& handle)
{
    const int count = line.CountVertices();
    const POINT3D* const first = count > 1 ? line.GetVertex(0) : nullptr;
    const POINT3D* const last = first ? line.GetVertex(count - 1) : nullptr;
    if (!first)
        return;
    POINT3D previous = *first;
    if (last) {
        POINT3D end = *last;
        // The start marker goes first, as it may move previous. The end marker is then aimed at
        // the moved point.
        DrawSpriteLineMarker(viewport, line.startMarker, &previous, &end, color, line.markerSize);
        DrawSpriteLineMarker(viewport, line.endMarker, &end, &previous, color, line.markerSize);
    }
    // A missing vertex ends the line: what comes before the gap is drawn, what comes after it is
    // not.
    for (int i = 1; i < count && line.GetVertex(i); ++i) {
        POINT3D next = *line.GetVertex(i);
        if (shapeStyle == e3_SHAPE_CIRCLE && next == handle)
            ClipLineByCircle(viewport, &next, &previous, LabelRadius(), nullptr);
        viewport->PaintLine(&previous, &next, WordOf(color));
        previous = next;
    }
}

bool TSPRITE::Render(e3_VIEWPORT* viewport, e3_NODE* node, e3_CONTEXT*)
{
    DRIVER3D* const driver = viewport->driver;
    if (!driver || !viewport->lens)
        return true;
    // Must precede all drawing: the places of the points and the label's corners hold for one
    // viewport and are written here.
    Update(viewport);
    // Depth testing is switched off for points, lines and label together and on again at the end.
    // A return added in between would leave it off for whatever is drawn next.
    const bool isOnTop = spriteFlags & e3_SPRITE_ONTOP;
    if (isOnTop)
        driver->SetParam(DRIVER_STATE_DEPTHTEST, 0, e3_VALUE_BOOL);

    // A selected sprite shows all its points, except the handles.
    const bool isSelected = node && node->flags & e3_FLAG_SELECTED;
    const POINT3D selection =
        isSelected && scene ? ColorOf(scene->colors[SCENE_COLOR_SELECTION]) : POINT3D();
    // A point with pointMode 1 is drawn in any case, even when it is a handle. The selection adds
    // the others.
    for (const E3MPOINT* const point : Points())
        if (point->pointMode == 1 || (isSelected && !(point->pointFlags & E3MPOINT_HANDLE)))
            viewport->g_DrawMarker(&point->worldPos, WordOf(isSelected ? selection : point->color));

    const POINT3D handle = GetHandlePlace();
    for (const E3MLINE* const line : Lines()) {
        // The driver gets the address of the float, not its value. Zero means that the line sets
        // no width and nothing has to be reset after it.
        if (line->lineWidth != 0)
            driver->SetParam(DRIVER_STATE_LINEWIDTH, reinterpret_cast<e3_WORD>(&line->lineWidth),
                             e3_VALUE_FLOAT);
        DrawLine(viewport, *line, isSelected ? selection : line->lineColor, handle);
        if (line->lineWidth != 0)
            driver->SetParam(DRIVER_STATE_LINEWIDTH, 0, e3_VALUE_INT);
    }
    if (labelPlaced && material)
        driver->DrawSprite(this);
    if (isOnTop)
        driver->SetParam(DRIVER_STATE_DEPTHTEST, 1, e3_VALUE_BOOL);
    return true;
}

// --- Picking

// The left and the top edge belong to the label, the others don't.
bool TSPRITE::IsInLabel(float x, float y) const
{
    bool isInside = false;
    // Counts the edges to the right of the point; an odd count means inside. For a label from (10,
    // 10) to (50, 30), the point (20, 15) has just the edge at x = 50 to its right, while (5, 15)
    // has two and lies outside.
    for (int i = 0, j = 3; i < 4; j = i++) {
        const POINT3D &a = labelScreenQuad[i], &b = labelScreenQuad[j];
        // The half-open ranges count a corner shared by two edges once. A horizontal edge passes
        // neither range, so b.y - a.y below is not zero.
        if ((a.y <= y && y < b.y) || (b.y <= y && y < a.y))
            isInside ^= x < a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y);
    }
    return isInside;
}

// The first part that is hit counts, even when a later one is nearer.
bool TSPRITE::HitTest(e3_HITTEST* hit, const MATRIX3D*)
{
    if (!(hit->flags & e3_HIT_SPRITES) || !scene || !scene->_IsShowSprites(hit->viewport))
        return false;
    Update(hit->viewport);
    const auto take = [hit](e3_HITKIND kind, size_t index) {
        hit->hit.kind = kind;
        hit->hit.index = static_cast<int>(index);
        return true;
    };
    // The depth of the first corner stands for the whole label.
    const double labelDepth = labelScreenQuad[0].z;
    // The label is tried before points and lines and wins when it is nearer than what the record
    // already holds. Its depth then becomes the one that later candidates must beat.
    if (labelPlaced && hit->hit.depth > labelDepth && IsInLabel(hit->x, hit->y)) {
        hit->hit.kind = e3_HITKIND_SPRITELABEL;
        hit->hit.depth = labelDepth;
        return true;
    }
    e3_LENS* const lens = hit->viewport ? hit->viewport->lens.get() : nullptr;
    if (hit->flags & e3_HIT_LABELONLY || !lens)
        return false;

    const auto allPoints = Points();
    for (size_t i = 0; i < allPoints.size(); ++i)
        if (lens->HitPoint(nullptr, &allPoints[i]->worldPos, hit))
            return take(e3_HITKIND_SPRITEPOINT, i);
    const auto allLines = Lines();
    for (size_t i = 0; i < allLines.size(); ++i)
        for (int k = 1; k < allLines[i]->CountVertices(); ++k) {
            const POINT3D* const a = allLines[i]->GetVertex(k - 1);
            const POINT3D* const b = allLines[i]->GetVertex(k);
            // The answer names the line, not the segment. A segment with a missing end is skipped
            // and the search goes on, whereas drawing stops there.
            if (a && b && lens->HitLine(nullptr, a, b, hit))
                return take(e3_HITKIND_SPRITELINE, i);
        }
    return false;
}

bool TSPRITE::GetLinesBBox(BOX3D& box)
{
    const auto all = Points();
    // Without points the caller's box stays untouched; otherwise its old content is dropped.
    if (all.empty())
        return false;
    box = BOX3D();
    for (const E3MPOINT* const point : all)
        box += point->worldPos;
    return true;
}
