// The object model that scripts see: an object of a named class whose properties and methods are
// addressed by ids. Names become ids through the object's dynamic properties, the class's property
// table, attached components and, on a dynamic object, listeners.
//
// A class derives from this, points propertyManager at a manager over its own table, and overrides
// get, put and call for its own ids; every other id goes to the base operation. A class that
// scripts create also overrides clone: make a new object, then cloneContent. Operations answer 0 or
// a code of the error table and record it when they are given an Error.
#pragma once

#include "Live/QxLiveBase.h"
#include "Live/QxMessage.h"
#include "Text/QxString.h"

#include <memory>

namespace QxCore
{

class Array;
class ClassInfo;
class LiveComponent;
class LiveProperty;
class SimpleArray;
class StubObject;
struct LiveObjectData;

class LiveObject : public LiveBase, public Broadcaster, public Listener
{
public:
    enum Flag : unsigned {
        DYNAMIC = 0x1,          // names may be added at run time
        CHANGING = 0x2,         // the kinds of members may change at run time
        KEEPSCRIPTOBJECT = 0x4, // what scripts added to their object of it is kept
        OPERATORS = 0x800000,   // a cached answer of hasOperators
        LASTING = 0xFF000003,   // what reset keeps
    };

    LiveObject(const char* className, bool dynamic);
    LiveObject(const String& className, bool dynamic);
    ~LiveObject() override;

    void* getAs(int id) override;
    const void* getAs(int id) const override;
    void invalidate() override;
    void revalidate() override;

    // --- Making objects
    // The record for a new dynamic property.
    virtual LiveProperty* createProperty(const String& name, int id, unsigned flags);
    // As create, for a class that knows further classes.
    virtual int createLocal(LiveObject** out, const String& className, int mask);
    virtual int clone(LiveObject** out, bool deep) const;
    // Takes the arguments with which a script constructs the object.
    virtual int initialize(const Array& args, Error* error);

    // --- Identity
    virtual const String& getClassName() const;
    virtual bool operator==(const LiveObject& other) const; // not the property values
    virtual void setData(Root* data);                       // owned from here on
    virtual Root* getData() const;

    // --- Names, ids and components
    virtual int addComponent(LiveComponent& component);
    virtual int removeComponent(LiveComponent& component);
    virtual int getIDForName(const String& name, int& id, InfoType& type, int mask) const;
    virtual int createIDForName(const String& name, int& id, int flags);
    virtual int defineIDForName(const String& name, int id, int flags);
    virtual int getNameForID(int id, String& name, int mask) const;
    virtual void deleteDynamicProperties(bool all); // without all, permanent ones stay
    virtual bool hasOperators() const;
    virtual int deleteID(int id);
    virtual void reset();
    virtual int enumerate(SimpleArray& ids, int mask) const; // adds what the mask selects
    virtual InfoType getType(int id) const;
    virtual ClassInfo* getClassInfo(int mask) const; // the caller releases it

    // --- Access by id
    virtual int get(int id, Variant& result, Error* error) const;
    virtual int put(int id, const Variant& value, Error* error);
    virtual int call(int id, const Array& args, Variant& result, Error* error);
    // Calls a method of this object with self as the this-object.
    virtual int apply(LiveObject& self, int id, const Array& args, Variant& result,
                      Error* error) const;
    virtual void valueOf(Variant& result) const;
    virtual void toString(String& text) const;

    bool notify(Message& message) override;

    // The script object on which this one keeps a reference, or null. Scripts' collector asks: that
    // object may lead back here.
    virtual StubObject* getKeptObject() const { return nullptr; }

    int call(int id, const Array& args);
    int call(int id, Variant& result);
    int call(int id);

    // --- Access by name
    int get(const String& name, Variant& result, Error* error);
    // An unknown name is created with the flags (MemberFlag), unless they are -1.
    int put(const String& name, const Variant& value, int flags, Error* error);
    int call(const String& name, const Array& args, Variant& result, Error* error);
    int call(const String& name, const Array& args, Error* error);
    int call(const String& name, Variant& result, Error* error);
    int call(const String& name, Error* error);
    // Calls a function that only listeners know, such as one that a script stored in the object.
    int invoke(const String& name, const Array& args, Variant& result, Error* error) const;
    int invoke(const String& name, const Array& args, Error* error) const;
    int invoke(const String& name, Variant& result, Error* error) const;
    int invoke(const String& name, Error* error) const;

    // After each successful put, this object is written into property id of target, which is not
    // kept alive. Null ends that.
    void setAutostore(LiveObject* target, int id) const;
    int invokeAutostore(Error* error);

    int getObjectID() const;
    void setObjectID(int id);
    LiveProperty* findProperty(int id) const;
    // The component that serves an id, other than except; null when nobody does or one hides it.
    LiveComponent* getComponent(int id, const LiveComponent* except) const;
    LiveComponent* lookupComponent(int id) const;
    LiveComponent* lookupIndexableComponent() const;

    // --- Factories: a class is registered by a prototype that clones itself, and on which the
    // registry holds a reference. A factory answers requests whose mask shares a bit with its own.
    static int addFactory(LiveObject& prototype, int mask);
    static void removeFactory(const String& className);
    static LiveObject* getFactory(const String& className, int mask);
    static LiveObject* getFactory(int objectID, int mask);
    static int create(LiveObject** out, const String& className, int mask);
    static int create(LiveObject** out, int objectID, int mask);

    int cloneContent(LiveObject& target, bool deep) const;

    // --- The text form. parse puts "name: value, ..." into this object, with or without { } around
    // it; the names before a failure stay put. parseNew makes the object, too, from
    // "Class { name: value, ... }" or, for a plain one, from the pairs. A text with neither { nor :
    // gives 0 and no object.
    int parse(const String& text, int mask);
    static int parseNew(const String& text, LiveObject*& out, int mask);

    mutable unsigned flags = 0; // Flag

protected:
    bool isUsable() const { return data && valid; }

    mutable String className; // an empty one becomes the default when somebody asks

private:
    friend class LiveTextReader;

    void addProperty(std::unique_ptr<LiveProperty> property) const;
    int askListenersForName(const String& name, int& id, InfoType& type, int mask) const;
    int doGet(int id, Variant& result, Error* error) const;
    int doPut(int id, const Variant& value, Error* error);
    int doApply(LiveObject& self, int id, const Array& args, Variant& result, Error* error) const;
    int doEnumerate(SimpleArray& ids, int mask) const;
    int putParsed(const String& name, const Variant& value);

    LiveObjectData* data = nullptr; // stays null when there is no memory; then nothing works
};

} // namespace QxCore
