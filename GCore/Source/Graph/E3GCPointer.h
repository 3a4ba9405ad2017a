// Ownership of one reference on an engine object: e3_PTR gives it up when it goes out of scope. Its
// constructor takes over a reference that the caller has.
#pragma once

#include "Foundation/E3GCStream.h"
#include "Graph/E3GCInterface.h"

#include <memory>

struct e3_RELEASE {
    void operator()(e3_interface* object) const { object->Release(); }
};

template <class T> using e3_PTR = std::unique_ptr<T, e3_RELEASE>;

// Reads an object reference from a stream. A damaged file can refer to an object of any class, so
// one that isn't a T counts as none.
template <class T> e3_PTR<T> e3GetReference(e3_STREAM* stream, e3_CONTEXT* context)
{
    e3_PTR<e3_REFSOURCE> object(stream->Get(context));
    T* wanted = dynamic_cast<T*>(object.get());
    if (wanted)
        object.release();
    return e3_PTR<T>(wanted);
}
