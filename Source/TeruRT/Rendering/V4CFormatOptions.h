// The options of a file's format, as its module reads them from the context of a load or save.
#pragma once

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"

class V4CFormatOptions
{
public:
    V4CFormatOptions(e3_CONTEXT& context, const wchar_t* file)
        : context(context), format(api->GetFileTypeByFullName(file))
    {
    }

    void Set(const char* name, int value) { context.SetValueI(&format, name, value); }
    void Set(const char* name, double value)
    {
        context.SetValueF(&format, name, static_cast<float>(value));
    }

private:
    e3_CONTEXT& context;
    const e3_GUID format;
};
