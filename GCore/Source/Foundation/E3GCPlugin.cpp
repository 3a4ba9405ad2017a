/*
 * Takes a plug-in from its record to its end. It can be made from a file name or a cache record,
 * and Load opens its library, for Func on demand or for TestLang when there is no text library.
 * Load finds the entry function and Start greets the module; SayGoodbye and Close undo this, in
 * that order. The shared api is the engine all of this works on. Store and the constructors from a
 * stream must agree field by field.
 */
#include "Foundation/E3GCPlugin.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCPlatform.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCPointer.h"

#include <algorithm>
#include <utility>

namespace
{

// Optional fields of a record in the plug-in cache.
enum : uint16_t {
    // These numbers are stored in the cache, so changing one would misread stored records.
    FIELD_END = 0,
    FIELD_LOADMESSAGES = 1,
    FIELD_GUID = 4,
    FIELD_COMMANDS = 6,
};

constexpr int REPORTSIZE = 256;

// "a.b.x3d" and ".ln" give "a.b.ln".
std::wstring WithExtension(const wchar_t* fileName, const wchar_t* extension)
{
    const std::wstring name = fileName ? fileName : L"";
    return name.substr(0, name.rfind('.')) + extension;
}

// The rest of the stream, which no stored length can exceed.
int BytesLeft(e3_STREAM* stream) { return std::max(stream->GetSize() - stream->GetPos(), 0); }

} // namespace

e3_PLUGIN::e3_PLUGIN(E3CALLBACK callback) : func(callback) {}

e3_PLUGIN::e3_PLUGIN(const wchar_t* newPath, const wchar_t* newFileName)
{
    path.Set(newPath);
    fileName.Set(newFileName);
}

e3_PLUGIN::~e3_PLUGIN()
{
    // The goodbye runs code of the module, so it must come before Close frees the library.
    SayGoodbye();
    Close();
}

// Whoever hears it may take the callback away: by then it has none.
void e3_PLUGIN::SayGoodbye()
{
    const E3CALLBACK last = std::exchange(func, nullptr);
    if (last && state == e3_PLUGIN_READY)
        last(E3DLL_DONE, reinterpret_cast<e3_WORD>(api), 0);
}

void e3_PLUGIN::TellStarted()
{
    if (func && !std::exchange(knowsStart, true))
        func(E3DLL_ENGINESTARTED, 0, 0);
}

void e3_PLUGIN::Close()
{
    // The language was made from one of the two modules, so it goes before they do.
    if (lang)
        DoneLang(std::exchange(lang, nullptr));
    languageTested = false;
    knowsStart = false;
    for (void** module : {&hResource, &hModule})
        if (*module)
            e3_FreeLibrary(std::exchange(*module, nullptr));
}

bool e3_PLUGIN::Load()
{
    if (hModule || IsCallback())
        return func && state == e3_PLUGIN_READY;
    // A plug-in that failed once isn't tried again: its state stops it here.
    if (state != e3_PLUGIN_READY && state != e3_PLUGIN_NEW)
        return false;

    ++loadDepth;
    // A module may load another plug-in while it starts, so the outer value is kept and put back.
    e3_PLUGIN* const outer = std::exchange(api->loadingPlugin, this);
    hModule = e3_LoadLibrary(path.GetBuffer(), true);
    if (hModule) {
        func = reinterpret_cast<E3CALLBACK>(e3_GetProcAddress(hModule, "E3DLLFunc"));
        state = Start();
        if (state == e3_PLUGIN_READY && api->started)
            TellStarted();
    } else {
        state = e3_PLUGIN_FAILED;
    }
    api->loadingPlugin = outer;

    // Report comes first, while the module is still open. UnLoad sends no E3DLL_DONE, as the state
    // isn't e3_PLUGIN_READY. A library that couldn't be opened isn't reported here.
    if (hModule && state != e3_PLUGIN_READY) {
        Report();
        UnLoad();
        api->TakeBack(this);
    }
    displaced.clear();
    --loadDepth;
    return state == e3_PLUGIN_READY;
}

