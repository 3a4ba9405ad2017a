// The script engine as hosts see it, and what a host may give it: notices (Callback) and a
// debugger. An engine belongs to the thread that made it.
//
//     Engine* engine = Engine::createEngine();
//     Variant result;
//     if (!engine->eval("1 + 1", &result, 0, 0, nullptr, nullptr, 0))
//         report(engine->getErrorInfo());
//     delete engine;
#pragma once

#include "Base/QxError.h"
#include "Base/QxErrorCode.h"
#include "Base/QxLockable.h"
#include "Base/QxRefcountable.h"
#include "Live/QxScriptEngine.h"
#include "Text/QxString.h"
#include "Values/QxSimpleArray.h"
#include "Values/QxVariant.h"

namespace QxCore
{
class Array;
class ClassInfo;
class LiveObject;
class Localizer;
} // namespace QxCore

namespace QxScript
{

class API;
class Dispatcher;
class Engine;

// Bits of the flags argument of get, call and eval.
enum RunFlag : int {
    RUN_TEXTRESULT = 0x1,  // an object result becomes its default value, preferring a text
    RUN_PLAINRESULT = 0x2, // or not preferring one
    RUN_STOPPED = 0x8,     // the debugger stops before the first statement
    RUN_GLOBAL = 0x10,     // global scope even while another script runs
    RUN_NORESULT = 0x20,
    RUN_ERRORRESULT = 0x40, // after a failure the result is the error: an object, or with
                            // RUN_TEXTRESULT its text
};

struct RuntimeError : public QxCore::Root {
    QxCore::String message; // of all entries, newest first
    QxCore::String source;  // the text of the script
    int line = -1;          // from 0; -1 when unknown
    int start = 0;          // of the faulty text in the source
    int code = 0;           // negative ones can't be caught by scripts
    unsigned short column = 0;
    unsigned short length = 0;
};

// What a host is told and asked. The defaults do nothing and agree to nothing special.
class Callback : public QxCore::Root
{
public:
    virtual void running(Engine&) {} // about once a second while a script runs
    virtual bool garbageCollecting(Engine&) { return true; }
    virtual void runtimeError(Engine&) {}
    virtual void enterDebugMode(Engine&) {}
    virtual void leaveDebugMode(Engine&, bool /*stepping*/) {}
    // May supply the value of a name or property that doesn't exist; it is kept.
    virtual bool undefinedError(Engine&, const QxCore::Variant& /*object*/,
                                const QxCore::Variant& /*name*/, QxCore::Variant& /*value*/)
    {
        return false;
    }
    virtual bool isValidClassName(const QxCore::String&) { return false; }
    // 'star' and 'stop' of a run, with 1 when it is nested; 'task' with the task's period.
    virtual void engineNotify(Engine&, int /*code*/, int /*value*/) {}
};

// A host's debugger. Its lock, if it has one, is held around the first three.
class Debugger : public QxCore::Root, public QxCore::Lockable
{
public:
    virtual void enter(Engine& engine) = 0;  // stopped; returns when the script may go on
    virtual void notice(Engine& engine) = 0; // a run in which it stopped has ended
    virtual void poll(Engine& engine) = 0;
    virtual void print(Engine& engine, const QxCore::String& text) = 0; // of $.write
    virtual void hide(Engine& engine) = 0;
};

// A compiled script. Lines are counted as the compiler was told.
class Script : public QxCore::Refcountable
{
public:
    enum BPStatus : int {
        BP_ENABLED = 1,
        BP_SECOND = 2, // stops as well; the difference is the debugger's
        BP_NONE = 4,
        BP_ONCE = 8, // added to the first two: goes when it is hit
    };

    virtual const QxCore::String& getSource() const = 0;
    virtual const QxCore::String& getFileName() const = 0;
    virtual int getFirstLineNumber() const = 0;
    // A negative line means the first statement that has one. BP_NONE when there is no statement.
    virtual BPStatus setBreakpoint(int line, const QxCore::String& condition,
                                   BPStatus status) const = 0;
    virtual BPStatus getBreakpoint(int line, QxCore::String& condition) const = 0;
    virtual int getBreakpoints(QxCore::SimpleArray& lines) const = 0; // how many
    virtual int getFileNameID() const = 0;
};

class Engine : public QxCore::ScriptEngine, public QxCore::Lockable
{
public:
    enum Type : int { TYPE_DEFAULT = 0x10000 };
    static constexpr int VERSION = 0x3061F;

    static Engine* createEngine(Type type = TYPE_DEFAULT);
    ~Engine() override;
    virtual int clone(Engine** out) const; // the settings, not the objects

    virtual int getStackLimit() const = 0; // bytes
    virtual void setStackLimit(int bytes) = 0;

    // --- Errors. One at most is pending: the first of a run, unless a negative code follows.
    virtual void clearError();
    // The text is the whole message, or stands for "%1" in that of the code. A negative line means
    // the one that runs.
    virtual void setError(int code, const QxCore::String& text, int line, bool isMessage);
    virtual void setError(int code, const QxCore::LiveObject& object, int id, bool numeric,
                          int line);
    virtual void setError(int code);
    virtual void setError(const RuntimeError& error);
    virtual void setError(const QxCore::Error& error);
    virtual const RuntimeError& getErrorInfo() const;
    virtual const QxCore::Error& getError() const { return error; }

    virtual bool good() = 0;  // false: the running script must end
    virtual void reset() = 0; // everything of scripts goes, and a new global object is made

