// A free name in an operation: found once, then remembered with the engine's epoch. Names that can
// mean something else next time (scopes of `with`, what eval adds) are looked for each time.
#pragma once

#include "scripting/Evaluation.h"
#include "scripting/Opcode.h"
#include "scripting/ScriptFunction.h"

namespace QxScript
{

class NameSite
{
public:
    explicit NameSite(int id) : id(id) {}

    // A name that nobody has is an error, unless it may be missing.
    Value read(jsRunner& runner, bool mayBeMissing = false) const
    {
        const Value* const place = find(runner);
        if (place && place->tag != Value::HOLE)
            return keep(*place);
        return depth == OWNNAME && isKnown(runner) ? Value::share(&runner.function)
                                                   : readSlowly(runner, mayBeMissing);
    }

    void store(jsRunner& runner, Value value) const // takes over value
    {
        settle(value, id);
        Value* const place = find(runner);
        if (place && isWritable())
            assign(*place, value);
        else
            storeSlowly(runner, value);
    }

    // The value's place, until the next operation; null when it must be read or stored with care.
    Value* find(jsRunner& runner) const
    {
        if (!isKnown(runner) && !search(runner))
            return nullptr;
        if (property)
            return &property->value;
        if (depth < 0)
            return depth == OWNSLOT ? &runner.slots[slot] : nullptr;
        const Workspace* record = runner.function.outer;
        for (int i = depth; i > 0; --i)
            record = record->getFunction()->outer;
        return record->slots ? &record->slots[slot] : nullptr;
    }
    void getCallee(jsRunner& runner, Callee& callee) const;
    bool isWritable() const { return !(property && property->flags & HARDWRITE); } // after find

    // Where it is, to change it; the global object when nobody has the name.
    void getRef(jsRunner& runner, PropRef& ref) const;

    const int id;

private:
    enum : int { OWNSLOT = -1, OWNNAME = -2 }; // instead of a depth

    bool isKnown(const jsRunner& runner) const { return epoch == runner.engine.getEpoch(); }
    bool search(jsRunner& runner) const;
    bool remember(jsRunner& runner, Property* where, int howDeep, int which) const;
    Value readSlowly(jsRunner& runner, bool mayBeMissing) const;
    void storeSlowly(jsRunner& runner, Value value) const;

    mutable uint64_t epoch = 0;
    mutable Property* property = nullptr; // of the global object
    mutable int depth = 0;                // of the outer record that has the name
    mutable int slot = 0;
};

} // namespace QxScript
