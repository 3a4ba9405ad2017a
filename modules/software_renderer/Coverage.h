// Finds the pixels of a tile in which a facet covers samples. A pixel has four, so that edges are
// smooth.
#pragma once

#include "Facet.h"
#include "Four.h"

#include <algorithm>
#include <cstdlib>

constexpr int TILESIZE = 64; // pixels along its sides
constexpr int BLOCKSIZE = 8; // large facets cover or skip a tile block by block

// Where a pixel is sampled, in 1/256 pixel from its corner: no two share a row or a column.
constexpr int SAMPLECOUNT = 4;
constexpr INT4 SAMPLEX = {96, 224, 32, 160}, SAMPLEY = {32, 96, 160, 224};
constexpr int FIRSTSAMPLE = 32, LASTSAMPLE = 224; // from the left, and from the top
constexpr int ALLSAMPLES = 15;                    // as a set: a bit for each

// Pixels of a view or a tile, the last ones too.
struct AREA {
    int left, top, right, bottom;

    bool IsEmpty() const { return left > right || top > bottom; }
    AREA Common(const AREA& other) const
    {
        return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
                std::min(bottom, other.bottom)};
    }
};

// The pixels of which a sample may lie in the triangle.
inline AREA GetArea(const VERTEX& a, const VERTEX& b, const VERTEX& c)
{
    const auto [left, right] = std::minmax({a.x, b.x, c.x});
    const auto [top, bottom] = std::minmax({a.y, b.y, c.y});
    const auto first = [](int low) { return (low + 255 - LASTSAMPLE) >> 8; };
    const auto last = [](int high) { return (high - FIRSTSAMPLE) >> 8; };
    return {first(left), first(top), last(right), last(bottom)};
}

// --- Depth

// How deep a facet lies at the places of a tile.
class DEPTHS
{
public:
    DEPTHS(const FACET& facet, int left, int top) : nearest(facet.nearest)
    {
        const VERTEX &a = facet.a, &b = facet.b, &c = facet.c;
        const SLOPES slopes(facet);
        right = slopes.Right(b.depth - a.depth, c.depth - a.depth);
        down = slopes.Down(b.depth - a.depth, c.depth - a.depth);
        corner = a.depth + (float(left) - float(a.x) / 256) * right +
                 (float(top) - float(a.y) / 256) * down;
        samples = __builtin_convertvector(SAMPLEX, FLOAT4) * (right / 256) +
                  __builtin_convertvector(SAMPLEY, FLOAT4) * (down / 256);
        deepest = std::max({a.depth, b.depth, c.depth});
    }

    FLOAT4 At(int x, int y) const // the samples of a pixel
    {
        return samples + (corner + down * float(y)) + right * float(x);
    }

    // The limits in the block that begins there.
    float Nearest(int x, int y) const
    {
        return std::max(nearest, corner + right * float(x) + down * float(y) +
                                     (std::min(right, 0.f) + std::min(down, 0.f)) * BLOCKSIZE);
    }
    float Deepest(int x, int y) const
    {
        return std::min(deepest, corner + right * float(x) + down * float(y) +
                                     (std::max(right, 0.f) + std::max(down, 0.f)) * BLOCKSIZE);
    }

private:
    float corner, right, down; // at the tile's corner, and how it changes from pixel to pixel
    FLOAT4 samples;            // what each has more than its pixel's corner
    float nearest, deepest;    // corners of the facet
};

// The depth behind which nothing of a tile can be seen any more, as far as whole blocks are
// covered. Most of what large models hide is skipped by it.
class HORIZON
{
public:
    void Clear(int width, int height) // of the tile's part in the view
    {
        constexpr float FAR = 3e38f;
        for (int y = 0; y < TILESIZE; y += BLOCKSIZE)
            for (int x = 0; x < TILESIZE; x += BLOCKSIZE)
                Block(x, y) = x < width && y < height ? FAR : -FAR;
        deepest = width > 0 && height > 0 ? FAR : -FAR;
    }

