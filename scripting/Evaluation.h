// What several operations do alike: comparing, naming types, taking values as objects, storing.
#pragma once

#include "scripting/Opcode.h"

namespace QxScript
{

bool jsHelpEqual(Value a, Value b);  // as "==" does
bool jsHelpSame(Value a, Value b);   // as "===" does
int jsHelpCompare(Value a, Value b); // negative, 0, positive, or QxCore::NOT_COMPARABLE
Value jsHelpTypeof(Value value);

// Primitives are wrapped in a new object of their class. The caller owns the answer; null after an
// error.
Object* jsHelpGetAsObject(jsRunner& runner, Value value);
ObjectRef jsHelpGetAsObject(jsRunner& runner, const jsOpcode& operation); // its value

// A read-only property is left alone. Takes over value.
void jsHelpStore(jsRunner& runner, const PropRef& ref, Value value);
void jsHelpStore(jsRunner& runner, Object& object, int id, Value value);

// Storing an object ends its autostore link and names a nameless function.
void settle(Object& object, int id);
inline bool isUnsettled(Value value)
{
    return value.tag == Value::OBJECT && value.asObject()->unsettled;
}
inline void settle(Value value, int id)
{
    if (isUnsettled(value))
        settle(*value.asObject(), id);
}

QxCore::String jsHelpGetErrorText(Value value); // of a thrown one

// Any binary operator from OP_MUL to OP_BITXOR, with conversions and the operators of objects.
Value binary(jsRunner& runner, int operation, Value left, Value right);

} // namespace QxScript
