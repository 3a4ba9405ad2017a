#include "GltfFile.h"

#include "common/Saturate.h"
#include "Files.h"
#include "Foundation/E3GCWorkers.h"
#include "Keep.h"
#include "Model.h"
#include "Protocol.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <limits>
#include <memory>
#include <stdexcept>
#include <string>
#include <sys/mman.h>
#include <type_traits>
#include <unistd.h>

namespace
{

// --- Bytes

uint32_t TakeWord(std::span<const char>& bytes)
{
    uint32_t word = 0;
    const size_t size = std::min(bytes.size(), sizeof word);
    std::ranges::copy(bytes.first(size), reinterpret_cast<char*>(&word));
    bytes = bytes.subspan(size);
    return word;
}

// Binary files have chunks: the text, then the bytes of the first buffer.
struct CHUNKS {
    explicit CHUNKS(std::span<const char> file)
    {
        constexpr uint32_t MARK = 0x46546C67, TEXT = 0x4E4F534A, BINARY = 0x004E4942;
        std::span<const char> rest = file;
        if (TakeWord(rest) != MARK) {
            text = file;
            return;
        }
        isVersion1 = TakeWord(rest) == 1;
        TakeWord(rest); // the size of the file
        while (!rest.empty()) {
            const size_t size = TakeWord(rest);
            const uint32_t type = TakeWord(rest);
            const std::span<const char> chunk = rest.first(std::min(size, rest.size()));
            if (type == TEXT)
                text = chunk;
            else if (type == BINARY)
                bytes = chunk;
            rest = rest.subspan(chunk.size());
        }
    }

    bool isVersion1 = false;
    std::span<const char> text, bytes;
};

// The model may use a small piece of a large file, so it isn't copied.
std::span<const char> ReadFile(std::string_view uri, ModelFiles& files)
{
    const std::string name(uri);
    const std::unique_ptr<Assimp::IOStream> file(files.Open(name.c_str(), "rb"));
    if (!file)
        throw std::runtime_error('"' + name + "\" is missing");
    const size_t size = file->FileSize();
    if (!size)
        return {};
    const int handle = open(files.Find(name).c_str(), O_RDONLY);
    void* const bytes = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, handle, 0);
    close(handle);
    if (bytes == MAP_FAILED)
        throw std::bad_alloc();
    return {static_cast<const char*>(bytes), size};
}

// --- Numbers

// Calls with a number of the type.
auto WithType(uint64_t type, const auto& work)
{
    switch (type) {
    case GLTF_INT8:
        return work(int8_t());
    case GLTF_UINT8:
        return work(uint8_t());
    case GLTF_INT16:
        return work(int16_t());
    case GLTF_UINT16:
        return work(uint16_t());
    case GLTF_UINT32:
        return work(uint32_t());
    case GLTF_FLOAT32:
        return work(float());
    default:
        throw std::runtime_error("it has numbers of an unknown type");
    }
}

size_t GetWidth(std::string_view type)
{
    constexpr std::pair<std::string_view, size_t> WIDTHS[] = {
        {"SCALAR", 1}, {"VEC2", 2}, {"VEC3", 3}, {"VEC4", 4}, {"MAT4", 16}};
    const auto* const found =
        std::ranges::find(WIDTHS, type, &std::pair<std::string_view, size_t>::first);
    if (found == std::end(WIDTHS))
        throw std::runtime_error("it has elements of an unknown type");
    return found->second;
}

// -0 becomes 0.
template<class Number, class Raw> Number Convert(Raw raw, bool isNormalized)
{
    if constexpr (std::is_integral_v<Number> && std::is_integral_v<Raw>)
        return Number(raw);
    else if constexpr (std::is_integral_v<Number>)
        return Saturate<Number>(raw);
    else if (std::is_integral_v<Raw> && isNormalized)
        return std::max(Number(raw) / Number(std::numeric_limits<Raw>::max()), Number(-1));
    else
        return Number(raw) + 0;
}

