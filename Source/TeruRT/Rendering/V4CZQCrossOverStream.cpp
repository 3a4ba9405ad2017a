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

// A host may have fewer bytes at hand, or room for fewer, than are asked for. With none to move it
// can still handle its events, and end a long work. False: not all were moved, or it gives up.
template<class Move> bool V4CZQCrossOverStream::MoveAll(int count, int& moved, Move move)
{
    moved = 0;
    while (!IsRetired()) {
        const int step = move(moved, count - moved);
        moved += std::clamp(step, 0, count - moved);
        if (step <= 0 || moved == count)
            return step >= 0 && moved == count;
    }
    return false;
}

int V4CZQCrossOverStream::Read(void* buffer, int count)
{
    char* const bytes = static_cast<char*>(buffer);
    int filled = 0;
    const bool isWhole = !status && MoveAll(count, filled, [&](int from, int left) {
        return stream->Read(bytes + from, left);
    });
    if (!isWhole) {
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
    int written = 0;
    const bool isWhole = !status && MoveAll(count, written, [&](int from, int left) {
        return stream->Write(bytes + from, left);
    });
    if (!isWhole)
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
