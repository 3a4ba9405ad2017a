// Buffers in files: a header, then their elements in one of many forms, of which the writer takes a
// short one. Stored numbers are checked where they enter: Fits holds each form against the header
// and the length of its chunk, the stream grants the memory, and the decoders stop at the end of
// their bytes.
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCMaterial.h"
#include "Math/E3GCPoint.h"
#include "Mesh/E3GCIndexCompressor.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCVBuffer.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <unordered_map>

namespace
{

enum FORM : uint16_t {
    FORM_SIZEBUFFER = 0x1001,
    FORM_OBJECT = 0x1002,
    FORM_RAW = 0x1003,
    FORM_OBJECTINDICES = 0x1004,
    FORM_FIXEDSIZE = 0x1005,
    FORM_LISTS32 = 0x1006,
    FORM_LISTS16 = 0x1007,
    FORM_LISTS8 = 0x1008,
    FORM_FLOATS16 = 0x1009, // only read
    FORM_FLOATS8 = 0x100A,
    FORM_CONSTANT = 0x100B,
    FORM_OFFSETS8 = 0x100C,
    FORM_OFFSETS16 = 0x100D,
    FORM_CHANNELS = 0x100E,
    FORM_CHANNELS16 = 0x100F, // only read
    FORM_CODEDLISTS = 0x1010,
    FORM_CODEDOBJECTS = 0x1011,
    FORM_CODEDVALUES = 0x1012,
    FORM_NORMALS32 = 0x1013, // only read
    FORM_CODEDCHANNELS = 0x1014,
    FORM_CODEDNORMALS = 0x1015, // only read
    FORM_NORMALS = 0x1016,
};

// How a channel of FORM_CODEDCHANNELS is stored.
enum CHANNELMODE : uint8_t {
    CHANNEL_CONSTANT = 0,
    CHANNEL_FLOATS = 1,
    CHANNEL_WORDS = 2,
    CHANNEL_CODED = 3,
};

// Into how many steps a quality of 10, 20 and so on up to 90 divides what the values span, and the
// half circle of a normal's angle.
constexpr uint32_t STEPS[] = {255, 1023, 4095, 8191, 16383, 32767, 65535, 262144, 524288};
constexpr uint32_t NORMALSTEPS[] = {359, 719, 1439, 2879, 5759, 11519, 23039, 32767, 65535};
constexpr uint32_t NORMALSTEPS32 = 65535;
constexpr int EXACT = 100;

constexpr uint32_t LISTS = e3_ITEMFLAG_LISTS;
constexpr uint32_t MATERIALS = e3_ITEMFLAG_MATERIALS;
constexpr uint32_t FLOATS = e3_ITEMFLAG_FLOATS;

constexpr uint16_t STOREDPOINTER = 4; // the element size of lists and materials in files
constexpr uint32_t BLOCK = 4096;      // elements that stay in the processor's cache

using BYTES = e3_LARGEARRAY<unsigned char>;
using WORDS = e3_LARGEARRAY<uint16_t>;
using NUMBERS = e3_LARGEARRAY<uint32_t>;

uint32_t GetSteps(const uint32_t (&steps)[9], int quality)
{
    return steps[std::clamp(quality, 10, 90) / 10 - 1];
}

// Elements of several words, such as colours, have their bytes in the order of the engine's own
// files, whatever the stream's order is.
class ENGINEORDER
{
public:
    explicit ENGINEORDER(e3_STREAM* stream) : stream(stream), before(stream->GetBinaryMode())
    {
        stream->SetBinaryMode(E3_BINARY_BIGENDIAN);
    }
    ~ENGINEORDER() { stream->SetBinaryMode(before); }

private:
    e3_STREAM* const stream;
    const E3_STREAM_BINARY_MODE before;
};

// Moves the elements of a buffer without lists, materials or floats as they are.
template<class Move> void MoveRaw(e3_STREAM* stream, const e3_VBUFFER& buffer, const Move& move)
{
    const int size = buffer.elemsize;
    if (size == sizeof(uint16_t) || size == sizeof(uint32_t))
        return move(static_cast<int>(buffer.count), size);
    const ENGINEORDER order(stream);
    if (size % sizeof(uint32_t) == 0)
        move(static_cast<int>(buffer.allocated / sizeof(uint32_t)), sizeof(uint32_t));
    else
        move(static_cast<int>(buffer.allocated), 1);
}

// --- Saving

class WRITER
{
public:
    WRITER(const e3_VBUFFER& buffer, e3_STREAM* stream, e3_CONTEXT* context)
        : buffer(buffer), stream(stream), context(context), count(buffer.count)
    {
    }

