// Pictures: material textures, pixel buffers of the runtime, label pictures of sprites, faces of
// cube maps. A picture holds one bitmap in one memory block: header, palette, rows.
//
// Rows are stored bottom-up and padded to 4 bytes. Access by row (GetScanLine) counts from the
// top, texture lookups count from the bottom. A pixel is blue, green, red, alpha, from the
// lowest address:
//   1, 4, 8 bits    palette index; the leftmost pixel sits in the highest bits
//   15, 16 bits     5 bits each, blue lowest
//   24, 32 bits     bytes
//   48, 64 bits     16-bit words
//   128 bits        floats, nominally from rangeMin to rangeMax
#pragma once

#include "Foundation/E3GCGuid.h"
#include "Foundation/E3GCString.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCPoint.h"

class e3_INFO_LIST;
class TPicture;
struct e3_SAVED_PICTURE;
struct FILETYPE;

struct e3_BITMAPINFOHEADER {
    uint32_t size = 40;
    int32_t width = 0;
    int32_t height = 0;
    uint16_t planes = 1;
    uint16_t bits = 0; // per pixel
    uint32_t compression = 0;
    uint32_t blockSize = 0; // bytes of the whole block, header and palette included
    int32_t xResolution = 300;
    int32_t yResolution = 300;
    uint32_t colorsUsed = 0; // palette entries, 4 bytes each: blue, green, red, reserved
    uint32_t colorsImportant = 0;
};
static_assert(sizeof(e3_BITMAPINFOHEADER) == 40, "the palette or the rows follow at once");

enum e3_PICTUREFLAG : uint32_t {
    e3_PICTURE_GENERATED = 0x04000000,   // a sprite's label: not a texture of the model
    e3_PICTURE_HASALPHA = 0x08000000,    // the pixels have an alpha channel
    e3_PICTURE_ALPHATESTED = 0x30000000, // mask: what IsAlphaChannelValid found, 0 while unknown
    e3_PICTURE_ALPHAEMPTY = 0x10000000,
    e3_PICTURE_ALPHAVALID = 0x20000000,
    e3_PICTURE_ALPHAFULL = 0x30000000, // every pixel is opaque
    e3_PICTURE_USEALPHA = 0x80000000,  // the alpha channel is to be used
};

enum e3_CHANNEL : int {
    e3_CHANNEL_RED = 1,
    e3_CHANNEL_GREEN = 2,
    e3_CHANNEL_BLUE = 4,
    e3_CHANNEL_ALPHA = 8, // the others are multiplied by it; alone it gives its own grey picture
};

enum e3_RESCALE : uint32_t {
    e3_RESCALE_KEEPDEPTH = 2, // 48, 64 and 128 bits stay; otherwise the result has 24 or 32
    e3_RESCALE_GRAY = 4,
};

// Which faces a cube map has. A face is known by its picture's name ("posx" to "negz").
enum e3_CUBEFACE : int {
    e3_CUBEFACE_POSX = 1,
    e3_CUBEFACE_NEGX = 2,
    e3_CUBEFACE_POSY = 4,
    e3_CUBEFACE_NEGY = 8,
    e3_CUBEFACE_POSZ = 16,
    e3_CUBEFACE_NEGZ = 32,
};

// What the check after loading does, see TPicture::CheckBitCount.
enum e3_PICTURECHECK : int {
    e3_PICTURECHECK_RUN = 1,   // asks GetPicture for the check
    e3_PICTURECHECK_ALPHA = 2, // the alpha channel is to be used, if it says anything
};

enum e3_GETPIXELFLAG : uint8_t {
    e3_GETPIXEL_BILINEAR = 0x20,
    e3_GETPIXEL_REPEATV = 0x40,
    e3_GETPIXEL_REPEATU = 0x80,
};

