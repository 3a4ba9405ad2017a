// Reads the pixels of a picture as bytes, whatever its format. Conversions of whole rows and
// lookups of single texels share this one table of formats.
#pragma once

#include "common/Saturate.h"
#include "Images/E3GCPicture.h"

struct e3_PIXEL {
    uint8_t blue = 0, green = 0, red = 0, alpha = 0;
};

// Calls use(pixel), where pixel(x) reads one pixel of the row. So the choice of the format stands
// outside the loop over a row.
template<class Use> void e3ReadPixels(const TPicture& picture, const unsigned char* row, Use use)
{
    const auto* const words = reinterpret_cast<const uint16_t*>(row);
    const auto* const floats = reinterpret_cast<const float*>(row);
    const auto* const palette = reinterpret_cast<const e3_PIXEL*>(picture.palette);

    // A palette can be shorter than the format allows; what lies behind it is black.
    const auto entry = [palette, count = picture.colorCount](int index) {
        return index < count ? palette[index] : e3_PIXEL{};
    };
    // Palettes of 4 and 8 bits have no alpha. A grey one stands for a mask, so blue takes its
    // place.
    const auto maskEntry = [entry](int index) {
        e3_PIXEL pixel = entry(index);
        pixel.alpha = pixel.blue;
        return pixel;
    };
    const auto highByte = [words](int index) { return static_cast<uint8_t>(words[index] >> 8); };

    switch (picture.header->bits) {
    case 1:
        return use([=](int x) { return entry(row[x / 8] >> (7 - x % 8) & 1); });
    case 4:
        return use([=](int x) { return maskEntry(row[x / 2] >> (x % 2 ? 0 : 4) & 15); });
    case 8:
        return use([=](int x) { return maskEntry(row[x]); });
    case 15:
    case 16:
        return use([=](int x) {
            const uint16_t word = words[x];
            return e3_PIXEL{static_cast<uint8_t>(word << 3),
                            static_cast<uint8_t>((word & 0x3E0) >> 2),
                            static_cast<uint8_t>(word >> 7 & 0xF8), 255};
        });
    case 24:
        return use([=](int x) {
            return e3_PIXEL{row[3 * x], row[3 * x + 1], row[3 * x + 2], 255};
        });
    case 32:
        return use([=](int x) { return reinterpret_cast<const e3_PIXEL*>(row)[x]; });
    case 48:
        return use([=](int x) {
            return e3_PIXEL{highByte(3 * x), highByte(3 * x + 1), highByte(3 * x + 2), 255};
        });
    case 64:
        return use([=](int x) {
            return e3_PIXEL{highByte(4 * x), highByte(4 * x + 1), highByte(4 * x + 2),
                            highByte(4 * x + 3)};
        });
    case 128: {
        const float low = picture.rangeMin;
        const float range = picture.rangeMax > low ? picture.rangeMax - low : 1;
        const auto byte = [=](int index) {
            return Saturate<uint8_t>((floats[index] - low) / range * 255);
        };
        return use([=](int x) {
            return e3_PIXEL{byte(4 * x), byte(4 * x + 1), byte(4 * x + 2), byte(4 * x + 3)};
        });
    }
    default:
        return use([](int) { return e3_PIXEL{}; });
    }
}
