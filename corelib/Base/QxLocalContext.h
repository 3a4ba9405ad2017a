// The whole of a thread's context, for this library's own use.
#pragma once

#include "Base/QxContext.h"
#include "Files/QxFileSpec.h"
#include "Values/QxSimpleArray.h"
#include "Values/QxVariant.h"

namespace QxCore
{

class LocalContext : public Context
{
public:
    static constexpr int CACHECLASSES = 20;

    // Freed blocks of one size, linked through their first 8 bytes.
    struct CacheEntry {
        int limit;
        int count;
        void* first;
    };

    LocalContext();
    ~LocalContext() override;

    static LocalContext* get() { return static_cast<LocalContext*>(Context::get()); }
    static CacheEntry* getMemCache(); // null without a cache; never makes a context

    void setupCache(int bytes); // forgets what is cached
    void flushCache();

    // Room for n bytes and four zeros behind them. The content is kept while the buffer grows; one
    // that has become large shrinks again and starts afresh.
    char* mbcsAlloc(int n);
    char* mbcsAppend(int used, int n); // keeps the used bytes; answers the place behind them

    Variant scratch;         // stands for array elements that don't exist
    FileSpecData currentDir; // the folder of relative paths
    SimpleArray localizers;  // pushed ones, the newest last

    char* buffer = nullptr; // the text encoded last
    int bufferCapacity = 0;
    int encodedLength = 0;

    int baseUnit; // of unit values without one
    double baseFactor = 0.013888888888888888;

    int cacheSize = 0;
    CacheEntry cache[CACHECLASSES];
};

} // namespace QxCore
