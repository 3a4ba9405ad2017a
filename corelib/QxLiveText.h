// The text form of objects: Class { name: value, ... }, { ... }, [ ... ], texts, numbers, true, false
// and null.
#pragma once

namespace QxCore
{
class LiveObject;
class String;
class Variant;
} // namespace QxCore

// Takes one value, and the comma behind it, off the front of text. owner, when given, makes the
// objects (LiveObject::createLocal). 0 or a code of the error table.
int QxLiveObjectParseValue(QxCore::LiveObject* owner, QxCore::String& text, QxCore::Variant& result,
                           int mask);
