#include "Scripts.h"

#include <cstdlib>
#include <ctime>

namespace
{

// Five hours west of Greenwich.
class Dates : public Scripts
{
protected:
    Dates()
    {
        setenv("TZ", "EST5EDT", 1);
        tzset();
    }
    ~Dates() override
    {
        run("Date.__usdst__ = false; Date.dstStart = Date.dstEnd = ''");
        unsetenv("TZ");
        tzset();
    }
};

} // namespace

TEST_F(Dates, CountMillisecondsSince1970)
{
    expect({
        {"Date.UTC(2005, 2, 1, 19, 5, 9)", "1109703909000"},
        {"Date.UTC(2005)", "2005"},
        {"Date.UTC(2005, 12) == Date.UTC(2006, 0)", "true"},
        {"Date.UTC(2005, -1) == Date.UTC(2004, 11)", "true"},
        {"Date.UTC(99, 0, 1) == Date.UTC(1999, 0)", "true"},
        {"new Date(100, 0, 1).getFullYear()", "100"},
        {"new Date(2005, 5).toString()", "Wed Jun 01 2005 00:00:00 GMT-0400"},
        {"new Date(2005, 5).getTimezoneOffset()", "240"},
        {"new Date(-1).getUTCFullYear()", "1969"},
        {"new Date(-1).getUTCMilliseconds()", "999"},
        {"new Date(-1).getUTCDay()", "3"},
        {"new Date(2000, 1, 29).getDate()", "29"},
        {"new Date(2100, 1, 29).getMonth()", "2"},
        {"new Date(1850, 0).getYear()", "-50"},
        {"new Date(1e300).getFullYear()", "NaN"},
        {"new Date(8.64e15).getUTCFullYear()", "275760"},
        {"new Date(8.64e15 + 1).getTime()", "NaN"},
        {"new Date('x' * 1, 2).getTime()", "NaN"},
        {"Date.UTC(2005, 1.91977364200075e+229)", "NaN"},
        {"new Date(2005, 0).setMonth(1 / 0)", "NaN"},
        {"var d = new Date; d.getTime() > Date.UTC(2020, 0) && Date() == new Date().toString()",
         "true"},
    });
}

TEST_F(Dates, ChangeByTheirParts)
{
    expect({
        {"var d = new Date(2005, 0, 31); d.setMonth(13); d.toString()",
         "Fri Mar 03 2006 00:00:00 GMT-0500"},
        {"d = new Date(2005, 2, 10); d.setDate(0); d.getDate()", "28"},
        {"d = new Date(2005, 2, 10, 1, 2, 3, 4); d.setHours(5, 6, 7, 8); d - new Date(2005, 2, 10)",
         "18367008"},
        {"d.setUTCMinutes(0); d.getMinutes()", "0"},
        {"d.setUTCFullYear(2006, 0, 1); d.getUTCFullYear()", "2006"},
        {"d.setYear(7); d.getFullYear()", "1907"},
        {"d.setTime(8.64e15 + 1)", "NaN"},
        {"d.setHours(1)", "NaN"},
        {"d.setFullYear(2005); d.getFullYear()", "2005"},
        {"d.setMilliseconds('x')", "NaN"},
    });
}

// Ireland counts its winter as the shifted time, and not every zone shifts by an hour.
TEST_F(Dates, FollowTheZonesOfTheSystem)
{
    const char* const zones[][2] = {{"IST-1GMT0,M10.5.0,M3.5.0/1", "0 -60 12"},
                                    {"LHST-10:30LHDT-11,M10.1.0,M4.1.0", "-660 -630 23"},
                                    {"IST-5:30", "-330 -330 17"}};
    for (const auto& [zone, offsets] : zones) {
        setenv("TZ", zone, 1);
        tzset();
        EXPECT_EQ(run("(new Date(2024, 0, 15) - Date.UTC(2024, 0, 15)) / 60000 + ' ' + "
                      "new Date(2024, 6, 15).getTimezoneOffset() + ' ' + "
                      "new Date(Date.UTC(2024, 0, 15, 12)).getHours()"),
                  offsets)
            << zone;
    }
    setenv("TZ", "EST5EDT,0/0,J365/25", 1); // where it is always summer
    tzset();
    EXPECT_EQ(run("new Date().getTimezoneOffset()"), "240");
}

