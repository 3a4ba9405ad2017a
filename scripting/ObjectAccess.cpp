// How scripts find, read, write and delete properties.
#include "Live/QxLiveCollection.h"
#include "scripting/DataPool.h"
#include "scripting/Function.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"

#include <algorithm>

using namespace QxCore;

namespace QxScript
{

// --- Finding

Property* Object::findProperty(int id, bool includeDeleted)
{
    if (isInvalid())
        return nullptr;
    if (Property* const property = own(id))
        return property->isDeleted() && !includeDeleted ? nullptr : property;
    if (isIntegerSymbol(id) && element(id & SYMBOL_INDEXMASK))
        return loosen(id & SYMBOL_INDEXMASK);
    if (getLiveObject()) {
        if (Property* const property = findLiveProperty(id))
            return property;
    }
    const bool mayBeClass =
        this->id == ID_GLOBAL && (id & SYMBOL_KINDMASK) == SYMBOL_CAPITAL && id > CLASS_LIVEOBJECT;
    return mayBeClass ? findClass(id) : nullptr;
}

Property* Object::findLiveProperty(int id)
{
    const InterfacePtr<LiveObject> object(getLiveObject());
    const Locked locked(object->lock);
    Property* property = nullptr;
    unsigned index;
    if (object->getAs(AS_COLLECTION) && isIndex(id, index)) {
        property = new LiveObjectProperty(*this, *object, id, index);
    } else if (id == SYM_TOSTRING) {
        property = new LiveObjectProperty(*this, *object, id, Function::LIVE_TOSTRING, INFO_METHOD);
    } else if (id == SYM_VALUEOF) {
        property = new LiveObjectProperty(*this, *object, id, Function::LIVE_VALUEOF, INFO_METHOD);
    } else {
        const String name = DataPool::get().getSymbol(id);
        int liveID = 0;
        InfoType type = INFO_UNKNOWN;
        const int code = object->getIDForName(name, liveID, type, LANGUAGE_SCRIPT);
        if (code == 0)
            property = new LiveObjectProperty(*this, *object, id, liveID, type);
        else if (code != ERR_UNDEFINED)
            engine->setError(code, name, -1, false);
    }
    if (property)
        addProperty(*property, false);
    return property;
}

// The constructor of a class that a host provides is made when a script first names it.
Property* Object::findClass(int id)
{
    const String name = DataPool::get().getSymbol(id);
    Function* function = nullptr;
    if (LiveObject* const factory = LiveObject::getFactory(name, LANGUAGE_SCRIPT)) {
        function = new Function(*engine, *factory, id, Function::LIVE_SELF);
        function->setLiveObject(factory);
    } else if (Error::isErrorClass(name)) {
        Dispatcher* const errors = engine->getDispatcher(CLASS_ERROR);
        if (!errors)
            return nullptr;
        const Locked locked(errors->lock);
        const PropInfo* const info =
            errors->findProperty(CLASS_ERROR, *engine, CLASS_ERROR, nullptr, true);
        if (!info)
            return nullptr;
        function = new Function(*engine, *errors, *info);
        function->nameID = id;
        if (engine->errorPrototype)
            function->setPrototype(*engine->errorPrototype);
    } else if (engine->getCallback() && engine->getCallback()->isValidClassName(name)) {
        function = new Function(*engine, id);
    } else {
        return nullptr;
    }
    return append(id, Value::object(function), PROP_READONLY | PROP_DONTENUM | PROP_DONTDELETE);
}

// Whether the native class behind this object serves those that inherit from it.
bool Object::isServing() const
{
    return more && more->dispatcher &&
           ((id == ID_PROTOTYPE && classID != CLASS_OBJECT) ||
            (id == ID_GLOBAL && more->dotProperties));
}

Property* Object::findServed(Object& self, int wanted)
{
    Dispatcher& dispatcher = *more->dispatcher;
    const Locked locked(dispatcher.lock);
    auto find = [&](int name, bool special) {
        return dispatcher.findProperty(classID, *engine, name, self.data, special);
    };
    const PropInfo* info = nullptr;
    if (!more->dotProperties) {
        info = find(wanted, false);
    } else if (DataPool::get().isNumber(wanted)) {
        unsigned index;
        if (isIndex(wanted, index))
            info = find(SYM_DOTINDEX, true);
        if (!info)
            info = find(SYM_DOTNUMBER, true);
        if (info && !testProperty(self, dispatcher, *info, wanted))
            info = nullptr;
    } else {
        info = find(wanted, false);
        if (info && info->flags & PROP_CONSTRUCTOR)
            return nullptr;
        if (!info) {
            info = find(SYM_DOTNAME, true);
            if (info && !testProperty(self, dispatcher, *info, wanted))
                info = nullptr;
        }
    }
    if (!info)
        return nullptr;
    // Methods are shared by all who inherit; values belong to the object that is asked.
    Object& owner = info->flags & PROP_METHOD ? *this : self;
    return owner.createProperty(dispatcher, *info, wanted);
}

Property* Object::lookupProperty(int id)
{
    for (Object* step = getDispatcher() ? this : prototype; step; step = step->prototype) {
        if (step != this) {
            if (Property* const property = step->findProperty(id, false))
                return property;
        }
        if (step->isServing()) {
            if (Property* const property = step->findServed(*this, id))
                return property;
        }
    }
    return nullptr;
}

Property* Object::propHasProperty(int id, bool ownOnly)
{
    Property* const property = findProperty(id, false);
    return property || ownOnly || special & INVALID ? property : lookupProperty(id);
}

bool Object::hasOwn(int id)
{
    return (!special && isIntegerSymbol(id) && element(id & SYMBOL_INDEXMASK)) ||
           propHasProperty(id, true);
}

bool Object::has(int id) { return hasOwn(id) || propHasProperty(id, false); }

// --- Reading

bool Object::read(int id, Value& out)
{
    if (!special) {
        const Property* const property = own(id);
        if (property && !(property->flags & HARDREAD)) {
            out = keep(property->value);
            return true;
        }
        if (id == SYM_LENGTH && isArray()) {
            out = Value::compact(length);
            return true;
        }
    }
    if (isIntegerSymbol(id) && (!special || this->id == ID_ARGUMENTS))
        return readElement(id & SYMBOL_INDEXMASK, out);
    Property* const property = propHasProperty(id, false);
    out = property ? property->get(*this) : Value();
    return property;
}

bool Object::inheritsElements() const
{
    for (const Object* step = prototype; step; step = step->prototype) {
        if (step->elements || step->hasLoose || step->special & ~SERVED ||
            (step->isServing() && step->more->dotProperties))
            return true;
    }
    return false;
}

bool Object::readElement(unsigned at, Value& out)
{
    if (!special) {
        if (const Value* const place = element(at)) {
            out = keep(*place);
            return true;
        }
        if (!hasLoose && at <= SYMBOL_INDEXMASK && !inheritsElements()) {
            out = Value();
            return false;
        }
    } else if (id == ID_ARGUMENTS && special == OVERRIDDEN && !hasLoose && at <= SYMBOL_INDEXMASK) {
        out = getRefValue(static_cast<int>(at));
        return true;
    }
    Property* const property = propHasProperty(DataPool::get().add(at), false);
    out = property ? property->get(*this) : Value();
    return property;
}

Property* Object::propGet(int id, WQVariant& result)
{
    Property* const property = propHasProperty(id, false);
    const Owned value(property ? property->get(*this) : Value());
    toVariant(value, result);
    return property;
}

// --- Writing

void Object::write(int id, Value value, int flagsOfNew)
{
    if (!special) {
        Property* const property = own(id);
        if (property && !(property->flags & HARDWRITE)) {
            assign(property->value, value);
            return;
        }
        if (isIntegerSymbol(id)) {
            writeElement(id & SYMBOL_INDEXMASK, value);
            return;
        }
        if (id == SYM_LENGTH && isArray() && value.tag == Value::INTEGER &&
            value.asInteger() >= 0) {
            const ObjectRef self(this);
            const auto newLength = static_cast<unsigned>(value.asInteger());
            if (newLength < length)
                deleteIndexProperties(newLength, length);
            length = newLength;
            return;
        }
    }
    put(id, value, true, flagsOfNew);
}

void Object::writeElement(unsigned at, Value value)
{
    if (!special) {
        if (Value* const place = element(at)) {
            assign(*place, value);
            return;
        }
        Owned held(value);
        const auto growsIndex = [&] { // which is seldom enough for a walk over the list
            return hasLoose && isIndexFull() && !own(integerSymbol(static_cast<int>(at)));
        };
        if (at <= SYMBOL_INDEXMASK && !inheritsElements() &&
            (appendElement(at, value) ||
             (growsIndex() && gatherElements() && appendElement(at, value)))) {
            held.give();
            return;
        }
        put(DataPool::get().add(at), held.give(), true, 0);
        return;
    }
    put(DataPool::get().add(at), value, true, 0);
}

Property* Object::put(int id, Value value, bool search, int flagsOfNew)
{
    Owned held(value);
    const ObjectRef self(this); // what runs on the way may end everything else
    Property* property = nullptr;
    Property* deleted = nullptr;
    if (search) {
        property = findProperty(id, true);
        if (special & INVALID)
            return nullptr;
        if (property && property->isDeleted())
            deleted = std::exchange(property, nullptr);
        if (!property) {
            property = lookupProperty(id);
            deleted = deleted ? own(id) : nullptr; // the search may have asked hosts and scripts
        }
        if (property && property->flags & PROP_READONLY)
            return property;
    } else {
        property = own(id);
        deleted = property && property->isDeleted() ? property : nullptr;
        property = nullptr;
    }
    const bool isThrough =
        property &&
        (property->owner == this || (property->isPredefined() && !(property->flags & PROP_METHOD)));
    const ObjectRef stored = held->getObject(); // a listener may drop the value at once
    if (isThrough) {
        property->put(*this, held.give());
    } else {
        const bool isInherited = property;
        const LiveObject* const live = getLiveObject();
        if (!isInherited && live && !(live->flags & LiveObject::DYNAMIC)) {
            if (engine->flags & ENGINE_STRICT)
                engine->setError(ERR_NOMEMBER, DataPool::get().getSymbol(id), -1, false);
            return nullptr;
        }
        // A live object may still have what was deleted here.
        const bool wasNative = deleted && deleted->flags & PROP_NATIVE;
        property = wasNative && live ? findLiveProperty(id) : nullptr;
        if (property) {
            property->put(*this, held.give());
        } else if (deleted && !wasNative) {
            property = deleted;
            addProperty(*property, true);
            property->flags &= ~PROP_READONLY;
            property->put(*this, held.give());
        } else {
            property = append(id, held.give(), isInherited ? 0 : flagsOfNew);
        }
    }
    if (stored && stored->more && stored->more->autostoreObject)
        stored->setAutostore(*this, nullptr);
    writeBack();
    return property;
}

Property* Object::propPut(int id, const WQVariant& value, bool search, int flagsOfNew)
{
    return put(id, fromVariant(value), search, flagsOfNew);
}

Property* Object::propPut(Property& property, const WQVariant& value)
{
    if (property.flags & PROP_READONLY)
        return &property;
    if (property.owner != this && (!property.isPredefined() || property.flags & PROP_METHOD))
        return put(property.id, fromVariant(value), false, 0);
    const ObjectRef self(this);
    property.put(*this, fromVariant(value));
    writeBack();
    return &property;
}

// A changed value object tells where it came from.
void Object::writeBack()
{
    if (!(special & AUTOSTORED) || !more || !more->autostoreObject)
        return;
    const ObjectRef target = more->autostoreObject;
    if (Property* const property = target->findProperty(more->autostoreID, false))
        target->propPut(*property, WQVariant(this));
}

// --- Deleting

bool Object::propDelete(int id, bool force)
{
    if (!special && isIntegerSymbol(id) && element(id & SYMBOL_INDEXMASK)) {
        removeElement(id & SYMBOL_INDEXMASK);
        return true;
    }
    Property* const property = findProperty(id, false);
    if (!property)
        return true;
    if (property->flags & PROP_DONTDELETE && !force)
        return false;
    const ObjectRef self(this);
    property->flags |= PROP_DELETED;
    if (isOverloadable(id))
        --more->operators;
    property->erase();
    assign(property->value, Value());
    changed();
    return true;
}

void Object::deleteProperties(int mode)
{
    const ObjectRef self(this);
    unsigned newLength = 0;
    std::vector<int> ids;
    for (const Property* property = properties; property; property = property->next) {
        if (property->isDeleted())
            continue;
        unsigned at;
        if (property->isPredefined() || property->flags & (PROP_READONLY | PROP_STATIC)) {
            if (isIndex(property->id, at))
                newLength = std::max(newLength, at + 1);
            continue;
        }
        const Object* const object = property->value.getObject();
        const bool isFunction = object && object->callKind != NOTCALLABLE;
        if (mode < 2 && isFunction && !(property->flags & PROP_VOLATILE))
            continue;
        if (mode < 1 && property->flags & PROP_DONTDELETE)
            continue;
        ids.push_back(property->id);
    }
    for (unsigned at = elementCount(); at-- > 0;) {
        const Value* const value = element(at);
        if (value &&
            (mode >= 2 || !value->getObject() || value->asObject()->callKind == NOTCALLABLE))
            removeElement(at);
    }
    for (const int each : ids)
        propDelete(each, true);
    length = newLength;
}

void Object::deleteProperties()
{
    const ObjectRef self(this);
    std::vector<int> ids;
    for (const Property* property = properties; property; property = property->next) {
        if (!property->isDeleted() && !(property->flags & PROP_KEPT))
            ids.push_back(property->id);
    }
    for (const int each : ids)
        propDelete(each, true);
    for (unsigned at = elementCount(); at-- > 0;) {
        if (element(at))
            removeElement(at);
    }
}

void Object::deleteIndexProperties(unsigned from, unsigned to)
{
    const ObjectRef self(this);
    std::vector<int> ids; // before anything goes, since memory may end
    if (hasLoose && to - from < listed && to <= SYMBOL_INDEXMASK) {
        for (unsigned at = from; at <= to; ++at) { // as `pop` does: no walk over all others
            if (const Property* const property = own(integerSymbol(static_cast<int>(at))))
                ids.push_back(property->id);
        }
    } else if (hasLoose) {
        for (const Property* property = properties; property; property = property->next) {
            unsigned at;
            if (!property->isDeleted() && isIndex(property->id, at) && at >= from && at <= to)
                ids.push_back(property->id);
        }
    }
    for (unsigned at = to < elementCount() ? to + 1 : elementCount(); at-- > from;) {
        if (element(at))
            removeElement(at);
    }
    for (const int each : ids)
        propDelete(each, true);
}

// --- The members of a native class as own properties

void Object::preloadProperties(Dispatcher* dispatcher)
{
    if (more && more->dotProperties && dispatcher != engine->globalClass)
        return;
    if (!dispatcher)
        dispatcher = getDispatcher();
    if (!dispatcher)
        return;
    const Locked locked(dispatcher->lock);
    const int itsClass = dispatcher->getClassID(0);
    std::vector<const PropInfo*> members;
    dispatcher->getProperties(itsClass, 0, members);
    for (const PropInfo* const member : members) {
        if (member->id == itsClass || member->flags & PROP_STATIC)
            continue;
        if (Property* const old = own(member->id)) {
            unlink(old);
            delete old;
        }
        createProperty(*dispatcher, *member, member->id);
    }
}

} // namespace QxScript
