#include "Scene/E3GCPartList.h"

#include "common/Meanwhile.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCMemory.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCTreeWalk.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCRayGeometry.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCRenderQueue.h"
#include "View/E3GCShadow.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <typeinfo>

namespace
{

// Nodes with operations of their own, and those that choose among their children, are one place
// with all below them.
bool IsWhole(const e3_NODE* node) { return typeid(*node) != typeid(e3_NODE); }

bool IsIn(const e3_NODE* node, e3_TYPE kind)
{
    return node->object && node->object->IsTypeOf(kind);
}

// What a frame has always asked, whatever its box: icons, modifiers and sprites.
bool MustBeAsked(const e3_NODE* node)
{
    return IsWhole(node) ||
           (node->object && (!IsIn(node, e3_TYPE_RENDERABLE) || IsIn(node, e3_TYPE_SPRITE) ||
                             IsIn(node, e3_TYPE_MODIFIER)));
}

// A mesh is picked within a tolerance that counts in its own units, along each of its axes.
float GetMargin(const MATRIX3D& world)
{
    double sum = 0;
    for (const POINT3D& axis : {POINT3D(1, 0, 0), POINT3D(0, 1, 0), POINT3D(0, 0, 1)})
        sum += world.VectorTransform(axis).Length();
    return static_cast<float>(sum / GetScale(world));
}

// The planes of the view as the lens has them, but in the world.
std::vector<PLANE3D> ToWorld(const CAMERATRANSFORM& lens, std::vector<PLANE3D> planes)
{
    const auto& m = lens.worldToCamera.m;
    for (PLANE3D& plane : planes) {
        const auto along = [&, n = plane.abc](int row) {
            return static_cast<float>(m[row][0] * n.x + m[row][1] * n.y + m[row][2] * n.z);
        };
        plane = {{along(0), along(1), along(2)}, plane.d + along(3)};
    }
    return planes;
}

} // namespace

e3_PARTLIST::USE::USE(e3_PARTLIST& list)
    : list(list), isOutermost(!std::exchange(list.isInUse, true))
{
}

e3_PARTLIST::USE::~USE()
{
    if (!isOutermost)
        return;
    list.isInUse = false;
    const std::vector<e3_PTR<e3_NODE>> ending = std::exchange(list.left, {});
}

// --- What nodes tell

// The place of a node, or of the whole to which it belongs; -1 before it has one.
int e3_PARTLIST::Find(const e3_NODE* node) const
{
    while (hasWholes && node && node->partPlace < 0)
        node = node->parent;
    const int i = node ? node->partPlace : -1;
    return i >= 0 && i < Count() && places[i].node == node ? i : -1;
}

// What joins below the scene itself goes to the end. What joins elsewhere below a node that has no
// place yet comes with it.
void e3_PARTLIST::Joined(const e3_NODE* branch)
{
    const e3_NODE* const parent = branch->parent;
    if (parent == &scene) {
        isCurrent = false;
        scene.boundsValid = false;
    } else if (Find(parent) >= 0) {
        isStale |= !IsWhole(places[Find(parent)].node);
        ObjectChanged(parent);
    }
}

// Leaves a gap, so that the others keep their places. The matrices stay for a frame under way.
void e3_PARTLIST::Left(e3_NODE* branch)
{
    if (isInUse)
        left.push_back(e3Share(branch));
    for (RENDERITEM& item : scene.renderQueue)
        for (const e3_NODE* node = item.node; node; node = node->parent)
            if (node == branch)
                item.node = nullptr;
    ObjectChanged(branch);
    const int top = Find(branch) == branch->partPlace ? branch->partPlace : -1;
    for (int i = top < 0 ? 0 : places[top].first; i <= top; ++i) {
        if (!places[i].node)
            continue;
        places[i].node->partPlace = -1;
        places[i].node = nullptr;
        kinds[i] = 0;
        SetBox(i, BOX3D());
        ++gaps;
    }
    isStale |= gaps > places.size() / 2;
}

