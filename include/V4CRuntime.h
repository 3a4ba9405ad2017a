// The whole interface of the 3D runtime, for the application that embeds it. Nothing else is needed
// to compile against the library libTeruRT.so, in C++17 or later.
//
// A view is an instance: the host makes one, gives it a GTK 2 widget to draw into, loads a model
// from a stream of its own, hands on what the user does, and asks for a frame whenever something
// changed:
//
//     V4CRuntimeInstance* view = V4CCreateInstanceRT();
//     view->Init(V4E_RUNTIME_PLAYBACK);
//     view->SetViewport(widget, 0, 0, width, height, width, height, 0, 0, 0, 0);
//     view->LoadObject(&stream, false, nullptr);
//     int lights = V4E_LIGHTING_HEADLAMP; // until then only lights of the model shine
//     view->SetParameter(V4E_PARAMETER_LIGHTING, &lights);
//     view->EnableDefaultNavigation(); // which waits for a tool, and for a camera from the host:
//     view->ToolEvent(L"Rotate", V4E_BUTTON_TOOL);
//     V4CCameraInfo camera;
//     view->GetParameter(V4E_PARAMETER_SUGGESTEDCAMERA, &camera, nullptr);
//     view->SetParameter(V4E_PARAMETER_CAMERA, &camera);
//     view->Render(); // and again once GTK has shown the widget: V4E_PARAMETER_VIEWSDIRTY tells
//     ...
//     V4CRetireInstanceRT(view);
//
// What holds everywhere:
// - Models, pictures and frames need the modules in TeruRT/plug_ins3d beside the library, or in
//   $DRAV_INSTALL_DIR/$DRAV_CONFIG/plug_ins3d if both variables are set before the first instance.
// - GTK must have been started with a display, also to convert models or to make pictures without a
//   window: on a server, by `xvfb-run`. Without it no model can be read.
// - Everything runs on the thread that calls, and that is GTK's. The runtime has no timer of its
//   own: scripts and animations go on with TimeStep, and nothing is painted except by Render.
// - Any callback may call the instance again, and even retire it.
// - Operations that answer a long answer 0 (done), 1 (refused) or 2 (not available: the view or the
//   script engine doesn't exist). No operation throws.
// - Texts are zero-terminated: wchar_t is UTF-32, char is the locale's or UTF-8, short is UTF-16.
//   The callee copies what it wants to keep.
// - Records belong to the host. The runtime fills or reads them during the call.
// - Colours are red, green and blue, each from 0 to 1. Lengths are in the units of the model,
//   angles in radians unless a record says otherwise.
// - Matrices are written row by row for row vectors: the fourth row is the translation.
#pragma once

#include <cstdint>

typedef struct _GtkWidget GtkWidget;

// --- Codes

enum V4ERunTimeType : int {
    V4E_RUNTIME_PLAYBACK = 0,    // with a script engine
    V4E_RUNTIME_NOSCRIPTING = 1, // so is every other value
};

