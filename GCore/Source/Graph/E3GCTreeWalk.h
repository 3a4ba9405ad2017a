// Depth-first walks over a branch of the scene tree, for the node's own operations. They are loops,
// and the way down is kept on the heap where it is long, because a tree may be deeper than the
// stack.
//
// Whoever is called on the way may change the tree: nodes that leave it aren't visited any more,
// and nobody else is left out. Nodes whose class comes from a module answer for their branch
// themselves.
#pragma once

#include "common/ChangingList.h"
#include "Graph/E3GCLod.h"
#include "Graph/E3GCNode.h"

#include <deque>
#include <memory>
#include <optional>
#include <typeinfo>
#include <vector>

// The places of all walks under way. RemoveChild tells it who leaves.
inline ChangingChain<e3_NODE> treePlaces;

// Counts the changes of all scenes' trees, for those who remember something of one.
inline unsigned treeChanges = 0;

// Whether the node's class may have operations of its own. Those of the engine do what these loops
// do, and aren't called: a tree of plain nodes may be deep.
inline bool HasOwnOperations(const e3_NODE* node)
{
    const std::type_info& type = typeid(*node);
    return type != typeid(e3_NODE) && type != typeid(e3_LOD);
}

// What follows a node and all below it, up to the end of the branch; then null. It needs no memory,
// but nobody may change the branch on the way.
inline e3_NODE* NextBeside(e3_NODE* node, const e3_NODE* branch)
{
    while (node != branch && !node->next)
        node = node->parent;
    return node == branch ? nullptr : node->next;
}

// Where a walk stands: at the top, or at a child on each level below. Usual depths need no memory.
class TreePath
{
public:
    explicit TreePath(e3_NODE* top) : top(e3Share(top)) {}
    ~TreePath()
    {
        while (depth)
            Up();
    }

    size_t Depth() const { return depth; }
    e3_NODE* Node() // null when it has left the tree
    {
        return depth ? Last().child.Get() : top.get();
    }

    bool Down(e3_NODE* child, bool isAlone) // an only child has no siblings for this walk
    {
        if (!child)
            return false;
        if (depth < ROOM) {
            upper[depth].emplace(child, isAlone);
        } else {
            if (!lower)
                lower.emplace();
            lower->emplace_back(child, isAlone);
        }
        ++depth;
        return true;
    }
    bool Next() { return !Last().isAlone && Last().child.Advance(); }
    void Up()
    {
        if (--depth < ROOM)
            upper[depth].reset();
        else
            lower->pop_back();
    }

private:
    struct LEVEL {
        LEVEL(e3_NODE* first, bool isAlone) : child(treePlaces, first), isAlone(isAlone) {}

        ChangingChain<e3_NODE>::Place child;
        bool isAlone;
    };
    static constexpr size_t ROOM = 16;

    LEVEL& Last() { return depth <= ROOM ? *upper[depth - 1] : lower->back(); }

    const e3_PTR<e3_NODE> top;
    size_t depth = 0;
    std::optional<LEVEL> upper[ROOM];
    std::optional<std::deque<LEVEL>> lower;
};

// The form of every walk. enter goes down itself if it wants to, and answers whether it did. leave
// comes after the children; its answer false ends the walk, and is the result.
template<class Enter, class Leave> bool WalkPath(TreePath& path, Enter enter, Leave leave)
{
    for (;;) {
        if (enter())
            continue;
        for (;;) {
            if (path.Node() && !leave())
                return false;
            if (!path.Depth())
                return true;
            if (path.Next())
                break;
            path.Up();
        }
    }
}

// Calls enter for a node, then visits its children if the answer was true, then calls leave.
template<class Enter, class Leave> void WalkTree(e3_NODE* top, Enter enter, Leave leave)
{
    TreePath path(top);
    WalkPath(
        path,
        [&] {
            const bool goesDown = enter(path.Node());
            e3_NODE* const node = path.Node();
            return goesDown && node && path.Down(node->firstChild, false);
        },
        [&] { return leave(path.Node()), true; });
}

template<class Enter> void WalkTree(e3_NODE* top, Enter enter)
{
    WalkTree(top, enter, [](e3_NODE*) {});
}

// For operations that go to every node. Below the top, ask calls the operation of a node that may
// have its own, and which then answers for its branch; enter does what the engine's operation does.
template<class Ask, class Enter> void AskTree(e3_NODE* top, Ask ask, Enter enter)
{
    WalkTree(top, [&](e3_NODE* node) {
        if (node != top && HasOwnOperations(node)) {
            ask(node);
            return false;
        }
        enter(node);
        return true;
    });
}

// What leads from a node's object, and from its children, to where the walk began. Null means the
// identity. The matrices stay as they were when the walk came to the node.
class TreeLevel
{
public:
    e3_NODE* node = nullptr;
    const MATRIX3D* parent = nullptr; // what the level above has for its children
    const MATRIX3D* object = nullptr;
    const MATRIX3D* children = nullptr;
    bool answersItself = false; // its class may have operations of its own

    void Enter(e3_NODE* newNode, const MATRIX3D* newParent, bool isTop)
    {
        node = newNode;
        parent = newParent;
        answersItself = !isTop && HasOwnOperations(node);
        children = Join(node->localMatrix.get(), parent, childStore);
        if ((node->flags & e3_FLAG_RESTISWORLD) && node->restMatrix)
            object = Join(node->restMatrix.get(), nullptr, objectStore);
        else
            object = node->object ? Join(node->extraMatrix.get(), children, objectStore) : children;
    }

private:
    static const MATRIX3D* Join(const MATRIX3D* own, const MATRIX3D* then, MATRIX3D& store)
    {
        if (!own)
            return then;
        if (then)
            store.SetMul(*own, *then);
        else
            store = *own;
        return &store;
    }

    MATRIX3D objectStore;
    MATRIX3D childStore;
};

// The same with matrices. choose(node) names the only child to visit, or null for all of them.
template<class Choose, class Enter, class Leave>
bool WalkTree(e3_NODE* top, const MATRIX3D* matrix, Choose choose, Enter enter, Leave leave)
{
    TreePath path(top);
    std::vector<std::unique_ptr<TreeLevel>> levels;
    return WalkPath(
        path,
        [&] {
            const size_t depth = path.Depth();
            if (depth == levels.size())
                levels.push_back(std::make_unique<TreeLevel>());
            TreeLevel& level = *levels[depth];
            level.Enter(path.Node(), depth ? levels[depth - 1]->children : matrix, !depth);
            if (!enter(level) || !path.Node())
                return false;
            e3_NODE* const onlyChild = choose(level.node);
            return path.Down(onlyChild ? onlyChild : level.node->firstChild, onlyChild);
        },
        [&] { return leave(*levels[path.Depth()]); });
}

// False for a matrix that squeezes space flat, and so has none.
inline bool GetInverse(const MATRIX3D& matrix, MATRIX3D& inverse)
{
    inverse.Invert(matrix);
    return !inverse.IsIdentity(0) || matrix.IsIdentity(0);
}
