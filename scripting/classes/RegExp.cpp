#include "scripting/classes/RegExp.h"

#include "scripting/DataPool.h"
#include "scripting/JsEngine.h"
#include "scripting/Object.h"
#include "scripting/ScopeInfo.h"
#include "scripting/ScriptFunction.h"
#include "scripting/Workspace.h"
#include "Text/QxUnicode.h"

#include <algorithm>
#include <limits>
#include <memory>

using namespace QxCore;

namespace QxScript
{

namespace
{

constexpr int NOWHERE = std::numeric_limits<int>::max(); // a start that never matches

const int& lastIndexID()
{
    static const int id = DataPool::get().add("lastIndex");
    return id;
}

reGlobals& globalsOf(Object& object)
{
    return static_cast<jsEngine*>(object.getEngine())->getLastMatch();
}

const RegExp* patternOf(Object* object)
{
    return object && object->getClass() == CLASS_REGEXP ? object->getValue().getRegExp() : nullptr;
}

int getLastIndex(Object& object)
{
    const Owned value(object.get(lastIndexID()));
    if (value->tag == Value::INTEGER && value->asInteger() >= 0)
        return value->asInteger();
    const double number = value->tag == Value::UNDEFINED ? -1 : numberOf(value);
    return number >= 0 && number <= NOWHERE ? static_cast<int>(number) : NOWHERE;
}

void setLastIndex(Object& object, int index)
{
    Property* const property = object.own(lastIndexID());
    if (property && !(property->flags & HARDWRITE))
        assign(property->value, Value(index));
    else
        object.write(lastIndexID(), Value(index));
}

bool isGlobal(const RegExp& pattern, const reGlobals& globals)
{
    return (pattern.getFlags() | globals.forcedFlags) & RegExp::GLOBAL;
}

Value partOf(const String& text, const Capture& slot)
{
    return Value(text.substr(slot.start, slot.end - slot.start));
}

// Ends what it holds, unless an array takes it over.
class ValueList
{
public:
    ValueList() = default;
    ValueList(const ValueList&) = delete;
    ValueList& operator=(const ValueList&) = delete;
    ~ValueList()
    {
        for (const Value value : values)
            drop(value);
    }

    void add(Value value) // takes it over
    {
        Owned holder(value);
        values.push_back(value);
        holder.give();
    }
    void add(const String& text, const std::vector<Capture>& slots, size_t first)
    {
        for (size_t i = first; i < slots.size(); ++i)
            add(slots[i].start < 0 ? Value() : partOf(text, slots[i]));
    }
    Value toArray(RealEngine& engine)
    {
        std::vector<Value> given;
        given.swap(values);
        return engine.makeArray(given.data(), static_cast<int>(given.size()));
    }

