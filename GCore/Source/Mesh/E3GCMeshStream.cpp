// Meshes in files: the mesh's own values, then its items. Equal corner lists are written once; the
// items that have them share a buffer when they come back.
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCMaterial.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCMesh.h"

#include <algorithm>
#include <limits>

namespace
{

// Load reads the first group and LoadItem the second, each in its own switch, so a number may
// serve twice: 0x1004 holds a size at mesh level, but inside an item it is an empty mark.
enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_ITEM = 0x1001,
    CHUNK_MATERIALAGAIN = 0x1003, // for older readers
    CHUNK_LINESIZE = 0x1004,
    CHUNK_FACESIZE = 0x1005,
    CHUNK_MATERIAL = 0x1006,

    // Inside an item
    CHUNK_NAME = 0x101,
    CHUNK_BUFFER = 0x1002,
    CHUNK_HASLINESIZE = 0x1004,
    CHUNK_HASFACESIZE = 0x1005,
    CHUNK_MIRRORED = 0x1007, // only read, like the next one: made from another buffer
    CHUNK_TRANSFORMED = 0x1008,
};

// The first byte of an item tells what follows it.
enum : uint8_t {
    // WriteIds leaves out an id that is zero and ReadIds puts the zero back, so a set bit also
    // promises a value other than zero in what Save writes.
    HAS_REFID = 0x1,
    HAS_SIZEID = 0x2,
    HAS_PARENTID = 0x4,
    HAS_LONGFLAGS = 0x8,
    HAS_LONGID = 0x10,
};

// The buffer of an item has the same ones.
constexpr uint32_t KINDS =
    e3_ITEMFLAG_INDEX | e3_ITEMFLAG_LISTS | e3_ITEMFLAG_FLOATS | e3_ITEMFLAG_MATERIALS;

bool IsInterrupted(e3_CONTEXT* context) { return context && context->interruptFlags; }

bool IsTexture(uint16_t id) { return id >= e3_ITEM_TEXFACES && id < e3_ITEM_WEIGHTS; }

bool IsNormal(uint16_t id) { return id == e3_ITEM_NORMALPOINTS || id == e3_ITEM_NORMALFACES; }

// The first buffer of the mesh with the same lists.
e3_VBUFFER* FindEqual(const std::vector<MESHITEM>& items, e3_VBUFFER* buffer)
{
    // The search starts at the first item, so all items with equal lists arrive at the same
    // buffer, whichever of them is saved. Buffers without lists are not compared and go out as
    // they are.
    if (buffer->flags & e3_ITEMFLAG_LISTS)
        for (const MESHITEM& item : items)
            if (item.buffer && item.buffer->flags == buffer->flags && item.buffer->Compare(buffer))
                return item.buffer;
    return buffer;
}

// The order is fixed, as only the first byte describes it: parts, id, refid, sizeid, parentid,
// flags. An item with id 5, a parent and flags below 0x10000 has parts 0x4 and takes 1 + 1 + 2 + 2
// = 6 bytes.
void WriteIds(e3_STREAM* stream, const MESHITEM& item)
{
    constexpr uint32_t MOSTBYTE = std::numeric_limits<uint8_t>::max();
    constexpr uint32_t MOSTWORD = std::numeric_limits<uint16_t>::max();
    const bool hasLongId = item.id > MOSTBYTE;
    const bool hasLongFlags = item.flags > MOSTWORD;
    const auto parts =
        static_cast<uint8_t>((item.refid ? HAS_REFID : 0) | (item.sizeid ? HAS_SIZEID : 0) |
                             (item.parentid ? HAS_PARENTID : 0) |
                             (hasLongFlags ? HAS_LONGFLAGS : 0) | (hasLongId ? HAS_LONGID : 0));
    const auto id = static_cast<uint8_t>(item.id);
    stream->Write(&parts, sizeof parts);
    if (hasLongId)
        stream->WriteWord(item.id);
    else
        stream->Write(&id, sizeof id);
    for (const uint16_t related : {item.refid, item.sizeid, item.parentid})
        if (related)
            stream->WriteWord(related);
    if (hasLongFlags)
        stream->WriteLong(item.flags);
    else
        stream->WriteWord(static_cast<uint16_t>(item.flags));
}

