// How points, faces, lines and what runs parallel to them come into a mesh.
#include "Mesh/E3GCMesh.h"

#include <algorithm>

namespace
{

constexpr int MAXFACESIZE = 16383;
constexpr int MAXLISTSIZE = 0xFFFF;

bool IsTextureChannel(int channel) { return channel >= 0 && channel < 100; }

} // namespace

const TOBJ3D::LISTKIND TOBJ3D::FACELISTS = {e3_ITEM_FACES, e3_ITEM_FACESIZES, 3,
                                            &e3_MESH::fixedfacesize};
const TOBJ3D::LISTKIND TOBJ3D::LINELISTS = {e3_ITEM_LINES, e3_ITEM_LINESIZES, 2,
                                            &e3_MESH::fixedlinesize};

// --- Plain elements

bool TOBJ3D::CreateKind(uint16_t id, uint32_t count, bool keep)
{
    const std::optional<e3_ITEMKIND> kind = GetItemKind(id);
    if (!kind)
        return false;
    MESHITEMINFO info;
    info.id = id;
    info.parentid = kind->parentid;
    info.flags = kind->flags;
    info.elemsize = kind->elemsize;
    info.count = count;
    return CreateItem(&info, keep);
}

bool TOBJ3D::CreatePoints(uint32_t count, bool keep)
{
    return CreateKind(e3_ITEM_POINTS, count, keep);
}

bool TOBJ3D::CreateNPoints(uint32_t count, bool keep)
{
    return CreateKind(e3_ITEM_NORMALPOINTS, count, keep);
}

bool TOBJ3D::CreateCPoints(uint32_t count, bool keep)
{
    return CreateKind(e3_ITEM_COLORPOINTS, count, keep);
}

bool TOBJ3D::CreateTPoints(uint32_t count, bool keep) { return CreateTPointsEx(0, count, keep); }

bool TOBJ3D::CreateTPointsEx(int channel, uint32_t count, bool keep)
{
    return IsTextureChannel(channel) &&
           CreateKind(static_cast<uint16_t>(e3_ITEM_TEXPOINTS + channel), count, keep);
}

bool TOBJ3D::CreatePerVertexAlpha() { return CreateKind(e3_ITEM_ALPHA, 0, true); }

bool TOBJ3D::CreateFaceMaterials() { return faces && CreateKind(e3_ITEM_FACEMATERIALS, 0, true); }

bool TOBJ3D::CreateFaceColors() { return faces && CreateKind(e3_ITEM_FACECOLORS, 0, true); }

bool TOBJ3D::CreateFaceNormals() { return faces && CreateKind(e3_ITEM_FACENORMALS, 0, true); }

bool TOBJ3D::CreateFlags() { return CreateKind(e3_ITEM_FACEFLAGS, 0, true); }

bool TOBJ3D::CreateSmGroup() { return CreateKind(e3_ITEM_SMOOTHGROUPS, 0, true); }

bool TOBJ3D::CreateLineColors() { return CreateKind(e3_ITEM_LINECOLORS, 0, true); }

bool TOBJ3D::CreateLineMaterials() { return lines && CreateKind(e3_ITEM_LINEMATERIALS, 0, true); }

bool TOBJ3D::_CreateFaceItems(uint16_t id) { return CreateKind(id, 0, true); }

// --- Faces and lines

bool TOBJ3D::CreateFaces(uint32_t count, int size, bool keep)
{
    return CreateLists(FACELISTS, count, size, keep);
}

bool TOBJ3D::CreateLines(uint32_t count, int size, bool keep)
{
    return CreateLists(LINELISTS, count, size, keep);
}

bool TOBJ3D::CreateLists(const LISTKIND& kind, uint32_t count, int size, bool keep)
{
    const bool isFixed = size >= kind.minsize;
    if (size > MAXLISTSIZE)
        return false;
    if (!isFixed)
        size = -1;
    if (GetItem(kind.id)) {
        if (this->*kind.fixedsize != size && !ChangeListSizes(kind, size, keep))
            return false;
    } else {
        // What ran parallel to deleted faces or lines has lists as long as theirs were.
        const auto isStray = [&](const MESHITEM& item) {
            return item.id == kind.sizeid ||
                   (item.parentid == kind.id && item.flags & e3_ITEMFLAG_LISTS);
        };
        while (std::ranges::any_of(items, isStray))
            DeleteItem(std::ranges::find_if(items, isStray)->id);
    }
    this->*kind.fixedsize = size;

    MESHITEMINFO info;
    info.id = kind.id;
    info.refid = e3_ITEM_POINTS;
    info.flags = e3_ITEMFLAG_COUNTED | e3_ITEMFLAG_LISTS | e3_ITEMFLAG_ALLOCATE;
    info.elemsize = sizeof(e3_FACE);
    info.count = count;
    if (isFixed) {
        info.subcount = &(this->*kind.fixedsize);
    } else {
        info.sizeid = kind.sizeid;
        info.flags |= e3_ITEMFLAG_VARIABLE;
    }
    return CreateItem(&info, keep) && (isFixed || CreateKind(kind.sizeid, 0, keep));
}

