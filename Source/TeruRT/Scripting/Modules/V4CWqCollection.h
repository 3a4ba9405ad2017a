// The script class "SceneObjectList": a list of the scene as scripts walk, search and shorten it.
// The entries are nodes, materials or animation ranges.
#pragma once

#include "common/SearchTable.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqObject.h"

#include <deque>

class V4CWqNode3;

class V4CWqCollection final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "SceneObjectList";
    static V4CWqClass& Class();

    enum Kind {
        MESHES, // these three look out nodes
        LIGHTS,
        CAMERAS,
        NODES, // and these are the engine's own lists
        MATERIALS,
        ANIMATIONS,
    };

    V4CWqCollection(V4CTeruInstance* instance, TSCENE3D* scene, Kind kind);

    void PickAgain() { isStale = true; } // once somebody asks
    int GetCount() const;

protected:
    bool IsGone() const override { return !scene.get() || V4CWqObject::IsGone(); }

private:
    // Nothing is undefined for scripts: an entry that wasn't found, or has ended.
    using Found = Answer<QxCore::InterfacePtr<QxCore::LiveObject>>;

    bool IsPicked() const { return kind <= CAMERAS; }
    void Pick() const;
    e3_COLLECTION* GetEngineList() const; // null while there is nothing in it
    e3_EXTENSION* At(int index) const;    // null for a node that has ended
    Found Show(e3_EXTENSION* entry) const;
    bool IsMissing() const { return !IsPicked() && !GetEngineList(); }
    bool IsIndexValid(int index) const { return index >= 0 && index < GetCount(); }
    template<class Value, class Read>
    Found FindLast(SearchTable& table, unsigned valueChanges, const Value& wanted, Read read) const;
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
    mutable std::deque<e3_LINK<e3_NODE>> picked;
    mutable bool isStale = true;
    mutable unsigned changes = 0; // of the list, by scripts or because it was stale
    SearchTable names, ids;
};
