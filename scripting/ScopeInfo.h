// What the compiler knows of one function or of the top level of a script: its names and their
// places, and its part of the source text. The parser fills it in; functions, their frames and
// their records read it for as long as they live.
#pragma once

#include "Base/QxRefcountable.h"
#include "Text/QxString.h"
#include "Values/QxSparseArray.h"

namespace QxScript
{

enum ScopeFlag : int {
    SCOPE_DIRECTIVES = 0xFFFF, // what #strict and #debug set; in force while the function runs
    SCOPE_STRICT = 0x100,
    SCOPE_TOPLEVEL = 0x10000,   // a script or an eval text, no function body
    SCOPE_EXPRESSION = 0x20000, // a function written as an expression
};

// What a name is, in the top bits of its code. The other bits count the names of its kind.
enum NameKind : int {
    NAME_KINDMASK = 0x60000000,
    NAME_ARGUMENT = 0x20000000,
    NAME_VARIABLE = 0x40000000,
    NAME_CONSTANT = 0x60000000,
    NAME_INDEXMASK = 0x1FFFFFFF,
};

class ScopeInfo : public QxCore::Refcountable
{
public:
    bool isTopLevel() const { return flags & SCOPE_TOPLEVEL; }

    // The function's own text, from its keyword to its closing brace.
    QxCore::String getText() const { return source.substr(sourceStart, sourceLength); }

    QxCore::String source;   // the whole text that the function stands in
    QxCore::String fileName; // of the top level only
    int sourceStart = 0;
    int sourceLength = -1;     // -1: to the end
    QxCore::SparseArray names; // from ids to codes; not the names of inner functions
    int argumentCount = 0;
    int variableCount = 0;
    int constantCount = 0;
    int firstLine = 0; // of a function within its text; of the top level as the host counts
    int nameID = 0;
    int flags = SCOPE_TOPLEVEL;
};

} // namespace QxScript
