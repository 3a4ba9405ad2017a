// A box blur in two passes, with running sums: its time doesn't depend on the radius.
#include "Foundation/E3GCWorkers.h"
#include "Images/E3GCPicture.h"
#include "View/E3GCShadow.h"

#include <algorithm>
#include <vector>

void fastblur(e3_PICTURE* picture, int radius, uint32_t color)
{
    constexpr int MAXRADIUS = 2048; // the largest for which share is exact
    constexpr uint32_t COLUMNS = 64;
    if (radius < 1 || !picture->header)
        return;
    radius = std::min(radius, MAXRADIUS);
    const int width = picture->width, height = picture->height;
    const uint32_t window = 2 * radius + 1;
    const uint64_t share = (uint64_t(1) << 32) / window + 1; // a multiplication, not a division
    const auto pixels = [&](int y) {
        return reinterpret_cast<uint32_t*>(picture->pixels + size_t(y) * picture->stride);
    };

    std::vector<uint8_t> alpha(size_t(width) * height);
    e3Parallel(height, 32, [&](uint32_t begin, uint32_t end) {
        for (uint32_t y = begin; y < end; ++y) {
            const uint32_t* const row = pixels(y);
            const auto at = [&](int x) { return row[std::clamp(x, 0, width - 1)] >> 24; };
            uint32_t sum = 0;
            for (int x = -radius; x <= radius; ++x)
                sum += at(x);
            for (int x = 0; x < width; ++x) {
                alpha[size_t(y) * width + x] = uint8_t(sum * share >> 32);
                sum += at(x + radius + 1) - at(x - radius);
            }
        }
    });

    // Columns go side by side, so that memory is read in order.
    e3Parallel(width, COLUMNS, [&](uint32_t begin, uint32_t end) {
        const auto row = [&](int y) {
            return &alpha[size_t(std::clamp(y, 0, height - 1)) * width + begin];
        };
        std::vector<uint32_t> sums(end - begin);
        for (int y = -radius; y <= radius; ++y)
            for (size_t x = 0; x < sums.size(); ++x)
                sums[x] += row(y)[x];
        for (int y = 0; y < height; ++y) {
            uint32_t* const out = pixels(y) + begin;
            const uint8_t *const next = row(y + radius + 1), *const old = row(y - radius);
            for (size_t x = 0; x < sums.size(); ++x) {
                out[x] = uint32_t(sums[x] * share >> 32) << 24 | color;
                sums[x] += next[x] - old[x];
            }
        }
    });
}
