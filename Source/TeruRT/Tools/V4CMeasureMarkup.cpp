#include "Tools/V4CMeasureMarkup.h"

#include "GCore.h"
#include "Graph/E3GCPalette.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CSnapObserver.h"
#include "Tools/V4CTextInterface.h"
#include "V4CTeruInstance.h"

#include <charconv>
#include <cmath>
#include <string>

namespace
{

// The tool's own nodes belong neither to the model nor to what is saved of it.
constexpr uint32_t OWNFLAGS = e3_FLAG_AUXILIARY | e3_FLAG_NOTSAVED | e3_FLAG_NOTINBOUNDS;

void UseFont(const V4CMeasureCommandState& state)
{
    if (!v4cKQText::GetAdditionalFontDirectory() && state.mFont[0])
        v4cKQText::SetAdditionalFontDirectory(state.mFont);
}

} // namespace

V4CMeasureMarkup::V4CMeasureMarkup(V4CMeasureCommandState* state, const V4CMeasurement& measurement)
    : V4CMeasurement(measurement), mCommandState(state),
      mUnits(static_cast<V4EUnits>(state->mUnits)), mLineColor(state->mLineColor)
{
    mNormal.Normalize();
    mTextDirection.Normalize();
    mTextVertical.Normalize();
    mFacingNormal = mNormal;
    v4cKQText::UTF16StrCat(mLabelText, std::size(mLabelText) - 1, state->mAddMarkupText);
    v4cKQText::UTF16StrCat(mUnitsText, std::size(mUnitsText) - 1, state->mMarkupUnits);
}

// The view may have gone together with the node.
V4CMeasureMarkup::~V4CMeasureMarkup()
{
    const bool isShown = mSpriteNode;
    RemoveSprite();
    if (V4CTransientGraphics* const overlays = isShown ? mCommandState->GetOverlays() : nullptr)
        overlays->SetDirty();
}

// --- What a display is made of

// Somebody else, such as a script, may go on holding the node.
void V4CMeasureMarkup::RemoveSprite()
{
    if (mSprite) {
        if (mSprite->mTextNode)
            mSprite->mTextNode->SetParent(nullptr);
        mSprite->mMarkup = nullptr;
    }
    if (mSpriteNode)
        mSpriteNode->SetParent(nullptr);
    mSprite = nullptr;
    mSpriteNode = nullptr;
}

// The host may do anything while it gives the outlines of the text, so they come first.
POINT2D V4CMeasureMarkup::GenerateSprite(const char16_t* text)
{
    POINT2D size;
    GetStringBounds(text, size.x, size.y);
    RemoveSprite();
    TSCENE3D* const scene = mCommandState->mScene;
    const e3_PTR<e3_NODE> node = e3Take(new e3_NODE(scene));
    const auto sprite = e3Take(new V4CMeasureSprite(nullptr, this));
    sprite->SetScene(scene);
    sprite->SetText(L"");
    sprite->spriteFlags |= e3_SPRITE_OWNPICTURE;
    if (mOnTop)
        sprite->spriteFlags |= e3_SPRITE_ONTOP;
    sprite->markupKind = e3_MARKUP_PLAIN;
    sprite->material = mCommandState->GetLabelMaterial();
    node->flags |= OWNFLAGS;
    node->SetObject(sprite);
    mSpriteNode = node;
    mSprite = sprite;
    scene->AddChild(node);
    return size;
}

E3MLINE* V4CMeasureMarkup::AddLine(const std::vector<POINT3D>& points, uint32_t startMarker,
                                   uint32_t endMarker)
{
    const POINT3D color = UnpackColor(static_cast<uint32_t>(GetMarkupColor()));
    E3MLINE* const line = mSprite->AddLine();
    line->SetNumKnots(static_cast<int>(points.size()));
    line->lineColor = color;
    line->startMarker = startMarker;
    line->endMarker = endMarker;
    for (size_t i = 0; i < points.size(); ++i) {
        E3MARKANCHOR* const anchor = mSprite->AddAnchor();
        anchor->worldPos = anchor->localPos = points[i];
        anchor->color = color;
        anchor->pointFlags = E3MPOINT_HANDLE;
        anchor->itemIndex[0] = ~0u;
        line->knots[i] = anchor;
    }
    return line;
}

void V4CMeasureMarkup::AddLeaderLines(const POINT3D& end1, const POINT3D& end2)
{
    AddLine({mAnchor1, end1})->knots[0]->pointMode = 1;
    AddLine({mAnchor2, end2})->knots[0]->pointMode = 1;
}

void V4CMeasureMarkup::AddExtensionLine(const POINT3D& end1, const POINT3D& end2)
{
    if (Dot(end2 - end1, mValuePoint - end1) < 0)
        AddLine({end1, mValuePoint});
    if (Dot(end1 - end2, mValuePoint - end2) < 0)
        AddLine({end2, mValuePoint});
}

void V4CMeasureMarkup::AddText(const POINT3D& position, const char16_t* text, bool reversed)
{
    constexpr double SAMEPLANE = 0.001;
    UseFont(*mCommandState);
    const float pixels = mCommandState->mTextPixelHeight;
    mTextPosition = position;
    mTextHeight = measure::screen_to_model_distance(pixels, position, mCommandState->mScene);
    e3_NODE* const node = mTextHeight > 0
                              ? v4cKQText::GenerateKQMeshFromString(
                                    mCommandState->mInstance, mCommandState->mScene, text, position,
                                    mTextDirection, mTextVertical, mTextHeight, reversed, false)
                              : nullptr;
    if (!node)
        return;
    const POINT3D facing = Cross(mTextDirection, mTextVertical).Normalize();
    const float cosine = Dot(facing, mNormal);
    if (std::abs(std::abs(double(cosine)) - 1) > SAMEPLANE)
        mFacingNormal = cosine >= 0 ? facing : -facing;
    mTextViewFraction = pixels / static_cast<float>(mCommandState->mScene->activeViewport->height);

    node->CastObject(e3_TYPE_MESH)->SetNameA("v4cmeasure");
    node->flags |= OWNFLAGS;
    mSprite->mTextNode = node;
}

