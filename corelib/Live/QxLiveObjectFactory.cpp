// The registry of classes, and the making and copying of live objects.
#include "Base/QxGuarded.h"
#include "Base/QxInitTerm.h"
#include "Live/QxLiveObject.h"
#include "Live/QxLiveObjectData.h"
#include "Values/QxArray.h"
#include "Values/QxHashTable.h"
#include "Values/QxSparseArray.h"

#include <memory>

namespace QxCore
{
namespace
{

struct FactoryInfo : Root {
    FactoryInfo(LiveObject& prototype, int mask) : factory(&prototype), mask(mask) {}

    InterfacePtr<LiveObject> factory;
    int mask;
};

// Made by the first class. A record is owned by the table of names.
THashTable<FactoryInfo>* classes;
TSparseArray<FactoryInfo>* ids;

// Takes a record out of both tables and answers it.
FactoryInfo* removeRecord(const String& className)
{
    FactoryInfo* const info = classes ? classes->remove(className, false) : nullptr;
    if (info && ids)
        ids->removeData(reinterpret_cast<intptr_t>(info));
    return info;
}

LiveObject* getPrototype(const FactoryInfo* info, int mask)
{
    return info && info->mask & mask ? info->factory.get() : nullptr;
}

int createFrom(LiveObject* prototype, LiveObject** out)
{
    if (!prototype)
        return ERR_NOCONSTRUCTOR;
    const InterfacePtr<LiveObject> hold(prototype);
    Locked holdLock(prototype->lock);
    LiveObject* made = nullptr;
    const int code = guarded([&] { return prototype->clone(&made, true); });
    if (!code || code == ERR_OUTOFMEMORY || code == ERR_EXCEPTION)
        *out = made;
    return code;
}

} // namespace

int LiveObject::addFactory(LiveObject& prototype, int mask)
{
    Locked hold(LOCK_FACTORIES);
    return guarded([&] {
        if (!classes)
            classes = new THashTable<FactoryInfo>;
        if (!ids)
            ids = new TSparseArray<FactoryInfo>;
        auto info = std::make_unique<FactoryInfo>(prototype, mask);
        const std::unique_ptr<FactoryInfo> previous(removeRecord(prototype.getClassName()));
        classes->set(prototype.getClassName(), info.get(), false);
        FactoryInfo* const record = info.release();
        if (const int id = prototype.getObjectID())
            ids->set(id, record);
        return 0;
    });
}

void LiveObject::removeFactory(const String& className)
{
    Locked hold(LOCK_FACTORIES);
    const std::unique_ptr<FactoryInfo> removed(removeRecord(className));
    if (classes && !classes->count()) {
        delete classes;
        classes = nullptr;
    }
}

LiveObject* LiveObject::getFactory(const String& className, int mask)
{
    Locked hold(LOCK_FACTORIES);
    return getPrototype(classes ? classes->find(className, false) : nullptr, mask);
}

LiveObject* LiveObject::getFactory(int objectID, int mask)
{
    Locked hold(LOCK_FACTORIES);
    return getPrototype(ids ? ids->find(objectID) : nullptr, mask);
}

int LiveObject::create(LiveObject** out, const String& className, int mask)
{
    return createFrom(getFactory(className, mask), out);
}

int LiveObject::create(LiveObject** out, int objectID, int mask)
{
    return createFrom(getFactory(objectID, mask), out);
}

int LiveObject::createLocal(LiveObject** out, const String& className, int mask)
{
    return create(out, className, mask);
}

int LiveObject::clone(LiveObject** out, bool deep) const
{
    *out = nullptr;
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    return guarded([&] {
        Variant made;
        const int code = const_cast<LiveObject*>(this)->call(ID_CONSTRUCTOR, made);
        if (code && code != ERR_UNDEFINED && code != ERR_NOTFUNCTION)
            return code;
        LiveObject* copy = code ? nullptr : made.getLiveObject();
        if (copy)
            copy->addRef();
        else
            copy = new LiveObject(getClassName(), true);
        cloneContent(*copy, deep);
        *out = copy;
        return 0;
    });
}

int LiveObject::cloneContent(LiveObject& target, bool deep) const
{
    if (&target == this)
        return 0;
    if (!data || !target.data)
        return ERR_INVALIDOBJECT;
    return guarded([&] {
        target.className = className;
        target.flags = flags;
        if (data->value)
            *static_cast<Variant*>(target.getAs(AS_VALUE)) = *data->value;
        for (LiveComponent* component : target.data->components.Forwards())
            target.removeComponent(*component);
        for (LiveComponent* component : data->components.Forwards())
            target.addComponent(*component);
        if (deep) {
            target.deleteDynamicProperties(true);
            target.data->created = data->created;
            for (const LiveProperty* property : data->properties.all()) {
                auto copy = std::make_unique<LiveProperty>(*property);
                copy->owner = &target;
                target.data->properties.add(std::move(copy));
            }
        }
        return 0;
    });
}

} // namespace QxCore

void QxLiveObjectSetup(bool start)
{
    using namespace QxCore;
    if (start)
        return;
    if (classes)
        classes->forEach(classes->destroy, 0);
    delete classes;
    delete ids;
    classes = nullptr;
    ids = nullptr;
}
