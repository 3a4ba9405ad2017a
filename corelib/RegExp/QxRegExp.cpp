#include "RegExp/QxRegExp.h"

#include "RegExp/QxREAtom.h"
#include "RegExp/QxREParser.h"

namespace QxCore
{

RegExp::RegExp() : RegExp(String(), 0) {}

RegExp::RegExp(const String& pattern, int flags)
    : pattern(pattern), data(InterfacePtr<RegExpData>::own(new RegExpData))
{
    data->flags = flags;
    reParser(*data, pattern).parse();
}

RegExp::RegExp(const RegExp& other) = default;
RegExp& RegExp::operator=(const RegExp& other) = default;
RegExp::~RegExp() = default;

bool RegExp::good() const { return !data->root.empty(); }

int RegExp::getFlags() const { return data->flags; }

int RegExp::getCaptureLength() const { return data->captureCount; }

Capture* RegExp::createCaptureList() const { return new Capture[data->captureCount]; }

bool RegExp::match(const String& text, int start, Capture& captures, Patience* patience) const
{
    const Locked locked(&data->lock);
    if (data->isMatching) // and asks somebody who matches the same
        return RegExp(pattern, data->flags).match(text, start, captures, patience);
    data->isMatching = true;
    struct End {
        ~End() { data.isMatching = false; }
        RegExpData& data;
    } const end{*data};
    return data->match(text, start, &captures, patience);
}

} // namespace QxCore
