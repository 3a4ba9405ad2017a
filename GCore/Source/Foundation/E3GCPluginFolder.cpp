// The service object's plug-ins: the scan of the plug-in folder, notify callbacks, broadcasts, and
// the cache file.
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCPlatform.h"
#include "Foundation/E3GCPlugin.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCPointer.h"

#include <algorithm>
#include <string>
#include <vector>

namespace
{

// Records of the plug-in cache.
enum : uint16_t {
    CACHE_END = 0,
    CACHE_PLUGIN = 1,
    CACHE_FILETYPE = 2,
    CACHE_ICON = 3,
    CACHE_EXTENSION = 4,
};

struct MODULEFILE {
    std::wstring path;
    std::wstring name;
    uint32_t time;
    uint32_t size;
};

e3_PLUGIN* PluginAt(e3_COLLECTION* plugins, int index)
{
    return static_cast<e3_PLUGIN*>(plugins->items[index]);
}

// In the order of their names: which module registers first decides between equal ones, and that
// must not depend on the file system.
std::vector<MODULEFILE> FindModules(const wchar_t* folder)
{
    wchar_t pattern[128] = L"*.x3d";
    api->GetValueW(nullptr, "Plugins\\ext", pattern, std::size(pattern));

    std::vector<MODULEFILE> files;
    e3_FILEITERATOR file(folder, pattern, 0);
    while (file.GetNext()) {
        long time = 0;
        file.GetFileTime(time);
        files.push_back({std::wstring(folder) + file.GetFileName(), file.GetFileName(),
                         static_cast<uint32_t>(time), static_cast<uint32_t>(file.GetFileSize())});
    }
    std::sort(files.begin(), files.end(),
              [](const MODULEFILE& a, const MODULEFILE& b) { return a.name < b.name; });
    return files;
}

template<class Record> void RemoveOwned(e3_COLLECTION* records, const e3_PLUGIN* plugin)
{
    for (int i = records ? records->count - 1 : -1; i >= 0; --i)
        if (static_cast<Record*>(records->items[i])->plugin == plugin)
            records->AtFree(i);
}

} // namespace

void e3_GAPI::AddPlugin(e3_PLUGIN* plugin)
{
    plugins->Insert(plugin);
    audience.Add(plugin);
}

// It hears of its end when it can't be found any more.
void e3_GAPI::RemovePlugin(e3_PLUGIN* plugin)
{
    plugins->DeleteItem(plugin);
    audience.Remove(plugin);
    delete plugin;
}

void e3_GAPI::StartPlugins(const std::function<void(e3_PLUGIN*)>& willLoad)
{
    // A module that starts may bring more of them, which the next round loads.
    for (bool isDone = false; !isDone;) {
        isDone = true;
        for (e3_PLUGIN* plugin : audience.Forwards()) {
            const bool isWanted =
                plugin->state == e3_PLUGIN_NEW ||
                (plugin->state == e3_PLUGIN_READY && !(plugin->initFlags & E3DLL_ONDEMAND));
            if (plugin->func || !isWanted)
                continue;
            isDone = false;
            willLoad(plugin);
            // The module itself tells why it can't be used; a file that is no module can't.
            if (!plugin->Load() && plugin->state == e3_PLUGIN_FAILED && !plugin->version)
                api->Message(L"Plugin load error: %s", plugin->fileName.GetBuffer());
        }
    }
    started = true; // from here on modules hear of it when they are loaded
    for (e3_PLUGIN* plugin : audience.Forwards())
        if (plugin->hModule)
            plugin->TellStarted();
}

// What a module has registered before it refused to start: its classes are free for others, and the
// formats that it took over go back to their modules.
void e3_GAPI::TakeBack(e3_PLUGIN* refused)
{
    RemoveOwned<e3_EXT00>(extensions, refused);
    for (const FILETYPE& format : refused->displaced)
        if (FILETYPE* const type = FindFormat(format.e3_type, format.flags))
            *type = format;
}

// Files that have changed get a new record. But a module that is loaded stays until the engine
// ends, since objects of its classes may be in use.
int e3_GAPI::LoadCache(const wchar_t* folder, const wchar_t*)
{
    for (const MODULEFILE& file : FindModules(folder)) {
        e3_PLUGIN* const known = GetPlugin(file.name.c_str());
        if (known && (known->hModule || known->fileTime == file.time)) {
            known->inFolder = true;
            known->path.Set(file.path.c_str());
            known->state = e3_PLUGIN_READY;
            known->fileSize = file.size;
            continue;
        }
        if (known)
            known->state = e3_PLUGIN_CHANGED;
        auto* const plugin = new e3_PLUGIN(file.path.c_str(), file.name.c_str());
        plugin->inFolder = true;
        plugin->state = e3_PLUGIN_NEW;
        plugin->fileTime = file.time;
        plugin->fileSize = file.size;
        AddPlugin(plugin);
    }
    for (int i = plugins->count - 1; i >= 0; --i) {
        e3_PLUGIN* const plugin = PluginAt(plugins, i);
        if (plugin->state != e3_PLUGIN_CHANGED)
            continue;
        RemoveOwned<FILETYPE>(fileTypes, plugin);
        RemoveOwned<e3_EXT00>(extensions, plugin);
        RemoveOwned<E3_ICON>(icons, plugin);
        RemovePlugin(plugin);
    }
    for (int i = 0; i < fileTypes->count; ++i)
        static_cast<FILETYPE*>(fileTypes->items[i])->ResolveIcon();
    return 0;
}

