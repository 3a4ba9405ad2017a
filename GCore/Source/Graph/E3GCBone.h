// Bones: a head and a tail point in the node's space, and the meshes that the bone deforms. Skins
// read the points and the influence values; in the view a bone is a spindle of twelve edges.
#pragma once

#include "Graph/E3GCObject.h"

// Numbered parameters of a bone; they can only be read.
enum : int {
    e3_PARAM_BONETEXT = 308,
    e3_PARAM_BONELENGTH = 350,
    e3_PARAM_BONERADIUS1 = 351,
    e3_PARAM_BONERADIUS2 = 352,
    e3_PARAM_BONESTRENGTH = 353,
    e3_PARAM_BONEFALLOFF = 354,
    e3_PARAM_BONENORADII = 355,      // the inverse of BONE_FLAG_RADII
    e3_PARAM_BONESCALEWEIGHTS = 356, // the inverse of BONE_FLAG_UNSCALED
};

enum BONE_FLAG : uint32_t {
    BONE_FLAG_SKINNING = 0x1,  // takes part in skinning
    BONE_FLAG_RADII = 0x2,     // the influence radii are in force
    BONE_FLAG_UNSCALED = 0x20, // named weights stay as they are
};

class e3_BONE : public e3_OBJECT
{
public:
    e3_BONE();

    virtual void AddAffectedObject(e3_MESH* mesh); // once, and without a reference
    virtual int GetAffectedObjectsCount();
    virtual e3_MESH* GetAffectedObject(int index);

    e3_STRING text;                 // names the bone's weight set in a skin
    e3_PTR<e3_COLLECTION> affected; // e3_MESH*, kept alive by whoever added them

protected:
    ~e3_BONE() override;
};

class TBONE3D : public e3_BONE
{
public:
    explicit TBONE3D(TSCENE3D* owner);

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    E3RESULT QueryInfo(e3_XMLNODE* node, uint32_t flags) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override;
    using e3_BONE::IsTypeOf;
    bool IsTypeOf(e3_TYPE type) override;
    bool Compare(e3_GENERIC* other, uint32_t flags) override;
    bool HitTest(e3_HITTEST* pick, const MATRIX3D* matrix) override;
    E3RESULT PreRender(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                       RENDER_SPEC2& spec, e3_CONTEXT* context) override;
    E3RESULT Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix, RENDER_SPEC& spec,
                    e3_CONTEXT* context) override;
    const char* GetNamePrefix() override;
    bool GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context) override;
    bool Flip(uint32_t flags) override;

    static e3_PARAMETER FindParameter(int id); // 0 when no member is behind it
    void RenderInfluence(e3_VIEWPORT* viewport, const MATRIX3D* matrix); // a capsule per radius

    POINT3D head;
    POINT3D tail;
    float falloff = 1; // the exponent x of 1 / r^x
    float strength = 1;
    float radius1 = 0; // of the two influence capsules
    float radius2 = 0;
    uint32_t boneFlags = BONE_FLAG_SKINNING;

protected:
    ~TBONE3D() override;
};
