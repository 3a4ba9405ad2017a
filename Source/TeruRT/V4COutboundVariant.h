// A value of a script in the host's hands: a copy that reaches back into the script engine. The
// host may hold it for longer than the instance lives; then it keeps plain values, and its objects
// are undefined.
#pragma once

#include "include/V4CRuntime.h"
#include "V4CInstanceObject.h"
#include "Values/QxVariant.h"

#include <string>

class V4COutboundVariant final : public V4CRuntimeScriptVariant, public V4CInstanceObject
{
public:
    V4COutboundVariant(V4CTeruInstance* instance, const QxCore::Variant& value);

    int AddRef() override;
    int Release() override;
    int GetType() override;
    bool GetBool() override;
    double GetDouble() override;
    int GetString(char* buffer) override;
    int Get(const char* name, V4CRuntimeScriptVariant** result) override;
    int Put(const char* name, V4CRuntimeScriptVariant* newValue) override;
    int Invoke(V4CRuntimeScriptVariant* thisObject, unsigned long argc,
               V4CRuntimeScriptVariant** argv, V4CRuntimeScriptVariant** result) override;
    bool IsKeloObject() override { return true; }

    const QxCore::Variant& GetValue() const { return value; }

private:
    ~V4COutboundVariant() override = default;

    V4CTeruInstance* GetOwner() const; // null when the instance or a reset has ended the value
    QxCore::Variant GetPlain() const;  // an object's text, or undefined

    // Answers 0 with what was asked for, or a code.
    template<class Ask> int Fetch(V4CRuntimeScriptVariant** result, Ask ask);

    int references = 1;
    QxCore::Variant value;
    // The text that the host has made room for: a script may give another one each time.
    std::string text;
    bool isMeasured = false;
};
