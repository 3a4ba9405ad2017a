/*
 * Tests how a Broadcaster delivers messages to its listeners, above all when they add or remove
 * listeners, or destroy the broadcaster, in the middle of a delivery. Three Recorders write into
 * one shared log, so a single string shows who was reached, in which order and with which message.
 * A recorder can be given a reaction that runs while the delivery is still going on. The last test
 * covers the data a message carries.
 */
#include "corelib/QxCore.h"

#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <stdexcept>
#include <string>

using namespace QxCore;

namespace
{

// Writes its name and the message's id into a log that all share, then does what it is told.
struct Recorder : Listener {
    Recorder(std::string& log, char name) : log(log), name(name) {}

    bool notify(Message& message) override
    {
        log += name;
        // An id is four characters with the first in the highest byte, so listener a logs
        // MSG_INVALIDATED as "aloIv ".
        for (int shift = 24; shift >= 0; shift -= 8)
            log += static_cast<char>(message.id >> shift);
        log += ' ';
        // Kept because the message itself has no sender any more once the broadcast is over.
        sender = message.sender;
        // Without a reaction the message counts as not handled; calling an empty std::function
        // would throw.
        return react && react(message);
    }

    std::string& log;
    char name;
    const Broadcaster* sender = nullptr;
    std::function<bool(Message&)> react;
};

class Messages : public testing::Test
{
protected:
    void listen(std::initializer_list<Recorder*> listeners, int id = MSG_INVALIDATED)
    {
        for (Recorder* listener : listeners)
            source->addListener(*listener, id);
    }

