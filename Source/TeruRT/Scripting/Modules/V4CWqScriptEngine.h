// The script class "ScriptEngine": the engine's time-out.
#pragma once

#include "Scripting/Modules/V4CWqObject.h"

class V4CScriptEngine;

class V4CWqScriptEngine final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "ScriptEngine";
    static V4CWqClass& Class();

    V4CWqScriptEngine(V4CTeruInstance* instance, V4CScriptEngine* holder);
    void Invalidate() { holder = nullptr; } // the engine ends

private:
    Answer<int> Timeout() const;
    QxCore::ErrorCode SetTimeout(Loose<int> timeout);

    V4CScriptEngine* holder;
};
