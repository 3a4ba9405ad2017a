#include "Foundation/E3GCFileType.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileFormat.h"
#include "Foundation/E3GCPlatform.h"
#include "Foundation/E3GCPlugin.h"
#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCXmlNode.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <array>
#include <tuple>

namespace
{

// Built-in icons of types whose module registered none.
enum : int {
    ICON_NONE = 0,
    ICON_SCENE = 7,
    ICON_PICTURE = 9,
    ICON_OWNSCENE = 12,
};

// The first registered type that a test accepts.
template<class Test> FILETYPE* FindType(Test test)
{
    for (int i = 0; api && i < api->fileTypes->count; ++i)
        if (TypeAt(api->fileTypes, i) && test(*TypeAt(api->fileTypes, i)))
            return TypeAt(api->fileTypes, i);
    return nullptr;
}

const wchar_t* Text(const e3_STRING& text) { return text.GetBuffer() ? text.GetBuffer() : L""; }

} // namespace

FILETYPE* TypeAt(e3_COLLECTION* types, int index)
{
    return static_cast<FILETYPE*>(types->items[index]);
}

// --- Registration

void InitFT(e3_PLUGIN* plugin, FILETYPE* type, const e3_FILETYPE* source)
{
    type->flags = source->flags;
    type->extensions.Set(source->extensions);
    type->name.Set(source->name);
    type->iconType = source->iconType;
    type->signature = source->signature ? source->signature : "";
    type->func = source->func;
    type->e3_type = source->e3_type;
    type->altType = source->altType.IsNull() ? source->e3_type : source->altType;
    type->icon = source->icon;
    if (!source->size || source->size >= e3_FILETYPE::WITHORDER) {
        type->order = source->order;
        type->priority = source->priority;
    }
    type->plugin = plugin;
    type->ResolveIcon();
    type->BuildExt();
}

int e3_GAPI::RegisterTYPE(e3_FILETYPE* source)
{
    if (!source->hInstance) {
        std::wstring text = L"RegisterTYPE:\ne3_FILETYPE::hInstance - null";
        if (loadingPlugin && loadingPlugin->fileName.Length())
            text = text + L'\r' + loadingPlugin->fileName.GetBuffer();
        e3Error(L"%s", text.c_str());
    }
    if (source->e3_type.IsNull())
        e3Error(L"e3_FILETYPE::e3_type == NULL\nIn call to E3_API::RegisterTYPE(..), for %s",
                source->name ? source->name : L"NULL format name");

    e3_PLUGIN* const plugin = source->hInstance ? GetPlugin(source->hInstance) : loadingPlugin;
    FILETYPE* type = FindFormat(source->e3_type, source->flags);
    if (type) {
        if (type->plugin && type->plugin != plugin) {
            e3Error(L"RegisterType Warning!\nFiletype %s,\nwas registered by %s plugin, "
                    L"reregistered by %s plugin",
                    Text(type->name), Text(type->plugin->fileName),
                    plugin ? Text(plugin->fileName) : L"");
            if (plugin && plugin == loadingPlugin)
                plugin->displaced.push_back(*type);
        }
    } else {
        type = new FILETYPE;
        fileTypes->Insert(type);
    }
    InitFT(plugin, type, source);
    return fileTypes->IndexOf(type) + 1;
}

FILETYPE* e3_GAPI::RegisterType(const wchar_t* extensions, const wchar_t* name, int icon,
                                uint32_t flags, const e3_GUID* guid)
{
    auto* const type = new FILETYPE;
    type->flags = flags;
    type->extensions.Set(extensions);
    type->name.Set(name);
    type->icon = !icon && (flags & E3_FORMAT_KIND) == E3_FORMAT_SCENE ? ICON_OWNSCENE : icon;
    if (guid)
        type->e3_type = *guid;
    type->altType = type->e3_type;
    type->BuildExt();
    fileTypes->Insert(type);
    return type;
}

void FILETYPE::BuildExt()
{
    extList.clear();
    if (!extensions.Length())
        return;
    const std::wstring text = extensions.GetBuffer();
    for (size_t from = 0, end; from <= text.size(); from = end + 1) {
        end = std::min(text.find(',', from), text.size());
        extList.push_back(text.substr(from, end - from));
    }
}

// --- The registry

bool FILETYPE::IsEnabled() const { return enabled && (!plugin || plugin->enabled); }

FILETYPE* GetFileINFO(const e3_GUID* guid, uint32_t mask)
{
    if (!guid)
        return nullptr;
    return FindType([&](const FILETYPE& type) {
        return type.e3_type == *guid && (!mask || type.flags & mask);
    });
}

