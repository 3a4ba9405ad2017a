// Loops that the processor's cores share, for meshes, animation, sections and the render driver.
// Each piece of a loop is computed by one thread from start to end, so a result is the same for any
// number of them as long as it doesn't depend on who computes what. Workers touch arrays only: no
// reference counts, messages, contexts or GTK.
#pragma once

#include <cstdint>
#include <functional>

// So many elements at a time suit most loops: short enough to share, long enough to be worth it.
constexpr uint32_t E3_PIECE = 4096;

// Calls body(begin, end) for the pieces of 0 to count, in any order, and returns when all are done.
// The caller works too. A loop inside a shared loop stays on its thread. The first exception of a
// body ends the loop and reaches the caller; the loop itself needs no memory.
void e3RunLoop(uint32_t count, uint32_t piece, const std::function<void(uint32_t, uint32_t)>& body);
template<class Body> void e3Parallel(uint32_t count, uint32_t piece, const Body& body)
{
    e3RunLoop(count, piece, std::cref(body)); // a copy of the body might need memory
}

// Inside a loop, the number of the thread that runs its body, from 0 to e3WorkerCount() - 1: each
// may have scratch memory of its own. 0 outside.
uint32_t e3WorkerNumber();

uint32_t e3WorkerCount();
void e3SetWorkerCount(uint32_t count); // 0: as many as there are cores

// Ends the threads, before the code that they have run is unloaded. The next loop makes new ones.
void e3EndWorkers();
