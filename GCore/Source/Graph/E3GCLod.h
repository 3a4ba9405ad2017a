// A node whose children are alternative versions of one thing: only the one whose level (custom
// parameter e3_PARAM_LODLEVEL, a float) is nearest to the wanted level is drawn and picked. The
// wanted level is the scene's, or follows the frame rate.
#pragma once

#include "Graph/E3GCNode.h"

enum E3LOD_TYPE : uint32_t {
    E3LOD_ALL = 1,       // a plain node
    E3LOD_SCENE = 2,     // the scene's level of detail
    E3LOD_FRAMERATE = 5, // adapts itself; every other value means the first child
};

class e3_LOD : public e3_NODE
{
public:
    explicit e3_LOD(e3_SCENE* owner);
    static e3_LOD* Create(e3_SCENE* owner); // null when memory runs out

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override;
    bool IsTypeOf(e3_TYPE type) override;
    bool AddChild(e3_NODE* child) override;
    bool RemoveChild(e3_NODE* child) override;

    virtual e3_NODE* ChooseLOD(uint32_t flags);
    virtual bool SetLodType(E3LOD_TYPE type);

    float chosenLevel = -1;         // below 0 until the first choice
    e3_NODE* chosenChild = nullptr; // not counted
    E3LOD_TYPE mode = E3LOD_SCENE;

protected:
    ~e3_LOD() override;

    e3_NODE* ChooseChild(bool picking) override;
    e3_NODE* MakeAlike() override;

private:
    void ChooseLevel(float level);
};
