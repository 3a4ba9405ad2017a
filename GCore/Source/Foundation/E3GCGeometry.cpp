#include "Foundation/E3GCGeometry.h"

#include "common/Random15.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCBox.h"
#include "Scene/E3GCSceneGeometry.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <new>
#include <numbers>
#include <numeric>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

namespace
{

// Language texts.
enum : int {
    TEXT_NOTESSELATOR = 57,
    TEXT_NOTRIANGLES = 58,
    TEXT_BADINDEX = 59,
    TEXT_NOPLANE = 60,
};

constexpr int MAXRETRIES = 40;
constexpr double GRID = 1000; // 2D points are spread over this range

// One for each thread that shares a loop. A module that couldn't make them is not asked again.
struct TRIANGULATOR {
    e3_PTR<e3_TESSELATOR> tesselator;
    e3_TRIANGLE onlyTriangle; // the answer for polygons of three points without a plane
};
std::vector<TRIANGULATOR> triangulators;
bool m_btrycreate_tesselator = true;

void Tell(e3_CONTEXT* context, int text)
{
    if (context)
        context->Message(nullptr, L"%s", Lstr(text));
}

// Marks the edges that join neighbours of one contour. To the tesselator, corners at one point are
// one, and it names any of them: where a contour is closed, or leads into a hole and back.
void MarkOutline(e3_TRIANGLE* triangles, const _point2d* points, const uint32_t* sizes,
                 uint32_t contourCount)
{
    if (!triangles)
        return;
    const uint32_t count = std::accumulate(sizes, sizes + contourCount, 0u);
    std::vector<uint32_t> order(count), corners(count); // the first corner at the same point
    std::iota(order.begin(), order.end(), 0);
    std::sort(order.begin(), order.end(), [points](uint32_t a, uint32_t b) {
        return std::tie(points[a].x, points[a].y, a) < std::tie(points[b].x, points[b].y, b);
    });
    for (uint32_t i = 0; i < count; ++i)
        corners[order[i]] =
            i && points[order[i]] == points[order[i - 1]] ? corners[order[i - 1]] : order[i];

    std::vector<std::pair<uint32_t, uint32_t>> outline;
    outline.reserve(count);
    for (uint32_t contour = 0, start = 0; contour < contourCount; start += sizes[contour++])
        for (uint32_t i = 0; i < sizes[contour]; ++i)
            outline.push_back(
                std::minmax({corners[start + i], corners[start + (i + 1) % sizes[contour]]}));
    std::sort(outline.begin(), outline.end());

    for (; triangles; triangles = triangles->next) {
        triangles->edges = 0;
        for (int k = 0; k < 3; ++k) {
            const std::pair<uint32_t, uint32_t> edge = std::minmax(
                {corners[triangles->vertices[k]], corners[triangles->vertices[(k + 1) % 3]]});
            if (std::binary_search(outline.begin(), outline.end(), edge))
                triangles->edges |= 1 << k;
        }
    }
}

// Spreads the points over the grid, on each axis by itself.
void FitToGrid(_point2d* points, uint32_t count)
{
    const auto [minX, maxX] = std::minmax_element(
        points, points + count, [](const _point2d& a, const _point2d& b) { return a.x < b.x; });
    const auto [minY, maxY] = std::minmax_element(
        points, points + count, [](const _point2d& a, const _point2d& b) { return a.y < b.y; });
    const _point2d min(minX->x, minY->y), size(maxX->x - minX->x, maxY->y - minY->y);
    if (!(size.x > 0 && size.y > 0))
        return;
    for (uint32_t i = 0; i < count; ++i)
        points[i] = {(points[i].x - min.x) * GRID / size.x, (points[i].y - min.y) * GRID / size.y};
}

// One text, since a person may have to close each message. A few corners tell where it is.
std::wstring Describe(const POINT3D* points, const uint32_t* indices, uint32_t count,
                      const POINT3D& normal)
{
    constexpr uint32_t MOST = 10;
    wchar_t line[128];
    e3sprintf(line, std::size(line), L"%s polygon with %d vertices", Lstr(TEXT_NOTRIANGLES), count);
    std::wstring text = line;
    for (uint32_t i = 0; i < std::min(count, MOST); ++i) {
        const POINT3D& point = points[indices[i]];
        e3sprintf(line, std::size(line), L"\n%d (%g,%g,%g)", i, point.x, point.y, point.z);
        text += line;
    }
    if (count > MOST)
        text += L"\n...";
    e3sprintf(line, std::size(line), L"\nn (%g,%g,%g)", normal.x, normal.y, normal.z);
    return text + line;
}

// Corners that repeat the one before them count once, as at the end of a closed contour.
uint32_t CountCorners(const POINT3D* points, const uint32_t* indices, uint32_t size)
{
    uint32_t count = 0;
    for (uint32_t i = 0; i < size; ++i)
        count += points[indices[i]] != points[indices[i ? i - 1 : size - 1]];
    return count;
}

// Whether the triangles have the area that the outline encloses; else some lie over others.
bool HaveItsArea(const e3_TRIANGLE* triangles, const _point2d* points, uint32_t count)
{
    constexpr double SAME = 1e-6;

    const auto area = [points](uint32_t a, uint32_t b, uint32_t c) {
        const _point2d ab = points[b] - points[a], ac = points[c] - points[a];
        return ab.x * ac.y - ab.y * ac.x;
    };
    double outline = 0, sum = 0;
    for (uint32_t k = 2; k < count; ++k)
        outline += area(0, k - 1, k);
    for (; triangles; triangles = triangles->next)
        sum +=
            std::fabs(area(triangles->vertices[0], triangles->vertices[1], triangles->vertices[2]));
    return std::fabs(std::fabs(outline) - sum) <= SAME * sum;
}

// That of the enclosed area: the turns at the corners don't tell, since a star has as many to the
// left as to the right. Where the area is nothing, as in an 8, the largest corner must do. Nothing
// when the corners lie on one line.
std::optional<_point3d> FindNormal(const POINT3D* points, const uint32_t* indices, uint32_t size)
{
    constexpr double NOTHING = 1e-6;

    const _point3d origin(points[indices[0]]);
    _point3d area, largest;
    for (uint32_t k = 0; k + 2 < size; ++k) {
        const POINT3D &a = points[indices[k]], &b = points[indices[k + 1]],
                      &c = points[indices[k + 2]];
        area += Cross(_point3d(b) - origin, _point3d(c) - origin);
        const _point3d corner = Cross(_point3d(b - a), _point3d(c - a));
        if (corner.Length() > largest.Length())
            largest = corner;
    }
    if (largest == _point3d())
        return {};
    return (area.Length() > NOTHING * largest.Length() ? area : largest).Normalize();
}

POINT3D FindCentroid(const POINT3D* points, const uint32_t* indices, uint32_t count)
{
    POINT3D centroid;
    for (uint32_t i = 0; i < count; ++i)
        centroid += points[indices[i]];
    return centroid /= static_cast<float>(count);
}

// Null when there is no distance that is a number.
const POINT3D* FindFarthest(const POINT3D* points, const uint32_t* indices, uint32_t count,
                            const POINT3D& from)
{
    const POINT3D* farthest = nullptr;
    float greatest = -1;
    for (uint32_t i = 0; i < count; ++i) {
        const float distance = (points[indices[i]] - from).Length();
        if (distance > greatest) {
            greatest = distance;
            farthest = &points[indices[i]];
        }
    }
    return farthest;
}

} // namespace

