#include "Base/QxRefcountable.h"

namespace QxCore
{

void Refcountable::release() const
{
    if (QxAtomicDec(&refCount) <= 0)
        delete this;
}

} // namespace QxCore
