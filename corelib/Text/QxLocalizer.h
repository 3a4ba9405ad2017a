// Translation, and the orders and cases of a language. The library has no translations of its own:
// a host or the script engine derives a localizer and installs it on a thread. The thread's current
// localizer is asked first, then the pushed ones from the newest on; the first answer counts.
//
// A text that begins with "$$$" is a key, "=", and the text to show when nobody translates the key.
#pragma once

#include "Text/QxString.h"

namespace QxCore
{

class Localizer : public Root
{
public:
    // Each answers by changing its text and returning true; these don't.
    virtual bool localizeText(String& text) const;
    virtual bool localizedCaseConvert(String& text, bool toLower) const;
    virtual int localizedCompare(const String& a, const String& b) const; // 0x7FFFFFFF: no answer
    virtual bool getErrorMsg(int code, String& text) const;
    virtual bool getZString(String& text, const String& locale, const String& info) const;
    virtual bool getLocale(String& locale) const;

    static const Localizer* get();
    static const Localizer* getDefault();

    // Installed localizers stay the caller's, who removes them before they die.
    static const Localizer* set(const Localizer* localizer); // null: the default
    static void push(const Localizer& localizer);
    static const Localizer* pop(); // null when there is none
    static bool remove(const Localizer& localizer);

    static String localize(const String& text, const Array* args); // %1 is the first argument
    static String caseConvert(const String& text, bool toLower);
    static int compare(const String& a, const String& b);
    static bool getErrorMessage(int code, String& text);
    static String getLocale();
    static void getZString(String& text); // resolves a key, and all escapes
};

} // namespace QxCore
