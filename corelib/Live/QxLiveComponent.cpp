#include "Live/QxLiveComponent.h"

#include "Base/QxErrorCode.h"
#include "Live/QxLiveObject.h"
#include "Live/QxLivePropertyManager.h"
#include "Values/QxVariant.h"

namespace QxCore
{

void LiveComponent::reset() {}

int LiveComponent::getIDForName(const LiveObject&, const String& name, int& id, InfoType& type,
                                int mask) const
{
    if (propertyManager)
        return propertyManager->getIDForName(name, id, type, mask);
    id = 0;
    type = INFO_UNKNOWN;
    return ERR_UNDEFINED;
}

int LiveComponent::getNameForID(const LiveObject&, int id, String& name, int mask) const
{
    if (propertyManager)
        return propertyManager->getNameForID(id, name, mask);
    name.erase();
    return ERR_UNDEFINED;
}

InfoType LiveComponent::getType(const LiveObject&, int id) const
{
    return propertyManager ? propertyManager->getType(id) : INFO_UNKNOWN;
}

bool LiveComponent::hasOperators() const
{
    return propertyManager && propertyManager->hasOperators();
}

int LiveComponent::enumerate(const LiveObject&, SimpleArray& ids, int mask) const
{
    return propertyManager ? propertyManager->enumerate(ids, mask) : 0;
}

ServiceInfo* LiveComponent::getServiceInfo(const LiveObject&, int id, int mask) const
{
    return propertyManager ? propertyManager->getServiceInfo(id, mask) : nullptr;
}

int LiveComponent::get(const LiveObject& self, int id, Variant& result, Error* error) const
{
    result.doErase();
    return self.setError(ERR_UNDEFINED, id, error, false);
}

int LiveComponent::put(LiveObject& self, int id, const Variant&, Error* error)
{
    return self.setError(ERR_UNDEFINED, id, error, false);
}

int LiveComponent::call(LiveObject& self, int id, const Array&, Variant& result, Error* error)
{
    result.doErase();
    return self.setError(ERR_UNDEFINED, id, error, false);
}

bool LiveComponent::isGeneric(int) const { return false; }

bool LiveComponent::isIndexable() const { return false; }

int LiveComponent::getLength(const LiveObject&, unsigned& length) const
{
    length = 0;
    return ERR_UNDEFINED;
}

int LiveComponent::putLength(LiveObject&, unsigned) { return ERR_UNDEFINED; }

int LiveComponent::getByIndex(const LiveObject& self, unsigned index, Variant& result,
                              Error* error) const
{
    result.doErase();
    return self.setError(ERR_OUTOFRANGE, index, error, false);
}

int LiveComponent::putByIndex(LiveObject& self, unsigned index, const Variant&, Error* error)
{
    return self.setError(ERR_OUTOFRANGE, index, error, false);
}

} // namespace QxCore
