#include "TestAllocator.h"
#include "Text.h"

#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

std::string message(int code, const char* given = "")
{
    String text(given);
    QxGetErrorMsg(code, text);
    return shown(text);
}

std::string fullText(const Error& error)
{
    String text;
    error.getFullText(text);
    return shown(text);
}

class Attachment : public Cloneable
{
public:
    Attachment() { ++alive; }
    Attachment(const Attachment& other) : Cloneable(other) { ++alive; }
    ~Attachment() override { --alive; }
    void clone(Cloneable** out, bool) const override { *out = new Attachment(*this); }

    static inline int alive = 0;
};

} // namespace

TEST(Errors, HaveAMessageForEachCode)
{
    EXPECT_EQ(message(21), "%1 is not an object");
    EXPECT_EQ(message(-21), "%1 is not an object");
    EXPECT_EQ(message(0), "");
    EXPECT_EQ(message(60), "Error #%1");
    EXPECT_EQ(message(60, "given"), "given");
    EXPECT_EQ(message(5, "given"), "Unterminated comment");
    for (int code = 0; code < 60; ++code) {
        String text, className;
        EXPECT_TRUE(Error::getErrorDefinition(code, text, className));
        EXPECT_TRUE(code == 0 || Error::isErrorClass(className)) << code;
    }
    String text, className;
    for (const int code : {60, INT32_MIN, INT32_MAX}) {
        EXPECT_FALSE(Error::getErrorDefinition(code, text, className));
        EXPECT_EQ(shown(text) + shown(className), "Error #%1Error");
    }
    EXPECT_FALSE(Error::isErrorClass("typeerror"));
}

TEST(Errors, AreDefinedByTheHost)
{
    String text, className;
    Error::defineError(7, "mine %1", "MyError");
    EXPECT_EQ(message(-7), "mine %1");
    EXPECT_TRUE(Error::isErrorClass("MyError"));
    EXPECT_TRUE(Error::getErrorDefinition(7, text, className));
    EXPECT_EQ(shown(className), "MyError");
    Error::undefineError(7);
    Error::undefineError(7);
    EXPECT_EQ(message(7), "Language feature '%1' is not supported");
    EXPECT_FALSE(Error::isErrorClass("MyError"));
    Error::defineError(1000, "thousand", nullptr);
    EXPECT_TRUE(Error::getErrorDefinition(-1000, text, className));
    EXPECT_EQ(shown(text) + shown(className), "thousandError");
    Error::undefineError(1000);
    EXPECT_TRUE(Error::isErrorClass("Error"));
}

TEST(Errors, AreRecordedNewestFirst)
{
    Error error;
    EXPECT_EQ(error.code(), 0);
    EXPECT_EQ(error.first(), nullptr);
    error.push(2, "name", nullptr, true);
    error.push(1, "as it is", nullptr, false);
    error.push(47, Variant(5), nullptr);
    error.push(19, nullptr);
    EXPECT_EQ(fullText(error),
              "Bad argument <A>- Data type mismatch<A>- as it is<A>- name is undefined");
    EXPECT_EQ(error.code(), 19);
    EXPECT_EQ(error.first()->next->getErrorData().getInteger(), 5);
    EXPECT_EQ(error.first()->getErrorData().tag(), TYPE_UNDEFINED);

    Error more(1, "newer", false);
    more.push(error);
    EXPECT_EQ(more.count(), 5);
    EXPECT_EQ(more.code(), 19);
    EXPECT_EQ(more.first()->next->getErrorData().getInteger(), 5);
    more.push(more);
    EXPECT_EQ(more.count(), 10);
    more.push(Error());
    EXPECT_EQ(more.count(), 10);
}

TEST(Errors, ShareTheirEntriesUntilOneRecordsMore)
{
    Error first(1, "a", false);
    Error second = first;
    second.setMoreInfo("source", 1, 2, 3, 4); // for all that share it
    second.setFileName("file");
    EXPECT_EQ(first.first()->line, 1);
    EXPECT_EQ(shown(first.first()->source), "source");
    EXPECT_EQ(shown(first.first()->fileName), "file");
    second.push(1, "b", new Attachment, false);
    EXPECT_EQ(fullText(first), "a");
    Error third = second;
    third.push(1, "c", nullptr, false); // copies the attachment
    EXPECT_EQ(Attachment::alive, 2);
    third = first;
    second.erase();
    EXPECT_EQ(Attachment::alive, 0);
    EXPECT_EQ(second.count(), 0);
    second.setMoreInfo("source", 1, 2, 3, 4);
    second.setFileName("file");
}

// The object that an error tells of is asked for its text, and the script engine for the locale.
TEST(Errors, MayBeErasedWhileTheyAreRecorded)
{
    struct Eraser : LiveObject, ScriptEngine {
        explicit Eraser(Error& error) : LiveObject("Eraser", false), error(error) {}
        void toString(String& text) const override { error.erase(), text = "it"; }
        bool get(const Variant&, const Variant&, Variant&, int) override
        {
            ++questions;
            error.erase();
            Error(ERR_SYNTAX, "", true); // has a text of its own
            return false;
        }
        using LiveObject::get;

        Error& error;
        int questions = 0;
    };
    Error error(ERR_SYNTAX, "older", true);
    const auto eraser = InterfacePtr<Eraser>::own(new Eraser(error));
    Context::get()->engine = eraser.get();
    error.push(ERR_NOTOBJECT, Variant(eraser.get(), 0), nullptr);
    Context::get()->engine = nullptr;
    EXPECT_EQ(eraser->questions, 2);
    EXPECT_EQ(fullText(error), "it is not an object");
    EXPECT_EQ(Error().count(), 0);
}

class ErrorsWithoutMemory : public AllocatorTest
{
};

TEST_F(ErrorsWithoutMemory, SayJustThat)
{
    Error error(1, "before", false);
    auto* const attachment = new Attachment;
    const String text("text");
    allocator().refusals = 1;
    error.push(1, text, attachment, false);
    error.push(2, text, nullptr, true);
    error.setMoreInfo("", 1, 1, 1, 1);
    error.setFileName(text);
    allocator().refusals = 0;
    EXPECT_EQ(Attachment::alive, 0);
    EXPECT_EQ(error.count(), 1);
    EXPECT_EQ(error.code(), -28);
    EXPECT_EQ(error.first()->line, -1);
    EXPECT_TRUE(error.first()->fileName.isEmpty());
    EXPECT_EQ(fullText(error), "Out of memory");
    error.push(1, "ignored", nullptr, false);
    EXPECT_EQ(error.count(), 1);
    error.erase();
    error.push(1, "after", nullptr, false);
    EXPECT_EQ(fullText(error), "after");
}
