#include "Viewer.h"

std::wstring Wide(const std::string& text)
{
    static_assert(sizeof(wchar_t) == sizeof(gunichar));
    long length = 0;
    char* const valid =
        g_utf8_make_valid(text.data(), gssize(text.size())); // names may be anything
    gunichar* const letters = g_utf8_to_ucs4_fast(valid, -1, &length);
    const std::wstring wide(letters, letters + length);
    g_free(letters);
    g_free(valid);
    return wide;
}

std::string Narrow(const wchar_t* text)
{
    char* const bytes = text ? g_ucs4_to_utf8(reinterpret_cast<const gunichar*>(text), -1, nullptr,
                                              nullptr, nullptr)
                             : nullptr;
    const std::string narrow = bytes ? bytes : "";
    g_free(bytes);
    return narrow;
}

std::string ScriptNumber(double value)
{
    char text[G_ASCII_DTOSTR_BUF_SIZE];
    return g_ascii_dtostr(text, sizeof text, value);
}