    E3RESULT Write()
    {
        const bool holdsPointers = buffer.flags & (LISTS | MATERIALS);
        stream->WriteLong(count);
        stream->WriteWord(holdsPointers ? STOREDPOINTER : buffer.elemsize);
        stream->WriteLong(buffer.flags);
        E3RESULT result = 1;
        if (buffer.sizebuffer)
            result = stream->Put(buffer.sizebuffer, context, FORM_SIZEBUFFER);
        else if (buffer.flags & LISTS)
            WriteChunk(FORM_FIXEDSIZE, [&] { stream->WriteWord(buffer.fixedsize); });
        if (result < 0 || !count || !buffer.data)
            return result;
        if (buffer.flags & MATERIALS)
            return WriteMaterials();
        if (buffer.flags & FLOATS)
            WriteFloats();
        else if (buffer.flags & LISTS)
            WriteLists();
        else
            WriteValues();
        return result;
    }

private:
    template<class Content> void WriteChunk(FORM form, const Content& content)
    {
        stream->NewChunk(form);
        content();
        stream->CloseChunk();
    }

    // Tries the index compressor: compress(out, capacity) answers a length. It must do with 4 bytes
    // a number.
    template<class Compress> bool WriteCoded(FORM form, size_t numbers, const Compress& compress)
    {
        constexpr size_t MOST = std::numeric_limits<int>::max();
        BYTES coded(std::min(numbers * sizeof(uint32_t), MOST));
        const uint32_t length = compress(coded.data(), static_cast<uint32_t>(coded.size()));
        if (length)
            WriteChunk(form, [&] { stream->Write(coded.data(), static_cast<int>(length)); });
        return length;
    }
    bool WriteCoded(FORM form, const void* values, bool wide)
    {
        return WriteCoded(form, count, [&](unsigned char* out, uint32_t capacity) {
            return CompressUINTs(count, out, capacity, values, wide);
        });
    }

    // Unsigned numbers that fit into the size.
    void WriteNarrow(const NUMBERS& numbers, int size)
    {
        const int n = static_cast<int>(numbers.size());
        if (size == sizeof(uint32_t))
            stream->_WriteData(numbers.data(), n, size);
        else if (size == sizeof(uint16_t))
            stream->_WriteData(WORDS(numbers.begin(), numbers.end()).data(), n, size);
        else
            stream->Write(BYTES(numbers.begin(), numbers.end()).data(), n);
    }

    // At first use a material gets its number; faces in a row mostly have the same one. A number
    // that no material has stands for none.
    E3RESULT WriteMaterials()
    {
        constexpr uint32_t NONE = 0xFFFFFFFF;
        auto* const* const materials = static_cast<e3_MATERIAL**>(buffer.data);
        std::unordered_map<e3_MATERIAL*, uint32_t> known;
        NUMBERS indices(count);
        for (uint32_t i = 0; i < count; ++i) {
            e3_MATERIAL* const material = materials[i];
            if (i && material == materials[i - 1]) {
                indices[i] = indices[i - 1];
            } else if (!IsMaterialObject(material)) {
                indices[i] = NONE;
            } else {
                const auto [place, isNew] =
                    known.emplace(material, static_cast<uint32_t>(known.size()));
                if (isNew)
                    if (const E3RESULT result = stream->Put(material, context, FORM_OBJECT);
                        result < 0)
                        return result;
                indices[i] = place->second;
            }
        }
        if (!WriteCoded(FORM_CODEDOBJECTS, indices.data(), true))
            WriteChunk(FORM_OBJECTINDICES, [&] { WriteNarrow(indices, sizeof(uint32_t)); });
        return 1;
    }

