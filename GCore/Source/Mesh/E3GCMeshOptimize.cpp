// Makes a mesh smaller without changing what it shows: equal elements become one, unused ones go,
// and what is the same for all faces or lines becomes a field of the mesh.
#include "Foundation/E3GCWorkers.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCNumbering.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace
{

constexpr uint32_t UNUSED = 0xFFFFFFFF;

// A single value for a span in which all are equal; null when they differ or there is none.
template<class Value> const Value* GetCommonValue(std::span<Value> values)
{
    const auto differs = [&](const Value& value) { return value != values[0]; };
    return values.empty() || std::ranges::any_of(values, differs) ? nullptr : &values[0];
}

// What runs parallel to an item that has gone is as good as empty.
bool IsEmpty(TOBJ3D& mesh, const MESHITEM& item)
{
    if (!item.buffer || !item.buffer->count || (item.parentid && !mesh.GetItem(item.parentid)))
        return true;
    return item.flags & e3_ITEMFLAG_LISTS &&
           std::ranges::none_of(item.Elements<e3_FACE>(), [](e3_FACE list) { return list; });
}

} // namespace

E3RESULT TOBJ3D::Optimize(MESH_OPTIMIZE mode)
try {
    switch (mode) {
    case MESH_OPTIMIZE_WELDPOINTS:
        return Optimze3D(e3_ITEM_POINTS);
    case MESH_OPTIMIZE_WELDNORMALS:
        return Optimze3D(e3_ITEM_NORMALPOINTS);
    case MESH_OPTIMIZE_WELDCOLORS:
        return Optimze3D(e3_ITEM_COLORPOINTS);
    case MESH_OPTIMIZE_WELDTEXPOINTS:
        return Optimze2D(e3_ITEM_TEXPOINTS);
    case MESH_OPTIMIZE_UNUSEDPOINTS:
        return DeleteUnusedItems(e3_ITEM_POINTS);
    case MESH_OPTIMIZE_UNUSEDNORMALS:
        return DeleteUnusedItems(e3_ITEM_NORMALPOINTS);
    case MESH_OPTIMIZE_UNUSEDCOLORS:
        return DeleteUnusedItems(e3_ITEM_COLORPOINTS);
    case MESH_OPTIMIZE_UNUSEDTEXPOINTS:
        return DeleteUnusedItems(e3_ITEM_TEXPOINTS);
    case MESH_OPTIMIZE_FACEMATERIALS:
        return JoinMaterials(e3_ITEM_FACEMATERIALS);
    case MESH_OPTIMIZE_LINEMATERIALS:
        return JoinMaterials(e3_ITEM_LINEMATERIALS);
    case MESH_OPTIMIZE_FACEFLAGS:
        return JoinFaceFlags();
    case MESH_OPTIMIZE_FACESIZES:
        return JoinSizes(FACELISTS);
    case MESH_OPTIMIZE_LINESIZES:
        return JoinSizes(LINELISTS);
    case MESH_OPTIMIZE_EMPTYITEMS: {
        const auto isEmpty = [this](const MESHITEM& item) { return IsEmpty(*this, item); };
        while (std::ranges::any_of(items, isEmpty))
            DeleteItem(std::ranges::find_if(items, isEmpty)->id);
        return 0;
    }
    }
    return E3_NOTIMPLEMENTED;
} catch (const std::bad_alloc&) {
    return E3_OUTOFMEMORY;
}

// --- Elements

// Colours with different opacity stay apart.
E3RESULT TOBJ3D::Optimze3D(uint16_t id)
{
    const MESHITEM* const item = GetItem(id);
    if (!item || item->buffer->elemsize != sizeof(POINT3D))
        return 1;
    const std::span<POINT3D> elements = item->Elements<POINT3D>();
    if (elements.empty())
        return 0;

    const auto count = static_cast<uint32_t>(elements.size());
    if (id == e3_ITEM_POINTS && !facecount && (colorcount == count || normalcount == count))
        return 1; // a cloud, whose colours and normals lie in the order of its points
    e3_NUMBERING numbering;
    if (id == e3_ITEM_COLORPOINTS && alpha) {
        e3_LARGEARRAY<std::array<float, 4>> colors(count);
        for (uint32_t i = 0; i < count; ++i)
            colors[i] = {elements[i].x, elements[i].y, elements[i].z, alpha[i]};
        numbering = e3Number(colors.data(), count);
    } else {
        numbering = e3Number(elements.data(), count);
    }
    if (numbering.firsts.size() == count)
        return 1;
    const E3RESULT result = Renumber(id, numbering.firsts, numbering.numbers);
    if (result > 0)
        Notify(e3_MSG_GEOMETRY, 3);
    return result;
}

E3RESULT TOBJ3D::Optimze2D(uint16_t id)
{
    const MESHITEM* const item = GetItem(id);
    if (!item || item->buffer->elemsize != sizeof(POINT2D))
        return 1;
    const std::span<POINT2D> elements = item->Elements<POINT2D>();
    const e3_NUMBERING numbering =
        e3Number(elements.data(), static_cast<uint32_t>(elements.size()));
    if (numbering.firsts.size() == elements.size())
        return 1;
    return Renumber(id, numbering.firsts, numbering.numbers);
}

