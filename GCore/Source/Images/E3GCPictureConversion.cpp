// Pictures in other pixel formats: grey, true colour, with alpha, floats, single channels.
#include "Foundation/E3GCMemory.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPixelReader.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{

uint8_t Gray(const e3_PIXEL& pixel)
{
    return static_cast<uint8_t>((114 * pixel.blue + 587 * pixel.green + 299 * pixel.red) / 1000);
}

template<class Row> void ForEachRow(const TPicture& picture, Row row)
{
    constexpr int PIXELSATONCE = 1 << 16;
    e3Parallel(picture.height, PIXELSATONCE / std::max(picture.width, 1),
               [&](uint32_t begin, uint32_t end) {
                   for (uint32_t y = begin; y < end; ++y)
                       row(static_cast<int>(y));
               });
}

// Both have the same size.
void ConvertRows(TPicture& source, TPicture& target)
{
    ForEachRow(source,
               [&](int y) { source.ConvertScanLine(y, target.header->bits, target.GetLine(y)); });
}

// The channel's own byte, whatever the colours' range is.
uint8_t Alpha(const TPicture& picture, const unsigned char* row, int x)
{
    switch (picture.header->bits) {
    case 32:
        return row[4 * x + 3];
    case 64:
        return row[8 * x + 7];
    case 128:
        return Saturate<uint8_t>(reinterpret_cast<const float*>(row)[4 * x + 3] * 255);
    default:
        return 255;
    }
}

} // namespace

int TPicture::ConvertScanLine(int y, int bits, void* destination)
{
    if (!destination)
        return ScanBytes(width, bits);
    const unsigned char* const row = GetScanLine(y);
    auto* const out = static_cast<unsigned char*>(destination);
    if (bits == header->bits && (bits == 24 || bits == 32)) {
        memcpy(out, row, stride);
        return width;
    }
    if (bits == 8 && header->bits == 128) { // the one conversion that leaves the float range aside
        const auto* color = reinterpret_cast<const float*>(row);
        for (int x = 0; x < width; ++x, color += 4)
            out[x] =
                Saturate<uint8_t>((114 * color[0] + 587 * color[1] + 299 * color[2]) * 255 / 1000);
        return width;
    }
    e3ReadPixels(*this, row, [&](auto pixel) {
        switch (bits) {
        case 8:
            for (int x = 0; x < width; ++x)
                out[x] = Gray(pixel(x));
            break;
        case 24:
            for (int x = 0; x < width; ++x) {
                const e3_PIXEL color = pixel(x);
                out[3 * x] = color.blue;
                out[3 * x + 1] = color.green;
                out[3 * x + 2] = color.red;
            }
            break;
        case 32:
            for (int x = 0; x < width; ++x)
                reinterpret_cast<e3_PIXEL*>(out)[x] = pixel(x);
            break;
        }
    });
    return width;
}

// --- Whole pictures

TPicture* TPicture::Convert(int bits)
{
    switch (bits) {
    case 8:
        return GetGray();
    case 24:
        return GetTrueColor();
    case 32:
        return GetRGBA();
    case 128:
        return GetRGBA_F();
    default:
        return nullptr;
    }
}

TPicture* TPicture::NewCopy(int bits) const
{
    if (!header)
        return nullptr;
    e3_PTR<TPicture> copy(new TPicture);
    return copy->Create(bits, width, height) ? copy.release() : nullptr;
}

void* TPicture::GenTrueColor()
{
    const e3_PTR<TPicture> copy(GetTrueColor());
    if (!copy)
        return nullptr;
    copy->header = nullptr;
    return std::exchange(copy->handle, nullptr);
}

TPicture* TPicture::GetTrueColor()
{
    TPicture* const copy = NewCopy(24);
    if (copy)
        ConvertRows(*this, *copy);
    return copy;
}

TPicture* TPicture::GetRGBA()
{
    TPicture* const copy = NewCopy(32);
    if (copy)
        ConvertRows(*this, *copy);
    return copy;
}

TPicture* TPicture::GetGray()
{
    TPicture* const copy = NewCopy(8);
    if (copy) {
        copy->CreateGrayScalePalette();
        ConvertRows(*this, *copy);
    }
    return copy;
}

TPicture* TPicture::GetRGBA_F()
{
    TPicture* const copy = NewCopy(128);
    if (!copy)
        return nullptr;
    const int bits = header->bits;
    ForEachRow(*this, [&](int y) {
        const unsigned char* const row = GetScanLine(y);
        auto* const out = reinterpret_cast<float*>(copy->GetLine(y));
        if (bits == 128) {
            memcpy(out, row, stride);
        } else if (bits == 48 || bits == 64) {
            const auto* words = reinterpret_cast<const uint16_t*>(row);
            const int channels = bits / 16;
            for (int x = 0; x < width; ++x)
                for (int channel = 0; channel < 4; ++channel)
                    out[4 * x + channel] = channel < channels ? *words++ / 255.f / 255.f : 1;
        } else {
            e3ReadPixels(*this, row, [&](auto pixel) {
                for (int x = 0; x < width; ++x) {
                    const e3_PIXEL color = pixel(x);
                    float* const at = out + 4 * x;
                    at[0] = color.blue / 255.f;
                    at[1] = color.green / 255.f;
                    at[2] = color.red / 255.f;
                    at[3] = bits == 32 ? color.alpha / 255.f : 1;
                }
            });
        }
    });
    return copy;
}

