// Conversion of a mesh into a form that suits others: what becomes of each face, the unwelded way,
// and what both ways share at the end.
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Mesh/E3GCConversion.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <numeric>

namespace
{

// Only values that corners have stay, in the order of the corners.
template<class Value> void DropUnused(TMPVALUES<Value>& channel)
{
    TVData used(channel.values.size());
    for (uint32_t& number : channel.numbers)
        number = used.Add(number);
    channel.Choose(used.added);
}

void SetTexture(const TMPCONV& conversion, TOBJ3D& result, int channel,
                const TMPVALUES<POINT2D>& texture)
{
    e3Need(result.CreateTPointsEx(channel, uint32_t(texture.values.size()), true));
    std::ranges::copy(
        texture.values,
        result.GetItem(uint16_t(e3_ITEM_TEXPOINTS + channel))->Elements<POINT2D>().begin());
    CreateLists(conversion, result, uint16_t(e3_ITEM_TEXFACES + channel), 0, texture.numbers);
}

// Triangles show the sides that are sides of their face.
void SetFaceFlags(const TMPCONV& conversion, TOBJ3D& result)
{
    const TOBJ3D& mesh = conversion.mesh;
    result.defflags = mesh.defflags;
    if (!mesh.faceflags)
        return;
    e3Need(result.CreateFlags());
    for (uint32_t i = 0; i < result.facecount; ++i) {
        const TMPFACE& face = conversion.faces[i];
        uint32_t flags = mesh.faceflags[face.srcface] & ~e3_FACE_HASHOLES;
        if (face.istriangle)
            flags = (flags & ~e3_FACE_EDGES) | (mesh.tris[face.tri].flags & RTRI_EDGES);
        result.faceflags[i] = flags;
    }
}

void CopyLines(const TMPCONV& conversion, TOBJ3D& result)
{
    const TOBJ3D& mesh = conversion.mesh;
    const bool arePairs = mesh.fixedlinesize == 2;
    const bool areCut = conversion.conv.linemode == e3_CONVERTLINES_SEGMENTS && !arePairs;
    struct PIECE {
        uint32_t line, first, size;
    };
    std::vector<PIECE> pieces;
    for (uint32_t line = 0; line < mesh.linecount; ++line) {
        const uint32_t size = mesh.lines[line] ? mesh.GetLineSize(line) : 0;
        if (!areCut)
            pieces.push_back({line, 0, size});
        for (uint32_t k = 1; areCut && k < size; ++k)
            pieces.push_back({line, k - 1, 2});
    }

    const auto count = uint32_t(pieces.size());
    e3Need(result.CreateLines(count, areCut || arePairs ? 2 : -1, true));
    if (result.linesizes) {
        std::vector<uint16_t> sizes(count);
        std::ranges::transform(pieces, sizes.begin(), &PIECE::size);
        e3Need(result.SetListSizes(e3_ITEM_LINES, sizes));
    }
    e3Need(!mesh.linematerials || !count || result.CreateLineMaterials());
    for (uint32_t i = 0; i < count; ++i) {
        const auto [line, first, size] = pieces[i];
        if (size)
            std::copy_n(mesh.lines[line] + first, size, result.lines[i]);
        if (mesh.linematerials)
            result.linematerials[i] = mesh.GetLineMaterial(line);
    }
}

// Each result whose faces and lines have several materials becomes one mesh a material.
void SplitByMaterial(TMPCONV& conversion)
{
    e3_CONVERT& conv = conversion.conv;
    std::vector<TOBJ3D*> whole;
    for (TOBJ3D* result : e3Each<TOBJ3D>(conv.results))
        whole.push_back(result);
    if (conv.result)
        whole.push_back(static_cast<TOBJ3D*>(conv.result));

    std::vector<e3_PTR<TOBJ3D>> parts;
    for (TOBJ3D* const result : whole) {
        const e3_PTR<e3_COLLECTION> used = e3Take(MakeList());
        result->GetUsedMaterialsList(used, 1);
        if (used->count < 2) {
            parts.push_back(e3Share(result));
            continue;
        }
        for (int i = 0; i < used->count; ++i)
            parts.push_back(e3Take(conversion.MakeMesh()));
        const auto own = std::span(parts).last(used->count);
        result->CopyMeshItems(own, *used, e3_COPY_USED);
        for (int i = 0; i < used->count; ++i) {
            char name[32];
            snprintf(name, sizeof name, "sub_%02d", i);
            own[i]->SetNameA(name);
        }
    }
    if (parts.size() == whole.size())
        return;
    for (TOBJ3D* const result : whole)
        result->Release();
    conv.result = nullptr;
    if (!conv.results)
        conv.results = MakeList();
    conv.results->DeleteAll();
    for (e3_PTR<TOBJ3D>& part : parts)
        conv.results->Insert(part.release());
}

// The groups of the source's triangles, for the faces that come from them.
void ApplySmoothGroups(TOBJ3D& mesh, const uint32_t* groups)
{
    const MESHITEM* const item = mesh.GetItem(e3_ITEM_SOURCETRIANGLES);
    if (!item || !mesh.CreateSmGroup())
        return;
    const auto triangles = mesh.GetItem(e3_ITEM_SOURCETRIANGLES)->Elements<uint32_t>();
    for (uint32_t face = 0; face < mesh.facecount; ++face)
        mesh.smoothgroups[face] = groups[triangles[face]];
}

} // namespace

