#include "Scripting/Modules/V4CWqMainAnimation.h"

#include "Scene/E3GCScene.h"
#include "V4CString.h"

template<float e3_MAINRANGE::*FIELD> constexpr Access V4CWqMainAnimation::Field(unsigned flags)
{
    return ReadsAndWrites<&V4CWqMainAnimation::Get<FIELD>, &V4CWqMainAnimation::Set<FIELD>>(flags);
}

V4CWqClass& V4CWqMainAnimation::Class()
{
    static constexpr Member ROWS[] = {
        {"currentTime", 1, "number", Field<&e3_MAINRANGE::time>(REPAINTS)},
        {"endTime", 2, "number", Field<&e3_MAINRANGE::end>()},
        {"framesPerSecond", 3, "number", Field<&e3_MAINRANGE::fps>()},
        {"length", 4, "number", Reads<&V4CWqMainAnimation::Length>()},
        {"name", 5, "string", Reads<&V4CWqMainAnimation::Name>()},
        {"startTime", 6, "number", Field<&e3_MAINRANGE::start>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqMainAnimation::V4CWqMainAnimation(V4CTeruInstance* instance, e3_MAINRANGE* range)
    : V4CWqObject(Class(), instance), range(range)
{
}

e3_MAINRANGE& V4CWqMainAnimation::Settled() const
{
    if (!range->HasTimes() && range->scene &&
        !range->scene->GetTimeRange(range->start, range->end, range.get()))
        range->start = range->end = 0;
    return *range;
}

QxCore::String V4CWqMainAnimation::Name() const { return V4CString(range->name.GetBuffer()); }
