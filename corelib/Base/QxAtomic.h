// Reference counts. Two handles in two threads may share one block, but that only matters once the
// library runs with its lock table; until then counting needs no bus lock.
#pragma once

inline int QxAtomicInc(int* count) { return __atomic_add_fetch(count, 1, __ATOMIC_ACQ_REL); }
inline int QxAtomicDec(int* count) { return __atomic_sub_fetch(count, 1, __ATOMIC_ACQ_REL); }

namespace QxCore
{

class Lock;
extern Lock* gQxLocks; // null while the library is single-threaded

// The counts of shared blocks and objects.
inline int addShare(int& count) { return gQxLocks ? QxAtomicInc(&count) : ++count; }
inline int dropShare(int& count) { return gQxLocks ? QxAtomicDec(&count) : --count; }

} // namespace QxCore
