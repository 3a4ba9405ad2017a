// What is stored about file types: the configuration that switches formats and plug-ins on and off
// and orders them, and their records in the plug-in cache.
//
//     [plugins]
//     {images.x3d}
//     enable=1
//     [formats]
//     ;Portable pixels
//     {00000001-0000-0000-0000-000000000000}
//     enable=0
//
// The reader and the writer of a format share its GUID. So the first section with a GUID speaks of
// the first type that has it, the second of the second one.
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCPlatform.h"
#include "Foundation/E3GCPlugin.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCPointer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <strings.h>
#include <vector>

namespace
{

constexpr int MAXLINE = 256;
constexpr int MAXTEXT = 32767; // longer ones would read as the other form

// The types with a GUID, in the order of the list.
std::vector<FILETYPE*> TypesOf(e3_COLLECTION* types, const e3_GUID& guid)
{
    std::vector<FILETYPE*> found;
    for (int i = 0; i < types->count; ++i)
        if (TypeAt(types, i)->e3_type == guid)
            found.push_back(TypeAt(types, i));
    return found;
}

void WriteType(e3_STREAM* stream, const FILETYPE& type, bool misplaced)
{
    char name[MAXLINE] = ";", guid[40];
    type.name.Get(name + 1, MAXLINE - 1);
    stream->WriteLnA(name);
    stream->WriteLnA(type.e3_type.ToStr(guid));
    if (!type.enabled)
        stream->WriteLnA("enable=0");
    if (misplaced)
        stream->WriteLnA("order=1");
}

struct STOREDTEXT {
    int length = 0;
    bool isWide = false;
    std::string bytes;
    std::wstring characters;
};

STOREDTEXT ReadStored(e3_STREAM* stream)
{
    STOREDTEXT text;
    const uint16_t length = stream->ReadWord();
    text.isWide = length > MAXTEXT;
    text.length = text.isWide ? 0x10000 - length : length;
    if (text.isWide) {
        std::vector<uint16_t> units(text.length);
        stream->_ReadData(units.data(), text.length, sizeof(uint16_t));
        text.characters.assign(units.begin(), units.end());
    } else {
        text.bytes.resize(text.length);
        stream->Read(text.bytes.data(), text.length);
    }
    return text;
}

} // namespace

bool e3_GAPI::SaveFiletypeConfig(e3_STREAM* stream)
{
    bool written = false;
    stream->WriteLnA("[plugins]");
    for (int i = 0; i < plugins->count; ++i) {
        const auto* const plugin = static_cast<e3_PLUGIN*>(plugins->items[i]);
        if (!plugin->fileName.Length())
            continue;
        const std::string name = e3Narrow(plugin->fileName.GetBuffer());
        stream->WriteLnA(std::string(1, '{').append(name).append(1, '}').c_str());
        stream->WriteLnA(plugin->enabled ? "enable=1" : "enable=0");
        written = true;
    }

    const e3_PTR<e3_COLLECTION> sorted(PreSortFileTypes(fileTypes));
    bool reordered = false;
    for (int i = 0; i < fileTypes->count; ++i)
        if (TypeAt(fileTypes, i)->position != i) {
            TypeAt(fileTypes, i)->position = -1;
            reordered = true;
        }

    stream->WriteLnA("[formats]");
    std::map<std::string, size_t> sections; // written so far, by GUID
    for (int i = 0; i < fileTypes->count; ++i) {
        const FILETYPE* const type = TypeAt(fileTypes, i);
        const std::vector<FILETYPE*> siblings = TypesOf(sorted.get(), type->e3_type);
        if (!reordered && std::none_of(siblings.begin(), siblings.end(),
                                       [](const FILETYPE* each) { return each->IsNeedSaveCfg(); }))
            continue;
        // The reader will find the types sorted.
        char guid[40];
        WriteType(stream, *siblings[sections[type->e3_type.ToStr(guid)]++], type->position < 0);
        written = true;
    }
    return written;
}

