// The script class "HitInfo": a node that lies under the mouse, and where it was hit.
#pragma once

#include "Math/E3GCPoint.h"
#include "Scripting/Modules/V4CWqObject.h"

struct e3_HITTESTITEM;
class V4CWqNode3;
class V4CWqVector3;

class V4CWqHitInfo final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "HitInfo";
    static V4CWqClass& Class();

    V4CWqHitInfo(V4CTeruInstance* instance, const e3_HITTESTITEM& item);
    ~V4CWqHitInfo() override;

    V4CWqNode3* GetTarget() const { return target.get(); }
    const V4CWqVector3& GetPosition() const { return *position; }
    const V4CWqVector3& GetSurfaceNormal() const { return *surfaceNormal; }

private:
    float Distance() const { return distance; }
    QxCore::LiveObject* SurfaceNormal() const;
    QxCore::LiveObject* Position() const;
    std::optional<QxCore::LiveObject*> Target() const; // scripts see undefined without one

    const float distance; // from the eye, in world units
    const QxCore::InterfacePtr<V4CWqVector3> surfaceNormal;
    const QxCore::InterfacePtr<V4CWqVector3> position;
    const QxCore::InterfacePtr<V4CWqNode3> target;
};

// Sorts so many keys, and moves the entries of index along with them. Keys that aren't numbers go
// to the end; the order of equal ones is that of the classical quicksort around the middle.
void sortBy(int* index, double* key, int count);
