/*
 * Keeps a mesh as a table of items, arrays known by an id whose buffers several meshes may share,
 * and looks after the links between them. An item with a parent takes over its count, and lists
 * get their lengths from a size item or a fixed size. After a buffer has changed, _OnItemChanged
 * copies its pointer and count into direct fields such as points and renews the revision;
 * OnItemChanged also resizes the items that follow and drops the caches they spoil. When a resize
 * would change a buffer that others use, the item gets a new one instead.
 */
#include "Mesh/E3GCMesh.h"

#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCLanguage.h"
#include "Graph/E3GCShader.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCLens.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

namespace
{

constexpr int ITEMNAME = 256; // characters

struct ITEMTEXT {
    uint16_t id;
    int text;
};

constexpr ITEMTEXT ITEMTEXTS[] = {
    {e3_ITEM_POINTS, 2504},          {e3_ITEM_NORMALPOINTS, 2505},  {e3_ITEM_COLORPOINTS, 2506},
    {e3_ITEM_ALPHA, 2507},           {e3_ITEM_FACESIZES, 2508},     {e3_ITEM_FACES, 2509},
    {e3_ITEM_NORMALFACES, 2510},     {e3_ITEM_COLORFACES, 2511},    {e3_ITEM_SOURCEFACES, 2500},
    {e3_ITEM_SOURCETRIANGLES, 2501}, {e3_ITEM_SOURCECORNERS, 2502}, {e3_ITEM_SOURCEPOINTS, 2503},
    {e3_ITEM_FACEMATERIALS, 2512},   {e3_ITEM_SMOOTHGROUPS, 2514},  {e3_ITEM_FACECOLORS, 2515},
    {e3_ITEM_FACEFLAGS, 2516},       {e3_ITEM_FACESELECTION, 2517}, {e3_ITEM_LINESIZES, 2518},
    {e3_ITEM_LINES, 2519},           {e3_ITEM_LINECOLORS, 2521},    {e3_ITEM_LINEMATERIALS, 2513},
    {e3_ITEM_TANGENTS, 2522},
};

// Texts with a number: that of the channel, or the id itself.
struct RANGETEXT {
    // Both ends belong to the range, and the number shown is the id less base: the id
    // e3_ITEM_TEXFACES + 2 shows 2.
    int first;
    int last;
    int text;
    int base;
};

constexpr RANGETEXT RANGETEXTS[] = {
    {e3_ITEM_TEXFACES, 999, 2523, e3_ITEM_TEXFACES},
    {e3_ITEM_TEXPOINTS, 1099, 2524, e3_ITEM_TEXPOINTS},
    {e3_ITEM_WEIGHTS, 1599, 2527, e3_ITEM_WEIGHTS},
    {e3_ITEM_OWN, 0xFFFF, 2525, 0},
};
constexpr int UNKNOWNITEM = 2526;

uint32_t CountOf(const MESHITEM& item) { return item.buffer ? item.buffer->count : 0; }

// Memory for so many corners. An arena hands out less than 4 GB at once.
uint32_t* GetListMemory(e3_VBUFFER* buffer, size_t corners, bool zero)
{
    e3_MEM* const arena = buffer->GetArena();
    // Computed in size_t, so that too many corners are noticed before the size is narrowed to 32
    // bits.
    const size_t bytes = corners * sizeof(uint32_t);
    if (!arena || bytes > UINT32_MAX)
        return nullptr;
    const auto size = static_cast<uint32_t>(bytes);
    return static_cast<uint32_t*>(zero ? arena->GetMemZ(size) : arena->GetMem(size));
}

} // namespace

// --- Life

uint64_t e3_MESH::NewRevision()
{
    // One counter for all meshes, so two of them don't get the same revision. The first one given
    // out is 1.
    static uint64_t last = 0;
    return ++last;
}

// Without a scene the mesh has no arena yet; GetArena makes one when it is first needed.
TOBJ3D::TOBJ3D(TSCENE3D* scene) { SetScene(scene); }

TOBJ3D::~TOBJ3D()
{
    DoneMesh();
    DoneShader();
}

const char* TOBJ3D::GetInterfaceName() { return "e3_mesh"; }

bool TOBJ3D::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_mesh") || e3_RENDERABLE::IsTypeOf(name);
}

bool TOBJ3D::IsTypeOf(e3_TYPE type)
{
    return type == e3_TYPE_MESH || e3_RENDERABLE::IsTypeOf(type);
}

const char* TOBJ3D::GetNamePrefix() { return "object"; }

