/*
 * Maps names to ids and back for a class, in one of two forms behind LivePropertyManagerImpl. A
 * manager starts on a static table, whose name index is shared under a lock and counted by its
 * users. The first registerProperty copies the rows into a DynamicPropertyManager, and from then
 * on the manager stays with its own tables. getStaticPropertyList tells the forms apart, as it is
 * null just for the second. Lookups go through impl, where a mask, if there is one, narrows by
 * language what is seen.
 */
#include "Live/QxLivePropertyManager.h"

#include "Base/QxErrorCode.h"
#include "Live/QxClassInfo.h"
#include "Values/QxHashTable.h"
#include "Values/QxSparseArray.h"

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

namespace QxCore
{

const LivePropertyInfo gInitialStaticProperties[] = {{}};

namespace
{

InfoType kindOf(int flags) { return static_cast<InfoType>(flags & MEMBER_KIND); }

// The mask must be this one value; with any further bit the case counts.
bool ignoresCase(int mask) { return mask == SELECT_IGNORECASE; }

bool speaks(int flags, int mask)
{
    // A member without language bits is seen by every mask.
    return !(flags & MEMBER_LANGUAGES) || flags & mask & MEMBER_LANGUAGES;
}

// Whether enumerate lists a member.
bool entryMatches(unsigned flags, unsigned mask)
{
    if (!speaks(flags, mask))
        return false;
    switch (kindOf(flags)) {
    case INFO_READWRITE:
        flags |= SELECT_READWRITE;
        break;
    case INFO_READONLY:
        flags |= SELECT_READONLY;
        break;
    case INFO_METHOD:
        flags |= SELECT_METHODS;
        break;
    default:
        break;
    }
    // A member needs one included bit and no excluded one. Without SELECT_DONTENUM in the mask, a
    // MEMBER_DONTENUM method stays out even if SELECT_METHODS is there; with it, that flag alone
    // can bring the member in, whatever its kind.
    unsigned included = mask & 0xFF000000, excluded = 0;
    (mask & SELECT_CONSTRUCTORS ? included : excluded) |= MEMBER_CONSTRUCTOR;
    (mask & SELECT_DONTENUM ? included : excluded) |= MEMBER_DONTENUM;
    return flags & included && !(flags & excluded);
}

ServiceInfo* makeServiceInfo(int id, const String& name, int flags, const char* type)
{
    // The record is freed if setup throws; afterwards the caller owns it.
    auto info = std::make_unique<PropServiceInfo>();
    info->setup(id, name, kindOf(flags), STATE_VOLATILE, type);
    return info.release();
}

} // namespace

class LivePropertyManagerImpl : public Root
{
public:
    virtual int getIDForName(const String& name, int& id, InfoType& type, int mask) const = 0;
    virtual int getNameForID(int id, String& name, int mask) const = 0;
    virtual InfoType getType(int id) const = 0;
    virtual void enumerate(SimpleArray& ids, int mask) const = 0;
    virtual ServiceInfo* getServiceInfo(int id, int mask) const = 0;
    // Null means a DynamicPropertyManager, and LivePropertyManager casts impl by this answer. A
    // new kind of impl has to keep to it.
    virtual const LivePropertyInfo* getStaticPropertyList() const { return nullptr; }
    virtual void release() { delete this; }
};

namespace
{

// A static table with an index of its names. All managers over one table share it: it appears with
// the first of them and goes with the last, so that the memory of a table may be used again.
class StaticPropertyManager : public LivePropertyManagerImpl
{
public:
    static StaticPropertyManager* share(const LivePropertyInfo* rows)
    {
        // Looking and adding happen under one lock, so two threads that start on the same rows get
        // one table and not two.
        Locked hold(LOCK_FACTORIES);
        StaticPropertyManager*& first = chain(rows);
        for (StaticPropertyManager* table = first; table; table = table->next) {
            if (table->rows == rows) {
                ++table->users;
                return table;
            }
        }
        auto* const table = new StaticPropertyManager(rows);
        table->next = first;
        return first = table;
    }

