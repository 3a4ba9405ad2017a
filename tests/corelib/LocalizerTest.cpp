/*
 * Tests how texts are translated: placeholders and escapes are filled in, and a thread's
 * localizers are asked in turn until one answers. A Translator gives one fixed answer to
 * everything, or declines everything if that answer is empty, so the result shows who was asked
 * successfully. Engine supplies the locale that is passed along with a key. The localizers and the
 * engine are locals of the test, so they have to be taken out again before it ends.
 */
#include "Text.h"

#include <gtest/gtest.h>
#include <string>
#include <thread>

using namespace QxCore;

namespace
{

// Answers what it is told to, and remembers what it was asked.
class Translator : public Localizer
{
public:
    explicit Translator(const char* answer) : answer(answer) {}

    bool localizeText(String& text) const override { return give(text); }
    bool localizedCaseConvert(String& text, bool) const override { return give(text); }
    // With no bool to decline with, an empty answer is expressed as 0x7FFFFFFF, and the comparison
    // goes on to the next localizer.
    int localizedCompare(const String&, const String&) const override
    {
        return *answer ? 7 : 0x7FFFFFFF;
    }
    bool getErrorMsg(int, String& text) const override { return give(text); }
    bool getZString(String& text, const String& locale, const String& info) const override
    {
        // Noted before answering, so that a translator which declines still shows what it was
        // asked.
        asked = shown(text) + "|" + shown(locale) + "|" + shown(info);
        return give(text);
    }
    bool getLocale(String& locale) const override { return give(locale); }

    mutable std::string asked;

private:
    // An empty answer leaves the text alone and returns false, which passes the request on.
    bool give(String& text) const
    {
        if (*answer)
            text = answer;
        return *answer;
    }

    // Only the pointer is kept, so the string has to live as long as the translator; the tests
    // pass literals.
    const char* answer;
};

class Engine : public ScriptEngine
{
public:
    bool get(const Variant& object, const Variant& property, Variant& result, int) override
    {
        // Checked at each lookup: the locale is asked of the object with id -2, which prints as
        // "$".
        EXPECT_EQ(object.getObjectID(), -2);
        EXPECT_EQ(shown(object.doToString(10)), "$");
        if (property.toString().cmp("locale") == 0)
            result = Variant("xx_XX");
        return true;
    }
};

std::string resolved(const char* key)
{
    String text(key);
    Localizer::getZString(text);
    return shown(text);
}

} // namespace

TEST(Localizers, FillInArguments)
{
    const Array args = list({"one", 2});
    // A placeholder without an argument vanishes, so "%1%2" without a list gives "", and a number
    // too large for an int does the same instead of wrapping round. "%01" counts as 1, while "%x"
    // and a lone "%" stay. Carets are resolved only in texts that begin with a key.
    struct {
        const char* text;
        const Array* args;
        const char* result;
    } const rows[] = {
        {"%1 and %2 and %3", &args, "one and 2 and "},
        {"%1%2", nullptr, ""},
        {"100%% %x %01 %0 %", &args, "100% %x one  %"},
        {"%99999999999999999999", &args, ""},
        {"$$$/key=%1^C", &args, "one<A9>"},
        {"plain^C", nullptr, "plain^C"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(shown(Localizer::localize(row.text, row.args)), row.result) << row.text;
    String text("%2");
    text.localize(&args);
    EXPECT_EQ(shown(text), "2");
}

TEST(Localizers, ResolveKeysAndEscapes)
{
    // The text begins after the first '=', so later ones belong to it. Unknown escapes such as ^x
    // and \q stay as they are, and so does a caret at the end.
    for (const auto& [key, text] : std::initializer_list<std::pair<const char*, const char*>>{
             {"$$$/a/b=default=x", "default=x"},
             {"$$$/a/b", ""},
             {"$$$/a=line\nnext", "line<A>next"},
             {"^C^^^x\\q\\n^", "<A9>^^x\\q<A>^"},
             {"plain", "plain"}})
        EXPECT_EQ(resolved(key), text) << key;
}

TEST(Localizers, AreAskedFromTheCurrentToTheOldest)
{
    const Translator silent(""), older("older"), newer("newer");
    // Set makes silent the current localizer, which is asked before the pushed ones; those follow
    // from newest to oldest. Since silent declines, the answers below come from newer.
    EXPECT_EQ(Localizer::set(&silent), &silent);
    Localizer::push(older);
    Localizer::push(newer);
    EXPECT_EQ(shown(Localizer::localize("text", nullptr)), "newer");
    std::thread([] {
        EXPECT_EQ(shown(Localizer::localize("text", nullptr)), "text"); // each thread has its own
    }).join();
    EXPECT_EQ(shown(Localizer::getLocale()), "newer");
    EXPECT_EQ(shown(Localizer::caseConvert("text", true)), "newer");
    EXPECT_EQ(Localizer::compare("a", "b"), 7);
    String message;
    QxGetErrorMsg(5, message);
    EXPECT_EQ(shown(message), "newer");

    Engine engine;
    Context::get()->engine = &engine;
    EXPECT_EQ(resolved("$$$/a=line\nnext"), "newer");
    // The line feed was turned back into the two characters \n before the key was passed on.
    EXPECT_EQ(silent.asked, "$$$/a=line\\nnext|xx_XX|");
    // The context outlives the local engine and must not keep pointing at it.
    Context::get()->engine = nullptr;

    EXPECT_TRUE(Localizer::remove(newer));
    EXPECT_FALSE(Localizer::remove(newer));
    EXPECT_EQ(shown(Localizer::localize("text", nullptr)), "older");
    EXPECT_EQ(Localizer::pop(), &older);
    // Only pushed localizers can be popped; silent was set, so the stack is empty now.
    EXPECT_EQ(Localizer::pop(), nullptr);
    EXPECT_EQ(Localizer::set(nullptr), Localizer::getDefault());

    // Without an answer the library's own rules hold.
    EXPECT_EQ(shown(Localizer::localize("text", nullptr)), "text");
    EXPECT_EQ(shown(Localizer::caseConvert("Text", false)), "TEXT");
    EXPECT_EQ(Localizer::compare("a", "b"), -1);
}
