// Making and ending an engine, and the global environment that its scripts find.
#include "scripting/RealEngine.h"

#include "Base/QxContext.h"
#include "Base/QxErrorCode.h"
#include "Base/QxTime.h"
#include "Live/QxLiveObject.h"
#include "scripting/DataPool.h"
#include "scripting/EngineGuard.h"
#include "scripting/Function.h"
#include "scripting/Helper.h"
#include "scripting/HostAPI.h"
#include "scripting/Runner.h"

#include <algorithm>
#include <cstdlib>

using namespace QxCore;

namespace QxScript
{

namespace
{

constexpr int STACKVALUES = 1 << 17; // on the engine's stack

} // namespace

// Epochs are never those of another engine, because compiled scripts can be run by several.
RealEngine::RealEngine() : epoch(static_cast<uint64_t>(getID()) << 40 | 1)
{
    stack = static_cast<Value*>(Heap::operator new(sizeof(Value) * STACKVALUES));
    top = stack;
    end = stack + STACKVALUES;
    if (const char* const path = getenv("JSINCLUDE"))
        includePath = String(path, nullptr);
    addDispatcher(*gHelperClass, false);
}

RealEngine::~RealEngine()
{
    Context* const context = Context::get();
    if (context->engine == this)
        context->engine = nullptr;
    stop();
    eraseProfData();
    contexts.clear();
    iterators.clear();
    tasks.clear();
    apis.clear();
    classConstructors.clear();
    if (globalLive)
        globalLive->release();
    const ObjectRef oldGlobal = ObjectRef::own(std::exchange(global, nullptr));
    Object::deleteAll(*this);
    pieces.clear();
    Heap::operator delete(stack);
}

int RealEngine::clone(Engine** out) const
{
    Engine::clone(out);
    auto& made = static_cast<RealEngine&>(**out);
    made.includePath = includePath;
    made.commentDirectives = commentDirectives;
    made.includesAllowed = includesAllowed;
    made.globalClass = globalClass;
    made.secondGlobalClass = secondGlobalClass;
    made.dispatchers = dispatchers;
    made.dispatcherOrder = dispatcherOrder;
    made.stackLimit = stackLimit;
    if (globalLive) {
        const Locked locked(globalLive->lock);
        globalLive->clone(&made.globalLive, false);
    }
    return 0;
}

void RealEngine::setStackLimit(int bytes) { stackLimit = std::max(bytes, 32768); }

void RealEngine::setFlags(int newFlags)
{
    baseFlags = flags = newFlags;
    budget = 0;
    updateWatching();
}

void RealEngine::updateWatching()
{
    watching = getProfilingLevel() || flags & ENGINE_TRACE || debugger;
}

void RealEngine::setDebugger(Debugger* newDebugger)
{
    debugger = newDebugger;
    updateWatching();
}

// --- Native classes

void RealEngine::addDispatcher(Dispatcher& dispatcher, bool isGlobal)
{
    guarded([&] {
        const Locked locked(dispatcher.lock);
        if (std::find(dispatcherOrder.begin(), dispatcherOrder.end(), &dispatcher) ==
            dispatcherOrder.end())
            dispatcherOrder.push_back(&dispatcher);
        for (int i = 0; i < dispatcher.getClassCount(); ++i)
            dispatchers[dispatcher.getClassID(i)] = &dispatcher;
        if (isGlobal)
            (globalClass ? secondGlobalClass : globalClass) = &dispatcher;
    });
}

Dispatcher* RealEngine::getDispatcher(int classID) const
{
    const auto place = dispatchers.find(classID);
    return place == dispatchers.end() ? nullptr : place->second;
}

Dispatcher* RealEngine::getDispatcher(const String& className)
{
    return className.isEmpty() ? globalClass : getDispatcher(DataPool::get().add(className));
}

// --- The global environment

void RealEngine::reset()
{
    // What runs still needs its objects.
    if (running || depth || isEnding || collecting) {
        resetWanted = true;
        return;
    }
    resetWanted = false;
    cancelTasks();
    clearError();
    eraseProfData();
    if (globalLive) {
        const Locked locked(globalLive->lock);
        globalLive->reset();
    }
    discard();
    if (!guarded([this] { build(); }) && getError().code() < 0)
        discard(); // the next operation tries again
}

void RealEngine::discard()
{
    iterators.clear();
    classConstructors.clear();
    {
        const ObjectRef old = ObjectRef::own(std::exchange(global, nullptr));
    }
    Object::deleteAll(*this);
    identified.clear();
    objectConstructor = defaultThis = nullptr;
    objectPrototype = functionPrototype = errorPrototype = nullptr;
    planGC();
    suspendedAt = 0;
    suspensions = 0;
    tryDepth = 0;
    exportsAll = debugMode = noticePending = false;
    nextEpoch();
}

void RealEngine::build()
{
    Dispatcher* const ownClass = secondGlobalClass ? secondGlobalClass : globalClass;
    global = createWorkspace();
    if (ownClass) {
        const Locked locked(ownClass->lock);
        global->setClass(ownClass->getClassID(0));
    }
    global->setID(ID_GLOBAL);
    if (!globalLive)
        LiveObject::create(&globalLive, "global", LANGUAGE_SCRIPT);
    if (globalLive)
        global->setLiveObject(globalLive);

    // Every later constructor and prototype needs these two.
    for (const int classID : {CLASS_OBJECT, CLASS_FUNCTION}) {
        if (Dispatcher* const dispatcher = getDispatcher(classID))
            makeConstructor(*dispatcher, classID);
    }
    for (Dispatcher* const dispatcher : dispatcherOrder) {
        const Locked locked(dispatcher->lock);
        for (int i = 0; i < dispatcher->getClassCount(); ++i) {
            const int classID = dispatcher->getClassID(i);
            if (classID != CLASS_OBJECT && classID != CLASS_FUNCTION &&
                getDispatcher(classID) == dispatcher)
                makeConstructor(*dispatcher, classID);
        }
    }
    global->setProtoProp(objectPrototype);
    if (globalClass)
        global->preloadProperties(globalClass);
    if (secondGlobalClass)
        global->preloadProperties(secondGlobalClass);
    if (objectPrototype)
        objectPrototype->preloadProperties(nullptr);
}

// Puts what a class is to scripts into the global object: a constructor, one object, or nothing.
void RealEngine::makeConstructor(Dispatcher& dispatcher, int classID)
{
    std::vector<const PropInfo*> members;
    dispatcher.getProperties(classID, 0, members);
    const bool beginsStatic = !members.empty() && members[0]->flags & PROP_STATIC;
    const PropInfo* const row = dispatcher.findProperty(classID, *this, classID, nullptr, true);
    if (row && !(row->flags & PROP_METHOD))
        return;

    ObjectRef made;
    const bool isSingleton = row ? !row->handler : beginsStatic;
    if (isSingleton) {
        made = ObjectRef::own(new Object(*this));
        made->setClass(classID);
        made->setID(ID_PROTOTYPE);
    } else if (row) {
        auto* const constructor = new Function(*this, dispatcher, *row);
        made = ObjectRef::own(constructor);
        Object* const itsPrototype = constructor->getPrototype();
        WQVariant ignored;
        constructor->propConstruct(*itsPrototype, Array(), ignored, false);
        if (classID == CLASS_OBJECT) {
            objectConstructor = constructor;
            objectPrototype = itsPrototype;
        } else if (classID == CLASS_FUNCTION) {
            functionPrototype = itsPrototype;
            constructor->setProtoProp(itsPrototype);
            if (objectConstructor)
                objectConstructor->setProtoProp(itsPrototype);
        } else if (classID == CLASS_ERROR) {
            errorPrototype = itsPrototype;
        }
    } else if (&dispatcher != globalClass && &dispatcher != secondGlobalClass) {
        made = ObjectRef::own(new Function(*this, classID));
    } else {
        return;
    }
    for (const PropInfo* const member : members) {
        if (isSingleton || member->flags & PROP_STATIC)
            made->createProperty(dispatcher, *member, member->id);
    }
    global->append(classID, Value::share(made.get()),
                   PROP_NATIVE | PROP_READONLY | PROP_DONTENUM | PROP_DONTDELETE);
}

Object* RealEngine::getProtoChain(Object* constructor)
{
    Function* const function = constructor ? constructor->asFunction() : nullptr;
    Object* const itsPrototype = function ? function->getPrototype() : nullptr;
    return itsPrototype ? itsPrototype : objectPrototype;
}

// The constructors of hosts' classes have a table of their own. The name in the global object is
// theirs only when no script uses it.
Object* RealEngine::getGlobalCtor(const Variant& value)
{
    String name;
    if (LiveObject* const live = value.getLiveObject()) {
        const Locked locked(live->lock);
        name = live->getClassName();
    } else {
        name = value.doToString(10);
    }
    const int id = DataPool::get().add(name);
    ObjectRef& known = classConstructors[id];
    if (known)
        return known.get();
    Property* const property = global->findProperty(id, false);
    if (property && property->flags & PROP_NATIVEVALUE)
        return nullptr;
    if (property) {
        const Owned present(property->get(*global));
        if (Object* const object = present->getObject();
            object && object->asFunction() && object->getClass() == CLASS_FUNCTION) {
            known = ObjectRef(object);
            return object;
        }
    }
    auto* const made = new Function(*this, id);
    known = ObjectRef::own(made);
    if (value.getLiveObject())
        made->refuseNew();
    if (!property)
        global->append(id, Value::share(known.get()),
                       PROP_READONLY | PROP_DONTENUM | PROP_DONTDELETE);
    return known.get();
}

void RealEngine::invalidateClass(const String& className)
{
    if (!global || className.isEmpty() || global->getClassName() == className)
        return;
    const int id = DataPool::get().add(className);
    classConstructors.erase(id);
    global->propDelete(id, true);
    Object::invalidateClassAll(*this, id);
}

// --- The profiler

ProfilerData& RealEngine::getProfData(int fileID, int line, int nameID)
{
    for (ProfilerData* data = profile.get(); data; data = data->next.get()) {
        if (data->fileID == fileID && data->line == line)
            return *data;
    }
    auto made = std::make_unique<ProfilerData>();
    made->fileID = fileID;
    made->line = line;
    made->nameID = nameID;
    made->next = std::move(profile);
    profile = std::move(made);
    return *profile;
}

void RealEngine::setProfData(ProfilerData* data)
{
    const long long now = Time::getHiResTimer();
    if (profiled && profiledSince)
        profiled->time += now - profiledSince;
    profiledSince = now;
    profiled = data;
}

void RealEngine::eraseProfData()
{
    profiled = nullptr;
    profiledSince = 0;
    while (profile) // one by one, however many there are
        profile = std::move(profile->next);
}

} // namespace QxScript

void WqRunEngineSetup(bool start)
{
    using namespace QxScript;
    if (start)
        gHelperClass = new DebuggerDisp;
    else
        delete std::exchange(gHelperClass, nullptr);
}
