#include "Graph/E3GCNode.h"

#include "Animation/E3GCControl.h"
#include "Animation/E3GCModifier.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCPalette.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCTreeWalk.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory_resource>
#include <new>
#include <unordered_set>

// New nodes take the palette's colours in turn, so that neighbours can be told apart.
static uint8_t nextColor = 1;

e3_NODE::e3_NODE(e3_SCENE* owner)
{
    if (owner)
        e3_NODE::SetScene(owner);
    wireColor = aciColors[nextColor++];
}

// What belongs to a scene points at it until here: its tree has gone by now.
//
// Every node below goes with its parent unless somebody else holds it. Branches are taken apart
// here, since a release that destroyed a whole branch would need a stack as deep as the tree. When
// there is no memory for a long way down, the destructor of a node below goes on from there.
e3_NODE::~e3_NODE()
{
    EndLinks();
    if (scene && scene->currentNode == this) // selected outside the tree
        scene->currentNode = nullptr;
    e3_NODE::SetObject(nullptr);
    constexpr size_t ROOM = 64;
    alignas(e3_NODE*) std::byte room[ROOM * sizeof(e3_NODE*)];
    std::pmr::monotonic_buffer_resource pool(room, sizeof room);
    std::pmr::vector<e3_NODE*> path(&pool);
    path.reserve(ROOM);
    path.push_back(this);
    while (!path.empty()) {
        e3_NODE* node = path.back();
        if (e3_NODE* child = node->firstChild) {
            child->AddRef();
            node->RemoveChild(child);
            if (child->refcount == 1) {
                child->SetObject(nullptr);
                try {
                    path.push_back(child);
                    continue;
                } catch (const std::bad_alloc&) {
                }
            }
            child->Release();
        } else {
            path.pop_back();
            if (node != this)
                node->Release();
        }
    }
}

e3_NODE* e3_NODE::Create(e3_SCENE* owner) { return new (std::nothrow) e3_NODE(owner); }

void e3_NODE::DeleteThis() { delete this; }

const char* e3_NODE::GetInterfaceName() { return "e3_node"; }

// The one class name that is compared with its case.
bool e3_NODE::IsTypeOf(const char* className)
{
    return !strcmp(className, "e3_node") || e3_GENERIC::IsTypeOf(className);
}

e3_TYPE e3_NODE::GetType() { return e3_TYPE_NODE; }

bool e3_NODE::IsTypeOf(e3_TYPE type) { return type == e3_TYPE_NODE || e3_GENERIC::IsTypeOf(type); }

bool e3_NODE::SetScene(e3_SCENE* owner)
{
    e3_GENERIC::SetScene(owner);
    if (scene)
        wireColor = scene->colors[SCENE_COLOR_WIREFRAME];
    return true;
}

e3_NODE* e3_NODE::CreateChild(uint32_t newFlags, const char* nodeClass, const char* objectClass)
{
    e3_PTR<e3_NODE> child;
    if (nodeClass) {
        const e3_PTR<e3_EXTENSION> extension(api->CreateExtension(nodeClass));
        child = e3Share(dynamic_cast<e3_NODE*>(extension.get()));
        if (extension && !child)
            e3ASSERT("the class is not a node");
        if (!child)
            return nullptr;
        child->SetScene(scene);
    } else {
        child.reset(Create(scene));
        if (!child) {
            if (scene)
                scene->OnError(E3_OUTOFMEMORY);
            return nullptr;
        }
    }
    if (newFlags)
        child->flags = newFlags;
    if (objectClass) {
        e3_PTR<e3_EXTENSION> payload(scene ? scene->CreateObject(objectClass)
                                           : api->CreateExtension(objectClass));
        auto* newObject = dynamic_cast<e3_OBJECT*>(payload.get());
        if (payload && !newObject)
            e3ASSERT("the class is not a payload object");
        if (newObject)
            child->SetObject(newObject);
    }
    AddChild(child.get());
    return child.get();
}

bool e3_NODE::IsBelow(const e3_NODE* node) const
{
    if (!node->firstChild)
        return false;
    const e3_NODE* above = parent;
    while (above && above != node)
        above = above->parent;
    return above;
}

// Bones that come to another parent have another place in the world.
static void TellSkins(e3_NODE* branch)
{
    WalkTree(branch, [](e3_NODE* node) {
        if (node->CastObject(e3_TYPE_BONE))
            node->Notify(e3_MSG_PARENTMATRIX, 0);
        return true;
    });
}

