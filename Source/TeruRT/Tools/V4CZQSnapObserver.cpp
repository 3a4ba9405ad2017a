#include "Tools/V4CZQSnapObserver.h"

#include "include/V4CRuntime.h"

#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCPalette.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqHitInfo.h"
#include "Scripting/Modules/V4CWqNode3.h"
#include "Tools/V4CMeasureGeometry.h"
#include "V4CTeruInstance.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <cwchar>

namespace
{

constexpr char HINTS[] = "snap item";
constexpr char CURSORS[] = "snap cursor";
constexpr long ESCAPE = 27;

// A skin or another modifier shows a mesh, too.
bool IsMeasurable(const e3_NODE& node)
{
    return node.object && !(node.flags & e3_FLAG_AUXILIARY) &&
           (node.object->GetType() == e3_TYPE_MESH || node.object->IsTypeOf(e3_TYPE_MODIFIER));
}

} // namespace

V4CZQSnapObserver::V4CZQSnapObserver(V4CTeruInstance* instance, V4CZQRenderContext* context,
                                     TSCENE3D* scene)
    : V4CSnapObserver(instance), mRenderContext(context), mScene(scene)
{
}

V4CZQSnapObserver::~V4CZQSnapObserver() = default;

void V4CZQSnapObserver::MouseEvent(long x, long y, unsigned long flags)
{
    if (!mActive)
        return;
    ClearHint();
    mCurrentSnap = nullptr;
    mHitNode = nullptr;
    mCurrentSnap = FindSnap(x, y, flags & V4E_MOUSE_CONTROL);
    if (!mCurrentSnap)
        return;
    mCurrentSnap->mColor = mHintColor;
    if (flags & V4E_MOUSE_DOWN)
        AddSnap(V4CSnap::MakeCopy(*mCurrentSnap));
    else if (V4CTransientGraphics* const graphics = mRenderContext->GetTransientGraphics())
        mCurrentSnap->Draw(HINTS, graphics, mScene, true);
}

// The outline of a cross-section goes before everything else, then edges, whatever part they belong
// to.
std::unique_ptr<V4CSnap> V4CZQSnapObserver::FindSnap(long x, long y, bool freePointsOnly)
{
    if (std::unique_ptr<V4CSnap> onOutline = HitTestXSection(float(x), float(y)))
        return onOutline;
    RAY3D ray;
    std::vector<e3_HITTESTITEM> hits;
    if (freePointsOnly) // they lie on what is seen under the cursor, if there is anything
        hits = HitTest(x, y, 0, ray);
    if (hits.empty())
        hits = HitTest(x, y, mTolerance3D, ray);
    if (hits.empty())
        return nullptr;
    mHitNode = hits[0].node;

    std::unique_ptr<V4CSnap> point;
    for (const e3_HITTESTITEM& hit : hits) {
        if (!IsMeasurable(*hit.node) || IsHidden(hit))
            continue;
        const float tolerance =
            measure::screen_to_model_distance(float(mTolerance3D), hit.point, mScene);
        std::unique_ptr<V4CSnap> snap =
            V4CSnap::InferenceTest(&ray, tolerance, &hit, hit.node, this, freePointsOnly);
        if (snap->mType != V4CSnap::kFreePoint || freePointsOnly)
            return snap;
        if (!point)
            point = std::move(snap);
    }
    return point;
}

// Those that the cursor is nearest to come first, and of equal ones the nearest to the eye. A
// measurement in front of all stands alone.
std::vector<e3_HITTESTITEM> V4CZQSnapObserver::HitTest(long x, long y, int tolerance,
                                                       RAY3D& ray) const
{
    const e3_PTR<e3_COLLECTION> collected = e3Take(e3_COLLECTION::Create(32, 16));
    if (!collected)
        return {};
    collected->freeItem = [](void* item) { delete static_cast<e3_HITTESTITEM*>(item); };
    e3_HITTEST pick;
    pick.hits = collected;
    pick.flags = e3_HIT_RENDERABLES | e3_HIT_COLLECT;
    if (tolerance)
        pick.flags |= e3_HIT_TOLERANCE;
    if (mMarkupSelectEnabled)
        pick.flags |= e3_HIT_SPRITES;
    pick.x = float(x);
    pick.y = float(y);
    pick.tolerance = float(tolerance);
    mScene->GetObjectFromPoint(&pick);
    ray = pick.ray;

    std::vector<e3_HITTESTITEM> hits;
    for (const e3_HITTESTITEM* hit : e3Each<e3_HITTESTITEM>(collected))
        if (IsAcceptable(*hit))
            hits.push_back(*hit);
    std::ranges::stable_sort(hits, {}, &e3_HITTESTITEM::depth);
    if (!hits.empty() && !IsMeasurable(*hits[0].node))
        return {hits[0]};
    std::ranges::stable_sort(hits, {}, [&](const e3_HITTESTITEM& hit) {
        POINT3D seen = hit.point;
        mScene->activeViewport->lens->WorldToView(seen);
        return std::lround(std::hypot(seen.x - pick.x, seen.y - pick.y));
    });
    return hits;
}

