// Texts and values of the core library as plain texts, for comparisons that print well.
#pragma once

#include "corelib/QxCore.h"

#include <string>

inline std::string narrow(const QxCore::String& text)
{
    std::string out;
    for (int i = 0; i < text.length(); ++i)
        out += text[i] < 0x80 ? static_cast<char>(text[i]) : '?';
    return out;
}

inline std::string narrow(const QxCore::Variant& value) { return narrow(value.toString()); }
