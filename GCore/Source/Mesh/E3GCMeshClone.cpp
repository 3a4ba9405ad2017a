// Copies: of whole meshes, of chosen elements, and buffers made from other buffers.
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCError.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr uint32_t SHARED = 0xFFFFFFFF; // a count for _Clone

enum LISTCODE : int {
    LISTCODE_REVERSE = 1,
    LISTCODE_KEEPFIRST = 2, // (a, c, b)
    LISTCODE_KEEPLAST = 8,  // (b, a, c)
};

enum POINTCODE : int {
    POINTCODE_NEGATEX = 0x1,
    POINTCODE_NEGATEY = 0x2,
    POINTCODE_NEGATEZ = 0x4,
    POINTCODE_SWAPSHIFT = 3, // the rest is a mode of POINT3D::Swap
};

bool HasPoints(const e3_VBUFFER* buffer)
{
    return buffer->flags & e3_ITEMFLAG_FLOATS && buffer->elemsize == sizeof(POINT3D);
}

// An empty copy of a buffer, of the same size.
e3_PTR<e3_VBUFFER> MakeLike(const e3_VBUFFER* source, uint16_t itemid, e3_MEM* arena)
{
    e3_PTR<e3_VBUFFER> buffer = e3Take(e3_VBUFFER::Create());
    buffer->elemsize = source->elemsize;
    buffer->flags = source->flags;
    buffer->itemid = itemid;
    buffer->fixedsize = source->fixedsize;
    buffer->sizebuffer = source->sizebuffer;
    buffer->arena = e3Share(arena);
    return buffer->SetSize(source->count) < 0 ? nullptr : buffer;
}

// The corners of a mirrored face.
void MirrorList(const uint32_t* from, uint32_t size, int code, uint32_t* to)
{
    if (code == LISTCODE_REVERSE) {
        std::reverse_copy(from, from + size, to);
        return;
    }
    std::copy_n(from, size, to);
    if (code == LISTCODE_KEEPFIRST)
        std::swap(to[1], to[2]);
    else
        std::swap(to[0], to[1]);
}

} // namespace

TOBJ3D* TOBJ3D::Clone(uint32_t cloneFlags)
{
    e3_PTR<TOBJ3D> clone(new TOBJ3D(scene));
    _Clone(clone, cloneFlags, nullptr);
    return clone.release();
}

bool TOBJ3D::_Clone(TOBJ3D* target, uint32_t cloneFlags, const uint32_t* counts)
{
    target->smoothangle = smoothangle;
    target->smoothcos = smoothcos;
    target->renderstate |= renderstate & e3_MESHSTATE_OWNANGLE;
    target->SetScene(scene);
    target->name = name;
    target->flags = flags;
    target->material = material;
    target->defflags = defflags;
    target->fixedfacesize = fixedfacesize;
    target->fixedlinesize = fixedlinesize;

    // The records share their buffers until they get their own.
    target->items = items;
    bool done = true;
    bool copiesLists = false;
    for (size_t i = 0; i < items.size() && done; ++i) {
        MESHITEM& item = target->items[i];
        if (item.subcount)
            item.subcount =
                item.subcount == &fixedfacesize ? &target->fixedfacesize : &target->fixedlinesize;
        const uint32_t ownCount = items[i].buffer->count;
        const uint32_t count = counts ? counts[i] : ownCount;
        const bool isSizes = item.id == e3_ITEM_FACESIZES || item.id == e3_ITEM_LINESIZES;
        if (cloneFlags & e3_CLONE_SHARE || count == SHARED ||
            (counts && isSizes && count == ownCount))
            continue; // lists that are shared go on asking the same sizes
        target->CreateBuffer(&item, items[i].buffer->elemsize);
        done = item.buffer->SetSize(count) >= 0 &&
               (count != ownCount || CopyElements(items[i], item, count));
        copiesLists = copiesLists || item.flags & e3_ITEMFLAG_LISTS;
        if (!done) // what comes before it stays
            target->items.erase(target->items.begin() + i, target->items.end());
    }
    target->UpdateItems();
    for (MESHITEM& item : target->items)
        target->_OnItemChanged(&item);
    if (copiesLists)
        target->ForgetHoles();
    if (!done) {
        if (scene)
            scene->OnError(E3_OUTOFMEMORY);
        return false;
    }
    for (size_t i = 0; counts && i < items.size(); ++i)
        if (!counts[i])
            target->DeleteItem(items[i].id);
    return true;
}

