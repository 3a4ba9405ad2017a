// The engine's one service object: registries, factories and host services behind a single table.
// Engine code, the runtime and the plug-in modules reach it through `api`. The order of the virtual
// operations is part of the module interface: new ones go to the end of E3_API only.
#pragma once

#include "common/ChangingList.h"
#include "E3Types.h"
#include "Foundation/E3GCString.h"

#include <functional>
#include <memory>

class e3_ARRAY2D;
class e3_ARRAY3D;
class e3_COLLECTION;
class e3_CONTEXT;
class e3_EXTENSION;
class e3_IMAGELIST;
class e3_IODIALOG;
class e3_MEM;
class e3_PARAM;
class e3_PICTURE;
class e3_PLUGIN;
class e3_SCENE;
class e3_STREAM;
class e3_XMLNODE;
class E3_HEAP;
struct BOX3D;
struct e3_EXT00;
struct e3_FILETYPE;
struct e3_GUID;
struct e3_MSGINFO;
struct e3_TRIANGLE;
struct POINT3D;
struct _point2d;
struct FILETYPE;
struct _GtkWidget;

// A notify callback, and the form of a module's entry function (E3GCPlugin.h).
using E3CALLBACK = e3_WORD (*)(e3_WORD message, e3_WORD p1, e3_WORD p2);

// Orders a sorted collection: negative when the item comes before the key.
using E3COMPARE = int (*)(void* item, void* key, e3_WORD parameter);

enum e3_STATE : int {
    e3_STATE_STARTING = 0,
    e3_STATE_RUNNING = 1,
};

// How the scene's times are shown.
enum SHOWTIME : int {
    SHOWTIME_FRAMES = 0,
    SHOWTIME_SECONDS = 1,
    SHOWTIME_MINUTES = 2,       // minutes and seconds with hundredths
    SHOWTIME_MINUTESFRAMES = 3, // minutes, seconds and frames
};

// Flags of CreateSceneW, CreateSceneA and CreateSceneEx.
enum : uint32_t {
    E3_SCENE_NOPOSTLOAD = 0x1, // the caller runs OnPostLoad01 itself
    E3_SCENE_KEEPFLAGS = 0x2,  // an empty scene's flag word is left as it is made
};

class e3_GAPI
{
public:
    e3_GAPI();
    e3_GAPI(const e3_GAPI&) = delete;
    e3_GAPI& operator=(const e3_GAPI&) = delete;