// The arena stays when the scene changes: corner lists lie in it.
bool TOBJ3D::SetScene(e3_SCENE* owner)
{
    if (!owner || owner == scene)
        return true;
    e3_RENDERABLE::SetScene(owner);
    if (!arena)
        arena = e3Share(scene->arena);
    return true;
}

// Buffers made earlier hold on to the arena they were made with; only later ones get this one.
void TOBJ3D::SetArena(e3_MEM* memory) { arena = e3Share(memory); }

e3_MEM* TOBJ3D::GetArena()
{
    if (!arena)
        arena = e3Take(e3_MEM::Create());
    return arena;
}

void TOBJ3D::DoneMesh()
{
    while (!items.empty()) {
        // The buffer goes first and the item last, so that _OnItemChanged can reset the direct
        // fields while the id is still known. Otherwise points and the others would outlive their
        // data.
        items.back().buffer = {};
        _OnItemChanged(&items.back());
        items.pop_back();
    }
    DestroyGeometryCache(e3_CACHE_ALL);
}

// --- Items

MESHITEM* TOBJ3D::GetItem(uint16_t id)
{
    const auto found = std::find_if(items.begin(), items.end(),
                                    [id](const MESHITEM& item) { return item.id == id; });
    return found == items.end() ? nullptr : &*found;
}

uint32_t TOBJ3D::GetItemCount(const MESHITEM* item, int* error)
{
    // One step up is enough, as CreateItem doesn't hang an item below one that has a parent
    // itself. If the parent is gone, the count is 0 and error becomes 1.
    if (item && item->parentid)
        item = GetItem(item->parentid);
    if (error)
        *error = !item;
    return item ? CountOf(*item) : 0;
}

uint32_t TOBJ3D::GetItemCount2(uint16_t id, int* error) { return GetItemCount(GetItem(id), error); }

// text must have room for ITEMNAME characters. It gets a text even for an unknown id, when the
// answer is false.
bool TOBJ3D::GetItemName(uint16_t id, wchar_t* text)
{
    *text = 0;
    for (const ITEMTEXT& item : ITEMTEXTS)
        if (item.id == id) {
            strcpynW(text, Lstr(item.text), ITEMNAME);
            return true;
        }
    for (const RANGETEXT& range : RANGETEXTS)
        if (id >= range.first && id <= range.last) {
            Lsprintf(text, range.text, id - range.base);
            return true;
        }
    Lsprintf(text, UNKNOWNITEM, id);
    return false;
}

// Changes info too: count and parentid may be adjusted, and for a new item the buffer moves out of
// it. A null result for an item that was there before doesn't mean that it is gone.
MESHITEM* TOBJ3D::CreateItem(MESHITEMINFO* info, bool keep)
{
    const uint16_t id = info->id;
    if (!info->count && info->buffer)
        info->count = info->buffer->count;
    // If C names B as its parent and B follows A, C is put below A directly. OnItemChanged looks
    // just one level down, so it would miss C otherwise.
    if (info->parentid) {
        const MESHITEM* const parent = GetItem(info->parentid);
        if (parent && parent->parentid) // both run parallel to the same one
            info->parentid = parent->parentid;
        if (!GetItem(info->parentid))
            return nullptr;
    }

    MESHITEM* item = GetItem(id);
    const bool isNew = !item;
    bool done;
    if (isNew) {
        if (!id || !(info->buffer ? info->buffer->elemsize : info->elemsize))
            return nullptr; // 0 means no item
        if (info->flags & e3_ITEMFLAG_LISTS && info->parentid == e3_ITEM_FACES)
            ForgetHoles(); // the new lists have only the faces' own corners
        item = &items.emplace_back(*info);
        // Now the item alone holds the reference. A second one would make the buffer look shared,
        // and UpdateItems would skip it.
        info->buffer = {};
        if (!item->buffer)
            CreateBuffer(item, info->elemsize);
        // Growing the array can move the items, so the sizeitem pointers have to be found again
        // before they are used.
        UpdateItems();
        // A counted item has its own length and one with a parent takes the parent's. One with
        // neither keeps its buffer as it came.
        if (item->flags & e3_ITEMFLAG_COUNTED)
            done = Resize(item, info->count, keep, nullptr);
        else
            done = !item->parentid ||
                   Resize(item, GetItemCount2(item->parentid, nullptr), keep, nullptr);
    } else {
        // An item that isn't counted can't be resized here, as its length comes from elsewhere.
        // With an equal count too, the rest of info is ignored.
        if (!(item->flags & e3_ITEMFLAG_COUNTED) || CountOf(*item) == info->count)
            return item;
        done = Resize(item, info->count, keep, info);
    }
    if (!done && isNew) {
        DeleteItem(id);
        return nullptr;
    }
    // OnItemChanged stands first so that it runs even after a failed Resize, which may have
    // changed part of the item.
    done = OnItemChanged(item, keep) && done;
    return done ? GetItem(id) : nullptr;
}

