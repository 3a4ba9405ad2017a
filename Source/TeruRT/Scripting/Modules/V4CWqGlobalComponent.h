// The names that the runtime adds to the scripts' global object: runtime, console, scene and
// defaultScriptEngine.
#pragma once

#include "Live/QxLiveComponent.h"
#include "Live/QxLivePropertyManager.h"
#include "V4CInstanceObject.h"

class V4CWqGlobalComponent final : public QxCore::LiveComponent, public V4CInstanceObject
{
public:
    explicit V4CWqGlobalComponent(V4CTeruInstance* instance);

    int get(const QxCore::LiveObject& self, int id, QxCore::Variant& result,
            QxCore::Error* error) const override;

private:
    QxCore::LivePropertyManager names;
};
