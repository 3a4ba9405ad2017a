// What the geometry cache keeps of one view: for which world matrix and camera it was computed,
// whether the mesh can be seen, and its points on the screen.

#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCClip.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>

namespace
{

// What IsWorldCameraCacheValid answers.
enum : int {
    MATRIX_CHANGED = 1,
    CAMERA_CHANGED = 2,
};

} // namespace

// A moved matrix spoils what a moved camera does, and more.
int TOBJ3D::IsWorldCameraCacheValid(const MATRIX3D* world, CAMERATRANSFORM* lens)
{
    constexpr double SAME = 1e-6;
    int changes = wccamera && *wccamera == lens->key ? 0 : CAMERA_CHANGED;
    if (!wcmatrix)
        return changes | MATRIX_CHANGED;
    for (int i = 0; i < 16; ++i)
        if (std::fabs(double(float(world->m[i / 4][i % 4])) - wcmatrix[i]) > SAME)
            changes = MATRIX_CHANGED | CAMERA_CHANGED;
    return changes;
}

void TOBJ3D::UpdateWorldCameraCache(int changes, const MATRIX3D* world, CAMERATRANSFORM* lens)
{
    if (changes & MATRIX_CHANGED) {
        if (!wcmatrix)
            wcmatrix = std::make_unique<float[]>(16);
        std::copy_n(&world->m[0][0], 16, wcmatrix.get());
    }
    if (changes & CAMERA_CHANGED)
        wccamera = std::make_unique<CAMERAKEY>(lens->key);
}

bool TOBJ3D::CheckMatrixCache(e3_VIEWPORT* viewport, const MATRIX3D* world)
{
    const MATRIX3D identity;
    if (!world)
        world = &identity;
    const int changes = IsWorldCameraCacheValid(world, viewport->lens);
    if (!changes)
        return false;
    UpdateWorldCameraCache(changes, world, viewport->lens);
    // A driver that transforms wants normals that don't depend on the matrix.
    const bool spoilsNormals = changes & MATRIX_CHANGED && !(scene && scene->GPU());
    uint32_t spoiled = spoilsNormals ? e3_CACHE_ONMATRIX : e3_CACHE_ONCAMERA;
    if (scene && scene->sceneFlags & SCENE_FLAG_HEADLIGHT)
        spoiled |= e3_CACHE_ONLIGHT;
    FlushGeometryCache(spoiled);
    return true;
}

// The clip result is that of the last preparation.
bool TOBJ3D::CheckPerspective(uint32_t request, e3_VIEWPORT* viewport, const MATRIX3D* world)
{
    const uint32_t clip = renderstate & e3_MESHSTATE_CLIP;
    cacheflags |= e3_CACHE_VISIBILITY;
    renderstate &= ~(e3_MESHSTATE_VISIBLE | e3_MESHSTATE_MUSTCLIP);
    if (clip != CLIP_OUTSIDE)
        renderstate |= e3_MESHSTATE_VISIBLE;
    if (clip && clip != CLIP_OUTSIDE)
        renderstate |= e3_MESHSTATE_MUSTCLIP;

    const bool isWanted = renderstate & e3_MESHSTATE_VISIBLE || request & e3_CACHE_OFFSCREEN;
    if (request & e3_CACHE_SCREENPOINTS && isWanted && !PerspectivePoints(request, viewport, world))
        return false;
    return renderstate & e3_MESHSTATE_VISIBLE;
}

// False when no point lies inside the view.
bool TOBJ3D::PerspectivePoints(uint32_t request, e3_VIEWPORT* viewport, const MATRIX3D* world)
{
    const bool isObjectSpace = request & e3_CACHE_DRAWING && request & e3_CACHE_DRIVERLIGHTS;
    if (isObjectSpace || !viewport)
        return true;
    if (!pverts) {
        pverts = MakeRArray<RVert>(pointcount);
        std::fill_n(pverts.get(), pointcount, RVert()); // the lens keeps a bit of what is there
    }
    e3_LENS* const lens = viewport->lens;
    const int count = int(pointcount), stride = sizeof(RVert);
    if (!(renderstate & e3_MESHSTATE_MUSTCLIP)) {
        if (world)
            lens->Perspective(world, points, pverts.get(), count);
        else
            lens->Perspective(points, pverts.get(), count, stride);
        renderstate |= e3_MESHSTATE_VISIBLE;
        return true;
    }
    const int clip = lens->LocalToCameraAndClip(world, points, pverts.get(), count, stride);
    if (clip & CLIP_OUTSIDE) {
        renderstate &= ~e3_MESHSTATE_VISIBLE;
        return false;
    }
    if (!clip) { // the box sticks out of the view, but no point does
        lens->Perspective(pverts.get(), count, stride);
        renderstate &= ~e3_MESHSTATE_MUSTCLIP;
    }
    renderstate |= e3_MESHSTATE_VISIBLE;
    return true;
}
