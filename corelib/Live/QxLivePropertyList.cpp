/*
 * Owns the properties in creation order and finds them by walking the list while there are up to
 * 16. The next add builds an index of names and ids, which then stays. lastFound keeps a recent
 * hit, even in const lookups, so remove has to clear it.
 */
#include "Live/QxLivePropertyList.h"

namespace QxCore
{

namespace
{

constexpr size_t MANY = 16;

}

LivePropertyList::~LivePropertyList()
{
    for (LiveProperty* property : properties.Forwards())
        remove(*property);
}

void LivePropertyList::Index::add(LiveProperty& property)
{
    // Has to be asked before the id goes in, or every id would seem shared.
    hasSharedIDs |= ids.hasKey(property.id);
    names.set(property.name, &property, false);
    ids.set(property.id, &property);
}

void LivePropertyList::add(std::unique_ptr<LiveProperty> property)
{
    if (!index && properties.Size() == MANY) {
        auto made = std::make_unique<Index>();
        for (LiveProperty* other : properties.Forwards())
            made->add(*other);
        index = std::move(made);
    }
    properties.Add(property.get());
    try {
        if (index)
            index->add(*property);
    } catch (...) {
        // The parameter still owns the property, so the pointer that remove answers has to let go,
        // or both would delete it.
        remove(*property).release();
        throw;
    }
    property.release();
}

std::unique_ptr<LiveProperty> LivePropertyList::remove(LiveProperty& property)
{
    properties.Remove(&property);
    lastFound = nullptr;
    if (index) {
        index->names.remove(property.name, false);
        index->ids.remove(property.id);
        // The id may live on in another property. With A and B both under id 5, removing B makes A
        // answer for 5; of several, the newest wins, as it is set last.
        if (index->hasSharedIDs)
            for (LiveProperty* other : properties.Forwards())
                if (other->id == property.id)
                    index->ids.set(other->id, other);
    }
    return std::unique_ptr<LiveProperty>(&property);
}

template<typename Test> LiveProperty* LivePropertyList::search(Test test) const
{
    if (lastFound && test(*lastFound))
        return lastFound;
    for (LiveProperty* property : properties.Backwards())
        if (test(*property))
            return lastFound = property;
    return nullptr;
}

LiveProperty* LivePropertyList::find(int id) const
{
    if (lastFound && lastFound->id == id)
        return lastFound;
    if (index)
        return index->ids.find(id);
    return search([id](const LiveProperty& property) { return property.id == id; });
}

LiveProperty* LivePropertyList::find(const String& name, bool ignoreCase) const
{
    if (!index)
        return search([&](const LiveProperty& property) {
            return ignoreCase ? !property.name.ucmp(name) : property.name == name;
        });
    LiveProperty* const found = index->names.find(name, ignoreCase);
    if (found)
        lastFound = found;
    return found;
}

} // namespace QxCore
