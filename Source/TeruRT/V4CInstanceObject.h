// What belongs to an instance. Scripts and hosts may hold such an object for longer than the
// instance lives, so it holds a small record that outlives the instance.
#pragma once

#include "Base/QxRefcountable.h"

class V4CTeruInstance;

struct V4CInstanceRecord : QxCore::Refcountable {
    V4CTeruInstance* instance = nullptr; // null once it is gone
    bool retired = false; // the host has given it up; it ends when its outermost call returns
};

class V4CInstanceObject
{
public:
    // The owner, or null: objects that scripts construct have none, and an owner may end.
    V4CTeruInstance* GetInstance() const { return record ? record->instance : nullptr; }

    // The owner, or for an object without one the instance whose script runs just now.
    V4CTeruInstance* FindInstance() const;

    bool IsRetired() const { return record && record->retired; }
    void DirtyViews() const; // the host shall render again; nothing without an owner

protected:
    explicit V4CInstanceObject(V4CTeruInstance* instance);
    ~V4CInstanceObject() = default;

private:
    QxCore::InterfacePtr<V4CInstanceRecord> record;
};
