// The exchangeable back end of Heap. Every block returns to the allocator that made it. One that
// was replaced may go once all its blocks are back: threads other than the one that replaced it
// must also have flushed their caches.
#pragma once

#include "Base/QxRoot.h"

namespace QxCore
{

class Allocator : public Root
{
public:
    virtual void* allocMem(size_t size) = 0; // null when there is no memory
    virtual void* allocMem(size_t size, const char* file, int line);
    virtual void freeMem(void* block) = 0;
    virtual void* reallocMem(void* block, size_t size) = 0;
    virtual void flush(); // gives memory back; an allocation that failed is then tried once more

    static Allocator* get();

    // Null: the default one. False, and no change, when ten others are registered already.
    static bool set(Allocator* allocator);

    bool throwsOutOfMemory = false; // the script engine passes the condition on to its caller
};

} // namespace QxCore
