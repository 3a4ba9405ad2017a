// The script class "SceneObjectList": a list of the engine as scripts walk and search it. The
// entries are nodes, materials or animation ranges.
#pragma once

#include "Graph/E3GCPointer.h"
#include "Scripting/Modules/V4CWqObject.h"

class e3_COLLECTION;

class V4CWqCollection final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "SceneObjectList";
    static V4CWqClass& Class();

    enum Kind { NODES, MATERIALS, ANIMATIONS };

    V4CWqCollection(V4CTeruInstance* instance, Kind kind);

    // The list that it shows from now on, or null. Whoever owns the list takes it away in time.
    void SetCollection(e3_COLLECTION* newCollection) { collection = newCollection; }
    int GetCount() const;

private:
    const Kind kind;
    e3_COLLECTION* collection = nullptr;
};