void ConvertUnwelded(TMPCONV& conversion)
{
    e3_CONVERT& conv = conversion.conv;
    TOBJ3D& mesh = conversion.mesh;
    if (conv.maxfaces > 0 || conv.maxpoints > 0) {
        e3Error("This combination of e3_CONVERT.flags not yet realized");
        return;
    }
    TOBJ3D& result = *conversion.MakeMesh();
    conversion.AddResult(&result);
    e3Need(result.CreatePoints(mesh.pointcount, true));
    e3_LARGEARRAY<POINT3D> moved;
    std::copy_n(conversion.GetPoints(moved), mesh.pointcount, result.points);
    const bool hasOtherChannels = std::ranges::any_of(conversion.channels, std::identity());
    if (hasOtherChannels || conversion.colors)
        conv.flags |= e3_CONVERT_SOURCEFACES | e3_CONVERT_SOURCECORNERS;

    const auto count = uint32_t(conversion.faces.size());
    e3_LARGEARRAY<uint32_t> corners(conversion.cornercount);
    conversion.VisitCorners([&](uint32_t face, uint32_t k, uint32_t position) {
        const TMPFACE& owner = conversion.faces[face];
        corners[owner.first + k] = mesh.faces[owner.srcface][position];
    });
    CreateFaces(conversion, result, 0, count, -1, corners);
    if (count) {
        SetFaceFlags(conversion, result);
        if (conv.flags & e3_CONVERT_NORMALS) {
            TMPVALUES<POINT3D> normals = conversion.GetNormals();
            normals.Weld();
            DropUnused(normals);
            e3Need(result.CreateNPoints(uint32_t(normals.values.size()), true));
            std::ranges::copy(normals.values, result.normalpoints);
            CreateLists(conversion, result, e3_ITEM_NORMALFACES, 0, normals.numbers);
        }
        for (const int channel : conversion.channels) {
            if (channel == 0 && !(conv.flags & e3_CONVERT_TEXTURES))
                continue;
            TMPVALUES<POINT2D> texture = conversion.GetTexture(channel);
            if (channel != 0 || conv.flags & e3_CONVERT_MAPTEXTURES) {
                texture.Weld();
                DropUnused(texture);
            }
            SetTexture(conversion, result, channel, texture);
        }
        if (conversion.colors) {
            TMPVALUES<TMPCOLOR> colors = conversion.GetColors(true);
            DropUnused(colors);
            SetColors(result, colors.values);
            CreateLists(conversion, result, e3_ITEM_COLORFACES, 0, colors.numbers);
        }
    }
    if (mesh.linecount && conv.flags & e3_CONVERT_LINES)
        CopyLines(conversion, result);
    if (conv.flags & e3_CONVERT_SOURCEPOINTS) {
        uint32_t* const references = CreatePRef(result);
        e3Need(references);
        std::iota(references, references + result.pointcount, 0);
    }
    if (conv.flags & e3_CONVERT_DROPUNUSED)
        result.Optimize(MESH_OPTIMIZE_UNUSEDPOINTS);
}

