// The script class "Node3", base of all nodes that scripts see. Each engine node has one script
// object, made when somebody first asks for it, so that scripts can compare nodes and keep things
// on them. The node's user word points at it, and the cache holds it until the node ends; what
// scripts have added stays readable afterwards.
#pragma once

#include "Graph/E3GCNode.h"
#include "Scripting/Modules/V4CWqSceneObject.h"

class V4CWqColor;
class V4CWqMatrix4x4;

class V4CWqNode3 : public V4CWqSceneObject
{
public:
    static constexpr char mClassName[] = "Node3";
    static V4CWqClass& Class();

    // A plain node; derived classes have the next one. Only the cache makes them.
    V4CWqNode3(V4CTeruInstance* instance, e3_NODE* node);
    ~V4CWqNode3() override;

    // The script object of a node, of the class that its payload calls for (Mesh, Light, Camera,
    // Bone, Sprite or Node3). Null for null. The caller gets no reference.
    static V4CWqNode3* GetLiveObjectForNode(e3_NODE* node, V4CTeruInstance* instance);

    e3_NODE* GetNode() const; // null once it has ended
    bool isHitEnabled() const { return hitEnabled; }

protected:
    V4CWqNode3(V4CWqClass& type, V4CTeruInstance* instance, e3_NODE* node);

private:
    // The node holds its script object from now on: the maker's reference.
    static V4CWqNode3* Keep(V4CWqNode3* made);

    void SetHitEnabled(Loose<bool> on) { hitEnabled = on.value; }
    bool IsVisible() const;
    void SetVisible(bool on);
    void Detach();
    V4CWqNode3* FirstChild() const;
    V4CWqNode3* NextSibling() const;
    V4CWqObject* Parent() const; // of the root: the Scene object
    V4CWqMatrix4x4* Transform() const;
    V4CWqColor* WireframeColor() const;

    const bool hasWireframeColor;                           // a plain one has none
    bool hitEnabled = true;                                 // the scene's hit test reports it
    mutable QxCore::InterfacePtr<V4CWqMatrix4x4> transform; // these are made when first read
    mutable QxCore::InterfacePtr<V4CWqColor> wireframeColor;
};
