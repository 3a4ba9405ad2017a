// The service object itself: engine start and stop, the class factory, and the small factories of
// its table. Its larger groups are beside what they work on: plug-ins in E3GCPluginFolder.cpp, file
// types in E3GCFileType.cpp, triangulation in E3GCGeometry.cpp, the host's half in E3CHost.cpp.
#include "Foundation/E3CApi.h"

#include "Animation/E3GCKFtm.h"
#include "Animation/E3GCMorph.h"
#include "Animation/E3GCParamControl.h"
#include "Animation/E3GCSkin.h"
#include "Animation/E3GCSpline.h"
#include "Animation/E3GCSubd.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCArray3d.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileFormat.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCMemory.h"
#include "Foundation/E3GCPlatform.h"
#include "Foundation/E3GCPlugin.h"
#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCBone.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCLod.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCParam.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCProperty.h"
#include "Images/E3GCPicture.h"
#include "Images/E3GCSprite.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCLayer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <strings.h>
#include <vector>

namespace TeruGCore
{
E3_API* api = nullptr;
int e3_api_init_counter = 0;
SHOWTIME g_timeshowmode = SHOWTIME_FRAMES;
} // namespace TeruGCore

namespace
{

struct CLASS {
    const char* name;
    e3_EXTENSION* (*create)();
};

// What CreateExtension makes itself, without any module. Names are compared without case.
constexpr CLASS CLASSES[] = {
    {"e3_node", [] { return static_cast<e3_EXTENSION*>(e3_NODE::Create(nullptr)); }},
    {"e3_param", [] { return static_cast<e3_EXTENSION*>(e3_PARAM::Create()); }},
    {"e3_camera", [] { return static_cast<e3_EXTENSION*>(new CAMERA3D(nullptr)); }},
    {"e3_light", [] { return static_cast<e3_EXTENSION*>(new LIGHT3D(nullptr)); }},
    {"e3_bone", [] { return static_cast<e3_EXTENSION*>(new TBONE3D(nullptr)); }},
    {"e3_lod", [] { return static_cast<e3_EXTENSION*>(e3_LOD::Create(nullptr)); }},
    {"e3_sprite", [] { return static_cast<e3_EXTENSION*>(new TSPRITE(nullptr)); }},
    {"e3_material", [] { return static_cast<e3_EXTENSION*>(new MATERIAL3D(nullptr)); }},
    {"e3_mesh", [] { return static_cast<e3_EXTENSION*>(new TOBJ3D(nullptr)); }},
    {"e3mesh", [] { return static_cast<e3_EXTENSION*>(new TOBJ3D(nullptr)); }},
    {"e3_vbuffer", [] { return static_cast<e3_EXTENSION*>(e3_VBUFFER::Create()); }},
    {"e3_skin", [] { return static_cast<e3_EXTENSION*>(new e3_SKIN); }},
    {"e3_subd", [] { return static_cast<e3_EXTENSION*>(new e3_SUBD); }},
    {"e3_mainrange", [] { return static_cast<e3_EXTENSION*>(new e3_MAINRANGE); }},
    {"e3_controltm", [] { return static_cast<e3_EXTENSION*>(new TKeyNode); }},
    {"e3_controlmorph", [] { return static_cast<e3_EXTENSION*>(new E3_MORPHCONTROL); }},
    {"e3_controlparam", [] { return static_cast<e3_EXTENSION*>(new TParamNode); }},
    {"TCB", [] { return static_cast<e3_EXTENSION*>(e3_TCB::Create()); }},
    {"e3_layer", [] { return static_cast<e3_EXTENSION*>(e3_LAYER::Create()); }},
};

struct DESCRIPTION {
    const char* className;
    const wchar_t* text;
};

constexpr DESCRIPTION DESCRIPTIONS[] = {
    {"e3_mesh", L"Polygonal Mesh"}, {"e3_light", L"Light Source"}, {"e3_camera", L"Camera"},
    {"e3_skin", L"Skin Modifier"},  {"e3_subd", L"SubD Modifier"},
};

constexpr int UNKNOWNPROP = 700;

// Properties of texture maps are made by e3MapParam; these are the texts of its items.
constexpr int MAPCOUNT = 27;
constexpr int NAMEDMAPS = 11;
constexpr int FIRSTMAPTEXT = 2270;
constexpr const wchar_t* MAPFORMATS[] = {
    nullptr,
    nullptr,
    L"%s map X tile factor",
    L"%s map Y tile factor",
    L"%s map X offset",
    L"%s map Y offset",
    L"%s map angle",
    L"%s map percentage",
};

// Below this a name pointer is the number of a resource.
constexpr uintptr_t FIRSTADDRESS = 0x10000;

std::wstring WithSlash(const wchar_t* folder)
{
    std::wstring path = folder ? folder : L"";
    if (!path.empty() && path.back() != '/')
        path += L'/';
    return path;
}

e3_EXT00* ExtensionAt(e3_COLLECTION* extensions, int index)
{
    return static_cast<e3_EXT00*>(extensions->items[index]);
}

// By their descriptions, or by their names when one has none.
int extCompareFunc(void* a, void* b, e3_WORD)
{
    const auto* const first = static_cast<e3_EXT00*>(a);
    const auto* const second = static_cast<e3_EXT00*>(b);
    const wchar_t* const description1 = first->description.GetBuffer();
    const wchar_t* const description2 = second->description.GetBuffer();
    if (description1 && description2)
        return wcscmp(description1, description2);
    return strcmp(first->className.c_str(), second->className.c_str());
}

} // namespace

