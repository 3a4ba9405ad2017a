// What can be called: a method of a native class, a method of a live object, or neither (the
// constructor of a class that hosts fill). Functions written in script are a jsFunction.
#pragma once

#include "scripting/Dispatcher.h"
#include "scripting/Object.h"

namespace QxScript
{

class Script;
class ScopeInfo;

class Function : public Object
{
public:
    // The ids of live members with a fixed meaning.
    static constexpr int LIVE_SELF = QxCore::ID_FUNCTION; // the live object itself, called
    static constexpr int LIVE_VALUEOF = 0x1FF1FFFE;
    static constexpr int LIVE_TOSTRING = 0x1FF1FFFF;
    static bool isFixedMember(int liveID) { return (liveID & ~0xFFFF) == LIVE_SELF; }

    enum Kind : int {
        KIND_NATIVE = 0x80000, // the low 16 bits are the member's PropertyFlag
        KIND_LIVE = 0x100000,
    };

    Function(RealEngine& engine, int nameID);
    Function(RealEngine& engine, Dispatcher& dispatcher, const PropInfo& info);
    Function(RealEngine& engine, QxCore::LiveObject& target, int nameID, int liveID);
    ~Function() override;

    Function* asFunction() override { return this; }
    Property* propHasProperty(int id, bool ownOnly) override;
    Value call(Value self, const Value* args, int count) override;
    void propCall(Object& self, const QxCore::Array& args, WQVariant& result) override;
    void propCall(const WQVariant& self, int classID, const QxCore::Array& args,
                  WQVariant& result) override;
    void propConstruct(Object& self, const QxCore::Array& args, WQVariant& result,
                       bool asFunction) override;
    void erase() override;
    void invalidate() override;
    void invalidateClass(int classID) override;

    // Null for functions that aren't written in script.
    virtual void getScopeChain(QxCore::TSimpleArray<Object>& chain) const;
    virtual Script* getScript() const { return nullptr; }
    virtual const ScopeInfo* getScopeInfo() const { return nullptr; }

    // The object in the property "prototype", which new objects inherit from; null when there is
    // none. Not to be mixed up with the function's own getProtoProp.
    Object* getPrototype();
    void setPrototype(Object& object);
    void setDisplayName(int id);
    int getDisplayName() const { return displayID ? displayID : nameID; }
    QxCore::String getName() const;
    void refuseNew() { kind = KIND_LIVE; } // of a class whose objects come from the host alone

private:
    void callNative(Dispatcher& serving, WQVariant target, const QxCore::Array& args,
                    WQVariant& result, int code);
    void callLive(Object& self, const QxCore::Array& args, WQVariant& result);
    void constructNative(Object& self, const QxCore::Array& args, WQVariant& result, int code);
    void constructLive(Object& self, const QxCore::Array& args);
    void letGo(); // of the class or the live object
    bool isInstance(const Dispatcher& serving, int classID);

    int displayID = 0; // the first name that it was stored under
    int kind = 0;
    // Of a native method
    Dispatcher* declaring = nullptr;
    Handler handler = nullptr;
    QuickEntry quick;
    // Of a live object's method
    QxCore::LiveObject* target = nullptr; // one reference
    int liveID = 0;
};

// Puts live objects in place of the script objects that are bound to one, in the caller's list.
void unwrapArguments(const QxCore::Array& args);

} // namespace QxScript
