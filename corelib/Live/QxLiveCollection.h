// A live object that scripts can also index: it has a length and elements from 0 on. They are
// served by the object's indexable component or by its listeners.
#pragma once

#include "Live/QxLiveObject.h"

namespace QxCore
{

class LiveCollection : public LiveObject
{
public:
    // lengthID is the id of the property "length"; 0 takes a reserved one.
    LiveCollection(const char* className, int lengthID, bool readOnly);

    void* getAs(int id) override;
    const void* getAs(int id) const override;
    const String& getClassName() const override;
    int getIDForName(const String& name, int& id, InfoType& type, int mask) const override;
    int getNameForID(int id, String& name, int mask) const override;
    int enumerate(SimpleArray& ids, int mask) const override;
    InfoType getType(int id) const override;
    using LiveObject::get;
    using LiveObject::put;
    int get(int id, Variant& result, Error* error) const override;
    int put(int id, const Variant& value, Error* error) override;

    virtual int getLength(unsigned& length) const;
    virtual int putLength(unsigned length);
    virtual int getByIndex(unsigned index, Variant& result, Error* error) const;
    virtual int putByIndex(unsigned index, const Variant& value, Error* error);

protected:
    const int lengthID;
    const bool readOnly;
};

} // namespace QxCore
