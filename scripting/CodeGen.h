// Turns a syntax tree into operations. What the source text settles is settled here, once: where a
// name of the running function lies, which loops only count, which functions a block begins with.
#pragma once

#include "scripting/Node.h"
#include "scripting/Operations.h"
#include "scripting/Statements.h"

#include <memory>

namespace QxScript
{

class jsCodeGen : public QxCore::Root
{
public:
    // root may be the tree's own, or a function in it. Both other values go into its ScopeInfo.
    jsCodeGen(const ScopeNode& root, const QxCore::String& fileName, int firstLine);

    std::unique_ptr<jsOpFunction> gen(); // null when the tree is deeper than the stack

private:
    typedef std::unique_ptr<jsOpStatements> BlockPtr;

    // --- Statements. A null one does nothing.
    StatementPtr genStatement(const Node& node);
    StatementPtr genKeyword(const Node& node);
    BlockPtr genBlock(const ListNode& list);
    StatementPtr genFor(const BinaryNode& loop);
    StatementPtr genCounting(const TernaryNode& header, const Node& body);
    StatementPtr genSwitch(const BinaryNode& node);
    StatementPtr genTry(const TernaryNode& node);
    StatementPtr genWhile(const BinaryNode& loop);
    StatementPtr genWith(const BinaryNode& node);
    void genExport(const ListNode& list);
    void genImport(const ListNode& list);
    std::unique_ptr<jsOpFunction> genFunction(const ScopeNode& node);

    // --- Expressions. Only an empty node gives null.
    OpPtr genExpression(const Node& node);
    OpPtr genOperator(const Node& node);
    OpPtr genSymbol(const Node& node);
    OpPtr genAssign(const BinaryNode& node);
    OpPtr genDelete(const Node& operand);
    OpPtr genObject(const ListNode& list);
    OpList genList(const ListNode& list);

    // What the running function knows of a name.
    struct Local {
        bool isDeclared = false;
        bool isConstant = false;
        int slot = -1; // in its record; -1 where the name must be searched for
    };
    Local findLocal(int id) const;
    bool isInFunction() const { return !scope->isTopLevel(); }
    jsOpImportExport& getImportExport();

    const ScopeNode& root;
    const ScopeInfo* scope;                         // of the function that is being made
    jsOpStatements* block = nullptr;                // the innermost
    std::unique_ptr<jsOpImportExport> importExport; // made for the first declaration
    int dynamicDepth = 0; // `with` bodies and `catch` clauses of the function around this code
    bool isTooDeep = false;
};

} // namespace QxScript