template<class Number>
void Copy(std::span<Number> to, size_t width, const auto& from,
          std::span<const uint32_t> which = {})
{
    const size_t count = from.bytes.empty() ? 0 : from.count, used = std::min(width, from.width);
    WithType(from.type, [&]<class Raw>(Raw) {
        e3Parallel(uint32_t(to.size() / width), E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (size_t i = begin; i < end; ++i) {
                Number* const element = &to[i * width];
                const size_t place = which.empty() ? i : which[i];
                if (place >= count) {
                    std::fill_n(element, width, Number());
                    continue;
                }
                for (size_t n = 0; n < used; ++n) {
                    Raw raw;
                    memcpy(&raw, &from.bytes[place * from.step + n * sizeof raw], sizeof raw);
                    element[n] = Convert<Number>(raw, from.isNormalized);
                }
                for (size_t n = used; n < width; ++n)
                    element[n] = n == 3;
            }
        });
    });
}

} // namespace

// --- The file

void GLTFFILE::Parse(std::span<const char> bytes)
{
    constexpr std::string_view MARK = "\xEF\xBB\xBF"; // of UTF-8; some editors write it
    std::string text;
    text.reserve(bytes.size() + simdjson::SIMDJSON_PADDING); // or the parser copies it
    text.assign(bytes.begin(), bytes.end());
    if (text.starts_with(MARK))
        text.erase(0, MARK.size());
    simdjson::dom::element tree;
    simdjson::error_code error = parser.parse(text).get(tree);
    if (error == simdjson::UTF8_ERROR) { // some programs write names as their machine has them
        std::ranges::replace_if(
            text, [](uint8_t letter) { return letter > 127; }, '_');
        error = parser.parse(text).get(tree);
    }
    if (error == simdjson::MEMALLOC)
        throw std::bad_alloc();
    if (error)
        throw std::runtime_error("it is damaged");
    root = GLTFVALUE("glTF", tree);
}

GLTFFILE::GLTFFILE(std::span<const char> bytes, ModelFiles& files)
{
    const CHUNKS chunks(bytes);
    if (!chunks.isVersion1)
        Parse(chunks.text);
    if (IsVersion1())
        return;
    for (const char* const name :
         {"accessors", "animations", "buffers", "bufferViews", "cameras", "images", "materials",
          "meshes", "nodes", "samplers", "scenes", "skins", "textures"})
        lists[name] = root[name].GetItems();
    lists["lights"] = root["extensions"]["KHR_lights_punctual"]["lights"].GetItems();
    for (const GLTFVALUE& buffer : GetList("buffers")) {
        const std::string_view uri = buffer["uri"].GetText();
        if (buffer["extensions"]["EXT_meshopt_compression"]["fallback"].GetFlag())
            buffers.emplace_back(); // for programs that can't unpack
        else if (!uri.empty())
            buffers.push_back(uri.starts_with("data:") ? GetEmbedded(uri) : ReadFile(uri, files));
        else
            buffers.push_back(buffers.empty() ? chunks.bytes : std::span<const char>());
    }
    const auto packs = [](const GLTFVALUE& extension) {
        return extension.GetText().ends_with("_compression");
    };
    if (std::ranges::any_of(root["extensionsUsed"].GetItems(), packs))
        for (const std::span<const char> buffer : buffers)
            GiveMemory(CONVERTER_MEMORYPERPACKEDBYTE * buffer.size());
    for (uint32_t i = 0; i < GetList("bufferViews").size(); ++i)
        if (const GLTFVALUE packed = At("bufferViews", i)["extensions"]["EXT_meshopt_compression"])
            views[i] = UnpackView(packed);
}

bool GLTFFILE::IsVersion1() const { return !root || root["nodes"].HasMembers(); }

const GLTFVALUE& GLTFFILE::At(std::string_view list, uint32_t index) const
{
    const std::vector<GLTFVALUE>& items = GetList(list);
    if (index >= items.size())
        throw std::runtime_error("one of its \"" + std::string(list) + "\" is missing");
    return items[index];
}

