#include "Base/QxLock.h"

#include <utility>

#include "Base/QxInitTerm.h"

namespace QxCore
{

Lock* gQxLocks = nullptr;

} // namespace QxCore

void QxLocksSetup(bool start)
{
    if (!start)
        delete[] std::exchange(QxCore::gQxLocks, nullptr);
}
