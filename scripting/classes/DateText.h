// Dates as people write and read them.
#pragma once

#include "scripting/classes/Calendar.h"
#include "Text/QxString.h"

namespace QxScript
{

// Reads months by name or number, times with am and pm, and zones; without a zone the time is
// local. A text that makes no sense leaves an invalid date.
void _parseDate(const QxCore::String& text, jsDateTime& record);

QxCore::String _toString(const jsDateTime& record);   // "Tue Mar 01 2005 14:05:09 GMT-0500"
QxCore::String toUTCString(const jsDateTime& record); // "Tuesday, 01 Mar 2005 19:05:09 GMT"

// In the language of the locale. The template says which parts stand where.
enum class LocaleForm { DATETIME, DATE, TIME };
QxCore::String localeString(const jsDateTime& record, LocaleForm form);

// When daylight-saving time begins or ends: "Sunday April 1 02:00" (the first one), "October 25
// 03:00", or "Invalid".
DstRule readRule(const QxCore::String& text);
QxCore::String writeRule(const DstRule& rule);

} // namespace QxScript
