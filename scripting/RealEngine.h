// The engine's state and its working side: what operations, objects and native classes use of it.
// Hosts see only Engine. The final class, jsEngine, adds the compiler and the built-in classes.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "scripting/Dispatcher.h"
#include "scripting/Engine.h"
#include "scripting/Object.h"
#include "Values/QxArray.h"

namespace QxScript
{

class Function;
class jsRunner;
class RuntimeEnv;
class Workspace;

// The engine's flags word, which $.flags shows. The low 16 bits also come from a script's
// directives, for as long as its functions run.
enum EngineFlag : int {
    ENGINE_TRACE = 0x2,    // lists the lines that run
    ENGINE_COLLECT = 0x40, // collects at every check
    ENGINE_STRICT = 0x100, // reports writes to what is read only
    ENGINE_LOCALIZE = 0x200,
    ENGINE_CAUGHT = 0x400, // errors inside `try` don't enter the debugger
};

// How often a function or a line ran, and how long.
struct ProfilerData : QxCore::Heap {
    std::unique_ptr<ProfilerData> next;
    long long time = 0;
    int fileID;
    int nameID;
    int line;
    int count = 0;
};

// A script that poll runs later.
struct SchedulerData : QxCore::Heap {
    WQVariant function;
    std::vector<WQVariant> args;
    QxCore::Variant* result; // the caller's; may be null
    int id;
    long long period; // ticks
    long long due;
    bool repeat;
};

class RealEngine : public Engine
{
public:
    RealEngine();
    ~RealEngine() override;
    int clone(Engine** out) const override;

    int getStackLimit() const override { return stackLimit; }
    void setStackLimit(int bytes) override;
    void clearError() override;
    using Engine::setError;
    bool good() override;
    void reset() override;
    bool findObject(QxCore::Variant& value, bool wrap) override;
    void invalidateObject(const QxCore::Variant& object) override;
    void deleteObject(const QxCore::Variant& object) override;
    void deleteProperties(const QxCore::Variant& object, int mode) override;
    bool lockGC(bool lock) override;
    void gc() override;
    void enumProperties(const QxCore::Variant& object, QxCore::SimpleArray& ids) override;
    bool get(const QxCore::Variant& object, const QxCore::Variant& name, QxCore::Variant& result,
             int flags) override;
    bool put(const QxCore::Variant& object, const QxCore::Variant& name,
             const QxCore::Variant& value, int flags) override;
    bool call(const QxCore::Variant& object, const QxCore::String& method,
              const QxCore::Array& args, QxCore::Variant* result, int flags) override;
    bool call(const QxCore::Variant& function, const QxCore::Array& args, QxCore::Variant* result,
              int flags, const QxCore::Variant* self) override;
    QxCore::ClassInfo* getClassInfo(const QxCore::Variant& object) override;
    bool convertToScalar(QxCore::Variant& value) override;
    Script* compile(const QxCore::String& text, const QxCore::String* fileName,
                    int firstLine) override;
    bool eval(const QxCore::String& text, QxCore::Variant* result, int timeout, int flags,
              const QxCore::Variant* self, const QxCore::String* fileName, int firstLine) override;
    bool eval(Script& script, QxCore::Variant* result, int timeout, int flags,
              const QxCore::Variant* self) override;
    void fillArray(const QxCore::Variant& array, QxCore::Array& out, unsigned start,
                   unsigned count) override;
    int scheduleTask(const QxCore::String& text, double delay, bool repeat) override;
    int scheduleTask(const QxCore::String& text, double delay, bool repeat,
                     const QxCore::Array* args, QxCore::Variant* result);
    void cancelTask(int id, bool repeat) override;
    void cancelTasks() override;
    void addDispatcher(Dispatcher& dispatcher, bool global) override;
    Dispatcher* getDispatcher(const QxCore::String& className) override;
    void stop() override;
    bool isBusy() const override { return running; }
    int setTimeout(int timeout) override;
    void suspendTimeout(bool suspend) override;
    void poll() override;
    Debugger* getDebugger() const override { return debugger; }
    void setDebugger(Debugger* newDebugger) override { debugger = newDebugger; }
    API* getAPI(int id) override;
    void invalidateClass(const QxCore::String& className) override;
    bool protectObject(const QxCore::Variant& object) override;
    bool unprotectObject(const QxCore::Variant& object) override;
    void restoreError(const QxCore::Error& saved) override;