// What GetParameter and SetParameter read and write. The comment names the type at `value`, and
// whether it can be read (r) or written (w).
enum V4EParameterSelector : int {
    V4E_PARAMETER_BACKGROUND = 0,   // rw double[3]
    V4E_PARAMETER_LIGHTCOUNT = 1,   // r  int
    V4E_PARAMETER_LIGHTING = 2,     // rw int, a V4ELightingScheme
    V4E_PARAMETER_VIEWSDIRTY = 3,   // rw bool: something changed since the host cleared this, so
                                    //    the view needs a Render. Rendering doesn't clear it. Most
                                    //    of what the host changes doesn't set it, such as lights,
                                    //    nodes and ZoomToNode: render after that, too
    V4E_PARAMETER_CROSSSECTION = 4, // rw V4CCrossSectionInfo
    V4E_PARAMETER_FACECROSSSECTION = 5,   // w  nothing: the camera looks straight at the section
    V4E_PARAMETER_ILLUSTRATIONLINES = 6,  // rw double[3]: lines of the shaded illustration mode
    V4E_PARAMETER_SELECTIONTINT = 7,      // rw double[3]: mixed into selected objects
    V4E_PARAMETER_SELECTIONBOX = 8,       // rw double[3]: the boxes around them
    V4E_PARAMETER_RENDEROPTION = 9,       // rw int: 0 or 1, the first option of the render settings
    V4E_PARAMETER_CAMERA = 10,            // rw V4CCameraInfo
    V4E_PARAMETER_SUGGESTEDCAMERA = 11,   // r  V4CCameraInfo that shows the whole model
    V4E_PARAMETER_NODECAMERA = 12,        // r  V4CCameraInfo of the camera in the record's `node`
    V4E_PARAMETER_STANDARDCAMERA = 13,    // r  V4CCameraInfo of the record's `standardView`
    V4E_PARAMETER_UNITSCALE = 14,         // r  double: metres in a unit of the model
    V4E_PARAMETER_PLAYSTATE = 15,         // rw V4CPlayState
    V4E_PARAMETER_ANIMATED = 16,          // r  bool: there is something that needs TimeStep
    V4E_PARAMETER_OVERRIDESELECTION = 17, // r  bool: a script does the selecting
    V4E_PARAMETER_DOUBLESIDED = 18,       // rw bool, or w a V4ESides in a byte
    V4E_PARAMETER_SCRIPTLIGHTCOUNT = 19,  // r  int: the lights that scripts see
    V4E_PARAMETER_UNITS = 20,             // r  int, the V4EUnits of the model
    V4E_PARAMETER_MEASURING = 21,         // r  bool: a measurement has begun
    V4E_PARAMETER_TOOLTOGGLE = 22,        // w  int: which picture shows: 0 none, 1 "ToolToggleUp",
                                          //    2 "ToolToggleDown" (SetSpriteFromPixelBuffer)
    V4E_PARAMETER_TOOLTOGGLEPLACE = 23,   // w  int[2]: where, in pixels
    V4E_PARAMETER_HASTOOLTOGGLE = 24,     // r  bool: both pictures exist
    V4E_PARAMETER_ALWAYSTRUE = 25,        // r  bool
    V4E_PARAMETER_RENDERMODE = 26,        // rw V4CRenderModeInfo
    V4E_PARAMETER_SWITCHPROJECTION = 27,  // w  nothing: perspective becomes orthographic and back
    V4E_PARAMETER_UPRIGHTCAMERA = 28,     // rw int: 1 when the rotate tool keeps the camera upright
};

// Which sides of faces are seen.
enum V4ESides : int {
    V4E_SIDES_FRONT = 0,
    V4E_SIDES_FILE = 1, // both, unless the model says that a surface has one
    V4E_SIDES_BOTH = 2,
};

enum V4EMetaKey : int {
    V4E_METAKEY_CONTROL = 0,
    V4E_METAKEY_SHIFT = 1,
};

// What a preference query asks for, and the argument that takes the answer.
enum V4EPreferenceType : int {
    V4E_PREFERENCE_INTEGER = 1, // *integer
    V4E_PREFERENCE_BOOL = 3,    // *integer, 0 or 1
    V4E_PREFERENCE_COLOR = 4,   // real[0] to real[2]
};

enum V4EScriptEvent : int {
    V4E_SCRIPT_ERROR = 0, // data is the report, a char const*
};

// Which built-in script to run. There is one: the navigation.
enum V4EStockScriptID : int {
    V4E_STOCKSCRIPT_NAVIGATION = 0,
};

enum V4ECustomButtonType : int {
    V4E_BUTTON_TOOL = 0, // stays chosen until another one is
    V4E_BUTTON_PUSH = 1,
};

// What a measure update reports.
enum V4EMeasureType : int {
    V4E_MEASURE_DISTANCE = 0,
    V4E_MEASURE_RADIUS = 2,
    V4E_MEASURE_ANGLE = 3,
    V4E_MEASURE_CURSOR = 4,
};

// What the measure tool makes of the picks.
enum V4EMeasureMode : int {
    V4E_MEASUREMODE_BYPICKS = 0, // what fits them
    V4E_MEASUREMODE_EDGES = 1,   // edges as distances
    V4E_MEASUREMODE_CIRCLES = 2,
    V4E_MEASUREMODE_ANGLES = 3,
    V4E_MEASUREMODE_POINTS = 4,
};

// How far a measurement has come, so that the host can tell the user what to do next.
enum V4EMeasureCommandState : int {
    V4E_MEASURESTATE_RESET = 0,
    V4E_MEASURESTATE_FIRSTPICK = 1,
    V4E_MEASURESTATE_ANGLEFIRSTEDGE = 2,   // the angle's first pick is an edge
    V4E_MEASURESTATE_ANGLEFIRSTPOINT = 3,  // or something else
    V4E_MEASURESTATE_ANGLENEXTPOINT = 4,   // so is a later one
    V4E_MEASURESTATE_CIRCLEFIRSTPOINT = 6, // the circle's first pick is no edge
    V4E_MEASURESTATE_CIRCLENEXTPOINT = 7,
};

