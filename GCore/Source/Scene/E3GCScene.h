// The scene: the root node of its own tree, and the owner of all that the tree shares: materials,
// lights, selection, viewports, layers, pictures, animation ranges, render settings and the
// current driver. Modules and hosts hold an e3_SCENE; the engine and the runtime use TSCENE3D,
// whose fields they read directly.
//
// Everything runs on the host's thread. Where an operation takes a viewport, null means the active
// one (UpdateScreen: all of them); where it takes a context, null means that it can't be stopped
// and doesn't report.
#pragma once

#include "Graph/E3GCNode.h"
#include "Scene/E3GCRender.h"

#include <deque>
#include <memory>
#include <vector>

class CAMERA3D;
class DRIVER3D;
class e3_CAMERA;
class e3_CONTROL;
struct e3_BMPEXPORT;
struct e3_GUID;
class e3_LAYER;
class e3_LENS;
class e3_MATERIAL;
class e3_MEM;
class e3_MESH;
class e3_PARTLIST;
class e3_PICTURE;
struct e3_SAVE_PICTURES;
struct e3_SHADOW;
enum e3_VIEWPORT_MODE : int;
struct e3_ZOOM;
struct FILETYPE;
class LIGHT3D;
class MATERIAL3D;
struct RENDERITEM;
struct RVert;
struct tagRECT;
class TOBJ3D;
class TPicture;
struct USEDFILE;
struct WIDGETSTATE;
struct _GdkDrawable;
struct _GtkWidget;

// Numbered parameters of a scene. Most of them are its render settings, and changing one repaints.
// While a file is merged in, it can't overwrite what describes the scene's own file. Those that
// have a number for a name, here and in the flags below, are kept for modules: the engine gives
// them no meaning.
enum SCENE_PARAM : int {
    SCENE_PARAM_FILEKIND = 1000,
    SCENE_PARAM_FLOORPLANE = 1002, // SetParam answers the value
    SCENE_PARAM_VIEWANGLES = 1003,
    SCENE_PARAM_CONSTANTAMBIENT = 1004,
    SCENE_PARAM_CALLERTEXTA = 1005, // for who creates the scene: CREATESCENESTRUCT
    SCENE_PARAM_OPTION1006 = 1006,
    SCENE_PARAM_NOTEA = 1008, // loaderNote; the W forms take wide text
    SCENE_PARAM_APPENDNOTEA = 1009,
    SCENE_PARAM_DRIVERINFO = 1011, // the current driver's DRIVERINFO*, or 0
    SCENE_PARAM_DRIVERNAME = 1012, // set as narrow text, read as wide text
    SCENE_PARAM_GLOSSINESS = 1013, // of new materials
    SCENE_PARAM_SPECULARSTRENGTH = 1014,
    SCENE_PARAM_REFLECTION = 1015,
    SCENE_PARAM_RESERVED1016 = 1016, // always 0
    SCENE_PARAM_LIGHTICONSCALE = 1017,
    SCENE_PARAM_SMOOTHRADIANS = 1018, // SMOOTHANGLE in radians; can only be read
    SCENE_PARAM_VIEWWIDTH = 1019,     // of the active viewport; can only be read
    SCENE_PARAM_VIEWHEIGHT = 1020,
    SCENE_PARAM_FORMATNAMEW = 1021,
    SCENE_PARAM_NOTEW = 1022,
    SCENE_PARAM_APPENDNOTEW = 1023,
    SCENE_PARAM_CALLERTEXTW = 1024,
    SCENE_PARAM_UNITSCALE = 1025,
    SCENE_PARAM_CONSTANTLIGHT = 1029,
    SCENE_PARAM_LIGHTSCALE = 1030,
    SCENE_PARAM_FORMATNAMEA = 1032,
    SCENE_PARAM_NOSUBDIVISION = 1033,
    SCENE_PARAM_OPTION1034 = 1034,
    SCENE_PARAM_OPTION1035 = 1035, // modules hear of its changes
    SCENE_PARAM_RENDERTYPE = 1039,
    SCENE_PARAM_OWNLIGHTS = 1040,
    SCENE_PARAM_LIGHTSCHEME = 1041,
    SCENE_PARAM_HIGHLIGHTS = 1042,
    SCENE_PARAM_GRIDMODE = 1043,
    SCENE_PARAM_GRIDSIZE = 1044,
    SCENE_PARAM_SMOOTH = 1045,
    SCENE_PARAM_SMOOTHANGLE = 1046, // set in radians, read in degrees
    SCENE_PARAM_STOREDNORMALS = 1047,
    SCENE_PARAM_DEFAULTMATERIALS = 1048,
    SCENE_PARAM_TRANSPARENCY = 1049,
    SCENE_PARAM_TEXTURES = 1050,
    SCENE_PARAM_BOUNDS = 1051,
    SCENE_PARAM_AXIS = 1052,
    SCENE_PARAM_LIGHTS = 1053,
    SCENE_PARAM_VERTEXCROSSES = 1054,
    SCENE_PARAM_FOG = 1055,
    SCENE_PARAM_SHOWHIDDEN = 1056,
    SCENE_PARAM_BONES = 1057,
    SCENE_PARAM_CLIPPLANE = 1058, // makes the clip plane and removes it
    SCENE_PARAM_XSECTIONOUTLINE = 1059,
    SCENE_PARAM_SPRITES = 1060,
    SCENE_PARAM_TRANSPARENCYFACTOR = 1061,
    SCENE_PARAM_OUTLINEWIDTH = 1062,
    SCENE_PARAM_OUTLINEANGLE = 1063,
    SCENE_PARAM_EXTRACOLORAMOUNT = 1064, // to 1067
    SCENE_PARAM_VALUE1068 = 1068,
    SCENE_PARAM_COLOR = 1500,   // plus SCENE_COLOR, as three floats of 0 to 1
    SCENE_PARAM_GRIDBOX = 2005, // can only be read

    // Kept as custom values.
    SCENE_PARAM_SHADOWRADIUS = 32768,     // of the blur, in pixels; 10
    SCENE_PARAM_SHADOWSIZE = 32769,       // edge of the picture in pixels; 512
    SCENE_PARAM_SHADOWSHOWHIDDEN = 32770, // the shadow can be seen from below; false
    SCENE_PARAM_SHADOWOPACITY = 32771,    // 0.6
};