bool e3_NODE::AddChild(e3_NODE* child)
{
    if (!child || child == this || IsBelow(child))
        return false;
    const e3_PTR<e3_NODE> self = e3Share(this), held = e3Share(child);
    if (child->parent) {
        child->parent->RemoveChild(child);
        if (child->parent || IsBelow(child)) // a listener has found another place for one of them
            return false;
    }
    child->parent = this;
    child->previous = lastChild;
    (lastChild ? lastChild->next : firstChild) = e3_PTR<e3_NODE>(held).release();
    lastChild = child;
    child->AddRefTarget(this);
    if (scene) {
        Adopt(child);
        scene->partList->Joined(child);
        scene->OnStructureChanged();
        child->UpdateSection();
    }
    Notify(e3_MSG_CHILDADDED, reinterpret_cast<e3_WORD>(child));
    InvalidateBoundingBox();
    if (child->listNumber)
        TellSkins(child);
    return true;
}

bool e3_NODE::RemoveChild(e3_NODE* child)
{
    if (!child || child->parent != this)
        return true;
    const e3_PTR<e3_NODE> self = e3Share(this);
    if (scene)
        scene->partList->Left(child);
    e3_NODE*& before = child->previous ? child->previous->next : firstChild;
    e3_NODE*& after = child->next ? child->next->previous : lastChild;
    before = child->next;
    after = child->previous;
    try {
        if (child->listNumber)
            RemoveFromLists(child);
    } catch (...) { // for want of memory; so the child stays
        before = after = child;
        if (scene)
            scene->partList->Clear();
        throw;
    }
    const e3_PTR<e3_NODE> held(child); // the parent's reference
    treePlaces.Leaves(child);
    child->RemoveRefTarget(this);
    if (scene && scene->nodeList)
        scene->OnStructureChanged();
    child->parent = child->next = child->previous = nullptr;
    Notify(e3_MSG_CHILDREMOVED, reinterpret_cast<e3_WORD>(child));
    child->Notify(e3_MSG_DETACHED, 0);
    if (scene)
        scene->OnDeleteNode(child);
    InvalidateBoundingBox();
    return true;
}

// A branch from another scene changes over with its objects. What is marked as selected is so in
// every scene that it comes to.
void e3_NODE::Adopt(e3_NODE* branch)
{
    const bool isMoving = branch->scene != scene, isListed = listNumber || this == scene;
    if (!isMoving && !isListed)
        return;
    e3_COLLECTION* const list = scene->nodeList;
    WalkTree(branch, [&](e3_NODE* node) {
        if (isMoving) {
            if (node->object && node->object->scene == node->scene)
                node->object->SetScene(scene);
            node->scene = scene;
        }
        if (!isListed)
            return true;
        if (list->Insert(node) < 0)
            return false;
        node->listNumber = ++scene->lastListNumber;
        if (node->flags & e3_FLAG_SELECTED)
            scene->selection->Insert(node);
        return true;
    });
}

int e3_NODE::FindInList() const
{
    if (!listNumber || !scene || !scene->nodeList)
        return -1;
    e3_COLLECTION* const list = scene->nodeList;
    void** const end = list->items + list->count;
    void** const place = std::partition_point(list->items, end, [this](void* node) {
        return static_cast<e3_NODE*>(node)->listNumber < listNumber;
    });
    return place != end && *place == this ? static_cast<int>(place - list->items)
                                          : list->IndexOf(const_cast<e3_NODE*>(this)); // reordered
}

// Follows the links alone, so nobody may change the branch meanwhile.
template<class Visit> static void VisitBranch(e3_NODE* branch, Visit visit)
{
    for (e3_NODE* node = branch; node;) {
        visit(node);
        node = node->firstChild ? node->firstChild : NextBeside(node, branch);
    }
}

// The nodes of a branch mostly stand one behind the other. What stands between them moves up, and
// then the rest of the list closes the gap.
void e3_NODE::RemoveFromLists(e3_NODE* branch)
{
    e3_COLLECTION* const list = branch->scene ? branch->scene->nodeList : nullptr;
    std::byte room[256]; // small branches need no memory
    std::pmr::monotonic_buffer_resource pool(room, sizeof room);
    std::pmr::vector<int> places(&pool);
    size_t count = 0;
    if (list)
        VisitBranch(branch, [&](e3_NODE* node) {
            const int next = places.empty() ? -1 : places.back() + 1;
            const int place =
                list->IsIndexValid(next) && list->items[next] == node ? next : node->FindInList();
            if (place >= 0)
                places.push_back(place);
            ++count;
        });
    VisitBranch(branch, [](e3_NODE* node) { node->listNumber = 0; });
    if (!list)
        return;

    // Scripts may have taken nodes out of the list, but not out of the selection.
    constexpr size_t FEW = 8;
    e3_COLLECTION* const selection = branch->scene->selection;
    if (places.size() == count && count <= FEW) {
        for (const int place : places)
            selection->DeleteItem(list->items[place]);
    } else {
        void** const end =
            std::remove_if(selection->items, selection->items + selection->count,
                           [](void* node) { return !static_cast<e3_NODE*>(node)->listNumber; });
        selection->count = static_cast<int>(end - selection->items);
    }
    if (places.empty())
        return;

    std::sort(places.begin(), places.end());
    int end = places.front();
    for (size_t i = 1; i < places.size(); ++i) {
        std::copy(list->items + places[i - 1] + 1, list->items + places[i], list->items + end);
        end += places[i] - places[i - 1] - 1;
    }
    list->DeleteRange(end, static_cast<int>(places.size()));
}

