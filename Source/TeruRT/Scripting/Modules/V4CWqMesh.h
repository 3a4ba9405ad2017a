// The script classes "Mesh" and "ClippingPlane". The plane calls itself a Mesh, and can remove
// itself from the scene.
#pragma once

#include "Scripting/Modules/V4CWqNode3.h"

class V4CWqMaterial;

class V4CWqMesh : public V4CWqNode3
{
public:
    static constexpr char mClassName[] = "Mesh";
    static V4CWqClass& Class();

    V4CWqMesh(V4CTeruInstance* instance, e3_NODE* node);
    ~V4CWqMesh() override;

protected:
    V4CWqMesh(V4CWqClass& type, V4CTeruInstance* instance, e3_NODE* node);

private:
    QxCore::InterfacePtr<QxCore::LiveObject> ComputeBoundingBox(Rest); // in the mesh's own space
    std::optional<QxCore::LiveObject*> Material() const;
    std::optional<const char*> GetRenderMode() const;
    void SetRenderMode(QxCore::String name);

    mutable QxCore::InterfacePtr<V4CWqMaterial> material; // of the material that was read last
};

class V4CWqClippingPlane final : public V4CWqMesh
{
public:
    static constexpr char mClassName[] = "ClippingPlane"; // only in type texts
    static V4CWqClass& Class();

    V4CWqClippingPlane(V4CTeruInstance* instance, e3_NODE* node);

private:
    void Remove();
};