// Whether another surface is seen at the place of a hit.
bool V4CZQSnapObserver::IsHidden(const e3_HITTESTITEM& hit) const
{
    constexpr double SAMEDEPTH = 1e-4;
    POINT3D seen = hit.point;
    mScene->activeViewport->lens->WorldToView(seen);
    e3_HITTEST pick;
    pick.flags = e3_HIT_RENDERABLES;
    pick.x = seen.x;
    pick.y = seen.y;
    if (!mScene->GetObjectFromPoint(&pick) || !IsAcceptable(pick.hit))
        return false;
    const double depth = (_point3d(hit.point) - pick.ray.origin).Length();
    return pick.hit.depth < depth * (1 - SAMEDEPTH);
}

bool V4CZQSnapObserver::IsAcceptable(const e3_HITTESTITEM& hit) const
{
    if (mScene->clipPlaneNode &&
        (hit.node == mScene->clipPlaneNode || !mScene->ClipPointByClipPlane(hit.point)))
        return false;
    const V4CWqNode3* const scripted = V4CWqNode3::GetLiveObjectForNode(hit.node, mInstance);
    return !(hit.node->flags & e3_FLAG_HIDDEN) && (!scripted || scripted->isHitEnabled());
}

void V4CZQSnapObserver::ToolEvent(const wchar_t* name)
{
    V4CTransientGraphics* const graphics = mRenderContext->GetTransientGraphics();
    if (!std::wcscmp(name, L"Measure")) {
        SetActive(true);
        if (graphics)
            for (const char* group : {CURSORS, HINTS})
                graphics->AddTransientGroup(group);
        if (!mPreferencesRead)
            UpdatePreferences();
    } else if (mActive) {
        SetActive(false);
        mAnalyses.reset();
        if (graphics)
            for (const char* group : {CURSORS, HINTS})
                graphics->DeleteTransientGroup(group);
    }
}

void V4CZQSnapObserver::KeyEvent(long key, unsigned long)
{
    if (!mActive || key != ESCAPE)
        return;
    ResetSnapObserver();
    ClearHint();
    mCurrentSnap = nullptr;
}

void V4CZQSnapObserver::ProcessPreferenceChange()
{
    mPreferencesRead = false;
    if (mActive)
        UpdatePreferences();
}

void V4CZQSnapObserver::SetActive(bool active)
{
    ClearHint();
    mCurrentSnap = nullptr;
    if (active != mActive)
        mHitNode = nullptr; // it belongs to an event before the pause
    mActive = active;
}

void V4CZQSnapObserver::ClearHint()
{
    V4CTransientGraphics* const graphics = mRenderContext->GetTransientGraphics();
    if (mCurrentSnap && graphics)
        graphics->ClearTransientGroup(HINTS);
}

// What the host doesn't answer stays as it is.
void V4CZQSnapObserver::UpdatePreferences()
{
    const auto ask = [&](const wchar_t* key, V4EPreferenceType type, double* real,
                         unsigned long* integer) {
        return mInstance->GetPreference(L"Measuring", key, type, real, integer, nullptr);
    };
    const struct {
        const wchar_t* key;
        bool& setting;
    } switches[] = {{L"Snap3D", mSnap3D},
                    {L"SnapPoints3D", mSnapPoints3D},
                    {L"SnapEdges3D", mSnapEdges3D},
                    {L"SnapArcs3D", mSnapArcs3D},
                    {L"SnapSil3D", mSnapSil3D}};
    for (const auto& [key, setting] : switches) {
        unsigned long value = 1;
        if (ask(key, V4E_PREFERENCE_BOOL, nullptr, &value))
            setting = value != 0;
    }
    constexpr unsigned long LARGEST_TOLERANCE = 10000;
    unsigned long pixels = 20;
    if (ask(L"Tolerance3D", V4E_PREFERENCE_INTEGER, nullptr, &pixels))
        mTolerance3D = int(std::min(pixels, LARGEST_TOLERANCE));
    double color[3] = {1, 0, 0};
    if (ask(L"HintColor3D", V4E_PREFERENCE_COLOR, color, nullptr))
        mHintColor = PackColor(POINT3D(_point3d(color[0], color[1], color[2])));
    mPreferencesRead = true;
}
