// What a live object holds, for this library's own use.
#pragma once

#include "Live/QxLiveComponent.h"
#include "Live/QxLiveProperty.h"
#include "Values/QxSimpleArray.h"

namespace QxCore
{

class ClassInfo;

struct LiveObjectData : Root {
    // The property that passes the test, which moves to the front: the next look-up is likely to
    // ask for it again.
    template<typename Test> LiveProperty* find(Test test)
    {
        for (LiveProperty** link = &properties; *link; link = &(*link)->next) {
            LiveProperty* const property = *link;
            if (test(*property)) {
                *link = property->next;
                property->next = properties;
                properties = property;
                return property;
            }
        }
        return nullptr;
    }

    LiveProperty* find(int id)
    {
        return find([id](const LiveProperty& property) { return property.id == id; });
    }

    LiveProperty* find(const String& name, bool ignoreCase)
    {
        return find([&](const LiveProperty& property) {
            return ignoreCase ? !property.name.ucmp(name) : property.name == name;
        });
    }

    // Asks the components, the last one first and each under its lock, until one answers true.
    template<typename Ask> LiveComponent* firstComponent(Ask ask) const
    {
        for (int i = components.size(); i-- > 0;) {
            LiveComponent* const component = components[i];
            Locked hold(component->lock);
            if (ask(*component))
                return component;
        }
        return nullptr;
    }

    TSimpleArray<LiveComponent> components; // a reference on each
    LiveObject* autostoreTarget = nullptr;
    int autostoreID = 0;
    LiveProperty* properties = nullptr;
    int created = 0; // properties ever made
    ClassInfo* classInfo = nullptr;
    Variant* value = nullptr; // made when somebody asks for it
    Root* attached = nullptr;
    int objectID = 0;
};

} // namespace QxCore
