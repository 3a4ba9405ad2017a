/*
 * Turns a string into a flat mesh of filled letters in a 3D scene, or into the width and height
 * that it takes up. Both go through Find, which keys a cache by the text and on a miss asks the
 * host for outlines. Triangulate splits those into groups of contours, AddGroup sorts outer
 * contours from holes, and AddPolygon has each outer contour triangulated with its holes. The
 * cached result stays in outline units, so one entry serves every height, position and direction.
 * Cache and font directory sit in one static without a lock, and the directory has to be set
 * before the first text is looked up.
 */
#include "Tools/V4CTextInterface.h"

#include "common/RecentMap.h"
#include "GCore.h"
#include "Tools/V4CTesselator.h"
#include "V4CTeruInstance.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string>
#include <vector>

namespace
{

// In UTF-16 units. UTF16StrLen stops here, so texts that agree in their first 1024 units share one
// cache entry.
constexpr int LONGESTTEXT = 1024;
constexpr size_t KEPTTEXTS = 4096; // a measurement that follows the mouse shows ever new values

constexpr int GROUPSTART = 0x8000; // in the start of a contour: an outer one, with a new group

struct RECT2D {
    // Starts inside out, so that the first Add sets both corners. A rectangle that got no point
    // keeps a negative size, which the callers recognise by size.y > 0 being false.
    POINT2D min{1e22f, 1e22f}, max{-1e22f, -1e22f};

    void Add(const POINT2D& p)
    {
        min = {std::min(min.x, p.x), std::min(min.y, p.y)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y)};
    }
    bool Contains(const _point2d& p) const
    {
        return min.x <= p.x && p.x <= max.x && min.y <= p.y && p.y <= max.y;
    }
};

struct v4c_t_loop {
    std::vector<_point2d> points; // without a repeated end
    RECT2D bounds;
    bool group_start = false;
    // -1 marks an outer contour, anything else an index into the GROUP, so the group mustn't be
    // reordered once FindParents has run.
    int parent = -1; // the contour of the same group that encloses it
};
using GROUP = std::vector<v4c_t_loop>;

struct v4c_tri {
    // Indices into mPoints, counted from 0, unlike those that the triangulator writes.
    int corners[3];
};

// A triangulated text in the units of its outlines, where y runs down.
struct v4cTesselationCacheNode {
    std::vector<POINT2D> mPoints;
    std::vector<v4c_tri> mTriangles;
    // With 3 by 1, an unknown text measures three times as wide as high: 30 by 10 for a height of
    // 10. It has no triangles, so no mesh comes of it.
    RECT2D mBounds{{0, 0}, {3, 1}}; // of all outlines; this is what stands for unknown ones
};

struct V4CKQTextStatics {
    std::optional<std::u16string> mFontDirectory;
    RecentMap<std::u16string, v4cTesselationCacheNode> mCache{KEPTTEXTS};
};
V4CKQTextStatics sKQTextStatics;

// Equal to the triangulator, which fails on such neighbours.
bool AreEqual(const _point2d& a, const _point2d& b)
{
    constexpr double EPSILON = 1e-7;
    return std::abs(a.x - b.x) <= EPSILON && std::abs(a.y - b.y) <= EPSILON;
}

// Positive when the loop runs counter-clockwise with y taken as upwards: (0,0), (1,0), (1,1),
// (0,1) gives 2. An empty loop gives 0, as the wrapped index is never used.
double SignedArea(const std::vector<_point2d>& loop) // twice the area
{
    double sum = 0;
    for (size_t i = 0, previous = loop.size() - 1; i < loop.size(); previous = i++)
        sum += loop[previous].x * loop[i].y - loop[i].x * loop[previous].y;
    return sum;
}

// The triangulator wants outer contours and holes to run opposite ways.
void v4c_set_loop_direction(std::vector<_point2d>& loop, bool isHole)
{
    const double area = SignedArea(loop);
    if (isHole ? area > 0 : area < 0)
        std::reverse(loop.begin(), loop.end());
}

