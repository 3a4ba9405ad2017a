// A named group of nodes. It can push its flags onto its members, and a viewport can show them
// alone. It holds no references: it listens to its members and forgets one that is destroyed.
#pragma once

#include "Graph/E3GCGeneric.h"
#include "Math/E3GCPoint.h"

class e3_NODE;

class e3_LAYER : public e3_GENERIC
{
public:
    e3_LAYER();
    static e3_LAYER* Create(); // null when memory runs out

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override;
    bool IsTypeOf(e3_TYPE type) override;
    int GetDisplayNameA(char* buffer, int size) override;
    e3_LAYER* Clone(uint32_t flags) override; // the same members; the scene doesn't list it

    virtual bool Add(e3_NODE* node); // false for null and for a member
    virtual bool Delete(e3_NODE* node);
    virtual bool ApplyToNodes(); // its HIDDEN, NOTPICKABLE and LAYER to all members

    e3_COLLECTION* members; // e3_NODE*, in the order in which they were added
    POINT3D color{1, 1, 1};

protected:
    ~e3_LAYER() override;
};
