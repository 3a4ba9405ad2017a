// What becomes of a frame's entries before they are pixels: points, cuts, and the way into tiles.
#include "Raster.h"

#include "Tile.h"

#include <algorithm>
#include <cmath>

namespace
{

// So far out edges can still be computed; what reaches further is cut.
constexpr float FARTHEST = 16000;

// What a step of the level counts for, as a part of the distance.
constexpr float LEVELSTEP = 1 / 1024.f;

// Odd sizes and places, which lead nowhere, give an end of the range.
int Fixed(float pixels)
{
    constexpr float MOST = 2 * FARTHEST;
    return Floor(std::min(MOST, std::max(-MOST, pixels)) * 256 + 0.5f);
}

POINTS Turn(const matrix3d& matrix, const POINTS& p)
{
    const auto& m = matrix.m;
    return {p.x * m[0][0] + p.y * m[1][0] + p.z * m[2][0],
            p.x * m[0][1] + p.y * m[1][1] + p.z * m[2][1],
            p.x * m[0][2] + p.y * m[1][2] + p.z * m[2][2]};
}

POINTS Transform(const matrix3d& matrix, const POINTS& points)
{
    const POINTS p = Turn(matrix, points);
    return {p.x + matrix.m[3][0], p.y + matrix.m[3][1], p.z + matrix.m[3][2]};
}

} // namespace

struct RASTER::CORNER {
    POINT3D point; // in camera space
    FLOAT4 front = {}, back = {};
    float u = 0, v = 0;
};

RASTER::RASTER() = default;
RASTER::~RASTER() = default;

void RASTER::Clear()
{
    entries.clear();
    surfaces.clear();
    lastGroup = 0;
    vertexCount = elementCount = 0;
}

void RASTER::Forget()
{
    Clear();
    paintedEntries.clear();
    paintedSurfaces.clear();
    look = {};
}

// --- The list

uint32_t RASTER::AddSurfaces(std::span<SURFACE> group)
{
    if (surfaces.size() - lastGroup == group.size() &&
        std::equal(group.begin(), group.end(), surfaces.begin() + lastGroup, SURFACE::HasSameLook))
        return uint32_t(lastGroup);
    lastGroup = surfaces.size();
    std::move(group.begin(), group.end(), std::back_inserter(surfaces));
    return uint32_t(lastGroup);
}

RASTER::ENTRY& RASTER::Add(const PLACE& place, uint32_t surface, size_t count)
{
    ENTRY& entry = entries.emplace_back();
    entry.place = place;
    entry.surface = surface;
    entry.firstVertex = vertexCount;
    entry.firstElement = elementCount;
    entry.count = uint32_t(count);
    elementCount += uint32_t(count);
    return entry;
}

void RASTER::AddMesh(std::shared_ptr<const MESHCOPY> copy, const PLACE& place,
                     uint32_t firstSurface, uint32_t firstTriangle, uint32_t count)
{
    ENTRY& entry = Add(place, firstSurface, count);
    entry.firstTriangle = firstTriangle;
    vertexCount += uint32_t(copy->corners.size());
    entry.copy = std::move(copy);
}

// Most of these come one by one: what continues the last entry joins it.
template<class Element>
void RASTER::AddElements(std::vector<Element> ENTRY::*list, std::span<const Element> elements,
                         const PLACE& place, uint32_t surface, float size)
{
    if (elements.empty())
        return;
    const bool joins = !entries.empty() && !(entries.back().*list).empty() &&
                       entries.back().surface == surface && entries.back().size == size &&
                       entries.back().place == place;
    ENTRY& entry = joins ? entries.back() : Add(place, surface, 0);
    entry.size = size;
    entry.count += uint32_t(elements.size());
    elementCount += uint32_t(elements.size());
    (entry.*list).insert((entry.*list).end(), elements.begin(), elements.end());
}

void RASTER::AddSegments(std::span<const SEGMENT> segments, const PLACE& place, uint32_t surface,
                         float width)
{
    AddElements(&ENTRY::segments, segments, place, surface, width);
}

void RASTER::AddMarks(std::span<const MARK> marks, const PLACE& place, uint32_t surface, float size)
{
    AddElements(&ENTRY::marks, marks, place, surface, size);
}

