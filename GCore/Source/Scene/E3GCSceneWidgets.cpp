// The widgets of the selected nodes: which nodes get one, where it stands, and how it is painted
// and hit.
#include "common/Saturate.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCNode.h"
#include "Images/E3GCSprite.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"
#include "View/E3GCWidget.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <span>
#include <utility>

namespace
{

constexpr float PI = std::numbers::pi_v<float>;

POINT3D GetNodeOrg(e3_NODE* node)
{
    MATRIX3D world;
    node->GetWorldMatrix(&world, 0);
    return world.PointTransform(POINT3D());
}

// A node moves with its selected ancestor and has no widget of its own.
bool HasSelectedAncestor(const e3_NODE* node)
{
    for (node = node->parent; node && node->parent; node = node->parent)
        if (node->flags & e3_FLAG_SELECTED)
            return true;
    return false;
}

// --- Rings

constexpr int RINGPOINTS = 64;

// The point of the ring about an axis at that angle.
POINT3D OnRing(const MATRIX3D& place, int axis, float angle, float radius)
{
    const float s = std::sin(angle), k = std::cos(angle);
    const POINT3D directions[] = {{0, -s, k}, {s, 0, k}, {k, s, 0}};
    POINT3D direction = place.VectorTransform(directions[axis]);
    if (const float length = direction.Length(); length != 0)
        direction /= length;
    return place.PointTransform(POINT3D()) + direction * radius;
}

float AngleOf(int ringPoint) { return 2 * PI * ringPoint / RINGPOINTS; }

struct RINGS {
    RINGS(const MATRIX3D& place, float radius)
    {
        for (int axis = 0; axis < 3; ++axis)
            for (int i = 0; i <= RINGPOINTS; ++i)
                points[axis][i] = OnRing(place, axis, AngleOf(i % RINGPOINTS), radius);
    }
    POINT3D points[3][RINGPOINTS + 1]; // closed
};

// Where a ring passes behind its centre, it can't be hit.
bool IsBehind(const POINT3D& point, const POINT3D& center, const POINT3D& eye)
{
    return !((point - eye).Length() <= (center - eye).Length());
}

// --- Painting

class PAINTER
{
public:
    PAINTER(e3_VIEWPORT& viewport, const WIDGETSTATE& state, const MATRIX3D& place)
        : viewport(viewport), state(state), place(place), center(place.PointTransform(POINT3D())),
          size(TSCENE3D::CalcWidgetScaleFactor(&viewport, center, WIDGET_SIZE))
    {
    }

    void Draw()
    {
        const int plain = ~state.highlight & e3_PAINTAXIS_PLAIN;
        switch (state.mode) {
        case WIDGET_MODE_MOVE:
            return viewport.PaintAxis(&place, size, plain | e3_PAINTAXIS_MOVE);
        case WIDGET_MODE_MOVEBALL:
            return viewport.PaintAxis(&place, size, plain | e3_PAINTAXIS_MOVE | e3_PAINTAXIS_BALL);
        case WIDGET_MODE_SCALE:
            return viewport.PaintAxis(&place, size, plain | e3_PAINTAXIS_SCALE);
        case WIDGET_MODE_ROTATE:
            viewport.PaintAxis(&place, size / 1.5f, plain);
            return DrawRings();
        case WIDGET_MODE_ROTATEBALL:
            viewport.PaintAxis(&place, size / 1.5f, plain | e3_PAINTAXIS_BALL);
            return DrawRings();
        case WIDGET_MODE_NONE:
            return;
        }
    }

private:
    static constexpr uint32_t GRAY = 0x007F7F7F;

    uint32_t AxisColor(int axis) const
    {
        return viewport.cameraNode->scene->colors[SCENE_COLOR_XAXIS + axis];
    }

    void DrawRings()
    {
        const RINGS rings(place, size);
        if (state.sweep != 0 && state.highlight & e3_PAINTAXIS_PLAIN)
            DrawPie(std::countr_zero(state.highlight));
        for (int axis = 0; axis < 3; ++axis)
            DrawCircle(rings.points[axis],
                       state.highlight & 1 << axis ? WIDGET_HIGHLIGHT : AxisColor(axis));
        DrawScreenRing();
    }

