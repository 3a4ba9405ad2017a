// Some formats are archives: names of files, and what is in them.
#pragma once

#include <string>
#include <utility>
#include <vector>
#include <zip.h>

inline void WriteArchive(const std::string& file,
                         const std::vector<std::pair<const char*, std::string>>& parts)
{
    zip_t* const zip = zip_open(file.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
    for (const auto& [name, text] : parts)
        zip_file_add(zip, name, zip_source_buffer(zip, text.data(), text.size(), 0), 0);
    zip_close(zip);
}
