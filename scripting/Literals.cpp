// Array, object and regular-expression literals, and functions as values.
#include "Live/QxLiveObject.h"
#include "RegExp/QxRegExp.h"
#include "scripting/DataPool.h"
#include "scripting/Evaluation.h"
#include "scripting/Operations.h"
#include "scripting/ScriptFunction.h"
#include "scripting/Statements.h"

#include <optional>

using namespace QxCore;

namespace QxScript
{

namespace
{

class jsOpArray : public jsOpcode
{
public:
    explicit jsOpArray(OpList elements) : elements(std::move(elements)) {}

    Value value(jsRunner& runner) const override
    {
        StackSlots values(runner.engine, static_cast<int>(elements.size()));
        if (!values)
            return Value();
        for (size_t i = 0; i < elements.size(); ++i) {
            if (elements[i])
                values.values[i] = elements[i]->value(runner);
            if (runner.status)
                return Value();
        }
        const int count = values.count;
        values.forget();
        return runner.engine.makeArray(values.values, count);
    }
    void genName(String& text) const override
    {
        text += '[';
        for (const OpPtr& element : elements) {
            if (&element != &elements.front())
                text += ',';
            if (element)
                element->genName(text);
        }
        text += ']';
    }

private:
    const OpList elements;
};

class jsOpObject : public jsOpcode
{
public:
    jsOpObject(int classID, std::vector<ObjectMember> members)
        : classID(classID), members(std::move(members))
    {
    }

    Value value(jsRunner& runner) const override
    {
        // A host may serve the class. That it doesn't is asked once.
        if (!isOurs) {
            LiveObject* live = nullptr;
            const String name = DataPool::get().getSymbol(classID);
            if (LiveObject::create(&live, name, LANGUAGE_SCRIPT) == 0)
                return makeLive(runner, *InterfacePtr<LiveObject>::own(live));
            isOurs = true;
        }
        if (classID == CLASS_OBJECT)
            return fill(runner, ObjectRef::own(new Object(runner.engine)));
        if (!runner.engine.getDispatcher(classID))
            return runner.fail(ERR_NOTOBJECT, classID);
        WQVariant made;
        const Array none;
        runner.engine.makeObject(made, classID, &none, nullptr);
        return made.getObject() ? fill(runner, ObjectRef(made.getObject())) : Value();
    }

    void genName(String& text) const override
    {
        text += '{';
        for (const ObjectMember& member : members) {
            if (&member != &members.front())
                text += ',';
            text += DataPool::get().getSymbol(member.id);
            text += ':';
            member.value->genName(text);
        }
        text += '}';
    }

private:
    Value fill(jsRunner& runner, const ObjectRef& object) const
    {
        for (const ObjectMember& member : members) {
            const Value value = member.value->value(runner);
            if (value.tag == Value::UNDEFINED && runner.status)
                return Value();
            settle(value, member.id);
            if (isIntegerSymbol(member.id))
                object->write(member.id, value);
            else
                object->append(member.id, value, 0);
        }
        return Value::share(object.get());
    }

    Value makeLive(jsRunner& runner, LiveObject& live) const
    {
        WQVariant made(live, 0);
        runner.engine.deRefObject(made, true);
        const Array none;
        Error error;
        if (const int code = live.initialize(none, &error)) {
            runner.engine.setExtError(error, code, "constructor");
            return Value();
        }
        for (const ObjectMember& member : members) {
            const Owned value(member.value->value(runner));
            if (runner.status)
                return Value();
            const String name = DataPool::get().getSymbol(member.id);
            int id = 0;
            InfoType type = INFO_UNKNOWN;
            Error problem;
            int code = live.getIDForName(name, id, type, LANGUAGE_SCRIPT);
            if (!code && type != INFO_READWRITE && runner.engine.flags & ENGINE_STRICT)
                code = ERR_READONLY;
            if (!code)
                code = live.put(id, WQVariant(value), &problem);
            if (code) {
                runner.engine.setExtError(problem, code, name);
                return Value();
            }
        }
        return fromVariant(made);
    }

    const int classID;
    const std::vector<ObjectMember> members;
    mutable bool isOurs = false;
};

// Compiled when it is first met. Each evaluation makes an object of its own.
class jsOpRegExp : public jsOpcode
{
public:
    jsOpRegExp(const String& pattern, const String& flags) : pattern(pattern), flags(flags) {}

    Value value(jsRunner& runner) const override
    {
        if (!compiled) {
            int bits = 0;
            for (int i = 0; i < flags.length(); ++i) {
                const int bit = flags[i] == 'g'   ? RegExp::GLOBAL
                                : flags[i] == 'i' ? RegExp::IGNORE_CASE
                                : flags[i] == 'm' ? RegExp::MULTILINE
                                                  : 0;
                if (!bit)
                    return runner.fail(ERR_SYNTAX);
                bits |= bit;
            }
            const RegExp made(pattern, bits);
            if (!made.good())
                return runner.fail(ERR_SYNTAX);
            compiled = made;
        }
        return runner.engine.makeRegExp(*compiled);
    }
    void genName(String& text) const override
    {
        text += '/';
        text += pattern;
        text += '/';
        text += flags;
    }

private:
    const String pattern, flags;
    mutable std::optional<RegExp> compiled;
};

class jsOpFunctionDecl : public jsOpcode
{
public:
    explicit jsOpFunctionDecl(std::unique_ptr<jsOpFunction> function)
        : function(std::move(function))
    {
    }

    Value value(jsRunner& runner) const override
    {
        return Value::object(new jsFunction(runner.engine, *runner.function.getScript(), *function,
                                            &runner.getWorkspace(), false));
    }
    void genName(String& text) const override
    {
        text += "function";
        if (function->info->nameID) {
            text += ' ';
            text += DataPool::get().getSymbol(function->info->nameID);
        }
        text += "(){}";
    }

private:
    const std::unique_ptr<jsOpFunction> function;
};

} // namespace

OpPtr makeArray(OpList elements) { return std::make_unique<jsOpArray>(std::move(elements)); }

OpPtr makeObject(int classID, std::vector<ObjectMember> members)
{
    return std::make_unique<jsOpObject>(classID, std::move(members));
}

OpPtr makeRegExp(const String& pattern, const String& flags)
{
    return std::make_unique<jsOpRegExp>(pattern, flags);
}

OpPtr makeFunction(std::unique_ptr<jsOpFunction> function)
{
    return std::make_unique<jsOpFunctionDecl>(std::move(function));
}

} // namespace QxScript
