// How objects end: with their last reference, by a collection, or with their engine. Nothing here
// recurses, however long the chain of objects that hold each other, and a collection needs no
// memory.
#include "Live/QxLiveObject.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"
#include "scripting/Workspace.h"

#include <unordered_set>

using namespace QxCore;

namespace QxScript
{

// --- The last reference

// Objects that lose their last reference while another ends wait until that is done. An object
// takes its prototype along when nobody else has that.
void Object::finalize()
{
    RealEngine* const its = engine;
    if (!its) {
        if (!refCount)
            delete this;
        return;
    }
    for (Object* object = this; object;) {
        const bool isHeld = object->refCount || object->state == ENDING;
        // Whoever holds the live object will want this one again.
        const LiveObject* const live = object->getLiveObject();
        if (isHeld || (live && live->refCount != 1))
            break;
        object->state = ENDING;
        Object* const above = std::exchange(object->prototype, its->ending);
        its->ending = object;
        object = above && --above->refCount == 0 ? above : nullptr;
        if (object && object->engine != its) {
            object->finalize();
            break;
        }
    }
    if (!its->isEnding)
        endAll(*its);
}

void Object::endAll(RealEngine& engine)
{
    engine.isEnding = true;
    while (Object* const first = engine.ending) {
        engine.ending = std::exchange(first->prototype, nullptr);
        first->erase();
        delete first;
    }
    engine.isEnding = false;
}

void Object::erase()
{
    if (state == ERASED)
        return;
    state = ERASED;
    changed();
    listed = 0;
    if (more)
        Heap::operator delete(std::exchange(more->index, nullptr));
    while (Property* const property = properties) {
        properties = property->next;
        delete property;
    }
    if (elements)
        freeElements();
    if (more) {
        setLiveObject(nullptr);
        more->erase();
    }
    setProtoProp(nullptr);
    if (data && engine)
        engine->dataOwners.erase(data);
    delete std::exchange(data, nullptr);
    sequence = 0;
}

// --- The end of use

void Object::invalidate()
{
    const ObjectRef self(this);
    if (const InterfacePtr<LiveObject> object(getLiveObject()); object) {
        setLiveObject(nullptr);
        object->invalidate();
    }
    if (special & INVALID || !engine)
        return;
    special |= INVALID;
    changed();
    std::vector<Property*> all;
    for (Property* property = properties; property; property = property->next)
        all.push_back(property);
    for (Property* const property : all)
        property->erase();
}

void Object::invalidateClass(int itsClass)
{
    if (classID == itsClass)
        invalidate();
}

// function may end objects, but not the one it is given.
template<typename Function> void Object::forAll(RealEngine& engine, Function function)
{
    if (!engine.objects)
        return;
    std::vector<ObjectRef> all;
    all.reserve(engine.objectCount);
    Object* object = engine.objects;
    do {
        all.emplace_back(object);
        object = object->next;
    } while (object != engine.objects);
    for (const ObjectRef& each : all) {
        if (each->engine)
            function(*each);
    }
}

void Object::invalidateClassAll(RealEngine& engine, int classID)
{
    forAll(engine, [classID](Object& object) { object.invalidateClass(classID); });
}

// Removes every property that leads to target, in this object and all that it leads to.
void Object::deleteObject(const Object& target)
{
    if (&target == this)
        return;
    std::vector<ObjectRef> line{ObjectRef(this)};
    std::unordered_set<const Object*> seen{this, &target};
    while (!line.empty()) {
        const ObjectRef object = line.back();
        line.pop_back();
        std::vector<int> found;
        const auto look = [&](int id, Value value) {
            Object* const held = value.getObject();
            if (held == &target)
                found.push_back(id);
            else if (held && seen.insert(held).second)
                line.emplace_back(held);
        };
        for (const Property* property = object->properties; property; property = property->next) {
            if (!(property->flags & (PROP_VOLATILE | PROP_DELETED)))
                look(property->id, property->value);
        }
        for (unsigned at = 0; at < object->elementCount(); ++at)
            look(integerSymbol(static_cast<int>(at)), object->elements->values[at]);
        for (const int id : found)
            object->propDelete(id, true);
    }
}

// --- The end of the engine, or of all that its scripts have made

void Object::deleteAll(RealEngine& engine)
{
    const bool wasCollecting = std::exchange(engine.collecting, true);
    while (engine.objects) {
        Object* object = engine.objects;
        do {
            ++object->refCount;
            object = object->next;
        } while (object != engine.objects);
        // Host objects may make new ones here, which the next round finds: they have no mark.
        do {
            object->held = DOOMED;
            object = object->next;
        } while (object != engine.objects);
        do {
            if (object->held == DOOMED)
                object->erase();
            object = object->next;
        } while (object != engine.objects);
        for (int left = engine.objectCount; left > 0; --left) {
            Object* const each = std::exchange(object, object->next);
            if (each->held != DOOMED)
                continue;
            each->held = 0;
            each->special |= INVALID;
            each->unlinkFromEngine(); // a holder elsewhere keeps an empty shell
            if (--each->refCount == 0)
                delete each;
        }
    }
    engine.collecting = wasCollecting;
}

// --- Collections. An object lives when it has more references than other objects hold on it, or
// when such an object leads to it.

void Object::markGC(void (*mark)(Object&)) const
{
    if (prototype)
        mark(*prototype);
    for (const Property* property = properties; property; property = property->next) {
        if (property->value.tag == Value::OBJECT)
            mark(*property->value.asObject());
    }
    for (unsigned at = 0; at < elementCount(); ++at) {
        if (elements->values[at].tag == Value::OBJECT)
            mark(*elements->values[at].asObject());
    }
    if (!more)
        return;
    if (Object* const object = more->value.getObject())
        mark(*object);
    if (more->autostoreObject)
        mark(*more->autostoreObject);
    if (StubObject* const kept = more->live ? more->live->getKeptObject() : nullptr)
        mark(static_cast<Object&>(*kept));
    if (special & WATCHED)
        more->watches.forEach(
            [](int, intptr_t* cell, intptr_t function) {
                const Object& handler = **reinterpret_cast<ObjectRef*>(*cell);
                reinterpret_cast<void (*)(Object&)>(function)(const_cast<Object&>(handler));
                return true;
            },
            reinterpret_cast<intptr_t>(mark));
}

void Object::count(Object& object) { ++object.held; }

void Object::mark(Object& object)
{
    if (object.held & ~HELDCOUNT)
        return;
    object.held |= WAITING;
    RealEngine* const engine = object.engine;
    if (!engine || !engine->collecting || engine->waitingIsFull)
        return; // another engine's has its own collections
    try {
        engine->waiting.push_back(&object);
    } catch (const std::bad_alloc&) {
        engine->waitingIsFull = true;
    }
}

bool Object::isRoot() const
{
    if (engine->global == this || static_cast<unsigned>(refCount) > (held & HELDCOUNT))
        return true;
    const LiveObject* const live = getLiveObject();
    return live && !(special & INVALID) &&
           (live->refCount > 1 || (live->flags & LiveObject::KEEPSCRIPTOBJECT && sequence));
}

void Object::dropFetched()
{
    hasFetched = false;
    for (Property* property = properties; property; property = property->next) {
        if (property->value.isCounted() && property->dropsAtCollection())
            assign(property->value, Value());
    }
}

void Object::gc(RealEngine& engine)
{
    if (!engine.objects || engine.collecting || engine.isEnding)
        return;
    engine.collecting = true;
    const auto forEach = [&engine](auto function) {
        Object* object = engine.objects;
        for (int left = engine.objectCount; left > 0; --left) {
            Object* const next = object->next;
            function(*object);
            object = next;
        }
    };

    engine.isEnding = true; // what ends now waits, so that the ring stays as it is
    forEach([](Object& object) {
        if (object.hasFetched)
            object.dropFetched();
        object.held = 0;
    });
    forEach([](Object& object) { object.markGC(count); });
    forEach([](Object& object) {
        if (object.isRoot())
            mark(object);
    });
    const auto scan = [](Object& object) {
        object.held = (object.held & HELDCOUNT) | SCANNED;
        object.markGC(mark);
    };
    for (;;) {
        while (!engine.waiting.empty()) {
            Object* const object = engine.waiting.back();
            engine.waiting.pop_back();
            scan(*object);
        }
        if (!std::exchange(engine.waitingIsFull, false))
            break;
        forEach([&scan](Object& object) {
            if ((object.held & ~HELDCOUNT) == WAITING)
                scan(object);
        });
    }

    bool isAnyDead = false; // most objects have ended by their count
    forEach([&isAnyDead](Object& object) {
        const bool isDead = !(object.held & ~HELDCOUNT) && object.state != ENDING;
        object.held = isDead ? unsigned(DOOMED) : 0;
        object.refCount += isDead;
        isAnyDead |= isDead;
    });
    if (isAnyDead) {
        forEach([](Object& object) {
            if (object.held == DOOMED)
                object.erase();
        });
        forEach([](Object& object) {
            if (object.held == DOOMED && --object.refCount == 0)
                delete &object;
        });
    }
    engine.collecting = false;
    endAll(engine);
}

} // namespace QxScript
