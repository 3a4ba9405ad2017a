#include "V4COutboundVariant.h"

#include "Base/QxGuarded.h"
#include "Text/QxString.h"
#include "V4CTeruInstance.h"

#include <cstring>
#include <limits>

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
    return GetOwner() ? V4E_SCRIPT_OBJECT : V4E_SCRIPT_UNDEFINED;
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

double V4COutboundVariant::GetDouble()
{
    double number = std::numeric_limits<double>::quiet_NaN();
    QxCore::guarded([&] {
        number = GetPlain().doGetDouble();
        return 0;
    });
    return number;
}

int V4COutboundVariant::GetString(char* buffer)
{
    if (!buffer || !isMeasured) {
        text.clear();
        QxCore::guarded([&] {
            text = V4CString(GetPlain().toString()).forHost();
            return 0;
        });
    }
    if (buffer)
        std::memcpy(buffer, text.c_str(), text.size() + 1);
    else
        isMeasured = true;
    return static_cast<int>(text.size());
}

template<class Ask> int V4COutboundVariant::Fetch(V4CRuntimeScriptVariant** result, Ask ask)
{
    return QxCore::guarded([&] {
        V4CTeruInstance* const instance = GetOwner();
        Variant answer;
        if (!instance || !ask(*instance, answer))
            return FAILED;
        if (result)
            *result = instance->GetRuntimeVariant(answer);
        return 0;
    });
}

int V4COutboundVariant::Get(const char* name, V4CRuntimeScriptVariant** result)
{
    return Fetch(result, [&](V4CTeruInstance& instance, Variant& answer) {
        return instance.ExternGet(value, name, answer);
    });
}

int V4COutboundVariant::Put(const char* name, V4CRuntimeScriptVariant* newValue)
{
    V4CTeruInstance* const instance = GetOwner();
    return instance && instance->ExternPut(value, name, newValue) ? 0 : FAILED;
}

int V4COutboundVariant::Invoke(V4CRuntimeScriptVariant* thisObject, unsigned long argc,
                               V4CRuntimeScriptVariant** argv, V4CRuntimeScriptVariant** result)
{
    return Fetch(result, [&](V4CTeruInstance& instance, Variant& answer) {
        return instance.ExternCall(thisObject, value, argc, argv, answer);
    });
}
