#include "scripting/DataPool.h"

#include "Base/QxLock.h"
#include "Text/QxUnicode.h"
#include "Values/QxVariant.h"

#include <cstring>

namespace QxScript
{

using namespace QxCore;

namespace
{

struct Seed {
    int id;
    const char* text;
};

constexpr Seed SEEDS[] = {
    {SYM_EMPTY, ""},

    {OP_TYPEOF, "typeof"},
    {OP_DELETE, "delete"},
    {OP_VOID, "void"},
    {OP_PREINC, "++"},
    {OP_PREDEC, "--"},
    {OP_POSTINC, "++"},
    {OP_POSTDEC, "--"},
    {OP_COMPLEMENT, "~"},
    {OP_NOT, "!"},
    {OP_PLUS, "+"},
    {OP_MINUS, "-"},
    {OP_MUL, "*"},
    {OP_DIV, "/"},
    {OP_MOD, "%"},
    {OP_ADD, "+"},
    {OP_SUB, "-"},
    {OP_SHL, "<<"},
    {OP_SHR, ">>"},
    {OP_USHR, ">>>"},
    {OP_LESS, "<"},
    {OP_LESSEQUAL, "<="},
    {OP_GREATER, ">"},
    {OP_GREATEREQUAL, ">="},
    {OP_IN, "in"},
    {OP_INSTANCEOF, "instanceof"},
    {OP_EQUAL, "=="},
    {OP_NOTEQUAL, "!="},
    {OP_SAME, "==="},
    {OP_NOTSAME, "!=="},
    {OP_BITAND, "&"},
    {OP_BITOR, "|"},
    {OP_BITXOR, "^"},
    {OP_AND, "&&"},
    {OP_OR, "||"},
    {OP_CONDITIONAL, "?:"},
    {OP_COMMA, ","},
    {OP_ASSIGNMUL, "*="},
    {OP_ASSIGNDIV, "/="},
    {OP_ASSIGNMOD, "%="},
    {OP_ASSIGNADD, "+="},
    {OP_ASSIGNSUB, "-="},
    {OP_ASSIGNSHL, "<<="},
    {OP_ASSIGNSHR, ">>="},
    {OP_ASSIGNUSHR, ">>>="},
    {OP_ASSIGN, "="},
    {OP_ASSIGNBITAND, "&="},
    {OP_ASSIGNBITOR, "|="},
    {OP_ASSIGNBITXOR, "^="},

    {KW_ABSTRACT, "abstract"},
    {KW_BOOLEAN, "boolean"},
    {KW_BREAK, "break"},
    {KW_BYTE, "byte"},
    {KW_CASE, "case"},
    {KW_CATCH, "catch"},
    {KW_CHAR, "char"},
    {KW_CLASS, "class"},
    {KW_CONST, "const"},
    {KW_CONTINUE, "continue"},
    {KW_DEBUGGER, "debugger"},
    {KW_DEFAULT, "default"},
    {KW_DELETE, "delete"},
    {KW_DO, "do"},
    {KW_DOUBLE, "double"},
    {KW_ELSE, "else"},
    {KW_ENUM, "enum"},
    {KW_EXPORT, "export"},
    {KW_EXTENDS, "extends"},
    {KW_FALSE, "false"},
    {KW_FINAL, "final"},
    {KW_FINALLY, "finally"},
    {KW_FLOAT, "float"},
    {KW_FOR, "for"},
    {KW_FUNCTION, "function"},
    {KW_GOTO, "goto"},
    {KW_IF, "if"},
    {KW_IMPLEMENTS, "implements"},
    {KW_IMPORT, "import"},
    {KW_IN, "in"},
    {KW_INSTANCEOF, "instanceof"},
    {KW_INT, "int"},
    {KW_INTERFACE, "interface"},
    {KW_LONG, "long"},
    {KW_NATIVE, "native"},
    {KW_NEW, "new"},
    {KW_NULL, "null"},
    {KW_PACKAGE, "package"},
    {KW_PRIVATE, "private"},
    {KW_PROTECTED, "protected"},
    {KW_PUBLIC, "public"},
    {KW_RETURN, "return"},
    {KW_SHORT, "short"},
    {KW_STATIC, "static"},
    {KW_SUPER, "super"},
    {KW_SWITCH, "switch"},
    {KW_SYNCHRONIZED, "synchronized"},
    {KW_THIS, "this"},
    {KW_THROW, "throw"},
    {KW_THROWS, "throws"},
    {KW_TRANSIENT, "transient"},
    {KW_TRUE, "true"},
    {KW_TRY, "try"},
    {KW_TYPEOF, "typeof"},
    {KW_VAR, "var"},
    {KW_VOID, "void"},
    {KW_VOLATILE, "volatile"},
    {KW_WHILE, "while"},
    {KW_WITH, "with"},

    {SYM_DOTINDEX, ".index"},
    {SYM_DOTNUMBER, ".number"},
    {SYM_DOTNAME, ".name"},
    {SYM_CALLEE, "callee"},
    {SYM_ARGUMENTS, "arguments"},
    {SYM_PROTOTYPE, "prototype"},
    {SYM_TOSTRING, "toString"},
    {SYM_VALUEOF, "valueOf"},
    {SYM_LENGTH, "length"},
    {SYM_UNDEFINED, "undefined"},
    {SYM_NUMBER, "number"},
    {SYM_STRING, "string"},
    {SYM_OBJECT, "object"},
    {SYM_GET, "get"},
    {SYM_GETTER, "getter"},
    {SYM_SET, "set"},
    {SYM_SETTER, "setter"},
    {SYM_CONSTRUCTOR, "constructor"},
    {SYM_PROTO, "__proto__"},
    {SYM_EVALCODE, "[eval]"},
    {SYM_TOPLEVEL, "[toplevel]"},
    {SYM_ANONYMOUS, "anonymous"},
    {SYM_MINUSZERO, "-0"},
    {SYM_DOLLAR, "$"},
    {SYM_WORDAND, "AND"},
    {SYM_WORDOR, "OR"},
    {SYM_WORDXOR, "XOR"},
    {SYM_INFINITY, "Infinity"},
    {SYM_NAN, "NaN"},
    {CLASS_ARRAY, "Array"},
    {CLASS_BOOLEAN, "Boolean"},
    {CLASS_DATE, "Date"},
    {CLASS_ERROR, "Error"},
    {CLASS_FUNCTION, "Function"},
    {CLASS_MATH, "Math"},
    {CLASS_NUMBER, "Number"},
    {CLASS_OBJECT, "Object"},
    {CLASS_REGEXP, "RegExp"},
    {CLASS_STRING, "String"},
    {CLASS_LIVEOBJECT, "LiveObject"},
};

constexpr bool isComplete()
{
    for (int i = 0; i <= SYM_LAST; ++i)
        if ((SEEDS[i].id & SYMBOL_INDEXMASK) != i)
            return false;
    return std::size(SEEDS) == SYM_LAST + 1;
}
static_assert(isComplete(), "a text's place is its id");

// Of whole numbers with 32 bits that aren't in their id.
constexpr int LEASTDIGITS = 9, MOSTDIGITS = 10;

bool isCapital(const unsigned short* text) { return *text >= 'A' && *text <= 'Z'; }

} // namespace

DataPool* gWqPool;

int toUInteger(const unsigned short* text, int length)
{
    if (!length || (*text == '0' && length > 1) || length > 9) // 536870911
        return -1;
    int value = 0;
    for (int i = 0; i < length; ++i) {
        if (text[i] < '0' || text[i] > '9')
            return -1;
        value = value * 10 + text[i] - '0';
    }
    return value <= SYMBOL_INDEXMASK ? value : -1;
}

// --- The texts

DataPoolData::DataPoolData() : table(1024, -1) {}

uint32_t DataPoolData::hashOf(const unsigned short* text, int length)
{
    uint32_t hash = 2166136261u;
    for (int i = 0; i < length; ++i)
        hash = (hash ^ text[i]) * 16777619u;
    return hash ^ hash >> 15;
}

bool DataPoolData::isText(int number, const unsigned short* text, int length) const
{
    return texts[number].length() == length &&
           !memcmp(texts[number].units(), text, length * sizeof *text);
}

int DataPoolData::find(const unsigned short* text, int length)
{
    position = hashOf(text, length) & (table.size() - 1);
    for (; table[position] >= 0; position = (position + 1) & (table.size() - 1))
        if (isText(table[position], text, length))
            return table[position];
    return -1;
}

int DataPoolData::setAfterFind(const unsigned short* text, int length)
{
    if (2 * texts.size() > table.size()) {
        grow();
        find(text, length);
    }
    String added;
    added.add(text, length);
    texts.push_back(std::move(added));
    return table[position] = count() - 1;
}

int DataPoolData::set(const char* text)
{
    const String wide(text);
    find(wide.units(), wide.length());
    return setAfterFind(wide.units(), wide.length());
}

void DataPoolData::grow()
{
    std::vector<int> larger(table.size() * 2, -1);
    for (const int number : table) {
        if (number < 0)
            continue;
        size_t place = hashOf(texts[number].units(), texts[number].length());
        for (place &= larger.size() - 1; larger[place] >= 0;)
            place = (place + 1) & (larger.size() - 1);
        larger[place] = number;
    }
    table.swap(larger);
}

String DataPoolData::get(int number) const
{
    return number < 0 || number >= count() ? String() : texts[number];
}

// --- The pool

DataPool::DataPool()
{
    for (const Seed& seed : SEEDS)
        data.set(seed.text);
}

int DataPool::add(const unsigned short* text, int length)
{
    const int value = toUInteger(text, length);
    if (value >= 0)
        return integerSymbol(value);
    const Locked locked(LOCK_SYMBOLS);
    int number = data.find(text, length);
    if (number < 0) {
        number = data.setAfterFind(text, length);
        if (length >= LEASTDIGITS && *text >= '1' && *text <= '9' && number < firstLong)
            firstLong = number;
    }
    return isCapital(text) && length ? number + SYMBOL_CAPITAL : number;
}

int DataPool::add(const unsigned short* text) { return add(text, strlen16(text)); }

int DataPool::add(const char* text) { return add(String(text)); }

int DataPool::add(unsigned value)
{
    if (value <= SYMBOL_INDEXMASK)
        return integerSymbol(static_cast<int>(value));
    String text;
    text.print("%lu", value);
    return add(text);
}

int DataPool::add(double value)
{
    if (value >= 0 && value <= SYMBOL_INDEXMASK && value == static_cast<int>(value))
        return integerSymbol(static_cast<int>(value));
    return add(Variant(value).toString());
}

int DataPool::add(const Variant& value)
{
    return value.tag() == TYPE_NUMBER ? add(value.number()) : add(value.toString());
}

String DataPool::getSymbol(int id) const
{
    if (isIntegerSymbol(id))
        return Variant(id & SYMBOL_INDEXMASK).toString();
    if (id & SYMBOL_CHARACTER) {
        const auto unit = static_cast<unsigned short>(id);
        return String(&unit, 1);
    }
    const Locked locked(LOCK_SYMBOLS);
    return data.get(id & SYMBOL_INDEXMASK);
}

void DataPool::getValue(int id, Variant& value) const
{
    if (isIntegerSymbol(id))
        value.setInteger(id & SYMBOL_INDEXMASK);
    else if (id == KW_NULL)
        value.setNull();
    else if (id == KW_TRUE || id == KW_FALSE)
        value.setBool(id == KW_TRUE);
    else
        value.setString(getSymbol(id));
}

double DataPool::getNumber(int id) const
{
    if (isIntegerSymbol(id))
        return id & SYMBOL_INDEXMASK;
    if (id & SYMBOL_CHARACTER)
        return static_cast<unsigned short>(id);
    return id & SYMBOL_CAPITAL ? 0 : Variant(getSymbol(id)).doGetDouble();
}

bool DataPool::isNumber(int id) const
{
    if (isIntegerSymbol(id))
        return true;
    return !(id & SYMBOL_KINDMASK) && !Variant(getSymbol(id)).doIsNaN();
}

bool DataPool::isName(const String& text)
{
    if (text.isEmpty() || !UnicodeUtils::isSymbolStart(text[0]))
        return false;
    for (int i = 1; i < text.length(); ++i) {
        if (!UnicodeUtils::isSymbolChar(text[i]))
            return false;
    }
    return true;
}

bool DataPool::isWholeText(int id, unsigned largest) const
{
    if (id & SYMBOL_KINDMASK)
        return false;
    const Locked locked(LOCK_SYMBOLS);
    const String text = data.get(id & SYMBOL_INDEXMASK);
    if (text[0] < '1' || text[0] > '9' || text.length() > MOSTDIGITS)
        return false;
    uint64_t value = 0;
    for (int i = 0; i < text.length(); ++i) {
        if (text[i] < '0' || text[i] > '9')
            return false;
        value = value * 10 + text[i] - '0';
    }
    return value <= largest;
}

int DataPool::getInteger(int id) const
{
    if (isIntegerSymbol(id))
        return id & SYMBOL_INDEXMASK;
    Variant value;
    getValue(id, value);
    return value.getInteger();
}

} // namespace QxScript

void WqDataPoolSetup(bool start)
{
    using QxScript::gWqPool;
    if (start) {
        gWqPool = new QxScript::DataPool;
    } else {
        delete gWqPool;
        gWqPool = nullptr;
    }
}
