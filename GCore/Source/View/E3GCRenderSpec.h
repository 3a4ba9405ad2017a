// What frame painting asks of a payload object. Every queued object first prepares itself
// (PreRender with a RENDER_SPEC2) and is then drawn in the main pass (Render with a RENDER_SPEC).
// An object that asks for it while it prepares is drawn once more in the sorted pass, where
// transparent things are.
#pragma once

#include "View/E3GCRenderMode.h"

enum RENDER_PASS : uint32_t {
    RENDER_PASS_PREPARE = 0,
    RENDER_PASS_MAIN = 1,
    RENDER_PASS_SORTED = 2,
};

enum RENDER_SPEC_FLAG : uint8_t {
    RENDER_SPEC_SELECTED = 0x01, // draw in the selection colours
    RENDER_SPEC_TEXTURES = 0x10,
    RENDER_SPEC_SHOWHIDDEN = 0x20,   // draw faces that are turned away as well
    RENDER_SPEC_ALLTRIANGLES = 0x40, // set in the sorted pass, and by a wholly opaque mesh
    RENDER_SPEC_SORTED = 0x80,       // set in the sorted pass
};

// Painting clears the request once before each pass. What it doesn't set again for each object is
// the object's own: first, count and, in the main pass, opacity and second.
struct RENDER_SPEC {
    RENDER_MODE mode = RENDER_MODE_DEFAULT; // while preparing: the limit, or 0 for none
    RENDER_PASS pass = RENDER_PASS_PREPARE;
    uint32_t first = 0; // the triangles to draw
    uint32_t count = 0;
    float opacity = 0;                        // 1 is opaque
    RENDER_MODE second = RENDER_MODE_DEFAULT; // drawn right after mode in the main pass; 0: none
    uint16_t clip = 0;                        // the low half of the lens's clip result
    uint8_t flags = 0;                        // RENDER_SPEC_FLAG
};

// The preparation request. An object that wants to be drawn in the sorted pass too sets later;
// painting hands it back there as mode, laterOpacity as opacity, and second as it was prepared.
struct RENDER_SPEC2 : RENDER_SPEC {
    RENDER_MODE later = RENDER_MODE_DEFAULT;
    float laterOpacity = 0; // 1 before each preparation
    uint32_t extraWord = 0; // 1 before each preparation; meshes may clear it
};
