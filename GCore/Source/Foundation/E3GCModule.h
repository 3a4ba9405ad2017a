// What makes a shared object a module of the engine. One source file of the module includes this
// header, which brings the entry function, and says what the module offers:
//
//     const E3MODULE e3_module = {.classes = {{"my_class", L"For people", 0, MakeMine}}};
#pragma once

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCPlugin.h"
#include "Graph/E3GCInterface.h"

#include <iterator>
#include <strings.h>
#include <type_traits>
#include <utility>
#include <vector>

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

// A file format of the module. All are read; flags name what else they can, such as
// E3_FORMAT_WRITE. A module that needs to know more of its formats derives its rows from this.
struct E3FORMATROW {
    e3_GUID id; // never changes
    const wchar_t* name;
    const wchar_t* extensions;       // "abc,def"
    const char* signature = nullptr; // see E3GCFileFormat.h
    uint32_t flags = 0;
    int8_t priority = 0;
};

// The engine's calls don't say which format they mean, so each row gets a function of its own.
template<class TARGET, const auto& TABLE, size_t ROW, auto LOAD, auto SAVE>
e3_WORD e3CallFormat(e3_WORD operation, e3_WORD p1, e3_WORD p2, e3_WORD p3)
{
    constexpr bool isScene = std::is_same_v<TARGET, TSCENE3D>;
    constexpr e3_WORD LOADING = isScene ? E3_FORMATOP_LOADSCENE : E3_FORMATOP_LOADPICTURE;
    constexpr e3_WORD SAVING = isScene ? E3_FORMATOP_SAVESCENE : E3_FORMATOP_SAVEPICTURE;
    auto* const stream = reinterpret_cast<e3_STREAM*>(p1);
    auto* const target = reinterpret_cast<TARGET*>(p2);
    auto* const context = reinterpret_cast<e3_CONTEXT*>(p3);
    if (operation == LOADING)
        return LOAD(TABLE[ROW], stream, target, context);
    return operation == SAVING && TABLE[ROW].flags & E3_FORMAT_WRITE &&
           SAVE(TABLE[ROW], stream, target, context);
}

// For E3MODULE::formats, from a table of such rows. Two functions do the work, for a TSCENE3D or an
// e3_PICTURE: bool Load(const ROW&, e3_STREAM*, TARGET*, e3_CONTEXT*), and Save likewise.
template<class TARGET, const auto& TABLE, auto LOAD, auto SAVE>
std::vector<e3_FILETYPE> e3DescribeFormats()
{
    constexpr uint32_t KIND =
        std::is_same_v<TARGET, TSCENE3D> ? E3_FORMAT_SCENE : E3_FORMAT_PICTURE;
    std::vector<e3_FILETYPE> types;
    const auto describe = [&types](const E3FORMATROW& row, E3FORMATFUNC call) {
        e3_FILETYPE& type = types.emplace_back();
        type.flags = KIND | E3_FORMAT_READ | row.flags;
        type.extensions = const_cast<wchar_t*>(row.extensions);
        type.name = const_cast<wchar_t*>(row.name);
        type.signature = row.signature;
        type.func = call;
        type.e3_type = row.id;
        type.priority = row.priority;
    };
    [&]<size_t... ROW>(std::index_sequence<ROW...>)
    {
        (describe(TABLE[ROW], e3CallFormat<TARGET, TABLE, ROW, LOAD, SAVE>), ...);
    }
    (std::make_index_sequence<std::size(TABLE)>());
    return types;
}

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
