#include "Live/QxMessage.h"

#include <unordered_map>
#include <utility>

#include "common/ChangingList.h"
#include "Live/QxLiveMessage.h"
#include "Live/QxLiveObject.h"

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

    // Listeners of all messages hear only those whose id has no list, not even an empty one.
    Listeners* find(int id)
    {
        auto found = lists.find(id);
        if (found == lists.end())
            found = lists.find(MSG_ALL);
        return found == lists.end() ? nullptr : &found->second;
    }

    void removeFromAll(Listener& listener)
    {
        for (auto entry = lists.begin(); entry != lists.end();) {
            entry->second.Remove(&listener);
            entry = entry->second.IsEmpty() ? lists.erase(entry) : std::next(entry);
        }
    }

    std::unordered_map<int, Listeners> lists; // by message id
};

Broadcaster::~Broadcaster()
{
    if (!data)
        return;
    if (isListening(MSG_DELETING) || isListening(MSG_DELETED)) {
        broadcast(MSG_DELETING);
        broadcast(MSG_DELETED);
    }
    data->lists.clear(); // which ends all broadcasts under way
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
    data->lists[id].Add(&listener);
}

void Broadcaster::removeListener(Listener& listener, int id)
{
    if (!data)
        return;
    Locked hold(data->lock);
    if (id == MSG_ALL)
        data->removeFromAll(listener);
    else if (const auto found = data->lists.find(id); found != data->lists.end())
        found->second.Remove(&listener);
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
