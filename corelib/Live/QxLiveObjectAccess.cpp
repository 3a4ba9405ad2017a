// Reading, writing, calling and listing the members of live objects.
#include "Base/QxError.h"
#include "Base/QxGuarded.h"
#include "Base/QxNesting.h"
#include "Live/QxLiveMessage.h"
#include "Live/QxLiveObject.h"
#include "Live/QxLiveObjectData.h"
#include "Live/QxLivePropertyManager.h"
#include "Values/QxArray.h"

#include <unordered_set>

namespace QxCore
{

namespace
{

// What setError does, for an access by name: an unknown name has no id that could tell it.
int recordFailure(int code, const String& name, Error* error)
{
    if (code && error && !error->code())
        error->push(code, name, nullptr, true);
    return code;
}

} // namespace

int LiveObject::get(int id, Variant& result, Error* error) const
{
    result.doErase();
    const int code = guarded([&] { return doGet(id, result, error); });
    return setError(code, id, error, false);
}

int LiveObject::doGet(int id, Variant& result, Error* error) const
{
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    if (const LiveProperty* const property = data->properties.find(id)) {
        if (!(property->flags & MEMBER_LISTENERS))
            return property->get(result);
        LiveMessage message(*this, MSG_GET, id, error);
        if (!broadcast(message))
            return ERR_UNDEFINED;
        if (!message.result) {
            result = message.data;
            // The listener may have deleted the property.
            if (LiveProperty* const still = data->properties.find(id))
                still->value = message.data;
        }
        return message.result;
    }
    int code = ERR_UNDEFINED;
    data->firstComponent([&](LiveComponent& component) {
        const InfoType type = component.getType(*this, id);
        if (type == INFO_UNKNOWN || type == INFO_METHOD || type == INFO_HIDDEN)
            return false;
        code = component.get(*this, id, result, error);
        return true;
    });
    return code;
}

int LiveObject::put(int id, const Variant& value, Error* error)
{
    const int code = guarded([&] {
        const int stored = doPut(id, value, error);
        return stored ? stored : invokeAutostore(error);
    });
    return setError(code, id, error, false);
}

int LiveObject::doPut(int id, const Variant& value, Error* error)
{
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    if (LiveProperty* const property = data->properties.find(id)) {
        if (!(property->flags & MEMBER_LISTENERS))
            return property->put(value);
        LiveMessage message(*this, MSG_PUT, id, value, error);
        if (!broadcast(message))
            return ERR_UNDEFINED;
        return message.result == ERR_UNDEFINED ? 0 : message.result;
    }
    int code = ERR_UNDEFINED;
    data->firstComponent([&](LiveComponent& component) {
        switch (component.getType(*this, id)) {
        case INFO_UNKNOWN:
            return false;
        case INFO_METHOD:
        case INFO_HIDDEN:
            code = ERR_UNDEFINED;
            return false;
        case INFO_READONLY:
            code = ERR_READONLY;
            return false;
        default:
            code = component.put(*this, id, value, error);
            return true;
        }
    });
    return code;
}

int LiveObject::call(int id, const Array& args, Variant& result, Error* error)
{
    return apply(*this, id, args, result, error);
}

int LiveObject::apply(LiveObject& self, int id, const Array& args, Variant& result,
                      Error* error) const
{
    result.doErase();
    const int code = guarded([&] { return doApply(self, id, args, result, error); });
    if (code == ERR_OUTOFMEMORY || code == ERR_EXCEPTION)
        result.doErase();
    return setError(code, id, error, false);
}

int LiveObject::doApply(LiveObject& self, int id, const Array& args, Variant& result,
                        Error* error) const
{
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    const bool sameClass = self.getClassName() == getClassName();
    if (LiveProperty* const property = data->properties.find(id)) {
        if (property->getKind() != INFO_METHOD)
            return ERR_NOTFUNCTION;
        if (!(property->flags & MEMBER_LISTENERS))
            return property->call(args, result);
        LiveMessage message(self, MSG_CALL, id, args, error);
        const bool handled = broadcast(message);
        if (handled && !message.result)
            result = message.data;
        if (handled && message.result != ERR_UNDEFINED)
            return message.result;
        return !sameClass ? ERR_WRONGCLASS : handled ? 0 : ERR_NOTFUNCTION;
    }
    int code = ERR_NOTFUNCTION;
    data->firstComponent([&](LiveComponent& component) {
        switch (component.getType(*this, id)) {
        case INFO_UNKNOWN:
            return false;
        case INFO_HIDDEN:
            code = ERR_UNDEFINED;
            return false;
        case INFO_READONLY:
        case INFO_READWRITE:
            code = ERR_NOTFUNCTION;
            return false;
        default:
            if (!sameClass && !component.isGeneric(id)) {
                code = ERR_WRONGCLASS;
                return false;
            }
            code = component.call(self, id, args, result, error);
            return true;
        }
    });
    return code;
}

int LiveObject::call(int id, const Array& args)
{
    Variant result;
    return call(id, args, result, nullptr);
}

int LiveObject::call(int id, Variant& result) { return call(id, Array(), result, nullptr); }

int LiveObject::call(int id) { return call(id, Array()); }

int LiveObject::get(const String& name, Variant& result, Error* error)
{
    result.doErase();
    const int code = guarded([&]() -> int {
        int id;
        InfoType type;
        if (const int failure = getIDForName(name, id, type, LANGUAGE_SCRIPT))
            return failure;
        return type == INFO_READONLY || type == INFO_READWRITE ? get(id, result, error)
                                                               : ERR_NOMEMBER;
    });
    return recordFailure(code, name, error);
}

int LiveObject::put(const String& name, const Variant& value, int newFlags, Error* error)
{
    const int code = guarded([&]() -> int {
        int id;
        InfoType type;
        int failure = getIDForName(name, id, type, LANGUAGE_SCRIPT);
        if (failure == ERR_UNDEFINED && newFlags != -1) {
            failure = createIDForName(name, id, newFlags);
            type = INFO_READWRITE;
        }
        if (failure)
            return failure;
        return type == INFO_READONLY    ? ERR_READONLY
               : type != INFO_READWRITE ? ERR_NOMEMBER
                                        : put(id, value, error);
    });
    return recordFailure(code, name, error);
}

int LiveObject::call(const String& name, const Array& args, Variant& result, Error* error)
{
    result.doErase();
    const int code = guarded([&]() -> int {
        int id;
        InfoType type;
        if (const int failure = getIDForName(name, id, type, LANGUAGE_SCRIPT))
            return failure;
        return type == INFO_METHOD ? call(id, args, result, error) : ERR_NOTFUNCTION;
    });
    return recordFailure(code, name, error);
}

int LiveObject::call(const String& name, const Array& args, Error* error)
{
    Variant result;
    return call(name, args, result, error);
}

int LiveObject::call(const String& name, Variant& result, Error* error)
{
    return call(name, Array(), result, error);
}

int LiveObject::call(const String& name, Error* error) { return call(name, Array(), error); }

int LiveObject::invoke(const String& name, const Array& args, Variant& result, Error* error) const
{
    result.doErase();
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    return guarded([&] {
        LiveMessage message(*this, MSG_INVOKE, 0, args, error);
        message.data.setString(name);
        if (broadcast(message)) {
            result = message.data;
            return error && error->code() ? error->code() : message.result;
        }
        if (error)
            error->push(ERR_NOTFUNCTION, name, nullptr, true);
        return static_cast<int>(ERR_NOTFUNCTION);
    });
}

int LiveObject::invoke(const String& name, const Array& args, Error* error) const
{
    Variant result;
    return invoke(name, args, result, error);
}

int LiveObject::invoke(const String& name, Variant& result, Error* error) const
{
    return invoke(name, Array(), result, error);
}

int LiveObject::invoke(const String& name, Error* error) const
{
    return invoke(name, Array(), error);
}

int LiveObject::enumerate(SimpleArray& ids, int mask) const
{
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    return guarded([&] { return doEnumerate(ids, mask); });
}

int LiveObject::doEnumerate(SimpleArray& ids, int mask) const
{
    std::unordered_set<int> held;
    for (int i = 0; i < ids.size(); ++i)
        held.insert(static_cast<int>(ids[i]));
    const auto add = [&](int id) {
        if (held.insert(id).second)
            ids.append(id);
    };
    const auto addAll = [&](const SimpleArray& more) {
        for (int i = 0; i < more.size(); ++i)
            add(static_cast<int>(more[i]));
    };

    for (const LiveProperty* property : data->properties.all()) {
        const bool asReadOnly = property->flags & MEMBER_LISTASREADONLY;
        if (mask & (asReadOnly ? SELECT_READONLY : SELECT_READWRITE) &&
            (mask & SELECT_DONTENUM || !(property->flags & MEMBER_DONTENUM)))
            add(property->id);
    }

    if (propertyManager) {
        Locked hold(propertyManager->lock);
        SimpleArray own;
        if (!propertyManager->enumerate(own, mask))
            addAll(own);
    }
    data->firstComponent([&](LiveComponent& component) {
        SimpleArray more;
        component.enumerate(*this, more, mask);
        addAll(more);
        return false;
    });

    SimpleArray visible;
    for (int i = 0; i < ids.size(); ++i) {
        const int id = static_cast<int>(ids[i]);
        if (!data->firstComponent([&](LiveComponent& component) {
                return component.getType(*this, id) == INFO_HIDDEN;
            }))
            visible.append(id);
    }
    ids = visible;

    if (!isListening(MSG_ENUMERATE))
        return 0;
    LiveMessage message(*this, MSG_ENUMERATE, ids);
    message.mask = mask;
    broadcast(message);
    return message.result;
}

void LiveObject::setAutostore(LiveObject* target, int id) const
{
    if (!data)
        return;
    Locked hold(LOCK_FACTORIES);
    if (target != data->autostoreTarget) {
        auto& listener = const_cast<LiveObject&>(*this);
        if (target) {
            Locked holdTarget(target->lock);
            target->addListener(listener, MSG_DELETED);
        }
        if (LiveObject* const previous = data->autostoreTarget) {
            Locked holdPrevious(previous->lock);
            previous->removeListener(listener, MSG_DELETED);
        }
        data->autostoreTarget = target;
    }
    data->autostoreID = id;
}

int LiveObject::invokeAutostore(Error* error)
{
    if (!data || !data->autostoreTarget)
        return 0;
    LiveObject& target = *data->autostoreTarget;
    const InterfacePtr<LiveObject> held(&target);
    const Nesting nesting(*this, Nesting::stores);
    int code = 0;
    if (nesting.isTooDeep()) {
        code = ERR_STACKOVERRUN;
    } else if (!nesting.isAround(target)) { // else its own change began this
        Locked hold(target.lock);
        code = target.put(data->autostoreID, Variant(*this, 0), error);
    }
    return code;
}

bool LiveObject::notify(Message& message)
{
    if (data && message.id == MSG_DELETED) {
        data->autostoreTarget = nullptr;
        data->autostoreID = 0;
    }
    return false;
}

void LiveObject::valueOf(Variant& result) const
{
    result.doErase();
    const Nesting nesting(*this, Nesting::values);
    if (nesting.isEndless())
        return;
    int id;
    InfoType type;
    const int code = guarded([&] {
        if (const int unknown = getIDForName("valueOf", id, type, LANGUAGE_SCRIPT))
            return unknown;
        const_cast<LiveObject*>(this)->call(id, result);
        return 0;
    });
    if (code && data && data->value)
        result = *data->value;
}

void LiveObject::toString(String& text) const
{
    const Nesting nesting(*this, Nesting::texts);
    const int code = guarded([&] {
        int id;
        InfoType type;
        Variant result;
        if (nesting.isEndless())
            text.erase();
        else if (!getIDForName("toString", id, type, LANGUAGE_SCRIPT) &&
                 !const_cast<LiveObject*>(this)->call(id, result))
            result.toString(text);
        else
            text.print("[object %ls]", getClassName().units());
        return 0;
    });
    if (code)
        text.erase();
}

} // namespace QxCore
