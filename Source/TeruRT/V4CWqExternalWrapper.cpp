/*
 * Passes a script's reads, writes and calls on a host object to that object's Get, Put and Invoke.
 * A script first asks getIDForName for an ID, and get and put turn that ID back into the name the
 * host needs. The three that reach the host work alike: they hold a reference on the wrapper, run
 * their body inside guarded, give ERR_INVALIDOBJECT once the instance is gone or the wrapper is
 * retired, and pause the instance around the host's code.
 */
#include "V4CWqExternalWrapper.h"

#include "Base/QxErrorCode.h"
#include "Base/QxGuarded.h"
#include "V4COutboundVariant.h"
#include "V4CTeruInstance.h"
#include "Values/QxArray.h"

#include <string>
#include <vector>

using namespace QxCore;

namespace
{

// A reference on a host's value that ends with this.
class HostValue
{
public:
    HostValue() = default;
    explicit HostValue(V4CRuntimeScriptVariant* value) : value(value) {}
    // The source must end up null: call keeps these in a vector, which moves them as it grows, and
    // a copied pointer would be released twice.
    HostValue(HostValue&& other) noexcept : value(std::exchange(other.value, nullptr)) {}
    ~HostValue()
    {
        if (value)
            value->Release();
    }

    V4CRuntimeScriptVariant* value = nullptr;
};

V4CRuntimeScriptVariant* Share(V4CRuntimeScriptVariant* value)
{
    if (value)
        value->AddRef();
    return value;
}

} // namespace

V4CWqExternalWrapper::V4CWqExternalWrapper(V4CTeruInstance* instance,
                                           V4CRuntimeScriptVariant* object,
                                           V4CRuntimeScriptVariant* owner)
    : LiveObject(mClassName, true), V4CInstanceObject(instance), object(Share(object)),
      owner(Share(owner))
{
    // The base class looks names up in the same table that getIDForName fills, so a name keeps its
    // first ID.
    propertyManager = &names;
}

V4CWqExternalWrapper::~V4CWqExternalWrapper()
{
    // object must not be null; only the owner may be.
    object->Release();
    if (owner)
        owner->Release();
}

V4CRuntimeScriptVariant* V4CWqExternalWrapper::GetUnderlyingObject() const { return Share(object); }

V4CRuntimeScriptVariant* V4CWqExternalWrapper::GetOwner() const { return Share(owner); }

void V4CWqExternalWrapper::SetOwner(V4CRuntimeScriptVariant* newOwner)
{
    // Released at the end of the scope, when owner already holds the new value with its own
    // reference. Setting the same owner again therefore can't drop it to zero in between.
    const HostValue previous(owner);
    owner = Share(newOwner);
}

int V4CWqExternalWrapper::getIDForName(const String& name, int& id, InfoType& type, int mask) const
{
    // Zero means found. An unknown name is registered and reported as found too, so a property
    // that the host lacks shows up only in get or put.
    if (!LiveObject::getIDForName(name, id, type, mask))
        return 0;
    id = nextID++;
    type = INFO_READWRITE;
    names.registerProperty(name, id, LANGUAGE_SCRIPT | INFO_READWRITE, "any");
    return 0;
}

int V4CWqExternalWrapper::get(int id, Variant& result, Error* error) const
{
    // The host's code may drop the last other reference to this wrapper, which setError below
    // still needs.
    const InterfacePtr<const V4CWqExternalWrapper> hold(this);
    const int code = guarded([&]() -> int {
        String name;
        if (const int unknown = getNameForID(id, name, LANGUAGE_SCRIPT))
            return unknown;
        V4CTeruInstance* const instance = GetInstance();
        if (!instance || IsRetired())
            return ERR_INVALIDOBJECT;
        HostValue answer;
        const V4CTeruInstance::Pause pause(*instance);
        const std::string bytes = V4CString(name).forHost();
        if (object->Get(bytes.c_str(), &answer.value) || !answer.value)
            return ERR_NOTIMPLEMENTED;
        // Erased only once the host has answered, so a failed read leaves result as it was.
        result.doErase();
        instance->SetQxCoreVariant(result, answer.value, object);
        return 0;
    });
    return setError(code, id, error, false);
}

int V4CWqExternalWrapper::put(int id, const Variant& value, Error* error)
{
    const InterfacePtr<V4CWqExternalWrapper> hold(this);
    const int code = guarded([&]() -> int {
        String name;
        if (const int unknown = getNameForID(id, name, LANGUAGE_SCRIPT))
            return unknown;
        V4CTeruInstance* const instance = GetInstance();
        if (!instance || IsRetired())
            return ERR_INVALIDOBJECT;
        const HostValue given(new V4COutboundVariant(instance, value));
        const V4CTeruInstance::Pause pause(*instance);
        const std::string bytes = V4CString(name).forHost();
        return object->Put(bytes.c_str(), given.value) ? ERR_NOTIMPLEMENTED : 0;
    });
    return setError(code, id, error, false);
}

int V4CWqExternalWrapper::call(int id, const Array& args, Variant& result, Error* error)
{
    // Only a call of the object itself goes to the host.
    if (id != ID_FUNCTION)
        return LiveObject::call(id, args, result, error);
    const InterfacePtr<V4CWqExternalWrapper> hold(this);
    const int code = guarded([&]() -> int {
        V4CTeruInstance* const instance = GetInstance();
        if (!owner || !instance || IsRetired())
            return ERR_INVALIDOBJECT;
        // given owns the references and values is the plain array for Invoke. Growth of given
        // moves the holders, not the variants, so the pointers stay good.
        std::vector<HostValue> given;
        std::vector<V4CRuntimeScriptVariant*> values;
        for (unsigned i = 0; i < args.length(); ++i)
            values.push_back(given.emplace_back(instance->GetRuntimeVariant(args[i])).value);
        const HostValue self(Share(owner)); // the call may set another one
        HostValue answer;
        const V4CTeruInstance::Pause pause(*instance);
        if (object->Invoke(self.value, values.size(), values.data(), &answer.value))
            return ERR_NOTIMPLEMENTED;
        result.doErase();
        instance->SetQxCoreVariant(result, answer.value, nullptr);
        return 0;
    });
    return setError(code, id, error, false);
}
