// Which triangle corners meet at each point: what smoothing, edge lists and the search for circles
// start from. A table is quick to make, and large; keep it only while it is needed.
#pragma once

#include "Foundation/E3GCMemory.h"
#include "Foundation/E3GCWorkers.h"

#include <algorithm>
#include <cstdint>
#include <span>

class e3_MESH;

// Lets all cores gather what belongs to the same number, always in rising order of the elements, so
// that sums of floats come out the same for any number of cores. Each core has a range of numbers
// and skips the pieces of the elements that have none of them.
class e3_GATHERING
{
public:
    // One number, below limit, for each element. The array is not copied.
    e3_GATHERING(const uint32_t* numbers, uint32_t count, uint32_t limit);

    // Calls job(element, number) for all elements.
    template<class Job> void Run(Job job) const
    {
        const uint32_t range = std::max(limit / e3WorkerCount() + 1, E3_PIECE);
        e3Parallel(limit, range, [&](uint32_t first, uint32_t last) {
            for (uint32_t piece = 0; piece < bounds.size(); ++piece) {
                if (bounds[piece].highest < first || bounds[piece].lowest >= last)
                    continue;
                const uint32_t begin = piece * E3_PIECE;
                const uint32_t end = count - begin < E3_PIECE ? count : begin + E3_PIECE;
                for (uint32_t element = begin; element < end; ++element)
                    if (numbers[element] - first < last - first)
                        job(element, numbers[element]);
            }
        });
    }

private:
    struct BOUNDS {
        uint32_t lowest, highest;
    };

    const uint32_t* numbers;
    uint32_t count, limit;
    std::vector<BOUNDS> bounds; // of the numbers in each piece
};

// A corner is 3 * triangle + 0, 1 or 2.
class e3_CORNERTABLE
{
public:
    explicit e3_CORNERTABLE(const e3_MESH& mesh); // of its triangles
    e3_CORNERTABLE(e3_LARGEARRAY<uint32_t> cornerPoints, uint32_t pointCount);

    // In rising order.
    std::span<const uint32_t> At(uint32_t point) const
    {
        return {corners.data() + starts[point], corners.data() + starts[point + 1]};
    }

    e3_LARGEARRAY<uint32_t> points; // of each corner

private:
    e3_LARGEARRAY<uint32_t> starts; // of each point's part of corners
    e3_LARGEARRAY<uint32_t> corners;
};
