#include "Live/QxLiveObjectInfo.h"

#include "Live/QxLiveComponent.h"
#include "Live/QxLiveObject.h"
#include "Live/QxLiveProperty.h"
#include "Live/QxLivePropertyManager.h"

namespace QxCore
{
namespace
{

// The cached record, set up anew, while nobody else holds it; otherwise a new one. The answer has a
// reference for the caller.
template<typename Record, typename Make> Record* reuse(Record*& cache, Make make)
{
    if (!cache || cache->refCount > 1) {
        Record* const fresh = make();
        if (cache)
            cache->release();
        cache = fresh;
    }
    cache->addRef();
    return cache;
}

} // namespace

ObservedObject::ObservedObject(LiveObject* object) : object(object)
{
    if (object)
        object->addListener(*this, MSG_DELETING);
}

ObservedObject::~ObservedObject()
{
    if (object)
        object->removeListener(*this, MSG_DELETING);
}

bool ObservedObject::notify(Message&)
{
    object = nullptr;
    return false;
}

LiveObjectTypeInfo::LiveObjectTypeInfo(LiveObject* object) : object(object) {}

bool LiveObjectTypeInfo::read(Variant& value) const
{
    return object && object->getType(id) != INFO_METHOD && !object->get(id, value, nullptr);
}

VariantType LiveObjectTypeInfo::getDataType() const
{
    Variant value;
    return read(value) ? value.tag() : TYPE_ANY;
}

void LiveObjectTypeInfo::getDataClass(String& name) const
{
    name.erase();
    Variant value;
    if (!read(value))
        return;
    if (value.tag() == TYPE_OBJECT)
        value.toString(name);
    else if (value.tag() == TYPE_LIVEOBJECT)
        name = value.getLiveObject()->getClassName();
}

bool LiveObjectTypeInfo::isCollection() const
{
    Variant value;
    return read(value) && value.getLiveCollection();
}

LiveObjectParamInfo::LiveObjectParamInfo(unsigned index) : type(nullptr) { setup(index); }

void LiveObjectParamInfo::setup(unsigned index) { name.print("arg%lu", index + 1); }

int LiveObjectParamInfo::getLanguage() const { return LANGUAGE_SCRIPT; }
InfoState LiveObjectParamInfo::getState() const { return STATE_VOLATILE; }
void LiveObjectParamInfo::getName(String& out) const { out = name; }
TypeInfo* LiveObjectParamInfo::getTypeInfo() const { return &type; }

LiveObjectServiceInfo::LiveObjectServiceInfo(LiveObject& object) : object(&object), type(&object) {}

LiveObjectServiceInfo::~LiveObjectServiceInfo()
{
    if (cache)
        cache->release();
}

void LiveObjectServiceInfo::setup(int id) { type.id = id; }

const LiveProperty* LiveObjectServiceInfo::findProperty() const
{
    return object ? object->findProperty(type.id) : nullptr;
}

int LiveObjectServiceInfo::getLanguage() const
{
    const LiveProperty* const property = findProperty();
    return property ? property->flags & MEMBER_LANGUAGES : LANGUAGE_SCRIPT;
}

InfoState LiveObjectServiceInfo::getState() const
{
    const LiveProperty* const property = findProperty();
    return property && property->flags & MEMBER_STORED ? STATE_STORED : STATE_VOLATILE;
}

void LiveObjectServiceInfo::getName(String& name) const
{
    if (!object || object->getNameForID(type.id, name, LANGUAGE_SCRIPT))
        name.erase();
}

int LiveObjectServiceInfo::getID() const { return type.id; }

InfoType LiveObjectServiceInfo::getType() const
{
    return object ? object->getType(type.id) : INFO_UNKNOWN;
}

TypeInfo* LiveObjectServiceInfo::getTypeInfo() const { return &type; }

int LiveObjectServiceInfo::getParamCount() const
{
    const LiveProperty* const property = findProperty();
    return property ? property->paramCount : 0;
}

ParamInfo* LiveObjectServiceInfo::getParamInfo(int index) const
{
    LiveObjectParamInfo* const info = reuse(cache, [&] { return new LiveObjectParamInfo(index); });
    info->setup(index);
    return info;
}

LiveObjectClassInfo::LiveObjectClassInfo(LiveObject& object) : object(&object) {}

LiveObjectClassInfo::~LiveObjectClassInfo()
{
    if (cache)
        cache->release();
}

int LiveObjectClassInfo::getLanguage() const { return LANGUAGE_SCRIPT; }
InfoState LiveObjectClassInfo::getState() const { return STATE_VOLATILE; }

void LiveObjectClassInfo::getName(String& name) const
{
    name = object ? object->getClassName() : String::emptyString();
}

int LiveObjectClassInfo::enumerate(SimpleArray& ids, int mask) const
{
    return object ? object->enumerate(ids, mask | LANGUAGE_SCRIPT) : 0;
}

// The class's table describes its members, then the component that serves the id; what is left are
// dynamic properties.
ServiceInfo* LiveObjectClassInfo::getServiceInfo(int id) const
{
    if (!object)
        return nullptr;
    if (const LivePropertyManager* const table = object->getPropertyManager()) {
        Locked hold(table->lock);
        if (ServiceInfo* const info = table->getServiceInfo(id, LANGUAGES_REFLECTED))
            return info;
    }
    if (const LiveComponent* const component = object->getComponent(id, nullptr)) {
        Locked hold(component->lock);
        return component->getServiceInfo(*object, id, LANGUAGES_REFLECTED);
    }
    LiveObjectServiceInfo* const info =
        reuse(cache, [this] { return new LiveObjectServiceInfo(*object); });
    info->setup(id);
    return info;
}

ServiceInfo* LiveObjectClassInfo::getServiceInfo(const String& name) const
{
    int id;
    InfoType type;
    if (!object || object->getIDForName(name, id, type, LANGUAGE_SCRIPT))
        return nullptr;
    return getServiceInfo(id);
}

} // namespace QxCore