// Once, however often it changes before somebody paints.
void e3_PARTLIST::Note(std::vector<int>& list, bool PLACE::*isNoted, const e3_NODE* node)
try {
    const int i = node == asked ? -1 : Find(node);
    if (i < 0)
        return;
    isCurrent = false;
    if (places[i].isCounted)
        scene.boundsValid = false;
    if (!std::exchange(places[i].*isNoted, true))
        list.push_back(i);
} catch (const std::bad_alloc&) {
    Clear(); // nodes that end tell of it, too
}

void e3_PARTLIST::Moved(const e3_NODE* node) { Note(moved, &PLACE::isMoved, node); }

void e3_PARTLIST::ObjectChanged(const e3_NODE* node) { Note(changed, &PLACE::isChanged, node); }

void e3_PARTLIST::Clear()
{
    for (PLACE& place : places) // nodes may end before the list is made anew
        if (e3_NODE* const node = std::exchange(place.node, nullptr))
            node->partPlace = -1;
    isStale = true;
    isCurrent = false;
    scene.boundsValid = false;
}

// --- Before a frame

void e3_PARTLIST::Update()
try {
    if (isCurrent || isInUse)
        return;
    const USE use(*this); // objects that are asked for their box may call back
    isCurrent = true;
    if (isStale)
        Restart();
    e3_NODE* added = nullptr;
    for (e3_NODE* last = scene.lastChild; last && last->partPlace < 0; last = last->previous)
        added = last;
    for (; added; added = added->next)
        Append(added);

    for (const int i : std::exchange(changed, {})) {
        places[i].isChanged = false;
        if (!places[i].node)
            continue;
        TreeLevel level;
        level.Enter(places[i].node, ParentMatrix(places[i]), true);
        SetObject(i, level);
    }
    std::vector<int> tops = std::exchange(moved, {});
    std::sort(tops.begin(), tops.end(), std::greater<>());
    int done = Count();
    for (const int top : tops) {
        places[top].isMoved = false;
        if (top >= done || !places[top].node)
            continue; // it lies below another one that has moved
        done = places[top].first;
        SetPlaces(done, top);
    }
} catch (...) {
    Clear(); // half of it has found no memory
    throw;
}

void e3_PARTLIST::Restart()
{
    Clear();
    isStale = hasWholes = false;
    isCurrent = true;
    gaps = 0;
    reach = 0;
    places.clear();
    places.reserve(scene.nodeList->count);
    for (std::vector<float>& values : boxes)
        values.clear();
    for (std::vector<int>* list : {&apart, &moved, &changed})
        list->clear();
}

void e3_PARTLIST::Append(e3_NODE* branch)
{
    const int start = Count();
    std::vector<int> starts;
    WalkTree(
        branch,
        [&](e3_NODE* node) {
            starts.push_back(Count());
            return !IsWhole(node);
        },
        [&](e3_NODE* node) {
            const int i = Count();
            PLACE& place = places.emplace_back();
            place.node = node;
            place.first = starts.back();
            starts.pop_back();
            node->partPlace = i;
            hasWholes |= IsWhole(node);
            for (int child = i - 1; child >= place.first; child = places[child].first - 1)
                places[child].parent = i;
        });
    for (size_t axis = 0; axis < boxes.size(); ++axis)
        boxes[axis].resize(places.size(), axis < 3 ? BOX3D().min.x : BOX3D().max.x);
    margins.resize(places.size());
    kinds.resize(places.size());
    SetPlaces(start, Count() - 1);
}

