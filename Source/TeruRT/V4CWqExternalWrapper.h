// An object of the host as scripts see it. It has every property that a script asks for; the host
// answers for them.
#pragma once

#include "include/V4CRuntime.h"
#include "Live/QxLiveObject.h"
#include "Live/QxLivePropertyManager.h"
#include "V4CInstanceObject.h"

class V4CWqExternalWrapper final : public QxCore::LiveObject, public V4CInstanceObject
{
public:
    static constexpr char mClassName[] = "__External_Object_Wrapper__";

    // The owner is the object that the host object was read from, or null. Both get a reference.
    V4CWqExternalWrapper(V4CTeruInstance* instance, V4CRuntimeScriptVariant* object,
                         V4CRuntimeScriptVariant* owner);
    ~V4CWqExternalWrapper() override;

    V4CRuntimeScriptVariant* GetUnderlyingObject() const; // these add a reference for the caller
    V4CRuntimeScriptVariant* GetOwner() const;
    void SetOwner(V4CRuntimeScriptVariant* newOwner);

    using LiveObject::call;
    using LiveObject::get;
    using LiveObject::put;
    int getIDForName(const QxCore::String& name, int& id, QxCore::InfoType& type,
                     int mask) const override;
    int get(int id, QxCore::Variant& result, QxCore::Error* error) const override;
    int put(int id, const QxCore::Variant& value, QxCore::Error* error) override;
    int call(int id, const QxCore::Array& args, QxCore::Variant& result,
             QxCore::Error* error) override;

private:
    mutable QxCore::LivePropertyManager names; // that scripts have used
    mutable int nextID = 0;
    V4CRuntimeScriptVariant* const object;
    V4CRuntimeScriptVariant* owner;
};