TEST_F(Dates, AreReadAsPeopleWriteThem)
{
    const Case rows[] = {
        {"3/1/2005", "2005-3-1 0:0"},
        {"25/12/2005", "2005-12-25 0:0"},
        {"3/1", "NaN"},
        {"2005 Mar 1", "NaN"},
        {"2005-03-01", "NaN"},
        {"Mar 1 05", "1905-3-1 0:0"},
        {"1 March 2005 2:30 pm", "2005-3-1 14:30"},
        {"Mar 1 2005 12:00 am", "2005-3-1 0:0"},
        {"Mar 1 2005 12:15PM", "2005-3-1 12:15"},
        {"Mar 1 2005 13:00 pm", "NaN"},
        {"Mar 1 2005 10:00 EST", "2005-3-1 10:0"},
        {"Mar 1 2005 10:00 GMT-0500", "2005-3-1 10:0"},
        {"Mar 1 2005 10:00 GMT+0530", "2005-2-28 23:30"},
        {"Ju 4 2005", "2005-7-4 0:0"},
        {"Jan 4 2005", "2005-1-4 0:0"},
        {"Tue (the (first)) Mar, 1, 2005 T", "2005-3-1 0:0"},
        {"Mar 1 2005 xyz", "NaN"},
        {"Mar 1 2005 (", "2005-3-1 0:0"},
        {"Mar 1 2005 !", "NaN"},
        {"1:00 2:00 Mar 1 2005", "NaN"},
        {"", "1970-1-1 0:0"},
        {"1:", "1970-1-1 1:0"},
        {"99999999999999999999/1/2005", "NaN"},
    };
    for (const Case& row : rows)
        EXPECT_EQ(run(std::string("var d = new Date('") + row.script +
                      "'); d.getTime() != d.getTime() ? 'NaN' : d.getFullYear() + '-' + "
                      "(d.getMonth() + 1) "
                      "+ '-' + d.getDate() + ' ' + d.getHours() + ':' + d.getMinutes()"),
                  row.outcome)
            << row.script;
}

TEST_F(Dates, AreWrittenInManyForms)
{
    expect({
        {"var d = new Date(1109703909000); d.toString()", "Tue Mar 01 2005 14:05:09 GMT-0500"},
        {"Date.parse(d.toString())", "1109703909000"},
        {"d.toUTCString()", "Tuesday, 01 Mar 2005 19:05:09 GMT"},
        {"Date.parse(d.toGMTString())", "1109703909000"},
        {"d.toDateString()", "Tue Mar 01 2005"},
        {"d.toTimeString()", "14:05:09 GMT-0500"},
        {"d.toLocaleString()", "Tuesday, March 01 2005 14:05:09"},
        {"d.toLocaleDateString()", "Tuesday, March 01 2005"},
        {"d.toLocaleTimeString()", "14:05:09"},
        {"d.toSource()", "(new Date(1109703909000))"},
        {"d.setTime(Number.NaN); d.toString() + d.toTimeString() + d.toUTCString() + d.toSource()",
         "Invalid DateNaN(new Date(\"Number.NaN\"))"},
        {"d.toDateString()", "Invalid Date"},
    });
}

TEST_F(Dates, KnowWhenSummerTimeIs)
{
    const auto hours = [&](const std::string& setup) {
        std::string answer;
        for (const char* date : {"2006, 3, 2, 1, 59", "2006, 3, 2, 3, 0", "2006, 9, 29, 0, 59",
                                 "2006, 9, 29, 3, 0", "1965, 6, 1", "1980, 3, 10"})
            answer += run(setup + "new Date(" + date + ").getTimezoneOffset() / 60");
        return answer;
    };
    EXPECT_EQ(hours("Date.__usdst__ = true; "), "544555");
    EXPECT_EQ(hours("Date.__usdst__ = false; Date.dstStart = 'Sun Apr 5 02:00'; Date.dstEnd = "
                    "'October 25 03:00'; "),
              "555555");
    // A summer over the new year.
    EXPECT_EQ(hours("Date.dstStart = 'October 25 03:00'; Date.dstEnd = 'Sun Apr 5 02:00'; "),
              "444454");
    expect({
        {"Date.dstStart", "October 25 03:00"},
        {"Date.dstEnd", "Sunday April 5 02:00"},
        {"Date.dstStart = 'Sun Apr 1 25:00'; Date.dstStart", "Invalid"},
        {"Date.dstStart = 'Nonsense'; Date.dstStart", "Invalid"},
        // The system's rule, to the minute: clocks go from 2 to 3 and back from 2 to 1.
        {"new Date(Date.UTC(2005, 3, 3, 6, 59)).toTimeString()", "01:59:00 GMT-0500"},
        {"new Date(Date.UTC(2005, 3, 3, 7, 0)).toTimeString()", "03:00:00 GMT-0400"},
        {"new Date(Date.UTC(2005, 9, 30, 5, 59)).toTimeString()", "01:59:00 GMT-0400"},
        {"new Date(Date.UTC(2005, 9, 30, 6, 0)).toTimeString()", "01:00:00 GMT-0500"},
    });
}
