// The render settings: what is shown and how, the lighting scheme, defaults of new materials and
// cameras, and the scene's colours. Counted, so that several scenes can share one record; a change
// through one of them then holds for all. Viewports override some switches for themselves.
#pragma once

#include "E3Types.h"
#include "View/E3GCRenderSpec.h"

// Entries of the colour table. Colours are 0x00BBGGRR.
enum SCENE_COLOR : int {
    SCENE_COLOR_BACKGROUND = 0,
    SCENE_COLOR_SCENEBOUNDS = 1,
    SCENE_COLOR_WIREFRAME = 2, // also the wire colour of new nodes
    SCENE_COLOR_BOUNDS = 3,
    SCENE_COLOR_SELECTION = 4,
    SCENE_COLOR_VERTICES = 5,
    SCENE_COLOR_GRIDLIGHT = 6, // cells of the solid grid
    SCENE_COLOR_GRIDDARK = 7,
    SCENE_COLOR_TRANSPARENTGRIDLIGHT = 8,
    SCENE_COLOR_TRANSPARENTGRIDDARK = 9,
    SCENE_COLOR_LINES = 10,   // in solid and transparent modes
    SCENE_COLOR_DIFFUSE = 11, // of new materials, like the next two and 21
    SCENE_COLOR_AMBIENT = 12,
    SCENE_COLOR_SPECULAR = 13,
    SCENE_COLOR_XAXIS = 14,
    SCENE_COLOR_YAXIS = 15,
    SCENE_COLOR_ZAXIS = 16,
    SCENE_COLOR_GRIDLINES = 17,
    SCENE_COLOR_TRANSPARENTBOUNDS = 18,
    SCENE_COLOR_VERTEXCROSS = 19,
    SCENE_COLOR_FOG = 20,
    SCENE_COLOR_EMISSIVE = 21,
    SCENE_COLOR_VERTEXNORMAL = 22,
    SCENE_COLOR_BONE = 23,
    SCENE_COLOR_BONEAREA = 24,
    SCENE_COLOR_CONTROLMESH = 25,
    SCENE_COLOR_XSECTION = 26,
    SCENE_COLOR_CLIPPLANE = 27,
    SCENE_COLOR_SELECTEDFACES = 28,
    SCENE_COLOR_ILLUSTRATIONLINES = 29,
    SCENE_COLOR_ILLUSTRATIONFACES = 30,
    SCENE_COLOR_SHADEDILLUSTRATIONLINES = 31,
    SCENE_COLOR_GRADIENT = 32, // the other end of the background
    SCENE_COLOR_TINT = 33,     // mixed into the materials of selected objects
    SCENE_COLOR_DROPSHADOW = 34,
    SCENE_COLOR_TEXT = 35,
    SCENE_COLOR_COUNT = 36,

    SCENE_COLOR_EXTRA = 1024, // to 1027: RENDER::extraColors
};

enum GRID_MODE : int {
    GRID_MODE_OFF = 0,
    GRID_MODE_WIRE = 1,
    GRID_MODE_SOLID = 2,
    GRID_MODE_TRANSPARENT = 3,
};

enum LIGHT_SCHEME : int {
    LIGHT_SCHEME_NONE = -1, // and no lighting of the geometry at all
    LIGHT_SCHEME_SCENE = 0, // only the scene's own lights
    LIGHT_SCHEME_WHITE = 1,
    LIGHT_SCHEME_DAY = 2,
    LIGHT_SCHEME_BRIGHT = 3,
    LIGHT_SCHEME_RGB = 4,
    LIGHT_SCHEME_NIGHT = 5,
    LIGHT_SCHEME_BLUE = 6,
    LIGHT_SCHEME_RED = 7,
    LIGHT_SCHEME_CUBE = 8,
    LIGHT_SCHEME_CAD = 9,
    LIGHT_SCHEME_HEADLAMP = 10,
};

// Bits of RENDER::switches.
enum RENDER_SWITCH : uint32_t {
    RENDER_SWITCH_DROPSHADOW = 1u << 13,
    RENDER_SWITCH_POINTLIGHTS = 1u << 14, // schemes use point lights around the scene
    RENDER_SWITCH_AXIS = 1u << 15,        // the world axis
    RENDER_SWITCH_XSECTIONOUTLINE = 1u << 16,
    RENDER_SWITCH_CLIPPLANE = 1u << 17,
    RENDER_SWITCH_TEXTUREALPHA = 1u << 18, // pictures keep their alpha for every material
    RENDER_SWITCH_FOG = 1u << 19,          // kept for its scene parameter only
    RENDER_SWITCH_HIGHLIGHTS = 1u << 20,
    RENDER_SWITCH_TEXTURES = 1u << 21,
    RENDER_SWITCH_SPRITES = 1u << 22,
    RENDER_SWITCH_BONES = 1u << 23,
    RENDER_SWITCH_VERTEXCROSSES = 1u << 24,
    RENDER_SWITCH_DEFAULTMATERIALS = 1u << 25, // all materials show the default look
    RENDER_SWITCH_NOTRANSPARENCY = 1u << 26,   // its scene parameter is the negation
    RENDER_SWITCH_STOREDNORMALS = 1u << 27,    // use a mesh's own normals and smoothing groups
    RENDER_SWITCH_SMOOTH = 1u << 28,
    RENDER_SWITCH_LIGHTS = 1u << 29, // icons of lights and cameras
    RENDER_SWITCH_BOUNDS = 1u << 30,
    RENDER_SWITCH_OWNLIGHTS = 1u << 31, // schemes leave a scene with lights alone
};

