#include "Scripting/Modules/V4CWqCamera.h"

#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqVector3.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <functional>

using namespace QxCore;

namespace
{

constexpr char ABSOLUTE[] = "absolute";
constexpr char MIN[] = "min", MAX[] = "max", HORIZONTAL[] = "horizontal", VERTICAL[] = "vertical";
constexpr const char* BINDINGS[] = {MIN, MAX, HORIZONTAL, VERTICAL}; // by CAMERA_BINDING
constexpr char ORTHOGRAPHIC[] = "orthographic", PERSPECTIVE[] = "perspective";

// --- What scripts read and write of a camera

void SetAbsoluteBindingScale(CAMERA3D& camera, Loose<double> scale)
{
    camera.absoluteBindingScale = scale.value;
}

void UseAbsoluteBinding(CAMERA3D& camera, bool on) { camera.absoluteBinding = on; }

const char* GetBinding(CAMERA3D& camera)
{
    const unsigned binding = camera.GetFOVBinding();
    if (camera.absoluteBinding)
        return ABSOLUTE;
    return binding < std::size(BINDINGS) ? BINDINGS[binding] : "";
}
void SetBinding(CAMERA3D& camera, Loose<String> name)
{
    camera.absoluteBinding = !name.value.cmp(ABSOLUTE);
    if (camera.absoluteBinding)
        camera.SetFOVBinding(CAMERA_BINDING_WIDTH);
    for (unsigned i = 0; i < std::size(BINDINGS); ++i)
        if (!name.value.cmp(BINDINGS[i]))
            camera.SetFOVBinding(static_cast<int>(i));
}

void SetFar(CAMERA3D& camera, Loose<double> distance)
{
    camera.SetFarNearClip(static_cast<float>(distance.value), camera.nearClip);
}

void SetNear(CAMERA3D& camera, Loose<double> distance)
{
    camera.SetFarNearClip(camera.farClip, static_cast<float>(distance.value));
}

const char* GetProjection(CAMERA3D& camera)
{
    return camera.IsOrtho() ? ORTHOGRAPHIC : PERSPECTIVE;
}
void SetProjection(CAMERA3D& camera, Variant value)
{
    String name;
    if (Read(value, name) && (!name.cmp(ORTHOGRAPHIC) || !name.cmp(PERSPECTIVE)))
        camera.SetOrtho(!name.cmp(ORTHOGRAPHIC));
    if (!camera.scene)
        return;
    for (e3_VIEWPORT* viewport : e3Each<e3_VIEWPORT>(camera.scene->viewports)) {
        camera.scene->UpdateScreen(SCREEN_VIEW, viewport);
        camera.scene->CheckLens(viewport, nullptr);
    }
}

// The extent that an orthographic view spans.
double GetViewPlaneSize(CAMERA3D& camera)
{
    constexpr double LEASTZOOM = 1e-9;
    return 2 / std::max<double>(camera.zoom, LEASTZOOM);
}
void SetViewPlaneSize(CAMERA3D& camera, double size)
{
    if (const auto zoom = static_cast<float>(2 / size); std::isfinite(zoom))
        e3SetFloat(&camera, e3_PARAM_CAMERAZOOM, zoom);
}

// A row served by a function or member of the camera that is read and a function that writes.
// Without a camera reads are undefined, and writes do nothing.
template<class T> int Put(const V4CWqCamera& self, void (*set)(CAMERA3D&, T), const Variant& value)
{
    T read;
    if (!Read(value, read))
        return 0;
    if (!self.GetObject()) // the conversion ran a script that ended it
        return ERR_INVALIDOBJECT;
    if (CAMERA3D* const camera = self.GetCamera())
        set(*camera, read);
    return 0;
}

template<auto GET, auto SET> constexpr Access OfCamera()
{
    return {[](const V4CWqObject& self, Variant& result) {
                CAMERA3D* const camera = static_cast<const V4CWqCamera&>(self).GetCamera();
                return camera ? Write(result, std::invoke(GET, *camera)) : 0;
            },
            [](V4CWqObject& self, const Variant& value) {
                return Put(static_cast<V4CWqCamera&>(self), SET, value);
            },
            nullptr, REPAINTS};
}

} // namespace

