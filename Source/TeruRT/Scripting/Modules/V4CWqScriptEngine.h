// The script class "ScriptEngine": the engine's time-out.
#pragma once

#include "Scripting/Modules/V4CWqObject.h"

class V4CWqScriptEngine final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "ScriptEngine";
    static V4CWqClass& Class();

    explicit V4CWqScriptEngine(V4CTeruInstance* instance);

private:
    Answer<int> Timeout() const;
    QxCore::ErrorCode SetTimeout(Loose<int> timeout);
};
