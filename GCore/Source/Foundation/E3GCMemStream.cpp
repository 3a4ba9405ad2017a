#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileStream.h"
#include "Foundation/E3GCMemory.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <strings.h>

namespace
{

constexpr uint32_t FIRSTBLOCK = 65400;
constexpr int GROWTH = 65536;
constexpr int MAXSIZE = std::numeric_limits<int>::max();

bool IsBreak(unsigned char c) { return c == '\r' || c == '\n'; }

} // namespace

E3_MEMSTREAM::E3_MEMSTREAM(void* memoryHandle)
    : handle(memoryHandle), data(static_cast<unsigned char*>(e3_MEM_Lock(memoryHandle)))
{
    if (data) {
        size = capacity = static_cast<int>(std::min<uint32_t>(e3_MEM_Size(handle), MAXSIZE));
    } else {
        status = 1;
        e3Error("Invalid global memory HANDLE");
    }
}

E3_MEMSTREAM::E3_MEMSTREAM(bool own) : E3_MEMSTREAM(e3_MEM_Alloc(FIRSTBLOCK, false))
{
    size = 0;
    ownsBlock = own;
}

E3_MEMSTREAM::E3_MEMSTREAM(void* memory, int size)
    : data(static_cast<unsigned char*>(memory)), size(size)
{
}

E3_MEMSTREAM::E3_MEMSTREAM(const char* text, bool own)
    : E3_MEMSTREAM(e3_MEM_Alloc(static_cast<uint32_t>(strlen(text) + 1), false))
{
    if (data)
        strcpy(reinterpret_cast<char*>(data), text);
    ownsBlock = own;
}

E3_MEMSTREAM::~E3_MEMSTREAM()
{
    if (handle && ownsBlock)
        e3_MEM_Free(handle);
}

void E3_MEMSTREAM::DeleteThis() { delete this; }

bool E3_MEMSTREAM::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "E3_MEMSTREAM") || e3_STREAM::IsTypeOf(name);
}

int E3_MEMSTREAM::Seek(int offset, seek_modes mode)
{
    const int64_t base = mode == e3_SEEK_CURRENT ? position : mode == e3_SEEK_END ? size : 0;
    const int64_t place = base + offset;
    if (place < 0 || place > size)
        return -1;
    ClearStatus();
    return position = static_cast<int>(place);
}

int E3_MEMSTREAM::GetPos() { return position; }

int E3_MEMSTREAM::GetSize() { return size; }

int E3_MEMSTREAM::Flush() { return 1; }

void* E3_MEMSTREAM::GetHANDLE() { return handle; }

void* E3_MEMSTREAM::GetMemoryBase() { return data; }

bool E3_MEMSTREAM::Resize(int bytes)
{
    const int64_t wanted = int64_t(bytes) / GROWTH * GROWTH + GROWTH;
    void* const moved = handle && wanted <= MAXSIZE
                            ? e3_MEM_Resize(handle, static_cast<uint32_t>(wanted))
                            : nullptr;
    if (!moved) {
        status = 1;
        return false;
    }
    handle = moved;
    data = static_cast<unsigned char*>(moved);
    capacity = static_cast<int>(wanted);
    return true;
}

bool E3_MEMSTREAM::Truncate()
{
    if (status)
        return false;
    size = position;
    return !position || !handle || Resize(position);
}

int E3_MEMSTREAM::Read(void* buffer, int count)
{
    if (count <= 0)
        return 0;
    const int read = status ? 0 : std::min(count, size - position);
    if (read)
        memcpy(buffer, data + position, read);
    memset(static_cast<unsigned char*>(buffer) + read, 0, count - read);
    position += read;
    return read;
}

int E3_MEMSTREAM::Write(const void* buffer, int count)
{
    if (status || count <= 0)
        return 0;
    const int64_t end = int64_t(position) + count;
    if (end > std::max(capacity, size)) {
        // Each time half as much again, so that long data isn't copied for every 64 KiB.
        const int64_t wanted = std::max(end, std::min<int64_t>(capacity + capacity / 2, 1 << 30));
        if (end > MAXSIZE - GROWTH ||
            !Resize(static_cast<int>(capacity > GROWTH * 16 ? wanted : end))) {
            SetLost(1);
            return 0;
        }
    }
    memcpy(data + position, buffer, count);
    position = static_cast<int>(end);
    size = std::max(size, position);
    return count;
}

int E3_MEMSTREAM::ReadLn(char* buffer, int max)
{
    if (max <= 0)
        return 0;
    *buffer = 0;
    if (position >= size) {
        status = 1;
        return 0;
    }
    unsigned char* const begin = data + position;
    unsigned char* const all = data + size;
    unsigned char* const end = begin + std::min(max - 1, size - position);
    unsigned char* const lineEnd = std::find_if(begin, end, IsBreak);
    const int length = static_cast<int>(lineEnd - begin);
    memcpy(buffer, begin, length);
    buffer[length] = 0;
    unsigned char* next = lineEnd;
    if (lineEnd == all || !IsBreak(*lineEnd)) {
        status = 1;
    } else {
        while (next < all && *next == *lineEnd)
            ++next;
        while (next < all && IsBreak(*next) && *next != *lineEnd)
            ++next;
    }
    position = static_cast<int>(next - data);
    return length;
}

void E3_MEMSTREAM::Error(const char* text) { e3Error(L"MEMORY Stream error:\nCode\t%hs", text); }
