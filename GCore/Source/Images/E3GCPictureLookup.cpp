// Texture lookups: the colour, alpha or bump gradient at a texture coordinate. Software renderers
// call these once a sample, so they allocate nothing. Rows count from the bottom.
#include "Images/E3GCPixelReader.h"

#include <cmath>

namespace
{

// Brings a texture coordinate to 0 .. 1; false when it lies off the picture.
bool Wrap(float& coordinate, bool repeat)
{
    // NaN would slip through the comparisons below, and fmod turns infinity into NaN. MapPoint
    // would then cast that to a pixel index.
    if (!std::isfinite(coordinate))
        return false;
    // With repeat, -0.25 becomes 0.75. A tiny negative such as -1e-9 rounds to exactly 1 here,
    // which the fmod below brings back to 0.
    if (coordinate < 0 && repeat)
        coordinate -= std::floor(coordinate);
    if (!repeat && (coordinate < 0 || coordinate >= 1))
        return false;
    coordinate = std::fmod(coordinate, 1.f);
    return true;
}

double Brightness(const POINT3D& color)
{
    return 0.299 * color.x + 0.587 * color.y + 0.114 * color.z;
}

} // namespace

// The centres of the first and the last pixel stand at 0 and 1.
bool TPicture::MapPoint(e3_GETPIXEL& lookup, int& x0, int& y0, int& x1, int& y1)
{
    const bool repeatU = lookup.flags & e3_GETPIXEL_REPEATU;
    const bool repeatV = lookup.flags & e3_GETPIXEL_REPEATV;
    float u = lookup.u, v = lookup.v;
    if (!header || !width || !height || !Wrap(u, repeatU) || !Wrap(v, repeatV))
        return false;
    // With a width of 5, u = 0.6 gives 2.4: the nearest pixel is column 2, while the bilinear case
    // blends columns 2 and 3 with fx = 0.4.
    lookup.fx = u * static_cast<float>(width - 1);
    lookup.fy = v * static_cast<float>(height - 1);
    // Without bilinear filtering x1 and y1 stay unset, and fx and fy keep the whole position
    // instead of the fraction.
    if (!(lookup.flags & e3_GETPIXEL_BILINEAR)) {
        x0 = static_cast<int>(lookup.fx + 0.5);
        y0 = static_cast<int>(lookup.fy + 0.5);
        return true;
    }
    x0 = static_cast<int>(lookup.fx);
    y0 = static_cast<int>(lookup.fy);
    lookup.fx -= static_cast<float>(x0);
    lookup.fy -= static_cast<float>(y0);
    // The second column must stay inside the row. In a picture one pixel wide it is column 0
    // again, with or without repeat.
    x1 = x0 + 1 < width ? x0 + 1 : repeatU ? 0 : width - 1;
    y1 = y0 + 1 < height ? y0 + 1 : repeatV ? 0 : height - 1;
    return true;
}

bool TPicture::GetPixel(e3_GETPIXEL& lookup)
{
    int x0, y0, x1, y1;
    if (!MapPoint(lookup, x0, y0, x1, y1))
        return false;
    if (!(lookup.flags & e3_GETPIXEL_BILINEAR)) {
        _GetPixel(x0, y0, lookup.color, lookup.alpha);
        return true;
    }
    // The shares add up to 1, so brightness is kept. For f = 0.25 and g = 0.5 they are 0.375,
    // 0.375, 0.125 and 0.125.
    const float f = lookup.fx, g = lookup.fy;
    const struct {
        int x, y;
        float share;
    } corners[] = {
        {x0, y0, (1 - f) * (1 - g)}, {x0, y1, (1 - f) * g}, {x1, y0, f * (1 - g)}, {x1, y1, f * g}};
    POINT3D color;
    float alpha = 0;
    for (const auto& corner : corners) {
        POINT3D cornerColor;
        float cornerAlpha = 1;
        _GetPixel(corner.x, corner.y, cornerColor, cornerAlpha);
        color += cornerColor * corner.share;
        alpha += cornerAlpha * corner.share;
    }
    lookup.color = color;
    lookup.alpha = flags & e3_PICTURE_HASALPHA ? alpha : 1;
    return true;
}

