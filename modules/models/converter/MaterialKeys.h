// Which property of Assimp's materials is which parameter of the engine's, for both directions.
#pragma once

#include "Graph/E3GCMaterial.h"

#include <assimp/material.h>

constexpr float WEAK = 0.25f; // highlights, as the scene's own material has them

struct MATERIALKEY {
    const char* name;
    unsigned type, index;
    int parameter;
};

constexpr MATERIALKEY COLORKEYS[] = {
    {AI_MATKEY_COLOR_AMBIENT, e3_PARAM_AMBIENT},
    {AI_MATKEY_COLOR_DIFFUSE, e3_PARAM_DIFFUSE},
    {AI_MATKEY_COLOR_SPECULAR, e3_PARAM_SPECULAR},
    {AI_MATKEY_COLOR_EMISSIVE, e3_PARAM_EMISSIVE},
};

constexpr MATERIALKEY NUMBERKEYS[] = {
    {AI_MATKEY_OPACITY, e3_PARAM_MATERIALOPACITY},
    {AI_MATKEY_SHININESS, e3_PARAM_PHONG},
    {AI_MATKEY_SHININESS_STRENGTH, e3_PARAM_SPECULARSTRENGTH},
    {AI_MATKEY_REFLECTIVITY, e3_PARAM_REFLECTION},
    {AI_MATKEY_REFRACTI, e3_PARAM_REFRACTIONINDEX},
};

// Phong's own formula takes the angle to the mirrored ray, which is twice that of ours, to the half
// vector. So its exponents are smaller.
constexpr float PHONGFACTOR = 4;

// The first texture of each kind. Of rows with one map the first counts.
constexpr struct {
    aiTextureType type;
    int map;
} TEXTUREKEYS[] = {
    {aiTextureType_DIFFUSE, MAP_DIFFUSE},
    {aiTextureType_BASE_COLOR, MAP_DIFFUSE},
    {aiTextureType_HEIGHT, MAP_BUMP},
    {aiTextureType_OPACITY, MAP_OPACITY},
    {aiTextureType_REFLECTION, MAP_REFLECTION},
    {aiTextureType_SPECULAR, MAP_SPECULAR},
    {aiTextureType_AMBIENT, MAP_AMBIENT},
    {aiTextureType_EMISSIVE, MAP_EMISSION},
    {aiTextureType_EMISSION_COLOR, MAP_EMISSION},
    {aiTextureType_SHININESS, MAP_GLOSSINESS},
    {aiTextureType_NORMALS, MAP_NORMAL},
};
