#include "Live/QxMessage.h"

#include "common/ChangingList.h"
#include "Live/QxLiveMessage.h"
#include "Live/QxLiveObject.h"

#include <algorithm>
#include <list>
#include <utility>

namespace QxCore
{

Variant* Message::getData() const { return nullptr; }

DataMessage::DataMessage(int id) : Message(id) {}
DataMessage::DataMessage(int id, bool value) : Message(id), data(value) {}
DataMessage::DataMessage(int id, int value) : Message(id), data(value) {}
DataMessage::DataMessage(int id, double value) : Message(id), data(value) {}
DataMessage::DataMessage(int id, const char* value) : Message(id), data(value) {}
DataMessage::DataMessage(int id, const unsigned short* value) : Message(id), data(value) {}
DataMessage::DataMessage(int id, const String& value) : Message(id), data(value) {}
DataMessage::DataMessage(int id, const Variant& value) : Message(id), data(value) {}
DataMessage::DataMessage(int id, LiveObject* value) : Message(id), data(value, 0) {}

Variant* DataMessage::getData() const { return &data; }

LiveMessage::LiveMessage(const LiveObject& object, int id, int propertyID, Error* error)
    : DataMessage(id), object(&object), propertyID(propertyID), error(error)
{
}

LiveMessage::LiveMessage(const LiveObject& object, int id, int propertyID, const Variant& value,
                         Error* error)
    : DataMessage(id, value), object(&object), propertyID(propertyID), error(error)
{
}

LiveMessage::LiveMessage(const LiveObject& object, int id, int propertyID, const Array& args,
                         Error* error)
    : DataMessage(id), object(&object), propertyID(propertyID), args(args), error(error)
{
}

LiveMessage::LiveMessage(const LiveObject& object, int id, SimpleArray& ids)
    : DataMessage(id), object(&object), propertyID(0), ids(&ids), error(nullptr)
{
}

// Counted, because a broadcaster may end while it is broadcasting.
class BroadcasterData : public Refcountable, public Lockable
{
public:
    using Listeners = ChangingList<Listener*>;

    struct Entry {
        explicit Entry(int id) : id(id) {}

        const int id; // of a message
        Listeners listeners;
    };

    // Listeners of all messages hear only those whose id has no list, not even an empty one.
    Listeners* find(int id)
    {
        Listeners* const found = findExactly(id);
        return found ? found : findExactly(MSG_ALL);
    }

    Listeners* findExactly(int id)
    {
        const auto found = std::find_if(entries.begin(), entries.end(),
                                        [=](const Entry& entry) { return entry.id == id; });
        return found == entries.end() ? nullptr : &found->listeners;
    }

    void removeFromAll(Listener& listener)
    {
        entries.remove_if([&](Entry& entry) {
            entry.listeners.Remove(&listener);
            return entry.listeners.IsEmpty();
        });
    }

    // Few, since there are few messages. Every script object over a live one makes two.
    std::list<Entry> entries;
};

Broadcaster::~Broadcaster()
{
    if (!data)
        return;
    if (isListening(MSG_DELETING) || isListening(MSG_DELETED)) {
        broadcast(MSG_DELETING);
        broadcast(MSG_DELETED);
    }
    data->entries.clear(); // which ends all broadcasts under way
    data->release();
}

void Broadcaster::addListener(Listener& listener, int id)
{
    if (!data) {
        Locked hold(LOCK_LISTENERS);
        if (!data) {
            auto fresh = InterfacePtr<BroadcasterData>::own(new BroadcasterData);
            if (gQxLocks)
                fresh->lock = new Lock;
            fresh->addRef();
            data = fresh.get();
        }
    }
    Locked hold(data->lock);
    if (id == MSG_ALL)
        data->removeFromAll(listener);
    BroadcasterData::Listeners* const listeners = data->findExactly(id);
    (listeners ? *listeners : data->entries.emplace_back(id).listeners).Add(&listener);
}

void Broadcaster::removeListener(Listener& listener, int id)
{
    if (!data)
        return;
    Locked hold(data->lock);
    if (id == MSG_ALL)
        data->removeFromAll(listener);
    else if (BroadcasterData::Listeners* const listeners = data->findExactly(id))
        listeners->Remove(&listener);
}

bool Broadcaster::isListening(int id) const
{
    if (!data)
        return false;
    Locked hold(data->lock);
    const auto hears = [this](int listed) {
        const BroadcasterData::Listeners* const listeners = data->find(listed);
        return listeners && !listeners->IsEmpty();
    };
    return hears(id) || hears(MSG_ALL);
}

bool Broadcaster::broadcast(int id) const
{
    Message message(id);
    return broadcast(message);
}

bool Broadcaster::broadcast(Message& message) const
{
    if (!data)
        return false;
    const InterfacePtr<BroadcasterData> held(data);
    Locked hold(held->lock);
    BroadcasterData::Listeners* const listeners = held->find(message.id);
    if (!listeners)
        return false;
    const Broadcaster* const previousSender = std::exchange(message.sender, this);
    bool handled = false;
    try {
        for (Listener* listener : listeners->Forwards())
            if ((handled = listener->notify(message)))
                break;
    } catch (...) {
        // It counts as not handled.
    }
    message.sender = previousSender;
    return handled;
}

} // namespace QxCore
