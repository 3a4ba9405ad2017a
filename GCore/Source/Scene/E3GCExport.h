// Records of what leaves a scene: a view painted into a picture, the textures that a format module
// wants as files, and the list of files that a model uses. Modules fill and read them too.
#pragma once

#include "E3Types.h"
#include "Foundation/E3GCGuid.h"
#include "Graph/E3GCInterface.h"

#include <list>

class e3_MEM;
class e3_NODE;
class e3_PICTURE;
class FileReplacement;
class e3_SCENE;
class e3_VIEWPORT;
class TPicture;
class TSCENE3D;
struct FILETYPE;

// Flags of TSCENE3D::SaveW. The first two bits are a number.
enum SAVE_FLAG : uint32_t {
    SAVE_ALL = 0,
    SAVE_VISIBLE = 1,
    SAVE_SELECTED = 2,     // with everything below them
    SAVE_MARKED = 3,       // nodes with e3_FLAG_ZOOM
    SAVE_NODES = 3,        // mask
    SAVE_OPTION1006 = 0x4, // scene parameter 1006 reads true while the module writes
};

// What modules hear after an export, with SCENE_BROADCAST_SAVED.
struct EXPORTINFO {
    e3_STREAM* stream;
    e3_SCENE* scene;
    e3_GUID format;
};

// Lets the format's module write the scene. What it has added there for itself goes again, and with
// it its records of saved pictures.
bool ExportScene(TSCENE3D& scene, e3_STREAM* stream, FILETYPE& type, e3_CONTEXT* context);

// --- A view painted into a picture

enum e3_BMPEXPORTFLAG : uint32_t {
    e3_BMPEXPORT_ANTIALIAS = 0x1, // painted at double size and averaged
    e3_BMPEXPORT_PLAIN = 0x4,     // no bounds, grid, axes and light icons
    e3_BMPEXPORT_JPEG = 0x8,      // the picture is written as JPEG
    e3_BMPEXPORT_SHOWHIDDEN = 0x100,
    e3_BMPEXPORT_OVERLAYSCALE = 0x800,
    e3_BMPEXPORT_ALPHA = 0x1000, // painted by E3_ALPHADRIVER
};

constexpr const char* E3_ALPHADRIVER = "drvSOFTZBalpha";

struct e3_BMPEXPORT {
    uint32_t size = sizeof(e3_BMPEXPORT); // other sizes are refused
    int width = 0;
    int height = 0;
    uint32_t flags = 0;
    TPicture* picture = nullptr;     // out: new, with a reference for the caller
    e3_VIEWPORT* viewport = nullptr; // null: the active one
    float quality = 0;               // of the file, 0.01 to 1
    char rendererName[64] = {};      // class name of an e3_RENDER that paints instead; may be empty
    float overlayScale = 0;          // of icons, markers and labels, with the flag
};

// A renderer module that paints a picture in place of the scene.
class e3_RENDER : public e3_EXTENSION
{
public:
    virtual int Query(int code) = 0; // 2: can you render? 3: may the depth be chosen? 0 refuses
    virtual void SetSource(e3_SCENE* scene, e3_NODE* cameraNode) = 0;
    virtual void SetTarget(TPicture* picture, uint32_t) = 0; // the last argument is always 0
    virtual void RenderPicture(e3_CONTEXT* context) = 0;
};

bool SaveBMP(TSCENE3D* scene, e3_BMPEXPORT* request, e3_CONTEXT* context);
void RestoreBMPEXPORT(e3_BMPEXPORT& request, TSCENE3D* scene); // fills it from the settings
void GetHQRenderSize(e3_RENDER* renderer, int& width, int& height, int& bits, e3_SCENE* scene);

// --- Texture pictures as files

