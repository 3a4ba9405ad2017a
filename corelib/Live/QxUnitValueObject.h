// The script class "UnitValue": unit values with properties, conversions, arithmetic and
// comparison. One instance, the class object, is its factory; through it scripts reach the thread's
// base unit.
#pragma once

#include "Live/QxLiveObject.h"
#include "Live/QxLivePropertyManager.h"

namespace QxCore
{

class UnitValue;

class UnitValueObject : public LiveObject
{
public:
    explicit UnitValueObject(const UnitValue* initial); // null: an empty unit value

    void* getAs(int id) override;
    const void* getAs(int id) const override;
    int clone(LiveObject** out, bool deep) const override;
    int initialize(const Array& args, Error* error) override;
    bool operator==(const LiveObject& other) const override;
    using LiveObject::call;
    using LiveObject::get;
    using LiveObject::put;
    int get(int id, Variant& result, Error* error) const override;
    int put(int id, const Variant& value, Error* error) override;
    int call(int id, const Array& args, Variant& result, Error* error) override;
    void toString(String& text) const override;

protected:
    UnitValue* getUnits() const; // null when the object holds none

    LivePropertyManager properties;
    bool isFactory = false;
};

} // namespace QxCore
