// Splits a mesh into new ones, by materials or by what shares no point.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <numeric>
#include <unordered_map>

namespace
{

// Points that faces and lines connect. Each set has a tree of points with one of them at its root.
class CONNECTED
{
public:
    explicit CONNECTED(uint32_t count) : parents(count)
    {
        std::iota(parents.begin(), parents.end(), 0);
    }

    // Indices that lead nowhere count as 0, as in Optimize.
    uint32_t Root(uint32_t point)
    {
        if (point >= parents.size())
            point = 0;
        while (parents[point] != point)
            point = parents[point] = parents[parents[point]];
        return point;
    }
    void Join(uint32_t a, uint32_t b) { parents[Root(a)] = Root(b); }

private:
    e3_LARGEARRAY<uint32_t> parents;
};

using MASK = std::vector<uint8_t>;
using MESHES = std::vector<e3_PTR<TOBJ3D>>;

// The numbers of the parts to which faces and lines belong.
struct PARTNUMBERS {
    std::vector<uint32_t> faces, lines;
};

// Fills the meshes of the parts that are numbered from the first one on. Half of the parts at a
// time is copied out before: so no part has to look through the whole mesh.
void CopyParts(TOBJ3D& mesh, const PARTNUMBERS& numbers, uint32_t first,
               std::span<const e3_PTR<TOBJ3D>> parts, uint32_t options)
{
    const size_t middle = parts.size() / 2;
    for (const auto half : {parts.first(middle), parts.subspan(middle)}) {
        const auto isChosen = [&](uint32_t part) { return part - first < half.size(); };
        const auto choose = [&](const std::vector<uint32_t>& from) {
            MASK mask(from.size());
            std::ranges::transform(from, mask.begin(), isChosen);
            return mask;
        };
        const auto copy = [&](TOBJ3D* target, uint32_t copyOptions) {
            const MASK faces = choose(numbers.faces), lines = choose(numbers.lines);
            if (!mesh.CopyMeshItems(target, faces.data(), lines.data(), copyOptions))
                throw std::bad_alloc();
        };
        if (half.size() == 1) {
            copy(half[0], options);
        } else {
            const e3_PTR<TOBJ3D> chosen(new TOBJ3D(mesh.scene));
            chosen->SetArena(e3Take(e3_MEM::Create()).get());
            copy(chosen, e3_COPY_USED);
            PARTNUMBERS left;
            std::ranges::copy_if(numbers.faces, std::back_inserter(left.faces), isChosen);
            std::ranges::copy_if(numbers.lines, std::back_inserter(left.lines), isChosen);
            CopyParts(*chosen, left, first, half, options);
        }
        first += static_cast<uint32_t>(half.size());
    }
}

// A list of the meshes, for the caller.
e3_COLLECTION* HandOver(MESHES& meshes)
{
    e3_COLLECTION* const list = e3_COLLECTION::Create(static_cast<int>(meshes.size()), 16);
    for (e3_PTR<TOBJ3D>& mesh : meshes)
        if (list)
            list->Insert(mesh.release());
    return list;
}

} // namespace

bool TOBJ3D::CopyMeshItems(TOBJ3D* target, const uint8_t* facemask, const uint8_t* linemask,
                           uint32_t options)
{
    constexpr uint32_t SHARED = 0xFFFFFFFF;
    const auto count = [](const uint8_t* mask, uint32_t size) {
        return mask ? static_cast<uint32_t>(size - std::count(mask, mask + size, 0)) : 0;
    };
    const uint32_t chosenFaces = count(facemask, facecount);
    const uint32_t chosenLines = count(linemask, linecount);
    if (!chosenFaces && !chosenLines)
        return _Clone(target, 0, nullptr);

    const auto isOf = [](const MESHITEM& item, uint16_t id) {
        return item.id == id || item.parentid == id;
    };
    ForgetHoles();
    std::vector<uint32_t> counts;
    for (const MESHITEM& item : items)
        counts.push_back(isOf(item, e3_ITEM_FACES)   ? chosenFaces
                         : isOf(item, e3_ITEM_LINES) ? chosenLines
                                                     : SHARED);
    if (!_Clone(target, 0, counts.data()))
        return false;
    for (const MESHITEM& item : items) {
        const bool isOfFaces = isOf(item, e3_ITEM_FACES);
        MESHITEM* const copy = target->GetItem(item.id);
        if (!copy || !(isOfFaces || isOf(item, e3_ITEM_LINES)))
            continue;
        if (!target->_CloneItems(this, item, *copy,
                                 static_cast<int>(isOfFaces ? chosenFaces : chosenLines),
                                 isOfFaces ? facemask : linemask))
            return false;
        target->_OnItemChanged(copy);
    }
    target->UpdateItems();
    if (options & e3_COPY_USED)
        for (const MESH_OPTIMIZE mode : {MESH_OPTIMIZE_UNUSEDPOINTS, MESH_OPTIMIZE_UNUSEDTEXPOINTS,
                                         MESH_OPTIMIZE_UNUSEDNORMALS, MESH_OPTIMIZE_UNUSEDCOLORS})
            target->Optimize(mode);
    if (options & e3_COPY_WELDED)
        for (const MESH_OPTIMIZE mode : {MESH_OPTIMIZE_WELDNORMALS, MESH_OPTIMIZE_WELDCOLORS,
                                         MESH_OPTIMIZE_WELDTEXPOINTS, MESH_OPTIMIZE_WELDPOINTS})
            target->Optimize(mode);
    return true;
}