FILETYPE* FindFormat(const e3_GUID& guid, uint32_t capabilities)
{
    return FindType([&](const FILETYPE& type) {
        return type.e3_type == guid && !((type.flags ^ capabilities) & E3_FORMAT_CAPABILITIES);
    });
}

FILETYPE* GetTypeByName(const wchar_t* name)
{
    if (!name)
        return nullptr;
    return FindType([&](const FILETYPE& type) {
        return type.IsEnabled() && !(type.flags & E3_FORMAT_UNNAMED) &&
               !my_wcscasecmp(Text(type.name), name);
    });
}

const wchar_t* GetFileTypeName(const e3_GUID* guid)
{
    const FILETYPE* const type = GetFileINFO(guid, 0);
    return type ? type->name.GetBuffer() : nullptr;
}

e3_GUID e3_GAPI::GetFileType(const wchar_t* extension)
{
    const FILETYPE* const type = GetFileTypeByExt(nullptr, extension, nullptr);
    return type ? type->e3_type : IID_FT_NULL;
}

e3_GUID e3_GAPI::GetFileTypeEx(const wchar_t* fileName)
{
    const wchar_t* const extension = SplitName2(fileName);
    const FILETYPE* const type = GetFileTypeByExt(fileName, extension ? extension : L"", nullptr);
    return type ? type->e3_type : IID_FT_NULL;
}

bool e3_GAPI::GetFileTypeInfo(const e3_GUID* guid, e3_FILETYPE* out)
{
    const FILETYPE* const type = GetFileINFO(guid, 0);
    return type && type->Get(out);
}

bool e3_GAPI::GetFileTypeByIndex(int index, e3_FILETYPE* out)
{
    return fileTypes->IsIndexValid(index) && TypeAt(fileTypes, index)->Get(out);
}

bool FILETYPE::Get(e3_FILETYPE* out) const
{
    if (!out)
        return false;
    out->e3_type = e3_type;
    out->flags = flags;
    out->iconType = iconType;
    out->func = func;
    out->icon = icon;
    if (out->extensions)
        extensions.Get(out->extensions, E3_MAXPATH);
    if (out->name)
        name.Get(out->name, E3_MAXPATH);
    if (out->size >= e3_FILETYPE::WITHORDER) {
        out->order = order;
        out->priority = priority;
    }
    return true;
}

int FileTypeComapare(void* a, void* b, e3_WORD)
{
    const auto& first = *static_cast<FILETYPE*>(a);
    const auto& second = *static_cast<FILETYPE*>(b);
    if (first.priority != second.priority)
        return second.priority - first.priority;
    if (const int names = my_wcscasecmp(Text(first.name), Text(second.name)))
        return names;
    if (const int lists = my_wcscasecmp(Text(first.extensions), Text(second.extensions)))
        return lists;
    if (first.order != second.order)
        return second.order - first.order;
    const auto stored = [](const e3_GUID& guid) {
        return std::tuple(guid.first, guid.second, guid.third, std::to_array(guid.last));
    };
    const auto order = stored(first.e3_type) <=> stored(second.e3_type);
    return order < 0 ? -1 : order > 0;
}

e3_COLLECTION* PreSortFileTypes(e3_COLLECTION* types)
{
    e3_COLLECTION* const sorted = api->CreateCollection();
    for (int i = 0; i < types->count; ++i)
        sorted->Insert(types->items[i]);
    std::stable_sort(sorted->items, sorted->items + sorted->count,
                     [](void* a, void* b) { return FileTypeComapare(a, b, 0) < 0; });
    for (int i = 0; i < sorted->count; ++i)
        TypeAt(sorted, i)->position = i;
    return sorted;
}

bool e3_GAPI::SortFileTypes()
{
    const e3_PTR<e3_COLLECTION> sorted(PreSortFileTypes(fileTypes));
    std::copy_n(sorted->items, sorted->count, fileTypes->items);
    return true;
}

// --- Calls of the format's function

bool FILETYPE::Load() { return IsEnabled() && plugin && plugin->Load(); }

e3_WORD FILETYPE::Call(e3_WORD operation, const void* p1, e3_WORD p2, const void* context)
{
    return Load() && func ? func(operation, reinterpret_cast<e3_WORD>(p1), p2,
                                 reinterpret_cast<e3_WORD>(context))
                          : 0;
}