V4CWqClass& V4CWqCamera::Class()
{
    using C = V4CWqCamera;
    using V = V4CWqVector3Owned;
    static constexpr const char* VECTOR = V4CWqVector3::mClassName;
    static constexpr Member ROWS[] = {
        {"getScreenFromPosition", 20, "Vector3, Vector3",
         Calls<&C::GetScreenFromPosition>(COUNT_BADARGUMENT)},
        {"getDirectionFromScreen", 21, "number, Vector3",
         Calls<&C::GetDirectionFromScreen>(COUNT_BADARGUMENT)},
        {"absoluteBindingScale", 24, "number",
         OfCamera<&CAMERA3D::absoluteBindingScale, SetAbsoluteBindingScale>()},
        {"binding", 28, "string", OfCamera<GetBinding, SetBinding>()},
        {"far", 26, "number", OfCamera<&CAMERA3D::farClip, SetFar>()},
        {"fov", 27, "number", ReadsAndWrites<&C::GetUserFOV, &C::SetUserFOV>(REPAINTS)},
        {"near", 29, "number", OfCamera<&CAMERA3D::nearClip, SetNear>()},
        {"position", 30, VECTOR, Reads<&C::Vector<V::POSITION>>()},
        {"positionLocal", 31, VECTOR, Reads<&C::Vector<V::POSITIONLOCAL>>()},
        {"projectionType", 32, "string", OfCamera<GetProjection, SetProjection>()},
        {"roll", 33, "number", ReadsAndWrites<&C::GetRoll, &C::SetRoll>(REPAINTS)},
        {"target", 34, V4CWqNode3::mClassName,
         ReadsAndWrites<&C::GetTarget, &C::SetTarget>(REPAINTS)},
        {"targetPosition", 35, VECTOR, Reads<&C::Vector<V::CAMERATARGET>>()},
        {"targetPositionLocal", 36, VECTOR, Reads<&C::Vector<V::CAMERATARGETLOCAL>>()},
        {"up", 37, VECTOR, Reads<&C::Vector<V::CAMERAUP>>()},
        {"upLocal", 38, VECTOR, Reads<&C::Vector<V::CAMERAUPLOCAL>>()},
        {"useAbsoluteBinding", 39, "boolean",
         OfCamera<&CAMERA3D::absoluteBinding, UseAbsoluteBinding>()},
        {"viewPlaneSize", 40, "number", OfCamera<GetViewPlaneSize, SetViewPlaneSize>()},
        {"BINDING_MAX", 41, "string", Is<MAX>()},
        {"BINDING_MIN", 42, "string", Is<MIN>()},
        {"BINDING_HORIZONTAL", 43, "string", Is<HORIZONTAL>()},
        {"BINDING_VERTICAL", 44, "string", Is<VERTICAL>()},
        {"TYPE_ORTHOGRAPHIC", 45, "string", Is<ORTHOGRAPHIC>()},
        {"TYPE_PERSPECTIVE", 46, "string", Is<PERSPECTIVE>()},
    };
    static V4CWqClass type(mClassName, ROWS, &V4CWqNode3::Class());
    return type;
}

V4CWqCamera::V4CWqCamera(V4CTeruInstance* instance, e3_NODE* node)
    : V4CWqNode3(Class(), instance, node), userFOV(GetCamera() ? GetCamera()->GetFOV() : 0)
{
}

V4CWqCamera::~V4CWqCamera() = default;

CAMERA3D* V4CWqCamera::GetCamera() const
{
    return dynamic_cast<CAMERA3D*>(GetNode()->CastObject(e3_TYPE_CAMERA));
}

double V4CWqCamera::GetUserFOV() const
{
    if (CAMERA3D* const camera = GetCamera(); camera && !camera->absoluteBinding)
        userFOV = camera->GetFOV();
    return userFOV;
}

void V4CWqCamera::SetUserFOV(Loose<double> fov)
{
    userFOV = fov.value;
    if (CAMERA3D* const camera = GetCamera())
        camera->SetFOV(static_cast<float>(userFOV));
}

double V4CWqCamera::GetRoll() const { return GetNode()->GetRoll(); }

void V4CWqCamera::SetRoll(Loose<double> angle)
{
    GetNode()->SetRoll(static_cast<float>(angle.value));
}

template<int KIND> V4CWqVector3* V4CWqCamera::Vector() const
{
    using V = V4CWqVector3Owned;
    auto& vector = vectors[KIND < V::POSITION ? KIND - V::CAMERATARGET : KIND - V::POSITION + 2];
    if (!vector)
        vector = V4CNew<V>(GetInstance(), GetNode(), V::V4EOwnedVectorType(KIND)).get();
    return vector.get();
}

std::optional<V4CWqNode3*> V4CWqCamera::GetTarget() const
{
    CAMERA3D* const camera = GetCamera();
    e3_NODE* const target = camera ? camera->GetTargetNode() : nullptr;
    if (!target)
        return {};
    return GetLiveObjectForNode(target, GetInstance());
}

// Undefined lets the camera look at its own target point again.
ErrorCode V4CWqCamera::SetTarget(Variant value)
{
    V4CWqNode3* target = nullptr;
    if (value.tag() != TYPE_UNDEFINED && !Read(value, target))
        return ERR_BADARGUMENT;
    if (target && !target->GetNode())
        return ERR_INVALIDOBJECT;
    if (CAMERA3D* const camera = GetCamera())
        camera->SetTargetNode(target ? target->GetNode() : nullptr);
    return OK;
}

// --- The view

// A lens that fits the camera as scripts have just moved it.
CAMERATRANSFORM* V4CWqCamera::GetLens() const
{
    TSCENE3D* const scene = GetNode()->scene;
    e3_VIEWPORT* const viewport = scene ? scene->activeViewport : nullptr;
    if (!viewport)
        return nullptr;
    viewport->lensValid = false;
    scene->CheckLens(viewport, nullptr);
    return viewport->lens;
}

std::optional<POINT3D> V4CWqCamera::GetScreenFromPosition(POINT3D position, double width,
                                                          double height)
{
    constexpr float NEAREST = 1e-6f;
    CAMERATRANSFORM* const lens = GetLens();
    if (!lens)
        return {};
    POINT3D seen;
    lens->WorldToCamera(&position, &seen);
    if (seen.z < NEAREST) // at the eye or behind it
        return {};
    _point3d pixel = position;
    lens->WorldToView(pixel);
    return POINT3D(_point3d(pixel.x * std::trunc(width) / lens->width,
                            pixel.y * std::trunc(height) / lens->height, 0));
}

std::optional<POINT3D> V4CWqCamera::GetDirectionFromScreen(double x, double y, double width,
                                                           double height)
{
    CAMERATRANSFORM* const lens = GetLens();
    if (!lens || !width || !height)
        return {};
    RAY3D ray;
    lens->GetRAY({static_cast<float>(x * lens->width / width),
                  static_cast<float>(y * lens->height / height)},
                 ray);
    return POINT3D(ray.direction);
}
