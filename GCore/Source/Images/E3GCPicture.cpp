// The picture object: its bitmap block, its life, and who uses it. Its larger groups of operations
// have files of their own: conversions, rescaling, texture lookups, normal and cube maps, and
// files.
#include "Images/E3GCPicture.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCMemory.h"
#include "Foundation/E3GCStack.h"
#include "Foundation/E3GCStream.h"

#include <algorithm>
#include <limits>
#include <strings.h>
#include <utility>

namespace
{

constexpr int BITCOUNTS[] = {1, 4, 8, 15, 16, 24, 32, 48, 64, 128};

// Sizes that make no sense need more than any block has.
uint64_t BlockBytes(int bits, int width, int height, int paletteEntries)
{
    const uint64_t row = ScanBytes(width, bits);
    if (width < 0 || height < 0 || (width && !row))
        return std::numeric_limits<uint64_t>::max();
    return sizeof(e3_BITMAPINFOHEADER) + 4 * paletteEntries + row * height;
}

int PaletteEntries(const e3_BITMAPINFOHEADER& header)
{
    const int most = header.bits <= 8 ? std::max(NColors(header.bits), 0) : 0;
    const bool canBeShorter = header.bits == 4 || header.bits == 8;
    return canBeShorter && header.colorsUsed ? std::min<uint32_t>(header.colorsUsed, most) : most;
}

template<class T> void Drop(T*& object)
{
    if (T* const dropped = std::exchange(object, nullptr))
        dropped->Release();
}

} // namespace

// Pixels of 15 bits take 16.
int ScanBytes(int width, int bits)
{
    if (bits == 15)
        bits = 16;
    const int64_t bytes = (int64_t(width) * bits + 31) / 32 * 4;
    return bytes < 0 || bytes > std::numeric_limits<int>::max() ? 0 : static_cast<int>(bytes);
}

int NColors(unsigned short bits)
{
    switch (bits) {
    case 1:
    case 4:
    case 8:
        return 1 << bits;
    case 24:
        return 0;
    default:
        return -1;
    }
}

TPicture* PictureFromHandle(void* handle)
{
    auto* const picture = new TPicture(handle);
    if (picture->header)
        return picture;
    picture->Release();
    return nullptr;
}

e3_PICTURE* e3_GAPI::CreatePicture() { return new TPicture; }

// --- Life

TPicture::TPicture() { info = e3_INFO_LIST::Create(); }

TPicture::TPicture(int width, int height, int alpha) : TPicture()
{
    TPicture::Create(alpha ? 32 : 24, width, height);
}

TPicture::TPicture(void* handle) : TPicture() { TPicture::CreateFromHandle(handle); }

TPicture::TPicture(e3_BITMAPINFOHEADER* header, unsigned char* bits) : TPicture()
{
    this->header = header;
    ReadHeader();
    pixels = bits;
    if (header->bits > 32) { // an alpha channel over outside memory counts only in 32 bits
        colorCount = 0;
        flags &= ~e3_PICTURE_HASALPHA;
    }
}

TPicture::~TPicture()
{
    DropImage();
    info->Release();
}

const char* TPicture::GetInterfaceName() { return "e3_picture"; }

bool TPicture::IsTypeOf(const char* name)
{
    return (name && !strcasecmp(name, "e3_picture")) || e3_REFSOURCE::IsTypeOf(name);
}

void TPicture::FreeBitmap()
{
    if (handle)
        e3_MEM_Free(handle);
    handle = nullptr;
    header = nullptr;
    pixels = nullptr;
    palette = nullptr;
}

void TPicture::DropImage()
{
    FreeBitmap();
    name.Done();
    sourceName.Done();
    Drop(next);
    Drop(converted);
    Drop(source);
}

void TPicture::Done()
{
    DropImage();
    std::exchange(info, e3_INFO_LIST::Create())->Release();
}

bool TPicture::Destroy()
{
    Done();
    return true;
}

// What others keep in the picture stays: the scene finds by the counts when nobody needs it
// anymore.
void TPicture::Clear()
{
    width = height = stride = colorCount = 0;
    rangeMin = 0;
    rangeMax = 1;
    flags = 0;
    sourceSize = 0;
    sourceTime = 0;
    format.SetNull();
    lastSave.Done();
}

