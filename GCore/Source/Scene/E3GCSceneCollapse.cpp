// Several nodes as one mesh.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <limits>
#include <vector>

namespace
{

// A mesh that goes into the target, and where its elements begin there.
struct SOURCE {
    e3_PTR<e3_MESH> mesh;
    e3_NODE* node;
    uint32_t point, normal, texpoint, face, line;
};

class COLLAPSE
{
public:
    explicit COLLAPSE(e3_MESH& target) : target(target) {}

    bool Add(e3_NODE* node); // false: more than a mesh can hold
    bool Fill(const MATRIX3D& space);

private:
    // One size for all lists, or -1 when sources differ or have sizes of their own.
    struct LISTSIZE {
        void Add(int size) { common = !common || common == size ? size : -1; }
        int Get(int smallest, int largest) const
        {
            return common >= smallest && common <= largest ? common : -1;
        }
        int common = 0;
    };

    bool CreateItems();
    void FillPoints(const SOURCE& source, const MATRIX3D& toTarget);
    void FillFaces(const SOURCE& source);
    void FillLines(const SOURCE& source);
    void FillFaceLists(const SOURCE& source, uint16_t id, const e3_FACE* lists, uint32_t first,
                       uint32_t count);
    static POINT3D GetLineColor(const e3_MESH& mesh, uint32_t line);
    static void CopyIndices(const uint32_t* from, uint32_t* to, uint32_t size, uint32_t first,
                            uint32_t count);

