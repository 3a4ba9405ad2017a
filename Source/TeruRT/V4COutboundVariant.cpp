#include "V4COutboundVariant.h"

#include "Text/QxString.h"
#include "V4CTeruInstance.h"

#include <cstring>

using QxCore::Variant;

namespace
{

constexpr int FAILED = 0x10000;

} // namespace

V4COutboundVariant::V4COutboundVariant(V4CTeruInstance* instance, const Variant& value)
    : V4CInstanceObject(instance), value(value)
{
}

int V4COutboundVariant::AddRef() { return ++references; }

int V4COutboundVariant::Release()
{
    const int left = --references;
    if (!left)
        delete this;
    return left;
}

int V4COutboundVariant::GetType()
{
    if (value.tag() <= QxCore::TYPE_STRING)
        return value.tag();
    return GetInstance() ? V4E_SCRIPT_OBJECT : V4E_SCRIPT_UNDEFINED;
}

bool V4COutboundVariant::GetBool() { return value.getBool(); }

V4CTeruInstance* V4COutboundVariant::GetOwner() const
{
    const bool hasEnded = value.getStubObject() && !value.getVarnelEngine();
    return hasEnded ? nullptr : GetInstance();
}

Variant V4COutboundVariant::GetPlain() const
{
    if (value.tag() <= QxCore::TYPE_STRING)
        return value;
    Variant plain(value);
    V4CTeruInstance* const instance = GetOwner();
    return instance && instance->ExternConvert(plain) ? plain : Variant();
}

double V4COutboundVariant::GetDouble() { return GetPlain().doGetDouble(); }

int V4COutboundVariant::GetString(char* buffer)
{
    if (!buffer || !text) {
        const Variant plain = GetPlain();
        try {
            const char* const bytes = plain.toString().encode(nullptr);
            text.emplace(bytes, QxCore::String::getEncodedLength());
        } catch (const std::bad_alloc&) {
            text.emplace();
        }
    }
    if (buffer)
        std::memcpy(buffer, text->c_str(), text->size() + 1);
    return static_cast<int>(text->size());
}

int V4COutboundVariant::Get(const char* name, V4CRuntimeScriptVariant** result)
{
    V4CTeruInstance* const instance = GetOwner();
    Variant answer;
    if (!instance || !instance->ExternGet(value, name, answer))
        return FAILED;
    if (result)
        *result = instance->GetRuntimeVariant(answer);
    return 0;
}

int V4COutboundVariant::Put(const char* name, V4CRuntimeScriptVariant* newValue)
{
    V4CTeruInstance* const instance = GetOwner();
    return instance && instance->ExternPut(value, name, newValue) ? 0 : FAILED;
}

int V4COutboundVariant::Invoke(V4CRuntimeScriptVariant* thisObject, unsigned long argc,
                               V4CRuntimeScriptVariant** argv, V4CRuntimeScriptVariant** result)
{
    V4CTeruInstance* const instance = GetOwner();
    Variant answer;
    if (!instance || !instance->ExternCall(thisObject, value, argc, argv, answer))
        return FAILED;
    if (result)
        *result = instance->GetRuntimeVariant(answer);
    return 0;
}
