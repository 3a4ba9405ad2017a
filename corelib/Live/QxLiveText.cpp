/*
 * Reads the text form of objects and values by recursive descent. readValue looks at what comes
 * next and hands objects to readObject and arrays to readArray; these cut out the bracketed group,
 * give it to a second reader and go on behind it. readPairs reads names and, through readValue,
 * their values, and stores them by putParsed as it goes, so an error leaves the earlier pairs in
 * the object. Reading a value also takes the comma behind it.
 */
#include "Live/QxLiveText.h"

#include "Base/QxGuarded.h"
#include "Live/QxLiveObject.h"
#include "Text/QxUnicode.h"
#include "Values/QxArray.h"

namespace QxCore
{

// Reads a text, or the inside of one bracketed group of it, from the front to the end.
class LiveTextReader
{
public:
    // The pointers come from the member and not from the argument, so text has to be declared
    // before at and end.
    explicit LiveTextReader(const String& text)
        : text(text), at(this->text.units()), end(at + text.length())
    {
    }

    int readValue(LiveObject* owner, Variant& result, int mask);
    int readValues(Array& values, int mask);
    int readPairs(LiveObject& object, int mask);
    int getPosition();

private:
    int readObject(LiveObject* owner, const String& name, Variant& result, int mask);
    int readArray(Variant& result);
    void skipBlanks();
    const unsigned short* findQuoteEnd(const unsigned short* from) const;
    bool takeGroup(unsigned short open, unsigned short close, LiveTextReader& inside);
    bool takeQuoted(String& out);
    String takeUpTo(unsigned short separator);
    String takeClassName();

