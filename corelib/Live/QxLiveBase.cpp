#include "Live/QxLiveBase.h"

#include "Base/QxError.h"
#include "Base/QxGuarded.h"
#include "Live/QxLiveObject.h"

namespace QxCore
{
namespace
{

constexpr unsigned ALLMEMBERS =
    SELECT_METHODS | SELECT_READONLY | SELECT_READWRITE | LANGUAGE_SCRIPT;

bool isFourChars(unsigned id) { return (id & 0xF0F0F0F0) > 0x2020201F; }

} // namespace

void* LiveBase::getAs(int) { return nullptr; }
const void* LiveBase::getAs(int) const { return nullptr; }
void LiveBase::invalidate() { valid = false; }
void LiveBase::revalidate() { valid = true; }

int LiveBase::getErrorText(String& text, int code, int id, bool numeric) const
{
    String property;
    if (const int failure = getPropertyText(property, id, numeric)) {
        if (guarded([&] { return text.strip(), 0; }))
            text.erase();
        return failure;
    }
    return LiveBase::getErrorText(text, code, &property);
}

int LiveBase::getErrorText(String& text, int code, const String* argument) const
{
    const int result = guarded([&] {
        text.erase();
        QxGetErrorMsg(code, text);
        text.replaceAll("%1", argument ? *argument : String::emptyString(), 0);
        text.strip();
        return 0;
    });
    if (result)
        text.erase();
    return result;
}

int LiveBase::getPropertyText(String& text, int id, bool numeric) const
{
    const int result = guarded([&] {
        if (numeric) {
            text.print("[%lu]", id);
            return 0;
        }
        const auto* const object = static_cast<const LiveObject*>(getAs(AS_OBJECT));
        if (!object || !object->getNameForID(id, text, ALLMEMBERS))
            return 0;
        if (id == ID_FUNCTION) { // the object itself
            text = object->getClassName();
            return 0;
        }
        const unsigned short* const name = object->getClassName().units();
        if (id >= -9999 && id <= 9999)
            text.print("{LiveObject(\"%ls\").property(%ld)}", name, id);
        else if (isFourChars(id))
            text.print(" {LiveObject(\"%ls\").property('%c%c%c%c')}", name, id >> 24 & 0xFF,
                       id >> 16 & 0xFF, id >> 8 & 0xFF, id & 0xFF);
        else
            text.print("{LiveObject(\"%ls\").property(0x%08lx)}", name, id);
        return 0;
    });
    if (result)
        text.erase();
    return result;
}

int LiveBase::setError(int code, int id, Error* error, bool numeric) const
{
    if (code && error && !error->code()) {
        String property;
        getPropertyText(property, id, numeric);
        error->push(code, property, nullptr, true);
    }
    return code;
}

int LiveBase::getNextID()
{
    static int next = ID_DYNAMIC;
    return next < ID_CONSTRUCTOR ? next++ : 0;
}

} // namespace QxCore
