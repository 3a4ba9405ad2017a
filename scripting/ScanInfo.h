// One token of a script: what the scanner hands to the parser, to the highlighter and to the nodes
// of the syntax tree.
#pragma once

#include "scripting/SymbolID.h"
#include "Values/QxVariant.h"

namespace QxScript
{

// What an id stands for, in a token and (all of these) in a node of the syntax tree.
enum TokenKind : signed char {
    KIND_NONE = 0,   // nothing, or what failed
    KIND_SYMBOL = 1, // an operator, punctuation or a reserved word; a list of statements
    KIND_NAME = 2,   // also what is reached through one: members, elements and calls
    KIND_MEMBER = 3, // a name behind a point
    KIND_NUMBER = 4,
    KIND_STRING = 5,
    KIND_REGEXP = 6, // its value is the pattern, a line feed and the flags

    KIND_ARGUMENTS = 7,
    KIND_ELEMENTS = 8, // an array literal, or the brackets of an index
    KIND_LABEL = 9,
    KIND_OBJECT = 10,
    KIND_DECLARATION = 11, // the first value of a var or const
};

constexpr int TOKEN_END = characterSymbol('\n'); // of the whole input
constexpr int TOKEN_COMMENT = SYMBOL_CHARACTER + 0x2F2F;

struct ScanInfo {
    bool is(int symbol) const { return kind == KIND_SYMBOL && id == symbol; }

    int id = 0;
    TokenKind kind = KIND_NONE;
    QxCore::Variant value; // of a literal
    int offset = 0;        // all in units
    int line = 0;          // from 0; -1 in an included text
    int column = 0;
    int length = 0;
};

} // namespace QxScript