// Lists become longer or shorter, of faces and of all that runs parallel to them: from one fixed
// size to another, from a fixed size to sizes of their own, or back. All are made before the first
// one takes its place, so that nothing has changed when memory runs out.
bool TOBJ3D::ChangeListSizes(const LISTKIND& kind, int size, bool keep)
{
    if (kind.id == e3_ITEM_FACES)
        ForgetHoles();
    const bool isFixed = size > 0;
    int32_t length = isFixed ? size : keep ? std::max(this->*kind.fixedsize, 0) : 0;
    if (!isFixed) {
        if (!CreateKind(kind.sizeid, 0, false) || !UnShareItem(kind.sizeid, COPY))
            return false;
        std::ranges::fill(GetItem(kind.sizeid)->Elements<uint16_t>(), length);
    }

    std::vector<MESHITEM> changed;
    for (const MESHITEM& item : items) {
        const bool isOne = item.id == kind.id || item.parentid == kind.id;
        if (!isOne || !(item.flags & e3_ITEMFLAG_LISTS))
            continue;
        MESHITEM& copy = changed.emplace_back(item);
        copy.sizeid = isFixed ? 0 : kind.sizeid;
        copy.sizeitem = nullptr;
        copy.subcount = &length;
        copy.flags =
            isFixed ? copy.flags & ~e3_ITEMFLAG_VARIABLE : copy.flags | e3_ITEMFLAG_VARIABLE;
        CreateBuffer(&copy, sizeof(e3_FACE));
        if (copy.buffer->SetSize(item.buffer->count) < 0 || !MakeLists(copy, 0)) {
            if (!isFixed)
                DeleteItem(kind.sizeid);
            return false;
        }
        const std::span<e3_FACE> from = item.Elements<e3_FACE>();
        const std::span<e3_FACE> to = copy.Elements<e3_FACE>();
        for (size_t i = 0; i < from.size(); ++i)
            if (!from[i] && !(item.flags & e3_ITEMFLAG_ALLOCATE))
                to[i] = nullptr;
            else if (from[i] && keep)
                std::copy_n(from[i], std::min<uint32_t>(length, item.GetListSize(i)), to[i]);
        copy.subcount = isFixed ? &(this->*kind.fixedsize) : nullptr;
    }

    this->*kind.fixedsize = size;
    for (MESHITEM& item : changed)
        *GetItem(item.id) = std::move(item);
    UpdateItems();
    for (MESHITEM& item : items)
        _OnItemChanged(&item);
    Spoil(e3_CACHE_ALL);
    if (isFixed)
        DeleteItem(kind.sizeid);
    return true;
}

bool TOBJ3D::SetFaceSize(uint32_t face, uint16_t size)
{
    return face < facecount && size >= 1 && size <= MAXFACESIZE &&
           SetListSize(FACELISTS, face, size);
}

bool TOBJ3D::SetLineSize(uint32_t line, uint16_t size)
{
    return line < linecount && size >= 2 && SetListSize(LINELISTS, line, size);
}

// Elements of a fixed size have it no longer when one gets another. Lists are copied for this mesh
// while the old size still tells how long they are.
bool TOBJ3D::SetListSize(const LISTKIND& kind, uint32_t element, uint16_t size)
{
    if (this->*kind.fixedsize > 0 && this->*kind.fixedsize != size &&
        !ChangeListSizes(kind, -1, true))
        return false;
    const bool isFixed = this->*kind.fixedsize > 0;
    const MESHITEM* const sizes = GetItem(kind.sizeid);
    if (!isFixed && !sizes)
        return false;
    if (!isFixed && sizes->Elements<uint16_t>()[element] == size)
        return true;
    if (kind.id == e3_ITEM_FACES && GetFaceFlags(element) & e3_FACE_HASHOLES)
        ForgetHoles();
    const auto isConcerned = [&](const MESHITEM& item) {
        return isFixed ? item.id == kind.id : item.sizeid == kind.sizeid;
    };
    for (size_t i = 0; i < items.size(); ++i)
        if (isConcerned(items[i]) && !UnShareItem(items[i].id, COPY))
            return false;
    if (!isFixed) {
        if (!UnShareItem(kind.sizeid, COPY))
            return false;
        sizes->Elements<uint16_t>()[element] = size;
    }

    bool done = true;
    for (const MESHITEM& item : items) {
        if (!isConcerned(item))
            continue;
        e3_FACE& list = item.Elements<e3_FACE>()[element];
        const bool hasList = list || item.flags & e3_ITEMFLAG_ALLOCATE;
        list = nullptr;
        done = (!hasList || MakeList(item, element)) && done;
    }
    Flush();
    return done;
}

bool TOBJ3D::SetListSizes(uint16_t id, std::span<const uint16_t> sizes)
{
    const MESHITEM* const item = GetItem(id);
    if (!item || !item->sizeitem || item->sizeitem->Elements<uint16_t>().size() != sizes.size())
        return false;
    std::ranges::copy(sizes, item->sizeitem->Elements<uint16_t>().begin());
    return MakeLists(*item, 0);
}

