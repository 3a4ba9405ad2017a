#include "Graph/E3GCInterface.h"

#include <strings.h>
#include <vector>

#include "Foundation/E3GCCollection.h"

e3_interface::~e3_interface() = default;

void e3_interface::DeleteThis() {}

int e3_interface::AddRef()
{
    return ++refcount;
}

// While an object goes away, somebody may still take and drop a reference on it (a broadcast of its
// end does). Its count must not reach 0 a second time.
int e3_interface::Release()
{
    if (--refcount)
        return refcount;
    refcount = 1 << 30;
    DeleteThis();
    return 0;
}

int e3_EXTENSION::GetInterfaceVersion()
{
    return 0;
}

bool e3_EXTENSION::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_extesion");
}

e3_WORD e3_EXTENSION::SetParam(int, e3_WORD, e3_VALUETYPE)
{
    return 0;
}

e3_WORD e3_EXTENSION::GetParam(int, e3_WORD, e3_VALUETYPE)
{
    return 0;
}

E3RESULT e3_EXTENSION::QueryInfo(e3_XMLNODE*, uint32_t)
{
    return E3_NOTIMPLEMENTED;
}

int e3_EXTENSION::Invoke(int, e3_PARAM*, e3_CONTEXT*)
{
    return E3_NOTIMPLEMENTED;
}

bool e3_REFTARGET::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_reftarget") || e3_EXTENSION::IsTypeOf(name);
}

int e3_REFTARGET::OnNotify(e3_REFSOURCE*, uint32_t, e3_WORD)
{
    return 0;
}

e3_REFSOURCE::~e3_REFSOURCE()
{
    e3_REFSOURCE::Notify(e3_MSG_DESTROYED, 0);
    if (listeners)
        listeners->Release();
}

bool e3_REFSOURCE::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_refsource") || e3_REFTARGET::IsTypeOf(name);
}

bool e3_REFSOURCE::AddRefTarget(e3_REFTARGET* listener)
{
    if (!listener || (listeners && listeners->IndexOf(listener) >= 0))
        return false;
    // Room for two: there are very many objects, and most have only their owner to tell.
    if (!listeners && !(listeners = e3_COLLECTION::Create(2, 16)))
        return false;
    if (listeners->Insert(listener) < 0)
        return false;
    listener->OnNotify(this, e3_MSG_REGISTERED, 0);
    return true;
}

bool e3_REFSOURCE::RemoveRefTarget(e3_REFTARGET* listener)
{
    if (!listener || !listeners || listeners->IndexOf(listener) < 0)
        return false;
    listener->OnNotify(this, e3_MSG_REMOVED, 0);
    if (listeners) // the listener may have done it itself
        listeners->DeleteItem(listener);
    if (listeners && !listeners->count) {
        listeners->Release();
        listeners = nullptr;
    }
    return true;
}

// Goes through the listeners as they are now, and keeps them alive until all have been told.
bool e3_REFSOURCE::Notify(uint32_t message, e3_WORD parameter)
{
    if (!listeners)
        return false;
    std::vector<e3_REFTARGET*> told;
    told.reserve(listeners->count);
    for (int i = 0; i < listeners->count; ++i) {
        told.push_back(static_cast<e3_REFTARGET*>(listeners->items[i]));
        told.back()->AddRef();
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

E3RESULT e3_REFSOURCE::Save(e3_STREAM*, e3_CONTEXT*)
{
    return E3_NOTIMPLEMENTED;
}

E3RESULT e3_REFSOURCE::Load(e3_STREAM*, e3_CONTEXT*)
{
    return E3_NOTIMPLEMENTED;
}
