#include "Tile.h"

#include <algorithm>
#include <cmath>
#include <emmintrin.h>
#include <utility>

namespace
{

// A bit for each number below 0.
int Signs(INT4 numbers) { return _mm_movemask_ps(reinterpret_cast<__m128>(numbers)); }

constexpr int ALLSAMPLES = 15;

// What slopes of 16 bits make of each sample's place in its pixel.
INT4 AtSamples(int dx, int dy)
{
    constexpr INT4 PLACES = SAMPLEX | SAMPLEY << 16;
    return reinterpret_cast<INT4>(_mm_madd_epi16(reinterpret_cast<__m128i>(PLACES),
                                                 _mm_set1_epi32(dy << 16 | (dx & 0xFFFF))));
}

// The middle of each set of samples, in pixels, and their part of the pixel. The middle lies within
// whatever covers them.
constexpr auto MIDDLES = [] {
    struct {
        float x[ALLSAMPLES + 1] = {}, y[ALLSAMPLES + 1] = {}, part[ALLSAMPLES + 1] = {};
    } middles;
    for (int set = 1; set <= ALLSAMPLES; ++set) {
        int x = 0, y = 0, count = 0;
        for (int i = 0; i < SAMPLECOUNT; ++i)
            if (set >> i & 1) {
                x += SAMPLEX[i];
                y += SAMPLEY[i];
                ++count;
            }
        middles.x[set] = float(x) / float(256 * count);
        middles.y[set] = float(y) / float(256 * count);
        middles.part[set] = float(count) / SAMPLECOUNT;
    }
    return middles;
}();

} // namespace

// --- The colour of a triangle

void SHADER::Use(int number)
{
    if (number == used)
        return;
    used = number;
    const RASTER::JOB& job = raster.jobs[uint32_t(number) >> RASTER::SHAPEBITS];
    const RASTER::SHAPE& shape = job.shapes[number & ((1 << RASTER::SHAPEBITS) - 1)];
    const VERTEX* corners[3];
    for (int i = 0; i < 3; ++i)
        corners[i] = &raster.At(job, shape.corners[i]);
    const auto [a, b, c] = corners;
    const bool isBack = shape.surface & RASTER::BACK;
    surface = &raster.surfaces[shape.surface & ~RASTER::BACK];

    x0 = float(a->x) / 256;
    y0 = float(a->y) / 256;
    const float x1 = float(b->x - a->x) / 256, y1 = float(b->y - a->y) / 256;
    const float x2 = float(c->x - a->x) / 256, y2 = float(c->y - a->y) / 256;
    const float one = 1 / (x1 * y2 - x2 * y1);
    const auto spread = [&](FLOAT4 first, FLOAT4 second, FLOAT4 third, FLOAT4& from, FLOAT4& right,
                            FLOAT4& down) {
        second -= first;
        third -= first;
        from = first;
        right = (second * y2 - third * y1) * one;
        down = (third * x1 - second * x2) * one;
    };
    const auto color = [isBack](const VERTEX* corner) {
        FLOAT4 parts = Unpacked(isBack ? corner->back : corner->front);
        parts[3] = 1;
        return parts * corner->scale;
    };
    spread(color(a), color(b), color(c), base, toRight, toDown);
    isMapped = surface->colorMap.texture || surface->opacityMap.texture ||
               surface->glowMap.texture || surface->pattern;
    if (!isMapped)
        return;
    FLOAT4 places[3];
    for (int i = 0; i < 3; ++i)
        places[i] = PlacesOf(*corners[i]);
    spread(places[0] * a->scale, places[1] * b->scale, places[2] * c->scale, textureBase,
           textureToRight, textureToDown);
    const FLOAT4 p = places[1] - places[0], q = places[2] - places[0];
    const float scale = std::fabs(one) * a->scale * b->scale * c->scale;
    colorDensity = std::fabs(p[0] * q[1] - q[0] * p[1]) * scale;
    opacityDensity = std::fabs(p[2] * q[3] - q[2] * p[3]) * scale;
}

