/*
 * Holds one value with its kind bits and lets a read-only kind be written just once, by way of a
 * flag that the constructor sets and the first put clears.
 */
#include "Live/QxLiveProperty.h"

#include "Base/QxErrorCode.h"

namespace QxCore
{

LiveProperty::LiveProperty(LiveObject& owner, const String& name, int id, int flags)
    : owner(&owner), name(name), id(id), flags(flags)
{
    if (flags & 1)
        this->flags |= MEMBER_UNWRITTEN;
    if (!(flags & MEMBER_KIND))
        this->flags |= INFO_READWRITE;
}

// The flags go along, so a copy of a read-only property that has no value yet can still take one.
LiveProperty::LiveProperty(const LiveProperty& other)
    : Root(other), owner(other.owner), name(other.name), creationNumber(other.creationNumber),
      value(other.value), paramCount(other.paramCount), id(other.id), flags(other.flags)
{
}

bool LiveProperty::operator==(const LiveProperty& other) const { return value == other.value; }

bool LiveProperty::operator<(const LiveProperty& other) const
{
    return value.compare(other.value) < 0;
}

int LiveProperty::get(Variant& out) const
{
    out = value;
    return 0;
}

int LiveProperty::put(const Variant& newValue)
{
    // All kinds but INFO_READWRITE are odd.
    if (flags & 1 && !(flags & MEMBER_UNWRITTEN))
        return ERR_READONLY;
    flags &= ~MEMBER_UNWRITTEN;
    value = newValue;
    return 0;
}

int LiveProperty::call(const Array&, Variant& result)
{
    // The caller's old result must not pass for an answer.
    result.doErase();
    return ERR_NOTFUNCTION;
}

void LiveProperty::getName(String& out) const { out = name; }

} // namespace QxCore
