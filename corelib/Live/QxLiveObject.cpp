// Identity, names, ids and components of live objects. Access to their values is in
// QxLiveObjectAccess.cpp, making and copying objects in QxLiveObjectFactory.cpp.
#include "Live/QxLiveObject.h"

#include "Base/QxGuarded.h"
#include "Live/QxLiveMessage.h"
#include "Live/QxLiveObjectData.h"
#include "Live/QxLiveObjectInfo.h"
#include "Live/QxLivePropertyManager.h"

#include <memory>
#include <utility>

namespace QxCore
{

LiveObject::LiveObject(const char* className, bool dynamic) : LiveObject(String(className), dynamic)
{
}

LiveObject::LiveObject(const String& className, bool dynamic)
    : flags(dynamic ? static_cast<unsigned>(DYNAMIC) : 0), className(className)
{
    try {
        data = new LiveObjectData;
    } catch (const std::bad_alloc&) {
        valid = false;
    }
}

// Listeners hear of the end after this, when there is nothing left to ask.
LiveObject::~LiveObject()
{
    if (!data)
        return;
    if (data->autostoreTarget)
        setAutostore(nullptr, 0);
    const std::unique_ptr<LiveObjectData> ending(std::exchange(data, nullptr));
    if (ending->classInfo)
        ending->classInfo->release();
    delete ending->attached;
    delete ending->value;
    for (LiveComponent* component : ending->components.Forwards())
        component->release();
}

void* LiveObject::getAs(int id)
{
    return const_cast<void*>(std::as_const(*this).LiveObject::getAs(id));
}

const void* LiveObject::getAs(int id) const
{
    if (id == AS_OBJECT)
        return this;
    if (id != AS_VALUE || !data)
        return nullptr;
    if (!data->value)
        data->value = new Variant;
    return data->value;
}

// The reference keeps a listener that drops the last other one from ending the object too early.
void LiveObject::invalidate()
{
    LiveBase::invalidate();
    if (data) {
        const InterfacePtr<LiveObject> hold(this);
        broadcast(MSG_INVALIDATED);
    }
}

void LiveObject::revalidate()
{
    LiveBase::revalidate();
    if (data) {
        const InterfacePtr<LiveObject> hold(this);
        broadcast(MSG_REVALIDATED);
    }
}

const String& LiveObject::getClassName() const
{
    if (className.isEmpty())
        guarded([this] { return className = "Object", 0; });
    return className;
}

bool LiveObject::operator==(const LiveObject& other) const
{
    return isUsable() && other.data && getClassName() == other.getClassName() &&
           data->objectID == other.data->objectID &&
           data->autostoreTarget == other.data->autostoreTarget &&
           data->autostoreID == other.data->autostoreID &&
           data->components.Members() == other.data->components.Members();
}

void LiveObject::setData(Root* newData)
{
    if (data && data->attached != newData) {
        Root* const previous = data->attached;
        data->attached = newData;
        delete previous;
    }
}

Root* LiveObject::getData() const { return data ? data->attached : nullptr; }

int LiveObject::getObjectID() const { return data ? data->objectID : 0; }

void LiveObject::setObjectID(int id)
{
    if (data)
        data->objectID = id;
}

ClassInfo* LiveObject::getClassInfo(int) const
{
    if (!data)
        return nullptr;
    if (!data->classInfo)
        data->classInfo = new LiveObjectClassInfo(const_cast<LiveObject&>(*this));
    data->classInfo->addRef();
    return data->classInfo;
}

int LiveObject::addComponent(LiveComponent& component)
{
    if (!data)
        return ERR_INVALIDOBJECT;
    return guarded([&] {
        if (data->components.Add(&component)) {
            Locked hold(component.lock);
            component.addRef();
            if (component.hasOperators())
                flags |= OPERATORS;
        }
        return 0;
    });
}

int LiveObject::removeComponent(LiveComponent& component)
{
    if (!data)
        return ERR_INVALIDOBJECT;
    if (data->components.Remove(&component))
        component.release();
    return 0;
}

LiveComponent* LiveObject::getComponent(int id, const LiveComponent* except) const
{
    if (!isUsable())
        return nullptr;
    InfoType type = INFO_UNKNOWN;
    LiveComponent* const found = data->firstComponent([&](LiveComponent& component) {
        if (&component != except)
            type = component.getType(*this, id);
        return type != INFO_UNKNOWN;
    });
    return type == INFO_HIDDEN ? nullptr : found;
}

LiveComponent* LiveObject::lookupComponent(int id) const { return getComponent(id, nullptr); }

LiveComponent* LiveObject::lookupIndexableComponent() const
{
    if (!isUsable())
        return nullptr;
    return data->firstComponent([](LiveComponent& component) { return component.isIndexable(); });
}

int LiveObject::getIDForName(const String& name, int& id, InfoType& type, int mask) const
{
    id = 0;
    type = INFO_UNKNOWN;
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    return guarded([&]() -> int {
        if (const LiveProperty* const property =
                data->properties.find(name, mask & SELECT_IGNORECASE)) {
            id = property->id;
            type = property->getKind();
            return 0;
        }
        if (propertyManager) {
            Locked hold(propertyManager->lock);
            if (!propertyManager->getIDForName(name, id, type, mask))
                return 0;
        }
        for (LiveComponent* component : data->components.Backwards()) {
            const InterfacePtr<LiveComponent> held(component);
            const int code = component->getIDForName(*this, name, id, type, mask);
            if (code != ERR_UNDEFINED)
                return type == INFO_HIDDEN ? ERR_UNDEFINED : code;
        }
        if (!(flags & DYNAMIC) || !isListening(MSG_GETID))
            return ERR_UNDEFINED;
        return askListenersForName(name, id, type, mask);
    });
}

// A listener that knows the name answers with an id and a kind. The property is remembered, its
// value stays with the listeners.
int LiveObject::askListenersForName(const String& name, int& id, InfoType& type, int mask) const
{
    LiveMessage message(*this, MSG_GETID, 0, Variant(name), nullptr);
    message.mask = mask;
    if (!broadcast(message))
        return ERR_UNDEFINED;
    if (message.result)
        return message.result;
    const int kind = message.data.getInteger() & MEMBER_KIND;
    auto property = std::make_unique<LiveProperty>(const_cast<LiveObject&>(*this), name,
                                                   message.propertyID, kind | MEMBER_DONTENUM);
    property->flags |= MEMBER_LISTENERS;
    id = property->id;
    addProperty(std::move(property));
    type = static_cast<InfoType>(kind);
    return 0;
}

void LiveObject::addProperty(std::unique_ptr<LiveProperty> property) const
{
    const bool isOperator = isOperatorID(property->id);
    property->creationNumber = data->created++;
    data->properties.add(std::move(property));
    if (isOperator)
        flags |= OPERATORS;
}

LiveProperty* LiveObject::createProperty(const String& name, int id, unsigned newFlags)
{
    return new LiveProperty(*this, name, id, newFlags);
}

int LiveObject::defineIDForName(const String& name, int id, int newFlags)
{
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    if (!(flags & DYNAMIC))
        return ERR_NOMEMBER;
    if (data->properties.find(name, newFlags & SELECT_IGNORECASE))
        return ERR_REDECLARED;
    return guarded([&] {
        addProperty(std::unique_ptr<LiveProperty>(createProperty(name, id, newFlags)));
        return 0;
    });
}

int LiveObject::createIDForName(const String& name, int& id, int newFlags)
{
    id = getNextID();
    return id ? defineIDForName(name, id, newFlags) : ERR_NOMEMBER;
}

int LiveObject::getNameForID(int id, String& name, int mask) const
{
    name.erase();
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    const int code = guarded([&]() -> int {
        if (const LiveProperty* const property = data->properties.find(id)) {
            name = property->name;
            return 0;
        }
        if (propertyManager) {
            Locked hold(propertyManager->lock);
            if (!propertyManager->getNameForID(id, name, mask))
                return 0;
        }
        const LiveComponent* const found = data->firstComponent([&](LiveComponent& component) {
            return !component.getNameForID(*this, id, name, mask);
        });
        return found ? 0 : ERR_UNDEFINED;
    });
    if (code)
        name.erase();
    return code;
}

InfoType LiveObject::getType(int id) const
{
    if (!isUsable())
        return INFO_UNKNOWN;
    if (const LiveProperty* const property = data->properties.find(id))
        return property->getKind();
    InfoType type = INFO_UNKNOWN;
    if (propertyManager) {
        Locked hold(propertyManager->lock);
        type = propertyManager->getType(id);
    }
    if (type == INFO_UNKNOWN) {
        data->firstComponent([&](LiveComponent& component) {
            type = component.getType(*this, id);
            return type != INFO_UNKNOWN;
        });
    }
    return type == INFO_HIDDEN ? INFO_UNKNOWN : type;
}

LiveProperty* LiveObject::findProperty(int id) const
{
    return data ? data->properties.find(id) : nullptr;
}

bool LiveObject::hasOperators() const
{
    if (!(flags & OPERATORS) && propertyManager && propertyManager->hasOperators())
        flags |= OPERATORS;
    return flags & OPERATORS;
}

int LiveObject::deleteID(int id)
{
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    LiveProperty* const property = data->properties.find(id);
    if (!property || property->flags & MEMBER_PERMANENT)
        return ERR_UNDEFINED;
    data->properties.remove(*property);
    return 0;
}

void LiveObject::deleteDynamicProperties(bool all)
{
    if (!isUsable())
        return;
    for (LiveProperty* property : data->properties.all())
        if (all || !(property->flags & MEMBER_PERMANENT))
            data->properties.remove(*property);
}

void LiveObject::reset()
{
    if (!isUsable())
        return;
    const InterfacePtr<LiveObject> hold(this); // a component may drop the last reference
    flags &= LASTING;
    data->firstComponent([this](LiveComponent& component) {
        component.reset();
        if (component.hasOperators())
            flags |= OPERATORS;
        return false;
    });
    deleteDynamicProperties(true);
}

int LiveObject::initialize(const Array&, Error*) { return 0; }

} // namespace QxCore