    bool Hides(float nearest) const { return nearest >= deepest; } // wherever it lies
    bool Hides(int x, int y, float nearest) { return nearest >= Block(x, y); }

    // A facet covers the whole block and is nowhere deeper than that.
    void Cover(int x, int y, float depth)
    {
        float& block = Block(x, y);
        if (depth >= block)
            return;
        const bool wasDeepest = block == deepest;
        block = depth;
        if (wasDeepest)
            deepest = *std::ranges::max_element(blocks);
    }

    // Something in that place can be seen up to this depth.
    void Deepen(int x, int y, float depth)
    {
        float& block = Block(x, y);
        block = std::max(block, depth);
        deepest = std::max(deepest, depth);
    }

private:
    static constexpr int COUNT = TILESIZE / BLOCKSIZE;

    float& Block(int x, int y) { return blocks[y / BLOCKSIZE * COUNT + x / BLOCKSIZE]; }

    float blocks[COUNT * COUNT];
    float deepest; // of them
};

// --- Edges

// The side of a facet between two corners. Its function is 0 or more inside, and changes by right
// and down from a place to the next one, 1/256 pixel away.
struct EDGE {
    EDGE(const VERTEX& from, const VERTEX& to)
        : x(from.x), y(from.y), right(from.y - to.y), down(to.x - from.x),
          isOpen(right < 0 || (right == 0 && down <= 0))
    {
    }

    template<class Number> Number At(int atX, int atY) const
    {
        return Number(atX - x) * right + Number(atY - y) * down - isOpen;
    }

    int x, y, right, down;
    bool isOpen; // what lies on it is outside: a place on a shared edge belongs to one facet
};

// The function of an edge at the samples of a pixel, and how it changes from pixel to pixel.
struct STEPS {
    INT4 samples;
    int right, down;
};

// Of an edge so short that its changes have 16 bits, and its function 32.
inline STEPS FollowShort(const EDGE& edge, int x, int y)
{
    // SAMPLEX * right + SAMPLEY * down, by the one multiplication that old processors have for it
    constexpr INT4 PLACES = SAMPLEX | SAMPLEY << 16;
    const __m128i changes = _mm_set1_epi32(edge.down << 16 | (edge.right & 0xFFFF));
    const __m128i samples = _mm_madd_epi16(reinterpret_cast<__m128i>(PLACES), changes);
    return {reinterpret_cast<INT4>(samples) + edge.At<int>(x * 256, y * 256), 256 * edge.right,
            256 * edge.down};
}

// A long edge in a tile. At the tile's corner its function may need 64 bits; from there on, and in
// units of 256, it has 32 wherever the edge passes through the tile.
class LONGEDGE
{
public:
    LONGEDGE(const EDGE& edge, int left, int top) : right(edge.right), down(edge.down)
    {
        int64_t values[SAMPLECOUNT];
        for (int i = 0; i < SAMPLECOUNT; ++i)
            values[i] = edge.At<int64_t>(left * 256 + SAMPLEX[i], top * 256 + SAMPLEY[i]) >> 8;
        const auto [low, high] = std::minmax({values[0], values[1], values[2], values[3]});
        lowest = low;
        highest = high;
        if (IsInside(0, 0, TILESIZE)) // it passes by, so here it says nothing
            right = down = lowest = highest = values[0] = values[1] = values[2] = values[3] = 0;
        samples = INT4{int(values[0]), int(values[1]), int(values[2]), int(values[3])};
    }

    // Whether all samples of the square that begins there lie on that side.
    bool IsInside(int x, int y, int size) const
    {
        return lowest + Change(x, y) +
                   (std::min(right, 0) + std::min(down, 0)) * int64_t(size - 1) >=
               0;
    }
    bool IsOutside(int x, int y, int size) const
    {
        return highest + Change(x, y) +
                   (std::max(right, 0) + std::max(down, 0)) * int64_t(size - 1) <
               0;
    }

