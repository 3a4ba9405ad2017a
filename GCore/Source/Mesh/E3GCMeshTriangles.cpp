// The triangulation of a mesh. Faces that are a fan, which nearly all are, are cut right here; the
// engine's triangulator gets the rest.

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCGeometry.h"
#include "Foundation/E3GCWorkers.h"
#include "Mesh/E3GCMesh.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <numeric>

namespace
{

bool IsInterrupted(const e3_CONTEXT* context)
{
    return context && context->interruptFlags & e3_INTERRUPT_ABORT;
}

// Faces of fewer corners, and those without a list, have no triangles.
bool HasCorners(const e3_MESH& mesh, uint32_t face)
{
    return mesh.faces[face] && mesh.GetFaceSize(face) >= 3;
}

bool NamesPoints(const e3_MESH& mesh, uint32_t face)
{
    const e3_FACE corners = mesh.faces[face];
    return std::all_of(corners, corners + mesh.GetFaceSize(face),
                       [&](uint32_t point) { return point < mesh.pointcount; });
}

// And none is a hole in another one.
bool AreAllSurfaces(const e3_MESH& mesh)
{
    std::atomic<bool> result = true;
    e3Parallel(mesh.facecount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t face = begin; face < end; ++face)
            if (!HasCorners(mesh, face) || !NamesPoints(mesh, face) ||
                mesh.GetFaceFlags(face) & e3_FACE_HOLE)
                result = false;
    });
    return result;
}

// The lists that are as long as the face, whatever their values index.
bool IsFaceList(const MESHITEM& item)
{
    return item.flags & e3_ITEMFLAG_LISTS &&
           (item.id == e3_ITEM_FACES || item.parentid == e3_ITEM_FACES);
}

uint32_t ContourSize(const e3_MESH& mesh, uint32_t face)
{
    return mesh.faces[face] ? mesh.GetFaceSize(face) : 0;
}

// Of the list of a face with holes, see e3_FACEFLAG.
size_t LongSize(const e3_FACE list, uint32_t size)
{
    const uint32_t contours = list[size];
    return std::accumulate(list + size + 1, list + size + 1 + contours,
                           size_t(size) + 1 + contours);
}

size_t ListSize(const e3_MESH& mesh, uint32_t face)
{
    const uint32_t size = mesh.GetFaceSize(face);
    return mesh.GetFaceFlags(face) & e3_FACE_HASHOLES ? LongSize(mesh.faces[face], size) : size;
}

// In place of the corner where the fan of a face begins.
enum : uint32_t {
    NOTHING = 0xFFFFFFFF, // the face has no triangles
    NOFAN = 0xFFFFFFFE,
};

// The first corner from which a fan of triangles covers the polygon: each triangle turns as the
// polygon does, and together they don't pass a full turn.
uint32_t FanCorner(const POINT3D* points, const uint32_t* face, uint32_t size)
{
    constexpr uint32_t TRIES = 8;
    const _point3d origin(points[face[0]]);
    _point3d normal;
    for (uint32_t k = 1; k + 1 < size; ++k)
        normal += Cross(_point3d(points[face[k]]) - origin, _point3d(points[face[k + 1]]) - origin);
    for (uint32_t corner = 0; corner < std::min(size, TRIES); ++corner) {
        const _point3d center(points[face[corner]]);
        const auto spoke = [&](uint32_t k) {
            return _point3d(points[face[(corner + k) % size]]) - center;
        };
        const _point3d first = spoke(1);
        _point3d previous = first;
        bool isBeyondHalf = false;
        uint32_t k = 2;
        for (; k < size; ++k) {
            const _point3d next = spoke(k);
            const bool isBehind = Dot(Cross(first, next), normal) < 0;
            if (!(Dot(Cross(previous, next), normal) > 0) || (isBeyondHalf && !isBehind))
                break;
            isBeyondHalf = isBehind;
            previous = next;
        }
        if (k == size)
            return corner;
    }
    return NOFAN;
}

