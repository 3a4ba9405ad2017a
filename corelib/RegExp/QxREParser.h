// Compiles the pattern of a regular expression, by recursive descent.
#pragma once

#include "RegExp/QxREAtom.h"

#include <optional>

namespace QxCore
{

class reParser
{
public:
    reParser(RegExpData& data, const String& pattern);

    // Fills the data's chain, or leaves it empty when the pattern has an error.
    void parse();

private:
    struct Token {
        enum Kind {
            END,
            UNIT,    // stands for itself
            LITERAL, // the same, behind a backslash: never the dash of a range
            META,    // a special unit, or the letter of an escape such as \d
            BACKREF,
        };
        Kind kind;
        int value;

        bool is(char meta) const { return kind == META && value == meta; }
        bool isText() const { return kind == UNIT || kind == LITERAL; }
        bool isQuantifier() const { return is('{') || is('+') || is('*') || is('?'); }
    };

    Token next();
    Token peek();
    Token escape();
    Token digitEscape();
    unsigned short nextUnit();
    bool nextIs(char unit); // and skips it
    int readDigits(int radix, int most, int& value);
    bool done() const;
    Token fail();

    void append(std::unique_ptr<reAtom> node);
    std::unique_ptr<reAtom> parseOne(Token token);
    std::unique_ptr<reAtom> parseString(unsigned short first);
    std::unique_ptr<reAtom> parseAnyChar();
    std::unique_ptr<reAtom> parseQuantifier();
    std::unique_ptr<reAtom> quantifier(int minimum, int maximum);
    std::unique_ptr<reAtom> parseSubexpr();
    std::unique_ptr<reAtom> parseAlternate();
    std::unique_ptr<reAtom> parseRange();
    std::unique_ptr<reAtom> parseMetaChar(char letter);
    std::unique_ptr<reClass> parseClassEscape(char letter);
    std::unique_ptr<reAtom> string(const String& text);

    RegExpData& data;
    const String pattern;
    const bool ignoreCase;
    int position = 0;
    std::optional<Token> pushedBack;
    bool failed = false;
    bool inClass = false;
    int groups = 0; // capturing ones that have opened
    int highestBackRef = 0;
    int depth = 0; // of open groups
    reChain chain; // the one that is being built
};

} // namespace QxCore
