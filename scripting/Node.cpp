#include "scripting/Node.h"

#include "scripting/DataPool.h"

#include <algorithm>
#include <cmath>

namespace QxScript
{

using namespace QxCore;

Node::Node(const ScanInfo& token)
    : value(token.value), id(token.id), line(token.line), column(token.column),
      length(token.length), kind(token.kind)
{
    if (kind == KIND_SYMBOL && (id == KW_NULL || id == KW_TRUE || id == KW_FALSE))
        DataPool::get().getValue(id, value);
}

EmptyNode::EmptyNode(const ScanInfo& token) : Node(token)
{
    value.doErase();
    id = 0;
    kind = KIND_NONE;
}

ListNode::ListNode(const ScanInfo& token, int id, TokenKind kind) : Node(token)
{
    value.doErase();
    this->id = id;
    this->kind = kind;
}

LabelNode::LabelNode(const ScanInfo& token) : Node(token)
{
    id = 0;
    kind = KIND_LABEL;
}

bool LabelNode::has(int label) const { return std::ranges::count(labels, label); }

ScopeNode::ScopeNode(const ScanInfo& token)
    : Node(token), info(InterfacePtr<ScopeInfo>::own(new ScopeInfo))
{
    info->firstLine = token.line;
}

// --- Constants

void Node::setConstant(const Variant& constant)
{
    value = constant;
    id = SYM_EMPTY;
    switch (value.tag()) {
    case TYPE_NUMBER:
        kind = KIND_NUMBER;
        if (value.number() == 0 && std::signbit(value.number()))
            id = SYM_MINUSZERO;
        break;
    case TYPE_STRING:
        kind = KIND_STRING;
        break;
    case TYPE_BOOL:
        kind = KIND_SYMBOL;
        id = value.getBool() ? KW_TRUE : KW_FALSE;
        break;
    default:
        kind = KIND_SYMBOL;
        id = KW_NULL;
    }
}

namespace
{

int typeName(const Node& literal)
{
    switch (literal.value.tag()) {
    case TYPE_STRING:
        return literal.kind == KIND_REGEXP ? KW_FUNCTION : SYM_STRING;
    case TYPE_NUMBER:
        return SYM_NUMBER;
    case TYPE_BOOL:
        return KW_BOOLEAN;
    default:
        return SYM_OBJECT;
    }
}

// Both values have one type here; across types only the running engine knows the order.
bool isOrdered(int id, const Variant& left, const Variant& right)
{
    const int order = left.compare(right);
    if (order == NOT_COMPARABLE)
        return id == OP_NOTEQUAL;
    switch (id) {
    case OP_LESS:
        return order < 0;
    case OP_LESSEQUAL:
        return order <= 0;
    case OP_GREATER:
        return order > 0;
    case OP_GREATEREQUAL:
        return order >= 0;
    case OP_EQUAL:
        return order == 0;
    default:
        return order != 0;
    }
}

double shifted(int id, const Variant& left, int count)
{
    const int value = std::isfinite(left.doGetDouble()) ? left.getInteger() : 0;
    const auto bits = static_cast<unsigned>(value);
    count &= 31;
    return id == OP_SHL   ? static_cast<int>(bits << count)
           : id == OP_SHR ? value >> count
                          : static_cast<double>(bits >> count);
}

} // namespace

Node* UnaryNode::foldConstants()
{
    if (id == OP_TYPEOF && operand->hasValue()) {
        operand->setConstant(DataPool::get().getSymbol(typeName(*operand)));
        return operand;
    }
    if (!operand->isConstant())
        return this;
    switch (id) {
    case OP_DELETE:
        operand->setConstant(true);
        return operand;
    case OP_COMPLEMENT:
        operand->setConstant(~operand->value.getInteger());
        return operand;
    case OP_NOT:
        operand->setConstant(!operand->value.getBool());
        return operand;
    case OP_PLUS:
        operand->setConstant(operand->value.doGetDouble());
        return operand;
    case OP_MINUS:
        operand->setConstant(-operand->value.doGetDouble());
        return operand;
    default:
        return this;
    }
}

Node* BinaryNode::foldConstants()
{
    if (!left->isConstant() || !right->isConstant())
        return this;
    const Variant& a = left->value;
    const Variant& b = right->value;
    Variant result;
    switch (id) {
    case OP_MUL:
        result = a.doGetDouble() * b.doGetDouble();
        break;
    case OP_DIV:
        result = a.doGetDouble() / b.doGetDouble();
        break;
    case OP_MOD:
        result = std::fmod(a.doGetDouble(), b.doGetDouble());
        break;
    case OP_ADD:
        if (a.tag() == TYPE_STRING || b.tag() == TYPE_STRING) {
            // The left text is let go first, so that the right one is added in place.
            String text = a.toString();
            left->value.doErase();
            text += b.toString();
            left->setConstant(text);
            return left;
        }
        result = a.doGetDouble() + b.doGetDouble();
        break;
    case OP_SUB:
        result = a.doGetDouble() - b.doGetDouble();
        break;
    case OP_SHL:
    case OP_SHR:
    case OP_USHR:
        result = shifted(id, a, b.getInteger());
        break;
    case OP_LESS:
    case OP_LESSEQUAL:
    case OP_GREATER:
    case OP_GREATEREQUAL:
    case OP_EQUAL:
    case OP_NOTEQUAL:
        if (a.tag() != b.tag() || (a.tag() != TYPE_NUMBER && a.tag() != TYPE_STRING))
            return this;
        result = isOrdered(id, a, b);
        break;
    case OP_BITAND:
        result = a.getInteger() & b.getInteger();
        break;
    case OP_BITOR:
        result = a.getInteger() | b.getInteger();
        break;
    case OP_BITXOR:
        result = a.getInteger() ^ b.getInteger();
        break;
    case OP_AND:
        return a.getBool() ? right : left;
    case OP_OR:
        return a.getBool() ? left : right;
    default:
        return this;
    }
    left->setConstant(result);
    return left;
}

Node* TernaryNode::foldConstants()
{
    if (id != OP_CONDITIONAL || !first->hasValue())
        return this;
    return first->value.getBool() ? second : third;
}

// --- Text

// Works through the pieces with a list of its own, since a tree may be deeper than the stack.
String Node::toString() const
{
    String text;
    Pieces rest{this};
    while (!rest.empty()) {
        const Piece piece = std::move(rest.back());
        rest.pop_back();
        text += piece.text;
        if (piece.node) {
            const size_t first = rest.size();
            piece.node->describe(rest);
            std::reverse(rest.begin() + first, rest.end());
        }
    }
    return text;
}

String Node::symbol() const { return DataPool::get().getSymbol(id); }

void Node::describe(Pieces& pieces, const std::vector<Node*>& nodes)
{
    for (const Node* node : nodes) {
        if (node != nodes.front())
            pieces.push_back(",");
        pieces.push_back(node);
    }
}

void Node::describe(Pieces& pieces) const
{
    String text;
    switch (kind) {
    case KIND_NAME:
    case KIND_LABEL:
        pieces.push_back(symbol());
        break;
    case KIND_MEMBER:
        pieces.insert(pieces.end(), {".", symbol()});
        break;
    case KIND_NUMBER:
        pieces.push_back(value.toString());
        break;
    case KIND_STRING:
        text = value.toString();
        text.replaceAll("\"", "\\\"", 0);
        pieces.insert(pieces.end(), {"'", text, "'"});
        break;
    case KIND_REGEXP:
        text = value.toString();
        text.replaceAll("\n", "/", 0);
        pieces.insert(pieces.end(), {"/", text});
        break;
    default:
        break;
    }
}

void UnaryNode::describe(Pieces& pieces) const
{
    pieces.insert(pieces.end(), {symbol(), "(", operand, ")"});
}

void BinaryNode::describe(Pieces& pieces) const
{
    pieces.insert(pieces.end(), {symbol(), "(", left, ",", right, ")"});
}

void TernaryNode::describe(Pieces& pieces) const
{
    pieces.insert(pieces.end(), {symbol(), "(", first, ",", second, ",", third, ")"});
}

void ListNode::describe(Pieces& pieces) const
{
    pieces.push_back(kind == KIND_ARGUMENTS ? "(" : kind == KIND_ELEMENTS ? "[" : "{");
    Node::describe(pieces, items);
    pieces.push_back(kind == KIND_ARGUMENTS ? ")" : kind == KIND_ELEMENTS ? "]" : "}");
}

void LabelNode::describe(Pieces& pieces) const
{
    for (const int label : labels)
        pieces.insert(pieces.end(),
                      {label == labels.front() ? "" : " ", DataPool::get().getSymbol(label), ":"});
    pieces.push_back(statement);
}

void ScopeNode::describe(Pieces& pieces) const
{
    pieces.insert(pieces.end(), {"SCOPE:", DataPool::get().getSymbol(info->nameID), "{("});
    SimpleArray keys;
    info->names.getKeys(keys);
    for (int i = 0; i < keys.size(); ++i) {
        const int id = static_cast<int>(keys[i]);
        const int nameKind = info->names.find(id) & NAME_KINDMASK;
        pieces.insert(pieces.end(), {i ? "," : "",
                                     nameKind == NAME_ARGUMENT   ? "P:"
                                     : nameKind == NAME_VARIABLE ? "V:"
                                                                 : "C:",
                                     DataPool::get().getSymbol(id)});
    }
    pieces.insert(pieces.end(), {")", body, "}"});
}

} // namespace QxScript
