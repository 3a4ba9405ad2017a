// The dynamic properties of a live object, in the order of their creation. Names are unique; an id
// may be shared, then the property that was found last answers for it.
#pragma once

#include "common/ChangingList.h"
#include "Live/QxLiveProperty.h"
#include "Values/QxHashTable.h"
#include "Values/QxSparseArray.h"

#include <memory>

namespace QxCore
{

class LivePropertyList
{
public:
    LivePropertyList() = default;
    ~LivePropertyList();

    void add(std::unique_ptr<LiveProperty> property);
    std::unique_ptr<LiveProperty> remove(LiveProperty& property);

    LiveProperty* find(int id) const;
    LiveProperty* find(const String& name, bool ignoreCase) const;

    // For the head of a range-based for. The properties may change and end meanwhile.
    ChangingList<LiveProperty*>::Walk all() const { return properties.Forwards(); }

private:
    // Of an object with many properties, which a script uses as a table.
    struct Index {
        void add(LiveProperty& property);

        THashTable<LiveProperty> names;
        TSparseArray<LiveProperty> ids;
        bool hasSharedIDs = false;
    };

    template<typename Test> LiveProperty* search(Test test) const;

    mutable ChangingList<LiveProperty*> properties; // owned
    std::unique_ptr<Index> index;
    mutable LiveProperty* lastFound = nullptr;
};

} // namespace QxCore
