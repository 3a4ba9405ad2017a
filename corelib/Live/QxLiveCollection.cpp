#include "Live/QxLiveCollection.h"

#include "Base/QxGuarded.h"
#include "Live/QxLiveComponent.h"
#include "Live/QxLiveMessage.h"
#include "Values/QxSimpleArray.h"

namespace QxCore
{
namespace
{

// One id serves all collections: every array that becomes a live object is one, and ids run out.
int defaultLengthID()
{
    static const int id = LiveBase::getNextID();
    return id;
}

} // namespace

LiveCollection::LiveCollection(const char* className, int lengthID, bool readOnly)
    : LiveObject(className, !readOnly), lengthID(lengthID ? lengthID : defaultLengthID()),
      readOnly(readOnly)
{
}

void* LiveCollection::getAs(int id) { return id == AS_COLLECTION ? this : LiveObject::getAs(id); }

const void* LiveCollection::getAs(int id) const
{
    return id == AS_COLLECTION ? this : LiveObject::getAs(id);
}

const String& LiveCollection::getClassName() const
{
    if (className.isEmpty())
        guarded([this] { return className = "Collection", 0; });
    return className;
}

int LiveCollection::getIDForName(const String& name, int& id, InfoType& type, int mask) const
{
    if (isUsable() && !(mask & SELECT_IGNORECASE ? name.ucmp("length") : name.cmp("length"))) {
        id = lengthID;
        type = getType(id);
        return 0;
    }
    return LiveObject::getIDForName(name, id, type, LANGUAGE_SCRIPT);
}

int LiveCollection::getNameForID(int id, String& name, int mask) const
{
    if (isUsable() && id == lengthID) {
        name = mask == SELECT_IGNORECASE ? "Length" : "length";
        return 0;
    }
    return LiveObject::getNameForID(id, name, LANGUAGE_SCRIPT);
}

InfoType LiveCollection::getType(int id) const
{
    if (isUsable() && id == lengthID)
        return readOnly ? INFO_READONLY : INFO_READWRITE;
    return LiveObject::getType(id);
}

int LiveCollection::enumerate(SimpleArray& ids, int mask) const
{
    const int code = LiveObject::enumerate(ids, mask);
    if (!code && mask & (readOnly ? SELECT_READONLY : SELECT_READWRITE))
        ids.append(lengthID);
    return code;
}

int LiveCollection::get(int id, Variant& result, Error* error) const
{
    if (!isUsable() || id != lengthID)
        return LiveObject::get(id, result, error);
    unsigned length;
    const int code = getLength(length);
    result.setInteger(length);
    return setError(code, id, error, false);
}

int LiveCollection::put(int id, const Variant& value, Error* error)
{
    if (!isUsable() || id != lengthID)
        return LiveObject::put(id, value, error);
    return setError(putLength(value.getInteger()), id, error, false);
}

int LiveCollection::getLength(unsigned& length) const
{
    length = 0;
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    return guarded([&] {
        if (const LiveComponent* const component = lookupIndexableComponent()) {
            Locked hold(component->lock);
            return component->getLength(*this, length);
        }
        LiveMessage message(*this, MSG_GETLENGTH, 0, nullptr);
        if (!broadcast(message))
            return 0;
        if (!message.result)
            length = message.data.getInteger();
        return message.result;
    });
}

int LiveCollection::putLength(unsigned length)
{
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    if (readOnly)
        return ERR_READONLY;
    return guarded([&] {
        if (LiveComponent* const component = lookupIndexableComponent()) {
            Locked hold(component->lock);
            return component->putLength(*this, length);
        }
        LiveMessage message(*this, MSG_PUTLENGTH, length, nullptr);
        return broadcast(message) ? message.result : 0;
    });
}

int LiveCollection::getByIndex(unsigned index, Variant& result, Error* error) const
{
    result.doErase();
    const int code = guarded([&] {
        if (!isUsable())
            return static_cast<int>(ERR_INVALIDOBJECT);
        if (const LiveComponent* const component = lookupIndexableComponent()) {
            Locked hold(component->lock);
            return component->getByIndex(*this, index, result, nullptr);
        }
        LiveMessage message(*this, MSG_GETBYINDEX, index, nullptr);
        if (!broadcast(message))
            return static_cast<int>(ERR_OUTOFRANGE);
        if (!message.result)
            result = message.data;
        return message.result;
    });
    return setError(code, index, error, true);
}

int LiveCollection::putByIndex(unsigned index, const Variant& value, Error* error)
{
    const int code = guarded([&] {
        if (!isUsable())
            return static_cast<int>(ERR_INVALIDOBJECT);
        if (readOnly)
            return static_cast<int>(ERR_READONLY);
        if (LiveComponent* const component = lookupIndexableComponent()) {
            Locked hold(component->lock);
            return component->putByIndex(*this, index, value, nullptr);
        }
        LiveMessage message(*this, MSG_PUTBYINDEX, index, value, nullptr);
        return broadcast(message) ? message.result : static_cast<int>(ERR_OUTOFRANGE);
    });
    return setError(code, index, error, true);
}

} // namespace QxCore
