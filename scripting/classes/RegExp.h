// The class RegExp, and what String does with its patterns. The class itself tells of the engine's
// last match: RegExp.$1, RegExp.leftContext and so on.
#pragma once

#include "RegExp/QxRegExp.h"
#include "scripting/Dispatcher.h"

#include <vector>

namespace QxScript
{

// The last match of an engine. A step that finds nothing leaves it as it is. A match that takes too
// long ends with the script's time.
class reGlobals : public QxCore::Root, private QxCore::RegExp::Patience
{
public:
    explicit reGlobals(RealEngine& engine) : engine(engine) {}

    // From start on. The slots are in captures afterwards.
    bool match(const QxCore::RegExp& pattern, const QxCore::String& subject, int start);
    // The same without telling RegExp of it; record does that later.
    bool find(const QxCore::RegExp& pattern, const QxCore::String& subject, int start,
              std::vector<QxCore::Capture>& found);
    void record(const QxCore::String& subject, const std::vector<QxCore::Capture>& found);

    QxCore::String getCapture(size_t index) const; // empty for a group that took no part

    std::vector<QxCore::Capture> captures;
    QxCore::String text; // that they lie in
    // What stands before the match, up to leftEnd: behind a replacement, the replaced text.
    QxCore::String left;
    int leftEnd = 0;
    QxCore::String input; // what scripts set, for exec without a text
    int forcedFlags = 0;  // added to those of each pattern

private:
    bool lasts() override;

    RealEngine& engine;
    int depth = 0;                      // of matches
    std::vector<QxCore::Capture> spare; // what match fills
};

class jsRegExpClass : public Dispatcher
{
public:
    jsRegExpClass();

    void get(Arguments& args) override;
    void put(Arguments& args) override;

    // The answers are the caller's. Groups that took no part are undefined in them.
    static Value stringMatch(const QxCore::String& text, Object& pattern);
    static Value stringSearch(const QxCore::String& text, Object& pattern);
    static Value stringSplit(const QxCore::String& text, Object& pattern, unsigned limit);
    static Value stringReplace(const QxCore::String& text, Object& pattern,
                               const QxCore::String& replacement, Object* replacer);
};

} // namespace QxScript
