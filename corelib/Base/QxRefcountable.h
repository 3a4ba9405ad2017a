// Counted objects. The creator has the first reference; holders add theirs with addRef and every
// holder gives its own back with release.
#pragma once

#include "Base/QxAtomic.h"
#include "Base/QxRoot.h"

namespace QxCore
{

class Refcountable : public Root
{
public:
    virtual void release() const;
    void addRef() const { addShare(refCount); }

    mutable int refCount = 1;
};

// Holds one reference.
template<class T> class InterfacePtr
{
public:
    InterfacePtr() = default;
    InterfacePtr(T* object) : object(object)
    {
        if (object)
            object->addRef();
    }
    InterfacePtr(const InterfacePtr& other) : InterfacePtr(other.object) {}
    ~InterfacePtr()
    {
        static_assert(alignof(T) <= Heap::ALIGNMENT, "the heap can't align its members");
        if (object)
            object->release();
    }

    InterfacePtr& operator=(const InterfacePtr& other)
    {
        InterfacePtr copy(other);
        T* const previous = object;
        object = copy.object;
        copy.object = previous;
        return *this;
    }

    // Takes over a reference that the caller has.
    static InterfacePtr own(T* object)
    {
        InterfacePtr holder;
        holder.object = object;
        return holder;
    }

    T* get() const { return object; }
    T* operator->() const { return object; }
    T& operator*() const { return *object; }
    explicit operator bool() const { return object; }

private:
    T* object = nullptr;
};

} // namespace QxCore
