// The picture formats, over gdk-pixbuf: PNG, JPEG, BMP and TIFF both ways, TGA, GIF and
// WebP read.
//
// A texture can take hundreds of megabytes, so decoding must not hold it twice: what has been
// copied out of the library's image goes back to the system at once. TIFF files, often as large
// as their image, are read by libtiff itself, since gdk-pixbuf would hold them whole.
#include "common/Saturate.h"
#include "Foundation/E3GCModule.h"
#include "Foundation/E3GCWorkers.h"
#include "GCore.h"

#include <algorithm>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <memory>
#include <string>
#include <sys/mman.h>
#include <tiffio.h>
#include <unistd.h>
#include <vector>

namespace
{

constexpr int READSIZE = 1 << 16;
constexpr int ROWSATONCE = 64;       // for one worker
constexpr size_t BANDSIZE = 1 << 24; // bytes of the library's image between two returns of memory

struct FORMAT : E3FORMATROW {
    const char* type;             // as the library names it
    const char* option = nullptr; // that the encoder gets
};

// PNG, JPEG and GIF pictures keep their bytes, so that they can leave a scene as they came in.
constexpr FORMAT FORMATS[] = {
    {{IID_FT_PNG, L"PNG picture", L"png", "#signature { 0x89, \"PNG\" }",
      E3_FORMAT_WRITE | E3_FORMAT_KEEPSOURCE},
     "png",
     "compression"},
    {{IID_FT_JPG, L"JPEG picture", L"jpg,jpeg,jpe,jfif", "#signature { 0xFF, 0xD8, 0xFF }",
      E3_FORMAT_WRITE | E3_FORMAT_KEEPSOURCE},
     "jpeg",
     "quality"},
    {{IID_FT_BMP, L"Bitmap", L"bmp,dib", "#signature { \"BM\" }", E3_FORMAT_WRITE}, "bmp"},
    {{IID_FT_TIF, L"TIFF picture", L"tif,tiff",
      "#signature { \"II\", 0x2A, 0x00 } #signature { \"MM\", 0x00, 0x2A }", E3_FORMAT_WRITE},
     "tiff"},
    {{IID_FT_TGA, L"Targa picture", L"tga", "#signature { $seek -18 \"TRUEVISION-XFILE\" }"},
     "tga"},
    {{IID_FT_GIF, L"GIF picture", L"gif", "#signature { \"GIF8\" }", E3_FORMAT_KEEPSOURCE}, "gif"},
    {{IID_FT_WEBP, L"WebP picture", L"webp", "#signature { \"RIFF\" $seek 8 \"WEBP\" }"}, "webp"},
};

struct UNREF {
    void operator()(gpointer object) const { g_object_unref(object); }
};
using PIXBUF = std::unique_ptr<GdkPixbuf, UNREF>;
using LOADER = std::unique_ptr<GdkPixbufLoader, UNREF>;

// --- Decoding

// What the loader's signals need, and find out.
struct READING {
    const int fileSize;
    bool isTooLarge = false;
};

// A damaged header can ask for any size, so small files get only what large textures need.
bool IsAllowed(int64_t width, int64_t height, int fileSize)
{
    constexpr int64_t USUAL = 1 << 26, MOST = 1 << 29; // pixels
    constexpr int64_t PERBYTE = 8192;                  // deflated ones, all of one colour
    return width > 0 && height <= std::clamp(fileSize * PERBYTE, USUAL, MOST) / width;
}

void CheckSize(GdkPixbufLoader* loader, int width, int height, READING* reading)
{
    reading->isTooLarge = !IsAllowed(width, height, reading->fileSize);
    if (reading->isTooLarge)
        gdk_pixbuf_loader_set_size(loader, 0, 0); // ends the loading of most formats
}

// What a cut file lacks is black, not what the memory held before.
void ClearImage(GdkPixbufLoader* loader, READING* reading)
{
    if (!reading->isTooLarge)
        gdk_pixbuf_fill(gdk_pixbuf_loader_get_pixbuf(loader), 0);
}

PIXBUF ReadImage(const FORMAT& format, e3_STREAM* stream, e3_CONTEXT* context)
{
    READING reading{stream->GetSize()};
    // The GIF reader decodes its whole image anew after each block, and moves the rest of the block
    // after every few bytes.
    constexpr int GIFBLOCKS = 16;
    const int size = std::max(format.id == IID_FT_GIF ? reading.fileSize / GIFBLOCKS : 0, READSIZE);
    std::vector<guchar> block(size);
    const LOADER loader(gdk_pixbuf_loader_new_with_type(format.type, nullptr));
    if (!loader)
        return nullptr;
    g_signal_connect(loader.get(), "size-prepared", G_CALLBACK(CheckSize), &reading);
    g_signal_connect(loader.get(), "area-prepared", G_CALLBACK(ClearImage), &reading);
    constexpr int WEBPHEADER = 30; // has the size; what follows is decoded at once
    int next = format.id == IID_FT_WEBP ? WEBPHEADER : size;
    bool isGood = true;
    while (isGood) {
        const int count = stream->Read(block.data(), next);
        if (count <= 0)
            break;
        isGood = gdk_pixbuf_loader_write(loader.get(), block.data(), count, nullptr) &&
                 !reading.isTooLarge && !(context && context->interruptFlags);
        next = size;
    }
    // The loader must be closed in any case.
    isGood &= gdk_pixbuf_loader_close(loader.get(), nullptr) != 0;
    GdkPixbuf* image = isGood ? gdk_pixbuf_loader_get_pixbuf(loader.get()) : nullptr;
    return PIXBUF(image ? g_object_ref(image) : nullptr);
}

// Pixels of the library are red, green, blue, alpha; those of the engine begin with blue.
template<int FROM, int TO> void CopyRow(const guchar* from, unsigned char* to, int width)
{
    for (int x = 0; x < width; ++x, from += FROM, to += TO) {
        to[0] = from[2];
        to[1] = from[1];
        to[2] = from[0];
        if (TO == 4)
            to[3] = from[3];
    }
}

// Some readers always make an alpha channel.
bool HasTransparency(GdkPixbuf* image)
{
    if (!gdk_pixbuf_get_has_alpha(image))
        return false;
    const int width = gdk_pixbuf_get_width(image), height = gdk_pixbuf_get_height(image);
    const guchar* row = gdk_pixbuf_read_pixels(image);
    for (int y = 0; y < height; ++y, row += gdk_pixbuf_get_rowstride(image)) {
        guchar all = 255;
        for (int x = 0; x < width; ++x)
            all &= row[4 * x + 3];
        if (all != 255)
            return true;
    }
    return false;
}

// Gives up the contents of these bytes; whole pages go back to the system.
void DropPages(const guchar* begin, const guchar* end)
{
    const uintptr_t page = sysconf(_SC_PAGESIZE);
    const uintptr_t first = (reinterpret_cast<uintptr_t>(begin) + page - 1) / page * page;
    const uintptr_t last = reinterpret_cast<uintptr_t>(end) / page * page;
    if (first < last)
        madvise(reinterpret_cast<void*>(first), last - first, MADV_DONTNEED);
}

// Takes the image to pieces.
bool MovePixels(GdkPixbuf* image, e3_PICTURE* picture)
{
    const int width = gdk_pixbuf_get_width(image), height = gdk_pixbuf_get_height(image);
    const size_t rowSize = gdk_pixbuf_get_rowstride(image);
    const guchar* const pixels = gdk_pixbuf_read_pixels(image);
    const bool isTransparent = HasTransparency(image);
    const auto copyRow = isTransparent                     ? CopyRow<4, 4>
                         : gdk_pixbuf_get_has_alpha(image) ? CopyRow<4, 3>
                                                           : CopyRow<3, 3>;
    if (!picture->Create(isTransparent ? 32 : 24, width, height))
        return false;
    const int band = static_cast<int>(std::max<size_t>(BANDSIZE / rowSize, 1));
    for (int top = 0; top < height; top += band) {
        const int count = std::min(band, height - top);
        e3Parallel(count, ROWSATONCE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t y = top + begin; y < top + end; ++y)
                copyRow(pixels + y * rowSize, picture->GetScanLine(static_cast<int>(y)), width);
        });
        if (count == band)
            DropPages(pixels + top * rowSize, pixels + (top + count) * rowSize);
    }
    return true;
}

