// What an engine offers to a host's tools, by four characters (Engine::getAPI): a debugger
// ('debg'), an editor ('hilt', 'pars') and the runtime, which hangs its objects on the global one
// ('live').
#pragma once

#include "Base/QxRoot.h"
#include "Live/QxLiveComponent.h"
#include "scripting/Engine.h"
#include "scripting/WQVariant.h"

#include <memory>

namespace QxCore
{
class File;
class LivePropertyManager;
} // namespace QxCore

namespace QxScript
{

struct HiliteAPIData;
class Object;
class Property;
struct ProfilerData;
class RealEngine;
class RuntimeEnv;
class ScopeNode;

enum ApiID : int {
    API_DEBUG = QxCore::fourChars("debg"),
    API_HILITE = QxCore::fourChars("hilt"),
    API_PARSER = QxCore::fourChars("pars"),
    API_LIVE = QxCore::fourChars("live"),
};

class API : public QxCore::Root
{
public:
    API(int id, RealEngine& engine) : id(id), engine(engine) {}

    const int id;
    RealEngine& engine;
};

// Frames are counted from the innermost. Without an object, the local variables of the chosen frame
// are meant.
class DebugAPI : public API
{
public:
    enum Cmd : char {
        HALT = '!',
        BREAK = 'b',
        STEPOUT = 'i',
        STEPOVER = 'o',
        RUN = 'r',
        STEP = 's'
    };
    enum State : char { RUNNING = 'R', STOPPED = 'B', ONERROR = 'E', ONFATAL = 'F' };
    enum WatchAction { WATCH_SET, WATCH_CLEAR, WATCH_QUERY };

    explicit DebugAPI(RealEngine& engine) : API(API_DEBUG, engine) {}

    char getDebugState() const;
    bool isCommandEnabled(Cmd command) const;
    void command(Cmd command, bool clearError);
    void debugBreak(const QxCore::String& condition) const;
    bool eval(const QxCore::String& text, QxCore::Variant& result);
    void setContextLevel(int level) { contextLevel = level < 0 ? 0 : level; }
    Script* getScript() const;                               // the caller releases it
    int getSourceLine() const;                               // -1 without a frame
    QxCore::String getStackTrace(int skip, int count) const; // the outermost first
    // The number of declared parameters; -1 without such a frame.
    int getContextInfo(int level, QxCore::String& name, QxCore::Array& args) const;
    int getStackDepth() const;
    bool watchpoint(const QxCore::Variant& object, const QxCore::Variant& name, WatchAction action);
    bool getWatchpointInfo(QxCore::Variant& object, QxCore::Variant& name, QxCore::Variant& value);
    bool getProperties(const QxCore::Variant& object, QxCore::THashTable<QxCore::Variant>& result,
                       bool natives, bool inherited);
    bool getProperties(const QxCore::Variant& object, QxCore::THashTable<QxCore::Variant>& result,
                       int flags);
    bool isReadOnly(const QxCore::Variant& object, const QxCore::String& name);
    // Copies of the records, or with clear the records themselves. The caller deletes them.
    void getProfilerData(QxCore::TSimpleArray<ProfilerData>* out, bool clear);

    RuntimeEnv* getFrame() const; // the chosen one, or the outermost

    Property* watchProperty = nullptr; // while a stop at a watchpoint is reported
    QxCore::File* output = nullptr;    // where $.write goes without a debugger

private:
    ObjectRef findObject(const QxCore::Variant& value) const;

    int contextLevel = 0;
};

struct HiliteRange {
    enum Class { NOTHING, PUNCTUATION, KEYWORD, NUMBER, TEXT, NAME, OPERATOR, COMMENT };

    int start = 0;
    int length = 0;
    int kind = NOTHING;
    int error = 0; // that the scanner reported for this token
};

class HiliteAPI : public API
{
public:
    explicit HiliteAPI(RealEngine& engine) : API(API_HILITE, engine) {}

    HiliteAPIData* start(const QxCore::String& text, int offset, int length);
    bool next(HiliteAPIData* data, HiliteRange& range);
    void stop(HiliteAPIData* data);
};

class ParserAPI : public API
{
public:
    explicit ParserAPI(RealEngine& engine) : API(API_PARSER, engine) {}

    // Both answer what it was. Without includes a script that names a file ends in error 53, as a
    // host may want it for scripts that come with a model.
    bool enablePreProcessor(bool on);
    bool enableIncludes(bool on);

    const QxCore::String& getIncludePath() const;
    void setIncludePath(const QxCore::String& path) const;
    ScopeNode*
    parse(const QxCore::String& text) const; // the caller deletes it; null after an error
    QxCore::String decompile(const ScopeNode& node) const;
};

class LiveObjectAPI : public API
{
public:
    explicit LiveObjectAPI(RealEngine& engine) : API(API_LIVE, engine) {}

    QxCore::LiveObject* getGlobalObject() const; // the engine's
    void setGlobalObject(QxCore::LiveObject& object) const;
};

// The functions alert, confirm and prompt, for a live object that should have them.
class GlobalDialogs : public QxCore::LiveComponent
{
public:
    GlobalDialogs();
    ~GlobalDialogs() override;

    int call(QxCore::LiveObject& self, int id, const QxCore::Array& args, QxCore::Variant& result,
             QxCore::Error* error) override;

private:
    const std::unique_ptr<QxCore::LivePropertyManager> manager;
};

class OSSpecific
{
public:
    static QxCore::String getOperatingSystem(); // such as "Linux 6.1.0 (x86_64)"
    static void getMonitors(QxCore::Array& monitors);
};

} // namespace QxScript
