// The cross-section: the host's record, and the engine's clip plane that follows it.
#include "GCore.h"
#include "Rendering/V4CColors.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{

constexpr double PI = std::numbers::pi;

POINT3D Point(const double (&values)[3])
{
    return {float(values[0]), float(values[1]), float(values[2])};
}

void Split(const POINT3D& point, double (&values)[3])
{
    for (int axis = 0; axis < 3; ++axis)
        values[axis] = point[axis];
}

void Turn(MATRIX3D& place, char axis, double angle)
{
    MATRIX3D turn;
    if (axis == 'x')
        turn.SetRotateX(angle);
    else if (axis == 'y')
        turn.SetRotateY(angle);
    else
        turn.SetRotateZ(angle);
    place.Transform(turn);
}

// Where the plane lies: turned to its axis, then tilted by the first angle and turned by the
// second.
MATRIX3D PlaneOf(const V4CCrossSectionInfo& info)
{
    static constexpr struct {
        char first;
        double turn;
        char tilted;
        double straight, flipped;
        char last;
    } AXES[] = {
        {'z', -PI / 2, 'y', PI / 2, -PI / 2, 'z'},
        {'y', 0, 'x', -PI / 2, PI / 2, 'z'},
        {'z', PI, 'x', 0, PI, 'y'},
    };
    MATRIX3D place;
    if (info.axis >= 0 && info.axis < int(std::size(AXES))) {
        const auto& axis = AXES[info.axis];
        Turn(place, axis.first, axis.turn);
        Turn(place, axis.tilted,
             (info.flip ? axis.flipped : axis.straight) + info.angle1 / 180 * PI);
        Turn(place, axis.last, info.angle2 / 180 * PI);
    }
    place.Offset(Point(info.position));
    return place;
}

// The plane shines in its colour, whatever the lights.
void Paint(MATERIAL3D& material, const POINT3D& color)
{
    e3SetFloat(&material, e3_PARAM_MATERIALOPACITY, 1);
    e3SetFloat(&material, e3_PARAM_GLOSSINESS, 0);
    e3SetFloat(&material, e3_PARAM_SPECULARSTRENGTH, 0);
    for (const int id : {e3_PARAM_AMBIENT, e3_PARAM_SPECULAR, e3_PARAM_DIFFUSE})
        e3SetPoint(&material, id, {});
    e3SetPoint(&material, e3_PARAM_EMISSIVE, color);
    material.shadingModel = 0;
    material.Update(0);
}

} // namespace

void V4CZQRenderContext::GetCrossSection(V4CCrossSectionInfo& info) const
{
    info = crossSection;
    Split(sectionBoxMin, info.boxMin);
    Split(sectionBoxMax, info.boxMax);
}

void V4CZQRenderContext::SetCrossSection(const V4CCrossSectionInfo& info)
{
    if (scene && info.on && !crossSection.on) // a script may have made the plane already
        MeasureSectionBox();
    crossSection = info;
    updateXS();
}

void V4CZQRenderContext::MeasureSectionBox()
{
    BOX3D box;
    if (!scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_HIDDEN | e3_FILTER_RENDERABLES))
        box = {{}, {}};
    sectionBoxMin = box.min;
    sectionBoxMax = box.max;
}