// --- TIFF

struct TIFFSOURCE {
    e3_STREAM* stream;
    e3_CONTEXT* context;
    int begin; // of the file in the stream
};

tmsize_t ReadSource(thandle_t handle, void* bytes, tmsize_t count)
{
    const auto& [stream, context, begin] = *static_cast<TIFFSOURCE*>(handle);
    const bool isStopped = context && context->interruptFlags;
    return isStopped ? -1 : stream->Read(bytes, Saturate<int>(count));
}

toff_t SeekSource(thandle_t handle, toff_t offset, int mode)
{
    const auto& [stream, context, begin] = *static_cast<TIFFSOURCE*>(handle);
    const auto to = Saturate<int>(int64_t(offset) + (mode == SEEK_SET ? begin : 0));
    const int place = stream->Seek(to, static_cast<seek_modes>(mode));
    return place < 0 ? toff_t(-1) : toff_t(place - begin);
}

toff_t GetSourceSize(thandle_t handle)
{
    const auto& [stream, context, begin] = *static_cast<TIFFSOURCE*>(handle);
    return stream->GetSize() - begin;
}

struct TIFFCLOSE {
    void operator()(TIFF* file) const { TIFFClose(file); }
    void operator()(TIFFOpenOptions* options) const { TIFFOpenOptionsFree(options); }
};
using TIFFFILE = std::unique_ptr<TIFF, TIFFCLOSE>;