// A texture lookup: fill in u, v and flags.
struct e3_GETPIXEL {
    POINT3D color; // red, green, blue, 0 to 1; GetBumpPixel writes gradients into x and y
    float alpha = 1;
    float u = 0, v = 0;   // (0, 0) is the bottom left corner
    float fx = 0, fy = 0; // out: the pixel position; when filtering, the part of the next pixel
    uint8_t flags = 0;    // e3_GETPIXELFLAG
};

// Pictures handed out are new, with a reference for the caller, unless it says otherwise.
class e3_PICTURE : public e3_REFSOURCE
{
public:
    // Files and streams, through the module of the format. A quality of 0 to 1 counts for JPEG;
    // -1 leaves it to the settings.
    virtual bool SaveA(const char* file, const e3_GUID* format, e3_CONTEXT* context,
                       float quality) = 0;
    virtual bool SaveW(const wchar_t* file, const e3_GUID* format, e3_CONTEXT* context,
                       float quality) = 0;
    virtual bool SaveEx(e3_STREAM* stream, const e3_GUID* format, e3_CONTEXT* context,
                        float quality) = 0;
    virtual bool LoadEx(e3_STREAM* stream, const e3_GUID* format, e3_CONTEXT* context) = 0;
    virtual bool LoadA(const char* file, e3_CONTEXT* context) = 0;
    virtual bool LoadW(const wchar_t* file, e3_CONTEXT* context) = 0;

    virtual void* GetBitmap(bool) = 0;             // always null: X has no such bitmaps
    // Unchecked; 0 is the top row. Who changes a row of a loaded picture calls SetSourceFile(null).
    virtual unsigned char* GetScanLine(int y) = 0;
    virtual e3_PICTURE* obsolete_Rescale(int width, int height, uint32_t flags) = 0;
    virtual e3_PICTURE* GetTrueColor() = 0;                   // 24 bits
    virtual bool Create(int bits, int width, int height) = 0; // all pixels 0
    virtual bool CreateFromHandle(void* handle) = 0;          // takes over a block of e3_MEM_Alloc
    virtual e3_PICTURE* GetGray() = 0;                        // 8 bits with a grey palette
    virtual e3_PICTURE* obsolete_RescaleToGray(int width, int height, uint32_t) = 0;
    virtual uint32_t GetTexel(int x, int y) = 0; // 0x00BBGGRR; row 0 is the bottom row
    virtual bool CreateGrayScalePalette() = 0;
    virtual bool IsGrayScale() = 0;
    virtual int IsCubeMap(int* size) = 0; // e3_CUBEFACE bits of the chain from here
    virtual e3_PICTURE* CreateCubeMapFromRefMap(int size) = 0;
    virtual e3_PICTURE* CreateNormalMap(float strength, bool topDown) = 0;
    virtual bool Destroy() = 0;                // drops the bitmap, keeps the object
    virtual int GetUsageInfo(int stage) = 0;   // uses in a texture stage; -1: no such stage
    virtual e3_PICTURE* Convert(int bits) = 0; // 8, 24, 32 or 128

    // A copy in 24 or 32 bits. With keep the picture keeps it and the caller gets no reference.
    virtual e3_PICTURE* CheckCache(bool keep) = 0;

    virtual bool GetBumpPixel(e3_GETPIXEL& lookup) = 0; // false on a flat spot too
    virtual bool MapPoint(e3_GETPIXEL& lookup, int& x0, int& y0, int& x1, int& y1) = 0;
    virtual bool GetPixel(e3_GETPIXEL& lookup) = 0; // false off the picture

    // Writes row y (0 at the top) in 8, 24 or 32 bits and answers the width in pixels; without a
    // destination it answers the bytes needed.
    virtual int ConvertScanLine(int y, int bits, void* destination) = 0;

