#include "Scripting/Modules/V4CWqHitInfo.h"

#include "Scripting/Modules/V4CWqNode3.h"
#include "Scripting/Modules/V4CWqVector3.h"
#include "View/E3GCHitTest.h"

using QxCore::LiveObject;

V4CWqClass& V4CWqHitInfo::Class()
{
    static constexpr Member ROWS[] = {
        {"distance", 1, "Vector3", Reads<&V4CWqHitInfo::Distance>()}, // scripts get a number
        {"position", 3, "Vector3", Reads<&V4CWqHitInfo::Position>()},
        {"surfaceNormal", 2, "Vector3", Reads<&V4CWqHitInfo::SurfaceNormal>()},
        {"target", 5, "object", Reads<&V4CWqHitInfo::Target>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqHitInfo::V4CWqHitInfo(V4CTeruInstance* instance, const e3_HITTESTITEM& item)
    : V4CWqObject(Class(), instance), distance(static_cast<float>(item.depth)),
      surfaceNormal(V4CNew<V4CWqVector3StandAlone>(item.normal).get()),
      position(V4CNew<V4CWqVector3StandAlone>(item.point).get()),
      target(V4CWqNode3::GetLiveObjectForNode(item.node, instance))
{
}

V4CWqHitInfo::~V4CWqHitInfo() = default;

LiveObject* V4CWqHitInfo::SurfaceNormal() const { return surfaceNormal.get(); }
LiveObject* V4CWqHitInfo::Position() const { return position.get(); }

std::optional<LiveObject*> V4CWqHitInfo::Target() const
{
    return target ? std::optional<LiveObject*>(target.get()) : std::nullopt;
}