    std::vector<Value> values;
};

// An array that also says where the match was.
Value toResult(RealEngine& engine, ValueList& list, int index, const String& text)
{
    static const int indexID = DataPool::get().add("index");
    static const int inputID = DataPool::get().add("input");
    const Value result = list.toArray(engine);
    result.asObject()->append(indexID, Value(index), 0);
    result.asObject()->append(inputID, Value(text), 0);
    return result;
}

std::unique_ptr<RegExp> newRegExp(const String& pattern, const String& letters)
{
    int flags = 0;
    for (int i = 0; i < letters.length(); ++i) {
        const int flag = letters[i] == 'g'   ? RegExp::GLOBAL
                         : letters[i] == 'i' ? RegExp::IGNORE_CASE
                         : letters[i] == 'm' ? RegExp::MULTILINE
                                             : 0;
        if (!flag)
            return nullptr;
        flags |= flag;
    }
    auto made = std::make_unique<RegExp>(pattern, flags);
    return made->good() ? std::move(made) : nullptr;
}

String textOr(const Variant& value, const char* other)
{
    return value.tag() == TYPE_UNDEFINED ? String(other) : value.toString();
}

// --- The handlers

void RegExp_ctor(Arguments& a)
{
    RealEngine& engine = a.realEngine();
    const Variant& source = a.arg(0);
    const RegExp* const copied = patternOf(asScript(source).getObject());
    const bool hasFlags = a.arg(1).tag() != TYPE_UNDEFINED;
    if (a.code != CODE_CTOR) {
        if (copied && !hasFlags)
            a.answer() = source;
        else
            engine.makeObject(a.answer(), CLASS_REGEXP, a.args, nullptr);
        return;
    }
    Object& self = *a.object();
    if (self.getValue().getRegExp())
        return;
    const String flags = textOr(a.arg(1), "");
    if (copied) {
        if (hasFlags)
            engine.setError(ERR_BADARGUMENT, flags, -1, false);
        engine.setRegExp(self, *copied);
    } else if (const auto made = newRegExp(textOr(source, ""), flags)) {
        engine.setRegExp(self, *made);
    } else {
        engine.setError(ERR_SYNTAX);
    }
}

void compile(Arguments& a)
{
    if (const auto made = newRegExp(textOr(a.arg(0), ""), textOr(a.arg(1), "")))
        a.realEngine().setRegExp(*a.object(), *made);
    else
        a.engine->setError(ERR_SYNTAX);
}

void toString(Arguments& a)
{
    String text("/");
    if (const RegExp* const pattern = patternOf(a.object())) {
        text += pattern->getPattern();
        text += '/';
        for (const auto& [flag, letter] :
             {std::pair(RegExp::GLOBAL, 'g'), std::pair(RegExp::IGNORE_CASE, 'i'),
              std::pair(RegExp::MULTILINE, 'm')})
            if (pattern->getFlags() & flag)
                text += letter;
    }
    a.result->setString(text);
}

Value execute(Object& self, const RegExp& pattern, const String& text)
{
    reGlobals& globals = globalsOf(self);
    int start = 0;
    if (isGlobal(pattern, globals)) {
        start = getLastIndex(self);
        if (start >= text.length()) {
            setLastIndex(self, 0);
            return Value::null();
        }
    }
    if (!globals.match(pattern, text, start))
        return Value::null();
    const Capture all = globals.captures[0];
    ValueList list;
    list.values.reserve(globals.captures.size());
    for (const Capture& slot : globals.captures)
        list.add(slot.start < 0 ? Value(String()) : partOf(text, slot));
    const Value result = toResult(*self.getEngine(), list, all.start, text);
    setLastIndex(self, all.end);
    return result;
}

void exec(Arguments& a)
{
    a.result->setNull();
    const RegExp* const pattern = patternOf(a.object());
    if (!pattern)
        return;
    const bool hasText = a.arg(0).tag() != TYPE_UNDEFINED;
    const String text = hasText ? a.arg(0).toString() : globalsOf(*a.object()).input;
    if (!hasText && text.isEmpty())
        a.engine->setError(ERR_SYNTAX);
    else
        toVariant(Owned(execute(*a.object(), *pattern, text)), *a.result);
}

bool testPattern(Object& self, const RegExp& pattern, const String& text)
{
    reGlobals& globals = globalsOf(self);
    return globals.match(pattern, text, isGlobal(pattern, globals) ? getLastIndex(self) : 0);
}

void test(Arguments& a)
{
    const RegExp* const pattern = patternOf(a.object());
    const String text =
        a.arg(0).tag() != TYPE_UNDEFINED ? a.arg(0).toString() : globalsOf(*a.object()).input;
    a.result->setBool(pattern && testPattern(*a.object(), *pattern, text));
}

template<typename Answer> Value quick(Value self, const Value* args, int count, Answer answer)
{
    Object* const object = self.getObject();
    const RegExp* const pattern = patternOf(object);
    return pattern && count && args[0].tag == Value::TEXT
               ? Value(answer(*object, *pattern, args[0].asText()))
               : Value::hole();
}

Value quickExec(RealEngine&, Value self, const Value* args, int count)
{
    return quick(self, args, count, execute);
}

Value quickTest(RealEngine&, Value self, const Value* args, int count)
{
    return quick(self, args, count, testPattern);
}

// --- What the class knows of the last match

enum ValueCode : int {
    CODE_LASTMATCH = fourChars("LstM"),
    CODE_LASTPAREN = fourChars("LstP"),
    CODE_LEFT = fourChars("Left"),
    CODE_RIGHT = fourChars("Rght"),
    CODE_INPUT = fourChars("Inpt"),
    CODE_GLOBAL = fourChars("Glob"),
    CODE_IGNORECASE = fourChars("Ignc"),
    CODE_MULTILINE = fourChars("Mult"),
};

int flagOf(int code)
{
    return code == CODE_GLOBAL       ? RegExp::GLOBAL
           : code == CODE_IGNORECASE ? RegExp::IGNORE_CASE
           : code == CODE_MULTILINE  ? RegExp::MULTILINE
                                     : 0;
}

const PropEntry rows[] = {
    {"RegExp", 1, CONSTRUCTOR, RegExp_ctor, "RegExp,pattern:string,flags:string"},
    {"toString", 0, METHOD, toString, "string"},
    {"compile", 1, METHOD, compile, "boolean,pattern:string"},
    {"exec", 1, METHOD, exec, "Array,text:string"},
    {"", 1, METHOD, exec, nullptr},
    {"test", 1, METHOD, test, "boolean,text:string"},
    {"$1", 1, CONSTANT, nullptr, "string"},
    {"$2", 2, CONSTANT, nullptr, "string"},
    {"$3", 3, CONSTANT, nullptr, "string"},
    {"$4", 4, CONSTANT, nullptr, "string"},
    {"$5", 5, CONSTANT, nullptr, "string"},
    {"$6", 6, CONSTANT, nullptr, "string"},
    {"$7", 7, CONSTANT, nullptr, "string"},
    {"$8", 8, CONSTANT, nullptr, "string"},
    {"$9", 9, CONSTANT, nullptr, "string"},
    {"$&", CODE_LASTMATCH, CONSTANT, nullptr, "string"},
    {"$'", CODE_RIGHT, CONSTANT, nullptr, "string"},
    {"$`", CODE_LEFT, CONSTANT, nullptr, "string"},
    {"$+", CODE_LASTPAREN, CONSTANT, nullptr, "string"},
    {"$_", CODE_INPUT, PROPERTY | PROP_STATIC, nullptr, "string"},
    {"$*", CODE_MULTILINE, PROPERTY | PROP_STATIC, nullptr, "string"},
    {"lastMatch", CODE_LASTMATCH, CONSTANT, nullptr, "string"},
    {"lastParen", CODE_LASTPAREN, CONSTANT, nullptr, "string"},
    {"leftContext", CODE_LEFT, CONSTANT, nullptr, "string"},
    {"rightContext", CODE_RIGHT, CONSTANT, nullptr, "string"},
    {"global", CODE_GLOBAL, PROPERTY | PROP_STATIC, nullptr, "boolean"},
    {"ignoreCase", CODE_IGNORECASE, PROPERTY | PROP_STATIC, nullptr, "boolean"},
    {"multiline", CODE_MULTILINE, PROPERTY | PROP_STATIC, nullptr, "boolean"},
    {"input", CODE_INPUT, PROPERTY | PROP_STATIC, nullptr, "string"},
    {},
};

const QuickEntry quickRows[] = {{"exec", quickExec}, {"test", quickTest}, {}};

// --- Replacing

// Whether a match depends on where the text or a line begins. Only that goes by what has been
// written: the words are those of the original text.
bool looksBack(const String& pattern)
{
    for (int at = pattern.find('^'); at >= 0; at = pattern.find('^', at + 1))
        if (!at || pattern[at - 1] != '[') // no negated class
            return true;
    return false;
}

// The text of a replacement in progress: what is done, and what is left of the original. Matching
// goes on as if both were one text, so for a pattern that looks back the unit before the rest is
// the last one that was written.
class WorkText
{
public:
    WorkText(const String& text, bool looksBack) : rest(text), looksBack(looksBack) {}