enum V4EUnits : int {
    V4E_UNITS_POINTS = 0,
    V4E_UNITS_INCHES = 1,
    V4E_UNITS_MILLIMETRES = 2,
    V4E_UNITS_CENTIMETRES = 3,
    V4E_UNITS_PICAS = 4,
    V4E_UNITS_FEET = 5,
    V4E_UNITS_YARDS = 6,
    V4E_UNITS_METRES = 7,
    V4E_UNITS_KILOMETRES = 8,
    V4E_UNITS_MILES = 9,
    V4E_UNITS_NONE = 10,
};

enum V4ELightingScheme : int {
    V4E_LIGHTING_FILE = -2, // the lights of the model
    V4E_LIGHTING_NONE = -1,
    V4E_LIGHTING_WHITE = 1,
    V4E_LIGHTING_DAY = 2,
    V4E_LIGHTING_BRIGHT = 3,
    V4E_LIGHTING_RGB = 4,
    V4E_LIGHTING_NIGHT = 5,
    V4E_LIGHTING_BLUE = 6,
    V4E_LIGHTING_RED = 7,
    V4E_LIGHTING_CUBE = 8,
    V4E_LIGHTING_CAD = 9,
    V4E_LIGHTING_HEADLAMP = 10,
};

enum V4ERenderMode : int {
    V4E_RENDER_DEFAULT = 0,
    V4E_RENDER_BOUNDINGBOX = 1,
    V4E_RENDER_TRANSPARENTBOUNDINGBOX = 2,
    V4E_RENDER_TRANSPARENTBOUNDINGBOXOUTLINE = 3,
    V4E_RENDER_VERTICES = 4,
    V4E_RENDER_SHADEDVERTICES = 5,
    V4E_RENDER_WIREFRAME = 6,
    V4E_RENDER_SHADEDWIREFRAME = 7,
    V4E_RENDER_SOLID = 8,
    V4E_RENDER_TRANSPARENT = 9,
    V4E_RENDER_SOLIDWIREFRAME = 10,
    V4E_RENDER_TRANSPARENTWIREFRAME = 11,
    V4E_RENDER_ILLUSTRATION = 12,
    V4E_RENDER_SOLIDOUTLINE = 13,
    V4E_RENDER_SHADEDILLUSTRATION = 14,
    V4E_RENDER_HIDDENWIREFRAME = 15,
    V4E_RENDER_COUNT,
};

// What GetNodeParam and SetNodeParam read and write of a node; the comment names the type at
// `value`.
enum V4ENodeParam : int {
    V4E_NODE_RENDERMODE = 0,    // rw int, a V4ERenderMode
    V4E_NODE_VISIBLE = 1,       // rw int
    V4E_NODE_OPACITY = 2,       // rw float, 0 to 1
    V4E_NODE_NAME = 3,          // rw char[256] to read, a text to write
    V4E_NODE_SELECTED = 4,      // rw int
    V4E_NODE_NOTPICKABLE = 5,   // w  int: the mouse passes through it
    V4E_NODE_NOTHING = 6,       //    reads nothing
    V4E_NODE_VERTEXCOUNT = 7,   // r  int
    V4E_NODE_FACECOUNT = 8,     // r  int
    V4E_NODE_MATRIX = 9,        // rw double[16], in its parent
    V4E_NODE_WORLDMATRIX = 10,  // rw double[16]
    V4E_NODE_PICTURECOUNT = 11, // r  int: pictures on its mesh
    V4E_NODE_SIZE = 12,         // r  double[3]: of its bounding box
    V4E_NODE_WIDENAME = 13,     // rw wchar_t[256] to read, a text to write
};

// Kinds of nodes. A node can be of several: a mesh is a renderable and an object.
enum V4ENodeFilter : int {
    V4E_FILTER_ANY = 0,
    V4E_FILTER_MESH = 1,
    V4E_FILTER_LIGHT = 3,
    V4E_FILTER_CAMERA = 4,
    V4E_FILTER_BONE = 6,
    V4E_FILTER_SPRITE = 7,
    V4E_FILTER_RENDERABLE = 11,
    V4E_FILTER_OBJECT = 13,
};

// Flags of MouseEvent: the buttons and keys that are down, and what has happened.
enum V4EMouseFlag : unsigned long {
    V4E_MOUSE_LEFT = 0x1,
    V4E_MOUSE_MIDDLE = 0x2,
    V4E_MOUSE_RIGHT = 0x4,
    V4E_MOUSE_DOUBLECLICK = 0x8,
    V4E_MOUSE_MOVE = 0x20,
    V4E_MOUSE_UP = 0x40,
    V4E_MOUSE_DOWN = 0x80,
    V4E_MOUSE_ALT = 0x100,
    V4E_MOUSE_CONTROL = 0x200,
    V4E_MOUSE_SHIFT = 0x400,
};

