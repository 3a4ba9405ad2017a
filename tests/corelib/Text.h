// Texts of the core library in tests: made from literals, and shown so that differences are
// readable.
#pragma once

#include <cstdio>
#include <string>

#include "corelib/QxCore.h"

inline QxCore::String text(const char16_t* units)
{
    return reinterpret_cast<const unsigned short*>(units);
}

// Plain characters as they are, all others by their code: "a<E9>".
inline std::string shown(const QxCore::String& text)
{
    std::string out;
    for (int i = 0; i < text.length(); ++i) {
        char unit[8];
        snprintf(unit, sizeof unit, text[i] >= ' ' && text[i] < 0x7F ? "%c" : "<%X>", text[i]);
        out += unit;
    }
    return out;
}

inline std::string shown(const QxCore::SimpleArray& items)
{
    std::string out;
    for (int i = 0; i < items.size(); ++i) {
        out += i ? " " : "";
        out += std::to_string(items[i]);
    }
    return out;
}
