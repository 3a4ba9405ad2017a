// A model as the module and its program hand it to each other: flat records in the engine's terms
// (row matrices, numbers of parameters), in a file in memory. Pass lists the fields of a record
// once, for writing and for reading.
//
// Arrays and texts are views: of the writer's own memory, or of the file that was read. What was
// read keeps to the file, but its indices and numbers must still be checked.
#pragma once

#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCPoint.h"

#include <charconv>
#include <cstdint>
#include <iterator>
#include <span>
#include <string_view>
#include <vector>

constexpr std::string_view MODEL_CUT = "ends too early"; // a fault of files
constexpr uint32_t MODEL_NONE = 0xFFFFFFFF;
constexpr uint32_t MODEL_LEVELS = 900; // of nodes at most; a scene file holds 1000

// A picture of the model: its encoded bytes, or a file.
struct MODELPICTURE {
    std::string_view name; // as the model has it
    std::string_view path; // empty: not found
    std::span<const char> bytes;

    void Pass(auto& file) { file(name, path, bytes); }
};

struct MODELVALUE {
    int32_t parameter = 0;
    POINT3D value; // x alone for a number
};

struct MODELMAP {
    int32_t map = 0;                               // MATERIAL_MAPID
    uint32_t picture = 0;                          // of the model's pictures
    uint32_t flags = 0;                            // MATERIAL_MAPFLAG
    float matrix[3][2] = {{1, 0}, {0, 1}, {0, 0}}; // (u, v, 1) x matrix
    uint32_t channel = 0; // of the mesh's textures; only what nothing paints has another one
    float amount = 1;
};

struct MODELMATERIAL {
    std::string_view name;
    std::span<const MODELVALUE> values;
    std::span<const MODELMAP> maps;
    uint32_t usesTextureAlpha = 0;
    uint32_t isOpaque = 0;   // whatever the alpha channel of its picture says
    uint32_t isOneSided = 0; // nothing is seen from behind

    void Pass(auto& file) { file(name, values, maps, usesTextureAlpha, isOpaque, isOneSided); }
};

// Elements and, for each corner of the mesh's faces, the one that it has. Both may be empty.
template<class Element> struct MODELCHANNEL {
    std::span<const Element> elements;
    std::span<const uint32_t> corners;

    void Pass(auto& file) { file(elements, corners); }
};

struct MODELCOLOR {
    POINT3D color;
    float alpha = 1;
};

struct MODELWEIGHT {
    uint32_t point = 0;
    float weight = 0;
};

// What follows a node: a point p of the mesh goes to the sum of weight x p x toBone x the node's
// matrix in the world.
struct MODELBONE {
    std::string_view name; // of the node
    uint32_t node = MODEL_NONE;
    MATRIX3D toBone;
    std::span<const MODELWEIGHT> weights;

    void Pass(auto& file) { file(name, node, toBone, weights); }
};

// Where the points of a mesh go with it.
struct MODELSHAPE {
    std::span<const POINT3D> points;

    void Pass(auto& file) { file(points); }
};

// Of faces' sizes, materials and smoothing groups one value can stand for all.
struct MODELMESH {
    std::string_view name;
    std::span<const uint32_t> sizes; // of faces; 3 and more
    std::span<const uint32_t> materials;
    std::span<const uint32_t> smoothings; // a bit for each group; may be empty
    MODELCHANNEL<POINT3D> points;
    MODELCHANNEL<POINT3D> normals;
    MODELCHANNEL<MODELCOLOR> colors;
    std::vector<MODELCHANNEL<POINT2D>> textures; // a texture channel each
    std::span<const uint32_t> lines;             // two points each
    std::span<const uint32_t> lineMaterials;
    std::span<const MODELCOLOR> lineColors; // may be empty; the materials' are multiplied by them
    std::vector<MODELBONE> bones;           // none: the mesh stands where its node is
    std::vector<MODELSHAPE> shapes;

    void Pass(auto& file)
    {
        file(name, sizes, materials, smoothings, points, normals, colors, textures, lines,
             lineMaterials, lineColors, bones, shapes);
    }
};

struct MODELCAMERA {
    POINT3D eye;
    POINT3D target;
    POINT3D up; // a point
    float fov = 0;
    float aspect = 0; // 0: not known
    float zoom = 0;   // of an orthographic camera; 0: a perspective one
};

struct MODELLIGHT {
    int32_t type = 0; // LIGHT_TYPE
    POINT3D position;
    POINT3D direction;
    POINT3D color;
    float innerCone = 0;
    float outerCone = 0;
};

struct MODELNODE {
    std::string_view name;
    uint32_t parent = MODEL_NONE; // stands before its children
    uint32_t mesh = MODEL_NONE;
    uint32_t camera = MODEL_NONE;
    uint32_t light = MODEL_NONE;
    MATRIX3D matrix;

    void Pass(auto& file) { file(name, parent, mesh, camera, light, matrix); }
};

struct MODELKEY {
    float time = 0; // seconds
    float x = 0, y = 0, z = 0;
    float w = 0; // of rotations alone, which are quaternions
};

// How a node moves in a clip.
struct MODELTRACKS {
    uint32_t node = 0;
    std::span<const MODELKEY> positions;
    std::span<const MODELKEY> rotations;
    std::span<const MODELKEY> scales;

    void Pass(auto& file) { file(node, positions, rotations, scales); }
};

// How the shapes of a node's mesh come and go in a clip.
struct MODELBLENDS {
    uint32_t node = 0;
    std::span<const float> times;   // seconds
    std::span<const float> weights; // at each time one for each shape

    void Pass(auto& file) { file(node, times, weights); }
};

struct MODELCLIP {
    std::string_view name;
    float duration = 0; // seconds
    std::vector<MODELTRACKS> tracks;
    std::vector<MODELBLENDS> blends;

    void Pass(auto& file) { file(name, duration, tracks, blends); }
};

// No float is 0.001, and so small an error would move maps by half a metre.
inline double GetExact(float unit)
{
    char digits[32];
    double exact = 0;
    std::from_chars(digits, std::to_chars(digits, std::end(digits), unit).ptr, exact);
    return exact;
}

struct MODEL {
    std::string_view error;                // why there is no model, for people
    std::vector<std::string_view> missing; // files that it names, but for pictures
    std::string_view fault;                // why parts may be missing, for people
    float unit = 0;                        // metres; 0: not known
    std::vector<MODELPICTURE> pictures;
    std::vector<MODELMATERIAL> materials;
    std::vector<MODELMESH> meshes;
    std::span<const MODELCAMERA> cameras;
    std::span<const MODELLIGHT> lights;
    std::vector<MODELNODE> nodes;
    std::vector<MODELCLIP> clips;

    void Pass(auto& file)
    {
        file(error, missing, fault, unit, pictures, materials, meshes, cameras, lights, nodes,
             clips);
    }
};

// What the program answers when a model is to be written: the file itself, then those that belong
// beside it. Each has a name and bytes.
struct MODELFILES {
    std::string_view error; // why there are none, for people
    std::vector<MODELPICTURE> files;

    void Pass(auto& file) { file(error, files); }
};