// Flags of KeyEvent.
enum V4EKeyFlag : unsigned long {
    V4E_KEY_CONTROL = 0x200,
    V4E_KEY_SHIFT = 0x400,
    V4E_KEY_DOWN = 0x800, // without it the key went up
};

// --- Records

enum V4EProjection : int {
    V4E_PERSPECTIVE = 0,
    V4E_ORTHOGRAPHIC = 1,
};

// To which side of the view the field of view and the orthographic scale belong.
enum V4ECameraBinding : int {
    V4E_BINDING_MIN = 0, // the smaller one
    V4E_BINDING_MAX = 1,
    V4E_BINDING_HORIZONTAL = 2,
    V4E_BINDING_VERTICAL = 3,
    V4E_BINDING_ABSOLUTE = 4, // horizontal, with the scale relative to the width in points
};

// Views of the whole model from a side of the world, whose z points up.
enum V4EStandardView : int {
    V4E_VIEW_NONE = -1,
    V4E_VIEW_LEFT = 0, // along x
    V4E_VIEW_RIGHT = 1,
    V4E_VIEW_TOP = 2,
    V4E_VIEW_BOTTOM = 3,
    V4E_VIEW_BACK = 4,
    V4E_VIEW_FRONT = 5, // along y
    V4E_VIEW_CORNER = 6,
};

