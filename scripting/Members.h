// A member access in an operation: own properties are found in their list, inherited ones
// are remembered for the prototype, members of live objects by their id in the class's table.
#pragma once

#include "Live/QxLiveObject.h"
#include "scripting/Evaluation.h"
#include "scripting/Opcode.h"

namespace QxScript
{

class MemberSite
{
public:
    explicit MemberSite(int id) : id(id) {}

    // The caller owns it. Of what is missing the host is told, unless it may be missing.
    Value read(jsRunner& runner, Value base, bool mayBeMissing = false) const
    {
        if (base.tag == Value::OBJECT && !base.asObject()->special &&
            !base.asObject()->isIndexed()) {
            const Object& object = *base.asObject();
            if (const Property* const property = find(runner, object, object.listedProperty(id)))
                return keep(property->value);
        }
        return readSlowly(runner, base, mayBeMissing);
    }
    // The same, for who wants only a member of the value. A live object that no script has comes in
    // live instead: it needs no script object for that.
    Value read(jsRunner& runner, Value base, WQVariant& live) const;
    Value readLive(jsRunner& runner, WQVariant& live) const;

    void store(jsRunner& runner, Object& object, Value value) const // takes over value
    {
        settle(value, id);
        if (!object.special) {
            Property* const property = object.own(id);
            if (property && !(property->flags & HARDWRITE)) {
                assign(property->value, value);
                return;
            }
            if (!property && isFree && isKnown(runner, object.getProtoProp()) && !object.data) {
                object.append(id, value, 0);
                return;
            }
        }
        storeSlowly(runner, object, value);
    }

    // The live object's method, or 0; then it can be called without a function object.
    int findLiveMethod(const Object& object) const
    {
        return isLiveKnown(object) || searchLive(object)
                   ? liveType == QxCore::INFO_METHOD ? liveID : 0
                   : 0;
    }

    const int id;

private:
    bool isKnown(const jsRunner& runner, const Object* itsPrototype) const
    {
        return itsPrototype == prototype && epoch == runner.engine.getEpoch();
    }
    // The object's own property, or the inherited one, when its value may simply be read; or null.
    const Property* find(const jsRunner& runner, const Object& object, const Property* own) const
    {
        const Property* const property =
            own || !isKnown(runner, object.getProtoProp()) ? own : inherited;
        return property && !(property->flags & HARDREAD) ? property : nullptr;
    }
    void remember(const jsRunner& runner, Object* itsPrototype, Property* property,
                  bool newOnesAreFree) const;
    Value readSlowly(jsRunner& runner, Value base, bool mayBeMissing) const;
    Value readPrimitive(jsRunner& runner, Value base, bool mayBeMissing) const;
    Value readMissing(jsRunner& runner, Object& object) const;
    void storeSlowly(jsRunner& runner, Object& object, Value value) const;

    bool isLiveKnown(const QxCore::LiveObject& live) const
    {
        return table && live.getPropertyManager() == table &&
               !(live.flags & QxCore::LiveObject::CHANGING);
    }
    bool isLiveKnown(const Object& object) const
    {
        return isLiveKnown(*object.getLiveObject()) && !object.own(id);
    }
    bool searchLive(const QxCore::LiveObject& live) const;
    bool searchLive(const Object& object) const;
    void getLive(jsRunner& runner, QxCore::LiveObject& live, WQVariant& result) const;

    mutable uint64_t epoch = 0;
    mutable const Object* prototype = nullptr; // of the objects that inherit the property
    mutable const Property* inherited = nullptr;
    mutable bool isFree = false; // storing makes an own property

    mutable const QxCore::LivePropertyManager* table = nullptr; // in which the member is
    mutable int liveID = 0;
    mutable QxCore::InfoType liveType = QxCore::INFO_UNKNOWN;
};

// The id of an index value; whole numbers and their texts have the same one.
int symbolOf(Value index);

// A whole number from 0 to 2^29 - 1, or -1.
inline int indexOf(Value index)
{
    constexpr int LAST = SYMBOL_INDEXMASK;
    if (index.tag == Value::INTEGER)
        return index.asInteger() >= 0 && index.asInteger() <= LAST ? index.asInteger() : -1;
    if (index.tag != Value::NUMBER || !(index.number >= 0 && index.number <= LAST))
        return -1;
    const int whole = static_cast<int>(index.number);
    return whole == index.number ? whole : -1;
}

Value readIndexed(jsRunner& runner, Value base, Value index, int& id); // id becomes the index's
void storeIndexed(jsRunner& runner, Object& object, Value index, Value value); // takes over value

} // namespace QxScript
