// The view's settings as the host reads and writes them, through one pair of operations. The
// instance answers those of scripts and animation itself.
#include "Graph/E3GCGeneric.h"
#include "Rendering/V4CColors.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqScene.h"

#include <iterator>

namespace
{

constexpr long DONE = 0, NOTAVAILABLE = 2;

constexpr char TOGGLEUP[] = "ToolToggleUp";
constexpr char TOGGLEDOWN[] = "ToolToggleDown";

constexpr int NONE = -1; // a colour that a mode doesn't have

void ReadColor(TSCENE3D* scene, int index, double (&color)[3])
{
    if (index != NONE)
        getSplitColor(scene, index, color[0], color[1], color[2]);
}

void ReadRenderMode(TSCENE3D* scene, V4CRenderModeInfo& info)
{
    info.mode = scene->renderMode;
    const RENDER_MODEINFO& settings = e3GetRenderMode(info.mode);
    ReadColor(scene, settings.firstColor, info.firstColor);
    ReadColor(scene, settings.secondColor, info.secondColor);
    if (settings.shows & RENDER_SHOWS_THROUGH)
        info.transparency = e3GetFloat(scene, SCENE_PARAM_TRANSPARENCYFACTOR);
    if (settings.shows & RENDER_SHOWS_CREASES)
        info.lineAngle = e3GetFloat(scene, SCENE_PARAM_OUTLINEANGLE);
    info.spare = -1;
}

// Whether the host shall paint again.
bool WriteRenderMode(TSCENE3D* scene, const V4CRenderModeInfo& info)
{
    const RENDER_MODEINFO& settings = e3GetRenderMode(info.mode);
    if (settings.shows & RENDER_SHOWS_THROUGH)
        e3SetFloat(scene, SCENE_PARAM_TRANSPARENCYFACTOR, float(info.transparency));
    if (settings.firstColor != NONE)
        scene->SetColor(settings.firstColor, V4CPackColor(info.firstColor));
    if (settings.secondColor != NONE)
        scene->SetColor(settings.secondColor, V4CPackColor(info.secondColor));
    if (settings.shows & RENDER_SHOWS_CREASES)
        e3SetFloat(scene, SCENE_PARAM_OUTLINEANGLE, float(info.lineAngle));
    return settings.firstColor != NONE;
}

// The host's value, of the type that the selector names.
template<class T> T& As(void* value) { return *static_cast<T*>(value); }
using Color = double[3];

} // namespace

long V4CZQRenderContext::GetParameter(V4EParameterSelector selector, void* value, void*)
{
    if (!value)
        return selector == V4E_PARAMETER_FACECROSSSECTION || selector == V4E_PARAMETER_UNITSCALE
                   ? DONE
                   : NOTAVAILABLE;
    switch (selector) {
    case V4E_PARAMETER_BACKGROUND:
        ReadColor(scene, SCENE_COLOR_BACKGROUND, As<Color>(value));
        return DONE;
    case V4E_PARAMETER_LIGHTCOUNT:
        if (const V4CWqScene* const script = GetWqScene())
            As<int>(value) = script->GetLightCount();
        return DONE;
    case V4E_PARAMETER_VIEWSDIRTY:
        As<bool>(value) = viewsDirty;
        return DONE;
    case V4E_PARAMETER_CROSSSECTION:
        GetCrossSection(As<V4CCrossSectionInfo>(value));
        return DONE;
    case V4E_PARAMETER_FACECROSSSECTION:
        return DONE;
    case V4E_PARAMETER_ILLUSTRATIONLINES:
        ReadColor(scene, SCENE_COLOR_SHADEDILLUSTRATIONLINES, As<Color>(value));
        return DONE;
    case V4E_PARAMETER_SELECTIONTINT:
        ReadColor(scene, SCENE_COLOR_TINT, As<Color>(value));
        return DONE;
    case V4E_PARAMETER_SELECTIONBOX:
        ReadColor(scene, SCENE_COLOR_SELECTION, As<Color>(value));
        return DONE;
    case V4E_PARAMETER_RENDEROPTION:
        As<int>(value) = scene->render->drawOptions & RENDER_DRAW_BOX;
        return DONE;
    case V4E_PARAMETER_CAMERA:
        GetCamera(As<V4CCameraInfo>(value));
        return DONE;
    case V4E_PARAMETER_SUGGESTEDCAMERA:
        GetSuggestedCamera(As<V4CCameraInfo>(value));
        return DONE;
    case V4E_PARAMETER_NODECAMERA:
        GetNodeCamera(As<V4CCameraInfo>(value));
        return DONE;
    case V4E_PARAMETER_UNITSCALE:
        As<double>(value) = e3GetFloat(scene, SCENE_PARAM_UNITSCALE);
        return DONE;
    case V4E_PARAMETER_DOUBLESIDED:
        As<bool>(value) = scene->GetParam(SCENE_PARAM_SHOWHIDDEN, 0, e3_VALUE_BOOL);
        return DONE;
    case V4E_PARAMETER_HASTOOLTOGGLE:
        As<bool>(value) = transientGraphics && transientGraphics->GetItemGroup(TOGGLEUP) &&
                          transientGraphics->GetItemGroup(TOGGLEDOWN);
        return DONE;
    case V4E_PARAMETER_RENDERMODE:
        ReadRenderMode(scene, As<V4CRenderModeInfo>(value));
        return DONE;
    default:
        return NOTAVAILABLE;
    }
}

