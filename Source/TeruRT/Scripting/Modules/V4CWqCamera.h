// The script class "Camera": a node with a camera.
#pragma once

#include "Scripting/Modules/V4CWqNode3.h"

#include <array>

class e3_CAMERA;
class V4CWqVector3;

class V4CWqCamera final : public V4CWqNode3
{
public:
    static constexpr char mClassName[] = "Camera";
    static V4CWqClass& Class();

    V4CWqCamera(V4CTeruInstance* instance, e3_NODE* node);
    ~V4CWqCamera() override;

    e3_CAMERA* GetCamera() const; // the node's present one, or null
    double GetUserFOV() const;    // with an absolute binding: what a script has set last
    void SetUserFOV(double fov);
    double GetBindingSizeInPoints(double width, double height) const;
    void UpdateCameraParameters(double width, double height); // the canvas has this size in points

private:
    mutable double userFOV;
    // targetPosition, position and up, each in the world and in the node; made when first read.
    mutable std::array<QxCore::InterfacePtr<V4CWqVector3>, 6> vectors;
};
