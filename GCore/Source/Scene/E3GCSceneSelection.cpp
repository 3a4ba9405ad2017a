// The selection: nodes carry the mark themselves, and the scene keeps the list of those that do.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"

#include <algorithm>

// The selection stands in the order of the scene's nodes.
static int FindPlace(const e3_COLLECTION& selection, const e3_NODE& node)
{
    void** const end = selection.items + selection.count;
    void** const place = std::partition_point(selection.items, end, [&node](void* other) {
        return static_cast<e3_NODE*>(other)->listNumber < node.listNumber;
    });
    return static_cast<int>(place - selection.items);
}

bool TSCENE3D::SelectNode(e3_NODE* node, uint32_t selectFlags)
{
    if (widgetNodes)
        widgetNodes->DeleteAll();
    const bool isOn = selectFlags & SELECT_ON;
    const bool keepsOthers = selectFlags & SELECT_KEEP && (!node || node != clipPlaneNode);
    currentNode = isOn ? node : nullptr;
    StopAllBKTasks();

    // Only nodes in the list can carry the mark, so the others needn't be looked at.
    bool hasChanged = false;
    const auto mark = [&](e3_NODE* which, bool on) {
        if (static_cast<bool>(which->flags & e3_FLAG_SELECTED) == on)
            return;
        which->flags ^= e3_FLAG_SELECTED;
        hasChanged = true;
    };
    if (!keepsOthers)
        for (e3_NODE* other : e3Each<e3_NODE>(selection))
            if (other != node)
                mark(other, false);
    if (node && node->scene == this)
        mark(node, isOn);

    if (hasChanged) {
        if (!keepsOthers)
            selection->DeleteAll();
        if (!isOn)
            selection->DeleteItem(node);
        else if (node && node->listNumber)
            selection->AtInsert(FindPlace(*selection, *node), node);
        UpdateScreen(SCREEN_CHANGED, nullptr);
    }
    if ((!isOn || !currentNode) && selection->count)
        currentNode = static_cast<e3_NODE*>(selection->At(0));
    if (hasChanged && !(selectFlags & SELECT_SILENT))
        Notify(e3_MSG_SELECTION, 0);
    return hasChanged;
}

bool TSCENE3D::SelectAll(bool select)
{
    if (widgetNodes)
        widgetNodes->DeleteAll();
    if (!select)
        return SelectNode(nullptr, 0);
    if (!nodeList->count)
        return false;
    StopAllBKTasks();
    selection->DeleteAll();
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList))
        if (node->flags & e3_FLAG_AUXILIARY) {
            node->flags &= ~e3_FLAG_SELECTED;
        } else {
            node->flags |= e3_FLAG_SELECTED;
            selection->Insert(node);
        }
    currentNode = static_cast<e3_NODE*>(nodeList->At(0));
    Notify(e3_MSG_SELECTION, 0);
    UpdateScreen(SCREEN_CHANGED, nullptr);
    return true;
}

bool TSCENE3D::InvertSelection()
{
    if (!nodeList->count)
        return false;
    selection->DeleteAll();
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList)) {
        if (node->flags & e3_FLAG_AUXILIARY)
            node->flags &= ~e3_FLAG_SELECTED;
        else
            node->flags ^= e3_FLAG_SELECTED;
        if (node->flags & e3_FLAG_SELECTED)
            selection->Insert(node);
    }
    currentNode = selection->count ? static_cast<e3_NODE*>(selection->At(0)) : nullptr;
    Notify(e3_MSG_SELECTION, 0);
    return true;
}

e3_NODE* TSCENE3D::GetSelected() { return currentNode; }

bool TSCENE3D::PrepareDragList(e3_COLLECTION** list, e3_NODE* first, bool all)
{
    if (*list)
        (*list)->DeleteAll();
    if (!selection->count)
        return false;
    if (!*list)
        *list = e3_COLLECTION::Create();
    const auto followsAnother = [this](const e3_NODE* node) {
        while ((node = node->parent) && node != this)
            if (node->flags & e3_FLAG_SELECTED)
                return true;
        return false;
    };
    for (e3_NODE* node : e3Each<e3_NODE>(selection))
        if (all || !followsAnother(node))
            (*list)->Insert(node);
    if (const int place = first ? (*list)->IndexOf(first) : -1; place > 0) {
        (*list)->AtDelete(place);
        (*list)->AtInsert(0, first);
    }
    return true;
}
