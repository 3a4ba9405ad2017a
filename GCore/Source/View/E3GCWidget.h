// The handles with which a user moves, turns or scales the selected nodes. The engine paints them
// and tells which part a pick has hit; the drag itself belongs to whoever embeds the engine. A
// scene shows no widgets until a WIDGETSTATE is attached to it.
#pragma once

#include "E3Types.h"
#include "Math/E3GCPoint.h"

enum WIDGET_MODE : uint32_t {
    WIDGET_MODE_NONE = 0,
    WIDGET_MODE_MOVE = 1,
    WIDGET_MODE_ROTATE = 2,
    WIDGET_MODE_SCALE = 3,
    WIDGET_MODE_MOVEBALL = 10, // with a ball at the centre, and always one for each node
    WIDGET_MODE_ROTATEBALL = 11,
};

enum WIDGET_SPACE : uint32_t {
    WIDGET_SPACE_NODE = 0,
    WIDGET_SPACE_WORLD = 1, // the plain modes then show one widget for the whole selection
    WIDGET_SPACE_PARENT = 2,
};

// What a pick has hit, in e3_HITTESTITEM::index. The axes are also the bits of highlight.
enum e3_WIDGETPART : int {
    e3_WIDGETPART_X = 1, // an axis or its ring
    e3_WIDGETPART_Y = 2,
    e3_WIDGETPART_XY = 3,
    e3_WIDGETPART_Z = 4,
    e3_WIDGETPART_XZ = 5,
    e3_WIDGETPART_YZ = 6,
    e3_WIDGETPART_CENTER = 7, // of the scale widget
};

struct WIDGETSTATE {
    WIDGET_MODE mode = WIDGET_MODE_NONE;
    uint8_t highlight = 0; // the active axes
    WIDGET_SPACE space = WIDGET_SPACE_NODE;
    bool showSweep = false; // also as a number in the corner of the view
    float grabAngle = 0;    // radians; the engine writes here where a ring was hit
    float sweep = 0;        // radians turned so far; painted as a pie
};

constexpr float WIDGET_SIZE = 80; // pixels: the length of an axis, the radius of a ring
constexpr uint32_t WIDGET_HIGHLIGHT = 0x0000FFFF;

// The axis tripod, in units of an axis; TSCENE3D::CreateAxisMatrix puts it in place. A widget is
// hit where it is painted, so both go by these.
struct axc {
    struct LINE {
        int part; // e3_WIDGETPART, whose bits are the axes that it belongs to
        int from, to;
    };
    static const POINT3D v[28];  // origin, tips, letters, line arrowheads, bands
    static const POINT3D v2[22]; // origin, solid arrowheads, plane handles

    static const LINE AXES[3];   // in both tables
    static const LINE BANDS[6];  // in v: between the axes of the scale widget
    static const LINE PLANES[6]; // in v2: two outer edges for each plane handle
};
