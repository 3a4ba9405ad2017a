#include "Foundation/E3GCStream.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCString.h"

#include <algorithm>
#include <bit>
#include <cstdarg>
#include <cstring>
#include <cwchar>
#include <limits>
#include <memory>
#include <strings.h>

namespace
{

constexpr int HEADER = 6;
constexpr int COPYBLOCK = 24576;

// Objects that save or load each other need stack; what a real file nests is far below this.
constexpr size_t MAXNESTED = 1000;

enum : uint8_t {
    STATUS_END = 1,
    STATUS_LOST = 255,
};

// Every array in the engine's files passes through these loops. Newer processors reverse many
// elements at once, several times as fast, so the loops are compiled for them too and chosen at run
// time. Both arrays may be the same one ("ivdep" tells the compiler that this does no harm).
#ifdef __x86_64__
#define FOR_EACH_PROCESSOR __attribute__((target_clones("avx2", "ssse3", "default")))
#else
#define FOR_EACH_PROCESSOR
#endif

// Elements may lie at any address.
using WORD2 = uint16_t __attribute__((aligned(1)));
using WORD4 = uint32_t __attribute__((aligned(1)));
using WORD8 = uint64_t __attribute__((aligned(1)));

FOR_EACH_PROCESSOR void FlipWords(const WORD2* from, WORD2* to, int count)
{
#pragma GCC ivdep
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i)
        to[i] = __builtin_bswap16(from[i]);
}

FOR_EACH_PROCESSOR void FlipWords(const WORD4* from, WORD4* to, int count)
{
#pragma GCC ivdep
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i)
        to[i] = __builtin_bswap32(from[i]);
}

FOR_EACH_PROCESSOR void FlipWords(const WORD8* from, WORD8* to, int count)
{
#pragma GCC ivdep
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i)
        to[i] = __builtin_bswap64(from[i]);
}

void Flip(const void* from, void* to, int count, int elementSize)
{
    switch (elementSize) {
    case 2:
        return FlipWords(static_cast<const WORD2*>(from), static_cast<WORD2*>(to), count);
    case 4:
        return FlipWords(static_cast<const WORD4*>(from), static_cast<WORD4*>(to), count);
    case 8:
        return FlipWords(static_cast<const WORD8*>(from), static_cast<WORD8*>(to), count);
    }
    auto* bytes = static_cast<unsigned char*>(to);
    memmove(bytes, from, size_t(count) * elementSize);
    for (; count > 0; --count, bytes += elementSize)
        std::reverse(bytes, bytes + elementSize);
}

bool IsBreak(char c) { return c == '\r' || c == '\n'; }

} // namespace

bool e3_FlipBytes(void* buffer, int count, int elementSize)
{
    if (!buffer)
        return false;
    if (count > 0 && elementSize > 1)
        Flip(buffer, buffer, count, elementSize);
    return true;
}

e3_STREAM::~e3_STREAM()
{
    if (context)
        context->Release();
    DropObjectTable();
}

const char* e3_STREAM::GetInterfaceName() { return "e3_stream"; }

bool e3_STREAM::IsTypeOf(const char* name) { return !strcasecmp(name, "e3_STREAM"); }

void* e3_STREAM::GetHANDLE() { return nullptr; }

void* e3_STREAM::GetMemoryBase() { return nullptr; }

int e3_STREAM::GetStatus() { return status; }

bool e3_STREAM::Reset()
{
    ClearStatus();
    return !status;
}

bool e3_STREAM::IsEOF()
{
    const int size = GetSize(), position = GetPos();
    return size <= 0 || position < 0 || position >= size;
}

// --- Values

bool e3_STREAM::IsReversed() const
{
    const auto stored =
        binaryMode == E3_BINARY_LITTLEENDIAN ? std::endian::little : std::endian::big;
    return stored != std::endian::native;
}

// A host's stream need not remember that something is lost.
bool e3_STREAM::WriteAll(const void* bytes, int count)
{
    if (Write(bytes, count) == count)
        return true;
    if (!lost)
        SetLost(status ? status : uint8_t(STATUS_LOST));
    return false;
}

bool e3_STREAM::WriteWord(uint16_t value)
{
    if (IsReversed())
        R_UINT16(value);
    return WriteAll(&value, sizeof value);
}

uint16_t e3_STREAM::ReadWord()
{
    uint16_t value = 0;
    Read(&value, sizeof value);
    return IsReversed() ? ReverseUINT16(value) : value;
}

bool e3_STREAM::WriteLong(uint32_t value)
{
    if (IsReversed())
        R_UINT32(value);
    return WriteAll(&value, sizeof value);
}

