// A lens turns the world as one camera sees it into camera space and screen pixels, and back.
// Every viewport has one, perspective or orthographic like its camera; the scene makes it and
// recomputes it when the camera, the size or the extent of the scene changes.
//
// View space is the camera's own. Camera space is view space with x and y negated: x runs to the
// right and y down on the screen, z is the depth in front of the eye; outcodes, clipping and the
// distances below are in camera space. Screen x and y are pixels of the viewport; the depth runs
// from depthOffset at the near distance to depthOffset + depthScale at the far distance.
#pragma once

#include "Graph/E3GCInterface.h"
#include "Math/E3GCMatrix3d.h"
#include "View/E3GCClip.h"

struct BOX3D;
class e3_CAMERA;
struct e3_HITTEST;
class e3_NODE;
struct RAY3D;
class TSCENE3D;

// Records are handed over with their stride in bytes (sizeof): an RVert may be the beginning of a
// larger record, whose rest stays untouched.
class e3_LENS : public e3_interface
{
public:
    virtual bool IsOrtho() = 0;

    // The outcode of a point in camera space, and the clip results of points and of a box under a
    // matrix (null: in the world). See E3GCClip.h.
    virtual int Clip(const POINT3D& point) = 0;
    virtual int ClipPoints(const MATRIX3D* matrix, const POINT3D* points, int count) = 0;
    virtual int Clip(const MATRIX3D* matrix, const BOX3D& box) = 0;

    virtual void WorldToCamera(const POINT3D* in, POINT3D* out) = 0;
    virtual void CameraToWorld(const POINT3D* in, POINT3D* out) = 0;
    virtual void ViewToWorld(POINT3D& point) = 0; // screen x, y and depth to the world, in place
    virtual void WorldToView(POINT3D& point) = 0; // and back; (0, 0, 0) at depth 0

    // Points into records in camera space with their outcodes; answers the clip result.
    virtual int WorldToCameraAndClip(const POINT3D* points, RVert* out, int count, int stride) = 0;
    virtual int LocalToCameraAndClip(const MATRIX3D* matrix, const POINT3D* points, RVert* out,
                                     int count, int stride) = 0;

    // Projects records in camera space, in place; then points of the world or of an object. The
    // points must lie in front of the eye. Without floatScreen a record gets integers.
    virtual void Perspective(RVert* records, int count, int stride) = 0;
    virtual void Perspective(RVertex** records, int count) = 0;
    virtual void Perspective(const POINT3D* points, RVert* out, int count, int stride) = 0;
    virtual void Perspective(const MATRIX3D* matrix, const POINT3D* points, RVert* out,
                             int count) = 0;

    // Cut what sticks out of the view; false when nothing remains. The far plane doesn't cut
    // lines, and a line that is left out stays as it was. A polygon is copied to out, which has
    // room for CLIP_MAXVERTICES; ClipPlaneT carries texture coordinates along instead of attrib.
    virtual bool ClipLine(RVert* a, RVert* b) = 0;
    virtual bool ClipPlane(RVertex** in, int& count, RVertex* out) = 0;
    virtual bool ClipPlaneT(RVertex** in, int& count, RVertex* out) = 0;

    virtual double GetHFov2() = 0; // half the field of view in radians; 0 when orthographic
    virtual double GetVFov2() = 0;

    virtual bool GetRAY(const POINT2D& point, RAY3D& ray) = 0; // through a screen point
    virtual POINT3D GetDirectionVector() = 0;                  // target - eye, of any length
    virtual POINT3D GetOrigin() = 0;                           // the eye

    // Picking, see E3GCHitTest.h. InitHitTest sets the tolerance for lines, 2.5 pixels in x and y
    // beside the record's ray. The tests write the depth and the point of a nearer hit.
    virtual bool HitLine(const MATRIX3D* matrix, const POINT3D* a, const POINT3D* b,
                         e3_HITTEST* hit) = 0;
    virtual bool InitHitTest(e3_HITTEST* hit) = 0;
    virtual bool HitPoint(const MATRIX3D* matrix, const POINT3D* point, e3_HITTEST* hit) = 0;

