// Operations that rework a whole scene: its hierarchy, its axes and its meshes.
#include "Animation/E3GCControl.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCTreeWalk.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <span>
#include <tuple>
#include <unordered_set>
#include <vector>

namespace
{

constexpr double SAMEMATRIX = 1e-6;

bool IsInterrupted(const e3_CONTEXT* context) { return context && context->interruptFlags; }

void Report(e3_CONTEXT* context, const wchar_t* format, int count)
{
    const e3_MSGINFO info{.module = hInstance};
    if (context && count)
        context->Message(&info, format, count);
}

e3_MESH* GetMesh(e3_NODE* node) { return static_cast<e3_MESH*>(node->CastObject(e3_TYPE_MESH)); }

// Objects with different keys are never equal.
using OBJECTKEY = std::tuple<e3_TYPE, uint32_t, uint32_t, size_t>;

OBJECTKEY GetKey(e3_OBJECT* object)
{
    if (object->GetType() != e3_TYPE_MESH)
        return {object->GetType(), 0, 0, 0};
    const auto* const mesh = static_cast<e3_MESH*>(object);
    return {e3_TYPE_MESH, mesh->pointcount, mesh->facecount, mesh->items.size()};
}

// The mean of a mesh's coordinates. That of an equal mesh lies in reach: it may differ a little, in
// proportion to its size.
struct MIDDLE {
    double mean = 0, reach = 0;
};

MIDDLE GetMiddle(e3_OBJECT* object)
{
    constexpr double TOLERANCE = 2e-4;
    const auto* const mesh =
        object->GetType() == e3_TYPE_MESH ? static_cast<e3_MESH*>(object) : nullptr;
    if (!mesh || !mesh->points)
        return {};
    BOX3D box;
    double mean = 0;
    for (const POINT3D& point : std::span(mesh->points, mesh->pointcount)) {
        box.Add(point);
        mean += (double(point.x) + point.y + point.z) / (3.0 * mesh->pointcount);
    }
    const double reach = TOLERANCE * std::max(1.0f, Largest(Size(box)));
    return std::isfinite(mean + reach) ? MIDDLE{mean, reach} : MIDDLE();
}

// The objects of one key.
class ALIKE
{
public:
    // The first one that came in and equals this one, which otherwise comes in too.
    e3_OBJECT* FindOrAdd(e3_OBJECT* object)
    {
        const auto [mean, reach] = GetMiddle(object);
        const MEMBER* found = nullptr;
        const auto end = members.upper_bound(mean + reach);
        for (auto place = members.lower_bound(mean - reach); place != end; ++place) {
            const MEMBER& member = place->second;
            if ((!found || member.order < found->order) && member.object->Compare(object, 0))
                found = &member;
        }
        if (!found)
            members.insert({mean, {members.size(), object}});
        return found ? found->object : nullptr;
    }

private:
    struct MEMBER {
        size_t order;
        e3_OBJECT* object;
    };
    std::multimap<double, MEMBER> members;
};

// The only child of a node that goes takes what the node did for it.
void TakeOver(e3_NODE* node, e3_NODE* child)
{
    while (node->controllers) {
        auto* const controller =
            static_cast<e3_BASECONTROL*>(node->controllers->items[node->controllers->count - 1]);
        controller->AddRef();
        child->AddController(controller);
        node->RemoveController(controller);
    }
    if (node->name.Length())
        child->SetNameW(node->name.GetBuffer());
    if (node->localMatrix) {
        MATRIX3D both = *node->localMatrix;
        if (child->localMatrix)
            both.SetMul(*child->localMatrix, *node->localMatrix);
        child->SetMatrix(&both, false);
    }
}

// Answers how many children it removed.
int MergeChildren(e3_NODE* parent, e3_CONTEXT* context)
{
    std::vector<e3_PTR<e3_NODE>> removed, lifted;
    for (e3_NODE* child = parent->firstChild; child && !IsInterrupted(context);
         child = child->next) {
        if (!CanRemoveNode(child))
            continue;
        removed.push_back(e3Share(child));
        if (child->firstChild) {
            lifted.push_back(e3Share(child->firstChild));
            TakeOver(child, child->firstChild);
        }
    }
    for (e3_NODE* const node : lifted)
        parent->AddChild(node);
    for (e3_NODE* const node : removed)
        parent->RemoveChild(node);
    return int(removed.size());
}

// From below: then little hangs on what is lifted, and a chain goes in one walk.
int MergeNodes(e3_NODE* parent, e3_CONTEXT* context)
{
    int count = 0;
    WalkTree(
        parent, [&](e3_NODE*) { return !IsInterrupted(context); },
        [&](e3_NODE* node) { count += MergeChildren(node, context); });
    return count;
}

} // namespace

