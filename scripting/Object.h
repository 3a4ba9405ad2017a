// The script object: a list of properties, array elements in a dense block, a counted link to its
// prototype, and perhaps a native class or a live object behind it. Everything that scripts can
// hold is one or derives from it. Scripts make many small ones, so what few of them need lies
// beside them in an ObjectData.
//
// An index lives in the block of elements or in the list, never in both. Whoever asks for the
// Property of an element moves it into the list; read and write never do.
//
// Any call that may run scripts (getters, live objects, the end of an object) can change or end
// properties and elements: look them up again afterwards.
#pragma once

#include "Base/QxErrorCode.h"
#include "Live/QxMessage.h"
#include "Live/QxStubObject.h"
#include "scripting/Property.h"
#include "scripting/SymbolID.h"
#include "scripting/WQVariant.h"
#include "Values/QxSimpleArray.h"
#include "Values/QxSparseArray.h"

namespace QxCore
{
class ClassInfo;
}

namespace QxScript
{

class Function;
class ScriptClassInfo;

// Ids with a meaning of their own. All others are given by hosts.
enum ObjectID : int {
    ID_GLOBAL = -1,
    ID_PROTOTYPE = -2, // of a native class, or its singleton
    ID_ARGUMENTS = -9,
    ID_RECORD = -10, // a Workspace
};

// What addEnumProperties, getProperties and getObjectProperties list.
enum EnumRequest : unsigned {
    ENUM_METHODS = 0x80000000,
    ENUM_READONLY = 0x40000000,
    ENUM_WRITABLE = 0x20000000,
    ENUM_CONSTRUCTORS = 0x10000000,
    ENUM_HIDDEN = 0x8000000,   // also what isn't enumerable
    ENUM_OWN = 0x4000000,      // without the prototypes
    ENUM_SCRIPTED = 0x2000000, // without native members
    ENUM_FORIN = 0x60010000,   // what for (x in o) visits
};

// What few objects need. It is made on first use.
struct ObjectData : public QxCore::Root, public QxCore::Listener {
    explicit ObjectData(Object& owner) : owner(owner) {}
    ~ObjectData() override;
    void erase();
    bool notify(QxCore::Message& message) override; // of the live object

    // From an id to its newest entry in the list of properties.
    struct Index {
        Property*& at(int id);

        uint32_t mask;
        uint32_t used;
        Property* entries[1];
    };

    Object& owner;
    QxCore::LiveObject* live = nullptr; // one reference
    Index* index = nullptr;
    int operators = 0; // own properties whose name is an operator
    WQVariant value;   // the primitive of a wrapper object
    Dispatcher* dispatcher = nullptr;
    QxCore::TSparseArray<ObjectRef> watches; // handlers by property id; owned
    // A value object writes itself back here after each change.
    int autostoreID = 0;
    ObjectRef autostoreObject;
    ScriptClassInfo* classInfo = nullptr;
    bool dotProperties = true; // the class may answer any name
};

class Object : public QxCore::StubObject
{
public:
    // Why an access must take the described road; 0 means that properties, elements and
    // prototypes are all there is.
    enum Special : uint8_t {
        BOUND = 0x1,      // to a live object
        SERVED = 0x2,     // by a native class, as its prototype or as the global object
        OVERRIDDEN = 0x4, // the class has look-ups of its own
        WATCHED = 0x8,
        AUTOSTORED = 0x10,
        INVALID = 0x20,
    };
    enum CallKind : uint8_t { NOTCALLABLE, SCRIPTED, NATIVE }; // SCRIPTED: a jsFunction

    explicit Object(RealEngine& engine); // a plain object with one reference, the creator's
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;
    ~Object() override;
    static void* operator new(size_t size) { return ObjectPool::allocate(size); }
    static void operator delete(void* block, size_t size) { ObjectPool::release(block, size); }

    // --- Reading and writing, as scripts do it

