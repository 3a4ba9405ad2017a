// The render driver: a module's extension that draws a viewport, into a GTK widget or off screen.
// Frame painting, meshes, sprites and overlays all end here. A driver derives from DRIVER3D and is
// created by its class name; the order of the operations is part of the module interface.
#pragma once

#include "Foundation/E3GCString.h"
#include "Graph/E3GCInterface.h"
#include "Math/E3GCMatrix3d.h"

class e3_GENERIC;
class e3_VIEWPORT;
struct RENDER_SPEC;
class TOBJ3D;
class TPicture;
class TSCENE3D;
class TSPRITE;
struct _GdkDrawable;
struct _GtkWidget;

// In pixels. The right and bottom edges lie outside, as for the whole view: (0, 0, width, height).
struct tagRECT {
    int left = 0, top = 0;
    int right = 0, bottom = 0;
};

// Render states, for SetParam.
enum DRIVER_STATE : int {
    DRIVER_STATE_PATTERN = 1000,   // 32 bits that dash lines; 0: solid lines
    DRIVER_STATE_DEPTHTEST = 1001, // off while widgets and texts are painted over the model
    DRIVER_STATE_CLIPPLANE = 1002, // on while an object is drawn that the scene's clip plane cuts
    DRIVER_STATE_LINEWIDTH = 1003, // float*, or the integer 0 for the usual width
};

// Questions for GetCaps. Any answer but 0 is a yes, unless it says otherwise.
enum DRIVER_CAPS : int {
    DRIVER_CAPS_FULLFRAMES = 1,     // every frame must be painted whole
    DRIVER_CAPS_FLOATSCREEN = 3,    // bit 0: screen coordinates are floats, not 1/256 pixels
    DRIVER_CAPS_TRANSFORM = 7,      // it transforms and lights the geometry itself
    DRIVER_CAPS_BLENDING = 8,       // low byte: the blending mode
    DRIVER_CAPS_UNUSABLE = 11,      // it can't paint now
    DRIVER_CAPS_SURFACEOFFSET = 17, // edges stay visible on their faces without help
    DRIVER_CAPS_RENDERSIZE = 18,    // these three answer the constants of the same names
    DRIVER_CAPS_SCENESIZE = 19,
    DRIVER_CAPS_MESHSIZE = 20,
    DRIVER_CAPS_LARGEVIEWS = 23, // 2D transforms, and views of more than 4096 pixels
};

// By these a driver shows that it was built for this interface. They are not today's sizes.
constexpr int DRIVER_RENDERSIZE = 296;
constexpr int DRIVER_SCENESIZE = 732;
constexpr int DRIVER_MESHSIZE = 332;

// The steps of a frame: BEGIN, BACKGROUND, SetBackground, DRAW, the drawing operations, DRAWN,
// PresentFrame, END. A frame that is only shown again has BEGIN, PresentFrame and END. When the
// caller insists on a full repaint, FORCED follows BACKGROUND and FORCEDDONE comes before DRAWN.
enum DRIVER_PHASE : int {
    DRIVER_PHASE_BEGIN = 0, // answers 0 when there can be no frame
    DRIVER_PHASE_END = 1,
    DRIVER_PHASE_DRAW = 2, // answers 0 when nothing needs to be drawn
    DRIVER_PHASE_DRAWN = 3,
    DRIVER_PHASE_FORCED = 4,
    DRIVER_PHASE_FORCEDDONE = 5,
    DRIVER_PHASE_BACKGROUND = 6, // with the value 1
};

enum DRIVER_FRAMEDATA : int {
    DRIVER_FRAMEDATA_PIXELS = 102, // address of the last frame's pixels, or 0
    DRIVER_FRAMEDATA_SIZE = 103,   // their size in bytes
};

enum DRIVER_EDGE : uint32_t {
    DRIVER_EDGE_SHADED = 0x01,    // in the vertex colours of the mesh's cache
    DRIVER_EDGE_SELECTION = 0x04, // the selection's outline
    DRIVER_EDGE_RAISED = 0x08,    // a little towards the viewer
    DRIVER_EDGE_OUTLINE = 0x10,   // only edges marked as outline
    DRIVER_EDGE_MESH = 0x20,
};

enum DRIVER_FACE : uint32_t {
    DRIVER_FACE_OPAQUE = 1,
    DRIVER_FACE_TRANSLUCENT = 3, // the colour's top byte is its opacity
};

// What OnReleased tells about.
enum DRIVER_RELEASED : int {
    DRIVER_RELEASED_SCENE = 1,
    DRIVER_RELEASED_SHADER = 7, // the material's shader
};

// Colours are 0x00BBGGRR. Points are in the space of the model matrix, or in the world without
// one. The operations with int results answer -1 when the driver could draw only a part.
class e3_DRIVER : public e3_EXTENSION
{
public:
    // Without a widget the driver draws off screen; without a viewport it is detached. The last
    // two arguments are always 0. Answers a negative value on failure.
    virtual int Attach(_GtkWidget* widget, e3_VIEWPORT* viewport, uint32_t, uint32_t) = 0;
    virtual e3_WORD GetFrameData(DRIVER_FRAMEDATA item, uint32_t) = 0; // the argument is always 0
    virtual void Reserved3() {} // the reserved places keep the others where modules expect them
    virtual int GetCaps(int question) = 0;

