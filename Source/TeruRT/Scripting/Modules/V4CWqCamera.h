// The script class "Camera": a node with a camera.
#pragma once

#include "Math/E3GCPoint.h"
#include "Scripting/Modules/V4CWqNode3.h"

#include <array>

class CAMERA3D;
class CAMERATRANSFORM;
class V4CWqVector3;

class V4CWqCamera final : public V4CWqNode3
{
public:
    static constexpr char mClassName[] = "Camera";
    static V4CWqClass& Class();

    V4CWqCamera(V4CTeruInstance* instance, e3_NODE* node);
    ~V4CWqCamera() override;

    CAMERA3D* GetCamera() const; // the node's present one, or null
    double GetUserFOV() const;   // with an absolute binding: what a script has set last
    void SetUserFOV(Loose<double> fov);

private:
    template<int KIND> V4CWqVector3* Vector() const;
    double GetRoll() const;
    void SetRoll(Loose<double> angle);
    std::optional<V4CWqNode3*> GetTarget() const;
    QxCore::ErrorCode SetTarget(QxCore::Variant value);

    // Between the world and the view that is shown, whose size scripts give in units of their own.
    CAMERATRANSFORM* GetLens() const;
    std::optional<POINT3D> GetScreenFromPosition(POINT3D position, double width, double height);
    std::optional<POINT3D> GetDirectionFromScreen(double x, double y, double width, double height);

    mutable double userFOV;
    // targetPosition, position and up, each in the world and in the node; made when first read.
    mutable std::array<QxCore::InterfacePtr<V4CWqVector3>, 6> vectors;
};
