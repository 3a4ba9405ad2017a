// The tree of the scene as the host sees it: its handles are the engine's nodes, and null stands
// for the scene where a parent is asked for.
#include "GCore.h"
#include "Graph/E3GCTreeWalk.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scripting/Modules/V4CWqScene.h"

#include <cmath>
#include <utility>

namespace
{

constexpr long DONE = 0, REFUSED = 1;
constexpr int TEXTROOM = 255; // a host's text has 256 characters with the end

e3_NODE* At(const std::vector<e3_NODE*>& nodes, long n)
{
    return n >= 0 && n < std::ssize(nodes) ? nodes[n] : nullptr;
}

// The node's mesh, or what a modifier, such as a skin, makes of it.
e3_PTR<e3_MESH> GetMesh(e3_NODE& node)
{
    if (!node.CastObject(e3_TYPE_MESH) && !node.CastObject(e3_TYPE_MODIFIER))
        return nullptr;
    return e3_PTR<e3_MESH>(node.object->EvaluateMesh(e3_CLONE_SELF, nullptr));
}

long CountPictures(e3_NODE& node)
{
    const e3_PTR<e3_MESH> mesh = GetMesh(node);
    if (!mesh)
        return 0;
    const e3_PTR<e3_COLLECTION> materials = e3Take(e3_COLLECTION::Create());
    if (!materials)
        return 0;
    mesh->GetUsedMaterialsList(materials, 1);
    long count = 0;
    for (e3_MATERIAL* const material : e3Each<e3_MATERIAL>(materials))
        for (int map = 0; map < MAP_COUNT; ++map)
            count += material->GetPicture(map) != nullptr;
    return count;
}

// Changes one node.
long ChangeNode(e3_NODE& node, V4ENodeParam param, void* value)
{
    switch (param) {
    case V4E_NODE_RENDERMODE: {
        const int mode = *static_cast<int*>(value); // the engine numbers them alike
        if (mode < 0 || mode >= int(RENDER_MODE_COUNT))
            return REFUSED;
        node.SetParam(e3_PARAM_RENDERMODE, mode, e3_VALUE_INT);
        return DONE;
    }
    case V4E_NODE_VISIBLE:
        node.SetParam(e3_PARAM_VISIBLE, *static_cast<int*>(value) != 0, e3_VALUE_BOOL);
        return DONE;
    case V4E_NODE_OPACITY:
        e3SetFloat(&node, e3_PARAM_OPACITY, *static_cast<float*>(value));
        return DONE;
    case V4E_NODE_NAME:
        node.SetNameA(static_cast<char*>(value));
        return DONE;
    case V4E_NODE_SELECTED:
        if (TSCENE3D* const scene = node.scene) {
            const uint32_t keep = SELECT_KEEP | SELECT_SILENT;
            scene->SelectNode(&node, *static_cast<int*>(value) ? keep | SELECT_ON : keep);
        }
        return DONE;
    case V4E_NODE_NOTPICKABLE:
        if (*static_cast<int*>(value))
            node.flags |= e3_FLAG_NOTPICKABLE;
        else
            node.flags &= ~e3_FLAG_NOTPICKABLE;
        return DONE;
    case V4E_NODE_MATRIX:
        node.SetMatrix(static_cast<MATRIX3D*>(value), false);
        V4CZQRenderContext::MoveUnkeyedController(node);
        return DONE;
    case V4E_NODE_WORLDMATRIX:
        node.SetWorldMatrix(static_cast<MATRIX3D*>(value), false);
        V4CZQRenderContext::MoveUnkeyedController(node);
        return DONE;
    case V4E_NODE_WIDENAME:
        node.SetNameW(static_cast<wchar_t*>(value));
        return DONE;
    default:
        return REFUSED;
    }
}

} // namespace

void* V4CZQRenderContext::GetSceneRoot() { return static_cast<e3_NODE*>(scene.get()); }