FLOAT4 SHADER::PlacesOf(const VERTEX& corner) const
{
    const auto& m = (surface->colorMap.texture ? surface->colorMap : surface->glowMap).matrix;
    const auto& n = surface->opacityMap.matrix;
    return FLOAT4{m[0][0], m[0][1], n[0][0], n[0][1]} * corner.u +
           FLOAT4{m[1][0], m[1][1], n[1][0], n[1][1]} * corner.v +
           FLOAT4{m[2][0], m[2][1], n[2][0], n[2][1]};
}

FLOAT4 SHADER::At(float x, float y) const
{
    x -= x0;
    y -= y0;
    FLOAT4 color = base + toRight * x + toDown * y;
    const float distance = 1 / color[3];
    color *= distance;
    color[3] = 255 * surface->opacity;
    if (!isMapped)
        return color;
    const FLOAT4 at = (textureBase + textureToRight * x + textureToDown * y) * distance;
    const float cubed = distance * distance * distance;
    if (surface->colorMap.texture)
        color *= surface->colorMap.At(at[0], at[1], colorDensity * cubed);
    if (const TEXTUREMAP& map = surface->glowMap; map.texture) {
        const POINT3D& glow = surface->material.emissive;
        color += map.At(at[0], at[1], colorDensity * cubed) * FLOAT4{glow.x, glow.y, glow.z} * 255;
        color = _mm_min_ps(color, _mm_set1_ps(255));
    }
    if (const TEXTUREMAP& map = surface->opacityMap; map.texture) {
        const FLOAT4 part = map.At(at[2], at[3], opacityDensity * cubed);
        color[3] *= map.texture->HasAlpha() ? part[3] : (part[0] + part[1] + part[2]) / 3;
    }
    if (surface->pattern && !(surface->pattern >> (int(std::floor(at[0])) & 31) & 1))
        color[3] = 0;
    return color;
}

// --- The tile

TILE::TILE(const RASTER& raster, RASTER::SAMPLES& samples, int number)
    : raster(raster), s(samples), number(number), left(number % raster.columns * SIZE),
      top(number / raster.columns * SIZE), width(std::min(SIZE, raster.view.width - left)),
      height(std::min(SIZE, raster.view.height - top)), shader(raster)
{
}

template<class Visit> void TILE::ForShapes(LAYER layer, Visit visit)
{
    const size_t place = size_t(layer) * raster.columns * raster.rows + number;
    for (uint32_t i = 0; i < raster.jobCount; ++i) {
        const RASTER::JOB& job = raster.jobs[i];
        for (uint32_t k = job.starts[place]; k < job.starts[place + 1]; ++k)
            visit(job, job.shapes[job.list[k]], int(i << RASTER::SHAPEBITS | job.list[k]));
    }
}

bool TILE::Has(LAYER layer) const
{
    const size_t place = size_t(layer) * raster.columns * raster.rows + number;
    return std::any_of(raster.jobs.begin(), raster.jobs.begin() + raster.jobCount,
                       [&](const auto& job) { return job.starts[place] < job.starts[place + 1]; });
}