bool TOBJ3D::_CloneItems(TOBJ3D* source, const MESHITEM& sourceItem, MESHITEM& item, int expected,
                         const uint8_t* mask)
{
    const uint32_t sourceCount = source->GetItemCount(&sourceItem, nullptr);
    const uint32_t count = GetItemCount(&item, nullptr);
    if (item.buffer->users > 1)
        CreateBuffer(&item, sourceItem.buffer->elemsize);
    if (item.buffer->SetSize(count) < 0) {
        if (scene)
            scene->OnError(E3_OUTOFMEMORY);
        return false;
    }
    if (count)
        memset(item.buffer->data, 0, item.buffer->allocated);
    for (int32_t e3_MESH::*const size : {&e3_MESH::fixedfacesize, &e3_MESH::fixedlinesize})
        if (sourceItem.subcount == &(source->*size)) {
            item.subcount = &(this->*size);
            this->*size = source->*size;
        }

    uint32_t chosen = 0;
    for (uint32_t i = 0; i < sourceCount; ++i)
        chosen += mask[i] != 0;
    if (chosen != static_cast<uint32_t>(expected) && api)
        api->Message(L"ASSERT");
    if (!CopyElements(sourceItem, item, sourceCount, mask))
        return false;
    if (item.id == e3_ITEM_FACEFLAGS) // the lists are copied without their holes
        for (uint32_t& faceFlags : item.Elements<uint32_t>())
            faceFlags &= ~e3_FACE_HASHOLES;
    return true;
}

bool TOBJ3D::UnShareItem(uint16_t id, uint32_t count)
{
    MESHITEM* const item = GetItem(id);
    if (!item || !item->buffer)
        return false;
    if (item->buffer->users == 1)
        return true;
    // Shared lists ask the sizes that they were made with, which must stay as they are.
    for (size_t i = 0; i < items.size(); ++i)
        if (items[i].sizeid == id && !UnShareItem(items[i].id, COPY))
            return false;
    const uint32_t oldCount = item->buffer->count;
    const bool copies = count == COPY;
    if (!ReplaceBuffer(item, copies ? oldCount : count, copies ? oldCount : 0))
        return false;
    _OnItemChanged(item);
    return true;
}

e3_VBUFFER* TOBJ3D::CreateTransformed(MESHITEM* item, e3_VBUFFER* source, const MATRIX3D& matrix)
{
    const e3_PTR<e3_VBUFFER> buffer =
        HasPoints(source) ? MakeLike(source, item->id, GetArena()) : nullptr;
    if (buffer)
        matrix.TransformPoints(static_cast<const POINT3D*>(source->data),
                               static_cast<POINT3D*>(buffer->data), source->count);
    item->buffer = buffer;
    return item->buffer;
}

e3_VBUFFER* TOBJ3D::CreateSymmetrycal(MESHITEM* item, e3_VBUFFER* source, int code)
{
    item->buffer = {};
    const bool isList = source->flags & e3_ITEMFLAG_LISTS;
    if (isList && code != LISTCODE_REVERSE && code != LISTCODE_KEEPFIRST &&
        code != LISTCODE_KEEPLAST) {
        e3ASSERT(nullptr);
        return nullptr;
    }
    if (source->flags & e3_ITEMFLAG_FLOATS && !HasPoints(source))
        return nullptr;
    const e3_PTR<e3_VBUFFER> buffer = MakeLike(source, item->id, GetArena());
    if (!buffer)
        return nullptr;

    if (isList) {
        const auto* const from = static_cast<const e3_FACE*>(source->data);
        auto* const to = static_cast<e3_FACE*>(buffer->data);
        for (uint32_t i = 0; i < source->count; ++i) {
            const uint32_t size = source->GetListSize(i);
            if (!from[i])
                continue;
            if (size < 3 && code != LISTCODE_REVERSE)
                return nullptr;
            to[i] = static_cast<uint32_t*>(buffer->arena->GetMem(size * sizeof(uint32_t)));
            if (!to[i] && size)
                return nullptr;
            MirrorList(from[i], size, code, to[i]);
        }
    } else if (HasPoints(source)) {
        const auto* const from = static_cast<const POINT3D*>(source->data);
        auto* const to = static_cast<POINT3D*>(buffer->data);
        const POINT3D sign(code & POINTCODE_NEGATEX ? -1.0f : 1.0f,
                           code & POINTCODE_NEGATEY ? -1.0f : 1.0f,
                           code & POINTCODE_NEGATEZ ? -1.0f : 1.0f);
        for (uint32_t i = 0; i < source->count; ++i) {
            to[i] = {from[i].x * sign.x, from[i].y * sign.y, from[i].z * sign.z};
            to[i].Swap(code >> POINTCODE_SWAPSHIFT);
        }
    }
    item->buffer = buffer;
    return item->buffer;
}
