#include "V4CConsole.h"

#include "V4CTeruInstance.h"

void V4CDefaultConsole::Print(const V4CString& text)
{
    if (V4CTeruInstance* const instance = GetInstance())
        instance->DefaultPrint(text);
}

void V4CDebugConsole::Print(const V4CString& text)
{
    if (V4CTeruInstance* const instance = GetInstance())
        instance->DebugPrint(text);
}
