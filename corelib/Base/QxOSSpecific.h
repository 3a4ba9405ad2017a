// What the environment says about texts and numbers, and the dialogs that a platform without its
// own user interface doesn't show.
#pragma once

#include "Text/QxString.h"

namespace QxCore
{

class Variant;

// Exactly one is the class of a number.
enum NumClass {
    NUM_FINITE = 0x01,
    NUM_NAN = 0x08,
    NUM_POSINFINITY = 0x10,
    NUM_NEGINFINITY = 0x20,
    NUM_MINUS0 = 0x40,
};

class OSSpecific
{
public:
    static int getSystemLF();
    static String getLocale();         // of LANG, such as "de_DE"; "en_US" without it
    static String getSystemEncoding(); // of LANG, such as "UTF-8"; "ISO-8859-1" without it
    static int getNumClass(const double& number);
    static void cleanupException() {}
};

inline void DebugAlert(const char*, const char*, int) {}

class Dialogs
{
public:
    static void alert(const String&) {}
    static void alert(const String&, const String&) {}
    static void alert(const String&, const String&, bool) {}
    static bool confirm(const String&, bool) { return false; }
    static bool confirm(const String&, const String&, bool) { return false; }
    static void prompt(const String& text, const String& preset, Variant& result);
    static void prompt(const String& text, const String& title, const String& preset,
                       Variant& result);
    static void setAppModalityCallback(void (*)(bool)) {}
};

class DialogModality
{
public:
    DialogModality() {}
    ~DialogModality() {}
};

} // namespace QxCore
