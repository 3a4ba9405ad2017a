// How snaps show themselves: as lines in a group of overlays, with marks of a constant size on the
// screen.
#include "Rendering/V4CTransientGraphics.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CSnap.h"

namespace
{

constexpr float CURSOR_PIXELS = 4; // from the snap point to the sides of its square
constexpr float CENTRE_PIXELS = 8; // the same for the corners of the cross in an arc's centre

// The corners of a square around a point, in the plane of a face. A side runs along the direction
// from the reference point.
struct SQUARE {
    SQUARE(const POINT3D& at, const POINT3D& reference, const POINT3D& normal, float pixels,
           TSCENE3D* scene)
    {
        const float size = measure::screen_to_model_distance(pixels, at, scene);
        const POINT3D u = (at - reference).Normalize() * size;
        const POINT3D w = Cross(u, normal).Normalize() * size;
        a = at + u + w;
        b = at + u - w;
        c = at - u - w;
        d = at - u + w;
    }

    POINT3D a, b, c, d;
};

class PEN
{
public:
    PEN(const char* group, V4CTransientGraphics* graphics, unsigned long color)
        : group(group), graphics(graphics), color(color)
    {
    }

    void Line(const POINT3D& from, const POINT3D& to, int flags = 0) const
    {
        constexpr int STYLE = 2;
        graphics->AddLine(group, from, to, color, STYLE, flags);
    }

    void Polyline(const std::vector<POINT3D>& points) const
    {
        for (size_t i = 1; i < points.size(); ++i)
            Line(points[i - 1], points[i]);
    }

    void Sides(const SQUARE& square) const
    {
        Line(square.a, square.b);
        Line(square.b, square.c);
        Line(square.c, square.d);
        Line(square.a, square.d);
    }

    void Diagonals(const SQUARE& square) const
    {
        Line(square.a, square.c);
        Line(square.b, square.d);
    }

private:
    const char* const group;
    V4CTransientGraphics* const graphics;
    const unsigned long color;
};

} // namespace

void V4CSnap::Draw(const char* group, V4CTransientGraphics* graphics, TSCENE3D* scene,
                   bool hint) const
{
    if (!mGeometry)
        return;
    const PEN pen(group, graphics, mColor);
    POINT3D reference = mGeometry->mStart;
    if (mGeometry->mKind == V4CSnapGeometry::kLinear) {
        pen.Line(mGeometry->mStart, mGeometry->mEnd,
                 V4E_TRANSIENT_SHOWFIRSTANCHOR | V4E_TRANSIENT_SHOWSECONDANCHOR);
    } else if (!mGeometry->mPolyline.empty()) {
        reference = mGeometry->mPolyline[0];
        pen.Polyline(mGeometry->mPolyline);
        if (mGeometry->mKind == V4CSnapGeometry::kCircularArc)
            pen.Diagonals(
                SQUARE(mGeometry->mCenter, reference, mGeometry->mNormal, CENTRE_PIXELS, scene));
    }
    if (hint)
        pen.Sides(SQUARE(GetSnapPoint(), reference, mNormal, CURSOR_PIXELS, scene));
}

void V4CEdgeEndpointSnap::Draw(const char* group, V4CTransientGraphics* graphics, TSCENE3D* scene,
                               bool) const
{
    if (!mGeometry)
        return;
    const POINT3D& otherEnd = mFirstEnd ? mGeometry->mEnd : mGeometry->mStart;
    const SQUARE square(GetSnapPoint(), otherEnd, mNormal, CURSOR_PIXELS, scene);
    const PEN pen(group, graphics, mColor);
    pen.Sides(square);
    pen.Diagonals(square);
}

void V4CFreePoint::Draw(const char* group, V4CTransientGraphics* graphics, TSCENE3D* scene,
                        bool) const
{
    const SQUARE square(mPoint, mFaceCorner, mNormal, CURSOR_PIXELS, scene);
    PEN(group, graphics, mColor).Sides(square);
}
