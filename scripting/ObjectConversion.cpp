// What a script object is worth as a primitive, as a list of names, and as a function.
#include "common/Meanwhile.h"
#include "Live/QxLiveCollection.h"
#include "scripting/DataPool.h"
#include "scripting/Function.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"
#include "scripting/Reflection.h"
#include "scripting/WQContext.h"

#include <algorithm>
#include <unordered_set>

using namespace QxCore;

namespace QxScript
{

namespace
{

// A list of ids in which each stands once, however long it gets.
class IDSet
{
public:
    explicit IDSet(SimpleArray& ids) : ids(ids) {}

    void add(int id)
    {
        if (ids.size() < SHORT ? !isListed(id) : isNew(id))
            ids.append(id);
    }

private:
    static constexpr int SHORT = 16;

    bool isListed(int id) const
    {
        for (int i = 0; i < ids.size(); ++i)
            if (static_cast<int>(ids[i]) == id)
                return true;
        return false;
    }
    bool isNew(int id)
    {
        if (known.empty())
            for (int i = 0; i < ids.size(); ++i)
                known.insert(static_cast<int>(ids[i]));
        return known.insert(id).second;
    }

    SimpleArray& ids;
    std::unordered_set<int> known;
};

// Saves the engine's error while a host looks at an object, and reports what came up meanwhile.
class ErrorBracket
{
public:
    ErrorBracket(RealEngine& engine, Error* out)
        : engine(engine), saved(engine.getError()), out(out)
    {
        engine.clearError();
    }
    ErrorBracket(const ErrorBracket&) = delete;
    ErrorBracket& operator=(const ErrorBracket&) = delete;