e3_FACE* TOBJ3D::CreateFace(uint32_t face, uint16_t id)
{
    const MESHITEM* const item = GetItem(id);
    if (!item || !(item->flags & e3_ITEMFLAG_LISTS) || face >= item->Elements<e3_FACE>().size() ||
        !UnShareItem(id, COPY))
        return nullptr;
    e3_FACE* const element = &item->Elements<e3_FACE>()[face];
    if (!*element && item->parentid == e3_ITEM_FACES)
        ForgetHoles(); // the new list has only the face's own corners
    return *element || MakeList(*item, face) ? element : nullptr;
}

int TOBJ3D::GetMaxFaceSize()
{
    if (!faces)
        return 0;
    return facesizes ? *std::max_element(facesizes, facesizes + facecount) : GetFaceSize(0);
}

// --- What runs parallel to faces and indexes other elements

bool TOBJ3D::_CreateFaces(uint16_t id, uint16_t refid, bool lists, bool keep)
{
    if (!faces)
        return false;
    MESHITEMINFO info;
    info.id = id;
    info.refid = refid;
    info.parentid = e3_ITEM_FACES;
    info.flags = e3_ITEMFLAG_LISTS | (lists ? uint32_t(e3_ITEMFLAG_ALLOCATE) : 0);
    info.elemsize = sizeof(e3_FACE);
    if (fixedfacesize > 0) {
        info.subcount = &fixedfacesize;
    } else {
        info.sizeid = e3_ITEM_FACESIZES;
        info.flags |= e3_ITEMFLAG_VARIABLE;
    }
    return CreateItem(&info, keep);
}

bool TOBJ3D::CreateTFaces(bool lists, bool keep) { return CreateTFacesEx(0, lists, keep); }

bool TOBJ3D::CreateTFacesEx(int channel, bool lists, bool keep)
{
    return IsTextureChannel(channel) &&
           _CreateFaces(static_cast<uint16_t>(e3_ITEM_TEXFACES + channel),
                        static_cast<uint16_t>(e3_ITEM_TEXPOINTS + channel), lists, keep);
}

bool TOBJ3D::CreateNFaces(bool lists, bool keep)
{
    return _CreateFaces(e3_ITEM_NORMALFACES, e3_ITEM_NORMALPOINTS, lists, keep);
}

bool TOBJ3D::CreateCFaces(bool lists, bool keep)
{
    return _CreateFaces(e3_ITEM_COLORFACES, e3_ITEM_COLORPOINTS, lists, keep);
}

bool TOBJ3D::CreateDefTFaces() { return CreateDefFaces(e3_ITEM_TEXFACES, e3_ITEM_TEXPOINTS); }

bool TOBJ3D::CreateDefNFaces() { return CreateDefFaces(e3_ITEM_NORMALFACES, e3_ITEM_NORMALPOINTS); }

bool TOBJ3D::CreateDefCFaces() { return CreateDefFaces(e3_ITEM_COLORFACES, e3_ITEM_COLORPOINTS); }

bool TOBJ3D::CreateDefFaces(uint16_t id, uint16_t refid)
{
    if (!points || !_CreateFaces(id, refid, true, false))
        return false;
    if (GetItemCount2(refid, nullptr) < pointcount && !CreateKind(refid, pointcount, true))
        return false;
    ForgetHoles();
    if (!UnShareItem(id, COPY))
        return false;
    MESHITEM& item = *GetItem(id);
    if (!MakeLists(item, 0))
        return false;
    const std::span<e3_FACE> lists = item.Elements<e3_FACE>();
    for (uint32_t i = 0; i < facecount; ++i)
        if (faces[i])
            std::copy_n(faces[i], GetFaceSize(i), lists[i]);
    return OnItemChanged(&item, true);
}

int TOBJ3D::GetUVChannel(int channel, e3_FACE** outFaces, POINT2D** outPoints)
{
    const auto find = [this](int id) { return GetItem(static_cast<uint16_t>(id)); };
    const bool isOther = channel != 0 && IsTextureChannel(channel);
    const MESHITEM* const ownFaces = isOther ? find(e3_ITEM_TEXFACES + channel) : nullptr;
    const MESHITEM* const ownPoints = isOther ? find(e3_ITEM_TEXPOINTS + channel) : nullptr;
    if (ownFaces && ownPoints) {
        *outFaces = ownFaces->Elements<e3_FACE>().data();
        *outPoints = ownPoints->Elements<POINT2D>().data();
        return 1;
    }
    if (!texfaces || !texpoints)
        return 0;
    const bool fits = ownPoints && ownPoints->Elements<POINT2D>().size() >= texcount;
    *outFaces = texfaces;
    *outPoints = fits ? ownPoints->Elements<POINT2D>().data() : texpoints;
    return channel == 0 || fits ? 1 : -1;
}
