// Script objects where the core library's types are used: the value that handlers and hosts see,
// and a counted pointer.
#pragma once

#include "scripting/Value.h"
#include "Values/QxVariant.h"

#include <utility>

namespace QxScript
{

// A Variant that knows script objects. It adds nothing to the Variant, so either serves as the
// other.
class WQVariant : public QxCore::Variant
{
public:
    using QxCore::Variant::Variant;
    WQVariant() = default;
    WQVariant(const WQVariant&) = default;
    WQVariant(const QxCore::Variant& other) : Variant(other) {}
    explicit WQVariant(Value value) { toVariant(value, *this); }
    WQVariant(Object& object);
    WQVariant(Object* object); // null gives the null value
    WQVariant& operator=(const WQVariant&) = default;
    WQVariant& operator=(const QxCore::Variant& other)
    {
        Variant::operator=(other);
        return *this;
    }

    WQVariant& setObject(Object& object);
    WQVariant& setObject(Object* object);
    Object* getObject() const; // null when it holds none, or only describes one

    // Lets go of the script object: what stays is the live object that it is bound to, or else a
    // description.
    void doClearObjectPtr();
};

static_assert(sizeof(WQVariant) == sizeof(QxCore::Variant), "handlers cast one to the other");

inline WQVariant& asScript(QxCore::Variant& value) { return static_cast<WQVariant&>(value); }
inline const WQVariant& asScript(const QxCore::Variant& value)
{
    return static_cast<const WQVariant&>(value);
}

// Holds a reference on a script object.
class ObjectRef : public QxCore::Heap
{
public:
    ObjectRef() = default;
    ObjectRef(Object* object) : object(object) { add(object); }
    ObjectRef(const ObjectRef& other) : ObjectRef(other.object) {}
    ~ObjectRef() { release(object); }
    ObjectRef& operator=(const ObjectRef& other)
    {
        add(other.object);
        release(std::exchange(object, other.object));
        return *this;
    }
    // Takes over a reference that the caller has.
    static ObjectRef own(Object* object)
    {
        ObjectRef holder;
        holder.object = object;
        return holder;
    }

    Object* get() const { return object; }
    Object* give() { return std::exchange(object, nullptr); }
    Object* operator->() const { return object; }
    Object& operator*() const { return *object; }
    explicit operator bool() const { return object; }

private:
    static void add(Object* object);
    static void release(Object* object);

    Object* object = nullptr;
};

} // namespace QxScript
