// Ownership of one reference on an engine object: e3_PTR gives it up when it goes out of scope. Its
// constructor takes over a reference that the caller has.
#pragma once

#include "Foundation/E3GCStream.h"
#include "Graph/E3GCInterface.h"

#include <memory>

struct e3_RELEASE {
    void operator()(e3_interface* object) const { object->Release(); }
};

template<class T> using e3_PTR = std::unique_ptr<T, e3_RELEASE>;

// Reads an object reference from a stream for somebody who will only point at the object, such as a
// camera at its target node. A damaged file can refer to an object of any class, so one that isn't
// a T counts as none.
template<class T> e3_PTR<T> e3GetLink(e3_STREAM* stream, e3_CONTEXT* context)
{
    e3_PTR<e3_REFSOURCE> object(stream->Get(context));
    T* wanted = dynamic_cast<T*>(object.get());
    if (wanted)
        object.release();
    return e3_PTR<T>(wanted);
}

// The same for somebody who will hold the object. It can't be one that is still being loaded: the
// reader is a part of that, and objects that hold each other never go away.
template<class T> e3_PTR<T> e3GetReference(e3_STREAM* stream, e3_CONTEXT* context)
{
    e3_PTR<T> object = e3GetLink<T>(stream, context);
    return stream->IsLoading(object.get()) ? nullptr : std::move(object);
}