void RASTER::AddTriangles(std::span<const TRIANGLE> triangles, const PLACE& place, uint32_t surface)
{
    AddElements(&ENTRY::triangles, triangles, place, surface, 1);
}

void RASTER::AddQuad(const QUAD& quad, uint32_t surface)
{
    AddElements(&ENTRY::quads, std::span(&quad, 1), PLACE(), surface, 1);
}

// --- Points

void RASTER::Prepare(ENTRY& entry) const
{
    const MATRIX3D& world = entry.place.world;
    MATRIX3D toCamera;
    toCamera.SetMul(world, view.lens->worldToCamera);
    entry.toWorld = matrix3d(world);
    entry.toCamera = matrix3d(toCamera);
    entry.isMirrored = world.IsFlipped();
    entry.normalsToWorld = matrix3d(world.GetNormalMatrix());
}

// Calls job(entry, first, end) for the elements or vertices of a range, numbered as in their entry.
template<class Job>
void RASTER::ForEntries(uint32_t ENTRY::*first, uint32_t begin, uint32_t end, Job job) const
{
    const auto after = std::upper_bound(
        entries.begin(), entries.end(), begin,
        [first](uint32_t number, const ENTRY& entry) { return number < entry.*first; });
    for (const ENTRY& entry : std::span(after - 1, entries.end())) {
        const uint32_t start = entry.*first;
        if (start >= end)
            break;
        job(entry, std::max(begin, start) - start, end - start);
    }
}

bool RASTER::IsInside(const POINT3D& p, bool isClipped) const
{
    const float distance = isOrtho ? 1 : p.z;
    return p.z >= view.lens->nearClip &&
           std::fabs(focalLength * p.x) <= (FARTHEST - std::fabs(centerX)) * distance &&
           std::fabs(focalLength * p.y) <= (FARTHEST - std::fabs(centerY)) * distance &&
           std::isfinite(p.z) && !(isClipped && view.lens->userPlane.Distance(p) < 0);
}

void RASTER::Project(const POINT3D& p, int level, VERTEX& out) const
{
    const float nearer = float(level) * LEVELSTEP;
    out.scale = isOrtho ? 1 : 1 / p.z;
    out.x = Fixed(focalLength * p.x * out.scale + centerX);
    out.y = Fixed(focalLength * p.y * out.scale + centerY);
    out.depth = isOrtho ? p.z - nearer * view.lens->depthRange : -out.scale * (1 + nearer);
}

// Up to four corners of a mesh, with the same material.
void RASTER::MakeFour(const ENTRY& entry, std::span<const MESHCOPY::CORNER> corners,
                      VERTEX* out) const
{
    const auto take = [&](POINT3D MESHCOPY::CORNER::*part) {
        const auto at = [&](size_t i) { return corners[std::min(i, corners.size() - 1)].*part; };
        const POINT3D a = at(0), b = at(1), c = at(2), d = at(3);
        return POINTS{{a.x, b.x, c.x, d.x}, {a.y, b.y, c.y, d.y}, {a.z, b.z, c.z, d.z}};
    };
    const POINTS points = take(&MESHCOPY::CORNER::point);
    const POINTS camera = Transform(entry.toCamera, points);
    const SURFACE& surface = surfaces[entry.surface + corners[0].material];
    INT4 colors = INT4{} + 0xFFFFFF;
    for (size_t i = 0; surface.hasColors && i < corners.size(); ++i)
        colors[i] = int(corners[i].color);
    const LIGHTING::COLORS lit =
        lighting->Light({surface.material, Transform(entry.toWorld, points),
                         Turn(entry.normalsToWorld, take(&MESHCOPY::CORNER::normal)), colors});
    for (size_t i = 0; i < corners.size(); ++i) {
        const POINT3D point(camera.x[i], camera.y[i], camera.z[i]);
        if (IsInside(point, entry.place.isClipped))
            Project(point, entry.place.level, out[i]);
        else
            out[i].x = VERTEX::CUT;
        out[i].u = corners[i].texture.x;
        out[i].v = corners[i].texture.y;
        out[i].front = uint32_t(lit.front[i]);
        out[i].back = uint32_t(lit.back[i]);
    }
}

// --- Triangles