// Parents stand behind their children.
void e3_PARTLIST::SetPlaces(int begin, int top)
{
    for (int i = top; i >= begin; --i) {
        PLACE& place = places[i];
        if (!place.node)
            continue;
        TreeLevel level;
        level.Enter(place.node, ParentMatrix(place), true);
        place.isPlaced = level.children;
        place.children = level.children ? *level.children : MATRIX3D();
        place.isCounted = !(place.node->flags & e3_FLAG_NOTINBOUNDS) &&
                          (place.parent < 0 || places[place.parent].isCounted);
        SetObject(i, level);
    }
}

void e3_PARTLIST::SetObject(int i, const TreeLevel& level)
{
    PLACE& place = places[i];
    const e3_NODE& node = *place.node;
    place.object.reset();
    if (level.object != level.children)
        place.object = std::make_unique<MATRIX3D>(*level.object);
    if (MustBeAsked(&node) && !std::exchange(place.isApart, true))
        apart.push_back(i);
    const Meanwhile noteless(asked, &node);
    kinds[i] = 0;
    if (place.isCounted && (IsWhole(&node) || IsIn(&node, e3_TYPE_RENDERABLE)))
        kinds[i] = e3_FILTER_RENDERABLES;
    else if (place.isCounted && IsIn(&node, e3_TYPE_BONE))
        kinds[i] = e3_FILTER_BONES;
    margins[i] = level.object ? GetMargin(*level.object) : 1;
    SetBox(i, GetBox(place, level.object));
}

// Of the object in the world; of a whole, with all below it that counts in the scene's bounds.
BOX3D e3_PARTLIST::GetBox(const PLACE& place, const MATRIX3D* matrix) const
{
    BOX3D own, box;
    e3_NODE* const node = place.node; // who is asked may take it away
    if (IsWhole(node)) {
        node->GetBoundingBox(&own, ParentMatrix(place), nullptr,
                             e3_FILTER_RENDERABLES | e3_FILTER_BONES | e3_FILTER_HIDDEN);
        return own;
    }
    if (IsIn(node, e3_TYPE_MODIFIER) && !(node->flags & e3_FLAG_HIDDEN)) {
        // Its box may change when the mesh is made, which the frame must know before.
        const e3_PTR<e3_MESH> made(node->object->EvaluateMesh(e3_CLONE_SELF, nullptr));
    }
    if (node->object && !IsIn(node, e3_TYPE_SPRITE) &&
        node->object->GetBoundingBox(&own, nullptr, nullptr))
        AddBox(box, own, matrix);
    return box;
}

void e3_PARTLIST::SetBox(int i, const BOX3D& box)
{
    for (int axis = 0; axis < 3; ++axis) {
        boxes[axis][i] = box.min[axis];
        boxes[3 + axis][i] = box.max[axis];
        if (!box.IsEmpty())
            reach = std::max({reach, std::fabs(box.min[axis]), std::fabs(box.max[axis])});
    }
}

BOX3D e3_PARTLIST::GetBounds(uint32_t filter)
{
    Update();
    std::vector<uint8_t> counted = kinds;
    for (int i = 0; !(filter & e3_FILTER_HIDDEN) && i < Count(); ++i)
        if (places[i].node && places[i].node->flags & e3_FLAG_HIDDEN)
            counted[i] = 0;
    BOX3D bounds;
    for (int axis = 0; axis < 3; ++axis) {
        const float *const low = boxes[axis].data(), *const high = boxes[3 + axis].data();
        float min = bounds.min[axis], max = bounds.max[axis];
        for (int i = 0; i < Count(); ++i) {
            const bool counts = counted[i] & filter;
            min = std::min(min, counts ? low[i] : min);
            max = std::max(max, counts ? high[i] : max);
        }
        bounds.min[axis] = min;
        bounds.max[axis] = max;
    }
    return bounds;
}