const std::vector<e3_NODE*>& V4CZQRenderContext::ChildrenOf(void* node,
                                                            std::optional<V4ENodeFilter> filter)
{
    static const std::vector<e3_NODE*> NONE;
    auto* const parent = static_cast<e3_NODE*>(node ? node : GetSceneRoot());
    if (!parent || !parent->firstChild)
        return NONE;
    if (std::exchange(childrenChanges, treeChanges) != treeChanges)
        children.clear();
    auto known = children.find({parent, filter});
    if (known == children.end()) {
        std::vector<e3_NODE*> found;
        for (e3_NODE* child = parent->firstChild; child; child = child->next)
            if (!filter || FilterNode(child, *filter))
                found.push_back(child);
        known = children.emplace(std::pair(parent, filter), std::move(found)).first;
    }
    return known->second;
}

long V4CZQRenderContext::GetNumChildren(void* node) { return std::ssize(ChildrenOf(node, {})); }

long V4CZQRenderContext::GetNumChildrenFiltered(void* node, V4ENodeFilter filter)
{
    return std::ssize(ChildrenOf(node, filter));
}

void* V4CZQRenderContext::GetNthChild(void* node, long n) { return At(ChildrenOf(node, {}), n); }

void* V4CZQRenderContext::GetNthChildFiltered(void* node, long n, V4ENodeFilter filter)
{
    return At(ChildrenOf(node, filter), n);
}

void* V4CZQRenderContext::GetParent(void* node)
{
    return node ? static_cast<e3_NODE*>(node)->parent : GetSceneRoot();
}

void* V4CZQRenderContext::GetNodeByName(const char* name)
{
    if (!name || !scene || !scene->nodeList)
        return nullptr;
    const std::wstring wanted = e3Wide(name);
    const e3_COLLECTION& nodes = *scene->nodeList;
    const int place =
        names.Find({treeChanges, unsigned(nodes.count)}, nameChanges, nodes.count,
                   std::wstring_view(wanted), [&](int i) -> std::optional<std::wstring_view> {
                       const wchar_t* const own =
                           static_cast<e3_NODE*>(nodes.items[i])->name.GetBuffer();
                       return own ? std::optional<std::wstring_view>(own) : std::nullopt;
                   });
    return place < nodes.count ? nodes.items[place] : nullptr;
}

long V4CZQRenderContext::GetNumNodes()
{
    return scene && scene->nodeList ? scene->nodeList->count : 0;
}

void* V4CZQRenderContext::GetNthNode(long index)
{
    return index >= 0 && index < GetNumNodes() ? scene->nodeList->At(int(index)) : nullptr;
}

