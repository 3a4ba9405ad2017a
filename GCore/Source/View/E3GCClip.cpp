// Lines and polygons cut by the planes of a view, in camera space.
#include "View/E3GCClip.h"

#include "View/E3GCLens.h"

#include <algorithm>

bool _CalcABCDf(const POINT3D& p0, const POINT3D& p1, const POINT3D& p2, POINT3D& abc, float& d)
{
    POINT3D normal = Cross(p0 - p2, p1 - p2);
    if (!(normal.Length() > 0))
        return false;
    abc = normal.Normalize();
    d = -Dot(abc, p2);
    return true;
}

namespace
{

// A polygon of four corners that all seven planes cut.
constexpr int MAXCUTVERTICES = 11;

struct CUTPLANE {
    CLIP_CODE bit;
    PLANE3D plane;
};

// Moves the end that lies outside onto the plane; false when both do.
bool CutLine(RVert& a, RVert& b, const PLANE3D& plane)
{
    const double da = plane.Distance(a), db = plane.Distance(b);
    if (da >= 0 && db >= 0)
        return true;
    if (!(da >= 0 || db >= 0))
        return false;
    RVert& out = da >= 0 ? b : a;
    const RVert& in = da >= 0 ? a : b;
    const double outside = std::min(da, db), inside = std::max(da, db);
    const float share = static_cast<float>(-outside / (inside - outside));
    static_cast<POINT3D&>(out) += (in - out) * share;
    return true;
}

uint8_t MixColor(uint8_t a, uint8_t b, float share)
{
    return static_cast<uint8_t>(a + (b - a) * share);
}

// Both kinds of values that a corner may carry: mixing the one that isn't used does no harm.
RVertex Mix(const RVertex& a, const RVertex& b, float share)
{
    RVertex mixed;
    static_cast<POINT3D&>(mixed) = a + (b - a) * share;
    for (int i = 0; i < 3; ++i)
        mixed.attrib[i] = a.attrib[i] + (b.attrib[i] - a.attrib[i]) * share;
    mixed.u = a.u + (b.u - a.u) * share;
    mixed.v = a.v + (b.v - a.v) * share;
    mixed.red = MixColor(a.red, b.red, share);
    mixed.green = MixColor(a.green, b.green, share);
    mixed.blue = MixColor(a.blue, b.blue, share);
    return mixed;
}

// Cuts away the corners whose code has the plane's bit. False when too little remains.
bool CutPolygon(e3_LENS& lens, RVertex* corners, int& count, const CUTPLANE& cut)
{
    RVertex result[2 * MAXCUTVERTICES]; // a corner and the cut behind it
    int kept = 0;
    for (int i = 0; i < count; ++i) {
        const RVertex& corner = corners[i];
        const RVertex& next = corners[i + 1 < count ? i + 1 : 0];
        const bool isOutside = corner.clip & cut.bit;
        if (!isOutside)
            result[kept++] = corner;
        if (isOutside == static_cast<bool>(next.clip & cut.bit))
            continue;

        const double d = cut.plane.Distance(corner), nextD = cut.plane.Distance(next);
        const bool isBelow = d < 0;
        const double low = isBelow ? d : nextD, high = isBelow ? nextD : d;
        if (!(high - low > 0))
            return false;
        RVertex& made = result[kept++];
        made = Mix(isBelow ? corner : next, isBelow ? next : corner,
                   static_cast<float>(-low / (high - low)));
        made.clip = lens.Clip(made) & CLIP_PLANES;
        if (isOutside)
            made.clip |= corner.clip & CLIP_CALLER;
    }
    if (kept < 3 || kept > MAXCUTVERTICES)
        return false;
    std::copy_n(result, kept, corners);
    count = kept;
    return true;
}

} // namespace

bool CAMERATRANSFORM::ClipLine(RVert* a, RVert* b)
{
    RVert from = *a, to = *b;
    for (const PLANE3D& plane : sidePlanes)
        if (!CutLine(from, to, plane))
            return false;
    if (!CutLine(from, to, {{0, 0, 1}, -nearClip}) ||
        (userPlaneOn && !CutLine(from, to, userPlane)))
        return false;
    *a = from;
    *b = to;
    return true;
}

bool CAMERATRANSFORM::ClipPlane(RVertex** in, int& count, RVertex* out)
{
    if (count < 3 || count > CLIP_MAXVERTICES)
        return false;
    RVertex corners[MAXCUTVERTICES];
    int all = CLIP_PLANES, any = 0;
    for (int i = 0; i < count; ++i) {
        corners[i] = *in[i];
        all &= corners[i].clip;
        any |= corners[i].clip;
    }
    if (all)
        return false;

    const CUTPLANE cuts[] = {
        {CLIP_USERPLANE, userPlane},       {CLIP_SIDE0, sidePlanes[0]},
        {CLIP_SIDE1, sidePlanes[1]},       {CLIP_SIDE2, sidePlanes[2]},
        {CLIP_SIDE3, sidePlanes[3]},       {CLIP_NEAR, {{0, 0, 1}, -nearClip}},
        {CLIP_FAR, {{0, 0, 1}, -farClip}},
    };
    for (const CUTPLANE& cut : cuts)
        if (any & cut.bit && !CutPolygon(*this, corners, count, cut))
            return false;
    if (count > CLIP_MAXVERTICES)
        return false;
    std::copy_n(corners, count, out);
    return true;
}

bool CAMERATRANSFORM::ClipPlaneT(RVertex** in, int& count, RVertex* out)
{
    return ClipPlane(in, count, out);
}
