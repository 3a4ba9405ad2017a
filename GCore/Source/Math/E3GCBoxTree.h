// Boxes in a tree, to find the few that matter to a ray or a point among very many: triangles for
// picking and snapping. It keeps numbers of items, not the items, and is made anew when they
// change.
#pragma once

#include "Math/E3GCBox.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <limits>
#include <vector>

class BOXTREE
{
public:
    static constexpr double OUT = std::numeric_limits<double>::infinity();

    // bounds(item) answers the box of an item. Items that follow each other mostly lie side by
    // side: up to grain of them share a box, unless it is larger than their own together.
    template<class Bounds> BOXTREE(uint32_t count, Bounds bounds, uint32_t grain)
    {
        if (!count)
            return;
        std::vector<BOX3D> boxes;
        std::vector<RUN> found;
        boxes.reserve(count);
        found.reserve(count);
        for (uint32_t item = 0; item < count; ++item) {
            const BOX3D box = bounds(item);
            if (item && item - found.back().first < grain) {
                const BOX3D both = Join(boxes.back(), box);
                if (Size(both) <= Size(boxes.back()) + Size(box)) {
                    boxes.back() = both;
                    found.back().end = item + 1;
                    continue;
                }
            }
            boxes.push_back(box);
            found.push_back({item, item + 1});
        }

        const auto runCount = static_cast<uint32_t>(boxes.size());
        runsInLeaf = static_cast<uint32_t>(uint64_t(grain) * grain * runCount / count);
        const std::vector<uint64_t> keys = SortAlongCurve(boxes);
        runs.reserve(runCount);
        for (const uint64_t key : keys)
            runs.push_back(found[static_cast<uint32_t>(key)]);
        nodes.reserve(runCount);
        Build(boxes, keys, 0, runCount);
        nodes.push_back({{}, runCount, 0});
        nodes.shrink_to_fit();
    }

    // What BOX3D::Add does, without its branches: those would be guessed wrong half of the time.
    static BOX3D Join(const BOX3D& a, const BOX3D& b)
    {
        return {
            {std::min(a.min.x, b.min.x), std::min(a.min.y, b.min.y), std::min(a.min.z, b.min.z)},
            {std::max(a.max.x, b.max.x), std::max(a.max.y, b.max.y), std::max(a.max.z, b.max.z)}};
    }

    // reach(box) answers how far away a box is, by any measure, or OUT. visit(item) gets the items
    // of all boxes that aren't out, the nearer ones first; it may change what reach answers from
    // then on.
    template<class Reach, class Visit> void Search(const Reach& reach, const Visit& visit) const
    {
        if (!runs.empty() && reach(nodes[0].box) != OUT)
            Search(reach, visit, 0);
    }

private:
    struct RUN {
        uint32_t first, end; // items
    };

    // The first half follows its node; next is what comes after both. Leaves have no halves.
    struct NODE {
        BOX3D box;
        uint32_t first; // of runs
        uint32_t next;
    };

    static float Size(const BOX3D& box)
    {
        const POINT3D size = box.max - box.min;
        return size.x + size.y + size.z;
    }

    static POINT3D Middle(const BOX3D& box) { return box.min * 0.5f + box.max * 0.5f; }

    // 0 to 1 as ten bits with two zeros between them. Not a number counts as 0.
    static uint32_t Spread(float part)
    {
        uint32_t bits = part > 0 ? static_cast<uint32_t>(std::min(part * 1024, 1023.0f)) : 0;
        bits = (bits | bits << 16) & 0x030000FF;
        bits = (bits | bits << 8) & 0x0300F00F;
        bits = (bits | bits << 4) & 0x030C30C3;
        return (bits | bits << 2) & 0x09249249;
    }

    // The places of the boxes along a curve that fills the space, in the high half; their numbers
    // in the low half. Boxes at one place keep their order.
    static std::vector<uint64_t> SortAlongCurve(const std::vector<BOX3D>& boxes)
    {
        BOX3D middles;
        for (const BOX3D& box : boxes)
            middles.Add(Middle(box));
        const POINT3D size = middles.max - middles.min;
        std::vector<uint64_t> keys, sorted(boxes.size());
        keys.reserve(boxes.size());
        for (const BOX3D& box : boxes) {
            const POINT3D at = Middle(box) - middles.min;
            const uint64_t place =
                Spread(at.x / size.x) | Spread(at.y / size.y) << 1 | Spread(at.z / size.z) << 2;
            keys.push_back(place << 32 | keys.size());
        }
        for (int shift = 32; shift < 62; shift += 10) { // ten bits at a time
            uint32_t starts[1025] = {};
            for (const uint64_t key : keys)
                ++starts[(key >> shift & 1023) + 1];
            for (int i = 1; i < 1024; ++i)
                starts[i] += starts[i - 1];
            for (const uint64_t key : keys)
                sorted[starts[key >> shift & 1023]++] = key;
            keys.swap(sorted);
        }
        return keys;
    }

    // Halves a stretch of the curve where the highest bit of the place changes. So it is at most as
    // deep as a place has bits, and then as the number of equal ones.
    BOX3D Build(const std::vector<BOX3D>& boxes, const std::vector<uint64_t>& keys, uint32_t first,
                uint32_t end)
    {
        const size_t node = nodes.size();
        nodes.push_back({{}, first, 0});
        BOX3D box;
        if (end - first <= std::max(runsInLeaf, 1u)) {
            for (uint32_t i = first; i < end; ++i)
                box = Join(box, boxes[static_cast<uint32_t>(keys[i])]);
        } else {
            uint32_t middle = first + (end - first) / 2;
            const uint32_t low = keys[first] >> 32, high = keys[end - 1] >> 32;
            if (low != high) {
                const uint64_t half = high & -std::bit_floor(low ^ high);
                middle = static_cast<uint32_t>(
                    std::lower_bound(&keys[first], &keys[end - 1], half << 32) - keys.data());
            }
            box = Build(boxes, keys, first, middle);
            box = Join(box, Build(boxes, keys, middle, end));
        }
        nodes[node].box = box;
        nodes[node].next = static_cast<uint32_t>(nodes.size());
        return box;
    }

    template<class Reach, class Visit>
    void Search(const Reach& reach, const Visit& visit, uint32_t node) const
    {
        uint32_t near = node + 1, far = nodes[near].next;
        if (nodes[node].next == near) {
            for (uint32_t run = nodes[node].first; run < nodes[near].first; ++run)
                for (uint32_t item = runs[run].first; item < runs[run].end; ++item)
                    visit(item);
            return;
        }
        double toNear = reach(nodes[near].box), toFar = reach(nodes[far].box);
        if (toFar < toNear) {
            std::swap(near, far);
            std::swap(toNear, toFar);
        }
        if (toNear != OUT)
            Search(reach, visit, near);
        if (toFar != OUT && reach(nodes[far].box) != OUT)
            Search(reach, visit, far);
    }

    uint32_t runsInLeaf = 1;
    std::vector<NODE> nodes;
    std::vector<RUN> runs;
};