long V4CZQRenderContext::GetNumberOfRootNodes()
{
    long count = 0;
    if (scene)
        for (const e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            count += node->parent == scene.get();
    return count;
}

e3_NODE* V4CZQRenderContext::GetRootNodeAt(long index)
{
    if (scene)
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            if (node->parent == scene.get() && index-- == 0)
                return node;
    return nullptr;
}

bool V4CZQRenderContext::IsNodeTypeOf(void* node, V4ENodeFilter filter)
{
    e3_OBJECT* const object = node ? static_cast<e3_NODE*>(node)->object.get() : nullptr;
    return object && object->IsTypeOf(e3_TYPE(filter));
}

bool V4CZQRenderContext::FilterNode(void* handle, V4ENodeFilter filter)
{
    auto* const node = static_cast<e3_NODE*>(handle);
    if (!node || node->GetType() != e3_TYPE_NODE)
        return false;
    if (!node->object)
        return true;
    if ((node->flags | node->object->flags) & e3_FLAG_AUXILIARY)
        return false;
    return !(scene && node == scene->clipPlaneNode) && node->object->IsTypeOf(e3_TYPE(filter));
}

bool V4CZQRenderContext::AnyFilteredChildren(e3_NODE* first, V4ENodeFilter filter)
{
    const e3_NODE* const top = first ? first->parent : nullptr;
    for (e3_NODE* node = first; node;) {
        if (FilterNode(node, filter))
            return true;
        node = node->firstChild ? node->firstChild : NextBeside(node, top);
    }
    return false;
}

long V4CZQRenderContext::GetMeshParam(e3_MESH* mesh, V4ENodeParam param, void* value)
{
    if (param != V4E_NODE_VERTEXCOUNT && param != V4E_NODE_FACECOUNT)
        return REFUSED;
    const int id = param == V4E_NODE_VERTEXCOUNT ? e3_PARAM_POINTCOUNT : e3_PARAM_FACECOUNT;
    *static_cast<int*>(value) = int(mesh->GetParam(id, 0, e3_VALUE_INT));
    return DONE;
}

long V4CZQRenderContext::GetNodeParam(void* handle, V4ENodeParam param, void* value)
{
    if (!handle || !value)
        return REFUSED;
    e3_NODE& node = *static_cast<e3_NODE*>(handle);
    int& number = *static_cast<int*>(value);
    switch (param) {
    case V4E_NODE_RENDERMODE:
        number = int(node.GetParam(e3_PARAM_RENDERMODE, 0, e3_VALUE_INT));
        return DONE;
    case V4E_NODE_VISIBLE:
        number = node.GetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL) != 0;
        return DONE;
    case V4E_NODE_OPACITY:
        *static_cast<float*>(value) = e3GetFloat(&node, e3_PARAM_OPACITY);
        return DONE;
    case V4E_NODE_NAME:
        node.GetDisplayNameA(static_cast<char*>(value), TEXTROOM);
        return DONE;
    case V4E_NODE_SELECTED:
        number = (node.flags & e3_FLAG_SELECTED) != 0;
        return DONE;
    case V4E_NODE_NOTHING:
        return DONE;
    case V4E_NODE_VERTEXCOUNT:
    case V4E_NODE_FACECOUNT: {
        const e3_PTR<e3_MESH> mesh = GetMesh(node);
        return mesh ? GetMeshParam(mesh, param, value) : REFUSED;
    }
    case V4E_NODE_MATRIX:
        node.GetMatrix(static_cast<MATRIX3D*>(value), false);
        return DONE;
    case V4E_NODE_WORLDMATRIX:
        node.GetWorldMatrix(static_cast<MATRIX3D*>(value), 0);
        return DONE;
    case V4E_NODE_PICTURECOUNT:
        number = int(CountPictures(node));
        return DONE;
    case V4E_NODE_SIZE: {
        const BOX3D box = node.GetTightBounds(context);
        float scale = 1;
        if (scene && GetUnitsFromFile() == V4E_UNITS_NONE) {
            const float unit = e3GetFloat(scene, SCENE_PARAM_UNITSCALE);
            if (std::abs(unit) > 0.001f)
                scale = unit;
        }
        for (int axis = 0; axis < 3; ++axis)
            static_cast<double*>(value)[axis] =
                box.IsEmpty() ? 0 : double(box.max[axis] - box.min[axis]) * scale;
        return DONE;
    }
    case V4E_NODE_WIDENAME:
        node.GetDisplayNameW(static_cast<wchar_t*>(value), TEXTROOM);
        return DONE;
    default:
        return REFUSED;
    }
}

long V4CZQRenderContext::SetNodeParam(void* handle, V4ENodeParam param, void* value, bool recursive)
{
    if (!handle || !value)
        return REFUSED;
    auto* const top = static_cast<e3_NODE*>(handle);
    if (const long answer = ChangeNode(*top, param, value); answer != DONE || !recursive)
        return answer;

    // A node that the filter leaves out keeps its whole subtree as it is.
    for (e3_NODE* node = top->firstChild; node;) {
        if (FilterNode(node, V4E_FILTER_ANY)) {
            if (const long answer = ChangeNode(*node, param, value); answer != DONE)
                return answer;
            if (node->firstChild) {
                node = node->firstChild;
                continue;
            }
        }
        node = NextBeside(node, top);
    }
    return DONE;
}

long V4CZQRenderContext::SetNodeChangeHandler(V4CNodeChangeHandler, void*)
{
    return DONE; // no change is ever reported
}

void* V4CZQRenderContext::GetSelectedNode(long x, long y)
{
    V4CWqScene* const script = GetWqScene();
    return script ? script->HitTest(x - clipX, y - clipY) : nullptr;
}

bool V4CZQRenderContext::ZoomToNode(void* handle)
{
    if (!handle || !scene)
        return false;
    auto* const node = static_cast<e3_NODE*>(handle);
    e3_ZOOM request;
    request.flags =
        e3_ZOOM_VISIBLE | e3_ZOOM_HIDDEN | e3_ZOOM_NOVIEW | e3_ZOOM_FITGRID | e3_ZOOM_KEEPDIRECTION;
    request.node = node;
    const bool isDone = scene->Zoom(viewport, &request);
    FitZoom(*node);
    return isDone;
}