    // --- The script language (jsEngine)
    virtual Workspace* createWorkspace() = 0;
    // Makes the script callable. It runs in the scope of the running frame, or in the global one.
    virtual void createScriptlet(WQVariant& result, Script& script, bool global) = 0;
    // With parameters the text is the body of a function. The caller releases the script; null
    // after an error.
    virtual Script* compileScript(const QxCore::String& text, const QxCore::String* fileName,
                                  int firstLine, const QxCore::String* parameters) = 0;
    virtual const QxCore::RegExp* getRegExp(const QxCore::Variant& value) = 0;
    // A new array; takes over the values.
    virtual Value makeArray(Value* elements, int count) = 0;
    using Engine::makeArray;

    // --- Making and finding objects
    Dispatcher* getDispatcher(int classID) const;
    // Runs the constructor, or that of the class. The answer can be another object than the new
    // one.
    void makeObject(WQVariant& result, int classID, const QxCore::Array* args, Object* constructor);
    // An object of the class without a constructor's run; the caller owns it.
    Object* quickMakeObject(int classID);
    void quickMakeObject(WQVariant& result, int classID);
    void quickMakeObject(ObjectRef& result, int classID)
    {
        result = ObjectRef::own(quickMakeObject(classID));
    }
    void makeErrorObject(WQVariant& result);               // for the pending error
    Object* searchForObject(const QxCore::Variant& value); // never makes one
    // Turns what the core library knows (live objects, arrays, files ...) into a script object.
    // With wrap also a description of an object that isn't there.
    void deRefObject(QxCore::Variant& value, bool wrap);
    void toScalar(WQVariant& value, bool preferText);
    Value toScalar(Value value, bool preferText); // takes over value
    Object* getProtoChain(Object* constructor);   // what its new objects inherit from
    Object* getClassPrototype(int classID);       // the same by class
    void checkGC();

    // --- Running
    // One operation (a CallCode) on target, with everything that a run needs around it. The outcome
    // is in the pending error.
    void exec(int operation, Object& target, Object& self, const QxCore::Array& args,
              WQVariant& result, int flags, int timeout);
    bool checkState(); // as good, but at once
    bool attend();     // what good does at every 32nd call
    void debugPrint(const QxCore::String& text);
    void startIterator(Object& object);
    int nextIterator(); // the next property's id, 0 at the end

    // --- Errors and the debugger
    // error's own entries, or the code with the text.
    void setExtError(const QxCore::Error& error, int code, const QxCore::String& text);
    void setExtError(const QxCore::Error& error, int code, int symbol);
    void setException();                              // records the exception that is being handled
    void breakpoint(const QxCore::String& condition); // stops when it is empty or true
    int debugEval(Object& scope, const QxCore::String& text, QxCore::Variant& result);
    Workspace* getDebugContext(); // the record that the debugger looks at, while it has stopped
    API* findAPI(int id) const;   // without making it
    bool isExported(int id);
    bool pushContext(const QxCore::Variant& object);
    bool popContext(QxCore::Variant* out);
    void setFlags(int newFlags); // of $: the base flags and the present ones

    ProfilerData& getProfData(int fileID, int line, int nameID);
    void setProfData(ProfilerData* data); // the time from now on is this one's
    void eraseProfData();

    Workspace* getGlobal() const { return global; } // null before the first reset
    Object* getErrorPrototype() const { return errorPrototype; }
    uint64_t getEpoch() const { return epoch; }
    void nextEpoch() { ++epoch; } // forgets everything that operations remember of places

