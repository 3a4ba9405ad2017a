// Making script objects, finding those that values name, and collecting the others.
#include "Base/QxError.h"
#include "Files/QxFileSpec.h"
#include "Files/QxFileWrapper.h"
#include "Live/QxLiveObject.h"
#include "RegExp/QxRegExp.h"
#include "scripting/DataPool.h"
#include "scripting/EngineGuard.h"
#include "scripting/Runner.h"
#include "Values/QxPoint.h"

#include <algorithm>
#include <tuple>

using namespace QxCore;

namespace QxScript
{

// --- Making

void RealEngine::makeObject(WQVariant& result, int classID, const Array* args, Object* constructor)
{
    const ObjectRef made = ObjectRef::own(new Object(*this));
    made->setClass(classID);
    result.setObject(made.get());
    if (classID == CLASS_OBJECT && (!args || !args->length()))
        return;
    Value known;
    if (!constructor && global)
        global->read(classID, known);
    const Owned held(known);
    if (!constructor)
        constructor = known.getObject();
    if (!constructor)
        return;
    made->setProtoProp(getProtoChain(constructor));
    if (!constructor->asFunction())
        return;
    const Array none;
    WQVariant answer(*made);
    constructor->propConstruct(*made, args ? *args : none, answer, false);
    if (answer.tag() == TYPE_OBJECT && answer.getObject() && answer.getObject() != made.get())
        result = answer;
}

Object* RealEngine::getClassPrototype(int classID)
{
    if (classID < CLASS_ARRAY || classID > CLASS_LIVEOBJECT) {
        const Owned constructor(global ? global->get(classID) : Value());
        return getProtoChain(constructor->getObject());
    }
    ClassPlace& place = classPlaces[classID - CLASS_ARRAY];
    if (place.epoch != epoch) {
        const Owned constructor(global ? global->get(classID) : Value());
        place.prototype = getProtoChain(constructor->getObject());
        place.epoch = epoch;
    }
    return place.prototype;
}

Object* RealEngine::quickMakeObject(int classID)
{
    auto* const made = new Object(*this);
    if (classID != CLASS_OBJECT) {
        made->classID = made->nameID = classID;
        made->setProtoProp(getClassPrototype(classID));
    }
    return made;
}

void RealEngine::quickMakeObject(WQVariant& result, int classID)
{
    const ObjectRef made = ObjectRef::own(quickMakeObject(classID));
    result.setObject(made.get());
}

void RealEngine::makeErrorObject(WQVariant& result)
{
    String text, className;
    Error::getErrorDefinition(getError().code(), text, className);
    if (className.isEmpty())
        className = "Error";
    const int id = DataPool::get().add(className);
    const Owned constructor(global ? global->get(id) : Value());
    makeObject(result, id, nullptr, constructor->getObject());
}

Value RealEngine::makeArray(Value* elements, int count)
{
    struct Rest {
        ~Rest()
        {
            for (; first < last; ++first)
                drop(*first);
        }
        Value* first;
        Value* const last;
    } rest{elements, elements + count};
    ObjectRef made = ObjectRef::own(quickMakeObject(CLASS_ARRAY));
    if (count)
        made->growElements(static_cast<unsigned>(count));
    for (unsigned i = 0; rest.first < rest.last; ++i) {
        made->appendElement(i, *rest.first);
        ++rest.first;
    }
    return Value::object(made.give());
}

void RealEngine::makeArray(const Array& elements, Variant& result)
{
    const ObjectRef made = ObjectRef::own(quickMakeObject(CLASS_ARRAY));
    for (unsigned i = 0; i < elements.length(); ++i) {
        WQVariant element(elements[i]);
        deRefObject(element, true);
        made->writeElement(i, fromVariant(element));
    }
    asScript(result).setObject(made.get());
}

Value RealEngine::makeRegExp(const RegExp& pattern)
{
    ObjectRef made = ObjectRef::own(quickMakeObject(CLASS_REGEXP));
    setRegExp(*made, pattern);
    return Value::object(made.give());
}

void RealEngine::setRegExp(Object& object, const RegExp& pattern)
{
    static const int global = DataPool::get().add("global");
    static const int ignoreCase = DataPool::get().add("ignoreCase");
    static const int multiline = DataPool::get().add("multiline");
    static const int source = DataPool::get().add("source");
    static const int lastIndex = DataPool::get().add("lastIndex");
    constexpr int FIXED = PROP_READONLY | PROP_DONTENUM | PROP_DONTDELETE;
    object.getValue().setRegExp(pattern);
    const int bits = pattern.getFlags();
    const std::tuple<int, Value, int> properties[] = {
        {global, Value((bits & RegExp::GLOBAL) != 0), FIXED},
        {ignoreCase, Value((bits & RegExp::IGNORE_CASE) != 0), FIXED},
        {multiline, Value((bits & RegExp::MULTILINE) != 0), FIXED},
        {source, Value(pattern.getPattern()), FIXED},
        {lastIndex, Value(0), PROP_DONTENUM | PROP_DONTDELETE},
    };
    for (const auto& [id, value, propertyFlags] : properties) {
        if (Property* const property = object.own(id))
            assign(property->value, value);
        else
            object.append(id, value, propertyFlags);
    }
}

const RegExp* RealEngine::getRegExp(const Variant& value)
{
    if (value.tag() == TYPE_REGEXP)
        return value.getRegExp();
    Object* const object = asScript(value).getObject();
    return object && object->getClass() == CLASS_REGEXP ? object->getValue().getRegExp() : nullptr;
}

Object* RealEngine::makeThis(Value self)
{
    if (Object* const object = self.getObject()) {
        ++object->refCount;
        return object;
    }
    if (const int classID = classOfPrimitive(self)) {
        ObjectRef made = ObjectRef::own(quickMakeObject(classID));
        toVariant(self, made->getValue());
        return made.give();
    }
    ++global->refCount;
    return global;
}

// --- Finding

Object* RealEngine::searchForObject(const Variant& value)
{
    if (value.tag() != TYPE_OBJECT)
        return nullptr;
    if (Object* const object = asScript(value).getObject())
        return object;
    const int id = value.getObjectID();
    if (id == ID_GLOBAL)
        return global;
    return id ? Object::find(*this, DataPool::get().add(value.doToString(10)), id)
              : Object::find(*this, value.getObjectData());
}

bool RealEngine::findObject(Variant& value, bool wrap)
{
    bool isFound = false;
    guarded([&] {
        if (wrap)
            deRefObject(value, true);
        else if (Object* const object = searchForObject(value))
            asScript(value).setObject(object);
        isFound = value.tag() == TYPE_OBJECT && value.getStubObject();
    });
    return isFound;
}

// Every live object has one script object, as long as anybody knows either.
void RealEngine::wrapLiveObject(Variant& value)
{
    const InterfacePtr<LiveObject> live(value.getLiveObject());
    if (Object* const known = Object::find(*this, *live)) {
        asScript(value).setObject(known);
        return;
    }
    Object* const constructor = getGlobalCtor(value);
    const ObjectRef made = ObjectRef::own(quickMakeObject(CLASS_OBJECT));
    made->setLiveObject(live.get());
    if (constructor)
        made->setProtoProp(getProtoChain(constructor));
    asScript(value).setObject(made.get());
}

void RealEngine::deRefObject(Variant& value, bool wrap)
{
    if (value.tag() <= TYPE_STRING)
        return;
    if (!global)
        reset();
    if (!global)
        return;
    switch (value.tag()) {
    case TYPE_OBJECT: {
        Root* const itsData = value.getObjectData();
        if (asScript(value).getObject())
            return;
        if (Object* const known = searchForObject(value)) {
            asScript(value).setObject(known);
            if (itsData)
                known->setData(itsData);
            return;
        }
        if (!wrap)
            return;
        const int itsID = value.getObjectID();
        const int classID = DataPool::get().add(value.doToString(10));
        Object* const constructor = getGlobalCtor(value);
        makeObject(asScript(value), classID, nullptr, nullptr);
        Object* const made = asScript(value).getObject();
        made->setID(itsID);
        if (itsData)
            made->setData(itsData);
        made->setProtoProp(getProtoChain(constructor));
        return;
    }
    case TYPE_UNITVALUE:
        value.convert(TYPE_LIVEOBJECT);
        [[fallthrough]];
    case TYPE_LIVEOBJECT:
        wrapLiveObject(value);
        return;
    case TYPE_POINT:
    case TYPE_RECT:
        value.convert(TYPE_ARRAY);
        [[fallthrough]];
    case TYPE_ARRAY: {
        const Array elements(*value.getArray());
        makeArray(elements, value);
        return;
    }
    case TYPE_FILESPEC: {
        if (!getDispatcher("File"))
            return;
        const FileSpec spec(*value.getFileSpec());
        constexpr int FOLDER = 2;
        const bool isFolder = spec.getAttributes(nullptr, nullptr) & FOLDER;
        makeObject(asScript(value), DataPool::get().add(isFolder ? "Folder" : "File"), nullptr,
                   nullptr);
        value.setObjectData(new FileWrapper(spec));
        return;
    }
    case TYPE_REGEXP: {
        const Owned made(makeRegExp(*value.getRegExp()));
        toVariant(made, value);
        return;
    }
    default:
        return;
    }
}

void RealEngine::resolve(const Array& args)
{
    for (unsigned i = 0; i < args.length(); ++i)
        deRefObject(const_cast<Variant&>(args[i]), true);
}

// --- Primitives

void RealEngine::toScalar(WQVariant& value, bool preferText)
{
    if (value.tag() != TYPE_OBJECT || !value.getObject())
        return;
    const Owned result(toScalar(fromVariant(value), preferText));
    toVariant(result, value);
}

Value RealEngine::toScalar(Value value, bool preferText)
{
    if (value.tag != Value::OBJECT)
        return value;
    const Owned held(value);
    const Value primitive = value.asObject()->getDefaultValue(preferText);
    if (primitive.tag != Value::OBJECT && primitive.tag != Value::HOLE)
        return primitive;
    drop(primitive);
    setError(ERR_NOVALUE, value.asObject()->getClassName(), -1, false);
    return Value();
}

// An object's own toString and valueOf are scripts, which run as all others do.
bool RealEngine::convertToScalar(Variant& value, bool preferText)
{
    return guarded([&] {
        if (const ObjectRef object = resolveObject(value, false))
            exec(CODE_VALUE, *object, *object, Array(), asScript(value),
                 preferText ? RUN_TEXTRESULT : RUN_PLAINRESULT, 0);
    });
}

// --- Removing and listing

void RealEngine::invalidateObject(const Variant& object)
{
    Object* const found = global ? searchForObject(object) : nullptr;
    if (found)
        found->invalidate();
}

void RealEngine::deleteObject(const Variant& object)
{
    Object* const found = global ? searchForObject(object) : nullptr;
    if (!found || (found->id >= ID_RECORD && found->id <= ID_GLOBAL))
        return;
    {
        const ObjectRef held(found);
        global->deleteObject(*found);
    }
    const_cast<Variant&>(object).doErase();
    if (!gcLocks)
        Object::gc(*this);
    planGC();
}

void RealEngine::deleteProperties(const Variant& object, int mode)
{
    if (Object* const found = searchForObject(object))
        found->deleteProperties(std::clamp(mode, 0, 2));
}

void RealEngine::enumProperties(const Variant& object, SimpleArray& ids)
{
    ids.clear();
    guarded([&] {
        if (Object* const found = searchForObject(object))
            found->getProperties(ids, ENUM_FORIN);
    });
}

bool RealEngine::protectObject(const Variant& object)
{
    WQVariant value(object);
    deRefObject(value, false);
    Object* const found = value.getObject();
    if (found)
        ++found->refCount;
    return found;
}

bool RealEngine::unprotectObject(const Variant& object)
{
    WQVariant value(object);
    deRefObject(value, false);
    Object* const found = value.getObject();
    if (found)
        --found->refCount; // value has another one
    return found;
}

// --- Collections

bool RealEngine::lockGC(bool lock)
{
    if (lock)
        ++gcLocks;
    else if (gcLocks)
        --gcLocks;
    return gcLocks;
}

void RealEngine::gc()
{
    if (getCallback() && !getCallback()->garbageCollecting(*this))
        return;
    Object::gc(*this);
    planGC();
}

void RealEngine::checkGC()
{
    if (!gcLocks && (flags & ENGINE_COLLECT || objectCount > collectAbove))
        gc();
}

// Small heaps are collected when they have grown by 300 objects, larger ones when they have
// doubled.
void RealEngine::planGC() { collectAbove = objectCount + std::max(300, objectCount); }

void RealEngine::makeWorkspaces()
{
    for (RuntimeEnv* frame = running; frame; frame = frame->previous)
        frame->getWorkspace();
}

// --- What calls need

void StackSlots::refuse()
{
    count = 0;
    values = nullptr;
    engine.setError(ERR_STACKOVERRUN);
}

void StackSlots::allocate()
{
    values = static_cast<Value*>(Heap::operator new(sizeof(Value) * count));
}

NativeCall::NativeCall(RealEngine& engine, int count) : engine(engine), count(count)
{
    if (engine.piecesInUse == engine.pieces.size())
        engine.pieces.push_back(std::make_unique<NativePieces>());
    pieces = engine.pieces[engine.piecesInUse].get();
    if (count > pieces->capacity) {
        const int capacity = std::max(count, 8);
        pieces->elements.reset(new WQVariant[capacity]);
        pieces->capacity = capacity;
    }
    ++engine.piecesInUse;
}

NativeCall::~NativeCall()
{
    // A handler that changed the list has made one of its own.
    if (count && &std::as_const(pieces->args)[0] != pieces->elements.get())
        pieces->args = Array();
    for (int i = 0; i < count; ++i)
        pieces->elements[i].doErase();
    pieces->self.doErase();
    pieces->result.doErase();
    --engine.piecesInUse;
}

const Array& NativeCall::args()
{
    pieces->args.setStaticData(pieces->elements.get(), count);
    return pieces->args;
}

} // namespace QxScript