// Keeps the messages of a thread that may not speak to the caller's context.
class REPORTS final : public E3_CONTEXT
{
public:
    ~REPORTS() override = default;

    int Message(const e3_MSGINFO*, const wchar_t* format, ...) override
    {
        va_list args;
        va_start(args, format);
        texts.push_back(e3Format(format, args));
        va_end(args);
        return 0;
    }

    std::vector<std::wstring> texts;
};

// Cuts the faces of a mesh that aren't all triangles.
class CUTTER
{
public:
    explicit CUTTER(TOBJ3D& mesh) : mesh(mesh), fans(mesh.facecount) {}

    E3RESULT Run(e3_CONTEXT* context)
    {
        FindFans();
        FindPolygons();
        CutPolygons(context);
        for (const POLYGON& polygon : polygons)
            if (polygon.result == E3_OUTOFMEMORY)
                return polygon.result;
        Report(context);
        if (IsInterrupted(context))
            return -1;
        Write();
        return mesh.tricount > 0;
    }

private:
    struct TRIANGLE {
        uint32_t corners[3];
        uint8_t edges;
    };
    struct POLYGON {
        uint32_t face;
        uint32_t contours; // its own and those of its holes
        E3RESULT result = 0;
        std::vector<TRIANGLE> triangles = {};
        std::vector<std::wstring> messages = {};
    };

