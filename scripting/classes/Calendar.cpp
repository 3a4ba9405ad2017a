#include "scripting/classes/Calendar.h"

#include "Base/QxTime.h"
#include "common/Saturate.h"
#include "scripting/WQContext.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace QxScript
{

const char* const MONTHS[12] = {"January",   "February", "March",    "April",
                                "May",       "June",     "July",     "August",
                                "September", "October",  "November", "December"};
const char* const WEEKDAYS[7] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                 "Thursday", "Friday", "Saturday"};

DstRule dstBgn, dstEnd;

namespace
{

constexpr double NOTIME = std::numeric_limits<double>::quiet_NaN();
constexpr double LATEST = 8.64e15; // 100,000,000 days

constexpr int firstDayOfMonth[2][13] = {
    {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365},
    {0, 31, 60, 91, 121, 152, 182, 213, 244, 274, 305, 335, 366},
};

// Rounded down, also below 0.
constexpr int quotient(int a, int b) { return a / b - (a % b < 0); }

bool isLeap(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

// The days from January 1 of year 1 to that of another one.
constexpr int daysBefore(int year)
{
    const int years = year - 1;
    return 365 * years + quotient(years, 4) - quotient(years, 100) + quotient(years, 400);
}

int DayFromYear(int year) { return daysBefore(year) - daysBefore(1970); }

// The part of the time that wraps around after count units.
int part(double time, double unit, int count)
{
    const auto whole = static_cast<int64_t>(std::floor(time / unit));
    const int rest = static_cast<int>(whole % count);
    return rest < 0 ? rest + count : rest;
}

// The day of the year, from 1, on which a rule falls.
int dayOfRule(int year, const DstRule& rule)
{
    const int* const months = firstDayOfMonth[isLeap(year)];
    const int before = months[rule.month];
    if (rule.weekday < 0)
        return before + rule.day;
    const int first = WeekDay(MakeDay(year, rule.month, 1) * MS_DAY);
    int day = (rule.weekday - first + 7) % 7 + 7 * rule.day - 6;
    while (day > months[rule.month + 1] - before)
        day -= 7;
    return before + day;
}

// In the United States, from the first Sunday of April (until 1986 the last) to the last one of
// October.
constexpr DstRule US_BEGIN{1, 3, 0, 120, true}, US_EARLYBEGIN{5, 3, 0, 120, true};
constexpr DstRule US_END{5, 9, 0, 120, true};
constexpr int US_FIRSTYEAR = 1966, US_LASTEARLYYEAR = 1986;

} // namespace

double MakeDay(double year, double month, double date)
{
    constexpr double MOST = 1e6; // years, well beyond all that a Date can have
    year += std::floor(month / 12);
    if (!(std::fabs(year) <= MOST && std::fabs(month) <= 12 * MOST))
        return NOTIME;
    const int inYear = static_cast<int>(month - std::floor(month / 12) * 12);
    const int whole = static_cast<int>(year);
    return DayFromYear(whole) + firstDayOfMonth[isLeap(whole)][inYear] + date - 1;
}

// Each 4 years have a day more than 4 times 365, each 100 one less, and each 400 one more again.
// It is the last one of their last year.
int _YearFromDay(double day)
{
    constexpr int FOUR = daysBefore(5), HUNDRED = daysBefore(101), ALL = daysBefore(401);
    const int days = Saturate<int>(day + daysBefore(1970));
    const int rounds = quotient(days, ALL), rest = days - rounds * ALL;
    const int extra = rest / (FOUR - 1) - rest / HUNDRED + rest / (ALL - 1);
    return rounds * 400 + (rest - extra) / 365 + 1;
}

CalendarDate crackDate(double time)
{
    const double day = std::floor(time / MS_DAY);
    const int year = _YearFromDay(day);
    const int inYear = static_cast<int>(day) - DayFromYear(year);
    const int* const months = firstDayOfMonth[isLeap(year)];
    const int month =
        static_cast<int>(std::upper_bound(months + 1, months + 12, inYear) - months) - 1;
    return {year, month, inYear - months[month] + 1};
}

int WeekDay(double time) { return part(time + 4 * MS_DAY, MS_DAY, 7); }

int HourFromTime(double time) { return part(time, MS_HOUR, 24); }

int MinFromTime(double time) { return part(time, MS_MINUTE, 60); }

int SecFromTime(double time) { return part(time, MS_SECOND, 60); }

int msFromTime(double time) { return part(time, 1, 1000); }

double TimeClip(double time) { return std::fabs(time) <= LATEST ? std::trunc(time) : NOTIME; }

double getZoneOffset() { return QxCore::Time::getTimeZoneOffset(); }

// The system's zones don't all shift by an hour in summer: Ireland has its standard time then.
double getShift(double time)
{
    const double standard = time - getZoneOffset();
    if (standard < 0)
        return 0;
    const bool isUS = WQContext::get().usDST;
    const bool isCustom = !isUS && dstBgn.valid && dstEnd.valid;
    if (!isUS && !isCustom)
        return getZoneOffset() - QxCore::Time::getTimeZoneOffset(time);

    const CalendarDate date = crackDate(standard);
    if (!isCustom && date.year < US_FIRSTYEAR)
        return 0;
    const DstRule& begin = isCustom                       ? dstBgn
                           : date.year > US_LASTEARLYYEAR ? US_BEGIN
                                                          : US_EARLYBEGIN;
    const DstRule& end = isCustom ? dstEnd : US_END;
    const int today = firstDayOfMonth[isLeap(date.year)][date.month] + date.day;
    const int first = dayOfRule(date.year, begin), last = dayOfRule(date.year, end);
    const int minutes = HourFromTime(standard) * 60 + MinFromTime(standard);
    const bool isSummer = today == first  ? minutes >= begin.minutes
                          : today == last ? minutes < end.minutes
                          : first < last  ? today > first && today < last
                                          : today < last || today > first; // over the new year
    return isSummer ? MS_HOUR : 0;
}

jsDateTime::jsDateTime() : offset(getZoneOffset()) {}

void jsDateTime::set(double newTime, bool isLocal)
{
    if (!(std::fabs(newTime) <= LATEST)) {
        setBad();
        return;
    }
    valid = true;
    offset = getZoneOffset();
    time = isLocal ? newTime + offset : newTime;
    const double shift = getShift(time);
    offset -= shift;
    if (isLocal)
        time -= shift;
}

void jsDateTime::setNow()
{
    valid = true;
    time = QxCore::Time::getUTCTime();
    offset = QxCore::Time::getTimeZoneOffset(time);
}

void jsDateTime::setBad()
{
    valid = false;
    time = offset = NOTIME;
}

} // namespace QxScript
