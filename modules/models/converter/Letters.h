// Text of files in other encodings than UTF-8.
#pragma once

#include <iconv.h>
#include <optional>
#include <string>
#include <string_view>

// None if the text isn't in that encoding, or nobody knows it.
inline std::optional<std::string> ToUtf8(std::string_view text, const std::string& encoding)
{
    const iconv_t converter = iconv_open("UTF-8", encoding.c_str());
    if (converter == iconv_t(-1))
        return {};
    std::string result(3 * text.size(), 0);
    char *from = const_cast<char*>(text.data()), *to = result.data();
    size_t left = text.size(), room = result.size();
    // The last letter may still wait for an accent: the second call brings it.
    const bool isGood = iconv(converter, &from, &left, &to, &room) != size_t(-1) &&
                        iconv(converter, nullptr, nullptr, &to, &room) != size_t(-1);
    iconv_close(converter);
    result.resize(result.size() - room);
    return isGood ? std::optional(std::move(result)) : std::nullopt;
}
