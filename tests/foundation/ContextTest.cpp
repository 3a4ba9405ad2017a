#include "ErrorLog.h"
#include "RunningEngine.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

namespace
{

class ProgressContext : public E3_CONTEXT
{
public:
    ~ProgressContext() override = default;
    void DeleteThis() override {}
    int _PROGRESS(int percent) override { return percents.push_back(percent), 1; }
    int _START() override { return ++starts; }
    int _END() override { return ++ends; }
    int _STAGE(int part, const wchar_t* text) override
    {
        stages.push_back(std::to_wstring(part) + text);
        return 1;
    }

    std::vector<int> percents;
    std::vector<std::wstring> stages;
    int starts = 0, ends = 0;
};

} // namespace

TEST(Context, TellsEachNewPercentOnce)
{
    ProgressContext context;
    context.SetProgress(50, 200, 0);
    context.SetProgress(50, 200, 0);
    context.SetProgress(-5, 10, 0);
    context.SetProgress(1, 0, 0);    // of nothing
    context.SetProgress(90, 100, 1); // a stream gives way to who reports for the whole operation
    EXPECT_THAT(context.percents, testing::ElementsAre(25, -1, 0));
}

TEST(Context, ShowsWhatIsBeingDone)
{
    ProgressContext context;
    context.SetStatusText(-1, L"Reading %s: %d%%", L"caf\u00E9", 5);
    context.SetStatusText(2, L"done");
    EXPECT_THAT(context.stages, testing::ElementsAre(L"-1Reading caf\u00E9: 5%", L"2done"));
}

TEST(Context, StartsAndEndsWithTheOutermostOperation)
{
    ProgressContext context;
    context.Enter();
    context.Enter();
    static uint32_t stops;
    stops = 0;
    context.SetStopProc([](e3_CONTEXT*, e3_WORD parameter) { return ++stops, uint32_t(parameter); },
                        5);
    context.Interrupt(e3_INTERRUPT_ABORT);
    EXPECT_EQ(context.interruptFlags, 7u);
    EXPECT_EQ(stops, 1u);
    context.Leave();
    EXPECT_TRUE(context.CanInterrupt());
    context.Leave();
    EXPECT_EQ(context.starts, 1);
    EXPECT_EQ(context.ends, 1);
    context.Enter();
    EXPECT_EQ(context.interruptFlags, 0u) << "a new operation starts afresh";

    context.Restore(); // in the middle of an operation, whose end is still to come
    context.Leave();
    context.Interrupt(e3_INTERRUPT_STOP);
    context.Enter();
    EXPECT_EQ(context.interruptFlags, 0u);
    EXPECT_TRUE(context.CanInterrupt());
}

TEST(Context, TakesAnErrorCodeFromAModule)
{
    const e3_PTR<e3_CONTEXT> context(new E3_HDCONTEXT);
    int position = 0;
    context->Message(nullptr, L"EHDEVERROR=3");
    context->GetProgress(&position, nullptr);
    EXPECT_EQ(position, 0);
    context->Message(nullptr, L"EHDEVERROR=-12");
    context->GetProgress(&position, nullptr);
    EXPECT_EQ(position, -12);
}

TEST(Messages, ReachThePersonWithoutAHost)
{
    const ErrorLog log;
    const RunningEngine engine;
    const e3_PTR<e3_CONTEXT> context(api->CreateContext(0, 0));
    context->Message(nullptr, L"error: The %s is damaged", L"file");
    context->Message(nullptr, L"EHDEVERROR=-3");
    api->Message(L"%d objects", 7);
    api->MessageEx(nullptr, L"warning:large");
    EXPECT_THAT(log.texts, testing::ElementsAre("The file is damaged", "7 objects", "large"));
}

TEST(Context, KnowsTheLevelOfAMessage)
{
    const struct {
        const wchar_t* text;
        int level;
        const wchar_t* rest;
    } cases[] = {
        {L"warning: x", 2, L" x"}, {L"ERROR:x", 1, L"x"},       {L"normal:x", 0, L"x"},
        {L"info:x", 3, L"x"},      {L"file: x", 0, L"file: x"}, {L"plain", 0, L"plain"},
    };
    for (const auto& c : cases) {
        const wchar_t* text = c.text;
        EXPECT_EQ(E3_CONTEXT::PreProcessMsgText(text), c.level);
        EXPECT_STREQ(text, c.rest);
    }
}
