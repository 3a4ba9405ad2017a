#include "Base/QxOSSpecific.h"

#include "Base/QxInitTerm.h"
#include "Base/QxTime.h"
#include "Values/QxVariant.h"

#include <cmath>
#include <cstdlib>
#include <sys/time.h>
#include <time.h>

namespace QxCore
{

namespace
{

constexpr unsigned TICKSPERSECOND = 50;

// LANG is LANGUAGE.ENCODING@VARIANT.
String langWithoutVariant()
{
    const char* const lang = getenv("LANG");
    String text(lang);
    const int variant = text.find('@');
    if (variant > 0)
        text.erase(variant, -1);
    return text;
}

bool getLocalTime(double milliseconds, tm& local)
{
    const double seconds = std::floor(milliseconds / 1000);
    if (!(std::abs(seconds) < 1e15))
        return false;
    const auto moment = static_cast<time_t>(seconds);
    return localtime_r(&moment, &local);
}

} // namespace

int OSSpecific::getSystemLF() { return String::LF_LF; }

String OSSpecific::getLocale()
{
    String locale = langWithoutVariant();
    const int dot = locale.find('.');
    if (dot > 0)
        locale.erase(dot, -1);
    return locale.isEmpty() ? String("en_US") : locale;
}

String OSSpecific::getSystemEncoding()
{
    if (!getenv("LANG"))
        return "ISO-8859-1";
    const String lang = langWithoutVariant();
    const int dot = lang.find('.');
    return dot > 0 ? lang.substr(dot + 1) : lang;
}

int OSSpecific::getNumClass(const double& number)
{
    if (std::isnan(number))
        return NUM_NAN;
    if (std::isinf(number))
        return std::signbit(number) ? NUM_NEGINFINITY : NUM_POSINFINITY;
    return number == 0 && std::signbit(number) ? NUM_MINUS0 : NUM_FINITE;
}

void Dialogs::prompt(const String&, const String&, Variant& result) { result.setNull(); }

void Dialogs::prompt(const String&, const String&, const String&, Variant& result)
{
    result.setNull();
}

unsigned Time::getTicks() { return static_cast<unsigned>(time(nullptr)) * TICKSPERSECOND; }

long long Time::getHiResTimer() { return 0; }

double Time::getUTCTime()
{
    timeval now;
    gettimeofday(&now, nullptr);
    return now.tv_sec * 1000.0 + now.tv_usec / 1000;
}

bool Time::isDST() { return isDST(time(nullptr) * 1000.0); }

bool Time::isDST(double milliseconds)
{
    tm local{};
    return getLocalTime(milliseconds, local) && local.tm_isdst == 1;
}

double Time::getTimeZoneOffset() { return timezone * 1000.0; }

double Time::getTimeZoneOffset(double milliseconds)
{
    tm local{};
    return getLocalTime(milliseconds, local) ? local.tm_gmtoff * -1000.0 : getTimeZoneOffset();
}

} // namespace QxCore

void QxTimeSetup(bool start)
{
    if (start)
        tzset();
}
