// The built-in navigation: dragging turns, moves, zooms and walks the camera. Scripts can't reach
// it; they switch its tools off through `runtime`.
//
// V4CWqNavigationEventHandler.cpp chooses the move for what the user does; the moves are in
// V4CNavigationMoves.cpp.
#pragma once

#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCPoint.h"
#include "V4CInstanceObject.h"

class CAMERA3D;
class e3_NODE;
class e3_VIEWPORT;
class V4CWqCameraEvent;
class V4CWqMouseEvent;
class V4CWqToolEvent;
class TSCENE3D;

namespace QxCore
{
class String;
}

// The camera and the mouse's way at one event.
struct V4CNavInfo {
    float dx = 0;           // pixels since the last event that was consumed, to the right
    float dy = 0;           // and down
    double canvasWidth = 0; // pixels
    double canvasHeight = 0;
    bool upright = false;   // the rotate tool keeps the camera upright
    double lengthUnits = 1; // metres in a unit of the model
    TSCENE3D* scene = nullptr;
    e3_VIEWPORT* viewport = nullptr;
    e3_NODE* cameraNode = nullptr;
    CAMERA3D* camera = nullptr; // null for a module's own kind
    _point3d position;          // in the world, like the next two
    _point3d target;
    _point3d up;                 // a point: the direction is up - position
    MATRIX3D inverseWorldMatrix; // from the world to the camera's own points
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
    using Move = void (*)(V4CNavInfo& info);

    static void RotateLogic(V4CNavInfo& info);
    static void PanLogic(V4CNavInfo& info);
    static void ZoomLogic(V4CNavInfo& info);
    static void WalkLogic(V4CNavInfo& info);
    static void StrafeLogic(V4CNavInfo& info);
    static void TiltLogic(V4CNavInfo& info);

    void SetTool(const QxCore::String& name);
    Move FindMove(const V4CWqMouseEvent& event) const; // null: nothing moves
    bool IsOverridden() const;                         // a script does what the tool would do

    int mTool = TOOL_NONE;
    bool mInitialized = false; // until then mouse events are ignored
    double mLastX = 0;         // of the last event that was consumed
    double mLastY = 0;
};