// Bits of TSCENE3D::sceneFlags.
enum SCENE_FLAG : uint32_t {
    SCENE_FLAG_OUTOFMEMORY = 0x4,       // reported; never cleared
    SCENE_FLAG_LIGHTSCHANGED = 0x8,     // the records of the light cache must be updated
    SCENE_FLAG_STRUCTURECHANGED = 0x10, // and made anew
    SCENE_FLAG_OPTION1035 = 0x20,
    SCENE_FLAG_PERSPECTIVE = 0x40, // drivers correct textures for perspective
    SCENE_FLAG_EMPTY = 0x80,       // its bounding box is
    SCENE_FLAG_OPTION1034 = 0x100,
    SCENE_FLAG_DOUBLESIZE = 0x400,      // a picture is painted at twice its size
    SCENE_FLAG_NOSUBDIVISION = 0x800,   // subdivided faces stay as they are
    SCENE_FLAG_REPAINTPENDING = 0x4000, // asked for while the scene was locked
    SCENE_FLAG_LOADING = 0x8000,        // a file is being merged in
    SCENE_FLAG_OPTION1006 = 0x100000,
    SCENE_FLAG_TEXTURESSHOWN = 0x200000, // as the materials were last updated
    SCENE_FLAG_GPU = 0x800000,           // the driver transforms and lights the geometry
    SCENE_FLAG_VIEWVOLUMEVALID = 0x1000000,
    SCENE_FLAG_HEADLIGHT = 0x2000000,       // the first light of the light cache follows the eye
    SCENE_FLAG_POSTPROCESSED = 0x4000000,   // once at least
    SCENE_FLAG_QUIET = 0x8000000,           // no progress, no status texts, no notice of its end
    SCENE_FLAG_FLOATSCREEN = 0x10000000,    // projected points are floats, not 1/256 pixels
    SCENE_FLAG_MATERIALSSTALE = 0x20000000, // they must be updated before the next frame
    SCENE_FLAG_TEXTURESLOADED = 0x40000000,
    SCENE_FLAG_DEFAULTMATERIALS = 0x80000000,
};

// What UpdateScreen refreshes.
enum SCREEN_UPDATE : uint32_t {
    SCREEN_SIZE = 0x1, // tell the driver the size
    SCREEN_CONTENT = 0x2,
    SCREEN_VIEW = 0x4,    // compute the lens anew
    SCREEN_REPAINT = 0x8, // now, or when the scene is unlocked
    SCREEN_MATERIALS = 0x10,
    SCREEN_OBJECTCOLORS = 0x20,
    SCREEN_NOTIFY = 0x40,      // e3_MSG_UPDATESCREEN to the scene's listeners
    SCREEN_INTERACTIVE = 0x80, // of one viewport, until its next other change

    SCREEN_CHANGED = SCREEN_CONTENT | SCREEN_REPAINT,
    SCREEN_VIEWCHANGED = SCREEN_CHANGED | SCREEN_VIEW,
    SCREEN_SIZECHANGED = SCREEN_VIEWCHANGED | SCREEN_SIZE,
    SCREEN_ALL = 0xFF,
};

enum SELECT_FLAG : uint32_t {
    SELECT_ON = 0x1,     // select the node; without it the node is unselected
    SELECT_KEEP = 0x2,   // the other selected nodes
    SELECT_SILENT = 0x4, // listeners hear nothing
};

// How ChangeView moves the camera. Angles are radians; a drag is in pixels.
enum VIEW_OPERATION : int {
    VIEW_TILT = 1,   // about the target, by a
    VIEW_NOTIFY = 2, // only tells the modules
    VIEW_ROLL = 3,
    VIEW_DOLLY = 4,      // towards the target, by a world units
    VIEW_TURN = 7,       // about the eye
    VIEW_ZOOM = 9,       // the distance to the target, times a
    VIEW_PAN = 10,       // by a, b pixels
    VIEW_TRACKBALL = 12, // about the target: a drag of a, b
    VIEW_TURNTABLE = 13, // the same, keeping the floor level
};

enum SCENE_RENDER : uint32_t {
    SCENE_RENDER_LOCKED = 0x1,    // paint even while the scene is locked
    SCENE_RENDER_PROGRESS = 0x8,  // report after each object
    SCENE_RENDER_FORCE = 0x10,    // paint even when nothing has changed
    SCENE_RENDER_NOSTATUS = 0x20, // no status texts, no measuring of the frame rate
};

// What frames and loads answer besides 1, and besides the codes that all operations share.
enum SCENE_RESULT : E3RESULT {
    SCENE_RESULT_INTERRUPTED = -1, // or done only in part
    SCENE_RESULT_LOCKED = -2,
    SCENE_RESULT_UNUSABLE = -3, // the driver can't paint now
    SCENE_RESULT_NOTHING = -6,  // came in
    SCENE_RESULT_REFUSED = -7,  // by the format's module
};

// What OnNodeMoved, and through it Animate, says has changed.
enum SCENE_CHANGE : uint32_t {
    SCENE_CHANGE_OBJECT = 0x1, // a mesh, or a node without an object
    SCENE_CHANGE_LIGHT = 0x2,
    SCENE_CHANGE_CAMERA = 0x4,
    SCENE_CHANGE_CLIPPLANE = 0x8,
    SCENE_CHANGE_MATERIAL = 0x10,
    SCENE_CHANGE_BONE = 0x20,
};

enum OPTIMIZE_FLAG : uint32_t {
    OPTIMIZE_SHAREOBJECTS = 0x1, // equal objects become one
    OPTIMIZE_EMPTYMESHES = 0x2,
    OPTIMIZE_NODES = 0x4, // removes nodes that only hand on their matrix
};

// ChangeCRDSystem hands the whole word on to the Flip of every object, which knows further bits.
enum CRDSYSTEM_FLAG : uint32_t {
    CRDSYSTEM_MATRICES = 0x1,
    CRDSYSTEM_CONTROLLERS = 0x8,
};

enum SCENE_TOOL : int {
    SCENE_TOOL_REVERSEFACES = 2,
    SCENE_TOOL_OPTIMIZEPOINTS = 3,
    SCENE_TOOL_DOUBLESIDED = 4,
};

constexpr uint32_t COLLAPSE_OPTIMIZE = 0x1;

// Flags of TSCENE3D::Create.
enum CREATESCENE_FLAG : uint32_t {
    CSF_DETECT = 0x1, // the given file type is only a hint
    CSF_NOPOSTPROCESS = 0x4,
    CSF_SCENEFLAG100000 = 0x8, // a scene that is made gets SCENE_FLAG_OPTION1006
    CSF_QUIET = 0x10,          // SCENE_FLAG_QUIET
    CSF_SCENEFLAG800 = 0x20,   // SCENE_FLAG_NOSUBDIVISION
    CSF_NOLIGHTS = 0x80,       // drops what the file brings; the nodes stay
    CSF_NOCAMERAS = 0x100,
    CSF_PREPARE = 0x200, // asks the module first, which may refuse
};

// Flags of LoadObject.
enum LOADOBJECT_FLAG : uint32_t {
    LOF_GROUP1 = 0x1,              // with GROUP2: also a single one gets a parent
    LOF_GROUP2 = 0x2,              // several new nodes get a common one
    LOF_MERGE = 0x8,               // keeps the scene's own content apart while loading
    LOF_NEWDEFAULTMATERIAL = 0x10, // with MERGE
    LOF_NOPOSTPROCESS = 0x20,      // the caller does it later
    LOF_UNDO = 0x40,               // with MERGE: one step of the undo manager
    LOF_NOLIGHTS = 0x80,
    LOF_NOCAMERAS = 0x100,
    LOF_NOANIMATION = 0x200,
    LOF_SHAREMATERIALS = 0x400, // with MERGE: an equal material of the scene is used
};

