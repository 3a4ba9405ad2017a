// The message with which a live object hands a property access to its listeners. The data carries
// the value: what to store, or the listener's answer, or the name of the function to invoke.
#pragma once

#include "Live/QxMessage.h"
#include "Values/QxArray.h"

namespace QxCore
{

class Error;
class SimpleArray;

class LiveMessage : public DataMessage
{
public:
    LiveMessage(const LiveObject& object, int id, int propertyID, Error* error);
    LiveMessage(const LiveObject& object, int id, int propertyID, const Variant& value,
                Error* error);
    LiveMessage(const LiveObject& object, int id, int propertyID, const Array& args, Error* error);
    LiveMessage(const LiveObject& object, int id, SimpleArray& ids);

    const LiveObject* object;
    int propertyID; // or the index, or the length, of a collection's message
    Array args;
    int mask = LANGUAGE_SCRIPT;
    SimpleArray* ids = nullptr; // enumeration: listeners add to it
    Error* error;               // the caller's, may be null
    int result = 0;             // the code that a listener answers with
};

} // namespace QxCore
