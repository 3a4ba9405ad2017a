#include "Live/QxMessage.h"

#include <memory>

#include "Live/QxLiveMessage.h"
#include "Live/QxLiveObject.h"
#include "Values/QxSparseArray.h"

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

struct BroadcasterData : Root, Lockable {
    struct ListenerList : Root {
        TSimpleArray<Listener> listeners;
    };

    ~BroadcasterData() override { byID.forEach(byID.destroy, 0); }

    // Listeners of all messages hear only those whose id has no list, not even an empty one.
    const TSimpleArray<Listener>& choose(int id) const
    {
        const ListenerList* const list = byID.find(id);
        return list ? list->listeners : all;
    }

    void removeFromAll(Listener& listener)
    {
        SimpleArray ids;
        byID.getKeys(ids);
        for (int i = 0; i < ids.size(); ++i) {
            const int id = static_cast<int>(ids[i]);
            TSimpleArray<Listener>& listeners = byID.find(id)->listeners;
            listeners.remove(&listener);
            if (!listeners.size())
                delete byID.remove(id);
        }
        all.remove(&listener);
    }

    TSimpleArray<Listener> all;
    TSparseArray<ListenerList> byID;
};

Broadcaster::~Broadcaster()
{
    if (isListening(MSG_DELETING) || isListening(MSG_DELETED)) {
        broadcast(MSG_DELETING);
        broadcast(MSG_DELETED);
    }
    delete data;
}

void Broadcaster::addListener(Listener& listener, int id)
{
    if (!data) {
        Locked hold(LOCK_LISTENERS);
        if (!data) {
            auto fresh = std::make_unique<BroadcasterData>();
            if (gQxLocks)
                fresh->lock = new Lock;
            data = fresh.release();
        }
    }
    Locked hold(data->lock);
    if (id == MSG_ALL) {
        data->removeFromAll(listener);
        data->all.append(&listener);
        return;
    }
    BroadcasterData::ListenerList* list = data->byID.find(id);
    if (!list) {
        auto fresh = std::make_unique<BroadcasterData::ListenerList>();
        data->byID.set(id, fresh.get());
        list = fresh.release();
    }
    if (list->listeners.indexOf(&listener) < 0)
        list->listeners.append(&listener);
}

void Broadcaster::removeListener(Listener& listener, int id)
{
    if (!data)
        return;
    Locked hold(data->lock);
    if (id == MSG_ALL)
        data->removeFromAll(listener);
    else if (auto* const list = data->byID.find(id))
        list->listeners.remove(&listener);
}

bool Broadcaster::isListening(int id) const
{
    if (!data)
        return false;
    Locked hold(data->lock);
    return data->all.size() || data->choose(id).size();
}

bool Broadcaster::broadcast(int id) const
{
    Message message(id);
    return broadcast(message);
}

// Listeners come and go while others are being notified. Whoever is listed when their turn comes is
// notified, once; when the list disappears, that is the end. A list that only appears now is for
// the next message.
bool Broadcaster::broadcast(Message& message) const
{
    if (!data)
        return false;
    Locked hold(data->lock);
    const Broadcaster* const previousSender = message.sender;
    message.sender = this;
    const int id = message.id;
    const bool hasList = data->byID.hasKey(id);
    bool handled = false;
    try {
        TSimpleArray<Listener> listeners;
        TSimpleArray<Listener> notified;
        for (int index = 0; !handled; ++index) {
            const auto* const list = hasList ? data->byID.find(id) : nullptr;
            if (hasList && !list)
                break;
            const TSimpleArray<Listener>& current = list ? list->listeners : data->all;
            if (!(current == listeners)) {
                listeners = current;
                index = 0;
            }
            if (index >= listeners.size())
                break;
            Listener* const listener = listeners[index];
            if (notified.indexOf(listener) < 0) {
                notified.append(listener);
                handled = listener->notify(message);
            }
        }
    } catch (...) {
        handled = false;
    }
    message.sender = previousSender;
    return handled;
}

} // namespace QxCore
