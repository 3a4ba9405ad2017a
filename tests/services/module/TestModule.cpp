// A module that behaves well, or fails in one way: too old, too new, refusing to start, or without
// the entry function.
#include "TestModule.h"

#include "GCore.h"

#include <cstring>

#ifndef MODULE_headless
namespace
{

class TestExtension : public e3_EXTENSION
{
public:
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return TESTMODULE_CLASS; }
};

e3_WORD Format(e3_WORD operation, e3_WORD p1, e3_WORD p2, e3_WORD context)
{
    if (operation == E3_FORMATOP_DESCRIBE) {
        reinterpret_cast<e3_XMLNODE*>(context)->AddChild("Options")->SetAttribute("quality", "5");
        return 1;
    }
    return operation == E3_FORMATOP_LOADSCENE || operation == E3_FORMATOP_LOADPICTURE ||
                   operation == E3_FORMATOP_SAVEPICTURE
               ? p1 + p2
               : 0;
}

void RegisterFormats(e3_API* engine, void* module)
{
    static wchar_t extensions[] = L"tst,tes", name[] = L"Test format";
    e3_FILETYPE type;
    type.extensions = extensions;
    type.name = name;
    type.hInstance = module;
    type.signature = "#signature { \"TEST\" }";
    type.func = Format;
    type.e3_type = TESTMODULE_FORMAT;
    for (const uint32_t capability : {E3_FORMAT_READ, E3_FORMAT_WRITE}) {
        type.flags = E3_FORMAT_SCENE | capability;
        engine->RegisterTYPE(&type);
    }
}

} // namespace

extern "C" e3_WORD E3DLLFunc(e3_WORD message, e3_WORD p1, e3_WORD p2)
{
    switch (message) {
    case E3DLL_VERSION:
#if defined MODULE_old
        return E3_INTERFACE_VERSION - 1;
#elif defined MODULE_new
        return E3_INTERFACE_VERSION + 1;
#else
        return E3_INTERFACE_VERSION;
#endif
    case E3DLL_START: {
        auto* const engine = reinterpret_cast<e3_API*>(p1);
        auto* const module = reinterpret_cast<void*>(p2);
        RegisterFormats(engine, module);
#ifdef MODULE_refusing
        return 0;
#endif
        engine->RegisterExtension(module, TESTMODULE_CLASS, 5, L"Test class");
        constexpr int wakers[] = {TESTMODULE_ECHO, 0};
        engine->SetLoadCondition(module, wakers);
        return E3DLL_STARTED | E3DLL_ONDEMAND;
    }
    case E3DLL_INFOTEXT1:
        wcscpy(reinterpret_cast<wchar_t*>(p1), L"A module for tests");
        return 0;
    case E3DLL_GUID:
        *reinterpret_cast<e3_GUID*>(p1) = TESTMODULE_FORMAT;
        return 0;
    case E3DLL_CREATEEXTENSION:
        return strcasecmp(reinterpret_cast<const char*>(p1), TESTMODULE_CLASS)
                   ? 0
                   : reinterpret_cast<e3_WORD>(static_cast<e3_EXTENSION*>(new TestExtension));
    case E3DLL_DONE:
        reinterpret_cast<e3_API*>(p1)->XForEach(TESTMODULE_GOODBYE, 0, 0);
        return 0;
    case TESTMODULE_ECHO:
        return p1;
    default:
        return 0;
    }
}
#endif