e3_GAPI::e3_GAPI()
    : icons(e3_COLLECTION::Create()), fileTypes(e3_COLLECTION::Create()),
      plugins(e3_COLLECTION::Create()), smallIcons(std::make_unique<e3_IMAGELIST>(16)),
      largeIcons(std::make_unique<e3_IMAGELIST>(32))
{
    icons->freeItem = [](void* icon) { delete static_cast<E3_ICON*>(icon); };
    fileTypes->freeItem = [](void* type) { delete static_cast<FILETYPE*>(type); };
}

// Modules are unloaded first, while everything that they may still ask for is there; so what they
// made must be gone by then.
e3_GAPI::~e3_GAPI()
{
    e3EndWorkers();
    DoneTriangulate();
    for (e3_PLUGIN* plugin : audience.Forwards())
        plugin->UnLoad();
    while (plugins->count)
        RemovePlugin(static_cast<e3_PLUGIN*>(plugins->items[0]));
    fileTypes->FreeAll();
    icons->FreeAll();
    plugins->Release();
    icons->Release();
    fileTypes->Release();
    if (extensions) {
        extensions->FreeAll();
        extensions->Release();
    }
    DoneLang(nullptr);
    if (sysHeap)
        sysHeap->Release();
}

// --- Start and stop

e3_API* e3_InitMiniLib(const wchar_t* folder)
{
    if (e3_api_init_counter == 0)
        XInitPlugins(WithSlash(folder).c_str(), folder, nullptr, 0);
    ++e3_api_init_counter;
    return api;
}

int e3_DoneMiniLib(e3_API*)
{
    if (e3_api_init_counter > 0 && --e3_api_init_counter == 0)
        XDonePlugins();
    return e3_api_init_counter;
}

bool XInitPlugins(const wchar_t* languageFolder, const wchar_t* pluginFolder,
                  XINITCALLBACK callback, e3_WORD data)
{
    const auto tell = [&](int code, e3_WORD parameter) {
        if (callback)
            callback(code, parameter, data);
    };
    const std::wstring folder = WithSlash(pluginFolder);
    if (!api)
        api = new E3_API;
    api->pluginFolder.Set(folder.c_str());
    api->InitLanguage(hInstance, languageFolder, current_lang, g_app_name.c_str());

    tell(1, 0);
    api->LoadCache(folder.c_str(), (folder + L"cache.p").c_str());
    tell(2, 0);
    api->SetCurrentState(e3_STATE_RUNNING);

    api->StartPlugins([&](e3_PLUGIN* plugin) { tell(4, reinterpret_cast<e3_WORD>(plugin)); });
    api->SortFileTypes();
    tell(3, 0);
    return true;
}

bool XDonePlugins()
{
    E3_API* const engine = api;
    delete engine; // modules still reach api while they end
    api = nullptr;
    return false;
}

bool AttachSceneToWindow(e3_SCENE* scene, _GtkWidget* widget, const char* driverName)
{
    return scene->ChooseDriver(widget, driverName);
}