    int GetQuality(const char* setting) const
    {
        return context ? static_cast<int>(context->GetValueI(nullptr, setting, EXACT)) : EXACT;
    }

    bool HasUnitLength() const
    {
        constexpr double TOLERANCE = 1e-5;
        const std::span points(static_cast<const POINT3D*>(buffer.data), count);
        return std::ranges::all_of(points, [](const POINT3D& p) {
            return std::abs(p.x * p.x + p.y * p.y + p.z * p.z - 1) <= TOLERANCE;
        });
    }

    // Whether bytes bring back the same bits.
    static bool AreBytes(std::span<const float> values)
    {
        return std::ranges::all_of(values, [](float v) {
            return v >= 0 && v <= 1 &&
                   std::bit_cast<uint32_t>(static_cast<uint8_t>(v * 255 + 0.5) / 255.0f) ==
                       std::bit_cast<uint32_t>(v);
        });
    }

    static bool CanBeDivided(std::span<const float> values)
    {
        constexpr float MOST = 1e38f;
        return std::ranges::all_of(values, [](float v) { return std::abs(v) < MOST; });
    }

    void WriteFloats()
    {
        constexpr uint32_t FEW = 8; // elements that aren't worth it
        const uint32_t components = buffer.elemsize / sizeof(float);
        const std::span values(static_cast<const float*>(buffer.data), size_t(count) * components);
        int quality = components == 3   ? GetQuality("q_points")
                      : components == 2 ? GetQuality("q_uv")
                                        : EXACT;
        if (components == 3 && buffer.itemid == e3_ITEM_NORMALPOINTS) {
            const int normalQuality = GetQuality("q_normals");
            if (std::min(quality, normalQuality) < EXACT && HasUnitLength()) {
                if (normalQuality < EXACT)
                    return WriteNormals(GetSteps(NORMALSTEPS, normalQuality));
                quality = EXACT;
            }
        }
        if (AreBytes(values)) {
            BYTES bytes(values.size());
            std::ranges::transform(values, bytes.begin(),
                                   [](float v) { return static_cast<uint8_t>(v * 255 + 0.5); });
            return WriteChunk(FORM_FLOATS8,
                              [&] { stream->Write(bytes.data(), static_cast<int>(bytes.size())); });
        }
        const bool isCoded = quality < EXACT && count > FEW && CanBeDivided(values);
        WriteChunk(isCoded ? FORM_CODEDCHANNELS : FORM_CHANNELS, [&] {
            for (uint32_t c = 0; c < components; ++c)
                if (isCoded)
                    WriteChannel(values.data() + c, components, GetSteps(STEPS, quality));
                else
                    WriteExactChannel(values.data() + c, components);
        });
    }

    void WriteExactChannel(const float* first, uint32_t stride)
    {
        float block[BLOCK];
        for (uint32_t begin = 0; begin < count; begin += BLOCK) {
            const uint32_t size = std::min(BLOCK, count - begin);
            const float* const from = first + size_t(begin) * stride;
            for (uint32_t i = 0; i < size; ++i)
                block[i] = from[size_t(i) * stride];
            stream->_WriteData(block, static_cast<int>(size), sizeof(float));
        }
    }

