// Depth-first walks over a branch of the scene tree, for the node's own operations. The way down is
// kept on the heap, because a tree may be deeper than the stack.
#pragma once

#include <memory>
#include <vector>

#include "Graph/E3GCNode.h"

// Calls enter for a node, then visits its children if the answer was true, then calls leave.
template<class Enter, class Leave> void WalkTree(e3_NODE* top, Enter enter, Leave leave)
{
    std::vector<e3_NODE*> path;
    for (e3_NODE* node = top;;) {
        if (enter(node) && node->firstChild) {
            path.push_back(node);
            node = node->firstChild;
            continue;
        }
        leave(node);
        while (node != top && !node->next) {
            node = path.back();
            path.pop_back();
            leave(node);
        }
        if (node == top)
            return;
        node = node->next;
    }
}

template<class Enter> void WalkTree(e3_NODE* top, Enter enter)
{
    WalkTree(top, enter, [](e3_NODE*) {});
}

// What leads from a node's object, and from its children, to where the walk began. Null means the
// identity. The pointers go into matrices of the nodes, of the level above, or of this one.
class TreeLevel
{
public:
    e3_NODE* node = nullptr;
    e3_NODE* onlyChild = nullptr;     // the walk leaves out the others
    const MATRIX3D* parent = nullptr; // what the level above has for its children
    const MATRIX3D* object = nullptr;
    const MATRIX3D* children = nullptr;

    void Enter(e3_NODE* newNode, const MATRIX3D* newParent)
    {
        node = newNode;
        parent = newParent;
        children = Join(node->localMatrix.get(), parent, childStore);
        if ((node->flags & e3_FLAG_RESTISWORLD) && node->restMatrix)
            object = node->restMatrix.get();
        else
            object = node->object ? Join(node->extraMatrix.get(), children, objectStore) : children;
    }

private:
    static const MATRIX3D* Join(const MATRIX3D* first, const MATRIX3D* then, MATRIX3D& store)
    {
        if (!first || !then)
            return first ? first : then;
        store.SetMul(*first, *then);
        return &store;
    }

    MATRIX3D objectStore;
    MATRIX3D childStore;
};

// The same with matrices. choose(node) names the only child to visit, or null for all of them; a
// false answer of leave ends the walk, and is the result.
template<class Choose, class Enter, class Leave>
bool WalkTree(e3_NODE* top, const MATRIX3D* matrix, Choose choose, Enter enter, Leave leave)
{
    std::vector<std::unique_ptr<TreeLevel>> levels;
    size_t depth = 0;
    for (e3_NODE* node = top;;) {
        if (depth == levels.size())
            levels.push_back(std::make_unique<TreeLevel>());
        TreeLevel& level = *levels[depth];
        level.Enter(node, depth ? levels[depth - 1]->children : matrix);
        if (enter(level)) {
            level.onlyChild = choose(node);
            if (e3_NODE* child = level.onlyChild ? level.onlyChild : node->firstChild) {
                node = child;
                ++depth;
                continue;
            }
        }
        for (;;) {
            if (!leave(*levels[depth]))
                return false;
            if (depth == 0)
                return true;
            if (!levels[depth - 1]->onlyChild && node->next)
                break;
            node = levels[--depth]->node;
        }
        node = node->next;
    }
}
