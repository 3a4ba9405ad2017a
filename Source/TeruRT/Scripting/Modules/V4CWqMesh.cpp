#include "Scripting/Modules/V4CWqMesh.h"

#include "Graph/E3GCMaterial.h"
#include "Mesh/E3GCMesh.h"
#include "Scripting/Modules/V4CWqBoundingBox.h"
#include "Scripting/Modules/V4CWqMaterial.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"

using namespace QxCore;

V4CWqClass& V4CWqMesh::Class()
{
    static constexpr Member ROWS[] = {
        {"computeBoundingBox", 20, V4CWqBoundingBox::mClassName,
         Calls<&V4CWqMesh::ComputeBoundingBox>()},
        {"material", 21, V4CWqMaterial::mClassName, Reads<&V4CWqMesh::Material>()},
        {"renderMode", 22, "string",
         ReadsAndWrites<&V4CWqMesh::GetRenderMode, &V4CWqMesh::SetRenderMode>(REPAINTS)},
    };
    static V4CWqClass type(mClassName, ROWS, &V4CWqNode3::Class());
    return type;
}

V4CWqMesh::V4CWqMesh(V4CTeruInstance* instance, e3_NODE* node) : V4CWqMesh(Class(), instance, node)
{
}

V4CWqMesh::V4CWqMesh(V4CWqClass& type, V4CTeruInstance* instance, e3_NODE* node)
    : V4CWqNode3(type, instance, node)
{
}

V4CWqMesh::~V4CWqMesh() = default;

InterfacePtr<LiveObject> V4CWqMesh::ComputeBoundingBox(Rest)
{
    BOX3D box;
    e3_OBJECT* const mesh = GetNode()->object;
    if (!mesh || !mesh->GetBoundingBox(&box, nullptr, nullptr))
        box = {POINT3D(), POINT3D()};
    return V4CNew<V4CWqBoundingBox>(box).get();
}

// The scene may put another material in the place of an equal one.
std::optional<LiveObject*> V4CWqMesh::Material() const
{
    e3_OBJECT* const object = GetNode()->object;
    const e3_PTR<e3_MESH> mesh(object ? object->EvaluateMesh(e3_CLONE_SELF, nullptr) : nullptr);
    auto* const present = reinterpret_cast<e3_MATERIAL*>(
        mesh ? mesh->GetParam(e3_PARAM_MATERIAL, 0, e3_VALUE_BOOL) : 0);
    if (!present)
        return {};
    if (!material || material->GetMaterial() != present)
        material = V4CNew<V4CWqMaterial>(GetInstance(), present);
    return material.get();
}

std::optional<const char*> V4CWqMesh::GetRenderMode() const
{
    const e3_WORD mode = GetNode()->GetParam(e3_PARAM_RENDERMODE, 0, e3_VALUE_BOOL);
    const char* const name = V4CGetRenderModeName(static_cast<int>(mode));
    return name ? std::optional(name) : std::nullopt;
}

void V4CWqMesh::SetRenderMode(String name)
{
    if (const int mode = V4CGetRenderMode(name); mode >= 0)
        GetNode()->SetParam(e3_PARAM_RENDERMODE, mode, e3_VALUE_BOOL);
}

V4CWqClass& V4CWqClippingPlane::Class()
{
    static constexpr Member ROWS[] = {
        {"remove", 23, "undefined",
         Calls<&V4CWqClippingPlane::Remove>(REPAINTS | COUNT_BADARGUMENT)},
    };
    static V4CWqClass type(V4CWqMesh::mClassName, ROWS, &V4CWqMesh::Class());
    return type;
}

V4CWqClippingPlane::V4CWqClippingPlane(V4CTeruInstance* instance, e3_NODE* node)
    : V4CWqMesh(Class(), instance, node)
{
}

void V4CWqClippingPlane::Remove()
{
    V4CTeruInstance* const instance = GetInstance();
    if (V4CWqScene* const scene = instance ? instance->GetWqScene() : nullptr)
        scene->RemoveClippingPlane(GetNode());
}