    void DrawCircle(const POINT3D* ring, uint32_t color)
    {
        const POINT3D eye = viewport.lens->GetOrigin();
        for (int i = 0; i < RINGPOINTS; ++i)
            viewport.g_DrawLine(&ring[i], 2, IsBehind(ring[i], center, eye) ? GRAY : color);
    }

    // The angle turned so far.
    void DrawPie(int axis)
    {
        constexpr uint32_t OPACITY = 0xD0000000;
        constexpr int MOST = 1000;
        const int steps = std::clamp(Saturate<int>(std::fabs(state.sweep) / (PI / 32)), 1, MOST);
        const float start =
            state.space == WIDGET_SPACE_NODE ? state.grabAngle - state.sweep : state.grabAngle;
        POINT3D from = OnRing(place, axis, start, size);
        for (int i = 1; i <= steps; ++i) {
            const POINT3D to = OnRing(place, axis, start + state.sweep * i / steps, size);
            viewport.g_DrawTriangle(&center, &from, &to, AxisColor(axis) | OPACITY);
            from = to;
        }
    }

    void DrawScreenRing()
    {
        POINT3D middle = center, ring[RINGPOINTS + 1];
        viewport.lens->WorldToView(middle);
        for (int i = 0; i <= RINGPOINTS; ++i) {
            const float angle = AngleOf(i % RINGPOINTS);
            ring[i] = middle + POINT3D(std::cos(angle), std::sin(angle), 0) * WIDGET_SIZE;
            viewport.lens->ViewToWorld(ring[i]);
        }
        viewport.g_DrawLine(ring, std::size(ring), GRAY);
    }

    e3_VIEWPORT& viewport;
    const WIDGETSTATE& state;
    const MATRIX3D& place;
    const POINT3D center;
    const float size; // in the world
};

// --- Picking: each answers the part that was hit, or 0

template<size_t count>
int HitLines(e3_HITTEST& pick, const POINT3D (&points)[count], std::span<const axc::LINE> lines)
{
    for (const auto& [part, from, to] : lines)
        if (pick.viewport->lens->HitLine(nullptr, &points[from], &points[to], &pick))
            return part;
    return 0;
}

int HitMoveWidget(e3_HITTEST& pick, const MATRIX3D& tripod)
{
    POINT3D points[std::size(axc::v2)];
    tripod.TransformPoints(axc::v2, points, std::size(points));
    const int axis = HitLines(pick, points, axc::AXES);
    return axis ? axis : HitLines(pick, points, axc::PLANES);
}

int HitScaleWidget(e3_HITTEST& pick, const MATRIX3D& tripod)
{
    constexpr float TOLERANCE = 3; // pixels
    POINT3D points[std::size(axc::v)];
    tripod.TransformPoints(axc::v, points, std::size(points));
    POINT3D center = points[0];
    pick.viewport->lens->WorldToView(center);
    if (std::fabs(center.x - pick.x) <= TOLERANCE && std::fabs(center.y - pick.y) <= TOLERANCE)
        return e3_WIDGETPART_CENTER;
    const int axis = HitLines(pick, points, axc::AXES);
    return axis ? axis : HitLines(pick, points, axc::BANDS);
}

// Rings are hit through everything. Tells where, too.
int HitRotateWidget(e3_HITTEST& pick, const MATRIX3D& place, float size, float& angle)
{
    e3_LENS* const lens = pick.viewport->lens;
    const RINGS rings(place, size);
    const POINT3D center = place.PointTransform(POINT3D()), eye = lens->GetOrigin();
    const double depth = std::exchange(pick.hit.depth, e3_NOHIT);
    for (int i = 0; i < RINGPOINTS; ++i)
        for (int axis = 0; axis < 3; ++axis) {
            const POINT3D* const ring = rings.points[axis];
            if (!IsBehind(ring[i], center, eye) &&
                lens->HitLine(nullptr, &ring[i], &ring[i + 1], &pick)) {
                angle = AngleOf(i);
                return 1 << axis;
            }
        }
    pick.hit.depth = depth;
    return 0;
}

} // namespace