// --- Hierarchy

bool TSCENE3D::OptimizeHierarchy(e3_CONTEXT* context, uint32_t options)
{
    wchar_t status[260] = {};
    if (context) {
        context->GetStatusText(-1, status, int(std::size(status)));
        context->SetStatusText(-1, L"Optimizing scene");
    }
    if (options & OPTIMIZE_EMPTYMESHES)
        Report(context, L"info:%d empty meshes were removed", RemoveEmptyMeshes(context));
    if (options & OPTIMIZE_SHAREOBJECTS)
        Report(context, L"info:%d objects were merged", MergeObjects(context));
    if (options & OPTIMIZE_NODES) {
        int total = 0;
        while (const int count = MergeNodes(this, context))
            total += count;
        Report(context, L"info:%d redundant nodes were removed", total);
    }
    if (context)
        context->SetStatusText(-1, L"%ls", status);
    return true;
}

int TSCENE3D::RemoveEmptyMeshes(e3_CONTEXT* context)
{
    int count = 0;
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList)) {
        if (IsInterrupted(context))
            break;
        const e3_MESH* const mesh = GetMesh(node);
        if (mesh && !mesh->points) {
            node->SetObject(nullptr);
            ++count;
        }
    }
    return count;
}

int TSCENE3D::MergeObjects(e3_CONTEXT* context)
{
    int count = 0;
    std::unordered_set<e3_OBJECT*> known;
    std::map<OBJECTKEY, ALIKE> different;
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList)) {
        if (IsInterrupted(context))
            break;
        if (!node->object || !known.insert(node->object).second)
            continue;
        e3_OBJECT* const equal = different[GetKey(node->object)].FindOrAdd(node->object);
        if (!equal)
            continue;
        known.erase(node->object); // it may end, and its address come back
        node->SetObject(equal);
        ++count;
    }
    return count;
}

// The object of a node is offset by the pivot of its keys; what hangs on it isn't.
static bool HasPivot(e3_NODE* node)
{
    POINT3D pivot;
    if (auto* const control = static_cast<e3_CONTROL*>(node->GetController(e3_PROP_TRANSFORM)))
        control->GetPivotPoint(&pivot);
    return pivot != POINT3D();
}

bool CanRemoveNode(e3_NODE* node)
{
    int isNeeded = 0;
    node->Notify(e3_MSG_QUERYREMOVE, reinterpret_cast<e3_WORD>(&isNeeded));
    if (isNeeded || node->object || node->flags & e3_FLAG_KEPT)
        return false;
    const e3_NODE* const child = node->firstChild;
    if (!child)
        return true;
    if (child->next || child->controllers)
        return false;
    // A controller that goes over to the child replaces the child's matrices.
    if (node->controllers && (child->extraMatrix || HasPivot(node)))
        return false;
    if (!child->localMatrix || child->localMatrix->IsIdentity(SAMEMATRIX))
        return true;
    if (node->controllers)
        return false;
    MATRIX3D turn = *child->localMatrix;
    turn.NoTranslate();
    return turn.IsIdentity(SAMEMATRIX);
}

// --- Matrices and axes