    // Has to be declared before the recorders, which keep a reference to it.
    std::string log;
    Recorder a{log, 'a'}, b{log, 'b'}, c{log, 'c'};
    // Declared last and so destroyed first, while the listeners it may still notify exist. As a
    // pointer it can also be ended in the middle of a test.
    std::unique_ptr<Broadcaster> source = std::make_unique<Broadcaster>();
};

TEST_F(Messages, GoToEveryListenerUntilOneHandlesThem)
{
    EXPECT_FALSE(source->broadcast(MSG_INVALIDATED));
    EXPECT_FALSE(source->isListening(MSG_INVALIDATED));
    // b is added twice but is notified only once.
    listen({&a, &b, &b, &c});
    EXPECT_TRUE(source->isListening(MSG_INVALIDATED));
    EXPECT_FALSE(source->isListening(MSG_GET));
    EXPECT_FALSE(source->broadcast(MSG_INVALIDATED));
    EXPECT_EQ(log, "aloIv bloIv cloIv ");
    EXPECT_EQ(a.sender, source.get());

    log.clear();
    b.react = [](Message&) { return true; };
    Message message(MSG_INVALIDATED);
    // A listener that returns true ends the delivery, so c isn't reached.
    EXPECT_TRUE(source->broadcast(message));
    EXPECT_EQ(log, "aloIv bloIv ");
    EXPECT_EQ(message.sender, nullptr);

    log.clear();
    // An exception ends the delivery too, but it doesn't get out of broadcast() and the message
    // counts as not handled.
    b.react = [](Message&) -> bool { throw std::runtime_error("listener"); };
    EXPECT_FALSE(source->broadcast(message));
    EXPECT_EQ(log, "aloIv bloIv ");
    EXPECT_EQ(message.sender, nullptr);
}

TEST_F(Messages, OfIdsWithAListDontReachTheListenersOfAll)
{
    listen({&a});
    listen({&b}, MSG_ALL);
    EXPECT_TRUE(source->isListening(MSG_GET));
    source->broadcast(MSG_INVALIDATED);
    source->broadcast(MSG_GET);
    // An id with a list of its own is delivered to that list alone, so b, which listens to all,
    // gets only MSG_GET.
    EXPECT_EQ(log, "aloIv bloGe ");

    log.clear();
    source->removeListener(a, MSG_INVALIDATED); // the list stays
    source->broadcast(MSG_INVALIDATED);
    // Even an empty list keeps the message from b.
    EXPECT_EQ(log, "");

    listen({&a});
    listen({&a}, MSG_ALL); // now it is only in the list of all
    source->broadcast(MSG_INVALIDATED);
    // Joining the list of all took a out of the id's own list, and that list went with it, so both
    // are reached through the list of all.
    EXPECT_EQ(log, "bloIv aloIv ");

    log.clear();
    // The first broadcast is already running through the list of all, so c misses it. The second
    // finds the new list for this id and reaches only c.
    b.react = [this](Message&) { return listen({&c}), false; }; // for the next message
    source->broadcast(MSG_INVALIDATED);
    source->broadcast(MSG_INVALIDATED);
    EXPECT_EQ(log, "bloIv aloIv cloIv ");
}

TEST_F(Messages, ReachEveryListenerOnceWhileListenersComeAndGo)
{
    const auto remove = [this](std::initializer_list<Recorder*> listeners, int id) {
        for (Recorder* listener : listeners)
            source->removeListener(*listener, id);
        // Lets a reaction remove listeners and return "not handled" in one expression.
        return false;
    };
    // Each row changes the lists during delivery. Somebody removed before their turn isn't
    // reached, but nobody else is skipped when the list shrinks: with a and b gone, c still gets
    // its message. Removing with MSG_ALL takes a listener out of the other lists as well. Somebody
    // who leaves and joins again isn't notified a second time.
    struct Case {
        const char* expected;
        std::function<bool(Message&)> ofA, ofB;
    } cases[] = {
        {"aloIv bloIv cloIv ", [&](Message&) { return remove({&a}, MSG_INVALIDATED); }, {}},
        {"aloIv bloIv ", [&](Message&) { return remove({&c}, MSG_INVALIDATED); }, {}},
        {"aloIv bloIv cloIv ",
         {},
         [&](Message&) {
             return remove({&a, &b}, MSG_INVALIDATED);
         }},
        {"aloIv bloIv cloIv ", [&](Message&) { return remove({&a}, MSG_ALL); }, {}},
        {"aloIv ",
         [&](Message&) {
             return remove({&a, &b, &c}, MSG_ALL);
         },
         {}},
        {"aloIv bloIv cloIv ", [&](Message&) { return listen({&a}, MSG_ALL), false; },
         [&](Message&) { return listen({&b}, MSG_ALL), false; }},
        {"aloIv bloIv cloIv ",
         [&](Message&) { return remove({&a}, MSG_INVALIDATED), listen({&a}), false; },
         [&](Message&) { return remove({&b}, MSG_INVALIDATED), listen({&b}), false; }},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(&row - cases);
        // A fresh broadcaster for each row, so that no list is left over from the one before.
        source = std::make_unique<Broadcaster>();
        a.react = b.react = {};
        log.clear();
        listen({&a, &b, &c});
        a.react = row.ofA;
        b.react = row.ofB;
        source->broadcast(MSG_INVALIDATED);
        EXPECT_EQ(log, row.expected);
        remove({&a, &b, &c}, MSG_ALL);
    }
}

TEST_F(Messages, WaitForTheNextOneWhenSomebodyComesMeanwhile)
{
    listen({&a, &b});
    // c joins during the first delivery but is reached only from the second one on. Adding it
    // again then changes nothing.
    a.react = [this](Message&) { return listen({&c}), false; };
    source->broadcast(MSG_INVALIDATED);
    EXPECT_EQ(log, "aloIv bloIv ");
    source->broadcast(MSG_INVALIDATED);
    EXPECT_EQ(log, "aloIv bloIv aloIv bloIv cloIv ");
}

TEST_F(Messages, MayEndTheirBroadcaster)
{
    listen({&a, &b});
    listen({&c}, MSG_DELETING);
    a.react = [this](Message& message) {
        // Destroys the broadcaster from inside its own broadcast(). The delivery has to stop
        // without touching it again, so b isn't reached, while c hears of the end.
        return message.id == MSG_INVALIDATED && (source.reset(), false);
    };
    Message message(MSG_INVALIDATED);
    EXPECT_FALSE(source->broadcast(message));
    EXPECT_EQ(log, "aloIv cDELE ");
    // The message outlives its broadcaster and must not keep a pointer to it.
    EXPECT_EQ(message.sender, nullptr);
}

TEST_F(Messages, TellOfTheEndOfTheirBroadcaster)
{
    listen({&a}, MSG_DELETING);
    listen({&b, &c}, MSG_ALL);
    source->removeListener(c, MSG_ALL);
    source.reset();
    // The end is announced with two messages. The first has a list of its own and reaches only a;
    // the second has none and so goes to b in the list of all.
    EXPECT_EQ(log, "aDELE bDEL! ");

    log.clear();
    source = std::make_unique<Broadcaster>();
    listen({&a});
    source.reset();
    // Somebody who listens only to another id hears nothing of the end.
    EXPECT_EQ(log, "");
}

TEST_F(Messages, CarryData)
{
    EXPECT_EQ(Message(MSG_GET).getData(), nullptr);
    const unsigned short units[] = {'x', 0};
    // A DataMessage without a value carries an undefined variant, whereas a plain Message above
    // has no data at all.
    const struct {
        DataMessage message;
        Variant expected;
    } cases[] = {
        {DataMessage(1), Variant()},
        {DataMessage(1, true), Variant(true)},
        {DataMessage(1, 7), Variant(7)},
        {DataMessage(1, 0.5), Variant(0.5)},
        {DataMessage(1, "text"), Variant("text")},
        {DataMessage(1, units), Variant("x")},
        {DataMessage(1, String("text")), Variant("text")},
        {DataMessage(1, Variant(3)), Variant(3)},
    };
    for (const auto& row : cases)
        EXPECT_TRUE(*row.message.getData() == row.expected) << &row - cases;

    Variant null;
    null.setNull();
    // A null object pointer arrives as null and not as undefined.
    EXPECT_TRUE(*DataMessage(1, static_cast<LiveObject*>(nullptr)).getData() == null);
}

} // namespace