void RASTER::AddShape(JOB& job, uint32_t a, uint32_t b, uint32_t c, uint32_t surface,
                      bool isMirrored) const
{
    const VERTEX *const p = &At(job, a), *const q = &At(job, b), *const r = &At(job, c);
    const int64_t area =
        int64_t(q->x - p->x) * (r->y - p->y) - int64_t(r->x - p->x) * (q->y - p->y);
    if (!area)
        return;
    // y grows downwards here, so what turns against the clock has a negative area.
    const bool isFront = (area < 0) != isMirrored;
    const SURFACE& its = surfaces[surface];
    if (!(isFront ? its.showsFront : its.showsBack))
        return;

    const AREA pixels = GetArea(*p, *q, *r).Common(GetViewArea());
    if (pixels.IsEmpty())
        return;

    const uint32_t shape = uint32_t(job.shapes.size());
    if (area < 0)
        std::swap(b, c);
    job.shapes.push_back(
        {{a, b, c}, surface | (isFront ? 0 : BACK), std::min({p->depth, q->depth, r->depth})});
    for (int y = pixels.top / TILESIZE; y <= pixels.bottom / TILESIZE; ++y)
        for (int x = pixels.left / TILESIZE; x <= pixels.right / TILESIZE; ++x)
            job.found.push_back({uint32_t(GetPlace(its.layer, y * columns + x)), shape});
}

void RASTER::AddFan(JOB& job, const VERTEX* corners, int count, uint32_t surface,
                    bool isMirrored) const
{
    const uint32_t first = uint32_t(job.vertices.size()) | OWN;
    job.vertices.insert(job.vertices.end(), corners, corners + count);
    for (uint32_t i = 2; i < uint32_t(count); ++i)
        AddShape(job, first, first + i - 1, first + i, surface, isMirrored);
}

// Cuts away what lies before the near distance, beyond the clip plane or too far outside the view.
void RASTER::AddCut(JOB& job, const ENTRY& entry, const CORNER* corners, uint32_t surface) const
{
    constexpr int PLANES = 6, MOST = 3 + PLANES;
    CORNER polygon[2][MOST];
    int count = 3, now = 0;
    std::copy_n(corners, 3, polygon[now]);
    for (int i = 0; i < count; ++i)
        if (!std::isfinite(polygon[now][i].point.Length()))
            return;

    const auto distance = [&](int plane, const POINT3D& p) {
        const float away = isOrtho ? 1 : p.z;
        switch (plane) {
        case 0:
            return p.z - view.lens->nearClip;
        case 1:
            return entry.place.isClipped ? view.lens->userPlane.Distance(p) : 1;
        case 2:
        case 3:
            return (FARTHEST - std::fabs(centerX)) * away / focalLength + (plane == 2 ? p.x : -p.x);
        default:
            return (FARTHEST - std::fabs(centerY)) * away / focalLength + (plane == 4 ? p.y : -p.y);
        }
    };
    for (int plane = 0; plane < PLANES; ++plane) {
        const CORNER* const from = polygon[now];
        CORNER* const to = polygon[!now];
        int kept = 0;
        for (int i = 0; i < count; ++i) {
            const CORNER &a = from[i], &b = from[(i + 1) % count];
            const float da = distance(plane, a.point), db = distance(plane, b.point);
            if (da >= 0 && kept < MOST)
                to[kept++] = a;
            if ((da >= 0) == (db >= 0) || kept == MOST)
                continue;
            const float t = da / (da - db);
            to[kept++] = {a.point + (b.point - a.point) * t, a.front + (b.front - a.front) * t,
                          a.back + (b.back - a.back) * t, a.u + (b.u - a.u) * t,
                          a.v + (b.v - a.v) * t};
        }
        count = kept;
        now = !now;
        if (count < 3)
            return;
    }
    VERTEX cut[MOST];
    for (int i = 0; i < count; ++i) {
        const CORNER& corner = polygon[now][i];
        Project(corner.point, entry.place.level, cut[i]);
        cut[i].front = Packed(corner.front);
        cut[i].back = Packed(corner.back);
        cut[i].u = corner.u;
        cut[i].v = corner.v;
    }
    AddFan(job, cut, count, surface, entry.isMirrored);
}

