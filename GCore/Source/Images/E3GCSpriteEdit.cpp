// Sprites under the manipulation widget: a drag moves or scales the label, moves knots around their
// reference points, and sets anchors down where the pointer is.
#include "Foundation/E3GCCollection.h"
#include "Images/E3GCSprite.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCWidget.h"

#include <algorithm>
#include <utility>

namespace
{

constexpr float LEASTEXTENT = 5;          // pixels, of a label that is scaled
constexpr uint32_t ALLBUTSPRITES = 0x1EF; // e3_HITFLAG

// Null counts as no anchor, so lists with empty places can be searched with it.
bool IsAnchor(const E3MPOINT* point) { return point && point->pointFlags & E3MPOINT_ANCHOR; }

bool Names(const E3MLINE& line, const E3MPOINT* point)
{
    return std::find(line.knots.begin(), line.knots.end(), point) != line.knots.end();
}

// Takes the points of the sprite as well as the knots of one line. The first anchor in list order
// wins; null means that there is none.
E3MPOINT* FindAnchor(std::span<E3MPOINT* const> points)
{
    const auto found = std::find_if(points.begin(), points.end(), IsAnchor);
    return found == points.end() ? nullptr : *found;
}

} // namespace

void TSPRITE::Repaint()
{
    if (scene)
        scene->UpdateScreen(SCREEN_CHANGED, nullptr);
}

bool TSPRITE::SetLastHitInfo(const e3_HITTEST* hit)
{
    // The widget stands on the item hit last, so a repaint is needed only when that item changes.
    if (hit->hit.kind == lastHitKind && hit->hit.index == lastHitIndex)
        return false;
    lastHitKind = hit->hit.kind;
    lastHitIndex = hit->hit.index;
    Repaint();
    return false;
}

// Moving acts on the label in place of a line, scaling always on the label, and turning on the
// anchor that the item hangs from.
void TSPRITE::CorrectHitItems(unsigned short& kind, int& index)
{
    // Starts from the item as it was hit. Every path that finds nothing better leaves it at that.
    kind = lastHitKind;
    index = lastHitIndex;
    const WIDGETSTATE* const widget = scene ? scene->widgetState : nullptr;
    if (!widget)
        return;
    const auto allPoints = Points();
    const auto allLines = Lines();
    // The index was stored at an earlier hit and the lists may have shrunk since. The cast turns a
    // negative index into a huge one, so one comparison rejects both cases.
    const bool isPoint =
        kind == e3_HITKIND_SPRITEPOINT && static_cast<size_t>(index) < allPoints.size();
    const bool isLine =
        kind == e3_HITKIND_SPRITELINE && static_cast<size_t>(index) < allLines.size();
    const E3MPOINT* anchor = nullptr;
    switch (widget->mode) {
    case WIDGET_MODE_MOVE:
    case WIDGET_MODE_MOVEBALL:
        // Points and the label are moved as they were hit; a line falls through and becomes the
        // label.
        if (kind != e3_HITKIND_SPRITELINE)
            return;
        [[fallthrough]];
    case WIDGET_MODE_SCALE:
        kind = e3_HITKIND_SPRITELABEL;
        index = 0;
        return;
    case WIDGET_MODE_ROTATE:
    case WIDGET_MODE_ROTATEBALL:
        // An anchor that was hit itself matches none of these branches and stays the item.
        if (isPoint && !IsAnchor(allPoints[index])) {
            // A knot may belong to several lines. The search goes on past a line without an anchor
            // and keeps the first anchor found.
            for (const E3MLINE* const line : allLines)
                if (!anchor && Names(*line, allPoints[index]))
                    anchor = FindAnchor(line->knots);
        } else if (isLine) {
            anchor = FindAnchor(allLines[index]->knots);
        } else if (kind == e3_HITKIND_SPRITELABEL) {
            anchor = FindAnchor(allPoints);
        }
        break;
    default:
        return;
    }
    if (anchor) {
        kind = e3_HITKIND_SPRITEPOINT;
        index = points->IndexOf(const_cast<E3MPOINT*>(anchor));
    }
}

bool TSPRITE::GetWidgetMatrix(e3_NODE*, MATRIX3D& matrix)
{
    unsigned short kind;
    int index;
    // The same correction as in ApplyTransform, so the widget stands on the item that the drag
    // will act on.
    CorrectHitItems(kind, index);
    const size_t place = static_cast<size_t>(index);
    POINT3D center;
    if (kind == e3_HITKIND_SPRITELABEL) {
        center = labelPosition;
    } else if (kind == e3_HITKIND_SPRITEPOINT && place < Points().size()) {
        center = Points()[place]->worldPos;
    } else if (kind == e3_HITKIND_SPRITELINE && place < Lines().size()) {
        const E3MLINE& line = *Lines()[place];
        int count = 0;
        // The centre is the mean of the vertices that exist: (0, 0, 0), (4, 0, 0) and a missing
        // one give (2, 0, 0).
        for (int i = 0; i < line.CountVertices(); ++i)
            if (const POINT3D* const vertex = line.GetVertex(i)) {
                center += *vertex;
                ++count;
            }
        // Without any vertex there is no place for the widget, and the division below would be by
        // zero.
        if (!count)
            return false;
        center /= static_cast<float>(count);
    } else {
        return false;
    }
    matrix.SetTranslate(center);
    return true;
}

