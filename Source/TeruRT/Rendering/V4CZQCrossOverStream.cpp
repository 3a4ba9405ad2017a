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

// A host may have fewer bytes at hand, or room for fewer, than are asked for.
template<class Move> int V4CZQCrossOverStream::MoveAll(int count, Move move)
{
    int moved = 0;
    while (moved < count && !IsRetired()) {
        const int step = move(moved, count - moved);
        if (step <= 0)
            break;
        moved += std::min(step, count - moved);
    }
    return moved;
}

int V4CZQCrossOverStream::Read(void* buffer, int count)
{
    char* const bytes = static_cast<char*>(buffer);
    // With nothing to read, the host can still handle its events, and end a long work.
    if (!count && !status && !IsRetired() && stream->Read(buffer, 0) < 0)
        status = STATUS_SHORT;
    const int filled = status ? 0 : MoveAll(count, [&](int from, int left) {
        return stream->Read(bytes + from, left);
    });
    if (filled < count) {
        // Readers rely on zeros where a stream has ended, and look at its status afterwards.
        std::fill(bytes + filled, bytes + count, 0);
        if (!status)
            status = STATUS_SHORT;
    }
    return filled;
}

int V4CZQCrossOverStream::Write(const void* buffer, int count)
{
    const char* const bytes = static_cast<const char*>(buffer);
    const int written = status ? 0 : MoveAll(count, [&](int from, int left) {
        return stream->Write(bytes + from, left);
    });
    if (written < count)
        SetLost(STATUS_SHORT);
    return written;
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