// What the scene tells all modules and notify callbacks. The first parameter is the scene.
enum SCENE_BROADCAST : uint32_t {
    SCENE_BROADCAST_DESTROYED = 10,
    SCENE_BROADCAST_LOADED = 14,           // 1: into a scene that was there before
    SCENE_BROADCAST_POSTPROCESSED = 0x105, // again; 2 when it brought materials
    SCENE_BROADCAST_VIEWCHANGED = 0x108,   // the viewport; 0 when the animation moved something
    SCENE_BROADCAST_SAVED = 0x10F,         // the first parameter is an EXPORTINFO*
    SCENE_BROADCAST_OPTION1035 = 0x111,    // the new value
};

struct CREATESCENESTRUCT {
    static constexpr int TEXTSIZE = 256;

    wchar_t* callerText = nullptr;          // of that size: a module can leave a text in it
    const wchar_t* sceneParam303 = nullptr; // becomes the scene's e3_PARAM_SOURCETEXT (303)
    e3_CONTEXT* context = nullptr;
    RENDER* render = nullptr; // to be shared; null: the scene makes its own
};

// Where a camera stands as seen from its target: unit vectors to its up point and its eye.
struct CAMERAPOS {
    POINT3D up;
    POINT3D org;
};

class e3_SCENE : public e3_NODE
{
public:
    static e3_SCENE* Create(CREATESCENESTRUCT* info); // empty; null when memory runs out

    bool ActivateRange(e3_MAINRANGE* range) override = 0;

    virtual e3_OBJECT* CreateObject(const char* className) = 0; // a payload, with a reference
    virtual MATERIAL3D* CreateMaterial(uint32_t flags) = 0;     // owned by the scene
    virtual e3_NODE* GetActiveCamera() = 0;
    virtual void* Alloc(int size) = 0; // lives as long as the scene
    virtual void UpdateScreen(uint32_t flags, e3_VIEWPORT* viewport) = 0; // SCREEN_UPDATE

    // Item 0 of the materials is the default material. Nobody may delete it.
    virtual int DeleteUnUsedMaterials() = 0;
    virtual int MergeMaterials() = 0; // makes one of equal ones

    // Lists a file that the model uses, once; answers how often it was added again, at least 1. A
    // category is a text or a small number, see E3GCExport.h.
    virtual int AddFileW(const wchar_t* name, const wchar_t* path, const wchar_t* category,
                         uint32_t flags) = 0;
    virtual int AddFileA(const char* name, const char* path, const char* category,
                         uint32_t flags) = 0;

    // Brings the largest side of the scene to size; flag 1 also its centre to the origin.
    virtual bool GetRescaleMatrix(MATRIX3D* matrix, float size, uint32_t flags) = 0;

    virtual e3_COLLECTION* GetUsedMaterialsList() = 0; // new; null when there are none

    // The pictures of the materials (null: all of the scene) as a new collection, or null. The
    // mask selects maps: bit k for map k, 0 for the first 16; bit 30 adds the faces of cube maps,
    // bit 31 label pictures.
    virtual e3_COLLECTION* GetPicturesList(e3_COLLECTION* materials, uint32_t mask) = 0;
    virtual bool StdSavePictures(e3_SAVE_PICTURES* request, e3_CONTEXT* context) = 0;
    virtual bool StdSavePictures2(e3_SAVE_PICTURES* request, e3_CONTEXT* context, e3_STREAM* stream,
                                  const e3_GUID* settings, uint32_t skip) = 0;

    virtual e3_NODE* GetObjectFromPoint(e3_HITTEST* hit) = 0; // picks, see E3GCHitTest.h
    virtual bool GetThumbnailImage(e3_BMPEXPORT* request, e3_CONTEXT* context) = 0;

    virtual bool SelectNode(e3_NODE* node, uint32_t flags) = 0; // whether anything changed
    virtual e3_NODE* GetSelected() = 0;                         // the current node

    virtual bool SetColor(int index, uint32_t color) = 0; // SCENE_COLOR
    virtual uint32_t GetColor(int index) = 0;             // 0xFFFFFFFF: no such colour

    // Into a file of any registered format that can write. The flags are SAVE_FLAG.
    virtual bool SaveW(const wchar_t* file, const e3_GUID* format, e3_CONTEXT* context,
                       uint32_t flags) = 0;
    virtual bool SaveA(const char* file, const e3_GUID* format, e3_CONTEXT* context,
                       uint32_t flags) = 0;
    virtual bool SaveEx(e3_STREAM* stream, const e3_GUID* format, e3_CONTEXT* context,
                        uint32_t flags) = 0; // always refuses

    // Adds a file to the scene: answers the first new node, or the group's; null on failure.
    virtual e3_NODE* LoadObjectW(const wchar_t* file, e3_CONTEXT* context, uint32_t flags,
                                 const e3_GUID* format) = 0;
    virtual e3_NODE* LoadObjectA(const char* file, e3_CONTEXT* context, uint32_t flags,
                                 const e3_GUID* format) = 0;
    virtual e3_NODE* LoadObjectEx(e3_STREAM* stream, e3_CONTEXT* context, uint32_t flags,
                                  const e3_GUID* format) = 0;

    virtual bool ChangeView(e3_VIEWPORT* viewport, int operation, float a, float b) = 0;
    virtual bool Zoom(e3_VIEWPORT* viewport, e3_ZOOM* request) = 0;

    // From the world to the screen, in place and clipped. A face of up to four points may come
    // back with CLIP_MAXVERTICES; the answer is their number. colors and uvs may be null.
    virtual bool ProjectLine(e3_VIEWPORT* viewport, POINT3D* a, POINT3D* b) = 0;
    virtual int ProjectFace(e3_VIEWPORT* viewport, POINT3D* points, POINT3D* colors, POINT2D* uvs,
                            int count) = 0;

    // Whoever has added nodes, objects or materials finishes the scene with this.
    virtual void PostProcess(e3_CONTEXT* context) = 0;

    // Times in the engine's display mode. A text has room for 256 characters.
    virtual void TimeToStringA(float time, char* text) = 0;
    virtual bool StringToTimeA(const char* text, float& time) = 0;
    virtual void TimeToStringW(float time, wchar_t* text) = 0;
    virtual bool StringToTimeW(const wchar_t* text, float& time) = 0;

    // Between the two, repaints are only noted; the last UnLock does one for all. They nest.
    virtual void Lock() = 0;
    virtual void UnLock() = 0;

    virtual void FinishUsedFilesList() = 0;                   // adds the textures
    virtual void LoadTextures(e3_CONTEXT* context, bool) = 0; // of all maps; the flag is free
    virtual void SetProgressValue(float value) = 0;
    virtual void ChangeCRDSystem(uint32_t flags) = 0; // exchanges Y and Z everywhere
    virtual bool FixBones() = 0;                      // skins meshes that bones claim

