// What the faces and corners of a conversion's results take from the source.
#include "Mesh/E3GCConversion.h"

#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Math/E3GCMatrix3d.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <ranges>

namespace
{

constexpr uint32_t NONE = 0xFFFFFFFF;

// Where the corners of a face lie to which its triangles refer.
uint32_t FirstPosition(const TOBJ3D& mesh, uint32_t face)
{
    const uint32_t size = mesh.GetFaceSize(face);
    const bool hasHoles = mesh.GetFaceFlags(face) & e3_FACE_HASHOLES;
    return hasHoles ? size + 1 + mesh.faces[face][size] : 0;
}

// The map of a material for a texture channel.
int FindMap(const MATERIAL3D& material, int channel)
{
    for (int map = 0; map < MAP_COUNT; ++map)
        if (material.maps[map].source == channel)
            return map;
    return MAP_DIFFUSE;
}

} // namespace

// --- Corners

const POINT3D* TMPCONV::GetPoints(e3_LARGEARRAY<POINT3D>& moved) const
{
    if (!(conv.flags & e3_CONVERT_TRANSFORM && conv.matrix))
        return mesh.points;
    moved.resize(mesh.pointcount);
    e3Parallel(mesh.pointcount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        conv.matrix->TransformPoints(mesh.points + begin, &moved[begin], int(end - begin));
    });
    return moved.data();
}

void TMPCONV::CalcNormals()
{
    if (!mesh.trinormals)
        mesh.trinormals = MakeRArray<POINT3D>(mesh.tricount);
    e3_LARGEARRAY<POINT3D> moved;
    if (GetPoints(moved) == mesh.points) {
        mesh.CalcNormals(1 | 2, mesh.points, nullptr);
    } else {
        mesh.CalcNormals(1, moved.data(), nullptr);
        mesh.CalcNormals(2 | 4, moved.data(), conv.matrix);
    }
}

// A corner of a whole face has the normal of the first triangle that has the corner. Those of its
// holes are in the same triangles, and follow its own here as there.
TMPVALUES<POINT3D> TMPCONV::GetNormals() const
{
    TMPVALUES<POINT3D> normals;
    normals.values.reserve(size_t(mesh.vncount) + 1);
    normals.values.assign(mesh.vnormals.get(), mesh.vnormals.get() + mesh.vncount);
    normals.values.push_back({0, 0, 1}); // where no triangle has it
    normals.numbers.resize(cornercount);
    const auto numberOf = [this](uint32_t triangle, int corner) {
        return uint32_t(mesh.rverts[mesh.tris[triangle].rv[corner]].normal - mesh.vnormals.get());
    };
    const auto isHole = [this](uint32_t face) {
        return mesh.GetFaceFlags(faces[face].srcface) & e3_FACE_HOLE;
    };
    e3Parallel(uint32_t(faces.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i) {
            const TMPFACE& face = faces[i];
            uint32_t* const numbers = &normals.numbers[face.first];
            if (face.istriangle) {
                for (int k = 0; k < 3; ++k)
                    numbers[k] = numberOf(face.tri, k);
                continue;
            }
            if (isHole(i))
                continue;
            uint32_t count = face.size;
            for (uint32_t hole = i + 1; hole < faces.size() && isHole(hole); ++hole)
                count += faces[hole].size;
            std::fill_n(numbers, count, mesh.vncount);
            const uint32_t position = FirstPosition(mesh, face.srcface);
            for (const uint32_t triangle : std::views::reverse(triangles->At(face.srcface)))
                for (int k = 0; k < 3; ++k)
                    if (const uint32_t at = mesh.GetTriCorner(triangle, k) - position; at < count)
                        numbers[at] = numberOf(triangle, k);
        }
    });
    return normals;
}