struct V4CCameraInfo {
    // Rows: the x axis (to the left), the y axis (up), the direction of view, and the eye.
    double frame[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    int projection = V4E_PERSPECTIVE;
    int standardView = V4E_VIEW_NONE; // the one to fill in, for V4E_PARAMETER_STANDARDCAMERA
    double fieldOfView = 1.5;
    double orthographicScale = 100; // the larger, the nearer: the view shows 1 / scale units
    int binding = V4E_BINDING_MAX;
    double bindingReference = 1; // the scale at which an absolute binding was made
    double nearClip = -1;
    double farClip = -1;
    // Without it the clip distances follow the model. Set it before you read a camera that shall be
    // put back later: reading clears it if they did.
    bool clipValid = false;
    double targetDistance = 1; // from the eye; what the rotate tool turns around
    double widthInPoints = 1;  // of the view; used when positive
    double heightInPoints = 1;
    void* node = nullptr; // whose camera to read, for V4E_PARAMETER_NODECAMERA
};

// 4 bytes a pixel. The runtime writes them as red, green, blue and 255, and reads them (pictures
// for SetSpriteFromPixelBuffer) as blue, green, red and alpha.
struct V4CPixelBuffer {
    int width = 0;
    int height = 0;
    int rowBytes = 0;       // from one row to the next; negative when the rows go up in memory
    void* pixels = nullptr; // of the first row
};

struct V4CRendererInfo {
    char name[128] = {}; // for people
    unsigned long index = 0;
    bool isSoftware = false;
};

struct V4CLightingInfo {
    int lightCount = 0;
    int scheme = V4E_LIGHTING_NONE;
};

// In seconds.
struct V4CAnimationInfo {
    double currentTime = 0;
    double start = 0;
    double end = 0;
    double framesPerSecond = 0;
};

enum V4EPlayMode : int {
    V4E_PLAY_OFF = 0,
    V4E_PLAY_LOOP = 1,
    V4E_PLAY_PINGPONG = 2, // forward, then backward
};

struct V4CPlayState {
    int mode = V4E_PLAY_OFF;
    double speed = 1;
    int loopCount = -1; // still to play; -1: endless
};

// The render mode of all parts, with the settings that belong to the mode: others are neither read
// nor written. It hides the scene's own mode, which the script "scene.renderMode = 'wireframe'"
// sets without the colours.
struct V4CRenderModeInfo {
    int mode = V4E_RENDER_DEFAULT; // that of the scene
    double firstColor[3] = {};     // of lines and points
    double secondColor[3] = {};    // of the faces of boxes
    double transparency = 0.5;     // how much of the faces shows: 0 nothing, 1 all
    double spare = -1;
    double lineAngle = 45; // degrees: edges that bend more are drawn
};

// A plane that cuts the model open.
struct V4CCrossSectionInfo {
    double planeColor[3] = {0.75, 0.86, 1};
    double intersectionColor[3] = {1, 0, 0}; // of the lines where it cuts
    double position[3] = {};
    double boxMin[3] = {}; // of the model when the section was switched on; only read by the host
    double boxMax[3] = {};
    double angle1 = 0; // degrees, turning the plane out of the axis
    double angle2 = 0;
    double opacity = 0.351; // of the plane
    int axis = 2;           // to which the plane stands at a right angle: 0 x, 1 y, 2 z
    bool on = false;
    bool flip = false; // shows the other half
    bool planeVisible = true;
    bool intersectionVisible = true;
};
static_assert(sizeof(V4CCrossSectionInfo) == 152);

// What the measure tool asks the host for (SetMeasureQuerySettingsHandler). Texts are UTF-16.
struct V4CMeasureSettings {
    double scaleFrom = 1; // lengths are multiplied by scaleTo / scaleFrom instead of converted to
    double scaleTo = 0;   // the display units, unless scaleTo is 0
    int units = V4E_UNITS_INCHES;
    bool addLabel = false; // measurements stay in the model, with the label text behind the value
    char16_t label[512] = {};
    char16_t unitsLabel[512] = {};
    char16_t degreesLabel[512] = {};
    char16_t fontName[512] = {};
    char decimalPoint[18] = {};
    int mode = V4E_MEASUREMODE_BYPICKS;
};
static_assert(sizeof(V4CMeasureSettings) == 4144);

// Options for loading (L), saving (S) and converting (C) a model. What a file format doesn't know
// it ignores.
struct V4CConversionSettings {
    int size = sizeof(V4CConversionSettings); // of this record
    double unitScale = 0;                     // S metres in a unit; 0: as the model has it
    double surfaceTolerance = 0;              // L how finely curved faces are divided
    double normalTolerance = 0;               // L
    bool hidden = false;                      // L also what is hidden
    bool makeHiddenVisible = false;           // L
    bool sheetBody = false;                   // L
    bool wireframe = false;                   // L
    int group = 0;                            // L
    double aspect = 0;                        // L
    int triangle = 0;                         // L
    bool solids = false;                      // L
    bool text = false;                        // L
    bool externalReferences = false;          // L
    bool reduceMeshes = false;                // C
    int reduction = 0;                        // C percent
    double floatStepValue = 0;                // C
    bool runFloatStep = false;                // C
    int countStepValue = 0;                   // C
    bool runCountStep = false;                // C
    bool levelStep1 = false;                  // C
    bool levelStep2 = false;                  // C also deletes unused materials
    int animationMode = 0;                    // LSC 0 none, 1 processed, 2 kept
    int animationStepArgument = 0;            // C
    bool rescaleAnimation = false;            // S
    int rescaleType = 0;                      // S 0 to the length, 1 by percent
    double rescalePercent = 100;              // S
    double animationLength = 0;               // S
    bool runFinalStep = false;                // C
    bool exportNormals = true;                // S
    int meshQuality = 100;                    // S 0 to 100
    int textureFormat = 0;                    // S 1: JPEG
    int textureQuality = 100;                 // S
    // Saving moves the model like this, for good; animated parts get a parent for it. Loading
    // leaves the model where it is: only one that keeps its animation gets a common parent, by
    // which the host can move it.
    int transformKind = -1;      // LS 0 by the factors, 1 to the size, -1 no scaling
    double scale[3] = {1, 1, 1}; // LS factors, or the size
    double rotation[3] = {};     // LS degrees about x, y and z
    double offset[3] = {};       // LS
    bool centre = false;         // LS the model's centre goes to the origin
    void* contextWords[2] = {};  // S not used
    int status = 0; // loading sets it to 2 when there is nothing to show; saving sets bit 0 when
                    // the format failed
};

// --- Interfaces that the host implements. Who keeps such an object adds a reference.

// Where a model, a picture or a script is read from, or a model is saved to.
class V4CRuntimeStream
{
public:
    virtual ~V4CRuntimeStream() = default; // the runtime only calls Release
    virtual int AddRef() = 0;              // these answer the new count
    virtual int Release() = 0;
    virtual void Reserved() {} // never called
    // The name of a model's file, whose extension helps to recognise the format. With its path,
    // textures and other files beside it are found. Saving writes such files only where the name
    // has a folder. Of a resource its kind: "image.rgba".
    virtual const wchar_t* GetTypeText() = 0;
    // These answer the bytes that they moved, which may be fewer; 0 at the end, -1 to give up.
    // While a model is converted, they are asked for 0 bytes many times a second, Read when it is
    // loaded and Write when it is saved: the host can handle events then, or give up.
    virtual int Read(void* buffer, int length) = 0;
    virtual int Write(const void* buffer, int length) = 0;
    virtual int64_t Seek(int64_t offset, int origin) = 0; // from the 0 start, 1 position, 2 end
    virtual int64_t GetPosition() = 0;
    virtual int64_t GetSize() = 0;
};

enum V4EScriptType : int {
    V4E_SCRIPT_UNDEFINED = 0,
    V4E_SCRIPT_NULL = 1,
    V4E_SCRIPT_BOOL = 2,
    V4E_SCRIPT_NUMBER = 3,
    V4E_SCRIPT_STRING = 4,
    V4E_SCRIPT_OBJECT = 5,
};

// A value that host and scripts exchange. The host implements it for objects of its own that
// scripts shall see; for values of scripts the runtime does.
class V4CRuntimeScriptVariant
{
public:
    virtual int AddRef() = 0; // these answer the new count
    virtual int Release() = 0;
    virtual int GetType() = 0; // V4EScriptType
    virtual bool GetBool() = 0;
    virtual double GetDouble() = 0;
    // The length without the 0 at the end. The buffer must have room for both; null only asks.
    virtual int GetString(char* buffer) = 0;
    // These answer 0 when they have succeeded; the caller then has a reference on the result.
    // Any other answer of a host's object ends the script, which can't catch that. So for a name
    // that the object doesn't have, Get should succeed with an undefined value. Scripts can call a
    // host's function as `host.save()`, but not as a global `save()`.
    virtual int Get(const char* name, V4CRuntimeScriptVariant** result) = 0;
    virtual int Put(const char* name, V4CRuntimeScriptVariant* value) = 0;
    virtual int Invoke(V4CRuntimeScriptVariant* thisObject, unsigned long argc,
                       V4CRuntimeScriptVariant** argv, V4CRuntimeScriptVariant** result) = 0;
    virtual bool IsKeloObject() = 0; // true for the runtime's own values: the host answers false

protected:
    virtual ~V4CRuntimeScriptVariant() = default;
};

// --- Callbacks. Each has the client data as its last argument that was given with it.

// A script or a tool wants the host to change its current tool, or to enable one. False: refused.
using V4CCurrentToolHandler = bool (*)(const wchar_t* tool, void* clientData);
using V4CEnableToolHandler = bool (*)(bool enable, const wchar_t* tool, void* clientData);
// A script for the host's own script engine; what scripts print; what the runtime reports.
using V4CTextHandler = void (*)(const wchar_t* text, void* clientData);
// The stream of a resource that a script names, with a reference for the runtime, or null.
using V4CResourceHandler = V4CRuntimeStream* (*)(const wchar_t* name, void* clientData);
// Adds or removes an item of the host's menu. The type is "default" or "checked"; menu is empty.
using V4CMenuItemHandler = bool (*)(bool add, const wchar_t* menu, const wchar_t* item,
                                    const wchar_t* label, const wchar_t* type, bool checked,
                                    void* clientData);
using V4CMenuItemCheckedHandler = bool (*)(const wchar_t* menu, const wchar_t* item, bool checked,
                                           void* clientData);
// Adds or removes a button. The type is "tool button" or "push button"; bar is empty, position -1.
using V4CToolButtonHandler = bool (*)(bool add, const wchar_t* bar, const wchar_t* tool,
                                      const wchar_t* label, const wchar_t* type, long position,
                                      void* clientData);
// Whether the key is down.
using V4CMetaKeyStateHandler = bool (*)(V4EMetaKey key, void* clientData);
// The runtime or a script has changed a parameter (background, cross-section, animated).
using V4CParameterHandler = void (*)(V4EParameterSelector selector, void* clientData);
using V4CScriptEventHandler = bool (*)(V4EScriptEvent event, void* data, void* clientData);
// The outlines of a text in a font (null: any), both UTF-16. points receives an array of x, y
// pairs, y growing downwards; operations an array of 16-bit words, as many as are answered: 0
// starts a contour (plus 0x80 for an outer one), 1 a line, 2 a cubic curve with two control points
// and two further words that aren't read, 3 skips a point. Both arrays stay the host's and must
// last until the next call. The runtime clears the 0x80 in them, so they can't be used twice.
using V4CTextOutlineHandler = unsigned (*)(const short* text, const short* font, void*& points,
                                           void*& operations, void* clientData);
using V4CMeasurePointHandler = void (*)(void* clientData);
using V4CMeasureStateHandler = void (*)(V4EMeasureCommandState state, void* clientData);
// The measured value, the place that it was measured at, and how far the picks lie apart along the
// axes of the model; completed is false while the mouse moves. Only measurements with addLabel are
// completed: of others the last value counts when a click resets the state.
using V4CMeasureUpdateHandler = bool (*)(V4EMeasureType type, double value, double x, double y,
                                         double z, double x2, double y2, double z2, bool completed,
                                         void* clientData);
// Fills in the settings, or answers false.
using V4CMeasureSettingsHandler = bool (*)(V4CMeasureSettings* settings, void* clientData);
// Writes a preference to where its type says (V4EPreferenceType), or answers false. The sections
// and keys are "Measuring": "Snap3D", "SnapPoints3D", "SnapEdges3D", "SnapSil3D", "SnapArcs3D",
// "Tolerance3D", "HintColor3D" and "LineColor3D".
using V4CPreferenceHandler = bool (*)(const wchar_t* section, const wchar_t* key,
                                      V4EPreferenceType type, double* real, unsigned long* integer,
                                      const wchar_t* text, void* clientData);
using V4CNodeChangeHandler = bool (*)(void* node, V4ENodeParam param, void* value);

// --- The instance

class V4CRuntimeInstance
{
public:
    // The first call. False when there is no script engine; then everything else still works.
    virtual bool Init(V4ERunTimeType type) = 0;