void RASTER::AddMeshTriangle(JOB& job, const ENTRY& entry, uint32_t triangle) const
{
    const MESHCOPY& copy = *entry.copy;
    const uint32_t* const numbers = &copy.triangles[3 * size_t(triangle)];
    const uint32_t surface =
        entry.surface + (copy.triangleMaterials.empty() ? 0 : copy.triangleMaterials[triangle]);
    const uint32_t first = entry.firstVertex;
    bool isWhole = true;
    for (int k = 0; k < 3; ++k)
        isWhole &= vertices[first + numbers[k]].x != VERTEX::CUT;
    if (isWhole) {
        AddShape(job, first + numbers[0], first + numbers[1], first + numbers[2], surface,
                 entry.isMirrored);
        return;
    }
    CORNER corners[3];
    for (int k = 0; k < 3; ++k) {
        const VERTEX& vertex = vertices[first + numbers[k]];
        entry.toCamera.p_Transform(copy.corners[numbers[k]].point, corners[k].point);
        corners[k].front = Unpacked(vertex.front);
        corners[k].back = Unpacked(vertex.back);
        corners[k].u = vertex.u;
        corners[k].v = vertex.v;
    }
    AddCut(job, entry, corners, surface);
}

void RASTER::AddTriangle(JOB& job, const ENTRY& entry, const TRIANGLE& triangle) const
{
    CORNER corners[3];
    for (int k = 0; k < 3; ++k) {
        entry.toCamera.p_Transform(triangle.points[k], corners[k].point);
        corners[k].front = corners[k].back = Unpacked(triangle.colors[k]);
    }
    AddCut(job, entry, corners, entry.surface);
}

// Leaves of a line, in camera space, what AddCut leaves of a triangle; false when that is nothing.
bool RASTER::CutLine(const ENTRY& entry, POINT3D (&ends)[2]) const
{
    if (!std::isfinite(ends[0].Length()) || !std::isfinite(ends[1].Length()))
        return false;
    const auto cut = [&](float a, float b) { // distances to a plane
        if (a < 0 && b < 0)
            return false;
        if (a < 0 || b < 0)
            ends[a < 0 ? 0 : 1] = ends[0] + (ends[1] - ends[0]) * (a / (a - b));
        return true;
    };
    const auto& lens = *view.lens;
    if (!cut(ends[0].z - lens.nearClip, ends[1].z - lens.nearClip))
        return false;
    if (entry.place.isClipped &&
        !cut(lens.userPlane.Distance(ends[0]), lens.userPlane.Distance(ends[1])))
        return false;
    for (const int axis : {0, 1}) {
        const float room = FARTHEST - std::fabs(axis ? centerY : centerX);
        for (const float side : {1.f, -1.f}) {
            const auto inside = [&](const POINT3D& p) {
                return room * (isOrtho ? 1 : p.z) / focalLength - side * p[axis];
            };
            if (!cut(inside(ends[0]), inside(ends[1])))
                return false;
        }
    }
    return true;
}

// A strip along the line, which ends half its width behind the ends.
void RASTER::AddSegment(JOB& job, const ENTRY& entry, const SEGMENT& segment) const
{
    POINT3D ends[2];
    entry.toCamera.p_Transform(segment.a, ends[0]);
    entry.toCamera.p_Transform(segment.b, ends[1]);
    if (!CutLine(entry, ends))
        return;
    VERTEX at[2];
    Project(ends[0], entry.place.level, at[0]);
    Project(ends[1], entry.place.level, at[1]);
    float x[2], y[2];
    for (int i = 0; i < 2; ++i) {
        x[i] = float(at[i].x) / 256;
        y[i] = float(at[i].y) / 256;
    }
    // Level and upright lines fill whole pixels, or they blur.
    const float width = std::max(entry.size, 0.5f), half = width / 2;
    constexpr float STRAIGHT = 0.05f;
    const auto snap = [&](float(&values)[2]) {
        if (std::fabs(values[1] - values[0]) < STRAIGHT && width == std::floor(width))
            values[0] = values[1] = std::floor(values[0] - half + 0.5f) + half;
    };
    snap(x);
    snap(y);

    float dx = x[1] - x[0], dy = y[1] - y[0];
    const float length = std::hypot(dx, dy);
    dx = length ? dx / length * half : half;
    dy = length ? dy / length * half : 0;
    VERTEX strip[4];
    for (int i = 0; i < 4; ++i) {
        const int end = i == 1 || i == 2; // of the line
        const float along = end ? 1 : -1, aside = i < 2 ? 1 : -1;
        strip[i] = {Fixed(x[end] + dx * along - dy * aside),
                    Fixed(y[end] + dy * along + dx * aside),
                    at[end].depth,
                    1,
                    segment.color,
                    segment.color,
                    end ? length + half : -half,
                    0};
    }
    AddFan(job, strip, 4, entry.surface, false);
}