bool e3_GAPI::LoadFiletypeConfig(e3_STREAM* stream)
{
    enum { NONE, PLUGINS, FORMATS } section = NONE;
    e3_PLUGIN* plugin = nullptr;
    FILETYPE* type = nullptr;
    std::vector<FILETYPE*> listed;
    bool ordered = false;

    while (!stream->GetStatus() && !stream->IsEOF()) {
        char line[MAXLINE], value[MAXLINE];
        stream->ReadLn(line, MAXLINE);
        line[strcspn(line, ";\r\n")] = 0;
        char* const text = line + strspn(line, " \t");
        if (*text == '[') {
            if (!strncasecmp(text, "[plugins]", 9))
                section = PLUGINS;
            else if (!strncasecmp(text, "[formats]", 9))
                section = FORMATS;
            plugin = nullptr;
            type = nullptr;
        } else if (*text == '{' && section == PLUGINS) {
            char* const end = strchr(text, '}');
            if (end)
                *end = 0;
            plugin = end ? GetPlugin(e3Wide(text + 1).c_str()) : nullptr;
        } else if (*text == '{' && section == FORMATS) {
            e3_GUID guid;
            type = nullptr;
            if (guid.FromStr(text))
                for (FILETYPE* each : TypesOf(fileTypes, guid))
                    if (!type && std::find(listed.begin(), listed.end(), each) == listed.end())
                        type = each;
            if (type)
                listed.push_back(type);
        } else if (*text && ParseLine(text, value)) {
            const bool on = atoi(value) & 1;
            if (plugin && !strcasecmp(text, "enable")) {
                plugin->enabled = on;
            } else if (type && !strcasecmp(text, "enable")) {
                type->enabled = on;
            } else if (type && !strcasecmp(text, "order")) {
                type->position = 1;
                ordered = true;
            }
        }
    }
    if (!ordered)
        return true;

    // New formats, which the configuration doesn't know, go where they sort.
    for (int i = 0; i < fileTypes->count; ++i) {
        FILETYPE* const each = TypeAt(fileTypes, i);
        if (std::find(listed.begin(), listed.end(), each) != listed.end())
            continue;
        listed.insert(
            std::find_if(listed.begin(), listed.end(),
                         [&](FILETYPE* other) { return FileTypeComapare(each, other, 0) < 0; }),
            each);
    }
    std::copy(listed.begin(), listed.end(), fileTypes->items);
    return true;
}

// --- Records of the plug-in cache

void FILETYPE::Store(e3_STREAM* stream) const
{
    stream->WriteLong(flags);
    WriteStr(stream, extensions.GetBuffer());
    WriteStr(stream, name.GetBuffer());
    WriteStr(stream, signature.c_str());
    iconType.Save(stream, 0);
    e3_type.Save(stream, 0);
    altType.Save(stream, 0);
    WriteStr(stream, plugin ? plugin->fileName.GetBuffer() : nullptr);
    stream->Write(&order, 1);
    stream->Write(&priority, 1);
}

FILETYPE::FILETYPE(e3_STREAM* stream)
{
    flags = stream->ReadLong();
    const std::unique_ptr<wchar_t[]> extensionText(ReadStrW(stream));
    const std::unique_ptr<wchar_t[]> nameText(ReadStrW(stream));
    const std::unique_ptr<char[]> rules(ReadStr(stream));
    extensions.Set(extensionText.get());
    name.Set(nameText.get());
    signature = rules ? rules.get() : "";
    iconType.Load(stream);
    e3_type.Load(stream);
    altType.Load(stream);
    const std::unique_ptr<wchar_t[]> owner(ReadStrW(stream));
    plugin = owner ? api->GetPlugin(owner.get()) : nullptr;
    stream->Read(&order, 1);
    stream->Read(&priority, 1);
    BuildExt();
}