uint32_t e3_STREAM::ReadLong()
{
    uint32_t value = 0;
    Read(&value, sizeof value);
    return IsReversed() ? ReverseUINT32(value) : value;
}

bool e3_STREAM::WriteFloat(float value) { return WriteLong(std::bit_cast<uint32_t>(value)); }

float e3_STREAM::ReadFloat() { return std::bit_cast<float>(ReadLong()); }

bool e3_STREAM::_ReadData(void* buffer, int count, int elementSize)
{
    const int64_t size = int64_t(count) * elementSize;
    if (count < 0 || elementSize < 0 || size > std::numeric_limits<int>::max())
        return false;
    const bool complete = Read(buffer, static_cast<int>(size)) == size;
    if (IsReversed() && elementSize > 1)
        e3_FlipBytes(buffer, count, elementSize);
    return complete;
}

bool e3_STREAM::_WriteData(const void* buffer, int count, int elementSize)
{
    const int64_t size = int64_t(count) * elementSize;
    if (count < 0 || elementSize < 0 || size > std::numeric_limits<int>::max())
        return false;
    if (!IsReversed() || elementSize < 2)
        return WriteAll(buffer, static_cast<int>(size));

    // In blocks that stay in the processor's cache, each with as many elements as fit.
    alignas(16) unsigned char block[8192];
    std::unique_ptr<unsigned char[]> large;
    unsigned char* scratch = block;
    if (elementSize > static_cast<int>(sizeof block))
        scratch = (large = std::make_unique<unsigned char[]>(elementSize)).get();
    const int perBlock = std::max<int>(sizeof block / elementSize, 1);
    const auto* source = static_cast<const unsigned char*>(buffer);
    while (count > 0) {
        const int elements = std::min(count, perBlock), bytes = elements * elementSize;
        Flip(source, scratch, elements, elementSize);
        if (!WriteAll(scratch, bytes))
            return false;
        source += bytes;
        count -= elements;
    }
    return true;
}

bool e3_STREAM::SetBinaryMode(E3_STREAM_BINARY_MODE mode)
{
    binaryMode = mode;
    return true;
}

E3_STREAM_BINARY_MODE e3_STREAM::GetBinaryMode() { return binaryMode; }

bool e3_STREAM::SetVersion(uint32_t number)
{
    version = number;
    return true;
}

uint32_t e3_STREAM::GetVersion() { return version; }

int e3_STREAM::SetBUFFER(int) { return 0; }

void e3_STREAM::_CLOSEFILE() {}

// --- Lines and texts

int e3_STREAM::ReadLn(char* buffer, int max)
{
    const int start = GetPos();
    const int read = max > 7 ? Read(buffer, max - 7) : 0;
    if (read <= 0) {
        if (max > 0)
            *buffer = 0;
        status = STATUS_END;
        return 0;
    }
    const int length = static_cast<int>(std::find_if(buffer, buffer + read, IsBreak) - buffer);
    if (length < read - 1 || read == max - 7) {
        // A line ends with one run of one break character, and one run of the other at most. They
        // may reach beyond the buffer.
        int next = length;
        char c = 0;
        const auto look = [&] {
            if (next < read)
                c = buffer[next];
            else if (Read(&c, 1) != 1)
                c = 0;
        };
        look();
        for (int run = 0; run < 2 && IsBreak(c); ++run)
            for (const char same = c; c == same; look())
                ++next;
        Seek(start + next, e3_SEEK_START);
    }
    buffer[length] = 0;
    return length;
}

int e3_STREAM::ReadLnW(wchar_t*, int) { return -1; }

bool e3_STREAM::WriteLnA(const char* text)
{
    Write(text, static_cast<int>(strlen(text)));
    WriteWord(0x0A0D);
    return true;
}

bool e3_STREAM::WriteLnW(const wchar_t* text)
{
    for (; *text; ++text)
        WriteWord(static_cast<uint16_t>(*text));
    WriteWord('\r');
    WriteWord('\n');
    return true;
}

int e3_STREAM::PrintA(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    const std::string text = e3Format(format, args);
    va_end(args);
    return Write(text.data(), static_cast<int>(text.size()));
}

int e3_STREAM::PrintW(const wchar_t* format, ...)
{
    va_list args;
    va_start(args, format);
    const std::wstring text = e3Format(format, args);
    va_end(args);
    const int length = static_cast<int>(text.size());
    return _WriteData(text.data(), length, sizeof(wchar_t)) ? length : -1;
}

const wchar_t* e3_STREAM::_GetFileName() { return nullptr; }

