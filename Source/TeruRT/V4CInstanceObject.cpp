#include "V4CInstanceObject.h"

#include "scripting/Engine.h"
#include "V4CTeruInstance.h"

V4CInstanceObject::V4CInstanceObject(V4CTeruInstance* instance)
    : record(instance ? instance->GetRecord() : nullptr)
{
}

V4CTeruInstance* V4CInstanceObject::FindInstance() const
{
    if (record)
        return record->instance;
    const QxScript::Engine* const running = QxScript::Engine::getCurrent();
    const auto* const owner = running ? dynamic_cast<V4CInstanceRecord*>(running->client) : nullptr;
    return owner ? owner->instance : nullptr;
}

void V4CInstanceObject::DirtyViews() const
{
    if (V4CTeruInstance* const instance = GetInstance())
        instance->DirtyViews();
}
