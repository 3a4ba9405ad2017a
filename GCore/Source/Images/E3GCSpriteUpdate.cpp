// Where the parts of a sprite are: its points follow nodes and meshes, and its label gets a place
// in the viewport that is about to be drawn or picked.
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Images/E3GCPicture.h"
#include "Images/E3GCSprite.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <iterator>

namespace
{

// Turns the stored places of a sprite's points into world places and from them finds the label's
// rectangle in a viewport. Update runs UpdatePoints first, which also moves labelPosition to the
// middle of the handles, then writes the measured text, projects labelPosition and hands the
// result to PlaceLabel. The points' worldPos is the shared state, so each step relies on those
// before it. CalcMarkupPoint works the other way: it stores a hit in the node's own space, from
// which UpdatePoint later gets the world place again.
constexpr uint32_t NOCORNER = ~0u;

// The place on the mesh that the anchor is glued to. Corners that the mesh has lost give way to the
// place where the anchor was set.
POINT3D PlaceOnMesh(const E3MARKANCHOR& anchor, e3_OBJECT& mesh, const MATRIX3D& world)
{
    const uint32_t count = mesh.GetNumberOfPoints(nullptr);
    POINT3D place;
    for (int corner = 0; corner < 3; ++corner) {
        const uint32_t index = anchor.itemIndex[corner];
        // Sums the three corners by weight in world space. A lost corner passes its share to
        // localPos: with weights 0.5, 0.25 and 0.25 and the third corner gone, a quarter of the
        // result comes from the place where the anchor was set.
        place += world.PointTransform(index < count ? mesh.GetPoint(index) : anchor.localPos) *
                 anchor.weights[corner];
    }
    return place;
}

} // namespace

bool TSPRITE::PostProcess(e3_NODE*, e3_CONTEXT*)
{
    UpdatePicture();
    return true;
}

void TSPRITE::UpdatePoint(E3MPOINT* point)
{
    // Such a point is placed by UpdateLine, after the others are done.
    if (point->pointFlags & E3MPOINT_BYLINE)
        return;
    e3_NODE* const node = point->attachNode;
    if (!node) {
        // Without a node, localPos already counts as a world place.
        point->worldPos = point->localPos;
        return;
    }
    MATRIX3D world;
    // The same kind of world matrix that CalcMarkupPoint inverts. If the two differed, an anchor
    // would jump away from the place that was hit.
    node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    if (point->pointFlags & E3MPOINT_ANCHOR) {
        e3_OBJECT* const mesh = node->CastObject(e3_TYPE_RENDERABLE);
        point->worldPos = mesh && point->itemIndex[0] != NOCORNER
                              ? PlaceOnMesh(*point, *mesh, world)
                              : world.PointTransform(point->localPos);
    } else if (point->pointFlags & E3MPOINT_OFFSET) {
        // The node turns the offset but does not change its length. Under a node scaled by 2, (0,
        // 0, 5) becomes (0, 0, 10) and is brought back to length 5. The result is still an offset
        // until UpdatePoints adds the reference.
        point->worldPos = world.VectorTransform(point->localPos);
        point->worldPos = point->worldPos.Normalize() * point->localPos.Length();
    } else {
        point->worldPos = world.PointTransform(point->localPos);
    }
}

void TSPRITE::UpdateLine(E3MLINE* line)
{
    const auto& knots = line->knots;
    if (!(line->lineFlags & E3MLINE_MIRROR) || knots.size() != 3 || !knots[0] || !knots[1] ||
        !knots[2])
        return;
    // Mirrors the first knot through the second: with knots at (0, 0, 0) and (1, 2, 0) the third
    // goes to (2, 4, 0).
    knots[2]->worldPos = knots[1]->worldPos + (knots[1]->worldPos - knots[0]->worldPos);
}

void TSPRITE::UpdatePoints()
{
    bool isByLine = false;
    for (E3MPOINT* const point : Points()) {
        UpdatePoint(point);
        isByLine |= (point->pointFlags & E3MPOINT_BYLINE) != 0;
    }
    // A second pass, because a reference may stand behind its point in the list and needs its own
    // worldPos first.
    for (E3MPOINT* const point : Points())
        if (point->reference && (point->pointFlags & (E3MPOINT_ANCHOR | E3MPOINT_OFFSET |
                                                      E3MPOINT_BYLINE)) == E3MPOINT_OFFSET)
            point->worldPos += point->reference->worldPos;
    // Comes after the offsets are added, since a mirrored knot is computed from the finished
    // places of the other two.
    if (isByLine)
        for (E3MLINE* const line : Lines())
            UpdateLine(line);

    POINT3D sum;
    int count = 0;
    for (const E3MPOINT* const point : Points())
        if (point->pointFlags & E3MPOINT_HANDLE) {
            sum += point->worldPos;
            ++count;
        }
    // Without handles labelPosition stays as it is, which also avoids a division by zero.
    if (count)
        labelPosition = sum / static_cast<float>(count);
}

void TSPRITE::WriteMeasure()
{
    if (markupKind != e3_MARKUP_COORDINATE && markupKind != e3_MARKUP_DISTANCE)
        return;
    POINT3D places[2];
    size_t count = 0;
    // Takes the first two anchors in the list and ignores later ones. With anchors at (0, 0, 0)
    // and (3, 4, 0) the distance is 5. With fewer than two it is written as 0.
    for (const E3MPOINT* const point : Points())
        if (point->pointFlags & E3MPOINT_ANCHOR && count < std::size(places))
            places[count++] = point->worldPos;

    const wchar_t* const known = scene ? GetUnitName(scene->unitScale) : nullptr;
    const wchar_t* const unit = known ? known : L"*";
    wchar_t measure[256];
    if (markupKind == e3_MARKUP_COORDINATE)
        e3sprintf(measure, std::size(measure), L"Coordinate %g,%g,%g %s", places[0].x, places[0].y,
                  places[0].z, unit);
    else
        e3sprintf(measure, std::size(measure), L"Distance %g  %s",
                  count < 2 ? 0. : (places[1] - places[0]).Length(), unit);
    SetText(measure);
}

