#include "scripting/classes/Global.h"

#include "scripting/HostAPI.h"
#include "scripting/Node.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"
#include "scripting/WQContext.h"
#include "Text/QxLocalizer.h"
#include "Text/QxUnicode.h"

#include <cmath>
#include <cstring>
#include <memory>

using namespace QxCore;

namespace QxScript
{

namespace
{

enum ConstantCode : int {
    CODE_NAN = fourChars("nan "),
    CODE_INFINITY = fourChars("inf "),
    CODE_UNDEFINED = fourChars("und "),
};

// --- Texts for URIs

bool isPlain(unsigned short unit, const char* others)
{
    return unit && unit < 0x80 && (UnicodeUtils::iswalnum(unit) || strchr(others, unit));
}

void refuseURI(Arguments& a, const String& text)
{
    a.engine->setError(ERR_BADURI, text, -1, false);
}

void encode(Arguments& a, const char* keep)
{
    String text = a.arg(0).toString();
    if (!text.encodeURI(keep))
        refuseURI(a, text);
    a.result->setString(text);
}

void encodeURI(Arguments& a) { encode(a, "-_.!~*'();/?:@&=+$,#"); }

void encodeURIComponent(Arguments& a) { encode(a, "-_.!~*'()"); }

void decodeURI(Arguments& a)
{
    String text = a.arg(0).toString();
    if (!text.decodeURI())
        refuseURI(a, text);
    a.result->setString(text);
}

void escape(Arguments& a)
{
    static constexpr char DIGITS[] = "0123456789ABCDEF";
    const String text = a.arg(0).toString();
    String out;
    for (int i = 0; i < text.length(); ++i) {
        const unsigned short unit = text[i];
        if (isPlain(unit, "*@-_+./")) {
            out += unit;
            continue;
        }
        out += unit > 0xFF ? "%u" : "%";
        for (int shift = unit > 0xFF ? 12 : 4; shift >= 0; shift -= 4)
            out += DIGITS[unit >> shift & 0xF];
    }
    a.result->setString(out);
}

// Reads so many hexadecimal digits, or answers -1.
int readHex(const String& text, int at, int digits)
{
    if (text.length() - at < digits)
        return -1;
    const double value =
        Variant::scanInteger(text.substr(at, digits), 16, Variant::SCAN_WHOLE, nullptr);
    for (int i = 0; i < digits; ++i)
        if (!UnicodeUtils::iswalnum(text[at + i])) // a sign or a blank
            return -1;
    return value == value ? static_cast<int>(value) : -1;
}

void unescape(Arguments& a)
{
    const String text = a.arg(0).toString();
    String out;
    for (int i = 0; i < text.length(); ++i) {
        const bool isWide = i + 1 < text.length() && (text[i + 1] | 0x20) == 'u';
        const int begin = isWide ? i + 2 : i + 1, digits = isWide ? 4 : 2;
        const int unit = text[i] == '%' ? readHex(text, begin, digits) : -1;
        if (unit < 0) {
            out += text[i];
        } else {
            out += static_cast<unsigned short>(unit);
            i = begin + digits - 1;
        }
    }
    a.result->setString(out);
}

// --- Code

void eval(Arguments& a)
{
    if (a.arg(0).tag() != TYPE_STRING) {
        a.answer() = a.arg(0);
        return;
    }
    const Object* const self = a.object();
    if (!self || self->id != ID_GLOBAL) {
        a.engine->setError(ERR_EVALUATION);
        return;
    }
    const bool isGlobal = a.arg(1).tag() == TYPE_BOOL && a.arg(1).getBool();
    const String text = a.arg(0).toString();
    a.engine->eval(text, a.result, 0, isGlobal ? RUN_GLOBAL : 0, nullptr, nullptr, 0);
}

void uneval(Arguments& a)
{
    Variant value = a.arg(0);
    if (value.tag() == TYPE_STRING) {
        String text = value.toString();
        text.replaceAll("\\", "\\\\", 0);
        text.replaceAll("\"", "\\\"", 0);
        text.insert("\"", 0);
        text += '"';
        a.result->setString(text);
        return;
    }
    if (value.tag() == TYPE_OBJECT) {
        Array args;
        args[0] = value;
        Variant source;
        a.engine->call(value, "toSource", args, &source, 0);
        value = source;
    }
    a.result->setString(value.toString());
}

void compile(Arguments& a)
{
    a.engine->setError(ERR_GENERAL, "Only available in the debug version", -1, false);
}

void __parse(Arguments& a)
{
    const auto* const parser = static_cast<ParserAPI*>(a.engine->getAPI(API_PARSER));
    const std::unique_ptr<ScopeNode> tree(parser->parse(a.arg(0).toString()));
    if (tree && a.engine->good())
        a.result->setString(tree->toString());
}

// --- Numbers

void isFinite(Arguments& a) { a.result->setBool(a.arg(0).doIsFinite()); }

void isNaN(Arguments& a) { a.result->setBool(a.arg(0).doIsNaN()); }

String withoutBlanks(const String& text)
{
    int begin = 0;
    while (begin < text.length() && UnicodeUtils::isWS(text[begin]))
        ++begin;
    return text.substr(begin);
}

double readInteger(const String& all, int base)
{
    const String text = withoutBlanks(all);
    return text.isEmpty() ? NAN : Variant::scanInteger(text, base, Variant::SCAN_ANY, nullptr);
}

void parseInt(Arguments& a)
{
    a.result->setDouble(
        readInteger(a.arg(0).toString(), a.count() > 1 ? a.arg(1).getInteger() : 0));
}

double readNumber(const String& all)
{
    constexpr int MODE = Variant::SCAN_ANY | Variant::SCAN_NOOCTAL | Variant::SCAN_NOHEX;
    const String text = withoutBlanks(all);
    return text.isEmpty() ? NAN : Variant::scanDouble(text, MODE, nullptr);
}

void parseFloat(Arguments& a) { a.result->setDouble(readNumber(a.arg(0).toString())); }

// Numbers and texts, which are what nearly all scripts ask for.

Value quickIsNaN(RealEngine&, Value, const Value* args, int count)
{
    return count && args->isNumeric() ? Value(args->asNumber() != args->asNumber()) : Value::hole();
}

Value quickInt(RealEngine&, Value, const Value* args, int count)
{
    const bool isPlain =
        count && args->tag == Value::TEXT && (count == 1 || args[1].tag == Value::INTEGER);
    return isPlain
               ? Value::compact(readInteger(args->asText(), count == 1 ? 0 : args[1].asInteger()))
               : Value::hole();
}

Value quickFloat(RealEngine&, Value, const Value* args, int count)
{
    return count && args->tag == Value::TEXT ? Value::compact(readNumber(args->asText()))
                                             : Value::hole();
}

// --- Languages

// While it lasts, objects become the text that they have for the locale.
struct Localizing {
    Localizing() { ++WQContext::get().localizeDepth; }
    Localizing(const Localizing&) = delete;
    ~Localizing() { --WQContext::get().localizeDepth; }
};

void localize(Arguments& a)
{
    const Localizing localizing;
    const String text = a.arg(0).toString();
    Array args;
    for (unsigned i = 1; i < a.count(); ++i)
        args[i - 1] = a.arg(i);
    a.result->setString(Localizer::get()->localize(text, &args));
}

const PropEntry rows[] = {
    {"NaN", CODE_NAN, PROP_DONTENUM, nullptr, "number"},
    {"Infinity", CODE_INFINITY, PROP_DONTENUM, nullptr, "number"},
    {"undefined", CODE_UNDEFINED, PROP_DONTENUM, nullptr, "undefined"},
    {"encodeURI", 1, FUNCTION | PROP_ARGSTOTEXTS, encodeURI, "string,text:string"},
    {"encodeURIComponent", 1, FUNCTION | PROP_ARGSTOTEXTS, encodeURIComponent,
     "string,text:string"},
    {"decodeURI", 1, FUNCTION | PROP_ARGSTOTEXTS, decodeURI, "string,uri:string"},
    {"decodeURIComponent", 1, FUNCTION | PROP_ARGSTOTEXTS, decodeURI, "string,uri:string"},
    {"escape", 1, FUNCTION | PROP_ARGSTOTEXTS, escape, "string,text:string"},
    {"eval", 1, FUNCTION, eval, "unknown,source:string"},
    {"uneval", 1, FUNCTION, uneval, "string,what:any"},
    {"isFinite", 1, FUNCTION | PROP_ARGSTONUMBERS, isFinite, "boolean,what:number"},
    {"isNaN", 1, FUNCTION | PROP_ARGSTONUMBERS, isNaN, "boolean,what:number"},
    {"parseInt", 2, FUNCTION | PROP_ARGSTONUMBERS, parseInt, "number,text:string,base:number"},
    {"parseFloat", 1, FUNCTION | PROP_ARGSTONUMBERS, parseFloat, "number,txt:string"},
    {"unescape", 1, FUNCTION | PROP_ARGSTOTEXTS, unescape, "string,uri:string"},
    {"localize", 1, FUNCTION, localize, "string,what:any"},
    {"_c", 1, FUNCTION | PROP_ARGSTOTEXTS, compile, ""},
    {"__parse", 1, FUNCTION | PROP_ARGSTOTEXTS, __parse, ""},
    {},
};

constexpr QuickEntry QUICK[] = {
    {"isNaN", quickIsNaN}, {"parseFloat", quickFloat}, {"parseInt", quickInt}, {}};

} // namespace

jsGlobalClass::jsGlobalClass()
{
    registerProperties(0, rows, "global");
    registerQuick(QUICK, "global");
}

void jsGlobalClass::get(Arguments& a)
{
    switch (a.code) {
    case CODE_NAN:
        a.result->setNaN();
        break;
    case CODE_INFINITY:
        a.result->setPosInfinity();
        break;
    case CODE_UNDEFINED:
        a.result->doErase();
        break;
    default:
        break;
    }
}

} // namespace QxScript
