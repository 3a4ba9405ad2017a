// The nodes of a compiled regular expression, and the state of the match that runs through them.
// The parser makes them; nobody else but RegExp looks at them.
//
// A node matches in one way at a time. What can match in several ways has a greed: when the nodes
// behind it fail, changeGreed moves on to the next way, until there is none and restoreGreed goes
// back to the first. A chain of such nodes counts through its ways like an odometer, the last node
// fastest.
//
// A pattern can have more ways than anybody has time for, so whatever tries one counts a step.
#pragma once

#include "Base/QxLock.h"
#include "Base/QxRefcountable.h"
#include "RegExp/QxRegExp.h"
#include "Text/QxString.h"

#include <climits>
#include <memory>
#include <vector>

namespace QxCore
{

class reAtom;
class reQuantifier;
using reChain = std::vector<std::unique_ptr<reAtom>>;

class RegExpData : public Refcountable
{
public:
    // --- The compiled pattern
    reChain root;                           // empty when the pattern is bad
    std::vector<reQuantifier*> quantifiers; // all of them, wherever they are
    int captureCount = 1;                   // the groups and the whole match
    int flags = 0;
    bool hasBackRefs = false;
    Lock lock; // held during a match
    bool isMatching = false;

    bool match(const String& text, int start, Capture* captures, RegExp::Patience* patience);

    // --- The match in progress
    const unsigned short* text = nullptr;
    int length = 0;
    int position = 0;
    int surrenders = 0; // lazy quantifiers that have given up being so

    bool atEnd() const { return position == length; }
    void countStep()
    {
        if (!--stepsToAsk)
            askPatience();
    }
    // Matches all nodes, trying all their ways. After a failure the captures are anyhow.
    bool matchChain(const reChain& chain);
    const Capture& capture(int group) const { return captures[group]; }
    void setCapture(int group, int start, int end);
    void clearCaptures(int from); // this group and all that open later
    void saveCaptures(int from, std::vector<Capture>& saved) const; // appends them
    void restoreCaptures(int from, const Capture* saved, size_t count);

private:
    static constexpr int STEPS = 10000; // between two questions, well below a millisecond

    // A node that can match in other ways, and what was there before it.
    struct Choice {
        size_t index;
        int position;
        int usedCaptures;
        int end = -1; // of its last match
    };

    bool find(int start);
    bool mayStart(unsigned short unit);
    void askPatience();

    // Whether a match can begin with a unit below 256: 1 yes, -1 no, 0 nobody has asked yet.
    signed char starts[256] = {};

    Capture* captures = nullptr;
    int usedCaptures = 1; // all slots from here on are unset
    RegExp::Patience* patience = nullptr;
    int stepsToAsk = STEPS;
    std::vector<Choice> choices;
};

class reAtom : public Root
{
public:
    // On success the position is behind the match; after a failure it is anywhere.
    virtual bool match(RegExpData& at) = 0;

    // Nodes that always match one unit, and nothing but the unit decides.
    virtual bool isUnit() const { return false; }
    virtual bool accepts(unsigned short) const { return false; }

    // False when no text that it matches begins with the unit.
    virtual bool mayStart(unsigned short) const { return false; }

    // Whether it matches only where "^" does.
    virtual bool needsBegin() const { return false; }

    virtual bool canChangeGreed() const { return false; }
    // Only alternations ask for a mark: a change that matches the same, but shows in
    // isGreedChanged.
    virtual bool changeGreed(const RegExpData&, bool /*mark*/) { return false; }
    virtual bool isGreedChanged() const { return false; }
    virtual void restoreGreed() {}

    int firstGroup = 0;     // a new try clears it and all later ones; 0 for none
    int height = 0;         // 0 for a node that holds no others
    bool mayBeEmpty = true; // the text that it matches
    // As long as the greed stays, the node matches the same again at the same place.
    bool isSteady = true;
};

class reEmpty : public reAtom
{
public:
    bool match(RegExpData&) override { return true; }
};

class reBol : public reAtom
{
public:
    bool match(RegExpData& at) override;
    bool needsBegin() const override { return true; }
};

class reEol : public reAtom
{
public:
    bool match(RegExpData& at) override;
};

class reWordBoundary : public reAtom
{
public:
    explicit reWordBoundary(bool negated) : negated(negated) {}
    bool match(RegExpData& at) override;

private:
    const bool negated;
};

// A run of dots. A dot is anything but a line feed.
class reAnyChar : public reAtom
{
public:
    explicit reAnyChar(int count) : count(count) { mayBeEmpty = false; }
    bool match(RegExpData& at) override;
    bool isUnit() const override { return count == 1; }
    bool accepts(unsigned short unit) const override { return unit != '\n'; }
    bool mayStart(unsigned short unit) const override { return accepts(unit); }

private:
    const int count;
};

class reString : public reAtom
{
public:
    reString(const String& text, bool ignoreCase);
    bool match(RegExpData& at) override;
    bool isUnit() const override { return text.length() == 1; }
    bool accepts(unsigned short unit) const override;
    bool mayStart(unsigned short unit) const override { return !text.isEmpty() && accepts(unit); }

private:
    String text; // in lower case when that is ignored
    const bool ignoreCase;
};

// What a group has matched before; a group that took no part counts as empty.
class reBackRef : public reAtom
{
public:
    explicit reBackRef(int group) : group(group) { isSteady = false; }
    bool match(RegExpData& at) override;
    bool mayStart(unsigned short) const override { return true; }

private:
    const int group;
};

// --- Character classes

class reClass : public reAtom
{
public:
    reClass() { mayBeEmpty = false; }
    bool match(RegExpData& at) override;
    bool isUnit() const override { return true; }
    bool accepts(unsigned short unit) const override { return contains(unit) != negated; }
    bool mayStart(unsigned short unit) const override { return accepts(unit); }

