// The text form of objects and values: Class { name: value, ... }, { ... }, [ value, ... ], quoted
// texts, numbers, true, false and null. The answers are 0 or a code of the error table.
#pragma once

namespace QxCore
{
class Array;
class LiveObject;
class String;
class Variant;
} // namespace QxCore

// Takes one value, and the comma behind it, off the front of text. owner, when given, makes the
// objects (LiveObject::createLocal); mask selects the factories.
int QxLiveObjectParseValue(QxCore::LiveObject* owner, QxCore::String& text, QxCore::Variant& result,
                           int mask);

// Appends all values of a text to an array.
int QxLiveObjectParseValues(const QxCore::String& text, QxCore::Array& values, int mask);
