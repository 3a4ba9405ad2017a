#include "scripting/Function.h"

#include "Live/QxLiveObject.h"
#include "scripting/DataPool.h"
#include "scripting/RealEngine.h"
#include "scripting/WQContext.h"

#include <algorithm>

using namespace QxCore;

namespace QxScript
{

Function::Function(RealEngine& engine, int name) : Object(engine)
{
    setClass(CLASS_FUNCTION);
    setProtoProp(engine.getFunctionPrototype());
    callKind = NATIVE;
    nameID = name;
}

Function::Function(RealEngine& engine, Dispatcher& dispatcher, const PropInfo& info)
    : Function(engine, info.id)
{
    kind = (info.flags & 0xFFFF) | KIND_NATIVE;
    declaring = info.dispatcher;
    handler = info.handler;
    quick = info.quick;
    setDispatcher(&dispatcher);
    setLength(info.count);
}

Function::Function(RealEngine& engine, LiveObject& object, int name, int id)
    : Function(engine, name)
{
    kind = static_cast<int>(KIND_LIVE) | PROP_INSTANCE | PROP_METHOD;
    object.addRef();
    target = &object;
    liveID = id;
}

Function::~Function() { letGo(); }

void Function::letGo()
{
    declaring = nullptr;
    if (LiveObject* const object = std::exchange(target, nullptr))
        object->release();
}

void Function::erase()
{
    letGo();
    Object::erase();
}

void Function::invalidate()
{
    letGo();
    Object::invalidate();
}

void Function::invalidateClass(int itsClass)
{
    if (target && DataPool::get().add(target->getClassName()) == itsClass)
        erase();
}

// --- Names and the prototype of new objects

String Function::getName() const { return DataPool::get().getSymbol(nameID); }

void Function::setDisplayName(int id) { displayID = id; }

void Function::getScopeChain(TSimpleArray<Object>& chain) const { chain.clear(); }

Property* Function::propHasProperty(int id, bool ownOnly)
{
    if (id != SYM_PROTOTYPE || special & INVALID || !engine)
        return Object::propHasProperty(id, ownOnly);
    if (Property* const property = own(SYM_PROTOTYPE))
        return property;
    const ObjectRef made = ObjectRef::own(new Object(*engine));
    made->nameID = nameID;
    const bool isNativeClass = engine->getDispatcher(nameID);
    if (isNativeClass) {
        made->setClass(nameID);
        made->setID(ID_PROTOTYPE);
    }
    made->append(SYM_CONSTRUCTOR, Value::share(this), PROP_DONTENUM);
    made->isPrototype = true;
    return append(SYM_PROTOTYPE, Value::share(made.get()),
                  PROP_DONTENUM | PROP_DONTDELETE | (isNativeClass ? PROP_READONLY : 0));
}

Object* Function::getPrototype()
{
    const Property* const property = propHasProperty(SYM_PROTOTYPE, true);
    return property ? property->value.getObject() : nullptr;
}

void Function::setPrototype(Object& object)
{
    if (Property* const property = own(SYM_PROTOTYPE))
        assign(property->value, Value::share(&object));
    else
        append(SYM_PROTOTYPE, Value::share(&object), PROP_DONTENUM | PROP_DONTDELETE);
}

// --- Calls

// Live objects take the live objects behind script objects; functions pass as they are.
void unwrapArguments(const Array& args)
{
    for (unsigned i = 0; i < args.length(); ++i) {
        const ObjectRef object(asScript(args[i]).getObject());
        if (object && object->getClass() != CLASS_FUNCTION && object->getLiveObject())
            const_cast<Variant&>(args[i]).setLiveObject(object->getLiveObject(), 0);
    }
}

Value Function::call(Value self, const Value* args, int count)
{
    if (!engine)
        return Value();
    // Static ones have nothing to do with the object that they are called on.
    const bool isMethod = !(kind & PROP_STATIC) && kind & (PROP_SELFTONUMBER | PROP_SELFTOTEXT);
    const auto isPlain = [](Value arg) { return arg.tag < Value::OBJECT; };
    if (quick.handler && (quick.takesObjects || std::all_of(args, args + count, isPlain))) {
        if (isMethod && self.tag == Value::OBJECT)
            return call(Owned(primitiveOf(self, kind & PROP_SELFTOTEXT)), args, count);
        const Value answer = quick.handler(*engine, self, args, count);
        if (answer.tag != Value::HOLE)
            return answer;
    }
    NativeCall pieces(*engine, count);
    for (int i = 0; i < count; ++i) {
        if (args[i].tag == Value::OBJECT && kind & (PROP_ARGSTONUMBERS | PROP_ARGSTOTEXTS)) {
            const Owned primitive(primitiveOf(args[i], kind & PROP_ARGSTOTEXTS));
            toVariant(primitive, pieces.elements()[i]);
        } else {
            toVariant(args[i], pieces.elements()[i]);
        }
    }
    WQVariant& result = pieces.result();
    if (isMethod) {
        const Owned primitive(primitiveOf(self, kind & PROP_SELFTOTEXT));
        const int classID =
            self.tag == Value::OBJECT ? self.asObject()->getClass() : classOfPrimitive(self);
        toVariant(primitive, pieces.self());
        propCall(pieces.self(), classID, pieces.args(), result);
    } else {
        const ObjectRef object = ObjectRef::own(engine->makeThis(self));
        propCall(*object, pieces.args(), result);
    }
    // What a failed call has made can be long, and so can what others would make of it.
    return engine->getError().code() ? Value() : wrapResult(*engine, nullptr, result);
}

// Methods with PROP_INSTANCE work with objects of their class only.
bool Function::isInstance(const Dispatcher& serving, int classID)
{
    if (!(kind & PROP_INSTANCE) || serving.isClass(classID))
        return true;
    String text;
    text.print("%ls.%ls()", serving.getClass(0).units(), getName().units());
    engine->setExtError(Error(), ERR_WRONGCLASS, text);
    return false;
}

void Function::callNative(Dispatcher& serving, WQVariant target, const Array& args,
                          WQVariant& result, int code)
{
    WQVariant name;
    DataPool::get().getValue(nameID, name);
    Arguments record{declaring, engine, &target, &name, code, const_cast<Array*>(&args), &result};
    serving.call(record, handler);
}

void Function::propCall(Object& self, const Array& args, WQVariant& result)
{
    result.doErase();
    if (!engine)
        return;
    if (isStackUsed()) {
        engine->setError(ERR_STACKOVERRUN);
        return;
    }
    const ObjectRef held(this);
    if (kind & KIND_NATIVE) {
        Dispatcher* const serving = getDispatcher();
        if (!serving || !declaring) {
            engine->setError(ERR_INVALIDOBJECT);
            return;
        }
        const Locked locked(serving->lock);
        if (!isInstance(*serving, self.getClass()))
            return;
        callNative(*serving, WQVariant(self), args, result, CODE_CALL);
    } else if (kind & KIND_LIVE) {
        callLive(self, args, result);
    }
    if (engine)
        engine->deRefObject(result, true);
}

void Function::callLive(Object& self, const Array& args, WQVariant& result)
{
    const InterfacePtr<LiveObject> object(liveID == LIVE_SELF ? getLiveObject()
                                                              : self.getLiveObject());
    if (!object) {
        if (liveID != LIVE_SELF)
            engine->setError(ERR_NOMEMBER, getName(), -1, false);
        return;
    }
    const Locked locked(object->lock);
    if (object->flags & LiveObject::CHANGING && !isFixedMember(liveID) &&
        object->getType(liveID) != INFO_METHOD) {
        engine->setError(ERR_NOMEMBER, getName(), -1, false);
        return;
    }
    if (liveID == LIVE_TOSTRING) {
        String text;
        object->toString(text);
        result.setString(text);
        return;
    }
    if (liveID == LIVE_VALUEOF) {
        object->valueOf(result);
        if (result.tag() == TYPE_UNDEFINED)
            result.setLiveObject(object.get(), 0);
        return;
    }
    unwrapArguments(args);
    Error error;
    int code = target == object.get() ? object->call(liveID, args, result, &error) : ERR_WRONGCLASS;
    if (liveID == LIVE_SELF && (code == ERR_NOTFUNCTION || code == ERR_UNDEFINED))
        code = 0;
    if (!code || !engine)
        return;
    if (code == ERR_WRONGCLASS && !error.code()) {
        String text;
        text.print("%ls.%ls()", object->getClassName().units(), getName().units());
        error.push(code, text, nullptr, true);
    }
    engine->setExtError(error, code, nameID);
}

void Function::propCall(const WQVariant& self, int classID, const Array& args, WQVariant& result)
{
    result.doErase();
    if (!(kind & KIND_NATIVE) || !engine)
        return;
    if (isStackUsed()) {
        engine->setError(ERR_STACKOVERRUN);
        return;
    }
    Dispatcher* const serving = declaring ? declaring : engine->getDispatcher(classID);
    if (!serving) {
        engine->setError(ERR_NOTFUNCTION, getName(), -1, false);
        return;
    }
    const Locked locked(serving->lock);
    const ObjectRef held(this);
    if (isInstance(*serving, classID))
        callNative(*serving, self, args, result, CODE_CALL);
}

// --- Construction

void Function::propConstruct(Object& self, const Array& args, WQVariant& result, bool asFunction)
{
    if (!engine)
        return;
    if (isStackUsed()) {
        engine->setError(ERR_STACKOVERRUN);
        return;
    }
    const ObjectRef held(this), object(&self);
    if (kind & KIND_NATIVE)
        constructNative(self, args, result, asFunction ? CODE_CTORASCALL : CODE_CTOR);
    else if (kind & KIND_LIVE && liveID == LIVE_SELF)
        constructLive(self, args);
    else if (kind & KIND_LIVE)
        engine->setError(ERR_NOCONSTRUCTOR, getName(), -1, false);
}

void Function::constructNative(Object& self, const Array& args, WQVariant& result, int code)
{
    Dispatcher* const serving = getDispatcher();
    if (!serving || !declaring) {
        engine->setError(ERR_INVALIDOBJECT);
        return;
    }
    {
        const Locked locked(serving->lock);
        callNative(*serving, WQVariant(self), args, result, code);
    }
    if (result.tag() == TYPE_LIVEOBJECT) {
        engine->deRefObject(result, true);
        return;
    }
    if (result.tag() != TYPE_OBJECT || result.getObject())
        return;
    // The handler has only described the object.
    Root* const itsData = result.getObjectData();
    Object* found = engine->searchForObject(result);
    if (found) {
        result.setObject(found);
    } else {
        const int itsID = result.getObjectID();
        const int classID = DataPool::get().add(result.doToString(10));
        // Its constructor doesn't run: it may be this one.
        const ObjectRef made = ObjectRef::own(new Object(*engine));
        made->setClass(classID);
        made->setProtoProp(engine->getProtoChain(this));
        made->setID(itsID);
        result.setObject(*made);
        found = made.get();
    }
    if (found && itsData)
        found->setData(itsData);
}

void Function::constructLive(Object& self, const Array& args)
{
    LiveObject* made = nullptr;
    if (LiveObject::create(&made, getName(), LANGUAGE_SCRIPT) != 0) {
        engine->setError(ERR_NOCONSTRUCTOR, getName(), -1, false);
        return;
    }
    const auto object = InterfacePtr<LiveObject>::own(made);
    unwrapArguments(args);
    Error error;
    int code;
    {
        const Locked locked(object->lock);
        code = object->initialize(args, &error);
    }
    if (code)
        engine->setExtError(error, code, nameID);
    self.setLiveObject(object.get());
}

} // namespace QxScript
