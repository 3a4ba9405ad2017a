#include "scripting/ObjectPool.h"

#include <utility>

namespace QxScript
{

ObjectPool::Block* ObjectPool::free[SIZES];
char* ObjectPool::next = nullptr;
char* ObjectPool::end = nullptr;

void* ObjectPool::cut(size_t units)
{
    const size_t size = units * UNIT;
    if (size > static_cast<size_t>(end - next)) {
        next = static_cast<char*>(QxCore::Heap::operator new(PIECE));
        end = next + PIECE;
    }
    return std::exchange(next, next + size);
}

} // namespace QxScript