bool e3_STREAM::GetFileNameW(wchar_t* buffer, int max)
{
    const std::wstring name = _GetFileName() ? _GetFileName() : L"";
    const bool fits = name.size() < static_cast<size_t>(std::max(max, 0));
    strcpynW(buffer, fits ? name.c_str() : L"", max);
    return fits && !name.empty();
}

bool e3_STREAM::GetFileNameA(char* buffer, int max)
{
    const std::string name = e3Narrow(_GetFileName());
    const bool fits = name.size() < static_cast<size_t>(std::max(max, 0));
    strcpynA(buffer, fits ? name.c_str() : "", max);
    return fits && !name.empty();
}

E3RESULT e3_STREAM::GetFileTime(long& time)
{
    time = 0;
    return E3_NOTIMPLEMENTED;
}

int e3_STREAM::CopyTo(e3_STREAM* target, int from, int count)
{
    const int position = GetPos();
    const int copied = StreamCopyTo(this, target, from, count);
    Seek(position, e3_SEEK_START);
    return copied;
}

int StreamCopyTo(e3_STREAM* source, e3_STREAM* target, int from, int count)
{
    if (source->Seek(from, e3_SEEK_START) < 0)
        return 0;
    int64_t left = count < 0 ? int64_t(source->GetSize()) - from : count;
    int copied = 0;
    std::vector<unsigned char> block(COPYBLOCK);
    while (left > 0 && !source->GetStatus() && !target->GetStatus()) {
        const int read =
            source->Read(block.data(), static_cast<int>(std::min<int64_t>(left, COPYBLOCK)));
        const int written = read > 0 ? target->Write(block.data(), read) : 0;
        copied += written;
        if (written <= 0 || written != read)
            break;
        left -= read;
    }
    return copied;
}

// --- Chunks

bool e3_STREAM::IsInterrupted() { return context && context->interruptFlags; }

void e3_STREAM::NewChunk() { chunks.push_back({0, false, GetPos(), 0}); }

bool e3_STREAM::NewChunk(uint16_t id)
{
    NewChunk();
    chunks.back().id = id;
    chunks.back().writing = true;
    return WriteWord(id) && WriteLong(0);
}

// Whoever goes back to an outermost chunk reads everything anew.
void e3_STREAM::StartReading()
{
    const int start = GetPos();
    if (start <= readFrom) {
        granted = 0;
        known.clear();
    }
    readFrom = start;
}

int e3_STREAM::OpenChunk(int* payloadSize)
{
    int64_t limit = chunks.empty() || chunks.back().writing ? GetSize() : chunks.back().end;
    if (limit < 0) // a host's stream need not know its size
        limit = std::numeric_limits<int>::max();
    if (chunks.empty())
        StartReading();
    NewChunk();
    CHUNK& chunk = chunks.back();
    chunk.id = ReadWord();
    const uint32_t size = ReadLong();
    const int64_t payload = chunk.start + HEADER;
    if (size < HEADER || payload > limit) {
        // Nobody knows where this one ends. So there is nothing to read in it, as the status tells,
        // and closing it leaves out the rest of the chunk around it.
        if (context)
            context->Message(nullptr, L"Invalid CHUNK");
        status = STATUS_END;
        chunk.id = 0;
        chunk.end = limit;
        chunk.broken = true;
    } else {
        chunk.end = chunk.start + int64_t(size);
        chunk.cut = chunk.end > limit;
        const bool known = chunks.size() > 1 && chunks[chunks.size() - 2].cut;
        if (chunk.cut && !known && context)
            context->Message(nullptr, L"error: The file is damaged or incomplete");
        chunk.end = std::min(chunk.end, limit);
    }
    if (payloadSize)
        *payloadSize = GetCurrentChunkSize();
    return chunk.id;
}

bool e3_STREAM::CanReadChunk()
{
    return !chunks.empty() && !chunks.back().writing && !status && !IsInterrupted() &&
           chunks.back().end > GetPos();
}

bool e3_STREAM::CloseChunk()
{
    if (chunks.empty() || IsInterrupted())
        return false;
    const CHUNK chunk = chunks.back();
    const int position = GetPos();
    if (chunk.writing) {
        Seek(chunk.start + 2, e3_SEEK_START);
        WriteLong(static_cast<uint32_t>(position - chunk.start));
        Seek(position, e3_SEEK_START);
    } else if (position != chunk.end || chunk.broken) {
        if (position > chunk.end && !chunk.broken && api)
            api->Message(L"Invalid chunk usage. ID: 0x%x, size:%d", chunk.id,
                         static_cast<int>(chunk.end - chunk.start));
        Seek(static_cast<int>(chunk.end), e3_SEEK_START);
    }
    chunks.pop_back();
    return !lost;
}

