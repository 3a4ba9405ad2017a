#include "scripting/classes/Date.h"

#include "scripting/classes/Calendar.h"
#include "scripting/classes/DateText.h"
#include "scripting/Object.h"
#include "scripting/WQContext.h"

#include <algorithm>
#include <cmath>
#include <limits>

using namespace QxCore;

namespace QxScript
{

namespace
{

// A script can put a Date's members on any object; on one without a record they answer NaN.
template<void (*function)(Arguments&, jsDateTime&)> void onDate(Arguments& a)
{
    if (auto* record = dynamic_cast<jsDateTime*>(a.self->getObjectData()))
        function(a, *record);
    else
        a.result->setNaN();
}

template<Value (*function)(const jsDateTime&)>
Value hurry(RealEngine&, Value self, const Value*, int)
{
    const Object* const object = self.getObject();
    const auto* const record = object ? dynamic_cast<jsDateTime*>(object->data) : nullptr;
    return record ? function(*record) : Value::hole();
}

double timeOfDay(double hours, double minutes, double seconds, double milliseconds)
{
    return hours * MS_HOUR + minutes * MS_MINUTE + seconds * MS_SECOND + milliseconds;
}

// --- Making dates

// One number is a time; more are the parts of a date.
void _numericDate(const Arguments& a, jsDateTime& record, bool utc)
{
    if (a.count() == 1) {
        record.set(std::trunc(a.arg(0).doGetDouble()), false);
        return;
    }
    double parts[] = {0, 0, 1, 0, 0, 0, 0}; // year, month, date, hours to milliseconds
    const unsigned count = std::min<unsigned>(a.count(), std::size(parts));
    for (unsigned i = 0; i < count; ++i)
        parts[i] = std::floor(a.arg(i).doGetDouble());
    const auto& [year, month, date, hours, minutes, seconds, milliseconds] = parts;
    const bool isFinite =
        std::all_of(parts, parts + count, [](double n) { return std::isfinite(n); });
    if (isFinite)
        record.set(MakeDay(count && year <= 99 ? year + 1900 : year, month, date) * MS_DAY +
                       timeOfDay(hours, minutes, seconds, milliseconds),
                   !utc);
    else
        record.setBad();
}

void construct(Arguments& a)
{
    if (a.code != CODE_CTOR) {
        jsDateTime now;
        now.setNow();
        a.result->setString(_toString(now));
        return;
    }
    auto* const record = new jsDateTime;
    a.object()->setData(record);
    if (!a.count()) {
        if (a.self->getObjectID() == ID_PROTOTYPE)
            record->setBad();
        else
            record->setNow();
    } else if (a.arg(0).tag() == TYPE_STRING) {
        _parseDate(a.arg(0).toString(), *record);
    } else {
        _numericDate(a, *record, false);
    }
}

void parse(Arguments& a)
{
    jsDateTime record;
    _parseDate(a.arg(0).toString(), record);
    a.result->setDouble(record.time);
}

void getUTC(Arguments& a)
{
    jsDateTime record;
    _numericDate(a, record, true);
    a.result->setDouble(record.time);
}

// --- Parts of a date

int getYear(double time) { return crackDate(time).year; }
int getShortYear(double time) { return crackDate(time).year - 1900; }
int getMonth(double time) { return crackDate(time).month; }
int getDate(double time) { return crackDate(time).day; }

template<int (*part)(double), bool isLocal> void getPart(Arguments& a, jsDateTime& record)
{
    if (record.valid)
        a.result->setInteger(part(isLocal ? record.getLocal() : record.time));
    else
        a.result->setNaN();
}

template<int (*part)(double)> Value quickPart(const jsDateTime& record)
{
    return record.valid ? Value(part(record.getLocal())) : Value(NAN);
}

void getTime(Arguments& a, jsDateTime& record) { a.result->setDouble(record.time); }

Value quickTime(const jsDateTime& record) { return Value(record.time); }

void getZone(Arguments& a, jsDateTime& record) { a.result->setDouble(record.offset / MS_MINUTE); }

// Writes the last parts, as many as there are arguments. False when one isn't a number.
bool takeParts(const Arguments& a, double* firstPart, int most)
{
    const int count = std::min<int>(a.count(), most);
    for (int i = 0; i < count; ++i) {
        firstPart[i] = std::floor(a.arg(i).doGetDouble());
        if (std::isnan(firstPart[i]))
            return false;
    }
    return true;
}

// A setter takes the last count of year, month and date: setDate one, setMonth two.
template<int count, bool isLocal, bool isShort = false>
void _setDate(Arguments& a, jsDateTime& record)
{
    const double time = !record.valid ? 0 : isLocal ? record.getLocal() : record.time;
    const CalendarDate date = crackDate(time);
    double parts[3] = {double(date.year), double(date.month), double(date.day)};
    if (takeParts(a, parts + 3 - count, count)) {
        if (isShort && parts[0] <= 99)
            parts[0] += 1900;
        record.set(MakeDay(parts[0], parts[1], parts[2]) * MS_DAY + time -
                       std::floor(time / MS_DAY) * MS_DAY,
                   isLocal);
    } else {
        record.setBad();
    }
    getTime(a, record);
}

// And the last count of hours, minutes, seconds and milliseconds.
template<int count, bool isLocal> void _setTime(Arguments& a, jsDateTime& record)
{
    if (record.valid) {
        const double time = isLocal ? record.getLocal() : record.time;
        double parts[4] = {double(HourFromTime(time)), double(MinFromTime(time)),
                           double(SecFromTime(time)), double(msFromTime(time))};
        if (takeParts(a, parts + 4 - count, count))
            record.set(std::floor(time / MS_DAY) * MS_DAY +
                           timeOfDay(parts[0], parts[1], parts[2], parts[3]),
                       isLocal);
        else
            record.setBad();
    }
    getTime(a, record);
}

void setTime(Arguments& a, jsDateTime& record)
{
    record.set(TimeClip(a.arg(0).doGetDouble()), false);
    getTime(a, record);
}

// --- Texts

void writeText(Arguments& a, jsDateTime& record) { a.result->setString(_toString(record)); }

void writeDate(Arguments& a, jsDateTime& record)
{
    const String text = _toString(record);
    const int colon = text.find(':');
    a.result->setString(colon < 0 ? text : text.substr(0, colon - 3));
}

void writeTime(Arguments& a, jsDateTime& record)
{
    const String text = _toString(record);
    const int colon = text.find(':');
    a.result->setString(colon < 0 ? String() : text.substr(colon - 2));
}

void writeUTC(Arguments& a, jsDateTime& record) { a.result->setString(toUTCString(record)); }

template<LocaleForm form> void writeLocale(Arguments& a, jsDateTime& record)
{
    a.result->setString(localeString(record, form));
}

void writeSource(Arguments& a, jsDateTime& record)
{
    if (record.valid)
        a.result->setString(String("(new Date(") + Variant(record.time).toString() + "))");
    else
        a.result->setString("(new Date(\"Number.NaN\"))");
}

// --- Daylight-saving time

void usdst(Arguments& a)
{
    bool& isUS = WQContext::get().usDST;
    if (a.code == CODE_PUT)
        isUS = a.arg(0).getBool();
    else
        a.result->setBool(isUS);
}

void dstRule(Arguments& a)
{
    DstRule& rule = a.name->toString() == "dstStart" ? dstBgn : dstEnd;
    if (a.code == CODE_PUT)
        rule = readRule(a.arg(0).toString());
    else
        a.result->setString(writeRule(rule));
}

constexpr char PARTS[] = "Date,y:number,m:number,d:number,hr:number,mi:number,sec:number";
constexpr char ONE[] = "number,n:number";

constexpr PropEntry ROWS[] = {
    {"Date", 0, CONSTRUCTOR | PROP_ARGSTONUMBERS, construct, PARTS},
    {"__usdst__", 0, PROPERTY | PROP_STATIC, usdst, "boolean"},
    {"dstStart", 0, PROPERTY | PROP_STATIC, dstRule, "string"},
    {"dstEnd", 0, PROPERTY | PROP_STATIC, dstRule, "string"},
    {"parse", 1, FUNCTION | PROP_STATIC | PROP_ARGSTOTEXTS, parse, "Date,text:string"},
    {"UTC", 6, NUMBER_FUNCTION, getUTC, PARTS},
    {"getDate", 0, METHOD, onDate<getPart<getDate, true>>, "number"},
    {"getDay", 0, METHOD, onDate<getPart<WeekDay, true>>, "number"},
    {"getYear", 0, METHOD, onDate<getPart<getShortYear, true>>, "number"},
    {"getFullYear", 0, METHOD, onDate<getPart<getYear, true>>, "number"},
    {"getHours", 0, METHOD, onDate<getPart<HourFromTime, true>>, "number"},
    {"getMilliseconds", 0, METHOD, onDate<getPart<msFromTime, true>>, "number"},
    {"getMinutes", 0, METHOD, onDate<getPart<MinFromTime, true>>, "number"},
    {"getMonth", 0, METHOD, onDate<getPart<getMonth, true>>, "number"},
    {"getSeconds", 0, METHOD, onDate<getPart<SecFromTime, true>>, "number"},
    {"getTime", 0, METHOD, onDate<getTime>, "number"},
    {"getTimezoneOffset", 0, METHOD, onDate<getZone>, "number"},
    {"getUTCDate", 0, METHOD, onDate<getPart<getDate, false>>, "number"},
    {"getUTCDay", 0, METHOD, onDate<getPart<WeekDay, false>>, "number"},
    {"getUTCFullYear", 0, METHOD, onDate<getPart<getYear, false>>, "number"},
    {"getUTCHours", 0, METHOD, onDate<getPart<HourFromTime, false>>, "number"},
    {"getUTCMilliseconds", 0, METHOD, onDate<getPart<msFromTime, false>>, "number"},
    {"getUTCMinutes", 0, METHOD, onDate<getPart<MinFromTime, false>>, "number"},
    {"getUTCMonth", 0, METHOD, onDate<getPart<getMonth, false>>, "number"},
    {"getUTCSeconds", 0, METHOD, onDate<getPart<SecFromTime, false>>, "number"},
    {"setDate", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setDate<1, true>>, ONE},
    {"setFullYear", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setDate<3, true>>, ONE},
    {"setHours", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setTime<4, true>>, ONE},
    {"setMilliseconds", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setTime<1, false>>, ONE},
    {"setMinutes", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setTime<3, true>>, ONE},
    {"setSeconds", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setTime<2, true>>, ONE},
    {"setMonth", 2, METHOD | PROP_ARGSTONUMBERS, onDate<_setDate<2, true>>, ONE},
    {"setUTCDate", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setDate<1, false>>, ONE},
    {"setUTCFullYear", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setDate<3, false>>, ONE},
    {"setUTCHours", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setTime<4, false>>, ONE},
    {"setUTCMilliseconds", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setTime<1, false>>, ONE},
    {"setUTCMinutes", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setTime<3, false>>, ONE},
    {"setUTCSeconds", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setTime<2, false>>, ONE},
    {"setUTCMonth", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setDate<2, false>>, ONE},
    {"setTime", 1, METHOD | PROP_ARGSTONUMBERS, onDate<setTime>, ONE},
    {"setYear", 1, METHOD | PROP_ARGSTONUMBERS, onDate<_setDate<3, false, true>>, ONE},
    {"toDateString", 0, METHOD, onDate<writeDate>, "string"},
    {"toTimeString", 0, METHOD, onDate<writeTime>, "string"},
    {"toLocaleString", 0, METHOD, onDate<writeLocale<LocaleForm::DATETIME>>, "string"},
    {"toLocaleDateString", 0, METHOD, onDate<writeLocale<LocaleForm::DATE>>, "string"},
    {"toLocaleTimeString", 0, METHOD, onDate<writeLocale<LocaleForm::TIME>>, "string"},
    {"toGMTString", 0, METHOD, onDate<writeUTC>, "string"},
    {"toUTCString", 0, METHOD, onDate<writeUTC>, "string"},
    {"toString", 0, METHOD, onDate<writeText>, "string"},
    {"valueOf", 0, METHOD, onDate<getTime>, "number"},
    {"toSource", 0, METHOD, onDate<writeSource>, "string"},
    {},
};

constexpr QuickEntry QUICK[] = {
    {"getDate", hurry<quickPart<getDate>>},
    {"getDay", hurry<quickPart<WeekDay>>},
    {"getFullYear", hurry<quickPart<getYear>>},
    {"getHours", hurry<quickPart<HourFromTime>>},
    {"getMinutes", hurry<quickPart<MinFromTime>>},
    {"getMonth", hurry<quickPart<getMonth>>},
    {"getSeconds", hurry<quickPart<SecFromTime>>},
    {"getTime", hurry<quickTime>},
    {"valueOf", hurry<quickTime>},
    {},
};

} // namespace

jsDateClass::jsDateClass()
{
    registerProperties(0, ROWS, "Date");
    registerQuick(QUICK, "Date");
}

} // namespace QxScript