    // X needs neither; both answer false.
    virtual bool __ReloadVideo(bool) = 0;
    virtual bool ReplaceRenderWindow(_GtkWidget* widget, uint32_t flags) = 0;

    // A picture that no map holds, with a reference; UnLoadTextureEx gives it back.
    virtual e3_PICTURE* LoadTextureExW(const e3_MATERIAL* material, const wchar_t* file,
                                       e3_CONTEXT* context) = 0;
    virtual e3_PICTURE* LoadTextureExA(const e3_MATERIAL* material, const char* file,
                                       e3_CONTEXT* context) = 0;
    virtual void UnLoadTextureEx(e3_PICTURE* picture) = 0;

    virtual bool SelectAll(bool select) = 0;
    virtual bool SetLightScheme(int scheme) = 0; // LIGHT_SCHEME

    // Fills the mesh with the geometry of the nodes, in the space of the matrix.
    virtual bool Collapse(e3_MESH* mesh, const MATRIX3D* space, e3_COLLECTION* nodes,
                          uint32_t flags) = 0;

    virtual bool SetBKImage(e3_VIEWPORT* viewport, e3_PICTURE* picture) = 0; // of its driver
    virtual bool SetLightScaleFactor(float scale) = 0;
    virtual float GetLightScaleFactor() = 0;
    virtual bool PickNode(e3_WORD data, e3_ENUMPROC callback) = 0; // false: no such dialog
    virtual bool InvertSelection() = 0;

    virtual e3_EXTENSION* GetUndoManager(bool create) = 0; // of a module; may be null

    // The engine's settings, see E3_API.
    virtual uint32_t GetValueI(const e3_GUID* root, const char* name, uint32_t value) = 0;
    virtual bool SetValueI(const e3_GUID* root, const char* name, uint32_t value) = 0;
    virtual bool GetValueC(const e3_GUID* root, const char* name, char* buffer, int size) = 0;
    virtual bool SetValueC(const e3_GUID* root, const char* name, const char* value) = 0;
    virtual float GetValueF(const e3_GUID* root, const char* name, float value) = 0;
    virtual bool SetValueF(const e3_GUID* root, const char* name, float value) = 0;
    virtual bool GetValueW(const e3_GUID* root, const char* name, wchar_t* buffer, int size) = 0;
    virtual bool SetValueW(const e3_GUID* root, const char* name, const wchar_t* value) = 0;

    virtual void Enter() = 0; // bracket work on the scene
    virtual void Leave() = 0;
    virtual void FlushInfoStr() = 0; // the statistics are out of date

    // Time and animation ranges, in seconds. Start, end and rate are those of the active range.
    // SetTime with flags other than 0 also moves what is animated.
    virtual float GetTime() = 0;
    virtual void SetTime(float newTime, uint32_t flags) = 0;
    virtual float GetAnimLength() = 0;
    virtual float GetFPS() = 0;
    virtual void SetFPS(float rate) = 0;
    virtual float GetRenderFPS() = 0; // measured while painting
    virtual float GetAnimStart() = 0;
    virtual float GetAnimEnd() = 0;
    virtual int Animatable() = 0; // 0 no, 1 simply, 2 yes
    virtual void SetAnimStart(float start) = 0;
    virtual void SetAnimEnd(float end) = 0;
    virtual bool GetTimeRange(float& start, float& end, e3_MAINRANGE* range) = 0; // of the keys
    virtual e3_MAINRANGE* AddRange(const wchar_t* name) = 0; // finds or makes it
    virtual e3_MAINRANGE* GetRange(const wchar_t* name) = 0;
    virtual bool DelRange(e3_MAINRANGE* range) = 0;             // refuses the main range
    virtual bool PlayAnimation(float step, uint32_t flags) = 0; // whether anything moved

    virtual e3_PICTURE* GetBKImage(e3_VIEWPORT* viewport) = 0;                   // with a reference
    virtual e3_LENS* CreateLens(e3_NODE* cameraNode, int width, int height) = 0; // the caller's

    virtual bool Refine(e3_VIEWPORT* viewport) = 0; // false: frames are complete
    virtual bool StopAllBKTasks() = 0;
    virtual void OnDriverChanged() = 0; // asks the driver what it can do

    // Paints a frame if anything has changed, and shows it; a null rectangle means the whole view.
    // 1: done; -1: interrupted or drawn in part; -2: the scene is locked; -3: the device is
    // unusable.
    virtual E3RESULT Render(e3_VIEWPORT* viewport, _GdkDrawable* drawable, tagRECT* rect,
                            e3_CONTEXT* context, uint32_t flags) = 0;
    virtual E3RESULT Present(e3_VIEWPORT* viewport, _GdkDrawable* drawable, tagRECT* rect,
                             e3_CONTEXT* context) = 0;

    virtual void SetViewSize(e3_VIEWPORT* viewport, int width, int height, bool force) = 0;
    virtual bool ChooseDriver(_GtkWidget* widget, const char* name) = 0; // null name: none
    virtual e3_NODE* GetDefaultCamera() = 0;                             // of the active viewport
    virtual bool SetActiveCamera(e3_NODE* node, e3_VIEWPORT* viewport, bool) = 0;
    virtual bool CanDeleteMaterial(e3_MATERIAL* material) = 0; // nothing uses it
    virtual bool DeleteMaterial(e3_MATERIAL* material) = 0;    // doesn't ask that
    virtual uint32_t OnNodeMoved(e3_NODE* node) = 0;           // SCENE_CHANGE
    virtual void OnAnimationAdded() = 0;
    virtual void OnAnimate(uint32_t changes) = 0;
    virtual void DeletePicture(TPicture** picture, int map) = 0;  // the map's hold; -1: no map
    virtual void CreateMaterialsPreview(e3_CONTEXT* context) = 0; // a sphere for each
    virtual bool GetSceneBounds(bool withHidden, BOX3D* box, e3_CONTEXT* context) = 0;

    // In the settings, under a name or a small number in its place.
    virtual bool CopyCameraPosition(e3_NODE* cameraNode, const char* key) = 0;
    virtual bool RestoreCameraPosition(e3_NODE* cameraNode, const char* key) = 0;

    virtual int CanMergeMaterials() = 0; // finds them for DoMergeMaterials
    virtual void MakeInfoStr(e3_CONTEXT* context) = 0;
    virtual bool CreateClipPlane(uint32_t flags) = 0; // 1: the caller shapes it
    virtual bool DoneClipPlane() = 0;
    virtual bool IsAnyNativeSmooth() = 0; // a mesh has normals stored
    virtual int GetVisibleCount() = 0;    // nodes with an object

    // Eye, target and up point of a camera, a light or any node, in the world; also the node's
    // world matrix, unless null.
    virtual bool GetCameraPoints(e3_NODE* node, POINT3D& eye, POINT3D& target, POINT3D& up,
                                 MATRIX3D* world) = 0;

    // The selected nodes into *list, made if it is null: without all, none below another one.
    virtual bool PrepareDragList(e3_COLLECTION** list, e3_NODE* first, bool all) = 0;

