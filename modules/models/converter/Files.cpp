#include "Files.h"

#include "Foundation/E3GCMemory.h"
#include "Keep.h"
#include "Protocol.h"

#include <algorithm>
#include <assimp/MemoryIOWrapper.h>
#include <charconv>
#include <climits>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>
#include <strings.h>
#include <sys/resource.h>
#include <unordered_map>
#include <utility>

namespace fs = std::filesystem;

namespace
{

struct IGNORESCASE {
    bool operator()(const std::string& a, const std::string& b) const
    {
        return strcasecmp(a.c_str(), b.c_str()) < 0;
    }
};

// Reads each folder once: a model can name thousands of pictures that aren't there.
fs::path FindIgnoringCase(const fs::path& folder, const fs::path& name)
{
    static std::map<fs::path, std::set<std::string, IGNORESCASE>> folders;
    const auto [place, isNew] = folders.try_emplace(folder);
    std::set<std::string, IGNORESCASE>& names = place->second;
    if (isNew) {
        std::error_code error;
        for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
             entry.increment(error))
            names.insert(entry->path().filename());
    }
    const auto found = names.find(name);
    return found == names.end() ? fs::path() : folder / *found;
}

// Asks for each file and folder once: it may lie far away, on a slow network.
fs::path FindPart(const fs::path& folder, const fs::path& name)
{
    static std::unordered_map<std::string, fs::path> known;
    const fs::path written = folder / name; // an absolute way begins anew
    const auto [place, isNew] = known.try_emplace(written);
    std::error_code ignored;
    if (isNew)
        place->second = fs::exists(written, ignored) ? written : FindIgnoringCase(folder, name);
    return place->second;
}

// Empty when there is no such file, or no folder.
fs::path Follow(fs::path folder, const fs::path& way)
{
    for (const fs::path& part : way)
        if (folder.empty() || (folder = FindPart(folder, part)).empty())
            return {};
    std::error_code ignored;
    return fs::is_regular_file(folder, ignored) ? folder : fs::path();
}

// "Tr 1" is glass for some programs and stone for others, so the line becomes a comment, as it is
// for most readers. They go by "d", which means one thing. Of "aniso" Assimp reads a number too
// early, and refuses the file.
void DropMisleadingLines(std::span<char> letters)
{
    constexpr std::string_view STARTS[] = {"Tr ", "Tr\t", "aniso"};
    const std::string_view text(letters.data(), letters.size());
    for (size_t line = 0; line < text.size(); line = text.find('\n', line)) {
        line = text.find_first_not_of(" \t\r\n", line);
        const std::string_view rest = text.substr(std::min(line, text.size()));
        if (std::ranges::any_of(STARTS, [=](auto start) { return rest.starts_with(start); }))
            letters[line] = '#';
    }
}

// Assimp would read the clips of FBX files all the same. They are hidden in its own copy, since a
// second one would take as much memory as the file.
class WithoutClips final : public Assimp::MemoryIOStream
{
public:
    using MemoryIOStream::MemoryIOStream;

    size_t Read(void* to, size_t size, size_t count) override
    {
        // In files of text, and in packed ones.
        constexpr std::string_view CLIPS[] = {"AnimationStack:", "\16AnimationStack"};
        const size_t got = MemoryIOStream::Read(to, size, count);
        char* const letters = static_cast<char*>(to);
        const std::string_view text(letters, size * got);
        for (const std::string_view name : CLIPS)
            for (size_t at = 0; (at = text.find(name, at)) != text.npos;)
                letters[at + 1] = '_';
        return got;
    }
};

constexpr const char* PICTUREFOLDERS[] = {"textures", "texture", "materials/textures",
                                          "maps",     "images",  "tex"};

// People convert pictures that other programs don't read, and forget to tell the model.
std::string GetConvertedName(const fs::path& name)
{
    constexpr std::pair<const char*, const char*> ENDINGS[] = {
        {".tga", ".png"}, {".tif", ".png"}, {".tiff", ".png"}, {".psd", ".png"},
        {".dds", ".png"}, {".bmp", ".png"}, {".png", ".jpg"}};
    for (const auto& [from, to] : ENDINGS)
        if (!strcasecmp(name.extension().c_str(), from))
            return fs::path(name).replace_extension(to);
    return {};
}

// Of pictures that the system can't read. They may still lie beside the converted ones.
bool IsUnreadable(const fs::path& name)
{
    const std::string ending = name.extension();
    return !strcasecmp(ending.c_str(), ".dds") || !strcasecmp(ending.c_str(), ".psd");
}

std::set<std::string> missing; // names of files

// Some damaged files keep Assimp busy for ever. The time of the processor grows with all that is
// read, and for small files it is soon over.
void GiveTime(size_t bytes)
{
    constexpr rlim_t SECONDS = 5, SECONDSPERMEGABYTE = 20;
    static size_t opened = 0;
    opened += bytes;
    rlimit time = {};
    getrlimit(RLIMIT_CPU, &time);
    time.rlim_cur = std::min(SECONDS + (SECONDSPERMEGABYTE * opened >> 20), time.rlim_max);
    setrlimit(RLIMIT_CPU, &time);
}