TMPVALUES<POINT2D> TMPCONV::GetTexture(int channel) const
{
    TMPVALUES<POINT2D> texture;
    e3_FACE* lists = nullptr;
    POINT2D* points = nullptr;
    mesh.GetUVChannel(channel, &lists, &points);
    const uint32_t count = mesh.GetItemCount2(uint16_t(e3_ITEM_TEXPOINTS + channel), nullptr);
    texture.values.reserve(size_t(count) + 1);
    texture.values.assign(points, points + count);
    texture.numbers.resize(cornercount);
    VisitCorners([&](uint32_t face, uint32_t k, uint32_t position) {
        const e3_FACE list = lists ? lists[faces[face].srcface] : nullptr;
        texture.numbers[faces[face].first + k] = list ? std::min(list[position], count) : count;
    });
    if (std::ranges::find(texture.numbers, count) != texture.numbers.end())
        texture.values.push_back({}); // of faces without texture
    if (conv.flags & e3_CONVERT_MAPTEXTURES)
        MapTexture(channel, texture);
    return texture;
}

void TMPCONV::MapTexture(int channel, TMPVALUES<POINT2D>& texture) const
{
    e3_LARGEARRAY<POINT2D> mapped(cornercount);
    e3Parallel(uint32_t(faces.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
        MATERIAL3D* material = nullptr;
        int map = 0;
        for (uint32_t i = begin; i < end; ++i) {
            const TMPFACE& face = faces[i];
            auto* const own = static_cast<MATERIAL3D*>(mesh.GetFaceMaterial(face.srcface));
            if (own && own != material)
                map = FindMap(*own, channel);
            material = own;
            for (uint32_t corner = face.first; corner < face.first + face.size; ++corner) {
                uint32_t& number = texture.numbers[corner];
                mapped[corner] = texture.values[number];
                if (material)
                    material->MapPoint(texture.values[number], mapped[corner], map);
                number = corner;
            }
        }
    });
    texture.values = std::move(mapped);
}

TMPVALUES<TMPCOLOR> TMPCONV::GetColors(bool withFaceColors) const
{
    TMPVALUES<TMPCOLOR> result;
    const bool hasCorners = mesh.colorfaces && mesh.colorpoints;
    const uint32_t colorcount = hasCorners ? mesh.colorcount : 0;
    for (uint32_t i = 0; i < colorcount; ++i)
        result.values.push_back({mesh.colorpoints[i], mesh.alpha ? mesh.alpha[i] : 1});
    const bool hasFaces = withFaceColors && mesh.facecolors;
    for (uint32_t face = 0; hasFaces && face < mesh.facecount; ++face)
        result.values.push_back({mesh.facecolors[face], 1});
    const auto white = uint32_t(result.values.size());
    result.values.emplace_back();

    result.numbers.resize(cornercount);
    VisitCorners([&](uint32_t face, uint32_t k, uint32_t position) {
        const uint32_t source = faces[face].srcface;
        const e3_FACE list = hasCorners ? mesh.colorfaces[source] : nullptr;
        result.numbers[faces[face].first + k] = list && list[position] < colorcount ? list[position]
                                                : hasFaces ? colorcount + source
                                                           : white;
    });
    result.Weld();
    return result;
}

void TMPCONV::FindChannels()
{
    const bool all = conv.flags & e3_CONVERT_ALLTEXTURES;
    const int count = all ? 100 : conv.flags & e3_CONVERT_TEXTURES ? 1 : 0;
    for (int channel = 0; channel < count; ++channel)
        if (mesh.GetItem(uint16_t(e3_ITEM_TEXPOINTS + channel)) &&
            mesh.GetItem(uint16_t(e3_ITEM_TEXFACES + channel)))
            channels.push_back(channel);
    colors = conv.flags & e3_CONVERT_COLORS &&
             ((mesh.colorfaces && mesh.colorpoints) || mesh.facecolors);
}

// --- Results

TOBJ3D* TMPCONV::MakeMesh() const
{
    auto* const result = new TOBJ3D(mesh.scene);
    result->SetArena(arena);
    result->flags = mesh.flags;
    result->material = mesh.GetMaterialObject(mesh.material);
    return result;
}

e3_COLLECTION* MakeList()
{
    e3_COLLECTION* const list = e3_COLLECTION::Create();
    e3Need(list);
    return list;
}

// The first one stands alone and without a name until a second one comes.
void TMPCONV::AddResult(TOBJ3D* result)
{
    if (!conv.results && !conv.result) {
        conv.result = result;
        return;
    }
    if (!conv.results) {
        conv.results = MakeList();
        conv.result->SetNameA("sub01");
        conv.results->Insert(std::exchange(conv.result, nullptr));
    }
    conv.results->Insert(result);
    char name[32];
    snprintf(name, sizeof name, "sub%02d", conv.results->count);
    result->SetNameA(name);
}

