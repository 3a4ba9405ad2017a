// Text between the runtime and its host: UTF-16 inside, UTF-32 (wchar_t) for the host.
#pragma once

#include "Text/QxString.h"

#include <string>

class V4CString : public QxCore::String
{
public:
    using QxCore::String::String;
    V4CString() = default;
    V4CString(const QxCore::String& text) : QxCore::String(text) {}
    V4CString(const wchar_t* text) : QxCore::String(reinterpret_cast<const unsigned*>(text)) {}

    // The host's texts of 8 bits, which the engine reads and writes alike: the locale's or UTF-8.
    static V4CString fromHost(const char* text);
    std::string forHost() const;

    // Valid until the thread encodes another text.
    const wchar_t* getWBuffer() const { return reinterpret_cast<const wchar_t*>(encodeUtf32()); }

    // A copy of its own, for a call that takes several texts; it goes back to releaseUniqueWBuffer.
    const wchar_t* getUniqueWBuffer() const;
    static void releaseUniqueWBuffer(const wchar_t* buffer);
};
