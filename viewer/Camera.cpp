// Moving the view by its camera record, besides the tools: wheel, keys, fitting and standard views.
#include "Commands.h"
#include "Viewer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace
{

enum { SIDE, UP, AHEAD, EYE }; // rows of V4CCameraInfo::frame; SIDE points left

using ROW = double[4];

bool GetCamera(V4CCameraInfo& camera)
{
    return model && model->GetParameter(V4E_PARAMETER_CAMERA, &camera, nullptr) == 0;
}

void SetCamera(V4CCameraInfo& camera)
{
    camera.clipValid = false; // near and far follow the model
    camera.widthInPoints = camera.heightInPoints = 0;
    model->SetParameter(V4E_PARAMETER_CAMERA, &camera);
    Redraw();
}

void Advance(V4CCameraInfo& camera, const ROW& direction, double distance)
{
    for (int axis = 0; axis < 3; ++axis)
        camera.frame[EYE][axis] += direction[axis] * distance;
}

void Rotate(V4CCameraInfo& camera, const double (&about)[3], double angle)
{
    const double cosine = std::cos(angle), sine = std::sin(angle);
    for (int row = SIDE; row <= AHEAD; ++row) {
        double* const v = camera.frame[row];
        const double along = v[0] * about[0] + v[1] * about[1] + v[2] * about[2];
        const double turned[3] = {
            v[0] * cosine + (about[1] * v[2] - about[2] * v[1]) * sine +
                about[0] * along * (1 - cosine),
            v[1] * cosine + (about[2] * v[0] - about[0] * v[2]) * sine +
                about[1] * along * (1 - cosine),
            v[2] * cosine + (about[0] * v[1] - about[1] * v[0]) * sine +
                about[2] * along * (1 - cosine),
        };
        std::copy_n(turned, 3, v);
    }
}

void TurnAboutTarget(V4CCameraInfo& camera, double right, double down)
{
    Advance(camera, camera.frame[AHEAD], camera.targetDistance);
    Rotate(camera, {0, 0, 1}, right);
    const double side[3] = {camera.frame[SIDE][0], camera.frame[SIDE][1], camera.frame[SIDE][2]};
    Rotate(camera, side, down);
    Advance(camera, camera.frame[AHEAD], -camera.targetDistance);
}

// What the view shows from side to side, at the target.
double ShownWidth(const V4CCameraInfo& camera)
{
    int width, height;
    GetViewSize(width, height);
    const int bound = camera.binding == V4E_BINDING_MIN        ? std::min(width, height)
                      : camera.binding == V4E_BINDING_MAX      ? std::max(width, height)
                      : camera.binding == V4E_BINDING_VERTICAL ? height
                                                               : width;
    const double shown = camera.projection == V4E_ORTHOGRAPHIC
                             ? 1 / std::max(camera.orthographicScale, 1e-12)
                             : 2 * camera.targetDistance * std::tan(camera.fieldOfView / 2);
    return shown * width / bound;
}

struct FIT {
    double size[3] = {};  // of the box around all that wasn't hidden
    V4CCameraInfo camera; // as it was then
} lastFit;

double GetShownSize(char axis)
{
    return EvaluateNumber(std::string("(function (box) { return box.max.") + axis + " - box.min." +
                          axis + " })(scene.computeBoundingBox())");
}

// From the middle of the box, which is the camera's eye as yet, to where the view shows it all.
void StepBack(V4CCameraInfo camera)
{
    constexpr double FILLED = 0.95; // of the view
    int width, height;
    GetViewSize(width, height);
    const double bound = std::min(width, height), slope = std::tan(camera.fieldOfView / 2);
    double widest = 0, distance = 0;
    for (int corner = 0; corner < 8; ++corner) {
        double place[3] = {}; // along the rows of the frame
        for (const int row : {SIDE, UP, AHEAD})
            for (int axis = 0; axis < 3; ++axis)
                place[row] += camera.frame[row][axis] * lastFit.size[axis] *
                              (corner >> axis & 1 ? 0.5 : -0.5);
        const double aside =
            std::max(std::abs(place[SIDE]) * bound / width, std::abs(place[UP]) * bound / height) /
            FILLED;
        widest = std::max(widest, aside);
        distance = std::max(distance, aside / slope - place[AHEAD]);
    }
    if (distance > 0) { // else there is nothing to see
        camera.targetDistance = distance;
        camera.orthographicScale = 1 / (2 * widest);
    }
    camera.binding = V4E_BINDING_MIN; // a camera of the model may have left another one
    Advance(camera, camera.frame[AHEAD], -camera.targetDistance);
    SetCamera(camera);
    GetCamera(lastFit.camera = {}); // which has a scale only without perspective
}

} // namespace

void Turn(double right, double down)
{
    V4CCameraInfo camera;
    if (!GetCamera(camera))
        return;
    TurnAboutTarget(camera, right, down);
    SetCamera(camera);
}

