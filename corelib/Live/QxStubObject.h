// What this library sees of the script engine's objects. The engine's object class derives from it;
// Variants of TYPE_OBJECT hold it.
#pragma once

#include "Base/QxRoot.h"
#include "Values/QxHashTable.h"

namespace QxCore
{

class Array;
class Error;
class LiveObject;
class ScriptEngine;
class Variant;

class StubObject : public Root
{
public:
    static constexpr unsigned HELDCOUNT = 0x3FFFFFFF; // the rest of held is the engine's

    virtual void finalize() = 0;                   // the last reference is gone
    virtual LiveObject* getLiveObject() const = 0; // the one it is bound to, or null
    virtual void getClassName(String& name) const;
    virtual void setData(Root* data) = 0;
    virtual void setID(int id) = 0;
    virtual bool getDefaultValue(Variant& value, bool preferString) = 0;
    virtual ScriptEngine* getVarnelEngine() const = 0;
    virtual bool getArray(Array& out) const = 0;
    virtual int getObjectProperties(THashTable<Variant>& out, int mask, Error* error) const = 0;
    virtual int setObjectProperties(const THashTable<Variant>& in, Error* error) = 0;

    Root* data = nullptr;
    int id = 0;
    int refCount = 1;
    unsigned held = 0; // how many of the references are script properties
};

} // namespace QxCore