void RASTER::AddMark(JOB& job, const ENTRY& entry, const MARK& mark) const
{
    POINT3D camera;
    entry.toCamera.p_Transform(mark.point, camera);
    if (!IsInside(camera, entry.place.isClipped))
        return;
    VERTEX middle;
    Project(camera, entry.place.level, middle);
    middle.scale = 1;
    middle.front = middle.back = mark.color;
    middle.u = middle.v = 0;
    const auto add = [&](int width, int height) {
        const int left = (middle.x >> 8) - width / 2, top = (middle.y >> 8) - height / 2;
        VERTEX box[4];
        for (int i = 0; i < 4; ++i) {
            box[i] = middle;
            box[i].x = (left + (i == 1 || i == 2 ? width : 0)) * 256;
            box[i].y = (top + (i >= 2 ? height : 0)) * 256;
        }
        AddFan(job, box, 4, entry.surface, false);
    };
    const int size = int(entry.size);
    add(size, mark.isCross ? 1 : size);
    if (mark.isCross)
        add(1, size);
}

void RASTER::AddQuad(JOB& job, const ENTRY& entry, const QUAD& quad) const
{
    VERTEX corners[4];
    for (int i = 0; i < 4; ++i) {
        const POINT3D& p = quad.corners[i];
        if (!(std::fabs(p.x) < FARTHEST && std::fabs(p.y) < FARTHEST && std::isfinite(p.z)))
            return;
        const float part = (p.z - view.lens->depthBias) / view.lens->depthFactor;
        corners[i] = {Fixed(p.x), Fixed(p.y), isOrtho ? part : -part, 1,
                      0xFFFFFF,   0xFFFFFF,   quad.texture[i].x,      quad.texture[i].y};
    }
    AddFan(job, corners, 4, entry.surface, false);
}

void RASTER::Collect(JOB& job) const
{
    job.shapes.clear();
    job.vertices.clear();
    job.found.clear();
    ForEntries(&ENTRY::firstElement, job.begin, job.end,
               [&](const ENTRY& entry, uint32_t i, uint32_t last) {
                   for (last = std::min(last, entry.count); i < last; ++i) {
                       if (entry.copy)
                           AddMeshTriangle(job, entry, entry.firstTriangle + i);
                       else if (!entry.segments.empty())
                           AddSegment(job, entry, entry.segments[i]);
                       else if (!entry.marks.empty())
                           AddMark(job, entry, entry.marks[i]);
                       else if (!entry.triangles.empty())
                           AddTriangle(job, entry, entry.triangles[i]);
                       else
                           AddQuad(job, entry, entry.quads[i]);
                   }
               });

    // Brings the shapes of each tile together, in their order.
    job.starts.assign(size_t(LAYER_COUNT * columns * rows) + 1, 0);
    for (const auto& [tile, shape] : job.found)
        ++job.starts[tile + 1];
    for (size_t i = 1; i < job.starts.size(); ++i)
        job.starts[i] += job.starts[i - 1];
    job.list.resize(job.found.size());
    for (size_t i = job.found.size(); i-- > 0;)
        job.list[--job.starts[job.found[i].first + 1]] = job.found[i].second;
    // Now each start stands one place too far on.
    std::rotate(job.starts.begin(), job.starts.begin() + 1, job.starts.end());
    job.starts.back() = uint32_t(job.found.size());
}

// --- The frame

void RASTER::Touch(const JOB& job)
{
    if (isNewView)
        return; // all tiles are touched
    const size_t tiles = isModelTouched.size();
    for (const auto& [tile, shape] : job.found)
        (tile / tiles == LAYER_OVERLAYS ? areOverlaysTouched : isModelTouched)[tile % tiles] = true;
}

// Jobs without new elements stay.
void RASTER::DropJobs(uint32_t firstNew)
{
    while (JobsEnd() > firstNew)
        Touch(jobs[--jobCount]);
}