    void WriteChannel(const float* first, uint32_t stride, uint32_t steps)
    {
        constexpr uint32_t MOSTWORDSTEPS = 65536;
        e3_LARGEARRAY<float> values(count);
        for (uint32_t i = 0; i < count; ++i)
            values[i] = first[size_t(i) * stride];
        const auto [low, high] = std::ranges::minmax_element(values);
        const float min = *low;
        const float extent = *high - min;
        const auto begin = [&](CHANNELMODE mode) {
            stream->Write(&mode, sizeof mode);
            stream->WriteFloat(min);
            if (mode != CHANNEL_CONSTANT)
                stream->WriteFloat(*high);
        };
        if (!(extent > 0))
            return begin(CHANNEL_CONSTANT);

        const double step = static_cast<double>(extent) / steps;
        NUMBERS codes(count);
        for (uint32_t i = 0; i < count; ++i)
            codes[i] = static_cast<uint32_t>((values[i] - min) / step + 0.5);
        BYTES coded(count * sizeof(uint32_t));
        const uint32_t length = CompressUINTs(
            count, coded.data(), static_cast<uint32_t>(coded.size()), codes.data(), true);
        if (length && (steps > MOSTWORDSTEPS || length <= count * sizeof(uint16_t))) {
            begin(CHANNEL_CODED);
            stream->WriteLong(steps);
            stream->WriteLong(length);
            stream->Write(coded.data(), static_cast<int>(length));
        } else if (steps <= MOSTWORDSTEPS) {
            begin(CHANNEL_WORDS);
            WORDS words(count);
            for (uint32_t i = 0; i < count; ++i)
                words[i] = static_cast<uint16_t>(
                    static_cast<double>(values[i] - min) / extent * 65535 + 0.5);
            stream->_WriteData(words.data(), static_cast<int>(count), sizeof(uint16_t));
        } else {
            const CHANNELMODE mode = CHANNEL_FLOATS;
            stream->Write(&mode, sizeof mode);
            stream->_WriteData(values.data(), static_cast<int>(count), sizeof(float));
        }
    }

    void WriteNormals(uint32_t steps)
    {
        const auto* const normals = static_cast<const POINT3D*>(buffer.data);
        WORDS codes(2 * size_t(count));
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t code = normals[i].EncodeNormal(steps);
            codes[i] = static_cast<uint16_t>(code);
            codes[count + i] = static_cast<uint16_t>(code >> 16);
        }
        WriteChunk(FORM_NORMALS, [&] {
            stream->WriteLong(steps);
            stream->_WriteData(codes.data(), static_cast<int>(codes.size()), sizeof(uint16_t));
        });
    }

    void WriteLists()
    {
        const auto* const lists = static_cast<const e3_FACE*>(buffer.data);
        WORDS sizes(count);
        size_t total = 0;
        size_t missing = 0;
        for (uint32_t i = 0; i < count; ++i) {
            sizes[i] = lists[i] ? static_cast<uint16_t>(buffer.GetListSize(i)) : 0;
            total += sizes[i];
            missing += !sizes[i];
        }
        if (!total) // then the reader finds no list at all
            return;
        const bool isCoded = WriteCoded(
            FORM_CODEDLISTS, total + missing, [&](unsigned char* out, uint32_t capacity) {
                return CompressIndices(count, out, capacity, lists, sizes.data(), 0);
            });
        if (isCoded)
            return;

        uint32_t min = std::numeric_limits<uint32_t>::max();
        uint32_t max = 0;
        for (uint32_t i = 0; i < count; ++i)
            for (uint32_t k = 0; k < sizes[i]; ++k) {
                min = std::min(min, lists[i][k]);
                max = std::max(max, lists[i][k]);
            }
        const uint32_t range = max - min;
        const FORM form = range <= 253 ? FORM_LISTS8 : range <= 65534 ? FORM_LISTS16 : FORM_LISTS32;
        const uint32_t base = form == FORM_LISTS32 ? 0 : min;
        NUMBERS numbers;
        numbers.reserve(total + missing);
        for (uint32_t i = 0; i < count; ++i) {
            if (!sizes[i])
                numbers.push_back(std::numeric_limits<uint32_t>::max());
            for (uint32_t k = 0; k < sizes[i]; ++k)
                numbers.push_back(lists[i][k] - base);
        }
        WriteChunk(form, [&] {
            if (form != FORM_LISTS32)
                stream->WriteLong(base);
            WriteNarrow(numbers, form == FORM_LISTS8 ? 1 : form == FORM_LISTS16 ? 2 : 4);
        });
    }

