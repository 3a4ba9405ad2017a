// Changes to a finished mesh. Other meshes may use its buffers, so each change begins with
// UnShareItem, and it ends with a flush of what was made from the old elements.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCShader.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{

constexpr uint32_t FIRSTEDGE = 0x1; // of a triangle, in its face flags
constexpr uint32_t SECONDEDGE = 0x2;

constexpr uint32_t ONNORMALS = e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS;

bool IsOfFaces(const MESHITEM& item)
{
    return item.id == e3_ITEM_FACES ||
           (item.parentid == e3_ITEM_FACES && !(item.flags & e3_ITEMFLAG_COUNTED));
}

// The sides of a triangle change places with the order of its corners.
uint32_t ReversedFlags(uint32_t flags)
{
    return (flags & ~(FIRSTEDGE | SECONDEDGE)) | (flags & FIRSTEDGE ? SECONDEDGE : 0) |
           (flags & SECONDEDGE ? FIRSTEDGE : 0);
}

bool IsTransparent(const e3_MATERIAL* material)
{
    return material && static_cast<const MATERIAL3D*>(material)->transparent;
}

} // namespace

// --- Points

bool TOBJ3D::Flip(uint32_t mode)
{
    uint32_t spoiled = 0;
    if (mode & e3_FLIP_POINTS && UnShareItem(e3_ITEM_POINTS, COPY)) {
        for (uint32_t i = 0; i < pointcount; ++i)
            std::swap(points[i].y, points[i].z);
        spoiled |= e3_CACHE_ONPOINTS;
    }
    if (mode & e3_FLIP_TEXTURES && UnShareItem(e3_ITEM_TEXPOINTS, COPY)) {
        for (uint32_t i = 0; i < texcount; ++i)
            texpoints[i].y = 1 - texpoints[i].y;
        spoiled |= e3_CACHE_TRIANGLENORMALS; // and with them the tangents
    }
    if (mode & e3_FLIP_NORMALS && UnShareItem(e3_ITEM_NORMALPOINTS, COPY)) {
        for (uint32_t i = 0; i < normalcount; ++i)
            std::swap(normalpoints[i].y, normalpoints[i].z);
        spoiled |= ONNORMALS;
    }
    revision = NewRevision();
    Spoil(spoiled);
    if (mode & e3_FLIP_FACES)
        InvertFaces(nullptr, false);
    return false;
}

bool TOBJ3D::Transform(const MATRIX3D* matrix)
{
    if (UnShareItem(e3_ITEM_POINTS, COPY))
        matrix->TransformPoints(points, static_cast<int>(pointcount));
    FlushGeometryCache(e3_CACHE_ONPOINTS & ~e3_CACHE_EVALUATEDMESH);
    Notify(e3_MSG_GEOMETRY, 0);
    return true;
}

void TOBJ3D::Rotate(const ANGLEAXIS* rotation)
{
    MATRIX3D matrix;
    matrix.SetRotate(*rotation);
    Transform(&matrix);
}

void TOBJ3D::OffsetPivotPoint(const POINT3D* offset)
{
    if (!UnShareItem(e3_ITEM_POINTS, COPY))
        return;
    for (uint32_t i = 0; i < pointcount; ++i)
        points[i] += *offset;
    bbox.min += *offset;
    bbox.max += *offset;
    revision = NewRevision();
    Spoil(e3_CACHE_ONPOINTS & ~e3_CACHE_BOUNDS);
}

// --- Normals and the order of corners

bool TOBJ3D::InvertNormals()
{
    if (!normalpoints || !UnShareItem(e3_ITEM_NORMALPOINTS, COPY))
        return false;
    for (uint32_t i = 0; i < normalcount; ++i)
        normalpoints[i] = -normalpoints[i];
    revision = NewRevision();
    Spoil(ONNORMALS);
    return true;
}

// Gives the faces that the mask names the opposite normals and leaves the others theirs.
bool TOBJ3D::SplitNormals(const uint8_t* mask)
{
    const uint32_t count = normalcount;
    if (!CreateNPoints(2 * count, true) || !UnShareItem(e3_ITEM_NORMALFACES, COPY))
        return false;
    for (uint32_t i = 0; i < count; ++i)
        normalpoints[count + i] = -normalpoints[i];
    for (uint32_t face = 0; face < facecount; ++face)
        for (uint32_t i = 0; mask[face] && normalfaces[face] && i < GetFaceSize(face); ++i)
            normalfaces[face][i] += count;
    Optimize(MESH_OPTIMIZE_UNUSEDNORMALS);
    Optimize(MESH_OPTIMIZE_WELDNORMALS);
    return true;
}

