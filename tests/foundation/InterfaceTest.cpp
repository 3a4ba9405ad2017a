#include "GCore.h"

#include <algorithm>
#include <functional>
#include <gmock/gmock.h>
#include <vector>

using testing::ElementsAre;

namespace
{

class Source : public e3_REFSOURCE
{
public:
    const char* GetInterfaceName() override { return "test_source"; }
    void DeleteThis() override { delete this; }
};

// Notes the messages it gets, and answers what the test wants.
class Listener : public e3_REFTARGET
{
public:
    explicit Listener(std::vector<uint32_t>& messages) : messages(messages) {}

    const char* GetInterfaceName() override { return "test_listener"; }
    void DeleteThis() override { delete this; }
    int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD) override
    {
        messages.push_back(message);
        return message >= 10 && answer ? answer(source) : 0;
    }

    std::function<int(e3_REFSOURCE* source)> answer;

private:
    std::vector<uint32_t>& messages;
};

class Notification : public testing::Test
{
protected:
    std::vector<uint32_t> toFirst, toSecond;
    e3_PTR<Listener> first{new Listener(toFirst)}, second{new Listener(toSecond)};
    e3_PTR<Source> source{new Source}; // ends before its listeners
};

} // namespace

TEST_F(Notification, ReachesWhoIsRegistered)
{
    EXPECT_FALSE(source->Notify(10, 0)) << "nobody listens";
    EXPECT_TRUE(source->AddRefTarget(first.get()));
    EXPECT_FALSE(source->AddRefTarget(first.get())) << "once is enough";
    EXPECT_FALSE(source->AddRefTarget(nullptr));
    EXPECT_TRUE(source->Notify(10, 0));
    EXPECT_TRUE(source->RemoveRefTarget(first.get()));
    EXPECT_FALSE(source->RemoveRefTarget(first.get()));
    EXPECT_FALSE(source->Notify(11, 0));
    EXPECT_THAT(toFirst, ElementsAre(e3_MSG_REGISTERED, 10, e3_MSG_REMOVED));
}

TEST_F(Notification, EndsForWhoAsksForThat)
{
    source->AddRefTarget(first.get());
    source->AddRefTarget(second.get());
    first->answer = [](e3_REFSOURCE*) { return e3_NOTIFY_REMOVEME | 1; };
    source->Notify(10, 0);
    source->Notify(11, 0);
    EXPECT_THAT(toFirst, ElementsAre(e3_MSG_REGISTERED, 10, e3_MSG_REMOVED));
    EXPECT_THAT(toSecond, ElementsAre(e3_MSG_REGISTERED, 10, 11));
    source.reset();
    EXPECT_THAT(toFirst, testing::SizeIs(3));
    EXPECT_THAT(toSecond, ElementsAre(e3_MSG_REGISTERED, 10, 11, e3_MSG_DESTROYED));
}

TEST_F(Notification, GoesToTheListenersOfItsStart)
{
    source->AddRefTarget(first.get());
    first->answer = [&](e3_REFSOURCE* from) { return from->AddRefTarget(second.get()), 0; };
    source->Notify(10, 0);
    EXPECT_THAT(toSecond, ElementsAre(e3_MSG_REGISTERED));
}

TEST_F(Notification, SurvivesTheEndOfAListenerAndOfTheSource)
{
    source->AddRefTarget(first.get());
    source->AddRefTarget(second.get());
    first->answer = [&](e3_REFSOURCE* from) {
        from->RemoveRefTarget(second.get());
        second.reset();
        source.reset();
        return 0;
    };
    source->Notify(10, 0);
    EXPECT_THAT(toFirst, ElementsAre(e3_MSG_REGISTERED, 10, e3_MSG_DESTROYED));
    EXPECT_THAT(toSecond, ElementsAre(e3_MSG_REGISTERED, e3_MSG_REMOVED, 10));
}

// Who hears of the end of an object may still take and drop a reference on it.
TEST_F(Notification, ReachesManyInTheirOrder)
{
    std::vector<int> heard, expected;
    std::vector<e3_PTR<Listener>> all;
    for (int i = 0; i < 500; ++i) {
        all.emplace_back(new Listener(toFirst));
        all.back()->answer = [&heard, i](e3_REFSOURCE*) { return heard.push_back(i), 0; };
        EXPECT_TRUE(source->AddRefTarget(all.back().get()));
        EXPECT_FALSE(source->AddRefTarget(all.back().get()));
    }
    for (int i = 0; i < 500; ++i) {
        if (i % 7 == 0)
            expected.push_back(i);
        else
            source->RemoveRefTarget(all[i].get());
    }
    source->RemoveRefTarget(all[0].get());
    source->AddRefTarget(all[0].get());
    std::rotate(expected.begin(), expected.begin() + 1, expected.end());
    source->Notify(10, 0);
    EXPECT_EQ(heard, expected);
    for (const int i : expected)
        EXPECT_TRUE(source->RemoveRefTarget(all[i].get()));
    EXPECT_FALSE(source->Notify(10, 0));
}

TEST_F(Notification, DestroysASourceOnce)
{
    class LastWords : public Listener
    {
    public:
        using Listener::Listener;
        int OnNotify(e3_REFSOURCE* from, uint32_t message, e3_WORD parameter) override
        {
            from->AddRef();
            from->Release();
            return Listener::OnNotify(from, message, parameter);
        }
    };
    const e3_PTR<LastWords> listener(new LastWords(toFirst));
    source->AddRefTarget(listener.get());
    EXPECT_EQ(source->AddRef(), 2);
    EXPECT_EQ(source->Release(), 1);
    source.reset();
    EXPECT_THAT(toFirst, ElementsAre(e3_MSG_REGISTERED, e3_MSG_DESTROYED));
}