    // The value of a property, own or inherited, which the caller owns. False, and undefined, when
    // there is none.
    bool read(int id, Value& out);
    bool readElement(unsigned index, Value& out);
    Value get(int id)
    {
        Value value;
        read(id, value);
        return value;
    }
    // These take over value. What is read only stays as it is.
    void write(int id, Value value) { write(id, value, 0); }
    void write(int id, Value value, int flagsOfNew);
    void writeElement(unsigned index, Value value);
    bool has(int id); // own or inherited
    bool hasOwn(int id);

    // --- The plain store: no prototypes, native members or scripts. For what is in a hurry and has
    // looked at special before.
    Property* own(int id) const // also a deleted one
    {
        return isIndexed() ? findIndexed(id) : listedProperty(id);
    }
    bool isIndexed() const { return listed > LISTEDMOST; }
    Property* listedProperty(int id) const // of an object without an index
    {
        Property* property = properties;
        while (property && property->id != id)
            property = property->next;
        return property;
    }
    Value* element(unsigned at) const
    {
        return elements && at < elements->count && elements->values[at].tag != Value::HOLE
                   ? &elements->values[at]
                   : nullptr;
    }
    // Where an own value lies that may simply be overwritten, or null.
    Value* place(int id) const
    {
        if (special)
            return nullptr;
        Value* const value = isIntegerSymbol(id) ? element(id & SYMBOL_INDEXMASK) : nullptr;
        if (value)
            return value;
        Property* const property = own(id);
        return property && !(property->flags & HARDWRITE) ? &property->value : nullptr;
    }
    // An own property of this id must not exist, or it hides behind the new one. Takes over value.
    ValueProperty* append(int id, Value value, int flags);
    // The element must not exist. False when it belongs into the list. Takes over value then only
    // when it answers true.
    bool appendElement(unsigned at, Value value);
    unsigned elementCount() const { return elements ? elements->count : 0; } // of the block

    // --- Properties as objects
    virtual Property* findProperty(int id, bool includeDeleted); // own ones
    Property* lookupProperty(int id);                            // inherited and native ones
    virtual Property* propHasProperty(int id, bool ownOnly);
    Property* propGet(int id, WQVariant& result);
    // With search, an existing property is written to; without, a new own one is made.
    Property* propPut(int id, const WQVariant& value, bool search, int flags);
    Property* propPut(Property& property, const WQVariant& value);
    virtual bool propDelete(int id, bool force);

    Property* createProperty(Dispatcher& dispatcher, const PropInfo& info, int id);
    Property* createProperty(int id, const WQVariant& value, int flags);
    Property* createProperty(int id, int flags);
    Property* createRefProperty(int id, int index, int flags);
    void addProperty(Property& property, bool revive);
    void setFlags(Property& property, int flags); // tells whoever remembers the property

    void preloadProperties(Dispatcher* dispatcher); // makes a native class's members own ones
    void deleteProperties(int mode); // 0 keeps functions and permanent ones, 1 functions, 2 neither
    void deleteProperties();
    void deleteIndexProperties(unsigned from, unsigned to); // both included

    // --- Calls. The first forms are for this engine: arguments are the caller's, the answer is
    // owned.
    virtual Value call(Value self, const Value* args, int count);
    virtual void propCall(Object& self, const QxCore::Array& args, WQVariant& result);
    virtual void propCall(const WQVariant& self, int classID, const QxCore::Array& args,
                          WQVariant& result);
    virtual void propConstruct(Object& self, const QxCore::Array& args, WQVariant& result,
                               bool asFunction);
    virtual Function* asFunction() { return nullptr; } // null: it can't be called
    Property* findEmptyMethod(); // what runs when an object that is no function is called
    bool hasOperators();
    Property* findOperator(int id);

