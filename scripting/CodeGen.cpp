#include "scripting/CodeGen.h"

#include "scripting/DataPool.h"
#include "scripting/WQContext.h"

#include <utility>

namespace QxScript
{

using namespace QxCore;

namespace
{

// The operator of a compound assignment, or OP_ASSIGN.
int operatorOf(int assignment)
{
    if (assignment >= OP_ASSIGNMUL && assignment <= OP_ASSIGNUSHR)
        return assignment - OP_ASSIGNMUL + OP_MUL;
    if (assignment >= OP_ASSIGNBITAND && assignment <= OP_ASSIGNBITXOR)
        return assignment - OP_ASSIGNBITAND + OP_BITAND;
    return OP_ASSIGN;
}

bool isName(const Node& node) { return node.kind == KIND_NAME && !node.toBinaryNode(); }

// The value of a "for (name = start; name < limit; name += step)" at each place, or NaN.
double countingStart(const Node& node)
{
    const BinaryNode* const first = node.toBinaryNode();
    const bool counts = first && first->id == OP_ASSIGN && isName(*first->left) &&
                        first->right->kind == KIND_NUMBER;
    return counts ? first->right->value.number() : NAN;
}

double countingStep(const Node& node, int name)
{
    if (const UnaryNode* const step = node.toUnaryNode()) {
        if (!isName(*step->operand) || step->operand->id != name)
            return NAN;
        return step->id == OP_PREINC || step->id == OP_POSTINC   ? 1
               : step->id == OP_PREDEC || step->id == OP_POSTDEC ? -1
                                                                 : NAN;
    }
    const BinaryNode* const step = node.toBinaryNode();
    if (!step || !isName(*step->left) || step->left->id != name || step->right->kind != KIND_NUMBER)
        return NAN;
    const double value = step->right->value.number();
    return step->id == OP_ASSIGNADD ? value : step->id == OP_ASSIGNSUB ? -value : NAN;
}

} // namespace

jsCodeGen::jsCodeGen(const ScopeNode& root, const String& fileName, int firstLine)
    : root(root), scope(root.info.get())
{
    root.info->fileName = fileName;
    root.info->firstLine = firstLine;
}

std::unique_ptr<jsOpFunction> jsCodeGen::gen()
{
    auto top = std::make_unique<jsOpFunction>(*root.info, root.endLine);
    top->setBody(genBlock(*root.body));
    top->importExport = std::move(importExport);
    return isTooDeep ? nullptr : std::move(top);
}

// The record holds the variables, then the constants, then the arguments. Around code that `with`
// or `catch` puts objects in front of it.
jsCodeGen::Local jsCodeGen::findLocal(int id) const
{
    Local local;
    const int code = static_cast<int>(scope->names.find(id));
    const int kind = code & NAME_KINDMASK;
    local.isDeclared = code;
    local.isConstant = kind == NAME_CONSTANT;
    if (code && isInFunction() && !dynamicDepth)
        local.slot = (code & NAME_INDEXMASK) + (kind == NAME_VARIABLE ? 0 : scope->variableCount) +
                     (kind == NAME_ARGUMENT ? scope->constantCount : 0);
    return local;
}

// --- Statements

jsCodeGen::BlockPtr jsCodeGen::genBlock(const ListNode& list)
{
    auto made = std::make_unique<jsOpStatements>();
    jsOpStatements* const outer = std::exchange(block, made.get());
    for (const Node* const item : list.items) {
        if (StatementPtr statement = genStatement(*item))
            made->append(std::move(statement));
    }
    block = outer;
    return made->isEmpty() ? nullptr : std::move(made);
}

StatementPtr jsCodeGen::genStatement(const Node& node)
{
    isTooDeep |= isStackUsed();
    if (isTooDeep || node.isEmpty())
        return nullptr;
    StatementPtr statement;
    if (const LabelNode* const labelled = node.toLabelNode()) {
        if ((statement = genStatement(*labelled->statement)))
            statement = makeLabelled(labelled->labels, std::move(statement));
    } else if (node.kind == KIND_SYMBOL) {
        // Breakpoints are for the statements of a block, so it has no line.
        const ListNode* const list = node.toListNode();
        if (list && (list->id == 0 || list->id == OP_COMMA))
            return genBlock(*list);
        statement = genKeyword(node);
    } else {
        statement = makeExpressionStatement(genExpression(node));
    }
    if (statement && node.line >= 0)
        statement->line = node.line;
    return statement;
}

StatementPtr jsCodeGen::genKeyword(const Node& node)
{
    const UnaryNode* const unary = node.toUnaryNode();
    const BinaryNode* const binary = node.toBinaryNode();
    const TernaryNode* const ternary = node.toTernaryNode();
    switch (node.id) {
    case KW_BREAK:
        return makeBreak(unary->operand->id);
    case KW_CONTINUE:
        return makeContinue(unary->operand->id);
    case KW_DEBUGGER:
        return makeDebugger();
    case KW_DO: {
        StatementPtr body = genStatement(*binary->left);
        return makeDo(std::move(body), genExpression(*binary->right));
    }
    case KW_EXPORT:
        genExport(*node.toListNode());
        return nullptr;
    case KW_IMPORT:
        genImport(*node.toListNode());
        return nullptr;
    case KW_FOR:
        return genFor(*binary);
    case KW_FUNCTION: {
        const ScopeNode& function = *node.toScopeNode();
        if (function.info->flags & SCOPE_EXPRESSION)
            break;
        block->addFunction(genFunction(function));
        return nullptr;
    }
    case KW_IF: {
        OpPtr condition = genExpression(*ternary->first);
        StatementPtr then = genStatement(*ternary->second);
        return makeIf(std::move(condition), std::move(then), genStatement(*ternary->third));
    }
    case KW_RETURN:
        return makeReturn(genExpression(*unary->operand));
    case KW_SWITCH:
        return genSwitch(*binary);
    case KW_THROW:
        return makeThrow(genExpression(*unary->operand));
    case KW_TRY:
        return genTry(*ternary);
    case KW_WHILE:
        return genWhile(*binary);
    case KW_WITH:
        return genWith(*binary);
    default:
        break;
    }
    return makeExpressionStatement(genExpression(node));
}

StatementPtr jsCodeGen::genWhile(const BinaryNode& loop)
{
    // The parser has left out those that never run.
    OpPtr condition = loop.left->hasValue() ? nullptr : genExpression(*loop.left);
    return makeWhile(std::move(condition), genStatement(*loop.right));
}

StatementPtr jsCodeGen::genFor(const BinaryNode& loop)
{
    if (const BinaryNode* const in = loop.left->toBinaryNode()) {
        OpPtr variable = genExpression(*in->left);
        OpPtr object = genExpression(*in->right);
        return makeForIn(std::move(variable), std::move(object), genStatement(*loop.right));
    }
    const TernaryNode& header = *loop.left->toTernaryNode();
    if (StatementPtr counting = genCounting(header, *loop.right))
        return counting;
    OpPtr first = genExpression(*header.first);
    OpPtr condition = genExpression(*header.second);
    OpPtr step = genExpression(*header.third);
    return makeFor(std::move(first), std::move(condition), std::move(step),
                   genStatement(*loop.right));
}

// Null for a loop that does more than count a variable up or down to a limit.
StatementPtr jsCodeGen::genCounting(const TernaryNode& header, const Node& body)
{
    const double start = countingStart(*header.first);
    const BinaryNode* const condition = header.second->toBinaryNode();
    if (std::isnan(start) || !condition || condition->id < OP_LESS ||
        condition->id > OP_GREATEREQUAL)
        return nullptr;
    const Node& variable = *header.first->toBinaryNode()->left;
    const double step = countingStep(*header.third, variable.id);
    if (std::isnan(step) || !isName(*condition->left) || condition->left->id != variable.id ||
        findLocal(variable.id).isConstant)
        return nullptr;
    OpPtr limit = genExpression(*condition->right);
    return makeSimpleFor(genSymbol(variable), start, step, std::move(limit), condition->id,
                         genStatement(body));
}

StatementPtr jsCodeGen::genSwitch(const BinaryNode& node)
{
    OpPtr value = genExpression(*node.left);
    std::vector<SwitchGroup> groups;
    for (const Node* const item : node.right->toListNode()->items) {
        const BinaryNode& clause = *item->toBinaryNode();
        SwitchGroup group;
        for (const Node* const label : clause.left->toListNode()->items)
            group.cases.push_back(label->kind == KIND_SYMBOL && label->id == KW_DEFAULT
                                      ? nullptr
                                      : genExpression(*label));
        group.statements = genBlock(*clause.right->toListNode());
        groups.push_back(std::move(group));
    }
    return makeSwitch(std::move(value), std::move(groups));
}

StatementPtr jsCodeGen::genTry(const TernaryNode& node)
{
    StatementPtr tried = genStatement(*node.first);
    std::vector<CatchClause> clauses;
    ++dynamicDepth;
    for (const Node* const item : node.second->toListNode()->items) {
        const TernaryNode& clause = *item->toTernaryNode();
        OpPtr condition = genExpression(*clause.second);
        clauses.push_back({clause.first->id, std::move(condition), genStatement(*clause.third)});
    }
    --dynamicDepth;
    return makeTry(std::move(tried), std::move(clauses), genStatement(*node.third));
}

StatementPtr jsCodeGen::genWith(const BinaryNode& node)
{
    ++dynamicDepth;
    StatementPtr body = genStatement(*node.right);
    --dynamicDepth;
    return body ? makeWith(genExpression(*node.left), std::move(body)) : nullptr;
}

jsOpImportExport& jsCodeGen::getImportExport()
{
    if (!importExport)
        importExport = std::make_unique<jsOpImportExport>();
    return *importExport;
}

void jsCodeGen::genExport(const ListNode& list)
{
    for (const Node* const item : list.items)
        getImportExport().addExport(item->id);
}

void jsCodeGen::genImport(const ListNode& list)
{
    for (const Node* const item : list.items)
        getImportExport().addImport(item->id, item->toUnaryNode()->operand->id);
}

std::unique_ptr<jsOpFunction> jsCodeGen::genFunction(const ScopeNode& node)
{
    const ScopeInfo* const outer = std::exchange(scope, node.info.get());
    const int outerDepth = std::exchange(dynamicDepth, 0);
    auto function = std::make_unique<jsOpFunction>(*node.info, node.endLine);
    if (node.line >= 0)
        function->line = node.line;
    function->setBody(genBlock(*node.body));
    scope = outer;
    dynamicDepth = outerDepth;
    return function;
}

// --- Expressions

OpPtr jsCodeGen::genExpression(const Node& node)
{
    if (node.isEmpty())
        return nullptr;
    isTooDeep |= isStackUsed();
    if (isTooDeep || node.isConstant())
        return makeConstant(node.value);
    switch (node.kind) {
    case KIND_NAME:
        return genSymbol(node);
    case KIND_REGEXP: {
        // The flags have no line feed, the pattern may have.
        const String text = node.value.toString();
        const int end = text.find('\n', text.length(), true);
        return makeRegExp(text.substr(0, end), text.substr(end + 1));
    }
    case KIND_ELEMENTS:
        return makeArray(genList(*node.toListNode()));
    case KIND_OBJECT:
        return genObject(*node.toListNode());
    default:
        return genOperator(node);
    }
}

OpPtr jsCodeGen::genOperator(const Node& node)
{
    if (const UnaryNode* const unary = node.toUnaryNode()) {
        switch (node.id) {
        case KW_NEW: {
            const BinaryNode& call = *unary->operand->toBinaryNode();
            OpList args = genList(*call.right->toListNode());
            return makeNew(genExpression(*call.left), std::move(args));
        }
        case OP_DELETE:
            return genDelete(*unary->operand);
        case OP_PREINC:
        case OP_PREDEC:
        case OP_POSTINC:
        case OP_POSTDEC:
            return makeIncDec(genExpression(*unary->operand),
                              node.id == OP_PREINC || node.id == OP_POSTINC ? 1 : -1,
                              node.id >= OP_POSTINC);
        default:
            return makeUnary(node.id, genExpression(*unary->operand));
        }
    }
    if (const TernaryNode* const ternary = node.toTernaryNode()) {
        OpPtr condition = genExpression(*ternary->first);
        OpPtr first = genExpression(*ternary->second);
        return makeTernary(std::move(condition), std::move(first), genExpression(*ternary->third));
    }
    if (const BinaryNode* const binary = node.toBinaryNode()) {
        if (node.id >= OP_ASSIGNMUL)
            return genAssign(*binary);
        OpPtr left = genExpression(*binary->left);
        return makeBinary(node.id, std::move(left), genExpression(*binary->right));
    }
    if (const ListNode* const list = node.toListNode())
        return makeComma(genList(*list));
    if (const ScopeNode* const function = node.toScopeNode()) {
        std::unique_ptr<jsOpFunction> made = genFunction(*function);
        block->addFunctionDecl(*made);
        return makeFunction(std::move(made));
    }
    return makeThis();
}

OpPtr jsCodeGen::genSymbol(const Node& node)
{
    const BinaryNode* const reached = node.toBinaryNode();
    if (!reached) {
        const Local local = findLocal(node.id);
        return local.isDeclared ? makeLocalVariable(local.slot, node.id, local.isConstant)
                                : makeVariable(node.id);
    }
    OpPtr object = genExpression(*reached->left);
    const ListNode* const list = reached->right->toListNode();
    if (!list)
        return makeProperty(std::move(object), reached->right->id);
    if (list->kind == KIND_ARGUMENTS)
        return makeCall(std::move(object), genList(*list));
    return makeIndex(std::move(object), genExpression(*list->items.front()));
}

OpPtr jsCodeGen::genAssign(const BinaryNode& node)
{
    const bool isDeclaration = node.kind == KIND_DECLARATION;
    OpPtr value = genExpression(*node.right);
    if (node.id == KW_CONST)
        return makeConstAssign(findLocal(node.left->id).slot, node.left->id, std::move(value),
                               isDeclaration);
    return makeAssign(genExpression(*node.left), operatorOf(node.id), std::move(value),
                      isDeclaration);
}

// The variables of a function stay, and what is no place can't be removed.
OpPtr jsCodeGen::genDelete(const Node& operand)
{
    if (!isName(operand) || !isInFunction() || !findLocal(operand.id).isDeclared) {
        OpPtr place = genExpression(operand);
        if (place->isReference())
            return makeUnary(OP_DELETE, std::move(place));
    }
    return makeConstant(false);
}

OpPtr jsCodeGen::genObject(const ListNode& list)
{
    std::vector<ObjectMember> members;
    for (const Node* const item : list.items) {
        const BinaryNode& property = *item->toBinaryNode();
        const Node& key = *property.left;
        const int id = key.hasValue() ? DataPool::get().add(key.value) : key.id;
        members.push_back({id, genExpression(*property.right)});
    }
    return makeObject(list.id, std::move(members));
}

OpList jsCodeGen::genList(const ListNode& list)
{
    OpList operations;
    operations.reserve(list.items.size());
    for (const Node* const item : list.items)
        operations.push_back(genExpression(*item));
    return operations;
}

} // namespace QxScript