std::vector<e3_NODE*> e3_PARTLIST::GetLightsAndSprites()
{
    Update();
    std::vector<e3_NODE*> found;
    const auto take = [&](e3_NODE* node) {
        if (IsIn(node, e3_TYPE_LIGHT) || IsIn(node, e3_TYPE_SPRITE))
            found.push_back(node);
        return true;
    };
    for (const int i : apart) {
        e3_NODE* const node = places[i].node;
        if (node && IsWhole(node))
            WalkTree(node, take);
        else if (node)
            take(node);
    }
    std::sort(found.begin(), found.end(),
              [](const e3_NODE* a, const e3_NODE* b) { return a->listNumber < b->listNumber; });
    return found;
}

// --- The frame

// The places that the frame asks itself, in their order.
std::vector<int> e3_PARTLIST::GetVisits() const
{
    std::vector<int> visits = apart;
    const auto add = [&](const e3_NODE* node) {
        if (node && node->partPlace >= 0)
            visits.push_back(node->partPlace);
    };
    for (const e3_NODE* node : e3Each<e3_NODE>(scene.selection))
        add(node);
    add(scene.clipPlaneNode); // these two aren't cut
    add(scene.dropShadow ? scene.dropShadow->node : nullptr);
    std::sort(visits.begin(), visits.end());
    visits.erase(std::unique(visits.begin(), visits.end()), visits.end());
    return visits;
}

e3_PARTLIST::DISTANCES e3_PARTLIST::Measure(const std::vector<PLANE3D>& planes, int start,
                                            int size) const
{
    constexpr float FAR = 1e38f;
    DISTANCES out;
    std::fill_n(out.nearest, size, FAR);
    std::fill_n(out.farthest, size, FAR);
    for (const PLANE3D& plane : planes) {
        const float* low[3];
        const float* high[3];
        for (int axis = 0; axis < 3; ++axis) {
            const bool isRising = plane.abc[axis] > 0;
            low[axis] = &boxes[isRising ? axis : 3 + axis][start];
            high[axis] = &boxes[isRising ? 3 + axis : axis][start];
        }
        const auto [a, b, c] = plane.abc;
        for (int i = 0; i < size; ++i) {
            out.nearest[i] =
                std::min(out.nearest[i], low[0][i] * a + low[1][i] * b + low[2][i] * c + plane.d);
            out.farthest[i] = std::min(out.farthest[i],
                                       high[0][i] * a + high[1][i] * b + high[2][i] * c + plane.d);
        }
    }
    return out;
}

// Boxes that clearly lie inside all planes or outside of one need no closer look.
std::vector<e3_PARTLIST::SEEN> e3_PARTLIST::FindSeen(const CAMERATRANSFORM& lens) const
{
    constexpr float ROUNDING = 1e-5f; // more than floats lose on the way to the camera
    const float doubt =
        ROUNDING * (reach + float(lens.worldToCamera.PointTransform(POINT3D()).Length()));
    const std::vector<PLANE3D> view = ToWorld(lens, {{{0, 0, 1}, -lens.nearClip},
                                                     {{0, 0, -1}, lens.farClip},
                                                     lens.sidePlanes[0],
                                                     lens.sidePlanes[1],
                                                     lens.sidePlanes[2],
                                                     lens.sidePlanes[3]});
    std::vector<PLANE3D> cut;
    if (scene.clipPlaneNode)
        cut = ToWorld(lens, {lens.userPlane});
    std::vector<SEEN> seen;
    const std::vector<int> visits = GetVisits();
    auto visit = visits.begin();
    for (int start = 0; start < Count(); start += DISTANCES::COUNT) {
        const int size = std::min(DISTANCES::COUNT, Count() - start);
        const DISTANCES toView = Measure(view, start, size), toCut = Measure(cut, start, size);
        for (int i = 0; i < size; ++i) {
            const bool isVisited = visit != visits.end() && *visit == start + i;
            visit += isVisited;
            if (isVisited || std::min(toView.farthest[i], toCut.farthest[i]) >= -doubt)
                seen.push_back({start + i, !isVisited && std::min(toView.nearest[i],
                                                                  toCut.nearest[i]) > doubt});
        }
    }
    return seen;
}