    virtual int DrawMesh(TOBJ3D* mesh, RENDER_SPEC& spec) = 0;
    virtual int DrawMeshEdges(TOBJ3D* mesh, uint32_t color, uint32_t edges) = 0;
    virtual void SetModelMatrix(const MATRIX3D* matrix) = 0; // null ends it
    virtual void AdjustLevel(int delta) = 0; // moves what follows towards the viewer
    virtual int FramePhase(DRIVER_PHASE phase, int value) = 0;
    virtual void DrawMeshLines(TOBJ3D* mesh) = 0; // the line items; a cross section is only these
    virtual void DrawVertexCrosses(TOBJ3D* mesh, uint32_t color) = 0;
    virtual void DrawMeshPoints(TOBJ3D* mesh, uint32_t color) = 0;
    virtual void SetViewportSize(int width, int height) = 0;
    virtual void SetBackground(uint32_t color) = 0;
    virtual void PresentFrame(_GdkDrawable* drawable, const tagRECT* rect) = 0;
    virtual void Reserved16() {}
    virtual bool SetBkImage(TPicture* picture) = 0; // behind every frame; null takes it away

    virtual void DrawLines(const POINT3D* points, int count, uint32_t color) = 0; // two a line
    virtual void DrawPolygon(const POINT3D* points, const POINT3D* colors, int count,
                             uint32_t color, uint32_t face) = 0; // colors of the corners, or null
    virtual void DrawText(const tagRECT* position, const wchar_t* text, uint32_t color) = 0;
    virtual void SetDynamicsUp(_GtkWidget* widget) = 0;
    virtual bool DynamicsValid(_GtkWidget* widget) = 0;
    virtual void DrawTransientLine(_GtkWidget* widget, const POINT3D& a, const POINT3D& b) = 0;
    virtual void DrawMeshColorPoints(TOBJ3D* mesh) = 0;  // in the colours of its colour points
    virtual void DrawMeshShadedPoints(TOBJ3D* mesh) = 0; // lit
    // For a mesh that reaches out of the view while the engine transforms the geometry.
    virtual int DrawMeshEdgesClipped(TOBJ3D* mesh, uint32_t color, uint32_t edges) = 0;
    virtual int DrawMeshClipped(TOBJ3D* mesh, RENDER_SPEC& spec) = 0;
    // Without points, those of the mesh. The colours are 0xAABBGGRR, one for each point.
    virtual void DrawPoints(TOBJ3D* mesh, const POINT3D* points, const uint32_t* colors,
                            int count) = 0;
    virtual void DrawSprite(TSPRITE* sprite) = 0; // its label
    virtual void MoveWindow(int x, int y) = 0;    // within the host's widget
    virtual bool Capture(TPicture* picture) = 0;  // takes the next frame; null ends the capture
    virtual void Reserved32() {}

    // Makes a picture usable as the texture of a stage, the number of a material's map; or drops
    // it.
    virtual void SetStageTexture(TPicture* picture, bool load, int stage) = 0;
    virtual void OnReleased(DRIVER_RELEASED what, e3_GENERIC* object) = 0;
    virtual void Reserved35() {}
    virtual void Reserved36() {}
};

// What scene parameter 1011 answers.
struct DRIVERINFO {
    e3_STRING name;
};

// What drivers ask for; the others of RENDER's bytes and words have no meaning here.
enum DRIVER_DATA : uint32_t {
    DRIVER_DATA_FOGCOLOR = 3,
    DRIVER_DATA_BACKCOLORS = 8, // whether back sides have colours of their own
};

const char* DRIVER_Error(const char* text); // passes a message on, answers the text
uint32_t DRIVER_GetData(TSCENE3D* scene, uint32_t item);

class DRIVER3D : public e3_DRIVER
{
public:
    bool SetBkImage(TPicture* picture) override;

    _GtkWidget* widget = nullptr;   // the one it draws into; null off screen
    TSCENE3D* scene = nullptr;      // the one it draws; not counted, like the context
    TPicture* background = nullptr; // held by SetBkImage
    e3_CONTEXT* context = nullptr;  // of the frame that is being painted
    DRIVERINFO* info = nullptr;     // the driver's own
    MATRIX3D matrix;

    // The part of a larger view that is shown: the fields of the same names in CAMERATRANSFORM.
    bool windowActive = false;
    float windowOffsetX = 0, windowOffsetY = 0;
    float windowScaleX = 1, windowScaleY = 1;

    const char* (*errorProc)(const char* text) = DRIVER_Error;
    uint32_t (*dataProc)(TSCENE3D* scene, uint32_t item) = DRIVER_GetData;
};

constexpr const char* E3_DEFAULTDRIVER = "Orvane (Z Buffer)";

// Leaves the driver of that name in driver: keeps it when it is there already, else replaces it. A
// null name means the default driver, which is also tried when the named one can't be had.
bool ChooseDriver(DRIVER3D** driver, const char* name);
bool _ChooseDriver(DRIVER3D** driver, const char* name, int depth); // depth: fallbacks so far

// Releases the driver and clears the pointer and the scene's; false when there was none.
bool RemoveDriver(DRIVER3D*& driver, bool unloadTextures);
