#include "V4CString.h"

#include "Foundation/E3GCString.h"

#include <cwchar>

V4CString V4CString::fromHost(const char* text) { return V4CString(e3Wide(text).c_str()); }

std::string V4CString::forHost() const { return e3Narrow(getWBuffer()); }

const wchar_t* V4CString::getUniqueWBuffer() const
{
    const wchar_t* const text = getWBuffer();
    const size_t size = std::wcslen(text) + 1;
    return std::wmemcpy(new wchar_t[size], text, size);
}

void V4CString::releaseUniqueWBuffer(const wchar_t* buffer) { delete[] buffer; }