bool GetCurrentAppPath(wchar_t* buffer)
{
    if (const char* path = getenv("DRAV_EXCH_CMD"))
        strcpynW(buffer, e3Wide(path).c_str(), E3_MAXPATH);
    return true;
}

bool e3SetTimeFormat(SHOWTIME mode)
{
    g_timeshowmode = mode;
    return true;
}

SHOWTIME e3GetTimeFormat() { return g_timeshowmode; }

// --- Language texts

bool e3_GAPI::InitLanguage(void* module, const wchar_t* folder, const wchar_t* language,
                           const wchar_t* appName)
{
    languageFolder.Set(folder);
    g_app_name = std::wstring(appName ? appName : L"");
    strcpynW(current_lang, std::wstring(language ? language : L"").c_str(),
             static_cast<int>(std::size(current_lang)));
    return InitLangEx((std::wstring(folder ? folder : L"") + L"language.ln").c_str(), module);
}

e3_PLUGIN* e3_GAPI::GetLANG(void* module) { return GetPlugin(module); }

const wchar_t* e3_GAPI::LGetString(e3_PLUGIN* plugin, int id)
{
    return _Lstr(id, plugin ? plugin->TestLang() : nullptr);
}

const wchar_t* e3_GAPI::LGetStringEx(e3_PLUGIN* plugin, int id, const wchar_t* missing)
{
    return _LstrEx(id, plugin ? plugin->TestLang() : nullptr, missing);
}

int e3_GAPI::GetPropNameW(int property, wchar_t* buffer, int size)
{
    if (!buffer || size <= 0)
        return 0;
    *buffer = 0;
    if (property < e3_PARAM_MAP) {
        const int name = e3FindParameter(property, nullptr).name;
        strcpynW(buffer, Lstr(name ? name : UNKNOWNPROP), size);
        return static_cast<int>(wcslen(buffer));
    }
    const int map = (property - e3_PARAM_MAP) / 256;
    const size_t part = (property - e3_PARAM_MAP) % 256;
    if (map >= MAPCOUNT || part >= std::size(MAPFORMATS) || !MAPFORMATS[part])
        return 0;
    wchar_t number[16];
    e3sprintf(number, std::size(number), L"[%d]", map);
    return e3sprintf(buffer, size, MAPFORMATS[part],
                     map < NAMEDMAPS ? Lstr(FIRSTMAPTEXT + map) : number);
}

int e3_GAPI::GetPropNameA(int property, char* buffer, int size)
{
    wchar_t name[E3_MAXPATH];
    if (!buffer || size <= 0)
        return 0;
    *buffer = 0;
    if (!GetPropNameW(property, name, E3_MAXPATH))
        return 0;
    WtoAex(name, buffer, size);
    return static_cast<int>(strlen(buffer));
}

// --- Extension classes

bool e3_GAPI::RegisterExtension(e3_PLUGIN* plugin, const char* className, uint32_t flags,
                                const wchar_t* description)
{
    if (!plugin || !className || GetExtension(className))
        return true;
    if (!extensions) {
        extensions = e3_COLLECTION::Create();
        extensions->freeItem = [](void* extension) { delete static_cast<e3_EXT00*>(extension); };
    }
    auto* const extension = new e3_EXT00;
    extension->flags = flags;
    extension->className = className;
    extension->description.Set(description);
    extension->plugin = plugin;
    extensions->Insert(extension);
    return true;
}

bool e3_GAPI::RegisterExtension(void* module, const char* className, uint32_t flags,
                                const wchar_t* description)
{
    e3_PLUGIN* const plugin = module ? GetPlugin(module) : loadingPlugin;
    return plugin && RegisterExtension(plugin, className, flags, description);
}

e3_EXT00* e3_GAPI::GetExtension(const char* className)
{
    for (int i = 0; extensions && className && i < extensions->count; ++i)
        if (!strcasecmp(ExtensionAt(extensions, i)->className.c_str(), className))
            return ExtensionAt(extensions, i);
    return nullptr;
}

const wchar_t* e3_GAPI::GetExtensionInfo(const char* className, uint32_t* flags)
{
    if (!className)
        return nullptr;
    for (const DESCRIPTION& known : DESCRIPTIONS)
        if (!strcasecmp(known.className, className))
            return known.text;
    const e3_EXT00* const extension = GetExtension(className);
    if (!extension)
        return nullptr;
    if (flags)
        *flags = extension->flags;
    return extension->description.GetBuffer();
}