// Calls pixel(at, inside, depth) for the pixels that the triangle touches: inside is below 0 for
// samples outside it. A solid triangle skips the blocks that are nearer already.
template<bool ISSOLID, class Pixel>
void TILE::Cover(const RASTER::JOB& job, const RASTER::SHAPE& shape, Pixel pixel)
{
    constexpr int BLOCK = RASTER::SAMPLES::BLOCK;
    if (ISSOLID && shape.nearest >= farthest)
        return;
    const VERTEX* corners[4];
    for (int i = 0; i < 4; ++i)
        corners[i] = &raster.At(job, shape.corners[i % 3]);
    const auto [a, b, c, again] = corners;
    const auto [minX, maxX] = std::minmax({a->x, b->x, c->x});
    const auto [minY, maxY] = std::minmax({a->y, b->y, c->y});
    const auto first = [](int low, int edge) {
        return std::max(((low + 255 - LASTSAMPLE) >> 8) - edge, 0);
    };
    const int firstX = first(minX, left), firstY = first(minY, top);
    const int lastX = std::min(((maxX - FIRSTSAMPLE) >> 8) - left, width - 1);
    const int lastY = std::min(((maxY - FIRSTSAMPLE) >> 8) - top, height - 1);

    const float x1 = float(b->x - a->x) / 256, y1 = float(b->y - a->y) / 256;
    const float x2 = float(c->x - a->x) / 256, y2 = float(c->y - a->y) / 256;
    const float one = 1 / (x1 * y2 - x2 * y1), d1 = b->depth - a->depth, d2 = c->depth - a->depth;
    const float depthRight = (d1 * y2 - d2 * y1) * one, depthDown = (d2 * x1 - d1 * x2) * one;
    const float depth = a->depth + (float(left) - float(a->x) / 256) * depthRight +
                        (float(top) - float(a->y) / 256) * depthDown;
    const FLOAT4 sampleDepths = __builtin_convertvector(SAMPLEX, FLOAT4) * (depthRight / 256) +
                                __builtin_convertvector(SAMPLEY, FLOAT4) * (depthDown / 256);

    // Most triangles of large models touch few pixels: there 32 bits hold an edge function, and 16
    // its slopes.
    constexpr int SMALL = 4 * 256;
    if (maxX - minX < SMALL && maxY - minY < SMALL) {
        INT4 row[3], toRight[3], toDown[3];
        for (int i = 0; i < 3; ++i) {
            const VERTEX &from = *corners[i], &to = *corners[i + 1];
            const int dx = from.y - to.y, dy = to.x - from.x;
            const bool isClosed = dx > 0 || (dx == 0 && dy > 0);
            row[i] = AtSamples(dx, dy) + (((left + firstX) * 256 - from.x) * dx +
                                          ((top + firstY) * 256 - from.y) * dy - !isClosed);
            toRight[i] = INT4{} + 256 * dx;
            toDown[i] = INT4{} + 256 * dy;
        }
        for (int y = firstY; y <= lastY; ++y) {
            INT4 at[3] = {row[0], row[1], row[2]};
            for (int x = firstX; x <= lastX; ++x) {
                const INT4 inside = at[0] | at[1] | at[2];
                if (Signs(inside) != ALLSAMPLES)
                    pixel(y * SIZE + x, inside,
                          sampleDepths + (depth + depthDown * float(y)) + depthRight * float(x));
                for (int i = 0; i < 3; ++i)
                    at[i] += toRight[i];
            }
            for (int i = 0; i < 3; ++i)
                row[i] += toDown[i];
        }
        return;
    }

    // An edge function is 0 or more at samples inside. It needs 64 bits at the tile's corner; from
    // there on, in units of 1/256, 32 are enough.
    INT4 edges[3];
    int right[3], down[3], highest[3], lowest[3];
    for (int i = 0; i < 3; ++i) {
        const VERTEX &from = *corners[i], &to = *corners[i + 1];
        const int dx = from.y - to.y, dy = to.x - from.x;
        // A sample on a shared edge belongs to one of the triangles.
        const bool isClosed = dx > 0 || (dx == 0 && dy > 0);
        int64_t values[SAMPLECOUNT];
        for (int k = 0; k < SAMPLECOUNT; ++k)
            values[k] = (int64_t(left * 256 + SAMPLEX[k] - from.x) * dx +
                         int64_t(top * 256 + SAMPLEY[k] - from.y) * dy - !isClosed) >>
                        8;
        const auto [low, high] = std::minmax({values[0], values[1], values[2], values[3]});
        if (high + int64_t(std::max(dx, 0) + std::max(dy, 0)) * (SIZE - 1) < 0)
            return;
        const bool isInside = low + int64_t(std::min(dx, 0) + std::min(dy, 0)) * (SIZE - 1) >= 0;
        right[i] = isInside ? 0 : dx;
        down[i] = isInside ? 0 : dy;
        lowest[i] = isInside ? 0 : int(low);
        highest[i] = isInside ? 0 : int(high);
        for (int k = 0; k < SAMPLECOUNT; ++k)
            edges[i][k] = isInside ? 0 : int(values[k]);
    }

    for (int blockY = firstY & -BLOCK; blockY <= lastY; blockY += BLOCK)
        for (int blockX = firstX & -BLOCK; blockX <= lastX; blockX += BLOCK) {
            bool isOutside = false, isWhole = true;
            for (int i = 0; i < 3; ++i) {
                const int at = right[i] * blockX + down[i] * blockY;
                isOutside |=
                    highest[i] + at + (std::max(right[i], 0) + std::max(down[i], 0)) * (BLOCK - 1) <
                    0;
                isWhole &=
                    lowest[i] + at + (std::min(right[i], 0) + std::min(down[i], 0)) * (BLOCK - 1) >=
                    0;
            }
            if (isOutside)
                continue;
            float& farthestHere =
                s.farthest[blockY / BLOCK * RASTER::SAMPLES::BLOCKS + blockX / BLOCK];
            if (ISSOLID) {
                const float nearest =
                    depth + depthRight * float(blockX) + depthDown * float(blockY) +
                    (std::min(depthRight, 0.f) + std::min(depthDown, 0.f)) * BLOCK;
                if (std::max(nearest, shape.nearest) >= farthestHere)
                    continue;
            }
            const int endX = std::min(blockX + BLOCK - 1, lastX),
                      endY = std::min(blockY + BLOCK - 1, lastY);
            for (int y = std::max(blockY, firstY); y <= endY; ++y) {
                int x = std::max(blockX, firstX);
                const FLOAT4 rowDepth = sampleDepths + (depth + depthDown * float(y));
                if (isWhole) {
                    for (; x <= endX; ++x)
                        pixel(y * SIZE + x, INT4{}, rowDepth + depthRight * float(x));
                    continue;
                }
                INT4 row[3];
                for (int i = 0; i < 3; ++i)
                    row[i] = edges[i] + (right[i] * x + down[i] * y);
                for (; x <= endX; ++x) {
                    const INT4 inside = row[0] | row[1] | row[2];
                    if (Signs(inside) != ALLSAMPLES)
                        pixel(y * SIZE + x, inside, rowDepth + depthRight * float(x));
                    for (int i = 0; i < 3; ++i)
                        row[i] += right[i];
                }
            }
            if (ISSOLID && isWhole) {
                farthestHere = GetFarthest(blockX, blockY);
                ++nearerBlocks;
            }
        }
    if (nearerBlocks > RASTER::SAMPLES::BLOCKS * RASTER::SAMPLES::BLOCKS / 2) {
        nearerBlocks = 0;
        const int rows = (height + BLOCK - 1) / BLOCK;
        farthest = *std::max_element(s.farthest, s.farthest + rows * RASTER::SAMPLES::BLOCKS);
    }
}