// Must read in exactly the order of WriteIds. A part whose bit is not set takes no bytes, so
// reading it anyway would shift all that follows.
void ReadIds(e3_STREAM* stream, MESHITEM& item)
{
    uint8_t parts = 0;
    uint8_t id = 0;
    stream->Read(&parts, sizeof parts);
    if (!(parts & HAS_LONGID))
        stream->Read(&id, sizeof id);
    item.id = parts & HAS_LONGID ? stream->ReadWord() : id;
    item.refid = parts & HAS_REFID ? stream->ReadWord() : 0;
    item.sizeid = parts & HAS_SIZEID ? stream->ReadWord() : 0;
    item.parentid = parts & HAS_PARENTID ? stream->ReadWord() : 0;
    item.flags = parts & HAS_LONGFLAGS ? stream->ReadLong() : stream->ReadWord();
}

// Asks the stream for the memory that a copy of the buffer would take, before anyone makes it. Two
// lists of four corners with an elemsize of 8 come to 2 * 8 + 2 * 4 * 4 = 48 bytes.
bool GrantCopy(e3_STREAM* stream, const e3_VBUFFER& buffer)
{
    // In 64 bits, since count times elemsize can pass 32: 0x10000000 elements of 16 bytes would
    // come out as 0.
    uint64_t bytes = uint64_t(buffer.count) * buffer.elemsize;
    if (buffer.flags & e3_ITEMFLAG_LISTS)
        for (uint32_t i = 0; i < buffer.count; ++i)
            bytes += buffer.GetListSize(i) * sizeof(uint32_t);
    return stream->Grant(bytes, 1);
}

// Whether the item is what everybody takes its id for.
bool IsSound(const MESHITEMINFO& item)
{
    const e3_VBUFFER* const buffer = item.buffer;
    // The exclusive or leaves the bits in which the two differ. Only those in KINDS matter here;
    // others may differ, and TakeItems evens them out.
    if (buffer && (buffer->flags ^ item.flags) & KINDS)
        return false;
    // An id with a fixed meaning must have a buffer and match its kind in element size, relations,
    // KINDS and the counted flag. The rules further down are for the remaining ids.
    if (const std::optional<e3_ITEMKIND> kind = GetItemKind(item.id))
        return buffer && buffer->elemsize == kind->elemsize && item.refid == kind->refid &&
               item.parentid == kind->parentid &&
               !((item.flags ^ kind->flags) & (KINDS | e3_ITEMFLAG_COUNTED));
    const bool isWeights = item.id >= e3_ITEM_WEIGHTS && item.id < e3_ITEM_WEIGHTS + 500;
    // The smallest element that can be read as what the item claims to be: an index and a float
    // for weights, or one index. With 0 there is no such demand.
    const uint16_t least = isWeights                        ? sizeof(uint32_t) + sizeof(float)
                           : item.flags & e3_ITEMFLAG_INDEX ? sizeof(uint32_t)
                                                            : 0;
    const bool isParallel = item.parentid == e3_ITEM_FACES || item.parentid == e3_ITEM_LINES;
    const bool isWhole = !least || (buffer && buffer->elemsize % sizeof(uint32_t) == 0);
    // An item without a buffer passes only if it claims none of the KINDS and needs no least size.
    // One with a parent must not be counted itself, since its count is the parent's, and lists are
    // only for faces, lines and what is parallel to them.
    return isWhole && (buffer ? buffer->elemsize >= least : !(item.flags & KINDS)) &&
           !(item.parentid && item.flags & e3_ITEMFLAG_COUNTED) &&
           (isParallel || !(item.flags & e3_ITEMFLAG_LISTS));
}

