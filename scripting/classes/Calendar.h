// The calendar behind Date: days since 1970, years, months and weekdays, and when daylight-saving
// time is in force. A time is a double, milliseconds since 1970 UTC; months and weekdays count from
// 0 (January, Sunday).
#pragma once

#include "Base/QxRoot.h"

namespace QxScript
{

constexpr double MS_SECOND = 1000, MS_MINUTE = 60000, MS_HOUR = 3600000, MS_DAY = 86400000;

extern const char* const MONTHS[12];
extern const char* const WEEKDAYS[7];

struct CalendarDate {
    int year = 1970;
    int month = 0;
    int day = 1;
};

// Years, months and days beyond their range lead into earlier or later ones: month 12 is the next
// January.
double MakeDay(double year, double month, double date); // days since 1970
int _YearFromDay(double day);
CalendarDate crackDate(double time);
int WeekDay(double time);
int HourFromTime(double time);
int MinFromTime(double time);
int SecFromTime(double time);
int msFromTime(double time);

// Truncates a time that a Date can have; NaN for others.
double TimeClip(double time);

// When daylight-saving time begins or ends, in local standard time: on a date, or on the n-th
// weekday of a month (5: the last). Scripts can set both, for all engines.
struct DstRule {
    int day = 0; // of the month, or the number of the weekday
    int month = 0;
    int weekday = -1; // -1: a fixed date
    int minutes = 0;  // after midnight
    bool valid = false;
};
extern DstRule dstBgn, dstEnd;

double getShift(double time); // by which local time is ahead of standard time
double getZoneOffset();       // of standard time: milliseconds, positive west of Greenwich

// What a Date object holds.
struct jsDateTime : QxCore::Root {
    jsDateTime();

    void set(double newTime, bool isLocal); // what a Date can't have makes it invalid
    void setNow();
    void setBad();
    double getLocal() const { return time - offset; }

    double time = 0;
    double offset; // of the local time, with daylight-saving
    bool valid = true;
};

} // namespace QxScript