// --- Triangulation

bool e3_GAPI::InitTriangulate(e3_CONTEXT* context)
{
    while (m_btrycreate_tesselator && triangulators.size() < e3WorkerCount()) {
        const e3_PTR<e3_EXTENSION> extension(CreateExtension("polygon_tesselator"));
        const e3_PTR<e3_TESSELATOR> tesselator =
            e3Share(dynamic_cast<e3_TESSELATOR*>(extension.get()));
        if (!tesselator) {
            m_btrycreate_tesselator = false;
            Tell(context, TEXT_NOTESSELATOR);
            break;
        }
        triangulators.push_back({tesselator, {}});
    }
    return e3WorkerNumber() < triangulators.size();
}

void e3_GAPI::DoneTriangulate()
{
    triangulators.clear();
    m_btrycreate_tesselator = true;
}

E3RESULT e3_GAPI::Triangulate2d(_point2d* points, uint32_t* sizes, uint32_t contourCount,
                                uint32_t* triangleCount, e3_TRIANGLE** triangles,
                                e3_CONTEXT* context)
{
    if (!InitTriangulate(context))
        return E3_FAILED;
    if (!contourCount || sizes[0] < 3)
        return E3_NOTFOUND;
    e3_TRIANGLE* list = nullptr;
    const E3RESULT result = triangulators[e3WorkerNumber()].tesselator->Tesselate(
        points, sizes, contourCount - 1, triangleCount, &list);
    if (result == E3_OUTOFMEMORY || !triangles || !list)
        *triangleCount = 0;
    if (triangles)
        *triangles = *triangleCount ? list : nullptr;
    if (*triangleCount)
        MarkOutline(list, points, sizes, contourCount);
    else if (result != E3_OUTOFMEMORY)
        Tell(context, TEXT_NOTRIANGLES);
    return result;
}

