#include "scripting/Property.h"

#include "common/Meanwhile.h"
#include "Live/QxLiveCollection.h"
#include "scripting/DataPool.h"
#include "scripting/Function.h"
#include "scripting/HostAPI.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"
#include "scripting/Reflection.h"
#include "scripting/WQContext.h"

using namespace QxCore;

namespace QxScript
{

void Property::getData(Variant& ownerOut, int& idOut, Variant& valueOut)
{
    asScript(ownerOut).setObject(owner);
    idOut = id;
    const Owned now(get(*owner));
    toVariant(now, valueOut);
}

void Property::watchPoint()
{
    auto* const api = static_cast<DebugAPI*>(engine().findAPI(API_DEBUG));
    if (!api || api->watchProperty == this)
        return;
    const Meanwhile reported(api->watchProperty, this);
    engine().breakpoint(String());
}

Value Property::watched(Object& self, Value value)
{
    return flags & PROP_WATCHED ? self.callWatch(*this, value) : value;
}

// --- What shows a slot

RefProperty::RefProperty(Object& owner, int index, int id, int flags)
    : Property(owner, id, flags | PROP_COMPUTED), index(index)
{
}

ServiceInfo* RefProperty::getServiceInfo() const
{
    const Owned now(owner->getRefValue(index));
    return new ScriptServiceInfo(*this, WQVariant(now));
}

Value RefProperty::get(Object& self) { return self.getRefValue(index); }

void RefProperty::put(Object& self, Value value)
{
    if (flags & PROP_READONLY) {
        drop(value);
        return;
    }
    const ObjectRef held(owner); // the handlers may end everything else
    self.setRefValue(index, watched(self, value));
    if (flags & PROP_WATCHPOINT)
        watchPoint();
}

// --- What is stored

ServiceInfo* ValueProperty::getServiceInfo() const
{
    return new ScriptServiceInfo(*this, WQVariant(value));
}

Value ValueProperty::get(Object&) { return keep(value); }

void ValueProperty::put(Object& self, Value newValue)
{
    if (flags & PROP_READONLY) {
        drop(newValue);
        return;
    }
    const ObjectRef held(owner);
    if (flags & PROP_WATCHED) {
        const int itsID = id;
        newValue = self.callWatch(*this, newValue);
        if (held->own(itsID) != this) { // the handler has deleted it
            drop(newValue);
            return;
        }
    }
    const bool isWatchPoint = flags & PROP_WATCHPOINT;
    assign(value, newValue);
    if (isWatchPoint)
        watchPoint();
}

// --- Members of native classes

DispatcherProperty::DispatcherProperty(Object& owner, Dispatcher& dispatcher,
                                       const PropInfo& source, int id)
    : ValueProperty(owner, id,
                    (source.flags & PROP_TABLEBITS) | PROP_NATIVE | PROP_COMPUTED |
                        (source.flags & PROP_METHOD ? 0 : PROP_NATIVEVALUE)),
      info(new PropInfo(source)), dispatcher(&dispatcher)
{
    info->id = id;
}

DispatcherProperty::~DispatcherProperty() { delete info; }

Dispatcher* DispatcherProperty::getOwner() const { return info->dispatcher; }

ServiceInfo* DispatcherProperty::getServiceInfo() const { return new DispServiceInfo(*info); }

void DispatcherProperty::ask(Object& self, int code, const Array& args, Variant& result)
{
    WQVariant target(self), name;
    DataPool::get().getValue(id, name);
    if (isStackUsed()) {
        engine().setError(ERR_STACKOVERRUN);
        return;
    }
    Arguments record{
        info->dispatcher,          &engine(), &target, &name, info->handler ? code : info->count,
        const_cast<Array*>(&args), &result};
    const Locked locked(dispatcher->lock);
    if (flags & (PROP_SELFTONUMBER | PROP_SELFTOTEXT)) {
        Variant primitive;
        if (self.getDefaultValue(primitive, flags & PROP_SELFTOTEXT))
            target = primitive;
    }
    if (info->handler)
        dispatcher->call(record, info->handler);
    else if (code == CODE_PUT)
        dispatcher->put(record);
    else
        dispatcher->get(record);
}

Value DispatcherProperty::get(Object& self)
{
    if (flags & PROP_CACHED && !(flags & PROP_VOLATILE))
        return keep(value);
    if (flags & PROP_METHOD) {
        auto* const function = new Function(engine(), *dispatcher, *info);
        function->nameID = id;
        assign(value, Value::object(function));
        flags = (flags | PROP_DONTENUM | PROP_CACHED) & ~PROP_COMPUTED;
        return keep(value);
    }
    const ObjectRef held(owner);
    const ObjectRef old(value.getObject());
    WQVariant result;
    ask(self, CODE_GET, Array(), result);
    const Value fresh = wrapResult(engine(), old.get(), result);
    assign(value, keep(fresh));
    owner->hasFetched |= value.isCounted();
    flags |= PROP_CACHED;
    if (!(flags & PROP_VOLATILE))
        flags &= ~PROP_COMPUTED;
    if (flags & PROP_AUTOSTORE && fresh.tag == Value::OBJECT)
        fresh.asObject()->setAutostore(self, this);
    return fresh;
}

void DispatcherProperty::put(Object& self, Value newValue)
{
    if (flags & PROP_READONLY) {
        drop(newValue);
        return;
    }
    const ObjectRef held(owner);
    ValueProperty::put(self, newValue);
    flags |= PROP_CACHED;
    if (!(flags & PROP_VOLATILE)) {
        flags &= ~PROP_COMPUTED;
        return;
    }
    WQVariant result(value);
    Array args;
    args[0] = result;
    ask(self, CODE_PUT, args, result);
    assign(value, fromVariant(result));
    if (Object* const object = value.getObject())
        object->setAutostore(self, flags & PROP_AUTOSTORE ? this : nullptr);
    if (flags & PROP_WATCHPOINT)
        watchPoint();
}

bool DispatcherProperty::erase()
{
    if ((flags & (PROP_VOLATILE | PROP_READONLY)) == PROP_VOLATILE && owner->getEngine()) {
        Array args;
        args[0] = Variant();
        WQVariant result;
        ask(*owner, CODE_PUT, args, result);
    }
    return true;
}

bool DispatcherProperty::dropsAtCollection() const
{
    return flags & PROP_VOLATILE && !(flags & PROP_KEEP);
}

// --- Members of live objects

LiveObjectProperty::LiveObjectProperty(Object& owner, LiveObject& live, int id, int liveID,
                                       InfoType type)
    : ValueProperty(owner, id,
                    PROP_NATIVE | PROP_CACHED | PROP_COMPUTED |
                        (type == INFO_METHOD ? PROP_DONTENUM : PROP_NATIVEVALUE) |
                        (type == INFO_READONLY ? PROP_READONLY : 0)),
      live(&live), liveID(liveID), type(type)
{
}

LiveObjectProperty::LiveObjectProperty(Object& owner, LiveObject& live, int id, unsigned index)
    : ValueProperty(owner, id,
                    PROP_NATIVE | PROP_CACHED | PROP_COMPUTED | PROP_NATIVEVALUE | PROP_INDEX),
      live(&live), liveID(static_cast<int>(index)), type(INFO_READWRITE)
{
}

ServiceInfo* LiveObjectProperty::getServiceInfo() const
{
    LiveObject* const object = owner->getLiveObject();
    ClassInfo* const info = object ? object->getClassInfo(LANGUAGE_SCRIPT) : nullptr;
    if (!info)
        return nullptr;
    ServiceInfo* const service = info->getServiceInfo(liveID);
    info->release();
    return service;
}

// The member may have become another kind of member.
void LiveObjectProperty::updateType(LiveObject& object)
{
    if (!(object.flags & LiveObject::CHANGING) || Function::isFixedMember(liveID))
        return;
    const InfoType now = object.getType(liveID);
    if (now == type)
        return;
    type = now;
    assign(value, Value());
}

Value LiveObjectProperty::get(Object& self)
{
    const InterfacePtr<LiveObject> object(self.getLiveObject());
    if (!object) {
        engine().setError(ERR_NOMEMBER, DataPool::get().getSymbol(id), -1, false);
        return keep(value);
    }
    const ObjectRef held(owner);
    const Locked locked(object->lock);
    updateType(*object);
    if (type == INFO_UNKNOWN)
        return keep(value);
    if (object.get() != live) {
        engine().setError(ERR_NOMEMBER, DataPool::get().getSymbol(id), -1, false);
        return keep(value);
    }
    if (type == INFO_METHOD) {
        if (value.tag != Value::OBJECT) {
            assign(value, Value::object(new Function(engine(), *object, id, liveID)));
            owner->hasFetched = true;
            flags = PROP_NATIVE | PROP_CACHED | PROP_COMPUTED | PROP_INSTANCE | PROP_METHOD |
                    PROP_DONTDELETE | PROP_DONTENUM | PROP_READONLY;
        }
        return keep(value);
    }
    const ObjectRef old(value.getObject());
    WQVariant result;
    Error error;
    int code;
    if (flags & PROP_INDEX)
        code = static_cast<LiveCollection*>(object->getAs(AS_COLLECTION))
                   ->getByIndex(static_cast<unsigned>(liveID), result, &error);
    else
        code = object->get(liveID, result, &error);
    if (code == ERR_UNDEFINED)
        result.doErase();
    else if (code)
        engine().setExtError(error, code, id);
    const Value fresh = wrapResult(engine(), old.get(), result);
    assign(value, keep(fresh));
    owner->hasFetched |= value.isCounted();
    return fresh;
}

void LiveObjectProperty::put(Object& self, Value newValue)
{
    const InterfacePtr<LiveObject> object(self.getLiveObject());
    if (!object || object.get() != live) {
        drop(newValue);
        engine().setError(ERR_NOMEMBER, DataPool::get().getSymbol(id), -1, false);
        return;
    }
    const ObjectRef held(owner);
    const Locked locked(object->lock);
    updateType(*object);
    if (type == INFO_UNKNOWN) {
        drop(newValue);
        return;
    }
    newValue = watched(self, newValue);
    assign(value, newValue);
    if (type == INFO_METHOD)
        return;
    WQVariant passed(value);
    if (LiveObject* const inner = passed.getLiveObject())
        passed.setLiveObject(inner, 0);
    Error error;
    int code;
    if (flags & PROP_INDEX)
        code = static_cast<LiveCollection*>(object->getAs(AS_COLLECTION))
                   ->putByIndex(static_cast<unsigned>(liveID), passed, &error);
    else
        code = object->put(liveID, passed, &error);
    if (code && code != ERR_READONLY)
        engine().setExtError(error, code, id);
    else if (flags & PROP_WATCHPOINT)
        watchPoint();
}

bool LiveObjectProperty::erase()
{
    const InterfacePtr<LiveObject> object(owner->getLiveObject());
    if (!object)
        return false;
    const Locked locked(object->lock);
    return object->deleteID(liveID) == 0;
}

// --- Others

Property* PropRef::find() const { return object->propHasProperty(id, false); }

bool testProperty(Object& self, Dispatcher& dispatcher, const PropInfo& info, int id)
{
    WQVariant target(self), name, result;
    DataPool::get().getValue(id, name);
    Array args;
    Arguments record{&dispatcher, self.getEngine(), &target, &name, CODE_TEST, &args, &result};
    if (info.handler)
        dispatcher.call(record, info.handler);
    else
        dispatcher.get(record);
    if (result.hasUnassignedObjectData())
        delete result.getObjectData();
    return result.tag() != TYPE_UNDEFINED;
}

Value wrapResult(RealEngine& engine, Object* old, Variant& value)
{
    switch (value.tag()) {
    case TYPE_UNDEFINED:
    case TYPE_NULL:
    case TYPE_BOOL:
    case TYPE_NUMBER:
    case TYPE_STRING:
        return fromVariant(value);
    case TYPE_OBJECT:
        if (old && !value.getStubObject() && old->id && old->id != ID_ARGUMENTS &&
            old->id == value.getObjectID() &&
            old->getClass() == DataPool::get().add(value.doToString(10)))
            return Value::share(old);
        break;
    case TYPE_LIVEOBJECT:
        if (old && old->getLiveObject() == value.getLiveObject())
            return Value::share(old);
        break;
    default:
        break;
    }
    engine.deRefObject(value, true);
    return fromVariant(value);
}

} // namespace QxScript
