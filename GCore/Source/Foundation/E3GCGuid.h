// Identifiers of file formats, plug-ins and settings roots. They are compared and stored by their
// field values, whatever the processor's byte order.
#pragma once

#include <cstdint>

class e3_STREAM;

struct e3_GUID {
    uint32_t first = 0;
    uint16_t second = 0;
    uint16_t third = 0;
    uint8_t last[8] = {};

    constexpr bool operator==(const e3_GUID&) const = default;
    constexpr bool Compare(const e3_GUID& other) const { return *this == other; } // true: equal
    constexpr bool IsNull() const { return *this == e3_GUID(); }
    constexpr void SetNull() { *this = e3_GUID(); }

    // "{%08X-%04X-%04X-%04X-%02X%02X%02X%02X%02X%02X}", where the fourth group is last[1], last[0].
    // The buffer has room for 39 characters. FromStr answers whether all fields were there.
    char* ToStr(char* buffer) const;
    bool FromStr(const char* text);
    bool FromStr(const wchar_t* text);

    bool Save(e3_STREAM* stream, uint16_t id) const; // in a chunk of its own when id is not 0
    bool Load(e3_STREAM* stream);
};

// File formats.
constexpr e3_GUID IID_FT_NULL{}; // no format
constexpr e3_GUID IID_FT_FOLDER{
    0xDEAD0C68, 0xB309, 0x478B, {0x94, 0xB9, 0xB9, 0x24, 0x02, 0x54, 0x3D, 0x3A}};
constexpr e3_GUID IID_FT_SCENE{ // the system's own
    0x106CEA53, 0xE19C, 0x4B69, {0xBB, 0x4C, 0xC7, 0x53, 0x08, 0xB2, 0x1B, 0x47}};
constexpr e3_GUID IID_FT_BMP{
    0x8E2C1F40, 0x6A3D, 0x4B17, {0x9C, 0x52, 0x41, 0x7E, 0x0B, 0xD8, 0x66, 0x01}};
constexpr e3_GUID IID_FT_JPG{
    0x8E2C1F40, 0x6A3D, 0x4B17, {0x9C, 0x52, 0x41, 0x7E, 0x0B, 0xD8, 0x66, 0x02}};
constexpr e3_GUID IID_FT_PNG{
    0x8E2C1F40, 0x6A3D, 0x4B17, {0x9C, 0x52, 0x41, 0x7E, 0x0B, 0xD8, 0x66, 0x03}};
constexpr e3_GUID IID_FT_TIF{
    0x8E2C1F40, 0x6A3D, 0x4B17, {0x9C, 0x52, 0x41, 0x7E, 0x0B, 0xD8, 0x66, 0x04}};
constexpr e3_GUID IID_FT_TGA{
    0x8E2C1F40, 0x6A3D, 0x4B17, {0x9C, 0x52, 0x41, 0x7E, 0x0B, 0xD8, 0x66, 0x05}};
constexpr e3_GUID IID_FT_GIF{
    0x8E2C1F40, 0x6A3D, 0x4B17, {0x9C, 0x52, 0x41, 0x7E, 0x0B, 0xD8, 0x66, 0x06}};
constexpr e3_GUID IID_FT_WEBP{
    0x8E2C1F40, 0x6A3D, 0x4B17, {0x9C, 0x52, 0x41, 0x7E, 0x0B, 0xD8, 0x66, 0x07}};
