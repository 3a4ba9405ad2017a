// The ids of all names, operators and other texts that the engine itself knows. Scripts' own names
// get the ids after these from the symbol pool (DataPool.h); ids are compared instead of texts
// everywhere.
#pragma once

namespace QxScript
{

// An id says in its top bits what it is: an entry of the pool, an entry whose text begins with a
// capital letter, a single character, or a whole number.
constexpr int SYMBOL_KINDMASK = 0x60000000; // with the sign bit, which no id has
constexpr int SYMBOL_CAPITAL = 0x20000000;
constexpr int SYMBOL_CHARACTER = 0x40000000;
constexpr int SYMBOL_INTEGER = 0x60000000;
constexpr int SYMBOL_INDEXMASK = 0x1FFFFFFF; // the entry's number, or the whole number itself

// Where two ids have one text, the pool finds the later one: "+" gives OP_ADD, "typeof" KW_TYPEOF.
enum SymbolID : int {
    SYM_EMPTY = 0,

    // Operators
    OP_TYPEOF = 1,
    OP_DELETE,
    OP_VOID,
    OP_PREINC,
    OP_PREDEC,
    OP_POSTINC,
    OP_POSTDEC,
    OP_COMPLEMENT,
    OP_NOT,
    OP_PLUS, // of one operand
    OP_MINUS,
    OP_MUL = 12,
    OP_DIV,
    OP_MOD,
    OP_ADD,
    OP_SUB,
    OP_SHL,
    OP_SHR,
    OP_USHR,
    OP_LESS = 20,
    OP_LESSEQUAL,
    OP_GREATER,
    OP_GREATEREQUAL,
    OP_IN,
    OP_INSTANCEOF,
    OP_EQUAL,
    OP_NOTEQUAL,
    OP_SAME,
    OP_NOTSAME,
    OP_BITAND = 30,
    OP_BITOR,
    OP_BITXOR,
    OP_AND,
    OP_OR,
    OP_CONDITIONAL = 35,
    OP_COMMA,
    OP_ASSIGNMUL = 37,
    OP_ASSIGNDIV,
    OP_ASSIGNMOD,
    OP_ASSIGNADD,
    OP_ASSIGNSUB,
    OP_ASSIGNSHL,
    OP_ASSIGNSHR,
    OP_ASSIGNUSHR,
    OP_ASSIGN = 45,
    OP_ASSIGNBITAND,
    OP_ASSIGNBITOR,
    OP_ASSIGNBITXOR,

    // Reserved words
    KW_ABSTRACT = 49,
    KW_BOOLEAN,
    KW_BREAK,
    KW_BYTE,
    KW_CASE,
    KW_CATCH,
    KW_CHAR,
    KW_CLASS,
    KW_CONST,
    KW_CONTINUE,
    KW_DEBUGGER,
    KW_DEFAULT = 60,
    KW_DELETE,
    KW_DO,
    KW_DOUBLE,
    KW_ELSE,
    KW_ENUM,
    KW_EXPORT,
    KW_EXTENDS,
    KW_FALSE,
    KW_FINAL,
    KW_FINALLY = 70,
    KW_FLOAT,
    KW_FOR,
    KW_FUNCTION,
    KW_GOTO,
    KW_IF,
    KW_IMPLEMENTS,
    KW_IMPORT,
    KW_IN,
    KW_INSTANCEOF,
    KW_INT = 80,
    KW_INTERFACE,
    KW_LONG,
    KW_NATIVE,
    KW_NEW,
    KW_NULL,
    KW_PACKAGE,
    KW_PRIVATE,
    KW_PROTECTED,
    KW_PUBLIC,
    KW_RETURN = 90,
    KW_SHORT,
    KW_STATIC,
    KW_SUPER,
    KW_SWITCH,
    KW_SYNCHRONIZED,
    KW_THIS,
    KW_THROW,
    KW_THROWS,
    KW_TRANSIENT,
    KW_TRUE = 100,
    KW_TRY,
    KW_TYPEOF,
    KW_VAR,
    KW_VOID,
    KW_VOLATILE,
    KW_WHILE,
    KW_WITH,

    // Well-known texts
    SYM_DOTINDEX = 108,
    SYM_DOTNUMBER,
    SYM_DOTNAME,
    SYM_CALLEE,
    SYM_ARGUMENTS,
    SYM_PROTOTYPE,
    SYM_TOSTRING,
    SYM_VALUEOF,
    SYM_LENGTH,
    SYM_UNDEFINED,
    SYM_NUMBER,
    SYM_STRING,
    SYM_OBJECT = 120,
    SYM_GET,
    SYM_GETTER,
    SYM_SET,
    SYM_SETTER,
    SYM_CONSTRUCTOR,
    SYM_PROTO, // "__proto__"
    SYM_EVALCODE,
    SYM_TOPLEVEL,
    SYM_ANONYMOUS,
    SYM_MINUSZERO = 130,
    SYM_DOLLAR,
    SYM_WORDAND = SYMBOL_CAPITAL + 132,
    SYM_WORDOR,
    SYM_WORDXOR,
    SYM_INFINITY,
    SYM_NAN,
    CLASS_ARRAY = SYMBOL_CAPITAL + 137,
    CLASS_BOOLEAN,
    CLASS_DATE,
    CLASS_ERROR, // also the completion code of an operation that failed
    CLASS_FUNCTION,
    CLASS_MATH,
    CLASS_NUMBER,
    CLASS_OBJECT,
    CLASS_REGEXP,
    CLASS_STRING,
    CLASS_LIVEOBJECT,

    SYM_LAST = 147, // without the capital bit
};

constexpr bool isReservedWord(int id) { return id >= KW_ABSTRACT && id <= KW_WITH; }
constexpr bool isIntegerSymbol(int id) { return (id & SYMBOL_KINDMASK) == SYMBOL_INTEGER; }
constexpr int characterSymbol(unsigned short unit) { return SYMBOL_CHARACTER + unit; }
constexpr int integerSymbol(int value) { return SYMBOL_INTEGER + value; }

} // namespace QxScript