    // --- Objects. A value names one by holding it, or by class name and id; id -1 with an empty
    // name is the global object.
    virtual bool findObject(QxCore::Variant& value, bool wrap) = 0;
    virtual void invalidateObject(const QxCore::Variant& object) = 0;
    virtual void deleteObject(const QxCore::Variant& object) = 0;
    virtual void deleteProperties(const QxCore::Variant& object, int mode) = 0;
    virtual bool lockGC(bool lock) = 0; // whether collections are off
    virtual void gc() = 0;
    virtual void enumProperties(const QxCore::Variant& object, QxCore::SimpleArray& ids) = 0;

    // --- Values and calls. These answer false when an error is pending afterwards.
    bool get(const QxCore::Variant& object, const QxCore::Variant& name, QxCore::Variant& result,
             int flags) override = 0;
    virtual bool put(const QxCore::Variant& object, const QxCore::Variant& name,
                     const QxCore::Variant& value, int flags) = 0;
    // The elements of args are script objects during the call, and live objects or descriptions
    // afterwards.
    virtual bool call(const QxCore::Variant& object, const QxCore::String& method,
                      const QxCore::Array& args, QxCore::Variant* result, int flags) = 0;
    virtual bool call(const QxCore::Variant& function, const QxCore::Array& args,
                      QxCore::Variant* result, int flags, const QxCore::Variant* self) = 0;
    virtual QxCore::ClassInfo* getClassInfo(const QxCore::Variant& object) = 0; // the caller's
    virtual bool convertToScalar(QxCore::Variant& value, bool preferText) = 0;
    virtual Script* compile(const QxCore::String& text, const QxCore::String* fileName,
                            int firstLine) = 0; // the caller releases it
    // 2500 units of a time-out are a second; 0 means the engine's own.
    virtual bool eval(const QxCore::String& text, QxCore::Variant* result, int timeout, int flags,
                      const QxCore::Variant* self, const QxCore::String* fileName,
                      int firstLine) = 0;
    virtual bool eval(Script& script, QxCore::Variant* result, int timeout, int flags,
                      const QxCore::Variant* self) = 0;
    virtual void makeArray(const QxCore::Array& elements, QxCore::Variant& result) = 0;
    virtual void fillArray(const QxCore::Variant& array, QxCore::Array& out, unsigned start,
                           unsigned count) = 0;

    // --- Time. Tasks run in poll, one at a time.
    virtual int scheduleTask(const QxCore::String& text, double delay, bool repeat) = 0;
    virtual void cancelTask(int id, bool repeat) = 0;
    virtual void cancelTasks() = 0;

    virtual void addDispatcher(Dispatcher& dispatcher, bool global) = 0;
    virtual Dispatcher* getDispatcher(const QxCore::String& className) = 0;

    virtual void stop() = 0;
    virtual bool isBusy() const = 0;
    virtual int setTimeout(int timeout) = 0; // the one before
    virtual void suspendTimeout(bool suspend) = 0;
    virtual void poll() = 0;

    virtual Debugger* getDebugger() const = 0;
    virtual void setDebugger(Debugger* debugger) = 0;
    virtual API* getAPI(int id) = 0; // 'debg', 'hilt', 'pars' or 'live'; the engine's
    virtual void invalidateClass(const QxCore::String& className) = 0;
    virtual bool protectObject(const QxCore::Variant& object) = 0; // against collections
    virtual bool unprotectObject(const QxCore::Variant& object) = 0;
    virtual void restoreError(const QxCore::Error& saved);

    // --- The engines of this thread
    static Engine* findEngine(const QxCore::String& name);
    static void getAll(QxCore::TSimpleArray<Engine>& engines);
    static void gcAll();
    static void invalidateClassAll(const QxCore::String& className);
    static int getVersion() { return VERSION; }
    static Engine* getCurrent(); // the one that runs, or null

    int getID() const { return id; }
    const QxCore::String& getName() const { return name; }
    bool setName(const QxCore::String& newName); // false when an engine has it
    int getDebugLevel() const { return debugLevel; }
    void setDebugLevel(int level); // 0 to 2
    int getProfilingLevel() const { return profilingLevel; }
    void setProfilingLevel(int level); // 0 to 4
    const QxCore::Localizer* getLocalizer() const { return localizer; }
    void setLocalizer(const QxCore::Localizer* newLocalizer) { localizer = newLocalizer; }
    Callback* getCallback() const { return callback; }
    void setCallback(Callback* newCallback) { callback = newCallback; } // null removes it

    QxCore::Root* client = nullptr; // the host's
    bool ownsClient = false;
    int baseFlags = 0; // EngineFlag; what scripts start with

protected:
    Engine();

    virtual void onRuntimeError() = 0; // an error was recorded
    virtual void levelsChanged() {}
    virtual int getRunningLine() const = 0;
    virtual const Script* getRunningScript() const = 0;

    QxCore::Error error;

private:
    bool admits(int code); // whether an error with the code may be recorded now
    void complete(const QxCore::String& source, int line, int start, int column, int length);

    QxCore::String name;
    mutable RuntimeError errorInfo;
    Callback* callback = nullptr;
    const QxCore::Localizer* localizer = nullptr;
    bool isRecording = false; // an error is being recorded
    const int id;
    int debugLevel = 0;
    int profilingLevel = 0;
};

// Starts and stops the library; each happens once.
class InitTerm
{
public:
    static void init();
    static void exit();
};

} // namespace QxScript

// The start-up steps: with true at the start, with false, in reverse, at the end.
void WqRunEngineSetup(bool start); // the class of "$"
void WqJSEngineSetup(bool start);  // the built-in classes
