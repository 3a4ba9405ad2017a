// The property table of a scriptable class: names to ids and back, kinds, what a mask lists, and
// reflection. Every object of a class keeps a manager over the class's static table; they share one
// index of its names. The first member registered at run time gives a manager tables of its own.
#pragma once

#include "Base/QxLockable.h"
#include "Base/QxRoot.h"
#include "Live/QxLiveTypes.h"

namespace QxCore
{

class LivePropertyManagerImpl;
class ServiceInfo;
class SimpleArray;
class String;

// A row; a null name ends the table. Rows may share an id (aliases) or a name (overloads, of which
// the first that a lookup may see counts).
struct LivePropertyInfo {
    const char* name;
    int id;
    int flags;        // MemberFlag
    const char* type; // type text (TypeInfo::parse), may be null
};

extern const LivePropertyInfo gInitialStaticProperties[]; // the empty table

class LivePropertyManager : public Root, public Lockable
{
public:
    LivePropertyManager();
    // The rows aren't copied, and must not change while a manager uses them.
    explicit LivePropertyManager(const LivePropertyInfo* rows);
    LivePropertyManager(const LivePropertyManager&) = delete;
    LivePropertyManager& operator=(const LivePropertyManager&) = delete;
    ~LivePropertyManager() override;

    void registerProperty(const char* name, int id, int flags, const char* type);
    void registerProperty(const String& name, int id, int flags, const char* type);
    void registerProperty(const LivePropertyInfo& row);
    // Takes the rows in place of the static table, or adds them to the tables of its own.
    void registerProperties(const LivePropertyInfo* rows);

    // 0, or 2 with id 0 and INFO_UNKNOWN.
    virtual int getIDForName(const String& name, int& id, InfoType& type, int mask) const;
    // 0, or 2 with an empty name.
    virtual int getNameForID(int id, String& name, int mask) const;
    virtual InfoType getType(int id) const;
    virtual int enumerate(SimpleArray& ids, int mask) const; // appends; always 0
    // A new record, which the caller releases, or null.
    virtual ServiceInfo* getServiceInfo(int id, int mask) const;
    bool hasOperators() const { return operators; }

private:
    LivePropertyManagerImpl* impl;
    bool operators; // some member is or was an operator method
};

} // namespace QxCore
