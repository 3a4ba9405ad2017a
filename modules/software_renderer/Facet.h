// A triangle on the screen, and how values change across it.
#pragma once

#include <climits>
#include <cstdint>

struct SURFACE;

struct VERTEX {
    static constexpr int CUT = INT_MIN;

    int x, y;    // in 1/256 pixel from the top left corner; x is CUT where triangles must be cut
    float depth; // grows with the distance and is linear on the screen
    float scale; // 1 / distance in perspective, else 1: makes the rest linear on the screen
    uint32_t front, back; // the colours of both sides, 0x00BBGGRR
    float u, v;           // as in the mesh: each map transforms them
};

struct FACET {
    const VERTEX &a, &b, &c; // with a positive area in this order
    const SURFACE& surface;
    bool isBack;   // it is seen from behind
    float nearest; // depth of a corner
};

// How much a value changes from one pixel to the next, when it is so much larger in the corners b
// and c than in a.
class SLOPES
{
public:
    explicit SLOPES(const FACET& facet)
        : bx(float(facet.b.x - facet.a.x) / 256), by(float(facet.b.y - facet.a.y) / 256),
          cx(float(facet.c.x - facet.a.x) / 256), cy(float(facet.c.y - facet.a.y) / 256),
          perArea(1 / (bx * cy - cx * by))
    {
    }

    template<class Value> Value Right(Value b, Value c) const
    {
        return (b * cy - c * by) * perArea;
    }
    template<class Value> Value Down(Value b, Value c) const { return (c * bx - b * cx) * perArea; }
    float PerArea() const { return perArea; } // 1 / twice the facet's area

private:
    const float bx, by, cx, cy; // from a, in pixels
    const float perArea;
};
