#include "Zip.h"

#include "../Protocol.h"

#include <stdexcept>
#include <zip.h>

std::string Unzip(const std::string& name)
{
    constexpr size_t PIECE = 1 << 20;
    static const std::string input = "/proc/self/fd/" + std::to_string(CONVERTER_INPUT);
    static zip_t* const archive = zip_open(input.c_str(), ZIP_RDONLY, nullptr);
    const char* const wanted = name.c_str() + name.starts_with('/');
    const zip_int64_t number = !archive  ? -1
                               : *wanted ? zip_name_locate(archive, wanted, ZIP_FL_NOCASE)
                                         : 0;
    zip_file_t* const file = number < 0 ? nullptr : zip_fopen_index(archive, number, 0);
    std::string bytes;
    if (zip_stat_t status; file && !zip_stat_index(archive, number, 0, &status))
        bytes.reserve(status.size + PIECE); // if the archive is right
    for (zip_int64_t count = file ? 1 : 0; count > 0;) {
        const size_t size = bytes.size();
        bytes.resize(size + PIECE);
        count = zip_fread(file, &bytes[size], PIECE);
        if (count < 0)
            throw std::runtime_error("it is damaged");
        bytes.resize(size + count);
    }
    if (file)
        zip_fclose(file);
    return bytes;
}