void TOBJ3D::CopyMeshItems(std::span<const e3_PTR<TOBJ3D>> targets, const e3_COLLECTION& materials,
                           uint32_t options)
{
    constexpr uint32_t NOPART = 0xFFFFFFFF;
    std::unordered_map<const void*, uint32_t> parts;
    for (int i = 0; i < materials.count; ++i)
        parts.emplace(materials.items[i], i);
    const auto number = [&](const e3_MATERIAL* its) {
        const auto found = parts.find(its);
        return found == parts.end() ? NOPART : found->second;
    };
    PARTNUMBERS numbers;
    for (uint32_t i = 0; i < facecount; ++i)
        numbers.faces.push_back(number(GetFaceMaterial(i)));
    for (uint32_t i = 0; i < linecount; ++i)
        numbers.lines.push_back(number(GetLineMaterial(i)));
    CopyParts(*this, numbers, 0, targets, options);
    for (size_t i = 0; i < targets.size(); ++i)
        targets[i]->SetMaterial(static_cast<e3_MATERIAL*>(materials.items[i]));
}

e3_COLLECTION* TOBJ3D::Separate(uint32_t mode)
try {
    FlushGeometryCache(e3_CACHE_ALL);
    e3_COLLECTION* const meshes = mode == e3_SEPARATE_PARTS       ? Divide_Parts()
                                  : mode == e3_SEPARATE_MATERIALS ? Divide_Materials()
                                                                  : nullptr;
    for (int i = 0; meshes && i < meshes->count; ++i) {
        auto* const mesh = static_cast<TOBJ3D*>(meshes->items[i]);
        mesh->Optimize(MESH_OPTIMIZE_FACEMATERIALS);
        mesh->Optimize(MESH_OPTIMIZE_EMPTYITEMS);
        if (mesh->facesizes)
            mesh->Optimize(MESH_OPTIMIZE_FACESIZES);
        if (mesh->linesizes)
            mesh->Optimize(MESH_OPTIMIZE_LINESIZES);
    }
    return meshes;
} catch (const std::bad_alloc&) {
    if (scene)
        scene->OnError(E3_OUTOFMEMORY);
    return nullptr;
}

e3_COLLECTION* TOBJ3D::Divide_Materials()
{
    if (!faces || !facematerials)
        return nullptr;
    NameSceneMaterial();
    const e3_PTR<e3_COLLECTION> used = e3Take(e3_COLLECTION::Create());
    if (!used || !GetUsedMaterialsList(used, 0xFF) || used->count < 2)
        return nullptr;
    MESHES parts;
    for (int i = 0; i < used->count; ++i)
        parts.emplace_back(e3Take(new TOBJ3D(scene)))->SetArena(e3Take(e3_MEM::Create()).get());
    CopyMeshItems(parts, *used, e3_COPY_WELDED | e3_COPY_USED);
    for (const e3_PTR<TOBJ3D>& part : parts)
        if (part->material->name.Length())
            part->name = part->material->name;
    return HandOver(parts);
}

e3_COLLECTION* TOBJ3D::Divide_Parts()
{
    if (!pointcount || !(faces || lines))
        return nullptr;
    CONNECTED connected(pointcount);
    const auto join = [&](const e3_FACE list, uint32_t size) {
        for (uint32_t k = 1; list && k < size; ++k)
            connected.Join(list[0], list[k]);
    };
    const uint32_t* outer = nullptr; // holes stay with the face around them
    for (uint32_t i = 0; i < facecount; ++i) {
        join(faces[i], GetFaceSize(i));
        if (!(GetFaceFlags(i) & e3_FACE_HOLE))
            outer = GetFaceSize(i) ? faces[i] : nullptr;
        else if (outer && faces[i] && GetFaceSize(i))
            connected.Join(*outer, *faces[i]);
    }
    for (uint32_t i = 0; i < linecount; ++i)
        join(lines[i], GetLineSize(i));

    // Parts are numbered from 1, in the order of their first faces, then of their first lines.
    uint32_t count = 0;
    std::vector<uint32_t> partOfRoot(pointcount);
    const auto number = [&](const e3_FACE list, uint32_t size) {
        if (!list || !size)
            return ++count;
        uint32_t& part = partOfRoot[connected.Root(list[0])];
        return part ? part : part = ++count;
    };
    PARTNUMBERS numbers;
    for (uint32_t i = 0; i < facecount; ++i)
        numbers.faces.push_back(number(faces[i], GetFaceSize(i)));
    for (uint32_t i = 0; i < linecount; ++i)
        numbers.lines.push_back(number(lines[i], GetLineSize(i)));
    if (count < 2)
        return nullptr;

    MESHES parts;
    for (uint32_t part = 1; part <= count; ++part)
        parts.push_back(e3Take(new TOBJ3D(scene)));
    CopyParts(*this, numbers, 1, parts, e3_COPY_WELDED | e3_COPY_USED);
    for (uint32_t part = 1; part <= count; ++part) {
        TOBJ3D& mesh = *parts[part - 1];
        wchar_t suffix[32];
        swprintf(suffix, std::size(suffix), L"_mesh_%03u", part);
        mesh.flags &= ~e3_FLAG_SELECTED;
        mesh.name = name;
        mesh.name.Add(suffix);
    }
    return HandOver(parts);
}