float TILE::GetFarthest(int x, int y) const
{
    constexpr int BLOCK = RASTER::SAMPLES::BLOCK;
    const int endX = std::min(x + BLOCK, width), endY = std::min(y + BLOCK, height);
    FLOAT4 depth = s.depth[y * SIZE + x];
    for (; y < endY; ++y)
        for (int at = y * SIZE + x; at < y * SIZE + endX; ++at)
            depth = _mm_max_ps(depth, s.depth[at]);
    return std::max({depth[0], depth[1], depth[2], depth[3]});
}

// How much deeper than the face a line may lie that is drawn on it: as much as the face itself
// changes within the line's reach, but no deeper than the face goes.
float TILE::GetSlack(int of)
{
    constexpr float REACH = 1.5f, ROUNDING = 1 / 65536.f;
    if (of == slackOf)
        return slack;
    slackOf = of;
    const RASTER::JOB& job = raster.jobs[uint32_t(of) >> RASTER::SHAPEBITS];
    const RASTER::SHAPE& shape = job.shapes[of & ((1 << RASTER::SHAPEBITS) - 1)];
    if (raster.surfaces[shape.surface & ~RASTER::BACK].isLine)
        return slack = 0;
    const VERTEX* corners[3];
    for (int i = 0; i < 3; ++i)
        corners[i] = &raster.At(job, shape.corners[i]);
    const auto [a, b, c] = corners;
    const float x1 = float(b->x - a->x) / 256, y1 = float(b->y - a->y) / 256;
    const float x2 = float(c->x - a->x) / 256, y2 = float(c->y - a->y) / 256;
    const float one = 1 / (x1 * y2 - x2 * y1), d1 = b->depth - a->depth, d2 = c->depth - a->depth;
    const float slope = std::fabs((d1 * y2 - d2 * y1) * one) + std::fabs((d2 * x1 - d1 * x2) * one);
    const auto [nearest, deepest] = std::minmax({a->depth, b->depth, c->depth});
    return slack = std::min(slope * REACH, deepest - nearest) + std::fabs(deepest) * ROUNDING;
}