void E3_ICON::Store(e3_STREAM* stream) const
{
    guid.Save(stream, 0);
    stream->WriteWord(resource.Length() > 0);
    if (resource.Length())
        WriteStr(stream, resource.GetBuffer());
    else
        stream->WriteWord(resourceNumber);
    WriteStr(stream, plugin ? plugin->fileName.GetBuffer() : nullptr);
    stream->WriteWord(0); // no images
    stream->WriteWord(0);
}

E3_ICON::E3_ICON(e3_STREAM* stream)
{
    guid.Load(stream);
    if (stream->ReadWord()) {
        const std::unique_ptr<wchar_t[]> text(ReadStrW(stream));
        resource.Set(text.get());
    } else {
        resourceNumber = stream->ReadWord();
    }
    wchar_t owner[E3_MAXPATH];
    ReadStrW(stream, owner, E3_MAXPATH);
    plugin = *owner ? api->GetPlugin(owner) : nullptr;
    for (const auto& images : {api->smallIcons.get(), api->largeIcons.get()})
        if (stream->ReadWord())
            index = images->LoadIconImage(stream);
}

// --- Texts

void WriteStr(e3_STREAM* stream, const char* text)
{
    const int length = static_cast<int>(std::min<size_t>(text ? strlen(text) : 0, MAXTEXT));
    stream->WriteWord(static_cast<uint16_t>(length));
    if (length)
        stream->Write(text, length);
}

void WriteStr(e3_STREAM* stream, const wchar_t* text)
{
    const int length = static_cast<int>(std::min<size_t>(text ? wcslen(text) : 0, MAXTEXT));
    stream->WriteWord(static_cast<uint16_t>(-length));
    const std::vector<uint16_t> units(text, text + length);
    if (length)
        stream->_WriteData(units.data(), length, sizeof(uint16_t));
}

wchar_t* ReadStrW(e3_STREAM* stream)
{
    const STOREDTEXT text = ReadStored(stream);
    return text.isWide ? NewStr(text.characters.c_str()) : NewStrW(text.bytes.c_str());
}

char* ReadStr(e3_STREAM* stream)
{
    const STOREDTEXT text = ReadStored(stream);
    return text.isWide ? NewStrA(text.characters.c_str()) : NewStr(text.bytes.c_str());
}

int ReadStrW(e3_STREAM* stream, wchar_t* buffer, int max)
{
    const STOREDTEXT text = ReadStored(stream);
    strcpynW(buffer, text.isWide ? text.characters.c_str() : e3Wide(text.bytes.c_str()).c_str(),
             max);
    return text.length;
}

int ReadStr(e3_STREAM* stream, char* buffer, int max)
{
    const STOREDTEXT text = ReadStored(stream);
    strcpynA(buffer, text.isWide ? e3Narrow(text.characters.c_str()).c_str() : text.bytes.c_str(),
             max);
    return text.length;
}

const char* SkipSpaces(const char* text) { return text + strspn(text, " \t"); }

bool ParseLine(char* line, char* value)
{
    char* const equals = strchr(line, '=');
    if (!equals)
        return false;
    *equals = 0;
    strcpy(value, equals + 1);
    AllTrim(line);
    AllTrim(value);
    return true;
}

const wchar_t* SplitName2(const wchar_t* name)
{
    const wchar_t* const dot = name ? wcsrchr(name, '.') : nullptr;
    return dot ? dot + 1 : nullptr;
}

wchar_t* SplitName(wchar_t* name)
{
    wchar_t* const dot = name ? wcsrchr(name, '.') : nullptr;
    if (!dot)
        return nullptr;
    *dot = 0;
    return dot + 1;
}

char* SplitNameA(char* name)
{
    char* const dot = name ? strrchr(name, '.') : nullptr;
    if (!dot)
        return nullptr;
    *dot = 0;
    return dot + 1;
}
