// Time and the time zone. Times are milliseconds since 1970, UTC.
#pragma once

namespace QxCore
{

class Time
{
public:
    static unsigned getTicks(); // 50 a second, in steps of a second; wraps, so compare differences
    static long long getHiResTimer(); // not available: 0
    static double getUTCTime();
    static bool isDST();
    static bool isDST(double milliseconds); // false for what is no time
    static double getTimeZoneOffset();      // milliseconds, positive west of Greenwich
    static double getTimeZoneOffset(double milliseconds); // at that time, with daylight saving
};

} // namespace QxCore
