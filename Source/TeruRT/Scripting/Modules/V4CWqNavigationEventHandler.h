// The built-in navigation: dragging turns, moves, zooms and walks the camera. Scripts can't reach
// it; they switch its tools off through `runtime`.
//
// V4CWqNavigationEventHandler.cpp chooses the move; the moves are in V4CNavigationRotate.cpp,
// V4CNavigationPanZoom.cpp and V4CNavigationWalk.cpp.
#pragma once

#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCPoint.h"
#include "V4CInstanceObject.h"

class e3_CAMERA;
class e3_NODE;
class e3_VIEWPORT;
class V4CWqCameraEvent;
class V4CWqMouseEvent;
class V4CWqScene;
class V4CWqToolEvent;

// The camera and the mouse's way at one event. Moves may write dx, dy, position and up.
struct V4CNavInfo {
    float dx = 0;           // pixels since the last event that was consumed, to the right
    float dy = 0;           // and down
    double canvasWidth = 0; // pixels
    double canvasHeight = 0;
    V4CTeruInstance* instance = nullptr;
    V4CWqScene* scene = nullptr;
    e3_VIEWPORT* viewport = nullptr;
    e3_CAMERA* camera = nullptr;
    e3_NODE* cameraNode = nullptr;
    _point3d position; // in the world, like the next two
    _point3d target;
    _point3d up;          // a point: the direction is up - position
    MATRIX3D worldMatrix; // of the camera node
    MATRIX3D inverseWorldMatrix;
};

class V4CWqNavigationEventHandler final : public V4CInstanceObject
{
public:
    enum Tool : int {
        TOOL_NONE = 0,
        TOOL_ROTATE = 1,
        TOOL_PAN = 2,
        TOOL_ZOOM = 3,
        TOOL_WALK = 4,
        TOOL_OTHER = 5, // such as Measure: it doesn't navigate
    };

    explicit V4CWqNavigationEventHandler(V4CTeruInstance* instance);

    void OnToolEvent(const V4CWqToolEvent& event);
    void OnCameraEvent(const V4CWqCameraEvent& event);
    void OnMouseEvent(const V4CWqMouseEvent& event);

private:
    void Init();
    void RotateLogic(const V4CWqMouseEvent& event, V4CNavInfo& info);
    void PanLogic(const V4CWqMouseEvent& event, V4CNavInfo& info);
    void ZoomLogic(const V4CWqMouseEvent& event, V4CNavInfo& info);
    void WalkLogic(const V4CWqMouseEvent& event, V4CNavInfo& info);
    void StrafeLogic(const V4CWqMouseEvent& event, V4CNavInfo& info);
    void TiltLogic(const V4CWqMouseEvent& event, V4CNavInfo& info);

    int mTool = TOOL_NONE;
    bool mInitialized = false; // until then mouse events are ignored
    float mRotateSpeed = 1.5f; // of the upright orbit
    float mZoomRate = 4;       // of the orthographic zoom
    double mLastX = 0;         // of the last event that was consumed
    double mLastY = 0;
};