    STEPS Follow(int x, int y) const { return {samples + int(Change(x, y)), right, down}; }

private:
    int64_t Change(int x, int y) const { return int64_t(right) * x + int64_t(down) * y; }

    int right, down;
    int64_t lowest, highest; // of the samples
    INT4 samples;            // of the tile's first pixel
};

// Calls pixel(x, y, inside) where a sample lies inside all edges, which begin at the first pixel.
// For the other samples inside is below 0.
template<class Pixel>
[[gnu::always_inline]] inline void Walk(STEPS a, STEPS b, STEPS c, const AREA& area, Pixel pixel)
{
    for (int y = area.top; y <= area.bottom; ++y) {
        INT4 atA = a.samples, atB = b.samples, atC = c.samples;
        for (int x = area.left; x <= area.right; ++x) {
            const INT4 inside = atA | atB | atC;
            if (Signs(inside) != ALLSAMPLES)
                pixel(x, y, inside);
            atA += a.right;
            atB += b.right;
            atC += c.right;
        }
        a.samples += a.down;
        b.samples += b.down;
        c.samples += c.down;
    }
}

// --- Facets

// Calls pixel(number, inside, depth) for the pixels of a tile that the facet touches: of the
// samples, inside is below 0 where they lie outside. The tile's pixels are numbered row by row.
// With a horizon, what lies behind it is left out, and what the facet covers is added to it. Inside
// its callers it would lack registers, and take a tenth longer.
template<class Pixel>
[[gnu::noinline]] void Cover(const FACET& facet, const AREA& tile, HORIZON* horizon, Pixel pixel)
{
    if (horizon && horizon->Hides(facet.nearest))
        return;
    const int left = tile.left, top = tile.top;
    const AREA all = GetArea(facet.a, facet.b, facet.c), shown = all.Common(tile);
    const AREA area = {shown.left - left, shown.top - top, shown.right - left, shown.bottom - top};
    const DEPTHS depths(facet, left, top);
    const auto found = [&](int x, int y, INT4 inside) {
        pixel(y * TILESIZE + x, inside, depths.At(x, y));
    };
    const EDGE edges[] = {{facet.a, facet.b}, {facet.b, facet.c}, {facet.c, facet.a}};
    if (all.right - all.left < BLOCKSIZE && all.bottom - all.top < BLOCKSIZE) {
        Walk(FollowShort(edges[0], shown.left, shown.top),
             FollowShort(edges[1], shown.left, shown.top),
             FollowShort(edges[2], shown.left, shown.top), area, found);
        return;
    }

    const LONGEDGE a(edges[0], left, top), b(edges[1], left, top), c(edges[2], left, top);
    const auto isOutside = [&](int x, int y, int size) {
        return a.IsOutside(x, y, size) || b.IsOutside(x, y, size) || c.IsOutside(x, y, size);
    };
    if (isOutside(0, 0, TILESIZE))
        return;
    for (int y = area.top & -BLOCKSIZE; y <= area.bottom; y += BLOCKSIZE)
        for (int x = area.left & -BLOCKSIZE; x <= area.right; x += BLOCKSIZE) {
            if (isOutside(x, y, BLOCKSIZE) ||
                (horizon && horizon->Hides(x, y, depths.Nearest(x, y))))
                continue;
            const AREA block = area.Common({x, y, x + BLOCKSIZE - 1, y + BLOCKSIZE - 1});
            if (a.IsInside(x, y, BLOCKSIZE) && b.IsInside(x, y, BLOCKSIZE) &&
                c.IsInside(x, y, BLOCKSIZE)) {
                if (horizon)
                    horizon->Cover(x, y, depths.Deepest(x, y));
                for (int row = block.top; row <= block.bottom; ++row)
                    for (int column = block.left; column <= block.right; ++column)
                        found(column, row, INT4{});
            } else {
                Walk(a.Follow(block.left, block.top), b.Follow(block.left, block.top),
                     c.Follow(block.left, block.top), block, found);
            }
        }
}