E3RESULT e3_PARTLIST::Draw(e3_VIEWPORT* viewport, e3_CONTEXT* context)
{
    constexpr size_t AHEAD = 8;
    const std::vector<SEEN> seen = FindSeen(*viewport->lens);
    E3RESULT result = 1;
    for (size_t i = 0; i < seen.size() && result >= 0; ++i) {
        if (i + AHEAD < seen.size())
            e3Prefetch(places[seen[i + AHEAD].place].node, sizeof(e3_NODE));
        const PLACE& place = places[seen[i].place];
        if (place.node)
            result = DrawPlace(place, seen[i].isInside, viewport, context);
    }
    return result;
}

E3RESULT e3_PARTLIST::DrawPlace(const PLACE& place, bool isInside, e3_VIEWPORT* viewport,
                                e3_CONTEXT* context)
{
    e3_NODE* const node = place.node;
    if (IsWhole(node))
        return node->Draw(viewport, ParentMatrix(place), context);
    if (!isInside || node->flags & e3_FLAG_SELECTED) {
        TreeLevel level;
        level.Enter(node, ParentMatrix(place), true);
        return node->DrawObject(viewport, level, context);
    }
    if (!(node->flags & e3_FLAG_HIDDEN))
        scene.renderQueue.push_back(
            {node->object, node, place.object ? place.object.get() : &place.children, 0});
    return 1;
}

// --- Picks

// The parts that the ray may meet, parents first.
std::vector<int> e3_PARTLIST::FindNear(const e3_HITTEST& pick) const
{
    constexpr float ROUNDING = 1e-5f, FAR = 1e38f;
    const POINT3D origin(pick.ray.origin), direction(pick.ray.direction);
    const float inverse[] = {1 / direction.x, 1 / direction.y, 1 / direction.z};
    const float rounding = ROUNDING * (reach + origin.Length());
    const float tolerance = pick.flags & e3_HIT_TOLERANCE ? pick.tolerance : 0;
    const e3_PICKCONE cone(pick);
    const auto start = float(cone.RadiusAt(0)), growth = float(cone.RadiusAt(1)) - start;
    std::vector<int> found = apart;
    for (int i = 0; i < Count(); ++i) {
        float distance = 0; // at least that of the farthest corner
        for (int axis = 0; axis < 3; ++axis)
            distance += std::max(origin[axis] - boxes[axis][i], boxes[3 + axis][i] - origin[axis]);
        const float margin = rounding + std::max(tolerance * margins[i], start + growth * distance);
        float begin = -FAR, end = FAR; // of the line's part in the box
        for (int axis = 0; axis < 3; ++axis) {
            const float a = (boxes[axis][i] - margin - origin[axis]) * inverse[axis];
            const float b = (boxes[3 + axis][i] + margin - origin[axis]) * inverse[axis];
            begin = std::max(begin, std::min(a, b));
            end = std::min(end, std::max(a, b));
        }
        if (begin <= end && !places[i].isApart)
            found.push_back(i);
    }
    std::sort(found.begin(), found.end(), [this](int a, int b) {
        return places[a].first != places[b].first ? places[a].first < places[b].first : a > b;
    });
    return found;
}

void e3_PARTLIST::HitTest(e3_HITTEST* pick)
{
    if (pick->flags & e3_HIT_LABELONLY)
        return;
    Update();
    const USE use(*this);
    const e3_NODE* const camera = pick->viewport ? pick->viewport->cameraNode.get() : nullptr;
    const int skipped = camera ? Find(camera) : -1; // with all below it
    for (const int i : FindNear(*pick)) {
        const PLACE& place = places[i];
        if (!place.node || (i <= skipped && i >= places[skipped].first))
            continue;
        if (IsWhole(place.node))
            place.node->HitTest(pick, ParentMatrix(place));
        else
            place.node->HitObject(pick, place.object ? place.object.get() : place.Children());
    }
}
