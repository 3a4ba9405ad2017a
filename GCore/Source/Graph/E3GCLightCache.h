// A light evaluated once per frame in the world, so that the lighting of vertices does no
// trigonometry and no look-ups. The scene keeps one record for each light node and empties the list
// before nodes go away. All points are in the world.
#pragma once

#include "Math/E3GCMatrix3d.h"

class e3_NODE;
class LIGHT3D;

class LIGHTCACHE
{
public:
    explicit LIGHTCACHE(e3_NODE* lightNode); // holds nothing before the first Update

    // False where the light gives nothing; otherwise scales the caller's intensity.
    virtual bool GetAttenuation(const POINT3D& point, float& value);

    // The factor of a spot's cone, 0 to 1. Also writes the unit vector to the light, unless null or
    // the point lies at the light.
    virtual float GetSpotIntensity(const POINT3D& point, POINT3D* toLight);

    virtual float GetDirectionIntensity(const POINT3D& point); // the factor of a beam, 0 to 1
    virtual bool GetAttenuation(float distance, float& value);
    virtual ~LIGHTCACHE() = default;

    void Update();

    e3_NODE* node;
    LIGHT3D* light; // null: the node carries none
    POINT3D position;
    POINT3D direction;      // of the light's own, normalised
    POINT3D lightDirection; // along which light travels, towards the target if there is one
    POINT3D toLight;        // the opposite: what infinite and directional lights shade with
    POINT3D color;          // times the multiplier and the scene's light scale
    float innerCosine = 0;  // of half the cone angles
    float outerCosine = 0;
    float cosineRange = 0; // innerCosine - outerCosine
    int type = 0;          // LIGHT_TYPE
    int attenuation = 0;   // LIGHT_ATTENUATION
    float innerRange = 0;
    float outerRange = 0;
    float outerCone = 0;
    float innerCone = 0;
    float a = 0, b = 0, c = 0;
    MATRIX3D worldToLight; // of a beam: its axis is +Z
};
