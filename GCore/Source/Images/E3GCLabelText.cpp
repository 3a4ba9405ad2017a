#include "Images/E3GCLabelText.h"

#include "Foundation/E3GCString.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Images/E3GCSprite.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <gtk/gtk.h>
#include <memory>
#include <numbers>

namespace
{

constexpr int MARGIN = 2;    // pixels around the text
constexpr double LINE = 1.5; // of the circle

struct FREE {
    void operator()(PangoLayout* layout) const { g_object_unref(layout); }
    void operator()(PangoFontDescription* font) const { pango_font_description_free(font); }
    void operator()(cairo_t* cairo) const { cairo_destroy(cairo); }
    void operator()(cairo_surface_t* surface) const { cairo_surface_destroy(surface); }
    void operator()(char* text) const { g_free(text); }
};
template<class T> using OWNED = std::unique_ptr<T, FREE>;

OWNED<PangoFontDescription> MakeFont(const MRKTEXT& text)
{
    OWNED<PangoFontDescription> font(pango_font_description_new());
    if (!text.font) {
        pango_font_description_set_family(font.get(), text.faceName.c_str());
        pango_font_description_set_size(font.get(), text.size * PANGO_SCALE);
        return font;
    }
    const tagLOGFONTW& wanted = *text.font;
    const std::wstring face(wanted.faceName, wcsnlen(wanted.faceName, std::size(wanted.faceName)));
    pango_font_description_set_family(font.get(), e3Narrow(face.c_str()).c_str());
    const double height = wanted.height ? std::abs(double(wanted.height)) : text.size;
    pango_font_description_set_absolute_size(font.get(), std::min(height, 1000.) * PANGO_SCALE);
    if (wanted.weight)
        pango_font_description_set_weight(
            font.get(), static_cast<PangoWeight>(std::clamp(wanted.weight, 100, 1000)));
    if (wanted.italic)
        pango_font_description_set_style(font.get(), PANGO_STYLE_ITALIC);
    return font;
}

OWNED<PangoLayout> MakeLayout(const MRKTEXT& text)
{
    const OWNED<cairo_surface_t> probe(cairo_image_surface_create(CAIRO_FORMAT_A8, 1, 1));
    const OWNED<cairo_t> cairo(cairo_create(probe.get()));
    OWNED<PangoLayout> layout(pango_cairo_create_layout(cairo.get()));
    pango_layout_set_font_description(layout.get(), MakeFont(text).get());
    pango_layout_set_alignment(layout.get(), PANGO_ALIGN_CENTER);
    const OWNED<char> encoded(g_ucs4_to_utf8(reinterpret_cast<const gunichar*>(text.text), -1,
                                             nullptr, nullptr, nullptr)); // null: not Unicode
    pango_layout_set_text(layout.get(), encoded ? encoded.get() : "?", -1);
    return layout;
}

// How wide or high the label is. A round one encloses its circle.
int LabelSide(int textSize, float radius, bool isRound)
{
    constexpr float MOST = 4096;
    const int circle = isRound && radius > 0 ? static_cast<int>(2 * std::min(radius, MOST)) : 0;
    return std::clamp(std::max(textSize + 2 * MARGIN, circle), 1, static_cast<int>(2 * MOST));
}

void DrawText(cairo_t* cairo, PangoLayout* layout, const PangoRectangle& box, int width, int height)
{
    cairo_move_to(cairo, (width - box.width) / 2 - box.x, (height - box.height) / 2 - box.y);
    pango_cairo_show_layout(cairo, layout);
    cairo_new_path(cairo);
}

void DrawCircle(cairo_t* cairo, int width, int height)
{
    cairo_translate(cairo, width / 2., height / 2.);
    cairo_scale(cairo, width / 2. - LINE, height / 2. - LINE);
    cairo_arc(cairo, 0, 0, 1, 0, 2 * std::numbers::pi);
    cairo_identity_matrix(cairo); // the line is as wide everywhere
    cairo_set_line_width(cairo, LINE);
    cairo_stroke(cairo);
}

} // namespace

// The text in its colour, everything else transparent.
bool MRKTEXT::Make()
{
    if (!text || !*text)
        return true;
    const OWNED<PangoLayout> layout = MakeLayout(*this);
    PangoRectangle box;
    pango_layout_get_pixel_extents(layout.get(), nullptr, &box);
    const bool isRound = shapeStyle == e3_SHAPE_CIRCLE;
    width = LabelSide(box.width, extent.x, isRound);
    height = LabelSide(box.height, extent.y, isRound);

    const OWNED<cairo_surface_t> opacity(
        cairo_image_surface_create(CAIRO_FORMAT_A8, width, height));
    e3_PTR<TPicture> label(new TPicture(width, height, 1));
    if (cairo_surface_status(opacity.get()) != CAIRO_STATUS_SUCCESS || !label->header)
        return false;
    const OWNED<cairo_t> cairo(cairo_create(opacity.get()));
    DrawText(cairo.get(), layout.get(), box, width, height);
    if (isRound)
        DrawCircle(cairo.get(), width, height);
    cairo_surface_flush(opacity.get());

    label->Clear(color & 0xFFFFFF);
    const unsigned char* row = cairo_image_surface_get_data(opacity.get());
    for (int y = 0; y < height; ++y, row += cairo_image_surface_get_stride(opacity.get()))
        for (int x = 0; x < width; ++x)
            label->GetLine(y)[4 * x + 3] = row[x];
    label->flags |= e3_PICTURE_USEALPHA;
    picture = label.release();
    return true;
}

void MRKTEXT::DrawACircle()
{
    if (!window || !drawable)
        return;
    GdkGC* const gc =
        gdk_gc_new(GTK_IS_LAYOUT(window) ? GTK_LAYOUT(window)->bin_window : window->window);
    gdk_gc_set_line_attributes(gc, 3, GDK_LINE_SOLID, GDK_CAP_BUTT, GDK_JOIN_MITER);
    gdk_gc_set_fill(gc, GDK_SOLID);
    constexpr int FULLCIRCLE = 360 * 64;
    const int radiusX = static_cast<int>(extent.x), radiusY = static_cast<int>(extent.y);
    gdk_draw_arc(drawable, gc, FALSE, 2, radiusX + 2 * radiusY + 1, 2 * radiusX - 4,
                 2 * radiusY - 4, 0, FULLCIRCLE);
    g_object_unref(gc);
}