    void FindFans()
    {
        e3Parallel(mesh.facecount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t face = begin; face < end; ++face) {
                const uint32_t size = mesh.GetFaceSize(face);
                fans[face] = NOTHING;
                if (!HasCorners(mesh, face))
                    continue;
                if (NamesPoints(mesh, face))
                    fans[face] = size == 3 ? 0 : FanCorner(mesh.points, mesh.faces[face], size);
                else if (size > 3)
                    fans[face] = NOFAN; // the triangulator reports it
            }
        });
    }

    bool IsHole(uint32_t face) const
    {
        return face < mesh.facecount && mesh.faceflags && mesh.faceflags[face] & e3_FACE_HOLE;
    }

    // Holes have no triangles of their own: they belong to the face before them, if that is a
    // surface.
    void FindPolygons()
    {
        bool isOwner = false;
        for (uint32_t face = 0, next; face < mesh.facecount; face = next) {
            for (next = face + 1; IsHole(next); ++next)
                fans[next] = NOTHING;
            const uint32_t contours = next - face;
            if (contours > 1 && fans[face] != NOTHING) {
                if (!isOwner)
                    OwnLists();
                isOwner = true;
                AddHoles(face, contours);
                fans[face] = NOFAN;
            }
            if (fans[face] == NOFAN)
                polygons.push_back({face, contours});
        }
    }

    // Lists will become longer, and flags will tell it: a mesh that shares them must not notice.
    void OwnLists()
    {
        std::vector<uint16_t> ids{e3_ITEM_FACEFLAGS};
        for (const MESHITEM& item : mesh.items)
            if (IsFaceList(item))
                ids.push_back(item.id);
        for (const uint16_t id : ids)
            if (!mesh.UnShareItem(id, TOBJ3D::COPY))
                throw std::bad_alloc();
    }

    void AddHoles(uint32_t face, uint32_t contours)
    {
        uint32_t total = 0;
        for (uint32_t k = 0; k < contours; ++k)
            total += ContourSize(mesh, face + k);
        if (!mesh.ProcessHole(face, contours, total))
            throw std::bad_alloc();
        mesh.faceflags[face] |= e3_FACE_HASHOLES;
    }

    void CutPolygons(e3_CONTEXT* context)
    {
        if (polygons.empty() || !api->InitTriangulate(context))
            return;
        e3Parallel(polygons.size(), 16, [&](uint32_t begin, uint32_t end) {
            REPORTS reports;
            for (uint32_t i = begin; i < end; ++i) {
                Cut(polygons[i], context ? &reports : nullptr);
                polygons[i].messages = std::exchange(reports.texts, {});
            }
        });
    }

    // In one message: a damaged model can have thousands of such polygons.
    void Report(e3_CONTEXT* context) const
    {
        constexpr int MOST = 10;
        std::wstring all;
        int count = 0;
        for (const POLYGON& polygon : polygons) {
            for (const std::wstring& text : polygon.messages) {
                if (++count <= MOST)
                    all += (all.empty() ? L"" : L"\n") + text;
            }
        }
        if (count > MOST)
            all += L"\n...";
        if (count)
            context->Message(nullptr, L"%s", all.c_str());
    }

    void Cut(POLYGON& polygon, e3_CONTEXT* reports)
    {
        uint32_t size = mesh.GetFaceSize(polygon.face), *sizes = &size, first = 0, count = 0;
        const e3_FACE corners = mesh.faces[polygon.face];
        if (polygon.contours > 1) {
            sizes = corners + size + 1;
            first = size + 1 + polygon.contours;
        }
        e3_TRIANGLE* list = nullptr;
        polygon.result =
            api->Triangulate(mesh.points, mesh.pointcount, corners + first, sizes, polygon.contours,
                             E3_TRIANGULATE_POSITIONS, &count, &list, reports);
        if (polygon.result < 0)
            return;
        for (; list; list = list->next) {
            const auto& [a, b, c] = list->vertices;
            polygon.triangles.push_back({{first + a, first + b, first + c}, list->edges});
        }
    }

    void Write()
    {
        e3_LARGEARRAY<uint32_t> starts(size_t(mesh.facecount) + 1);
        auto polygon = polygons.begin();
        uint32_t count = 0;
        for (uint32_t face = 0; face < mesh.facecount; ++face) {
            starts[face] = count;
            if (fans[face] == NOFAN)
                count += polygon++->triangles.size();
            else if (fans[face] != NOTHING)
                count += mesh.GetFaceSize(face) - 2;
        }
        if (!count)
            return;
        mesh.tris = MakeRArray<RTri>(count);
        mesh.tricorners = MakeRArray<uint32_t>(3 * size_t(count));
        mesh.tricount = count;
        e3Parallel(mesh.facecount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t face = begin; face < end; ++face)
                if (fans[face] != NOTHING && fans[face] != NOFAN)
                    WriteFan(face, starts[face]);
        });
        for (const POLYGON& polygon : polygons)
            for (uint32_t triangle = starts[polygon.face]; const TRIANGLE& t : polygon.triangles)
                WriteTriangle(triangle++, polygon.face, t);
    }

    void WriteFan(uint32_t face, uint32_t triangle)
    {
        const uint32_t size = mesh.GetFaceSize(face), fan = fans[face];
        if (size == 3)
            return WriteTriangle(triangle, face,
                                 {{0, 1, 2}, uint8_t(mesh.GetFaceFlags(face) & e3_FACE_EDGES)});
        // The inner sides are no edges of the face.
        for (uint32_t k = 1; k + 1 < size; ++k)
            WriteTriangle(triangle++, face,
                          {{fan, (fan + k) % size, (fan + k + 1) % size},
                           uint8_t(2 | (k == 1 ? 1 : 0) | (k + 2 == size ? 4 : 0))});
    }

    void WriteTriangle(uint32_t triangle, uint32_t face, const TRIANGLE& t)
    {
        mesh.tris[triangle] = {face, t.edges, {}};
        std::copy_n(t.corners, 3, &mesh.tricorners[3 * size_t(triangle)]);
    }

    TOBJ3D& mesh;
    e3_LARGEARRAY<uint32_t> fans;  // the corner where each face's fan begins
    std::vector<POLYGON> polygons; // the faces without one, in rising order
};

// --- Meshes in which each face has the same triangles

void TakeTriangles(TOBJ3D& mesh)
{
    mesh.tris = MakeRArray<RTri>(mesh.facecount);
    mesh.tricount = mesh.facecount;
    e3Parallel(mesh.facecount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t face = begin; face < end; ++face)
            mesh.tris[face] = {face, uint8_t(mesh.GetFaceFlags(face) & e3_FACE_EDGES), {}};
    });
}