    // Without a camera node the viewport gets its own, which frames the scene.
    virtual e3_VIEWPORT* CreateViewport(e3_NODE* cameraNode, int width, int height,
                                        e3_VIEWPORT_MODE mode) = 0;
    virtual bool DeleteViewport(e3_VIEWPORT* viewport, bool detachCameras) = 0;
    virtual bool ActivateViewport(e3_VIEWPORT* viewport) = 0;

    virtual bool WorldMatricesToLocal() = 0; // once, after a loader has stored world matrices
    virtual bool OptimizeHierarchy(e3_CONTEXT* context, uint32_t flags) = 0;
    virtual bool CloseUndoManager() = 0;

    // The scene holds the one reference of its layers: AddLayer takes over the caller's.
    virtual e3_LAYER* CreateLayer(uint32_t flags) = 0;
    virtual E3RESULT DeleteLayer(e3_LAYER* layer) = 0;
    virtual E3RESULT AddLayer(e3_LAYER* layer) = 0;

    virtual E3RESULT OnError(E3RESULT code) = 0; // reports E3_OUTOFMEMORY, once
    virtual E3RESULT ActivateModelView(e3_VIEWPORT* target, e3_VIEWPORT* source) = 0; // copies it
    virtual bool UpdateLightCache(e3_VIEWPORT* viewport) = 0;
    virtual bool RecreateLightCache(bool rebuild) = 0; // false: only empties it
    virtual int GetObjectUsage(e3_OBJECT* object) = 0; // by nodes and modifiers
    virtual void CheckLens(e3_VIEWPORT* viewport, e3_CONTEXT* context) = 0;
    virtual bool GetCameraPoints(e3_NODE* node, _point3d& eye, _point3d& target, _point3d& up,
                                 MATRIX3D* world) = 0;
    virtual bool CheckDropShadowValidity(e3_CONTEXT* context) = 0; // whether it was made anew
    virtual bool ZoomTypeSpecific(e3_NODE* cameraNode) = 0;        // the view stored for the format

    // Null collections are made when something comes into them.
    e3_COLLECTION* nodeList = nullptr;   // e3_NODE*, all below the scene
    e3_COLLECTION* lightCache = nullptr; // LIGHTCACHE*, owned, one for each light node
    e3_COLLECTION* materials = nullptr;  // MATERIAL3D*, a reference each; 0 is the default one
    e3_COLLECTION* selection = nullptr;  // e3_NODE*, in the order of nodeList
    e3_COLLECTION* ranges = nullptr;     // e3_MAINRANGE*, a reference each
    e3_COLLECTION* layers = nullptr;     // e3_LAYER*, a reference each
    e3_COLLECTION* pictures = nullptr;   // TPicture*, held by the maps that use them
    e3_COLLECTION* viewports = nullptr;  // e3_VIEWPORT*, a reference each
    e3_MAINRANGE* mainRange = nullptr;   // the first one ever made
    e3_MAINRANGE* activeRange = nullptr;
    USEDFILE* usedFiles = nullptr;
    e3_STRING fileName; // full path; textures are searched beside it

protected:
    e3_SCENE();
    ~e3_SCENE() override;
};

class TSCENE3D : public e3_SCENE
{
public:
    explicit TSCENE3D(CREATESCENESTRUCT* info);

    // Imports the stream into *scene, or into a new scene that is stored there (null when nothing
    // came in). 1: done; -1: interrupted; -6: nothing imported; -7: the module refused.
    static int Create(e3_STREAM* stream, FILETYPE* type, TSCENE3D** scene, uint32_t flags,
                      CREATESCENESTRUCT* info);

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    E3RESULT QueryInfo(e3_XMLNODE* node, uint32_t flags) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override;
    bool IsTypeOf(e3_TYPE type) override;
    bool ActivateRange(e3_MAINRANGE* range) override;

