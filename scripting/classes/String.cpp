#include "scripting/classes/String.h"

#include "common/Saturate.h"
#include "scripting/classes/RegExp.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"
#include "Text/QxLocalizer.h"

#include <algorithm>
#include <limits>

using namespace QxCore;

namespace QxScript
{

namespace
{

constexpr int MOST = std::numeric_limits<int>::max();

// --- Arguments

struct Given {
    const Value* values;
    int count;

    Value operator[](int index) const { return index < count ? values[index] : Value(); }
    String text(int index) const { return Owned(textOf((*this)[index]))->asText(); }
    int integer(int index) const { return integerOf((*this)[index]); }
    int clamped(int index, int least, int most = MOST) const
    {
        return std::clamp(Saturate<int>(numberOf((*this)[index])), least, most);
    }
};

String textOfSelf(Arguments& a) { return Owned(textOf(Owned(fromVariant(*a.self))))->asText(); }

// --- Methods that need only the text and their arguments. Each has a handler, and a quick form for
// primitive arguments.

typedef Value (*Method)(const String& text, const Given& args);

template<Method method> void handle(Arguments& a)
{
    const StackSlots args(a.realEngine(), static_cast<int>(a.count()));
    if (!args)
        return;
    for (int i = 0; i < args.count; ++i)
        args.values[i] = fromVariant(a.arg(i));
    const Owned answer(method(textOfSelf(a), {args.values, args.count}));
    toVariant(answer, *a.result);
}

template<Method method> Value hurry(RealEngine&, Value self, const Value* args, int count)
{
    return self.tag == Value::TEXT ? method(self.asText(), {args, count}) : Value::hole();
}

Value charAt(const String& text, const Given& args)
{
    const int index = args.clamped(0, -1);
    return index >= 0 && index < text.length() ? textOfUnit(text[index]) : Value(String());
}

Value charCodeAt(const String& text, const Given& args)
{
    const int index = args.clamped(0, -1);
    return index >= 0 && index < text.length() ? Value(int(text[index])) : Value(NAN);
}

Value concat(const String& text, const Given& args)
{
    String all(text);
    for (int i = 0; i < args.count; ++i)
        all += args.text(i);
    return Value(all);
}

Value indexOf(const String& text, const Given& args)
{
    const String what = args.text(0);
    const int from = args.clamped(1, 0);
    return Value(what.length() == 1 ? text.find(what[0], from) : text.find(what, from));
}

Value lastIndexOf(const String& text, const Given& args)
{
    const String what = args.text(0);
    const bool isGiven = !std::isnan(numberOf(args[1]));
    const int from = std::min(isGiven ? args.clamped(1, 0) : MOST, text.length());
    return Value(text.find(what, from, true));
}

Value slice(const String& text, const Given& args)
{
    const auto place = [&text](int index) {
        return std::min(index < 0 ? std::max(text.length() + index, 0) : index, text.length());
    };
    const int start = place(args.integer(0)), end = place(args.count < 2 ? MOST : args.integer(1));
    return Value(start < end ? text.substr(start, end - start) : String());
}

Value substring(const String& text, const Given& args)
{
    int from = std::min(args.clamped(0, 0), text.length());
    int to = args.count < 2 ? MOST : args.clamped(1, -1);
    if (to < 0)
        to = std::exchange(from, 0);
    to = std::min(to, text.length());
    return Value(text.substr(std::min(from, to), std::abs(to - from)));
}

Value substr(const String& text, const Given& args)
{
    int start = args.integer(0);
    if (start < 0)
        start = std::max(text.length() + start, 0);
    const int count = args.count == 1 ? text.length() : args.clamped(1, 0);
    return Value(count ? text.substr(start, count) : String());
}

Value toLowerCase(const String& text, const Given&)
{
    String mapped(text);
    mapped.toLower();
    return Value(mapped);
}

Value toUpperCase(const String& text, const Given&)
{
    String mapped(text);
    mapped.toUpper();
    return Value(mapped);
}

Value toLocaleLowerCase(const String& text, const Given&)
{
    return Value(Localizer::get()->caseConvert(text, true));
}

Value toLocaleUpperCase(const String& text, const Given&)
{
    return Value(Localizer::get()->caseConvert(text, false));
}

Value localeCompare(const String& text, const Given& args)
{
    const int order = Localizer::get()->compare(text, args.text(0));
    return Value((order > 0) - (order < 0));
}

Value makeTag(const String& text, const char* name, const char* attribute, const Given& args)
{
    String out("<");
    out += name;
    if (attribute) {
        ((out += ' ') += attribute) += "=\"";
        if (args.count)
            out += args.text(0);
        out += '"';
    }
    (out += '>') += text;
    ((out += "</") += name) += '>';
    return Value(out);
}

Value anchor(const String& text, const Given& args) { return makeTag(text, "a", "name", args); }
Value big(const String& text, const Given& args) { return makeTag(text, "big", nullptr, args); }
Value blink(const String& text, const Given& args) { return makeTag(text, "blink", nullptr, args); }
Value bold(const String& text, const Given& args) { return makeTag(text, "b", nullptr, args); }
Value fixed(const String& text, const Given& args) { return makeTag(text, "tt", nullptr, args); }
Value fontcolor(const String& text, const Given& args)
{
    return makeTag(text, "font", "color", args);
}
Value fontsize(const String& text, const Given& args)
{
    return makeTag(text, "font", "size", args);
}
Value italics(const String& text, const Given& args) { return makeTag(text, "i", nullptr, args); }
Value link(const String& text, const Given& args) { return makeTag(text, "a", "href", args); }
Value small(const String& text, const Given& args) { return makeTag(text, "small", nullptr, args); }
Value strike(const String& text, const Given& args)
{
    return makeTag(text, "strike", nullptr, args);
}
Value sub(const String& text, const Given& args) { return makeTag(text, "sub", nullptr, args); }
Value sup(const String& text, const Given& args) { return makeTag(text, "sup", nullptr, args); }

// --- String objects

void String_ctor(Arguments& a)
{
    const String text = a.count() ? a.arg(0).toString() : String();
    if (a.code == CODE_CTOR) {
        a.object()->getValue().setString(text);
        a.object()->setClass(CLASS_STRING);
    } else {
        a.result->setString(text);
    }
}

void toString(Arguments& a) { *a.result = a.object()->getValue(); }

void toSource(Arguments& a)
{
    String text("(new String(");
    (text += a.object()->getValue().toString().escape(true)) += "))";
    a.result->setString(text);
}

Value quickValue(RealEngine&, Value self, const Value*, int)
{
    return unwrapped(self, CLASS_STRING);
}

// Of a String object its own text, whatever its toString answers.
String ownText(Arguments& a)
{
    const Owned self(fromVariant(*a.self)), text(unwrapped(self, CLASS_STRING));
    return text->tag == Value::TEXT ? text->asText() : textOfSelf(a);
}

void length(Arguments& a) { a.result->setInteger(ownText(a).length()); }

void _index(Arguments& a)
{
    const String text = ownText(a);
    const auto index = static_cast<unsigned>(a.name->getInteger());
    a.result->doErase();
    if (index < static_cast<unsigned>(text.length()))
        a.result->setString(text.substr(static_cast<int>(index), 1));
}

Value fromCharCode(RealEngine&, Value, const Value* args, int count)
{
    if (count == 1)
        return textOfUnit(static_cast<unsigned short>(integerOf(args[0])));
    String text;
    for (int i = 0; i < count; ++i)
        text += static_cast<unsigned short>(integerOf(args[i]));
    return Value(text);
}

void fromCharCode(Arguments& a)
{
    String text;
    for (unsigned i = 0; i < a.count(); ++i)
        text += static_cast<unsigned short>(a.arg(i).getInteger());
    a.result->setString(text);
}

// --- Patterns

Object* givenPattern(Arguments& a)
{
    Object* const object = asScript(a.arg(0)).getObject();
    return object && object->getClass() == CLASS_REGEXP ? object : nullptr;
}

// The pattern that was given, or a new one from these arguments. Null after an error.
ObjectRef getPattern(Arguments& a, const Array& source)
{
    if (Object* const given = givenPattern(a))
        return given;
    WQVariant made;
    a.realEngine().makeObject(made, CLASS_REGEXP, &source, nullptr);
    return a.engine->getError().code() ? ObjectRef() : ObjectRef(made.getObject());
}

template<Value (*search)(const String&, Object&)> void searchPattern(Arguments& a)
{
    const String text = textOfSelf(a);
    if (const ObjectRef pattern = getPattern(a, *a.args))
        toVariant(Owned(search(text, *pattern)), *a.result);
}

void replace(Arguments& a)
{
    String text = textOfSelf(a);
    Object* const object = asScript(a.arg(1)).getObject();
    Object* const replacer = object && object->asFunction() ? object : nullptr;
    if (!givenPattern(a) && a.count() < 3) {
        text.replace(a.arg(0).toString(), a.arg(1).toString(), 0);
        a.result->setString(text);
        return;
    }
    Array source;
    source[0] = a.arg(0);
    source[1] = a.arg(2);
    if (const ObjectRef pattern = getPattern(a, source)) {
        const String replacement = replacer ? String() : a.arg(1).toString();
        toVariant(Owned(jsRegExpClass::stringReplace(text, *pattern, replacement, replacer)),
                  *a.result);
    }
}

// Ends the texts that no array has taken over.
struct Pieces {
    ~Pieces()
    {
        for (const Value piece : values)
            drop(piece);
    }
    std::vector<Value> values;
};

Value splitAt(RealEngine& engine, const String& text, const String& separator, unsigned limit)
{
    Pieces pieces;
    if (separator.isEmpty()) {
        const unsigned count = std::min(limit, static_cast<unsigned>(text.length()));
        for (unsigned i = 0; i < count; ++i)
            pieces.values.push_back(textOfUnit(text[static_cast<int>(i)]));
    } else {
        for (int at = 0, end = 0; limit && end >= 0; --limit, at = end + separator.length()) {
            end = separator.length() == 1 ? text.find(separator[0], at) : text.find(separator, at);
            pieces.values.push_back(Value(text.substr(at, end < 0 ? -1 : end - at)));
        }
    }
    std::vector<Value> given;
    given.swap(pieces.values);
    return engine.makeArray(given.data(), static_cast<int>(given.size()));
}

void split(Arguments& a)
{
    const String text = textOfSelf(a);
    const bool hasLimit = a.arg(1).tag() != TYPE_UNDEFINED;
    const unsigned limit = hasLimit ? static_cast<unsigned>(a.arg(1).getInteger()) : UINT_MAX;
    Object* const pattern = givenPattern(a);
    const Owned parts(pattern ? jsRegExpClass::stringSplit(text, *pattern, limit)
                              : splitAt(a.realEngine(), text, a.arg(0).toString(), limit));
    toVariant(parts, *a.result);
}

Value quickSplit(RealEngine& engine, Value self, const Value* args, int count)
{
    return self.tag == Value::TEXT && count == 1 && args[0].tag == Value::TEXT
               ? splitAt(engine, self.asText(), args[0].asText(), UINT_MAX)
               : Value::hole();
}

const PropEntry rows[] = {
    {"String", 1, CONSTRUCTOR | PROP_ARGSTOTEXTS, String_ctor, "String,what:any"},
    {"fromCharCode", 1, TEXT_METHOD | PROP_STATIC, fromCharCode, "String,code:number"},
    {"toString", 0, METHOD, toString, "string"},
    {"toSource", 0, METHOD, toSource, "string"},
    {"valueOf", 0, METHOD, toString, "string"},
    {"charAt", 1, TEXT_METHOD, handle<charAt>, "string,index:number"},
    {"charCodeAt", 1, TEXT_METHOD, handle<charCodeAt>, "number,index:number"},
    {"concat", 1, TEXT_METHOD, handle<concat>, "string,text:string"},
    {"indexOf", 1, TEXT_METHOD, handle<indexOf>, "number,what:string"},
    {"lastIndexOf", 1, TEXT_METHOD, handle<lastIndexOf>, "number:what:string"},
    {"slice", 2, TEXT_METHOD, handle<slice>, "string,start:number,end:number"},
    {"toLowerCase", 0, TEXT_METHOD, handle<toLowerCase>, "string"},
    {"toUpperCase", 0, TEXT_METHOD, handle<toUpperCase>, "string"},
    {"toLocaleLowerCase", 0, TEXT_METHOD, handle<toLocaleLowerCase>, "string"},
    {"toLocaleUpperCase", 0, TEXT_METHOD, handle<toLocaleUpperCase>, "string"},
    {"localeCompare", 1, TEXT_METHOD, handle<localeCompare>, "string,what:string"},
    {"match", 1, FUNCTION | PROP_SELFTOTEXT, searchPattern<jsRegExpClass::stringMatch>,
     "Array,regexp:RegExp"},
    {"replace", 2, FUNCTION | PROP_SELFTOTEXT, replace, "string,what:any,with:string"},
    {"search", 1, FUNCTION | PROP_SELFTOTEXT, searchPattern<jsRegExpClass::stringSearch>,
     "number,search:RegExp"},
    {"split", 2, FUNCTION | PROP_SELFTOTEXT, split, "string,sep:string,limit:number"},
    {"substr", 2, FUNCTION | PROP_ARGSTONUMBERS | PROP_SELFTOTEXT, handle<substr>,
     "string,start:number,end:number"},
    {"substring", 2, FUNCTION | PROP_ARGSTONUMBERS | PROP_SELFTOTEXT, handle<substring>,
     "string,start:number,end:number"},
    {".index", 0, READONLY, _index, nullptr},
    {"length", 0, READONLY, length, "number"},
    {"anchor", 1, TEXT_METHOD, handle<anchor>, "string,text:string"},
    {"big", 0, TEXT_METHOD, handle<big>, "string"},
    {"blink", 0, TEXT_METHOD, handle<blink>, "string"},
    {"bold", 0, TEXT_METHOD, handle<bold>, "string"},
    {"fixed", 0, TEXT_METHOD, handle<fixed>, "string"},
    {"fontcolor", 1, TEXT_METHOD, handle<fontcolor>, "string,text:string"},
    {"fontsize", 1, TEXT_METHOD, handle<fontsize>, "string,text:string"},
    {"italics", 0, TEXT_METHOD, handle<italics>, "string"},
    {"link", 1, TEXT_METHOD, handle<link>, "string,text:string"},
    {"small", 0, TEXT_METHOD, handle<small>, "string"},
    {"strike", 0, TEXT_METHOD, handle<strike>, "string"},
    {"sub", 0, TEXT_METHOD, handle<sub>, "string"},
    {"sup", 0, TEXT_METHOD, handle<sup>, "string"},
    {},
};

const QuickEntry quickRows[] = {
    {"fromCharCode", fromCharCode},
    {"charAt", hurry<charAt>},
    {"charCodeAt", hurry<charCodeAt>},
    {"concat", hurry<concat>},
    {"indexOf", hurry<indexOf>},
    {"lastIndexOf", hurry<lastIndexOf>},
    {"slice", hurry<slice>},
    {"split", quickSplit},
    {"substr", hurry<substr>},
    {"substring", hurry<substring>},
    {"toLowerCase", hurry<toLowerCase>},
    {"toUpperCase", hurry<toUpperCase>},
    {"toString", quickValue},
    {"valueOf", quickValue},
    {},
};

} // namespace

jsStringClass::jsStringClass()
{
    registerProperties(0, rows, "String");
    registerQuick(quickRows, "String");
}

} // namespace QxScript