bool TOBJ3D::DeleteItem(uint16_t id)
{
    MESHITEM* const item = GetItem(id);
    if (!item)
        return false;
    item->buffer = {};
    // Clears the direct fields while the item still exists.
    _OnItemChanged(item);
    items.erase(items.begin() + (item - items.data()));
    // The items behind the erased one have moved up, and some may have used it for their sizes, so
    // the sizeitem pointers are set anew.
    UpdateItems();
    Notify(e3_MSG_GEOMETRY, static_cast<uint32_t>(-1));
    if (id != e3_ITEM_TANGENTS)
        FlushGeometryCache(e3_CACHE_ALL);
    return true;
}

// Buffers that other meshes use too keep what they know: their lists have the sizes of the mesh
// that made them.
void TOBJ3D::UpdateItems()
{
    for (MESHITEM& item : items) {
        item.sizeitem = item.sizeid ? GetItem(item.sizeid) : nullptr;
        if (!item.buffer || item.buffer->users > 1)
            continue;
        // The number behind subcount is read here, so a later change of it reaches the buffer with
        // the next update. Negative numbers count as 0.
        item.buffer->fixedsize =
            item.subcount ? static_cast<uint16_t>(std::max(*item.subcount, 0)) : 0;
        // Holding a reference keeps the sizes alive as long as the lists that need them.
        item.buffer->sizebuffer = e3Share(item.sizeitem ? item.sizeitem->buffer.get() : nullptr);
    }
}

bool TOBJ3D::CreateBuffer(MESHITEM* item, int elemsize)
{
    e3_PTR<e3_VBUFFER> buffer = e3Take(e3_VBUFFER::Create());
    const bool holdsPointers = item->flags & (e3_ITEMFLAG_LISTS | e3_ITEMFLAG_MATERIALS);
    // Lists and materials are stored as pointers, whatever elemsize says.
    buffer->elemsize = static_cast<uint16_t>(holdsPointers ? sizeof(void*) : elemsize);
    // Being counted concerns the item's place in this mesh, not the data, so the buffer doesn't
    // take it over.
    buffer->flags = item->flags & ~e3_ITEMFLAG_COUNTED;
    buffer->itemid = item->id;
    buffer->arena = e3Share(GetArena());
    item->buffer = std::move(buffer);
    return elemsize > 0;
}

// With keep the old elements stay as far as they fit: a shared buffer of 8 resized to 12 is
// replaced by one with the 8 copied, resized to 5 by one with 5. info counts only without keep.
bool TOBJ3D::Resize(MESHITEM* item, uint32_t count, bool keep, const MESHITEM* info)
{
    if (!item->buffer)
        return false;
    if (info && !keep) {
        item->sizeid = info->sizeid;
        item->subcount = info->subcount;
        item->flags = info->flags;
    }
    const uint32_t oldCount = item->buffer->count;
    if (count != oldCount) {
        if (keep && count && item->buffer->users < 2) {
            if (item->buffer->SetSize(count) < 0)
                return false;
        } else if (!ReplaceBuffer(item, count, keep ? std::min(count, oldCount) : 0)) {
            return false;
        }
    }
    const bool hasLists = item->flags & e3_ITEMFLAG_LISTS && item->flags & e3_ITEMFLAG_ALLOCATE;
    // The sizes of such an item are themselves resized after it, so its lists can't be made yet.
    const bool sizesFollow = item->flags & e3_ITEMFLAG_COUNTED && item->sizeid;
    if (!hasLists || sizesFollow || item->buffer->users > 1)
        return true;
    // With keep only the added elements get lists; after shrinking, the start lies behind the end
    // and nothing happens.
    return MakeLists(*item, keep ? oldCount : 0);
}

// Gives an item a buffer that nobody else uses, with copies of its first elements and zeros behind
// them. When memory runs out the item keeps the old one.
bool TOBJ3D::ReplaceBuffer(MESHITEM* item, uint32_t count, uint32_t copied)
{
    // Copying takes as many corners as the list size tells, so those of holes would be lost while
    // the flags still promised them.
    if (copied && item->flags & e3_ITEMFLAG_LISTS)
        ForgetHoles();
    // This copy keeps the old buffer alive, both as the source and for going back when memory runs
    // out.
    const MESHITEM old = *item;
    CreateBuffer(item, old.buffer->elemsize);
    if (item->buffer->SetSize(count) < 0 || !CopyElements(old, *item, copied)) {
        item->buffer = old.buffer;
        return false;
    }
    // The new buffer doesn't know its list sizes yet, and lists that take their sizes from this
    // item must refer to it instead of the old one.
    UpdateItems();
    return true;
}