    virtual int GetVersion(int value);
    virtual bool InitLanguage(void* module, const wchar_t* folder, const wchar_t* language,
                              const wchar_t* appName);
    virtual e3_PLUGIN* GetLANG(void* module);
    virtual const wchar_t* LGetString(e3_PLUGIN* plugin, int id);
    virtual const wchar_t* LGetStringEx(e3_PLUGIN* plugin, int id, const wchar_t* missing);
    virtual bool e3_ASSERT(const char* file, int line, const char* text);
    virtual int LoadCache(const wchar_t* folder, const wchar_t* cacheFile);
    virtual bool SaveCache(const wchar_t* cacheFile);
    virtual bool SaveFiletypeConfig(e3_STREAM* stream);
    virtual bool LoadFiletypeConfig(e3_STREAM* stream);
    virtual int RegisterTYPE(e3_FILETYPE* type);
    virtual bool RegisterICON(void* module, const wchar_t* resource, const e3_GUID* guid);
    virtual bool RegisterExtension(void* module, const char* className, uint32_t flags,
                                   const wchar_t* description);
    virtual e3_GUID GetFileType(const wchar_t* extension);
    virtual e3_GUID GetFileTypeByFullName(const wchar_t* fileName);
    virtual bool GetFileTypeInfo(const e3_GUID* guid, e3_FILETYPE* out);
    virtual bool GetFileTypeByIndex(int index, e3_FILETYPE* out);
    virtual void* GetImageList(int size);
    // The names (char*) of the classes that modules have registered, null when there are none. The
    // mask is a kind, or 0 for all, and the flags that they must have.
    virtual e3_COLLECTION* EnumExtensions(int mask);
    virtual const wchar_t* GetExtensionInfo(const char* className, uint32_t* flags);
    // A new object for the caller: "e3_node", "e3_camera", "e3_light", "e3_bone", "e3_lod",
    // "e3_sprite", "e3_material", "e3_param", or a class of a module. Null for any other name.
    virtual e3_EXTENSION* CreateExtension(const char* className);
    virtual e3_EXT00* GetExtension(const char* className);
    // Polygons: the outline first, then the holes, each with its size; see E3GCGeometry.h.
    virtual E3RESULT Triangulate2d(_point2d* points, uint32_t* sizes, uint32_t contourCount,
                                   uint32_t* triangleCount, e3_TRIANGLE** triangles,
                                   e3_CONTEXT* context);
    virtual E3RESULT Triangulate(POINT3D* points, uint32_t pointCount, uint32_t* indices,
                                 uint32_t* sizes, uint32_t contourCount, uint32_t flags,
                                 uint32_t* triangleCount, e3_TRIANGLE** triangles,
                                 e3_CONTEXT* context);
    virtual int SetLoadCondition(void* module, const int* codes);
    virtual e3_GUID GetFileTypeEx(const wchar_t* fileName);
    virtual e3_WORD GetPluginInfo(void* module, int selector);
    virtual E3RESULT QueryFormatInfo(const e3_GUID* guid, e3_XMLNODE*& node, uint32_t flags);
    virtual e3_PLUGIN* GetPlugin(void* module);
    virtual e3_PLUGIN* GetPlugin(const wchar_t* fileName);
    virtual POINT3D BaryCoords(const POINT3D& p, const POINT3D& a, const POINT3D& b,
                               const POINT3D& c);
    virtual bool FaceNormal(const POINT3D* a, const POINT3D* b, const POINT3D* c, float& x,
                            float& y, float& z);
    virtual void FaceABCD(const POINT3D* a, const POINT3D* b, const POINT3D* c, float& A, float& B,
                          float& C, float& D);
    virtual bool FlipBytes(void* buffer, int count, int size);
    virtual bool AddNotifyCALLBACK(E3CALLBACK callback);
    virtual bool RemoveNotifyCALLBACK(E3CALLBACK callback);
    virtual bool LoadPlugin(const wchar_t* path, const wchar_t* fileName);
    virtual e3_PICTURE* CreatePicture();
    virtual bool SortFileTypes();
    virtual e3_COLLECTION* CreateSortedCollection(E3COMPARE compare);
    virtual e3_COLLECTION* CreateCollection();
    virtual bool AddSlashA(char* path);
    virtual bool AddSlashW(wchar_t* path);
    virtual bool GetPathFromFileW(const wchar_t* file, wchar_t* folder);
    virtual bool GetPathFromFileA(const char* file, char* folder);
    virtual bool GetSiblingFile(const wchar_t* base, const wchar_t* name, wchar_t* out);
    virtual e3_MEM* CreateMEM(int size);
    virtual e3_ARRAY2D* CreateARRAY2D();
    virtual e3_ARRAY3D* CreateARRAY3D();
    virtual e3_STREAM* CreateStreamW(void* handle, const wchar_t* name, uint32_t mode);
    virtual bool TriBoxOverlap(const POINT3D* triangle, const BOX3D* box);
    virtual e3_PARAM* CreateParams();
    virtual e3_STREAM* CreateStreamA(void* handle, const char* name, uint32_t mode);
    virtual e3_SCENE* CreateSceneW(const wchar_t* name, e3_CONTEXT* context, const e3_GUID* format,
                                   uint32_t flags);
    virtual e3_SCENE* CreateSceneA(const char* name, e3_CONTEXT* context, const e3_GUID* format,
                                   uint32_t flags);
    virtual e3_SCENE* CreateSceneEx(e3_STREAM* stream, e3_CONTEXT* context, const e3_GUID* format,
                                    uint32_t flags);
    virtual int GetPropNameW(int property, wchar_t* buffer, int size);
    virtual int GetPropNameA(int property, char* buffer, int size);
    virtual E3_HEAP* GetSysHeapObject();
    virtual E3RESULT OnError(E3RESULT code);
    virtual bool RegisterExtension(e3_PLUGIN* plugin, const char* className, uint32_t flags,
                                   const wchar_t* description);
    virtual bool RegisterICON(void* module, int resource, const e3_GUID* guid);
    virtual FILETYPE* RegisterType(const wchar_t* extensions, const wchar_t* name, int icon,
                                   uint32_t flags, const e3_GUID* guid);

    // Broadcasts to every plug-in and notify callback, in the order of their registration. The
    // second stops at the first answer that isn't 0. Whoever is called may take itself or others
    // away, and add others, who hear the next broadcast.
    bool XForEach(e3_WORD message, e3_WORD p1, e3_WORD p2);
    e3_WORD XFirstThat(e3_WORD message, e3_WORD p1, e3_WORD p2);

    // Whoever triangulates in a loop that the cores share calls this one before it: each of them
    // needs a tesselator of its own.
    bool InitTriangulate(e3_CONTEXT* context);
    void DoneTriangulate();

    // Loads the modules of the folder, except those that wait to be needed, and tells all of them
    // that the engine has started.
    void StartPlugins(const std::function<void(e3_PLUGIN*)>& willLoad);
    void TakeBack(e3_PLUGIN* refused); // what it has registered

