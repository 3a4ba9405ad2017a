// Drops the keys of the transform controller that say nothing new.
#include "Animation/E3GCKFtm.h"

namespace
{

bool IsEqual(const TPosKey& a, const TPosKey& b) { return a.position == b.position; }

bool IsEqual(const TScaleKey& a, const TScaleKey& b) { return a.scale == b.scale; }

// In the form of the first. Angles and axes add up, so equal ones are a turn unless they are 0.
bool IsEqual(const TRotKey& a, const TRotKey& b)
{
    switch (a.type) {
    case ROTATIONKEY_ANGLEAXIS:
        return a.Turn() == b.Turn() && a.Turn().angle == 0;
    case ROTATIONKEY_QUATERNION:
        return a.quaternion == b.quaternion;
    case ROTATIONKEY_EULER:
        return a.euler == b.euler;
    }
    return false;
}

// True when one key is left of several.
template<class KEY> bool Optimize(TTrack* track)
{
    if (!track || track->count < 2)
        return false;
    const auto isEqual = [track](int a, int b) {
        return IsEqual(*static_cast<KEY*>(track->Key(a)), *static_cast<KEY*>(track->Key(b)));
    };
    const int before = track->count;
    int equal = 1;
    while (equal < track->count && isEqual(equal, 0))
        ++equal;
    const bool isConstant = equal == track->count;
    if (isConstant)
        while (track->count > 1)
            track->AtFree(track->count - 1);
    for (int i = 1; i < track->count - 1;) {
        if (isEqual(i, i - 1) && isEqual(i, i + 1))
            track->AtFree(i);
        else
            ++i;
    }
    if (track->count != before)
        track->FlushCache();
    return isConstant;
}

} // namespace

bool TKeyNode::Optimize(uint32_t tracks)
{
    bool isShorter = false;
    if (tracks & OPTIMIZETRACK_POSITION)
        isShorter |= ::Optimize<TPosKey>(GetTrack(KEYTYPE_POSITION, nullptr));
    if (tracks & OPTIMIZETRACK_ROTATION)
        isShorter |= ::Optimize<TRotKey>(GetTrack(KEYTYPE_ROTATION, nullptr));
    if (tracks & OPTIMIZETRACK_SCALE)
        isShorter |= ::Optimize<TScaleKey>(GetTrack(KEYTYPE_SCALE, nullptr));
    return isShorter;
}