    void WriteValues()
    {
        const bool isWide = buffer.elemsize == sizeof(uint32_t);
        const std::span values(static_cast<const uint32_t*>(buffer.data), isWide ? count : 0);
        const auto [low, high] = std::ranges::minmax_element(values);
        const bool isConstant = isWide && *low == *high;
        if ((isWide || buffer.elemsize == sizeof(uint16_t)) && !isConstant &&
            WriteCoded(FORM_CODEDVALUES, buffer.data, isWide))
            return;
        if (!isWide || *high - *low > 0xFFFF)
            return WriteChunk(FORM_RAW, [&] {
                MoveRaw(stream, buffer,
                        [&](int n, int size) { stream->_WriteData(buffer.data, n, size); });
            });
        const bool isByte = *high - *low <= 0xFF;
        WriteChunk(isConstant ? FORM_CONSTANT
                   : isByte   ? FORM_OFFSETS8
                              : FORM_OFFSETS16,
                   [&] {
                       stream->WriteLong(*low);
                       if (isConstant)
                           return;
                       NUMBERS offsets(values.begin(), values.end());
                       for (uint32_t& offset : offsets)
                           offset -= *low;
                       WriteNarrow(offsets, isByte ? 1 : 2);
                   });
    }

    const e3_VBUFFER& buffer;
    e3_STREAM* const stream;
    e3_CONTEXT* const context;
    const uint32_t count;
};

// --- Loading

constexpr uint32_t ANY = 0;
constexpr uint32_t POINTER = sizeof(void*);

// Which buffers a form suits, and its least length.
struct RULE {
    FORM form;
    uint32_t kind;     // of the buffer: lists, materials, floats or 0
    uint32_t elemsize; // ANY: then `each` counts for each of its bytes
    uint32_t fixed;    // bytes of the chunk, and for each element
    double each;
    bool isFront = false; // comes before the elements
};

constexpr RULE RULES[] = {
    {FORM_SIZEBUFFER, LISTS, POINTER, 4, 0, true},
    {FORM_FIXEDSIZE, LISTS, POINTER, 2, 0, true},
    {FORM_LISTS8, LISTS, POINTER, 4, 1},
    {FORM_LISTS16, LISTS, POINTER, 4, 2},
    {FORM_LISTS32, LISTS, POINTER, 0, 4},
    {FORM_CODEDLISTS, LISTS, POINTER, 1, 0},
    {FORM_OBJECT, MATERIALS, POINTER, 4, 0, true},
    {FORM_OBJECTINDICES, MATERIALS, POINTER, 0, 4},
    {FORM_CODEDOBJECTS, MATERIALS, POINTER, 1, 0},
    {FORM_FLOATS8, FLOATS, ANY, 0, 0.25},
    {FORM_FLOATS16, FLOATS, ANY, 0, 0.5},
    {FORM_CHANNELS, FLOATS, ANY, 0, 1},
    {FORM_RAW, FLOATS, ANY, 0, 1},
    {FORM_CHANNELS16, FLOATS, ANY, 8, 0},
    {FORM_CODEDCHANNELS, FLOATS, ANY, 5, 0},
    {FORM_NORMALS, FLOATS, sizeof(POINT3D), 4, 4},
    {FORM_NORMALS32, FLOATS, sizeof(POINT3D), 0, 4},
    {FORM_CODEDNORMALS, FLOATS, sizeof(POINT3D), 5, 0},
    {FORM_CODEDVALUES, 0, sizeof(uint16_t), 1, 0},
    {FORM_CODEDVALUES, 0, sizeof(uint32_t), 1, 0},
    {FORM_CONSTANT, 0, sizeof(uint32_t), 4, 0},
    {FORM_OFFSETS8, 0, sizeof(uint32_t), 4, 1},
    {FORM_OFFSETS16, 0, sizeof(uint32_t), 4, 2},
    {FORM_RAW, 0, ANY, 0, 1},
};

class READER
{
public:
    READER(e3_VBUFFER& buffer, e3_STREAM* stream, e3_CONTEXT* context)
        : buffer(buffer), stream(stream), context(context)
    {
    }

