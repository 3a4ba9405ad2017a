// Cuts flat polygons with holes into triangles, with GLU's tesselator. The engine creates it under
// the class name "polygon_tesselator".
#include "Foundation/E3GCModule.h"
#include "GCore.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <GL/glu.h>
#include <memory>
#include <new>
#include <numeric>
#include <vector>

namespace
{

constexpr const char* CLASSNAME = "polygon_tesselator";

using CALLBACK = void (*)();

// GLU hands the corners back by the address of their index here.
class PolygonTesselator final : public e3_TESSELATOR
{
public:
    PolygonTesselator() : glu(gluNewTess(), gluDeleteTess)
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

    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return CLASSNAME; }

    E3RESULT Tesselate(const _point2d* points, const uint32_t* sizes, uint32_t holes,
                       uint32_t* triangleCount, e3_TRIANGLE** list) override
    {
        triangles.clear();
        corner = 0;
        error = 0;
        *triangleCount = 0;
        *list = nullptr;
        const size_t count = std::accumulate(sizes, sizes + holes + 1, size_t(0));
        if (!std::all_of(points, points + count, [](const _point2d& point) {
                return std::isfinite(point.x) && std::isfinite(point.y);
            }))
            return 0; // GLU would never end, or crash
        try {
            AddContours(points, sizes, holes + 1);
        } catch (const std::bad_alloc&) {
            return E3_OUTOFMEMORY;
        }
        if (error || triangles.empty())
            return error == GLU_OUT_OF_MEMORY ? E3_OUTOFMEMORY : 0;
        for (size_t i = 1; i < triangles.size(); ++i)
            triangles[i - 1].next = &triangles[i];
        *triangleCount = static_cast<uint32_t>(triangles.size());
        *list = &triangles[0];
        return 1;
    }

private:
    void AddContours(const _point2d* points, const uint32_t* sizes, uint32_t contourCount)
    {
        struct CORNER {
            double position[3];
            uint32_t index;
        };
        // All memory is had before GLU begins: it must not be left in the middle of a polygon.
        std::vector<CORNER> input(std::accumulate(sizes, sizes + contourCount, size_t(0)));

        gluTessNormal(glu.get(), 0, 0, IsClockwise(points, sizes[0]) ? -1 : 1);
        gluTessBeginPolygon(glu.get(), this);
        for (uint32_t contour = 0, index = 0; contour < contourCount; ++contour) {
            gluTessBeginContour(glu.get());
            for (const uint32_t end = index + sizes[contour]; index < end; ++index) {
                input[index] = {{points[index].x, points[index].y, 0}, index};
                gluTessVertex(glu.get(), input[index].position, &input[index].index);
            }
            gluTessEndContour(glu.get());
        }
        gluTessEndPolygon(glu.get());
    }

    // The triangles turn the same way as the outline.
    static bool IsClockwise(const _point2d* points, uint32_t count)
    {
        double area = 0;
        for (uint32_t i = 0; i < count; ++i) {
            const _point2d &a = points[i], &b = points[(i + 1) % count];
            area += a.x * b.y - b.x * a.y;
        }
        return area < 0;
    }

    // Called from C, which no exception may pass.
    static void AddCorner(void* corner, void* self)
    {
        auto& me = *static_cast<PolygonTesselator*>(self);
        try {
            if (me.corner == 0)
                me.triangles.emplace_back();
        } catch (const std::bad_alloc&) {
            me.error = GLU_OUT_OF_MEMORY;
        }
        if (me.error)
            return;
        me.triangles.back().vertices[me.corner] = *static_cast<uint32_t*>(corner);
        me.corner = (me.corner + 1) % 3;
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

    static void Fail(GLenum code, void* self)
    {
        static_cast<PolygonTesselator*>(self)->error = code;
    }
    static void IgnoreEdge(GLboolean) {}

    std::unique_ptr<GLUtesselator, decltype(&gluDeleteTess)> glu;
    std::deque<e3_TRIANGLE> triangles; // grows without moving what is there
    int corner = 0;                    // the next one of the last triangle
    GLenum error = 0;
};

} // namespace

const E3MODULE e3_module = {.classes = {{CLASSNAME, L"Polygon tesselator", 0,
                                         []() -> e3_EXTENSION* { return new PolygonTesselator; }}}};