    virtual e3_PICTURE* Rescale(int width, int height, uint32_t flags, e3_CONTEXT* context) = 0;
    virtual bool Clear(uint32_t color) = 0;             // 0xAABBGGRR; 24 and 32 bits only
    virtual bool IsAlphaChannelValid() = 0;             // whether alpha says anything
    virtual e3_PICTURE* CopyChannels(int channels) = 0; // e3_CHANNEL bits; 24 bits
    virtual int AddSceneRef() = 0;                      // both answer the new count
    virtual int ReleaseScene() = 0;
    virtual void SetLastSave(const wchar_t* file) = 0;
    // Keeps the encoded bytes, with which the picture is saved; there may be no pixels then. Null:
    // the pixels are others now.
    virtual bool SetSourceFile(e3_STREAM* stream) = 0;

    // The bitmap. All pointers lead into the block and are null without one; the sizes keep their
    // last values then, so ask for header.
    void* handle = nullptr;
    e3_BITMAPINFOHEADER* header = nullptr;
    unsigned char* palette = nullptr; // null above 8 bits
    unsigned char* pixels = nullptr;  // the bottom row
    int width = 0;
    int height = 0;
    int stride = 0;     // bytes from row to row
    int colorCount = 0; // 1 for 32 bits
    float rangeMin = 0; // the float values that become the bytes 0 and 255
    float rangeMax = 1;
    uint32_t flags = 0;           // e3_PICTUREFLAG
    e3_INFO_LIST* info = nullptr; // texts about the image, from its file; never null
    e3_STRING name;

protected:
    ~e3_PICTURE() override = default;
};

class TPicture : public e3_PICTURE
{
public:
    static constexpr int StageCount = 26; // one texture stage for each map of a material

    // The scene's book-keeping: whether the render driver has the picture in the stage, and how
    // many material maps of that number hold it.
    struct Stage {
        bool loaded = false;
        int uses = 0;
    };

    TPicture();
    TPicture(int width, int height, int alpha); // 32 bits with alpha, else 24; all pixels 0
    explicit TPicture(void* handle);            // takes over a block of e3_MEM_Alloc
    TPicture(e3_BITMAPINFOHEADER* header, unsigned char* bits); // lies over the caller's memory
    TPicture(TPicture* source, int channels);                   // see CopyChannels

    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;

    bool SaveA(const char* file, const e3_GUID* format, e3_CONTEXT* context,
               float quality) override;
    bool SaveW(const wchar_t* file, const e3_GUID* format, e3_CONTEXT* context,
               float quality) override;
    bool SaveEx(e3_STREAM* stream, const e3_GUID* format, e3_CONTEXT* context,
                float quality) override;
    bool LoadEx(e3_STREAM* stream, const e3_GUID* format, e3_CONTEXT* context) override;
    bool LoadA(const char* file, e3_CONTEXT* context) override;
    bool LoadW(const wchar_t* file, e3_CONTEXT* context) override;
    void* GetBitmap(bool) override;
    unsigned char* GetScanLine(int y) override;
    TPicture* obsolete_Rescale(int width, int height, uint32_t flags) override;
    TPicture* GetTrueColor() override;
    bool Create(int bits, int width, int height) override;
    bool CreateFromHandle(void* handle) override;
    TPicture* GetGray() override;
    TPicture* obsolete_RescaleToGray(int width, int height, uint32_t) override;
    uint32_t GetTexel(int x, int y) override;
    bool CreateGrayScalePalette() override;
    bool IsGrayScale() override;
    int IsCubeMap(int* size) override;
    TPicture* CreateCubeMapFromRefMap(int size) override;
    TPicture* CreateNormalMap(float strength, bool topDown) override;
    bool Destroy() override;
    int GetUsageInfo(int stage) override;
    TPicture* Convert(int bits) override;
    TPicture* CheckCache(bool keep) override;
    bool GetBumpPixel(e3_GETPIXEL& lookup) override;
    bool MapPoint(e3_GETPIXEL& lookup, int& x0, int& y0, int& x1, int& y1) override;
    bool GetPixel(e3_GETPIXEL& lookup) override;
    int ConvertScanLine(int y, int bits, void* destination) override;
    TPicture* Rescale(int width, int height, uint32_t flags, e3_CONTEXT* context) override;
    bool Clear(uint32_t color) override;
    bool IsAlphaChannelValid() override;
    TPicture* CopyChannels(int channels) override;
    int AddSceneRef() override;
    int ReleaseScene() override;
    void SetLastSave(const wchar_t* file) override;
    bool SetSourceFile(e3_STREAM* stream) override;

