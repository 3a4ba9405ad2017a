#include "scripting/classes/DateText.h"

#include "Text/QxLocalizer.h"
#include "Text/QxUnicode.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string>
#include <strings.h>

using namespace QxCore;

namespace QxScript
{

namespace
{

struct Zone {
    const char* name;
    int minutes; // west of Greenwich
};

constexpr Zone ZONES[] = {
    {"YST", 540}, {"PST", 480}, {"MST", 420}, {"CST", 360},    {"EST", 300},     {"AST", 240},
    {"NST", 210}, {"GMT", 0},   {"UTC", 0},   {"UT", 0},       {"WET", 0},       {"MET", -60},
    {"MEZ", -60}, {"YDT", 480}, {"PDT", 420}, {"MDT", 360},    {"CDT", 300},     {"EDT", 240},
    {"ADT", 180}, {"NDT", 150}, {"BST", -60}, {"WETDST", -60}, {"METDST", -120}, {"MESZ", -120},
};

bool isLetter(unsigned unit) { return (unit | 0x20) >= 'a' && (unit | 0x20) <= 'z'; }

// Moves over a text. Behind its end all units are 0.
class TextReader
{
public:
    explicit TextReader(const String& text) : unit(text.units()), end(unit + text.length()) {}

    unsigned peek(int ahead = 0) const { return end - unit > ahead ? unit[ahead] : 0; }
    bool isAtEnd() const { return unit == end; }
    void step(int units = 1) { unit += units; }

    unsigned skip() // blanks and commas
    {
        while (!isAtEnd() && (*unit == ',' || UnicodeUtils::isWS(*unit)))
            ++unit;
        return peek();
    }

    double number()
    {
        const bool isNegative = peek() == '-';
        if (isNegative || peek() == '+')
            step();
        double value = 0;
        for (; isDigit(peek()); step())
            value = value * 10 + (peek() - '0');
        return isNegative ? -value : value;
    }

    // The next part of a date or time, when there is one behind the separator.
    unsigned numberAfter(unsigned separator, double& out)
    {
        if (peek() != separator && !(separator == '/' && peek() == '-'))
            return peek();
        step();
        skip();
        if (isDigit(peek()))
            out = number();
        return skip();
    }

    std::string word()
    {
        std::string letters;
        for (; isLetter(peek()); step())
            letters += static_cast<char>(peek());
        return letters;
    }

    void skipComment()
    {
        int depth = 0;
        do {
            depth += peek() == '(' ? 1 : peek() == ')' ? -1 : 0;
            step();
        } while (depth && !isAtEnd());
    }

private:
    const unsigned short* unit;
    const unsigned short* const end;
};

bool isBeginningOf(const std::string& word, const char* name)
{
    return strncasecmp(word.c_str(), name, word.size()) == 0 && word.size() <= strlen(name);
}

// What the parts of a text say of a date. Each part may come once.
class DateReader
{
public:
    explicit DateReader(const String& text) : in(text) {}

    void read(jsDateTime& record)
    {
        while (in.skip(), !in.isAtEnd()) {
            const unsigned unit = in.peek();
            if (isDigit(unit))
                readNumber();
            else if (isLetter(unit))
                readWord();
            else if (unit == '(')
                in.skipComment();
            else {
                isWrong = true;
                in.step();
            }
        }
        if (year <= 99)
            year += 1900;
        if (isWrong)
            record.setBad();
        else
            record.set(MakeDay(year, month, day) * MS_DAY + hours * MS_HOUR + minutes * MS_MINUTE +
                           seconds * MS_SECOND - zone,
                       !hasZone);
    }

private:
    void once(bool& hasPart)
    {
        isWrong |= hasPart;
        hasPart = true;
    }

    void readNumber()
    {
        const double number = in.number();
        const unsigned next = in.skip();
        if (next == ':') {
            readTime(number);
        } else if (next == '/' || next == '-') {
            readNumericDate(number);
        } else if (++plainNumbers > 1 || number > 31) {
            once(hasYear);
            year = number;
        } else {
            once(hasDay);
            day = number;
        }
    }

    void readTime(double first)
    {
        once(hasTime);
        hours = first;
        in.numberAfter(':', minutes);
        const unsigned half = in.numberAfter(':', seconds) | 0x20;
        if ((half != 'a' && half != 'p') || (in.peek(1) | 0x20) != 'm')
            return;
        in.step(2);
        if (hours == 12)
            hours = 0;
        isWrong |= hours > (half == 'a' ? 12 : 11);
        if (half == 'p')
            hours += 12;
    }

    // Month first, unless only the second number can be one.
    void readNumericDate(double first)
    {
        once(hasDay);
        once(hasMonth);
        once(hasYear);
        double second = 1;
        const unsigned next = in.numberAfter('/', second);
        isWrong |= next != '/' && next != '-';
        in.numberAfter('/', year);
        const bool isDayFirst = first > 12 && second >= 1 && second <= 12;
        isWrong |= first > 31; // a year
        month = (isDayFirst ? second : first) - 1;
        day = isDayFirst ? first : second;
    }

    void readWord()
    {
        const std::string word = in.word();
        const unsigned next = in.skip();
        if (word.size() < 2)
            return;
        for (int i = 11; i >= 0; --i)
            if (isBeginningOf(word, MONTHS[i])) {
                once(hasMonth);
                month = i;
                return;
            }
        for (const char* name : WEEKDAYS)
            if (isBeginningOf(word, name))
                return;
        for (const Zone& known : ZONES)
            if (isBeginningOf(word, known.name)) {
                once(hasZone);
                zone = -known.minutes * MS_MINUTE;
                if (next == '+' || next == '-')
                    readZoneOffset();
                return;
            }
        isWrong = true;
    }

