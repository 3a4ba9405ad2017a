// How a measurement is painted and picked.
#include "GCore.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CMeasureMarkup.h"

namespace
{

// The depth range of a lens fits the model. What stands out of it is moved in, along its line of
// sight, so that a text isn't cut off.
POINT3D MoveIntoDepthRange(CAMERATRANSFORM& lens, const POINT3D& point)
{
    const float margin = (lens.farClip - lens.nearClip) * 0.001f;
    POINT3D p, moved;
    lens.WorldToCamera(&point, &p);
    const float depth = std::clamp(p.z, lens.nearClip + margin, lens.farClip - margin);
    if (depth == p.z || (!lens.IsOrtho() && p.z <= 0))
        return point;
    p = lens.IsOrtho() ? POINT3D(p.x, p.y, depth) : p * (depth / p.z);
    lens.CameraToWorld(&p, &moved);
    return moved;
}

} // namespace

V4CMeasureSprite::V4CMeasureSprite(e3_NODE* textNode, V4CMeasureMarkup* markup)
    : TSPRITE(nullptr), mTextNode(textNode), mMarkup(markup)
{
}

void V4CMeasureSprite::DeleteThis()
{
    if (mTextNode)
        mTextNode->SetParent(nullptr);
    TSPRITE::DeleteThis();
}

// The text is hit where it is painted, from both sides and whatever the render mode. The gaps in
// and between its letters count, while the model beside it can be picked.
bool V4CMeasureSprite::HitTest(e3_HITTEST* hit, const MATRIX3D* matrix)
{
    constexpr float GAP = 0.2f; // half the width, in heights of the text
    if (!scene || !scene->_IsShowSprites(hit->viewport) || !(hit->flags & e3_HIT_SPRITES) ||
        IsCutAway())
        return false;
    if (mTextNode && mMarkup) {
        const MATRIX3D toWorld = mMarkup->GetTextScaling();
        MATRIX3D toText = toWorld;
        toText.Invert();
        e3_HITTEST onText = *hit;
        onText.localRay.origin = toText.PointTransform(hit->ray.origin);
        onText.localRay.direction = hit->ray.direction;
        onText.testNode = mTextNode;
        onText.showHidden = true;
        onText.flags |= e3_HIT_TOLERANCE;
        onText.tolerance =
            toWorld.VectorTransform(POINT3D(GAP * mMarkup->mTextHeight, 0, 0)).Length();
        onText.missDistance = e3_HITTEST().missDistance;
        if (mTextNode->CastObject(e3_TYPE_MESH)->HitTest(&onText, &toWorld) &&
            onText.hit.depth < hit->hit.depth) {
            hit->hit = onText.hit;
            if (spriteFlags & e3_SPRITE_ONTOP)
                hit->hit.depth = 0; // nothing is seen in front of it
            return true;
        }
    }
    return TSPRITE::HitTest(hit, matrix);
}

// Whether the scene's clip plane takes away one of the measured points. The ends of cut edges lie
// in the plane, which rounding mustn't take for beyond it.
bool V4CMeasureSprite::IsCutAway() const
{
    if (!mMarkup || !scene || !scene->clipPlaneNode)
        return false;
    CAMERATRANSFORM* const lens = mMarkup->mCommandState->GetLens();
    if (!lens)
        return false;
    POINT3D anchors[2];
    const int count = mMarkup->GetAnchors(anchors[0], anchors[1]);
    const PLANE3D& plane = *lens->CalcClipPlane(scene);
    return std::any_of(anchors, anchors + count, [&](const POINT3D& anchor) {
        POINT3D inCamera;
        lens->WorldToCamera(&anchor, &inCamera);
        return plane.Distance(inCamera) < -measure::length_tolerance(0, {inCamera.Length()});
    });
}

void V4CMeasureSprite::DrawText(e3_VIEWPORT* viewport) const
{
    const auto* const mesh = static_cast<TOBJ3D*>(mTextNode->CastObject(e3_TYPE_MESH));
    const auto color = static_cast<uint32_t>(mMarkup->GetMarkupColor());
    const MATRIX3D scaling = mMarkup->GetTextScaling();
    std::vector<POINT3D> points(mesh->pointcount);
    scaling.TransformPoints(mesh->points, points.data(), static_cast<int>(mesh->pointcount));
    for (POINT3D& point : points)
        point = MoveIntoDepthRange(*viewport->lens, point);

    const bool isOnTop = spriteFlags & e3_SPRITE_ONTOP;
    if (isOnTop)
        viewport->driver->SetParam(DRIVER_STATE_DEPTHTEST, 0, e3_VALUE_BOOL);
    for (uint32_t i = 0; i < mesh->facecount; ++i) {
        const e3_FACE face = mesh->faces[i];
        viewport->g_DrawTriangle(&points[face[0]], &points[face[1]], &points[face[2]], color);
    }
    if (isOnTop)
        viewport->driver->SetParam(DRIVER_STATE_DEPTHTEST, 1, e3_VALUE_BOOL);
}

bool V4CMeasureSprite::Render(e3_VIEWPORT* viewport, e3_NODE* node, e3_CONTEXT* context)
{
    if (IsCutAway())
        return true;
    if (mTextNode && mMarkup && viewport->driver && viewport->lens)
        DrawText(viewport);
    return TSPRITE::Render(viewport, node, context);
}
