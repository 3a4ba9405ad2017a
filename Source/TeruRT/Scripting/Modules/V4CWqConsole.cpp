#include "Scripting/Modules/V4CWqConsole.h"

#include "V4CConsole.h"

using QxCore::String;

V4CWqClass& V4CWqConsole::Class()
{
    static constexpr Member ROWS[] = {
        {"print", 2, "undefined,message:string,newline:boolean", Calls<&V4CWqConsole::Print>()},
        {"println", 0, "undefined", Calls<&V4CWqConsole::PrintLine>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqConsole::V4CWqConsole(V4CTeruInstance* instance, V4CConsole* console)
    : V4CWqObject(Class(), instance), console(console)
{
}

void V4CWqConsole::Print(Loose<String> text) { console->Print(text.value); }

void V4CWqConsole::PrintLine(std::optional<Loose<String>> text)
{
    console->Print((text ? text->value : String()) + "\n");
}