    int end()
    {
        const int code = engine.getError().code();
        if (out)
            *out = engine.getError();
        engine.restoreError(saved);
        return code;
    }

private:
    RealEngine& engine;
    const Error saved;
    Error* const out;
};

} // namespace

// --- Primitives

bool Object::getDefaultValue(Variant& result, bool preferText)
{
    const Owned value(getDefaultValue(preferText));
    toVariant(value, result);
    return value->tag != Value::HOLE;
}

Value Object::getDefaultValue(bool preferText)
{
    if (!engine)
        return Value::hole();
    const ObjectRef self(this);
    if (const InterfacePtr<LiveObject> object(getLiveObject()); object) {
        const Locked locked(object->lock);
        Variant result;
        if (!preferText)
            object->valueOf(result);
        if (result.tag() == TYPE_UNDEFINED) {
            String text;
            object->toString(text);
            return Value(text);
        }
        return fromVariant(result);
    }
    const StackBound bound(StackBound::DEFAULT);
    if (isStackUsed()) {
        engine->setError(ERR_STACKOVERRUN);
        return Value::hole();
    }
    const int methods[] = {preferText ? SYM_TOSTRING : SYM_VALUEOF,
                           preferText ? SYM_VALUEOF : SYM_TOSTRING};
    for (const int method : methods) {
        const Owned function(get(method));
        if (function->tag != Value::OBJECT)
            continue;
        Owned result(function->asObject()->call(Value::object(this), nullptr, 0));
        if (result->tag != Value::OBJECT)
            return result.give();
    }
    engine->setError(ERR_NOVALUE, getClassName(), -1, false);
    return Value::hole();
}

// --- Names

// Own members in the order of their age. The empty name comes last.
void Object::addEnumProperties(Object& self, SimpleArray& ids, unsigned request)
{
    if ((id == ID_GLOBAL || id == ID_PROTOTYPE) && getDispatcher()) {
        Dispatcher& dispatcher = *getDispatcher();
        const Locked locked(dispatcher.lock);
        SimpleArray members;
        dispatcher.getEnumerableProperties(*engine, WQVariant(self), members, request);
        IDSet all(ids);
        for (int i = 0; i < members.size(); ++i)
            all.add(static_cast<int>(members[i]));
    }
    const InterfacePtr<LiveObject> object(getLiveObject());
    if (object) {
        const Locked locked(object->lock);
        SimpleArray members;
        if (const int code = object->enumerate(members, static_cast<int>(request))) {
            engine->setError(code);
            members.clear();
        }
        for (int i = 0; i < members.size(); ++i) {
            String name;
            object->getNameForID(static_cast<int>(members[i]), name, LANGUAGE_SCRIPT);
            if (!name.isEmpty())
                ids.append(DataPool::get().add(name));
        }
    }

    const auto isFunction = [request](const Value& value) {
        const Object* const object = request & ENUM_METHODS ? value.getObject() : nullptr;
        return object && object->callKind != NOTCALLABLE;
    };
    std::vector<std::pair<int, int>> own; // age and id
    for (const Property* property = properties; property; property = property->next) {
        if (property->isDeleted() || (request & ENUM_SCRIPTED && property->flags & PROP_NATIVE))
            continue;
        const bool isMethod = !(property->flags & ~PROP_COMPUTED) && isFunction(property->value);
        if (isListed(isMethod ? property->flags | PROP_METHOD : property->flags, request))
            own.emplace_back(property->sequence, property->id);
    }
    for (unsigned at = 0; at < elementCount(); ++at) {
        const Value* const value = element(at);
        if (value && isListed(isFunction(*value) ? PROP_METHOD : 0, request))
            own.emplace_back(sequenceOf(at), integerSymbol(static_cast<int>(at)));
    }
    std::sort(own.begin(), own.end());
    const auto isEmptyName = [](const std::pair<int, int>& entry) {
        return entry.second == SYM_EMPTY;
    };
    const bool hasEmptyName = std::any_of(own.begin(), own.end(), isEmptyName);
    const bool hasLength =
        std::any_of(own.begin(), own.end(),
                    [](const std::pair<int, int>& entry) { return entry.second == SYM_LENGTH; });
    own.erase(std::remove_if(own.begin(), own.end(), isEmptyName), own.end());
    if (!hasLength && request & ENUM_HIDDEN &&
        (isArray() || (object && object->getAs(AS_COLLECTION))))
        own.emplace_back(0, SYM_LENGTH);
    if (hasEmptyName)
        own.emplace_back(0, SYM_EMPTY);
    if (own.empty())
        return;
    IDSet all(ids);
    for (const auto& [age, each] : own)
        all.add(each);
}

void Object::getProperties(SimpleArray& ids, unsigned request)
{
    ids.clear();
    if (!engine)
        return;
    const ObjectRef self(this);
    addEnumProperties(*this, ids, request);
    if (request & ENUM_OWN) {
        constexpr unsigned ALL = ENUM_READONLY | ENUM_WRITABLE | ENUM_HIDDEN;
        if ((request & ALL) == ALL && !(request & ENUM_SCRIPTED) && id != ID_RECORD)
            ids.append(SYM_PROTO);
    } else {
        for (ObjectRef step(prototype); step; step = step->prototype)
            step->addEnumProperties(*this, ids, request);
    }
    // The global object stands for two classes, of which it carries one.
    if (id == ID_GLOBAL && engine->secondGlobalClass &&
        getDispatcher() == engine->secondGlobalClass) {
        const Meanwhile other(more->dispatcher, engine->globalClass);
        addEnumProperties(*this, ids, request);
    }
}

int Object::getObjectProperties(THashTable<Variant>& out, int request, Error* error) const
{
    if (!engine)
        return ERR_INVALIDOBJECT;
    auto& self = const_cast<Object&>(*this);
    const ObjectRef held(&self);
    ErrorBracket bracket(*engine, error);
    SimpleArray ids;
    self.getProperties(ids, request);
    for (int i = 0; i < ids.size(); ++i) {
        const int each = static_cast<int>(ids[i]);
        auto value = std::make_unique<WQVariant>();
        self.propGet(each, *value);
        if (engine->getError().code())
            break;
        const String name = DataPool::get().getSymbol(each);
        delete out.find(name, false);
        out.set(name, value.release(), false);
    }
    return bracket.end();
}

int Object::setObjectProperties(const THashTable<Variant>& in, Error* error)
{
    if (!engine)
        return ERR_INVALIDOBJECT;
    const ObjectRef held(this);
    ErrorBracket bracket(*engine, error);
    const THashTable<Variant> table(in);
    TSimpleArray<const String> names;
    table.getKeys(names);
    for (int i = 0; i < names.size() && !engine->getError().code(); ++i) {
        WQVariant value(*table.find(*names[i], false));
        engine->deRefObject(value, true);
        propPut(DataPool::get().add(*names[i]), value, true, 0);
    }
    return bracket.end();
}

bool Object::getArray(QxCore::Array& out) const
{
    if (!isArray())
        return false;
    auto& self = const_cast<Object&>(*this);
    const ObjectRef held(&self);
    for (unsigned at = 0; at < elementCount(); ++at) {
        if (const Value* const value = element(at))
            toVariant(*value, out[at]);
    }
    if (!hasLoose)
        return true;
    std::vector<int> ids;
    for (const Property* property = properties; property; property = property->next) {
        if (!property->isDeleted())
            ids.push_back(property->id);
    }
    for (const int each : ids) {
        unsigned at;
        if (isIndex(each, at)) {
            const Owned value(self.get(each));
            toVariant(value, out[at]);
        }
    }
    return true;
}

ClassInfo* Object::getClassInfo()
{
    ObjectData& data = edit();
    if (!data.classInfo)
        data.classInfo = new ScriptClassInfo(*this);
    data.classInfo->addRef();
    return data.classInfo;
}

// --- Operators and calls

bool Object::hasOperators()
{
    for (Object* step = this; step; step = step->prototype) {
        if (step->isInvalid())
            return false;
        if (step->more && step->more->operators > 0)
            return true;
        if (const LiveObject* const live = step->getLiveObject()) {
            const Locked locked(live->lock);
            if (live->hasOperators())
                return true;
        } else if (Dispatcher* const dispatcher = step->getDispatcher()) {
            const Locked locked(dispatcher->lock);
            if (dispatcher->hasOperators(step->classID))
                return true;
        }
    }
    return false;
}

Property* Object::findOperator(int operation)
{
    for (Object* step = this; step; step = step->prototype) {
        if (step->isInvalid())
            return nullptr;
        if (step->more && step->more->operators > 0) {
            Property* const property = step->own(operation);
            if (property && !property->isDeleted())
                return property;
        }
        if (const InterfacePtr<LiveObject> object(step->getLiveObject()); object) {
            const Locked locked(object->lock);
            const int liveID = OPERATOR_BITNOT + operation - OP_COMPLEMENT;
            if (object->hasOperators() && object->getType(liveID) == INFO_METHOD) {
                auto* const property =
                    new LiveObjectProperty(*step, *object, operation, liveID, INFO_METHOD);
                step->addProperty(*property, false);
                return property;
            }
        } else if (Dispatcher* const dispatcher = step->getDispatcher()) {
            const Locked locked(dispatcher->lock);
            const PropInfo* const info =
                dispatcher->hasOperators(step->classID)
                    ? dispatcher->findProperty(step->classID, *engine, operation, data, false)
                    : nullptr;
            if (info && info->flags & PROP_METHOD)
                return step->createProperty(*dispatcher, *info, operation);
        }
    }
    return nullptr;
}

Property* Object::findEmptyMethod()
{
    Property* last = nullptr;
    for (Object* step = this; step; step = step->prototype) {
        last = step->own(SYM_EMPTY);
        if (last && last->isDeleted())
            last = nullptr;
        if (last && last->flags & PROP_METHOD)
            return last;
        if (!step->isServing())
            continue;
        Dispatcher& dispatcher = *step->getDispatcher();
        const Locked locked(dispatcher.lock);
        const PropInfo* const info =
            dispatcher.findProperty(step->classID, *engine, SYM_EMPTY, data, true);
        if (info && info->flags & PROP_METHOD)
            return step->createProperty(dispatcher, *info, SYM_EMPTY);
    }
    return last;
}

Value Object::call(Value self, const Value* args, int count)
{
    if (!engine)
        return Value();
    Array list;
    for (int i = 0; i < count; ++i)
        toVariant(args[i], list[i]);
    WQVariant result;
    if (Object* const object = self.getObject())
        propCall(*object, list, result);
    else
        propCall(WQVariant(self), classOfPrimitive(self), list, result);
    return wrapResult(*engine, nullptr, result);
}

namespace
{

void refuseCall(const Object& object)
{
    const int name = object.nameID ? object.nameID : object.getClass();
    object.getEngine()->setError(ERR_NOTFUNCTION, DataPool::get().getSymbol(name), -1, false);
}

} // namespace

void Object::propCall(Object& self, const Array& args, WQVariant& result)
{
    if (!engine)
        return;
    if (const InterfacePtr<LiveObject> object(getLiveObject()); object) {
        const Locked locked(object->lock);
        unwrapArguments(args);
        Error error;
        if (const int code = object->call(Function::LIVE_SELF, args, result, &error))
            engine->setExtError(error, code, nameID);
        else
            engine->deRefObject(result, true);
        return;
    }
    if (Property* const method = findEmptyMethod()) {
        const Owned function(method->get(*this));
        if (function->tag == Value::OBJECT && function->asObject() != this) {
            function->asObject()->propCall(self, args, result);
            return;
        }
    }
    refuseCall(*this);
}

void Object::propCall(const WQVariant&, int, const Array&, WQVariant&)
{
    if (engine)
        refuseCall(*this);
}

void Object::propConstruct(Object&, const Array&, WQVariant&, bool)
{
    if (!engine)
        return;
    const String name = getClassName();
    engine->setError(ERR_NOCONSTRUCTOR, name.isEmpty() ? String("Variable") : name, -1, false);
}

} // namespace QxScript