bool e3_GAPI::SaveCache(const wchar_t* cacheFile)
{
    constexpr uint32_t VERSION = 12;
    constexpr uint16_t CHARACTERSIZE = 32;

    const e3_PTR<e3_STREAM> stream(e3_STREAM::CreateW(
        nullptr, cacheFile, E3_STREAM_FILE | E3_STREAM_WRITE | E3_STREAM_PLAINNAME));
    if (!stream)
        return false;
    WriteStr(stream.get(), "Grenwick plugins cache file");
    stream->WriteLong(VERSION);
    stream->WriteWord(1);
    stream->WriteWord(CHARACTERSIZE);
    WriteStr(stream.get(), current_lang);

    const auto store = [&](uint16_t tag, const auto& record) {
        stream->WriteWord(tag);
        record.Store(stream.get());
    };
    for (int i = 0; i < plugins->count; ++i)
        if (PluginAt(plugins, i)->inFolder)
            store(CACHE_PLUGIN, *PluginAt(plugins, i));
    for (int i = 0; i < fileTypes->count; ++i)
        if (const auto* type = static_cast<FILETYPE*>(fileTypes->items[i]); type->plugin)
            store(CACHE_FILETYPE, *type);
    for (int i = 0; i < icons->count; ++i)
        store(CACHE_ICON, *static_cast<E3_ICON*>(icons->items[i]));
    for (int i = 0; extensions && i < extensions->count; ++i)
        store(CACHE_EXTENSION, *static_cast<e3_EXT00*>(extensions->items[i]));
    stream->WriteWord(CACHE_END);
    stream->Flush();
    return stream->GetStatus() == 0;
}

bool e3_GAPI::LoadPlugin(const wchar_t* path, const wchar_t* fileName)
{
    if (!e3IsFileExist(path)) {
        e3Error("Can't find plugin: %s", e3Narrow(path).c_str());
        return false;
    }
    auto* const plugin = new e3_PLUGIN(path, fileName);
    plugin->state = e3_PLUGIN_NEW;
    AddPlugin(plugin);
    const bool isLoaded = plugin->Load();
    SortFileTypes();
    return isLoaded;
}

e3_PLUGIN* e3_GAPI::GetPlugin(void* module)
{
    if (loadingPlugin && loadingPlugin->hModule == module)
        return loadingPlugin;
    for (int i = 0; module && i < plugins->count; ++i)
        if (PluginAt(plugins, i)->hModule == module)
            return PluginAt(plugins, i);
    return nullptr;
}

e3_PLUGIN* e3_GAPI::GetPlugin(const wchar_t* fileName)
{
    for (int i = 0; fileName && i < plugins->count; ++i) {
        const wchar_t* const name = PluginAt(plugins, i)->fileName.GetBuffer();
        if (name && !my_wcscasecmp(name, fileName))
            return PluginAt(plugins, i);
    }
    return nullptr;
}

e3_WORD e3_GAPI::GetPluginInfo(void* module, int selector)
{
    constexpr int RESOURCEMODULE = 1;

    e3_PLUGIN* const plugin = GetPlugin(module);
    if (!plugin || selector != RESOURCEMODULE)
        return 0;
    plugin->TestResource();
    return reinterpret_cast<e3_WORD>(plugin->hResource ? plugin->hResource : plugin->hModule);
}

int e3_GAPI::SetLoadCondition(void* module, const int* codes)
{
    e3_PLUGIN* const plugin = GetPlugin(module);
    return plugin ? plugin->SetLoadCondition(codes) : -1;
}

bool e3_GAPI::AddNotifyCALLBACK(E3CALLBACK callback)
{
    for (int i = 0; i < plugins->count; ++i)
        if (PluginAt(plugins, i)->func == callback)
            return false;
    AddPlugin(new e3_PLUGIN(callback));
    return true;
}

bool e3_GAPI::RemoveNotifyCALLBACK(E3CALLBACK callback)
{
    for (int i = 0; callback && i < plugins->count; ++i) {
        e3_PLUGIN* const plugin = PluginAt(plugins, i);
        if (plugin->func == callback && plugin->IsCallback())
            return RemovePlugin(plugin), true;
    }
    return false;
}

bool e3_GAPI::XForEach(e3_WORD message, e3_WORD p1, e3_WORD p2)
{
    for (e3_PLUGIN* plugin : audience.Forwards())
        plugin->Func(message, p1, p2, false);
    return true;
}

e3_WORD e3_GAPI::XFirstThat(e3_WORD message, e3_WORD p1, e3_WORD p2)
{
    for (e3_PLUGIN* plugin : audience.Forwards())
        if (const e3_WORD answer = plugin->Func(message, p1, p2, false))
            return answer;
    return 0;
}
