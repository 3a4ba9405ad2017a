// What lies under the cursor, as snapping answers it: a free point on a face, a straight edge or
// one of its ends, or a circular edge. The finders work in the coordinates of the mesh; a snap's
// constructor moves everything into the world, where all readers are.
#pragma once

#include "Graph/E3GCNode.h"
#include "Math/E3GCPoint.h"

#include <cmath>
#include <initializer_list>
#include <memory>
#include <vector>

struct e3_HITTESTITEM;
struct RAY3D;
class TSCENE3D;
class V4CSnapObserver;
class V4CTransientGraphics;

struct V4CSnapGeometry {
    enum Kind : int { kLinear = 0, kCircularArc = 1, kPointList = 2 };

    Kind mKind = kLinear;
    POINT3D mStart{0, 0, 0}; // of a straight edge
    POINT3D mEnd{0, 0, 0};
    POINT3D mNormal{0, 0, 0}; // of an arc's plane, a unit vector
    POINT3D mCenter{0, 0, 0};
    float mRadius = 0;              // in the units of the mesh
    std::vector<POINT3D> mPolyline; // along an arc, or the points of a list

    // A node may scale its mesh, and the points with it.
    float GetWorldRadius() const
    {
        const float radius = mPolyline.empty() ? mRadius : (mPolyline[0] - mCenter).Length();
        return std::abs(radius - mRadius) > 1e-5f * mRadius ? radius : mRadius;
    }

    bool IsSameLine(const V4CSnapGeometry& other) const // in either direction
    {
        return (mStart == other.mStart && mEnd == other.mEnd) ||
               (mStart == other.mEnd && mEnd == other.mStart);
    }

    bool IsOnCircle(const POINT3D& point) const // of an arc, within a hundredth of its radius
    {
        return std::abs((point - mCenter).Length() - mRadius) < 0.01f * mRadius;
    }
};

using V4CSnapCirArc = V4CSnapGeometry; // of the kind kCircularArc

class V4CSnap
{
public:
    enum V4CSnapType : int { kFreePoint = 0, kEdge = 1, kEdgeEndpoint = 2 };

    V4CSnap& operator=(const V4CSnap&) = delete;
    virtual ~V4CSnap() = default;

    virtual void Draw(const char* group, V4CTransientGraphics* graphics, TSCENE3D* scene,
                      bool hint) const;
    virtual POINT3D GetSnapPoint() const { return POINT3D(0, 0, 0); }
    virtual std::unique_ptr<V4CSnap> Copy() const = 0;

    static std::unique_ptr<V4CSnap> MakeCopy(const V4CSnap& source) { return source.Copy(); }

    // The snap of a hit: a circular edge, else a straight edge or its end, else a free point, as
    // far as the observer's settings allow. The tolerance is in model units.
    static std::unique_ptr<V4CSnap> InferenceTest(const RAY3D* ray, float tolerance,
                                                  const e3_HITTESTITEM* hit, e3_NODE* node,
                                                  V4CSnapObserver* observer, bool freePointsOnly);

    const V4CSnapType mType;
    std::unique_ptr<V4CSnapGeometry> mGeometry; // null for a free point
    e3_LINK<e3_NODE> mNode;                     // null for a snap to the cross-section
    unsigned long mColor = 0;                   // 0x00BBGGRR; the owner sets it
    POINT3D mNormal;                            // of the face, or of an arc's plane

protected:
    V4CSnap(V4CSnapType type, std::unique_ptr<V4CSnapGeometry> geometry, e3_NODE* node,
            const POINT3D& normal);
    V4CSnap(const V4CSnap& other); // with a geometry of its own
};

class V4CEdgeSnap final : public V4CSnap
{
public:
    // The point may be one of the geometry, which is moved first: so it is copied.
    V4CEdgeSnap(std::unique_ptr<V4CSnapGeometry> geometry, e3_NODE* node, POINT3D point,
                const POINT3D& normal);
    POINT3D GetSnapPoint() const override { return mPoint; }
    std::unique_ptr<V4CSnap> Copy() const override;

    POINT3D mPoint; // on a straight edge, or the centre of a circular one
};

class V4CEdgeEndpointSnap final : public V4CSnap
{
public:
    V4CEdgeEndpointSnap(std::unique_ptr<V4CSnapGeometry> geometry, bool firstEnd, e3_NODE* node,
                        const POINT3D& normal);
    void Draw(const char* group, V4CTransientGraphics* graphics, TSCENE3D* scene,
              bool hint) const override;
    POINT3D GetSnapPoint() const override;
    std::unique_ptr<V4CSnap> Copy() const override;

    const bool mFirstEnd;
};

class V4CFreePoint final : public V4CSnap
{
public:
    V4CFreePoint(const POINT3D& point, e3_NODE* node, const POINT3D& normal,
                 const POINT3D& faceCorner);
    void Draw(const char* group, V4CTransientGraphics* graphics, TSCENE3D* scene,
              bool hint) const override;
    POINT3D GetSnapPoint() const override { return mPoint; }
    std::unique_ptr<V4CSnap> Copy() const override;

    POINT3D mPoint;
    POINT3D mFaceCorner; // turns the hint
};

class V4CEdgeMidpointSnap final : public V4CSnap
{
public:
    V4CEdgeMidpointSnap(std::unique_ptr<V4CSnapGeometry> geometry, e3_NODE* node,
                        const POINT3D& normal);
    POINT3D GetSnapPoint() const override;
    std::unique_ptr<V4CSnap> Copy() const override;
};

class V4CSilhoutteEdgeSnap final : public V4CSnap
{
public:
    V4CSilhoutteEdgeSnap(std::unique_ptr<V4CSnapGeometry> geometry, e3_NODE* node,
                         const POINT3D& normal);
    std::unique_ptr<V4CSnap> Copy() const override;
};

// Of the plane in which two unit vectors lie. Those along one line lie in many: the picked faces
// choose.
POINT3D GetPlaneNormal(const POINT3D& a, const POINT3D& b,
                       std::initializer_list<const V4CSnap*> picks);
