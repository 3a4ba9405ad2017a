/*
 * Deletes nested objects directly down to 100 levels; deeper ones go on a list that the outermost
 * call of the thread works off.
 */
#include "Base/QxDeleteInTurn.h"

#include "Base/QxRoot.h"

#include <new>
#include <vector>

namespace QxCore
{

namespace
{

constexpr int DEEPEST = 100;

thread_local int depth = 0;
thread_local std::vector<const Root*>* waiting = nullptr; // of the outermost deletion

} // namespace

void deleteInTurn(const Root* object)
{
    if (!depth) {
        std::vector<const Root*> others;
        waiting = &others;
        depth = 1;
        delete object;
        // In a chain of 250, objects 1 to 100 go nested, 101 waits and starts again here at depth
        // 1.
        while (!others.empty()) {
            const Root* const next = others.back();
            others.pop_back();
            delete next;
        }
        depth = 0;
        return;
    }
    if (depth >= DEEPEST) {
        try {
            waiting->push_back(object);
            return;
        } catch (const std::bad_alloc&) {
            // It ends here, which needs some stack.
        }
    }
    ++depth;
    delete object;
    --depth;
}

} // namespace QxCore
