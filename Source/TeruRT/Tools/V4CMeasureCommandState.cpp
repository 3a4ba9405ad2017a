#include "Tools/V4CMeasureCommandState.h"

#include "GCore.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CSnapObserver.h"
#include "Tools/V4CTextInterface.h"
#include "V4CTeruInstance.h"

#include <algorithm>

namespace
{

template<size_t SIZE> void SetText(char16_t (&field)[SIZE], const char16_t* text)
{
    const size_t length = v4cKQText::UTF16StrLen(text);
    if (length < SIZE)
        *std::copy_n(text, length, field) = 0;
}

} // namespace

V4CMeasureCommandState::V4CMeasureCommandState(V4CTeruInstance* instance,
                                               V4CZQRenderContext* context, TSCENE3D* scene)
    : mRenderContext(context), mScene(scene), mInstance(instance)
{
}

V4CMeasureCommandState::~V4CMeasureCommandState()
{
    for (const auto& markup : mMarkups)
        markup->mSpriteNode = nullptr; // somebody may hold it still, but its scene has gone
}

// --- The host's settings

void V4CMeasureCommandState::SetAddMarkupText(const char16_t* text)
{
    SetText(mAddMarkupText, text);
}

void V4CMeasureCommandState::SetMarkupUnits(const char16_t* text) { SetText(mMarkupUnits, text); }

void V4CMeasureCommandState::SetDegreesString(const char16_t* text)
{
    SetText(mDegreesString, text);
}

void V4CMeasureCommandState::SetFont(const char16_t* text) { SetText(mFont, text); }

void V4CMeasureCommandState::SetDecimalPointText(const char* text)
{
    v4cKQText::toUTF16(text, mDecimalPointText, std::size(mDecimalPointText));
}

// --- What the view offers

V4CTransientGraphics* V4CMeasureCommandState::GetOverlays() const
{
    return mRenderContext->GetTransientGraphics();
}

CAMERATRANSFORM* V4CMeasureCommandState::GetLens() const
{
    const e3_VIEWPORT* const viewport = mScene ? mScene->activeViewport : nullptr;
    return viewport ? viewport->lens.get() : nullptr;
}

POINT3D V4CMeasureCommandState::WorldToView(POINT3D point) const
{
    if (CAMERATRANSFORM* const lens = GetLens())
        lens->WorldToView(point);
    return {point.x, point.y, 0};
}

POINT3D V4CMeasureCommandState::MoveInView(POINT3D point, float x, float y) const
{
    if (CAMERATRANSFORM* const lens = GetLens()) {
        lens->WorldToView(point);
        point += {x, y, 0};
        lens->ViewToWorld(point);
    }
    return point;
}

MATERIAL3D* V4CMeasureCommandState::GetLabelMaterial()
{
    if (!mLabelMaterial)
        mLabelMaterial = mScene->CreateMaterial(e3_FLAG_AUXILIARY | e3_FLAG_NOTSAVED);
    return mLabelMaterial;
}

void V4CMeasureCommandState::Clear(const char* group)
{
    if (V4CTransientGraphics* const overlays = GetOverlays())
        overlays->ClearTransientGroup(group);
}

void V4CMeasureCommandState::ClearPreview() { Clear(PREVIEWS); }

void V4CMeasureCommandState::ClearOverlays()
{
    Clear(PICKS);
    Clear(PREVIEWS);
}

void V4CMeasureCommandState::ShowPick(V4CSnap& snap)
{
    snap.mColor = mLineColor;
    if (V4CTransientGraphics* const overlays = GetOverlays())
        snap.Draw(PICKS, overlays, mScene, false);
}

// --- Measurements

void V4CMeasureCommandState::ShowMarkup(std::unique_ptr<V4CMeasureMarkup> markup, bool preview)
{
    const int before = mState;
    markup->refresh();
    if (mState != before)
        return; // the host has ended the measurement while it gave the outlines
    if (preview) {
        if (V4CTransientGraphics* const overlays = GetOverlays())
            overlays->AddMarkupNode(PREVIEWS, markup.release());
        return;
    }
    ClearPreview(); // of the same measurement
    mMarkups.push_back(std::move(markup));
    mState = PLACING;
    if (V4CSnapObserver* const snaps = mInstance->GetSnapObserver())
        snaps->SetActive(false);
}

void V4CMeasureCommandState::Report(V4EMeasureType type, float value, const POINT3D& at,
                                    POINT3D delta, bool preview)
{
    (delta.ABS)();
    mInstance->SendUpdateEvent(type, value, at.x, at.y, at.z, delta.x, delta.y, delta.z, !preview);
}

std::shared_ptr<V4CMeasureMarkup> V4CMeasureCommandState::FindMeasureMarkup(e3_NODE* node) const
{
    const auto found = std::ranges::find_if(
        mMarkups, [node](const auto& markup) { return markup->mSpriteNode.get() == node; });
    return found == mMarkups.end() ? nullptr : *found;
}

void V4CMeasureCommandState::RemoveMeasureMarkup(std::shared_ptr<V4CMeasureMarkup> markup)
{
    std::erase(mMarkups, markup); // it ends later: that may reach those who ask for the list
}

void V4CMeasureCommandState::RepaintMarkupProcessing()
{
    if (mMarkups.empty() || !GetLens())
        return;
    mScene->CheckLens(nullptr, nullptr); // the camera has moved since the last frame
    const auto markups = mMarkups;       // the host may change them when it is asked for outlines
    for (const auto& markup : markups)
        markup->OnRepaint();
}

