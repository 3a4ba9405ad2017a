// The script class "MainAnimation": a named range of the scene's animation.
#pragma once

#include "Animation/E3GCControl.h"
#include "Graph/E3GCPointer.h"
#include "Scripting/Modules/V4CWqObject.h"

class V4CWqMainAnimation final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "MainAnimation";
    static V4CWqClass& Class();

    V4CWqMainAnimation(V4CTeruInstance* instance, e3_MAINRANGE* range);
    e3_MAINRANGE* GetMainRange() const { return range; } // null once it has ended

protected:
    bool IsGone() const override { return !range.get() || V4CWqObject::IsGone(); }

private:
    template<float e3_MAINRANGE::*FIELD> static constexpr Access Field(unsigned flags = 0);
    template<float e3_MAINRANGE::*FIELD> float Get() const { return Settled().*FIELD; }
    template<float e3_MAINRANGE::*FIELD> void Set(Loose<double> value)
    {
        Settled().*FIELD = static_cast<float>(value.value);
    }
    float Length() const { return Settled().end - Settled().start; }
    e3_MAINRANGE& Settled() const; // as long as its keys, unless somebody has set it
    QxCore::String Name() const;

    const e3_LINK<e3_MAINRANGE> range;
};