e3_COLLECTION* e3_GAPI::EnumExtensions(int mask)
{
    if (!extensions)
        return nullptr;
    const uint32_t kind = mask & E3_EXTENSION_KIND;
    const uint32_t capabilities = mask & ~E3_EXTENSION_KIND;
    const e3_PTR<e3_COLLECTION> sorted(e3_SORTEDCOLLECTION::Create(extCompareFunc));
    for (int i = 0; sorted && i < extensions->count; ++i) {
        e3_EXT00* const extension = ExtensionAt(extensions, i);
        if ((!kind || kind == (extension->flags & E3_EXTENSION_KIND)) &&
            (extension->flags & capabilities) == capabilities)
            sorted->Insert(extension);
    }
    e3_COLLECTION* const names = sorted && sorted->count ? CreateCollection() : nullptr;
    for (int i = 0; names && i < sorted->count; ++i)
        names->Insert(ExtensionAt(sorted.get(), i)->className.data());
    return names;
}

e3_EXTENSION* e3_GAPI::CreateExtension(const char* className)
{
    if (!className)
        return nullptr;
    for (const CLASS& known : CLASSES)
        if (!strcasecmp(known.name, className))
            return known.create();
    if (!strcasecmp(className, "e3_picture"))
        return CreatePicture();

    const e3_WORD name = reinterpret_cast<e3_WORD>(className);
    if (const e3_WORD object = XFirstThat(E3DLL_CREATEEXTENSION, name, 0))
        return reinterpret_cast<e3_EXTENSION*>(object);
    for (int i = 0; extensions && i < extensions->count; ++i) {
        const e3_EXT00* const extension = ExtensionAt(extensions, i);
        if (strcasecmp(extension->className.c_str(), className))
            continue;
        if (!extension->plugin)
            return nullptr;
        if (!extension->plugin->enabled)
            continue;
        extension->plugin->Load();
        return reinterpret_cast<e3_EXTENSION*>(
            extension->plugin->Func(E3DLL_CREATEEXTENSION, name, 0, false));
    }
    return nullptr;
}

int E3_API::GetExtID(const char* className)
{
    e3_EXT00* const extension = GetExtension(className);
    return extension ? extensions->IndexOf(extension) : -1;
}

const char* E3_API::GetExtByID(int index)
{
    return extensions && extensions->IsIndexValid(index)
               ? ExtensionAt(extensions, index)->className.c_str()
               : nullptr;
}

// --- Factories and small services

int e3_GAPI::GetVersion(int) { return 100; }

bool e3_GAPI::e3_ASSERT(const char* file, int line, const char* text)
{
    e3ASSERT(file, line, text);
    return false;
}

E3RESULT e3_GAPI::OnError(E3RESULT code) { return code; }

E3RESULT E3_API::OnError(E3RESULT code)
{
    outOfMemoryReported |= code == E3_OUTOFMEMORY;
    return code;
}

E3_HEAP* e3_GAPI::GetSysHeapObject()
{
    if (!sysHeap)
        sysHeap = new E3_HEAP;
    sysHeap->AddRef();
    return sysHeap;
}

bool e3_GAPI::FlipBytes(void* buffer, int count, int size)
{
    return e3_FlipBytes(buffer, count, size);
}

e3_COLLECTION* e3_GAPI::CreateCollection() { return e3_COLLECTION::Create(); }

e3_COLLECTION* e3_GAPI::CreateSortedCollection(E3COMPARE compare)
{
    return e3_SORTEDCOLLECTION::Create(compare);
}

e3_MEM* e3_GAPI::CreateMEM(int) { return e3_MEM::Create(); }
e3_ARRAY2D* e3_GAPI::CreateARRAY2D() { return e3_ARRAY2D::Create(nullptr); }
e3_ARRAY3D* e3_GAPI::CreateARRAY3D() { return e3_ARRAY3D::Create(nullptr); }
e3_PARAM* e3_GAPI::CreateParams() { return e3_PARAM::Create(); }

e3_STREAM* e3_GAPI::CreateStreamW(void* handle, const wchar_t* name, uint32_t mode)
{
    return e3_STREAM::CreateW(handle, name, mode);
}