MESHITEMINFO* Find(std::vector<MESHITEMINFO>& loaded, uint16_t id)
{
    const auto found = std::ranges::find(loaded, id, &MESHITEMINFO::id);
    return found == loaded.end() ? nullptr : &*found;
}

// Faces and what runs parallel to them have lists of the same sizes, and so have lines.
void ShareSizes(std::vector<MESHITEMINFO>& loaded, uint16_t id, uint16_t sizeid, int32_t& fixed)
{
    const MESHITEMINFO* const main = Find(loaded, id);
    if (!main)
        return;
    // The sizes count only if the main item names them and they were loaded too; naming alone is
    // not enough.
    MESHITEMINFO* const sizes = main->sizeid == sizeid ? Find(loaded, sizeid) : nullptr;
    // From here on -1 means that an item holds the sizes, and 0 or more is the one size of all
    // lists. A stored -1 whose sizes did not arrive becomes 0, while a stored 4 stays 4.
    fixed = sizes ? -1 : std::max(fixed, 0);
    for (MESHITEMINFO& item : loaded) {
        const bool isOne = item.id == id || item.parentid == id;
        if (!isOne || !(item.flags & e3_ITEMFLAG_LISTS))
            continue;
        item.sizeid = sizes ? sizeid : 0;
        // Points into the vector, so nothing may be added to or taken from it after this. Either
        // sizeitem or subcount is set, not both.
        item.sizeitem = sizes;
        item.subcount = sizes ? nullptr : &fixed;
    }
}

// Whether the buffer and the mesh ask the same about the lengths of its lists.
bool AsksSameSizes(const MESHITEMINFO& item)
{
    const e3_VBUFFER& buffer = *item.buffer;
    // Compares the size buffers by address, not by content. Equal sizes in another buffer
    // therefore count as different here, and HasRightSizes has to look at each list.
    return item.sizeitem ? item.sizeitem->buffer.get() == buffer.sizebuffer
                         : !buffer.sizebuffer && item.GetListSize(0) == buffer.fixedsize;
}

// Whether all lists are as long as the mesh will take them for.
bool HasRightSizes(const MESHITEMINFO& item)
{
    const std::span<e3_FACE> lists = item.Elements<e3_FACE>();
    // Compares what the mesh will assume with what the buffer was made with. An empty entry has no
    // list to overrun, so its size doesn't matter.
    for (uint32_t i = 0; i < lists.size(); ++i)
        if (lists[i] && item.GetListSize(i) != item.buffer->GetListSize(i))
            return false;
    return true;
}

} // namespace

// --- Saving

E3RESULT TOBJ3D::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    E3RESULT result = SaveChangedBase(stream, context);
    const auto writeSize = [stream](uint16_t id, int32_t size) {
        // A size of 0 gets no chunk, and Load then leaves the field as it was.
        if (!size)
            return;
        stream->NewChunk(id);
        stream->WriteWord(static_cast<uint16_t>(size));
        stream->CloseChunk();
    };
    writeSize(CHUNK_LINESIZE, fixedlinesize);
    writeSize(CHUNK_FACESIZE, fixedfacesize);
    if (material && result >= 0)
        result = stream->Put(material, context, CHUNK_MATERIAL);

    // Has to come before the loop, because it may replace entries in the very items that are
    // written there.
    NameSceneMaterial();
    const auto isWanted = [context](const char* quality) {
        // Without a context everything is written. With one, a value of 0 leaves the items out,
        // and an unset value counts as 100.
        return !context || context->GetValueI(nullptr, quality, 100);
    };
    const bool hasNormals = isWanted("q_normals");
    const bool hasTextures = isWanted("q_uv");
    for (const MESHITEM& item : items) {
        const bool isLeftOut = item.id == e3_ITEM_TANGENTS || (!hasNormals && IsNormal(item.id)) ||
                               (!hasTextures && IsTexture(item.id));
        if (!isLeftOut && result >= 0)
            result = SaveItem(item, stream, context);
    }
    if (material && result >= 0)
        result = stream->Put(material, context, CHUNK_MATERIALAGAIN);
    return result;
}