    String text; // keeps the units alive
    const unsigned short* at;
    const unsigned short* end;
    int depth = 0;
};

namespace
{

// Objects and arrays in each other. Nobody writes that many; a hostile text would use up the stack.
constexpr int MAXDEPTH = 200;

bool isBlank(unsigned short unit) { return unit <= ' '; }
bool isQuote(unsigned short unit) { return unit == '"' || unit == '\''; }

} // namespace

void LiveTextReader::skipBlanks()
{
    while (at < end && isBlank(*at))
        ++at;
}

// Of what comes next, in units.
int LiveTextReader::getPosition()
{
    skipBlanks();
    return static_cast<int>(at - text.units());
}

// Behind the quoted text that begins here, or the end.
const unsigned short* LiveTextReader::findQuoteEnd(const unsigned short* from) const
{
    const unsigned short quote = *from++;
    for (; from < end; ++from) {
        // The unit after a backslash is skipped, so \" doesn't close the text.
        if (*from == '\\' && from + 1 < end)
            ++from;
        else if (*from == quote)
            return from + 1;
    }
    return end;
}

// Steps over a bracketed group and answers a reader of its inside; false when it isn't closed.
bool LiveTextReader::takeGroup(unsigned short open, unsigned short close, LiveTextReader& inside)
{
    // at has to stand on open. In {a:{b:1}},2 the level goes 1, 2, 1, 0, so inside gets a:{b:1}
    // and at stops at the comma. Quoted brackets don't count, nor do those of the other kind, and
    // at stays put when the group isn't closed.
    int level = 0;
    for (const unsigned short* unit = at; unit < end;) {
        if (isQuote(*unit)) {
            unit = findQuoteEnd(unit);
            continue;
        }
        if (*unit == open) {
            ++level;
        } else if (*unit == close && !--level) {
            inside.at = at + 1;
            inside.end = unit;
            at = unit + 1;
            return true;
        }
        ++unit;
    }
    return false;
}

String LiveTextReader::takeUpTo(unsigned short separator)
{
    const unsigned short* const from = at;
    // Quotes and brackets mean nothing here, so this is for plain tokens or for what follows a
    // quoted text or group. Without a separator it takes the rest.
    while (at < end && *at != separator)
        ++at;
    String taken(from, static_cast<int>(at - from));
    taken.strip();
    if (at < end)
        ++at;
    return taken;
}

bool LiveTextReader::takeQuoted(String& out)
{
    const unsigned short* const from = at;
    at = findQuoteEnd(from);
    String literal(from, static_cast<int>(at - from));
    return literal.parse(out) && literal.isEmpty();
}

// The letters and digits in front of a "{", if that is what comes next.
String LiveTextReader::takeClassName()
{
    const unsigned short* unit = at;
    while (unit < end && UnicodeUtils::iswalnum(*unit))
        ++unit;
    const int length = static_cast<int>(unit - at);
    while (unit < end && isBlank(*unit))
        ++unit;
    // at hasn't moved, so readValue can still take the word as a token.
    if (unit == end || *unit != '{')
        return String();
    const String name(at, length);
    at = unit;
    return name;
}

int LiveTextReader::readValue(LiveObject* owner, Variant& result, int mask)
{
    result.doErase();
    skipBlanks();
    if (at == end)
        return ERR_SYNTAX;
    const String className = takeClassName();
    if (*at == '{')
        return readObject(owner, className, result, mask);
    if (*at == '[')
        return readArray(result);
    if (isQuote(*at)) {
        String value;
        if (!takeQuoted(value) || !takeUpTo(',').isEmpty())
            return ERR_SYNTAX;
        result.setString(value);
        return 0;
    }
    const String token = takeUpTo(',');
    if (!token.cmp("null")) {
        result.setNull();
    } else if (!token.cmp("true") || !token.cmp("false")) {
        result.setBool(token[0] == 't');
    } else {
        // An empty token makes a value too: [1,,2] has three elements, while [1,] has one, as the
        // loop ends behind the comma.
        result.setString(token);
        result.convert(TYPE_NUMBER);
    }
    return 0;
}

int LiveTextReader::readObject(LiveObject* owner, const String& name, Variant& result, int mask)
{
    const String className = name.isEmpty() ? String("Object") : name;
    LiveObject* made = nullptr;
    if (const int code = owner ? owner->createLocal(&made, className, mask)
                               : LiveObject::create(&made, className, mask)) {
        // When creation fails, Object still works as a plain LiveObject; other classes answer the
        // code.
        if (className.cmp("Object"))
            return code;
        made = new LiveObject(className, true);
    }
    const auto object = InterfacePtr<LiveObject>::own(made);
    LiveTextReader inside(*this);
    // The inner reader starts with a copy of depth, so it counts nesting and not neighbours: 200
    // levels pass, the 201st gives ERR_SYNTAX.
    if (++inside.depth > MAXDEPTH || !takeGroup('{', '}', inside))
        return ERR_SYNTAX;
    // What stands between the bracket and the comma is dropped.
    takeUpTo(',');
    // Nested values are read as script, whatever mask chose the factory for this object.
    const int code = inside.readPairs(*object, LANGUAGE_SCRIPT);
    if (!code)
        result.setLiveObject(*object, 0);
    return code;
}

int LiveTextReader::readArray(Variant& result)
{
    LiveTextReader inside(*this);
    if (++inside.depth > MAXDEPTH || !takeGroup('[', ']', inside))
        return ERR_SYNTAX;
    takeUpTo(',');
    Array values;
    if (inside.readValues(values, LANGUAGE_SCRIPT))
        return ERR_SYNTAX;
    result.setArray(values);
    return 0;
}

int LiveTextReader::readValues(Array& values, int mask)
{
    for (skipBlanks(); at < end; skipBlanks()) {
        Variant value;
        if (const int code = readValue(nullptr, value, mask))
            return code;
        values[values.length()] = value;
    }
    return 0;
}

int LiveTextReader::readPairs(LiveObject& object, int mask)
{
    skipBlanks();
    // The outer braces are optional: a: 1 and {a: 1} read alike. This reader becomes the inner
    // one, so text behind the closing brace is ignored.
    if (at < end && *at == '{') {
        LiveTextReader inside(*this);
        if (!takeGroup('{', '}', inside))
            return ERR_SYNTAX;
        *this = inside;
    }
    for (skipBlanks(); at < end; skipBlanks()) {
        String name;
        if (isQuote(*at)) {
            if (!takeQuoted(name) || !takeUpTo(':').isEmpty())
                return ERR_SYNTAX;
        } else {
            name = takeUpTo(':');
            if (name.isEmpty() || !UnicodeUtils::isSymbolStart(name[0]))
                return ERR_SYNTAX;
        }
        Variant value;
        if (const int code = readValue(&object, value, mask))
            return code;
        if (const int code = object.putParsed(name, value))
            return code;
    }
    return 0;
}

int LiveObject::parse(const String& text, int mask)
{
    return guarded([&] { return LiveTextReader(text).readPairs(*this, mask); });
}

int LiveObject::putParsed(const String& name, const Variant& value)
{
    // Not stored as a property; it names the class of an object that has none yet, and otherwise
    // passes without effect.
    if (!name.cmp("__class__")) {
        if (className.isEmpty())
            className = value.toString();
        return 0;
    }
    int id;
    InfoType type;
    int code = getIDForName(name, id, type, LANGUAGE_SCRIPT);
    if (code == ERR_UNDEFINED)
        code = createIDForName(name, id, INFO_READWRITE);
    else if (code && type == INFO_READWRITE)
        code = ERR_READONLY;
    return code ? code : put(id, value, nullptr);
}

int LiveObject::parseNew(const String& text, LiveObject*& out, int mask)
{
    out = nullptr;
    return guarded([&] {
        const int first = text.findAny("{:", 0);
        // Text without either sign holds no object: the answer is 0 and out stays null.
        if (first < 0)
            return 0;
        // A colon first means bare pairs, as in a: 1; in Point {x: 1} the brace is first.
        if (text[first] == ':') {
            out = new LiveObject("Object", true);
            return out->parse(text, mask);
        }
        LiveTextReader reader(text);
        Variant value;
        if (const int code = reader.readValue(nullptr, value, mask))
            return code;
        LiveObject* const object = value.getLiveObject();
        if (!object)
            return static_cast<int>(ERR_NOCONSTRUCTOR);
        // value gives up its reference at the end of this block, so out needs one of its own.
        object->addRef();
        out = object;
        // Pairs behind the value go into the same object: Point {x: 1}, y: 2 sets both. out is
        // already set, even if this fails.
        return reader.readPairs(*object, mask);
    });
}

} // namespace QxCore

int QxLiveObjectParseValue(QxCore::LiveObject* owner, QxCore::String& text, QxCore::Variant& result,
                           int mask)
{
    using namespace QxCore;
    return guarded([&] {
        LiveTextReader reader(text);
        const int code = reader.readValue(owner, result, mask);
        // From "1, 2" the value 1 takes three units with the comma and the blank, which leaves
        // "2". After an error text stays as it was.
        if (!code)
            text.erase(0, reader.getPosition());
        return code;
    });
}

int QxLiveObjectParseValues(const QxCore::String& text, QxCore::Array& values, int mask)
{
    using namespace QxCore;
    return guarded([&] { return LiveTextReader(text).readValues(values, mask); });
}
