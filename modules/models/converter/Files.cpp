#include "Files.h"

#include <algorithm>
#include <assimp/MemoryIOWrapper.h>
#include <cstring>
#include <filesystem>
#include <strings.h>
#include <utility>

namespace fs = std::filesystem;

namespace
{

bool IsFile(const fs::path& path)
{
    std::error_code ignored;
    return fs::is_regular_file(path, ignored);
}

fs::path FindIgnoringCase(const fs::path& folder, const std::string& name)
{
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
        if (!strcasecmp(entry->path().filename().c_str(), name.c_str()) && IsFile(entry->path()))
            return entry->path();
    return {};
}

} // namespace

ModelFiles::ModelFiles(std::string model, std::span<const char> bytes, std::string folder)
    : model(std::move(model)), bytes(bytes), folder(std::move(folder))
{
}

bool ModelFiles::Exists(const char* name) const { return model == name || !Find(name).empty(); }

Assimp::IOStream* ModelFiles::Open(const char* name, const char* mode)
{
    if (strpbrk(mode, "wa+"))
        return nullptr;
    if (model == name)
        return new Assimp::MemoryIOStream(reinterpret_cast<const uint8_t*>(bytes.data()),
                                          bytes.size());
    const std::string path = Find(name);
    return path.empty() ? nullptr : disk.Open(path.c_str(), mode);
}

std::string ModelFiles::Find(std::string name) const
{
    if (folder.empty() || name.empty())
        return {};
    std::ranges::replace(name, '\\', '/');
    const fs::path written = fs::path(folder) / name; // an absolute name stays as it is
    const fs::path beside = fs::path(folder) / written.filename();
    for (const fs::path& path : {written, beside})
        if (IsFile(path))
            return path;
    for (const fs::path& path : {written, beside})
        if (const fs::path found = FindIgnoringCase(path.parent_path(), path.filename());
            !found.empty())
            return found;
    return {};
}

bool ModelFiles::Mentions(std::string_view text) const
{
    return memmem(bytes.data(), bytes.size(), text.data(), text.size());
}