// Small numbers stand for the scene's default material. Files name it.
void TOBJ3D::NameSceneMaterial()
{
    e3_MATERIAL* const usual = GetSceneMaterial();
    for (const uint16_t id : {e3_ITEM_FACEMATERIALS, e3_ITEM_LINEMATERIALS}) {
        const MESHITEM* const item = GetItem(id);
        // UnShareItem comes last, so the item is left alone unless an entry really needs a name.
        // If it fails, the small numbers stay and are saved as they are.
        if (!usual || !item ||
            std::ranges::all_of(item->Elements<e3_MATERIAL*>(), IsMaterialObject) ||
            !UnShareItem(id, COPY))
            continue;
        // The item is fetched anew, as unsharing may have given it another buffer. The new entries
        // stay in the mesh after saving.
        for (e3_MATERIAL*& entry : GetItem(id)->Elements<e3_MATERIAL*>())
            entry = GetMaterialObject(entry);
    }
}

E3RESULT TOBJ3D::SaveItem(const MESHITEM& item, e3_STREAM* stream, e3_CONTEXT* context)
{
    E3RESULT result = 1;
    stream->NewChunk(CHUNK_ITEM);
    WriteIds(stream, item);
    if (item.name.Length())
        item.name.Save(stream, CHUNK_NAME);
    if (item.buffer)
        result = stream->Put(FindEqual(items, item.buffer), context, CHUNK_BUFFER);
    // A pointer to a field of the mesh can't be written. An empty chunk tells which field it was,
    // and LoadItem points to the same one in the new mesh.
    if (item.subcount) {
        stream->NewChunk(item.subcount == &fixedfacesize ? CHUNK_HASFACESIZE : CHUNK_HASLINESIZE);
        stream->CloseChunk();
    }
    // Closed even when Put failed, so that the chunks stay nested; Save stops at the negative
    // result.
    stream->CloseChunk();
    return result;
}

// --- Loading

E3RESULT TOBJ3D::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    // Items wait here until the last chunk is read and become part of the mesh in TakeItems.
    std::vector<MESHITEMINFO> loaded;
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_BASE:
            e3_OBJECT::Load(stream, context);
            break;
        case CHUNK_LINESIZE:
            // By way of int16_t, to bring the sign back: -1 is written as 0xFFFF and would
            // otherwise return as 65535.
            fixedlinesize = static_cast<int16_t>(stream->ReadWord());
            break;
        case CHUNK_FACESIZE:
            fixedfacesize = static_cast<int16_t>(stream->ReadWord());
            break;
        case CHUNK_MATERIAL:
            material = e3GetLink<e3_MATERIAL>(stream, context).get();
            break;
        case CHUNK_ITEM: {
            MESHITEMINFO item = LoadItem(stream, context);
            const bool isKnown =
                std::ranges::find(loaded, item.id, &MESHITEMINFO::id) != loaded.end();
            // The first item with an id wins, both over later ones in the file and over what the
            // mesh already has. After an interruption nothing more is added, as the item may be
            // incomplete.
            if (!IsInterrupted(context) && !isKnown && !GetItem(item.id) &&
                item.id != e3_ITEM_TANGENTS && IsSound(item))
                loaded.push_back(std::move(item));
            break;
        }
        }
        stream->CloseChunk();
    }
    TakeItems(loaded, stream);
    return IsInterrupted(context) ? -1 : 1;
}