bool TSCENE3D::IsOnlyOneWidget()
{
    return widgetState && widgetState->space == WIDGET_SPACE_WORLD &&
           (widgetState->mode == WIDGET_MODE_MOVE || widgetState->mode == WIDGET_MODE_ROTATE ||
            widgetState->mode == WIDGET_MODE_SCALE);
}

bool TSCENE3D::PrepareWidgets(e3_VIEWPORT* viewport)
{
    if (widgetNodes)
        widgetNodes->DeleteAll();
    else
        widgetNodes = e3_COLLECTION::Create();
    if (!widgetState || !widgetState->mode)
        return false;
    for (e3_NODE* node : e3Each<e3_NODE>(selection)) {
        if (node == viewport->cameraNode || HasSelectedAncestor(node))
            continue;
        widgetNodes->Insert(node);
        if (IsOnlyOneWidget())
            break;
    }
    return widgetNodes->count > 1;
}

bool TSCENE3D::GetWidgetMatrix(e3_NODE* node, MATRIX3D& matrix)
{
    if (auto* const sprite = static_cast<e3_SPRITE*>(node->CastObject(e3_TYPE_SPRITE)))
        return sprite->GetWidgetMatrix(node, matrix);
    POINT3D place = GetNodeOrg(node);
    matrix = MATRIX3D();
    if (IsOnlyOneWidget()) {
        POINT3D sum;
        int count = 0;
        for (e3_NODE* each : e3Each<e3_NODE>(selection))
            if (!HasSelectedAncestor(each)) {
                sum += GetNodeOrg(each);
                ++count;
            }
        if (count)
            place = sum / static_cast<float>(count);
    } else if (widgetState->space == WIDGET_SPACE_PARENT) {
        if (node->parent != this)
            node->parent->GetWorldMatrix(&matrix, 0);
    } else if (widgetState->space != WIDGET_SPACE_WORLD) {
        node->GetWorldMatrix(&matrix, 0);
    }
    matrix.NoScale();
    matrix.MoveTo(place);
    return true;
}

void TSCENE3D::PaintObjectWidget(e3_VIEWPORT* viewport, e3_NODE* node, uint32_t)
{
    viewport->driver->SetParam(DRIVER_STATE_DEPTHTEST, 0, e3_VALUE_BOOL);
    if (MATRIX3D place; widgetState && GetWidgetMatrix(node, place))
        PAINTER(*viewport, *widgetState, place).Draw();
    viewport->driver->SetParam(DRIVER_STATE_DEPTHTEST, 1, e3_VALUE_BOOL);
}

bool TSCENE3D::HitWidget(e3_NODE* node, e3_HITTEST* pick)
{
    MATRIX3D place, tripod;
    if (!widgetState || (HasSelectedAncestor(node) && !IsOnlyOneWidget()) ||
        !GetWidgetMatrix(node, place))
        return false;
    const float size =
        CalcWidgetScaleFactor(pick->viewport, place.PointTransform(POINT3D()), WIDGET_SIZE);
    CreateAxisMatrix(&place, size, tripod);
    int part = 0;
    switch (widgetState->mode) {
    case WIDGET_MODE_MOVE:
    case WIDGET_MODE_MOVEBALL:
        part = HitMoveWidget(*pick, tripod);
        break;
    case WIDGET_MODE_SCALE:
        part = HitScaleWidget(*pick, tripod);
        break;
    case WIDGET_MODE_ROTATE:
    case WIDGET_MODE_ROTATEBALL:
        part = HitRotateWidget(*pick, place, size, widgetState->grabAngle);
        break;
    case WIDGET_MODE_NONE:
        break;
    }
    if (!part)
        return false;
    pick->hit.index = part;
    pick->hit.kind = e3_HITKIND_WIDGET;
    return true;
}
