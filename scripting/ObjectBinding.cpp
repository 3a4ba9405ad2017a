// Objects that somebody else takes part in: watch handlers, the live object behind one, and the
// property that a value object writes itself back to.
#include "Live/QxLiveMessage.h"
#include "Live/QxLiveObject.h"
#include "scripting/DataPool.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"

using namespace QxCore;

namespace QxScript
{

// --- Watch handlers

void Object::addWatch(int id, Object& handler)
{
    auto& watches = edit().watches;
    auto made = std::make_unique<ObjectRef>(&handler);
    const std::unique_ptr<ObjectRef> old(watches.find(id));
    watches.set(id, made.get());
    made.release();
    special |= WATCHED;
    Property* const property = propHasProperty(id, false);
    if (property && !(property->flags & PROP_METHOD))
        property->owner->setFlags(*property, property->flags | PROP_WATCHED);
}

void Object::removeWatch(int id)
{
    const std::unique_ptr<ObjectRef> old(more ? more->watches.remove(id) : nullptr);
    if (!old)
        return;
    if (!more->watches.count())
        special &= ~WATCHED;
    if (Property* const property = propHasProperty(id, false))
        property->owner->setFlags(*property, property->flags & ~PROP_WATCHED);
}

Value Object::callWatch(const Property& property, Value value)
{
    Owned held(value);
    const ObjectRef* const cell = more ? more->watches.find(property.id) : nullptr;
    if (!cell)
        return held.give();
    const ObjectRef handler(*cell); // it may unwatch itself
    WQVariant name;
    DataPool::get().getValue(property.id, name);
    const Owned nameValue(fromVariant(name));
    const Owned old(const_cast<Property&>(property).get(*this));
    const Value args[] = {nameValue, old, held};
    Owned answer(handler->call(Value::object(this), args, 3));
    return answer->tag == Value::UNDEFINED ? held.give() : answer.give();
}

// --- Live objects

void Object::setLiveObject(LiveObject* object)
{
    if (getLiveObject()) {
        const auto old = InterfacePtr<LiveObject>::own(std::exchange(more->live, nullptr));
        const Locked locked(old->lock);
        old->removeListener(*more, MSG_INVOKE);
        old->removeListener(*more, MSG_INVALIDATED);
        special &= ~BOUND;
        if (engine) {
            const auto place = engine->wrappers.find(old.get());
            if (place != engine->wrappers.end() && place->second == this)
                engine->wrappers.erase(place);
            engine->dataOwners.erase(data);
        }
        data = nullptr;
    }
    if (!object)
        return;
    ObjectData& own = edit();
    engine->wrappers[object] = this;
    const Locked locked(object->lock);
    object->addRef();
    own.live = object;
    special |= BOUND;
    if (classID != CLASS_FUNCTION)
        setClass(DataPool::get().add(object->getClassName()));
    object->addListener(own, MSG_INVOKE);
    object->addListener(own, MSG_INVALIDATED);
    data = object->getData();
    if (data)
        engine->dataOwners[data] = this;
}

bool ObjectData::notify(Message& message) { return owner.notify(message); }

bool Object::notify(Message& message)
{
    if (message.id == MSG_INVALIDATED && getLiveObject()) {
        const ObjectRef self(this);
        setLiveObject(nullptr);
        invalidate();
        return false;
    }
    if (message.id != MSG_INVOKE || !engine)
        return false;
    auto& call = static_cast<LiveMessage&>(message);
    const ObjectRef self(this);
    auto answer = [&call](int code, const Error& error) {
        call.result = code;
        if (call.error)
            *call.error = error;
    };
    if (const int pending = engine->getError().code()) {
        answer(pending, engine->getError());
        return true;
    }
    const Locked locked(engine->lock);
    const String name = call.data.toString();
    call.data.doErase();
    const Owned function(get(DataPool::get().add(name)));
    if (function->tag != Value::OBJECT || function->asObject()->callKind == NOTCALLABLE) {
        Error error;
        error.push(ERR_NOTFUNCTION, name, nullptr, true);
        answer(ERR_NOTFUNCTION, error);
        return true;
    }
    engine->call(WQVariant(this), name, call.args, &call.data, 0);
    answer(engine->getError().code(), engine->getError());
    engine->clearError();
    return true;
}

// --- Value objects

void Object::setAutostore(Object& target, const Property* property)
{
    if (property) {
        ObjectData& own = edit();
        own.autostoreObject = ObjectRef(&target);
        own.autostoreID = property->id;
        special |= AUTOSTORED;
        unsettled = true;
        return;
    }
    if (!more)
        return;
    more->autostoreObject = ObjectRef();
    special &= ~AUTOSTORED;
    unsettled = false;
    if (LiveObject* const live = getLiveObject()) {
        const Locked locked(live->lock);
        live->setAutostore(nullptr, 0);
    }
}

} // namespace QxScript
