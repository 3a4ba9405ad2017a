/*
 * Keeps a copy of a light's values in world space and answers how strongly the light reaches a
 * point. Update fills the copy from the node and its light and has to run before the queries, and
 * again after either has changed. The spot query rests on the cosines that Update sets for spots,
 * the direction query on the matrix that it sets for directional lights.
 */
#include "Graph/E3GCLightCache.h"

#include "Graph/E3GCLight.h"
#include "Graph/E3GCNode.h"
#include "Math/E3GCViewMatrix.h"
#include "Scene/E3GCScene.h"

#include <cmath>

LIGHTCACHE::LIGHTCACHE(e3_NODE* lightNode)
    : node(lightNode), light(static_cast<LIGHT3D*>(lightNode->CastObject(e3_TYPE_LIGHT)))
{
}

void LIGHTCACHE::Update()
{
    if (!light)
        return;
    type = light->type;
    attenuation = light->attenuation;
    innerRange = light->innerRange;
    outerRange = light->outerRange;
    outerCone = light->outerCone;
    innerCone = light->innerCone;
    a = light->a;
    b = light->b;
    c = light->c;

    MATRIX3D world;
    node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    position = world.PointTransform(light->position);
    direction = world.VectorTransform(light->direction);
    direction.Normalize();

    lightDirection = direction;
    // Spots and directional lights turn towards their target; other types keep the node's
    // direction. The position must already be in world space here.
    if (light->targetNode && (type == LIGHT_SPOT || type == LIGHT_DIRECTIONAL))
        lightDirection = light->targetNode.GetPlace() - position;
    if (type == LIGHT_SPOT) {
        // The cones are full angles, hence the halves. Cones of 60 and 90 degrees give cosines of
        // about 0.866 and 0.707, so the wider cone has the smaller cosine.
        innerCosine = static_cast<float>(std::cos(innerCone * 0.5));
        outerCosine = static_cast<float>(std::cos(outerCone * 0.5));
        cosineRange = innerCosine - outerCosine;
    } else if (type == LIGHT_DIRECTIONAL) {
        MATRIX3D rotation;
        GetMatrixFromUpDir(rotation, POINT3D(), lightDirection, POINT3D());
        worldToLight.SetTranslate(-position);
        worldToLight.Transform(rotation);
    }
    const float scale = node->scene ? node->scene->lightScale : 1;
    color = light->color * scale * light->multiplier;
    // A target exactly at the light gives a zero vector, which has no direction to normalize.
    if (lightDirection.Length() != 0)
        lightDirection.Normalize();
    toLight = -lightDirection;
}

bool LIGHTCACHE::GetAttenuation(const POINT3D& point, float& value)
{
    const float distance = (position - point).Length();
    return distance != 0 && GetAttenuation(distance, value);
}

bool LIGHTCACHE::GetAttenuation(float distance, float& value)
{
    // The outer range cuts off the light whatever the attenuation type, and value is then left
    // untouched.
    if (distance > outerRange)
        return false;
    if (attenuation == LIGHT_ATTENUATION_LINEAR) {
        // The divisor cannot be 0, as distance lies above the inner range and not beyond the outer
        // one. Ranges 10 and 30 at distance 15 leave 15 / 20 = 0.75 of the value.
        if (distance > innerRange)
            value = value * (outerRange - distance) / (outerRange - innerRange);
    } else {
        // A divisor below 1 would brighten.
        const float divisor = a + b * distance + c * distance * distance;
        if (divisor > 1)
            value /= divisor;
    }
    return true;
}

float LIGHTCACHE::GetSpotIntensity(const POINT3D& point, POINT3D* directionToLight)
{
    const POINT3D way = position - point;
    const float distance = way.Length();
    if (distance == 0)
        return 0;
    const POINT3D unit = way / distance;
    if (directionToLight)
        *directionToLight = unit;
    const float cosine = Dot(unit, toLight);
    if (cosine < 0)
        return 0;
    if (cosine > innerCosine)
        return 1;
    if (cosine < outerCosine)
        return 0;
    // Fades evenly by cosine: with 0.9 inside and 0.7 outside, 0.8 gives 0.5. Equal cones get here
    // only exactly on their common edge, where the division would be 0 / 0.
    return cosineRange == 0 ? 0.5f : (cosine - outerCosine) / cosineRange;
}

float LIGHTCACHE::GetDirectionIntensity(const POINT3D& point)
{
    const POINT3D local = worldToLight.PointTransform(point);
    if (local.z < 0)
        return 0;
    const float radius =
        static_cast<float>(std::sqrt(double(local.x) * local.x + double(local.y) * local.y));
    if (radius > outerCone)
        return 0;
    // Here the cones are radii around the beam's axis. Radii 2 and 4 give 0.5 at distance 3; equal
    // radii never reach the division.
    return radius <= innerCone ? 1 : (outerCone - radius) / (outerCone - innerCone);
}