enum e3_SAVEPICTURESFLAG : uint32_t {
    SPF_CONVERTALL = 0x8,    // write all, link none to its source file
    SPF_OUTPUTISFILE = 0x10, // output is a file; its folder is meant
    SPF_NAMESONLY = 0x20,    // write nothing
    SPF_KEEPEXISTING = 0x40, // a file that exists is used as it is
    SPF_POW2 = 0x80,         // sizes rounded up to powers of two, at most 1024
    SPF_NEWNAMEIFEXISTS = 0x100,
    SPF_SOURCENAMES = 0x200, // names after the source files
    SPF_WIDE = 0x800,        // the records' texts stay wide
    SPF_SHORTNAMES = 0x1000, // eight characters before the extension
    SPF_TEMPFILES = 0x2000,  // temporary files, to be embedded
};

// Settings that StdSavePictures2 leaves alone.
enum e3_SAVEPICTURESSKIP : uint32_t {
    SP2_NORESCALE = 0x2,
    SP2_NOLINKS = 0x4,
    SP2_NOCOPY = 0x8,
    SP2_NOPREFIX = 0x10,
};

// e3_SAVED_PICTURE::recordFlags
constexpr uint32_t SPR_LINKED = 0x1; // the source file itself
constexpr uint32_t SPR_NARROW = 0x2; // the texts are narrow

// A text of a record: wide while the pictures are being saved and, with SPF_WIDE, afterwards; else
// narrow.
union e3_SAVEDTEXT {
    const wchar_t* wide = nullptr;
    const char* narrow;
};

struct e3_SAVED_PICTURE {
    e3_SAVEDTEXT path;
    e3_SAVEDTEXT name;
    bool existed = false; // before the call; a linked file always
    e3_PICTURE* picture = nullptr;
    e3_SAVED_PICTURE* next = nullptr;
    bool temporary = false;
    e3_GUID format;
    e3_SAVEDTEXT relativePath; // from the output folder
    e3_SAVEDTEXT reference;    // what the module writes into its file
    uint32_t recordFlags = 0;
};

struct e3_SAVE_PICTURES {
    e3_COLLECTION* pictures = nullptr;   // e3_PICTURE*, usually from GetPicturesList
    e3_MEM* arena = nullptr;             // holds all results
    e3_SAVED_PICTURE* records = nullptr; // out, in the order of pictures
    const wchar_t* output = nullptr;     // folder or, with the flag, file
    const wchar_t* pattern = nullptr;    // of the file names, with one %d
    int linkCount = 0;                   // formats that the module's files can refer to
    const e3_GUID* linkFormats = nullptr;
    e3_GUID format; // of written pictures; null: the settings choose
    float quality = 0;
    uint32_t flags = 0;
    int maxSize = 0;                       // 0: no limit
    const wchar_t* altExtension = nullptr; // in place of the format's own

    // Where it is given, the written files wait here, and one that was not complete has no path.
    // They are all new: files that exist may belong to other models, and serve only a picture that
    // they hold already.
    std::list<FileReplacement>* waiting = nullptr;
};

int GetPowSize(int n, int max); // the smallest power of two that is not below n, at most max

// While a cache is open, one source image gets one file name over several exports.
void BeginPicturesCache();
void EndPicturesCache();
bool GetPictureCachedName(const wchar_t* source, wchar_t* path, wchar_t* name); // 260 characters

// --- Files that a model uses

enum USEDFILE_FLAG : uint32_t {
    USEDFILE_FOUND = 0,
    USEDFILE_NOTFOUND = 2,
    USEDFILE_NOTSEARCHED = 4,
    USEDFILE_NOCOUNT = 0x100, // to AddFileW: update a record without counting a use
};

// In place of a category's text, AddFileW takes a number from 0 (none) to 7.
constexpr e3_WORD USEDFILE_TEXTURE = 1;

// Lives as long as the scene, with its texts.
struct USEDFILE {
    const wchar_t* path = nullptr; // may be null
    const wchar_t* name = nullptr;
    const wchar_t* category = nullptr;
    USEDFILE* next = nullptr;
    uint32_t flags = 0;
    int useCount = 0; // repeated additions
};
