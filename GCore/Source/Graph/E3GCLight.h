// Lights: payload objects that a node places. Meshes are lit on the processor, from the light cache
// that the scene refreshes before each frame, so a changed field takes effect with the next frame
// once the scene knows (SetParam tells it).
#pragma once

#include "Graph/E3GCObject.h"
#include "Graph/E3GCTargetNode.h"

// Numbered parameters of a light.
enum : int {
    e3_PARAM_LIGHTCOLOR = 400,
    e3_PARAM_LIGHTMULTIPLIER = 401,
    e3_PARAM_LIGHTINNERRANGE = 402,
    e3_PARAM_LIGHTOUTERRANGE = 403,
    e3_PARAM_LIGHTOUTERCONE = 404,
    e3_PARAM_LIGHTINNERCONE = 405,
    e3_PARAM_LIGHTTYPE = 406,
    e3_PARAM_LIGHTATTENUATION = 407,
    e3_PARAM_LIGHTA = 408,
    e3_PARAM_LIGHTB = 409,
    e3_PARAM_LIGHTC = 410,
};

enum LIGHT_TYPE : int {
    LIGHT_POINT = 0,
    LIGHT_SPOT = 1,
    LIGHT_INFINITE = 2,    // parallel light from far away
    LIGHT_DIRECTIONAL = 3, // a parallel beam with a radius
};

enum LIGHT_ATTENUATION : int {
    LIGHT_ATTENUATION_NONE = 0,
    LIGHT_ATTENUATION_LINEAR = 1, // full up to the inner range, nothing beyond the outer one
    LIGHT_ATTENUATION_ABC = 2,    // divided by a + b d + c d^2
};

class e3_LIGHT : public e3_OBJECT
{
public:
    virtual bool SetTargetNode(e3_NODE* node) = 0;
    virtual e3_NODE* GetTargetNode() = 0;
    virtual void GetWorldToView(e3_NODE* node, MATRIX3D* matrix) = 0; // of an eye at the light
};

class LIGHT3D : public e3_LIGHT
{
public:
    explicit LIGHT3D(TSCENE3D* owner);

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    E3RESULT QueryInfo(e3_XMLNODE* node, uint32_t flags) override;
    int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override;
    bool IsTypeOf(e3_TYPE type) override;
    bool SetScene(e3_SCENE* owner) override;                  // null changes nothing
    bool Compare(e3_GENERIC* other, uint32_t flags) override; // only itself
    bool HitTest(e3_HITTEST* pick, const MATRIX3D* matrix) override;
    E3RESULT PreRender(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                       RENDER_SPEC2& spec, e3_CONTEXT* context) override;
    E3RESULT Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix, RENDER_SPEC& spec,
                    e3_CONTEXT* context) override;
    const char* GetNamePrefix() override;
    bool GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context) override;
    bool Flip(uint32_t flags) override;

    bool SetTargetNode(e3_NODE* node) override;
    e3_NODE* GetTargetNode() override;
    void GetWorldToView(e3_NODE* node, MATRIX3D* matrix) override;

    static e3_PARAMETER FindParameter(int id); // 0 when no member is behind it
    void CopyFrom(LIGHT3D* source); // all but name, texts, flags and controllers

    // The icon: 0 bulb, 1 arrow, 2 lamp, 3 disc and cone. Its matrix keeps its size on the screen.
    int GetShape();
    void GetLightMatrix(e3_VIEWPORT* viewport, const MATRIX3D* nodeMatrix, MATRIX3D& out);

    int type = LIGHT_POINT;
    int attenuation = LIGHT_ATTENUATION_NONE;
    POINT3D position;            // in the node's space, like the direction
    POINT3D direction{0, 0, -1}; // in which the light shines; any length
    POINT3D color{1, 1, 1};
    float multiplier = 1;
    float innerRange = 0;
    float outerRange = 0;
    float outerCone = 0; // full angles; of a directional light: the radii
    float innerCone = 0;
    float a = 0, b = 0, c = 0;
    e3_TARGETNODE targetNode;

protected:
    ~LIGHT3D() override;
};
