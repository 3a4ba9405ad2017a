// While the value of a measurement follows the mouse: where it goes, by the measurement's edit
// type.
#include "GCore.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CMeasureMarkup.h"

#include <cmath>

namespace
{

// The point of the line a-b that is nearest to a ray; a when they are parallel.
POINT3D NearestToRay(const POINT3D& a, const POINT3D& b, const POINT3D& origin,
                     const POINT3D& direction)
{
    const POINT3D u = b - a, w = a - origin;
    const float uu = Dot(u, u), ud = Dot(u, direction), dd = Dot(direction, direction);
    const float determinant = uu * dd - ud * ud;
    if (!(determinant >= 1e-10))
        return a;
    return a + u * ((ud * Dot(direction, w) - dd * Dot(u, w)) / determinant);
}

} // namespace

// While the mouse is near the measured line, the dimension line turns about it to the side of the
// mouse; farther away the value only slides along the dimension line.
void V4CMeasureMarkup::SwingAround(const POINT3D& origin, const POINT3D& direction)
{
    constexpr float NEAR = 1.5f; // offsets of the dimension line
    POINT3D foot;
    float offset = 0, ignored = 0;
    measure::point_line_distance(mValuePoint, mAnchor1, mAnchor2, foot, offset, false);
    const POINT3D axis = (mAnchor2 - mAnchor1).Normalize();
    POINT3D entry;
    if (measure::ray_intersect_cyl(origin, direction, mAnchor1, axis, NEAR * offset, entry)) {
        const POINT3D inPlane = measure::perpendicular_point_projection(entry, mNormal, mAnchor1);
        mDirection1 = mDirection2 = (inPlane - mAnchor1).Normalize();
    }
    const POINT3D cursor = origin + direction * (origin - mAnchor1).Length();
    measure::point_line_distance(cursor, mAnchor1 + mDirection1 * offset,
                                 mAnchor2 + mDirection2 * offset, mValuePoint, ignored, false);
}

void V4CMeasureMarkup::UpdateValuePosition(const POINT3D& viewPoint, bool onTop)
{
    mOnTop = onTop;
    CAMERATRANSFORM* const lens = mCommandState->GetLens();
    RAY3D ray;
    if (!mSpriteNode || !lens || !lens->GetRAY({viewPoint.x, viewPoint.y}, ray))
        return;
    const POINT3D origin(ray.origin), direction(ray.direction);
    const float slope = Dot(mNormal, direction);
    if (std::abs(slope) < 1e-7)
        return; // the measurement is seen from its edge
    const float depth = -Dot(mNormal, origin - mAnchor1) / slope;
    if (depth < 0 && !lens->IsOrtho())
        return; // there its plane lies behind the eye
    const POINT3D inPlane = origin + direction * depth;

    switch (mEditType) {
    case V4E_EDIT_INPLANE:
        mValuePoint = inPlane;
        break;
    case V4E_EDIT_LIFTED: {
        POINT3D foot;
        float distance = 0;
        measure::point_line_distance(inPlane, mAnchor1, mAnchor2, foot, distance, false);
        mValuePoint = foot + mNormal * (slope <= 0 ? distance : -distance);
        break;
    }
    case V4E_EDIT_ALONGLINE:
        mValuePoint = NearestToRay(mAnchor1, mAnchor2, origin, direction);
        break;
    default:
        SwingAround(origin, direction);
    }
    Rebuild(false);
    if (V4CTransientGraphics* const overlays = mCommandState->GetOverlays())
        overlays->SetDirty();
}

float v4c_get_dist_to_front_of_model(const BOX3D& box, const POINT3D& direction,
                                     const POINT3D& origin)
{
    const POINT3D back = -direction;
    const RAY3D ray{origin, back};
    float largest = 0;
    POINT3D corners[8];
    GetBoundPoints(&box.min, &box.max, corners);
    for (const POINT3D& corner : corners) {
        POINT3D hit;
        if (measure::ray_plane_intersect(ray, back, corner, &hit))
            largest = std::max(largest, (hit - origin).Length());
    }
    return largest;
}
