#include "Base/QxLock.h"

#include "Base/QxInitTerm.h"

#include <utility>

namespace QxCore
{

Lock* gQxLocks = nullptr;

} // namespace QxCore

void QxLocksSetup(bool start)
{
    if (!start)
        delete[] std::exchange(QxCore::gQxLocks, nullptr);
}