    // --- What the running code uses all the time
    RuntimeEnv* running = nullptr; // the innermost frame
    int budget = 0;                // checks until attend looks around
    int flags = 0;                 // EngineFlag
    int watching = 0; // new lines concern somebody: a debugger's steps, trace, profiler
    int tryDepth = 0;
    Value* top = nullptr; // of the stack of values
    Value* end = nullptr;
    uintptr_t stackBound = 0; // a copy of the thread's
    QxCore::String locale;    // of $; empty: the thread's
    QxCore::String includePath;
    bool commentDirectives = true; // "//@include"
    bool includesAllowed = true;   // a host may refuse files to scripts
    bool exportsAll = false;

protected:
    void onRuntimeError() override;
    void levelsChanged() override { updateWatching(); }
    int getRunningLine() const override;
    const Script* getRunningScript() const override;

private:
    friend class DebugAPI;
    friend class LiveObjectAPI;
    friend class Object;
    friend class Property;
    friend class ObjectList;

    struct PropertyIterator;

    void makeConstructor(Dispatcher& dispatcher, int classID);
    Object* getGlobalCtor(const QxCore::Variant& value);
    void wrapLiveObject(QxCore::Variant& value);
    void discard(); // all that a reset renews
    void build();
    void updateWatching();
    bool isTimeUp();
    Object* thisObjectFor(const QxCore::Variant* self, Object* byDefault);
    template<typename Body> bool guarded(Body body);

    // --- Objects
    Object* objects = nullptr; // a ring; the newest
    int objectCount = 0;
    unsigned created = 0; // ever
    unsigned createdAtGC = 0;
    unsigned survivors = 0; // of the last collection
    uint32_t lastNumber = 0;
    bool collecting = false; // objects that end are only emptied
    int gcLocks = 0;
    uint64_t epoch;
    std::unordered_map<QxCore::LiveObject*, Object*> wrappers; // the newest of each
    std::unordered_map<QxCore::Root*, Object*> dataOwners;     // likewise
    std::unordered_map<uint64_t, Object*> identified;          // by class and id
    std::vector<std::unique_ptr<PropertyIterator>> iterators;
    std::vector<ObjectRef> contexts;

    // --- The global environment
    Workspace* global = nullptr; // one reference
    Object* objectConstructor = nullptr;
    Object* objectPrototype = nullptr;
    Object* functionPrototype = nullptr;
    Object* errorPrototype = nullptr;
    Object* defaultThis = nullptr;
    std::unordered_map<int, Dispatcher*> dispatchers; // by class id
    std::vector<Dispatcher*> dispatcherOrder;         // each once, as they came
    Dispatcher* globalClass = nullptr;
    Dispatcher* secondGlobalClass = nullptr;
    QxCore::LiveObject* globalLive = nullptr;             // one reference
    std::unordered_map<int, ObjectRef> classConstructors; // of hosts' classes
    struct ClassPlace {
        uint64_t epoch = 0;
        Object* prototype = nullptr;
    };
    ClassPlace classPlaces[CLASS_LIVEOBJECT - CLASS_ARRAY + 1];

    // --- Running
    int depth = 0; // nested runs
    bool resetWanted = false;
    int stackLimit = 0x40000;
    std::unique_ptr<Value[]> stack;
    int defaultTimeout = 0;
    long long deadline = 0; // ticks; 0: none
    long long lastTick = 0;
    long long suspendedAt = 0;
    int suspensions = 0;
    std::vector<std::unique_ptr<SchedulerData>> tasks;
    int lastTaskID = 0;

    Debugger* debugger = nullptr;
    bool debugMode = false; // stopped in the debugger
    bool noticePending = false;
    std::unordered_map<int, std::unique_ptr<API>> apis;
    std::unique_ptr<ProfilerData> profile; // the newest
    ProfilerData* profiled = nullptr;
    long long profiledSince = 0;
};

// The engine's clock: 50 ticks a second, which advance by whole seconds and never wrap.
long long getTicks();

} // namespace QxScript
