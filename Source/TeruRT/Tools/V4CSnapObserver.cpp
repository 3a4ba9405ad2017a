#include "Tools/V4CSnapObserver.h"

V4CSnap* V4CSnapObserver::GetSnap(int index) const
{
    return index >= 0 && index < NumberOfSnaps() ? mSnaps[index].get() : nullptr;
}

void V4CSnapObserver::AddSnap(std::unique_ptr<V4CSnap> snap) { mSnaps.push_back(std::move(snap)); }

void V4CSnapObserver::ProcessBackspace()
{
    DropCurrentSnap();
    if (!mSnaps.empty())
        mSnaps.pop_back();
}

void V4CSnapObserver::DropCurrentSnap()
{
    if (mCurrentSnap)
        mDroppedSnap = std::move(mCurrentSnap);
}
