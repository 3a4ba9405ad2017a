#include "scripting/Helper.h"

#include "Base/QxOSSpecific.h"
#include "Base/QxThread.h"
#include "Files/QxFile.h"
#include "Live/QxLiveObject.h"
#include "scripting/DataPool.h"
#include "scripting/HostAPI.h"
#include "scripting/Runner.h"
#include "Text/QxLocalizer.h"
#include "Values/QxPoint.h"

#include <algorithm>
#include <cstdlib>

using namespace QxCore;

namespace QxScript
{

DebuggerDisp* gHelperClass = nullptr;

namespace
{

constexpr char VERSION[] = "3.6.31";
constexpr char BUILD[] = "31";
constexpr char BUILDDATE[] = "Wed Dec 23 2026 12:00:00";

DebugAPI& debugAPI(Arguments& a)
{
    return *static_cast<DebugAPI*>(a.realEngine().getAPI(API_DEBUG));
}

bool isGiven(const Variant& value) { return value.tag() != TYPE_UNDEFINED; }

void about(Arguments& a)
{
    String text("The Varnel scripting engine\n");
    text +=
        String().print("Version %s\nBuild version %s\nBuild date %s\n", VERSION, BUILD, BUILDDATE);
    Variant answer;
    if (a.engine->eval("this.Window", &answer, 0, 0, nullptr, nullptr, 0) && isGiven(answer) &&
        a.engine->eval("this.Window.version", &answer, 0, 0, nullptr, nullptr, 0) &&
        isGiven(answer)) {
        text += "\nFrondel version ";
        text += answer.toString();
    }
    Dialogs::alert(text);
    a.result->setString(text);
}

void toString(Arguments& a) { a.result->setString("[Helper Object]"); }

void write(Arguments& a)
{
    String text;
    for (unsigned i = 0; i < a.count(); ++i)
        text += a.arg(i).toString();
    if (a.name->toString().cmp("writeln") == 0)
        text += '\n';
    text.convertLF(String::LF_SYSTEM);
    if (Debugger* const debugger = a.engine->getDebugger()) {
        debugger->print(*a.engine, text);
    } else if (File* const output = debugAPI(a).output) {
        output->write(text, false);
        output->flush();
    }
}

void bp(Arguments& a)
{
    debugAPI(a).debugBreak(isGiven(a.arg(0)) ? a.arg(0).toString() : String());
}

// People count lines from 1. Without a line the running one is meant.
void changeBreakpoint(Arguments& a, Script::BPStatus status)
{
    DebugAPI& api = debugAPI(a);
    const auto script = InterfacePtr<Script>::own(api.getScript());
    if (!script)
        return;
    const int given = isGiven(a.arg(0)) ? a.arg(0).getInteger() : 0;
    const bool hasCondition = status != Script::BP_NONE && isGiven(a.arg(1));
    script->setBreakpoint(given > 0 ? given - 1 : api.getSourceLine(),
                          hasCondition ? a.arg(1).toString() : String(), status);
}

void setbp(Arguments& a) { changeBreakpoint(a, Script::BP_ENABLED); }

void clearbp(Arguments& a) { changeBreakpoint(a, Script::BP_NONE); }

void hideDebugger(Arguments& a)
{
    if (Debugger* const debugger = a.engine->getDebugger())
        debugger->hide(*a.engine);
}

void doGetenv(Arguments& a)
{
    const char* const value = getenv(a.arg(0).toString().encode(nullptr));
    if (value)
        a.result->setString(value, nullptr);
    else
        a.result->setNull();
}

// In steps, so that a time-out or a halt ends the wait.
void sleep(Arguments& a)
{
    constexpr int STEP = 100;
    int left = a.arg(0).getInteger();
    for (; left > STEP; left -= STEP) {
        Thread::sleep(STEP);
        if (!a.realEngine().checkState())
            return;
    }
    if (left > 0)
        Thread::sleep(static_cast<unsigned>(left));
}

void screens(Arguments& a)
{
    Array monitors;
    OSSpecific::getMonitors(monitors);
    String text("[");
    for (unsigned i = 0; i < monitors.length(); ++i) {
        const Rect& rect = *static_cast<const Array&>(monitors)[i].getRect();
        if (i)
            text += ',';
        text += String().print(
            "{ left:%ld,top:%ld,right:%ld,bottom:%ld,primary:%s,toString:function(){ return "
            "this.left+':'+this.top+'-'+this.right+':'+this.bottom;}}",
            static_cast<int>(rect.left), static_cast<int>(rect.top), static_cast<int>(rect.right),
            static_cast<int>(rect.bottom), i ? "false" : "true");
    }
    text += ']';
    a.engine->eval(text, a.result, 0, 0, nullptr, nullptr, 0);
}

template<String (*Show)(RealEngine&, const String*)> void show(Arguments& a)
{
    const String className = isGiven(a.arg(0)) ? a.arg(0).toString() : String();
    a.result->setString(Show(a.realEngine(), isGiven(a.arg(0)) ? &className : nullptr));
}

void dump(Arguments& a)
{
    RealEngine& engine = a.realEngine();
    const auto number = static_cast<uint32_t>(a.arg(0).getInteger());
    const ObjectRef object(number ? Object::findNumber(engine, number) : nullptr);
    if (!object)
        return;
    Object::countHeld(engine);
    String text = object->dump();
    String more;
    if (LiveObject* const live = object->getLiveObject()) {
        String itsText;
        live->toString(itsText);
        more = "[LiveObject] ";
        more += itsText;
    } else {
        Variant source;
        engine.call(WQVariant(object.get()), "toSource", Array(), &source, 0);
        more = source.toString();
    }
    more.replaceAll('\t', ' ', 0);
    text += "   ";
    text += more;
    text += '\n';
    a.result->setString(text);
}

void gc(Arguments& a) { a.engine->gc(); }

// What get and put answer themselves.
enum Member : int {
    ERROR = fourChars("err "),
    VERSIONTEXT = fourChars("vers"),
    BUILDNUMBER = fourChars("bld "),
    DATE = fourChars("bldd"),
    GLOBAL = fourChars("glob"),
    LEVEL = fourChars("levl"),
    FLAGS = fourChars("flag"),
    STRICT = fourChars("strc"),
    LOCALE = fourChars("locl"),
    LOCALIZE = fourChars("locz"),
    MEMCACHE = fourChars("memc"),
    SYSTEM = fourChars("osve"),
    OBJECTS = fourChars("objs"),
};

constexpr int SETTING = PROP_DONTDELETE | PROP_VOLATILE | PROP_STATIC;
constexpr int FACT = PROP_READONLY | PROP_DONTDELETE | PROP_STATIC;

const PropEntry rows[] = {
    {"error", ERROR, SETTING, nullptr, nullptr},
    {"version", VERSIONTEXT, FACT, nullptr, nullptr},
    {"build", BUILDNUMBER, FACT, nullptr, nullptr},
    {"buildDate", DATE, FACT, nullptr, nullptr},
    {"global", GLOBAL, FACT, nullptr, nullptr},
    {"level", LEVEL, SETTING, nullptr, nullptr},
    {"flags", FLAGS, SETTING, nullptr, nullptr},
    {"strict", STRICT, SETTING, nullptr, nullptr},
    {"locale", LOCALE, SETTING, nullptr, nullptr},
    {"localize", LOCALIZE, SETTING, nullptr, nullptr},
    {"memCache", MEMCACHE, SETTING, nullptr, nullptr},
    {"screens", 0, SETTING | PROP_READONLY, screens, nullptr},
    {"os", SYSTEM, FACT, nullptr, nullptr},
    {"$", 0, FUNCTION, nullptr, nullptr},
    {"about", 0, FUNCTION, about, nullptr},
    {"toString", 0, METHOD, toString, nullptr},
    {"write", 0, METHOD | PROP_ARGSTOTEXTS, write, nullptr},
    {"writeln", 0, METHOD | PROP_ARGSTOTEXTS, write, nullptr},
    {"bp", 0, METHOD | PROP_ARGSTOTEXTS, bp, nullptr},
    {"setbp", 2, METHOD | PROP_ARGSTOTEXTS, setbp, nullptr},
    {"clearbp", 2, METHOD | PROP_ARGSTOTEXTS, clearbp, nullptr},
    {"hideDebugger", 0, METHOD, hideDebugger, nullptr},
    {"getenv", 1, METHOD, doGetenv, nullptr},
    {"sleep", 1, METHOD, sleep, nullptr},
    {"objects", OBJECTS, SETTING | PROP_READONLY, nullptr, nullptr},
    {"list", 0, FUNCTION | PROP_STATIC, show<Object::listObjects>, nullptr},
    {"summary", 0, FUNCTION | PROP_STATIC, show<Object::summary>, nullptr},
    {"dump", 1, FUNCTION | PROP_STATIC, dump, nullptr},
    {"gc", 0, FUNCTION | PROP_STATIC, gc, nullptr},
    {},
};

} // namespace

DebuggerDisp::DebuggerDisp() { registerProperties(0, rows, "$"); }

void DebuggerDisp::get(Arguments& a)
{
    RealEngine& engine = a.realEngine();
    switch (a.code) {
    case ERROR: {
        const Owned constructor(engine.getGlobal()->get(CLASS_ERROR));
        if (constructor->tag == Value::OBJECT)
            constructor->asObject()->propCall(*engine.getGlobal(), Array(), a.answer());
        break;
    }
    case VERSIONTEXT:
        a.result->setString(VERSION);
        break;
    case BUILDNUMBER:
        a.result->setDouble(Variant(BUILD).doGetDouble());
        break;
    case DATE:
        engine.eval(String().print("new Date (Date.parse (\"%s\"));", BUILDDATE), a.result, 0, 0,
                    nullptr, nullptr, 0);
        break;
    case GLOBAL:
        a.answer().setObject(engine.getGlobal());
        break;
    case LEVEL:
        a.result->setInteger(engine.getDebugLevel());
        break;
    case FLAGS:
        a.result->setInteger(engine.flags);
        break;
    case STRICT:
        a.result->setBool(engine.baseFlags & ENGINE_STRICT);
        break;
    case LOCALIZE:
        a.result->setBool(engine.baseFlags & ENGINE_LOCALIZE);
        break;
    case LOCALE:
        a.result->setString(engine.locale.isEmpty() ? Localizer::getLocale() : engine.locale);
        break;
    case MEMCACHE:
        a.result->setInteger(Heap::getCacheSize());
        break;
    case SYSTEM:
        a.result->setString(OSSpecific::getOperatingSystem());
        break;
    case OBJECTS:
        a.result->setInteger(Object::getObjectCount(engine));
        break;
    default:
        break;
    }
}

void DebuggerDisp::put(Arguments& a)
{
    RealEngine& engine = a.realEngine();
    const Variant& value = a.arg(0);
    const auto change = [&](int flag) {
        const int present = engine.flags, on = value.getBool() ? flag : 0;
        engine.setFlags((engine.baseFlags & ~flag) | on);
        engine.flags = (present & ~flag) | on;
    };
    switch (a.code) {
    case ERROR:
        if (isGiven(value))
            engine.setError(ERR_GENERAL, value.toString(), -1, false);
        break;
    case LEVEL:
        engine.setDebugLevel(value.getInteger());
        break;
    case FLAGS:
        engine.setFlags(value.getInteger());
        break;
    case STRICT:
        change(ENGINE_STRICT);
        break;
    case LOCALIZE:
        change(ENGINE_LOCALIZE);
        break;
    case LOCALE:
        engine.locale = value.getBool() ? value.toString() : String();
        break;
    case MEMCACHE:
        Heap::setCacheSize(value.getInteger());
        break;
    default:
        break;
    }
}

} // namespace QxScript
