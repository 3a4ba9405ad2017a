// The circular edge under the cursor: the rim of a hole, or the end of a cylinder.
#include "Tools/V4CSnapFinders.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace v4csnap
{

namespace
{

// A node that is squeezed makes an ellipse of a circle. What bends by less than a degree is a
// straight edge to everybody.
bool IsCircle(const V4CSnapCirArc& arc, const MATRIX3D& world)
{
    constexpr float LEASTANGLE = 0.0175f;
    const POINT3D center = world.PointTransform(arc.mCenter);
    float least = 1e38f, most = 0, length = 0;
    POINT3D before = world.PointTransform(arc.mPolyline[0]);
    for (const POINT3D& point : arc.mPolyline) {
        const POINT3D place = world.PointTransform(point);
        const float radius = (place - center).Length();
        least = std::min(least, radius);
        most = std::max(most, radius);
        length += (place - std::exchange(before, place)).Length();
    }
    return most - least < 0.01f * most && length >= LEASTANGLE * least;
}

std::vector<int> LongestLoop(MeshAnalyzer& analysis, int from, int to)
{
    analysis.build_edge_loop(from, to);
    const auto longest = std::ranges::max_element(analysis.loops, MeshAnalyzer::LoopLess());
    return longest == analysis.loops.end() ? std::vector<int>() : longest->vertices;
}

} // namespace

std::unique_ptr<V4CSnap> GetCircularEdgeSnap(const Pick& pick, int& edge)
{
    int nearestFirst[] = {1, 2, 3};
    std::ranges::sort(nearestFirst, {}, [&](int one) { return pick.DistanceTo(one); });
    for (const bool isUneven : {false, true})
        for (const int tried : nearestFirst) {
            edge = tried;
            if (!pick.IsNear(edge) || ((pick.onlyClear || isUneven) && !pick.IsClear(edge)))
                continue;
            int from, to;
            GetVertices(pick.mesh, pick.triangle, edge, from, to);
            MeshAnalyzer& analysis = pick.observer.GetAnalysis(pick.mesh);
            const auto follow = [&](int a, int b) {
                return isUneven ? analysis.uneven_loop(a, b) : LongestLoop(analysis, a, b);
            };
            std::vector<int> loop = follow(from, to);
            if (loop.empty()) // the last edge of an arc goes on only the other way
                loop = follow(to, from);
            if (loop.empty())
                continue;

            auto arc = std::make_unique<V4CSnapCirArc>();
            arc->mKind = V4CSnapGeometry::kCircularArc;
            for (const int point : loop)
                arc->mPolyline.push_back(GetMeshPoint(pick.mesh, point));
            if (!InterpolateCircularPolyline(*arc, nullptr) || !IsCircle(*arc, pick.world))
                return nullptr;
            const V4CSnapCirArc& found = *arc;
            return std::make_unique<V4CEdgeSnap>(std::move(arc), pick.node, found.mCenter,
                                                 found.mNormal);
        }
    return nullptr;
}

} // namespace v4csnap
