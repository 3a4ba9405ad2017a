// The common base of live objects and live components: a reference count, an optional lock, the
// property table, a validity flag, and error texts that name a property.
#pragma once

#include "Base/QxLockable.h"
#include "Base/QxRefcountable.h"
#include "Live/QxLiveTypes.h"

namespace QxCore
{

class Error;
class LivePropertyManager;
class String;

class LiveBase : public Refcountable, public Lockable
{
public:
    LiveBase() = default;
    LiveBase(const LiveBase&) = delete;
    LiveBase& operator=(const LiveBase&) = delete;

    // An interface of this object by its id (InterfaceID), or null. No reference is added.
    virtual void* getAs(int id);
    virtual const void* getAs(int id) const;
    virtual void invalidate();
    virtual void revalidate();
    // The message of an error code with the property's text, or the argument, for "%1".
    virtual int getErrorText(String& text, int code, int id, bool numeric) const;
    virtual int getErrorText(String& text, int code, const String* argument) const;

    // The property's name, or a text that shows the class and the id; with numeric the id in
    // square brackets.
    int getPropertyText(String& text, int id, bool numeric) const;
    // Records a failure that is not recorded yet and returns code, so that get, put and call end
    // with "return setError(...)". error may be null.
    int setError(int code, int id, Error* error, bool numeric) const;

    bool isValid() const { return valid; }
    // Null for an object without a table of its own.
    LivePropertyManager* getPropertyManager() const { return propertyManager; }

    // A fresh id for a name made at run time; 0 once all seven million are used up.
    static int getNextID();

protected:
    // A derived class points this at its own manager, built over its static table.
    LivePropertyManager* propertyManager = nullptr;
    bool valid = true;
};

} // namespace QxCore