    void release() override
    {
        Locked hold(LOCK_FACTORIES);
        if (--users)
            return;
        StaticPropertyManager** link = &chain(rows);
        // No test for the end is needed: a table stands in its chain from share until its last
        // user leaves.
        while (*link != this)
            link = &(*link)->next;
        *link = next;
        delete this;
    }

    int getIDForName(const String& name, int& id, InfoType& type, int mask) const override
    {
        // The index hashes the exact units of a name, so a search without case has to go through
        // the rows.
        const LivePropertyInfo* const row =
            ignoresCase(mask) ? scan(name, mask) : lookUp(name, mask);
        id = row ? row->id : 0;
        type = row ? kindOf(row->flags) : INFO_UNKNOWN;
        return row ? 0 : ERR_UNDEFINED;
    }

    int getNameForID(int id, String& name, int mask) const override
    {
        const LivePropertyInfo* const row = find(id);
        if (row && speaks(row->flags, mask)) {
            name = row->name;
            return 0;
        }
        name.erase();
        return ERR_UNDEFINED;
    }

    InfoType getType(int id) const override
    {
        const LivePropertyInfo* const row = find(id);
        return row ? kindOf(row->flags) : INFO_UNKNOWN;
    }

    void enumerate(SimpleArray& ids, int mask) const override
    {
        for (const LivePropertyInfo* row = rows; row->name; ++row) {
            if (entryMatches(row->flags, mask))
                ids.append(row->id);
        }
    }

    ServiceInfo* getServiceInfo(int id, int mask) const override
    {
        const LivePropertyInfo* const row = find(id);
        return row && speaks(row->flags, mask)
                   ? makeServiceInfo(id, row->name, row->flags, row->type)
                   : nullptr;
    }

    const LivePropertyInfo* getStaticPropertyList() const override { return rows; }
    bool hasOperators() const { return operators; }

private:
    struct Entry {
        String name;
        const LivePropertyInfo* row = nullptr;
    };

    explicit StaticPropertyManager(const LivePropertyInfo* rows) : rows(rows)
    {
        size_t count = 0;
        for (; rows[count].name; ++count)
            operators |= isOperatorID(rows[count].id);
        // At least four slots a row: 5 rows need 20 and get 32. Even an empty table has 4, so a
        // search can't miss a free slot, which is what ends it.
        size_t size = 4;
        while (size < 4 * count)
            size *= 2;
        // home masks by the size of index, so this has to come before the first name is placed.
        index.resize(size);
        for (const LivePropertyInfo* row = rows; row->name; ++row) {
            const String name(row->name);
            size_t slot = home(name);
            while (index[slot].row)
                slot = (slot + 1) & (size - 1);
            index[slot] = {name, row};
        }
    }

    static StaticPropertyManager*& chain(const LivePropertyInfo* rows)
    {
        static StaticPropertyManager* chains[128];
        // Tables may meet in one chain, so share compares rows as well. Call this with
        // LOCK_FACTORIES held.
        return chains[reinterpret_cast<uintptr_t>(rows) / sizeof(LivePropertyInfo) % 128];
    }

    // Where the search for a name begins. A few units tell the names of a class apart.
    size_t home(const String& name) const
    {
        const int length = name.length();
        if (!length)
            return 0;
        // For "length" the units are l, g, h and t, with 6 added. A name of one unit uses that
        // unit four times, since the last index stays at 0 and not -1. Names that collide only
        // cost steps, as lookUp compares them in full.
        const unsigned hash = name[0] + 31u * name[length / 2] + 1009u * name[length - 1] +
                              32003u * name[length - 1 - (length > 1)] + length;
        return (hash * 0x9E3779B1 >> 16) & (index.size() - 1);
    }

    // Rows of one name stand in the index in the order of the table.
    const LivePropertyInfo* lookUp(const String& name, int mask) const
    {
        for (size_t slot = home(name); const LivePropertyInfo* const row = index[slot].row;
             slot = (slot + 1) & (index.size() - 1)) {
            // A row that the mask can't see doesn't end the search, since a later overload of the
            // name may fit.
            if (index[slot].name == name && speaks(row->flags, mask))
                return row;
        }
        return nullptr;
    }

