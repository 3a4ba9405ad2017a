// The properties of a material, in the order in which they are stored. A new one is a member of
// MATERIALVALUES, a number in E3GCMaterial.h and a row here, with a chunk id that is free: 0x1007
// to 0x1011 are those of E3GCMaterialStream.cpp.
#pragma once

#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCProperty.h"

// clang-format off: it breaks such rows into many lines
inline constexpr e3_PROPERTY<MATERIALVALUES> MATERIALROWS[] = {
    {{e3_PARAM_AMBIENT, 710}, &MATERIALVALUES::ambient, 0x1001, 0, e3_PROPERTY_ALWAYSSAVED},
    {{e3_PARAM_EMISSIVE, 713}, &MATERIALVALUES::emissive, 0x1001},
    {{e3_PARAM_DIFFUSE, 711}, &MATERIALVALUES::diffuse, 0x1001},
    {{e3_PARAM_SPECULAR, 712}, &MATERIALVALUES::specular, 0x1001},
    {e3_PARAM_MATERIALOPACITY, &MATERIALVALUES::opacity, 0x1003, 1},
    {{e3_PARAM_SPECULARSTRENGTH, 719}, &MATERIALVALUES::specularStrength, 0x1004, 1, 0, 0, 20},
    {{e3_PARAM_GLOSSINESS, 718}, &MATERIALVALUES::glossiness, 0x1005, 2,
     e3_PROPERTY_ALWAYSSAVED, 0, 2},
    {{e3_PARAM_REFLECTION, 715}, &MATERIALVALUES::reflection, 0x1006},
    {{e3_PARAM_REFRACTIONINDEX, 714}, &MATERIALVALUES::refractionIndex, 0x1002, 1.5f,
     e3_PROPERTY_NOTCOMPARED | e3_PROPERTY_NOTCOPIED},

    {e3_PARAM_SHADINGMODEL, &MATERIALVALUES::shadingModel, 0, 0, e3_PROPERTY_QUIET},
    {e3_PARAM_ANGLE211, &MATERIALVALUES::angle211},
    {e3_PARAM_VALUE222, &MATERIALVALUES::value222},
    {e3_PARAM_VALUE228, &MATERIALVALUES::value228, 0, 0,
     e3_PROPERTY_QUIET | e3_PROPERTY_NOTCOMPARED},
    {e3_PARAM_VALUE229, &MATERIALVALUES::value229, 0, 0,
     e3_PROPERTY_QUIET | e3_PROPERTY_NOTCOMPARED},
    {e3_PARAM_VALUE230, &MATERIALVALUES::value230, 0, 0,
     e3_PROPERTY_QUIET | e3_PROPERTY_NOTCOMPARED},
    {e3_PARAM_VALUE231, &MATERIALVALUES::value231, 0, 0,
     e3_PROPERTY_QUIET | e3_PROPERTY_NOTCOMPARED},
    {e3_PARAM_VALUE233, &MATERIALVALUES::value233, 0, 0, e3_PROPERTY_NOTCOMPARED}, // see its option
    {e3_PARAM_METALNESS, &MATERIALVALUES::metalness, 0x1012},
    {e3_PARAM_ROUGHNESS, &MATERIALVALUES::roughness, 0x1012, -1},
    {e3_PARAM_ALPHACUTOFF, &MATERIALVALUES::alphaCutoff, 0x1013, -1},
};
// clang-format on

inline constexpr e3_PROPERTYTABLE<MATERIALVALUES> MATERIALTABLE(MATERIALROWS);
