#include "scripting/JsEngine.h"

#include "Base/QxContext.h"
#include "scripting/classes/Array.h"
#include "scripting/classes/Date.h"
#include "scripting/classes/Error.h"
#include "scripting/classes/Function.h"
#include "scripting/classes/Global.h"
#include "scripting/classes/Imports.h"
#include "scripting/classes/Math.h"
#include "scripting/classes/Number.h"
#include "scripting/classes/Object.h"
#include "scripting/classes/Reflection.h"
#include "scripting/classes/String.h"
#include "scripting/CodeGen.h"
#include "scripting/CompiledScript.h"
#include "scripting/EngineGuard.h"
#include "scripting/Parser.h"
#include "scripting/Runner.h"
#include "scripting/ScriptFunction.h"
#include "scripting/WQContext.h"

namespace QxScript
{

using namespace QxCore;

namespace
{

// Built-in classes, in the order in which engines get them. One dispatcher serves all engines.
struct BuiltinClass {
    Dispatcher* (*make)();
    bool isGlobal; // its members are global names
};

template<class Class> Dispatcher* make() { return new Class; }

// clang-format off
constexpr BuiltinClass CLASSES[] = {
    {make<jsObjectClass>, false},
    {make<jsFunctionClass>, false},
    {make<jsGlobalClass>, true},
    {make<jsArrayClass>, false},
    {make<jsBooleanClass>, false},
    {make<jsNumberClass>, false},
    {make<jsStringClass>, false},
    {make<jsMathClass>, false},
    {make<jsDateClass>, false},
    {make<jsErrorClass>, false},
    {make<jsImportsClass>, false},
    {make<jsReflectionInfoClass>, false},
    {make<jsReflectionClass>, false},
    {make<jsRegExpClass>, false},
};
// clang-format on

Dispatcher* gClasses[std::size(CLASSES)];

// Names the engine as the thread's for as long as it compiles.
class Current
{
public:
    explicit Current(Engine& engine) : before(Context::get()->engine)
    {
        Context::get()->engine = &engine;
    }
    Current(const Current&) = delete;
    Current& operator=(const Current&) = delete;
    ~Current() { Context::get()->engine = before; }

private:
    ScriptEngine* const before;
};

} // namespace

Engine* Engine::createEngine(Type) { return new jsEngine; }

jsEngine::jsEngine()
{
    for (size_t i = 0; i < std::size(CLASSES); ++i)
        addDispatcher(*gClasses[i], CLASSES[i].isGlobal);
}

// The global object's record: everything else begins anew with it.
Workspace* jsEngine::createWorkspace()
{
    lastMatch = std::make_unique<reGlobals>(*this);
    return new Workspace(*this);
}

void jsEngine::createScriptlet(WQVariant& result, Script& script, bool global)
{
    const bool isGlobal = global || !running;
    Object* const scope = isGlobal ? getGlobal() : &running->getWorkspace();
    const ObjectRef function = ObjectRef::own(
        new jsFunction(*this, script, *static_cast<jsScript&>(script).function, scope, isGlobal));
    result.setObject(function.get());
}

Script* jsEngine::compileScript(const String& text, const String* fileName, int firstLine,
                                const String* parameters)
{
    const StackBound bound(StackBound::DEFAULT);
    const Current current(*this);
    const String name = fileName ? *fileName : String();
    Script* script = nullptr;
    guarded([&] {
        if (!parameters) {
            script = build(text, name, firstLine, false);
            return;
        }
        String function;
        function.print("function anonymous(%ls) {\n", parameters->units());
        if (!text.isEmpty())
            ((function += '\t') += text) += '\n';
        function += "}\n";
        script = build(function, name, firstLine, true);
    });
    if (getError().code()) {
        error.setFileName(name);
        if (running)
            running->status = FAILED;
    }
    return script;
}

// Null after an error, and for a text without anything to run.
Script* jsEngine::build(const String& text, const String& fileName, int firstLine, bool isFunction)
{
    const std::unique_ptr<ScopeNode> tree = jsParser(*this, text, error).parse();
    if (!tree)
        return nullptr;
    const ScopeNode* code = tree.get();
    if (isFunction) {
        // Parameters or a body that close the function and begin something else are refused.
        const std::vector<Node*>& items = tree->body->items;
        code = items.size() == 1 ? items.front()->toScopeNode() : nullptr;
        if (!code) {
            setError(ERR_SYNTAX);
            return nullptr;
        }
    }
    std::unique_ptr<jsOpFunction> function = jsCodeGen(*code, fileName, firstLine).gen();
    if (!function) {
        setError(ERR_STACKOVERRUN);
        return nullptr;
    }
    return new jsScript(std::move(function));
}

} // namespace QxScript

void WqJSEngineSetup(bool start)
{
    using namespace QxScript;
    for (size_t i = 0; i < std::size(CLASSES); ++i) {
        if (start)
            gClasses[i] = CLASSES[i].make();
        else
            delete gClasses[i];
    }
}
