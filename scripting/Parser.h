// Reads one text and builds its syntax tree. Statements are parsed by recursive descent,
// expressions by the weights of their operators, which differ from those of other JavaScript
// engines: "&&" and
// "||" bind alike, so do "&", "|" and "^", and "?:" groups to the left.
//
// Constants are folded and statements that can't run are left out while the tree grows. After the
// first error every rule returns at once.
#pragma once

#include "Base/QxErrorCode.h"
#include "scripting/Node.h"
#include "scripting/Scanner.h"

#include <memory>

namespace QxScript
{

class jsParser : public QxCore::Root
{
public:
    jsParser(RealEngine& engine, const QxCore::String& text, QxCore::Error& error);

    // The tree, or null: after an error, and without one when the text has nothing to run.
    std::unique_ptr<ScopeNode> parse();

private:
    // The statements around the present token, as far as the function's beginning.
    struct Frame {
        Frame(Frame*& innermost) : outer(innermost), innermost(innermost) { innermost = this; }
        Frame(const Frame&) = delete;
        ~Frame() { innermost = outer; }

        int loop = 0;          // KW_FOR, KW_DO, KW_WHILE, or KW_CASE in a switch
        bool isTarget = false; // something jumps out of it, or to its next round
        LabelNode* labels = nullptr;
        Frame* const outer;
        Frame*& innermost;
    };

    // Parentheses, literals and argument lists around the present token.
    struct Nested {
        explicit Nested(jsParser& parser) : parser(parser)
        {
            if (++parser.nesting > DEEPESTNESTING)
                parser.setError(QxCore::ERR_STACKOVERRUN);
        }
        Nested(const Nested&) = delete;
        ~Nested() { --parser.nesting; }
        jsParser& parser;
    };
    static constexpr int DEEPESTNESTING = 100;

    template<class Type, class... Arguments> Type* make(Arguments&&... arguments)
    {
        return root->make<Type>(std::forward<Arguments>(arguments)...);
    }
    Node* makeEmpty() { return make<EmptyNode>(token); }
    ListNode* makeList(int id, TokenKind kind) { return make<ListNode>(token, id, kind); }

    // --- Tokens
    bool next(bool regExpAllowed = false);
    bool isAt(char symbol) const { return token.is(characterSymbol(symbol)); }
    bool atEnd() const { return token.kind == KIND_NONE; }
    bool eos() const { return isAt(';') || isAt('}') || atEnd(); }
    bool more(char closing) const { return ok && !atEnd() && !isAt(closing); }
    bool take(int id); // passes over the token if it is that one
    bool checkSID(int id);
    bool checkSID(char symbol) { return checkSID(characterSymbol(symbol)); }
    void checkEOS();
    void setError(int code, int symbolID = SYM_EMPTY, const ScanInfo* place = nullptr);
    bool isStackFree(); // else there is an error

    // --- Statements
    ListNode* statementList(); // up to a "}" or the end
    void openBlock();
    void closeBlock();
    Node* block();
    Node* statement();
    Node* unlabelled(Frame& frame);
    Node* condition(); // with its parentheses
    Node* doBreakContinue();
    Node* doCase(Frame& frame);
    Node* doDo(Frame& frame);
    Node* doExport();
    Node* doFor(Frame& frame);
    ScopeNode* doFunction();
    Node* functionDeclaration();
    Node* doIf();
    Node* doImport();
    Node* doReturn();
    Node* doTry();
    Node* doThrow();
    Node* varDeclaration(bool inFor);
    void declare(int keyword);
    Node* doWhile(Frame& frame);
    Node* doWith();

    // --- Expressions
    Node* expression(int minWeight, BinaryNode* pending = nullptr);
    Node* commaList(Node* first);
    Node* operand();
    int binaryOperator() const; // the token's id between two operands, or 0
    Node* memberExpression();
    Node* primaryExpression();
    Node* suffix(Node* base, bool callsAllowed);
    BinaryNode* reach(Node* base);
    ListNode* arguments();
    Node* arrayLiteral();
    Node* objectLiteral();
    Node* index();
    void refuseAccessor();
    void accessor();

    jsScanner scanner;
    std::unique_ptr<ScopeNode> root;
    ScopeNode* scope; // of the function that is being parsed
    Frame* frames = nullptr;
    std::vector<ScopeInfo*> ownFunctions; // those whose text stands in the script itself
    ScanInfo token;
    int openBraces = 0;
    int nesting = 0;
    int noIn = 0; // "in" is no operator
    bool ok = true;

    // How the last statement ended, and what stands before the present token.
    bool hadSemicolon = true;
    bool hadBlock = false;
    bool lineBroken = true;
};

} // namespace QxScript