int e3_STREAM::GetCurrentChunkSize()
{
    if (chunks.empty())
        return -1;
    const CHUNK& chunk = chunks.back();
    return chunk.writing  ? -HEADER
           : chunk.broken ? 0
                          : static_cast<int>(chunk.end - chunk.start - HEADER);
}

bool e3_STREAM::Grant(uint64_t count, uint64_t elementSize)
{
    constexpr uint64_t BASE = 1 << 20, EACHBYTE = 256;
    const int size = GetSize(); // a host's stream need not know it
    const uint64_t most = BASE + EACHBYTE * (size < 0 ? std::numeric_limits<int>::max() : size);
    if (elementSize && count > (most - std::min(granted, most)) / elementSize)
        return false;
    granted += count * elementSize;
    return true;
}

int e3_STREAM::GetCurrentChunkID() { return chunks.empty() ? 0 : chunks.back().id; }

bool e3_STREAM::SetContext(e3_CONTEXT* newContext)
{
    if (newContext == context)
        return true;
    if (context)
        context->Release();
    context = newContext;
    if (context)
        sizeAtAttach = GetSize();
    return true;
}

// --- References

void e3_STREAM::DropObjectTable()
{
    if (!objects)
        return;
    const bool last = objects->AddRef() == 2;
    objects->Release();
    for (int i = 0; last && i < objects->count; ++i)
        if (objects->items[i]) // an object of an unknown class leaves its place empty
            static_cast<e3_REFSOURCE*>(objects->items[i])->Release();
    objects->Release();
    objects = nullptr;
    objectIndex.clear();
    indexed = 0;
    known.clear();
}

int e3_STREAM::SetObjectTable(e3_COLLECTION* table)
{
    if (table == objects)
        return 0;
    if (table)
        table->AddRef();
    DropObjectTable();
    objects = table;
    return 0;
}

e3_COLLECTION* e3_STREAM::GetObjectTable() { return objects; }

E3RESULT e3_STREAM::Put(e3_REFSOURCE* object, e3_CONTEXT* operation, uint16_t id)
{
    if (operation && operation->interruptFlags)
        return -1;
    if (!objects && !(objects = e3_COLLECTION::Create()))
        return E3_OUTOFMEMORY;
    for (; indexed < objects->count; ++indexed) // somebody else added some
        objectIndex.emplace(objects->items[indexed], indexed);

    if (nestedSaves >= MAXNESTED && !objectIndex.contains(object)) {
        if (operation)
            operation->Message(nullptr, L"error: Objects are nested too deeply to be saved");
        return E3_FAILED;
    }

    const size_t depth = chunks.size();
    if (id)
        NewChunk(id);
    E3RESULT result = 1;
    const auto [place, isNew] = objectIndex.emplace(object, objects->count);
    const int index = place->second;
    if (isNew) {
        if (objects->Insert(object) < 0) {
            objectIndex.erase(object);
            return E3_OUTOFMEMORY;
        }
        ++indexed;
        object->AddRef();
        WriteLong(static_cast<uint32_t>(~index));
        ++nestedSaves;
        result = object->Save(this, operation);
        --nestedSaves;
    } else {
        WriteLong(static_cast<uint32_t>(index + 1));
    }
    if (id)
        CloseChunk();
    if (chunks.size() != depth && operation && !operation->interruptFlags)
        operation->Message(nullptr, L"NewChunk/CloseChunk - do not match in %hs::Save",
                           object->GetInterfaceName());
    return result >= 0 && lost ? E3RESULT(E3_FAILED) : result;
}

e3_REFSOURCE* e3_STREAM::Get(e3_CONTEXT* operation)
{
    if (!objects)
        return nullptr;
    const int value = static_cast<int>(ReadLong());
    const int index = value < 0 ? ~value : value - 1;
    if (!objects->IsIndexValid(index))
        return nullptr;
    if (known.size() <= static_cast<size_t>(index))
        known.resize(objects->count);
    auto* object = static_cast<e3_REFSOURCE*>(objects->items[index]);
    if (!object)
        return nullptr;
    // An object that others may hold already is never loaded again: it could come to hold them, and
    // objects that hold each other never go away.
    const bool isNew = !known[index];
    if (value < 0 && isNew && loading.size() >= MAXNESTED)
        return nullptr;
    known[index] = true;
    if (value < 0 && isNew) {
        loading.push_back(object);
        object->Load(this, operation);
        loading.pop_back();
    }
    object->AddRef();
    return object;
}

bool e3_STREAM::IsLoading(const e3_REFSOURCE* object) const
{
    return std::find(loading.begin(), loading.end(), object) != loading.end();
}