e3_PLUGINSTATE e3_PLUGIN::Start()
{
    if (!func)
        return e3_PLUGIN_NOENTRY;
    // Set before the first call, because the module may call the engine while it starts: Func and
    // Load then find a ready plug-in. Load overwrites it with the result.
    state = e3_PLUGIN_READY;
    version = static_cast<uint32_t>(func(E3DLL_VERSION, 0, 0));
    if (version != E3_INTERFACE_VERSION)
        return version < E3_INTERFACE_VERSION ? e3_PLUGIN_TOOOLD : e3_PLUGIN_TOONEW;
    initFlags = static_cast<uint32_t>(
        func(E3DLL_START, reinterpret_cast<e3_WORD>(api), reinterpret_cast<e3_WORD>(hModule)));
    if (!(initFlags & E3DLL_STARTED))
        return e3_PLUGIN_FAILED;

    for (const auto& [message, text] :
         {std::pair{E3DLL_INFOTEXT1, &infoText1}, std::pair{E3DLL_INFOTEXT2, &infoText2}}) {
        // Zeroed, so a module that ignores the message leaves an empty text. The last character is
        // set to 0 afterwards, to end a text that fills the buffer.
        wchar_t buffer[E3DLL_TEXTSIZE] = {};
        func(message, reinterpret_cast<e3_WORD>(buffer), 0);
        buffer[E3DLL_TEXTSIZE - 1] = 0;
        text->Set(buffer);
    }
    func(E3DLL_GUID, reinterpret_cast<e3_WORD>(&guid), 0);

    if (commands.empty()) {
        const e3_PTR<e3_STREAM> stream(
            api->CreateStreamW(hModule, L"e3data|commands", E3_STREAM_RESOURCE));
        if (stream) {
            commands.resize(stream->GetSize());
            stream->Read(commands.data(), static_cast<int>(commands.size()));
        }
    }
    return e3_PLUGIN_READY;
}

void e3_PLUGIN::Report()
{
    constexpr int FAILED = 34, NOENTRY = 35, TOOOLD = 36, TOONEW = 37;

    wchar_t text[REPORTSIZE] = L"";
    const wchar_t* const name = fileName.GetBuffer();
    switch (state) {
    case e3_PLUGIN_NOENTRY:
        Lsprintf(text, NOENTRY, name);
        break;
    case e3_PLUGIN_TOOOLD:
        Lsprintf(text, TOOOLD, name, version, E3_INTERFACE_VERSION);
        break;
    case e3_PLUGIN_TOONEW:
        Lsprintf(text, TOONEW, name, version, E3_INTERFACE_VERSION);
        break;
    default:
        Lsprintf(text, FAILED, name);
    }
    if (!*text)
        return;
    api->ImportMessageW(1, text);
    // The text is passed as an argument, since a percent sign in a file name would otherwise be
    // read as a format.
    e3Error(L"%s", text);
}

bool e3_PLUGIN::UnLoad()
{
    SayGoodbye();
    // The file types stay in the list, but their functions may lie in the library that Close is
    // about to free.
    for (int i = 0; i < api->fileTypes->count; ++i) {
        auto* const type = static_cast<FILETYPE*>(api->fileTypes->items[i]);
        if (type->plugin == this)
            type->func = nullptr;
    }
    Close();
    return true;
}

e3_WORD e3_PLUGIN::Func(e3_WORD message, e3_WORD p1, e3_WORD p2, bool forceLoad)
{
    if (func)
        return state == e3_PLUGIN_READY ? func(message, p1, p2) : 0;
    // A plug-in without a callback is loaded only if its state is ready, as a cache record can
    // say, and the load is forced or the message is in loadMessages. A 0 can mean that nothing was
    // delivered or be the module's own answer.
    const bool awaited = std::find(loadMessages.begin(), loadMessages.end(),
                                   static_cast<int>(message)) != loadMessages.end();
    if (state != e3_PLUGIN_READY || !(forceLoad || awaited) || !Load())
        return 0;
    return func(message, p1, p2);
}

std::wstring e3_PLUGIN::Companion(const wchar_t* extension) const
{
    const wchar_t* const folder = api->languageFolder.GetBuffer();
    // No slash is put between the two, so languageFolder must bring its own.
    return (folder ? folder : L"") + WithExtension(fileName.GetBuffer(), extension);
}

e3_LANG* e3_PLUGIN::TestLang()
{
    if (languageTested)
        return lang;
    TestResource();
    if (!hResource && !hModule)
        Load();
    // Asked again because Load runs the module's start, which may have come through here already.
    // A null lang is remembered too, until Close.
    if (!languageTested) {
        lang = InitLang(Companion(L".ln").c_str(), hResource ? hResource : hModule);
        languageTested = true;
    }
    return lang;
}