e3_STREAM* e3_GAPI::CreateStreamA(void* handle, const char* name, uint32_t mode)
{
    if (reinterpret_cast<uintptr_t>(name) < FIRSTADDRESS)
        return CreateStreamW(handle, reinterpret_cast<const wchar_t*>(name), mode);
    return CreateStreamW(handle, e3Wide(name).c_str(), mode);
}

bool e3_GAPI::AddSlashA(char* path) { return ::AddSlashA(path), true; }
bool e3_GAPI::AddSlashW(wchar_t* path) { return ::AddSlash(path), true; }

bool e3_GAPI::GetPathFromFileW(const wchar_t* file, wchar_t* folder)
{
    return e3GetPathFromFile(file, folder);
}

bool e3_GAPI::GetPathFromFileA(const char* file, char* folder)
{
    return e3GetPathFromFile(file, folder);
}

// A file that another one names: beside that one, where its whole path says, or where the name
// leads from there.
bool e3_GAPI::GetSiblingFile(const wchar_t* base, const wchar_t* name, wchar_t* out)
{
    if (!base || !name || !out)
        return false;
    if (api->PreprocessFileName(name, out, nullptr))
        return true;
    const std::wstring baseName = base;
    const std::wstring folder = baseName.substr(0, baseName.rfind('/') + 1);
    const std::wstring plainName = std::wstring(name);
    const std::wstring beside = folder + plainName.substr(plainName.find_last_of(L"/\\") + 1);
    if (beside.size() < E3_MAXPATH && e3IsFileExist(beside.c_str())) {
        wcscpy(out, beside.c_str());
        return true;
    }
    if (*name == '/' && plainName.size() < E3_MAXPATH && e3IsFileExist(name)) {
        wcscpy(out, name);
        return true;
    }
    return e3GetAbsoluteName(folder.c_str(), name, out);
}

// --- Scenes

e3_SCENE* e3_GAPI::CreateSceneW(const wchar_t* name, e3_CONTEXT* context, const e3_GUID* format,
                                uint32_t flags)
{
    e3_PTR<e3_STREAM> stream;
    if (name) {
        stream.reset(e3_STREAM::CreateW(nullptr, name, E3_STREAM_FILE | E3_STREAM_READ));
        if (!stream)
            return nullptr;
    }
    e3_SCENE* const scene = CreateSceneEx(stream.get(), context, format, flags);
    if (scene)
        scene->fileName.Set(name);
    return scene;
}

e3_SCENE* e3_GAPI::CreateSceneA(const char* name, e3_CONTEXT* context, const e3_GUID* format,
                                uint32_t flags)
{
    return CreateSceneW(name ? e3Wide(name).c_str() : nullptr, context, format, flags);
}

e3_SCENE* e3_GAPI::CreateSceneEx(e3_STREAM* stream, e3_CONTEXT* context, const e3_GUID* format,
                                 uint32_t flags)
{
    constexpr uint32_t LOADFLAG = 32; // the one flag that is the loader's
    constexpr uint32_t NEWSCENE = 16;

    CREATESCENESTRUCT info;
    info.context = context;
    RENDER* const render = new RENDER(nullptr);
    info.render = render;
    e3_SCENE* result = nullptr;
    if (stream) {
        FTINFO query;
        query.kind = E3_FORMAT_SCENE;
        query.flags = FTINFO_READCONTENT | FTINFO_TRYNAME | FTINFO_CHECKCAPABILITY;
        FILETYPE* const type =
            format ? GetFileINFO(format, E3_FORMAT_READ) : e3GetFileFormat(stream, &query);
        TSCENE3D* scene = nullptr;
        if (type)
            TSCENE3D::Create(stream, type, &scene, (flags & LOADFLAG) | NEWSCENE, &info);
        result = scene;
    } else {
        result = e3_SCENE::Create(&info);
        if (result && !(flags & E3_SCENE_KEEPFLAGS))
            static_cast<TSCENE3D*>(result)->sceneFlags |= SCENE_FLAG_QUIET;
    }
    render->Release();
    if (result && !(flags & E3_SCENE_NOPOSTLOAD))
        static_cast<TSCENE3D*>(result)->OnPostLoad01(nullptr);
    return result;
}
