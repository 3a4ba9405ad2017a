// One dynamic property of a live object: a name made at run time and its value.
#pragma once

#include "Base/QxRoot.h"
#include "Live/QxLiveTypes.h"
#include "Text/QxString.h"
#include "Values/QxVariant.h"

namespace QxCore
{

class Array;
class LiveObject;

class LiveProperty : public Root
{
public:
    LiveProperty(LiveObject& owner, const String& name, int id, int flags);
    LiveProperty(const LiveProperty& other);
    LiveProperty& operator=(const LiveProperty&) = delete;

    virtual bool operator==(const LiveProperty& other) const; // the values
    virtual bool operator<(const LiveProperty& other) const;
    virtual int get(Variant& value) const;
    // A read-only property takes its first value, then answers 46.
    virtual int put(const Variant& value);
    virtual int call(const Array& args, Variant& result);

    void getName(String& name) const;
    InfoType getKind() const { return static_cast<InfoType>(flags & MEMBER_KIND); }

    LiveObject* owner;
    String name;
    int creationNumber = 0; // enumeration lists in this order
    Variant value;
    int paramCount = 0; // of a method, for reflection
    int id;
    int flags; // MemberFlag
};

} // namespace QxCore
