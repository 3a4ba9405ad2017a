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
    const e3_LINK<e3_MAINRANGE> range;
};