// --- The bitmap

void* TPicture::NewBitmap(int bits, int width, int height)
{
    e3_BITMAPINFOHEADER header;
    header.width = width;
    header.height = height;
    header.planes = 1;
    header.bits = static_cast<uint16_t>(bits);
    header.colorsUsed = PaletteEntries(header);
    header.blockSize = static_cast<uint32_t>(BlockBytes(bits, width, height, header.colorsUsed));
    void* const block = e3_MEM_Alloc(header.blockSize, true);
    if (block)
        *static_cast<e3_BITMAPINFOHEADER*>(block) = header;
    return block;
}

bool TPicture::Create(int bits, int width, int height)
{
    constexpr int LONGESTPALETTE = 256;
    if (std::find(std::begin(BITCOUNTS), std::end(BITCOUNTS), bits) == std::end(BITCOUNTS) ||
        BlockBytes(bits, width, height, LONGESTPALETTE) > std::numeric_limits<uint32_t>::max())
        return false;
    DropImage();
    Clear();
    return CreateFromHandle(NewBitmap(bits, width, height));
}

bool TPicture::CreateFromHandle(void* newHandle)
{
    if (newHandle != handle)
        FreeBitmap();
    handle = newHandle;
    flags &= ~(e3_PICTURE_HASALPHA | e3_PICTURE_ALPHATESTED);
    TPicture::SetSourceFile(nullptr);
    InfoFromHandle();
    return header;
}

// Blocks come from hosts and modules too, so the header must fit the block.
void TPicture::InfoFromHandle()
{
    if (!handle)
        return;
    const uint32_t size = e3_MEM_Size(handle);
    auto* const found = static_cast<e3_BITMAPINFOHEADER*>(handle);
    const bool fits = size >= sizeof *found && BlockBytes(found->bits, found->width, found->height,
                                                          PaletteEntries(*found)) <= size;
    header = fits ? found : nullptr;
    palette = pixels = nullptr;
    if (header)
        ReadHeader();
}

// The palette and the rows follow the header.
void TPicture::ReadHeader()
{
    const int entries = PaletteEntries(*header);
    auto* const behindHeader = reinterpret_cast<unsigned char*>(header + 1);
    width = header->width;
    height = header->height;
    stride = ScanBytes(width, header->bits);
    palette = header->bits <= 8 ? behindHeader : nullptr;
    pixels = behindHeader + 4 * entries;
    switch (header->bits) {
    case 15:
        colorCount = 1 << 15;
        break;
    case 16:
        colorCount = 1 << 16;
        break;
    case 24:
    case 48:
    case 64:
    case 128:
        colorCount = 1 << 24;
        break;
    case 32:
        colorCount = 1;
        break;
    default:
        colorCount = entries;
    }
    if (header->bits == 32 || header->bits == 64 || header->bits == 128)
        flags |= e3_PICTURE_HASALPHA;
}

unsigned char* TPicture::GetLine(int y) { return pixels + ptrdiff_t(stride) * (height - 1 - y); }

unsigned char* TPicture::GetScanLine(int y) { return GetLine(y); }

void* TPicture::GetBitmap(bool) { return nullptr; }

void TPicture::CheckBitCount(int options)
{
    if (!header || header->bits == 8 || header->bits == 24)
        return;
    if (options & e3_PICTURECHECK_ALPHA) {
        flags |= e3_PICTURE_USEALPHA;
        if (header->bits == 32 && IsAlphaChannelValid())
            return;
    }
    // Many programs write an empty channel: what has such a picture would be invisible.
    if (flags & e3_PICTURE_ALPHATESTED && !IsAlphaChannelValid())
        flags &= ~e3_PICTURE_USEALPHA;
    Drop(converted);
}

// --- Who uses it

int TPicture::AddSceneRef() { return ++sceneUses; }

int TPicture::ReleaseScene() { return --sceneUses; }

int TPicture::GetUsageInfo(int stage)
{
    return stage >= 0 && stage < StageCount ? stages[stage].uses : -1;
}