void TSPRITE::Update(e3_VIEWPORT* viewport)
{
    if (!viewport)
        return;
    // Cleared before any return, so that a label that is not placed this time does not keep its
    // state from an earlier viewport.
    labelPlaced = false;
    if (spriteFlags & e3_SPRITE_LABEL) {
        // Here labelPosition is a fraction of the viewport: (0.5, 0.25) in one of 800 by 600 gives
        // pixel (400, 150). The points have no say in it.
        PlaceLabel(viewport, {static_cast<float>(viewport->width) * labelPosition.x,
                              static_cast<float>(viewport->height) * labelPosition.y,
                              std::clamp(labelPosition.z, 0.f, 1.f)});
        return;
    }
    UpdatePoints();
    if (!GetLabelPicture())
        return;
    WriteMeasure();
    if (!viewport->lens)
        return;
    POINT3D place;
    viewport->lens->WorldToCamera(&labelPosition, &place);
    // Tests only the depth. A label whose position is beside the viewport may still reach into it,
    // which PlaceLabel decides by the whole rectangle.
    if (viewport->lens->Clip(place) & (CLIP_FAR | CLIP_NEAR))
        return;
    // Starts again from the world place, because place holds camera coordinates by now.
    place = labelPosition;
    viewport->lens->WorldToView(place);
    PlaceLabel(viewport, place);
}

// Where a picture is painted at twice its size, the label grows from its first corner.
void TSPRITE::PlaceLabel(e3_VIEWPORT* viewport, const POINT3D& at)
{
    const e3_PICTURE* const picture = GetLabelPicture();
    if (!picture || !scene || !(scene->sceneFlags & SCENE_FLAG_POSTPROCESSED))
        return;
    const float zoom = scene->exportScale;
    const POINT2D scale = texScale.x > 0 && texScale.y > 0 ? texScale : POINT2D(1, 1);
    POINT2D size(scale.x * static_cast<float>(picture->width),
                 scale.y * static_cast<float>(picture->height));
    // A labelSize with both sides set replaces the size taken from the picture.
    if (labelSize.x != 0 && labelSize.y != 0)
        size = labelSize * zoom;
    if (scene->sceneFlags & SCENE_FLAG_DOUBLESIZE)
        size = size * 2;
    // The hot spot is measured in labelSize, not in the final size. With at.x 100, zoom 1,
    // hotSpot.x 0.5 and labelSize.x 40 the label spans 80 to 120, and when doubled 80 to 160.
    const float x0 = at.x - zoom * hotSpot.x * labelSize.x, x1 = x0 + size.x;
    const float y0 = at.y - zoom * hotSpot.y * labelSize.y, y1 = y0 + size.y;
    if (x0 >= static_cast<float>(viewport->width) || y0 >= static_cast<float>(viewport->height) ||
        x1 < 0 || y1 < 0)
        return;

    // Goes round the rectangle from its first corner. labelTexCoords must keep the same order.
    const POINT3D corners[] = {{x0, y0, at.z}, {x1, y0, at.z}, {x1, y1, at.z}, {x0, y1, at.z}};
    std::copy(std::begin(corners), std::end(corners), labelScreenQuad);
    std::copy(std::begin(corners), std::end(corners), labelQuad);
    if (scene->sceneFlags & SCENE_FLAG_GPU && viewport->lens)
        for (POINT3D& corner : labelQuad)
            viewport->lens->ViewToWorld(corner);
    const POINT2D first = texOffset, last = texOffset + scale;
    labelTexCoords[0] = first;
    labelTexCoords[1] = {last.x, first.y};
    labelTexCoords[2] = last;
    labelTexCoords[3] = {first.x, last.y};
    labelPlaced = true;
}

// --- Anchors

bool CalcMarkupPoint(TSCENE3D*, E3MARKANCHOR* anchor, e3_HITTEST* hit)
{
    const e3_HITTESTITEM& found = hit->hit;
    // The defaults describe an anchor that is not glued to a triangle, so the early returns below
    // leave a complete one. The missing corner makes UpdatePoint use localPos.
    std::fill(std::begin(anchor->itemIndex), std::end(anchor->itemIndex), NOCORNER);
    anchor->weights = {1, 0, 0};
    anchor->localPos = found.point;
    anchor->attachNode = found.node;
    if (!found.node)
        return true;
    MATRIX3D toNode;
    found.node->GetWorldMatrix(&toNode, e3_WORLD_EXTRA);
    toNode.Invert();
    anchor->localPos = toNode.PointTransform(found.point);

    e3_OBJECT* const object = found.node->object;
    const auto* const mesh =
        object && object->IsTypeOf(e3_TYPE_MESH) ? static_cast<TOBJ3D*>(object) : nullptr;
    if (!mesh || found.kind != e3_HITKIND_MESHTRIANGLE || found.index < 0 ||
        static_cast<uint32_t>(found.index) >= mesh->tricount)
        return true;
    const POINT3D* corners[3];
    for (int corner = 0; corner < 3; ++corner) {
        anchor->itemIndex[corner] = mesh->GetTriPoint(found.index, corner);
        corners[corner] = &mesh->points[anchor->itemIndex[corner]];
    }
    // Both the hit and the corners are in the mesh's own space here. As corners and weights are
    // kept, the anchor follows the triangle when its points move.
    anchor->weights = api->BaryCoords(anchor->localPos, *corners[0], *corners[1], *corners[2]);
    return true;
}
