// What a frame draws. The scene's list of parts queues every visible object with its matrix and
// clip result. Painting prepares and draws the queue in order, and then once more those objects
// that asked for the sorted pass.
#pragma once

#include "Math/E3GCMatrix3d.h"
#include "View/E3GCRenderSpec.h"

class e3_NODE;
class e3_OBJECT;

struct RENDERITEM {
    e3_OBJECT* object = nullptr;      // not counted, like the node
    e3_NODE* node = nullptr;          // null: it has left the scene meanwhile
    const MATRIX3D* matrix = nullptr; // from the object to the world; not owned, never null
    int clipResult = 0;               // of the object's box, see E3GCClip.h

    // As the object left them in RENDER_SPEC2 when it prepared itself.
    RENDER_MODE second = RENDER_MODE_DEFAULT;
    RENDER_MODE later = RENDER_MODE_DEFAULT;
    float laterOpacity = 0;
};