long V4CZQRenderContext::SetParameter(V4EParameterSelector selector, void* value)
{
    if (selector == V4E_PARAMETER_FACECROSSSECTION) {
        FaceCrossSection();
        return DONE;
    }
    if (selector == V4E_PARAMETER_SWITCHPROJECTION) {
        SwitchProjection();
        return DONE;
    }
    if (!value)
        return NOTAVAILABLE;
    switch (selector) {
    case V4E_PARAMETER_BACKGROUND:
        for (const int index : {SCENE_COLOR_BACKGROUND, SCENE_COLOR_GRADIENT})
            scene->SetColor(index, V4CPackColor(As<Color>(value)));
        DirtyViews();
        return DONE;
    case V4E_PARAMETER_VIEWSDIRTY:
        viewsDirty = As<uint8_t>(value);
        return DONE;
    case V4E_PARAMETER_CROSSSECTION:
        SetCrossSection(As<V4CCrossSectionInfo>(value));
        return DONE;
    case V4E_PARAMETER_ILLUSTRATIONLINES:
        scene->SetColor(SCENE_COLOR_SHADEDILLUSTRATIONLINES, V4CPackColor(As<Color>(value)));
        return DONE;
    case V4E_PARAMETER_SELECTIONTINT: {
        const uint32_t color = V4CPackColor(As<Color>(value));
        if (color != scene->GetColor(SCENE_COLOR_TINT)) {
            scene->SetColor(SCENE_COLOR_TINT, color);
            scene->UpdateObjectsColors();
        }
        return DONE;
    }
    case V4E_PARAMETER_SELECTIONBOX:
        scene->SetColor(SCENE_COLOR_SELECTION, V4CPackColor(As<Color>(value)));
        DirtyViews();
        return DONE;
    case V4E_PARAMETER_RENDEROPTION:
        scene->render->drawOptions &= ~RENDER_DRAW_BOX;
        if (As<int>(value))
            scene->render->drawOptions |= RENDER_DRAW_BOX;
        return DONE;
    case V4E_PARAMETER_DOUBLESIDED:
        scene->SetParam(SCENE_PARAM_SHOWHIDDEN, As<uint8_t>(value), e3_VALUE_BOOL);
        scene->showsAllBacks = As<uint8_t>(value) == V4E_SIDES_BOTH;
        return DONE;
    case V4E_PARAMETER_TOOLTOGGLE:
        ShowToolToggle(As<int>(value));
        return DONE;
    case V4E_PARAMETER_TOOLTOGGLEPLACE:
        PlaceToolToggle(As<int[2]>(value));
        return DONE;
    case V4E_PARAMETER_RENDERMODE: {
        auto& info = As<V4CRenderModeInfo>(value);
        SetNodeParam(GetSceneRoot(), V4E_NODE_RENDERMODE, &info.mode, true);
        if (WriteRenderMode(scene, info))
            DirtyViews();
        return DONE;
    }
    default:
        return NOTAVAILABLE;
    }
}

// --- The host's two pictures of a button

void V4CZQRenderContext::ShowToolToggle(int shown)
{
    if (!transientGraphics || shown < 0 || shown > 2)
        return;
    transientGraphics->ShowPicture2D(TOGGLEUP, shown == 1);
    transientGraphics->ShowPicture2D(TOGGLEDOWN, shown == 2);
}

void V4CZQRenderContext::PlaceToolToggle(const int (&place)[2])
{
    if (!transientGraphics)
        return;
    const float x = renderWidth ? float(place[0]) / renderWidth : 0;
    const float y = renderHeight ? float(place[1]) / renderHeight : 0;
    transientGraphics->PositionPicture2D(TOGGLEUP, x, y);
    transientGraphics->PositionPicture2D(TOGGLEDOWN, x, y);
}
