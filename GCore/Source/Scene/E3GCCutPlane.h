// The scene's clip plane, for picks and for the outline of the section.
#pragma once

#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"

#include <cmath>

class TSCENE3D;
struct RAY3D;

// In the world. It is taken from the node's matrix, because the square has no size when it was made
// for an empty scene. What is nearer than the thickness lies in the plane: rounding would tear the
// outline of a plane that lies on a face.
class CUTPLANE
{
public:
    explicit CUTPLANE(const TSCENE3D& scene); // which has a clip plane

    // Above 0 on the side that is kept.
    float At(const POINT3D& p) const
    {
        const float distance = normal.x * p.x + normal.y * p.y + normal.z * p.z + d;
        return std::abs(distance) <= thickness ? 0 : distance;
    }

    bool TakesAll(const BOX3D& box, const MATRIX3D& world) const; // a box of an object

    // Whether one looks through it into what it has cut open. Parallel rays come from far away.
    bool IsBefore(const RAY3D& ray, bool isParallel) const;

    float thickness;

private:
    POINT3D normal;
    float d;
};
