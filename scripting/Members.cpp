// Members of objects, by name and by index.
#include "scripting/Members.h"

#include "Live/QxLiveCollection.h"
#include "Live/QxLivePropertyManager.h"
#include "scripting/DataPool.h"
#include "scripting/Operands.h"
#include "scripting/Operations.h"
#include "Text/QxUnicode.h"

using namespace QxCore;

namespace QxScript
{

// --- Reading

void MemberSite::remember(const jsRunner& runner, Object* itsPrototype, Property* property,
                          bool newOnesAreFree) const
{
    epoch = runner.engine.getEpoch();
    prototype = itsPrototype;
    inherited = property;
    isFree = newOnesAreFree;
}

Value MemberSite::readSlowly(jsRunner& runner, Value base, bool mayBeMissing) const
{
    if (runner.status)
        return Value();
    if (base.tag != Value::OBJECT)
        return readPrimitive(runner, base, mayBeMissing);
    Object& object = *base.asObject();
    if (!object.special && object.isIndexed()) {
        if (const Property* const property = find(runner, object, object.own(id)))
            return keep(property->value);
    }
    if (object.special == Object::BOUND && (isLiveKnown(object) || searchLive(object)) &&
        liveType != INFO_METHOD) {
        const InterfacePtr<LiveObject> live(object.getLiveObject());
        WQVariant result;
        getLive(runner, *live, result);
        return runner.unlessFailed(wrapResult(runner.engine, nullptr, result));
    }
    Property* const property = object.propHasProperty(id, false);
    if (!property)
        return mayBeMissing ? Value() : readMissing(runner, object);
    const bool isInherited = property->owner != &object && !object.special;
    const Value result = property->get(object);
    // Methods of native classes are plain values once they have been read.
    if (isInherited && (property->flags & PROP_METHOD || !(property->flags & PROP_NATIVE)) &&
        !(property->flags & HARDREAD))
        remember(runner, object.getProtoProp(), property, false);
    return runner.unlessFailed(result);
}

void MemberSite::getLive(jsRunner& runner, LiveObject& live, WQVariant& result) const
{
    const Locked locked(live.lock);
    Error error;
    const int code = live.get(liveID, result, &error);
    if (code && code != ERR_UNDEFINED)
        runner.engine.setExtError(error, code, id);
}

Value MemberSite::read(jsRunner& runner, Value base, WQVariant& live) const
{
    if (runner.status || base.tag != Value::OBJECT || base.asObject()->special != Object::BOUND ||
        !isLiveKnown(*base.asObject()) || liveType == INFO_METHOD)
        return read(runner, base);
    const InterfacePtr<LiveObject> object(base.asObject()->getLiveObject());
    getLive(runner, *object, live);
    if (live.tag() == TYPE_LIVEOBJECT && !runner.status &&
        !Object::find(runner.engine, *live.getLiveObject()))
        return Value();
    const Value known = runner.unlessFailed(wrapResult(runner.engine, nullptr, live));
    live.doErase();
    return known;
}

Value MemberSite::readLive(jsRunner& runner, WQVariant& live) const
{
    LiveObject& object = *live.getLiveObject();
    if ((isLiveKnown(object) || searchLive(object)) && liveType != INFO_METHOD) {
        WQVariant result;
        getLive(runner, object, result);
        return runner.unlessFailed(wrapResult(runner.engine, nullptr, result));
    }
    const Owned wrapped(wrapResult(runner.engine, nullptr, live));
    return read(runner, wrapped);
}

Value MemberSite::readPrimitive(jsRunner& runner, Value base, bool mayBeMissing) const
{
    const int classID = classOfPrimitive(base);
    if (classID) {
        Object* const classPrototype = runner.engine.getClassPrototype(classID);
        if (classPrototype && isKnown(runner, classPrototype) && inherited &&
            !(inherited->flags & HARDREAD))
            return keep(inherited->value);
    }
    const ObjectRef object = ObjectRef::own(jsHelpGetAsObject(runner, base));
    return object ? readSlowly(runner, Value::object(object.get()), mayBeMissing) : Value();
}

// The host may know the value; then it is kept.
Value MemberSite::readMissing(jsRunner& runner, Object& object) const
{
    Callback* const callback = runner.engine.getCallback();
    if (!callback || runner.status)
        return Value();
    WQVariant name, answer;
    DataPool::get().getValue(id, name);
    if (!callback->undefinedError(runner.engine, WQVariant(object), name, answer) ||
        answer.tag() == TYPE_UNDEFINED)
        return Value();
    const Value kept = wrapResult(runner.engine, nullptr, answer);
    object.append(id, keep(kept), 0);
    return kept;
}

bool MemberSite::searchLive(const Object& object) const
{
    return !object.own(id) && searchLive(*object.getLiveObject());
}

bool MemberSite::searchLive(const LiveObject& live) const
{
    const LivePropertyManager* const itsTable = live.getPropertyManager();
    table = nullptr;
    if (!itsTable || live.flags & LiveObject::CHANGING || id == SYM_TOSTRING || id == SYM_VALUEOF)
        return false;
    const String name = DataPool::get().getSymbol(id);
    int tableID;
    InfoType tableType;
    if (live.getIDForName(name, liveID, liveType, LANGUAGE_SCRIPT) != 0 ||
        itsTable->getIDForName(name, tableID, tableType, LANGUAGE_SCRIPT) != 0 || tableID != liveID)
        return false;
    table = itsTable;
    return true;
}

int symbolOf(Value index)
{
    const int whole = indexOf(index);
    if (whole >= 0)
        return integerSymbol(whole);
    if (index.tag == Value::TEXT)
        return DataPool::get().add(index.asText());
    const Owned text(textOf(index));
    return DataPool::get().add(text->asText());
}

Value readIndexed(jsRunner& runner, Value base, Value index, int& id)
{
    if (runner.status)
        return Value();
    const ObjectRef object = ObjectRef::own(jsHelpGetAsObject(runner, base));
    if (!object)
        return Value();
    id = symbolOf(index);
    if (runner.status)
        return Value();
    const int at = indexOf(index);
    if (at >= 0 && object->special == Object::BOUND && !object->own(id)) {
        const InterfacePtr<LiveObject> live(object->getLiveObject());
        const Locked locked(live->lock);
        if (auto* const collection = static_cast<LiveCollection*>(live->getAs(AS_COLLECTION))) {
            WQVariant result;
            Error error;
            const int code = collection->getByIndex(static_cast<unsigned>(at), result, &error);
            if (code && code != ERR_UNDEFINED)
                runner.engine.setExtError(error, code, id);
            return runner.unlessFailed(wrapResult(runner.engine, nullptr, result));
        }
    }
    return runner.unlessFailed(object->get(id));
}

// --- Storing

void MemberSite::storeSlowly(jsRunner& runner, Object& object, Value value) const
{
    Owned held(value);
    if (id == SYM_LENGTH && object.isArray() && !object.special) {
        object.write(id, held.give());
        return;
    }
    if (object.special == Object::BOUND && (isLiveKnown(object) || searchLive(object)) &&
        liveType == INFO_READWRITE) {
        const InterfacePtr<LiveObject> live(object.getLiveObject());
        const Locked locked(live->lock);
        WQVariant passed(value);
        if (LiveObject* const inner = passed.getLiveObject())
            passed.setLiveObject(inner, 0);
        Error error;
        const int code = live->put(liveID, passed, &error);
        if (code && code != ERR_READONLY)
            runner.engine.setExtError(error, code, id);
        return;
    }
    if (!object.special && !object.data && !object.own(id) && !isIntegerSymbol(id)) {
        Property* const above = object.lookupProperty(id);
        const bool isShadowed =
            !above || (above->owner != &object && !(above->flags & PROP_READONLY) &&
                       (!above->isPredefined() || above->flags & PROP_METHOD));
        if (isShadowed && !runner.status) {
            remember(runner, object.getProtoProp(), nullptr, true);
            object.append(id, held.give(), 0);
            return;
        }
    }
    jsHelpStore(runner, object, id, held.give());
}

void storeIndexed(jsRunner& runner, Object& object, Value index, Value value)
{
    const int at = indexOf(index);
    if (at >= 0 && !object.special) {
        settle(value, integerSymbol(at));
        object.writeElement(static_cast<unsigned>(at), value);
        return;
    }
    Owned held(value);
    const int id = symbolOf(index);
    if (!runner.status)
        jsHelpStore(runner, object, id, held.give());
}

namespace
{

template<class Target> class jsOpProperty : public jsOpcode
{
public:
    jsOpProperty(Target target, int id) : target(std::move(target)), member(id) {}

    Value value(jsRunner& runner) const override
    {
        if constexpr (std::is_same_v<Target, AnyOperand>) {
            WQVariant live;
            const Owned base(target.source->valueOrLive(runner, live));
            return live.tag() == TYPE_UNDEFINED ? member.read(runner, base)
                                                : member.readLive(runner, live);
        } else {
            const Operated<Target> base(target, runner);
            return member.read(runner, base);
        }
    }
    Value valueOrLive(jsRunner& runner, WQVariant& live) const override
    {
        const Operated<Target> base(target, runner);
        return member.read(runner, base, live);
    }
    void getCallee(jsRunner& runner, Callee& callee) const override
    {
        Operated<Target> base(target, runner);
        callee.self = base.give();
        const Value self = callee.self;
        if (self.tag == Value::OBJECT && self.asObject()->special == Object::BOUND) {
            callee.liveMethod = member.findLiveMethod(*self.asObject());
            callee.symbol = member.id;
        }
        if (!callee.liveMethod)
            callee.function = member.read(runner, self, true);
    }
    void genName(String& text) const override;
    Operand asOperand() const override
    {
        return {Operand::MEMBER, member.id, {}, target.source.get()};
    }
    bool isReference() const override { return true; }
    void store(jsRunner& runner, Value value) const override
    {
        Owned held(value);
        const Operated<Target> base(target, runner);
        if (base->tag == Value::OBJECT) {
            member.store(runner, *base->asObject(), held.give());
        } else if (!runner.status) {
            const ObjectRef object = ObjectRef::own(jsHelpGetAsObject(runner, base));
            if (object)
                member.store(runner, *object, held.give());
        }
    }
    bool getRef(jsRunner& runner, PropRef& ref) const override
    {
        const Operated<Target> base(target, runner);
        if (runner.status)
            return false;
        ref.object = ObjectRef::own(jsHelpGetAsObject(runner, base));
        ref.id = member.id;
        return ref.object.get();
    }

protected:
    const Target target;
    const MemberSite member;
};

template<class Target> void jsOpProperty<Target>::genName(String& text) const
{
    target.source->genName(text);
    const String name = DataPool::get().getSymbol(member.id);
    if (DataPool::isName(name)) {
        text += '.';
        text += name;
        return;
    }
    String shown = name;
    if (!DataPool::get().isNumber(member.id)) {
        shown.replaceAll("\"", "\\\"", 0);
        shown.insert("\"", 0);
        shown += '"';
    }
    text += '[';
    text += shown;
    text += ']';
}

// "length" of arrays and texts.
template<class Target> class jsOpLength : public jsOpProperty<Target>
{
public:
    explicit jsOpLength(Target target) : jsOpProperty<Target>(std::move(target), SYM_LENGTH) {}

    Value value(jsRunner& runner) const override
    {
        const Operated<Target> base(this->target, runner);
        if (base->tag == Value::TEXT)
            return Value(base->asText().length());
        if (base->tag == Value::OBJECT && !base->asObject()->special) {
            if (base->asObject()->isArray())
                return Value::compact(base->asObject()->getLength());
            const Owned text(unwrapped(base, CLASS_STRING));
            if (text->tag == Value::TEXT)
                return Value(text->asText().length());
        }
        return this->member.read(runner, base);
    }
};

template<class Target, class Key> class jsOpIndex : public jsOpcode
{
public:
    jsOpIndex(Target target, Key key) : target(std::move(target)), key(std::move(key)) {}

    Value value(jsRunner& runner) const override
    {
        const Operated<Target, !Target::OWNS && Key::OWNS> base(target, runner);
        if (Key::OWNS && base->tag != Value::OBJECT && !classOfPrimitive(base))
            return readIndexed(runner, base, Value(), lastID); // fails; the index isn't evaluated
        const Operated<Key> index(key, runner);
        if (base->tag == Value::OBJECT && !base->asObject()->special) {
            const int at = indexOf(index);
            if (at >= 0) {
                lastID = integerSymbol(at);
                if (const Value* const element =
                        base->asObject()->element(static_cast<unsigned>(at)))
                    return keep(*element);
            }
        } else if (base->tag == Value::TEXT) {
            const int at = indexOf(index);
            if (at >= 0 && at < base->asText().length()) {
                lastID = integerSymbol(at);
                return textOfUnit(base->asText()[at]);
            }
        }
        return readIndexed(runner, base, index, lastID);
    }

    void getCallee(jsRunner& runner, Callee& callee) const override
    {
        PropRef ref;
        if (!getRef(runner, ref))
            return;
        callee.function = ref.object->get(ref.id);
        callee.self = Value::object(ref.object.give());
    }
    void genName(String& text) const override
    {
        target.source->genName(text);
        text += '[';
        text += DataPool::get().getSymbol(lastID);
        text += ']';
    }
    bool isReference() const override { return true; }
    void store(jsRunner& runner, Value value) const override
    {
        Owned held(value);
        const Operated<Target, !Target::OWNS && Key::OWNS> base(target, runner);
        if (base->tag != Value::OBJECT) {
            const ObjectRef object =
                ObjectRef::own(runner.status ? nullptr : jsHelpGetAsObject(runner, base));
            if (object)
                drop(key.source->value(runner)); // what a primitive is given is lost
            return;
        }
        const Operated<Key> index(key, runner);
        if (Key::OWNS && runner.status)
            return;
        Object& object = *base->asObject();
        const int at = indexOf(index);
        Value* const element = at >= 0 && !object.special && !isUnsettled(value)
                                   ? object.element(static_cast<unsigned>(at))
                                   : nullptr;
        if (element)
            assign(*element, held.give());
        else
            storeIndexed(runner, object, index, held.give());
    }
    bool getRef(jsRunner& runner, PropRef& ref) const override
    {
        const Operated<Target> base(target, runner);
        if (runner.status)
            return false;
        ref.object = ObjectRef::own(jsHelpGetAsObject(runner, base));
        if (!ref.object)
            return false;
        const Operated<Key> index(key, runner);
        if (runner.status)
            return false;
        ref.id = lastID = symbolOf(index);
        return !runner.status;
    }

private:
    const Target target;
    const Key key;
    mutable int lastID = SYM_EMPTY; // of the last member, for messages
};

} // namespace

OpPtr makeProperty(OpPtr object, int id)
{
    if (isIntegerSymbol(id)) // a[0]
        return makeIndex(std::move(object), makeConstant(Variant(id & SYMBOL_INDEXMASK)));
    return withTarget(std::move(object), [id](auto target) -> OpPtr {
        if (id == SYM_LENGTH)
            return std::make_unique<jsOpLength<decltype(target)>>(std::move(target));
        return std::make_unique<jsOpProperty<decltype(target)>>(std::move(target), id);
    });
}

OpPtr makeIndex(OpPtr object, OpPtr index)
{
    return withTarget(std::move(object), [&index](auto target) {
        return withOperand(std::move(index), [&target](auto key) -> OpPtr {
            return std::make_unique<jsOpIndex<decltype(target), decltype(key)>>(std::move(target),
                                                                                std::move(key));
        });
    });
}

} // namespace QxScript