bool TOBJ3D::InvertFaces(const uint8_t* mask, bool normals)
{
    if (!faces)
        return false;
    ForgetHoles();
    const auto isChosen = [mask](uint32_t face) { return !mask || mask[face]; };
    const bool isWhole =
        !mask || std::all_of(mask, mask + facecount, [](int byte) { return byte; });
    for (size_t k = 0; k < items.size(); ++k) {
        if (!IsOfFaces(items[k]) || !(items[k].flags & e3_ITEMFLAG_LISTS) ||
            !UnShareItem(items[k].id, COPY))
            continue;
        const std::span<e3_FACE> lists = items[k].Elements<e3_FACE>();
        for (uint32_t i = 0; i < lists.size(); ++i)
            if (lists[i] && isChosen(i))
                std::reverse(lists[i], lists[i] + GetFaceSize(i));
    }
    ReverseFaceFlags(isWhole ? nullptr : mask);
    if (normals && normalpoints) {
        if (isWhole)
            InvertNormals();
        else if (normalfaces)
            SplitNormals(mask);
    }
    Flush();
    return true;
}

// With single faces turned around, faces that had the same flags may need different ones.
void TOBJ3D::ReverseFaceFlags(const uint8_t* mask)
{
    const bool isSymmetric = ReversedFlags(defflags) == defflags;
    if (!faceflags && (!mask || isSymmetric)) {
        defflags = ReversedFlags(defflags);
        return;
    }
    if (!faceflags) {
        if (!CreateFlags())
            return;
        std::fill_n(faceflags, facecount, defflags);
    }
    if (!UnShareItem(e3_ITEM_FACEFLAGS, COPY))
        return;
    for (uint32_t i = 0; i < facecount; ++i)
        if (!mask || mask[i])
            faceflags[i] = ReversedFlags(faceflags[i]);
}

// --- Whole faces

// The copies stand behind the old faces in the same order, so that holes still follow the face that
// they are in. Holes without a face before them are left out.
E3RESULT TOBJ3D::ConvertToDBLSIDE()
{
    const auto isHole = [this](uint32_t face) { return GetFaceFlags(face) & e3_FACE_HOLE; };
    const uint32_t oldCount = facecount;
    uint32_t first = 0;
    while (first < oldCount && isHole(first))
        ++first;
    if (first == oldCount)
        return 0;
    ForgetHoles();
    if (!CreateFaces(2 * oldCount - first, fixedfacesize, true))
        return E3_OUTOFMEMORY;

    // Smoothing groups would join the normals of both sides at a point.
    const uint32_t pointOffset = smoothgroups ? pointcount : 0;
    if (pointOffset && !DoublePoints())
        return E3_OUTOFMEMORY;

    // Sizes come first: they tell how long the lists are.
    if (facesizes)
        std::copy(facesizes + first, facesizes + oldCount, facesizes + oldCount);
    for (const MESHITEM& item : items) {
        if (!IsOfFaces(item) || item.id == e3_ITEM_FACESIZES)
            continue;
        const size_t size = item.buffer->elemsize;
        if (!(item.flags & e3_ITEMFLAG_LISTS)) {
            auto* const data = static_cast<char*>(item.buffer->data);
            memcpy(data + oldCount * size, data + first * size, (oldCount - first) * size);
            continue;
        }
        if (!MakeLists(item, oldCount))
            return E3_OUTOFMEMORY;
        const std::span<e3_FACE> lists = item.Elements<e3_FACE>();
        const uint32_t offset = item.id == e3_ITEM_FACES ? pointOffset : 0;
        for (uint32_t from = first, to = oldCount; from < oldCount; ++from, ++to) {
            if (!lists[from]) {
                lists[to] = nullptr;
                continue;
            }
            const uint32_t length = GetFaceSize(from);
            std::reverse_copy(lists[from], lists[from] + length, lists[to]);
            for (uint32_t i = 0; i < length; ++i)
                lists[to][i] += offset;
        }
    }

    std::vector<uint8_t> isCopy(facecount);
    std::fill(isCopy.begin() + oldCount, isCopy.end(), 1);
    ReverseFaceFlags(isCopy.data());
    if (normalpoints && normalfaces && !SplitNormals(isCopy.data()))
        return E3_OUTOFMEMORY;
    Flush();
    return 1;
}

// Each point k gets a copy n + k, with all that runs parallel to it.
bool TOBJ3D::DoublePoints()
{
    const uint32_t count = pointcount;
    if (!CreatePoints(2 * count, true))
        return false;
    for (const MESHITEM& item : items)
        if (item.id == e3_ITEM_POINTS || item.parentid == e3_ITEM_POINTS) {
            auto* const data = static_cast<char*>(item.buffer->data);
            memcpy(data + item.buffer->allocated / 2, data, item.buffer->allocated / 2);
        }
    return true;
}

// Holes go with the face that they are in: otherwise they would be cut into the one before it.
uint32_t TOBJ3D::RemoveFaces(const uint8_t* mask)
{
    std::vector<uint8_t> kept(facecount);
    bool keepsOuter = true;
    for (uint32_t i = 0; i < facecount; ++i) {
        if (!(GetFaceFlags(i) & e3_FACE_HOLE))
            keepsOuter = !mask[i];
        kept[i] = !mask[i] && keepsOuter;
    }
    const auto removed = static_cast<uint32_t>(std::ranges::count(kept, 0));
    if (!removed)
        return 0;
    ForgetHoles();
    for (const MESHITEM& item : items)
        if (IsOfFaces(item) && !UnShareItem(item.id, COPY))
            return 0;
    for (const MESHITEM& item : items)
        if (IsOfFaces(item))
            PackElements(item, kept.data());
    CreateFaces(facecount - removed, fixedfacesize, true);
    Flush();
    return removed;
}