E3RESULT e3_GAPI::Triangulate(POINT3D* points, uint32_t pointCount, uint32_t* indices,
                              uint32_t* sizes, uint32_t contourCount, uint32_t flags,
                              uint32_t* triangleCount, e3_TRIANGLE** triangles, e3_CONTEXT* context)
{
    const auto giveUp = [&](E3RESULT result) {
        *triangleCount = 0;
        *triangles = nullptr;
        return result;
    };
    giveUp(0);
    if (!InitTriangulate(context))
        return E3_FAILED;
    const uint32_t total = std::accumulate(sizes, sizes + contourCount, 0u);
    const uint32_t* const bad =
        std::find_if(indices, indices + total, [&](uint32_t index) { return index >= pointCount; });
    if (pointCount < 3)
        return E3_NOTFOUND;
    if (bad != indices + total) {
        wchar_t text[256];
        Lsprintf(text, TEXT_BADINDEX, *bad, pointCount - 1);
        if (context)
            context->Message(nullptr, L"%s", text);
        return E3_NOTFOUND;
    }
    if (total < 3)
        return E3_NOTFOUND;

    std::optional<_point3d> normal = FindNormal(points, indices, sizes[0]);
    if (!normal)
        return TriangulateFlat(points, pointCount, indices, sizes, contourCount, flags,
                               triangleCount, triangles, context);
    const POINT3D centroid = FindCentroid(points, indices, total);
    const POINT3D* const farthest = FindFarthest(points, indices, total, centroid);
    if (!farthest)
        return 0;

    const std::unique_ptr<_point2d[]> flat(new (std::nothrow) _point2d[total]);
    if (!flat)
        return E3_OUTOFMEMORY;
    e3_TESSELATOR* const tesselator = triangulators[e3WorkerNumber()].tesselator.get();
    const uint32_t expected = CountCorners(points, indices, sizes[0]) - 2;
    Random15 random;
    for (int retries = 0;; ++retries) {
        const POINT3D n = POINT3D(*normal).Normalize();
        const POINT3D v = Cross(n, *farthest - centroid).Normalize();
        const POINT3D u = Cross(v, n);
        for (uint32_t i = 0; i < total; ++i) {
            const POINT3D point = points[indices[i]] - centroid;
            flat[i] = {Dot(point, u), Dot(point, v)};
        }
        FitToGrid(flat.get(), total);

        if (tesselator->Tesselate(flat.get(), sizes, contourCount - 1, triangleCount, triangles) ==
            E3_OUTOFMEMORY)
            return giveUp(E3_OUTOFMEMORY);
        if (!*triangles || !*triangleCount) {
            giveUp(0);
            if (context)
                context->Message(nullptr, L"%s", Describe(points, indices, total, n).c_str());
            break;
        }

        // A simple polygon of n corners has n - 2 triangles, and fewer where it comes to a point
        // again. Otherwise its projection overlaps itself, so look at it from elsewhere.
        if (contourCount > 1 || *triangleCount == expected ||
            HaveItsArea(*triangles, flat.get(), total))
            break;
        if (retries == MAXRETRIES) {
            if (context)
                context->Message(
                    nullptr,
                    L"Triangulation of non flat polygon FAILED : vertices: %d triangles %d", total,
                    *triangleCount);
            break;
        }
        const double theta = random() / double(Random15::Max) * std::numbers::pi;
        const double phi = random() / double(Random15::Max) * 2 * std::numbers::pi;
        normal = _point3d(cos(theta), cos(phi) * sin(theta), sin(phi) * sin(theta));
    }

    MarkOutline(*triangles, flat.get(), sizes, contourCount);
    if (!(flags & E3_TRIANGULATE_POSITIONS))
        for (e3_TRIANGLE* triangle = *triangles; triangle; triangle = triangle->next)
            for (uint32_t& vertex : triangle->vertices)
                vertex = indices[vertex];
    return 1;
}