    // What scripts see: the text with what has been replaced so far.
    String whole() const
    {
        String all(done);
        all.add(rest.units() + at, rest.length() - at);
        return all;
    }
    const String& subject() const { return rest; }
    const String& left() const { return done; }
    int position() const { return at; }

    // What stands before the next match stays as it is.
    void keepUntil(int start)
    {
        done.add(rest.units() + at, start - at);
        at = start;
    }
    void replace(const Capture& match, const String& replacement)
    {
        done += replacement;
        at = match.end;
        if (match.start == match.end && at < rest.length())
            done += rest[at++];
        if (at >= rest.length() || !looksBack)
            return;
        if (done.isEmpty()) {
            rest.erase(0, at);
            at = 0;
        } else if (rest[at - 1] != done[done.length() - 1]) {
            rest.set(at - 1, done[done.length() - 1]);
        }
    }

private:
    String done;
    String rest;
    int at = 0; // where the rest begins
    const bool looksBack;
};

std::vector<Capture> moved(std::vector<Capture> slots, int offset)
{
    for (Capture& slot : slots) {
        if (slot.start >= 0) {
            slot.start += offset;
            slot.end += offset;
        }
    }
    return slots;
}

// Fills in "$1", "$&" and the like. A replacement ends at its first unit 0.
String expanded(const String& replacement, const WorkText& work, const std::vector<Capture>& slots)
{
    const String& text = work.subject();
    const int count = static_cast<int>(slots.size());
    String out;
    const auto addSlot = [&](int index) {
        if (index < count && slots[index].start >= 0)
            out.add(text.units() + slots[index].start, slots[index].end - slots[index].start);
    };
    for (int i = 0; i < replacement.length() && replacement[i]; ++i) {
        const unsigned short next =
            replacement[i] == '$' && i + 1 < replacement.length() ? replacement[i + 1] : 0;
        switch (next) {
        case '$':
            out += '$';
            break;
        case '&':
            addSlot(0);
            break;
        case '+':
            addSlot(count - 1);
            break;
        case '_':
            out += work.whole();
            break;
        case '`':
            out += work.left();
            break;
        case '\'':
            out.add(text.units() + slots[0].end, text.length() - slots[0].end);
            break;
        default:
            if (!isDigit(next) || next == '0') {
                out += replacement[i];
                continue;
            }
            int index = next - '0';
            for (; i + 2 < replacement.length() && isDigit(replacement[i + 2]); ++i) {
                const int longer = index * 10 + replacement[i + 2] - '0';
                if (longer >= count)
                    break;
                index = longer;
            }
            addSlot(index);
        }
        ++i;
    }
    return out;
}

// Whether the function may look at its argument of that index.
bool mayRead(const Object& function, int index)
{
    if (function.callKind != Object::SCRIPTED)
        return true;
    const ScopeInfo& info = *static_cast<const jsFunction&>(function).getScopeInfo();
    const String text = info.getText();
    return index < info.argumentCount || text.find("arguments") >= 0 || text.find("eval") >= 0;
}

// During long matches the engine asks its host, and that may run scripts with the same pattern.
struct Nesting {
    ~Nesting() { --depth; }