// A point on the edge is inside.
bool pointInPolygon(const v4c_t_loop& loop, const _point2d& p)
{
    constexpr double LEVEL = 1e-5, ONEDGE = 1e-4;
    if (!loop.bounds.Contains(p))
        return false;
    bool isInside = false;
    const _point2d* previous = &loop.points.back();
    for (const _point2d& next : loop.points) {
        const _point2d& a = *std::exchange(previous, &next);
        // Comparing with > on both ends counts a corner at the level of p once: for p.y = 5, an
        // edge from 0 to 5 is skipped and the next, from 5 to 10, is counted. Level edges drop
        // out, as do those with both ends to the right of p.
        if ((a.y > p.y) == (next.y > p.y) || (p.x < a.x && p.x < next.x))
            continue;
        // Only when p lies between the ends in x is the crossing worked out. From (0,0) to (4,4)
        // with p at (3,1) it is x = 1, left of p, so the edge counts. With both ends to the left
        // it counts straight away.
        if (p.x <= a.x || p.x <= next.x) {
            const double rise = next.y - a.y;
            // An edge that hardly rises would have a tiny divisor, so its first end stands for the
            // crossing.
            const double x =
                std::abs(rise) < LEVEL ? a.x : a.x + (next.x - a.x) * (p.y - a.y) / rise;
            if (std::abs(p.x - x) < ONEDGE)
                return true;
            if (p.x < x)
                continue;
        }
        isInside = !isInside;
    }
    return isInside;
}

bool Encloses(const v4c_t_loop& outer, const v4c_t_loop& inner)
{
    constexpr size_t TESTED = 5; // points tell enough
    return std::all_of(inner.points.begin(),
                       inner.points.begin() + std::min(TESTED, inner.points.size()),
                       [&](const _point2d& p) { return pointInPolygon(outer, p); });
}

void FindParents(GROUP& group)
{
    for (size_t a = 0; a < group.size(); ++a)
        for (size_t b = 0; b < group.size(); ++b)
            if (a != b && Encloses(group[a], group[b]))
                group[b].parent = static_cast<int>(a);
}

// An outer contour with its holes.
void AddPolygon(const std::vector<const v4c_t_loop*>& loops, v4cTesselationCacheNode& text)
{
    std::vector<int> sizes;
    std::vector<_point2d> vertices(1); // numbered from 1
    for (const v4c_t_loop* const loop : loops) {
        sizes.push_back(static_cast<int>(loop->points.size()));
        vertices.insert(vertices.end(), loop->points.begin(), loop->points.end());
    }
    // More than the n + 2h - 2 that can be written: an outer square with a square hole yields 8
    // triangles and gets room for 13.
    std::vector<v4c_tri> triangles(vertices.size() + 2 * loops.size());
    const int count = v4c_char_tesselator::triangulate_polygon(
        static_cast<int>(sizes.size()), sizes.data(),
        reinterpret_cast<const double(*)[2]>(vertices.data()),
        reinterpret_cast<int(*)[3]>(triangles.data()));
    // Leaves before anything is appended, so a polygon that fails is missing from the text while
    // the others remain.
    if (count <= 0)
        return;
    // Takes the triangulator's numbers from 1 to places in mPoints: with 10 points already there,
    // before is 9 and corner 1 becomes index 10.
    const int before = static_cast<int>(text.mPoints.size()) - 1;
    for (size_t i = 1; i < vertices.size(); ++i)
        text.mPoints.emplace_back(static_cast<float>(vertices[i].x),
                                  static_cast<float>(vertices[i].y));
    for (int i = 0; i < count; ++i) {
        const auto& [a, b, c] = triangles[i].corners;
        text.mTriangles.push_back({{a + before, b + before, c + before}});
    }
}

// What lies in a hole isn't drawn.
void AddGroup(GROUP& group, v4cTesselationCacheNode& text)
{
    // Has to come first, since the direction of a contour depends on whether it has a parent.
    FindParents(group);
    for (v4c_t_loop& loop : group)
        v4c_set_loop_direction(loop.points, loop.parent != -1);
    for (size_t outer = 0; outer < group.size(); ++outer) {
        if (group[outer].parent != -1)
            continue;
        std::vector<const v4c_t_loop*> loops{&group[outer]};
        for (const v4c_t_loop& hole : group)
            if (hole.parent == static_cast<int>(outer))
                loops.push_back(&hole);
        AddPolygon(loops, text);
    }
}