    virtual void WorldToCamera(const _point3d* in, _point3d* out) = 0;
    virtual void CameraToWorld(const _point3d* in, _point3d* out) = 0;
    virtual void ViewToWorld(_point3d& point) = 0;
    virtual void WorldToView(_point3d& point) = 0;

    MATRIX3D viewMatrix; // world to view space, as the camera builds it
    MATRIX3D viewMatrixInverse;
    MATRIX3D worldToCamera;
    MATRIX3D cameraToWorld;
    e3_CAMERA* camera = nullptr; // not counted, like the node
    e3_NODE* cameraNode = nullptr;
    int width = 400; // of the viewport, in pixels
    int height = 400;

protected:
    ~e3_LENS() override = default;
};

// Whatever changes the picture changes the key. Meshes keep the one that their cache was made for.
struct CAMERAKEY {
    // worldToCamera, with other values in column 3: near distance, far distance, 1 for an
    // orthographic lens.
    float worldToCameraF[4][4] = {};
    float widthF = 0, heightF = 0;
    float hfov2 = 0, vfov2 = 0; // half the angles; orthographic: pixels for a unit, in both

    constexpr bool operator==(const CAMERAKEY&) const = default;
};

// What both kinds of lens share: all but the projection.
class CAMERATRANSFORM : public e3_LENS
{
public:
    void DeleteThis() override { delete this; }

    int Clip(const POINT3D& point) override;
    int ClipPoints(const MATRIX3D* matrix, const POINT3D* points, int count) override;
    int Clip(const MATRIX3D* matrix, const BOX3D& box) override;
    void WorldToCamera(const POINT3D* in, POINT3D* out) override;
    void CameraToWorld(const POINT3D* in, POINT3D* out) override;
    using e3_LENS::ViewToWorld;
    using e3_LENS::WorldToView;
    void ViewToWorld(POINT3D& point) override;
    void WorldToView(POINT3D& point) override;
    int WorldToCameraAndClip(const POINT3D* points, RVert* out, int count, int stride) override;
    int LocalToCameraAndClip(const MATRIX3D* matrix, const POINT3D* points, RVert* out, int count,
                             int stride) override;
    bool ClipLine(RVert* a, RVert* b) override;
    bool ClipPlane(RVertex** in, int& count, RVertex* out) override;
    bool ClipPlaneT(RVertex** in, int& count, RVertex* out) override;
    POINT3D GetDirectionVector() override;
    POINT3D GetOrigin() override;
    bool HitPoint(const MATRIX3D* matrix, const POINT3D* point, e3_HITTEST* hit) override;
    void WorldToCamera(const _point3d* in, _point3d* out) override;
    void CameraToWorld(const _point3d* in, _point3d* out) override;

    // Recomputes everything for the node's camera, after the scene has set the size, floatScreen
    // and the depth range; a node without a camera keeps the last view. Each lens calls this one
    // first and then completes its own part.
    virtual void Compute(e3_NODE* node, e3_CONTEXT* context);

    // As LocalToCameraAndClip, with a matrix that leads to camera space.
    virtual int XToCameraAndClip(const MATRIX3D* matrix, const POINT3D* points, RVert* out,
                                 int count, int stride);

    // Takes userPlane from the scene's clip-plane node and answers it.
    const PLANE3D* CalcClipPlane(TSCENE3D* scene);

    void ShowSameWindow(const CAMERATRANSFORM& other);

    double depthScale = 1;
    double depthOffset = 0;
    float farClip = 1; // distances from the eye
    float nearClip = 0.001f;

    // The projection. All in 1/256 pixels without floatScreen, though ViewToWorld and WorldToView
    // always speak of pixels.
    float centerX = 0, centerY = 0; // the optical axis
    float focalLength = 1;          // size of a world unit at depth 1; orthographic: always
    float depthFactor = 0;          // depth = depthFactor / z + depthBias; orthographic: x z
    float depthBias = 0;
    float depthRange = 0; // the far minus the near distance
    bool floatScreen = false;

