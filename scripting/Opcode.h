// The operations that compiled code consists of. There is no byte code: an operation runs its
// operands and answers their value.
#pragma once

#include "Base/QxRoot.h"
#include "scripting/Runner.h"

#include <memory>
#include <vector>

namespace QxScript
{

class jsOpcode;

// How another operation may read this one's value without running it.
struct Operand {
    enum Kind { ANY, SLOT, LITERAL, THIS, NAME, MEMBER };

    Kind kind = ANY;
    int slot = 0;  // of a SLOT; the id of a NAME or MEMBER
    Value literal; // the operation's, and good as long as it lives
    const jsOpcode* object = nullptr; // of a MEMBER
};

// What a call needs of the operation that names the function.
struct Callee {
    Owned function;
    Owned self{Value::hole()}; // a hole stands for the global object
    int liveMethod = 0;        // the id of self's own method, which needs no function object
    int symbol = 0;            // its name
};

class jsOpcode : public QxCore::Root
{
public:
    // The caller owns it. Undefined after a failure.
    virtual Value value(jsRunner& runner) const = 0;
    virtual bool test(jsRunner& runner) const; // its truth; false after a failure
    // For who doesn't want the value. NORMAL or FAILED.
    virtual int execute(jsRunner& runner) const
    {
        drop(value(runner));
        return runner.status;
    }
    // For who wants only a member of the value: a live object that no script has may come in live
    // instead.
    virtual Value valueOrLive(jsRunner& runner, WQVariant&) const { return value(runner); }

    virtual void getCallee(jsRunner& runner, Callee& callee) const;

    // Appends the source form, for messages.
    virtual void genName(QxCore::String&) const {}

    virtual Operand asOperand() const { return {}; }
    // Appends what a chain of "+" adds, from the left. False, and nothing, for all others.
    virtual bool getTerms(std::vector<const jsOpcode*>&) const { return false; }
    // Whether it names a place that can be assigned to; then getRef finds it, unless it fails.
    virtual bool isReference() const { return false; }
    virtual void store(jsRunner& runner, Value value) const;   // takes over value
    virtual bool getRef(jsRunner& runner, PropRef& ref) const; // false after a failure

    int run(jsRunner& runner, WQVariant& result) const; // a Completion
};

typedef std::unique_ptr<const jsOpcode> OpPtr;
typedef std::vector<OpPtr> OpList; // a null entry is a hole: it gives undefined

} // namespace QxScript