// A polygon whose corners all lie on lines: without the repeated points it may have a plane.
E3RESULT e3_GAPI::TriangulateFlat(POINT3D* points, uint32_t pointCount, uint32_t* indices,
                                  uint32_t* sizes, uint32_t contourCount, uint32_t flags,
                                  uint32_t* triangleCount, e3_TRIANGLE** triangles,
                                  e3_CONTEXT* context)
{
    constexpr float SAME = 1e-20f;

    if (contourCount > 1 || flags & E3_TRIANGULATE_NOFALLBACK || sizes[0] <= 3) {
        Tell(context, TEXT_NOPLANE);
        return 0;
    }
    const std::unique_ptr<uint32_t[]> kept(new (std::nothrow) uint32_t[sizes[0]]);
    const std::unique_ptr<uint32_t[]> positions(new (std::nothrow) uint32_t[sizes[0]]);
    if (!kept || !positions)
        return E3_OUTOFMEMORY;
    uint32_t count = 0;
    for (uint32_t i = 0; i < sizes[0]; ++i) {
        if (i) {
            const POINT3D step = (points[indices[i - 1]] - points[indices[i]]).ABS();
            if (step.x < SAME && step.y < SAME && step.z < SAME)
                continue;
        }
        kept[count] = indices[i];
        positions[count++] = i;
    }
    if (count < 3)
        return 0;
    const bool wantsPositions = flags & E3_TRIANGULATE_POSITIONS;
    if (count == 3) {
        e3_TRIANGLE& triangle = triangulators[e3WorkerNumber()].onlyTriangle;
        triangle = {};
        std::copy_n(wantsPositions ? positions.get() : kept.get(), 3, triangle.vertices);
        triangle.edges = 7;
        *triangles = &triangle;
        *triangleCount = 1;
        return 1;
    }
    const E3RESULT result =
        Triangulate(points, pointCount, kept.get(), &count, 1, flags | E3_TRIANGULATE_NOFALLBACK,
                    triangleCount, triangles, context);
    if (wantsPositions)
        for (e3_TRIANGLE* triangle = *triangles; triangle; triangle = triangle->next)
            for (uint32_t& vertex : triangle->vertices)
                vertex = positions[vertex];
    return result;
}

// --- Triangles

