// A script object over an object of the engine: it only points at it, and answers 45 to scripts
// once that has ended. Nodes and materials share their identity (name, id, GUID) and their float
// parameters here.
#pragma once

#include "Graph/E3GCGeneric.h"
#include "Graph/E3GCPointer.h"
#include "Scripting/Modules/V4CWqObject.h"

class V4CWqSceneObject : public V4CWqObject
{
public:
    e3_GENERIC* GetObject() const { return object; } // null once it has ended

    // Counts the ids that scripts give, as nameChanges does names.
    inline static unsigned idChanges = 0;

protected:
    V4CWqSceneObject(V4CWqClass& type, V4CTeruInstance* instance, e3_GENERIC* object)
        : V4CWqObject(type, instance), object(object)
    {
    }

    bool IsGone() const override { return !object.get() || V4CWqObject::IsGone(); }

    QxCore::String Name() const;
    void SetName(QxCore::String name); // without telling the engine's listeners
    QxCore::String Info() const;
    QxCore::String Guid() const; // in braces; "" without one
    void SetGuid(QxCore::String text);
    unsigned Id() const { return object->objectId; }
    void SetId(double id);

    // A float parameter; 0 when the object doesn't answer.
    template<int ID> double Param() const
    {
        float value = 0;
        object->GetParam(ID, reinterpret_cast<e3_WORD>(&value), e3_VALUE_FLOAT);
        return value;
    }
    template<int ID> void SetParam(double number)
    {
        float value = static_cast<float>(number);
        object->SetParam(ID, reinterpret_cast<e3_WORD>(&value), e3_VALUE_FLOAT);
    }
    template<int ID> void SetAnyParam(Loose<double> number) { SetParam<ID>(number.value); }

private:
    const e3_LINK<e3_GENERIC> object;
};
