#include "DxfFile.h"

#include <algorithm>

namespace
{

std::string_view TakeLine(std::string_view& text, char end)
{
    const size_t size = std::min(text.find(end), text.size());
    const std::string_view line = text.substr(0, size);
    text.remove_prefix(std::min(size + 1, text.size()));
    constexpr std::string_view BLANKS = " \t\r";
    const size_t start = std::min(line.find_first_not_of(BLANKS), line.size());
    return line.substr(start, line.find_last_not_of(BLANKS) + 1 - start);
}

} // namespace

DXFFILE::DXFFILE(std::string_view text)
{
    const char end = text.find('\n') == text.npos ? '\r' : '\n'; // as old Macs have it
    values.reserve(size_t(std::ranges::count(text, end)) / 2 + 1);
    // Behind the end may be blank lines, or the letter that ended files once.
    while (!text.empty() && (entities.empty() || entities.back().kind != "EOF")) {
        const int code = ToNumber<int>(TakeLine(text, end));
        values.push_back({code, TakeLine(text, end)});
        const DXFVALUE* const next = &values.back() + 1;
        if (code == 0)
            entities.push_back({values.back().text, {next, next}});
        else if (!entities.empty())
            entities.back().values = {entities.back().values.data(), next};
    }
}