// With a mask the chosen elements close up: 1, 0, 1, 1 puts elements 0, 2 and 3 at 0, 1 and 2.
// Without one, count must not exceed the length of either buffer for plain data.
bool TOBJ3D::CopyElements(const MESHITEM& from, const MESHITEM& to, uint32_t count,
                          const uint8_t* mask)
{
    const size_t size = from.buffer->elemsize;
    const uint32_t room = to.buffer->count;
    uint32_t copied = 0;
    if (!(from.flags & e3_ITEMFLAG_LISTS)) {
        const auto* const source = static_cast<const char*>(from.buffer->data);
        auto* const target = static_cast<char*>(to.buffer->data);
        if (!mask && count)
            memcpy(target, source, count * size);
        for (uint32_t i = 0; mask && i < count && copied < room; ++i)
            if (mask[i])
                memcpy(target + copied++ * size, source + i * size, size);
        return true;
    }

    const std::span<e3_FACE> source = from.Elements<e3_FACE>();
    const std::span<e3_FACE> target = to.Elements<e3_FACE>();
    // Lists are copied with their corners, not just as pointers, so the target doesn't depend on
    // the source's memory. Counting first lets one block hold them all.
    size_t corners = 0;
    for (uint32_t i = 0; i < count; ++i)
        if (source[i] && (!mask || mask[i]))
            corners += from.GetListSize(i);
    uint32_t* memory = corners ? GetListMemory(to.buffer, corners, false) : nullptr;
    if (corners && !memory)
        return false;
    for (uint32_t i = 0; i < count && copied < room; ++i) {
        if (mask && !mask[i])
            continue;
        const uint32_t length = source[i] ? from.GetListSize(i) : 0;
        // Missing and empty lists both become null and take nothing from the block.
        target[copied++] = length ? memory : nullptr;
        memory = std::copy_n(source[i], length, memory);
    }
    return true;
}

// Fills only null entries from first on, with zeros as corners. Lists of size 0 stay null, and
// having nothing to do is success.
bool TOBJ3D::MakeLists(const MESHITEM& item, uint32_t first)
{
    const std::span<e3_FACE> lists = item.Elements<e3_FACE>();
    size_t corners = 0;
    for (size_t i = first; i < lists.size(); ++i)
        if (!lists[i])
            corners += item.GetListSize(i);
    if (!corners)
        return true;
    uint32_t* memory = GetListMemory(item.buffer, corners, true);
    if (!memory)
        return false;
    for (size_t i = first; i < lists.size(); ++i)
        if (const uint32_t size = lists[i] ? 0 : item.GetListSize(i)) {
            lists[i] = memory;
            memory += size;
        }
    return true;
}

bool TOBJ3D::MakeList(const MESHITEM& item, uint32_t element)
{
    const uint32_t size = item.GetListSize(element);
    // A size of 0 leaves the entry as it is and counts as success. When memory runs out the entry
    // becomes null and the answer is false.
    return !size || (item.Elements<e3_FACE>()[element] = GetListMemory(item.buffer, size, true));
}

// Call it after the item's own buffer has its new length. False means that at least one item that
// should have followed was deleted for lack of memory.
bool TOBJ3D::OnItemChanged(MESHITEM* item, bool keep)
{
    uint32_t spoiled = 0;
    const auto changed = [&](MESHITEM* which) {
        _OnItemChanged(which);
        const std::optional<e3_ITEMKIND> kind = GetItemKind(which->id);
        // Collected over all the changed items, so that the caches are dropped once, after the
        // direct fields are right again.
        spoiled |= kind ? kind->spoils : 0;
    };

    std::vector<uint16_t> lost; // too short: memory has run out
    const auto follow = [&](MESHITEM* other) {
        const uint32_t count = CountOf(*item);
        if (other->flags & e3_ITEMFLAG_COUNTED || other->parentid != item->id ||
            CountOf(*other) == count)
            return;
        if (!Resize(other, count, keep, nullptr))
            lost.push_back(other->id);
        changed(other);
    };
    if (item->flags & e3_ITEMFLAG_COUNTED) {
        // When the faces grow from 10 to 12, the items parallel to them follow first and their
        // size item last, because copying a list still needs its old size.
        for (MESHITEM& other : items)
            if (other.id != item->sizeid)
                follow(&other);
        if (item->sizeitem) // the lists above are still as long as it says
            follow(item->sizeitem);
    }
    changed(item);
    Spoil(spoiled);
    // Deleting moves items, so it has to wait until the loop over them is done.
    for (const uint16_t id : lost)
        DeleteItem(id);
    return lost.empty();
}

