// One view of a scene: the camera node it looks through, the lens, the render driver, its size,
// and what it shows differently from the scene's render settings. The scene makes and deletes
// viewports and has one active; wherever a scene operation takes a viewport, null means that one.
//
// Overlays and sprites draw through the operations here, in world coordinates. Colours are
// 0x00BBGGRR; a top byte other than 0 makes a face translucent.
#pragma once

#include "Foundation/E3GCString.h"
#include "Graph/E3GCInterface.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCPoint.h"
#include "View/E3GCRenderSpec.h"

struct BOX3D;
class CAMERATRANSFORM;
class DRIVER3D;
class e3_LAYER;
class e3_NODE;
class MATRIX3D;
struct RVert;

enum e3_VIEWPORT_MODE : int {
    e3_VIEWPORT_MODEL = 0, // the only kind that becomes active by itself
    e3_VIEWPORT_MODE1 = 1, // kept and saved
    e3_VIEWPORT_MODE2 = 2,
};

enum e3_DIRTY : uint32_t {
    e3_DIRTY_CONTENT = 0x1,
    e3_DIRTY_VIEW = 0x2,
    e3_DIRTY_ALWAYS = 0x4,      // the driver wants every frame painted whole
    e3_DIRTY_INTERACTIVE = 0x8, // something is being moved; levels of detail may care
};

enum e3_PAINTBOX : uint32_t {
    e3_PAINTBOX_FACES = 1, // translucent, in SCENE_COLOR_TRANSPARENTBOUNDS
    e3_PAINTBOX_EDGES = 2,
};

enum e3_PAINTAXIS : int {
    e3_PAINTAXIS_X = 0x1, // in its own colour; without the bit the axis is highlighted
    e3_PAINTAXIS_Y = 0x2,
    e3_PAINTAXIS_Z = 0x4,
    e3_PAINTAXIS_PLAIN = 0x7,
    e3_PAINTAXIS_BOX = 0x8,    // a small cube with rays in place of the axis lines
    e3_PAINTAXIS_SCALE = 0x10, // balls at the tips and bands between the axes; wins over MOVE
    e3_PAINTAXIS_MOVE = 0x20,  // solid arrowheads and handles for the planes
    e3_PAINTAXIS_BALL = 0x40,  // a ball at the origin
};

// Saved with the viewport.
struct e3_VIEWPORTSTEP {
    e3_PTR<e3_REFSOURCE> object;
};

class e3_VIEWPORT : public e3_REFTARGET
{
public:
    e3_VIEWPORT();

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override; // kept in params
    e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter) override;

    virtual void g_DrawLine(const POINT3D* points, int count, uint32_t color); // a polyline
    virtual void g_DrawPoints(const POINT3D* points, const uint32_t* colors, int count);
    virtual void g_DrawMarker(const POINT3D* point, uint32_t color);
    virtual void g_DrawTriangle(const POINT3D* a, const POINT3D* b, const POINT3D* c,
                                uint32_t color);
    virtual e3_VIEWPORTSTEP* AddStep(int index); // a negative index appends
    virtual E3RESULT RemovedStep(e3_VIEWPORTSTEP* step);
    virtual bool SetCamera(e3_NODE* node); // and listens to whatever can move the view

    void Invalidate();
    void PaintLine(const POINT3D* a, const POINT3D* b, uint32_t color);
    void PaintFace(const POINT3D* const* points, int count, uint32_t color,
                   uint32_t face); // three or four points; DRIVER_FACE
    void PaintFace4(const POINT3D* points, int a, int b, int c, int d, uint32_t color,
                    float shade); // the four points of these indices
    void PaintBOX(const MATRIX3D* matrix, const BOX3D& box, uint32_t color, uint32_t flags);
    void PaintAxis(const MATRIX3D* matrix, float size, int flags); // size: in the world
    void PaintBall(const POINT3D* position, const POINT3D* color); // 3 pixels; null: yellow

    // An arrowhead of constant size on screen. direction leads from the tip back along the shaft.
    void DrawArrow(const POINT3D& tip, const POINT3D& direction, float length, float width,
                   const POINT3D& color);

    // As the lens's operations without gpu. While the driver transforms the geometry, the points
    // stay in the world and all count as inside.
    int gpuLocalToCameraAndClip(const MATRIX3D* matrix, const POINT3D* points, RVert* out,
                                int count, int stride);
    int gpuWorldToCameraAndClip(const POINT3D* points, RVert* out, int count, int stride);

    e3_PTR<e3_NODE> cameraNode;   // only SetCamera changes it
    e3_PTR<e3_NODE> ownCamera;    // the camera node made for this viewport
    DRIVER3D* driver = nullptr;   // not counted; null: nothing can be painted
    e3_PTR<e3_LAYER> layer;       // the view shows only its members
    e3_PTR<CAMERATRANSFORM> lens; // TSCENE3D::CheckLens keeps it valid
    e3_STRING viewName;           // painted in the corner; emptied when the camera moves
    e3_PTR<e3_PARAM> params;      // null before the first SetParam
    e3_PTR<e3_COLLECTION> steps;  // e3_VIEWPORTSTEP, owned; null before the first AddStep
    RENDER_MODE renderType = RENDER_MODE_DEFAULT;

    // -1 follows the render settings, 0 is off, all above is on. The extra ones are only kept.
    int showHidden = -1;
    int gridMode = -1; // GRID_MODE
    int showBounds = -1;
    int showLights = -1;
    int extraSwitch1 = -1;
    int showBones = -1;
    int showSprites = -1;
    int extraSwitch2 = -1;
    int showAxis = -1;
    int showNodeAxis = -1;
    int extraValue = -1;

    int left = 0, top = 0; // in the window, in pixels
    int width = 0, height = 0;
    e3_VIEWPORT_MODE mode = e3_VIEWPORT_MODEL;
    uint32_t dirty = e3_DIRTY_CONTENT | e3_DIRTY_VIEW;
    bool lensValid = false;    // the lens fits the camera, the size and the scene
    bool sizeChanged = true;   // the driver doesn't know the size yet
    bool gpuTransform = false; // the driver transforms the geometry itself
    bool noInvalidate = false;

protected:
    ~e3_VIEWPORT() override;

private:
    void WatchCamera();

    // What can move the view: the camera's node, the camera and the node that it follows.
    e3_LINK<e3_REFSOURCE> watched[3];
};