TPicture* TPicture::CheckCache(bool keep)
{
    if (converted) {
        if (!keep)
            converted->AddRef();
        return converted;
    }
    const bool withAlpha =
        header && (header->bits == 64 || header->bits == 128) && flags & e3_PICTURE_USEALPHA;
    TPicture* const copy = Convert(withAlpha ? 32 : 24);
    if (keep)
        converted = copy;
    return copy;
}

// --- Channels

TPicture* TPicture::CopyChannels(int channels) { return new TPicture(this, channels); }

TPicture::TPicture(TPicture* source, int channels) : TPicture()
{
    if (!TPicture::CreateFromHandle(source->GenTrueColor()))
        return;
    constexpr int COLORS = e3_CHANNEL_RED | e3_CHANNEL_GREEN | e3_CHANNEL_BLUE;
    const bool weighted = channels & e3_CHANNEL_ALPHA;
    if (!weighted && channels == COLORS)
        return;
    const bool onlyAlpha = weighted && !(channels & COLORS);
    ForEachRow(*this, [&](int y) {
        const unsigned char* const from = source->GetScanLine(y);
        unsigned char* at = GetLine(y);
        for (int x = 0; x < width; ++x) {
            const int alpha = weighted ? Alpha(*source, from, x) : 255;
            for (const int channel : {e3_CHANNEL_BLUE, e3_CHANNEL_GREEN, e3_CHANNEL_RED}) {
                const int value = onlyAlpha ? 255 : channels & channel ? *at : 0;
                *at++ = static_cast<unsigned char>(value * alpha / 255);
            }
        }
    });
}

bool TPicture::IsAlphaChannelValid()
{
    const uint32_t tested = flags & e3_PICTURE_ALPHATESTED;
    if (tested || !header)
        return tested == e3_PICTURE_ALPHAVALID;
    const auto keep = [this](e3_PICTUREFLAG answer) {
        flags = (flags & ~e3_PICTURE_ALPHATESTED) | answer;
        return answer == e3_PICTURE_ALPHAVALID;
    };
    if (header->bits == 128) {
        for (int y = 0; y < height; ++y) {
            const auto* const row = reinterpret_cast<const float*>(GetLine(y));
            for (int x = 0; x < width; ++x)
                if (row[4 * x + 3] > 0)
                    return keep(e3_PICTURE_ALPHAVALID);
        }
        return keep(e3_PICTURE_ALPHAEMPTY);
    }
    if (header->bits != 32 && header->bits != 64)
        return false;
    constexpr int MOSTNOISE = 10; // so little alpha means that the channel holds nothing
    int least = 255, most = 0;
    for (int y = 0; y < height && (least == 255 || most <= MOSTNOISE); ++y) {
        e3ReadPixels(*this, GetLine(y), [&](auto pixel) {
            for (int x = 0; x < width; ++x) {
                const int alpha = pixel(x).alpha;
                least = std::min(least, alpha);
                most = std::max(most, alpha);
            }
        });
    }
    return keep(least == 255       ? e3_PICTURE_ALPHAFULL
                : most > MOSTNOISE ? e3_PICTURE_ALPHAVALID
                                   : e3_PICTURE_ALPHAEMPTY);
}

// --- Colours

bool TPicture::CreateGrayScalePalette()
{
    if (!palette || (colorCount != 2 && colorCount != 16 && colorCount != 256))
        return false;
    const int step = colorCount == 2 ? 255 : 256 / colorCount;
    for (int i = 0; i < colorCount; ++i) {
        const auto level = static_cast<uint8_t>(i * step);
        reinterpret_cast<e3_PIXEL*>(palette)[i] = {level, level, level, 0};
    }
    SetSourceFile(nullptr);
    return true;
}

bool TPicture::IsGrayScale()
{
    if (!palette || (colorCount != 2 && colorCount != 16 && colorCount != 256))
        return false;
    const auto* const entries = reinterpret_cast<const e3_PIXEL*>(palette);
    const auto isGray = [](const e3_PIXEL& entry) {
        return entry.blue == entry.green && entry.green == entry.red;
    };
    if (!std::all_of(entries, entries + colorCount, isGray))
        return false;
    if (colorCount == 16) // any rising ramp will do
        return std::adjacent_find(entries, entries + colorCount,
                                  [](const e3_PIXEL& a, const e3_PIXEL& b) {
                                      return a.red >= b.red;
                                  }) == entries + colorCount;
    for (int i = 0; i < colorCount; ++i) {
        const int level = colorCount == 256 ? i : entries[0].red ? 255 * (1 - i) : 255 * i;
        if (entries[i].red != level || entries[i].alpha)
            return false;
    }
    return true;
}

bool TPicture::Clear(uint32_t color)
{
    if (!header || !width || !height || (header->bits != 24 && header->bits != 32))
        return false;
    const unsigned char pixel[] = {static_cast<uint8_t>(color >> 16),
                                   static_cast<uint8_t>(color >> 8), static_cast<uint8_t>(color),
                                   static_cast<uint8_t>(color >> 24)};
    const int size = header->bits / 8;
    unsigned char* const top = GetLine(0);
    for (int x = 0; x < width; ++x)
        memcpy(top + x * size, pixel, size);
    for (int y = 1; y < height; ++y)
        memcpy(GetLine(y), top, stride);
    flags &= ~e3_PICTURE_ALPHATESTED;
    SetSourceFile(nullptr);
    return true;
}
