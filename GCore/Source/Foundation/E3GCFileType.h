// The registry of file formats. A module registers its formats while it starts; each brings a name,
// extensions, rules by which its files are recognised, and the function that reads or writes them.
#pragma once

#include "E3Types.h"
#include "Foundation/E3GCGuid.h"
#include "Foundation/E3GCString.h"

#include <vector>

class e3_COLLECTION;
class e3_CONTEXT;
class e3_PICTURE;
class e3_PLUGIN;
class e3_XMLNODE;
class TSCENE3D;

enum E3_FORMAT : uint32_t {
    E3_FORMAT_SCENE = 1, // the kinds, in the low byte
    E3_FORMAT_PICTURE = 2,
    E3_FORMAT_VIDEO = 4,
    E3_FORMAT_ARCHIVE = 8,
    E3_FORMAT_MATERIALS = 0x88, // scenes that may hold nothing but materials
    E3_FORMAT_KIND = 0xFF,

    E3_FORMAT_UNNAMED = 0x100, // can't be found by its name
    E3_FORMAT_WRITE = 0x400,
    E3_FORMAT_READ = 0x800,
    E3_FORMAT_CAPABILITIES = E3_FORMAT_READ | E3_FORMAT_WRITE,
    E3_FORMAT_NEEDSNAME = 0x4000,    // the content alone doesn't tell this format
    E3_FORMAT_STATICTEXT = 0x8000,   // the module keeps its texts while it is registered
    E3_FORMAT_KEEPSOURCE = 0x100000, // its pictures keep their encoded bytes
};

// What a format's function is asked to do, and with which arguments.
enum E3_FORMATOP : e3_WORD {
    E3_FORMATOP_LOADSCENE = 1,      // e3_STREAM*, TSCENE3D*
    E3_FORMATOP_SAVESCENE = 2,      // the same
    E3_FORMATOP_SCENEDESTROYED = 4, // 0, TSCENE3D*, 0: a scene that came in through it goes away
    E3_FORMATOP_LOADPICTURE = 6,    // e3_STREAM*, e3_PICTURE*; 7 writes it
    E3_FORMATOP_SAVEPICTURE = 7,
    E3_FORMATOP_ENDSCENE = 10,    // 0, TSCENE3D*, 0: after a load. Not 0: unload the module
    E3_FORMATOP_BEGINSCENE = 11,  // before a load, like LOADSCENE; not 0 refuses it
    E3_FORMATOP_DESCRIBE = 13,    // 0, flags, e3_XMLNODE* to fill; 1: done
    E3_FORMATOP_DESCRIPTION = 14, // 0, flags, 0; answers the narrow name of an XML resource, or 0
};
// The last argument is the e3_CONTEXT*, where the operation doesn't say otherwise.
using E3FORMATFUNC = e3_WORD (*)(e3_WORD operation, e3_WORD p1, e3_WORD p2, e3_WORD context);

// A format as a module registers it, and as callers ask for it. Who asks provides the buffers of
// the two texts, of E3_MAXPATH characters, or leaves them null.
struct e3_FILETYPE {
    uint32_t size = SIZE;          // of the record as the module knows it
    uint32_t flags = 0;            // E3_FORMAT
    wchar_t* extensions = nullptr; // "abc,def,*.x?": extensions, and patterns of whole names
    wchar_t* name = nullptr;
    e3_GUID iconType;
    void* hInstance = nullptr;       // the module
    const char* signature = nullptr; // see E3GCFileFormat.h
    E3FORMATFUNC func = nullptr;
    e3_GUID e3_type; // identifies the format
    e3_GUID altType; // null: the same
    int icon = 0;
    int8_t order = 0; // sort keys: priority, name, extensions, order
    int8_t priority = 0;

    // Sizes are fixed numbers of the module interface: 0 and SIZE mean the whole record, and from
    // WITHORDER on it has the two sort keys.
    static constexpr uint32_t SIZE = 84;
    static constexpr uint32_t WITHORDER = 82;
};

struct FILETYPE {
    FILETYPE() = default;
    explicit FILETYPE(e3_STREAM* stream); // reads what Store wrote
    void Store(e3_STREAM* stream) const;

    bool IsEnabled() const;
    bool IsNeedSaveCfg() const { return !enabled; }
    bool Get(e3_FILETYPE* out) const;
    void BuildExt(); // extList from extensions
    void ResolveIcon();

