// Making, copying and ending values, and what they hold.
#include "Values/QxVariant.h"

#include "Base/QxOSSpecific.h"
#include "Files/QxFileSpec.h"
#include "Files/QxFileWrapper.h"
#include "Live/QxLiveArray.h"
#include "Live/QxLiveObject.h"
#include "Live/QxStubObject.h"
#include "Live/QxUnitValueObject.h"
#include "RegExp/QxRegExp.h"
#include "Values/QxArray.h"
#include "Values/QxPoint.h"
#include "Values/QxUnitValue.h"

#include <limits>
#include <utility>

namespace QxCore
{

namespace
{

// Ids that only the script engine gives, to its own objects.
constexpr int FIRSTFIXEDID = -10, LASTFIXEDID = -1;

// The held count fills only the bits of HELDCOUNT and stops at its maximum, because one more would
// carry into the other bits of that field. The reference count goes up in any case.
void addReference(StubObject& stub, bool held)
{
    ++stub.refCount;
    if (held && (stub.held & StubObject::HELDCOUNT) < StubObject::HELDCOUNT)
        ++stub.held;
}

} // namespace

Variant::Variant(bool value) : Variant() { setBool(value); }

Variant::Variant(int value) : Variant()
{
    setInteger(value);
    // Such a value fits both kinds of integer: 5 gets ATTR_INT and ATTR_UNSIGNED, -5 only
    // ATTR_INT. setInteger(int) alone doesn't add the second mark.
    if (value >= 0)
        attributes |= ATTR_UNSIGNED;
}

Variant::Variant(double value) : Variant() { setDouble(value); }
Variant::Variant(const String& value) : Variant() { setString(value); }
Variant::Variant(const char* value) : Variant() { setString(value); }
Variant::Variant(const char* value, const Encoder* encoder) : Variant()
{
    setString(value, encoder);
}
Variant::Variant(const unsigned short* value) : Variant() { setString(value); }

Variant::Variant(LiveObject& object, int n) : Variant()
{
    setLiveObject(object, n);
    editText() = object.getClassName();
}

Variant::Variant(LiveObject* object, int n) : Variant()
{
    setLiveObject(object, n);
    if (object)
        editText() = object->getClassName();
}

Variant::Variant(int id, const String& className, Root* objectData) : Variant()
{
    setObject(id, className, objectData);
}

Variant::Variant(const Point& value) : Variant() { setPoint(value); }
Variant::Variant(const Rect& value) : Variant() { setRect(value); }
Variant::Variant(const FileSpec& value) : Variant() { setFileSpec(value); }
Variant::Variant(const RegExp& value) : Variant() { setRegExp(value); }
Variant::Variant(const Array& value) : Variant() { setArray(value); }
Variant::Variant(const UnitValue& value) : Variant() { setUnitValue(value); }
Variant::Variant(const Variant& other) : Variant() { *this = other; }

Variant::Variant(const Variant* other) : Variant()
{
    if (other)
        *this = *other;
}

Variant::~Variant()
{
    // What the value holds ends before its text does. Ending an object may run scripts that still
    // look at this value, and a text they cause to be made here is deleted too.
    begin(TYPE_UNDEFINED);
    delete text;
}

// The other value may lie inside this one, as an element of its array. So everything is taken over
// before anything is given back.
Variant& Variant::operator=(const Variant& other)
{
    if (this == &other)
        return *this;
    const VariantType to = other.type;
    // ATTR_TEXT is left out because the text of a number isn't copied along. ATTR_HELD is left out
    // because it belongs to the place that holds the value, not to the value copied.
    const int numberClass = other.attributes & (ATTR_NUMCLASS | ATTR_COMPUTED);
    const int id = other.objectID;
    StubObject* const object = other.stub;
    // This plain copy is enough for numbers, bools and the data pointer, which isn't owned. For
    // the owned kinds the switch replaces the pointer with one to a private copy, so that no two
    // values delete the same thing.
    Payload copy = other.payload;
    // Only strings and objects without a stub need their text, the latter for the class name.
    // Their setters have always made one, so other.text isn't null here.
    if (to == TYPE_STRING || (to == TYPE_OBJECT && !object))
        editText() = *other.text;
    switch (to) {
    case TYPE_OBJECT:
        // Whether the reference counts as held depends on this value's own mark, the same one that
        // give looks at when it takes the reference back.
        if (object)
            addReference(*object, attributes & ATTR_HELD);
        break;
    case TYPE_LIVEOBJECT:
        // The new reference comes before the old one is released. If both values hold the same
        // object, its count can't reach 0 in between.
        copy.object->addRef();
        break;
    case TYPE_POINT:
        copy.point = new Point(*copy.point);
        break;
    case TYPE_RECT:
        copy.rect = new Rect(*copy.rect);
        break;
    case TYPE_ARRAY:
        copy.array = new Array(*copy.array);
        break;
    case TYPE_FILESPEC:
        copy.fileSpec = new FileSpec(*copy.fileSpec);
        break;
    case TYPE_REGEXP:
        copy.regExp = new RegExp(*copy.regExp);
        break;
    case TYPE_UNITVALUE:
        copy.unitValue = new UnitValue(*copy.unitValue);
        break;
    default:
        break;
    }
    // Set before give, because scripts that run in there should find the right id and may even end
    // this value.
    objectID = id;
    give(to, copy, object, numberClass);
    return *this;
}

// What ends here may run scripts, which find the value as it will be, and may end it.
void Variant::give(VariantType to, Payload what, StubObject* newObject, int numberClass)
{
    // All members get their new contents first, and the old ones are ended through locals. From
    // the first release on, no member is touched any more, since this value may be gone by then.
    const VariantType oldType = std::exchange(type, to);
    const Payload old = std::exchange(payload, what);
    StubObject* const object = std::exchange(stub, newObject);
    // Keeps the bits of ATTR_LASTING and replaces the rest. From 0x286, a held integer of known
    // class, only 0x200 stays, so the new value starts with no class but the one passed in.
    attributes = (attributes & ATTR_LASTING) | numberClass;
    switch (oldType) {
    case TYPE_OBJECT:
        // Without a stub there is nothing to give back, as payload.data isn't owned.
        if (object) {
            // The held count is lowered while our reference still keeps the object, since the next
            // step may finalize it. The test for 0 keeps the subtraction from borrowing from the
            // other bits.
            if (attributes & ATTR_HELD && object->held & StubObject::HELDCOUNT)
                --object->held;
            if (--object->refCount == 0)
                object->finalize();
        }
        break;
    case TYPE_LIVEOBJECT:
        old.object->release();
        break;
    case TYPE_POINT:
        delete old.point;
        break;
    case TYPE_RECT:
        delete old.rect;
        break;
    case TYPE_ARRAY:
        delete old.array;
        break;
    case TYPE_FILESPEC:
        delete old.fileSpec;
        break;
    case TYPE_REGEXP:
        delete old.regExp;
        break;
    case TYPE_UNITVALUE:
        delete old.unitValue;
        break;
    default:
        break;
    }
}

template<typename Value>
void Variant::hold(VariantType to, Value* Payload::*place, const Value& value)
{
    // The copy is made before give ends the old contents, because value may be part of them, such
    // as an array inside the array held now.
    Payload made;
    made.*place = new Value(value);
    give(to, made);
}

// Makes the text on first use, even for a const value. It then stays until the destructor,
// whatever the type becomes, so a text that isn't null doesn't mean that the value is a string.
String& Variant::editText() const
{
    if (!text)
        text = new String;
    return *text;
}

void Variant::doErase() { begin(TYPE_UNDEFINED); }

void Variant::setNull() { begin(TYPE_NULL); }

void Variant::setBool(bool value) { give(TYPE_BOOL, {.boolean = value}); }

void Variant::setInteger(int value)
{
    setDouble(value);
    attributes |= ATTR_INT;
}

void Variant::setInteger(unsigned value)
{
    setDouble(value);
    // 2147483647 gets both marks; 2147483648 no longer fits an int and gets only ATTR_UNSIGNED.
    attributes |= value <= unsigned(std::numeric_limits<int>::max()) ? ATTR_UNSIGNED | ATTR_INT
                                                                     : ATTR_UNSIGNED;
}

// Passes no number class, so ATTR_COMPUTED is clear afterwards and the class counts as unknown.
// setClassified adds it where the class is known beforehand.
void Variant::setDouble(double value) { give(TYPE_NUMBER, {.number = value}); }

void Variant::setClassified(double value, int numClass)
{
    setDouble(value);
    attributes |= ATTR_COMPUTED | numClass;
}

void Variant::setNaN() { setClassified(std::numeric_limits<double>::quiet_NaN(), NUM_NAN); }

void Variant::setPosInfinity()
{
    setClassified(std::numeric_limits<double>::infinity(), NUM_POSINFINITY);
}

void Variant::setNegInfinity()
{
    setClassified(-std::numeric_limits<double>::infinity(), NUM_NEGINFINITY);
}

// -0.0 == 0.0 is true, so a plain comparison can't find this value; the class records it.
void Variant::setMinus0() { setClassified(-0.0, NUM_MINUS0); }

void Variant::setString(const String& value)
{
    // The text is copied before the old contents end, since value may belong to them. It also
    // means that scripts run by begin already find the new string.
    editText() = value;
    begin(TYPE_STRING);
}

void Variant::setString(const char* value)
{
    editText() = value;
    begin(TYPE_STRING);
}

void Variant::setString(const char* value, const Encoder* encoder)
{
    setString(String(value, encoder));
}

void Variant::setString(const unsigned short* value) { setString(String(value)); }

void Variant::setPoint(const Point& value) { hold(TYPE_POINT, &Payload::point, value); }
void Variant::setRect(const Rect& value) { hold(TYPE_RECT, &Payload::rect, value); }
void Variant::setFileSpec(const FileSpec& value) { hold(TYPE_FILESPEC, &Payload::fileSpec, value); }
void Variant::setRegExp(const RegExp& value) { hold(TYPE_REGEXP, &Payload::regExp, value); }
void Variant::setArray(const Array& value) { hold(TYPE_ARRAY, &Payload::array, value); }
void Variant::setUnitValue(const UnitValue& value)
{
    hold(TYPE_UNITVALUE, &Payload::unitValue, value);
}

void Variant::setObject(int id, const String& className, Root* objectData)
{
    editText() = className;
    // The id, like the class name, is in place before give can run scripts.
    objectID = id;
    give(TYPE_OBJECT, {.data = objectData});
}

void Variant::setStubObject(StubObject* object)
{
    if (!object) {
        setNull();
        return;
    }
    // Taken before give drops the old reference. If this value already holds the only reference to
    // the same object, the count goes from 1 to 2 and back to 1 and never reaches 0, which would
    // finalize it.
    addReference(*object, attributes & ATTR_HELD);
    give(TYPE_OBJECT, {0}, object);
}

void Variant::setLiveObject(LiveObject& object, int n)
{
    object.addRef();
    Payload made;
    made.object = &object;
    give(TYPE_LIVEOBJECT, made);
    objectID = n;
}

void Variant::setLiveObject(LiveObject* object, int n)
{
    if (object)
        setLiveObject(*object, n);
    else
        setNull();
}

void Variant::setObjectID(int id)
{
    // Ids from -10 to -1 are ignored without notice, and so is a call on another type. Where there
    // is a stub, the id is kept in it, so all values that share the object see the change.
    if (type != TYPE_OBJECT || (id >= FIRSTFIXEDID && id <= LASTFIXEDID))
        return;
    if (stub)
        stub->setID(id);
    else
        objectID = id;
}

void Variant::setObjectData(Root* objectData)
{
    // Live objects and stubs keep the data themselves; only an object without a stub has it in the
    // payload. Other types ignore the call.
    if (type == TYPE_LIVEOBJECT)
        payload.object->setData(objectData);
    else if (type == TYPE_OBJECT && stub)
        stub->setData(objectData);
    else if (type == TYPE_OBJECT)
        payload.data = objectData;
}

// --- What a value holds

VariantType Variant::getDataType() const
{
    if (type != TYPE_OBJECT && type != TYPE_LIVEOBJECT)
        return type;
    // The order matters: getLiveObject answers for any live object, so it must come after the
    // narrower questions. A live object that can be had as an array gives TYPE_ARRAY, and one that
    // fits nothing else gives TYPE_LIVEOBJECT.
    return getRegExp()       ? TYPE_REGEXP
           : getUnitValue()  ? TYPE_UNITVALUE
           : getArray()      ? TYPE_ARRAY
           : getFileSpec()   ? TYPE_FILESPEC
           : getLiveObject() ? TYPE_LIVEOBJECT
                             : type;
}

Point* Variant::getPoint() const { return type == TYPE_POINT ? payload.point : nullptr; }

Rect* Variant::getRect() const { return type == TYPE_RECT ? payload.rect : nullptr; }

FileSpec* Variant::getFileSpec() const
{
    if (type == TYPE_FILESPEC)
        return payload.fileSpec;
    // getObjectData finds the data with or without a stub, and the cast gives null for null or for
    // another class. The answer points into the wrapper and is good only as long as that lives.
    auto* const wrapper =
        type == TYPE_OBJECT ? dynamic_cast<FileWrapper*>(getObjectData()) : nullptr;
    return wrapper ? &wrapper->getFileSpec() : nullptr;
}

RegExp* Variant::getRegExp() const
{
    if (type == TYPE_REGEXP)
        return payload.regExp;
    // A mere description without a stub doesn't count as a regular expression, even if its class
    // name says so. With a stub, both the class name and the real type of the data must fit.
    if (type != TYPE_OBJECT || !stub)
        return nullptr;
    String className;
    stub->getClassName(className);
    return className.cmp("RegExp") == 0 ? dynamic_cast<RegExp*>(stub->data) : nullptr;
}

Array* Variant::getArray() const
{
    if (type == TYPE_ARRAY)
        return payload.array;
    // Also reaches through a script object to the live object behind it, if there is one.
    LiveObject* const object = getLiveObject();
    return object ? static_cast<Array*>(object->getAs(AS_ARRAY)) : nullptr;
}

bool Variant::getArray(Array& out) const
{
    // A script object fills out itself, and its answer is final. For other types, out is changed
    // only when there is an array.
    if (type == TYPE_OBJECT && stub)
        return stub->getArray(out);
    const Array* const array = getArray();
    if (array)
        out = *array;
    return array;
}

UnitValue* Variant::getUnitValue() const
{
    if (type == TYPE_UNITVALUE)
        return payload.unitValue;
    return type == TYPE_LIVEOBJECT ? static_cast<UnitValue*>(payload.object->getAs(AS_UNITVALUE))
                                   : nullptr;
}

LiveObject* Variant::getLiveObject() const
{
    if (type == TYPE_LIVEOBJECT)
        return payload.object;
    return type == TYPE_OBJECT && stub ? stub->getLiveObject() : nullptr;
}

LiveCollection* Variant::getLiveCollection() const
{
    LiveObject* const object = getLiveObject();
    return object ? static_cast<LiveCollection*>(object->getAs(AS_COLLECTION)) : nullptr;
}

bool Variant::getAsLiveObject(InterfacePtr<LiveObject>& out) const
{
    // An array or a unit value has no live object of its own, so each call makes a new one and two
    // calls give two different objects. On false, out stays as it was.
    if (type == TYPE_ARRAY) {
        out = InterfacePtr<LiveObject>::own(new LiveArray(*payload.array, "Collection", 0, false));
    } else if (type == TYPE_UNITVALUE) {
        out = InterfacePtr<LiveObject>::own(new UnitValueObject(payload.unitValue));
    } else {
        LiveObject* const object = getLiveObject();
        if (!object)
            return false;
        out = object;
    }
    return true;
}

bool Variant::getAsLiveCollection(InterfacePtr<LiveCollection>& out) const
{
    // The local pointer keeps an object made just for this call alive while it is asked for its
    // collection.
    InterfacePtr<LiveObject> object;
    if (!getAsLiveObject(object))
        return false;
    auto* const collection = static_cast<LiveCollection*>(object->getAs(AS_COLLECTION));
    if (collection)
        out = collection;
    return collection;
}

// The stub's id comes first because setObjectID writes it there and leaves objectID alone. For a
// live object the answer is the n it was set with.
int Variant::getObjectID() const { return type == TYPE_OBJECT && stub ? stub->id : objectID; }

Root* Variant::getObjectData() const
{
    if (type == TYPE_LIVEOBJECT)
        return payload.object->getData();
    if (type != TYPE_OBJECT)
        return nullptr;
    return stub ? stub->data : payload.data;
}

bool Variant::hasUnassignedObjectData() const
{
    // A stub rules this out, because getObjectData then takes the data from the stub and not from
    // the payload.
    return type == TYPE_OBJECT && !stub && payload.data;
}

ScriptEngine* Variant::getVarnelEngine() const
{
    return type == TYPE_OBJECT && stub ? stub->getVarnelEngine() : nullptr;
}

void Variant::addJSRef() const
{
    // This reference is on top of the value's own. give takes back only one, so the extra one must
    // be given back elsewhere, together with its held count if this value is marked as held.
    if (type == TYPE_OBJECT && stub)
        addReference(*stub, attributes & ATTR_HELD);
}

} // namespace QxCore