    int& depth;
    bool isInner;
};

} // namespace

// --- The last match

bool reGlobals::find(const RegExp& pattern, const String& subject, int start,
                     std::vector<Capture>& found)
{
    found.resize(pattern.getCaptureLength());
    const int flags = pattern.getFlags() | forcedFlags;
    const Nesting nesting{depth, depth > 0};
    ++depth;
    if (!nesting.isInner && flags == pattern.getFlags())
        return pattern.match(subject, start, found[0], this);
    return RegExp(pattern.getPattern(), flags).match(subject, start, found[0], this);
}

bool reGlobals::lasts() { return engine.attend(); }

void reGlobals::record(const String& subject, const std::vector<Capture>& found)
{
    text = left = subject;
    captures = found;
    leftEnd = found[0].start;
}

bool reGlobals::match(const RegExp& pattern, const String& subject, int start)
{
    std::vector<Capture> found = std::move(spare);
    const bool isFound = find(pattern, subject, start, found);
    if (isFound) {
        captures.swap(found);
        text = left = subject;
        leftEnd = captures[0].start;
    }
    spare = std::move(found);
    return isFound;
}

String reGlobals::getCapture(size_t index) const
{
    if (index >= captures.size() || captures[index].start < 0)
        return String();
    return text.substr(captures[index].start, captures[index].end - captures[index].start);
}

// --- The class

jsRegExpClass::jsRegExpClass()
{
    registerProperties(0, rows, "RegExp");
    registerQuick(quickRows, "RegExp");
}

void jsRegExpClass::get(Arguments& a)
{
    const reGlobals& globals = static_cast<jsEngine*>(a.engine)->getLastMatch();
    if (const int flag = flagOf(a.code)) {
        a.result->setBool(globals.forcedFlags & flag);
        return;
    }
    const Capture all = globals.captures.empty() ? Capture() : globals.captures[0];
    String text;
    if (a.code >= 1 && a.code <= 9)
        text = globals.getCapture(a.code);
    else if (a.code == CODE_LASTMATCH)
        text = globals.getCapture(0);
    else if (a.code == CODE_LASTPAREN && globals.captures.size() > 1)
        text = globals.getCapture(globals.captures.size() - 1);
    else if (a.code == CODE_LEFT)
        text = globals.left.substr(0, globals.leftEnd);
    else if (a.code == CODE_RIGHT && all.start >= 0)
        text = globals.text.substr(all.end);
    else if (a.code == CODE_INPUT)
        text = globals.input;
    a.result->setString(text);
}

void jsRegExpClass::put(Arguments& a)
{
    reGlobals& globals = static_cast<jsEngine*>(a.engine)->getLastMatch();
    if (a.code == CODE_INPUT)
        globals.input = a.arg(0).toString();
    else if (const int flag = flagOf(a.code))
        globals.forcedFlags =
            a.arg(0).getBool() ? globals.forcedFlags | flag : globals.forcedFlags & ~flag;
}

// --- Patterns for String

Value jsRegExpClass::stringMatch(const String& text, Object& object)
{
    if (!patternOf(&object))
        return Value::null();
    const RegExp pattern(*patternOf(&object)); // a host that is asked meanwhile may change it
    RealEngine& engine = *object.getEngine();
    reGlobals& globals = globalsOf(object);
    ValueList list;
    int index = -1;
    if (!(pattern.getFlags() & RegExp::GLOBAL)) {
        if (globals.match(pattern, text, 0)) {
            index = globals.captures[0].start;
            list.add(text, globals.captures, 0);
        }
    } else {
        for (int at = 0; index < 0 && engine.good() && globals.match(pattern, text, at);) {
            const Capture all = globals.captures[0];
            list.add(partOf(text, all));
            at = all.end + (all.start == all.end);
            if (at >= text.length())
                index = all.start;
        }
    }
    return list.values.empty() ? Value::null() : toResult(engine, list, index, text);
}

// It goes on where the last search with the same object ended.
Value jsRegExpClass::stringSearch(const String& text, Object& object)
{
    const RegExp* const pattern = patternOf(&object);
    const bool isFound = pattern && globalsOf(object).match(*pattern, text, getLastIndex(object));
    const Capture all = isFound ? globalsOf(object).captures[0] : Capture();
    setLastIndex(object, all.end);
    return Value(all.start);
}

// The limit counts matches. Behind a match at the end of the text there is no empty piece.
Value jsRegExpClass::stringSplit(const String& text, Object& object, unsigned limit)
{
    RealEngine& engine = *object.getEngine();
    reGlobals& globals = globalsOf(object);
    const RegExp pattern = patternOf(&object) ? *patternOf(&object) : RegExp();
    ValueList list;
    int piece = 0, at = 0;
    for (; limit && engine.good(); --limit) {
        // Nothing matches between all units, but a piece has one at least.
        bool isFound;
        while ((isFound = globals.match(pattern, text, at)) && globals.captures[0].end == piece)
            ++at;
        if (!isFound)
            break;
        const Capture all = globals.captures[0];
        list.add(Value(text.substr(piece, all.start - piece)));
        if (all.start != all.end)
            list.add(text, globals.captures, 1);
        piece = at = all.end;
    }
    if (limit && piece < text.length())
        list.add(Value(text.substr(piece)));
    return list.toArray(engine);
}

Value jsRegExpClass::stringReplace(const String& text, Object& object, const String& replacement,
                                   Object* replacer)
{
    if (!patternOf(&object))
        return Value(text);
    const RegExp pattern(*patternOf(&object)); // scripts may change it meanwhile
    RealEngine& engine = *object.getEngine();
    reGlobals& globals = globalsOf(object);
    const bool isPlain = replacement.find('$') < 0 && replacement.find('\0') < 0;
    WorkText work(text, looksBack(pattern.getPattern()));
    const bool seesText = replacer && mayRead(*replacer, pattern.getCaptureLength() + 1);
    std::vector<Capture> slots, last; // those of the last match
    int leftEnd = 0, skipped = 0;
    bool isLast = false; // what RegExp tells is of this replacement's last match
    while (engine.good() && globals.find(pattern, work.subject(), work.position(), slots)) {
        const Capture all = slots[0];
        work.keepUntil(all.start);
        leftEnd = work.left().length();
        skipped = text.length() - work.subject().length();
        String given = replacement;
        if (replacer) {
            globals.record(text, moved(slots, skipped));
            globals.left = work.left();
            globals.leftEnd = leftEnd;
            ValueList args;
            args.add(work.subject(), slots, 0);
            args.add(Value(leftEnd));
            args.add(seesText ? Value(work.whole()) : Value());
            const Owned answer(replacer->call(Value::object(engine.getGlobal()), args.values.data(),
                                              static_cast<int>(args.values.size())));
            given = Owned(textOf(answer))->asText();
            isLast = globals.left.units() == work.left().units();
            if (isLast)
                globals.left = String(); // so that the text grows in place
        } else {
            if (!isPlain)
                given = expanded(replacement, work, slots);
            last.swap(slots);
        }
        work.replace(all, given);
        if (!(pattern.getFlags() & RegExp::GLOBAL) || work.position() >= work.subject().length())
            break;
    }
    const String result = work.whole();
    if (!last.empty()) {
        globals.record(text, moved(last, skipped));
        globals.leftEnd = leftEnd;
        isLast = true;
    }
    if (isLast)
        globals.left = result;
    return Value(result);
}

} // namespace QxScript
