#include "scripting/classes/Imports.h"

#include "scripting/DataPool.h"
#include "scripting/Function.h"
#include "scripting/RealEngine.h"

#include <algorithm>

using namespace QxCore;

namespace QxScript
{

namespace
{

struct jsImportsData : public Root {
    String engineName;
    std::vector<int> symbols;
    bool all = false;

    // The engine that lends the name, or null.
    RealEngine* findLender(int id) const
    {
        auto* const engine = static_cast<RealEngine*>(Engine::findEngine(engineName));
        const bool isImported =
            all || std::find(symbols.begin(), symbols.end(), id) != symbols.end();
        return engine && isImported && engine->isExported(id) ? engine : nullptr;
    }
};

const Variant& globalObject()
{
    static const Variant description(ID_GLOBAL, String(), nullptr);
    return description;
}

bool isObject(const Variant& value)
{
    return value.tag() == TYPE_OBJECT || value.tag() == TYPE_LIVEOBJECT;
}

void reportUndefined(Engine& engine, int id)
{
    engine.setError(ERR_UNDEFINED, DataPool::get().getSymbol(id), -1, false);
}

// An error of the other engine is this one's from here on.
void takeError(Engine& engine, Engine& lender)
{
    engine.setError(lender.getError());
    lender.clearError();
}

RealEngine* findLender(Arguments& a)
{
    const int id = DataPool::get().add(*a.name);
    const auto* const data = dynamic_cast<jsImportsData*>(a.self->getObjectData());
    RealEngine* const lender = data ? data->findLender(id) : nullptr;
    if (!lender)
        reportUndefined(*a.engine, id);
    return lender;
}

// Objects stay in their engine.
void keepPrimitive(Arguments& a)
{
    if (!isObject(*a.result))
        return;
    a.result->doErase();
    a.engine->setError(ERR_CANNOTEXECUTE);
}

void doCall(Arguments& a)
{
    if (a.code != CODE_CALL) { // then self is the new object
        a.engine->setError(ERR_CANNOTEXECUTE);
        return;
    }
    RealEngine* const lender = findLender(a);
    if (!lender)
        return;
    for (unsigned i = 0; i < a.count(); ++i) {
        if (isObject(a.arg(i))) {
            a.engine->setError(ERR_BADARGUMENT, a.arg(i).toString(), -1, false);
            return;
        }
    }
    if (!lender->call(globalObject(), a.name->toString(), *a.args, a.result, 0))
        takeError(*a.engine, *lender);
    keepPrimitive(a);
}

// What is a function in one engine may be a value in another, or a moment later. So each read makes
// a function of its own, where members that are methods would share one.
void makeFunction(Arguments& a)
{
    PropInfo info;
    info.dispatcher = a.dispatcher;
    info.id = DataPool::get().add(*a.name);
    info.flags = PROP_READONLY | PROP_DONTDELETE | PROP_METHOD | PROP_INSTANCE;
    info.handler = doCall;
    a.answer().setObject(ObjectRef::own(new Function(a.realEngine(), *a.dispatcher, info)).get());
}

void getPut(Arguments& a)
{
    RealEngine* const lender = findLender(a);
    if (!lender)
        return;
    Variant value;
    if (!lender->get(globalObject(), *a.name, value, 0)) {
        takeError(*a.engine, *lender);
        return;
    }
    // It comes detached, with its class as text.
    const bool isFunction = value.tag() == TYPE_OBJECT && value.doToString(10).cmp("Function") == 0;
    if (a.code == CODE_GET) {
        *a.result = value;
        if (isFunction)
            makeFunction(a);
        else
            keepPrimitive(a);
    } else if (isObject(*a.result)) {
        a.engine->setError(ERR_CANNOTEXECUTE);
    } else if (!isFunction && !lender->put(globalObject(), *a.name, *a.result, 0)) {
        takeError(*a.engine, *lender);
    }
}

jsImportsData& dataOf(Object& imports, int engineName)
{
    auto* data = dynamic_cast<jsImportsData*>(imports.data);
    if (!data) {
        data = new jsImportsData;
        data->engineName = DataPool::get().getSymbol(engineName);
        imports.setData(data);
    }
    return *data;
}

} // namespace

void jsImportsClass::addImportSymbol(Object& imports, int engineName, int id)
{
    jsImportsData& data = dataOf(imports, engineName);
    if (!data.all && std::find(data.symbols.begin(), data.symbols.end(), id) == data.symbols.end())
        data.symbols.push_back(id);
}

void jsImportsClass::addImportAll(Object& imports, int engineName)
{
    jsImportsData& data = dataOf(imports, engineName);
    data.all = true;
    data.symbols.clear();
}

const PropInfo* jsImportsClass::findProperty(int classID, Engine& engine, int id, Root* data,
                                             bool special) const
{
    if (id == classID || special)
        return nullptr;
    const auto* const imports = dynamic_cast<jsImportsData*>(data);
    RealEngine* const lender = imports ? imports->findLender(id) : nullptr;
    Variant name, value;
    DataPool::get().getValue(id, name);
    const bool isRead = lender && lender->get(globalObject(), name, value, 0);
    if (lender && !isRead)
        lender->clearError();
    if (!isRead) {
        reportUndefined(engine, id);
        return nullptr;
    }
    found.dispatcher = const_cast<jsImportsClass*>(this);
    found.id = id;
    found.flags = PROP_DONTDELETE | PROP_VOLATILE;
    found.handler = getPut;
    return &found;
}

} // namespace QxScript