void e3_PLUGIN::TestResource()
{
    if (std::exchange(resourceTested, true))
        return;
    const std::wstring file = Companion(L".dll");
    if (e3IsFileExist(file.c_str()))
        hResource = e3_LoadLibrary(file.c_str(), true);
}

int e3_PLUGIN::SetLoadCondition(const int* codes)
{
    loadMessages.clear();
    // A 0 ends the list, so it can't be a code itself. Null leaves the list empty, and Func then
    // loads by force alone.
    while (codes && *codes)
        loadMessages.push_back(*codes++);
    return static_cast<int>(loadMessages.size());
}

// --- The plug-in cache

void e3_PLUGIN::Store(e3_STREAM* stream) const
{
    // path isn't part of the record: whoever reads one has to set it before Load.
    WriteStr(stream, fileName.GetBuffer());
    stream->WriteLong(initFlags);
    stream->WriteLong(fileTime);
    WriteStr(stream, infoText2.GetBuffer());
    WriteStr(stream, infoText1.GetBuffer());
    stream->WriteLong(state);
    // The count is a 16-bit word, so codes after the 65535th are left out. An empty list writes no
    // field at all.
    if (const auto count = static_cast<uint16_t>(std::min<size_t>(loadMessages.size(), 0xFFFF))) {
        stream->WriteWord(FIELD_LOADMESSAGES);
        stream->WriteWord(count);
        stream->_WriteData(loadMessages.data(), count, sizeof(int));
    }
    if (!guid.IsNull()) {
        stream->WriteWord(FIELD_GUID);
        guid.Save(stream, 0);
    }
    if (!commands.empty()) {
        stream->WriteWord(FIELD_COMMANDS);
        stream->WriteLong(static_cast<uint32_t>(commands.size()));
        stream->Write(commands.data(), static_cast<int>(commands.size()));
    }
    stream->WriteWord(FIELD_END);
}

e3_PLUGIN::e3_PLUGIN(e3_STREAM* stream)
{
    wchar_t text[E3DLL_TEXTSIZE];
    const auto readText = [&](e3_STRING& target) {
        ReadStrW(stream, text, E3DLL_TEXTSIZE);
        target.Set(text);
    };
    readText(fileName);
    initFlags = stream->ReadLong();
    fileTime = stream->ReadLong();
    readText(infoText2);
    readText(infoText1);
    state = stream->ReadLong();
    while (!stream->GetStatus()) {
        switch (stream->ReadWord()) {
        case FIELD_END:
            return;
        case FIELD_LOADMESSAGES: {
            const int count = stream->ReadWord();
            // The count is held to what the stream still has: 1000 codes with 40 bytes left become
            // 10, at 4 bytes each.
            loadMessages.resize(std::min<int>(count, BytesLeft(stream) / sizeof(int)));
            stream->_ReadData(loadMessages.data(), static_cast<int>(loadMessages.size()),
                              sizeof(int));
            break;
        }
        case FIELD_GUID:
            guid.Load(stream);
            break;
        case FIELD_COMMANDS:
            // Compared without sign, so a damaged length of 0xFFFFFFFF is a large number and is
            // held to the bytes left.
            commands.resize(std::min<uint32_t>(stream->ReadLong(), BytesLeft(stream)));
            stream->Read(commands.data(), static_cast<int>(commands.size()));
            break;
        }
    }
}

void e3_EXT00::Store(e3_STREAM* stream) const
{
    stream->WriteLong(flags);
    stream->WriteLong(0); // reserved
    WriteStr(stream, className.c_str());
    WriteStr(stream, description.GetBuffer());
    // A pointer means nothing in a later run, so the plug-in is stored by its file name, which the
    // constructor gives to GetPlugin.
    WriteStr(stream, plugin ? plugin->fileName.GetBuffer() : nullptr);
}

e3_EXT00::e3_EXT00(e3_STREAM* stream)
{
    flags = stream->ReadLong();
    stream->ReadLong();
    char name[E3_MAXPATH];
    ReadStr(stream, name, E3_MAXPATH);
    className = name;
    wchar_t text[E3DLL_TEXTSIZE];
    ReadStrW(stream, text, E3DLL_TEXTSIZE);
    description.Set(text);
    ReadStrW(stream, text, E3DLL_TEXTSIZE);
    plugin = *text ? api->GetPlugin(text) : nullptr;
}
