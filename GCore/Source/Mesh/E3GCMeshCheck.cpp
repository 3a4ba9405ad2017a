// Makes a mesh from a file or a module safe to use: indices lead somewhere, numbers are numbers,
// materials are those of the scene. What had to be repaired is told, and nothing ends the check.
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace
{

constexpr int MAXPROBLEMS = 100; // that are told
constexpr int NAMESIZE = 100;
constexpr int REPLACEDNUMBERS = 13; // "warning: Invalid numbers were replaced in "

template<float Limit> bool IsBeyond(float value)
{
    return !(std::abs(value) <= Limit); // what isn't a number, too
}

template<float Limit> bool ReplaceBeyond(float* values, int count)
{
    const bool found = std::any_of(values, values + count, IsBeyond<Limit>);
    std::replace_if(values, values + count, IsBeyond<Limit>, 0.0f);
    return found;
}

template<class... Values>
uint32_t Tell(e3_CONTEXT* context, const e3_MSGINFO* info, const wchar_t* format, Values... values)
{
    if (context)
        return context->Message(info, format, values...);
    return api ? api->MessageEx(info, format, values...) : 0;
}

// Tells the node, once, and the item, once, before the first problem of each; contexts that don't
// number their messages hear both again each time.
void OnCheckItemsError(e3_NODE* node, e3_CONTEXT* context, const wchar_t* itemName,
                       uint32_t& header, uint32_t& itemMessage)
{
    if (!header) {
        wchar_t name[NAMESIZE] = L"";
        if (node)
            node->GetDisplayNameW(name, NAMESIZE);
        header = context ? context->Message(nullptr, L"warning:[ %s ]-Mesh checking error", name)
                         : Tell(context, nullptr, L"[ %s ]-Mesh checking error", name);
    }
    if (!itemMessage) {
        const e3_MSGINFO info{2, header, hInstance, 0};
        itemMessage = Tell(context, &info, L"%s", itemName);
    }
}

// The problems of one run. They are told when the mesh is sound again, because whoever hears of
// them may use it.
class CHECK
{
public:
    CHECK(TOBJ3D* mesh, e3_NODE* node, e3_CONTEXT* context)
        : mesh(mesh), node(node), context(context)
    {
    }

    void Begin(uint16_t newItem)
    {
        item = newItem;
        isNewItem = true;
    }

    // A counted problem: only the first ones are told.
    template<class... Values> void Problem(uint32_t kind, const wchar_t* format, Values... values)
    {
        if (problems++ >= MAXPROBLEMS)
            return;
        wchar_t name[256];
        mesh->GetItemName(item, name);
        Later([this, name = std::wstring(name)] {
            OnCheckItemsError(node, context, name.c_str(), header, itemMessage);
        });
        if (format)
            Always(kind, format, values...);
    }

    template<class... Values> void Always(uint32_t kind, const wchar_t* format, Values... values)
    {
        Later([=, this] {
            const e3_MSGINFO info{kind, itemMessage, hInstance, 0};
            Tell(context, &info, format, values...);
        });
    }

    void Removed(uint32_t faces)
    {
        Later([=, this] {
            const e3_MSGINFO info{1, header, hInstance, 0};
            Tell(context, &info, L"%d degenerate faces was removed", faces);
        });
    }

    void Report() const
    {
        for (const auto& message : messages)
            message();
    }

private:
    template<class Message> void Later(const Message& tell)
    {
        messages.push_back([=, this, isFirst = std::exchange(isNewItem, false)] {
            if (isFirst)
                itemMessage = 0;
            tell();
        });
    }

    TOBJ3D* const mesh;
    e3_NODE* const node;
    e3_CONTEXT* const context;
    std::vector<std::function<void()>> messages;
    uint16_t item = 0;
    bool isNewItem = true;
    int problems = 0;
    uint32_t header = 0;
    uint32_t itemMessage = 0;
};

// Whether the lists of an item know how long they are.
bool HasSizes(TOBJ3D* mesh, const MESHITEM& item, CHECK& check)
{
    if (item.sizeid) {
        if (!item.sizeitem)
            check.Problem(1, L"'_subcount' - not found");
        return item.sizeitem;
    }
    if (!item.subcount)
        check.Always(1, L"mi(%d)->subcount == 0", item.id);
    if (item.subcount != &mesh->fixedfacesize && item.subcount != &mesh->fixedlinesize)
        check.Always(1, L"mi(%d)->subcount points to a wrong place", item.id);
    return item.subcount;
}

const MESHITEM* GetFollower(TOBJ3D* mesh, uint16_t id)
{
    const auto found = std::ranges::find_if(
        mesh->items, [id](const MESHITEM& item) { return item.parentid == id; });
    return found == mesh->items.end() ? nullptr : &*found;
}

} // namespace

bool CheckFloatRange(float* values, int count) { return ReplaceBeyond<1e20f>(values, count); }