// The one bit of RENDER::switches2: draw faces that are turned away as well.
constexpr uint32_t RENDER_SWITCH2_SHOWHIDDEN = 1u << 31;

// Bits of RENDER::drawOptions: what is drawn for selected nodes.
enum RENDER_DRAW : uint16_t {
    RENDER_DRAW_BOX = 0x1,
    RENDER_DRAW_VERTICES = 0x2,
    RENDER_DRAW_WIREFRAME = 0x4,
    RENDER_DRAW_OBJECT = 0x8, // the object itself, in its render mode
    RENDER_DRAW_NORMALS = 0x10,
    RENDER_DRAW_TANGENTS = 0x20,
    RENDER_DRAW_SKINWEIGHTS = 0x40,
    RENDER_DRAW_MOTION = 0x80,        // the path of an animated node
    RENDER_DRAW_CONTROLMESH = 0x100,  // of a subdivided mesh
    RENDER_DRAW_GHOST = 0x200,        // selected nodes become translucent
    RENDER_DRAW_HIGHLIGHT = 0x800,    // in the selection colours
    RENDER_DRAW_GHOSTOTHERS = 0x1000, // with GHOST: the others instead
};

struct RENDER {
    // The defaults, or a copy of source; one reference for the creator either way.
    explicit RENDER(const RENDER* source);

    int AddRef();
    int Release();

    // Whether both draw the same picture; partial leaves out what only overlays and helpers use.
    bool Compare(const RENDER* other, bool partial) const;

    // Both fill or change a table of SCENE_COLOR_COUNT colours. The settings are "root\0" to
    // "root\35"; a null root means "Colors".
    static void SetDefaultColors(uint32_t* table);
    static void ReadRegistryColors(const char* root, uint32_t* table);

    uint32_t size = sizeof(RENDER); // a source of another size is not copied
    int refCount = 1;

    // Drivers ask for some of these with DRIVER_GetData.
    uint8_t byteSettings[4] = {32, 1, 3, 0}; // the second: back sides have colours of their own
    uint32_t optionWord1 = 2048;
    uint8_t optionByte1 = 1; // the runtime clears it while it sets up overlays
    uint8_t optionByte2 = 1; // bit 0: textures are corrected for perspective

    RENDER_MODE renderType = RENDER_MODE_SOLID;
    uint32_t switches2 = RENDER_SWITCH2_SHOWHIDDEN;
    int lightScheme = LIGHT_SCHEME_CAD;
    int gridMode = GRID_MODE_WIRE;
    float smoothAngle = 35; // degrees
    uint32_t switches = RENDER_SWITCH_XSECTIONOUTLINE | RENDER_SWITCH_TEXTUREALPHA |
                        RENDER_SWITCH_HIGHLIGHTS | RENDER_SWITCH_TEXTURES | RENDER_SWITCH_SPRITES |
                        RENDER_SWITCH_STOREDNORMALS | RENDER_SWITCH_SMOOTH;
    uint16_t drawOptions = 0x989; // RENDER_DRAW
    uint8_t gridSize = 10;        // cells along each side
    float defaultZoom = 1;        // brings a new default camera nearer; 0.1 to 10
    bool showNodeAxis = true;
    float viewAngle1 = 0.39269908f; // pi / 8 and pi / 16: where a new camera stands
    float viewAngle2 = 0.19634954f;
    float defaultGlossiness = 0.2f; // of new materials, like the next two
    float defaultSpecularStrength = 0.25f;
    float defaultReflection = 0.15f;
    float lightIconScale = 1; // distance of an infinite light's icon
    uint8_t optionByte3 = 0;  // these four are only kept and compared
    uint32_t optionWord2 = 2;
    uint32_t optionWord3 = 1;
    uint8_t optionByte4 = 0;

    // Shaded illustrations mix these into the ambient, diffuse, specular and emissive colours.
    uint32_t extraColors[4] = {0x000000, 0xFFFFFF, 0x000000, 0xFFFFFF};
    float extraColorAmounts[4] = {0.4f, 0.4f, 0.4f, 0};

    float outlineWidth = 1.4f;       // of edges, in pixels
    float outlineAngle = 45;         // degrees; sharper edges are drawn as outlines
    float ghostFactor = 0.5f;        // opacity of RENDER_DRAW_GHOST
    float transparencyFactor = 0.5f; // opacity of the transparent modes
    bool reportProgress = false;     // after each object; set anew by every frame
    uint32_t colors[SCENE_COLOR_COUNT];

private:
    ~RENDER() = default; // Release destroys it
};

// The colour word of a parameter value: a POINT3D of parts 0 to 1, or the word itself.
uint32_t UnifyColorI(e3_WORD value, e3_VALUETYPE type);
