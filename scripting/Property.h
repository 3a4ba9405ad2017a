// The named properties of script objects. Most are a ValueProperty, which is read and written in
// place; the others ask somebody: a slot of their owner, a native class, or a live object.
//
// Reading and writing through get and put always works. What is in a hurry tests for HARDREAD or
// HARDWRITE, and without them uses the value itself.
#pragma once

#include "Live/QxLiveTypes.h"
#include "scripting/ObjectPool.h"
#include "scripting/WQVariant.h"

namespace QxCore
{
class LiveObject;
class ServiceInfo;
} // namespace QxCore

namespace QxScript
{

class Dispatcher;
struct PropInfo;
class RealEngine;

// The low 15 bits of a native member come from its table row.
enum PropertyFlag : int {
    PROP_READONLY = 0x1,
    PROP_DONTENUM = 0x2,
    PROP_DONTDELETE = 0x4,
    PROP_VOLATILE = 0x8, // fetched anew at every read
    PROP_STATIC = 0x10,  // a member of the class object, never of its instances
    PROP_METHOD = 0x20,
    PROP_ARGSTONUMBERS = 0x40, // a call turns object arguments into their default values first,
    PROP_ARGSTOTEXTS = 0x80,   // preferring numbers or texts
    PROP_SELFTONUMBER = 0x100, // this becomes its primitive value first,
    PROP_SELFTOTEXT = 0x200,   // preferring a text
    PROP_INSTANCE = 0x400,     // this must be of the class
    PROP_HIDE = 0x800,         // removes the inherited member of the same name
    PROP_CONSTRUCTOR = 0x1000,
    PROP_KEEP = 0x2000,      // a collection leaves the fetched object in place
    PROP_AUTOSTORE = 0x4000, // a changed object value is written back
    PROP_TABLEBITS = 0x7FFF,
    PROP_CACHED = 0x10000, // the value is the current result
    PROP_WATCHED = 0x20000,
    PROP_WATCHPOINT = 0x40000, // the debugger stops after a write
    PROP_INDEX = 0x200000,     // an element of a live collection
    PROP_KEPT = 0x400000,      // survives deleteProperties()
    PROP_EXPORTED = 0x800000,
    PROP_NATIVEVALUE = 0x1000000, // a native or live member that is no method
    PROP_NATIVE = 0x2000000,
    PROP_DELETED = 0x4000000,  // absent; the entry waits to be written again
    PROP_COMPUTED = 0x8000000, // the value isn't in the entry: get and put must be asked

    HARDREAD = PROP_COMPUTED | PROP_DELETED,
    HARDWRITE = HARDREAD | PROP_READONLY | PROP_WATCHED | PROP_WATCHPOINT | PROP_NATIVE,
};

// Kinds of members, for the tables of built-in classes.
constexpr int FUNCTION = PROP_METHOD;               // of whatever object
constexpr int METHOD = PROP_METHOD | PROP_INSTANCE; // of the class's own objects
constexpr int TEXT_METHOD = PROP_METHOD | PROP_ARGSTOTEXTS | PROP_SELFTOTEXT;
constexpr int NUMBER_FUNCTION = PROP_METHOD | PROP_STATIC | PROP_ARGSTONUMBERS; // as in Math
constexpr int CONSTRUCTOR = PROP_METHOD | PROP_CONSTRUCTOR;
constexpr int PROPERTY = PROP_DONTENUM | PROP_DONTDELETE | PROP_VOLATILE;
constexpr int READONLY = PROPERTY | PROP_READONLY;
constexpr int CONSTANT = READONLY | PROP_STATIC;

class Property
{
public:
    Property(Object& owner, int id, int flags)
        : id(id), flags(flags & (PROP_METHOD | PROP_INSTANCE) ? flags & ~PROP_VOLATILE : flags),
          owner(&owner)
    {
    }
    Property(const Property&) = delete;
    Property& operator=(const Property&) = delete;
    virtual ~Property() { drop(value); }
    static void* operator new(size_t size) { return ObjectPool::allocate(size); }
    static void operator delete(void* block, size_t size) { ObjectPool::release(block, size); }