TIFFFILE OpenTiff(TIFFSOURCE& source)
{
    const auto beQuiet = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
    const std::unique_ptr<TIFFOpenOptions, TIFFCLOSE> options(TIFFOpenOptionsAlloc());
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), beQuiet, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), beQuiet, nullptr);
    const auto write = [](thandle_t, void*, tmsize_t) -> tmsize_t { return -1; };
    const auto close = [](thandle_t) { return 0; };
    return TIFFFILE(TIFFClientOpenExt("", "r", &source, ReadSource, write, SeekSource, close,
                                      GetSourceSize, nullptr, nullptr, options.get()));
}

// Whether the file's colours are multiplied by their alpha. libtiff would multiply all others, and
// thin colours would lose their bits, so it is told that they are.
bool LeaveColors(TIFF* file)
{
    uint16_t count = 0;
    const uint16_t* kinds = nullptr;
    TIFFGetField(file, TIFFTAG_EXTRASAMPLES, &count, &kinds);
    if (!count || kinds[0] != EXTRASAMPLE_UNASSALPHA)
        return count && kinds[0] == EXTRASAMPLE_ASSOCALPHA;
    std::vector<uint16_t> changed(kinds, kinds + count);
    changed[0] = EXTRASAMPLE_ASSOCALPHA;
    TIFFSetField(file, TIFFTAG_EXTRASAMPLES, count, changed.data());
    return false;
}

void DivideByAlpha(unsigned char* pixel, int width)
{
    for (const unsigned char* const end = pixel + 4 * width; pixel < end; pixel += 4) {
        const int alpha = pixel[3];
        for (int i = 0; alpha && i < 3; ++i)
            pixel[i] =
                static_cast<unsigned char>(std::min((pixel[i] * 255 + alpha / 2) / alpha, 255));
    }
}

// The usual files come row by row: one may be a single compressed piece, for which libtiff would
// take the memory of a second image.
bool ReadRows(TIFFRGBAImage& image, e3_PICTURE* picture)
{
    const int width = picture->width;
    std::vector<unsigned char> row(TIFFScanlineSize(image.tif));
    std::vector<uint32_t> pixels(width);
    const auto copyRow = image.alpha ? CopyRow<4, 4> : CopyRow<4, 3>;
    for (int y = 0; y < picture->height; ++y) {
        if (TIFFReadScanline(image.tif, row.data(), y, 0) < 0)
            return false;
        image.put.contig(&image, pixels.data(), 0, y, width, 1, 0, 0, row.data());
        copyRow(reinterpret_cast<guchar*>(pixels.data()), picture->GetScanLine(y), width);
    }
    return true;
}

// The picture's own rows take the image, which has the same order but for red and blue.
bool ReadWhole(TIFFRGBAImage& image, e3_PICTURE* picture)
{
    if (!TIFFReadRGBAImageOriented(image.tif, image.width, image.height,
                                   reinterpret_cast<uint32_t*>(picture->pixels),
                                   ORIENTATION_BOTLEFT, 1))
        return false;
    unsigned char* const end = picture->pixels + size_t(picture->stride) * picture->height;
    for (unsigned char* pixel = picture->pixels; pixel < end; pixel += 4)
        std::swap(pixel[0], pixel[2]);
    return true;
}