// False for a contour without an area, such as a closing move.
bool ReadLoop(const double* coordinates, size_t first, size_t end, v4c_t_loop& loop, RECT2D& bounds)
{
    for (size_t i = first; i < end; ++i) {
        const _point2d point(coordinates[2 * i], coordinates[2 * i + 1]);
        // A contour with such a coordinate is dropped before it can touch the bounds of the text.
        if (!std::isfinite(point.x) || !std::isfinite(point.y))
            return false;
        loop.bounds.Add({static_cast<float>(point.x), static_cast<float>(point.y)});
        if (loop.points.empty() || !AreEqual(loop.points.back(), point))
            loop.points.push_back(point);
    }
    // Outlines may repeat their first point at the end, even several times, which the triangulator
    // doesn't accept.
    while (loop.points.size() > 1 && AreEqual(loop.points.front(), loop.points.back()))
        loop.points.pop_back();
    // Done before the contour is judged, so one without an area still widens the text.
    bounds.Add(loop.bounds.min);
    bounds.Add(loop.bounds.max);
    return loop.points.size() >= 3 && SignedArea(loop.points) != 0;
}

// Each start is the index of a contour's first point, and the contour ends where the next one
// starts. Starts that don't rise, point past the coordinates or don't open with a group discard
// the whole text, which then has the bounds of an unknown one.
v4cTesselationCacheNode Triangulate(const std::vector<double>& coordinates,
                                    const std::vector<short>& starts)
{
    v4cTesselationCacheNode text;
    text.mBounds = {};
    const size_t count = coordinates.size() / 2;
    GROUP group;
    for (size_t i = 0; i < starts.size(); ++i) {
        const auto place = [&](size_t contour) -> size_t {
            // A short with the top bit set turns negative as an int, so the upper half has to be
            // masked off too: 0x8005 becomes 5. The place after the last contour is the number of
            // points.
            return contour < starts.size() ? starts[contour] & ~GROUPSTART & 0xFFFF : count;
        };
        const bool isGroupStart = starts[i] & GROUPSTART;
        if (place(i) >= place(i + 1) || place(i + 1) > count || (i == 0 && !isGroupStart))
            return {};
        if (isGroupStart) {
            // Finishes the group before; at the first contour that one is still empty and adds
            // nothing. The last group is added after the loop.
            AddGroup(group, text);
            group.clear();
        }
        v4c_t_loop loop;
        if (ReadLoop(coordinates.data(), place(i), place(i + 1), loop, text.mBounds))
            group.push_back(std::move(loop));
    }
    AddGroup(group, text);
    return text;
}

// Texts without outlines are kept, too: the host is asked once for each.
const v4cTesselationCacheNode& Find(V4CTeruInstance* instance, const char16_t* text)
{
    // The directory isn't part of the key, so a text that was looked up before it was set keeps
    // its earlier result.
    const std::u16string key(text, v4cKQText::UTF16StrLen(text));
    if (const v4cTesselationCacheNode* const known = sKQTextStatics.mCache.Find(key))
        return *known;
    const std::u16string directory = sKQTextStatics.mFontDirectory.value_or(u"");
    std::vector<double> coordinates;
    std::vector<short> starts;
    const bool isKnown = instance->GetTextVectors(
        reinterpret_cast<const short*>(key.c_str()),
        directory.empty() ? nullptr : reinterpret_cast<const short*>(directory.c_str()),
        coordinates, starts);
    return sKQTextStatics.mCache.Add(key, isKnown ? Triangulate(coordinates, starts)
                                                  : v4cTesselationCacheNode());
}

} // namespace

// Counts units, not characters, so a surrogate pair is 2. Null has length 0, and a longer text
// counts as 1024.
int v4cKQText::UTF16StrLen(const char16_t* text)
{
    int length = 0;
    while (text && length < LONGESTTEXT && text[length])
        ++length;
    return length;
}

char16_t* v4cKQText::UTF16StrCat(char16_t* target, int capacity, const char16_t* source)
{
    const int before = UTF16StrLen(target), added = UTF16StrLen(source);
    if (!target || !source || before + added > capacity)
        return target;
    char16_t* const end = std::copy_n(source, added, target + before);
    *end = 0;
    return end + 1;
}