    // The scan of the folder has found these, or somebody registered them.
    e3_STRING pluginFolder; // always ends in a slash
    e3_STRING languageFolder;
    e3_COLLECTION* icons = nullptr;           // E3_ICON
    e3_COLLECTION* extensions = nullptr;      // e3_EXT00; null until the first one is registered
    e3_COLLECTION* fileTypes = nullptr;       // FILETYPE, in sort order once the engine has started
    e3_COLLECTION* plugins = nullptr;         // e3_PLUGIN, modules and notify callbacks alike
    e3_PLUGIN* loadingPlugin = nullptr;       // whose module is being loaded just now
    bool started = false;                     // the plug-ins of the folder are loaded
    std::unique_ptr<e3_IMAGELIST> smallIcons; // 16 pixels
    std::unique_ptr<e3_IMAGELIST> largeIcons; // 32 pixels

protected:
    ~e3_GAPI();

private:
    void AddPlugin(e3_PLUGIN* plugin);
    void RemovePlugin(e3_PLUGIN* plugin);

    ChangingList<e3_PLUGIN*> audience; // the plugins again, to be called
    E3RESULT TriangulateFlat(POINT3D* points, uint32_t pointCount, uint32_t* indices,
                             uint32_t* sizes, uint32_t contourCount, uint32_t flags,
                             uint32_t* triangleCount, e3_TRIANGLE** triangles, e3_CONTEXT* context);

    E3_HEAP* sysHeap = nullptr;
};

// What the engine start returns.
class e3_API : public e3_GAPI
{
protected:
    ~e3_API() = default;
};

// The host's half. The engine's host on this platform is a document viewer that takes none of these
// services, so everything that would show or ask something answers a neutral value.
class E3_API final : public e3_API
{
public:
    using e3_GAPI::GetVersion;

    virtual int Version();
    virtual void ImportMessageA(int level, const char* text);
    virtual void ImportMessageW(int level, const wchar_t* text);
    virtual bool GetSpecialFolderW(int id, wchar_t* buffer, int size);
    virtual bool PreprocessFileName(const wchar_t* name, wchar_t* out, long* time);
    virtual _GtkWidget* SetWindow(_GtkWidget* window);
    virtual _GtkWidget* GetWindow();

    // Settings: a null root GUID means the engine's own settings. Reads yield the caller's default
    // and leave a buffer as it was; writes are accepted and forgotten.
    virtual uint32_t GetValueI(const e3_GUID* root, const char* name, uint32_t value);
    virtual bool SetValueI(const e3_GUID* root, const char* name, uint32_t value);
    virtual bool GetValueC(const e3_GUID* root, const char* name, char* buffer, int size);
    virtual bool SetValueC(const e3_GUID* root, const char* name, const char* value);
    virtual float GetValueF(const e3_GUID* root, const char* name, float value);
    virtual bool SetValueF(const e3_GUID* root, const char* name, float value);
    virtual bool GetValueW(const e3_GUID* root, const char* name, wchar_t* buffer, int size);
    virtual bool SetValueW(const e3_GUID* root, const char* name, const wchar_t* value);
    virtual bool DeleteValue(const e3_GUID* root, const char* name);
    virtual int GetValueSizeC(const e3_GUID* root, const char* name);