// The depth at which something on the surface still wins, for each sample.
FLOAT4 TILE::Nearness(int at)
{
    FLOAT4 depth = s.depth[at];
    for (int i = 0; i < SAMPLECOUNT; ++i)
        if (const int of = s.shown[at][i]; of != NOTHING)
            depth[i] += GetSlack(of);
    return depth;
}

FLOAT4 TILE::Background(int x, int y) const
{
    const RASTER::VIEW& view = raster.view;
    if (view.hasAlpha)
        return FLOAT4{};
    if (!view.picture)
        return Unpacked(view.background | 0xFF000000);
    const float density = 1 / (float(view.width) * float(view.height));
    FLOAT4 color =
        view.picture->At((float(x) + 0.5f) / float(view.width),
                         1 - (float(y) + 0.5f) / float(view.height), density, true, true);
    color[3] = 255;
    return color;
}

// Colours each triangle once in every pixel, in the middle of its samples there.
template<class Take> void TILE::Resolve(Take take)
{
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const int at = y * SIZE + x;
            const INT4& shown = s.shown[at];
            for (int left = ALLSAMPLES; left;) {
                const int of = shown[__builtin_ctz(left)];
                const int same = Signs(shown == of);
                left &= ~same;
                const int px = this->left + x, py = top + y;
                if (of == NOTHING) {
                    take(at, same, Background(px, py));
                    continue;
                }
                shader.Use(of);
                FLOAT4 color = shader.At(float(px) + MIDDLES.x[same], float(py) + MIDDLES.y[same]);
                color[3] = 255;
                take(at, same, color);
            }
        }
}

