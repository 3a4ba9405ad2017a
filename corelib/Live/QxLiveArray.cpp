#include "Live/QxLiveArray.h"

#include "Base/QxGuarded.h"
#include "Base/QxNesting.h"
#include "Values/QxVariant.h"

namespace QxCore
{
namespace
{

constexpr unsigned MAXTEXT = 1000; // elements

} // namespace

LiveArray::LiveArray(const char* className, int lengthID, bool readOnly)
    : LiveCollection(className, lengthID, readOnly)
{
}

LiveArray::LiveArray(const Array& elements, const char* className, int lengthID, bool readOnly)
    : LiveCollection(className, lengthID, readOnly), elements(elements)
{
}

void* LiveArray::getAs(int id)
{
    return id == AS_LIVEARRAY ? this : id == AS_ARRAY ? &elements : LiveCollection::getAs(id);
}

const void* LiveArray::getAs(int id) const
{
    return id == AS_LIVEARRAY ? this : id == AS_ARRAY ? &elements : LiveCollection::getAs(id);
}

void LiveArray::reset()
{
    LiveCollection::reset();
    elements.setLength(0);
}

int LiveArray::getLength(unsigned& length) const
{
    length = elements.length();
    return 0;
}

int LiveArray::putLength(unsigned length)
{
    if (!isUsable())
        return ERR_INVALIDOBJECT;
    return guarded([&] { return elements.setLength(length), 0; });
}

int LiveArray::getByIndex(unsigned index, Variant& result, Error* error) const
{
    result.doErase();
    const int code = guarded([&] {
        if (!isUsable())
            return static_cast<int>(ERR_INVALIDOBJECT);
        result = elements[index];
        return 0;
    });
    return setError(code, index, error, true);
}

int LiveArray::putByIndex(unsigned index, const Variant& value, Error* error)
{
    const int code = guarded([&] {
        if (!isUsable())
            return static_cast<int>(ERR_INVALIDOBJECT);
        const Variant held(value); // which may be an element, and move with the others
        elements[index] = held;
        return 0;
    });
    return setError(code, index, error, true);
}

// Arrays that hold each other end as "[object Class]" where they come up again.
void LiveArray::toString(String& text) const
{
    const Nesting nesting(*this, Nesting::texts);
    const int code = guarded([&] {
        if (nesting.isEndless()) {
            text.print("[object %ls]", getClassName().units());
            return 0;
        }
        int id;
        InfoType type;
        Variant element;
        if (!getIDForName("toString", id, type, LANGUAGE_SCRIPT) && type == INFO_METHOD &&
            !const_cast<LiveArray*>(this)->call(id, element)) {
            element.toString(text);
            return 0;
        }
        unsigned length;
        if (!isUsable()) {
            text = "[Invalid Object]";
            return 0;
        }
        if (getLength(length)) {
            text = "[error]";
            return 0;
        }
        if (length > MAXTEXT) {
            text = "[too many elements]";
            return 0;
        }
        String joined;
        for (unsigned i = 0; i < length; ++i) {
            if (i)
                joined += ',';
            if (getByIndex(i, element, nullptr)) {
                text = "[error]";
                return 0;
            }
            if (element.tag() != TYPE_UNDEFINED)
                joined += element.toString();
        }
        text = joined;
        return 0;
    });
    if (code)
        text.erase();
}

} // namespace QxCore
