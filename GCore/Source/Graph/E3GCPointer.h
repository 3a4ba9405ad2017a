// Who keeps an engine object, and who only points at it. An e3_PTR holds one reference and gives it
// up with its end; an e3_LINK holds none and is null once the object has ended. Both convert to a
// plain T*, which is what operations take and what a local name may be.
//
//     e3_PTR<e3_NODE> copy = e3Take(node->Clone(0));    // takes over the caller's reference
//     e3_PTR<e3_OBJECT> object = e3Share(node->object); // adds one, for somebody else's object
//     e3_LINK<e3_NODE> target = node;                   // adds none
#pragma once

#include "Foundation/E3GCStream.h"
#include "Graph/E3GCInterface.h"

#include <type_traits>
#include <utility>

template<class T> class e3_PTR
{
public:
    e3_PTR() = default;
    e3_PTR(std::nullptr_t) {}
    explicit e3_PTR(T* object) : object(object) {} // takes over a reference, like e3Take
    e3_PTR(const e3_PTR& other) : object(other.object)
    {
        if (object)
            object->AddRef();
    }
    e3_PTR(e3_PTR&& other) noexcept : object(other.release()) {}
    template<class D>
    requires std::is_convertible_v<D*, T*> e3_PTR(e3_PTR<D> other) : object(other.release()) {}
    ~e3_PTR()
    {
        if (object)
            object->Release();
    }

    // The previous object goes last: its end may ask for this pointer.
    e3_PTR& operator=(e3_PTR other) noexcept
    {
        std::swap(object, other.object);
        return *this;
    }

    T* get() const { return object; }
    T* operator->() const { return object; }
    T& operator*() const { return *object; }
    explicit operator bool() const { return object; }
    bool operator==(std::nullptr_t) const { return !object; }
    operator T*() const& { return object; }
    // For static_cast to a derived class.
    template<class D>
    requires(std::is_base_of_v<T, D>) explicit operator D*() const&
    {
        return static_cast<D*>(object);
    }
    operator T*() const&& =
        delete; // the object may end with this expression: keep the e3_PTR, or get()

    void reset(T* newObject = nullptr) { *this = e3_PTR(newObject); }     // takes over a reference
    [[nodiscard]] T* release() { return std::exchange(object, nullptr); } // hands its reference on

private:
    T* object = nullptr;
};

// For an object that was made for the caller, or comes with a reference.
template<class T> [[nodiscard]] e3_PTR<T> e3Take(T* object) { return e3_PTR<T>(object); }

// For an object that belongs to somebody else.
template<class T> [[nodiscard]] e3_PTR<T> e3Share(T* object)
{
    if (object)
        object->AddRef();
    return e3_PTR<T>(object);
}

// An object has ended as soon as its last reference has gone. For the objects of a scene that is
// too early: the scene takes its tree apart with their help, so they point at it until it is gone.
template<class T, bool untilGone = false> class e3_LINK : private e3_LINKBASE
{
public:
    e3_LINK() = default;
    e3_LINK(T* object) { Follow(object); }
    e3_LINK(const e3_LINK& other) : e3_LINK(other.get()) {}
    e3_LINK& operator=(const e3_LINK& other) { return *this = other.get(); }
    e3_LINK& operator=(T* object)
    {
        Follow(object);
        return *this;
    }

    T* get() const
    {
        return object && (untilGone || !IsEnding()) ? static_cast<T*>(object) : nullptr;
    }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }
    operator T*() const { return get(); }
};

// Reads an object reference from a stream for somebody who will only point at the object, such as a
// camera at its target node. A damaged file can refer to an object of any class, so one that isn't
// a T counts as none.
template<class T> e3_PTR<T> e3GetLink(e3_STREAM* stream, e3_CONTEXT* context)
{
    const e3_PTR<e3_REFSOURCE> object(stream->Get(context));
    return e3Share(dynamic_cast<T*>(object.get()));
}

// The same for somebody who will hold the object. It can't be one that is still being loaded: the
// reader is a part of that, and objects that hold each other never go away.
template<class T> e3_PTR<T> e3GetReference(e3_STREAM* stream, e3_CONTEXT* context)
{
    e3_PTR<T> object = e3GetLink<T>(stream, context);
    return stream->IsLoading(object.get()) ? nullptr : std::move(object);
}
