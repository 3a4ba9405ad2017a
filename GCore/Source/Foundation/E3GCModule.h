// What makes a shared object a module of the engine. One source file of the module includes this
// header, which brings the entry function, and says what the module offers:
//
//     const E3MODULE e3_module = {.classes = {{"my_class", L"For people", 0, MakeMine}}};
#pragma once

#include <strings.h>
#include <vector>

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCPlugin.h"
#include "Graph/E3GCInterface.h"

struct E3MODULE {
    struct CLASS {
        const char* name; // compared without case
        const wchar_t* description;
        uint32_t flags;            // the kind, such as E3_EXTENSION_DRIVER, and capabilities
        e3_EXTENSION* (*create)(); // a new object for the caller
    };

    std::vector<CLASS> classes = {};
    std::vector<e3_FILETYPE> formats = {}; // without hInstance
    uint32_t startFlags = 0;               // E3DLL_ONDEMAND, or none
};

[[gnu::visibility("hidden")]] extern const E3MODULE e3_module; // the module's own

extern "C" e3_WORD E3DLLFunc(e3_WORD message, e3_WORD p1, e3_WORD p2)
{
    switch (message) {
    case E3DLL_VERSION:
        return E3_INTERFACE_VERSION;
    case E3DLL_START: {
        auto* const engine = reinterpret_cast<e3_API*>(p1);
        auto* const module = reinterpret_cast<void*>(p2);
        for (const E3MODULE::CLASS& each : e3_module.classes)
            engine->RegisterExtension(module, each.name, each.flags, each.description);
        for (e3_FILETYPE format : e3_module.formats) {
            format.hInstance = module;
            engine->RegisterTYPE(&format);
        }
        return E3DLL_STARTED | e3_module.startFlags;
    }
    case E3DLL_CREATEEXTENSION:
        for (const E3MODULE::CLASS& each : e3_module.classes)
            if (!strcasecmp(each.name, reinterpret_cast<const char*>(p1)))
                return reinterpret_cast<e3_WORD>(each.create());
        return 0;
    default:
        return 0;
    }
}
