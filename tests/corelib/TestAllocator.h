// An allocator that counts what goes through it, and can have no memory left.
#pragma once

#include <cstdlib>
#include <vector>

#include <gtest/gtest.h>

#include "corelib/QxCore.h"

class TestAllocator : public QxCore::Allocator
{
public:
    using QxCore::Allocator::allocMem;
    void* allocMem(size_t size) override
    {
        return refuse() ? nullptr : (sizes.push_back(size), malloc(size));
    }
    void freeMem(void* block) override
    {
        ++freed;
        free(block);
    }
    void* reallocMem(void* block, size_t size) override
    {
        return refuse() ? nullptr : (sizes.push_back(size), realloc(block, size));
    }
    void flush() override
    {
        ++flushes;
        refusals -= helpful;
    }

    bool refuse() { return refusals > 0 && grants-- <= 0; }

    std::vector<size_t> sizes;
    int freed = 0, flushes = 0;
    int refusals = 0;     // above 0: nothing is given
    int grants = 0;       // but for so many requests
    bool helpful = false; // a flush frees some memory
};

// While a test of this kind runs, all memory comes from its allocator, and nothing is cached unless
// it asks for that. Registered allocators stay in their table, so there is one for all tests.
class AllocatorTest : public ::testing::Test
{
protected:
    static TestAllocator& allocator()
    {
        static auto* const shared = new TestAllocator;
        return *shared;
    }

    AllocatorTest() : cacheSize(QxCore::Heap::getCacheSize())
    {
        QxCore::Heap::setCacheSize(0);
        EXPECT_TRUE(QxCore::Allocator::set(&allocator()));
        allocator().sizes.clear();
        allocator().freed = allocator().flushes = 0;
    }
    ~AllocatorTest() override
    {
        allocator().refusals = allocator().grants = 0;
        QxCore::Heap::setCacheSize(cacheSize);
        QxCore::Allocator::set(nullptr);
    }

    // Tries the action with memory for no request, for one, for two ..., until there is enough.
    // After each failure, check looks for harm.
    template<typename Action, typename Check> static void failEverywhere(Action action, Check check)
    {
        for (int granted = 0;; ++granted) {
            allocator().refusals = 1;
            allocator().grants = granted;
            bool failed = false;
            try {
                action();
            } catch (const std::bad_alloc&) {
                failed = true;
            }
            allocator().refusals = allocator().grants = 0;
            if (!failed)
                break;
            check();
            if (::testing::Test::HasFailure()) {
                ADD_FAILURE() << "with memory for " << granted << " requests";
                break;
            }
        }
    }

private:
    const int cacheSize;
};
