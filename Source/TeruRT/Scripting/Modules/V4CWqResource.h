// The script class "Resource": something that the host has under a name, such as a model, a picture
// or a script.
#pragma once

#include "include/V4CRuntime.h"
#include "Scripting/Modules/V4CWqObject.h"

class V4CWqResource final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Resource";
    static V4CWqClass& Class();

    V4CWqResource();
    ~V4CWqResource() override;

    // The host's stream at its start, or null. It stays the Resource's.
    V4CRuntimeStream* GetStream() const;
    const QxCore::String& GetResourceName() const { return name; }

protected:
    int Construct(const QxCore::Array& args) override;

private:
    bool IsValid() const { return stream; }
    const char* Type() const;

    V4CRuntimeStream* stream = nullptr; // one reference
    QxCore::String name;
};
