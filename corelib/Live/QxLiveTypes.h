// The codes that live objects, their property tables, their messages and their reflection records
// share: kinds of members, row flags, selection masks, reserved ids and four-character codes.
#pragma once

namespace QxCore
{

// Message ids, interface ids and unit types are four characters in one int, the first in the most
// significant byte.
constexpr int fourChars(const char (&text)[5])
{
    return static_cast<int>(static_cast<unsigned char>(text[0]) * 0x1000000u +
                            static_cast<unsigned char>(text[1]) * 0x10000u +
                            static_cast<unsigned char>(text[2]) * 0x100u +
                            static_cast<unsigned char>(text[3]));
}

// What an id stands for.
enum InfoType : int {
    INFO_READONLY = 1,
    INFO_READWRITE = 2,
    INFO_CREATEONLY = 3,
    INFO_METHOD = 5,
    INFO_UNKNOWN = 16,
    INFO_HIDDEN = 17, // a component's answer: the id is unknown, and nobody below is asked
};

// Whether a member's value is asked of its class at every read, or stored in the object.
enum InfoState : int {
    STATE_VOLATILE = 1,
    STATE_STORED = 5,
};

// Flags of a property table row and of a dynamic property. The low 4 bits hold the InfoType, the
// languages tell which script languages see the member: none set means all.
enum MemberFlag : int {
    MEMBER_KIND = 0x0000000F,
    MEMBER_LISTASREADONLY = 0x00000010, // dynamic properties only
    MEMBER_DONTENUM = 0x00000020,       // listed only with SELECT_DONTENUM
    MEMBER_PERMANENT = 0x00000040,      // a dynamic property that can't be deleted by id
    MEMBER_CONSTRUCTOR = 0x00000080,    // listed only with SELECT_CONSTRUCTORS
    MEMBER_STORED = 0x00000100,         // reflection reports STATE_STORED
    MEMBER_LANGUAGES = 0x00FF0000,
    MEMBER_UNWRITTEN = 0x00200000, // dynamic properties only: the first write is still free
    MEMBER_LISTENERS = 0x00400000, // dynamic properties only: listeners hold the value
};

// The script engine's language bit, in row flags and in masks.
constexpr int LANGUAGE_SCRIPT = 0x00010000;
constexpr int LANGUAGES_REFLECTED = 0x00070000;

// Masks of the lookups: the languages asked for and, for enumerate, what to list. A row whose flags
// carry one of the bits 0x01000000 to 0x04000000 is listed by a mask with the same bit.
enum SelectMask : unsigned {
    SELECT_IGNORECASE = 0x00040000,
    SELECT_DONTENUM = 0x08000000,
    SELECT_CONSTRUCTORS = 0x10000000,
    SELECT_READWRITE = 0x20000000,
    SELECT_READONLY = 0x40000000,
    SELECT_METHODS = 0x80000000,
};

// Ids from ID_DYNAMIC up are reserved; a class numbers its own members from 0.
enum ReservedID : int {
    ID_DYNAMIC = 0x1F800000,     // up to ID_CONSTRUCTOR: names made at run time
    ID_CONSTRUCTOR = 0x1FF00000, // called without arguments: a new object of the class
    ID_FUNCTION = 0x1FF10000,    // the object itself called as a function
};

// The ids of the operator methods of a class, whose names are the operators' texts.
enum OperatorID : int {
    OPERATOR_BITNOT = 0x1FF10100,
    OPERATOR_NOT,
    OPERATOR_PLUS,
    OPERATOR_NEGATE,
    OPERATOR_MULTIPLY,
    OPERATOR_DIVIDE,
    OPERATOR_REMAINDER,
    OPERATOR_ADD,
    OPERATOR_SUBTRACT,
    OPERATOR_SHIFTLEFT,
    OPERATOR_SHIFTRIGHT,
    OPERATOR_SHIFTRIGHTUNSIGNED,
    OPERATOR_LESS,
    OPERATOR_LESSEQUAL,
    OPERATOR_GREATER,
    OPERATOR_GREATEREQUAL,
    OPERATOR_IN,
    OPERATOR_INSTANCEOF,
    OPERATOR_EQUAL,
    OPERATOR_NOTEQUAL,
    OPERATOR_IDENTICAL,
    OPERATOR_NOTIDENTICAL,
    OPERATOR_BITAND,
    OPERATOR_BITOR,
    OPERATOR_BITXOR,
};

constexpr bool isOperatorID(int id) { return id >= OPERATOR_BITNOT && id <= OPERATOR_BITXOR; }

// Interfaces of a live object, asked with getAs; the comment names the type of the answer.
enum InterfaceID : int {
    AS_OBJECT = fourChars(" obj"),          // LiveObject
    AS_VALUE = fourChars(" val"),           // Variant: the primitive value
    AS_COLLECTION = fourChars(" col"),      // LiveCollection
    AS_LIVEARRAY = fourChars(" arr"),       // LiveArray
    AS_ARRAY = fourChars(" ard"),           // Array
    AS_UNITVALUEOBJECT = fourChars("unVO"), // UnitValueObject
    AS_UNITVALUE = fourChars("unVA"),       // UnitValue
};

} // namespace QxCore