    e3_OBJECT* CreateObject(const char* className) override;
    MATERIAL3D* CreateMaterial(uint32_t flags) override;
    e3_NODE* GetActiveCamera() override;
    void* Alloc(int size) override;
    void UpdateScreen(uint32_t flags, e3_VIEWPORT* viewport) override;
    int DeleteUnUsedMaterials() override;
    int MergeMaterials() override;
    int AddFileW(const wchar_t* name, const wchar_t* path, const wchar_t* category,
                 uint32_t flags) override;
    int AddFileA(const char* name, const char* path, const char* category, uint32_t flags) override;
    bool GetRescaleMatrix(MATRIX3D* matrix, float size, uint32_t flags) override;
    e3_COLLECTION* GetUsedMaterialsList() override;
    e3_COLLECTION* GetPicturesList(e3_COLLECTION* materials, uint32_t mask) override;
    bool StdSavePictures(e3_SAVE_PICTURES* request, e3_CONTEXT* context) override;
    bool StdSavePictures2(e3_SAVE_PICTURES* request, e3_CONTEXT* context, e3_STREAM* stream,
                          const e3_GUID* settings, uint32_t skip) override;
    e3_NODE* GetObjectFromPoint(e3_HITTEST* hit) override;
    bool GetThumbnailImage(e3_BMPEXPORT* request, e3_CONTEXT* context) override;
    bool SelectNode(e3_NODE* node, uint32_t flags) override;
    e3_NODE* GetSelected() override;
    bool SetColor(int index, uint32_t color) override;
    uint32_t GetColor(int index) override;
    bool SaveW(const wchar_t* file, const e3_GUID* format, e3_CONTEXT* context,
               uint32_t flags) override;
    bool SaveA(const char* file, const e3_GUID* format, e3_CONTEXT* context,
               uint32_t flags) override;
    bool SaveEx(e3_STREAM* stream, const e3_GUID* format, e3_CONTEXT* context,
                uint32_t flags) override;
    e3_NODE* LoadObjectW(const wchar_t* file, e3_CONTEXT* context, uint32_t flags,
                         const e3_GUID* format) override;
    e3_NODE* LoadObjectA(const char* file, e3_CONTEXT* context, uint32_t flags,
                         const e3_GUID* format) override;
    e3_NODE* LoadObjectEx(e3_STREAM* stream, e3_CONTEXT* context, uint32_t flags,
                          const e3_GUID* format) override;
    bool ChangeView(e3_VIEWPORT* viewport, int operation, float a, float b) override;
    bool Zoom(e3_VIEWPORT* viewport, e3_ZOOM* request) override;
    bool ProjectLine(e3_VIEWPORT* viewport, POINT3D* a, POINT3D* b) override;
    int ProjectFace(e3_VIEWPORT* viewport, POINT3D* points, POINT3D* colors, POINT2D* uvs,
                    int count) override;
    void PostProcess(e3_CONTEXT* context) override;
    void TimeToStringA(float time, char* text) override;
    bool StringToTimeA(const char* text, float& time) override;
    void TimeToStringW(float time, wchar_t* text) override;
    bool StringToTimeW(const wchar_t* text, float& time) override;
    void Lock() override;
    void UnLock() override;
    void FinishUsedFilesList() override;
    void LoadTextures(e3_CONTEXT* context, bool) override;
    void SetProgressValue(float value) override;
    void ChangeCRDSystem(uint32_t flags) override;
    bool FixBones() override;
    bool __ReloadVideo(bool) override;
    bool ReplaceRenderWindow(_GtkWidget* widget, uint32_t flags) override;
    e3_PICTURE* LoadTextureExW(const e3_MATERIAL* material, const wchar_t* file,
                               e3_CONTEXT* context) override;
    e3_PICTURE* LoadTextureExA(const e3_MATERIAL* material, const char* file,
                               e3_CONTEXT* context) override;
    void UnLoadTextureEx(e3_PICTURE* picture) override;
    bool SelectAll(bool select) override;
    bool SetLightScheme(int scheme) override;
    bool Collapse(e3_MESH* mesh, const MATRIX3D* space, e3_COLLECTION* nodes,
                  uint32_t flags) override;
    bool SetBKImage(e3_VIEWPORT* viewport, e3_PICTURE* picture) override;
    bool SetLightScaleFactor(float scale) override;
    float GetLightScaleFactor() override;
    bool PickNode(e3_WORD data, e3_ENUMPROC callback) override;
    bool InvertSelection() override;
    e3_EXTENSION* GetUndoManager(bool create) override;
    uint32_t GetValueI(const e3_GUID* root, const char* name, uint32_t value) override;
    bool SetValueI(const e3_GUID* root, const char* name, uint32_t value) override;
    bool GetValueC(const e3_GUID* root, const char* name, char* buffer, int size) override;
    bool SetValueC(const e3_GUID* root, const char* name, const char* value) override;
    float GetValueF(const e3_GUID* root, const char* name, float value) override;
    bool SetValueF(const e3_GUID* root, const char* name, float value) override;
    bool GetValueW(const e3_GUID* root, const char* name, wchar_t* buffer, int size) override;
    bool SetValueW(const e3_GUID* root, const char* name, const wchar_t* value) override;
    void Enter() override;
    void Leave() override;
    void FlushInfoStr() override;
    float GetTime() override;
    void SetTime(float newTime, uint32_t flags) override;
    float GetAnimLength() override;
    float GetFPS() override;
    void SetFPS(float rate) override;
    float GetRenderFPS() override;
    float GetAnimStart() override;
    float GetAnimEnd() override;
    int Animatable() override;
    void SetAnimStart(float start) override;
    void SetAnimEnd(float end) override;
    bool GetTimeRange(float& start, float& end, e3_MAINRANGE* range) override;
    e3_MAINRANGE* AddRange(const wchar_t* name) override;
    e3_MAINRANGE* GetRange(const wchar_t* name) override;
    bool DelRange(e3_MAINRANGE* range) override;
    bool PlayAnimation(float step, uint32_t flags) override;
    e3_PICTURE* GetBKImage(e3_VIEWPORT* viewport) override;
    e3_LENS* CreateLens(e3_NODE* cameraNode, int width, int height) override;
    bool Refine(e3_VIEWPORT* viewport) override;
    bool StopAllBKTasks() override;
    void OnDriverChanged() override;
    E3RESULT Render(e3_VIEWPORT* viewport, _GdkDrawable* drawable, tagRECT* rect,
                    e3_CONTEXT* context, uint32_t flags) override;
    E3RESULT Present(e3_VIEWPORT* viewport, _GdkDrawable* drawable, tagRECT* rect,
                     e3_CONTEXT* context) override;
    void SetViewSize(e3_VIEWPORT* viewport, int width, int height, bool force) override;
    bool ChooseDriver(_GtkWidget* widget, const char* name) override;
    e3_NODE* GetDefaultCamera() override;
    bool SetActiveCamera(e3_NODE* node, e3_VIEWPORT* viewport, bool) override;
    bool CanDeleteMaterial(e3_MATERIAL* material) override;
    bool DeleteMaterial(e3_MATERIAL* material) override;
    uint32_t OnNodeMoved(e3_NODE* node) override;
    void OnAnimationAdded() override;
    void OnAnimate(uint32_t changes) override;
    void DeletePicture(TPicture** picture, int map) override;
    void CreateMaterialsPreview(e3_CONTEXT* context) override;
    bool GetSceneBounds(bool withHidden, BOX3D* box, e3_CONTEXT* context) override;
    bool CopyCameraPosition(e3_NODE* cameraNode, const char* key) override;
    bool RestoreCameraPosition(e3_NODE* cameraNode, const char* key) override;
    int CanMergeMaterials() override;
    void MakeInfoStr(e3_CONTEXT* context) override;
    bool CreateClipPlane(uint32_t flags) override;
    bool DoneClipPlane() override;
    bool IsAnyNativeSmooth() override;
    int GetVisibleCount() override;
    bool GetCameraPoints(e3_NODE* node, POINT3D& eye, POINT3D& target, POINT3D& up,
                         MATRIX3D* world) override;
    bool PrepareDragList(e3_COLLECTION** list, e3_NODE* first, bool all) override;
    e3_VIEWPORT* CreateViewport(e3_NODE* cameraNode, int width, int height,
                                e3_VIEWPORT_MODE mode) override;
    bool DeleteViewport(e3_VIEWPORT* viewport, bool detachCameras) override;
    bool ActivateViewport(e3_VIEWPORT* viewport) override;
    bool WorldMatricesToLocal() override;
    bool OptimizeHierarchy(e3_CONTEXT* context, uint32_t flags) override;
    bool CloseUndoManager() override;
    e3_LAYER* CreateLayer(uint32_t flags) override;
    E3RESULT DeleteLayer(e3_LAYER* layer) override;
    E3RESULT AddLayer(e3_LAYER* layer) override;
    E3RESULT OnError(E3RESULT code) override;
    E3RESULT ActivateModelView(e3_VIEWPORT* target, e3_VIEWPORT* source) override;
    bool UpdateLightCache(e3_VIEWPORT* viewport) override;
    bool RecreateLightCache(bool rebuild) override;
    int GetObjectUsage(e3_OBJECT* object) override;
    void CheckLens(e3_VIEWPORT* viewport, e3_CONTEXT* context) override;
    bool GetCameraPoints(e3_NODE* node, _point3d& eye, _point3d& target, _point3d& up,
                         MATRIX3D* world) override;
    bool CheckDropShadowValidity(e3_CONTEXT* context) override;
    bool ZoomTypeSpecific(e3_NODE* cameraNode) override;
    void UpdateBoundingBox(e3_CONTEXT* context) override;

    virtual void CalcLens(e3_VIEWPORT* viewport, e3_CONTEXT* context);
    virtual void LoadTexturesToDriver(bool load, e3_CONTEXT* context); // false unloads them
    virtual void ReloadTexture(e3_PICTURE* picture, e3_CONTEXT* context);
    virtual e3_NODE* LoadObject(e3_STREAM* stream, e3_CONTEXT* context, uint32_t flags,
                                FILETYPE* type);
    virtual void LoadTexturesToDriver(TPicture* picture, bool load, e3_CONTEXT* context);
    virtual POINT3D GetViewportAngles(int view); // of a standard view, 1 to 54, in radians
    virtual bool CopyCameraPosition(e3_NODE* cameraNode, CAMERAPOS& position);
    virtual bool RestoreCameraPosition(e3_NODE* cameraNode, const CAMERAPOS& position);