void V4CZQRenderContext::updateXS()
{
    if (!scene)
        return;
    scene->SetParam(SCENE_PARAM_XSECTIONOUTLINE, crossSection.intersectionVisible, e3_VALUE_BOOL);
    const bool wasOn = scene->GetParam(SCENE_PARAM_CLIPPLANE, 0, e3_VALUE_INT);
    scene->SetParam(SCENE_PARAM_CLIPPLANE, crossSection.on, e3_VALUE_BOOL);
    if (scriptScene && wasOn && !crossSection.on)
        scriptScene->UpdateCollections(); // they may have listed the plane

    if (e3_NODE* const plane = scene->clipPlaneNode) {
        // It stays marked as the engine's own, which is neither saved with the model nor framed.
        plane->SetParam(e3_PARAM_FLAGS, plane->flags | e3_FLAG_NOTPICKABLE, e3_VALUE_INT);
        plane->SetParam(e3_PARAM_VISIBLE, crossSection.planeVisible, e3_VALUE_BOOL);
        plane->opacity = float(crossSection.opacity);
        scene->SetColor(SCENE_COLOR_CLIPPLANE, V4CPackColor(crossSection.planeColor));
        scene->SetColor(SCENE_COLOR_XSECTION, V4CPackColor(crossSection.intersectionColor));
        if (scene->clipPlaneMaterial)
            Paint(*scene->clipPlaneMaterial, Point(crossSection.planeColor));
        if (MATERIAL3D* const outline = scene->crossSectionMaterial) {
            e3SetPoint(outline, e3_PARAM_DIFFUSE, Point(crossSection.intersectionColor));
            outline->Update(0);
        }
    }
    PlaceSection();
}

void V4CZQRenderContext::PlaceSection()
{
    if (e3_NODE* const plane = scene->clipPlaneNode) {
        const MATRIX3D place = PlaneOf(crossSection);
        plane->SetMatrix(&place, false);
        MoveUnkeyedController(*plane); // a script's, which would take it back
        scene->OnAnimate(
            scene->OnNodeMoved(plane)); // a new outline, and lenses that know the plane
    }
    DirtyViews();
    if (V4CTeruInstance* const owner = GetInstance())
        owner->ParameterChanged(V4E_PARAMETER_CROSSSECTION);
}

void V4CZQRenderContext::alignXS(POINT3D& point, POINT3D& normal)
{
    if (!scene || !scene->clipPlaneNode)
        return;
    // The plane lies so deep that it cuts the surface, in spite of rounding.
    constexpr double DEPTH = 0.00001, THICKNESSES = 10;
    if (!scene->boundsValid)
        scene->CalcViewVolume(nullptr);
    _point3d inwards = -_point3d(normal);
    const double depth =
        std::max(DEPTH * inwards.Length(), THICKNESSES * scene->GetClipPlaneThickness());
    inwards.Normalize();
    for (int axis = 0; axis < 3; ++axis)
        crossSection.position[axis] = point[axis] + inwards[axis] * depth;

    crossSection.axis = 2;
    crossSection.flip = false;
    crossSection.angle1 = std::atan2(inwards.y, std::hypot(inwards.x, inwards.z)) / PI * 180;
    crossSection.angle2 = std::atan2(-inwards.x, -inwards.z) / PI * 180;
    PlaceSection();
}

void V4CZQRenderContext::FaceCrossSection()
{
    if (!scene || !scene->clipPlaneNode)
        return;
    if (sectionBoxMin == sectionBoxMax) // the section came before the model
        MeasureSectionBox();
    const double radius = 0.5 * (sectionBoxMax - sectionBoxMin).Length();
    if (radius <= 0)
        return;
    V4CCameraInfo info;
    GetCamera(info);
    info.widthInPoints = widthInPoints;
    info.heightInPoints = heightInPoints;
    const double distance = radius * 1.7 / std::tan(0.5 * info.fieldOfView);

    MATRIX3D plane;
    scene->clipPlaneNode->GetMatrix(&plane, false);
    const _point3d eye = plane.PointTransform(_point3d(0, 0, distance));
    for (int axis = 0; axis < 3; ++axis) { // the plane, turned by half about its x axis
        info.frame[0][axis] = plane.m[0][axis];
        info.frame[1][axis] = -plane.m[1][axis];
        info.frame[2][axis] = -plane.m[2][axis];
        info.frame[3][axis] = eye[axis];
    }
    info.targetDistance = distance;
    if (info.projection == V4E_ORTHOGRAPHIC)
        info.orthographicScale = 1 / (radius * 0.85 * 4);
    if (info.binding == V4E_BINDING_ABSOLUTE && widthInPoints > 0)
        info.orthographicScale *= widthInPoints;
    SetCamera(info);
}