    void Read()
    {
        buffer.count = stream->ReadLong();
        buffer.elemsize = stream->ReadWord();
        buffer.flags = stream->ReadLong() & ~e3_ITEMFLAG_COUNTED;
        if (buffer.flags & (LISTS | MATERIALS))
            buffer.elemsize = sizeof(void*);
        while (stream->CanReadChunk()) {
            int size = 0;
            const int form = stream->OpenChunk(&size);
            const RULE* const rule = FindRule(form);
            if (rule && Fits(*rule, size)) {
                if (rule->isFront)
                    ReadFront(form);
                else if (MakeElements())
                    ReadElements(form, static_cast<uint32_t>(size));
            } else if (context && (form < FORM_SIZEBUFFER || form > FORM_NORMALS)) {
                context->Message(nullptr, L"Unknown CHUNK: id: %d , size:%d", form, size);
            }
            stream->CloseChunk();
        }
        // Only lists may come without data: then each one is missing.
        if (!buffer.data && !(buffer.flags & LISTS && MakeElements()))
            buffer.count = 0;
    }

private:
    const RULE* FindRule(int form) const
    {
        const uint32_t kind = buffer.flags & (LISTS | MATERIALS | FLOATS);
        const bool isWhole = buffer.elemsize && (!kind || buffer.elemsize % sizeof(float) == 0);
        for (const RULE& rule : RULES)
            if (rule.form == form && rule.kind == kind &&
                (rule.elemsize == ANY ? isWhole : rule.elemsize == buffer.elemsize))
                return &rule;
        return nullptr;
    }

    bool Fits(const RULE& rule, int size) const
    {
        const double each = rule.elemsize == ANY ? rule.each * buffer.elemsize : rule.each;
        return size >= rule.fixed + each * buffer.count;
    }

    bool MakeElements()
    {
        return buffer.data || (stream->Grant(buffer.count, buffer.elemsize) &&
                               buffer.SetSize(buffer.count) > 0 && buffer.data);
    }

    // Lists that exist keep their lengths.
    void ReadFront(int form)
    {
        if (form == FORM_OBJECT) {
            materials.push_back(e3GetLink<e3_MATERIAL>(stream, context).get());
        } else if (buffer.data) {
            return;
        } else if (form == FORM_FIXEDSIZE) {
            buffer.fixedsize = stream->ReadWord();
        } else {
            e3_PTR<e3_VBUFFER> sizes = e3GetReference<e3_VBUFFER>(stream, context);
            const bool areSizes = sizes && !(sizes->flags & (LISTS | MATERIALS | FLOATS)) &&
                                  sizes->elemsize == sizeof(uint16_t) &&
                                  sizes->count >= buffer.count;
            if (areSizes)
                buffer.sizebuffer = std::move(sizes);
        }
    }

    BYTES ReadBytes(uint32_t size)
    {
        BYTES bytes(size);
        stream->Read(bytes.data(), static_cast<int>(size));
        return bytes;
    }

    void ReadCoded(uint32_t size, void* values, uint32_t n, bool wide)
    {
        const BYTES bytes = ReadBytes(size);
        DecompressUINTs(n, bytes.data(), size, values, wide);
    }

    NUMBERS ReadNarrow(size_t n, int size)
    {
        if (size == 1) {
            const BYTES bytes = ReadBytes(static_cast<uint32_t>(n));
            return NUMBERS(bytes.begin(), bytes.end());
        }
        if (size == sizeof(uint16_t)) {
            WORDS words(n);
            stream->_ReadData(words.data(), static_cast<int>(n), size);
            return NUMBERS(words.begin(), words.end());
        }
        NUMBERS numbers(n);
        stream->_ReadData(numbers.data(), static_cast<int>(n), size);
        return numbers;
    }

