// Texts of the core library in tests: made from literals, and shown so that differences are
// readable.
#pragma once

#include "corelib/QxCore.h"

#include <cstdio>
#include <initializer_list>
#include <string>

inline QxCore::String text(const char16_t* units)
{
    return reinterpret_cast<const unsigned short*>(units);
}

inline QxCore::Array list(std::initializer_list<QxCore::Variant> elements)
{
    QxCore::Array array;
    for (const QxCore::Variant& element : elements)
        array[array.length()] = element;
    return array;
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

// All positions, with "-" for missing elements: "0 - 2".
inline std::string shown(const QxCore::Array& array)
{
    std::string out;
    for (unsigned i = 0; i < array.length(); ++i) {
        out += i ? " " : "";
        out += array.isDefined(i) ? shown(array[i].toString()) : "-";
    }
    return out;
}