    // The view shows only a part of a larger one. Takes effect with the next Compute.
    bool windowActive = false;
    float windowOffsetX = 0, windowOffsetY = 0; // of the optical axis, in half widths and heights
    float windowScaleX = 1, windowScaleY = 1;

    double tanHalfFov = 0;
    double nearDistance = 0.001f;
    double farDistance = 1;
    PLANE3D userPlane;        // the scene's clip plane in camera space
    bool userPlaneOn = false; // callers switch it on for a test of their own, and off again
    PLANE3D sidePlanes[4];    // of CLIP_SIDE0 to CLIP_SIDE3, in camera space
    _point3d eye;             // in the world, like the target
    _point3d target;
    CAMERAKEY key;

protected:
    ~CAMERATRANSFORM() override = default;

    static constexpr float FIXEDPOINT = 256; // screen units to a pixel without floatScreen

    // How far beside the pick point a line is still hit: pixels in x and in y.
    static constexpr float LINETOLERANCE = 2.5f;

    // Places the optical axis, and makes a world unit so many pixels large.
    void SetProjection(double pixels);

    // Writes a projected point into a record, as floats or as whole numbers like the screen's mode.
    void Store(RVert& record, const POINT3D& projected) const;

    // The closest points of a segment and the pick ray. False when the segment ends before, or when
    // something nearer was hit.
    static bool FindOnLine(const MATRIX3D* matrix, const POINT3D* a, const POINT3D* b,
                           const e3_HITTEST& hit, _point3d& onLine, _point3d& onRay);
    static bool TakeHit(const _point3d& onLine, e3_HITTEST& hit);

private:
    void FitDistances(e3_CONTEXT* context);
};

class PLENS : public CAMERATRANSFORM
{
public:
    using CAMERATRANSFORM::ViewToWorld;
    using CAMERATRANSFORM::WorldToView;
    bool IsOrtho() override { return false; }
    void Perspective(RVert* records, int count, int stride) override;
    void Perspective(RVertex** records, int count) override;
    void Perspective(const POINT3D* points, RVert* out, int count, int stride) override;
    void Perspective(const MATRIX3D* matrix, const POINT3D* points, RVert* out, int count) override;
    double GetHFov2() override;
    double GetVFov2() override;
    bool GetRAY(const POINT2D& point, RAY3D& ray) override;
    bool HitLine(const MATRIX3D* matrix, const POINT3D* a, const POINT3D* b,
                 e3_HITTEST* hit) override;
    bool InitHitTest(e3_HITTEST* hit) override;
    void ViewToWorld(_point3d& point) override;
    void WorldToView(_point3d& point) override;
    void Compute(e3_NODE* node, e3_CONTEXT* context) override;

    double pickCosTolerance = 0; // of the angle between the pick ray and a line that is hit
    double hfov2D = 0;           // half the fields of view in radians
    double vfov2D = 0;
};

class OLENS : public CAMERATRANSFORM
{
public:
    using CAMERATRANSFORM::ViewToWorld;
    using CAMERATRANSFORM::WorldToView;
    bool IsOrtho() override { return true; }
    void Perspective(RVert* records, int count, int stride) override;
    void Perspective(RVertex** records, int count) override;
    void Perspective(const POINT3D* points, RVert* out, int count, int stride) override;
    void Perspective(const MATRIX3D* matrix, const POINT3D* points, RVert* out, int count) override;
    double GetHFov2() override { return 0; }
    double GetVFov2() override { return 0; }
    bool GetRAY(const POINT2D& point, RAY3D& ray) override;
    bool HitLine(const MATRIX3D* matrix, const POINT3D* a, const POINT3D* b,
                 e3_HITTEST* hit) override;
    bool InitHitTest(e3_HITTEST* hit) override;
    void ViewToWorld(_point3d& point) override;
    void WorldToView(_point3d& point) override;
    void Compute(e3_NODE* node, e3_CONTEXT* context) override;

    double pickTolerance = 0; // the distance in the world within which a line is hit
    MATRIX3D worldToScreen;
    MATRIX3D screenToWorld;
    MATRIX3D cameraToScreen;
};