e3_WORD FILETYPE::Func3d(e3_WORD operation, e3_STREAM* stream, TSCENE3D* scene, e3_CONTEXT* context)
{
    if ((flags & E3_FORMAT_KIND) == E3_FORMAT_ARCHIVE)
        return 0;
    const bool entered = operation == E3_FORMATOP_LOADSCENE && context && context->Enter();
    const e3_WORD answer = Call(operation, stream, reinterpret_cast<e3_WORD>(scene), context);
    if (entered)
        context->Leave();
    return answer;
}

e3_WORD FILETYPE::Func2d(e3_WORD operation, e3_STREAM* stream, e3_PICTURE* picture,
                         e3_CONTEXT* context)
{
    const bool entered = operation == E3_FORMATOP_LOADPICTURE && context && context->Enter();
    const e3_WORD answer = Call(operation, stream, reinterpret_cast<e3_WORD>(picture), context);
    if (entered)
        context->Leave();
    return answer;
}

e3_WORD FILETYPE::FuncV(e3_WORD operation, void* videoInfo, e3_CONTEXT* context)
{
    return (flags & E3_FORMAT_KIND) == E3_FORMAT_VIDEO
               ? Call(operation, nullptr, reinterpret_cast<e3_WORD>(videoInfo), context)
               : 0;
}

e3_WORD FILETYPE::FuncArc(e3_WORD operation, e3_WORD p1, e3_WORD p2)
{
    return Call(operation, reinterpret_cast<void*>(p1), p2, nullptr);
}

E3RESULT e3_GAPI::QueryFormatInfo(const e3_GUID* guid, e3_XMLNODE*& node, uint32_t flags)
{
    FILETYPE* const type = GetFileINFO(guid, 0);
    return type ? type->QueryFormatInfo(node, flags) : E3_FAILED;
}

E3RESULT FILETYPE::QueryFormatInfo(e3_XMLNODE*& node, uint32_t queryFlags)
{
    e3_PTR<e3_XMLNODE> document;
    e3_XMLNODE* element = node;
    E3RESULT fromModule = 0;
    if (!node) {
        const e3_PTR<e3_EXTENSION> extension(api->CreateExtension(E3_XMLDOCUMENT));
        document = e3Share(dynamic_cast<e3_XMLNODE*>(extension.get()));
        if (!document)
            return E3_FAILED;
        if (const e3_WORD resource = Call(E3_FORMATOP_DESCRIPTION, nullptr, queryFlags, nullptr)) {
            const e3_PTR<e3_STREAM> stream(api->CreateStreamA(
                plugin->hModule, reinterpret_cast<const char*>(resource), E3_STREAM_RESOURCE));
            if (stream)
                fromModule = document->LoadText(stream.get());
        }
        element = document->FindChild(L"Format");
        if (!element) {
            fromModule = 0;
            element = document->AddChild(L"Format");
            document->SetDeclaration(L"xml version=\"1.0\"");
        }
    }
    e3_XMLNODE* info = element->FindChild(L"Info");
    if (!info)
        info = element->AddChild(L"Info");
    char guid[40];
    info->SetAttribute("GUID", e3_type.ToStr(guid));
    info->SetAttribute(L"flags", flags);

    const E3RESULT answer =
        fromModule
            ? fromModule
            : static_cast<E3RESULT>(Call(E3_FORMATOP_DESCRIBE, nullptr, queryFlags, element));
    if (document && (fromModule || answer == 1))
        node = document.release();
    return answer;
}

// --- Icons

int GetIcon(const e3_GUID& guid)
{
    for (int i = 0; i < api->icons->count; ++i)
        if (static_cast<E3_ICON*>(api->icons->items[i])->guid == guid)
            return i;
    return -1;
}

void FILETYPE::ResolveIcon()
{
    if (!plugin)
        return;
    icon = GetIcon(iconType);
    if (icon == -1)
        icon = flags & E3_FORMAT_PICTURE ? ICON_PICTURE
               : flags & E3_FORMAT_SCENE ? ICON_SCENE
                                         : ICON_NONE;
}

int GetFileIcon(const FILETYPE* type) { return type ? type->icon : 0; }

int GetFileIcon(const e3_GUID& guid)
{
    return GetFileIcon(
        FindType([&](const FILETYPE& type) { return type.IsEnabled() && type.e3_type == guid; }));
}

bool e3_GAPI::RegisterICON(void*, const wchar_t*, const e3_GUID*) { return false; }
bool e3_GAPI::RegisterICON(void*, int, const e3_GUID*) { return false; }

void* e3_GAPI::GetImageList(int size)
{
    return size == 16   ? smallIcons->GetSysObject()
           : size == 32 ? largeIcons->GetSysObject()
                        : nullptr;
}