// The weights of a, b and c that give p. Computed on the plane of the two axes on which the
// triangle is largest.
POINT3D e3_GAPI::BaryCoords(const POINT3D& p, const POINT3D& a, const POINT3D& b, const POINT3D& c)
{
    const POINT3D e1 = c - b, e2 = c - a;
    const POINT3D n = Cross(e2, e1);
    const POINT3D size(std::fabs(n.x), std::fabs(n.y), std::fabs(n.z));
    const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
    const int i = (axis + 1) % 3, j = (axis + 2) % 3;
    const float wa = (e1[i] * (p[j] - b[j]) - e1[j] * (p[i] - b[i])) / n[axis];
    const float wb = (-e2[i] * (p[j] - c[j]) + e2[j] * (p[i] - c[i])) / n[axis];
    return {wa, wb, static_cast<float>(1.0 - wa - wb)};
}

bool e3_GAPI::FaceNormal(const POINT3D* a, const POINT3D* b, const POINT3D* c, float& x, float& y,
                         float& z)
{
    return CalcABCDf(a, b, c, x, y, z);
}

void e3_GAPI::FaceABCD(const POINT3D* a, const POINT3D* b, const POINT3D* c, float& A, float& B,
                       float& C, float& D)
{
    double plane[4];
    if (!_CalcABCD(a, b, c, plane[0], plane[1], plane[2], plane[3]))
        return;
    A = static_cast<float>(plane[0]);
    B = static_cast<float>(plane[1]);
    C = static_cast<float>(plane[2]);
    D = static_cast<float>(plane[3]);
}

// --- Overlap of a triangle and a box

bool e3_GAPI::TriBoxOverlap(const POINT3D* triangle, const BOX3D* box)
{
    float center[3], half[3], vertices[3][3];
    for (int axis = 0; axis < 3; ++axis) {
        center[axis] = (box->min[axis] + box->max[axis]) / 2;
        half[axis] = (box->max[axis] - box->min[axis]) / 2;
        for (int k = 0; k < 3; ++k)
            vertices[k][axis] = triangle[k][axis];
    }
    const bool isInside = std::any_of(triangle, triangle + 3, [&](const POINT3D& p) {
        return p.x > box->min.x && p.x < box->max.x && p.y > box->min.y && p.y < box->max.y &&
               p.z > box->min.z && p.z < box->max.z;
    });
    return isInside || triBoxOverlap(center, half, vertices);
}

// The box is centred at the origin; the plane is normal . x + d = 0.
bool planeBoxOverlap(const float normal[3], float d, const float maxbox[3])
{
    float nearest = d, farthest = d;
    for (int axis = 0; axis < 3; ++axis) {
        const float reach = std::fabs(normal[axis]) * maxbox[axis];
        nearest -= reach;
        farthest += reach;
    }
    return nearest <= 0 && farthest >= 0;
}

// Two convex bodies are apart when some axis separates them. For these two it is enough to try the
// box's axes, the triangle's normal, and the cross products of their edges.
bool triBoxOverlap(const float boxcenter[3], const float boxhalfsize[3], const float triverts[3][3])
{
    POINT3D v[3];
    for (int k = 0; k < 3; ++k)
        for (int axis = 0; axis < 3; ++axis)
            v[k][axis] = triverts[k][axis] - boxcenter[axis];
    const POINT3D half(boxhalfsize[0], boxhalfsize[1], boxhalfsize[2]);

    const auto separates = [&](const POINT3D& axis) {
        const float p[3] = {Dot(axis, v[0]), Dot(axis, v[1]), Dot(axis, v[2])};
        const float reach = Dot(half, POINT3D(axis).ABS());
        return *std::min_element(p, p + 3) > reach || *std::max_element(p, p + 3) < -reach;
    };
    constexpr POINT3D AXES[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    if (std::any_of(AXES, AXES + 3, separates))
        return false;

    const POINT3D edges[3] = {v[1] - v[0], v[2] - v[1], v[0] - v[2]};
    const POINT3D n = Cross(edges[0], edges[1]);
    const float normal[3] = {n.x, n.y, n.z};
    if (!planeBoxOverlap(normal, -Dot(n, v[0]), boxhalfsize))
        return false;
    for (const POINT3D& edge : edges)
        for (const POINT3D& axis : AXES)
            if (separates(Cross(axis, edge)))
                return false;
    return true;
}