int TOBJ3D::PreConvert(e3_CONVERT* record, TMPCONV* conversion)
{
    e3_LARGEARRAY<uint32_t> owners(tricount);
    e3Parallel(tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t triangle = begin; triangle < end; ++triangle)
            owners[triangle] = tris[triangle].face;
    });
    const e3_CORNERTABLE& triangles = conversion->triangles.emplace(std::move(owners), facecount);

    const auto isHole = [this](uint32_t face) { return GetFaceFlags(face) & e3_FACE_HOLE; };
    const auto fits = [&](uint32_t face) { return int(GetFaceSize(face)) <= record->maxfacesize; };
    // A face with holes stays whole only together with all of them.
    const auto staysWhole = [&](uint32_t face) {
        if (!(GetFaceFlags(face) & e3_FACE_HASHOLES))
            return fits(face);
        bool all = fits(face) && record->flags & e3_CONVERT_HOLES;
        for (uint32_t hole = face + 1; all && hole < facecount && isHole(hole); ++hole)
            all = fits(hole) && faces[hole] && GetFaceSize(hole) >= 3;
        return all;
    };
    const auto isDegenerate = [&](std::span<const uint32_t> own) {
        if (own.size() != 1 || !(record->flags & e3_CONVERT_DROPDEGENERATE))
            return false;
        const uint32_t a = GetTriPoint(own[0], 0), b = GetTriPoint(own[0], 1),
                       c = GetTriPoint(own[0], 2);
        return a == b || b == c || c == a;
    };

    conversion->faces.reserve(size_t(facecount) + tricount);
    const auto add = [&](uint32_t face, uint32_t triangle, uint32_t size, bool isTriangle) {
        conversion->faces.push_back({face, triangle, size, conversion->cornercount, isTriangle});
        conversion->cornercount += size;
    };
    bool keepsHoles = false; // of the last face that is none
    for (uint32_t i = 0; i < facecount; ++i) {
        const std::span<const uint32_t> own = triangles.At(i);
        const uint32_t size = faces[i] ? GetFaceSize(i) : 0;
        if (isHole(i)) {
            if (keepsHoles)
                add(i, 0, size, false);
            continue;
        }
        const bool isLeftOut = size < 3 || own.empty() || isDegenerate(own);
        const bool isWhole = !isLeftOut && staysWhole(i);
        keepsHoles = isWhole && GetFaceFlags(i) & e3_FACE_HASHOLES;
        if (isWhole)
            add(i, own[0], size, false);
        else if (!isLeftOut)
            for (const uint32_t triangle : own)
                add(i, triangle, 3, true);
    }
    return int(conversion->faces.size());
}

bool TOBJ3D::Convert(e3_CONVERT* record, e3_CONTEXT*)
{
    if (record->size != sizeof(e3_CONVERT)) {
        e3Error("e3_CONVERT.size != sizeof(e3_CONVERT)");
        if (record->size < sizeof(e3_CONVERT))
            return false;
    }
    const bool hasLines = linecount && record->flags & e3_CONVERT_LINES;
    if (!pointcount || !(facecount || hasLines))
        return false;
    if (record->flags & e3_CONVERT_SMOOTHGROUPS)
        record->flags |= e3_CONVERT_SOURCETRIANGLES;

    try {
        auto* const conversion = new TMPCONV(*this, *record);
        record->state = conversion;
        const bool hasNormals = record->flags & e3_CONVERT_NORMALS;
        const auto missing = [](const auto& part, uint32_t id) { return part ? 0 : id; };
        conversion->gained = missing(tris, e3_CACHE_TRIANGLES) |
                             missing(rverts, e3_CACHE_RENDERVERTICES) |
                             missing(trinormals, e3_CACHE_TRIANGLENORMALS);
        uint32_t request = e3_CACHE_TRIANGLES;
        if (hasNormals)
            request |= e3_CACHE_RENDERVERTICES | e3_CACHE_TRIANGLENORMALS;
        const E3RESULT result = UpdateGeometryCache(request, record->matrix, nullptr, nullptr);
        if (result < 0 && scene)
            scene->OnError(result);

        const bool hasFaces = PreConvert(record, conversion) > 0;
        if (!hasFaces && !hasLines) {
            PostConvert(record);
            return false;
        }
        if (hasFaces) {
            if (hasNormals) {
                e3Need(rverts != nullptr);
                conversion->CalcNormals();
            }
            conversion->FindChannels();
        }
        if (record->flags & e3_CONVERT_WELDED)
            ConvertWelded(*conversion);
        else
            ConvertUnwelded(*conversion);
        if (record->bymaterial > 0)
            SplitByMaterial(*conversion);
        if (record->flags & e3_CONVERT_SMOOTHGROUPS && vnormals && rverts) {
            const std::unique_ptr<uint32_t[]> groups = Generate3DSSmGroup(0);
            if (record->result)
                ApplySmoothGroups(static_cast<TOBJ3D&>(*record->result), groups.get());
            for (TOBJ3D* part : e3Each<TOBJ3D>(record->results))
                ApplySmoothGroups(*part, groups.get());
        }
    } catch (const std::bad_alloc&) {
        if (scene)
            scene->OnError(E3_OUTOFMEMORY);
        PostConvert(record);
        return false;
    }
    return true;
}

// Callers that keep a result have a reference of their own.
bool TOBJ3D::PostConvert(e3_CONVERT* record)
{
    if (record->result && record->result != this)
        record->result->Release();
    record->result = nullptr;
    for (e3_OBJECT* part : e3Each<e3_OBJECT>(record->results))
        part->Release();
    if (record->results)
        record->results->Release();
    record->results = nullptr;
    if (!record->state)
        return false;
    const std::unique_ptr<TMPCONV> conversion(static_cast<TMPCONV*>(record->state));
    record->state = nullptr;
    DestroyGeometryCache(conversion->gained);
    if (record->flags & e3_CONVERT_NORMALS) // they may be those of other points
        FlushGeometryCache(e3_CACHE_TRIANGLENORMALS | e3_CACHE_VERTEXNORMALS);
    return true;
}
