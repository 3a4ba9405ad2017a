#include "scripting/Parser.h"

#include "Base/QxErrorCode.h"
#include "scripting/DataPool.h"
#include "scripting/WQContext.h"

#include <optional>
#include <ranges>
#include <utility>

namespace QxScript
{

using namespace QxCore;

namespace
{

constexpr int MOSTINDEXES = 1000; // one behind the other

// How strongly operators bind, by id. One is applied when its weight is above that which is asked
// for. Assignments group to the right, all others to the left.
constexpr signed char ASSIGNMENT = 3;
constexpr signed char WEIGHTS[] = {
    0,                                             // nothing
    12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12,    // operators of one operand
    11, 11, 11,                                    // * / %
    10, 10,                                        // + -
    9,  9,  9,                                     // << >> >>>
    8,  8,  8,  8,  8,  8,                         // < <= > >= in instanceof
    7,  7,  7,  7,                                 // == != === !==
    6,  6,  6,                                     // & | ^
    5,  5,                                         // && ||
    2,                                             // ?:
    1,                                             // ,
    3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  3, // assignments
};
static_assert(std::size(WEIGHTS) == OP_ASSIGNBITXOR + 1);
static_assert(WEIGHTS[OP_IN] == 8 && WEIGHTS[OP_CONDITIONAL] == 2 &&
              WEIGHTS[OP_ASSIGN] == ASSIGNMENT);

// The id that a token has before its operand, or 0.
int prefixOperator(const ScanInfo& token)
{
    if (token.kind != KIND_SYMBOL)
        return 0;
    switch (token.id) {
    case KW_TYPEOF:
        return OP_TYPEOF;
    case KW_DELETE:
        return OP_DELETE;
    case KW_VOID:
        return OP_VOID;
    case OP_ADD:
        return OP_PLUS;
    case OP_SUB:
        return OP_MINUS;
    case OP_PREINC:
    case OP_PREDEC:
    case OP_COMPLEMENT:
    case OP_NOT:
        return token.id;
    default:
        return 0;
    }
}

bool isStep(int id) { return id >= OP_PREINC && id <= OP_POSTDEC; }

bool isLvalue(const Node& node)
{
    if (node.kind != KIND_NAME)
        return false;
    const BinaryNode* const reached = node.toBinaryNode();
    return !reached || reached->right->kind != KIND_ARGUMENTS;
}

} // namespace

jsParser::jsParser(RealEngine& engine, const String& text, Error& error)
    : scanner(engine, text, error), root(std::make_unique<ScopeNode>(ScanInfo())), scope(root.get())
{
}

std::unique_ptr<ScopeNode> jsParser::parse()
{
    if (!next())
        return nullptr;
    ScopeInfo& info = *root->info;
    info.flags = scanner.getFlags() | SCOPE_TOPLEVEL;
    root->body = statementList();
    if (!atEnd())
        setError(isAt('}') ? ERR_TOOMANYBRACES : ERR_SYNTAX);
    if (!ok)
        return nullptr;
    root->endLine = token.line;
    info.source = scanner.getText();
    if (!scanner.getScriptName().isEmpty())
        info.nameID = DataPool::get().add(scanner.getScriptName());
    // Files that were written into the text lie behind every place noted before.
    for (ScopeInfo* const function : ownFunctions)
        function->source = info.source;
    return std::move(root);
}

// --- Tokens

bool jsParser::next(bool regExpAllowed)
{
    lineBroken = false;
    do {
        ok = scanner.next(token, regExpAllowed) && ok;
        lineBroken |= scanner.isAfterLineBreak();
    } while (token.is(TOKEN_COMMENT));
    if (token.is(TOKEN_END) || !ok) {
        token.id = 0;
        token.kind = KIND_NONE;
    }
    return !atEnd();
}

bool jsParser::take(int id)
{
    if (!token.is(id))
        return false;
    next();
    return true;
}

bool jsParser::checkSID(int id)
{
    if (take(id))
        return true;
    setError(ERR_EXPECTED, id);
    return false;
}

// A statement also ends at a line break and behind a block.
void jsParser::checkEOS()
{
    if (!hadSemicolon && !lineBroken && !hadBlock && !eos())
        setError(ERR_EXPECTED, characterSymbol(';'));
    hadBlock = false;
}

void jsParser::setError(int code, int symbolID, const ScanInfo* place)
{
    if (!ok)
        return;
    if (code == ERR_VARIABLEEXPECTED && token.kind == KIND_SYMBOL && isReservedWord(token.id)) {
        code = ERR_RESERVEDWORD;
        symbolID = token.id;
    }
    scanner.setError(code, symbolID, place);
    ok = false;
}

bool jsParser::isStackFree()
{
    if (isStackUsed())
        setError(ERR_STACKOVERRUN);
    return ok;
}

// --- Statements

ListNode* jsParser::statementList()
{
    ListNode* const list = makeList(0, KIND_SYMBOL);
    hadBlock = false;
    while (ok) {
        while (take(characterSymbol(';')))
            ;
        if (atEnd())
            break;
        Node* const node = statement();
        checkEOS();
        if (!node->isEmpty())
            list->items.push_back(node);
        if (isAt('}'))
            break;
    }
    return list;
}

void jsParser::openBlock()
{
    ++openBraces;
    checkSID('{');
}

void jsParser::closeBlock()
{
    if (atEnd())
        setError(ERR_NOCLOSINGBRACE);
    checkSID('}');
    --openBraces;
    hadBlock = true;
}

Node* jsParser::block()
{
    openBlock();
    ListNode* const list = statementList();
    closeBlock();
    return list->items.empty() ? makeEmpty() : list;
}

Node* jsParser::statement()
{
    if (!isStackFree())
        return makeEmpty();
    hadSemicolon = false;
    Frame frame(frames);
    while (token.kind == KIND_NAME && scanner.peekChar() == ':') {
        if (!frame.labels)
            frame.labels = make<LabelNode>(token);
        else if (frame.labels->has(token.id))
            setError(ERR_NOLABEL);
        frame.labels->labels.push_back(token.id);
        next();
        next();
    }
    if (atEnd()) {
        setError(openBraces ? ERR_NOCLOSINGBRACE : ERR_VALUEEXPECTED);
        return makeEmpty();
    }
    Node* const node = unlabelled(frame);
    if (isAt(';')) {
        hadSemicolon = true;
        while (take(characterSymbol(';')))
            ;
    }
    if (!frame.labels)
        return node;
    // A jump to its own end does nothing.
    const UnaryNode* const jump = node->toUnaryNode();
    if (jump && jump->id == KW_BREAK && frame.labels->has(jump->operand->id))
        return makeEmpty();
    frame.labels->statement = node;
    return frame.labels;
}

Node* jsParser::unlabelled(Frame& frame)
{
    Node* node;
    switch (token.kind == KIND_SYMBOL ? token.id : 0) {
    case characterSymbol('{'):
        return block();
    case characterSymbol(';'):
        return makeEmpty();
    case characterSymbol('}'):
        if (!openBraces)
            setError(ERR_TOOMANYBRACES);
        return makeEmpty();
    case KW_IF:
        return doIf();
    case KW_FOR:
        return doFor(frame);
    case KW_WHILE:
        return doWhile(frame);
    case KW_DO:
        return doDo(frame);
    case KW_SWITCH:
        return doCase(frame);
    case KW_VAR:
    case KW_CONST:
        return varDeclaration(false);
    case KW_FUNCTION:
        return functionDeclaration();
    case KW_RETURN:
        return doReturn();
    case KW_BREAK:
    case KW_CONTINUE:
        return doBreakContinue();
    case KW_THROW:
        return doThrow();
    case KW_TRY:
        return doTry();
    case KW_WITH:
        return doWith();
    case KW_IMPORT:
        return doImport();
    case KW_EXPORT:
        return doExport();
    case KW_DEBUGGER:
        node = make<Node>(token);
        next();
        return node;
    case KW_CATCH:
    case KW_FINALLY:
        setError(ERR_CATCHWITHOUTTRY);
        return makeEmpty();
    default:
        return expression(0);
    }
}

Node* jsParser::condition()
{
    checkSID('(');
    Node* const node = expression(0);
    checkSID(')');
    return node;
}

// A chain of "else if" is built in one go, however long it is.
Node* jsParser::doIf()
{
    Node* chain = nullptr;
    Node** place = &chain;
    for (;;) {
        TernaryNode* const node = make<TernaryNode>(token, nullptr, nullptr, makeEmpty());
        next();
        node->first = condition();
        node->second = statement();
        *place = node;
        place = &node->third;
        if (!take(KW_ELSE)) {
            hadBlock = true;
            break;
        }
        if (!token.is(KW_IF)) {
            *place = statement();
            break;
        }
    }
    const TernaryNode& first = *chain->toTernaryNode();
    if (!first.first->hasValue())
        return chain;
    return first.first->value.getBool() ? first.second : first.third;
}

Node* jsParser::doWhile(Frame& frame)
{
    frame.loop = KW_WHILE;
    BinaryNode* const loop = make<BinaryNode>(token, nullptr, nullptr);
    next();
    loop->left = condition();
    loop->right = statement();
    return loop->left->hasValue() && !loop->left->value.getBool() ? makeEmpty() : loop;
}

Node* jsParser::doDo(Frame& frame)
{
    frame.loop = KW_DO;
    BinaryNode* const loop = make<BinaryNode>(token, nullptr, nullptr);
    next();
    loop->left = statement();
    checkSID(KW_WHILE);
    loop->right = condition();
    // The body alone will do when it runs once and nothing in it jumps.
    const bool runsOnce = loop->right->hasValue() && !loop->right->value.getBool();
    return runsOnce && !frame.isTarget ? loop->left : loop;
}

Node* jsParser::doFor(Frame& frame)
{
    frame.loop = KW_FOR;
    BinaryNode* const loop = make<BinaryNode>(token, nullptr, nullptr);
    const ScanInfo start = token;
    next();
    checkSID('(');
    ++noIn;
    Node* const first = token.is(KW_VAR) ? varDeclaration(true)
                        : isAt(';')      ? makeEmpty()
                                         : expression(0);
    --noIn;
    if (token.is(KW_IN)) {
        if (first->kind != KIND_NAME)
            setError(ERR_SYNTAX);
        next();
        BinaryNode* const header = make<BinaryNode>(start, first, expression(0));
        header->id = OP_IN;
        loop->left = header;
        checkSID(')');
        loop->right = statement();
        return loop;
    }
    checkSID(';');
    Node* const condition = isAt(';') ? makeEmpty() : expression(0);
    checkSID(';');
    Node* const step = isAt(')') ? makeEmpty() : expression(0);
    checkSID(')');
    loop->left = make<TernaryNode>(start, first, condition, step);
    loop->right = statement();
    if (first->isEmpty() && condition->isEmpty() && step->isEmpty()) {
        if (loop->right->isEmpty())
            return makeEmpty();
        condition->setConstant(true);
        loop->id = KW_WHILE;
        loop->left = condition;
    }
    return loop;
}

Node* jsParser::doCase(Frame& frame)
{
    frame.loop = KW_CASE;
    ListNode* const clauses = makeList(0, KIND_SYMBOL);
    BinaryNode* const node = make<BinaryNode>(token, nullptr, clauses);
    next();
    node->left = condition();
    openBlock();
    bool hasDefault = false;
    while (more('}')) {
        ListNode* const labels = makeList(0, KIND_SYMBOL);
        ListNode* const statements = makeList(0, KIND_SYMBOL);
        BinaryNode* const clause = make<BinaryNode>(token, labels, statements);
        clause->id = KW_CASE;
        for (; ok && (token.is(KW_CASE) || token.is(KW_DEFAULT)); checkSID(':')) {
            if (take(KW_CASE)) {
                labels->items.push_back(expression(0));
                continue;
            }
            if (hasDefault)
                setError(ERR_TWODEFAULTS);
            hasDefault = true;
            labels->items.push_back(make<Node>(token));
            next();
        }
        if (labels->items.empty())
            setError(ERR_EXPECTED, KW_CASE);
        while (more('}') && !token.is(KW_CASE) && !token.is(KW_DEFAULT))
            if (Node* const statement = this->statement(); !statement->isEmpty())
                statements->items.push_back(statement);
        clauses->items.push_back(clause);
    }
    closeBlock();
    return node;
}

Node* jsParser::doTry()
{
    ListNode* const clauses = makeList(KW_CATCH, KIND_SYMBOL);
    TernaryNode* const node = make<TernaryNode>(token, nullptr, clauses, makeEmpty());
    next();
    node->first = block();
    bool isCaught = false; // whatever it is
    while (token.is(KW_CATCH)) {
        if (isCaught)
            setError(ERR_CATCHAFTERCATCH);
        TernaryNode* const clause = make<TernaryNode>(token, nullptr, makeEmpty(), nullptr);
        next();
        checkSID('(');
        if (token.kind != KIND_NAME)
            setError(ERR_VARIABLEEXPECTED);
        clause->first = make<Node>(token);
        next();
        isCaught = !take(KW_IF);
        if (!isCaught)
            clause->second = expression(0);
        checkSID(')');
        clause->third = block();
        clauses->items.push_back(clause);
    }
    if (take(KW_FINALLY))
        node->third = block();
    else if (clauses->items.empty())
        setError(ERR_TRYWITHOUTCATCH);
    return node;
}

Node* jsParser::doBreakContinue()
{
    const bool isBreak = token.is(KW_BREAK);
    ScanInfo place = token;
    UnaryNode* const jump = make<UnaryNode>(token, makeEmpty());
    next();
    int label = 0;
    if (!eos() && !lineBroken) {
        if (token.kind != KIND_NAME)
            setError(ERR_EXPECTED, characterSymbol(';'));
        label = token.id;
        place = token;
        jump->operand = make<Node>(token);
        jump->operand->kind = KIND_LABEL;
        next();
    }
    Frame* target = frames;
    while (target && (label     ? !target->labels || !target->labels->has(label)
                      : isBreak ? !target->loop
                                : !target->loop || target->loop == KW_CASE))
        target = target->outer;
    if (!target)
        setError(label ? ERR_NOLABEL : ERR_NOTINLOOP, SYM_EMPTY, &place);
    else if (!isBreak && (!target->loop || target->loop == KW_CASE))
        setError(ERR_NOTINLOOP, SYM_EMPTY, &place);
    else
        target->isTarget = true;
    return jump;
}

Node* jsParser::doReturn()
{
    if (scope == root.get())
        setError(ERR_BADRETURN);
    UnaryNode* const node = make<UnaryNode>(token, makeEmpty());
    next();
    if (!eos() && !lineBroken)
        node->operand = expression(0);
    return node;
}

Node* jsParser::doThrow()
{
    UnaryNode* const node = make<UnaryNode>(token, nullptr);
    next();
    node->operand = expression(0);
    return node;
}

Node* jsParser::doWith()
{
    BinaryNode* const node = make<BinaryNode>(token, nullptr, nullptr);
    next();
    node->left = condition();
    node->right = statement();
    return node;
}

// Names of engines, each with a member: a name or "*".
Node* jsParser::doImport()
{
    ListNode* const list = makeList(KW_IMPORT, KIND_SYMBOL);
    do {
        next();
        UnaryNode* const item = make<UnaryNode>(token, nullptr);
        if (token.kind != KIND_NAME || !next() || token.kind != KIND_MEMBER)
            setError(ERR_SYNTAX);
        item->operand = make<Node>(token);
        list->items.push_back(item);
        next();
    } while (token.is(OP_COMMA));
    return list;
}

Node* jsParser::doExport()
{
    ListNode* const list = makeList(KW_EXPORT, KIND_SYMBOL);
    do {
        next();
        if (token.kind != KIND_NAME && !token.is(OP_MUL))
            setError(ERR_SYNTAX);
        list->items.push_back(make<Node>(token));
        next();
    } while (token.is(OP_COMMA));
    return list;
}

// --- Declarations

Node* jsParser::varDeclaration(bool inFor)
{
    const int keyword = token.id;
    ListNode* const list = makeList(OP_COMMA, KIND_SYMBOL);
    do {
        next();
        if (token.kind != KIND_NAME) {
            setError(ERR_VARIABLEEXPECTED);
            break;
        }
        declare(keyword);
        Node* const name = make<Node>(token);
        next();
        if (token.is(OP_ASSIGN)) {
            BinaryNode* const value = make<BinaryNode>(token, name, nullptr);
            value->id = keyword == KW_CONST ? KW_CONST : OP_ASSIGN;
            value->kind = KIND_DECLARATION;
            next();
            value->right = expression(1);
            list->items.push_back(value);
        } else if (inFor) {
            list->items.push_back(name);
        }
    } while (token.is(OP_COMMA));
    return list->items.empty() ? makeEmpty() : list->items.size() == 1 ? list->items.front() : list;
}

// Gives the name its place in the function's record.
void jsParser::declare(int keyword)
{
    ScopeInfo& info = *scope->info;
    const bool isConst = keyword == KW_CONST;
    const int kind = info.names.find(token.id) & NAME_KINDMASK;
    if (isConst && (token.id == SYM_ARGUMENTS || kind == NAME_ARGUMENT || kind == NAME_CONSTANT))
        setError(ERR_REDECLARED, token.id);
    else if (isConst)
        info.names.set(token.id, NAME_CONSTANT + info.constantCount++);
    else if (kind != NAME_ARGUMENT && kind != NAME_VARIABLE)
        info.names.set(token.id, NAME_VARIABLE + info.variableCount++);
}

// Inside a function it has a place in the record, like a variable.
Node* jsParser::functionDeclaration()
{
    ScopeNode* const function = doFunction();
    ScopeInfo& info = *scope->info;
    const int name = function->info->nameID;
    if (name && !info.isTopLevel() && !info.names.hasKey(name))
        info.names.set(name, NAME_VARIABLE + info.variableCount++);
    return function;
}

// Labels, loops and the first clause of a `for` don't reach into a function.
ScopeNode* jsParser::doFunction()
{
    ScopeNode* const outer = scope;
    Frame* const outerFrames = std::exchange(frames, nullptr);
    const int outerNoIn = std::exchange(noIn, 0);

    ScopeNode* const function = scope = make<ScopeNode>(token);
    ScopeInfo& info = *function->info;
    info.flags = scanner.getFlags();
    info.source = scanner.getText();
    info.sourceStart = token.offset;
    const int textNumber = scanner.getTextNumber();
    if (!textNumber)
        ownFunctions.push_back(&info);
    next();
    if (token.kind == KIND_NAME) {
        info.nameID = token.id;
        next();
    }
    checkSID('(');
    if (!isAt(')')) {
        do {
            if (token.kind != KIND_NAME)
                setError(ERR_VARIABLEEXPECTED);
            info.names.set(token.id, NAME_ARGUMENT + info.argumentCount++);
            next();
        } while (take(OP_COMMA));
    }
    checkSID(')');

    openBlock();
    function->body = statementList();
    function->endLine = token.line;
    if (isAt('}') && scanner.getTextNumber() == textNumber) {
        info.source = scanner.getText();
        info.sourceLength = token.offset + 1 - info.sourceStart;
    }
    closeBlock();

    scope = outer;
    frames = outerFrames;
    noIn = outerNoIn;
    return function;
}

// --- Expressions

int jsParser::binaryOperator() const
{
    if (token.is(KW_IN))
        return noIn ? 0 : OP_IN;
    if (token.is(KW_INSTANCEOF))
        return OP_INSTANCEOF;
    if (isAt('?'))
        return OP_CONDITIONAL;
    // AND, OR and XOR come as names.
    const bool isOperator = token.kind == KIND_SYMBOL || token.kind == KIND_NAME;
    return isOperator && token.id >= OP_MUL && token.id <= OP_ASSIGNBITXOR ? token.id : 0;
}

// pending is an operator whose right side comes next, or null. Operators of one weight are joined
// by the loop, so that their number has no limit.
Node* jsParser::expression(int minWeight, BinaryNode* pending)
{
    // Gives the pending operator its right side.
    const auto complete = [&pending](Node* right) {
        if (!pending)
            return right;
        pending->right = right;
        return std::exchange(pending, nullptr)->foldConstants();
    };
    for (Node* left = operand(); ok;) {
        const int id = binaryOperator();
        const int weight = WEIGHTS[id];
        if (weight <= minWeight)
            return complete(left);
        if (id == OP_COMMA)
            return commaList(complete(left));

        if (id == OP_CONDITIONAL) {
            TernaryNode* const node = make<TernaryNode>(token, complete(left), nullptr, nullptr);
            node->id = OP_CONDITIONAL;
            next();
            node->second = expression(WEIGHTS[OP_CONDITIONAL]);
            checkSID(':');
            node->third = expression(WEIGHTS[OP_CONDITIONAL]);
            left = node->foldConstants();
            continue;
        }

        BinaryNode* const node = make<BinaryNode>(token, left, nullptr);
        node->id = id;
        node->kind = KIND_SYMBOL;
        if (weight == ASSIGNMENT) {
            if (!isLvalue(*left))
                setError(ERR_CANNOTASSIGN, left->id);
            next();
            node->right = expression(1);
            left = complete(node);
        } else if (pending && WEIGHTS[pending->id] < weight) {
            next();
            left = complete(expression(WEIGHTS[pending->id], node));
        } else {
            node->left = complete(left);
            pending = node;
            next();
            left = operand();
        }
    }
    return makeEmpty();
}

// Values that nobody sees are left out.
Node* jsParser::commaList(Node* item)
{
    ListNode* const list = makeList(OP_COMMA, KIND_SYMBOL);
    while (take(OP_COMMA)) {
        if (!item->hasValue())
            list->items.push_back(item);
        item = expression(1);
    }
    if (list->items.empty())
        return item;
    list->items.push_back(item);
    return list;
}

// With the operators before and behind it.
Node* jsParser::operand()
{
    std::vector<UnaryNode*> prefixes;
    const UnaryNode* step = nullptr; // the outermost ++ or --
    std::optional<ScanInfo> stepPlace;
    while (const int id = prefixOperator(token)) {
        UnaryNode* const prefix = make<UnaryNode>(token, nullptr);
        prefix->id = id;
        if (isStep(id) && !step) {
            step = prefix;
            stepPlace = token;
        }
        prefixes.push_back(prefix);
        next();
    }
    Node* node = suffix(memberExpression(), true);
    for (UnaryNode* const prefix : prefixes | std::views::reverse) {
        prefix->operand = node;
        node = prefix->foldConstants();
    }
    if (token.is(OP_PREINC) || token.is(OP_PREDEC)) {
        if (step)
            setError(ERR_SYNTAX);
        UnaryNode* const postfix = make<UnaryNode>(token, node);
        postfix->id += OP_POSTINC - OP_PREINC;
        node = postfix;
        step = postfix;
        stepPlace = token;
        next();
    }
    if (step && !isLvalue(*step->operand))
        setError(ERR_CANNOTASSIGN, step->operand->id, &*stepPlace);
    return node;
}

Node* jsParser::memberExpression()
{
    if (!isStackFree())
        return makeEmpty();
    Node* node;
    if (token.is(KW_FUNCTION)) {
        ScopeNode* const function = doFunction();
        function->info->flags |= SCOPE_EXPRESSION;
        node = function;
    } else if (token.is(KW_NEW)) {
        UnaryNode* const made = make<UnaryNode>(token, nullptr);
        next();
        BinaryNode* const call = reach(memberExpression());
        call->right = isAt('(') ? arguments() : makeList(0, KIND_ARGUMENTS);
        made->operand = call;
        node = made;
    } else {
        node = primaryExpression();
    }
    return suffix(node, false);
}

// A member, an element or a call of the base; the caller adds which.
BinaryNode* jsParser::reach(Node* base)
{
    BinaryNode* const node = make<BinaryNode>(token, base, nullptr);
    node->value.doErase();
    node->id = 0;
    node->kind = KIND_NAME;
    return node;
}

// The old way to write accessors isn't part of the language.
void jsParser::refuseAccessor()
{
    if (token.kind == KIND_NAME && (token.id == SYM_GETTER || token.id == SYM_SETTER))
        setError(ERR_NOTSUPPORTED, token.id);
}

Node* jsParser::suffix(Node* base, bool callsAllowed)
{
    refuseAccessor();
    for (int indexes = 0; ok;) {
        if (callsAllowed && isAt('(')) {
            BinaryNode* const call = reach(base);
            call->right = arguments();
            base = call;
            indexes = 0;
        } else if (isAt('[')) {
            if (++indexes > MOSTINDEXES)
                setError(ERR_STACKOVERRUN);
            if (base->kind == KIND_NUMBER)
                setError(ERR_NOTOBJECT, DataPool::get().add(base->value));
            BinaryNode* const element = reach(base);
            element->right = index();
            base = element;
        } else if (token.kind == KIND_MEMBER) {
            if (token.id == OP_MUL)
                setError(ERR_SYNTAX);
            BinaryNode* const member = reach(base);
            member->right = make<Node>(token);
            base = member;
            next();
            refuseAccessor();
            indexes = 0;
        } else {
            break;
        }
    }
    return base;
}

// a["b"] is a.b.
Node* jsParser::index()
{
    ListNode* const list = makeList(0, KIND_ELEMENTS);
    next();
    Node* const item = expression(0);
    checkSID(']');
    if (item->isConstant()) {
        item->id = DataPool::get().add(item->value);
        item->kind = KIND_MEMBER;
        item->value.doErase();
        return item;
    }
    list->items.push_back(item);
    return list;
}

ListNode* jsParser::arguments()
{
    ListNode* const list = makeList(0, KIND_ARGUMENTS);
    const Nested nested(*this);
    next();
    while (more(')')) {
        list->items.push_back(expression(1));
        if (!isAt(')'))
            checkSID(OP_COMMA);
    }
    checkSID(')');
    return list;
}

Node* jsParser::primaryExpression()
{
    if (token.is(OP_DIV)) {
        scanner.backup(token.offset);
        next(true);
    }
    Node* node;
    switch (token.kind == KIND_SYMBOL ? token.id : 0) {
    case characterSymbol('('): {
        const Nested nested(*this);
        next();
        node = expression(0);
        checkSID(')');
        return node;
    }
    case characterSymbol('['):
        return arrayLiteral();
    case characterSymbol('{'):
        return objectLiteral();
    case KW_THIS:
    case KW_NULL:
    case KW_TRUE:
    case KW_FALSE:
        break;
    default:
        if (token.kind == KIND_SYMBOL || token.kind == KIND_MEMBER || atEnd())
            setError(isReservedWord(token.id) ? ERR_RESERVEDWORD : ERR_VALUEEXPECTED, token.id);
    }
    node = make<Node>(token);
    next();
    return node;
}

Node* jsParser::arrayLiteral()
{
    ListNode* const list = makeList(0, KIND_ELEMENTS);
    const Nested nested(*this);
    next();
    while (more(']')) {
        if (take(OP_COMMA)) {
            list->items.push_back(makeEmpty());
            continue;
        }
        list->items.push_back(expression(1));
        if (!isAt(']'))
            checkSID(OP_COMMA);
    }
    checkSID(']');
    return list;
}

Node* jsParser::objectLiteral()
{
    ListNode* const list = makeList(CLASS_OBJECT, KIND_OBJECT);
    const Nested nested(*this);
    next();
    while (more('}')) {
        if (token.kind != KIND_NAME && token.kind != KIND_NUMBER && token.kind != KIND_STRING)
            setError(ERR_VARIABLEEXPECTED);
        const bool isAccessor =
            token.kind == KIND_NAME && token.id >= SYM_GET && token.id <= SYM_SETTER;
        BinaryNode* const property = make<BinaryNode>(token, make<Node>(token), nullptr);
        for (const auto& [word, operation] : OPERATORWORDS)
            if (token.kind == KIND_NAME && token.id == operation)
                property->left->id = word;
        property->value.doErase();
        property->id = 0;
        property->kind = KIND_SYMBOL;
        next();
        if (isAccessor)
            accessor();
        checkSID(':');
        property->right = expression(1);
        list->items.push_back(property);
        if (!isAt('}'))
            checkSID(OP_COMMA);
    }
    checkSID('}');
    return list;
}

// `get name: function ...` is understood, but there is no such thing.
void jsParser::accessor()
{
    const int name = token.id;
    if (token.kind != KIND_NAME)
        setError(ERR_EXPECTED, KW_FUNCTION);
    next();
    checkSID(':');
    if (token.is(KW_FUNCTION))
        doFunction();
    else
        setError(ERR_EXPECTED, KW_FUNCTION);
    setError(ERR_NOTSUPPORTED, name);
}

} // namespace QxScript