void Pan(double right, double down)
{
    V4CCameraInfo camera;
    if (!GetCamera(camera))
        return;
    const double width = ShownWidth(camera);
    Advance(camera, camera.frame[SIDE],
            right * width); // the model goes right when the eye goes left
    Advance(camera, camera.frame[UP], down * width);
    SetCamera(camera);
}

void Zoom(double factor)
{
    V4CCameraInfo camera;
    if (!GetCamera(camera))
        return;
    // Farther away nobody finds the model any more, and nearer the eye's place has too few digits.
    constexpr double FARTHEST = 30, NEAREST = 1e-5;
    V4CCameraInfo whole;
    model->GetParameter(V4E_PARAMETER_STANDARDCAMERA, &whole, nullptr);
    const auto& [x, y, z, unused] = camera.frame[EYE];
    const double width = ShownWidth(camera);
    if (factor < 1 ? width * whole.orthographicScale > FARTHEST
                   : width < NEAREST * std::hypot(x, y, z))
        return;
    double distance = camera.targetDistance / factor;
    if (camera.projection == V4E_ORTHOGRAPHIC) {
        camera.orthographicScale *= factor;
        // An eye inside the model sees it cut open: it comes out when the model gets smaller.
        distance = std::max(camera.targetDistance, factor < 1 ? ShownWidth(camera) : 0);
    }
    Advance(camera, camera.frame[AHEAD], camera.targetDistance - distance);
    camera.targetDistance = distance;
    SetCamera(camera);
}

void FitModel()
{
    V4CCameraInfo camera, suggested;
    if (!GetCamera(camera) ||
        model->GetParameter(V4E_PARAMETER_SUGGESTEDCAMERA, &suggested, nullptr) != 0)
        return;
    // It looks from elsewhere at the middle of all that isn't hidden.
    Advance(suggested, suggested.frame[AHEAD], suggested.targetDistance);
    for (const int row : {SIDE, UP, AHEAD})
        std::copy_n(camera.frame[row], 3, suggested.frame[row]);
    for (int axis = 0; axis < 3; ++axis)
        lastFit.size[axis] = GetShownSize("xyz"[axis]);
    StepBack(suggested);
}

void FitAgain()
{
    V4CCameraInfo camera;
    if (!GetCamera(camera) || camera.orthographicScale != lastFit.camera.orthographicScale ||
        std::memcmp(camera.frame, lastFit.camera.frame, sizeof camera.frame) != 0)
        return;
    Advance(camera, camera.frame[AHEAD], camera.targetDistance);
    StepBack(camera);
}

void LookFrom(int standardView)
{
    constexpr double RIGHT = 0.52, ABOVE = 0.35; // 30 and 20 degrees
    constexpr double ROUNDING = 1e-5;            // of what was turned to lie flat
    V4CCameraInfo camera;
    if (!GetCamera(camera))
        return;
    const double height = GetShownSize('z') / (GetShownSize('x') + GetShownSize('y'));
    if (standardView == V4E_VIEW_NONE && height < ROUNDING)
        standardView = V4E_VIEW_TOP;                   // a drawing lies there
    const bool isFree = standardView == V4E_VIEW_NONE; // it shows the front, one side and the top
    camera.standardView = isFree ? V4E_VIEW_FRONT : standardView;
    model->GetParameter(V4E_PARAMETER_STANDARDCAMERA, &camera, nullptr); // it stands far away
    if (isFree)
        TurnAboutTarget(camera, RIGHT, ABOVE);
    SetCamera(camera);
    FitModel();
}

void LookThrough(void* cameraNode)
{
    V4CCameraInfo camera, whole;
    camera.node = cameraNode;
    whole.standardView = V4E_VIEW_FRONT;
    if (model->GetParameter(V4E_PARAMETER_NODECAMERA, &camera, nullptr) != 0 ||
        model->GetParameter(V4E_PARAMETER_STANDARDCAMERA, &whole, nullptr) != 0)
        return;
    // What the view turns about lies as far away as the middle of the model.
    Advance(whole, whole.frame[AHEAD], whole.targetDistance);
    double distance = 0;
    for (int axis = 0; axis < 3; ++axis)
        distance += camera.frame[AHEAD][axis] * (whole.frame[EYE][axis] - camera.frame[EYE][axis]);
    camera.targetDistance = std::max(camera.targetDistance, distance);
    SetCamera(camera);
}

void FitAll(const COMMAND&, bool) { FitModel(); }
void StandardView(const COMMAND& command, bool) { LookFrom(command.value); }

void SwitchProjection(const COMMAND&, bool)
{
    model->SetParameter(V4E_PARAMETER_SWITCHPROJECTION, nullptr);
    Redraw();
}

void KeepUpright(const COMMAND&, bool on)
{
    int value = on;
    model->SetParameter(V4E_PARAMETER_UPRIGHTCAMERA, &value);
}