    virtual Dispatcher* getOwner() const { return nullptr; }
    virtual QxCore::ServiceInfo* getServiceInfo() const = 0; // the caller releases it
    virtual Value get(Object& self) = 0;                     // the caller owns it
    virtual void put(Object& self, Value value) = 0;         // takes over value
    virtual bool erase() { return true; }
    virtual bool isPredefined() const { return false; }      // writes to it go through it
    virtual bool dropsAtCollection() const { return false; } // its value can be fetched again

    RealEngine& engine() const;
    bool isDeleted() const { return flags & PROP_DELETED; }
    void getData(QxCore::Variant& owner, int& id, QxCore::Variant& value);
    void watchPoint();

    int id;
    int flags;
    int sequence = 0; // orders the owner's properties by age
    Object* owner;    // not counted
    Property* next = nullptr;
    Value value; // of the stored kinds; of the computed ones what they answered last

protected:
    // What put stores: the owner's watch handler may replace it. Takes over value.
    Value watched(Object& self, Value value);
};

// Shows a slot of its owner: a variable of a record, or an element of an arguments object.
class RefProperty : public Property
{
public:
    RefProperty(Object& owner, int index, int id, int flags);

    QxCore::ServiceInfo* getServiceInfo() const override;
    Value get(Object& self) override;
    void put(Object& self, Value value) override;

private:
    int index;
};

class ValueProperty : public Property
{
public:
    ValueProperty(Object& owner, int id, int flags) : Property(owner, id, flags) {}
    ValueProperty(Object& owner, int id, Value value, int flags) // takes over value
        : Property(owner, id, flags)
    {
        this->value = value;
    }

    QxCore::ServiceInfo* getServiceInfo() const override;
    Value get(Object& self) override;
    void put(Object& self, Value value) override;
};

// A member of a native class, served by the class's handlers.
class DispatcherProperty : public ValueProperty
{
public:
    DispatcherProperty(Object& owner, Dispatcher& dispatcher, const PropInfo& source, int id);
    ~DispatcherProperty() override;

    Dispatcher* getOwner() const override;
    QxCore::ServiceInfo* getServiceInfo() const override;
    Value get(Object& self) override;
    void put(Object& self, Value value) override;
    bool erase() override;
    bool isPredefined() const override { return true; }
    bool dropsAtCollection() const override;

private:
    void ask(Object& self, int code, const QxCore::Array& args, QxCore::Variant& result);

    PropInfo* info; // a copy, owned
    Dispatcher* dispatcher;
};

// A member of the live object that the owner is bound to.
class LiveObjectProperty : public ValueProperty
{
public:
    LiveObjectProperty(Object& owner, QxCore::LiveObject& live, int id, int liveID,
                       QxCore::InfoType type);
    LiveObjectProperty(Object& owner, QxCore::LiveObject& live, int id, unsigned index);

    QxCore::ServiceInfo* getServiceInfo() const override;
    Value get(Object& self) override;
    void put(Object& self, Value value) override;
    bool erase() override;
    bool dropsAtCollection() const override { return !(flags & PROP_VOLATILE); }

private:
    void updateType(QxCore::LiveObject& object);

    QxCore::LiveObject* live; // only compared: the owner holds it
    int liveID;               // or the index
    QxCore::InfoType type;
};

// Where an assignment goes: the object that has or receives the property, and the property's id. It
// holds no Property, because scripts that run in between may end it.
struct PropRef {
    Property* find() const; // null when there is none

    ObjectRef object;
    int id = 0;
    // The property was looked for through the prototypes as well, so storing makes an own one.
    bool inherited = false;
};

// Whether a special entry of a native class (".index", ".number", ".name") knows the name.
bool testProperty(Object& self, Dispatcher& dispatcher, const PropInfo& info, int id);

// Puts what a handler or a live object answered into script form. When it stands for the object
// that was there before, that object is the answer again.
Value wrapResult(RealEngine& engine, Object* old, QxCore::Variant& value);

} // namespace QxScript