bool CheckFloat(float* values, int count) { return ReplaceBeyond<1e38f>(values, count); }

bool TOBJ3D::CheckFloatFormat(e3_NODE* node, e3_CONTEXT* context)
{
    bool isSound = true;
    for (const MESHITEM& item : items) {
        if (!(item.flags & e3_ITEMFLAG_FLOATS))
            continue;
        const auto count = static_cast<int>(item.buffer->allocated / sizeof(float));
        const auto* const floats = static_cast<const float*>(item.buffer->data);
        std::atomic<bool> isBad = false;
        e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            if (std::any_of(floats + begin, floats + end, IsBeyond<1e20f>))
                isBad = true;
        });
        if (!isBad || !UnShareItem(item.id, COPY))
            continue;
        CheckFloatRange(static_cast<float*>(item.buffer->data), count);
        isSound = false;

        wchar_t itemName[256];
        GetItemName(item.id, itemName);
        wchar_t place[NAMESIZE];
        if (node)
            node->GetDisplayNameW(place, NAMESIZE);
        else
            e3sprintf(place, NAMESIZE, L"in e3_MESH at 0x%p  ", this);
        const std::wstring text = std::wstring(Lstr(REPLACEDNUMBERS)) + itemName + L" :" + place;
        if (context)
            context->Message(nullptr, L"%s", text.c_str());
        else if (api)
            api->Message(L"%s", text.c_str());
    }
    if (!isSound) {
        revision = NewRevision();
        Spoil(e3_CACHE_ALL);
    }
    return isSound;
}

bool TOBJ3D::CheckItems(e3_NODE* node, e3_CONTEXT* context)
try {
    CHECK check(this, node, context);
    std::vector<uint8_t> badFaces;
    std::vector<uint16_t> useless; // items that can't name anything
    bool isSound = true;
    for (const MESHITEM& item : items) {
        check.Begin(item.id);
        int error = 0;
        GetItemCount(&item, &error);
        if (error)
            check.Problem(1, L"'_count' - not found");
        const bool hasLists = item.flags & e3_ITEMFLAG_LISTS;
        if (!item.refid || !(hasLists || item.flags & e3_ITEMFLAG_INDEX))
            continue;
        const MESHITEM* const target = GetItem(item.refid);
        if (!target)
            check.Problem(1, L"target array not found");
        if (hasLists && !HasSizes(this, item, check))
            continue;
        if (!item.buffer->data) {
            check.Always(2, L"Buffer for mesh item %d is NULL", item.id);
            continue;
        }

        const uint32_t count = target ? target->buffer->count : 0;
        std::atomic<bool> isBad = false;
        e3Parallel(item.buffer->count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            bool found = false;
            item.VisitIndices(begin, end, [&](uint32_t, uint32_t, uint32_t index) {
                found = found || index >= count;
            });
            if (found)
                isBad = true;
        });
        if (!isBad)
            continue;
        isSound = false;
        if (hasLists)
            ForgetHoles();
        if (!UnShareItem(item.id, COPY))
            return false;
        if (item.id == e3_ITEM_FACES)
            badFaces.resize(facecount);
        else if (!count)
            useless.push_back(item.id);
        item.VisitIndices(0, item.buffer->count, [&](uint32_t k, uint32_t corner, uint32_t& index) {
            if (index < count)
                return;
            if (item.id == e3_ITEM_FACES)
                badFaces[k] = 1;
            if (target)
                check.Problem(3, hasLists ? L"index[%d][%d]=%d" : nullptr, k, corner, index);
            index = 0;
        });
    }
    for (const uint16_t id : useless) {
        DeleteItem(id);
        while (const MESHITEM* const follower = GetFollower(this, id))
            DeleteItem(follower->id);
    }
    if (!badFaces.empty())
        check.Removed(RemoveFaces(badFaces.data()));
    if (!isSound)
        Flush();
    check.Report();
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

bool TOBJ3D::PostProcess(e3_NODE* node, e3_CONTEXT* context)
{
    if (scene) {
        CheckMaterials(&material, 1);
        if (facematerials && UnShareItem(e3_ITEM_FACEMATERIALS, COPY))
            CheckMaterials(facematerials, facecount);
        if (linematerials && UnShareItem(e3_ITEM_LINEMATERIALS, COPY))
            CheckMaterials(linematerials, linecount);
    } else {
        e3ASSERT(nullptr);
    }
    CheckFloatFormat(node, context);
    CheckItems(node, context);
    ConvertTwoSidedPolygonsToLines();
    Optimize(MESH_OPTIMIZE_FACEMATERIALS);
    Optimize(MESH_OPTIMIZE_FACEFLAGS);
    Optimize(MESH_OPTIMIZE_LINESIZES);
    Optimize(MESH_OPTIMIZE_FACESIZES);
    CalcBoundingBox();
    postProcessed = 1;
    return true;
}