    // Turns the eye and the up point about the target: those of the camera, or the given ones
    // about center.
    virtual void CalcCameraAngles(CAMERA3D* camera, const POINT3D& angles, POINT3D& eye,
                                  POINT3D& up, const POINT3D* center);
    virtual bool DoMergeMaterials(int first); // first: the lowest index that may be deleted
    virtual void TOOLS(int operation);        // on the selected meshes, or all
    virtual void SetColors();                 // after a change of the colour table
    virtual e3_NODE* NewCamera(bool makeDefault, bool viewportOwned);
    virtual void MakeDefaultCamera(e3_NODE* node, CAMERA3D* camera); // null: the node's
    virtual void OnPostLoad01(const wchar_t* file); // the name, if any, and a first viewport
    virtual void ShowDropShadow(bool show);

    // The viewport's own setting, or that of the render settings. Before both, flags of the node
    // and its object decide whether faces that are turned away are shown.
    virtual bool _IsShowSprites(e3_VIEWPORT* viewport);
    virtual bool _IsShowAxis(e3_VIEWPORT* viewport);
    virtual bool _IsShowNodeAxis(e3_VIEWPORT* viewport);
    virtual bool _IsShowLights(e3_VIEWPORT* viewport);
    virtual bool _IsShowBones(e3_VIEWPORT* viewport);
    virtual bool _IsShowBounds(e3_VIEWPORT* viewport);
    virtual bool _IsShowHidden(e3_VIEWPORT* viewport, e3_NODE* node);

    // --- The scene itself
    void OnStructureChanged(); // nodes or objects came, went or were replaced
    void InitMemory();
    void SetFileTypeName(const wchar_t* name);
    e3_CONTEXT* GetContext(e3_CONTEXT* context); // for calls that the scene makes itself: null
    int NR();                                    // reports a request that can't be served
    void SetDynamicsUp(_GtkWidget* widget);      // these three ask the driver
    bool DynamicsValid(_GtkWidget* widget);
    void DrawTransientLine(_GtkWidget* widget, const POINT3D& a, const POINT3D& b);

    // --- Display settings and reactions to changes
    void SetWireColor(uint32_t color); // of all renderable nodes
    void SetShowLights(bool show);
    void UpdateShowTextures();
    void _SetGridMode(int mode);
    void OnDeleteNode(e3_NODE* node); // it has left the tree
    void OnCameraChanged(e3_CAMERA* camera, e3_NODE* node);
    void UpdateObjectsColors();
    void ResetObjects(e3_CONTEXT* context); // before a frame: textures and materials
    void SetRenderProcess(int phase, e3_CONTEXT* context);

    // --- Materials and textures
    void SetDefaultMaterial(bool on); // all materials take the default look
    void UpdateMaterials();
    void UpdateMaterialTransparency(MATERIAL3D* material); // null: all
    bool LoadTexture(MATERIAL3D* material, int map, e3_CONTEXT* context);
    bool _LoadTexture(MATERIAL3D* material, TPicture** picture, const wchar_t* name,
                      e3_CONTEXT* context, bool listOnly);
    int GetPicture(TPicture** picture, const wchar_t* path, e3_GUID* format, e3_CONTEXT* context,
                   uint32_t flags); // from the list, or from a file into it
    bool RecursiveTxtSearch(TPicture** picture, const wchar_t* folder, const wchar_t* name,
                            e3_GUID* format, e3_CONTEXT* context, uint32_t flags);
    void InsertPictureToList(e3_PICTURE* picture);
    void ReplaceTexture(MATERIAL3D* material, const wchar_t* name, int map);
    void ReplaceTexture2(MATERIAL3D* material, TPicture* picture, int map);
    void OnTextureReplaced(MATERIAL3D* material, bool wasTransparent, bool isGenerated);
    void driverLoadTexture(TPicture* picture, bool load, int stage, e3_CONTEXT* context);

    // --- Lights
    void AddLight(const POINT3D& direction, const POINT3D& color); // these belong to the scheme
    e3_NODE* AddPointLight(const POINT3D& position, const POINT3D& color);
    void SetLight(int scheme);  // LIGHT_SCHEME
    e3_COLLECTION* GetLights(); // the light cache; null when nothing is lit

    // --- Icons of lights and cameras, see E3GCIcons.h
    bool GetLightBounds(const MATRIX3D* matrix, LIGHT3D* light, BOX3D& box);
    bool GetCameraBounds(const MATRIX3D* matrix, CAMERA3D* camera, BOX3D& box);
    static bool SpecHitTest(e3_HITTEST* hit, const MATRIX3D& matrix, const float (*vertices)[3],
                            int vertexCount, const unsigned char (*faces)[6], int faceCount);

    // --- Views and cameras
    void CalcViewVolume(e3_CONTEXT* context);
    void UpdateGridBBox(const BOX3D* box); // null: the scene's bounds
    bool GPU();                            // whether the driver transforms the geometry
    void SwitchToCamera(e3_NODE* node, e3_VIEWPORT* viewport, int);

    // In front of the box: along directions of the world, or as angles in the form of viewAngles
    // say.
    void PlaceCamera(e3_NODE* node, CAMERA3D* camera, const BOX3D& box, double zoom,
                     const _point3d& toEye, const _point3d& upwards);
    void PlaceCamera(e3_NODE* node, CAMERA3D* camera, const BOX3D& box, double zoom,
                     const POINT3D& angles);

    BOX3D BoundsToZoom(const e3_ZOOM& request);
    bool ZoomBestFit(e3_VIEWPORT* viewport, e3_ZOOM* request);
    void _ActivateViewport(e3_VIEWPORT* viewport); // makes its driver the scene's

    // --- Hierarchy
    int RemoveEmptyMeshes(e3_CONTEXT* context);
    int MergeObjects(e3_CONTEXT* context);
    void CheckHierarchy(e3_CONTEXT* context); // mends links that lead out of the tree
    void DoneSmoothGroups();
    void SetSmooth(float angle);

    // --- Painting
    E3RESULT AddObjectToRenderQueue(e3_NODE* node, e3_OBJECT* object, const MATRIX3D* matrix,
                                    int clipResult);
    void SortPhase2();
    bool IsClipRequied(const RENDERITEM* item); // whether the clip plane cuts it
    E3RESULT DrawPartiallyRenderedObject(e3_VIEWPORT* viewport, RENDERITEM* item,
                                         RENDER_SPEC2& spec, e3_CONTEXT* context);
    RENDER_MODE GetDegradeRenderMode(e3_NODE* node);
    void PaintAxis(e3_VIEWPORT* viewport);
    void PaintGrid(e3_VIEWPORT* viewport, int mode);
    void PaintParentBox(e3_VIEWPORT* viewport, const MATRIX3D& matrix, const BOX3D& box,
                        uint32_t color); // only its corners
    void PaintMotion(e3_VIEWPORT* viewport, e3_NODE* node, e3_CONTROL* control);
    void RenderViewportTexts(e3_VIEWPORT* viewport, E3RESULT result);
    void Unify(const RVert* vertex, POINT3D* point); // a projected vertex to pixels and depth