    const LivePropertyInfo* scan(const String& name, int mask) const
    {
        for (const LivePropertyInfo* row = rows; row->name; ++row) {
            if (!name.ucmp(row->name) && speaks(row->flags, mask))
                return row;
        }
        return nullptr;
    }

    const LivePropertyInfo* find(int id) const
    {
        // An id is answered by its first row, so of two aliases the upper one gives the name and
        // the kind.
        for (const LivePropertyInfo* row = rows; row->name; ++row) {
            if (row->id == id)
                return row;
        }
        return nullptr;
    }

    const LivePropertyInfo* rows;
    std::vector<Entry> index; // by name; a power of two, mostly empty
    bool operators = false;
    int users = 1;
    StaticPropertyManager* next = nullptr;
};

struct dynPropNameInfo : Root {
    dynPropNameInfo(int id, int flags) : id(id), flags(flags) {}

    int id;
    int flags;
};

struct propIDInfo : Root {
    propIDInfo(int flags, const char* type) : flags(flags), type(type ? type : "") {}

    int flags;
    std::string type;
    String name; // the one that it got last
    // 0, 1 or MANYNAMES; only at 1 is name sure to lead back to this id.
    int names = 0;
};

// Names and ids registered at run time. An id keeps its first kind and type text.
class DynamicPropertyManager : public LivePropertyManagerImpl
{
public:
    ~DynamicPropertyManager() override
    {
        // The tables hold plain pointers, so the records have to be destroyed here.
        names.forEach(names.destroy, 0);
        ids.forEach(ids.destroy, 0);
    }

    void registerProperty(const String& name, int id, int flags, const char* type)
    {
        propIDInfo* known = ids.find(id);
        if (known) {
            // enumerate goes by these merged languages, the lookups by the flags of each name.
            known->flags |= flags & MEMBER_LANGUAGES;
        } else {
            auto info = std::make_unique<propIDInfo>(flags, type);
            ids.set(id, info.get());
            // Released only after set, so that a throwing set frees it.
            known = info.release();
        }
        if (name.isEmpty())
            return;
        auto info = std::make_unique<dynPropNameInfo>(id, flags);
        const std::unique_ptr<dynPropNameInfo> previous(names.remove(name, false));
        // The old id can't rely on its stored name any more. When "a" moves from id 1 to a new id
        // 2, id 1 goes to MANYNAMES and getNameForID(1) searches all names, while id 2 counts 1
        // and takes the short way.
        if (previous)
            ids.find(previous->id)->names = MANYNAMES;
        names.set(name, info.get(), false);
        info.release();
        known->name = name;
        known->names = std::min(known->names + 1, MANYNAMES);
    }

    void registerProperties(const LivePropertyInfo* rows)
    {
        for (; rows->name; ++rows)
            registerProperty(rows->name, rows->id, rows->flags, rows->type);
    }

    int getIDForName(const String& name, int& id, InfoType& type, int mask) const override
    {
        const dynPropNameInfo* const info = names.find(name, ignoresCase(mask));
        // Unlike static rows, these names are also seen by a mask without languages.
        if (info && (speaks(info->flags, mask) || (info->flags & mask) == mask)) {
            id = info->id;
            // The kind is that of the id, even if this name was registered with another.
            type = getType(id);
            return 0;
        }
        id = 0;
        type = INFO_UNKNOWN;
        return ERR_UNDEFINED;
    }

    int getNameForID(int id, String& name, int mask) const override
    {
        const propIDInfo* const known = ids.find(id);
        // One name that has never been taken away: its record exists, so find needs no null test.
        if (known && known->names == 1) {
            const dynPropNameInfo* const info = names.find(known->name, false);
            if (speaks(info->flags, mask)) {
                name = known->name;
                return 0;
            }
        } else if (known && known->names) {
            // Several names, or one lost: look through them all for the first that still belongs
            // to id and that the mask sees.
            TSimpleArray<const String> keys;
            names.getKeys(keys);
            for (int i = 0; i < keys.size(); ++i) {
                const dynPropNameInfo* const info = names.find(*keys[i], false);
                if (info->id == id && speaks(info->flags, mask)) {
                    name = *keys[i];
                    return 0;
                }
            }
        }
        name.erase();
        return ERR_UNDEFINED;
    }

