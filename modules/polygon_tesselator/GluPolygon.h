// Cuts a polygon with holes into triangles, with GLU's tesselator.
#pragma once

#include <array>
#include <cstdint>
#include <GL/glu.h>
#include <memory>
#include <new>
#include <numeric>
#include <span>
#include <vector>

class GluPolygon
{
public:
    using CORNER = std::array<double, 3>;

    GluPolygon() : glu(gluNewTess(), gluDeleteTess)
    {
        if (!glu)
            throw std::bad_alloc();
        gluTessProperty(glu.get(), GLU_TESS_WINDING_RULE, GLU_TESS_WINDING_ODD);
        gluTessCallback(glu.get(), GLU_TESS_VERTEX_DATA, reinterpret_cast<CALLBACK>(AddCorner));
        gluTessCallback(glu.get(), GLU_TESS_COMBINE_DATA, reinterpret_cast<CALLBACK>(Combine));
        gluTessCallback(glu.get(), GLU_TESS_ERROR_DATA, reinterpret_cast<CALLBACK>(Fail));
        // With this one GLU gives single triangles, no strips and fans.
        gluTessCallback(glu.get(), GLU_TESS_EDGE_FLAG, reinterpret_cast<CALLBACK>(IgnoreEdge));
    }

    // Three numbers of corners for each triangle, until the next call; none when GLU fails. The
    // corners of all contours must be finite, or GLU never ends. A normal of 0 lets it find one.
    std::span<const uint32_t> Cut(std::span<CORNER> corners, std::span<const uint32_t> sizes,
                                  const CORNER& normal)
    {
        triangles.clear();
        error = 0;
        // All memory is had before GLU begins: it must not be left in the middle of a polygon.
        numbers.resize(corners.size());
        std::iota(numbers.begin(), numbers.end(), 0);
        gluTessNormal(glu.get(), normal[0], normal[1], normal[2]);
        gluTessBeginPolygon(glu.get(), this);
        size_t corner = 0;
        for (const uint32_t size : sizes) {
            gluTessBeginContour(glu.get());
            for (const size_t end = corner + size; corner < end; ++corner)
                gluTessVertex(glu.get(), corners[corner].data(), &numbers[corner]);
            gluTessEndContour(glu.get());
        }
        gluTessEndPolygon(glu.get());
        if (error == GLU_OUT_OF_MEMORY)
            throw std::bad_alloc();
        if (error)
            triangles.clear();
        return triangles;
    }

private:
    using CALLBACK = void (*)();

    // Called from C, which no exception may pass.
    static void AddCorner(void* corner, void* self)
    {
        auto& me = *static_cast<GluPolygon*>(self);
        try {
            if (!me.error)
                me.triangles.push_back(*static_cast<uint32_t*>(corner));
        } catch (const std::bad_alloc&) {
            me.error = GLU_OUT_OF_MEMORY;
        }
    }

    // Where edges cross or points coincide, the corner with the greatest part in the new one takes
    // its place: there are no new points.
    static void Combine(const double*, void* const* from, const float* weights, void** out, void*)
    {
        int greatest = 0;
        for (int i = 1; i < 4; ++i)
            if (from[i] && weights[i] > weights[greatest])
                greatest = i;
        *out = from[greatest];
    }

    static void Fail(GLenum code, void* self) { static_cast<GluPolygon*>(self)->error = code; }
    static void IgnoreEdge(GLboolean) {}

    std::unique_ptr<GLUtesselator, decltype(&gluDeleteTess)> glu;
    std::vector<uint32_t> numbers; // of the corners: GLU hands them back by address
    std::vector<uint32_t> triangles;
    GLenum error = 0;
};
