// The syntax tree: the parser builds it, the code generator reads it. What a node means is said by
// its id and its kind together; the table below has all of them. A name that was written with an
// escape may have the id of a reserved word, so test the class as well as the id.
//
//     statements, a block        ListNode 0, KIND_SYMBOL
//     var a = 1, b = 2           ListNode OP_COMMA of the two values
//     a = 1 after var, const     BinaryNode OP_ASSIGN, KW_CONST, KIND_DECLARATION (name, value)
//     if                         TernaryNode KW_IF (condition, then, else)
//     for (a; b; c) d            BinaryNode KW_FOR (TernaryNode KW_FOR (a, b, c), d)
//     for (a in b) c             BinaryNode KW_FOR (BinaryNode OP_IN (a, b), c)
//     while, with                BinaryNode KW_WHILE, KW_WITH (condition or object, body)
//     do                         BinaryNode KW_DO (body, condition)
//     switch                     BinaryNode KW_SWITCH (value, ListNode of BinaryNode KW_CASE
//                                (ListNode of labels, ListNode of statements))
//     try                        TernaryNode KW_TRY (block, ListNode KW_CATCH of TernaryNode
//                                (name, condition, block), finally)
//     break, continue            UnaryNode KW_BREAK, KW_CONTINUE (label as a Node KIND_LABEL)
//     return, throw              UnaryNode KW_RETURN, KW_THROW
//     import, export             ListNode KW_IMPORT of UnaryNode (member), KW_EXPORT of Node
//     function                   ScopeNode KW_FUNCTION
//     operators                  UnaryNode, BinaryNode, TernaryNode, ListNode OP_...
//     a.b, a["b"]                BinaryNode 0, KIND_NAME (a, Node KIND_MEMBER)
//     a[b]                       BinaryNode 0, KIND_NAME (a, ListNode KIND_ELEMENTS of b)
//     a(b, c)                    BinaryNode 0, KIND_NAME (a, ListNode KIND_ARGUMENTS)
//     new a(b)                   UnaryNode KW_NEW (a call as above)
//     [a, , b]                   ListNode KIND_ELEMENTS, with an EmptyNode for a hole
//     {a: b}                     ListNode CLASS_OBJECT, KIND_OBJECT of BinaryNode 0 (key, value)
//
// Parts that are missing are EmptyNodes.
#pragma once

#include "scripting/ScanInfo.h"
#include "scripting/ScopeInfo.h"

#include <memory>
#include <vector>

namespace QxScript
{

class BinaryNode;
class LabelNode;
class ListNode;
class ScopeNode;
class TernaryNode;
class UnaryNode;

class Node : public QxCore::Root
{
public:
    explicit Node(const ScanInfo& token);

    // The node itself if it is of that class.
    virtual const UnaryNode* toUnaryNode() const { return nullptr; }
    virtual const BinaryNode* toBinaryNode() const { return nullptr; }
    virtual const TernaryNode* toTernaryNode() const { return nullptr; }
    virtual const ListNode* toListNode() const { return nullptr; }
    virtual const LabelNode* toLabelNode() const { return nullptr; }
    virtual const ScopeNode* toScopeNode() const { return nullptr; }

    // What may stand in this node's place. Nodes below it have been folded before.
    virtual Node* foldConstants() { return this; }

    bool isEmpty() const { return !id && kind == KIND_NONE; }
    bool hasValue() const { return value.tag() != QxCore::TYPE_UNDEFINED; }
    // Each evaluation of a regular expression makes a new object.
    bool isConstant() const { return hasValue() && kind != KIND_REGEXP; }
    void setConstant(const QxCore::Variant& constant); // makes it the literal of that value

    // The tree as a text: for inspection only.
    QxCore::String toString() const;

    QxCore::Variant value; // of a literal; otherwise undefined
    int id;
    int line;
    int column;
    int length;
    TokenKind kind;

protected:
    // A piece of the tree's text, or the node that gives it.
    struct Piece {
        Piece(const char* text) : text(text) {}
        Piece(const QxCore::String& text) : text(text) {}
        Piece(const Node* node) : node(node) {}
        QxCore::String text;
        const Node* node = nullptr;
    };
    using Pieces = std::vector<Piece>;

    virtual void describe(Pieces& pieces) const;
    static void describe(Pieces& pieces, const std::vector<Node*>& nodes);
    QxCore::String symbol() const;
};

class EmptyNode : public Node
{
public:
    explicit EmptyNode(const ScanInfo& token);
};

class UnaryNode : public Node
{
public:
    UnaryNode(const ScanInfo& token, Node* operand) : Node(token), operand(operand) {}
    const UnaryNode* toUnaryNode() const override { return this; }
    Node* foldConstants() override;

    Node* operand;

protected:
    void describe(Pieces& pieces) const override;
};

class BinaryNode : public Node
{
public:
    BinaryNode(const ScanInfo& token, Node* left, Node* right)
        : Node(token), left(left), right(right)
    {
    }
    const BinaryNode* toBinaryNode() const override { return this; }
    Node* foldConstants() override;

    Node* left;
    Node* right;

protected:
    void describe(Pieces& pieces) const override;
};

class TernaryNode : public Node
{
public:
    TernaryNode(const ScanInfo& token, Node* first, Node* second, Node* third)
        : Node(token), first(first), second(second), third(third)
    {
    }
    const TernaryNode* toTernaryNode() const override { return this; }
    Node* foldConstants() override;

    Node* first;
    Node* second;
    Node* third;

protected:
    void describe(Pieces& pieces) const override;
};

class ListNode : public Node
{
public:
    explicit ListNode(const ScanInfo& token, int id = 0, TokenKind kind = KIND_SYMBOL);
    const ListNode* toListNode() const override { return this; }

    std::vector<Node*> items;

protected:
    void describe(Pieces& pieces) const override;
};

class LabelNode : public Node
{
public:
    explicit LabelNode(const ScanInfo& token);
    const LabelNode* toLabelNode() const override { return this; }
    bool has(int label) const;

    std::vector<int> labels;
    Node* statement = nullptr;

protected:
    void describe(Pieces& pieces) const override;
};

// A function, or the top level of a text. The node at the root of a tree owns all others, so that
// nodes can be moved and dropped freely, and a tree of any depth ends without recursion.
class ScopeNode : public Node
{
public:
    explicit ScopeNode(const ScanInfo& token);
    const ScopeNode* toScopeNode() const override { return this; }

    template<class Type, class... Arguments> Type* make(Arguments&&... arguments)
    {
        auto node = std::make_unique<Type>(std::forward<Arguments>(arguments)...);
        Type* const made = node.get();
        nodes.push_back(std::move(node));
        return made;
    }

    const QxCore::InterfacePtr<ScopeInfo> info;
    int endLine = 0; // of the closing brace
    ListNode* body = nullptr;

protected:
    void describe(Pieces& pieces) const override;

private:
    std::vector<std::unique_ptr<Node>> nodes;
};

} // namespace QxScript
