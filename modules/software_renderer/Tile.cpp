#include "Tile.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{

// The middle of each set of samples, in pixels. It lies within whatever covers them.
const auto MIDDLES = [] {
    struct {
        float x[ALLSAMPLES + 1] = {}, y[ALLSAMPLES + 1] = {};
    } middles;
    for (int set = 1; set <= ALLSAMPLES; ++set) {
        float x = 0, y = 0, count = 0;
        for (int i = 0; i < SAMPLECOUNT; ++i)
            if (set >> i & 1) {
                x += SAMPLEX[i];
                y += SAMPLEY[i];
                ++count;
            }
        middles.x[set] = x / (256 * count);
        middles.y[set] = y / (256 * count);
    }
    return middles;
}();

// Calls visit(sample) for each of a set.
template<class Visit> void ForSamples(int set, Visit visit)
{
    for (; set; set &= set - 1)
        visit(__builtin_ctz(set));
}

FLOAT4 Average(const FLOAT4 (&samples)[SAMPLECOUNT])
{
    return (samples[0] + samples[1] + samples[2] + samples[3]) * (1.f / SAMPLECOUNT);
}

FLOAT4 SwapRedAndBlue(FLOAT4 color) { return __builtin_shufflevector(color, color, 2, 1, 0, 3); }

} // namespace

TILE::TILE(const RASTER& raster, RASTER::SAMPLES& samples, int number)
    : raster(raster), s(samples), number(number), area(raster.GetTileArea(number))
{
}

template<class Visit> void TILE::ForPixels(Visit visit) const
{
    for (int y = 0; y <= area.bottom - area.top; ++y)
        for (int x = 0; x <= area.right - area.left; ++x)
            visit(y * TILESIZE + x);
}

bool TILE::Has(LAYER layer) const
{
    const size_t place = raster.GetPlace(layer, number);
    return std::any_of(raster.jobs.begin(), raster.jobs.begin() + raster.jobCount,
                       [&](const auto& job) { return job.starts[place] < job.starts[place + 1]; });
}

template<class Visit> void TILE::ForFacets(LAYER layer, Visit visit) const
{
    const size_t place = raster.GetPlace(layer, number);
    for (uint32_t i = 0; i < raster.jobCount; ++i) {
        const RASTER::JOB& job = raster.jobs[i];
        for (uint32_t k = job.starts[place]; k < job.starts[place + 1]; ++k)
            visit(raster.GetFacet(job, job.list[k]), int(i << RASTER::SHAPEBITS | job.list[k]));
    }
}

// --- What each sample shows

void TILE::Show(int pixel, INT4 samples, FLOAT4 depth, int facet)
{
    s.depth[pixel] = samples ? depth : s.depth[pixel];
    s.shown[pixel] = samples ? INT4{} + facet : s.shown[pixel];
}

void TILE::ShowFaces()
{
    ForFacets(LAYER_SOLID, [&](const FACET& facet, int number) {
        Cover(facet, area, &s.horizon, [&](int pixel, INT4 inside, FLOAT4 depth) {
            Show(pixel, (inside >= 0) & (depth < s.depth[pixel]), depth, number);
        });
    });
}

// Lines win against the faces on which they lie. What those hide is skipped by blocks here, too.
void TILE::ShowLines()
{
    if (!Has(LAYER_LINES))
        return;
    s.horizon.Clear(0, 0); // nothing is seen
    ForPixels([&](int pixel) {
        const FLOAT4 depth = s.lineDepth[pixel] = GetLineDepth(pixel);
        s.horizon.Deepen(pixel % TILESIZE, pixel / TILESIZE,
                         std::max({depth[0], depth[1], depth[2], depth[3]}));
    });
    ForFacets(LAYER_LINES, [&](const FACET& facet, int number) {
        Cover(facet, area, &s.horizon, [&](int pixel, INT4 inside, FLOAT4 depth) {
            const INT4 isSeen = (inside >= 0) & (depth < s.lineDepth[pixel]);
            depth = depth < s.depth[pixel] ? depth : s.depth[pixel];
            Show(pixel, isSeen, depth, number);
            s.lineDepth[pixel] = isSeen ? depth : s.lineDepth[pixel];
        });
    });
}

// The depth up to which a line is seen.
FLOAT4 TILE::GetLineDepth(int pixel)
{
    FLOAT4 depth = s.depth[pixel];
    for (int i = 0; i < SAMPLECOUNT; ++i)
        if (const int facet = s.shown[pixel][i]; facet != NOTHING)
            depth[i] += GetSlack(facet);
    return depth;
}

