#include "Scripting/Modules/V4CWqGlobalComponent.h"

#include "Base/QxErrorCode.h"
#include "V4CScriptEngine.h"
#include "V4CTeruInstance.h"

using namespace QxCore;

namespace
{

enum : int { SCRIPTENGINE = 0, RUNTIME = 1, CONSOLE = 2, SCENE = 4 };

constexpr int FLAGS = LANGUAGE_SCRIPT | MEMBER_PERMANENT | MEMBER_DONTENUM | INFO_READONLY;

constexpr LivePropertyInfo NAMES[] = {
    {"defaultScriptEngine", SCRIPTENGINE, FLAGS, "ScriptEngine"},
    {"runtime", RUNTIME, FLAGS, "Runtime"},
    {"console", CONSOLE, FLAGS, "Console"},
    {"scene", SCENE, FLAGS, "Scene"},
    {},
};

} // namespace

V4CWqGlobalComponent::V4CWqGlobalComponent(V4CTeruInstance* instance)
    : V4CInstanceObject(instance), names(NAMES)
{
    propertyManager = &names;
}

int V4CWqGlobalComponent::get(const LiveObject& self, int id, Variant& result, Error* error) const
{
    V4CTeruInstance* const instance = GetInstance();
    const auto answer = [&](auto ask) {
        const int code = instance && !IsRetired() ? static_cast<int>(ask()) : ERR_INVALIDOBJECT;
        return setError(code, id, error, false);
    };
    switch (id) {
    case SCRIPTENGINE:
        return answer([&] { return instance->GetScriptEngine()->GetWqScriptEngine(result); });
    case RUNTIME:
        return answer([&] { return instance->GetWqApplication(result); });
    case CONSOLE:
        return answer([&] { return instance->GetWqDefaultConsole(result); });
    case SCENE:
        return answer([&] { return instance->GetWqScene(result); });
    default:
        return LiveComponent::get(self, id, result, error);
    }
}
