#include "Text/QxLocalizer.h"

#include "Base/QxInitTerm.h"
#include "Base/QxLocalContext.h"
#include "Base/QxOSSpecific.h"
#include "Live/QxScriptEngine.h"
#include "Values/QxArray.h"

#include <utility>

namespace QxCore
{

namespace
{

constexpr int NOANSWER = 0x7FFFFFFF;
constexpr int ENGINEOBJECT = -2; // the script object "$"

const Localizer* defaultLocalizer = nullptr;

struct Escape {
    char mark, code;
    unsigned short unit;
};

constexpr Escape convertInfo[] = {
    {'\\', 'n', 0x000A}, {'\\', 'r', 0x000D}, {'\\', 't', 0x0009}, {'\\', 'b', 0x0008},
    {'^', '!', 0x00AC},  {'^', '#', 0x2318},  {'^', 'A', 0x0027},  {'^', 'B', 0x2022},
    {'^', 'C', 0x00A9},  {'^', 'D', 0x00B0},  {'^', 'E', 0x00EA},  {'^', 'F', 0x002F},
    {'^', 'I', 0x2206},  {'^', 'Q', 0x0022},  {'^', 'R', 0x00AE},  {'^', 'S', 0x2211},
    {'^', 'T', 0x2122},  {'^', 'V', 0x005C},  {'^', 'b', 0x007C},  {'^', 'e', 0x00E9},
    {'^', 'l', 0x005C},  {'^', 'n', 0x000A},  {'^', 'r', 0x000D},  {'^', 't', 0x0009},
    {'^', '^', 0x005E},  {'^', '[', 0x201C},  {'^', ']', 0x201D},  {'^', '{', 0x2018},
    {'^', '}', 0x2019},
};

void convertEscapes(String& text)
{
    if (text.findAny("^\\", 0) < 0)
        return;
    String result;
    for (int i = 0; i < text.length(); ++i) {
        const unsigned short unit = text[i];
        if ((unit != '^' && unit != '\\') || i + 1 == text.length()) {
            result += unit;
            continue;
        }
        const unsigned short code = text[++i];
        const Escape* found = nullptr;
        for (const Escape& escape : convertInfo)
            if (escape.mark == unit && escape.code == code)
                found = &escape;
        if (!found)
            result += unit;
        result += found ? found->unit : code;
    }
    text = result;
}

// The thread's localizer, then the pushed ones from the newest on, until one answers.
template<typename Ask> bool askAll(Ask ask)
{
    LocalContext* const context = LocalContext::get();
    if (ask(*context->localizer))
        return true;
    for (int i = context->localizers.size() - 1; i >= 0; --i)
        if (ask(*reinterpret_cast<const Localizer*>(context->localizers[i])))
            return true;
    return false;
}

bool isKey(const String& text) { return text.ncmp("$$$", 3) == 0; }

// An engine that can't answer records an error, whose text is localised, too: it isn't asked again.
String engineText(ScriptEngine* engine, const char* property)
{
    static thread_local bool isAsked = false;
    if (isAsked)
        return String();
    struct Question {
        Question() { isAsked = true; }
        ~Question() { isAsked = false; }
    } const question;
    Variant object, result;
    object.setObject(ENGINEOBJECT, "$", nullptr);
    engine->get(object, Variant(property), result, 0);
    return result.tag() == TYPE_STRING ? result.toString() : String();
}

} // namespace

bool Localizer::localizeText(String&) const { return false; }
bool Localizer::localizedCaseConvert(String&, bool) const { return false; }
int Localizer::localizedCompare(const String&, const String&) const { return NOANSWER; }
bool Localizer::getErrorMsg(int, String&) const { return false; }
bool Localizer::getZString(String&, const String&, const String&) const { return false; }
bool Localizer::getLocale(String&) const { return false; }

const Localizer* Localizer::get()
{
    return gQxStartupDLL ? defaultLocalizer : Context::get()->localizer;
}

const Localizer* Localizer::getDefault() { return defaultLocalizer; }

const Localizer* Localizer::set(const Localizer* localizer)
{
    return Context::get()->localizer = localizer ? localizer : defaultLocalizer;
}

void Localizer::push(const Localizer& localizer)
{
    LocalContext::get()->localizers.append(reinterpret_cast<intptr_t>(&localizer));
}

const Localizer* Localizer::pop()
{
    SimpleArray& stack = LocalContext::get()->localizers;
    return reinterpret_cast<const Localizer*>(stack.removeAt(stack.size() - 1));
}

bool Localizer::remove(const Localizer& localizer)
{
    SimpleArray& stack = LocalContext::get()->localizers;
    const int index = stack.indexOf(reinterpret_cast<intptr_t>(&localizer));
    if (index < 0)
        return false;
    stack.removeAt(index);
    return true;
}

String Localizer::localize(const String& text, const Array* args)
{
    String r = text;
    if (isKey(r))
        getZString(r);
    else
        askAll([&](const Localizer& localizer) { return localizer.localizeText(r); });

    String result;
    for (int i = 0; i < r.length(); ++i) {
        const unsigned short unit = r[i], next = r[i + 1];
        if (unit != '%' || i + 1 == r.length() || (next != '%' && (next < '0' || next > '9'))) {
            result += unit;
            continue;
        }
        if (next == '%') {
            result += next;
            ++i;
            continue;
        }
        unsigned long argument = 0;
        for (; r[i + 1] >= '0' && r[i + 1] <= '9'; ++i)
            if (argument < 0xFFFFFFFF)
                argument = argument * 10 + (r[i + 1] - '0');
        if (args && argument >= 1 && argument <= args->length())
            result += (*args)[static_cast<unsigned>(argument - 1)].toString();
    }
    return result;
}

String Localizer::caseConvert(const String& text, bool toLower)
{
    String r = text;
    const bool answered = askAll(
        [&](const Localizer& localizer) { return localizer.localizedCaseConvert(r, toLower); });
    if (!answered)
        toLower ? r.toLower() : r.toUpper();
    return r;
}

int Localizer::compare(const String& a, const String& b)
{
    int order = NOANSWER;
    askAll([&](const Localizer& localizer) {
        order = localizer.localizedCompare(a, b);
        return order != NOANSWER;
    });
    return order == NOANSWER ? a.cmp(b) : order;
}

bool Localizer::getErrorMessage(int code, String& text)
{
    if (isKey(text))
        getZString(text);
    const bool answered =
        askAll([&](const Localizer& localizer) { return localizer.getErrorMsg(code, text); });
    if (isKey(text))
        getZString(text);
    return answered;
}

String Localizer::getLocale()
{
    String locale;
    if (!askAll([&](const Localizer& localizer) { return localizer.getLocale(locale); }))
        locale = OSSpecific::getLocale();
    return locale;
}

void Localizer::getZString(String& text)
{
    if (isKey(text)) {
        text.replaceAll("\n", "\\n", 0); // as the translations have it
        String locale, info;
        if (ScriptEngine* engine = Context::get()->engine) {
            locale = engineText(engine, "locale");
            info = engineText(engine, "zstringInfo");
        }
        if (locale.isEmpty())
            locale = getLocale();
        const bool translated = askAll(
            [&](const Localizer& localizer) { return localizer.getZString(text, locale, info); });
        if (!translated)
            text.split('=');
    }
    convertEscapes(text);
}

} // namespace QxCore

void QxLocalizerSetup(bool start)
{
    using namespace QxCore;
    if (start)
        defaultLocalizer = new Localizer;
    else
        delete std::exchange(defaultLocalizer, nullptr);
}
