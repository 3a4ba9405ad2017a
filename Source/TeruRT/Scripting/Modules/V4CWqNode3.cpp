#include "Scripting/Modules/V4CWqNode3.h"

#include "Animation/E3GCControl.h"
#include "Graph/E3GCObject.h"
#include "Scripting/Modules/V4CWqBone.h"
#include "Scripting/Modules/V4CWqCamera.h"
#include "Scripting/Modules/V4CWqColor.h"
#include "Scripting/Modules/V4CWqLight.h"
#include "Scripting/Modules/V4CWqMatrix4x4.h"
#include "Scripting/Modules/V4CWqMesh.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"

namespace
{

// Listens to every node that has a script object, and lets go of that object when the node ends.
class NodeEnds final : public e3_REFTARGET
{
public:
    const char* GetInterfaceName() override { return "script objects of nodes"; }
    int OnNotify(e3_REFSOURCE* node, uint32_t message, e3_WORD) override
    {
        if (message == e3_MSG_DESTROYED) {
            const e3_WORD script = std::exchange(node->userword, 0);
            reinterpret_cast<V4CWqNode3*>(script)->release();
        }
        return 0;
    }
};

V4CWqNode3* Make(e3_NODE* node, V4CTeruInstance* instance)
{
    switch (node->object ? node->object->GetType() : e3_TYPE_ANY) {
    case e3_TYPE_MESH:
    case e3_TYPE_MODIFIER: // shows a mesh, too, such as one that bones move
        if (node->scene && node == node->scene->clipPlaneNode)
            return new V4CWqClippingPlane(instance, node);
        return new V4CWqMesh(instance, node);
    case e3_TYPE_LIGHT:
        return new V4CWqLight(instance, node);
    case e3_TYPE_CAMERA:
        return new V4CWqCamera(instance, node);
    case e3_TYPE_BONE:
        return new V4CWqBone(instance, node);
    case e3_TYPE_SPRITE:
        return new V4CWqSprite(instance, node);
    default:
        return new V4CWqNode3(instance, node);
    }
}

} // namespace

V4CWqClass& V4CWqNode3::Class()
{
    static constexpr Member ROWS[] = {
        {"detachFromCurrentAnimation", 5, "undefined", Calls<&V4CWqNode3::Detach>()},
        {"firstChild", 6, mClassName, Reads<&V4CWqNode3::FirstChild>()},
        {"hitEnabled", 7, "boolean",
         ReadsAndWrites<&V4CWqNode3::isHitEnabled, &V4CWqNode3::SetHitEnabled>()},
        {"info", 8, "string", Reads<&V4CWqNode3::Info>()},
        {"name", 9, "string", ReadsAndWrites<&V4CWqNode3::Name, &V4CWqNode3::SetName>()},
        {"nextSibling", 10, mClassName, Reads<&V4CWqNode3::NextSibling>()},
        {"objectGUID", 11, "string", ReadsAndWrites<&V4CWqNode3::Guid, &V4CWqNode3::SetGuid>()},
        {"objectID", 12, "number", ReadsAndWrites<&V4CWqNode3::Id, &V4CWqNode3::SetId>()},
        {"opacity", 13, "number",
         ReadsAndWrites<&V4CWqNode3::Param<e3_PARAM_OPACITY>,
                        &V4CWqNode3::SetParam<e3_PARAM_OPACITY>>(REPAINTS)},
        {"parent", 14, mClassName, Reads<&V4CWqNode3::Parent>()},
        {"transform", 15, V4CWqMatrix4x4::mClassName, Reads<&V4CWqNode3::Transform>()},
        {"wireframeColor", 19, V4CWqColor::mClassName, Reads<&V4CWqNode3::WireframeColor>()},
        {"visible", 18, "boolean",
         ReadsAndWrites<&V4CWqNode3::IsVisible, &V4CWqNode3::SetVisible>(REPAINTS)},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqNode3::V4CWqNode3(V4CTeruInstance* instance, e3_NODE* node)
    : V4CWqSceneObject(Class(), instance, node), hasWireframeColor(false)
{
}

V4CWqNode3::V4CWqNode3(V4CWqClass& type, V4CTeruInstance* instance, e3_NODE* node)
    : V4CWqSceneObject(type, instance, node), hasWireframeColor(true)
{
}

V4CWqNode3::~V4CWqNode3() = default;

V4CWqNode3* V4CWqNode3::GetLiveObjectForNode(e3_NODE* node, V4CTeruInstance* instance)
{
    if (!node)
        return nullptr;
    return node->userword ? reinterpret_cast<V4CWqNode3*>(node->userword)
                          : Keep(Make(node, instance));
}

V4CWqNode3* V4CWqNode3::Keep(V4CWqNode3* made)
{
    static NodeEnds ends;
    made->GetNode()->userword = reinterpret_cast<e3_WORD>(made);
    made->GetNode()->AddRefTarget(&ends);
    return made;
}

e3_NODE* V4CWqNode3::GetNode() const { return static_cast<e3_NODE*>(GetObject()); }

bool V4CWqNode3::IsVisible() const { return !(GetNode()->flags & e3_FLAG_HIDDEN); }

void V4CWqNode3::SetVisible(bool on) { GetNode()->SetParam(e3_PARAM_VISIBLE, on, e3_VALUE_BOOL); }

void V4CWqNode3::Detach() { GetNode()->RemoveController(e3_PROP_TRANSFORM); }

V4CWqNode3* V4CWqNode3::FirstChild() const
{
    return GetLiveObjectForNode(GetNode()->firstChild, GetInstance());
}

V4CWqNode3* V4CWqNode3::NextSibling() const
{
    return GetLiveObjectForNode(GetNode()->next, GetInstance());
}

V4CWqObject* V4CWqNode3::Parent() const
{
    V4CTeruInstance* const instance = GetInstance();
    if (e3_NODE* const parent = GetNode()->parent)
        return GetLiveObjectForNode(parent, instance);
    return instance ? instance->GetWqScene() : nullptr;
}

V4CWqMatrix4x4* V4CWqNode3::Transform() const
{
    if (!transform)
        transform = V4CNew<V4CWqMatrix4x4Owned>(GetInstance(), GetNode()).get();
    return transform.get();
}

V4CWqColor* V4CWqNode3::WireframeColor() const
{
    if (!wireframeColor && hasWireframeColor)
        wireframeColor =
            V4CNew<V4CWqColorOwned>(GetInstance(), GetNode(), V4E_COLOR_WIRE, false).get();
    return wireframeColor.get();
}