    InfoType getType(int id) const override
    {
        const propIDInfo* const info = ids.find(id);
        return info ? kindOf(info->flags) : INFO_UNKNOWN;
    }

    void enumerate(SimpleArray& out, int mask) const override
    {
        SimpleArray keys;
        ids.getKeys(keys);
        for (int i = 0; i < keys.size(); ++i) {
            const int id = static_cast<int>(keys[i]);
            // Lists an id once, where the static table lists it once for each matching row.
            if (entryMatches(ids.find(id)->flags, mask))
                out.append(id);
        }
    }

    ServiceInfo* getServiceInfo(int id, int mask) const override
    {
        String name;
        if (getNameForID(id, name, mask))
            return nullptr;
        const propIDInfo* const info = ids.find(id);
        return makeServiceInfo(id, name, info->flags, info->type.c_str());
    }

private:
    static constexpr int MANYNAMES = 2; // or one that has gone to another id

    THashTable<dynPropNameInfo> names;
    TSparseArray<propIDInfo> ids;
};

} // namespace

LivePropertyManager::LivePropertyManager() : LivePropertyManager(gInitialStaticProperties) {}

LivePropertyManager::LivePropertyManager(const LivePropertyInfo* rows)
{
    StaticPropertyManager* const table = StaticPropertyManager::share(rows);
    impl = table;
    operators = table->hasOperators();
}

LivePropertyManager::~LivePropertyManager() { impl->release(); }

void LivePropertyManager::registerProperty(const char* name, int id, int flags, const char* type)
{
    registerProperty(String(name), id, flags, type);
}

void LivePropertyManager::registerProperty(const String& name, int id, int flags, const char* type)
{
    if (const LivePropertyInfo* const rows = impl->getStaticPropertyList()) {
        auto own = std::make_unique<DynamicPropertyManager>();
        // The rows are copied before the shared table is let go, and impl changes last, so a throw
        // on the way leaves the manager on its static table.
        own->registerProperties(rows);
        operators = static_cast<StaticPropertyManager*>(impl)->hasOperators();
        impl->release();
        impl = own.release();
    }
    static_cast<DynamicPropertyManager*>(impl)->registerProperty(name, id, flags, type);
    operators |= isOperatorID(id);
}

void LivePropertyManager::registerProperty(const LivePropertyInfo& row)
{
    registerProperty(row.name, row.id, row.flags, row.type);
}

void LivePropertyManager::registerProperties(const LivePropertyInfo* rows)
{
    if (impl->getStaticPropertyList()) {
        // share comes before release: with the same rows again the count goes from 1 to 2 and
        // back, and the index isn't torn down and rebuilt.
        StaticPropertyManager* const table = StaticPropertyManager::share(rows);
        impl->release();
        impl = table;
    } else {
        // Own tables are never traded back; the rows are added one by one.
        for (; rows->name; ++rows)
            registerProperty(*rows);
    }
}

int LivePropertyManager::getIDForName(const String& name, int& id, InfoType& type, int mask) const
{
    return impl->getIDForName(name, id, type, mask);
}

int LivePropertyManager::getNameForID(int id, String& name, int mask) const
{
    return impl->getNameForID(id, name, mask);
}

InfoType LivePropertyManager::getType(int id) const { return impl->getType(id); }

int LivePropertyManager::enumerate(SimpleArray& ids, int mask) const
{
    impl->enumerate(ids, mask);
    return 0;
}

ServiceInfo* LivePropertyManager::getServiceInfo(int id, int mask) const
{
    return impl->getServiceInfo(id, mask);
}

} // namespace QxCore