void CreateFaces(const TMPCONV& conversion, TOBJ3D& result, uint32_t firstface, uint32_t count,
                 int size, const e3_LARGEARRAY<uint32_t>& corners)
{
    const TOBJ3D& mesh = conversion.mesh;
    const TMPFACE* const faces = conversion.faces.data() + firstface;
    e3Need(result.CreateFaces(count, size, true));
    if (size < 0) {
        std::vector<uint16_t> sizes(count);
        std::ranges::transform(faces, faces + count, sizes.begin(), &TMPFACE::size);
        e3Need(result.SetListSizes(e3_ITEM_FACES, sizes));
    }
    CreateLists(conversion, result, e3_ITEM_FACES, firstface, corners);

    const uint32_t wanted = conversion.conv.flags;
    const bool hasGroups = wanted & e3_CONVERT_SMOOTHGROUPS && mesh.smoothgroups;
    e3Need((!hasGroups || result.CreateSmGroup()) &&
           (!mesh.facematerials || result.CreateFaceMaterials()));
    const auto createSources = [&](uint32_t flag, uint16_t id) {
        e3Need(!(wanted & flag) || result._CreateFaceItems(id));
    };
    createSources(e3_CONVERT_SOURCEFACES, e3_ITEM_SOURCEFACES);
    createSources(e3_CONVERT_SOURCETRIANGLES, e3_ITEM_SOURCETRIANGLES);
    const auto sources = [&](uint16_t id) {
        const MESHITEM* const item = result.GetItem(id);
        return item ? item->Elements<uint32_t>().data() : nullptr;
    };
    uint32_t* const sourceFaces = sources(e3_ITEM_SOURCEFACES);
    uint32_t* const sourceTriangles = sources(e3_ITEM_SOURCETRIANGLES);
    e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i) {
            if (sourceFaces)
                sourceFaces[i] = faces[i].srcface;
            if (sourceTriangles)
                sourceTriangles[i] = faces[i].tri;
            if (hasGroups)
                result.smoothgroups[i] = mesh.smoothgroups[faces[i].srcface];
            if (mesh.facematerials)
                result.facematerials[i] = mesh.GetFaceMaterial(faces[i].srcface);
        }
    });

    if (!(wanted & e3_CONVERT_SOURCECORNERS))
        return;
    e3Need(result._CreateFaces(e3_ITEM_SOURCECORNERS, 0, true, true));
    const std::span<e3_FACE> lists = result.GetItem(e3_ITEM_SOURCECORNERS)->Elements<e3_FACE>();
    conversion.VisitCorners(firstface, count, [&](uint32_t face, uint32_t k, uint32_t position) {
        lists[face - firstface][k] = position;
    });
}

void CreateLists(const TMPCONV& conversion, TOBJ3D& result, uint16_t id, uint32_t firstface,
                 const e3_LARGEARRAY<uint32_t>& corners)
{
    if (id != e3_ITEM_FACES)
        e3Need(result._CreateFaces(id, GetItemKind(id)->refid, true, true));
    const std::span<e3_FACE> lists = result.GetItem(id)->Elements<e3_FACE>();
    e3Parallel(uint32_t(lists.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i) {
            const TMPFACE& face = conversion.faces[firstface + i];
            std::copy_n(&corners[face.first], face.size, lists[i]);
        }
    });
}

void SetColors(TOBJ3D& result, const e3_LARGEARRAY<TMPCOLOR>& colors)
{
    e3Need(result.CreateCPoints(uint32_t(colors.size()), true) && result.CreatePerVertexAlpha());
    for (size_t i = 0; i < colors.size(); ++i) {
        result.colorpoints[i] = colors[i].color;
        result.alpha[i] = colors[i].alpha;
    }
}

uint32_t* CreatePRef(TOBJ3D& mesh)
{
    MESHITEMINFO info;
    info.id = e3_ITEM_SOURCEPOINTS;
    info.parentid = e3_ITEM_POINTS;
    info.elemsize = sizeof(uint32_t);
    const MESHITEM* const item = mesh.CreateItem(&info, true);
    return item ? item->Elements<uint32_t>().data() : nullptr;
}
