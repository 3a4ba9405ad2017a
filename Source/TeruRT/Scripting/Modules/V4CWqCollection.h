// The script class "SceneObjectList": a list of the scene as scripts walk, search and shorten it.
// The entries are nodes, materials or animation ranges.
#pragma once

#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqObject.h"

#include <vector>

class V4CWqNode3;

class V4CWqCollection final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "SceneObjectList";
    static V4CWqClass& Class();

    enum Kind {
        PICKED, // nodes that the Scene object has looked out
        NODES,  // these are the engine's own lists
        MATERIALS,
        ANIMATIONS,
    };

    V4CWqCollection(V4CTeruInstance* instance, TSCENE3D* scene, Kind kind);

    void Pick(std::vector<e3_LINK<e3_NODE>> nodes) { picked = std::move(nodes); }
    int GetCount() const;

protected:
    bool IsGone() const override { return !scene.get() || V4CWqObject::IsGone(); }

private:
    // Nothing is undefined for scripts: an entry that wasn't found, or has ended.
    using Found = Answer<QxCore::InterfacePtr<QxCore::LiveObject>>;

    e3_COLLECTION* GetEngineList() const; // null while there is nothing in it
    e3_EXTENSION* At(int index) const;    // null for a node that has ended
    Found Show(e3_EXTENSION* entry) const;
    bool IsMissing() const { return kind != PICKED && !GetEngineList(); }
    bool IsIndexValid(int index) const { return index >= 0 && index < GetCount(); }
    template<class Test> Found FindLast(Test test) const;
    void Remove(int index);
    void Repaint() const;

    Found ByIndex(double number);
    Found ByName(QxCore::String name);
    Found ByGuid(QxCore::String text);
    Found ById(double number);
    void RemoveAll(Rest);
    QxCore::ErrorCode RemoveByIndex(double number);
    QxCore::ErrorCode RemoveItem(V4CWqNode3* node);

    const e3_LINK<TSCENE3D> scene;
    const Kind kind;
    std::vector<e3_LINK<e3_NODE>> picked;
};
