// The words and codes that every room of the scene engine shares. This header includes nothing of
// the engine, and every engine header includes it.
#pragma once

#include <cstddef>
#include <cstdint>

// A word that may carry a pointer: parameter values and results, notification parameters, user
// words, module messages. Integers travel in it as uint32_t, so that -1 arrives as 0xFFFFFFFF;
// read a signed answer as (int)word.
using e3_WORD = uintptr_t;

// Engine operations answer 0 or more on success and one of these on failure.
using E3RESULT = int;
enum : E3RESULT {
    E3_OK = 0,
    E3_NOTIMPLEMENTED = -4,
    E3_FAILED = -8,   // a file, an extension or a value could not be had
    E3_NOTFOUND = -9, // not found, or input that can't be used
    E3_NOTHING = -11, // nothing to work on
    E3_OUTOFMEMORY = -12,
};

// The class of an engine object, as asked with IsTypeOf(e3_TYPE). Several are groups: a mesh is a
// mesh, a renderable and a payload object.
enum e3_TYPE : int {
    e3_TYPE_ANY = 0,
    e3_TYPE_MESH = 1,
    e3_TYPE_MATERIAL = 2,
    e3_TYPE_LIGHT = 3,
    e3_TYPE_CAMERA = 4,
    e3_TYPE_BONE = 6,
    e3_TYPE_SPRITE = 7,
    e3_TYPE_LOD = 9,
    e3_TYPE_NODE = 10,
    e3_TYPE_RENDERABLE = 11,
    e3_TYPE_SCENE = 12,
    e3_TYPE_OBJECT = 13,
    e3_TYPE_MODIFIER = 14,
    e3_TYPE_RENDERABLE_WITH_MESH = 15,
    e3_TYPE_LAYER = 16,
};

// How the e3_WORD of SetParam and GetParam is meant. Boolean, int and object travel in the word
// itself; all others as a pointer to the value (SetParam) or to the destination (GetParam). Nothing
// is converted: what a camera, a light or a material keeps as a float is handed over as a pointer
// to a float, whatever type the caller names.
enum e3_VALUETYPE : int {
    e3_VALUE_ANY = 0,
    e3_VALUE_BOOL = 1,
    e3_VALUE_INT = 2,
    e3_VALUE_FLOAT = 3,
    e3_VALUE_DOUBLE = 4,
    e3_VALUE_POINT3D = 5,
    e3_VALUE_POINT2D = 6,
    e3_VALUE_MATRIX = 7,
    e3_VALUE_FLOAT4 = 8,
    e3_VALUE_GUID = 10,
    e3_VALUE_STRING = 11,  // e3_STRING
    e3_VALUE_STRINGA = 12, // const char*
    e3_VALUE_STRINGW = 13, // const wchar_t*
    e3_VALUE_BINARY = 14,  // e3_BINARY: {data, size}
    e3_VALUE_OBJECT = 15,  // e3_interface*; who stores it holds a reference
};

// Flags of every named engine object.
enum e3_FLAG : uint32_t {
    e3_FLAG_HIDDEN = 0x1,
    e3_FLAG_AUXILIARY = 0x4, // made by the engine or the runtime for itself
    e3_FLAG_CALLERS1 = 0x8,  // two that only callers give a meaning; set on every new object
    e3_FLAG_CALLERS2 = 0x10,
    e3_FLAG_NEVERSHOWHIDDEN = 0x20,
    e3_FLAG_NOTSAVED = 0x40,
    e3_FLAG_ZOOM = 0x100, // framed by the zoom that runs just now
    e3_FLAG_SELECTED = 0x200,
    e3_FLAG_FLIPPED = 0x400, // the scene has exchanged the node's Y and Z
    e3_FLAG_ALWAYSSHOWHIDDEN = 0x800,
    e3_FLAG_KEPT = 0x1000,        // of a node: stays although it only hands on its matrix
    e3_FLAG_RESTISWORLD = 0x2000, // the rest matrix is the world matrix
    e3_FLAG_PICKGROUP = 0x8000,   // picked in place of any node below it
    e3_FLAG_NOTPICKABLE = 0x10000,
    e3_FLAG_LAYER = 0x20000,       // pushed by a layer, with hidden and not pickable
    e3_FLAG_NOTINBOUNDS = 0x40000, // left out of the parent's bounds
    e3_FLAG_MARK = 0x80000000,     // free for a mark that lasts one operation

    e3_FLAG_DEFAULT = e3_FLAG_CALLERS1 | e3_FLAG_CALLERS2,
};

// The interface version that modules and render drivers must answer.
constexpr uint32_t E3_INTERFACE_VERSION = 144;
