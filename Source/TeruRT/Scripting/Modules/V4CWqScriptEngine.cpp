#include "Scripting/Modules/V4CWqScriptEngine.h"

#include "V4CScriptEngine.h"
#include "V4CTeruInstance.h"

V4CWqClass& V4CWqScriptEngine::Class()
{
    static constexpr Member ROWS[] = {
        {"timeout", 0, "number",
         ReadsAndWrites<&V4CWqScriptEngine::Timeout, &V4CWqScriptEngine::SetTimeout>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqScriptEngine::V4CWqScriptEngine(V4CTeruInstance* instance) : V4CWqObject(Class(), instance) {}

Answer<int> V4CWqScriptEngine::Timeout() const
{
    const V4CScriptEngine* const engine = GetInstance()->GetScriptEngine();
    if (!engine)
        return QxCore::ERR_GENERAL;
    return static_cast<int>(engine->GetTimeout());
}

QxCore::ErrorCode V4CWqScriptEngine::SetTimeout(Loose<int> timeout)
{
    V4CScriptEngine* const engine = GetInstance()->GetScriptEngine();
    if (!engine)
        return QxCore::ERR_GENERAL;
    engine->SetTimeout(timeout.value);
    return OK;
}