    void readZoneOffset() // hours and two digits of minutes
    {
        const double number = in.number();
        const double wholeHours = std::trunc(number / 100);
        const double rest = number - wholeHours * 100;
        zone += wholeHours * MS_HOUR + (std::fabs(rest) < 60 ? rest : 0) * MS_MINUTE;
    }

    TextReader in;
    double year = 1970, month = 0, day = 1, hours = 0, minutes = 0, seconds = 0;
    double zone = 0; // milliseconds east of Greenwich
    int plainNumbers = 0;
    bool hasTime = false, hasDay = false, hasMonth = false, hasYear = false, hasZone = false;
    bool isWrong = false;
};

struct TimeFields {
    explicit TimeFields(double time)
        : date(crackDate(time)), weekday(WEEKDAYS[WeekDay(time)]), month(MONTHS[date.month]),
          hours(HourFromTime(time)), minutes(MinFromTime(time)), seconds(SecFromTime(time))
    {
    }

    CalendarDate date;
    const char* weekday;
    const char* month;
    int hours, minutes, seconds;
};

String twoDigits(int number) { return String().print("%02d", number); }

// The text that a language has for the key; without one, what follows the "=".
String translated(const String& keyAndText)
{
    String text = String("$$$/KQ/Varnel/Date/") + keyAndText;
    Localizer::getZString(text);
    return text;
}

String translatedName(const char* name)
{
    return translated(String().print("%.3s=%s", name, name));
}

// The first of the names that the word stands for: the whole name or its first three letters.
template<size_t count> int findName(const std::string& word, const char* const (&names)[count])
{
    for (size_t i = 0; i < count; ++i)
        if (isBeginningOf(word, names[i]) && (word.size() == 3 || word.size() == strlen(names[i])))
            return static_cast<int>(i);
    return -1;
}

} // namespace

void _parseDate(const String& text, jsDateTime& record) { DateReader(text).read(record); }

String _toString(const jsDateTime& record)
{
    if (!record.valid)
        return "Invalid Date";
    const TimeFields time(record.getLocal());
    const int west = static_cast<int>(record.offset / MS_MINUTE);
    return String().print("%.3s %.3s %02d %d %02d:%02d:%02d GMT%s%02d%02d", time.weekday,
                          time.month, time.date.day, time.date.year, time.hours, time.minutes,
                          time.seconds, west >= 0 ? "-" : "+", std::abs(west) / 60,
                          std::abs(west) % 60);
}

String toUTCString(const jsDateTime& record)
{
    if (!record.valid)
        return "NaN";
    const TimeFields time(record.time);
    return String().print("%s, %02d %.3s %d %02d:%02d:%02d GMT", time.weekday, time.date.day,
                          time.month, time.date.year, time.hours, time.minutes, time.seconds);
}

String localeString(const jsDateTime& record, LocaleForm form)
{
    if (!record.valid)
        return "NaN";
    const TimeFields time(record.getLocal());
    const String day = twoDigits(time.date.day), month = translatedName(time.month);
    const String year = String().print("%d", time.date.year),
                 weekday = translatedName(time.weekday);
    const String hours = twoDigits(time.hours), minutes = twoDigits(time.minutes);
    const String seconds = twoDigits(time.seconds);

    String text;
    const auto fill = [&text](std::initializer_list<String> parts) {
        int number = 0;
        for (const String& part : parts)
            text.replaceAll(String().print("%%%d", ++number), part, 0);
    };
    switch (form) {
    case LocaleForm::DATETIME:
        text = translated("Date=%7, %2 %1 %3 %4:%5:%6");
        fill({day, month, year, hours, minutes, seconds, weekday});
        break;
    case LocaleForm::DATE:
        text = translated("ShortDate=%4, %2 %1 %3");
        fill({day, month, year, weekday});
        break;
    case LocaleForm::TIME:
        text = translated("Time=%1:%2:%3");
        fill({hours, minutes, seconds});
        break;
    }
    return text;
}

DstRule readRule(const String& text)
{
    TextReader in(text);
    DstRule rule;
    in.skip();
    std::string word = in.word();
    rule.weekday = word.empty() ? -1 : findName(word, WEEKDAYS);
    if (rule.weekday >= 0) {
        in.skip();
        word = in.word();
    }
    rule.month = word.empty() ? -1 : findName(word, MONTHS);
    in.skip();
    const double day = in.number();
    in.skip();
    const double hours = in.number();
    double minutes = 0;
    in.numberAfter(':', minutes);
    if (rule.month < 0 || day < 1 || day > 31 || hours < 0 || hours > 23 || minutes < 0 ||
        minutes > 59)
        return DstRule();
    rule.day = static_cast<int>(rule.weekday >= 0 && day > 5 ? 5 : day);
    rule.minutes = static_cast<int>(hours * 60 + minutes);
    rule.valid = true;
    return rule;
}

String writeRule(const DstRule& rule)
{
    if (!rule.valid)
        return "Invalid";
    const String date = String().print("%s %d %02d:%02d", MONTHS[rule.month], rule.day,
                                       rule.minutes / 60, rule.minutes % 60);
    return rule.weekday < 0 ? date : String(WEEKDAYS[rule.weekday]) + " " + date;
}

} // namespace QxScript