void V4CMeasureCommandState::PlaceValue(const POINT3D& viewPoint, bool onTop)
{
    if (mMarkups.empty())
        return;
    const auto newest = mMarkups.back();
    newest->UpdateValuePosition(viewPoint, onTop);
}

void V4CMeasureCommandState::EndPlacing(const POINT3D& viewPoint)
{
    PlaceValue(viewPoint, false);
    ProcessReset(false);
    ClearOverlays();
    mRenderContext->RenderTimeSlice();
    if (V4CSnapObserver* const snaps = mInstance->GetSnapObserver())
        snaps->SetActive(true);
}

// --- Moves and clicks. The host may answer any report with another tool: that resets the state.

// A full reset also gives up the measurement whose value is being placed. The host hears of it
// while the state still says so.
void V4CMeasureCommandState::ProcessReset(bool full)
{
    if (mState != PLACING || !full)
        mState = IDLE;
    mFirstSnap = nullptr;
    if (V4CSnapObserver* const snaps = mInstance->GetSnapObserver()) {
        snaps->ResetSnapObserver();
        snaps->SetMarkupSelectEnable(true);
    }
    mInstance->MeasureStateChanged(V4E_MEASURESTATE_RESET);
    if (!full)
        return;
    ClearOverlays();
    if (mState == PLACING && !mMarkups.empty())
        mMarkups.pop_back();
    mState = IDLE;
    mRenderContext->RenderTimeSlice();
}

void V4CMeasureCommandState::ProcessMove(V4CSnap* snap)
{
    if (mState == IDLE) {
        const POINT3D p = snap->GetSnapPoint();
        mInstance->SendUpdateEvent(V4E_MEASURE_CURSOR, 0, p.x, p.y, p.z, 0, 0, 0, false);
    } else if (mState == PLACING) {
        PlaceValue(WorldToView(snap->GetSnapPoint()), true);
    } else if (mState == PICKING) {
        ClearPreview();
        type_dispatch(snap, true);
    }
}

void V4CMeasureCommandState::ProcessMove(float x, float y)
{
    if (mState == PLACING) {
        PlaceValue({x, y, 0}, true);
    } else if (mState == PICKING) {
        ClearPreview();
        if (mMode == V4E_MEASUREMODE_CIRCLES)
            process_circular_mode(nullptr, true);
        else if (mMode != V4E_MEASUREMODE_POINTS)
            process_single_snap(x, y, true);
    }
}

void V4CMeasureCommandState::ReportFirstPick(const V4CSnap& snap)
{
    const bool isEdge = snap.mType == V4CSnap::kEdge;
    if (mMode == V4E_MEASUREMODE_BYPICKS || mMode == V4E_MEASUREMODE_EDGES ||
        mMode == V4E_MEASUREMODE_POINTS)
        mInstance->MeasureStateChanged(V4E_MEASURESTATE_FIRSTPICK);
    else if (mMode == V4E_MEASUREMODE_ANGLES)
        mInstance->MeasureStateChanged(isEdge ? V4E_MEASURESTATE_ANGLEFIRSTEDGE
                                              : V4E_MEASURESTATE_ANGLEFIRSTPOINT);
    else if (mMode == V4E_MEASUREMODE_CIRCLES && !isEdge)
        mInstance->MeasureStateChanged(V4E_MEASURESTATE_CIRCLEFIRSTPOINT);
}

void V4CMeasureCommandState::ProcessSelection(V4CSnap* snap)
{
    if (mState == IDLE) {
        ClearOverlays();
        mFirstSnap = V4CSnap::MakeCopy(*snap);
        ShowPick(*snap);
        mState = PICKING;
        if (V4CSnapObserver* const snaps = mInstance->GetSnapObserver())
            snaps->SetMarkupSelectEnable(false);
        ReportFirstPick(*snap);
    } else if (mState == PLACING) {
        EndPlacing(WorldToView(snap->GetSnapPoint()));
    } else if (mState == PICKING) {
        ShowPick(*snap);
        if (mMode == V4E_MEASUREMODE_ANGLES && snap->mType != V4CSnap::kEdge)
            mInstance->MeasureStateChanged(V4E_MEASURESTATE_ANGLENEXTPOINT);
        if (mMode == V4E_MEASUREMODE_CIRCLES)
            mInstance->MeasureStateChanged(V4E_MEASURESTATE_CIRCLENEXTPOINT);
        if (mState == PICKING)
            type_dispatch(snap, false);
    }
}

void V4CMeasureCommandState::ProcessSelection(float x, float y)
{
    if (mState == IDLE) {
        ClearOverlays();
    } else if (mState == PLACING) {
        EndPlacing({x, y, 0});
    } else if (mState == PICKING && mMode == V4E_MEASUREMODE_CIRCLES) {
        process_circular_mode(nullptr, false);
    } else if (mState == PICKING) {
        process_single_snap(x, y, false);
        if (!mAddMarkup)
            ProcessReset(false);
    }
}

void V4CMeasureCommandState::UndoPick()
{
    if (V4CSnapObserver* const snaps = mInstance->GetSnapObserver())
        snaps->ProcessBackspace();
    ProcessBackspace();
}

void V4CMeasureCommandState::ProcessBackspace()
{
    Clear(PICKS);
    const V4CSnapObserver* const snaps = mInstance->GetSnapObserver();
    for (int i = 0; snaps && i < snaps->NumberOfSnaps(); ++i)
        if (V4CSnap* const snap = snaps->GetSnap(i))
            ShowPick(*snap);
}
