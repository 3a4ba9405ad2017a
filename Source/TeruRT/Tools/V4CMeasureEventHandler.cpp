#include "Tools/V4CMeasureEventHandler.h"

#include "GCore.h"
#include "Graph/E3GCPalette.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scripting/Modules/V4CWqApplication.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CSnapObserver.h"
#include "V4CTeruInstance.h"

#include <algorithm>
#include <cwchar>

namespace
{

enum KEY : long { KEY_BACKSPACE = 8, KEY_ESCAPE = 27, KEY_DELETE = 127 };

// What a press with modifier keys does to the view; the first row that fits. The control key alone
// belongs to snapping.
constexpr struct {
    unsigned long keys;
    const wchar_t* tool;
} NAVIGATION[] = {{V4E_MOUSE_CONTROL | V4E_MOUSE_SHIFT, L"Rotate"},
                  {V4E_MOUSE_SHIFT | V4E_MOUSE_ALT, L"Zoom"},
                  {V4E_MOUSE_SHIFT, L"Pan"},
                  {V4E_MOUSE_ALT, L"Rotate"}};

// Holds the measurement: the host, asked for the outlines of its text, may delete it.
void Highlight(std::shared_ptr<V4CMeasureMarkup> markup, bool on)
{
    if (!markup)
        return;
    markup->mHighlighted = on;
    if (markup->mSpriteNode) // it has gone with its model otherwise
        markup->refresh();
}

} // namespace

V4CMeasureEventHandler::V4CMeasureEventHandler(V4CTeruInstance* instance,
                                               V4CZQRenderContext* context, TSCENE3D* scene)
    : V4CSelectObserver(instance), mRenderContext(context), mScene(scene),
      mCommandState(std::make_unique<V4CMeasureCommandState>(instance, context, scene))
{
}

V4CMeasureEventHandler::~V4CMeasureEventHandler() = default;

bool V4CMeasureEventHandler::IsMeasurementActive() const
{
    return mCommandState->mState != V4CMeasureCommandState::IDLE;
}

void V4CMeasureEventHandler::ProcessPreRepaint() { mCommandState->RepaintMarkupProcessing(); }

// --- Tools and settings

void V4CMeasureEventHandler::ToolEvent(const wchar_t* name)
{
    const bool isMeasuring = !std::wcscmp(name, L"Measure");
    if (isMeasuring || mActive) {
        SetActive(isMeasuring);
        if (V4CTransientGraphics* const overlays = mRenderContext->GetTransientGraphics())
            for (const char* group :
                 {V4CMeasureCommandState::PREVIEWS, V4CMeasureCommandState::PICKS})
                isMeasuring ? overlays->AddTransientGroup(group)
                            : overlays->DeleteTransientGroup(group);
        mCommandState->ProcessReset(true);
    }
    if (isMeasuring) {
        UpdateMeasureSettings();
        UpdatePreferences();
    }
    if (!std::wcscmp(name, L"Show Edges"))
        mScene->SetParam(e3_PARAM_RENDERMODE, RENDER_MODE_SOLID_WIREFRAME, e3_VALUE_BOOL);
}

void V4CMeasureEventHandler::ProcessPreferenceChange()
{
    if (mActive)
        UpdatePreferences();
}

void V4CMeasureEventHandler::ProcessMeasureSettingsChange()
{
    if (mActive)
        UpdateMeasureSettings();
}

void V4CMeasureEventHandler::UpdateMeasureSettings()
{
    V4CMeasureSettings settings;
    if (!mInstance->QueryMeasureSettings(&settings))
        return;
    V4CMeasureCommandState& state = *mCommandState;
    state.mMode = settings.mode;
    state.mScaleDenominator = settings.scaleFrom;
    state.mScaleNumerator = settings.scaleTo;
    state.mUnits = settings.units;
    state.mAddMarkup = settings.addLabel;

    // A host may have filled a whole field, without an end.
    const auto take = [&state](const auto& text, auto setter) {
        if (std::find(std::begin(text), std::end(text), 0) != std::end(text))
            (state.*setter)(text);
    };
    take(settings.label, &V4CMeasureCommandState::SetAddMarkupText);
    take(settings.degreesLabel, &V4CMeasureCommandState::SetDegreesString);
    take(settings.unitsLabel, &V4CMeasureCommandState::SetMarkupUnits);
    take(settings.fontName, &V4CMeasureCommandState::SetFont);
    take(settings.decimalPoint, &V4CMeasureCommandState::SetDecimalPointText);
}

void V4CMeasureEventHandler::UpdatePreferences()
{
    double color[3] = {0, 1, 0};
    if (mInstance->GetPreference(L"Measuring", L"LineColor3D", V4E_PREFERENCE_COLOR, color, nullptr,
                                 nullptr))
        mCommandState->mLineColor = PackColor(POINT3D(_point3d(color[0], color[1], color[2])));
}