bool TPicture::GetBumpPixel(e3_GETPIXEL& lookup)
{
    // Copies carry the shifted coordinates, so the caller's u and v stay as they were. Without
    // repeat, a sample in the last column or row fails, since its neighbour is off: at width 4, u
    // = 0.8 moves to 1.05.
    e3_GETPIXEL right = lookup, above = lookup;
    right.u += 1 / static_cast<float>(width);
    above.v += 1 / static_cast<float>(height);
    if (!GetPixel(lookup) || !GetPixel(right) || !GetPixel(above))
        return false;
    // Taken before color.x and color.y are overwritten, because Brightness reads both.
    const double here = Brightness(lookup.color);
    lookup.color.x = static_cast<float>(Brightness(right.color) - here);
    lookup.color.y = static_cast<float>(Brightness(above.color) - here);
    // False also means a flat spot, where both differences are 0.
    return lookup.color.x != 0 || lookup.color.y != 0;
}

// --- Single pixels

void TPicture::_GetPixel(int x, int y, POINT3D& color, float& alpha)
{
    // Widened before multiplying, so that the offset of a late row in a big picture does not
    // overflow an int.
    const unsigned char* const row = pixels + ptrdiff_t(stride) * y;
    alpha = 1;
    switch (header->bits) {
    case 48:
    case 64: {
        const int channels = header->bits / 16;
        const auto* const at = reinterpret_cast<const uint16_t*>(row) + channels * x;
        color = POINT3D(at[2] / 65535.f, at[1] / 65535.f, at[0] / 65535.f);
        if (channels == 4)
            alpha = at[3] / 65535.f;
        break;
    }
    case 128: {
        const float* const at = reinterpret_cast<const float*>(row) + 4 * x;
        // Floats are passed on unscaled and may lie outside 0 .. 1; the byte reader maps them by
        // the picture's range instead.
        color = POINT3D(at[2], at[1], at[0]);
        alpha = at[3];
        break;
    }
    default:
        e3ReadPixels(*this, row, [&](auto pixel) {
            const e3_PIXEL read = pixel(x);
            // The reader shifts 5-bit channels to the top of a byte, so the largest is 248 and
            // full intensity becomes 248 / 256 = 0.96875.
            const float white = header->bits == 15 || header->bits == 16 ? 256 : 255;
            color = POINT3D(read.red / white, read.green / white, read.blue / white);
            if (header->bits == 32)
                alpha = read.alpha / 255.f;
        });
    }
}

uint32_t TPicture::_GetPixel(int x, int y)
{
    uint32_t color = 0;
    e3ReadPixels(*this, pixels + ptrdiff_t(stride) * y, [&](auto pixel) {
        const e3_PIXEL read = pixel(x);
        // Red is in the lowest byte and alpha is dropped; _SetPixel takes the same packing.
        color = read.blue << 16 | read.green << 8 | read.red;
    });
    return color;
}

// The position is not checked on the way, so the caller must keep x and y inside the picture.
uint32_t TPicture::GetTexel(int x, int y) { return _GetPixel(x, y); }

bool TPicture::_SetPixel(int x, int y, uint32_t color)
{
    if (header->bits != 24 && header->bits != 32)
        return false;
    // Blue is stored first. In a 32-bit picture the fourth byte, alpha, keeps its value.
    unsigned char* const at = GetLine(y) + ptrdiff_t(x) * (header->bits / 8);
    at[0] = static_cast<uint8_t>(color >> 16);
    at[1] = static_cast<uint8_t>(color >> 8);
    at[2] = static_cast<uint8_t>(color);
    SetSourceFile(nullptr);
    return false;
}
