#include "scripting/Scanner.h"

#include "Base/QxError.h"
#include "Base/QxErrorCode.h"
#include "scripting/DataPool.h"
#include "scripting/RealEngine.h"
#include "Text/QxUnicode.h"

#include <algorithm>
#include <limits>

namespace QxScript
{

using namespace QxCore;

namespace
{

constexpr unsigned NO_DIGIT = 0xFFFF;

unsigned hex(unsigned short unit)
{
    if (isDigit(unit))
        return unit - '0';
    const int letter = unit | 0x20;
    return unit < 0x80 && letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : NO_DIGIT;
}

// The assignment that an operator makes together with a "=" behind it, or 0.
int compound(int id)
{
    if (id >= OP_MUL && id <= OP_USHR)
        return id - OP_MUL + OP_ASSIGNMUL;
    return id >= OP_BITAND && id <= OP_BITXOR ? id - OP_BITAND + OP_ASSIGNBITAND : 0;
}

} // namespace

jsScanner::jsScanner(RealEngine& engine, const String& text, Error& error, int start, int count)
    : engine(engine), error(error), includePath(engine.includePath)
{
    const int length = text.length();
    here.text = text;
    here.position = start < 0 || start > length ? length : start;
    here.end = count < 0 || count > length - here.position ? length : here.position + count;
    here.lineStart = here.position;
    nextChar();
}

// --- Units

bool jsScanner::nextChar()
{
    const unsigned short* const units = here.text.units();
    const int begin = here.position;
    while (here.position < here.end && units[here.position] > 255 &&
           UnicodeUtils::isCf(units[here.position]))
        ++here.position;
    here.at = here.position;
    if (here.position >= here.end) {
        here.unit = 0;
        return false;
    }
    if (here.unit == '\n') {
        here.lineStart = begin;
        if (!here.number)
            ++here.line;
    }
    here.unit = units[here.position++];
    if (here.unit == '\r') {
        here.position += here.position < here.end && units[here.position] == '\n';
        here.unit = '\n';
    } else if (here.unit == 0x2028 || here.unit == 0x2029) {
        here.unit = '\n';
    } else if (!here.unit) {
        here.unit = ' ';
    }
    return true;
}

// Only for places on the present line.
void jsScanner::backup(int offset)
{
    here.position = std::clamp(offset, 0, here.end);
    here.unit = 0;
    ended = false;
    nextChar();
}

bool jsScanner::take(unsigned short unit)
{
    if (here.unit != unit)
        return false;
    nextChar();
    return true;
}

void jsScanner::skipWS()
{
    while (here.unit && UnicodeUtils::isWS(here.unit)) {
        startsLine |= here.unit == '\n';
        nextChar();
    }
}

void jsScanner::skipBlanks()
{
    while (here.unit != '\n' && here.unit && UnicodeUtils::isWS(here.unit))
        nextChar();
}

void jsScanner::skipLine()
{
    while (here.unit && here.unit != '\n')
        nextChar();
}

unsigned short jsScanner::peekChar() const
{
    if (!here.unit || !UnicodeUtils::isWS(here.unit))
        return here.unit;
    const unsigned short* const units = here.text.units();
    for (int i = here.position; i < here.end; ++i)
        if (units[i] && !UnicodeUtils::isWS(units[i]))
            return units[i];
    return 0;
}

void jsScanner::setError(int code, int symbolID, const ScanInfo* place)
{
    if (!error.count()) {
        const int found = place ? place->length : here.at - token->offset;
        const int length = std::clamp(found, 0, int(std::numeric_limits<uint16_t>::max()));
        if (!place)
            place = token;
        error.push(code, DataPool::get().getSymbol(symbolID), nullptr, true);
        error.setMoreInfo(here.text, place->line, place->offset, place->column,
                          static_cast<unsigned short>(length));
    }
    ok = false;
}

// At the end of a text: whether another one goes on.
bool jsScanner::leaveInclude()
{
    while (!includes.empty() && includes.back().isInserted())
        includes.pop_back();
    if (includes.empty())
        return false;
    here = std::move(includes.back().outer);
    includes.pop_back();
    return true;
}

// --- Tokens

bool jsScanner::next(ScanInfo& info, bool regExpAllowed)
{
    token = &info;
    do
        skipWS();
    while (!here.unit && leaveInclude());
    lineBroken = startsLine;

    info.value.doErase();
    info.kind = KIND_SYMBOL;
    info.offset = here.at;
    info.line = here.line;
    info.column = here.at - here.lineStart;
    const unsigned short first = here.unit;
    nextChar();
    int id = first ? getToken(first, regExpAllowed) : TOKEN_END;
    ended = !first;
    if (here.unit == '=' && info.kind != KIND_MEMBER && compound(id)) {
        id = compound(id);
        nextChar();
    }
    info.length = here.at - info.offset;
    info.id = ok ? id : 0;
    if (!ok)
        info.kind = KIND_NONE;
    return ok;
}

int jsScanner::getToken(unsigned short first, bool regExpAllowed)
{
    const bool wasFirst = startsLine;
    startsLine = false;
    switch (first) {
    case '(':
    case ')':
    case ':':
    case ';':
    case '?':
    case '[':
    case ']':
    case '{':
    case '}':
        return characterSymbol(first);
    case '%':
        return OP_MOD;
    case ',':
        return OP_COMMA;
    case '^':
        return OP_BITXOR;
    case '~':
        return OP_COMPLEMENT;
    case '=':
        return !take('=') ? OP_ASSIGN : take('=') ? OP_SAME : OP_EQUAL;
    case '!':
        return !take('=') ? OP_NOT : take('=') ? OP_NOTSAME : OP_NOTEQUAL;
    case '+':
        return take('+') ? OP_PREINC : OP_ADD;
    case '-':
        return take('-') ? OP_PREDEC : OP_SUB;
    case '&':
        return take('&') ? OP_AND : OP_BITAND;
    case '|':
        return take('|') ? OP_OR : OP_BITOR;
    case '<':
        return take('<') ? OP_SHL : take('=') ? OP_LESSEQUAL : OP_LESS;
    case '>':
        if (take('='))
            return OP_GREATEREQUAL;
        return !take('>') ? OP_GREATER : take('>') ? OP_USHR : OP_SHR;
    case '*':
        if (here.unit == '/')
            setError(ERR_SYNTAX);
        return OP_MUL;
    case '/':
        if (take('/'))
            return scanComment();
        if (take('*'))
            return skipComment();
        if (!regExpAllowed)
            return OP_DIV;
        getRegExp();
        return 0;
    case '.':
        if (isDigit(here.unit)) {
            getFloat(first);
            return 0;
        }
        if (take('*')) {
            token->kind = KIND_MEMBER;
            return OP_MUL;
        }
        skipWS();
        startsLine = false;
        return getSymbol(first);
    case '"':
    case '\'':
        getString(first);
        return 0;
    case '0':
        if (take('x') || take('X'))
            getInteger(16);
        else if (here.unit == '.' || here.unit == 'e' || here.unit == 'E')
            getFloat(first);
        else
            getInteger(8);
        return 0;
    case '#':
        if (wasFirst)
            preprocessor(false);
        else
            setError(ERR_SYNTAX);
        return TOKEN_COMMENT;
    default:
        if (isDigit(first)) {
            getFloat(first);
            return 0;
        }
        if (first == '\\' || UnicodeUtils::isSymbolStart(first))
            return getSymbol(first);
        setError(ERR_SYNTAX);
        return 0;
    }
}

// first is passed already; "." stands before the name of a member.
int jsScanner::getSymbol(unsigned short first)
{
    token->kind = first == '.' ? KIND_MEMBER : KIND_NAME;
    String name;
    bool isEscaped = false;
    if (first != '.')
        name += first;
    if (first == '\\') {
        name.clear();
        name += getNameChar();
        isEscaped = true;
    } else if (first == '.' && here.unit != '\\' && !UnicodeUtils::isSymbolStart(here.unit)) {
        setError(ERR_SYNTAX);
    }
    while (ok) {
        if (take('\\')) {
            name += getNameChar();
            isEscaped = true;
        } else if (here.unit && UnicodeUtils::isSymbolChar(here.unit)) {
            name += here.unit;
            nextChar();
        } else {
            break;
        }
    }
    if (!ok)
        return 0;
    if (name.isEmpty() || !UnicodeUtils::isSymbolStart(name[0])) {
        setError(ERR_SYNTAX);
        return 0;
    }
    const int id = DataPool::get().add(name);
    for (const auto& [word, operation] : OPERATORWORDS)
        if (id == word && first != '.')
            return operation;
    if (isReservedWord(id) && !isEscaped) {
        if (first == '.')
            setError(ERR_RESERVEDWORD, id);
        token->kind = KIND_SYMBOL;
    }
    return id;
}

// The character of an escape, whose backslash is passed.
unsigned short jsScanner::getNameChar()
{
    if (here.unit == 'u') {
        const auto unit = static_cast<unsigned short>(toHex(4));
        if (UnicodeUtils::isSymbolChar(unit))
            return unit;
    }
    setError(ERR_SYNTAX);
    return 0;
}

// --- Numbers

void jsScanner::getInteger(int radix)
{
    token->kind = KIND_NUMBER;
    String digits;
    for (; hex(here.unit) != NO_DIGIT; nextChar()) {
        if (radix != 16 && !isDigit(here.unit)) {
            setError(ERR_BADDIGIT);
            return;
        }
        if (radix == 8 && here.unit > '7')
            radix = 10;
        digits += here.unit;
    }
    token->value.setDouble(
        digits.isEmpty() ? 0 : Variant::scanInteger(digits, radix, Variant::SCAN_WHOLE, nullptr));
}

void jsScanner::getFloat(unsigned short first)
{
    token->kind = KIND_NUMBER;
    String digits;
    digits += first;
    bool hasPoint = first == '.';
    for (;;) {
        if (isDigit(here.unit)) {
            digits += here.unit;
            nextChar();
        } else if (here.unit == '.') {
            const int point = here.at;
            nextChar();
            if (here.unit == 'e' || here.unit == 'E') {
                const int letter = here.at;
                nextChar();
                if (!isDigit(here.unit) && here.unit != '+' && here.unit != '-') {
                    backup(point); // a member whose name begins with "e"
                    break;
                }
                backup(letter);
            } else if (UnicodeUtils::isSymbolStart(here.unit)) {
                backup(point);
                if (!hasPoint)
                    setError(ERR_BADDIGIT);
                break;
            }
            if (hasPoint) {
                setError(ERR_BADDIGIT);
                break;
            }
            hasPoint = true;
            digits += '.';
        } else if (here.unit == 'e' || here.unit == 'E') {
            digits += 'E';
            nextChar();
            if (here.unit == '+' || here.unit == '-') {
                digits += here.unit;
                nextChar();
            }
            if (!isDigit(here.unit))
                setError(ERR_BADDIGIT);
            for (; isDigit(here.unit); nextChar())
                digits += here.unit;
            break;
        } else {
            break;
        }
    }
    token->value.setDouble(
        Variant::scanDouble(digits, Variant::SCAN_WHOLE | Variant::SCAN_NOOCTAL, nullptr));
}

// Reads digits behind the present letter. Without all of them the letter stands for itself.
unsigned jsScanner::toHex(int digits)
{
    const int letter = here.at;
    unsigned value = 0;
    for (; digits > 0; --digits) {
        nextChar();
        if (!here.unit)
            return value;
        if (hex(here.unit) == NO_DIGIT) {
            backup(letter);
            value = here.unit;
            break;
        }
        value = value * 16 + hex(here.unit);
    }
    nextChar();
    return value;
}

unsigned short jsScanner::toOct()
{
    unsigned short value = 0;
    for (int digits = here.unit <= '3' ? 3 : 2; digits && here.unit >= '0' && here.unit <= '7';
         --digits) {
        value = value * 8 + here.unit - '0';
        nextChar();
    }
    return value;
}

// --- Texts

void jsScanner::getString(unsigned short quote)
{
    token->kind = KIND_STRING;
    String text;
    while (here.unit != quote) {
        if (!here.unit || here.unit == '\n') {
            setError(ERR_UNTERMINATEDSTRING);
            return;
        }
        if (take('\\')) {
            getEscape(text);
        } else {
            text += here.unit;
            nextChar();
        }
    }
    nextChar();
    token->value.setString(text);
}

void jsScanner::getEscape(String& text)
{
    constexpr unsigned MOST = 0x10FFFF;
    static constexpr char PLAIN[][2] = {{'b', 8},    {'f', '\f'}, {'n', '\n'},
                                        {'r', '\r'}, {'t', '\t'}, {'v', '\v'}};
    for (const auto& escape : PLAIN)
        if (take(escape[0])) {
            text += escape[1];
            return;
        }
    if (here.unit >= '0' && here.unit <= '7') {
        text += toOct();
    } else if (here.unit == 'x' || here.unit == 'X' || here.unit == 'u') {
        text += static_cast<unsigned short>(toHex(here.unit == 'u' ? 4 : 2));
    } else if (here.unit == 'U') {
        const unsigned character = toHex(8);
        if (character > MOST) {
            setError(ERR_OUTOFRANGE);
        } else if (character > 0xFFFF) {
            text += static_cast<unsigned short>(0xD800 + ((character - 0x10000) >> 10));
            text += static_cast<unsigned short>(0xDC00 + (character & 0x3FF));
        } else {
            text += static_cast<unsigned short>(character);
        }
    } else if (here.unit) {
        text += here.unit;
        nextChar();
    }
}

void jsScanner::getRegExp()
{
    token->kind = KIND_REGEXP;
    String text;
    while (here.unit != '/') {
        if (here.unit == '\\') {
            text += here.unit;
            nextChar();
        }
        if (!here.unit) {
            setError(ERR_SYNTAX);
            return;
        }
        text += here.unit;
        nextChar();
    }
    nextChar();
    text += '\n';
    for (; here.unit == 'i' || here.unit == 'g' || here.unit == 'm'; nextChar())
        text += here.unit;
    token->value.setString(text);
}

// --- Comments

int jsScanner::skipComment()
{
    unsigned short before = 0;
    while (here.unit) {
        if (before == '*' && take('/'))
            return TOKEN_COMMENT;
        before = here.unit;
        lineBroken |= before == '\n';
        nextChar();
    }
    setError(ERR_UNTERMINATEDCOMMENT);
    return TOKEN_COMMENT;
}

int jsScanner::scanComment()
{
    skipBlanks();
    if (engine.commentDirectives && take('@'))
        preprocessor(true);
    else
        skipLine();
    return TOKEN_COMMENT;
}

} // namespace QxScript
