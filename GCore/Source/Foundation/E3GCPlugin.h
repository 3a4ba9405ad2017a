// Plug-in modules: shared objects "*.x3d" in the plug-in folder that bring file formats, render
// drivers and other extensions. The engine talks to a module through its one exported function,
//
//     extern "C" e3_WORD E3DLLFunc(e3_WORD message, e3_WORD p1, e3_WORD p2);
//
// which answers 0 to every message that it doesn't know.
#pragma once

#include "E3Types.h"
#include "Foundation/E3GCGuid.h"
#include "Foundation/E3GCString.h"

#include <vector>

struct e3_LANG;
struct FILETYPE;

using E3CALLBACK = e3_WORD (*)(e3_WORD message, e3_WORD p1, e3_WORD p2);

enum E3DLLMESSAGE : e3_WORD {
    E3DLL_START = 1,         // e3_API*, module handle; answers E3DLL_STARTED and the rest
    E3DLL_DONE = 2,          // e3_API*: the module is about to be unloaded
    E3DLL_ENGINESTARTED = 6, // all modules are there
    E3DLL_VERSION = 16,      // must answer E3_INTERFACE_VERSION
    E3DLL_INFOTEXT1 = 32,    // wchar_t*, zeroed, of E3DLL_TEXTSIZE characters
    E3DLL_INFOTEXT2 = 33,
    E3DLL_GUID = 35,                // e3_GUID*
    E3DLL_CREATEEXTENSION = 0xF002, // const char* class name; answers an e3_EXTENSION* or 0
};

constexpr int E3DLL_TEXTSIZE = 512;

// Bits of the answer to E3DLL_START.
enum : uint32_t {
    E3DLL_STARTED = 0x1,
    E3DLL_ONDEMAND = 0x4, // need not be loaded when the engine starts
};

enum e3_PLUGINSTATE : uint32_t {
    e3_PLUGIN_READY = 0,   // loaded, or known and unchanged, or a callback
    e3_PLUGIN_NOENTRY = 1, // exports no E3DLLFunc
    e3_PLUGIN_TOOOLD = 2,
    e3_PLUGIN_TOONEW = 3,
    e3_PLUGIN_FAILED = 4, // can't be loaded, or refused to start
    e3_PLUGIN_NEW = 6,
    e3_PLUGIN_CHANGED = 7, // the file is another one than that of the record
};

// One module, loaded or not; or a notify callback, which is a record with nothing but func.
class e3_PLUGIN final
{
public:
    explicit e3_PLUGIN(E3CALLBACK callback);
    e3_PLUGIN(const wchar_t* path, const wchar_t* fileName);
    explicit e3_PLUGIN(e3_STREAM* stream); // reads what Store wrote
    e3_PLUGIN(const e3_PLUGIN&) = delete;
    e3_PLUGIN& operator=(const e3_PLUGIN&) = delete;
    ~e3_PLUGIN();

    // The module's own texts, from the companion file "name.ln" in the language folder; null: none.
    virtual e3_LANG* TestLang();

    // A module that has failed once is not tried again.
    virtual bool Load();
    virtual bool UnLoad();

    // Delivers a message. An unloaded module answers 0, unless it waits for this message or is
    // forced to load.
    virtual e3_WORD Func(e3_WORD message, e3_WORD p1, e3_WORD p2, bool forceLoad);

    bool IsCallback() const { return !path.Length() && !fileName.Length(); }
    void TellStarted(); // that the engine has started, unless the module knows it

    virtual void TestResource(); // opens the companion module "name.dll" of the language folder

    int SetLoadCondition(const int* codes); // messages to wait for, up to a 0; how many there are
    void Store(e3_STREAM* stream) const;

    E3CALLBACK func = nullptr; // null while the module is not loaded
    void* hModule = nullptr;
    void* hResource = nullptr;
    std::string commands;
    e3_STRING path;
    e3_STRING fileName; // without the folder; empty for callbacks
    e3_STRING infoText1, infoText2;
    std::vector<int> loadMessages;
    e3_GUID guid;
    uint32_t fileTime = 0;
    uint32_t fileSize = 0;
    uint32_t state = e3_PLUGIN_READY;
    uint32_t initFlags = 0; // the answer to E3DLL_START
    uint32_t version = 0;
    int loadDepth = 0;   // a module may call the engine while it starts
    bool enabled = true; // false: its formats and extensions are left out
    bool inFolder = false;
    std::vector<FILETYPE>
        displaced; // formats of other modules that this one takes over at its start

private:
    e3_PLUGINSTATE Start();
    void Report();
    void SayGoodbye();
    void Close();
    std::wstring Companion(const wchar_t* extension) const;

    e3_LANG* lang = nullptr;
    bool languageTested = false;
    bool resourceTested = false;
    bool knowsStart = false;
};

// The kind of an extension class.
enum : uint32_t {
    E3_EXTENSION_DRIVER = 16, // render drivers
    E3_EXTENSION_KIND = 0xFF, // mask
};

// An extension class that a module provides.
struct e3_EXT00 {
    e3_EXT00() = default;
    explicit e3_EXT00(e3_STREAM* stream); // reads what Store wrote
    void Store(e3_STREAM* stream) const;

    uint32_t flags = 0; // E3_EXTENSION_KIND, the rest capabilities
    std::string className;
    e3_STRING description;
    e3_PLUGIN* plugin = nullptr;
};