void TSPRITE::TransformPoint(E3MARKNOT* knot, const E3_TRANSFORMINFO& info)
{
    // A knot is stored as an offset from its reference point. Without one there is nothing to
    // measure the offset from.
    if (!knot->reference)
        return;
    const POINT3D center = knot->reference->worldPos;
    // The drag works on world points, so the offset is made absolute and then relative again. With
    // the reference at (10, 0, 0), the offset (2, 0, 0) and a drag by (0, 3, 0), the knot goes
    // from (12, 0, 0) to (12, 3, 0), and the new offset is (2, 3, 0).
    knot->localPos = info.drag.PointTransform(center + knot->localPos) - center;
    Repaint();
}

bool TSPRITE::ApplyTransform(e3_NODE*, const E3_TRANSFORMINFO& info)
{
    unsigned short kind;
    int index;
    CorrectHitItems(kind, index);
    const size_t place = static_cast<size_t>(index);
    switch (kind) {
    case e3_HITKIND_SPRITELABEL:
        if (info.mode == WIDGET_MODE_SCALE)
            return ScaleLabel(info);
        MoveLabel(info);
        return true;
    case e3_HITKIND_SPRITEPOINT:
        if (place >= Points().size())
            return false;
        if (IsAnchor(Points()[place]))
            MoveAnchor(Points()[place], info);
        return true;
    case e3_HITKIND_SPRITELINE:
        return place < Lines().size() && Lines()[place]->CountVertices();
    default:
        return false;
    }
}

// The depth has no least value: it is only handed to the label's renderer.
bool TSPRITE::ScaleLabel(const E3_TRANSFORMINFO& info)
{
    // The image of (1, 1, 1) yields the factors of a matrix that scales along the axes: doubling x
    // gives (2, 1, 1).
    const POINT3D scale = info.drag.PointTransform(POINT3D(1, 1, 1));
    // One factor serves all three extents. When several axes are dragged, x goes before y and y
    // before z; without an axis the factor is 0 and nothing changes.
    const float factor = info.axes & 1   ? scale.x
                         : info.axes & 2 ? scale.y
                         : info.axes & 4 ? scale.z
                                         : 0;
    if (factor == 0)
        return false;
    POINT3D extent = labelExtent * factor;
    // The limits apply singly and can change the proportions: 20 by 8 pixels scaled by 0.5 would
    // be 10 by 4 and becomes 10 by 5.
    extent.x = std::max(extent.x, LEASTEXTENT);
    extent.y = std::max(extent.y, LEASTEXTENT);
    // Stores the new extent and compares the old one with it. At the lower limit a further drag
    // changes nothing, and the picture need not be drawn again.
    if (std::exchange(labelExtent, extent) == extent)
        return true;
    UpdatePicture();
    Repaint();
    return true;
}

// A label at the centre of its points moves with its first handle.
void TSPRITE::MoveLabel(const E3_TRANSFORMINFO& info)
{
    // Without points the position is the label's own. With points it is derived from the handles,
    // so a handle has to move instead.
    if (!points) {
        labelPosition = info.drag.PointTransform(labelPosition);
        Repaint();
        return;
    }
    for (E3MPOINT* const point : Points())
        if (point->pointFlags & E3MPOINT_HANDLE) {
            // A handle that is an anchor stays, since its place comes from what it is attached to.
            if (!IsAnchor(point))
                TransformPoint(point, info);
            return;
        }
}

// Turning swings the other ends of its lines around the anchor.
void TSPRITE::MoveAnchor(E3MARKANCHOR* anchor, const E3_TRANSFORMINFO& info)
{
    if (info.mode == WIDGET_MODE_ROTATE) {
        // The anchor keeps its place; what turns are the offsets of the knots that share a line
        // with it.
        for (const E3MLINE* const line : Lines())
            if (Names(*line, anchor))
                for (E3MPOINT* const knot : line->knots)
                    if (knot && !IsAnchor(knot))
                        TransformPoint(knot, info);
        Repaint();
        return;
    }
    e3_HITTEST pick;
    pick.viewport = info.viewport;
    pick.flags = ALLBUTSPRITES;
    pick.x = static_cast<float>(info.x);
    pick.y = static_cast<float>(info.y);
    // With nothing under the pointer the anchor stays attached where it was.
    if (!scene || !scene->GetObjectFromPoint(&pick))
        return;
    CalcMarkupPoint(scene, anchor, &pick);
    Repaint();
}