// How much deeper than the face a line may lie that is drawn on it: as much as the face itself
// changes within the line's reach, but no deeper than the face goes.
float TILE::GetSlack(int of)
{
    constexpr float REACH = 1.5f, ROUNDING = 1 / 65536.f;
    if (std::exchange(slackOf, of) == of)
        return slack;
    const FACET facet = raster.GetFacet(of);
    if (facet.surface.isLine)
        return slack = 0;
    const SLOPES slopes(facet);
    const float a = facet.a.depth, b = facet.b.depth, c = facet.c.depth;
    const float slope =
        std::fabs(slopes.Right(b - a, c - a)) + std::fabs(slopes.Down(b - a, c - a));
    const float deepest = std::max({a, b, c});
    return slack = std::min(slope * REACH, deepest - facet.nearest) + std::fabs(deepest) * ROUNDING;
}

// --- Colours

// A facet has one colour in a pixel: that in the middle of the samples where it is seen.
FLOAT4 TILE::GetColor(const SHADER& shader, int pixel, int set) const
{
    return shader.At(float(area.left + pixel % TILESIZE) + MIDDLES.x[set],
                     float(area.top + pixel / TILESIZE) + MIDDLES.y[set]);
}

FLOAT4 TILE::GetBackground(int pixel) const
{
    const RASTER::VIEW& view = raster.view;
    if (view.hasAlpha)
        return FLOAT4{};
    if (!view.picture)
        return Unpacked(view.background | 0xFF000000);
    const float x = float(area.left + pixel % TILESIZE) + 0.5f;
    const float y = float(area.top + pixel / TILESIZE) + 0.5f;
    const float width = float(view.width), height = float(view.height);
    FLOAT4 color = view.picture->At(x / width, 1 - y / height, 1 / (width * height), true, true);
    color[3] = 255;
    return color;
}

// Calls take(set, colour) for all that a pixel shows, each with its samples.
template<class Take> void TILE::ForColors(int pixel, Take take)
{
    const INT4 shown = s.shown[pixel];
    for (int left = ALLSAMPLES; left;) {
        const int facet = shown[__builtin_ctz(left)];
        const int set = Signs(shown == facet);
        left &= ~set;
        if (facet == NOTHING) {
            take(set, GetBackground(pixel));
            continue;
        }
        if (std::exchange(shaderOf, facet) != facet)
            shader.emplace(raster.GetFacet(facet));
        FLOAT4 color = GetColor(*shader, pixel, set);
        color[3] = 255;
        take(set, color);
    }
}

// Where the background shines through, the colour has its share only. It becomes whole again, or
// edges would have a dark fringe.
void TILE::Put(uint32_t& pixel, FLOAT4 color) const
{
    if (const float alpha = color[3]; alpha <= 0) {
        color = Unpacked(raster.view.background);
    } else if (alpha < 254.5f) {
        color *= 255 / alpha;
        color[3] = alpha;
    }
    pixel = Packed(SwapRedAndBlue(color));
}

void TILE::PaintModel(uint32_t* model)
{
    if (!raster.view.picture && !Has(LAYER_SOLID) && !Has(LAYER_LINES) && !Has(LAYER_BLENDED)) {
        uint32_t color;
        Put(color, GetBackground(0));
        for (int y = area.top; y <= area.bottom; ++y)
            std::fill_n(&model[size_t(y) * raster.view.width + area.left],
                        area.right - area.left + 1, color);
        return;
    }

    constexpr float FAR = 3e38f;
    std::fill(std::begin(s.depth), std::end(s.depth), FLOAT4{FAR, FAR, FAR, FAR});
    std::fill(std::begin(s.shown), std::end(s.shown), INT4{NOTHING, NOTHING, NOTHING, NOTHING});
    s.horizon.Clear(area.right - area.left + 1, area.bottom - area.top + 1);
    ShowFaces();
    ShowLines();
    if (Has(LAYER_BLENDED)) {
        Blend();
        ForPixels([&](int pixel) { Put(At(model, pixel), Average(s.color[pixel])); });
        return;
    }
    ForPixels([&](int pixel) {
        FLOAT4 sum = {};
        ForColors(pixel, [&](int set, FLOAT4 color) {
            sum += color * (float(__builtin_popcount(set)) / SAMPLECOUNT);
        });
        Put(At(model, pixel), sum);
    });
}

