// What the settings of a format change in the scene while it is exported: its size and place, and
// the look of its materials. Each of these does that as long as it exists.
#pragma once

#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCMatrix3d.h"

#include <utility>
#include <vector>

class e3_CONTEXT;
struct e3_GUID;
class e3_NODE;
class e3_SKIN;
class TSCENE3D;

// Fits, centres, scales, turns and moves what stands directly in the scene. The module finds the
// matrix as e3_PARAM_EXPORTMATRIX of the scene.
class TTransform
{
public:
    TTransform(TSCENE3D* scene, const e3_GUID* settings, e3_CONTEXT* context);
    TTransform(const TTransform&) = delete;
    ~TTransform();

private:
    MATRIX3D GetMatrix(const e3_GUID* settings, e3_CONTEXT* context) const;
    void Transform(const MATRIX3D& matrix);
    void Restore();

    TSCENE3D* const scene;
    std::vector<std::pair<e3_PTR<e3_NODE>, MATRIX3D>> saved; // the local matrices

    // Skins compare the poses of their bones with these, so they move, too.
    std::vector<std::pair<e3_PTR<e3_NODE>, MATRIX3D>> boneRests;
    std::vector<std::pair<e3_PTR<e3_SKIN>, MATRIX3D>> skinRests;
};

// The properties that an export can change.
struct MATCOPY {
    explicit MATCOPY(const MATERIAL3D* material);
    void Restore(MATERIAL3D* material) const;

    POINT3D ambient, diffuse, specular, emissive;
    float opacity, phong, glossiness;
};

class TMatTransform
{
public:
    TMatTransform(TSCENE3D* scene, const e3_GUID* settings, e3_CONTEXT* context);
    TMatTransform(const TMatTransform&) = delete;
    ~TMatTransform();

private:
    std::vector<std::pair<e3_PTR<MATERIAL3D>, MATCOPY>> saved;
};
