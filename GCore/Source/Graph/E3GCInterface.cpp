#include "Graph/E3GCInterface.h"

#include "common/ChangingList.h"

#include <cstddef>
#include <memory_resource>
#include <strings.h>
#include <utility>

void e3_LINKBASE::Follow(e3_interface* newObject)
{
    if (newObject == object)
        return;
    if (object) {
        (previous ? previous->next : object->links) = next;
        if (next)
            next->previous = previous;
    }
    object = newObject;
    previous = next = nullptr;
    if (object) {
        next = object->links;
        if (next)
            next->previous = this;
        object->links = this;
    }
}

e3_interface::~e3_interface() { EndLinks(); }

void e3_interface::EndLinks()
{
    while (links)
        links->Follow(nullptr);
}

void e3_interface::DeleteThis() {}

int e3_interface::AddRef() { return ++refcount; }

// While an object goes away, somebody may still take and drop a reference on it (a broadcast of its
// end does). Its count must not reach 0 a second time.
int e3_interface::Release()
{
    if (--refcount)
        return refcount;
    refcount = 2 * ENDING;
    DeleteThis();
    return 0;
}

int e3_EXTENSION::GetInterfaceVersion() { return 0; }

bool e3_EXTENSION::IsTypeOf(const char* name) { return !strcasecmp(name, "e3_extesion"); }

e3_WORD e3_EXTENSION::SetParam(int, e3_WORD, e3_VALUETYPE) { return 0; }

e3_WORD e3_EXTENSION::GetParam(int, e3_WORD, e3_VALUETYPE) { return 0; }

E3RESULT e3_EXTENSION::QueryInfo(e3_XMLNODE*, uint32_t) { return E3_NOTIMPLEMENTED; }

int e3_EXTENSION::Invoke(int, e3_PARAM*, e3_CONTEXT*) { return E3_NOTIMPLEMENTED; }

bool e3_REFTARGET::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_reftarget") || e3_EXTENSION::IsTypeOf(name);
}

int e3_REFTARGET::OnNotify(e3_REFSOURCE*, uint32_t, e3_WORD) { return 0; }

// A million nodes may listen to the one object that they show.
class e3_REFSOURCE::LISTENERS : public ChangingList<e3_REFTARGET*>
{
};

e3_REFSOURCE::~e3_REFSOURCE()
{
    e3_REFSOURCE::Notify(e3_MSG_DESTROYED, 0);
    delete listeners;
}

bool e3_REFSOURCE::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_refsource") || e3_REFTARGET::IsTypeOf(name);
}

bool e3_REFSOURCE::AddRefTarget(e3_REFTARGET* listener)
{
    if (!listener || (listeners && listeners->Has(listener)))
        return false;
    if (!listeners)
        listeners = new LISTENERS;
    listeners->Add(listener);
    listener->OnNotify(this, e3_MSG_REGISTERED, 0);
    return true;
}

bool e3_REFSOURCE::RemoveRefTarget(e3_REFTARGET* listener)
{
    if (!listener || !listeners || !listeners->Has(listener))
        return false;
    listener->OnNotify(this, e3_MSG_REMOVED, 0);
    if (!listeners) // the listener has done it itself
        return true;
    listeners->Remove(listener);
    if (listeners->IsEmpty())
        delete std::exchange(listeners, nullptr);
    return true;
}

// Goes through the listeners as they are now, and keeps them alive until all have been told.
// Objects tell of their end, too, so a few listeners need no memory.
bool e3_REFSOURCE::Notify(uint32_t message, e3_WORD parameter)
{
    if (!listeners)
        return false;
    std::byte room[256];
    std::pmr::monotonic_buffer_resource pool(room, sizeof room);
    std::pmr::vector<e3_REFTARGET*> told(&pool);
    told.reserve(listeners->Size());
    for (e3_REFTARGET* listener : listeners->Forwards()) {
        listener->AddRef();
        told.push_back(listener);
    }
    AddRef();
    for (e3_REFTARGET* listener : told)
        if (listener->OnNotify(this, message, parameter) & e3_NOTIFY_REMOVEME)
            RemoveRefTarget(listener);
    for (e3_REFTARGET* listener : told)
        listener->Release();
    Release();
    return true;
}

E3RESULT e3_REFSOURCE::Save(e3_STREAM*, e3_CONTEXT*) { return E3_NOTIMPLEMENTED; }

E3RESULT e3_REFSOURCE::Load(e3_STREAM*, e3_CONTEXT*) { return E3_NOTIMPLEMENTED; }
