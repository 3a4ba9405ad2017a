// The interfaces for an editor and for the runtime, and what the platform can say of itself.
#include "scripting/HostAPI.h"

#include "Base/QxOSSpecific.h"
#include "Live/QxLiveObject.h"
#include "Live/QxLivePropertyManager.h"
#include "scripting/Node.h"
#include "scripting/Parser.h"
#include "scripting/Runner.h"
#include "scripting/Scanner.h"
#include "scripting/ScopeInfo.h"
#include "scripting/WQContext.h"

#include <cstdlib>
#include <sys/utsname.h>

using namespace QxCore;

namespace QxScript
{

// --- Colours of a script's text

struct HiliteAPIData : public Root {
    HiliteAPIData(RealEngine& engine, const String& text, int offset, int length)
        : scanner(engine, text, error, offset, length)
    {
        scanner.ignoreDirectives();
    }

    Error error;
    jsScanner scanner;
    bool regExpAllowed = true;
};

HiliteAPIData* HiliteAPI::start(const String& text, int offset, int length)
{
    return new HiliteAPIData(engine, text, offset, length);
}

void HiliteAPI::stop(HiliteAPIData* data) { delete data; }

namespace
{

HiliteRange::Class classOf(const ScanInfo& token)
{
    if (token.id == TOKEN_COMMENT)
        return HiliteRange::COMMENT;
    if (token.kind == KIND_SYMBOL && token.id >= OP_TYPEOF && token.id <= OP_ASSIGNBITXOR)
        return HiliteRange::OPERATOR;
    switch (token.kind) {
    case KIND_NUMBER:
        return HiliteRange::NUMBER;
    case KIND_NAME:
    case KIND_MEMBER:
        return HiliteRange::NAME;
    case KIND_STRING:
    case KIND_REGEXP:
        return HiliteRange::TEXT;
    default:
        return isReservedWord(token.id) ? HiliteRange::KEYWORD
               : token.id               ? HiliteRange::PUNCTUATION
                                        : HiliteRange::NOTHING;
    }
}

bool allowsRegExp(const ScanInfo& token)
{
    return token.kind == KIND_SYMBOL &&
           (token.id == characterSymbol('(') || token.id == characterSymbol('[') ||
            token.id == characterSymbol('{') ||
            (token.id >= OP_MUL && token.id <= OP_ASSIGNBITXOR));
}

} // namespace

bool HiliteAPI::next(HiliteAPIData* data, HiliteRange& range)
{
    range = HiliteRange();
    if (!data || data->scanner.atEnd())
        return false;
    ScanInfo token;
    data->scanner.next(token, data->regExpAllowed);
    const int code = data->error.code();
    if (!code && (token.id == TOKEN_END || data->scanner.atEnd()) && !token.length)
        return false;
    data->regExpAllowed = allowsRegExp(token);
    range.start = token.offset;
    range.length = token.length;
    range.kind = classOf(token);
    range.error = code;
    data->error.erase();
    return true;
}

// --- The parser

bool ParserAPI::enablePreProcessor(bool on) { return std::exchange(engine.commentDirectives, on); }

bool ParserAPI::enableIncludes(bool on) { return std::exchange(engine.includesAllowed, on); }

const String& ParserAPI::getIncludePath() const { return engine.includePath; }

void ParserAPI::setIncludePath(const String& path) const
{
    engine.includePath = path;
    const char* const more = getenv("JSINCLUDE");
    if (!more || !*more)
        return;
    if (!path.isEmpty())
        engine.includePath += ':';
    engine.includePath += String(more, nullptr);
}

ScopeNode* ParserAPI::parse(const String& text) const
{
    const StackBound bound(StackBound::DEFAULT);
    Error error;
    std::unique_ptr<ScopeNode> tree;
    try {
        tree = jsParser(engine, text, error).parse();
    } catch (...) {
        engine.setException();
    }
    if (error.code())
        engine.setError(error);
    return tree.release();
}

String ParserAPI::decompile(const ScopeNode& node) const { return node.info->getText(); }

// --- The global object

LiveObject* LiveObjectAPI::getGlobalObject() const
{
    if (!engine.getGlobal())
        engine.reset();
    if (!engine.globalLive) {
        engine.globalLive = new LiveObject("global", true); // scripts add names to it
        engine.getGlobal()->setLiveObject(engine.globalLive);
    }
    return engine.globalLive;
}

void LiveObjectAPI::setGlobalObject(LiveObject& object) const
{
    object.addRef();
    if (!engine.getGlobal())
        engine.reset();
    const auto old = InterfacePtr<LiveObject>::own(std::exchange(engine.globalLive, &object));
    engine.getGlobal()->setLiveObject(&object);
}

// --- Dialogs

namespace
{

enum Dialog : int {
    ALERT = fourChars("WQAL"),
    CONFIRM = fourChars("WQCO"),
    PROMPT = fourChars("WQPR"),
};

const LivePropertyInfo dialogs[] = {
    {"alert", ALERT, 0x70065, "undefined,prompt:string"},
    {"confirm", CONFIRM, 0x70065, "boolean,prompt:string"},
    {"prompt", PROMPT, 0x70065, "string,prompt:string"},
    {},
};

} // namespace

GlobalDialogs::GlobalDialogs() : manager(new LivePropertyManager(dialogs))
{
    propertyManager = manager.get();
}

GlobalDialogs::~GlobalDialogs() = default;

int GlobalDialogs::call(LiveObject&, int id, const Array& args, Variant& result, Error* error)
{
    const Variant &first = args[0], &second = args[1], &third = args[2];
    const bool hasSecond = second.tag() != TYPE_UNDEFINED, hasThird = third.tag() != TYPE_UNDEFINED;
    switch (id) {
    case ALERT:
        if (hasSecond)
            Dialogs::alert(second.toString(), first.toString(), third.getBool());
        else
            Dialogs::alert(first.toString());
        return 0;
    case CONFIRM:
        result.setBool(hasThird
                           ? Dialogs::confirm(third.toString(), first.toString(), !second.getBool())
                           : Dialogs::confirm(first.toString(), !second.getBool()));
        return 0;
    case PROMPT:
        Dialogs::prompt(hasThird ? third.toString() : String(), first.toString(), second.toString(),
                        result);
        return 0;
    default:
        return setError(ERR_NOTFUNCTION, id, error, false);
    }
}

// --- The platform

String OSSpecific::getOperatingSystem()
{
    utsname system;
    if (uname(&system) != 0)
        return String();
    const String machine(system.machine);
    return String().print("%s %s (%s)", system.sysname, system.release,
                          machine.cmp("sun4u") == 0 ? "sparc" : system.machine);
}

void OSSpecific::getMonitors(Array& monitors) { monitors.setLength(0); }

} // namespace QxScript
