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
class TSCENE3D;

// The camera and the mouse's way at one event.
struct V4CNavInfo {
    float dx = 0;           // pixels since the last event that was consumed, to the right
    float dy = 0;           // and down
    double canvasWidth = 0; // pixels
    double canvasHeight = 0;
    bool upright = false; // the rotate tool keeps the camera upright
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
    explicit V4CWqNavigationEventHandler(V4CTeruInstance* instance) : V4CInstanceObject(instance) {}

    void OnCameraEvent(const V4CWqCameraEvent& event);
    void OnMouseEvent(const V4CWqMouseEvent& event);

private:
    using Move = void (*)(const V4CNavInfo& info);

    static void RotateLogic(const V4CNavInfo& info);
    static void PanLogic(const V4CNavInfo& info);
    static void ZoomLogic(const V4CNavInfo& info);
    static void WalkLogic(const V4CNavInfo& info);
    static void StrafeLogic(const V4CNavInfo& info);
    static void TiltLogic(const V4CNavInfo& info);

    Move FindMove(const V4CWqMouseEvent& event) const; // null: nothing moves

    double mLastX = 0; // of the last event that was consumed
    double mLastY = 0;
};
