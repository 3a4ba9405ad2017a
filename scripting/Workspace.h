// The activation record of a call as an object: its variables, constants and arguments by name, and
// the scopes that `with` and `catch` push. Most calls never need one; it is made when a function is
// created inside the call, or when `arguments`, `eval`, `with` or the debugger ask for it. When it
// outlives the call, it takes the values over.
//
// The global object is one too, without slots.
#pragma once

#include "scripting/Object.h"

#include <vector>

namespace QxScript
{

class jsFunction;
class jsRunner;

class Workspace : public Object
{
public:
    explicit Workspace(RealEngine& engine); // the global object's form
    explicit Workspace(jsRunner& runner);
    ~Workspace() override;

    void pushScope(Object& object);
    void popScope();
    bool hasScopes() const { return !scopes.empty(); }

    // Fills in the object that has the name: a pushed scope, this record, an outer one, or the
    // global object, which also stands for a name that nobody has. Then the answer is false.
    bool searchForProperty(int id, PropRef& ref);
    // The same without the outer ones; a missing variable is made.
    bool searchForLocalProperty(int id, PropRef& ref);

    // The place of a compiled name, or null. A constant without a value yet is a hole.
    Value* findSlot(int id, bool* isConstant = nullptr);
    // The first time it keeps value, which it takes over; afterwards it reports an error.
    void setConst(int id, int slot, Value value);

    Value* argument(int index) { return &slots[firstArgument + index]; } // below argumentCount
    void disasArgs(QxCore::String& text) const;                          // appends them in brackets
    jsFunction* getFunction() const { return function; }
    const std::vector<ObjectRef>& getScopes() const { return scopes; } // the newest last

    Property* findProperty(int id, bool includeDeleted) override;
    void addEnumProperties(Object& self, QxCore::SimpleArray& ids, unsigned request) override;
    Value getRefValue(int slot) override;
    void setRefValue(int slot, Value value) override;
    void erase() override;
    void markGC(void (*mark)(Object&)) const override;

    void takeOver(); // copies the slots of the ending call into memory of its own

    Value* slots = nullptr; // variables, constants, arguments; on the engine's stack or its own
    int slotCount = 0;
    int firstArgument = 0;
    int argumentCount = 0; // how many the caller passed

private:
    void freeSlots();

    jsFunction* function = nullptr; // one reference
    std::vector<ObjectRef> scopes;
    bool ownsSlots = false;
};

} // namespace QxScript
