// What host and scripts see of each other's values.
#include "V4COutboundVariant.h"
#include "V4CTeruInstance.h"
#include "V4CWqExternalWrapper.h"

#include <algorithm>
#include <vector>

using namespace QxCore;

void V4CTeruInstance::SetQxCoreVariant(Variant& out, V4CRuntimeScriptVariant* value,
                                       V4CRuntimeScriptVariant* owner)
{
    if (!value)
        return;
    switch (value->GetType()) {
    case V4E_SCRIPT_NULL:
        return out.setNull();
    case V4E_SCRIPT_BOOL:
        return out.setBool(value->GetBool());
    case V4E_SCRIPT_NUMBER:
        return out.setDouble(value->GetDouble());
    case V4E_SCRIPT_STRING: {
        const int length = value->GetString(nullptr);
        std::vector<char> text(std::max(length, 0) + 1);
        if (length > 0)
            value->GetString(text.data());
        text.back() = 0;
        return out.setString(V4CString::fromHost(text.data()));
    }
    case V4E_SCRIPT_OBJECT:
        if (value->IsKeloObject())
            out = static_cast<V4COutboundVariant*>(value)->GetValue();
        else
            out.setLiveObject(
                InterfacePtr<LiveObject>::own(new V4CWqExternalWrapper(this, value, owner)).get(),
                0);
        return;
    default:
        return;
    }
}

V4CRuntimeScriptVariant* V4CTeruInstance::GetRuntimeVariant(const Variant& value)
{
    if (const auto* const wrapper = dynamic_cast<V4CWqExternalWrapper*>(value.getLiveObject()))
        return wrapper->GetUnderlyingObject();
    return new V4COutboundVariant(this, value);
}