    // --- What it is
    void getClassName(QxCore::String& name) const override;
    QxCore::String getClassName() const;
    void setClass(int classID);
    int getClass() const { return classID; }
    void setID(int id) override;
    void setData(QxCore::Root* data) override; // owned from here on
    WQVariant& getValue();                     // the primitive of a wrapper object
    Dispatcher* getDispatcher() const { return more ? more->dispatcher : nullptr; }
    void setDispatcher(Dispatcher* dispatcher);
    Object* getProtoProp() const { return prototype; }
    void setProtoProp(Object* object);
    bool isPrototypeOf(const Object& object) const; // also of itself
    unsigned getLength();
    void setLength(unsigned length);
    bool isArray() const { return classID == CLASS_ARRAY; }
    virtual QxCore::String getSource() { return QxCore::String(); }
    QxCore::ClassInfo* getClassInfo(); // the caller releases it
    QxCore::ScriptEngine* getVarnelEngine() const override;
    RealEngine* getEngine() const { return engine; } // null once the engine is gone

    // --- Conversion and enumeration
    bool getDefaultValue(QxCore::Variant& result, bool preferText) override;
    Value getDefaultValue(bool preferText); // a hole when there is none
    virtual void addEnumProperties(Object& self, QxCore::SimpleArray& ids, unsigned request);
    void getProperties(QxCore::SimpleArray& ids, unsigned request);
    int getObjectProperties(QxCore::THashTable<QxCore::Variant>& out, int request,
                            QxCore::Error* error) const override;
    int setObjectProperties(const QxCore::THashTable<QxCore::Variant>& in,
                            QxCore::Error* error) override;
    bool getArray(QxCore::Array& out) const override;

    // --- Watch handlers, live objects, and value objects that write themselves back
    void addWatch(int id, Object& handler);
    void removeWatch(int id);
    Value callWatch(const Property& property, Value value); // what is stored; takes over value
    QxCore::LiveObject* getLiveObject() const final { return more ? more->live : nullptr; }
    void setLiveObject(QxCore::LiveObject* object);
    bool notify(QxCore::Message& message);                       // of the live object
    void setAutostore(Object& target, const Property* property); // null ends it
    bool getAutostore() const { return special & AUTOSTORED; }

    // --- Slots that a RefProperty shows
    virtual Value getRefValue(int) { return Value(); }
    virtual void setRefValue(int, Value value) { drop(value); } // takes over value

    // --- The end. An erased object is empty but may still be referenced.
    void finalize() override;
    virtual void erase();
    virtual void invalidate();
    virtual void invalidateClass(int classID);
    void deleteObject(const Object& target); // removes every property that leads to it
    // Calls mark for every object on which this one holds a reference, once for each reference.
    virtual void markGC(void (*mark)(Object&)) const;

    static void invalidateClassAll(RealEngine& engine, int classID);
    static void deleteAll(RealEngine& engine); // what is held elsewhere stays as an empty shell
    static void gc(RealEngine& engine);

    // --- Look-ups and texts over all objects of an engine
    static Object* find(RealEngine& engine, int classID, int id);
    static Object* find(RealEngine& engine, QxCore::Root* data);
    static Object* find(RealEngine& engine, QxCore::LiveObject& object);
    static Object* findNumber(RealEngine& engine, uint32_t number);
    static int getObjectCount(RealEngine& engine);
    static void countHeld(RealEngine& engine); // for dump
    QxCore::String dump() const;
    static QxCore::String listObjects(RealEngine& engine, const QxCore::String* className);
    static QxCore::String summary(RealEngine& engine, const QxCore::String* className);

    // Takes the first element away, or puts one in front, and moves all others by one place. False
    // when that isn't done by moving the block's begin. Both take and give references.
    bool shiftElements(Value& first);
    bool unshiftElements(Value first);

    // The elements 0 to count - 1 when they all exist and lie side by side, or null. Good until
    // scripts run or the array changes.
    Value* dense(unsigned count) const;