// --- What is translucent

// Goes roughly from near to far, so that most of what can't be seen through others is left out.
void TILE::CollectVeils()
{
    constexpr float INVISIBLE = 1 / 512.f;
    std::vector<std::pair<float, int>> facets; // by their distance
    ForFacets(LAYER_BLENDED, [&](const FACET& facet, int number) {
        facets.emplace_back(facet.a.depth + facet.b.depth + facet.c.depth, number);
    });
    std::ranges::sort(facets, {}, &std::pair<float, int>::first);

    s.veilList.clear();
    std::fill(std::begin(s.veils), std::end(s.veils), RASTER::VEILS());
    for (const auto& [distance, number] : facets) {
        const FACET facet = raster.GetFacet(number);
        const SHADER shader(facet);
        const bool isLine = facet.surface.isLine;
        Cover(facet, area, nullptr, [&, number = number](int pixel, INT4 inside, FLOAT4 depth) {
            const FLOAT4 limit = isLine ? GetLineDepth(pixel) : s.depth[pixel];
            const int set = Signs((inside >= 0) & (depth <= limit));
            const float middle = (depth[0] + depth[1] + depth[2] + depth[3]) / SAMPLECOUNT;
            RASTER::VEILS& veils = s.veils[pixel];
            if (!set || (veils.through < INVISIBLE && middle > veils.deepest))
                return;
            const FLOAT4 color = GetColor(shader, pixel, set);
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
        return further > same || (further >= -same && a.facet < b.facet);
    };
    CollectVeils();
    std::vector<RASTER::VEIL> sorted; // from far to near
    ForPixels([&](int pixel) {
        FLOAT4(&samples)[SAMPLECOUNT] = s.color[pixel];
        ForColors(pixel, [&](int set, FLOAT4 color) {
            ForSamples(set, [&](int sample) { samples[sample] = color; });
        });
        // They come almost sorted, the furthest first.
        sorted.clear();
        for (int i = s.veils[pixel].latest; i != NOTHING; i = s.veilList[i].next) {
            const RASTER::VEIL& veil = s.veilList[i];
            auto place = sorted.end();
            while (place != sorted.begin() && isBehind(veil, place[-1]))
                --place;
            sorted.insert(place, veil);
        }
        for (const RASTER::VEIL& veil : sorted) {
            FLOAT4 color = Unpacked(veil.color);
            const float part = color[3] * (1 / 255.f);
            color[3] = 255;
            ForSamples(int(veil.samples),
                       [&](int sample) { samples[sample] += (color - samples[sample]) * part; });
        }
    });
}

// --- Overlays

// Each sample of a covered pixel collects the colours of the overlays, and in the last place the
// part of the model that still shines through.
void TILE::PaintOverlays(const uint32_t* model, uint32_t* frame)
{
    for (int y = area.top; y <= area.bottom; ++y) {
        const size_t row = size_t(y) * raster.view.width + area.left;
        std::copy_n(model + row, area.right - area.left + 1, frame + row);
    }
    if (!Has(LAYER_OVERLAYS))
        return;
    std::fill(std::begin(s.isCovered), std::end(s.isCovered), false);
    ForFacets(LAYER_OVERLAYS, [&](const FACET& facet, int) {
        const SHADER shader(facet);
        Cover(facet, area, nullptr, [&](int pixel, INT4 inside, FLOAT4) {
            if (!std::exchange(s.isCovered[pixel], true))
                std::fill(std::begin(s.color[pixel]), std::end(s.color[pixel]), FLOAT4{0, 0, 0, 1});
            const int set = Signs(inside >= 0);
            FLOAT4 color = GetColor(shader, pixel, set);
            const float part = color[3] * (1 / 255.f);
            color[3] = 0;
            ForSamples(set, [&](int sample) {
                FLOAT4& own = s.color[pixel][sample];
                own += (color - own) * part;
            });
        });
    });
    ForPixels([&](int pixel) {
        if (!s.isCovered[pixel])
            return;
        FLOAT4 color = Average(s.color[pixel]);
        const FLOAT4 under = Unpacked(At(frame, pixel));
        const float through = color[3] * under[3] * (1 / 255.f), all = 1 - color[3] + through;
        if (all <= 0)
            return;
        color = (SwapRedAndBlue(color) + under * through) / all;
        color[3] = all * 255;
        At(frame, pixel) = Packed(color);
    });
}