    void ReadElements(int form, uint32_t size)
    {
        const uint32_t count = buffer.count;
        const uint32_t components = buffer.elemsize / sizeof(float);
        const std::span floats(static_cast<float*>(buffer.data), size_t(count) * components);
        auto* const values = static_cast<uint32_t*>(buffer.data);
        switch (form) {
        case FORM_OBJECTINDICES:
        case FORM_CODEDOBJECTS:
            ReadMaterials(form, size);
            break;
        case FORM_FLOATS8:
            std::ranges::transform(ReadBytes(static_cast<uint32_t>(floats.size())), floats.begin(),
                                   [](uint8_t byte) { return byte / 255.0f; });
            break;
        case FORM_FLOATS16:
            std::ranges::transform(ReadNarrow(floats.size(), sizeof(uint16_t)), floats.begin(),
                                   [](uint32_t word) { return word / 65535.0f; });
            break;
        case FORM_CHANNELS:
            for (uint32_t c = 0; c < components; ++c)
                ReadExactChannel(floats.data() + c, components);
            break;
        case FORM_CHANNELS16:
        case FORM_CODEDCHANNELS:
            for (uint32_t c = 0; c < components; ++c)
                ReadChannel(floats.data() + c, components, form == FORM_CHANNELS16);
            break;
        case FORM_NORMALS:
        case FORM_NORMALS32:
        case FORM_CODEDNORMALS:
            ReadNormals(form, size);
            break;
        case FORM_LISTS8:
        case FORM_LISTS16:
        case FORM_LISTS32:
        case FORM_CODEDLISTS:
            ReadLists(form, size);
            break;
        case FORM_CODEDVALUES:
            ReadCoded(size, buffer.data, count, buffer.elemsize == sizeof(uint32_t));
            break;
        case FORM_CONSTANT:
            std::fill_n(values, count, stream->ReadLong());
            break;
        case FORM_OFFSETS8:
        case FORM_OFFSETS16: {
            const uint32_t base = stream->ReadLong();
            std::ranges::transform(ReadNarrow(count, form == FORM_OFFSETS8 ? 1 : 2), values,
                                   [base](uint32_t offset) { return base + offset; });
            break;
        }
        case FORM_RAW:
            if (buffer.flags & FLOATS)
                stream->_ReadData(floats.data(), static_cast<int>(floats.size()), sizeof(float));
            else
                MoveRaw(stream, buffer,
                        [&](int n, int each) { stream->_ReadData(buffer.data, n, each); });
            break;
        }
    }

    void ReadMaterials(int form, uint32_t size)
    {
        NUMBERS indices(buffer.count);
        if (form == FORM_OBJECTINDICES)
            stream->_ReadData(indices.data(), static_cast<int>(buffer.count), sizeof(uint32_t));
        else
            ReadCoded(size, indices.data(), buffer.count, true);
        std::ranges::transform(indices, static_cast<e3_MATERIAL**>(buffer.data),
                               [this](uint32_t index) {
                                   return index < materials.size() ? materials[index] : nullptr;
                               });
    }

    void ReadExactChannel(float* first, uint32_t stride)
    {
        float block[BLOCK];
        for (uint32_t begin = 0; begin < buffer.count; begin += BLOCK) {
            const uint32_t size = std::min(BLOCK, buffer.count - begin);
            stream->_ReadData(block, static_cast<int>(size), sizeof(float));
            float* const to = first + size_t(begin) * stride;
            for (uint32_t i = 0; i < size; ++i)
                to[size_t(i) * stride] = block[i];
        }
    }

    // The old form has no mode.
    void ReadChannel(float* first, uint32_t stride, bool isOld)
    {
        const uint32_t count = buffer.count;
        uint8_t mode = CHANNEL_WORDS;
        if (!isOld)
            stream->Read(&mode, sizeof mode);
        if (mode == CHANNEL_FLOATS)
            return ReadExactChannel(first, stride);
        const auto set = [&](const auto& value) {
            for (uint32_t i = 0; i < count; ++i)
                first[size_t(i) * stride] = static_cast<float>(value(i));
        };
        const float min = stream->ReadFloat();
        const float max = mode == CHANNEL_CONSTANT ? min : stream->ReadFloat();
        const double extent = max - min;
        if (mode == CHANNEL_CONSTANT || (isOld && !(max > min))) {
            set([&](uint32_t) { return min; });
        } else if (mode == CHANNEL_WORDS) {
            const NUMBERS words = ReadNarrow(count, sizeof(uint16_t));
            set([&](uint32_t i) { return min + extent * words[i] / 65535; });
        } else if (mode == CHANNEL_CODED) {
            const uint32_t steps = stream->ReadLong();
            const uint32_t size = stream->ReadLong();
            if (!steps || size > static_cast<uint32_t>(stream->GetCurrentChunkSize()))
                return;
            NUMBERS codes(count);
            ReadCoded(size, codes.data(), count, true);
            const double step = extent / steps;
            set([&](uint32_t i) { return min + codes[i] * step; });
        }
    }

