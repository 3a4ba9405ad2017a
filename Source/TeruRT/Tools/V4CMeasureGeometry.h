// The geometry of snapping and measuring, in single precision. Where an answer is false, what the
// caller gave for the result keeps its value unless the comment says otherwise.
#pragma once

#include "Math/E3GCPoint.h"

#include <initializer_list>
#include <span>

struct RAY3D;
class TSCENE3D;

bool inSegment(const POINT3D& p, const POINT3D& s0, const POINT3D& s1);

namespace measure
{

// Where the lines a0-a1 and b0-b1 cross in the x-y plane; lines within a degree of parallel don't.
bool line_line_intersection_2d(const POINT3D& a0, const POINT3D& a1, const POINT3D& b0,
                               const POINT3D& b1, POINT3D* out);

// The foot of p on the line a-b, or with clamping on the segment, and the distance to it. Whether
// the foot lies inside the segment; always true without clamping.
bool point_line_distance(const POINT3D& p, const POINT3D& a, const POINT3D& b, POINT3D& foot,
                         float& distance, bool clamp);

// Between the closest points of two segments.
float line_line_perp_distance(const POINT3D& a0, const POINT3D& a1, const POINT3D& b0,
                              const POINT3D& b1);

// Where a ray meets the plane through q, in front of its origin.
bool ray_plane_intersect(const RAY3D& ray, const POINT3D& normal, const POINT3D& q, POINT3D* out);

// False for points on a line; the normal is written, but isn't a unit vector, even then.
bool circle_from_3_points(const POINT3D& a, const POINT3D& b, const POINT3D& c, POINT3D& centre,
                          POINT3D& normal, POINT3D& centreToA, POINT3D& centreToC);

float angle_between_vectors(POINT3D u, POINT3D v); // radians, 0 to pi

// The length that so many pixels cover at a point of the model.
float screen_to_model_distance(float pixels, const POINT3D& p, TSCENE3D* scene);

// The foot of q on the line through p.
POINT3D perpendicular_point_projection(const POINT3D& p, const POINT3D& direction,
                                       const POINT3D& q);

// From a ray to the segment a-b, and the point of the segment. False when they are parallel.
bool ray_line_distance(const RAY3D* ray, const POINT3D& a, const POINT3D& b, float& distance,
                       POINT3D* out);

// How far from a ray a segment is seen, and at which place of it; infinite when it isn't seen. From
// an eye, lengths count as they are seen at the given depth. Parallel views have the depth 0.
float seen_distance(const RAY3D& ray, double depth, const POINT3D& a, const POINT3D& b,
                    POINT3D* place);

bool ray_intersect_cyl(const POINT3D& origin, const POINT3D& direction, const POINT3D& axisPoint,
                       const POINT3D& axisDirection, float radius, POINT3D& out);

// Towards who sees the corners run counter-clockwise; as long as twice the area.
_point3d polygon_normal(std::span<const POINT3D> corners);

// From the eye to a place, a unit vector. It tells which side of a face is seen there.
POINT3D get_view_direction(TSCENE3D* scene, const POINT3D& place);

// What still counts as no length: the smallest, or for large and distant parts what single
// precision leaves of radii and distances from the origin.
double length_tolerance(double smallest, std::initializer_list<float> extents);

} // namespace measure