MESHITEMINFO TOBJ3D::LoadItem(e3_STREAM* stream, e3_CONTEXT* context)
{
    MESHITEMINFO item;
    ReadIds(stream, item);
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_NAME:
            item.name.Load(stream);
            break;
        case CHUNK_BUFFER:
            item.buffer = e3GetReference<e3_VBUFFER>(stream, context);
            break;
        case CHUNK_HASLINESIZE:
            item.subcount = &fixedlinesize;
            break;
        case CHUNK_HASFACESIZE:
            item.subcount = &fixedfacesize;
            break;
        case CHUNK_MIRRORED: {
            const int code = stream->ReadWord();
            const auto source = e3GetReference<e3_VBUFFER>(stream, context);
            // Without a source or the memory for it no copy is made; IsSound then judges the item
            // as it stands.
            if (source && GrantCopy(stream, *source))
                CreateSymmetrycal(&item, source, code);
            break;
        }
        case CHUNK_TRANSFORMED: {
            MATRIX3D matrix;
            matrix.Load(stream);
            const auto source = e3GetReference<e3_VBUFFER>(stream, context);
            if (source && GrantCopy(stream, *source))
                CreateTransformed(&item, source, matrix);
            break;
        }
        }
        stream->CloseChunk();
    }
    return item;
}

// Lists, and what runs parallel to others, can only be judged when all items are known.
void TOBJ3D::TakeItems(std::vector<MESHITEMINFO>& loaded, e3_STREAM* stream)
{
    // Both calls must precede the first loop, which compares the buffers with the size sources set
    // here.
    ShareSizes(loaded, e3_ITEM_FACES, e3_ITEM_FACESIZES, fixedfacesize);
    ShareSizes(loaded, e3_ITEM_LINES, e3_ITEM_LINESIZES, fixedlinesize);
    std::vector<bool> isRight;
    std::vector<uint16_t> strange; // made for other sizes, though equal ones
    for (const MESHITEMINFO& item : loaded) {
        const bool hasLists = item.flags & e3_ITEMFLAG_LISTS;
        const bool isStrange = hasLists && !AsksSameSizes(item);
        // Lists made for other sizes are kept only if each has the length the mesh expects. They
        // are unshared at the end, so a buffer with further users also needs memory granted for a
        // copy.
        isRight.push_back(!isStrange || (HasRightSizes(item) && (item.buffer->users == 1 ||
                                                                 GrantCopy(stream, *item.buffer))));
        if (isStrange)
            strange.push_back(item.id);
    }

    for (size_t i = 0; i < loaded.size(); ++i) {
        MESHITEMINFO& item = loaded[i];
        // Looked up in the mesh, not among the loaded items, so a parent must come before its
        // children. A child that comes first, or whose parent was refused, is left out.
        const MESHITEM* const parent = item.parentid ? GetItem(item.parentid) : nullptr;
        const uint32_t count = item.buffer ? item.buffer->count : 0;
        const uint32_t wanted = parent ? parent->buffer->count : count;
        const bool isCounted = !item.parentid || (parent && parent->flags & e3_ITEMFLAG_COUNTED);
        item.elemsize = item.buffer ? item.buffer->elemsize : 0;
        // A buffer of another length than the parent's may pass if it has no lists and the memory
        // is granted: with 100 faces and 80 elements, 100 elements are asked for. Lists must match
        // exactly.
        const bool canFollow = count == wanted || (!(item.flags & e3_ITEMFLAG_LISTS) &&
                                                   stream->Grant(wanted, item.elemsize));
        if (!isRight[i] || !isCounted || !canFollow)
            continue;
        // With no other user the buffer can take on the item's id and flags. The counted flag
        // stays with the item alone.
        if (item.buffer && item.buffer->users == 1) {
            item.buffer->itemid = item.id;
            item.buffer->flags = item.flags & ~e3_ITEMFLAG_COUNTED;
        } else if (item.buffer) {
            // Others rely on a shared buffer's flags, so here the item gives way. IsSound has made
            // sure that the two agree in KINDS.
            item.flags = item.buffer->flags | (item.flags & e3_ITEMFLAG_COUNTED);
        }
        CreateItem(&item, true);
    }
    for (const LISTKIND* kind : {&FACELISTS, &LINELISTS})
        if (this->*kind->fixedsize >= 0)
            DeleteItem(kind->sizeid); // of lists that don't ask it
    // Possible only now that the items exist in the mesh.
    for (const uint16_t id : strange)
        UnShareItem(id, COPY);
    UpdateItems();
    ForgetHoles();
}
