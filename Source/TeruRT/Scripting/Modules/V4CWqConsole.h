// The script class "Console": prints through a console of the instance.
#pragma once

#include "Scripting/Modules/V4CWqObject.h"

class V4CConsole;

class V4CWqConsole final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Console";
    static V4CWqClass& Class();

    V4CWqConsole(V4CTeruInstance* instance, V4CConsole* console);

private:
    void Print(Loose<QxCore::String> text);
    void PrintLine(std::optional<Loose<QxCore::String>> text);

    V4CConsole* const console; // lives as long as the instance
};
