// Messages, listeners and broadcasters. A broadcaster hands a message to the listeners of its id
// one after the other until one of them answers true. Neither side owns the other: a listener
// removes itself before it dies, and a dying broadcaster sends MSG_DELETING and MSG_DELETED.
//
// A listener that is being notified may add and remove listeners, broadcast, and end the
// broadcaster. Who has been removed isn't notified any more; who was added waits for the next
// message.
#pragma once

#include "Base/QxRoot.h"
#include "Live/QxLiveTypes.h"
#include "Values/QxVariant.h"

namespace QxCore
{

class Broadcaster;
class LiveObject;
class BroadcasterData;

enum MessageID : int {
    MSG_ALL = fourChars("ALL!"), // to register only: all messages whose id has no list of its own
    MSG_DELETING = fourChars("DELE"),
    MSG_DELETED = fourChars("DEL!"),

    // Sent by live objects, as LiveMessage where a listener has something to answer.
    MSG_INVALIDATED = fourChars("loIv"),
    MSG_REVALIDATED = fourChars("loRv"),
    MSG_GETID = fourChars("loGi"),
    MSG_ENUMERATE = fourChars("loEn"),
    MSG_GET = fourChars("loGe"),
    MSG_PUT = fourChars("loPt"),
    MSG_CALL = fourChars("loCa"),
    MSG_INVOKE = fourChars("loIn"),
    MSG_GETLENGTH = fourChars("loLG"),
    MSG_PUTLENGTH = fourChars("loLS"),
    MSG_GETBYINDEX = fourChars("loIg"),
    MSG_PUTBYINDEX = fourChars("loIp"),
};

class Message : public Root
{
public:
    explicit Message(int id) : id(id) {}

    virtual Variant* getData() const;

    const Broadcaster* sender = nullptr; // set while it is being broadcast
    int id;
};

class DataMessage : public Message
{
public:
    explicit DataMessage(int id);
    DataMessage(int id, bool value);
    DataMessage(int id, int value);
    DataMessage(int id, double value);
    DataMessage(int id, const char* value);
    DataMessage(int id, const unsigned short* value);
    DataMessage(int id, const String& value);
    DataMessage(int id, const Variant& value);
    DataMessage(int id, LiveObject* value);    // null gives the null value
    DataMessage(int id, const void*) = delete; // would be taken for a bool

    Variant* getData() const override;

    mutable Variant data; // listeners answer in it, also through getData
};

class Listener
{
public:
    // true: handled, no further listener is asked.
    virtual bool notify(Message& message) = 0;

protected:
    ~Listener() = default;
};

class Broadcaster
{
public:
    Broadcaster() = default;
    Broadcaster(const Broadcaster&) = delete;
    Broadcaster& operator=(const Broadcaster&) = delete;
    ~Broadcaster();

    void addListener(Listener& listener, int id);
    void removeListener(Listener& listener, int id);
    bool isListening(int id) const;
    bool broadcast(int id) const;
    bool broadcast(Message& message) const;

private:
    BroadcasterData* data = nullptr; // made by the first addListener
};

} // namespace QxCore
