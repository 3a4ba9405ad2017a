// A request to move a viewport's camera so that a part of the scene fills the view.
#pragma once

#include "E3Types.h"
#include "Math/E3GCPoint.h"

class e3_NODE;

enum e3_ZOOMFLAG : uint32_t {
    e3_ZOOM_VISIBLE = 0x1,         // visible nodes count
    e3_ZOOM_HIDDEN = 0x2,          // hidden nodes count
    e3_ZOOM_NOVIEW = 0x8,          // there is no standard view in the bits below
    e3_ZOOM_FITGRID = 0x20,        // the grid and the drop shadow follow
    e3_ZOOM_ANGLES = 0x80,         // look from the angles of the request
    e3_ZOOM_KEEPDIRECTION = 0x100, // keep the camera node's matrix and the viewing direction

    // Without NOVIEW: the number of a standard view, 1 to 54, times e3_ZOOM_VIEW. Other numbers
    // keep the camera's direction. The bits overlap KEEPDIRECTION: odd numbers keep the node's
    // matrix.
    e3_ZOOM_VIEW = 0x100,
    e3_ZOOM_VIEWMASK = 0xFF00,

    e3_ZOOM_BESTFIT = 0x10000, // fit what is seen on the screen, not its box
};

struct e3_ZOOM {
    uint32_t flags = 0;      // none, or BESTFIT alone: the default camera
    e3_NODE* node = nullptr; // the subtree to frame; null: the whole scene
    float scale = 1;         // 2: twice as large; BESTFIT: pixels left free
    POINT3D angles;          // in the form of TSCENE3D::viewAngles
};