// True when the item has a direct field. For the others just the revision changes.
bool TOBJ3D::_OnItemChanged(MESHITEM* item)
{
    revision = NewRevision();
    // The type of the field decides how the elements are read, so a field must have the element
    // type of its item.
    const auto take = [item]<class Element>(Element*& field) {
        field = item->Elements<Element>().data();
        return true;
    };
    switch (item->id) {
    case e3_ITEM_POINTS:
        pointcount = CountOf(*item);
        return take(points);
    case e3_ITEM_NORMALPOINTS:
        normalcount = CountOf(*item);
        return take(normalpoints);
    case e3_ITEM_COLORPOINTS:
        colorcount = CountOf(*item);
        return take(colorpoints);
    case e3_ITEM_TEXPOINTS:
        texcount = CountOf(*item);
        return take(texpoints);
    case e3_ITEM_ALPHA:
        return take(alpha);
    case e3_ITEM_FACES:
        facecount = CountOf(*item);
        return take(faces);
    case e3_ITEM_NORMALFACES:
        return take(normalfaces);
    case e3_ITEM_COLORFACES:
        return take(colorfaces);
    // Only the first channel has direct fields; the ids of further ones end in the default case.
    case e3_ITEM_TEXFACES:
        return take(texfaces);
    case e3_ITEM_FACESIZES:
        return take(facesizes);
    case e3_ITEM_FACEFLAGS:
        return take(faceflags);
    case e3_ITEM_SMOOTHGROUPS:
        return take(smoothgroups);
    case e3_ITEM_FACECOLORS:
        return take(facecolors);
    case e3_ITEM_FACEMATERIALS:
        return take(facematerials);
    case e3_ITEM_LINES:
        linecount = CountOf(*item);
        return take(lines);
    case e3_ITEM_LINESIZES:
        return take(linesizes);
    case e3_ITEM_LINECOLORS:
        return take(linecolors);
    case e3_ITEM_LINEMATERIALS:
        return take(linematerials);
    case e3_ITEM_TANGENTS:
        return take(cacheitem);
    default:
        return false;
    }
}

void TOBJ3D::Spoil(uint32_t parts)
{
    // Without anything cached there is nothing to flush.
    const bool isCached = cacheflags || tris || rverts || pverts || usedmaterials;
    if (parts && isCached)
        FlushGeometryCache(parts);
}

void TOBJ3D::ForgetHoles()
{
    const auto hasHoles = [](uint32_t flags) { return flags & e3_FACE_HASHOLES; };
    const MESHITEM* item = GetItem(e3_ITEM_FACEFLAGS);
    if (!item || std::ranges::none_of(item->Elements<uint32_t>(), hasHoles))
        return;
    // Other meshes may use the same flags and still have their holes, so the bits are cleared in a
    // copy. The elements are fetched again below, as the buffer may be another one now.
    UnShareItem(e3_ITEM_FACEFLAGS, COPY);
    for (uint32_t& flags : item->Elements<uint32_t>())
        flags &= ~e3_FACE_HASHOLES;
    // Triangles and render vertices may have been built with the holes.
    DestroyGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES);
}

// --- Points and faces

uint32_t TOBJ3D::GetNumberOfPoints(e3_CONTEXT*) { return pointcount; }

uint32_t TOBJ3D::GetNumberOfFaces(e3_CONTEXT*) { return facecount; }

POINT3D TOBJ3D::GetPoint(uint32_t index) { return index < pointcount ? points[index] : POINT3D(); }

bool TOBJ3D::SetPoint(uint32_t index, const POINT3D& point)
{
    // points is used only after UnShareItem, since the data may lie elsewhere then. Nothing is
    // flushed here; after a series of changes Flush does it once.
    if (index >= pointcount || !UnShareItem(e3_ITEM_POINTS, COPY))
        return false;
    points[index] = point;
    return true;
}

TOBJ3D* TOBJ3D::EvaluateMesh(uint32_t flags, e3_CONTEXT*)
{
    if (!(flags & e3_CLONE_SELF))
        return Clone(flags);
    // The caller gets a reference of its own even to this same mesh, and so has to release it.
    AddRef();
    return this;
}

// For changes made directly in the arrays, which the mesh can't notice by itself.
void TOBJ3D::Flush()
{
    revision = NewRevision();
    Spoil(e3_CACHE_TRIANGLES | e3_CACHE_EDGES | e3_CACHE_RENDERVERTICES | e3_CACHE_BOUNDS);
}