void V4CMeasureMarkup::EndDisplay() { mSprite->Notify(e3_MSG_GEOMETRY, 0); }

// --- The value as text

void V4CMeasureMarkup::SetupMeasureString(float value, char16_t* out, int capacity) const
{
    SetupValueString(value, mUnitsText, out, capacity);
}

void V4CMeasureMarkup::SetupValueString(double value, const char16_t* units, char16_t* out,
                                        int capacity) const
{
    constexpr int DECIMALS = 4;
    char number[400]; // the largest double has 309 digits
    *std::to_chars(number, std::end(number), value, std::chars_format::fixed, DECIMALS).ptr = 0;

    *out = 0;
    const char16_t* const decimalPoint = mCommandState->mDecimalPointText;
    for (const char* digit = number; *digit; ++digit) {
        const char16_t one[] = {static_cast<unsigned char>(*digit), 0};
        v4cKQText::UTF16StrCat(out, capacity, *digit == '.' && *decimalPoint ? decimalPoint : one);
    }
    v4cKQText::UTF16StrCat(out, capacity, u" ");
    v4cKQText::UTF16StrCat(out, capacity, units);
    if (mCommandState->mAddMarkup) {
        v4cKQText::UTF16StrCat(out, capacity, u" ");
        v4cKQText::UTF16StrCat(out, capacity, mLabelText);
    }
}

void V4CMeasureMarkup::GetStringBounds(const char16_t* text, float& width, float& height) const
{
    UseFont(*mCommandState);
    const float modelHeight = measure::screen_to_model_distance(mCommandState->mTextPixelHeight,
                                                                mValuePoint, mCommandState->mScene);
    v4cKQText::GetStringBounds(mCommandState->mInstance, text, modelHeight, width, height);
}

// --- What the tool asks of a measurement

unsigned long V4CMeasureMarkup::GetMarkupColor() const
{
    const V4CSnapObserver* const snaps =
        mHighlighted ? mCommandState->mInstance->GetSnapObserver() : nullptr;
    return snaps ? snaps->mHintColor : mLineColor;
}

// Texts are read from left to right, and upright ones from below.
bool V4CMeasureMarkup::IsUpsideDown(float slack) const
{
    constexpr float UPRIGHT = 5e-4f; // sine
    constexpr float STEP = 10;       // pixels: farther away the text may lead behind the eye
    const float step = measure::screen_to_model_distance(STEP, mValuePoint, mCommandState->mScene);
    const POINT3D way = (mCommandState->WorldToView(mValuePoint + mTextDirection * step) -
                         mCommandState->WorldToView(mValuePoint))
                            .Normalize();
    const float toRight = way.x - UPRIGHT * way.y;
    return (mReversed ? -toRight : toRight) < -slack;
}

void V4CMeasureMarkup::Rebuild(bool reversed)
{
    mReversed = reversed;
    if (IsUpsideDown(0)) {
        mTextDirection = -mTextDirection;
        mTextVertical = -mTextVertical;
    }
    GenerateDisplay(reversed);
}

void V4CMeasureMarkup::refresh()
{
    Rebuild(mReversed);
    if (V4CTransientGraphics* const overlays = mCommandState->GetOverlays())
        overlays->SetDirty();
}

void V4CMeasureMarkup::OnRepaint()
{
    if (!mSprite)
        return;
    const POINT3D viewDirection = measure::get_view_direction(mCommandState->mScene, mTextPosition);
    const bool isFacing = Dot(viewDirection, mFacingNormal) < 0;
    const bool isOnTop = mSprite->spriteFlags & e3_SPRITE_ONTOP;
    constexpr float SLACK = 0.2f; // an upright text doesn't turn with each small step of the view
    if (isOnTop == isFacing && mReversed != isFacing && !IsUpsideDown(SLACK))
        return;
    mOnTop = isFacing;
    Rebuild(!isFacing);
}

void V4CMeasureMarkup::GetMarkupDefinition(V4CMeasureMarkupDefinition* out) const
{
    if (!out)
        return;
    const auto write = [](const POINT3D& point, double(&target)[3]) {
        for (int axis = 0; axis < 3; ++axis)
            target[axis] = point[axis];
    };
    out->measureType = GetMeasureType();
    write(mNormal, out->normal);
    write(mAnchor1, out->anchor1);
    write(mDirection1, out->direction1);
    write(mAnchor2, out->anchor2);
    write(mDirection2, out->direction2);
    write(mTextDirection, out->textDirection);
    write(mTextVertical, out->textVertical);
    write(mValuePoint, out->valuePoint);
    out->value = mValue;
    out->units = mUnits;
}

MATRIX3D V4CMeasureMarkup::GetTextScaling() const
{
    TSCENE3D* const scene = mCommandState->mScene;
    const float pixels = mTextViewFraction * static_cast<float>(scene->activeViewport->height);
    const float scale =
        measure::screen_to_model_distance(pixels, mTextPosition, scene) / mTextHeight;
    MATRIX3D scaling;
    scaling.SetScale({scale, scale, scale});
    scaling.MoveTo(mTextPosition * (1 - scale));
    return scaling;
}
