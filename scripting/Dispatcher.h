// Native classes. A class derives from Dispatcher and registers static tables of PropEntry rows in
// its constructor; every member is served by a handler, a plain function that receives an Arguments
// record. One dispatcher serves all engines, so it keeps nothing of a script.
//
//     static void abs(Arguments& a) { a.result->setDouble(std::fabs(a.arg(0).doGetDouble())); }
//     static const PropEntry rows[] = {{"abs", 1, 0x70, abs, "number,x:number"}, {}};
//     jsMathClass::jsMathClass() { registerProperties(0, rows, "Math"); }
//
// A handler never throws for a script's mistake: it records an error on the engine and returns.
#pragma once

#include "Base/QxLockable.h"
#include "Live/QxLiveTypes.h"
#include "scripting/WQVariant.h"
#include "Values/QxArray.h"

#include <memory>
#include <unordered_map>
#include <vector>

namespace QxCore
{
class ClassInfo;
}

namespace QxScript
{

class Dispatcher;
class Engine;
class RealEngine;

// What a handler is asked to do.
enum CallCode : int {
    CODE_GET = QxCore::fourChars("get "),
    CODE_PUT = QxCore::fourChars("put "), // the new value is argument 0, and lies in the result
    CODE_CALL = QxCore::fourChars("call"),
    CODE_VALUE = QxCore::fourChars("valu"), // only the result's default value
    CODE_START = QxCore::fourChars("star"),
    CODE_CTOR = QxCore::fourChars("ctor"),
    CODE_CTORASCALL = CODE_CTOR + 1,       // a construction that behaves like a plain call
    CODE_TEST = QxCore::fourChars("test"), // any defined result: the name exists
};

// All of it is the caller's, and lives as long as the call.
struct Arguments {
    const QxCore::Variant& arg(unsigned index) const // undefined when it is missing
    {
        return static_cast<const QxCore::Array&>(*args)[index];
    }
    unsigned count() const { return args->length(); }
    Object* object() const { return asScript(*self).getObject(); } // null for a primitive
    RealEngine& realEngine() const;
    WQVariant& answer() const { return asScript(*result); }

    Dispatcher* dispatcher; // whose row it is
    Engine* engine;
    QxCore::Variant* self;
    QxCore::Variant* name; // under which the member was called
    int code;              // a CallCode; for a row without a handler, that row's code
    QxCore::Array* args;
    QxCore::Variant* result; // for a read the member's value
};

typedef void (*Handler)(Arguments&);

// A row; a null name ends the table. A member without a handler goes to the class's get and put.
// Special names: the class's own is its constructor, the empty one what runs when an object is
// called, and ".index", ".number" and ".name" serve any name of that kind.
struct PropEntry {
    const char* name = nullptr;
    int count = 0; // of declared arguments; without a handler the code that get and put receive
    int flags = 0; // a kind of member, with other PropertyFlags
    Handler handler = nullptr;
    const char* signature = nullptr; // as TypeInfo::parse reads it
};

// The short way into a hot method, beside its handler: no Variants and no Arguments. It answers
// Value::hole() to leave the call to the handler. self and args stay the caller's; the caller owns
// the answer.
typedef Value (*QuickHandler)(RealEngine& engine, Value self, const Value* args, int count);

struct QuickEntry {
    const char* name = nullptr;
    QuickHandler handler = nullptr;
    bool takesObjects = false; // else it is asked only when no argument is one
};

// A row at run time.
struct PropInfo : QxCore::Heap {
    Dispatcher* dispatcher = nullptr;
    int id = 0;
    int count = 0;
    int flags = 0;
    Handler handler = nullptr;
    QxCore::String signature;
    QuickEntry quick;
};

// The members of one class.
class TableEntry : public QxCore::Root
{
public:
    TableEntry(Dispatcher& dispatcher, int classID) : dispatcher(dispatcher), classID(classID) {}

    // Null for a special member. The first row of a name wins.
    const PropInfo* addEntry(const PropEntry& row);
    const PropInfo* find(int id) const;
    const PropInfo* findSpecial(int id) const;
    bool hasDotProperties() const { return index || number || name; }

    Dispatcher& dispatcher;
    const int classID;
    std::vector<std::unique_ptr<PropInfo>> rows; // in their order, without the special ones
    bool hasOperators = false;

private:
    std::unique_ptr<PropInfo>* special(int id);

    std::unordered_map<int, PropInfo*> byID;
    std::unique_ptr<PropInfo> constructor, callable, index, number, name;

    friend class Dispatcher;
};

class Dispatcher : public QxCore::Root, public QxCore::Lockable
{
public:
    Dispatcher() = default;
    ~Dispatcher() override;

    // --- For constructors of classes. The int is not used; without a class name the first class is
    // meant.
    void addClass(const QxCore::String& name);
    void registerProperties(int, const PropEntry* rows, const QxCore::String& className);
    void registerProperties(int, const PropEntry* rows);
    void registerQuick(const QuickEntry* rows, const QxCore::String& className);
    void subClass(Dispatcher& parent); // which is asked for what isn't found here

    // --- What a class may answer itself
    // With special, only the special members and the constructor count. data is the object's.
    virtual const PropInfo* findProperty(int classID, Engine& engine, int id, QxCore::Root* data,
                                         bool special) const;
    // A member made on demand, or null.
    virtual const PropEntry* hasProperty(const QxCore::Variant& object, Engine& engine,
                                         const QxCore::Variant& name, bool) const;
    virtual void getEnumNames(const QxCore::Variant& object, Engine& engine,
                              std::vector<QxCore::String>& names) const;
    virtual void get(Arguments& args); // of rows without a handler, by args.code
    virtual void put(Arguments& args);
    virtual void call(Arguments& args, Handler handler);
    virtual void getProperties(int classID, int, std::vector<const PropInfo*>& out) const;
    virtual void getEnumerableProperties(Engine& engine, const QxCore::Variant& object,
                                         QxCore::SimpleArray& ids, unsigned request) const;
    virtual QxCore::ClassInfo* getClassInfo(const QxCore::String& className); // the caller's

    Dispatcher* getParent() const { return parent; }
    int getClassCount() const { return static_cast<int>(classIDs.size()); }
    QxCore::String getClass(int index) const; // the name, or empty
    int getClassID(int index) const;          // or 0
    bool isClass(const QxCore::String& name) const;
    bool isClass(int id) const;
    TableEntry* getTable(int classID) const;
    bool hasDotProperties(int classID) const;
    bool hasOperators(int classID) const;

    void call(Arguments& args, const char* name); // by name, for embedders

    // An embedder's own data.
    QxCore::Root* attached = nullptr;
    bool ownsAttached = false;

private:
    std::vector<const Dispatcher*> line() const; // from the oldest ancestor to this one

    std::vector<int> classIDs;
    std::vector<std::unique_ptr<TableEntry>> tables;
    Dispatcher* parent = nullptr;
};

// Whether a listing with this request names a member with these flags.
bool isListed(int flags, unsigned request);

} // namespace QxScript