std::span<const char> GLTFFILE::GetView(uint32_t number) const
{
    const auto found = views.find(number);
    return found == views.end() ? GetBytes(At("bufferViews", number)) : found->second;
}

std::span<const char> GLTFFILE::GetBytes(const GLTFVALUE& place) const
{
    const uint32_t buffer = place["buffer"].GetIndex();
    At("buffers", buffer);
    const uint64_t offset = place["byteOffset"].GetSize(), size = place["byteLength"].GetSize();
    if (offset > buffers[buffer].size() || size > buffers[buffer].size() - offset)
        throw std::runtime_error("a part of it is missing");
    return buffers[buffer].subspan(offset, size);
}

// --- Elements

GLTFFILE::NUMBERS GLTFFILE::Find(uint32_t accessor) const
{
    if (const auto found = unpacked.find(accessor); found != unpacked.end())
        return found->second;
    const GLTFVALUE& from = At("accessors", accessor);
    NUMBERS numbers;
    numbers.type = from["componentType"].GetSize();
    numbers.width = GetWidth(from["type"].GetText());
    numbers.count = from["count"].GetSize();
    numbers.isNormalized = from["normalized"].GetFlag();
    if (numbers.count > INT32_MAX)
        throw std::runtime_error("it has too many elements");
    return Locate(numbers, from);
}

// The place names a view and how far from its start they are.
GLTFFILE::NUMBERS GLTFFILE::Locate(NUMBERS numbers, const GLTFVALUE& place) const
{
    const uint32_t number = place["bufferView"].GetIndex();
    if (number == MODEL_NONE || !numbers.count)
        return numbers;
    const std::span<const char> view = GetView(number);
    const uint64_t offset = place["byteOffset"].GetSize();
    const size_t size =
        numbers.width * WithType(numbers.type, [](auto number) { return sizeof number; });
    const uint64_t step = At("bufferViews", number)["byteStride"].GetSize();
    numbers.step = step ? step : size;
    if (offset > view.size() || size > view.size() - offset ||
        numbers.count - 1 > (view.size() - offset - size) / numbers.step)
        throw std::runtime_error("a part of it is missing");
    numbers.bytes = view.subspan(offset);
    return numbers;
}

template<class Number>
void GLTFFILE::Read(std::span<Number> to, size_t width, uint32_t accessor,
                    std::span<const uint32_t> which) const
{
    const NUMBERS numbers = Find(accessor);
    const GLTFVALUE sparse = At("accessors", accessor)["sparse"]; // elements with other values
    if (sparse && !which.empty()) {
        const e3_LARGEARRAY<Number> all = ReadAll<Number>(accessor, width);
        for (size_t i = 0; i < to.size(); ++i) {
            const size_t place = which[i / width] * width + i % width;
            to[i] = place < all.size() ? all[place] : Number();
        }
        return;
    }
    Copy(to, width, numbers, which);
    if (!sparse)
        return;
    NUMBERS values = numbers, places;
    places.type = sparse["indices"]["componentType"].GetSize();
    places.count = values.count = std::min(sparse["count"].GetSize(), numbers.count);
    e3_LARGEARRAY<uint32_t> indices(places.count);
    Copy(std::span(indices), 1, Locate(places, sparse["indices"]));
    e3_LARGEARRAY<Number> changed(values.count * width);
    Copy(std::span(changed), width, Locate(values, sparse["values"]));
    for (size_t i = 0; i < indices.size(); ++i)
        if (indices[i] < to.size() / width)
            std::copy_n(&changed[i * width], width, &to[indices[i] * width]);
}

template void GLTFFILE::Read(std::span<float>, size_t, uint32_t, std::span<const uint32_t>) const;
template void GLTFFILE::Read(std::span<uint32_t>, size_t, uint32_t,
                             std::span<const uint32_t>) const;
