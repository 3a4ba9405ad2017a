#include "RegExp/QxREParser.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace QxCore
{

namespace
{

// Matching calls itself for every node inside another, so this bounds the stack that it takes.
constexpr int DEEPEST_NESTING = 500;
constexpr int MOST_GROUPS = 65534;

int digitValue(unsigned short unit)
{
    if (unit >= '0' && unit <= '9')
        return unit - '0';
    const int letter = unit | 0x20;
    return letter >= 'a' && letter <= 'z' ? letter - 'a' + 10 : 99;
}

bool isMetaChar(unsigned short unit) { return unit && unit < 128 && strchr("|()[]{^$*+?.", unit); }

template<class Class> std::unique_ptr<reClass> classOf(bool negated, Class* made)
{
    std::unique_ptr<reClass> result(made);
    result->negated = negated;
    return result;
}

} // namespace

reParser::reParser(RegExpData& data, const String& pattern)
    : data(data), pattern(pattern), ignoreCase(data.flags & RegExp::IGNORE_CASE)
{
}

void reParser::parse()
{
    while (!done())
        append(parseOne(next()));
    if (failed || highestBackRef > groups) {
        data.quantifiers.clear();
        return;
    }
    if (chain.empty())
        append(std::make_unique<reEmpty>());
    data.root = std::move(chain);
    data.captureCount = groups + 1;
    data.hasBackRefs = highestBackRef > 0;
}

// --- Tokens

reParser::Token reParser::fail()
{
    failed = true;
    return {Token::END, 0};
}

bool reParser::done() const { return failed || (!pushedBack && position >= pattern.length()); }

unsigned short reParser::nextUnit()
{
    if (position < pattern.length())
        return pattern[position++];
    fail();
    return 0;
}

bool reParser::nextIs(char unit)
{
    if (position >= pattern.length() || pattern[position] != unit)
        return false;
    ++position;
    return true;
}

reParser::Token reParser::next()
{
    if (pushedBack)
        return *std::exchange(pushedBack, std::nullopt);
    if (done())
        return fail();
    const unsigned short unit = nextUnit();
    if (unit == '\\')
        return escape();
    return {isMetaChar(unit) ? Token::META : Token::UNIT, unit};
}

reParser::Token reParser::peek()
{
    if (done())
        return {Token::END, 0};
    pushedBack = next();
    return *pushedBack;
}

// Answers the number of digits; a value that is too large stays at the largest int.
int reParser::readDigits(int radix, int most, int& value)
{
    const int start = position;
    value = 0;
    while (position < pattern.length() && position - start < most) {
        const int digit = digitValue(pattern[position]);
        if (digit >= radix)
            break;
        value = value > (INT_MAX - digit) / radix ? INT_MAX : value * radix + digit;
        ++position;
    }
    return position - start;
}

reParser::Token reParser::escape()
{
    static const char controls[] = "f\fn\nr\rt\tv\v";
    static const struct {
        char letter;
        int radix, digits;
    } numeric[] = {{'o', 8, 3}, {'x', 16, 2}, {'u', 16, 4}};

    const unsigned short unit = nextUnit();
    if (failed)
        return fail();
    for (const auto& form : numeric) {
        if (unit != form.letter)
            continue;
        const int start = position;
        int value;
        if (readDigits(form.radix, form.digits, value) == form.digits)
            return {Token::UNIT, value};
        position = start;
        return {Token::UNIT, unit};
    }
    for (const char* control = controls; *control; control += 2)
        if (unit == control[0])
            return {Token::UNIT, control[1]};

    switch (unit) {
    case '0':
        return digitEscape();
    case 'b':
        return inClass ? Token{Token::UNIT, '\b'} : Token{Token::META, 'b'};
    case 'B':
        return inClass ? fail() : Token{Token::META, 'B'};
    case 'd':
    case 'D':
    case 's':
    case 'S':
    case 'w':
    case 'W':
        return {Token::META, unit};
    case 'c': {
        const int letter = nextUnit() | 0x20;
        return letter >= 'a' && letter <= 'z' ? Token{Token::UNIT, letter & 31} : fail();
    }
    }
    if (unit >= '1' && unit <= '9')
        return digitEscape();
    return {Token::LITERAL, unit};
}

// A backslash before digits: the first of them has been read.
reParser::Token reParser::digitEscape()
{
    const int first = position - 1;
    int value;
    if (pattern[first] == '0') {
        if (position + 2 > pattern.length())
            return fail();
        if (readDigits(8, 2, value) == 2)
            return {Token::LITERAL, value};
        position = first + 1;
        return {Token::LITERAL, 0};
    }

    position = first;
    if (!inClass && (readDigits(10, INT_MAX, value) == 1 || value <= groups)) {
        highestBackRef = std::max(highestBackRef, value);
        return {Token::BACKREF, value};
    }
    position = first;
    if (readDigits(8, 3, value))
        return {Token::UNIT, value};
    return {Token::UNIT, nextUnit()}; // an 8 or 9
}

// --- Nodes

void reParser::append(std::unique_ptr<reAtom> node)
{
    if (!node)
        return;
    if (node->height > DEEPEST_NESTING)
        fail();
    chain.push_back(std::move(node));
}

std::unique_ptr<reAtom> reParser::string(const String& text)
{
    return std::make_unique<reString>(text, ignoreCase);
}

std::unique_ptr<reAtom> reParser::parseOne(Token token)
{
    switch (token.kind) {
    case Token::END:
        return nullptr;
    case Token::UNIT:
    case Token::LITERAL:
        return parseString(token.value);
    case Token::BACKREF:
        return std::make_unique<reBackRef>(token.value);
    case Token::META:
        break;
    }
    switch (token.value) {
    case '(':
        return parseSubexpr();
    case ')':
    case ']':
        return parseString(token.value); // a stray one
    case '*':
        return quantifier(0, reQuantifier::UNBOUNDED);
    case '+':
        return quantifier(1, reQuantifier::UNBOUNDED);
    case '?':
        return quantifier(0, 1);
    case '{':
        return parseQuantifier();
    case '.':
        return parseAnyChar();
    case '[':
        return parseRange();
    case '^':
        return std::make_unique<reBol>();
    case '$':
        return std::make_unique<reEol>();
    case '|':
        return parseAlternate();
    default:
        return parseMetaChar(token.value);
    }
}

// One node for as much text as there is. A quantifier takes the last unit only.
std::unique_ptr<reAtom> reParser::parseString(unsigned short first)
{
    String text;
    text += first;
    while (peek().isText())
        text += static_cast<unsigned short>(next().value);
    const int last = text.length() - 1;
    if (!last || !peek().isQuantifier())
        return string(text);
    append(string(text.substr(0, last)));
    return string(text.substr(last));
}

std::unique_ptr<reAtom> reParser::parseAnyChar()
{
    int count = 1;
    while (peek().is('.')) {
        next();
        ++count;
    }
    if (count > 1 && peek().isQuantifier()) {
        append(std::make_unique<reAnyChar>(count - 1));
        count = 1;
    }
    return std::make_unique<reAnyChar>(count);
}

// Behind a "{". What isn't a count is text.
std::unique_ptr<reAtom> reParser::parseQuantifier()
{
    const int start = position;
    int minimum, maximum;
    if (readDigits(10, INT_MAX, minimum)) {
        maximum = minimum;
        if (nextIs(',') && !readDigits(10, INT_MAX, maximum))
            maximum = reQuantifier::UNBOUNDED;
        if (nextIs('}'))
            return quantifier(minimum, std::max(minimum, maximum));
    }
    position = start;
    return parseString('{');
}

std::unique_ptr<reAtom> reParser::quantifier(int minimum, int maximum)
{
    const bool lazy = nextIs('?');
    if (chain.empty() || nextIs('*') || nextIs('?') || nextIs('+')) {
        fail();
        return nullptr;
    }
    std::unique_ptr<reAtom> node = std::move(chain.back());
    chain.pop_back();
    auto made = std::make_unique<reQuantifier>(std::move(node), minimum, maximum, lazy);
    data.quantifiers.push_back(made.get());
    return made;
}

std::unique_ptr<reAtom> reParser::parseSubexpr()
{
    reSubExpr::Kind kind = reSubExpr::CAPTURING;
    if (nextIs('?')) {
        if (nextIs(':'))
            kind = reSubExpr::PLAIN;
        else if (nextIs('='))
            kind = reSubExpr::AHEAD;
        else if (nextIs('!'))
            kind = reSubExpr::NOT_AHEAD;
        else
            fail();
    }
    const int group = groups + 1;
    if (kind == reSubExpr::CAPTURING)
        ++groups;
    if (groups > MOST_GROUPS || ++depth > DEEPEST_NESTING)
        fail();

    reChain outer = std::exchange(chain, {});
    for (Token token = next(); !failed && !token.is(')'); token = next())
        append(parseOne(token));
    --depth;
    return std::make_unique<reSubExpr>(std::exchange(chain, std::move(outer)), kind, group);
}

// Behind a "|": all that came before it in this group is the first alternative.
std::unique_ptr<reAtom> reParser::parseAlternate()
{
    auto alternation = std::make_unique<reAlternate>();
    const auto close = [&] {
        if (chain.empty())
            chain.push_back(string(String()));
        alternation->add(std::exchange(chain, {}));
    };
    close();
    while (!done() && !peek().is(')')) {
        const Token token = next();
        if (token.is('|'))
            close();
        else
            append(parseOne(token));
    }
    close();
    return alternation;
}

std::unique_ptr<reAtom> reParser::parseMetaChar(char letter)
{
    if (letter == 'b' || letter == 'B')
        return std::make_unique<reWordBoundary>(letter == 'B');
    return parseClassEscape(letter);
}

std::unique_ptr<reClass> reParser::parseClassEscape(char letter)
{
    const bool negated = letter < 'a';
    switch (letter | 0x20) {
    case 'd':
        return classOf(negated, new reRange('0', '9', false));
    case 's':
        return classOf(negated, new reWhiteSpace);
    default:
        return classOf(negated, new reWord);
    }
}

std::unique_ptr<reAtom> reParser::parseRange()
{
    inClass = true;
    Token token = next();
    const bool negated = token.is('^');
    if (negated)
        token = next();
    if (token.is(']')) {
        inClass = false;
        if (negated)
            return std::make_unique<reAnyChar>(1);
        return std::make_unique<reSet>(String(), false);
    }

    std::vector<std::unique_ptr<reClass>> items;
    String units;      // single ones, not yet in an item
    bool dash = false; // between the last of them and the next
    const auto flush = [&] {
        if (!units.isEmpty())
            items.push_back(std::make_unique<reSet>(units, ignoreCase));
        units = String();
    };
    for (; !failed && !token.is(']'); token = next()) {
        const unsigned short unit = token.value;
        if (token.kind == Token::META && digitValue(unit) < 36) {
            if (std::exchange(dash, false))
                units += '-';
            flush();
            items.push_back(parseClassEscape(unit));
        } else if (token.kind == Token::UNIT && unit == '-' && !units.isEmpty()) {
            dash = true;
        } else if (std::exchange(dash, false)) {
            const int last = units.length() - 1;
            const unsigned short low = units[last];
            units.erase(last, 1);
            flush();
            items.push_back(std::make_unique<reRange>(low, unit, ignoreCase));
        } else {
            units += unit;
        }
    }
    inClass = false;
    if (failed)
        return nullptr;
    if (dash)
        units += '-';
    flush();

    std::unique_ptr<reClass> result;
    if (items.size() == 1) {
        result = std::move(items.front());
    } else {
        auto container = std::make_unique<reContainer>();
        container->items = std::move(items);
        result = std::move(container);
    }
    result->negated ^= negated;
    return result;
}

} // namespace QxCore