    unsigned char* GetLine(int y); // as GetScanLine
    void InfoFromHandle();         // derives the bitmap fields from the block
    void Done();                   // frees the bitmap and what came with it

    // After loading: settles whether alpha is used (e3_PICTURECHECK) and drops the cached copy.
    void CheckBitCount(int options);

    void* GenTrueColor();             // a block of 24 bits for CreateFromHandle
    TPicture* GetRGBA();              // 32 bits
    TPicture* GetRGBA_F();            // 128 bits
    bool RescaleTo(TPicture* target); // into the target's size and format

    // Unchecked. The readers count rows from the bottom, the writer from the top.
    void _GetPixel(int x, int y, POINT3D& color, float& alpha);
    uint32_t _GetPixel(int x, int y);
    bool _SetPixel(int x, int y, uint32_t color);

    // Decodes the file into this picture again and keeps the stages. A file that can't be decoded
    // leaves a black picture; false, and nothing changed, when there is no such file or format.
    bool Reload(const wchar_t* file, e3_CONTEXT* context);
    void PostLoad(const wchar_t* file);

    // The encoded bytes that it came from; null when they are no longer there.
    e3_PTR<e3_STREAM> OpenSource() const;

    TPicture* next = nullptr;               // of a chain such as a cube map; holds a reference
    e3_SAVED_PICTURE* saveRecord = nullptr; // while the scene writes its pictures into files
    e3_STREAM* source = nullptr;            // the encoded bytes, see SetSourceFile
    e3_STRING sourceName;                   // the file it came from; the scene finds it by this
    int sourceSize = 0;                     // bytes of the encoded picture
    int64_t sourceTime = 0;                 // when the file changed last
    e3_GUID format; // of the file; null when there was none
    e3_STRING lastSave;
    Stage stages[StageCount];
    int sceneUses = 0;
    TPicture* converted = nullptr; // see CheckCache

protected:
    ~TPicture() override;

private:
    static void* NewBitmap(int bits, int width, int height); // a block; null when there is none
    void FreeBitmap();
    void DropImage(); // the bitmap with its names, links and copies
    void Clear();     // the values that came with the old image; frees nothing
    void ReadHeader();
    TPicture* NewCopy(int bits) const; // of the same size, all pixels 0; null without a bitmap
    void CreatePlaceholder();          // a black square for an image that can't be decoded
    void SaveImage(e3_STREAM* stream, e3_CONTEXT* context);
    E3RESULT LoadPacked(e3_STREAM* stream, int size, const e3_GUID& stored);
    E3RESULT LoadImage(e3_STREAM* stream, int size, const e3_GUID& stored, e3_CONTEXT* context);
};

int ScanBytes(int width, int bits); // of one padded row; 0 for sizes that no picture can have
int NColors(unsigned short bits);   // palette entries: 2, 16, 256, 0 for 24 bits, else -1

// A picture over a block of e3_MEM_Alloc; null, and the block freed, when it holds no bitmap.
TPicture* PictureFromHandle(void* handle);

// Loads a texture file into a new picture; format (may be null) names the one to try first and
// options are e3_PICTURECHECK bits. 1: loaded; 0: no such file, or nobody knows its format; 2: the
// formats that knew it could not decode it.
int GetPicture(TPicture** picture, const wchar_t* file, e3_GUID* format, e3_CONTEXT* context,
               uint32_t options);

bool SavePicture(e3_PICTURE* picture, e3_STREAM* stream, FILETYPE* type, e3_CONTEXT* context,
                 float quality);
bool SavePicture(e3_PICTURE* picture, const wchar_t* file, const e3_GUID& format,
                 e3_CONTEXT* context, float quality);