    // Paints a frame.
    virtual void Render() = 0;
    // The host's clock in milliseconds, which may wrap around at 32 bits. Call it about every
    // frame: it moves the animation and runs what scripts have scheduled. Always true.
    virtual bool TimeStep(unsigned long milliseconds) = 0;
    // Runs a script: 0, or 1 when it failed, which is reported.
    virtual long EvalJS(const wchar_t* script) = 0;
    virtual long EvalJS(const char* script) = 0;

    // Null takes a callback away. Without the one for debug prints, errors such as a damaged model
    // open a box that waits for the user, and warnings go to standard error.
    virtual void SetApplicationScriptHandler(V4CTextHandler handler, void* clientData) = 0;
    virtual void SetApplicationCurrentToolHandler(V4CCurrentToolHandler handler,
                                                  void* clientData) = 0;
    virtual void SetApplicationEnableToolHandler(V4CEnableToolHandler handler,
                                                 void* clientData) = 0;
    virtual void SetApplicationPrintHandler(V4CTextHandler handler, void* clientData) = 0;
    virtual void SetApplicationDebugPrintHandler(V4CTextHandler handler, void* clientData) = 0;
    virtual void SetApplicationResourceRequestHandler(V4CResourceHandler handler,
                                                      void* clientData) = 0;
    virtual void SetApplicationMenuItemHandler(V4CMenuItemHandler handler, void* clientData) = 0;
    virtual void SetApplicationMenuItemCheckedHandler(V4CMenuItemCheckedHandler handler,
                                                      void* clientData) = 0;
    virtual void SetApplicationToolButtonHandler(V4CToolButtonHandler handler,
                                                 void* clientData) = 0;
    virtual void SetApplicationMetaKeyStateHandler(V4CMetaKeyStateHandler handler,
                                                   void* clientData) = 0;
    virtual void SetApplicationParameterHandler(V4CParameterHandler handler, void* clientData) = 0;
    virtual void SetTextOutlineHandler(V4CTextOutlineHandler handler, void* clientData) = 0;