// Those of which something isn't in a job.
void RASTER::PrepareEntries()
{
    const auto first =
        std::partition_point(entries.begin(), entries.end(), [&](const ENTRY& entry) {
            return entry.firstElement + entry.count <= JobsEnd();
        });
    e3Parallel(uint32_t(entries.end() - first), 256, [&](uint32_t begin, uint32_t end) {
        for (; begin < end; ++begin)
            Prepare(first[begin]);
    });
}

void RASTER::MakeVertices(uint32_t first)
{
    vertices.resize(vertexCount);
    e3Parallel(vertexCount - first, PIECE, [&](uint32_t begin, uint32_t end) {
        ForEntries(&ENTRY::firstVertex, first + begin, first + end,
                   [&](const ENTRY& entry, uint32_t i, uint32_t last) {
                       if (!entry.copy)
                           return;
                       const std::span corners(entry.copy->corners);
                       last = std::min(last, uint32_t(corners.size()));
                       while (i < last) {
                           uint32_t count = 1;
                           while (count < 4 && i + count < last &&
                                  corners[i + count].material == corners[i].material)
                               ++count;
                           MakeFour(entry, corners.subspan(i, count),
                                    &vertices[entry.firstVertex + i]);
                           i += count;
                       }
                   });
    });
}

// Where a dropped job had old elements, too, they become a job of their own.
void RASTER::MakeJobs(uint32_t firstNew)
{
    const uint32_t firstJob = jobCount;
    for (uint32_t begin = JobsEnd(); begin < elementCount;) {
        const uint32_t end = std::min(begin + PIECE, begin < firstNew ? firstNew : elementCount);
        if (jobCount == jobs.size())
            jobs.emplace_back();
        jobs[jobCount].begin = begin;
        jobs[jobCount++].end = begin = end;
    }
    e3Parallel(jobCount - firstJob, 1,
               [&](uint32_t job, uint32_t) { Collect(jobs[firstJob + job]); });
    for (uint32_t job = firstJob; job < jobCount; ++job)
        if (jobs[job].begin >= firstNew)
            Touch(jobs[job]);
}

void RASTER::SetView(const VIEW& newView)
{
    view = newView;
    CAMERATRANSFORM& lens = *view.lens;
    const float unit = lens.floatScreen ? 1 : 1 / 256.f;
    isOrtho = lens.IsOrtho();
    focalLength = lens.focalLength * unit;
    centerX = lens.centerX * unit;
    centerY = lens.centerY * unit;
    columns = (view.width + TILESIZE - 1) / TILESIZE;
    rows = (view.height + TILESIZE - 1) / TILESIZE;
    lighting.emplace(view.lights, view.hasHighlights, view.hasBackColors, lens);
}

void RASTER::PaintTiles()
{
    model.resize(size_t(view.width) * view.height);
    frame.resize(model.size());
    samples.resize(e3WorkerCount());
    std::vector<int> touched;
    for (int tile = 0; tile < columns * rows; ++tile)
        if (isModelTouched[tile] || areOverlaysTouched[tile])
            touched.push_back(tile);
    e3Parallel(uint32_t(touched.size()), 1, [&](uint32_t i, uint32_t) {
        std::unique_ptr<SAMPLES>& own = samples[e3WorkerNumber()];
        if (!own)
            own = std::make_unique<SAMPLES>();
        TILE tile(*this, *own, touched[i]);
        if (isModelTouched[touched[i]])
            tile.PaintModel(model.data());
        tile.PaintOverlays(model.data(), frame.data());
    });
}

const std::vector<uint32_t>& RASTER::Paint(const VIEW& newView)
{
    SetView(newView);
    LOOK newLook = GetLook();
    isNewView = !newLook.HasSameValues(look);
    const size_t kept = isNewView ? 0 : CountKept(newLook);
    isModelTouched.assign(size_t(columns) * rows, isNewView);
    areOverlaysTouched = isModelTouched;
    const bool hasNew = kept < entries.size();
    const uint32_t firstNew = hasNew ? entries[kept].firstElement : elementCount;
    look = {}; // until this one is done
    DropJobs(firstNew);
    PrepareEntries();
    MakeVertices(hasNew ? entries[kept].firstVertex : vertexCount);
    MakeJobs(firstNew);
    PaintTiles();
    look = std::move(newLook);
    std::swap(entries, paintedEntries);
    std::swap(surfaces, paintedSurfaces);
    Clear();
    return frame;
}