// --- Keys

void V4CMeasureEventHandler::KeyEvent(long key, unsigned long)
{
    if (!mActive)
        return;
    if (key == KEY_ESCAPE) {
        mCommandState->ProcessReset(false);
        mCommandState->ClearOverlays();
        V4CSnapObserver* const snaps = mInstance->GetSnapObserver();
        if (snaps && !mNavigationHandOff)
            snaps->SetActive(true);
    } else if (key == KEY_BACKSPACE) {
        mCommandState->ProcessBackspace();
    } else if (key == KEY_DELETE) {
        mCommandState->RemoveMeasureMarkup(mSelectedMarkup.lock());
    }
}

// --- The mouse

std::shared_ptr<V4CMeasureMarkup> V4CMeasureEventHandler::IsMarkupSelected() const
{
    const V4CSnapObserver* const snaps = mInstance->GetSnapObserver();
    e3_NODE* const node = snaps ? snaps->GetHitNode() : nullptr;
    return node ? mCommandState->FindMeasureMarkup(node) : nullptr;
}

void V4CMeasureEventHandler::SetNavigationTool(const wchar_t* name)
{
    unsigned long width = 0, height = 0;
    mRenderContext->GetViewportSizeInPixels(width, height);
    mInstance->GetWqApplication()->ToolEvent(width, height, name, V4E_BUTTON_TOOL);
}

// Whether the press turns the view. The snap observer has taken it for a pick already.
bool V4CMeasureEventHandler::HandOff(unsigned long flags, V4CSnapObserver* snaps)
{
    const auto row = std::find_if(std::begin(NAVIGATION), std::end(NAVIGATION),
                                  [&](const auto& r) { return (flags & r.keys) == r.keys; });
    if (row == std::end(NAVIGATION) || !mInstance->GetScriptEngine())
        return false;
    if (snaps && snaps->mCurrentSnap)
        snaps->ProcessBackspace();
    mCommandState->ClearPreview();
    mNavigationHandOff = true;
    SetNavigationTool(row->tool);
    if (snaps)
        snaps->SetActive(false);
    return true;
}

// False while the view is being turned still. The value that is being placed needs no snaps.
bool V4CMeasureEventHandler::TakeBack(unsigned long flags, V4CSnapObserver* snaps)
{
    if (flags & V4E_MOUSE_LEFT && flags & (V4E_MOUSE_SHIFT | V4E_MOUSE_ALT))
        return false;
    mNavigationHandOff = false;
    SetNavigationTool(L"Measure");
    if (snaps && mCommandState->mState != V4CMeasureCommandState::PLACING)
        snaps->SetActive(true);
    return true;
}

void V4CMeasureEventHandler::MouseEvent(long x, long y, unsigned long flags)
{
    if (!mActive)
        return;
    V4CSnapObserver* const snaps = mInstance->GetSnapObserver();
    if (mNavigationHandOff && !TakeBack(flags, snaps))
        return;
    if (flags & V4E_MOUSE_DOWN) {
        if (!HandOff(flags, snaps))
            Press(static_cast<float>(x), static_cast<float>(y), snaps);
    } else if (flags & V4E_MOUSE_MOVE) {
        Hover();
        if (!snaps)
            return;
        if (const std::shared_ptr<V4CSnap> snap = snaps->mCurrentSnap)
            mCommandState->ProcessMove(snap.get());
        else
            mCommandState->ProcessMove(static_cast<float>(x), static_cast<float>(y));
    }
}

void V4CMeasureEventHandler::Press(float x, float y, V4CSnapObserver* snaps)
{
    const auto pressed = IsMarkupSelected(); // a change of its colour gives it a new node
    const auto before = mSelectedMarkup.lock();
    if (mHoveredMarkup.lock() == before)
        mHoveredMarkup.reset();
    mSelectedMarkup = pressed;
    Highlight(before, false);
    if (!snaps)
        return;
    if (const std::shared_ptr<V4CSnap> snap = snaps->mCurrentSnap) {
        mCommandState->ProcessSelection(snap.get());
        mInstance->MeasurePointSelected();
    } else if (pressed) {
        Highlight(pressed, true);
    } else {
        mCommandState->ProcessSelection(x, y);
    }
}

// The selected measurement stays highlighted.
void V4CMeasureEventHandler::Hover()
{
    const auto under = IsMarkupSelected(), before = mHoveredMarkup.lock();
    if (before && (before == under || before == mSelectedMarkup.lock()))
        return;
    mHoveredMarkup = under;
    Highlight(before, false);
    Highlight(under, true);
}