    // --- What the user does. Positions are in pixels of the host's widget.
    virtual void MenuEvent(const wchar_t* name, bool checked) = 0; // an item that a script added
    // The tools are "Rotate", "Pan", "Zoom", "Walk", "Measure", and those that scripts add.
    virtual void ToolEvent(const wchar_t* name, V4ECustomButtonType type) = 0;
    virtual void MouseEvent(long x, long y, unsigned long flags) = 0; // V4EMouseFlag
    virtual void KeyEvent(long key, unsigned long flags) = 0; // a character code, and V4EKeyFlag

    // --- Models. Settings may be null.
    // Without `add` the camera then shows the whole model; with it the camera stays. What was there
    // stays in both cases: a new model needs a new instance. False: no known format. Whether a file
    // of a known one was damaged is only told by the status in the settings.
    virtual bool LoadObject(V4CRuntimeStream* stream, bool add,
                            V4CConversionSettings* settings) = 0;
    // The model keeps the unit and the transform that the settings ask for, unless this fails.
    virtual bool SaveObject(V4CRuntimeStream* stream, V4CConversionSettings* settings) = 0;
    virtual bool ConvertObject(V4CConversionSettings* settings) = 0; // cleans the model up

    // Runs a script from a stream, in a fresh engine after a reset. The time-out counts 2500 to a
    // second. False while a script runs that a reset would end.
    virtual bool RunScript(V4CRuntimeStream* stream, bool reset, long timeout) = 0;
    virtual void HandleUpdateDisplay() = 0; // paints again what Render has painted
    virtual void ResetScriptEngine() = 0;

