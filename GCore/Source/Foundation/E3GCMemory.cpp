#include "Foundation/E3GCMemory.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCError.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <glib.h>
#include <unordered_map>
#include <utility>

namespace
{

constexpr uint32_t BLOCKHEADER = 16; // the part of a block's size that holds no pieces
constexpr uint32_t ALIGNMENT = 16;

// Never destroyed: objects that hold handles may outlive every static object.
std::unordered_map<void*, uint32_t>& Sizes()
{
    static auto& sizes = *new std::unordered_map<void*, uint32_t>;
    return sizes;
}

} // namespace

void* e3_MEM_Alloc(uint32_t bytes, bool zero)
{
    const gsize size = std::max<gsize>(bytes, 1);
    void* handle = zero ? g_try_malloc0(size) : g_try_malloc(size);
    if (handle)
        Sizes()[handle] = bytes;
    else if (api)
        api->Message(L"Out Of Memory");
    return handle;
}

bool e3_MEM_Free(void* handle)
{
    Sizes().erase(handle);
    g_free(handle);
    return true;
}

void* e3_MEM_Lock(void* handle) { return handle; }

bool e3_MEM_Unlock(void* handle) { return handle; }

void* e3_MEM_Resize(void* handle, uint32_t bytes)
{
    // Its entry comes along, so that no memory can be missing once the block has moved.
    auto entry = Sizes().extract(handle);
    void* const moved = g_try_realloc(handle, std::max<gsize>(bytes, 1));
    if (moved && entry) {
        entry.key() = moved;
        entry.mapped() = bytes;
    }
    Sizes().insert(std::move(entry));
    if (!moved)
        e3Error("e3_ReAlloc(%d) failed", bytes);
    return moved;
}

uint32_t e3_MEM_Size(void* handle)
{
    const auto found = Sizes().find(handle);
    return found == Sizes().end() ? 0 : found->second;
}

e3_MEM* e3_MEM::Create() { return new TMemoryManager(false, 65000); }

TMemoryManager::TMemoryManager(bool zeroBlocks, uint32_t blockSize)
    : zeroBlocks(zeroBlocks), capacity(blockSize - BLOCKHEADER)
{
}

void TMemoryManager::DeleteThis() { delete this; }

// A piece that is too large for a usual block gets one of its own, and the rest of the last usual
// block stays in use.
void* TMemoryManager::GetMem(uint32_t bytes)
{
    if (!bytes)
        return nullptr;
    const bool large = bytes > capacity;
    if (large || bytes > left) {
        const uint32_t size = std::max(bytes, capacity);
        auto* const data = static_cast<unsigned char*>(e3AllocLarge(size));
        if (!data) {
            e3Error("e3_MEM_Alloc returns 0");
            return nullptr;
        }
        if (zeroBlocks)
            memset(data, 0, size);
        blocks.push_back({{data, free}, size});
        if (large) {
            used += bytes;
            return data;
        }
        next = data;
        left = size;
    }
    unsigned char* const piece = next;
    const uint32_t room = std::min((bytes + ALIGNMENT - 1) & ~(ALIGNMENT - 1), left);
    next += room;
    left -= room;
    used += bytes;
    return piece;
}

void* TMemoryManager::GetMemZ(uint32_t bytes)
{
    void* const piece = GetMem(bytes);
    if (piece)
        e3Zero(piece, bytes);
    return piece;
}

wchar_t* TMemoryManager::NewStrW(const wchar_t* text)
{
    if (!text || !*text)
        return nullptr;
    const size_t size = (wcslen(text) + 1) * sizeof(wchar_t);
    void* const copy = GetMem(static_cast<uint32_t>(size));
    return copy ? static_cast<wchar_t*>(memcpy(copy, text, size)) : nullptr;
}

char* TMemoryManager::NewStrA(const char* text)
{
    if (!text || !*text)
        return nullptr;
    const size_t size = strlen(text) + 1;
    void* const copy = GetMem(static_cast<uint32_t>(size));
    return copy ? static_cast<char*>(memcpy(copy, text, size)) : nullptr;
}

// A single block is kept for the next use.
void TMemoryManager::ReleaseMem()
{
    if (blocks.size() != 1 || blocks[0].size != capacity)
        blocks.clear();
    next = blocks.empty() ? nullptr : blocks[0].data.get();
    left = blocks.empty() ? 0 : capacity;
    used = 0;
}

void TMemoryManager::ClearAll()
{
    for (const BLOCK& block : blocks)
        memset(block.data.get(), 0, block.size);
}

void E3_HEAP::DeleteThis() { delete this; }

void* E3_HEAP::Alloc(int bytes) { return bytes < 0 ? nullptr : malloc(bytes); }

void* E3_HEAP::ReAlloc(void* block, int bytes)
{
    return bytes < 0 ? nullptr : realloc(block, std::max(bytes, 1));
}

bool E3_HEAP::Free(void* block)
{
    free(block);
    return true;
}

int E3_HEAP::GetSize(void*) { return -1; }
