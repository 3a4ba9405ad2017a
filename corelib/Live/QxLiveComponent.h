// A provider of further properties and methods that is attached to live objects. Every operation
// receives the object that it serves, so one component can serve many. The defaults answer from
// the component's property table and know no values.
#pragma once

#include "Live/QxLiveBase.h"

namespace QxCore
{

class Array;
class LiveObject;
class ServiceInfo;
class SimpleArray;
class Variant;

class LiveComponent : public LiveBase
{
public:
    virtual void reset();

    // A component that answers INFO_HIDDEN hides the name or id from the components below it.
    virtual int getIDForName(const LiveObject& self, const String& name, int& id, InfoType& type,
                             int mask) const;
    virtual int getNameForID(const LiveObject& self, int id, String& name, int mask) const;
    virtual InfoType getType(const LiveObject& self, int id) const;
    virtual bool hasOperators() const;
    virtual int enumerate(const LiveObject& self, SimpleArray& ids, int mask) const;
    virtual ServiceInfo* getServiceInfo(const LiveObject& self, int id, int mask) const;

    virtual int get(const LiveObject& self, int id, Variant& result, Error* error) const;
    virtual int put(LiveObject& self, int id, const Variant& value, Error* error);
    virtual int call(LiveObject& self, int id, const Array& args, Variant& result, Error* error);
    // Whether the method works with objects of any class.
    virtual bool isGeneric(int id) const;

    virtual bool isIndexable() const;
    virtual int getLength(const LiveObject& self, unsigned& length) const;
    virtual int putLength(LiveObject& self, unsigned length);
    virtual int getByIndex(const LiveObject& self, unsigned index, Variant& result,
                           Error* error) const;
    virtual int putByIndex(LiveObject& self, unsigned index, const Variant& value, Error* error);
};

} // namespace QxCore
