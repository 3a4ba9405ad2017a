#include "Tools/V4CZQSnapObserver.h"

#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCPalette.h"
#include "include/V4CRuntime.h"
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
#include <climits>
#include <cmath>
#include <cwchar>
#include <span>
#include <utility>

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

// Of an edge to a ray, which comes from an eye or is parallel to others.
POINT3D NearestPlace(const V4CSnapGeometry& edge, const RAY3D& ray, bool isFromEye)
{
    const POINT3D line[] = {edge.mStart, edge.mEnd};
    const std::span<const POINT3D> points =
        edge.mPolyline.empty() ? std::span(line) : std::span(edge.mPolyline);
    POINT3D nearest = points[0];
    float least = INFINITY;
    for (size_t i = 1; i < points.size(); ++i) {
        POINT3D place;
        const float distance =
            measure::seen_distance(ray, isFromEye, points[i - 1], points[i], &place);
        if (distance < least) {
            least = distance;
            nearest = place;
        }
    }
    return nearest;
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

// The value of a measurement that is painted over everything goes before the outline of a
// cross-section, and that before the edge that is seen nearest to the cursor, whatever part it
// belongs to.
std::unique_ptr<V4CSnap> V4CZQSnapObserver::FindSnap(long x, long y, bool freePointsOnly)
{
    const POINT2D cursor = {float(x), float(y)};
    RAY3D ray;
    std::vector<e3_HITTESTITEM> hits;
    if (freePointsOnly) // they lie on what is seen under the cursor, if there is anything
        hits = HitTest(cursor, 0, ray);
    if (hits.empty())
        hits = HitTest(cursor, mTolerance3D, ray);
    const bool isOnValue = !hits.empty() && hits[0].depth == 0;
    if (std::unique_ptr<V4CSnap> onOutline =
            isOnValue ? nullptr : HitTestXSection(cursor.x, cursor.y))
        return onOutline;
    if (hits.empty())
        return nullptr;
    mHitNode = hits[0].node;
    if (!IsMeasurable(*mHitNode)) // a measurement in front of all
        return nullptr;
    std::ranges::stable_sort(
        hits, {}, [&](const e3_HITTESTITEM& hit) { return PixelsBetween(hit.point, cursor); });

    const bool isFromEye = !mScene->activeViewport->lens->IsOrtho();
    std::unique_ptr<V4CSnap> found;
    long nearest = LONG_MAX; // a free point gives way to any edge
    for (const e3_HITTESTITEM& hit : hits) {
        if (found && (freePointsOnly || PixelsBetween(hit.point, cursor) >= nearest))
            break; // no edge of a part is nearer than the part
        if (!IsMeasurable(*hit.node) || IsHidden(hit.point))
            continue;
        const float tolerance =
            measure::screen_to_model_distance(float(mTolerance3D), hit.point, mScene);
        std::unique_ptr<V4CSnap> snap =
            V4CSnap::InferenceTest(&ray, tolerance, &hit, hit.node, this, freePointsOnly);
        const long pixels =
            snap->mGeometry ? PixelsBetween(NearestPlace(*snap->mGeometry, ray, isFromEye), cursor)
                            : LONG_MAX;
        if (!found || pixels < nearest) {
            nearest = pixels;
            found = std::move(snap);
        }
    }
    return found;
}

// From near to far. The lines of measurements come last: they begin at corners of the model, which
// can be picked again.
std::vector<e3_HITTESTITEM> V4CZQSnapObserver::HitTest(const POINT2D& place, int tolerance,
                                                       RAY3D& ray) const
{
    const e3_PTR<e3_COLLECTION> collected = e3Take(e3_COLLECTION::Create());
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
    pick.x = place.x;
    pick.y = place.y;
    pick.tolerance = float(tolerance);
    mScene->GetObjectFromPoint(&pick);
    ray = pick.ray;

    std::vector<e3_HITTESTITEM> hits;
    for (const e3_HITTESTITEM* hit : e3Each<e3_HITTESTITEM>(collected))
        if (IsAcceptable(*hit))
            hits.push_back(*hit);
    std::ranges::stable_sort(hits, {}, [](const e3_HITTESTITEM& hit) {
        const bool isLine = hit.kind == e3_HITKIND_SPRITEPOINT || hit.kind == e3_HITKIND_SPRITELINE;
        return std::pair(isLine, hit.depth);
    });
    return hits;
}

long V4CZQSnapObserver::PixelsBetween(POINT3D place, const POINT2D& cursor) const
{
    mScene->activeViewport->lens->WorldToView(place);
    return std::lround(std::hypot(place.x - cursor.x, place.y - cursor.y));
}

bool V4CZQSnapObserver::IsHidden(const POINT3D& place) const
{
    constexpr double SAMEDEPTH = 1e-4;
    if (mScene->clipPlaneNode && !mScene->ClipPointByClipPlane(place))
        return true;
    POINT3D seen = place;
    mScene->activeViewport->lens->WorldToView(seen);
    RAY3D ray;
    const std::vector<e3_HITTESTITEM> hits = HitTest({seen.x, seen.y}, 0, ray);
    const double depth = (_point3d(place) - ray.origin).Length() * (1 - SAMEDEPTH);
    return std::ranges::any_of(hits, [&](const e3_HITTESTITEM& hit) {
        return hit.depth < depth && IsMeasurable(*hit.node);
    });
}

bool V4CZQSnapObserver::IsAcceptable(const e3_HITTESTITEM& hit) const
{
    const V4CWqNode3* const scripted = V4CWqNode3::GetLiveObjectForNode(hit.node, mInstance);
    return hit.node != mScene->clipPlaneNode && !(hit.node->flags & e3_FLAG_HIDDEN) &&
           (!scripted || scripted->isHitEnabled());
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