void TOBJ3D::PackElements(const MESHITEM& item, const uint8_t* kept)
{
    const size_t size = item.buffer->elemsize;
    auto* const data = static_cast<char*>(item.buffer->data);
    size_t next = 0;
    for (size_t i = 0; i < item.buffer->count; ++i)
        if (kept[i])
            memmove(data + next++ * size, data + i * size, size);
}

uint32_t TOBJ3D::ConvertTwoSidedPolygonsToLines()
{
    if (lines)
        return 0;
    uint32_t count = 0;
    for (uint32_t i = 0; i < facecount; ++i)
        count += GetFaceSize(i) == 2 && faces[i];
    if (!count || !CreateLines(count, 2, true) || !CreateLineMaterials() ||
        !UnShareItem(e3_ITEM_LINEMATERIALS, COPY))
        return 0;
    uint32_t line = 0;
    for (uint32_t i = 0; i < facecount; ++i)
        if (GetFaceSize(i) == 2 && faces[i]) {
            std::copy_n(faces[i], 2, lines[line]);
            linematerials[line++] = GetFaceMaterial(i);
        }
    return count;
}

// --- The order of triangles

bool TOBJ3D::SortFaces()
{
    if (!tris)
        return false;
    constexpr uint32_t KINDS = e3_MESHSTATE_TRANSPARENT | e3_MESHSTATE_OPAQUE;
    if (!facematerials && !material && scene && scene->materials && scene->materials->count)
        material = static_cast<e3_MATERIAL*>(scene->materials->items[0]);

    renderstate &= ~KINDS;
    if (!facematerials) {
        const bool transparent = IsTransparent(GetFaceMaterial(0));
        renderstate |= transparent ? e3_MESHSTATE_TRANSPARENT : e3_MESHSTATE_OPAQUE;
        firsttransparent = transparent ? 0 : -1;
        return false;
    }

    const auto isTransparent = [this](uint32_t triangle) {
        return IsTransparent(GetFaceMaterial(tris[triangle].face));
    };
    uint32_t opaque = 0;     // behind the last triangle that is known to be
    uint32_t end = tricount; // of those that are not looked at yet
    bool moved = false;
    for (;; ++opaque) {
        while (opaque < end && !isTransparent(opaque))
            ++opaque;
        while (opaque < end && isTransparent(end - 1))
            --end;
        if (opaque >= end)
            break;
        --end;
        std::swap(tris[opaque], tris[end]);
        if (tricorners)
            std::swap_ranges(&tricorners[3 * opaque], &tricorners[3 * opaque + 3],
                             &tricorners[3 * end]);
        moved = true;
    }
    if (opaque)
        renderstate |= e3_MESHSTATE_OPAQUE;
    if (opaque < tricount)
        renderstate |= e3_MESHSTATE_TRANSPARENT;
    firsttransparent = opaque < tricount ? static_cast<int32_t>(opaque) : -1;
    if (moved) {
        revision = NewRevision();
        FlushGeometryCache(e3_CACHE_ONLIGHT | e3_CACHE_EDGES | e3_CACHE_TRIANGLENORMALS);
        Notify(e3_MSG_GEOMETRY, 2);
    }
    return true;
}

// --- What drawing asks

int TOBJ3D::AnySubD()
{
    if (!faces || (scene && scene->sceneFlags & SCENE_FLAG_NOSUBDIVISION))
        return 0;
    const auto isSubdivided = [](uint32_t flags) { return flags & e3_FACE_SUBDIVIDED; };
    const auto subdivided = faceflags
                                ? std::count_if(faceflags, faceflags + facecount, isSubdivided)
                            : isSubdivided(defflags) ? facecount
                                                     : 0;
    if (!subdivided)
        return 0;
    return lines || subdivided < facecount ? 2 : 1;
}

bool TOBJ3D::IsShowHidden(e3_NODE*)
{
    if (!faces)
        return false;
    const bool isTwoSided = !faceflags && defflags & e3_FACE_TWOSIDED;
    const bool hasTwoSidedMaterial =
        !facematerials && IsMaterialObject(material) && material->flags & e3_FLAG_ALWAYSSHOWHIDDEN;
    return isTwoSided || hasTwoSidedMaterial || flags & e3_FLAG_ALWAYSSHOWHIDDEN;
}

// --- Shader

bool TOBJ3D::SetShaderEx(e3_SHADER* newShader)
{
    const e3_PTR<e3_SHADER> kept = e3Share(newShader); // it may be the old one
    DoneShader();
    shader = kept;
    return true;
}

e3_SHADER* TOBJ3D::GetShaderEx() { return shader; }

void TOBJ3D::DoneShader()
{
    if (!shader)
        return;
    Notify(e3_MSG_SHADERRELEASED, 0);
    shader = nullptr;
}
