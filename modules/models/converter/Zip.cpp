#include "Zip.h"

#include "Protocol.h"

#include <algorithm>
#include <filesystem>
#include <stdexcept>
#include <zip.h>

namespace
{

// Null when this program's input isn't an archive.
zip_t* GetArchive()
{
    static const std::string input = "/proc/self/fd/" + std::to_string(CONVERTER_INPUT);
    static zip_t* const archive = zip_open(input.c_str(), ZIP_RDONLY, nullptr);
    return archive;
}

} // namespace

std::string FindZipped(std::string_view ending)
{
    zip_t* const archive = GetArchive();
    const zip_int64_t count = archive ? zip_get_num_entries(archive, 0) : 0;
    for (zip_int64_t i = 0; i < count; ++i)
        if (const char* const name = zip_get_name(archive, i, 0);
            name && std::string_view(name).ends_with(ending))
            return name;
    return {};
}

std::string Unzip(const std::string& name)
{
    zip_t* const archive = GetArchive();
    const std::string place = std::filesystem::path(name).lexically_normal().relative_path();
    const zip_int64_t number =
        archive ? zip_name_locate(archive, place.c_str(), ZIP_FL_NOCASE) : -1;
    zip_file_t* const file = number < 0 ? nullptr : zip_fopen_index(archive, number, 0);
    std::string bytes;
    size_t piece = 1 << 20;
    if (zip_stat_t status; file && !zip_stat_index(archive, number, 0, &status)) {
        piece = 1 + std::min<size_t>(piece - 1, status.size);
        bytes.reserve(status.size + piece); // if the archive is right
    }
    for (zip_int64_t count = file ? 1 : 0; count > 0;) {
        const size_t size = bytes.size();
        bytes.resize(size + piece);
        count = zip_fread(file, &bytes[size], piece);
        if (count < 0)
            throw std::runtime_error("it is damaged");
        bytes.resize(size + count);
    }
    if (file)
        zip_fclose(file);
    return bytes;
}
