#include "Graph/E3GCTargetNode.h"

#include "Graph/E3GCNode.h"
#include "Math/E3GCMatrix3d.h"

bool e3_TARGETNODE::Set(e3_REFTARGET* owner, e3_NODE* newNode)
{
    if (newNode == node)
        return false;
    if (node)
        node->RemoveRefTarget(owner);
    node = newNode;
    if (node)
        node->AddRefTarget(owner);
    return true;
}

int e3_TARGETNODE::OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter)
{
    if (source != node)
        return 0;
    if (message == e3_MSG_DESTROYED)
        node = nullptr;
    if (message != e3_MSG_QUERYREMOVE)
        return 0;
    *reinterpret_cast<int*>(parameter) = 1;
    return 1;
}

POINT3D e3_TARGETNODE::GetPlace() const
{
    MATRIX3D world;
    node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    return world.PointTransform(POINT3D());
}