bool v4cKQText::toUTF16(const char* source, char16_t* target, int size)
{
    if (!source || !target)
        return false;
    const std::string_view text(source);
    // The terminating zero needs a place as well: four characters take a size of 5. When it fails,
    // the target is left untouched.
    if (size <= static_cast<int>(text.size()))
        return false;
    *std::transform(text.begin(), text.end(), target,
                    [](char c) { return static_cast<unsigned char>(c); }) = 0;
    return true;
}

void v4cKQText::SetAdditionalFontDirectory(const char16_t* directory)
{
    // The first call wins, even with an empty directory, for which Find hands the host null. As
    // the string is never replaced, the pointer from GetAdditionalFontDirectory stays good.
    if (!sKQTextStatics.mFontDirectory)
        sKQTextStatics.mFontDirectory.emplace(directory, UTF16StrLen(directory));
}

const char16_t* v4cKQText::GetAdditionalFontDirectory()
{
    return sKQTextStatics.mFontDirectory ? sKQTextStatics.mFontDirectory->c_str() : nullptr;
}

// origin is the start of the text at half its height. direction and vertical should have length 1,
// as they are multiplied by the scaled distances. Returns null when there is nothing to draw.
e3_NODE* v4cKQText::GenerateKQMeshFromString(V4CTeruInstance* instance, TSCENE3D* scene,
                                             const char16_t* text, POINT3D origin,
                                             POINT3D direction, const POINT3D& vertical,
                                             float height, bool reversed, bool visible)
{
    const v4cTesselationCacheNode& flat = Find(instance, text);
    const POINT2D min = flat.mBounds.min, size = flat.mBounds.max - min;
    if (flat.mTriangles.empty() || !(size.y > 0))
        return nullptr;
    // The text's own outlines are stretched to height, not the font's line. Outlines 500 high give
    // 0.02 for a height of 10.
    const float scale = height / size.y;
    if (reversed) {
        // Starts at the far end and runs back, so the text covers the same stretch but reads from
        // the other side.
        origin += direction * (scale * size.x);
        direction = -direction;
    }

    // A hidden text that isn't part of the model leaves its section and its shadow as they are.
    const e3_PTR<TOBJ3D> mesh(new TOBJ3D(scene));
    mesh->flags |= e3_FLAG_AUXILIARY;
    mesh->CreatePoints(static_cast<uint32_t>(flat.mPoints.size()), true);
    std::transform(flat.mPoints.begin(), flat.mPoints.end(), mesh->points, [&](const POINT2D& p) {
        return origin + direction * (scale * (p.x - min.x)) -
               vertical * (scale * (p.y - min.y - size.y * 0.5f));
    });
    mesh->CreateFaces(static_cast<uint32_t>(flat.mTriangles.size()), 3, false);
    for (size_t i = 0; i < flat.mTriangles.size(); ++i)
        std::copy_n(flat.mTriangles[i].corners, 3, mesh->faces[i]);
    mesh->SetParam(e3_PARAM_SHOWHIDDEN, true, e3_VALUE_BOOL);
    e3_CONTEXT* const context = scene->GetContext(nullptr);
    mesh->PostProcess(nullptr, context);
    mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, scene->activeViewport, context);
    e3_NODE* const node = scene->CreateChild(!visible * e3_FLAG_HIDDEN, nullptr, nullptr);
    node->renderMode = RENDER_MODE_SOLID;
    node->SetObject(mesh.get());
    return node;
}

void v4cKQText::GetStringBounds(V4CTeruInstance* instance, const char16_t* text, float height,
                                float& width, float& outHeight)
{
    const RECT2D& bounds = Find(instance, text).mBounds;
    const POINT2D size = bounds.max - bounds.min;
    // True for a known text without any contour, whose bounds are still inside out. It measures 0
    // by 0, and the division is avoided.
    const bool isEmpty = !(size.y > 0);
    width = isEmpty ? 0 : size.x * (height / size.y);
    outHeight = isEmpty ? 0 : height;
}