    // Whether a projected line passes near a screen point, before depth and not cut away; then
    // lowers depth.
    bool PInLine(e3_LENS* lens, const POINT3D* a, const POINT3D* b, const POINT2D& point,
                 float& depth);

    // --- Clip plane and cross section
    void StoreClipPlanePosition();
    bool ClipPointByClipPlane(const POINT3D& point); // true: on the side that is kept
    float GetClipPlaneThickness() const;             // points as near as that lie in the plane
    void CreateXSection();
    void UpdateXSection(); // drops it: the next frame makes it anew
    void OnModelChanged(); // nor does the picture of the drop shadow fit any more

    // --- Drop shadow
    bool CreateShadow();
    bool DoneShadow();
    void UpdateShadowSize();
    void UpdateShadowPicture(e3_CONTEXT* context);

    // --- Manipulation widgets
    bool IsOnlyOneWidget();                     // for the whole selection
    bool PrepareWidgets(e3_VIEWPORT* viewport); // whether there are several
    bool GetWidgetMatrix(e3_NODE* node, MATRIX3D& matrix);
    void PaintObjectWidget(e3_VIEWPORT* viewport, e3_NODE* node, uint32_t mode);
    bool HitWidget(e3_NODE* node, e3_HITTEST* hit);
    bool HitWidgets(e3_HITTEST* hit); // of the selected nodes

    // The world length of so many pixels at a point: what keeps icons at their size on the screen.
    static float CalcWidgetScaleFactor(e3_VIEWPORT* viewport, const POINT3D& point, float pixels);

    // Puts the tripod of axc in place of matrix (null: the world) with axes of exactly that
    // length.
    static void CreateAxisMatrix(const MATRIX3D* matrix, float size, MATRIX3D& out);

    // --- Files. What comes in is what joins nodeList, except nodes that the engine makes for
    // itself.
    e3_NODE* GetFirstLoaded(uint32_t after); // a listNumber

    // Save asks the context's setting "viewports" whether the look and the views go along.
    E3RESULT SaveAll(e3_STREAM* stream, e3_CONTEXT* context, bool withViews);

    // Puts equal ones of the known materials in place of the scene's. Both lists count from first.
    void ShareMaterials(const e3_COLLECTION* known, int first);

    uint32_t sceneFlags = 0; // SCENE_FLAG; the node's own are in flags
    uint32_t lastListNumber = 0;
    const std::unique_ptr<e3_PARTLIST> partList;
    int lockCount = 0;
    e3_MEM* arena = nullptr;        // of Alloc; while a file is loaded, the load's own
    e3_PTR<e3_MEM> fileMemory;      // of usedFiles
    e3_NODE* currentNode = nullptr; // of the selection
    e3_PTR<e3_EXTENSION> undoManager;

    e3_PTR<RENDER> render;
    uint32_t* colors = nullptr; // the colour table inside render
    MATERIAL3D* defaultMaterial = nullptr;
    float unitScale = 0;   // metres for a unit; 0: unknown
    int8_t value1068 = -1; // kept and saved

    // The three terms of ambient light; the first is that of the lighting scheme.
    POINT3D ambientLight;
    POINT3D constantAmbient{0.2f, 0.2f, 0.2f};
    POINT3D constantLight; // whatever the material
    float lightScale = 1;
    e3_COLLECTION* lights = nullptr; // e3_NODE* of the lighting scheme

    e3_VIEWPORT* activeViewport = nullptr; // not counted
    DRIVER3D* driver = nullptr;            // not counted: of the viewport that is being used
    e3_STRING driverName;                  // the one to use
    uint8_t transparencyMode = 2;          // the driver's blending mode; 2: never asked
    POINT3D viewAngles;                    // where new cameras stand
    BOX3D gridBox;                         // over which grid, world axis and shadow are laid out
    uint8_t floorPlane = 0;                // its face: 0 min z, 1 max z, 4 min y, 5 max y

    // What a lens must see: the scene and, if there is one, the grid. The fresh boxes are those of
    // the last CalcViewVolume.
    BOX3D viewBoxes[3];
    int viewBoxCount = 0;
    BOX3D freshViewBoxes[3];
    int freshViewBoxCount = 0;

    float time = 0;         // seconds
    uint8_t animatable = 0; // what Animatable found; 0: ask again

    // The last file that came in.
    FILETYPE* fileType = nullptr;
    e3_STRING formatName;
    e3_STRING loaderNote; // left by its module
    int fileKind = 0;
    int fileSize = 0;
    uint32_t fileTime = 0;
    const wchar_t* loadingFileName = nullptr; // only while loading, like the next
    wchar_t* callerText = nullptr;            // see CREATESCENESTRUCT

    e3_STRING infoText; // the statistics as text; empty: out of date
    int pointCount = 0;
    int faceCount = 0;
    int lineCount = 0;
    int objectCount = 0;

    bool showsAllBacks = false;              // also those of one-sided materials
    e3_NODE* clipPlaneNode = nullptr;        // a child of the scene; null: no clip plane
    MATERIAL3D* clipPlaneMaterial = nullptr; // in materials
    TOBJ3D* crossSection = nullptr;          // owned: the cut as lines in the world, made by frames
    MATERIAL3D* crossSectionMaterial = nullptr; // owned
    e3_SHADOW* dropShadow = nullptr;            // owned
    WIDGETSTATE* widgetState = nullptr;         // the embedding's; null: no widgets

    // Made for each frame, or for many.
    std::vector<RENDERITEM> renderQueue;
    std::deque<MATRIX3D> queueMatrices;   // that lie nowhere else
    e3_COLLECTION* sortQueue = nullptr;   // RENDERITEM* of the sorted pass
    e3_COLLECTION* spriteNodes = nullptr; // e3_NODE*, found with the light cache
    e3_COLLECTION* widgetNodes = nullptr; // e3_NODE* that show a widget
    float lodFactor = 1;
    float exportScale = 1; // of icons, labels and markers in an exported picture
    float renderFPS = 0;
    float frameRates[20] = {}; // milliseconds of the last frames, a ring
    int frameRateIndex = 0;
    int frameRateCount = 0;

protected:
    ~TSCENE3D() override;
};

bool CanRemoveNode(e3_NODE* node); // it only hands on its matrix, and nobody needs it
bool FixBones(e3_NODE* meshNode);  // skins the mesh with the bones that claim it

const wchar_t* GetUnitName(float metres); // null when no unit has exactly that length
int GetNumberOfUnits();

// Minutes and seconds, whatever the engine's display mode: "1:15,25". Room as for TimeToStringW.
void FormatTime(float seconds, wchar_t* text);