    virtual void SetProgressValue(float fraction);
    virtual void SetImportStatusTextW(int part, const wchar_t* text);
    virtual void SetImportStatusTextA(int part, const char* text);
    virtual float GetDlgItemFloat(_GtkWidget* dialog, int id);
    virtual const wchar_t* GetActiveFileW();
    virtual e3_SCENE* GetActiveScene();
    virtual e3_PICTURE* GetActivePicture();
    virtual bool FileDialog(_GtkWidget* parent, wchar_t* name, int size, uint32_t flags);
    virtual bool FolderDialog(_GtkWidget* parent, wchar_t* folder, int size, uint32_t flags);
    virtual bool ShowHelp(_GtkWidget* parent, const wchar_t* topic);
    virtual void LTranslateDialog(int id, _GtkWidget* dialog);
    virtual bool ShowExportDialog(const e3_GUID* format, e3_CONTEXT* context);
    virtual bool ShowImportDialog(const e3_GUID* format, e3_CONTEXT* context);
    virtual bool e3SetWindowText(_GtkWidget* window, const wchar_t* text);
    virtual int e3GetWindowText(_GtkWidget* window, wchar_t* buffer, int size);
    virtual int e3GetDlgItemText(_GtkWidget* dialog, int id, wchar_t* buffer, int size);
    virtual bool e3SetDlgItemText(_GtkWidget* dialog, int id, const wchar_t* text);
    virtual e3_IODIALOG* CreateIODialog(_GtkWidget* parent, e3_CONTEXT* context);
    virtual int e3ComboBox_AddString(_GtkWidget* box, const wchar_t* text);
    virtual int e3ComboBox_GetString(_GtkWidget* box, int index, wchar_t* buffer, int size);
    virtual int e3ComboBox_GetCount(_GtkWidget* box);
    virtual int e3ComboBox_GetSelected(_GtkWidget* box);
    virtual int e3ComboBox_Select(_GtkWidget* box, int index);
    virtual int e3ComboBox_Find(_GtkWidget* box, const wchar_t* text);
    virtual int e3ComboBox_FindExact(_GtkWidget* box, const wchar_t* text);
    virtual _GtkWidget* CreateFolderWindow(_GtkWidget* parent, const wchar_t* folder);
    virtual bool ActivateFolderWindow(_GtkWidget* window);
    virtual bool DestroyFolderWindow(_GtkWidget* window);
    virtual bool ShowConfigDialog(_GtkWidget* parent, const e3_GUID* format);
    virtual bool LoadFile(const wchar_t* name, uint32_t flags);
    virtual e3_PICTURE* GetThumbnail(const wchar_t* name);
    virtual bool SetThumbnail(const wchar_t* name, e3_PICTURE* picture);
    virtual bool DeleteKey(const e3_GUID* root, const char* name);
    virtual bool ObjectDialog(_GtkWidget* parent, e3_EXTENSION* object, uint32_t flags);
    virtual int MessageEx(const e3_MSGINFO* info, const wchar_t* format, ...);
    virtual int Message(const wchar_t* format, ...);
    virtual const char* GetActiveFileA();
    virtual E3RESULT ShowToolbar(const e3_GUID* guid, int dock, uint32_t flags);
    virtual _GtkWidget* GetActiveFolderWindow();
    virtual int GetWendrakeBarMode();
    virtual int SetWendrakeBarMode(int mode);
    virtual const wchar_t* GetHistoryItem(int index);
    virtual int GetHistoryItemsCount();
    virtual void* GetFavorites();
    virtual int GetFavoritesCount();
    virtual void* GetFavoritesSubItem(void* favorites, int index);
    virtual const wchar_t* GetFavoriteItem(int index);
    virtual _GtkWidget* GetFolderWindow(int index);
    virtual bool GetSpecialFolderA(int id, char* buffer, int size);
    virtual e3_STATE GetCurrentState();
    virtual e3_STATE SetCurrentState(e3_STATE state);
    virtual bool GetVersionA(char* buffer);
    virtual bool SetValueB(const e3_GUID* root, const char* name, const void* value, int size);
    virtual int GetValueB(const e3_GUID* root, const char* name, void* buffer, int size);
    virtual uint32_t GetProductID(e3_GUID* out);
    virtual bool SetStatusIcon(int part, int icon);
    virtual int MSGBOX(const wchar_t* text, uint32_t buttons);
    virtual e3_CONTEXT* CreateContext(uint32_t flags, e3_WORD parameter);
    virtual int MSGBOX2(_GtkWidget* parent, const wchar_t* text, const wchar_t* caption,
                        uint32_t type);
    virtual void* GetCommands();
    virtual uint32_t GetColorTheme();
    virtual bool GetValuePath(const e3_GUID* root, const char** name, char* key);

    E3RESULT OnError(E3RESULT code) override;

    int GetExtID(const char* className);
    const char* GetExtByID(int index);

    bool outOfMemoryReported = false; // an operation has failed with E3_OUTOFMEMORY

private:
    e3_STATE currentState = e3_STATE_STARTING;
};

namespace TeruGCore
{
extern E3_API* api; // null while the engine is stopped
extern int e3_api_init_counter;
extern SHOWTIME g_timeshowmode;
} // namespace TeruGCore
using TeruGCore::api;
using TeruGCore::e3_api_init_counter;
using TeruGCore::g_timeshowmode;

// Starts the engine with the folder of its modules, or counts one more user of the running one.
// Every start needs its stop; the last one destroys the service object. Without such a folder the
// engine starts, too, but has no modules.
e3_API* e3_InitMiniLib(const wchar_t* folder);
int e3_DoneMiniLib(e3_API* engine);

// Codes of the progress function: 1 and 2 around the folder scan, 4 for each plug-in (the
// e3_PLUGIN*), 3 at the end.
using XINITCALLBACK = void (*)(int code, e3_WORD parameter, e3_WORD data);
bool XInitPlugins(const wchar_t* languageFolder, const wchar_t* pluginFolder,
                  XINITCALLBACK callback, e3_WORD data);
bool XDonePlugins();

bool AttachSceneToWindow(e3_SCENE* scene, _GtkWidget* widget, const char* driverName);
bool GetCurrentAppPath(wchar_t* buffer);

bool e3SetTimeFormat(SHOWTIME mode);
SHOWTIME e3GetTimeFormat();
