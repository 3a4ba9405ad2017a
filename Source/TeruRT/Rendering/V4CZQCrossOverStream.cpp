#include "Rendering/V4CZQCrossOverStream.h"

#include "V4CTeruInstance.h"

#include <algorithm>
#include <string>

static constexpr uint8_t STATUS_SHORT = 255; // a read came up short

V4CZQCrossOverStream::V4CZQCrossOverStream(V4CTeruInstance* instance, V4CRuntimeStream* stream)
    : V4CInstanceObject(instance), stream(stream)
{
    stream->AddRef();
}

V4CZQCrossOverStream::~V4CZQCrossOverStream() { stream->Release(); }

int V4CZQCrossOverStream::Seek(int offset, seek_modes mode)
{
    const int origin = mode == e3_SEEK_CURRENT ? 1 : mode == e3_SEEK_END ? 2 : 0;
    const int64_t place = stream->Seek(offset, origin);
    if (place >= 0)
        ClearStatus();
    return static_cast<int>(place);
}

int V4CZQCrossOverStream::GetPos() { return static_cast<int>(stream->GetPosition()); }

int V4CZQCrossOverStream::GetSize() { return static_cast<int>(stream->GetSize()); }

int V4CZQCrossOverStream::Read(void* buffer, int count)
{
    if (count <= 0)
        return 0;
    char* const bytes = static_cast<char*>(buffer);
    int filled = 0, read = 0;
    // A host may have fewer bytes at hand than are left.
    while (filled < count && !status && !IsRetired()) {
        read = stream->Read(bytes + filled, count - filled);
        if (read <= 0)
            break;
        filled += std::min(read, count - filled);
    }
    // Readers rely on zeros where a stream has ended, and look at its status afterwards.
    std::fill(bytes + filled, bytes + count, 0);
    if (filled < count && !status)
        status = STATUS_SHORT;
    return read < 0 ? read : filled;
}

int V4CZQCrossOverStream::Write(const void* buffer, int count)
{
    return stream->Write(buffer, count);
}

const wchar_t* V4CZQCrossOverStream::_GetFileName() { return stream->GetTypeText(); }

void V4CZQCrossOverStream::Error(const char* text)
{
    V4CTeruInstance* const instance = GetInstance();
    if (!instance || !text)
        return;
    std::wstring wide;
    for (; *text; ++text)
        wide += static_cast<unsigned char>(*text);
    instance->DebugPrint(wide.c_str());
}
