// How the code generator makes the operations of expressions. They take over what they are given,
// and choose the form that suits their operands. An operation is null only where that is said.
#pragma once

#include "scripting/Opcode.h"

namespace QxScript
{

// --- Values
OpPtr makeConstant(const QxCore::Variant& value);
OpPtr makeArray(OpList elements);
struct ObjectMember {
    int id;
    OpPtr value;
};
OpPtr makeObject(int classID, std::vector<ObjectMember> members);
OpPtr makeRegExp(const QxCore::String& pattern, const QxCore::String& flags);
OpPtr makeThis();

// --- Names and members
OpPtr makeVariable(int id); // looked for in all scopes
// A name of the running function. Its slot is as Workspace counts them: variables, constants,
// arguments. Without one (-1) it is found by its name in the function's record.
OpPtr makeLocalVariable(int slot, int id, bool isConstant);
OpPtr makeProperty(OpPtr object, int id);
OpPtr makeIndex(OpPtr object, OpPtr index);

// --- Assignments. A target that is no reference reports an error when it runs.
// operation is that of a compound assignment (OP_ADD of "+="), or OP_ASSIGN. A declaration's value
// is undefined.
OpPtr makeAssign(OpPtr target, int operation, OpPtr value, bool isDeclaration);
OpPtr makeConstAssign(int slot, int id, OpPtr value, bool isDeclaration);
OpPtr makeIncDec(OpPtr target, int delta, bool isPostfix);

// --- Operators
OpPtr makeUnary(int operation, OpPtr operand);            // also delete and typeof
OpPtr makeBinary(int operation, OpPtr left, OpPtr right); // also "&&" and "||"
OpPtr makeTernary(OpPtr condition, OpPtr first, OpPtr second);
OpPtr makeComma(OpList items);

// --- Calls
OpPtr makeCall(OpPtr function, OpList args);
OpPtr makeNew(OpPtr function, OpList args);

} // namespace QxScript