E3RESULT TOBJ3D::DeleteUnusedItems(uint16_t id)
{
    const uint32_t count = GetItemCount2(id, nullptr);
    if (!count)
        return 0;
    e3_LARGEARRAY<uint32_t> numbers(count, UNUSED);
    bool isDamaged = false;
    for (const MESHITEM& item : items)
        if (item.refid == id)
            item.VisitIndices(0, item.buffer->count, [&](uint32_t, uint32_t, uint32_t index) {
                isDamaged = isDamaged || index >= count;
                numbers[index < count ? index : 0] = 0;
            });

    e3_LARGEARRAY<uint32_t> kept;
    for (uint32_t i = 0; i < count; ++i)
        if (numbers[i] != UNUSED) {
            numbers[i] = static_cast<uint32_t>(kept.size());
            kept.push_back(i);
        }
    if (kept.size() == count && !isDamaged)
        return 0;
    const E3RESULT result = Renumber(id, kept, numbers);
    return kept.size() == count ? std::min(result, 0) : result;
}

// Element kept[k] of the item becomes its element k, with all that runs parallel to it, and every
// index i into the item becomes numbers[i]. Indices that lead nowhere count as 0. All copies are
// made before the first change.
E3RESULT TOBJ3D::Renumber(uint16_t id, const e3_LARGEARRAY<uint32_t>& kept,
                          const e3_LARGEARRAY<uint32_t>& numbers)
{
    ForgetHoles();
    const auto newCount = static_cast<uint32_t>(kept.size());
    std::vector<MESHITEM> shorter;
    for (const MESHITEM& item : items) {
        const bool isShorter = item.id == id || item.parentid == id;
        const bool movesLists = isShorter && item.flags & e3_ITEMFLAG_LISTS;
        if ((item.refid == id || movesLists) && !UnShareItem(item.id, COPY))
            return E3_OUTOFMEMORY;
        if (!isShorter)
            continue;
        MESHITEM& copy = shorter.emplace_back(item);
        CreateBuffer(&copy, item.buffer->elemsize);
        copy.buffer->arena = item.buffer->arena; // where the lists stay
        if (copy.buffer->SetSize(newCount) < 0)
            return E3_OUTOFMEMORY;
    }

    for (MESHITEM& copy : shorter) {
        MESHITEM& item = *GetItem(copy.id);
        const size_t size = item.buffer->elemsize;
        const auto* const from = static_cast<const char*>(item.buffer->data);
        auto* const to = static_cast<char*>(copy.buffer->data);
        e3Parallel(newCount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t k = begin; k < end; ++k)
                memcpy(to + k * size, from + kept[k] * size, size);
        });
        item.buffer = std::move(copy.buffer);
    }
    for (const MESHITEM& item : items)
        if (item.refid == id)
            e3Parallel(item.buffer->count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
                item.VisitIndices(begin, end, [&](uint32_t, uint32_t, uint32_t& index) {
                    index = numbers[index < numbers.size() ? index : 0];
                });
            });
    UpdateItems();
    for (MESHITEM& item : items)
        _OnItemChanged(&item);
    Spoil(GetItemKind(id)->spoils);
    return 1;
}

// --- What all faces or lines have in common

E3RESULT TOBJ3D::JoinMaterials(uint16_t id)
{
    const MESHITEM* const item = GetItem(id);
    if (!item)
        return 0;
    const std::span<e3_MATERIAL*> materials = item->Elements<e3_MATERIAL*>();
    if (!materials.empty()) {
        e3_MATERIAL* const* const common = GetCommonValue(materials);
        const bool isFree = id == e3_ITEM_FACEMATERIALS || !material;
        if (!common || (!isFree && *common != material))
            return 0;
        e3_MATERIAL* const joined = *common;
        if (id == e3_ITEM_FACEMATERIALS && lines && !linematerials && joined != material) {
            if (!CreateLineMaterials()) // they keep the material that was the mesh's
                return E3_OUTOFMEMORY;
            std::fill_n(linematerials, linecount, material);
        }
        material = joined;
    }
    return DeleteItem(id);
}

E3RESULT TOBJ3D::JoinFaceFlags()
{
    const MESHITEM* const item = GetItem(e3_ITEM_FACEFLAGS);
    if (!item)
        return 0;
    const std::span<uint32_t> flagWords = item->Elements<uint32_t>();
    if (!flagWords.empty()) {
        const uint32_t* const common = GetCommonValue(flagWords);
        if (!common)
            return 0;
        defflags = *common & ~e3_FACE_HASHOLES;
    }
    return DeleteItem(e3_ITEM_FACEFLAGS);
}

E3RESULT TOBJ3D::JoinSizes(const LISTKIND& kind)
{
    const MESHITEM* const sizes = GetItem(kind.sizeid);
    const uint16_t* const common = sizes ? GetCommonValue(sizes->Elements<uint16_t>()) : nullptr;
    if (!common || !*common)
        return 0;
    for (const MESHITEM& item : items)
        if (item.sizeid == kind.sizeid && !UnShareItem(item.id, COPY))
            return E3_OUTOFMEMORY;
    this->*kind.fixedsize = *common;
    for (MESHITEM& item : items)
        if (item.sizeid == kind.sizeid) {
            item.sizeid = 0;
            item.subcount = &(this->*kind.fixedsize);
            item.flags &= ~e3_ITEMFLAG_VARIABLE;
            item.buffer->flags &= ~e3_ITEMFLAG_VARIABLE;
        }
    return DeleteItem(kind.sizeid);
}