std::span<const char> DecodeBase64(std::string_view text)
{
    constexpr std::string_view DIGITS =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::array<uint8_t, 256> values = {};
    for (size_t i = 0; i < DIGITS.size(); ++i)
        values[uint8_t(DIGITS[i])] = uint8_t(i);
    text = text.substr(0, text.find('='));
    e3_LARGEARRAY<char> bytes(text.size() * 3 / 4);
    size_t next = 0;
    uint32_t bits = 0, count = 0;
    for (const char digit : text) {
        bits = bits << 6 | values[uint8_t(digit)];
        count += 6;
        if (count >= 8)
            bytes[next++] = char(bits >> (count -= 8));
    }
    return Keep(std::move(bytes));
}

} // namespace

std::string DecodeAddress(const std::string& name)
{
    std::string text;
    for (size_t i = 0; i < name.size(); ++i) {
        uint8_t letter = 0;
        const char* const digits = name.data() + i + 1;
        if (name[i] == '%' && i + 2 < name.size() &&
            std::from_chars(digits, digits + 2, letter, 16).ptr == digits + 2) {
            text += char(letter);
            i += 2;
        } else {
            text += name[i];
        }
    }
    return text;
}

std::span<const char> GetEmbedded(std::string_view uri)
{
    const size_t comma = uri.find(',');
    if (!uri.starts_with("data:") || comma == uri.npos)
        return {};
    return DecodeBase64(uri.substr(comma + 1));
}

void GiveMemory(uint64_t bytes)
{
    rlimit memory = {};
    getrlimit(RLIMIT_AS, &memory);
    const rlim_t more = memory.rlim_cur + bytes;
    memory.rlim_cur = std::clamp(more, memory.rlim_cur, memory.rlim_max); // it may have no end
    setrlimit(RLIMIT_AS, &memory);
}

ModelFiles::ModelFiles(std::string model, std::span<const char> bytes, std::string folder)
    : model(std::move(model)), bytes(bytes), folder(std::move(folder))
{
    GiveTime(bytes.size());
    std::error_code ignored;
    const fs::path file = fs::path(this->folder) / this->model;
    if (!this->folder.empty() && fs::is_symlink(file, ignored))
        linkedFolder = fs::weakly_canonical(file, ignored).parent_path();
}

// LWS scenes only ask for their objects, in several places, and do without those that aren't there.
bool ModelFiles::Exists(const char* name) const
{
    const bool isThere = model == name || !Find(name).empty();
    if (!strcasecmp(fs::path(name).extension().c_str(), ".lwo"))
        NoteMissing(name, isThere);
    return isThere;
}

Assimp::IOStream* ModelFiles::Open(const char* name, const char* mode)
{
    if (strpbrk(mode, "wa+"))
        return nullptr;
    if (model == name) {
        const auto* const start = reinterpret_cast<const uint8_t*>(bytes.data());
        if (model.ends_with(".fbx"))
            return new WithoutClips(start, bytes.size());
        return new Assimp::MemoryIOStream(start, bytes.size());
    }
    const std::string path = Find(name);
    Assimp::IOStream* const file = path.empty() ? nullptr : disk.Open(path.c_str(), mode);
    if (file) {
        const size_t size = file->FileSize();
        GiveTime(size);
        static std::set<std::string> known; // a model can name one file any number of times
        if (known.insert(path).second)
            GiveMemory(CONVERTER_MEMORYPERBYTE * size);
        if (!strcasecmp(fs::path(path).extension().c_str(), ".mtl")) {
            auto* const text = new uint8_t[size]; // the stream deletes it
            const size_t length = file->Read(text, 1, size);
            delete file;
            DropMisleadingLines({reinterpret_cast<char*>(text), length});
            return new Assimp::MemoryIOStream(text, length, true);
        }
    }
    NoteMissing(name, file);
    return file;
}

std::vector<std::string_view> ModelFiles::GetMissing() { return {missing.begin(), missing.end()}; }

std::string ModelFiles::Find(std::string name, const std::string& beside) const
{
    if (folder.empty() || name.empty() || name.size() > PATH_MAX) // such as a picture in an address
        return {};
    name.erase(name.find_last_not_of(" \t") + 1); // some lines of text end with blanks
    std::ranges::replace(name, '\\', '/');
    if (IsUnreadable(name))
        if (std::string converted = Find(GetConvertedName(name), beside); !converted.empty())
            return converted;
    const auto find = [&](const fs::path& way) {
        for (const std::string* const place : {&beside, &linkedFolder, &folder})
            if (fs::path found = Follow(*place, way); !found.empty())
                return found;
        return fs::path();
    };
    // The model may come from another machine, so the end of the way is tried as well.
    size_t start = 0;
    do {
        if (const fs::path found = find(name.substr(start)); !found.empty())
            return found;
        start = name.find('/', start) + 1;
    } while (start);
    // Packages keep pictures in a folder of their own, beside the model or beside its folder.
    const fs::path own = fs::path(name).filename();
    for (const fs::path place : {"", ".."})
        for (const char* const pictures : PICTUREFOLDERS)
            if (const fs::path found = find(place / pictures / own); !found.empty())
                return found;
    const std::string decoded = DecodeAddress(name);
    return Find(decoded != name ? decoded : GetConvertedName(name), beside);
}

void ModelFiles::NoteMissing(const std::string& name, bool isThere) const
{
    const std::string own = name.substr(name.find_last_of("/\\") + 1);
    if (isThere)
        missing.erase(own);
    else if (!own.empty() && Mentions(own))
        missing.insert(own);
}

bool ModelFiles::Mentions(std::string_view text) const
{
    return memmem(bytes.data(), bytes.size(), text.data(), text.size());
}