    e3_MESH& target;
    std::vector<SOURCE> sources;
    uint64_t points = 0, normals = 0, texpoints = 0, faces = 0, lines = 0;
    LISTSIZE faceSize, lineSize;
    bool hasFlags = false, hasLineColors = false, hasNormalFaces = false, hasTexFaces = false;
};

bool COLLAPSE::Add(e3_NODE* node)
{
    auto* const object = static_cast<e3_RENDERABLE*>(node->CastObject(e3_TYPE_RENDERABLE));
    if (!object)
        return true;
    e3_PTR<e3_MESH> mesh(object->EvaluateMesh(e3_CLONE_SELF, nullptr));
    if (mesh.get() == &target)
        mesh = e3Take(target.EvaluateMesh(0, nullptr));
    if (!mesh || !mesh->points || !mesh->pointcount)
        return true;
    if (mesh->facecount)
        faceSize.Add(mesh->fixedfacesize);
    if (mesh->linecount)
        lineSize.Add(mesh->fixedlinesize);
    hasFlags |= mesh->faceflags != nullptr;
    hasLineColors |= mesh->linecolors != nullptr;
    hasNormalFaces |= mesh->normalfaces != nullptr;
    hasTexFaces |= mesh->texfaces != nullptr;
    sources.push_back({mesh, node, uint32_t(points), uint32_t(normals), uint32_t(texpoints),
                       uint32_t(faces), uint32_t(lines)});
    points += mesh->pointcount;
    normals += mesh->normalcount;
    texpoints += mesh->texcount;
    faces += mesh->facecount;
    lines += mesh->linecount;
    return std::max({points, normals, texpoints, faces, lines}) <=
           uint64_t(std::numeric_limits<int32_t>::max());
}

bool COLLAPSE::Fill(const MATRIX3D& space)
{
    if (!points || (!faces && !lines))
        return true;
    if (!CreateItems())
        return false;
    MATRIX3D toSpace;
    toSpace.Invert(space);
    std::vector<uint8_t> isMirrored(faces); // for each face
    for (const SOURCE& source : sources) {
        MATRIX3D toTarget;
        source.node->GetWorldMatrix(&toTarget, e3_WORLD_EXTRA);
        toTarget.Transform(toSpace);
        FillPoints(source, toTarget);
        FillFaces(source);
        FillLines(source);
        if (toTarget.IsFlipped())
            std::fill_n(isMirrored.begin() + source.face, source.mesh->facecount, 1);
    }
    if (std::ranges::count(isMirrored, 1))
        target.InvertFaces(isMirrored.data(), false);
    target.Update(e3_CHANGE_POINTS);
    return true;
}

bool COLLAPSE::CreateItems()
{
    const auto count = [](uint64_t number) { return static_cast<uint32_t>(number); };
    hasNormalFaces = hasNormalFaces && faces && normals;
    hasTexFaces = hasTexFaces && faces && texpoints;
    bool isDone = target.CreatePoints(count(points), true);
    if (faces) {
        isDone = isDone && target.CreateFaces(count(faces), faceSize.Get(3, 4), true) &&
                 target.CreateFaceMaterials() && (!hasFlags || target.CreateFlags());
        if (hasNormalFaces)
            isDone = isDone && target.CreateNPoints(count(normals), true) &&
                     target.CreateNFaces(false, true);
        if (hasTexFaces)
            isDone = isDone && target.CreateTPoints(count(texpoints), true) &&
                     target.CreateTFaces(false, true);
    }
    if (lines)
        isDone = isDone && target.CreateLines(count(lines), lineSize.Get(2, 2), true) &&
                 (hasLineColors ? target.CreateLineColors() : target.CreateLineMaterials());
    return isDone;
}

void COLLAPSE::FillPoints(const SOURCE& source, const MATRIX3D& toTarget)
{
    const e3_MESH& mesh = *source.mesh;
    toTarget.TransformPoints(mesh.points, target.points + source.point, int(mesh.pointcount));
    if (hasTexFaces && mesh.texpoints)
        std::copy_n(mesh.texpoints, mesh.texcount, target.texpoints + source.texpoint);
    if (hasNormalFaces && mesh.normalpoints) {
        const MATRIX3D turn = toTarget.GetNormalMatrix();
        for (uint32_t i = 0; i < mesh.normalcount; ++i)
            target.normalpoints[source.normal + i] =
                turn.VectorTransform(mesh.normalpoints[i]).Normalize();
    }
}

// Nobody has checked the indices of a mesh that isn't finished yet.
void COLLAPSE::CopyIndices(const uint32_t* from, uint32_t* to, uint32_t size, uint32_t first,
                           uint32_t count)
{
    for (uint32_t i = 0; i < size; ++i)
        to[i] = first + std::min(from[i], count - 1);
}

void COLLAPSE::FillFaces(const SOURCE& source)
{
    const e3_MESH& mesh = *source.mesh;
    for (uint32_t i = 0; i < mesh.facecount; ++i) {
        const uint32_t face = source.face + i, size = mesh.GetFaceSize(i);
        if (target.fixedfacesize <= 0)
            target.SetFaceSize(face, static_cast<uint16_t>(size));
        if (hasFlags)
            target.faceflags[face] = mesh.GetFaceFlags(i) & ~e3_FACE_HASHOLES;
        target.facematerials[face] = mesh.facematerials ? mesh.facematerials[i] : mesh.material;
        if (mesh.faces[i] && target.faces[face])
            CopyIndices(mesh.faces[i], target.faces[face], size, source.point, mesh.pointcount);
    }
    if (mesh.normalpoints)
        FillFaceLists(source, e3_ITEM_NORMALFACES, mesh.normalfaces, source.normal,
                      mesh.normalcount);
    if (mesh.texpoints)
        FillFaceLists(source, e3_ITEM_TEXFACES, mesh.texfaces, source.texpoint, mesh.texcount);
}

void COLLAPSE::FillFaceLists(const SOURCE& source, uint16_t id, const e3_FACE* lists,
                             uint32_t first, uint32_t count)
{
    for (uint32_t i = 0; lists && count && i < source.mesh->facecount; ++i) {
        e3_FACE* const list = lists[i] ? target.CreateFace(source.face + i, id) : nullptr;
        if (list && *list)
            CopyIndices(lists[i], *list, source.mesh->GetFaceSize(i), first, count);
    }
}

POINT3D COLLAPSE::GetLineColor(const e3_MESH& mesh, uint32_t line)
{
    e3_MATERIAL* const own = mesh.linematerials ? mesh.linematerials[line] : nullptr;
    if (!own && mesh.linecolors)
        return mesh.linecolors[line];
    e3_MATERIAL* const material = own ? own : mesh.material;
    const POINT3D white(1, 1, 1);
    return material && IsMaterialObject(material) ? e3GetPoint(material, e3_PARAM_DIFFUSE, white)
                                                  : white;
}

void COLLAPSE::FillLines(const SOURCE& source)
{
    const e3_MESH& mesh = *source.mesh;
    for (uint32_t i = 0; i < mesh.linecount; ++i) {
        const uint32_t line = source.line + i, size = mesh.GetLineSize(i);
        if (target.fixedlinesize <= 0)
            target.SetLineSize(line, static_cast<uint16_t>(size));
        if (mesh.lines[i] && target.lines[line])
            CopyIndices(mesh.lines[i], target.lines[line], size, source.point, mesh.pointcount);
        if (hasLineColors)
            target.linecolors[line] = GetLineColor(mesh, i);
        else
            target.linematerials[line] = mesh.linematerials ? mesh.linematerials[i] : mesh.material;
    }
}

} // namespace

bool TSCENE3D::Collapse(e3_MESH* target, const MATRIX3D* space, e3_COLLECTION* nodes,
                        uint32_t collapseFlags)
{
    if (!nodes->count)
        return false;
    COLLAPSE collapse(*target);
    for (e3_NODE* node : e3Each<e3_NODE>(nodes))
        if (!collapse.Add(node))
            return false;
    if (!collapse.Fill(*space))
        return false;
    if (collapseFlags & COLLAPSE_OPTIMIZE) {
        for (const MESH_OPTIMIZE mode :
             {MESH_OPTIMIZE_WELDPOINTS, MESH_OPTIMIZE_FACEMATERIALS, MESH_OPTIMIZE_LINEMATERIALS})
            target->Optimize(mode);
        if (target->normalpoints)
            target->Optimize(MESH_OPTIMIZE_WELDNORMALS);
        if (target->texfaces)
            target->Optimize(MESH_OPTIMIZE_WELDTEXPOINTS);
    }
    FlushInfoStr();
    return true;
}