    // An entry that starts with * or ? is a pattern for the name, which may be null.
    bool IsFileOfThisType(const wchar_t* fileName, const wchar_t* extension) const;

    // These call func, and load the module first when needed. 0 when that fails.
    bool Load();
    e3_WORD Func3d(e3_WORD operation, e3_STREAM* stream, TSCENE3D* scene, e3_CONTEXT* context);
    e3_WORD Func2d(e3_WORD operation, e3_STREAM* stream, e3_PICTURE* picture, e3_CONTEXT* context);
    e3_WORD FuncV(e3_WORD operation, void* videoInfo, e3_CONTEXT* context);
    e3_WORD FuncArc(e3_WORD operation, e3_WORD p1, e3_WORD p2);

    // Describes the format below node, or in a new document that is stored there.
    E3RESULT QueryFormatInfo(e3_XMLNODE*& node, uint32_t queryFlags);

    uint32_t flags = 0; // E3_FORMAT
    e3_STRING extensions;
    e3_STRING name;
    e3_GUID iconType;
    std::string signature;
    E3FORMATFUNC func = nullptr; // null while the module is not loaded
    e3_GUID e3_type;
    e3_GUID altType;
    int icon = 0;
    int8_t order = 0;
    int8_t priority = 0;
    bool enabled = true;
    std::vector<std::wstring> extList;
    e3_PLUGIN* plugin = nullptr; // null for the engine's own
    int position = 0;            // in the sorted list, for the configuration

private:
    e3_WORD Call(e3_WORD operation, const void* p1, e3_WORD p2, const void* context);
};

FILETYPE* TypeAt(e3_COLLECTION* types, int index);

// The first of the registry that fits, or null.
FILETYPE* GetFileINFO(const e3_GUID* guid, uint32_t mask); // with one of these flags; 0: any
FILETYPE* GetTypeByName(const wchar_t* name);
const wchar_t* GetFileTypeName(const e3_GUID* guid);
FILETYPE* FindFormat(const e3_GUID& guid, uint32_t capabilities); // with exactly these

void InitFT(e3_PLUGIN* plugin, FILETYPE* type, const e3_FILETYPE* source);

// The registry is kept in this order, which decides between formats that recognise the same file.
int FileTypeComapare(void* a, void* b, e3_WORD);
e3_COLLECTION* PreSortFileTypes(e3_COLLECTION* types); // a sorted copy; numbers the positions

// An icon that a format refers to by its iconType.
struct E3_ICON {
    E3_ICON() = default;
    explicit E3_ICON(e3_STREAM* stream);
    void Store(e3_STREAM* stream) const;

    e3_STRING resource;          // a name in the module
    uint16_t resourceNumber = 0; // or a number there
    e3_GUID guid;
    int index = 0; // in the image lists; 0 means none
    e3_PLUGIN* plugin = nullptr;
};

int GetIcon(const e3_GUID& guid); // -1 when it isn't registered
int GetFileIcon(const FILETYPE* type);
int GetFileIcon(const e3_GUID& guid);

// The icons' images in one size. This platform keeps none, so types have only the numbers of
// built-in icons.
class e3_IMAGELIST
{
public:
    explicit e3_IMAGELIST(int) {}
    void* GetSysObject() { return nullptr; }
    int AddIcon(void*, const wchar_t*) { return 0; }
    int LoadIconImage(e3_STREAM*) { return 0; }
    int StoreIconImage(e3_STREAM*, int) { return 0; }
    int ReplaceIcon(int, void*) { return 0; }
};

// Texts in the plug-in cache: a 16-bit length and bytes, or a negated length and 16-bit characters.
// Readers take both. They cut a text to max - 1 characters and read past the rest.
void WriteStr(e3_STREAM* stream, const char* text);
void WriteStr(e3_STREAM* stream, const wchar_t* text);
wchar_t* ReadStrW(e3_STREAM* stream); // for delete[]; null when empty
char* ReadStr(e3_STREAM* stream);
int ReadStrW(e3_STREAM* stream, wchar_t* buffer, int max); // the stored length
int ReadStr(e3_STREAM* stream, char* buffer, int max);

// Lines of the configuration, and names.
const char* SkipSpaces(const char* text);
bool ParseLine(char* line, char* value);        // "key = value", cut in two; false without a "="
wchar_t* SplitName(wchar_t* name);              // cuts the extension off and answers it, or null
const wchar_t* SplitName2(const wchar_t* name); // the same without cutting
char* SplitNameA(char* name);
