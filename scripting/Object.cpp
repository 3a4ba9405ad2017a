// Making and identifying objects, and the plain store of their properties.
#include "scripting/Object.h"

#include "Live/QxLiveCollection.h"
#include "scripting/DataPool.h"
#include "scripting/RealEngine.h"
#include "scripting/Reflection.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

using namespace QxCore;

namespace QxScript
{

namespace
{

uint32_t hashOf(int id) { return static_cast<uint32_t>(id) * 2654435769u >> 8; }

} // namespace

bool isIndex(int id, unsigned& index)
{
    if (isIntegerSymbol(id)) {
        index = id & SYMBOL_INDEXMASK;
        return true;
    }
    if ((id & SYMBOL_INDEXMASK) <= SYM_LAST && id != SYM_MINUSZERO)
        return false;
    DataPool& pool = DataPool::get();
    if (!pool.isUInteger(id))
        return false;
    index = pool.getUInteger(id);
    return true;
}

bool isOverloadable(int operation)
{
    switch (operation) {
    case OP_NOT:
    case OP_GREATER:
    case OP_GREATEREQUAL:
    case OP_IN:
    case OP_INSTANCEOF:
    case OP_NOTEQUAL:
    case OP_NOTSAME:
        return false;
    default:
        return operation >= OP_COMPLEMENT && operation <= OP_BITXOR;
    }
}

// --- What few objects need

ObjectData::~ObjectData()
{
    erase();
    Heap::operator delete(index);
}

void ObjectData::erase()
{
    value.doErase();
    watches.forEach(TSparseArray<ObjectRef>::destroy, 0);
    watches.SparseArray::erase();
    dispatcher = nullptr;
    autostoreObject = ObjectRef();
    operators = 0;
    if (ScriptClassInfo* const info = std::exchange(classInfo, nullptr)) {
        info->object = nullptr;
        info->release();
    }
    dotProperties = true;
}

// --- Life

Object::Object(RealEngine& engine)
    : number(++engine.lastNumber), prototype(engine.objectPrototype), engine(&engine)
{
    if (prototype) {
        ++prototype->refCount;
        prototype->isPrototype = true;
    }
    if (Object* const head = engine.objects) {
        next = head;
        previous = head->previous;
        previous->next = next->previous = this;
    } else {
        next = previous = this;
    }
    engine.objects = this;
    if (++engine.objectCount > engine.collectAbove)
        engine.budget = 0; // the next check collects
}

Object::~Object()
{
    Object::erase();
    if (engine)
        unlinkFromEngine();
    delete more;
}

void Object::unlinkFromEngine()
{
    if (id && id != ID_ARGUMENTS && id != ID_RECORD)
        setID(0);
    if (engine->objects == this)
        engine->objects = next == this ? nullptr : next;
    next->previous = previous;
    previous->next = next;
    --engine->objectCount;
    engine = nullptr;
}

// --- Identity

void Object::getClassName(String& name) const { name = DataPool::get().getSymbol(classID); }

String Object::getClassName() const { return DataPool::get().getSymbol(classID); }

ScriptEngine* Object::getVarnelEngine() const { return engine; }

ObjectData& Object::edit()
{
    if (!more)
        more = new ObjectData(*this);
    return *more;
}

void Object::setID(int newID)
{
    if (newID == id || !engine)
        return;
    auto& identified = engine->identified;
    if (id) {
        if (more)
            more->dispatcher = nullptr;
        special &= ~SERVED;
        const auto place = identified.find(identityKey(classID, id));
        if (place != identified.end() && place->second == this)
            identified.erase(place);
        id = 0;
        changed();
    }
    if (!newID)
        return;
    if (newID == ID_GLOBAL || newID == ID_PROTOTYPE) {
        ObjectData& data = edit();
        data.dispatcher = engine->getDispatcher(classID);
        if (data.dispatcher) {
            const Locked locked(data.dispatcher->lock);
            data.dotProperties = data.dispatcher->hasDotProperties(classID);
            special |= SERVED;
        }
    }
    Object*& registered = identified[identityKey(classID, newID)];
    if (registered) {
        registered->setID(0); // takes its entry away
        identified[identityKey(classID, newID)] = this;
    } else {
        registered = this;
    }
    id = newID;
    changed();
}

void Object::setClass(int newClass)
{
    const int oldID = id;
    const bool isRegistered = oldID && oldID != ID_ARGUMENTS && oldID != ID_RECORD;
    if (isRegistered)
        setID(0);
    classID = newClass;
    if (!nameID)
        nameID = newClass;
    if (isRegistered)
        setID(oldID);
}

void Object::setData(Root* newData)
{
    if (LiveObject* const live = getLiveObject())
        live->setData(newData);
    else if (data && data != newData)
        delete std::exchange(data, nullptr);
    if (engine && data != newData) {
        engine->dataOwners.erase(data);
        if (newData)
            engine->dataOwners[newData] = this;
    }
    data = newData;
}

WQVariant& Object::getValue() { return edit().value; }

void Object::setDispatcher(Dispatcher* dispatcher) { edit().dispatcher = dispatcher; }

void Object::setProtoProp(Object* object)
{
    if (object == prototype)
        return;
    if (object) {
        ++object->refCount;
        object->isPrototype = true;
    }
    const ObjectRef old = ObjectRef::own(std::exchange(prototype, object));
    changed();
}

bool Object::isPrototypeOf(const Object& object) const
{
    for (const Object* step = &object; step; step = step->prototype) {
        if (step == this)
            return true;
    }
    return false;
}

unsigned Object::getLength()
{
    if (const InterfacePtr<LiveObject> held(getLiveObject()); held) {
        const Locked locked(held->lock);
        if (auto* const collection = static_cast<LiveCollection*>(held->getAs(AS_COLLECTION)))
            collection->getLength(length);
    }
    return length;
}

void Object::setLength(unsigned newLength)
{
    length = newLength;
    const InterfacePtr<LiveObject> held(getLiveObject());
    if (!held)
        return;
    const Locked locked(held->lock);
    if (auto* const collection = static_cast<LiveCollection*>(held->getAs(AS_COLLECTION)))
        collection->putLength(newLength);
}

void Object::tellEpoch()
{
    if (engine)
        engine->nextEpoch();
}

bool Object::isInvalid()
{
    if (!(special & INVALID))
        return false;
    if (engine)
        engine->setError(ERR_INVALIDOBJECT);
    return true;
}

// --- The list of properties. Deleted entries stay until the index is made anew.

// The entry of the id, or the empty one where it belongs.
Property*& ObjectData::Index::at(int id)
{
    for (uint32_t place = hashOf(id);; ++place) {
        Property*& entry = entries[place & mask];
        if (!entry || entry->id == id)
            return entry;
    }
}

Property* Object::findIndexed(int id) const { return more->index->at(id); }

// Frees deleted entries, but for those that hide a native member or would come back with their
// flags. The number of all others.
unsigned Object::sweep()
{
    unsigned count = 0;
    for (Property** place = &properties; *place;) {
        Property* const property = *place;
        if (property->flags == PROP_DELETED) {
            *place = property->next;
            delete property;
        } else {
            place = &property->next;
            ++count;
        }
    }
    return count;
}

bool Object::isIndexFull() const
{
    return listed == LISTEDMOST ||
           (listed > LISTEDMOST && (more->index->used + 1) * 2 > more->index->mask);
}

// Without memory for an index the list alone serves as well.
void Object::rebuildIndex()
try {
    using Index = ObjectData::Index;
    listed = LISTEDMOST;
    if (more)
        Heap::operator delete(std::exchange(more->index, nullptr));
    const unsigned count = sweep();
    if (count <= LISTEDMOST) {
        listed = static_cast<uint8_t>(count);
        return;
    }
    Index*& index = edit().index;
    uint32_t size = 32;
    while (size < count * 3)
        size *= 2;
    index = static_cast<Index*>(Heap::operator new(sizeof(Index) + size * sizeof(Property*)));
    index->mask = size - 1;
    index->used = 0;
    std::fill_n(index->entries, size, nullptr);
    for (Property* property = properties; property; property = property->next) {
        Property*& entry = index->at(property->id);
        if (!entry) { // or a newer one hides it
            entry = property;
            ++index->used;
        }
    }
    listed = LISTEDMOST + 1;
} catch (const std::bad_alloc&) {
}

void Object::unlink(Property* property)
{
    Property** place = &properties;
    while (*place != property)
        place = &(*place)->next;
    *place = property->next;
    if (listed > LISTEDMOST)
        rebuildIndex();
}

void Object::addProperty(Property& property, bool revive)
{
    if (isOverloadable(property.id))
        ++edit().operators;
    property.sequence = sequence++;
    if (special & WATCHED && !(property.flags & PROP_METHOD) && more->watches.hasKey(property.id))
        property.flags |= PROP_WATCHED;
    if (revive) {
        property.flags &= ~PROP_DELETED;
    } else {
        property.next = properties;
        properties = &property;
        if (listed < LISTEDMOST) {
            ++listed;
        } else if (isIndexFull()) {
            rebuildIndex();
        } else {
            Property*& entry = more->index->at(property.id);
            more->index->used += !entry;
            entry = &property;
        }
    }
    unsigned at;
    if (isIndex(property.id, at)) {
        hasLoose = true;
        if (at >= length && at != ~0u)
            length = at + 1;
    }
    changed();
}

ValueProperty* Object::append(int id, Value value, int flags)
{
    Owned held(value);
    std::unique_ptr<ValueProperty> property(new ValueProperty(*this, id, flags));
    property->value = held.give();
    addProperty(*property, false);
    return property.release();
}

void Object::setFlags(Property& property, int flags)
{
    property.flags = flags;
    changed();
}

Property* Object::createProperty(Dispatcher& dispatcher, const PropInfo& info, int id)
{
    auto* const property = new DispatcherProperty(*this, dispatcher, info, id);
    addProperty(*property, false);
    return property;
}

Property* Object::createProperty(int id, const WQVariant& value, int flags)
{
    return append(id, fromVariant(value), flags);
}

Property* Object::createProperty(int id, int flags) { return append(id, Value(), flags); }

Property* Object::createRefProperty(int id, int slot, int flags)
{
    auto* const property = new RefProperty(*this, slot, id, flags);
    addProperty(*property, false);
    return property;
}

// --- The block of elements

// The block's memory begins with places that are free: what the queue has lost at its front. The
// head moves over them, by 1 or -1, and the values stay.
void Object::moveHead(int places)
{
    const Elements head = *elements;
    elements = reinterpret_cast<Elements*>(reinterpret_cast<Value*>(elements) + places);
    std::memcpy(static_cast<void*>(elements), &head, offsetof(Elements, values));
    elements->before += places;
    elements->capacity -= places;
}

// The head and the values move.
void Object::moveBlock(unsigned before)
{
    Elements* const old = elements;
    elements = reinterpret_cast<Elements*>(reinterpret_cast<Value*>(old) - old->before + before);
    std::memmove(static_cast<void*>(elements), old,
                 offsetof(Elements, values) + old->count * sizeof(Value));
    elements->capacity += elements->before - before;
    elements->before = before;
}

void Object::growElements(unsigned count)
{
    // What the block gets by moving to its memory's begin.
    const unsigned before = elements ? elements->before : 0;
    const unsigned room = elements ? elements->capacity + before : 0;
    const bool isEnough = before && before > elements->count / 2 && count <= room;
    const unsigned capacity = isEnough ? room : std::max(count, elements ? room * 2 : 4u);
    // The order grows first: there must never be less of it than of the block.
    if (elements && elements->order)
        elements->order = static_cast<int*>(Heap::reAlloc(elements->order, capacity * sizeof(int)));
    if (before)
        moveBlock(0);
    if (isEnough)
        return;
    const size_t bytes = sizeof(Elements) + (capacity - 1) * sizeof(Value);
    auto* const grown = static_cast<Elements*>(elements ? Heap::reAlloc(elements, bytes)
                                                        : Heap::operator new(bytes));
    if (!elements) {
        grown->count = 0;
        grown->first = sequence;
        grown->before = 0;
        grown->hasHoles = false;
        grown->order = nullptr;
    }
    grown->capacity = capacity;
    elements = grown;
}

void Object::makeOrder()
{
    const unsigned room = elements->capacity + elements->before;
    elements->order = static_cast<int*>(Heap::operator new(room * sizeof(int)));
    for (unsigned i = 0; i < elements->count; ++i)
        elements->order[i] = elements->first + static_cast<int>(i);
}

// A hole has an age, too: that of what comes in its place when others move.
void Object::addHoles(unsigned end)
{
    elements->hasHoles = true;
    for (unsigned& at = elements->count; at < end; ++at) {
        elements->values[at] = Value::hole();
        if (elements->order)
            elements->order[at] = sequence;
    }
}

// Elements that came in no order lie in the list. When they fill a quarter of a block, which takes
// no more memory, they move there. False when they stay.
bool Object::gatherElements()
{
    const auto isLoose = [](const Property& property) {
        return isIntegerSymbol(property.id) && !property.flags;
    };
    unsigned found = elementCount(), end = found;
    for (const Property* property = properties; property; property = property->next) {
        if (isLoose(*property)) {
            ++found;
            end = std::max(end, (property->id & SYMBOL_INDEXMASK) + 1u);
        }
    }
    if (found < end / 4)
        return false;
    if (found > elementCount()) {
        if (!elements || end > elements->capacity)
            growElements(end);
        if (!elements->order)
            makeOrder();
        addHoles(end);
    }
    hasLoose = false;
    sweep();
    for (Property** place = &properties; *place;) {
        Property* const property = *place;
        if (isLoose(*property)) {
            const unsigned at = property->id & SYMBOL_INDEXMASK;
            elements->values[at] = std::exchange(property->value, Value());
            elements->order[at] = property->sequence;
            *place = property->next;
            delete property;
        } else {
            unsigned at;
            hasLoose |= isIndex(property->id, at);
            place = &property->next;
        }
    }
    rebuildIndex();
    changed();
    return true;
}

bool Object::appendElement(unsigned at, Value value)
{
    const unsigned count = elementCount();
    // Far beyond the others it would leave too large a gap.
    if (at > count + count / 2 + 16 || (hasLoose && own(integerSymbol(static_cast<int>(at)))))
        return false;
    if (!elements || at >= elements->capacity)
        growElements(at + 1);
    if (!elements->count) // then no other element goes by it
        elements->first = sequence - static_cast<int>(at);
    if (!elements->order && elements->first + static_cast<int>(at) != sequence)
        makeOrder();
    if (at > elements->count)
        addHoles(at);
    elements->count = std::max(elements->count, at + 1);
    if (elements->order)
        elements->order[at] = sequence;
    ++sequence;
    elements->values[at] = value;
    if (at >= length)
        length = at + 1;
    changed();
    return true;
}

void Object::removeElement(unsigned at)
{
    const Value old = std::exchange(elements->values[at], Value::hole());
    // What comes in its place then is as if it had always been there.
    if (at + 1 == elements->count) {
        --elements->count;
        if (sequenceOf(at) == sequence - 1)
            --sequence;
    } else {
        elements->hasHoles = true;
    }
    changed();
    drop(old);
}

Property* Object::loosen(unsigned at)
{
    auto* const property = new ValueProperty(*this, integerSymbol(static_cast<int>(at)), 0);
    const int itsSequence = sequenceOf(at);
    property->value = std::exchange(elements->values[at], Value::hole());
    elements->hasHoles = true;
    const int nextSequence = sequence;
    addProperty(*property, false);
    property->sequence = itsSequence;
    sequence = nextSequence;
    return property;
}

void Object::freeElements()
{
    Elements* const old = std::exchange(elements, nullptr);
    for (unsigned i = 0; i < old->count; ++i)
        drop(old->values[i]);
    Heap::operator delete(old->order);
    Heap::operator delete(reinterpret_cast<Value*>(old) - old->before);
}

// Whether the array is nothing but its block, or can be, and its holes hide nothing.
bool Object::isQueue()
{
    if (hasLoose && !special)
        gatherElements();
    return isArray() && length && !special && !hasLoose && elementCount() == length &&
           !(elements->hasHoles && inheritsElements());
}

bool Object::shiftElements(Value& first)
{
    if (!isQueue())
        return false;
    first = elements->values[0];
    if (first.tag == Value::HOLE)
        first = Value();
    moveHead(1); // to where the first value was
    length = --elements->count;
    if (!elements->order && elements->first + static_cast<int>(length) == sequence - 1)
        --sequence;
    changed();
    return true;
}

bool Object::unshiftElements(Value first)
{
    if (!isQueue())
        return false;
    if (!elements->order && elements->first + static_cast<int>(length) != sequence)
        makeOrder();
    if (!elements->before) {
        const unsigned room = length / 2 + 4;
        if (elements->capacity < length + room)
            growElements(length + room);
        moveBlock((elements->capacity - length) / 2);
    }
    moveHead(-1);
    elements->values[0] = first;
    if (elements->order)
        elements->order[length] = sequence;
    length = ++elements->count;
    ++sequence;
    changed();
    return true;
}

Value* Object::dense(unsigned count) const
{
    static Value none;
    if (special || hasLoose || elementCount() < count)
        return nullptr;
    for (unsigned i = 0; i < count && elements->hasHoles; ++i) {
        if (elements->values[i].tag == Value::HOLE)
            return nullptr;
    }
    return elements ? elements->values : &none;
}

} // namespace QxScript
