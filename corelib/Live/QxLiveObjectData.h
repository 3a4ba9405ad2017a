// What a live object holds, for this library's own use.
#pragma once

#include "common/ChangingList.h"
#include "Live/QxLiveComponent.h"
#include "Live/QxLivePropertyList.h"

namespace QxCore
{

class ClassInfo;

struct LiveObjectData : Root {
    // Asks the components, the last one first and each under its lock, until one answers true. They
    // may change meanwhile.
    template<typename Ask> LiveComponent* firstComponent(Ask ask) const
    {
        for (LiveComponent* component : components.Backwards()) {
            const InterfacePtr<LiveComponent> held(component);
            const Locked locked(component->lock);
            if (ask(*component))
                return component;
        }
        return nullptr;
    }

    mutable ChangingList<LiveComponent*> components; // a reference on each
    LiveObject* autostoreTarget = nullptr;
    int autostoreID = 0;
    LivePropertyList properties;
    int created = 0; // properties ever made
    ClassInfo* classInfo = nullptr;
    Variant* value = nullptr; // made when somebody asks for it
    Root* attached = nullptr;
    int objectID = 0;
};

} // namespace QxCore
