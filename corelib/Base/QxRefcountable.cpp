#include "Base/QxRefcountable.h"

#include "Base/QxDeleteInTurn.h"

namespace QxCore
{

// While an object ends, others may still take and drop references on it, because they are told of
// the end. The count must not reach 0 a second time.
void Refcountable::release() const
{
    if (dropShare(refCount) > 0)
        return;
    refCount = 1 << 30;
    deleteInTurn(this);
}

} // namespace QxCore