    void ReadNormals(int form, uint32_t size)
    {
        const uint32_t count = buffer.count;
        auto* const normals = static_cast<POINT3D*>(buffer.data);
        if (form == FORM_NORMALS32) {
            const NUMBERS codes = ReadNarrow(count, sizeof(uint32_t));
            for (uint32_t i = 0; i < count; ++i)
                normals[i].DecodeNormal(codes[i], NORMALSTEPS32);
            return;
        }
        const uint32_t steps = stream->ReadLong();
        WORDS codes(2 * size_t(count));
        if (form == FORM_NORMALS)
            stream->_ReadData(codes.data(), static_cast<int>(codes.size()), sizeof(uint16_t));
        else
            ReadCoded(size - sizeof steps, codes.data(), static_cast<uint32_t>(codes.size()),
                      false);
        for (uint32_t i = 0; steps && i < count; ++i)
            normals[i].DecodeNormal(codes[i] | static_cast<uint32_t>(codes[count + i]) << 16,
                                    steps);
    }

    // All lists of the buffer are one piece of its arena.
    void ReadLists(int form, uint32_t size)
    {
        const uint32_t count = buffer.count;
        auto* const lists = static_cast<e3_FACE*>(buffer.data);
        uint64_t total = 0;
        for (uint32_t i = 0; i < count; ++i)
            total += buffer.GetListSize(i);
        const uint64_t bytes = total * sizeof(uint32_t);
        if (!total || bytes > std::numeric_limits<uint32_t>::max() ||
            !stream->Grant(total, sizeof(uint32_t)) || !buffer.GetArena())
            return;
        auto* memory =
            static_cast<uint32_t*>(buffer.GetArena()->GetMem(static_cast<uint32_t>(bytes)));
        if (!memory)
            return;
        if (form == FORM_CODEDLISTS) {
            const BYTES coded = ReadBytes(size);
            const uint16_t* const sizes =
                buffer.sizebuffer ? static_cast<uint16_t*>(buffer.sizebuffer->data) : nullptr;
            DecompressIndices(count, coded.data(), size, lists, sizes, buffer.fixedsize, memory);
            return;
        }

        const int width = form == FORM_LISTS8 ? 1 : form == FORM_LISTS16 ? 2 : 4;
        const uint32_t missing = std::numeric_limits<uint32_t>::max() >> (32 - 8 * width);
        const uint32_t base = form == FORM_LISTS32 ? 0 : stream->ReadLong();
        const uint32_t front = form == FORM_LISTS32 ? 0 : sizeof base;
        const NUMBERS numbers = ReadNarrow((size - front) / width, width);
        size_t from = 0;
        for (uint32_t i = 0; i < count && from < numbers.size(); ++i) {
            lists[i] = nullptr;
            const uint32_t length = buffer.GetListSize(i);
            if (numbers[from] == missing) {
                ++from;
                continue;
            }
            if (!length || from + length > numbers.size())
                break;
            lists[i] = memory;
            for (uint32_t k = 0; k < length; ++k)
                *memory++ = numbers[from++] + base;
        }
    }

    e3_VBUFFER& buffer;
    e3_STREAM* const stream;
    e3_CONTEXT* const context;
    std::vector<e3_MATERIAL*> materials;
};

} // namespace

E3RESULT E3_VBUFFER::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    return WRITER(*this, stream, context).Write();
}

// Whoever has the elements of a buffer knows their addresses, so they are never read again.
E3RESULT E3_VBUFFER::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    if (!users && !data)
        READER(*this, stream, context).Read();
    return 1;
}