    uint32_t number; // for people: what $.list shows as the address
    int nameID = 0;  // of a function; shown in messages
    uint8_t special = 0;
    uint8_t callKind = NOTCALLABLE;
    bool isPrototype = false; // of some object, or a scope: changes tell the engine's epoch
    // Storing the object somewhere does something: a nameless function takes the name of that
    // place, an autostore link ends.
    bool unsettled = false;
    bool hasFetched = false; // some property holds an object that can be fetched again

private:
    friend class RealEngine;

    static constexpr int LISTEDMOST = 12; // properties; more of them get an index

    enum State : uint8_t { ALIVE, ENDING, ERASED }; // ENDING: waits in the engine's list of these
    // What the upper bits of held say during a collection.
    enum Mark : unsigned { UNSEEN = 0, WAITING = 1u << 30, SCANNED = 2u << 30, DOOMED = 3u << 30 };

    struct Elements {
        unsigned capacity;
        unsigned count;
        int first;            // the sequence number of element 0; the others follow it
        unsigned before : 31; // places that are free before this block, in its memory
        unsigned hasHoles : 1;
        int* order; // or the sequence number of each, once they don't
        Value values[1];
    };

    Property* findIndexed(int id) const;
    void rebuildIndex();
    unsigned sweep();
    bool isIndexFull() const;
    void unlink(Property* property);
    Property* loosen(unsigned at); // moves an element into the list
    int sequenceOf(unsigned at) const
    {
        return elements->order ? elements->order[at] : elements->first + int(at);
    }
    void growElements(unsigned count);
    void makeOrder();
    void addHoles(unsigned end);
    bool gatherElements();
    void moveHead(int places);
    void moveBlock(unsigned before);
    bool isQueue();
    void removeElement(unsigned at);
    void freeElements();
    Property* findLiveProperty(int id);
    Property* findClass(int id);
    Property* findServed(Object& self, int id);
    bool isServing() const;
    void tellEpoch();
    void writeBack(); // to where its autostore link leads
    Property* put(int id, Value value, bool search, int flagsOfNew); // takes over value
    bool inheritsElements() const; // some prototype may have any element
    bool isInvalid();              // also reports it
    void unlinkFromEngine();
    static void endAll(RealEngine& engine);
    static void count(Object& object);
    static void mark(Object& object);
    bool isRoot() const;
    void dropFetched();
    template<typename Function> static void forAll(RealEngine& engine, Function function);

    State state = ALIVE;
    bool hasLoose = false; // the properties have or had array indexes
    uint8_t listed = 0;    // properties, counted up to LISTEDMOST; above it they have an index
    int classID = CLASS_OBJECT;
    int sequence = 0; // of the next property
    unsigned length = 0;
    Property* properties = nullptr; // the newest first
    Elements* elements = nullptr;
    ObjectData* more = nullptr;
    Object* next;
    Object* previous;

protected:
    ObjectData& edit();
    // Something that others may remember has changed.
    void changed()
    {
        if (isPrototype)
            tellEpoch();
    }

    Object* prototype = nullptr;
    RealEngine* engine;
};

// The key under which an object with an id of its host's is known.
inline uint64_t identityKey(int classID, int id)
{
    return static_cast<uint64_t>(static_cast<uint32_t>(classID)) << 32 | static_cast<uint32_t>(id);
}

// Whether the id is an array index, and which.
bool isIndex(int id, unsigned& index);
bool isOverloadable(int operation);

inline Object* Value::asObject() const
{
    return static_cast<Object*>(static_cast<QxCore::StubObject*>(pointer));
}
inline Value Value::object(Object* object)
{
    return Value(OBJECT, static_cast<QxCore::StubObject*>(object));
}
inline Value Value::share(Object* object)
{
    ++object->refCount;
    return Value::object(object);
}

inline void ObjectRef::add(Object* object)
{
    if (object)
        ++object->refCount;
}

inline void ObjectRef::release(Object* object)
{
    if (object && --object->refCount == 0)
        object->finalize();
}

inline RealEngine& Property::engine() const { return *owner->getEngine(); }

} // namespace QxScript