// Goes roughly from near to far, so that most of what can't be seen through others is left out.
void TILE::CollectVeils()
{
    constexpr float INVISIBLE = 1 / 512.f;
    std::vector<std::pair<float, int>> shapes; // by their distance
    ForShapes(LAYER_BLENDED, [&](const RASTER::JOB& job, const RASTER::SHAPE& shape, int number) {
        float distance = 0;
        for (const uint32_t corner : shape.corners)
            distance += raster.At(job, corner).depth;
        shapes.emplace_back(distance, number);
    });
    std::ranges::sort(shapes, {}, &std::pair<float, int>::first);

    s.veilList.clear();
    std::fill(std::begin(s.veils), std::end(s.veils), RASTER::VEILS());
    for (const auto& [distance, number] : shapes) {
        const RASTER::JOB& job = raster.jobs[uint32_t(number) >> RASTER::SHAPEBITS];
        shader.Use(number);
        const SURFACE& surface = *shader.surface;
        const auto& shape = job.shapes[number & ((1 << RASTER::SHAPEBITS) - 1)];
        Cover<false>(job, shape, [&, number = number](int at, INT4 inside, FLOAT4 depth) {
            const int set =
                Signs((inside >= 0) & (depth <= (surface.isLine ? Nearness(at) : s.depth[at])));
            const float middle = (depth[0] + depth[1] + depth[2] + depth[3]) / SAMPLECOUNT;
            RASTER::VEILS& veils = s.veils[at];
            if (!set || (veils.through < INVISIBLE && middle > veils.deepest))
                return;
            const FLOAT4 color = shader.At(float(left + at % SIZE) + MIDDLES.x[set],
                                           float(top + at / SIZE) + MIDDLES.y[set]);
            if (color[3] <= 0)
                return;
            if (set == ALLSAMPLES) {
                veils.through *= 1 - color[3] * (1 / 255.f);
                veils.deepest = std::max(veils.deepest, middle);
            }
            const int next = std::exchange(veils.latest, int(s.veilList.size()));
            s.veilList.push_back({Packed(color), middle, number, next, uint32_t(set)});
        });
    }
}

// Surfaces may cross, so each pixel has its own order. At one depth the later one lies in front.
void TILE::Blend()
{
    constexpr float SAMEDEPTH = 1 / 65536.f; // the part of a depth by which rounding may change it
    const auto isBehind = [](const RASTER::VEIL& a, const RASTER::VEIL& b) {
        const float further = a.depth - b.depth, same = SAMEDEPTH * std::fabs(a.depth);
        return further > same || (further >= -same && a.number < b.number);
    };
    Resolve([&](int at, int set, FLOAT4 color) {
        for (; set; set &= set - 1)
            s.color[at][__builtin_ctz(set)] = color;
    });
    CollectVeils();
    std::vector<RASTER::VEIL> sorted; // from far to near
    for (int at = 0; at < SIZE * height; ++at) {
        sorted.clear();
        for (int i = s.veils[at].latest; i != NOTHING; i = s.veilList[i].next) {
            const RASTER::VEIL veil = s.veilList[i];
            size_t place = sorted.size();
            sorted.emplace_back();
            for (; place && isBehind(veil, sorted[place - 1]); --place)
                sorted[place] = sorted[place - 1];
            sorted[place] = veil;
        }
        for (const RASTER::VEIL& veil : sorted) {
            FLOAT4 color = Unpacked(veil.color);
            const float part = color[3] * (1 / 255.f);
            color[3] = 255;
            for (int set = int(veil.samples); set; set &= set - 1) {
                FLOAT4& under = s.color[at][__builtin_ctz(set)];
                under += (color - under) * part;
            }
        }
    }
}

