#include "Foundation/E3GCStack.h"

#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCString.h"

#include <cstring>
#include <new>
#include <utility>

namespace
{

bool Refuse(const char* comment, std::source_location place = std::source_location::current())
{
    e3ASSERT(comment, place);
    return false;
}

void FreeInfo(void* item)
{
    auto* info = static_cast<e3_INFO*>(item);
    delete[] info->key;
    delete[] info->value;
    delete info;
}

} // namespace

e3_STACK* e3_STACK::Create(int blockSize)
{
    auto* stack = new (std::nothrow) e3_STACK;
    if (stack && blockSize > 0)
        stack->bytes.reserve(blockSize);
    return stack;
}

void e3_STACK::DeleteThis() { delete this; }

bool e3_STACK::Push(const void* data, int size)
{
    if (!data || size <= 0)
        return Refuse("nothing to push");
    const auto* begin = static_cast<const unsigned char*>(data);
    try {
        bytes.insert(bytes.end(), begin, begin + size);
    } catch (const std::bad_alloc&) {
        return false;
    }
    return true;
}

bool e3_STACK::Pop(void* data, int size)
{
    if (!data || size <= 0 || size > GetSize())
        return Refuse("nothing to pop");
    memcpy(data, bytes.data() + bytes.size() - size, size);
    bytes.erase(bytes.end() - size, bytes.end());
    return true;
}

bool e3_STACK::IsEmpty() { return bytes.empty(); }

int e3_STACK::GetSize() { return static_cast<int>(bytes.size()); }

e3_INFO_LIST* e3_INFO_LIST::Create() { return new e3_INFO_LIST; }

e3_INFO_LIST::~e3_INFO_LIST()
{
    if (entries)
        entries->Release();
}

void e3_INFO_LIST::DeleteThis() { delete this; }

bool e3_INFO_LIST::SetInfoA(const char* key, const char* value)
{
    return SetInfoW(e3Wide(key).c_str(), e3Wide(value).c_str());
}

bool e3_INFO_LIST::SetInfoW(const wchar_t* key, const wchar_t* value)
{
    return _SetInfo(key, value, -1);
}

bool e3_INFO_LIST::_SetInfo(const wchar_t* key, const wchar_t* value, int position)
{
    if (!entries) {
        if (!(entries = e3_COLLECTION::Create()))
            return false;
        entries->freeItem = FreeInfo;
    }
    for (int i = 0; i < entries->count; ++i) {
        auto* info = static_cast<e3_INFO*>(entries->items[i]);
        if (my_wcscasecmp(info->key ? info->key : L"", key ? key : L"") == 0) {
            delete[] std::exchange(info->value, NewStr(value));
            return false;
        }
    }
    auto* info = new e3_INFO{NewStr(key), NewStr(value)};
    if (position < 0 ? entries->Insert(info) >= 0 : entries->AtInsert(position, info))
        return true;
    FreeInfo(info);
    return false;
}
