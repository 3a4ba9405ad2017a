// Where scripts and the runtime print to: the host's print callback, or its debug print callback.
#pragma once

#include "V4CInstanceObject.h"
#include "V4CString.h"

class V4CConsole : public V4CInstanceObject
{
public:
    virtual ~V4CConsole() = default;
    virtual void Print(const V4CString& text) = 0; // adds no end of line

protected:
    using V4CInstanceObject::V4CInstanceObject;
};

class V4CDefaultConsole : public V4CConsole
{
public:
    explicit V4CDefaultConsole(V4CTeruInstance* instance) : V4CConsole(instance) {}
    void Print(const V4CString& text) override;
};

class V4CDebugConsole : public V4CConsole
{
public:
    explicit V4CDebugConsole(V4CTeruInstance* instance) : V4CConsole(instance) {}
    void Print(const V4CString& text) override;
};
