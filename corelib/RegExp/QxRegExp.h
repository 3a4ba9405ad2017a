// Regular expressions over UTF-16 texts: a pattern is compiled once and copies share the result.
//
// Matching doesn't try every way in which a pattern could fit. Only quantifiers, and the groups and
// alternations that hold some, are tried again when what follows them fails: '(a|ab)c' finds
// nothing in "abc", since the alternation has settled for "a". What a look-ahead has found stays.
#pragma once

#include "Base/QxRefcountable.h"
#include "Text/QxString.h"

namespace QxCore
{

class RegExpData;

// From start up to end, in units; start is -1 when the group took no part.
struct Capture : Heap {
    int start = -1;
    int end = -1;
};

class RegExp : public Root
{
public:
    enum Flag {
        GLOBAL = 1, // kept for the caller
        IGNORE_CASE = 2,
        MULTILINE = 4, // ^ and $ match at every line end
    };

    // A match can take longer than anybody waits. It asks every few thousand steps whether to go
    // on.
    class Patience
    {
    public:
        virtual bool lasts() = 0;

    protected:
        ~Patience() = default;
    };

    RegExp(); // matches the empty text
    RegExp(const String& pattern, int flags);
    RegExp(const RegExp& other);
    RegExp& operator=(const RegExp& other);
    ~RegExp() override;

    bool good() const; // the pattern compiled; one that didn't never matches
    int getFlags() const;
    const String& getPattern() const { return pattern; }

    // The slots of a match: the whole of it, then every group in the order of the opening brackets.
    int getCaptureLength() const;
    Capture* createCaptureList() const; // the caller deletes the array

    // Finds the first match from start on. captures is the first of getCaptureLength() slots. A
    // start at the end of a text finds nothing, unless the text is empty; a match whose patience
    // ends finds nothing, too. Threads wait for each other.
    bool match(const String& text, int start, Capture& captures,
               Patience* patience = nullptr) const;

private:
    String pattern;
    InterfacePtr<RegExpData> data;
};

} // namespace QxCore