// Tells everybody once, after the matrices of many nodes were changed in place.
static void OnMatricesChanged(TSCENE3D& scene)
{
    scene.partList->Clear();
    for (e3_NODE* node : e3Each<e3_NODE>(scene.nodeList))
        node->InvalidateBoundingBox();
    scene.NotifyChildsAboutTMChange();
    for (e3_NODE* node : e3Each<e3_NODE>(scene.nodeList))
        node->Notify(e3_MSG_MATRIX, 0);
}

bool TSCENE3D::WorldMatricesToLocal()
{
    std::vector<std::pair<e3_NODE*, MATRIX3D>> locals;
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList)) {
        const e3_NODE* const above = node->parent;
        if (!above || above == this || !above->localMatrix)
            continue;
        const MATRIX3D world = node->localMatrix ? *node->localMatrix : MATRIX3D();
        MATRIX3D local;
        local.SetLocalMatrix(*above->localMatrix, world);
        locals.emplace_back(node, local);
    }
    for (auto& [node, local] : locals)
        node->localMatrix =
            local.IsIdentity(0) ? nullptr : std::make_unique<MATRIX3D>(std::move(local));
    OnMatricesChanged(*this);
    return true;
}

void TSCENE3D::ChangeCRDSystem(uint32_t options)
{
    std::unordered_set<e3_BASECONTROL*> flipped; // nodes may share one
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList)) {
        if (node->restMatrix)
            node->restMatrix->Flip();
        if (options & CRDSYSTEM_MATRICES)
            for (MATRIX3D* matrix : {node->localMatrix.get(), node->extraMatrix.get()})
                if (matrix)
                    matrix->Flip();
        e3_BASECONTROL* const control =
            options & CRDSYSTEM_CONTROLLERS ? node->GetController(e3_PROP_TRANSFORM) : nullptr;
        if (control && flipped.insert(control).second)
            static_cast<e3_CONTROL*>(control)->Flip(node);
        node->flags ^= e3_FLAG_FLIPPED;
    }
    const e3_PTR<e3_COLLECTION> objects = e3Take(e3_COLLECTION::Create());
    GetObjectsList(objects, e3_TYPE_OBJECT);
    for (e3_OBJECT* object : e3Each<e3_OBJECT>(objects)) {
        object->Flip(options);
        object->Release();
    }
    OnMatricesChanged(*this);
}

// --- Meshes

void TSCENE3D::TOOLS(int operation)
{
    const bool hasSelection = selection && selection->count;
    std::unordered_set<e3_MESH*> meshes; // nodes may share one
    for (e3_NODE* node : e3Each<e3_NODE>(hasSelection ? selection : nodeList)) {
        auto* const mesh = dynamic_cast<TOBJ3D*>(GetMesh(node));
        if (!mesh || node->flags & e3_FLAG_AUXILIARY || !meshes.insert(mesh).second)
            continue;
        if (operation == SCENE_TOOL_REVERSEFACES) {
            mesh->InvertFaces(nullptr, true);
        } else if (operation == SCENE_TOOL_OPTIMIZEPOINTS) {
            mesh->Flush();
            const uint32_t before = mesh->pointcount;
            mesh->Optimize(MESH_OPTIMIZE_WELDPOINTS);
            const uint32_t after = mesh->pointcount, removed = before - after;
            if (removed)
                api->Message(removed == 1 ? L"%d point was removed, reduced from %d to %d"
                                          : L"%d points were removed, from %d to %d",
                             removed, before, after);
        } else if (operation == SCENE_TOOL_DOUBLESIDED) {
            mesh->ConvertToDBLSIDE();
        }
    }
    UpdateScreen(SCREEN_CONTENT | SCREEN_VIEW | SCREEN_REPAINT, nullptr);
}

bool TSCENE3D::IsAnyNativeSmooth()
{
    const e3Each<e3_NODE> nodes(nodeList);
    for (e3_NODE* node : nodes)
        if (const e3_MESH* const mesh = GetMesh(node))
            if ((mesh->faces && mesh->smoothgroups) || (mesh->normalpoints && mesh->normalfaces))
                return true;
    return false;
}