void TILE::PaintModel(uint32_t* model)
{
    // What shines through is weighed by its opacity, so edges have no fringe.
    const auto put = [&](int at, FLOAT4 color) {
        if (color[3] <= 0) {
            color = Unpacked(raster.view.background);
        } else if (color[3] < 254.5f) {
            const float alpha = color[3];
            color *= 255 / alpha;
            color[3] = alpha;
        }
        At(model, at) = Packed(__builtin_shuffle(color, INT4{2, 1, 0, 3}));
    };
    if (!raster.view.picture && !Has(LAYER_SOLID) && !Has(LAYER_LINES) && !Has(LAYER_BLENDED)) {
        put(0, Background(left, top));
        for (int y = 0; y < height; ++y)
            std::fill_n(&At(model, y * SIZE), width, At(model, 0));
        return;
    }

    constexpr float FAR = 3e38f;
    std::fill(std::begin(s.depth), std::end(s.depth), FLOAT4{FAR, FAR, FAR, FAR});
    std::fill(std::begin(s.shown), std::end(s.shown), INT4{NOTHING, NOTHING, NOTHING, NOTHING});
    std::fill(std::begin(s.farthest), std::end(s.farthest), FAR);
    farthest = FAR;

    const auto show = [&](int at, INT4 hit, FLOAT4 depth, int number) {
        s.depth[at] = hit ? depth : s.depth[at];
        s.shown[at] = hit ? INT4{} + number : s.shown[at];
    };
    ForShapes(LAYER_SOLID, [&](const RASTER::JOB& job, const RASTER::SHAPE& shape, int number) {
        Cover<true>(job, shape, [&](int at, INT4 inside, FLOAT4 depth) {
            show(at, (inside >= 0) & (depth < s.depth[at]), depth, number);
        });
    });
    ForShapes(LAYER_LINES, [&](const RASTER::JOB& job, const RASTER::SHAPE& shape, int number) {
        Cover<false>(job, shape, [&](int at, INT4 inside, FLOAT4 depth) {
            const INT4 hit = (inside >= 0) & (depth < Nearness(at));
            show(at, hit, depth < s.depth[at] ? depth : s.depth[at], number);
        });
    });

    if (Has(LAYER_BLENDED)) {
        Blend();
        for (int y = 0; y < height; ++y)
            for (int at = y * SIZE; at < y * SIZE + width; ++at) {
                const FLOAT4* const color = s.color[at];
                put(at, (color[0] + color[1] + color[2] + color[3]) * (1.f / SAMPLECOUNT));
            }
        return;
    }
    FLOAT4 sum = {};
    int missing = ALLSAMPLES;
    Resolve([&](int at, int set, FLOAT4 color) {
        sum += color * MIDDLES.part[set];
        missing &= ~set;
        if (missing)
            return;
        put(at, sum);
        sum = FLOAT4{};
        missing = ALLSAMPLES;
    });
}

// Each sample of a covered pixel collects the colours of the overlays, and in the last place the
// part of the model that still shines through.
void TILE::PaintOverlays(const uint32_t* model, uint32_t* frame)
{
    for (int y = 0; y < height; ++y) {
        const size_t row = size_t(top + y) * raster.view.width + left;
        std::copy_n(model + row, width, frame + row);
    }
    bool hasOverlays = false;
    ForShapes(LAYER_OVERLAYS, [&](const RASTER::JOB& job, const RASTER::SHAPE& shape, int number) {
        if (!std::exchange(hasOverlays, true))
            std::fill(std::begin(s.isCovered), std::end(s.isCovered), false);
        shader.Use(number);
        Cover<false>(job, shape, [&](int at, INT4 inside, FLOAT4) {
            if (!std::exchange(s.isCovered[at], true))
                std::fill(std::begin(s.color[at]), std::end(s.color[at]), FLOAT4{0, 0, 0, 1});
            int set = Signs(inside >= 0);
            FLOAT4 color = shader.At(float(left + at % SIZE) + MIDDLES.x[set],
                                     float(top + at / SIZE) + MIDDLES.y[set]);
            const float part = color[3] * (1 / 255.f);
            color[3] = 0;
            for (; set; set &= set - 1) {
                FLOAT4& own = s.color[at][__builtin_ctz(set)];
                own += (color - own) * part;
            }
        });
    });
    if (!hasOverlays)
        return;
    for (int y = 0; y < height; ++y)
        for (int at = y * SIZE; at < y * SIZE + width; ++at) {
            if (!s.isCovered[at])
                continue;
            const FLOAT4* const own = s.color[at];
            FLOAT4 color = (own[0] + own[1] + own[2] + own[3]) * (1.f / SAMPLECOUNT);
            const FLOAT4 under = Unpacked(At(frame, at));
            const float through = color[3] * under[3] * (1 / 255.f), all = 1 - color[3] + through;
            if (all <= 0)
                continue;
            color = (__builtin_shuffle(color, INT4{2, 1, 0, 3}) + under * through) / all;
            color[3] = all * 255;
            At(frame, at) = Packed(color);
        }
}
