#include "V4CString.h"

#include <cwchar>

const wchar_t* V4CString::getUniqueWBuffer() const
{
    const wchar_t* const text = getWBuffer();
    const size_t size = std::wcslen(text) + 1;
    return std::wmemcpy(new wchar_t[size], text, size);
}

void V4CString::releaseUniqueWBuffer(const wchar_t* buffer) { delete[] buffer; }