// A subdivision makes quads that need no look: they are small, and flat enough.
void CutQuads(TOBJ3D& mesh)
{
    constexpr uint32_t CORNERS[6] = {0, 1, 2, 2, 3, 0};
    constexpr uint8_t EDGES = 3; // all but the diagonal
    mesh.tris = MakeRArray<RTri>(2 * size_t(mesh.facecount));
    mesh.tricorners = MakeRArray<uint32_t>(6 * size_t(mesh.facecount));
    mesh.tricount = 2 * mesh.facecount;
    e3Parallel(mesh.facecount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t face = begin; face < end; ++face) {
            mesh.tris[2 * face] = mesh.tris[2 * face + 1] = {face, EDGES, {}};
            std::copy_n(CORNERS, 6, &mesh.tricorners[6 * size_t(face)]);
        }
    });
}

} // namespace

E3RESULT TOBJ3D::Tesselate(e3_CONTEXT* context)
{
    if (!facecount || !pointcount)
        return 0;
    if (IsInterrupted(context))
        return -1;
    DestroyGeometryCache(e3_CACHE_TRIANGLENORMALS | e3_CACHE_RENDERVERTICES | e3_CACHE_FACETCOLORS |
                         e3_CACHE_FACETHIGHLIGHTS | e3_CACHE_EDGES);
    DeleteItem(e3_ITEM_TANGENTS);
    revision = NewRevision();
    try {
        const bool isSubdivided = meshopts & e3_MESHOPT_SUBDIVIDED && fixedfacesize == 4;
        if ((fixedfacesize != 3 && !isSubdivided) || !AreAllSurfaces(*this))
            return CUTTER(*this).Run(context);
        isSubdivided ? CutQuads(*this) : TakeTriangles(*this);
        return 1;
    } catch (const std::bad_alloc&) {
        tris.reset();
        tricorners.reset();
        tricount = 0;
        return E3_OUTOFMEMORY;
    }
}

// Runs again over lists that are longer already: the holes may have been edited meanwhile.
bool TOBJ3D::ProcessHole(int face, int contours, int total)
{
    const uint32_t size = GetFaceSize(face);
    const size_t longSize = size_t(size) + 1 + contours + total;
    if (longSize * sizeof(uint32_t) > UINT32_MAX)
        return false;
    for (const MESHITEM& item : items) {
        if (!IsFaceList(item))
            continue;
        const std::span<e3_FACE> lists = item.Elements<e3_FACE>();
        if (lists.size() < size_t(face) + contours || !lists[face])
            continue;
        const e3_FACE old = lists[face];
        const bool fits = GetFaceFlags(face) & e3_FACE_HASHOLES && longSize == LongSize(old, size);
        e3_FACE list = old;
        if (!fits) // a buffer can outlive the mesh, so lists lie in the buffer's own arena
            list = static_cast<e3_FACE>(
                item.buffer->GetArena()->GetMem(uint32_t(longSize * sizeof(uint32_t))));
        if (!list)
            return false;
        e3_FACE out = std::copy_n(old, size, list);
        *out++ = contours;
        for (int k = 0; k < contours; ++k)
            *out++ = ContourSize(*this, face + k);
        for (int k = 0; k < contours; ++k) {
            const uint32_t count = ContourSize(*this, face + k);
            out = lists[face + k] ? std::copy_n(lists[face + k], count, out)
                                  : std::fill_n(out, count, 0);
        }
        lists[face] = list;
    }
    return true;
}

void TOBJ3D::TestTriangles(const wchar_t* name)
{
    if (!tricorners)
        return;
    bool isWrong = false;
    for (uint32_t triangle = 0; triangle < tricount; ++triangle)
        for (int corner = 0; corner < 3; ++corner) {
            uint32_t& position = tricorners[3 * size_t(triangle) + corner];
            if (position < ListSize(*this, tris[triangle].face))
                continue;
            position = 0;
            isWrong = true;
        }
    if (isWrong)
        api->Message(L"error:TOBJ3D::TestTriangles() - failed [%s]", name);
}