bool e3_NODE::SetParent(e3_NODE* newParent)
{
    if (newParent == parent)
        return false;
    const e3_PTR<e3_NODE> self = e3Share(this);
    return newParent ? newParent->AddChild(this) : parent->RemoveChild(this);
}

bool e3_NODE::SetObject(e3_OBJECT* payload)
{
    if (payload == object)
        return true;
    const e3_PTR<e3_NODE> self = e3Share(this);
    UpdateSection(); // without the old object, and below with the new one
    if (object)
        object->RemoveRefTarget(this);
    e3_PTR<e3_OBJECT> old = std::exchange(object, e3Share(payload));
    if (object)
        object->AddRefTarget(this);
    Notify(e3_MSG_OBJECTREPLACED, reinterpret_cast<e3_WORD>(old.get()));
    old.reset();
    InvalidateBoundingBox();
    UpdateSection();
    if (scene)
        scene->OnStructureChanged();
    return true;
}

e3_OBJECT* e3_NODE::CastObject(e3_TYPE type)
{
    return object && object->IsTypeOf(type) ? object.get() : nullptr;
}

bool e3_NODE::AddModifier(const char* className)
{
    const e3_PTR<e3_EXTENSION> extension(api->CreateExtension(className));
    auto* payload = dynamic_cast<e3_OBJECT*>(extension.get());
    if (!payload || !payload->IsTypeOf(e3_TYPE_MODIFIER))
        return false;
    auto* modifier = static_cast<e3_MODIFIER*>(payload);
    modifier->SetScene(scene);
    if (object)
        modifier->SetSource(0, object);
    return SetObject(modifier);
}

bool e3_NODE::CanBeCut() const
{
    return firstChild ||
           (!(flags & e3_FLAG_HIDDEN) && object && object->IsTypeOf(e3_TYPE_RENDERABLE));
}

void e3_NODE::UpdateSection()
{
    if (scene && (scene->clipPlaneNode || scene->dropShadow) && CanBeCut())
        scene->OnModelChanged();
}

// Messages come from the children and from the payload object.
int e3_NODE::OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD)
{
    switch (message) {
    case e3_MSG_MATRIX: {
        auto* child = dynamic_cast<e3_NODE*>(source);
        if (child && child->parent == this && !(child->flags & e3_FLAG_NOTINBOUNDS))
            InvalidateBoundingBox();
        return 0;
    }
    case e3_MSG_CACHEFLUSHED:
        if (source == object && scene)
            scene->partList->ObjectChanged(this);
        return 0;
    case e3_MSG_GEOMETRY:
    case e3_MSG_SOURCECHANGED:
        if (source == object) {
            UpdateSection();
            InvalidateBoundingBox();
            if (scene)
                scene->UpdateScreen(SCREEN_CHANGED, nullptr);
        }
        return 1;
    default:
        return 0;
    }
}

bool e3_NODE::InvalidateBoundingBox()
{
    if (scene)
        scene->partList->ObjectChanged(this);
    if (!boundsValid)
        return false;
    for (e3_NODE* node = this; node && node->boundsValid; node = node->parent)
        node->boundsValid = false;
    return true;
}

bool e3_NODE::Enum(uint32_t enumFlags, e3_ENUMPROC callback, e3_WORD user)
{
    TreePath path(this);
    return WalkPath(
        path,
        [&] {
            e3_NODE* const node = path.Node();
            const bool isVisited = path.Depth() || enumFlags & e3_ENUM_SELF;
            if (path.Depth() && HasOwnOperations(node))
                return false;
            const bool goesDown = !isVisited || callback(node, user);
            return goesDown && path.Node() && path.Down(node->firstChild, false);
        },
        [&] {
            return !path.Depth() || !HasOwnOperations(path.Node()) ||
                   path.Node()->Enum(enumFlags | e3_ENUM_SELF, callback, user);
        });
}

