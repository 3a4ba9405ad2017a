// The render modes: what each shows, what scripts call it, and which settings belong to it. A new
// one is a number here, the same one for hosts in V4CRuntime.h, and a row in the .cpp. Unless it
// shows faces, with or without edges or points over them, Mesh/E3GCMeshRender.cpp has to draw it.
#pragma once

#include "E3Types.h"

// How an object is drawn. A node's own mode comes first, then the viewport's, then that of the
// render settings; RENDER_MODE_DEFAULT hands the choice to the next of them. A limit lowers every
// mode above it to itself.
enum RENDER_MODE : uint32_t {
    RENDER_MODE_DEFAULT = 0,
    RENDER_MODE_BOUNDING_BOX = 1,
    RENDER_MODE_TRANSPARENT_BOUNDING_BOX = 2,
    RENDER_MODE_TRANSPARENT_BOUNDING_BOX_OUTLINE = 3,
    RENDER_MODE_VERTICES = 4,
    RENDER_MODE_SHADED_VERTICES = 5,
    RENDER_MODE_WIREFRAME = 6,
    RENDER_MODE_SHADED_WIREFRAME = 7,
    RENDER_MODE_SOLID = 8,
    RENDER_MODE_TRANSPARENT = 9,
    RENDER_MODE_SOLID_WIREFRAME = 10,
    RENDER_MODE_TRANSPARENT_WIREFRAME = 11,
    RENDER_MODE_ILLUSTRATION = 12,
    RENDER_MODE_SOLID_OUTLINE = 13,
    RENDER_MODE_SHADED_ILLUSTRATION = 14,
    RENDER_MODE_HIDDEN_WIREFRAME = 15,
    RENDER_MODE_COUNT,

    // Steps of the modes above; nobody selects them.
    RENDER_MODE_ILLUSTRATION_LINES = 100,
    RENDER_MODE_OUTLINE_LINES = 101,              // of solid outline and shaded illustration
    RENDER_MODE_SORTED_SHADED_ILLUSTRATION = 102, // shaded illustration in the sorted pass
};

enum RENDER_SHOWS : uint32_t {
    RENDER_SHOWS_BOX = 0x1,      // edges of the bounding box
    RENDER_SHOWS_BOXFACES = 0x2, // its faces
    RENDER_SHOWS_POINTS = 0x4,
    RENDER_SHOWS_EDGES = 0x8,
    RENDER_SHOWS_FACES = 0x10,
    RENDER_SHOWS_CREASES = 0x20,  // edges that bend by more than the outline's angle
    RENDER_SHOWS_OUTLINE = 0x40,  // edges at which the surface turns away
    RENDER_SHOWS_SHADED = 0x80,   // points or edges in the light
    RENDER_SHOWS_THROUGH = 0x100, // faces, or those of the box, are translucent
};

struct RENDER_MODEINFO {
    const char* name;    // for scripts
    uint32_t shows;      // RENDER_SHOWS. A click hits the same, but only faces if it shows some
    int firstColor = -1; // SCENE_COLOR; -1: none
    int secondColor = -1;
};

const RENDER_MODEINFO& e3GetRenderMode(uint32_t mode); // for one that isn't selected: shows nothing