bool ReadTiff(e3_STREAM* stream, e3_PICTURE* picture, e3_CONTEXT* context)
{
    TIFFSOURCE source{stream, context, stream->GetPos()};
    const TIFFFILE file = OpenTiff(source);
    if (!file)
        return false;
    const bool isMultiplied = LeaveColors(file.get());
    char why[1024];
    TIFFRGBAImage image;
    if (!TIFFRGBAImageBegin(&image, file.get(), 1, why))
        return false;
    const bool hasRows = image.isContig && !TIFFIsTiled(file.get()) &&
                         image.orientation == ORIENTATION_TOPLEFT &&
                         image.photometric != PHOTOMETRIC_YCBCR;
    const int bits = hasRows && !image.alpha ? 24 : 32;
    const int fileSize = stream->GetSize();
    const bool isRead = IsAllowed(image.width, image.height, fileSize) &&
                        IsAllowed(TIFFScanlineSize(file.get()), 1, fileSize) && // many channels
                        picture->Create(bits, int(image.width), int(image.height)) &&
                        (hasRows ? ReadRows(image, picture) : ReadWhole(image, picture));
    TIFFRGBAImageEnd(&image);
    if (!isRead)
        picture->Destroy();
    for (int y = 0; isRead && isMultiplied && y < picture->height; ++y)
        DivideByAlpha(picture->GetScanLine(y), picture->width);
    return isRead;
}

bool Decode(const FORMAT& format, e3_STREAM* stream, e3_PICTURE* picture, e3_CONTEXT* context)
{
    if (format.id == IID_FT_TIF)
        return ReadTiff(stream, picture, context);
    const PIXBUF image = ReadImage(format, stream, context);
    return image && MovePixels(image.get(), picture);
}

// --- Encoding

gboolean WriteBytes(const gchar* bytes, gsize count, GError** error, gpointer stream)
{
    if (static_cast<e3_STREAM*>(stream)->Write(bytes, static_cast<int>(count)) ==
        static_cast<int>(count))
        return TRUE;
    g_set_error_literal(error, GDK_PIXBUF_ERROR, GDK_PIXBUF_ERROR_FAILED, "write error");
    return FALSE;
}

std::string JpegQuality(e3_CONTEXT* context)
{
    constexpr uint32_t USUAL = 66;
    const uint32_t percent = context ? context->GetValueI(&IID_FT_JPG, "e_quality", USUAL) : USUAL;
    return std::to_string(std::min(percent, 100u));
}

bool Encode(const FORMAT& format, e3_STREAM* stream, e3_PICTURE* picture, e3_CONTEXT* context)
{
    if (!picture->header || !picture->width || !picture->height)
        return false;
    const bool hasAlpha = picture->IsAlphaChannelValid();
    const int width = picture->width, height = picture->height;
    const PIXBUF image(gdk_pixbuf_new(GDK_COLORSPACE_RGB, hasAlpha, 8, width, height));
    if (!image)
        return false;
    guchar* const pixels = gdk_pixbuf_get_pixels(image.get());
    const size_t rowSize = gdk_pixbuf_get_rowstride(image.get());
    e3Parallel(height, ROWSATONCE, [&](uint32_t begin, uint32_t end) {
        std::vector<unsigned char> row(picture->ConvertScanLine(0, hasAlpha ? 32 : 24, nullptr));
        for (uint32_t y = begin; y < end; ++y) {
            picture->ConvertScanLine(y, hasAlpha ? 32 : 24, row.data());
            (hasAlpha ? CopyRow<4, 4> : CopyRow<3, 3>)(row.data(), pixels + y * rowSize, width);
        }
    });
    const std::string value =
        format.id == IID_FT_JPG ? JpegQuality(context) : "1"; // PNG: three times faster than usual
    const char* keys[] = {format.option, nullptr};
    const char* values[] = {value.c_str(), nullptr};
    return gdk_pixbuf_save_to_callbackv(image.get(), WriteBytes, stream, format.type,
                                        const_cast<char**>(keys), const_cast<char**>(values),
                                        nullptr);
}

} // namespace

const E3MODULE e3_module = {.formats = e3DescribeFormats<e3_PICTURE, FORMATS, Decode, Encode>(),
                            .startFlags = E3DLL_ONDEMAND};