bool e3_NODE::EnumEx(uint32_t enumFlags, const MATRIX3D* matrix, e3_ENUMEXPROC callback,
                     e3_WORD user)
{
    return WalkTree(
        this, matrix, [](e3_NODE*) -> e3_NODE* { return nullptr; },
        [&](const TreeLevel& level) {
            if (level.answersItself)
                return false;
            return (level.node == this && !(enumFlags & e3_ENUM_SELF)) ||
                   callback(level.node, level.object, level.children, user) != 0;
        },
        [&](const TreeLevel& level) {
            return !level.answersItself ||
                   level.node->EnumEx(enumFlags | e3_ENUM_SELF, level.parent, callback, user);
        });
}

int e3_NODE::GetNumberOfObjects(e3_TYPE type)
{
    int count = 0;
    AskTree(
        this, [&](e3_NODE* node) { count += node->GetNumberOfObjects(type); },
        [&](e3_NODE* node) { count += node->CastObject(type) != nullptr; });
    return count;
}

// An object, then what a modifier is made from, in order.
template<class Visit> static void EachObject(e3_OBJECT* object, Visit visit)
{
    std::vector<e3_OBJECT*> sources;
    for (;;) {
        if (object)
            visit(object);
        if (object && object->IsTypeOf(e3_TYPE_MODIFIER)) {
            auto* const modifier = static_cast<e3_MODIFIER*>(object);
            for (int i = modifier->GetNumberOfSources(); i-- > 0;)
                sources.push_back(modifier->GetSource(i));
        }
        if (sources.empty())
            return;
        object = sources.back();
        sources.pop_back();
    }
}

int e3_NODE::GetObjectsList(e3_COLLECTION* list, e3_TYPE type)
{
    std::unordered_set<void*> known(list->items, list->items + list->count);
    const auto ask = [&](e3_NODE* node) {
        const int before = list->count;
        node->GetObjectsList(list, type);
        known.insert(list->items + before, list->items + list->count);
    };
    AskTree(this, ask, [&](e3_NODE* node) {
        EachObject(node->object, [&](e3_OBJECT* candidate) {
            if (candidate->IsTypeOf(type) && known.insert(candidate).second) {
                list->Insert(candidate);
                candidate->AddRef();
            }
        });
    });
    return list->count;
}

bool e3_NODE::FlushGeometryCache(uint32_t parts)
{
    std::unordered_set<e3_OBJECT*> flushed; // it tells all nodes that share it
    AskTree(
        this, [&](e3_NODE* node) { node->FlushGeometryCache(parts); },
        [&](e3_NODE* node) {
            if (node->object && flushed.insert(node->object).second)
                node->object->FlushGeometryCache(parts);
        });
    return true;
}

// The bit with which an object says that it has another shape means the clip plane for nodes.
static uint32_t ChangesOfNode(uint32_t ofObject)
{
    return ofObject & e3_ANIMATED_SHAPE ? (ofObject & ~e3_ANIMATED_SHAPE) | SCENE_CHANGE_OBJECT
                                        : ofObject;
}

uint32_t e3_NODE::Animate(float time, uint32_t animateFlags)
{
    uint32_t changes = 0;
    AskTree(
        this, [&](e3_NODE* node) { changes |= node->Animate(time, animateFlags); },
        [&](e3_NODE* node) {
            const e3_PTR<e3_NODE> held = e3Share(node); // who hears of a move may remove it
            changes |= node->e3_GENERIC::Animate(time, animateFlags);
            if (const e3_PTR<e3_OBJECT> payload = node->object)
                changes |= ChangesOfNode(payload->Animate(time, animateFlags));
        });
    return changes;
}

bool e3_NODE::ActivateRange(e3_MAINRANGE* range)
{
    AskTree(
        this, [&](e3_NODE* node) { node->ActivateRange(range); },
        [&](e3_NODE* node) {
            node->e3_GENERIC::ActivateRange(range);
            EachObject(node->object, [&](e3_OBJECT* object) { object->ActivateRange(range); });
        });
    return true;
}

int e3_NODE::GetDisplayNameA(char* buffer, int size)
{
    if (!buffer)
        return 0;
    if (name.Length())
        return name.Get(buffer, size);
    const char* prefix = object ? object->GetNamePrefix() : nullptr;
    if (!prefix)
        prefix = "node";
    const int index = FindInList();
    size = std::max(size, 0);
    const int length = index ? snprintf(buffer, size, "%s #%d", prefix, index)
                             : snprintf(buffer, size, "%s", prefix);
    return std::min(length, std::max(size - 1, 0));
}
