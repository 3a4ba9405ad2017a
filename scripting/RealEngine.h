// The engine's state and its working side: what operations, objects and native classes use of it.
// Hosts see only Engine. The final class, jsEngine, adds the compiler and the built-in classes.
#pragma once

#include "scripting/Dispatcher.h"
#include "scripting/Engine.h"
#include "scripting/Object.h"
#include "Values/QxArray.h"

#include <memory>
#include <unordered_map>
#include <vector>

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

// The Variants of one call of a native method. Calls of the same depth use the same ones again.
struct NativePieces : QxCore::Heap {
    std::unique_ptr<WQVariant[]> elements;
    int capacity = 0;
    QxCore::Array args;
    WQVariant self, result;
};

class NativeCall
{
public:
    NativeCall(RealEngine& engine, int count);
    NativeCall(const NativeCall&) = delete;
    NativeCall& operator=(const NativeCall&) = delete;
    ~NativeCall();

    WQVariant* elements() { return pieces->elements.get(); }
    const QxCore::Array& args(); // the elements, once they are filled in
    WQVariant& self() { return pieces->self; }
    WQVariant& result() { return pieces->result; }

private:
    RealEngine& engine;
    NativePieces* pieces;
    const int count;
};

// Room for values on the engine's stack, undefined at first.
class StackSlots
{
public:
    inline StackSlots(RealEngine& engine, int count); // false, and an error, without room
    StackSlots(const StackSlots&) = delete;
    StackSlots& operator=(const StackSlots&) = delete;
    inline ~StackSlots();

    explicit operator bool() const { return values; }
    void forget() { count = 0; } // somebody else has taken the values over

    Value* values;
    int count;

private:
    static constexpr int LONGLIST = 8192; // longer ones don't lie on the stack

    void refuse();
    void allocate();

    RealEngine& engine;
    Value* const base; // where the stack was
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
    bool convertToScalar(QxCore::Variant& value, bool preferText) override;
    Script* compile(const QxCore::String& text, const QxCore::String* fileName,
                    int firstLine) override;
    bool eval(const QxCore::String& text, QxCore::Variant* result, int timeout, int flags,
              const QxCore::Variant* self, const QxCore::String* fileName, int firstLine) override;
    bool eval(Script& script, QxCore::Variant* result, int timeout, int flags,
              const QxCore::Variant* self) override;
    void makeArray(const QxCore::Array& elements, QxCore::Variant& result) override;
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
    void setDebugger(Debugger* newDebugger) override;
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
    Value makeArray(Value* elements, int count);           // takes over the values
    Value makeRegExp(const QxCore::RegExp& pattern);
    // The pattern of a RegExp object, with the properties that tell of it.
    void setRegExp(Object& object, const QxCore::RegExp& pattern);
    static const QxCore::RegExp* getRegExp(const QxCore::Variant& value); // or null
    void makeErrorObject(WQVariant& result);               // for the pending error
    Object* searchForObject(const QxCore::Variant& value); // never makes one
    // Turns what the core library knows (live objects, arrays, files ...) into a script object.
    // With wrap also a description of an object that isn't there.
    void deRefObject(QxCore::Variant& value, bool wrap);
    void toScalar(WQVariant& value, bool preferText);
    Value toScalar(Value value, bool preferText); // takes over value
    // What a function gets as its this-object: primitives are wrapped, and the global object stands
    // for nothing. The caller owns the reference.
    Object* makeThis(Value self);
    Object* getProtoChain(Object* constructor); // what its new objects inherit from
    Object* getClassPrototype(int classID);     // the same by class
    void checkGC();
    void planGC();
    void makeWorkspaces(); // of all running calls, for those who look at every object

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
    Object* getObjectPrototype() const { return objectPrototype; }
    Object* getFunctionPrototype() const { return functionPrototype; }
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
    template<typename Body> bool guarded(Body body); // false when an error is pending afterwards

private:
    friend class NativeCall;
    friend class DebugAPI;
    friend class LiveObjectAPI;
    friend class Object;
    friend class Property;

    struct PropertyIterator {
        ObjectRef object;
        QxCore::SimpleArray ids;
        int position = -1;
    };
    class Run; // what exec sets up and puts back

    void makeConstructor(Dispatcher& dispatcher, int classID);
    Object* getGlobalCtor(const QxCore::Variant& value);
    void wrapLiveObject(QxCore::Variant& value);
    void discard(); // all that a reset renews
    void build();
    void updateWatching();
    void checkTime();
    void lookAround(long long now); // tells host and debugger that the script still runs
    API* makeAPI(int id);
    // The object that a host names; null, and perhaps an error, when it is none.
    ObjectRef resolveObject(const QxCore::Variant& value, bool isNeeded);
    // Hands use the object and the name as an argument; false when it is no object, or use fails.
    template<typename Use>
    bool useMember(const QxCore::Variant& object, const QxCore::Variant& name, Use use);
    void perform(int operation, Object& target, Object& self, const QxCore::Array& args,
                 WQVariant& result, int flags);
    void resolve(const QxCore::Array& args);         // makes script objects of its elements

    // --- Objects
    Object* objects = nullptr; // a ring; the newest
    int objectCount = 0;
    int collectAbove = 0; // so many objects
    uint32_t lastNumber = 0;
    Object* ending = nullptr; // objects whose end waits for that of another; linked by prototype
    bool isEnding = false;
    bool collecting = false;
    std::vector<Object*> waiting; // marked ones whose references aren't yet
    bool waitingIsFull = false;   // more are waiting than there was memory for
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
    Value* stack = nullptr; // owned; from here to end
    std::vector<std::unique_ptr<NativePieces>> pieces;
    size_t piecesInUse = 0;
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

inline StackSlots::StackSlots(RealEngine& engine, int count)
    : values(engine.top), count(count), engine(engine), base(engine.top)
{
    if (count > LONGLIST)
        allocate();
    else if (engine.end - values < count)
        refuse();
    else
        engine.top = values + count;
    for (int i = 0; i < this->count; ++i)
        values[i] = Value();
}

inline StackSlots::~StackSlots()
{
    for (int i = 0; i < count; ++i)
        drop(values[i]);
    if (values != base)
        QxCore::Heap::operator delete(values);
    engine.top = base;
}

// The engine's clock: 50 ticks a second, whatever becomes of the system's time.
long long getTicks();

} // namespace QxScript