    // Puts the view into a container, such as a GtkLayout, or moves and resizes it there. False:
    // the widget has no room for it. Without a widget it gets a window of its own. Sizes come in
    // pixels and in points, and the last four tell which part of the view can be seen (all 0: all
    // of it).
    virtual bool SetViewport(GtkWidget* widget, long x, long y, unsigned long width,
                             unsigned long height, double widthInPoints, double heightInPoints,
                             long clipX, long clipY, unsigned long clipWidth,
                             unsigned long clipHeight) = 0;

    virtual void RenderToPixelBuffer(V4CPixelBuffer& buffer) = 0; // a frame of the buffer's size
    virtual void CapturePixelBuffer(V4CPixelBuffer& buffer) = 0;  // what the view shows

    // The mouse turns, moves and zooms the view with the current tool.
    virtual bool EnableDefaultNavigation() = 0;
    virtual bool RunStockScript(V4EStockScriptID script, bool reset, long timeout) = 0;

    // The global object of scripts, with a reference for the caller, or null. Release it before the
    // instance is retired, or at any time afterwards.
    virtual V4CRuntimeScriptVariant* GetGlobalScriptContext() = 0;
    virtual void SetApplicationScriptEventHandler(V4CScriptEventHandler handler,
                                                  void* clientData) = 0;

    // --- Renderers
    virtual unsigned long GetRendererCount() = 0;
    virtual long GetRendererInfo(unsigned long index, V4CRendererInfo& info) = 0;
    virtual long SetCurrentRenderer(unsigned long index) = 0;
    virtual void GetCurrentRendererInfo(V4CRendererInfo& info) = 0;
    virtual void GetDefaultRendererInfo(V4CRendererInfo& info) = 0;

    virtual long GetParameter(V4EParameterSelector selector, void* value, void* extra) = 0;
    virtual long SetParameter(V4EParameterSelector selector, void* value) = 0;

    // --- The model as a tree. A node is a handle that holds as long as the node exists: whatever
    // runs scripts may end it. Where a parent is asked for, null stands for the root.
    virtual long GetNumChildren(void* node) = 0; // 2 without a view, too
    virtual void* GetNthChild(void* node, long n) = 0;
    virtual void* GetNodeByName(const char* name) = 0;
    virtual void* GetParent(void* node) = 0;
    virtual long GetNodeParam(void* node, V4ENodeParam param, void* value) = 0;
    virtual long SetNodeParam(void* node, V4ENodeParam param, void* value, bool recursive) = 0;
    virtual long SetNodeChangeHandler(V4CNodeChangeHandler handler, void* clientData) = 0; // unused
    virtual void* GetSelectedNode(long x, long y) = 0; // under the pixel, from the view's corner
    virtual bool ZoomToNode(void* node) = 0;
    virtual long GetNumChildrenFiltered(void* node, V4ENodeFilter filter) = 0;
    virtual void* GetNthChildFiltered(void* node, long n, V4ENodeFilter filter) = 0;

    // --- Measuring. The first two tell that what a query would answer has changed.
    virtual void MeasureSettingsChangeEvent() = 0;
    virtual void PreferencesChangeEvent() = 0;
    virtual void SetMeasurePointSelectedEventHandler(V4CMeasurePointHandler handler,
                                                     void* clientData) = 0;
    virtual void SetMeasureUpdateEventHandler(V4CMeasureUpdateHandler handler,
                                              void* clientData) = 0;
    virtual void SetApplicationPreferenceQueryHandler(V4CPreferenceHandler handler,
                                                      void* clientData) = 0;
    virtual void SetMeasureQuerySettingsHandler(V4CMeasureSettingsHandler handler,
                                                void* clientData) = 0;
    virtual void SetMeasureStateChangeHandler(V4CMeasureStateHandler handler, void* clientData) = 0;

    virtual void HideViewport(GtkWidget* widget) = 0; // no effect
    virtual bool SupportsTransform2D() = 0;           // of the current renderer
    // Shows a picture over the view under a name, in place of the one that had the name.
    virtual void SetSpriteFromPixelBuffer(char* name, V4CPixelBuffer& buffer) = 0;

    virtual void* GetSceneRoot() = 0;
    virtual bool IsNodeTypeOf(void* node, V4ENodeFilter filter) = 0;
    virtual long GetNumNodes() = 0; // of the whole tree, without its root
    virtual void* GetNthNode(long index) = 0;

    virtual ~V4CRuntimeInstance() = default; // the host calls V4CRetireInstanceRT
};

extern "C" {
V4CRuntimeInstance* V4CCreateInstanceRT();              // null when there is no memory
void V4CRetireInstanceRT(V4CRuntimeInstance* instance); // null is ignored
}
