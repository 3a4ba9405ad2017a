#include "scripting/WQVariant.h"

#include "Live/QxLiveObject.h"
#include "scripting/Object.h"

using namespace QxCore;

namespace QxScript
{

WQVariant::WQVariant(Object& object) { setStubObject(&object); }

WQVariant::WQVariant(Object* object) { setStubObject(object); }

WQVariant& WQVariant::setObject(Object& object) { return setObject(&object); }

WQVariant& WQVariant::setObject(Object* object)
{
    if (!object || object != getStubObject())
        setStubObject(object);
    return *this;
}

Object* WQVariant::getObject() const { return static_cast<Object*>(getStubObject()); }

void WQVariant::doClearObjectPtr()
{
    const ObjectRef object(getObject());
    if (LiveObject* const live = object->getLiveObject())
        setLiveObject(live, 0);
    else
        Variant::setObject(object->id, object->getClassName(), nullptr);
}

} // namespace QxScript
