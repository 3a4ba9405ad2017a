#include "RegExp/QxREAtom.h"

#include "Text/QxUnicode.h"

#include <algorithm>
#include <utility>

namespace QxCore
{

namespace
{

bool isEol(unsigned short unit)
{
    return unit == '\r' || unit == '\n' || unit == 0x2028 || unit == 0x2029;
}

bool isWordChar(unsigned short unit)
{
    return (unit >= '0' && unit <= '9') || (unit >= 'A' && unit <= 'Z') ||
           (unit >= 'a' && unit <= 'z') || unit == '_';
}

unsigned short fold(unsigned short unit, bool ignoreCase)
{
    return ignoreCase ? UnicodeUtils::towlower(unit) : unit;
}

String fold(const String& text, bool ignoreCase)
{
    String folded(text);
    if (ignoreCase) {
        unsigned short* const units = folded.edit();
        std::transform(units, units + folded.length(), units, UnicodeUtils::towlower);
    }
    return folded;
}

// Tries one way only.
bool matchAll(const reChain& chain, RegExpData& at)
{
    return std::all_of(chain.begin(), chain.end(), [&](auto& node) {
        at.countStep();
        return node->match(at);
    });
}

int firstGroupOf(const reChain& chain)
{
    for (const auto& node : chain)
        if (node->firstGroup)
            return node->firstGroup;
    return 0;
}

int heightOf(const reChain& chain)
{
    int height = 0;
    for (const auto& node : chain)
        height = std::max(height, node->height);
    return height;
}

bool mayBeEmpty(const reChain& chain)
{
    return std::all_of(chain.begin(), chain.end(), [](auto& node) { return node->mayBeEmpty; });
}

// What may be empty leaves the start to the next.
bool mayStart(const reChain& chain, unsigned short unit)
{
    for (const auto& node : chain) {
        if (node->mayStart(unit))
            return true;
        if (!node->mayBeEmpty)
            return false;
    }
    return false;
}

bool areAllSteady(const reChain& chain)
{
    return std::all_of(chain.begin(), chain.end(), [](auto& node) { return node->isSteady; });
}

bool canAnyChangeGreed(const reChain& chain)
{
    return std::any_of(chain.begin(), chain.end(),
                       [](auto& node) { return node->canChangeGreed(); });
}

struct OutOfPatience {
};

} // namespace

// --- The match

bool RegExpData::match(const String& subject, int start, Capture* slots, RegExp::Patience* asked)
{
    std::fill_n(slots, captureCount, Capture());
    const int end = subject.length();
    if (root.empty() || start < 0 || (end && start >= end))
        return false;

    text = subject.units();
    length = end;
    captures = slots;
    usedCaptures = 1;
    patience = asked;
    stepsToAsk = STEPS;
    surrenders = 0;
    choices.clear();
    for (reQuantifier* quantifier : quantifiers)
        quantifier->begin();
    try {
        return find(start);
    } catch (const OutOfPatience&) {
        std::fill_n(slots, captureCount, Capture());
        return false;
    }
}

bool RegExpData::find(int start)
{
    const int last = !(flags & RegExp::MULTILINE) && root.front()->needsBegin() ? 0 : length;
    for (int from = start; from <= last; ++from) {
        if (from < length && !mayStart(text[from]))
            continue;
        position = from;
        if (matchChain(root)) {
            captures[0].start = from;
            captures[0].end = position;
            return true;
        }
        clearCaptures(1);
    }
    return false;
}

bool RegExpData::mayStart(unsigned short unit)
{
    if (unit >= std::size(starts))
        return true;
    signed char& known = starts[unit];
    if (!known)
        known = QxCore::mayStart(root, unit) || mayBeEmpty(root) ? 1 : -1;
    return known > 0;
}

void RegExpData::askPatience()
{
    if (patience && !patience->lasts())
        throw OutOfPatience();
    stepsToAsk = STEPS;
}

bool RegExpData::matchChain(const reChain& chain)
{
    const size_t others = choices.size(); // those of the chains around this one
    bool again = false;
    // Behind the same place as the last time, all that follows would fail again.
    const auto isRepeated = [&](size_t index) {
        return choices.size() > others && choices.back().index == index &&
               std::exchange(choices.back().end, position) == position && !hasBackRefs;
    };
    for (size_t i = 0; i < chain.size();) {
        if (!again && chain[i]->canChangeGreed())
            choices.push_back({i, position, usedCaptures});
        again = false;
        countStep();
        if (chain[i]->match(*this) && !isRepeated(i)) {
            ++i;
            continue;
        }
        // Back to the last node that can match in another way.
        while (choices.size() > others && !chain[choices.back().index]->changeGreed(*this, false)) {
            chain[choices.back().index]->restoreGreed();
            choices.pop_back();
        }
        if (choices.size() == others)
            return false;
        i = choices.back().index;
        position = choices.back().position;
        clearCaptures(choices.back().usedCaptures);
        again = true;
    }
    choices.resize(others);
    return true;
}

void RegExpData::setCapture(int group, int start, int end)
{
    captures[group].start = start;
    captures[group].end = end;
    usedCaptures = std::max(usedCaptures, group + 1);
}

void RegExpData::clearCaptures(int from)
{
    if (from >= usedCaptures)
        return;
    std::fill(captures + from, captures + usedCaptures, Capture());
    usedCaptures = from;
}

void RegExpData::saveCaptures(int from, std::vector<Capture>& saved) const
{
    if (from < usedCaptures)
        saved.insert(saved.end(), captures + from, captures + usedCaptures);
}

void RegExpData::restoreCaptures(int from, const Capture* saved, size_t count)
{
    clearCaptures(from);
    if (!count)
        return;
    std::copy_n(saved, count, captures + from);
    usedCaptures = from + static_cast<int>(count);
}

// --- Places and texts

bool reBol::match(RegExpData& at)
{
    return !at.position || ((at.flags & RegExp::MULTILINE) && isEol(at.text[at.position - 1]));
}

bool reEol::match(RegExpData& at)
{
    return at.atEnd() || ((at.flags & RegExp::MULTILINE) && isEol(at.text[at.position]));
}

bool reWordBoundary::match(RegExpData& at)
{
    const bool before = at.position && isWordChar(at.text[at.position - 1]);
    const bool behind = !at.atEnd() && isWordChar(at.text[at.position]);
    return (before != behind) != negated;
}

bool reAnyChar::match(RegExpData& at)
{
    if (count > at.length - at.position)
        return false;
    const unsigned short* const units = at.text + at.position;
    at.position += count;
    return std::find(units, units + count, '\n') == units + count;
}

reString::reString(const String& text, bool ignoreCase)
    : text(fold(text, ignoreCase)), ignoreCase(ignoreCase)
{
    mayBeEmpty = text.isEmpty();
}

bool reString::accepts(unsigned short unit) const { return fold(unit, ignoreCase) == text[0]; }

bool reString::match(RegExpData& at)
{
    const int count = text.length();
    if (count > at.length - at.position)
        return false;
    const unsigned short* const units = at.text + at.position;
    at.position += count;
    return std::equal(units, units + count, text.units(),
                      [&](unsigned short a, unsigned short b) { return fold(a, ignoreCase) == b; });
}

bool reBackRef::match(RegExpData& at)
{
    const Capture& captured = at.capture(group);
    if (captured.start < 0)
        return true;
    const int count = captured.end - captured.start;
    if (count > at.length - at.position)
        return false;
    const bool ignoreCase = at.flags & RegExp::IGNORE_CASE;
    const unsigned short* const units = at.text + at.position;
    at.position += count;
    return std::equal(units, units + count, at.text + captured.start,
                      [&](unsigned short a, unsigned short b) {
                          return fold(a, ignoreCase) == fold(b, ignoreCase);
                      });
}

// --- Character classes

bool reClass::match(RegExpData& at) { return !at.atEnd() && accepts(at.text[at.position++]); }

reRange::reRange(unsigned short low, unsigned short high, bool ignoreCase)
    : low(fold(low, ignoreCase)), high(fold(high, ignoreCase)), ignoreCase(ignoreCase)
{
}

bool reRange::contains(unsigned short unit) const
{
    const unsigned short folded = fold(unit, ignoreCase);
    return low <= folded && folded <= high;
}

reSet::reSet(const String& units, bool ignoreCase)
    : units(fold(units, ignoreCase)), ignoreCase(ignoreCase)
{
}

bool reSet::contains(unsigned short unit) const
{
    const unsigned short* const end = units.units() + units.length();
    return std::find(units.units(), end, fold(unit, ignoreCase)) != end;
}

bool reWord::contains(unsigned short unit) const { return isWordChar(unit); }

bool reWhiteSpace::contains(unsigned short unit) const { return UnicodeUtils::isWS(unit); }

bool reContainer::contains(unsigned short unit) const
{
    return std::any_of(items.begin(), items.end(), [&](auto& item) { return item->accepts(unit); });
}

// --- Quantifiers

reQuantifier::reQuantifier(std::unique_ptr<reAtom> held, int minimum, int maximum, bool lazy)
    : node(std::move(held)), minimum(minimum), maximum(maximum), lazy(lazy)
{
    firstGroup = node->firstGroup;
    height = node->height + 1;
    mayBeEmpty = !minimum || node->mayBeEmpty;
    isSteady = node->isSteady;
    resetLimit();
}

void reQuantifier::begin()
{
    resetLimit();
    highest = 0;
    runStart = runEnd = 0;
    forgetRepetitions();
}

void reQuantifier::forgetRepetitions()
{
    repeatedFrom = -1;
    isLast = false;
    repetitions.clear();
    saved.clear();
}

void reQuantifier::resetLimit()
{
    limit = lazy ? minimum : maximum;
    reached = UNTRIED;
}

bool reQuantifier::match(RegExpData& at)
{
    isTouched = true;
    const int count = node->isUnit() ? countUnits(at) : countRepetitions(at);
    highest = std::max(highest, count);
    if (lazy && count < limit && limit < maximum) {
        limit = maximum;
        ++at.surrenders;
    }
    return count >= minimum;
}

// The run is remembered, so that neither a lower limit nor a later start inside it reads it again.
int reQuantifier::countUnits(RegExpData& at)
{
    const int from = at.position;
    if (from < runStart || from > runEnd)
        runStart = runEnd = from;
    const int goal = from + std::min(limit, at.length - from);
    while (runEnd < goal && node->accepts(at.text[runEnd]))
        ++runEnd;
    at.position = std::min(goal, runEnd);
    reached = std::max(reached, at.position - from);
    return at.position - from;
}

int reQuantifier::countRepetitions(RegExpData& at)
{
    const int from = at.position;
    if (firstGroup)
        at.clearCaptures(firstGroup);
    if (from != repeatedFrom || surrenders != at.surrenders || !node->isSteady)
        forgetRepetitions();
    if (repeatedFrom < 0) {
        repeatedFrom = from;
        surrenders = at.surrenders;
    }

    const auto takeBack = [&](int count) {
        const size_t begin = count > 1 ? repetitions[count - 2].saved : 0;
        at.position = count ? repetitions[count - 1].end : from;
        if (firstGroup)
            at.restoreCaptures(firstGroup, saved.data() + begin,
                               count ? repetitions[count - 1].saved - begin : 0);
    };
    int count = std::min(limit, static_cast<int>(repetitions.size()));
    if (count)
        takeBack(count);
    while (count < limit && !isLast && !at.atEnd()) {
        const int before = at.position;
        at.countStep();
        if (!node->match(at)) {
            takeBack(count);
            isLast = true;
            break;
        }
        if (at.position == before) {
            // The empty text would repeat for ever.
            reached = std::max(reached, count + 1);
            forgetRepetitions();
            return minimum;
        }
        ++count;
        if (firstGroup)
            at.saveCaptures(firstGroup, saved);
        repetitions.push_back({at.position, saved.size()});
    }
    reached = std::max(reached, count);
    return count;
}

bool reQuantifier::changeGreed(const RegExpData& at, bool mark)
{
    if (reached == UNTRIED)
        return false; // what came before has failed, and would again
    if (!lazy && limit > minimum) {
        // Limits above what was reached all give the same, so one of them is enough, as a mark.
        int lower = highest <= minimum ? highest : std::min(std::min(limit, highest) - 1, reached);
        // Once a lazy quantifier has given up, the same limit can match otherwise, too.
        mark |= !node->isUnit() && surrenders != at.surrenders;
        if (!mark && lower >= reached)
            lower = reached - 1;
        if (mark || lower >= minimum) {
            limit = lower;
            reached = UNTRIED;
            return true;
        }
    }
    if (lazy && limit < maximum && limit < at.length) {
        ++limit;
        reached = UNTRIED;
        return true;
    }
    if (!node->changeGreed(at, mark))
        return false;
    forgetRepetitions();
    resetLimit();
    return true;
}

bool reQuantifier::isGreedChanged() const
{
    return (lazy ? limit > minimum : limit < maximum) || node->isGreedChanged();
}

void reQuantifier::restoreGreed()
{
    if (!std::exchange(isTouched, false))
        return;
    resetLimit();
    node->restoreGreed();
    if (node->canChangeGreed())
        forgetRepetitions();
}

// --- Groups

reSubExpr::reSubExpr(reChain chain, Kind kind, int group)
    : nodes(std::move(chain)), kind(kind), changeable(canAnyChangeGreed(nodes))
{
    firstGroup = group;
    height = heightOf(nodes) + 1;
    mayBeEmpty = looksAhead() || QxCore::mayBeEmpty(nodes);
    isSteady = areAllSteady(nodes);
}

bool reSubExpr::mayStart(unsigned short unit) const
{
    return !looksAhead() && QxCore::mayStart(nodes, unit);
}

bool reSubExpr::needsBegin() const
{
    return !looksAhead() && !nodes.empty() && nodes.front()->needsBegin();
}

bool reSubExpr::match(RegExpData& at)
{
    const int start = at.position;
    if (looksAhead()) {
        const bool matched = at.matchChain(nodes);
        restoreGreed();
        at.position = start;
        if (!matched && firstGroup)
            at.clearCaptures(firstGroup);
        return matched == (kind == AHEAD);
    }
    const bool matched = matchAll(nodes, at);
    if (matched && kind == CAPTURING)
        at.setCapture(firstGroup, start, at.position);
    return matched;
}

bool reSubExpr::changeGreed(const RegExpData& at, bool mark)
{
    if (looksAhead())
        return false;
    for (auto node = nodes.rbegin(); node != nodes.rend(); ++node) {
        if ((*node)->changeGreed(at, mark && nodes.size() > 1))
            return true;
        (*node)->restoreGreed();
    }
    return false;
}

// The last node alone doesn't count, unless a plain node stands before it.
bool reSubExpr::isGreedChanged() const
{
    if (looksAhead() || nodes.size() < 2)
        return false;
    bool plain = false;
    for (size_t i = 0; i + 1 < nodes.size(); ++i) {
        if (nodes[i]->isGreedChanged())
            return true;
        plain |= !nodes[i]->height;
    }
    return plain && nodes.back()->isGreedChanged();
}

void reSubExpr::restoreGreed()
{
    for (const auto& node : nodes)
        node->restoreGreed();
}

// --- Alternations

void reAlternate::add(reChain chain)
{
    const int group = firstGroupOf(chain);
    if (!firstGroup)
        firstGroup = group;
    height = std::max(height, heightOf(chain) + 1);
    changeable |= canAnyChangeGreed(chain);
    mayBeEmpty = (alternatives.size() && mayBeEmpty) || QxCore::mayBeEmpty(chain);
    isSteady &= areAllSteady(chain);
    alternatives.push_back({std::move(chain), group});
}

bool reAlternate::mayStart(unsigned short unit) const
{
    return std::any_of(alternatives.begin(), alternatives.end(), [=](auto& alternative) {
        return QxCore::mayStart(alternative.nodes, unit);
    });
}

bool reAlternate::needsBegin() const
{
    return std::all_of(alternatives.begin(), alternatives.end(),
                       [](auto& alternative) { return alternative.nodes.front()->needsBegin(); });
}

// The first alternative that matches wins. Once the greed has changed, the longest of those that
// changed wins instead.
bool reAlternate::match(RegExpData& at)
{
    struct Way {
        int end = -1;
        std::vector<Capture> captures;
    };

    const int start = at.position;
    isTouched = true;
    Way first, longest;
    for (Alternative& alternative : alternatives) {
        at.position = start;
        if (matchAll(alternative.nodes, at)) {
            if (!changeable)
                return true;
            const bool changed = alternative.isGreedChanged();
            alternative.hasMatchedUnchanged |= !changed;
            Way& way = changed ? longest : first;
            if (way.end < 0 || (changed && at.position > way.end)) {
                way.end = at.position;
                way.captures.clear();
                if (firstGroup)
                    at.saveCaptures(firstGroup, way.captures);
            }
        }
        if (alternative.firstGroup)
            at.clearCaptures(alternative.firstGroup);
    }
    const Way& best = longest.end >= 0 ? longest : first;
    if (best.end < 0)
        return false;
    at.position = best.end;
    if (firstGroup)
        at.restoreCaptures(firstGroup, best.captures.data(), best.captures.size());
    return true;
}

bool reAlternate::changeGreed(const RegExpData& at, bool)
{
    for (Alternative& alternative : alternatives) {
        for (const auto& node : alternative.nodes) {
            if (node->changeGreed(at, alternative.hasMatchedUnchanged))
                return true;
            node->restoreGreed();
        }
    }
    return false;
}

// A first node that holds others answers for itself, a plain one for all that follow.
bool reAlternate::Alternative::isGreedChanged() const
{
    if (nodes.front()->height)
        return nodes.front()->isGreedChanged();
    return std::any_of(nodes.begin(), nodes.end(),
                       [](auto& node) { return node->isGreedChanged(); });
}

bool reAlternate::isGreedChanged() const
{
    return std::any_of(alternatives.begin(), alternatives.end(),
                       [](auto& alternative) { return alternative.isGreedChanged(); });
}

void reAlternate::restoreGreed()
{
    if (!std::exchange(isTouched, false))
        return;
    for (Alternative& alternative : alternatives) {
        alternative.hasMatchedUnchanged = false;
        for (const auto& node : alternative.nodes)
            node->restoreGreed();
    }
}

} // namespace QxCore