    bool negated = false;

protected:
    virtual bool contains(unsigned short unit) const = 0;
};

class reRange : public reClass
{
public:
    reRange(unsigned short low, unsigned short high, bool ignoreCase);

private:
    bool contains(unsigned short unit) const override;

    unsigned short low, high;
    const bool ignoreCase;
};

class reSet : public reClass
{
public:
    reSet(const String& units, bool ignoreCase);

private:
    bool contains(unsigned short unit) const override;

    String units;
    const bool ignoreCase;
};

class reWord : public reClass
{
    bool contains(unsigned short unit) const override;
};

class reWhiteSpace : public reClass
{
    bool contains(unsigned short unit) const override;
};

// A class of several items.
class reContainer : public reClass
{
public:
    std::vector<std::unique_ptr<reClass>> items;

private:
    bool contains(unsigned short unit) const override;
};

// --- Nodes that hold others

class reQuantifier : public reAtom
{
public:
    static constexpr int UNBOUNDED = INT_MAX;

    reQuantifier(std::unique_ptr<reAtom> node, int minimum, int maximum, bool lazy);
    void begin(); // forgets the last text
    bool match(RegExpData& at) override;
    bool mayStart(unsigned short unit) const override { return node->mayStart(unit); }
    bool canChangeGreed() const override { return true; }
    bool changeGreed(const RegExpData& at, bool mark) override;
    bool isGreedChanged() const override;
    void restoreGreed() override;

private:
    static constexpr int UNTRIED = -1;

    // Where a repetition ended, and how many of the saved captures were there then.
    struct Repetition {
        int end;
        size_t saved;
    };

    int countUnits(RegExpData& at);
    int countRepetitions(RegExpData& at);
    void forgetRepetitions();
    void resetLimit();

    const std::unique_ptr<reAtom> node;
    const int minimum, maximum;
    const bool lazy;
    int limit;                    // repetitions that are tried now
    int highest = 0;              // repetitions so far, in this text
    bool isTouched = false;       // has matched since its greed was restored
    int reached = UNTRIED;        // no higher limit gives anything else than this one
    int runStart = 0, runEnd = 0; // a stretch of the text that repeats a one-unit node

    // The repetitions of another node from one place on, so that a changed limit needs no new ones.
    int repeatedFrom = -1;
    int surrenders = 0;  // the match's, when the first of them began
    bool isLast = false; // no other follows
    std::vector<Repetition> repetitions;
    std::vector<Capture> saved;
};

// Any kind of group.
class reSubExpr : public reAtom
{
public:
    enum Kind { CAPTURING, PLAIN, AHEAD, NOT_AHEAD };

    reSubExpr(reChain nodes, Kind kind, int group); // group: the next number when it opens
    bool match(RegExpData& at) override;
    bool mayStart(unsigned short unit) const override;
    bool needsBegin() const override;
    bool canChangeGreed() const override { return changeable; }
    bool changeGreed(const RegExpData& at, bool mark) override;
    bool isGreedChanged() const override;
    void restoreGreed() override;

private:
    bool looksAhead() const { return kind == AHEAD || kind == NOT_AHEAD; }

    const reChain nodes;
    const Kind kind;
    bool changeable = false;
};

class reAlternate : public reAtom
{
public:
    void add(reChain chain); // never empty
    bool match(RegExpData& at) override;
    bool mayStart(unsigned short unit) const override;
    bool needsBegin() const override;
    bool canChangeGreed() const override { return changeable; }
    bool changeGreed(const RegExpData& at, bool mark) override;
    bool isGreedChanged() const override;
    void restoreGreed() override;

private:
    struct Alternative {
        reChain nodes;
        int firstGroup;
        bool hasMatchedUnchanged = false;

        bool isGreedChanged() const;
    };

    std::vector<Alternative> alternatives;
    bool changeable = false;
    bool isTouched = false; // has matched since its greed was restored
};

} // namespace QxCore
