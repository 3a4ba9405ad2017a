/*
 * Makes the calling thread's context on first use, with a block cache, the current directory and a
 * text buffer that grows. The thread-local pointer answers later calls, while the pthread key
 * deletes the context when its thread ends. QxTLSSetup(true) must make the key before the first
 * context, and QxTLSSetup(false) removes the calling thread's context before the key goes.
 */
#include "Base/QxContext.h"

#include "Base/QxInitTerm.h"
#include "Base/QxLocalContext.h"
#include "Files/QxFileOSSpecific.h"
#include "Live/QxLiveTypes.h"
#include "Text/QxEncoder.h"
#include "Text/QxLocalizer.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <pthread.h>
#include <utility>

namespace QxCore
{

namespace
{

constexpr int DEFAULTCACHE = 102400;
constexpr int LARGEBUFFER = 16384;

// The key ends a thread's context with the thread; the plain variable finds it quickly.
pthread_key_t contextKey;
thread_local LocalContext* current = nullptr;

void destroyContext(void* context)
{
    // Cleared first, so that blocks freed by ~LocalContext go past the cache that is being taken
    // down.
    current = nullptr;
    delete static_cast<LocalContext*>(context);
}

} // namespace

Context::Context()
    : encoder(Encoder::getSystem()), localizer(Localizer::getDefault()), locks(gQxLocks)
{
}

Context::~Context() { delete scriptContext; }

Context* Context::get()
{
    if (!current) {
        auto* const made = new LocalContext;
        current = made;
        pthread_setspecific(contextKey, made);
    }
    return current;
}

LocalContext::LocalContext() : baseUnit(fourChars("inch"))
{
    setupCache(DEFAULTCACHE);
    FileOSSpecific::getCurrentDir(currentDir);
}

LocalContext::~LocalContext()
{
    Heap::operator delete(buffer);
    flushCache();
    setupCache(0);
}

LocalContext::CacheEntry* LocalContext::getMemCache()
{
    return current && current->cacheSize ? current->cache : nullptr;
}

char* LocalContext::mbcsAlloc(int n)
{
    // A capacity of 50000 with n = 100 frees the buffer, and mbcsAppend then takes only 104 bytes.
    if (bufferCapacity > LARGEBUFFER && n + 4 < bufferCapacity) {
        Heap::operator delete(std::exchange(buffer, nullptr));
        bufferCapacity = 0;
    }
    return mbcsAppend(0, n);
}

char* LocalContext::mbcsAppend(int used, int n)
{
    const int64_t need = int64_t(used) + n + 4;
    if (need > bufferCapacity) {
        // Appending at least doubles: capacity 104 with used = 100 and n = 10 needs 114 and takes
        // 208. The buffer may move, which ends earlier pointers into it.
        const size_t room = std::max(need, used ? int64_t(bufferCapacity) * 2 : 0);
        buffer =
            static_cast<char*>(buffer ? Heap::reAlloc(buffer, room) : Heap::operator new(room));
        bufferCapacity = static_cast<int>(room);
    }
    memset(buffer + used + n, 0, 4);
    return buffer + used;
}

} // namespace QxCore

void QxTLSSetup(bool start)
{
    using namespace QxCore;
    if (start) {
        pthread_key_create(&contextKey, destroyContext);
        return;
    }
    if (current) {
        delete current->releasable;
        destroyContext(current);
        pthread_setspecific(contextKey, nullptr);
    }
    pthread_key_delete(contextKey);
}
