#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCTreeWalk.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCScene.h"

#include <memory_resource>
#include <vector>

// Copies a matrix to where a node keeps it; false when memory runs out.
static bool Store(std::unique_ptr<MATRIX3D>& place, const MATRIX3D* matrix)
{
    if (!matrix)
        place.reset();
    else if (place)
        *place = *matrix;
    else
        place.reset(new (std::nothrow) MATRIX3D(*matrix));
    return !matrix || place;
}

// The root's own matrix never counts.
static bool HasPlacedParent(const e3_NODE* node)
{
    return node->parent && node->parent != node->scene;
}

bool e3_NODE::StoreMatrix(const MATRIX3D* matrix, bool extra)
{
    if (matrix && matrix->IsIdentity(0))
        matrix = nullptr;
    const bool isStored = Store(extra ? extraMatrix : localMatrix, matrix);
    if (scene && isStored)
        scene->partList->Moved(this);
    else if (scene)
        scene->OnError(E3_OUTOFMEMORY);
    return isStored;
}

bool e3_NODE::SetMatrix(const MATRIX3D* matrix, bool extra)
{
    if (!StoreMatrix(matrix, extra))
        return false;
    const e3_PTR<e3_NODE> self = e3Share(this);
    if (extra)
        boundsValid = false;
    else
        NotifyChildsAboutTMChange();
    Notify(e3_MSG_MATRIX, extra);
    if (scene)
        scene->OnNodeMoved(this);
    return true;
}

bool e3_NODE::GetMatrix(MATRIX3D* matrix, bool extra)
{
    if (!matrix)
        return false;
    *matrix = extra && extraMatrix ? *extraMatrix : MATRIX3D();
    if (localMatrix)
        matrix->Transform(*localMatrix);
    return true;
}

bool e3_NODE::SetRestMatrix(const MATRIX3D* matrix)
{
    if (scene)
        scene->partList->Moved(this);
    if (flags & e3_FLAG_RESTISWORLD)
        InvalidateBoundingBox();
    return Store(restMatrix, matrix);
}

// Ancestors give their local matrices only. The products are formed from the root downwards, like
// those of the tree walks, so that both give the same bits.
bool e3_NODE::GetWorldMatrix(MATRIX3D* matrix, uint32_t worldFlags)
{
    if (!matrix)
        return false;
    if ((worldFlags & e3_WORLD_REST) && restMatrix && (flags & e3_FLAG_RESTISWORLD)) {
        *matrix = *restMatrix;
        return true;
    }
    std::byte buffer[512];
    std::pmr::monotonic_buffer_resource pool(buffer, sizeof buffer);
    std::pmr::vector<const MATRIX3D*> ancestors(&pool);
    for (e3_NODE* node = this; HasPlacedParent(node); node = node->parent) {
        if (node->parent->localMatrix)
            ancestors.push_back(node->parent->localMatrix.get());
    }
    GetMatrix(matrix, worldFlags & e3_WORLD_EXTRA);
    if (ancestors.empty())
        return true;
    MATRIX3D world = *ancestors.back();
    for (ancestors.pop_back(); !ancestors.empty(); ancestors.pop_back())
        world.SetMul(*ancestors.back(), MATRIX3D(world));
    matrix->Transform(world);
    return true;
}

bool e3_NODE::SetWorldMatrix(const MATRIX3D* matrix, bool extra)
{
    if (extra)
        return false;
    MATRIX3D local = *matrix;
    if (HasPlacedParent(this)) {
        MATRIX3D parentWorld, toParent;
        parent->GetWorldMatrix(&parentWorld, 0);
        if (!GetInverse(parentWorld, toParent)) // a flat parent has no such place
            return false;
        local.Transform(toParent);
    }
    return Place(local);
}

bool e3_NODE::Transform(const MATRIX3D* matrix, bool world)
{
    MATRIX3D changed;
    GetMatrix(&changed, false);
    if (world && HasPlacedParent(this)) {
        MATRIX3D parentWorld;
        parent->GetWorldMatrix(&parentWorld, 0);
        MATRIX3D moved = changed;
        moved.Transform(parentWorld);
        moved.Transform(*matrix);
        changed.SetLocalMatrix(parentWorld, moved);
    } else {
        changed.Transform(*matrix);
    }
    return Place(changed);
}

// Listeners hear of it twice, as they always have.
bool e3_NODE::Place(const MATRIX3D& local)
{
    const e3_PTR<e3_NODE> self = e3Share(this);
    if (!SetMatrix(&local, false))
        return false;
    Notify(e3_MSG_MATRIX, 0);
    return true;
}

void e3_NODE::NotifyChildsAboutTMChange()
{
    const auto tell = [this](e3_NODE* node) {
        if (node != this)
            node->Notify(e3_MSG_PARENTMATRIX, 0);
    };
    AskTree(
        this,
        [&](e3_NODE* node) {
            const e3_PTR<e3_NODE> held = e3Share(node);
            tell(node);
            node->NotifyChildsAboutTMChange();
        },
        [&](e3_NODE* node) {
            const e3_PTR<e3_NODE> held = e3Share(node);
            tell(node);
            if (scene && node->CastObject(e3_TYPE_CAMERA))
                scene->OnCameraChanged(static_cast<e3_CAMERA*>(node->object.get()), node);
        });
}
