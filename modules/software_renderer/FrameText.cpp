#include "FrameText.h"

#include <algorithm>
#include <map>
#include <memory>
#include <pango/pangocairo.h>
#include <vector>

namespace
{

struct MASK { // 255: the text covers the pixel
    int width = 0, height = 0;
    std::vector<unsigned char> pixels;
};

template<auto FREE> struct RELEASE {
    void operator()(auto* object) const { FREE(object); }
};

MASK Draw(const std::wstring& text)
{
    using SURFACE = std::unique_ptr<cairo_surface_t, RELEASE<cairo_surface_destroy>>;
    using CANVAS = std::unique_ptr<cairo_t, RELEASE<cairo_destroy>>;
    using LAYOUT = std::unique_ptr<PangoLayout, RELEASE<g_object_unref>>;
    using FONT = std::unique_ptr<PangoFontDescription, RELEASE<pango_font_description_free>>;

    std::unique_ptr<char, RELEASE<g_free>> bytes(g_ucs4_to_utf8(
        reinterpret_cast<const gunichar*>(text.c_str()), -1, nullptr, nullptr, nullptr));
    if (!bytes)
        return {};
    const FONT font(pango_font_description_from_string("Sans 9"));
    const auto layOut = [&](cairo_t* canvas) {
        LAYOUT layout(pango_cairo_create_layout(canvas));
        pango_layout_set_font_description(layout.get(), font.get());
        pango_layout_set_text(layout.get(), bytes.get(), -1);
        return layout;
    };
    MASK mask;
    {
        const SURFACE surface(cairo_image_surface_create(CAIRO_FORMAT_A8, 1, 1));
        const CANVAS canvas(cairo_create(surface.get()));
        pango_layout_get_pixel_size(layOut(canvas.get()).get(), &mask.width, &mask.height);
    }
    const SURFACE surface(cairo_image_surface_create(CAIRO_FORMAT_A8, mask.width, mask.height));
    const CANVAS canvas(cairo_create(surface.get()));
    pango_cairo_show_layout(canvas.get(), layOut(canvas.get()).get());
    cairo_surface_flush(surface.get());
    const unsigned char* const rows = cairo_image_surface_get_data(surface.get());
    if (!rows)
        return {};
    const int stride = cairo_image_surface_get_stride(surface.get());
    for (int y = 0; y < mask.height; ++y)
        mask.pixels.insert(mask.pixels.end(), rows + y * stride, rows + y * stride + mask.width);
    return mask;
}

// Most texts are the same in every frame.
const MASK& GetMask(const std::wstring& text)
{
    constexpr size_t MOST = 256;
    static std::map<std::wstring, MASK> masks;
    if (const auto known = masks.find(text); known != masks.end())
        return known->second;
    if (masks.size() >= MOST)
        masks.clear();
    return masks[text] = Draw(text);
}

} // namespace

void PaintText(const std::wstring& text, int x, int y, uint32_t color, uint32_t* frame, int width,
               int height)
{
    const MASK& mask = GetMask(text);
    const uint32_t parts[] = {color >> 16 & 0xFF, color >> 8 & 0xFF, color & 0xFF, 255};
    for (int row = std::max(0, -y); row < std::min(mask.height, height - y); ++row)
        for (int column = std::max(0, -x); column < std::min(mask.width, width - x); ++column) {
            const uint32_t cover = mask.pixels[size_t(row) * mask.width + column];
            uint32_t& pixel = frame[size_t(y + row) * width + x + column];
            uint32_t mixed = 0;
            for (int k = 0; k < 4; ++k) {
                const uint32_t under = pixel >> (8 * k) & 0xFF;
                mixed |= (under * (255 - cover) + parts[k] * cover + 127) / 255 << (8 * k);
            }
            pixel = mixed;
        }
}
