// Cameras: payload objects that a node places. Eye, target and up are points in the node's space;
// with a target node, that node's position in the world takes the place of the target point. The
// up direction is up - eye. Lenses read the field of view, zoom and projection from here.
#pragma once

#include "Graph/E3GCObject.h"
#include "Graph/E3GCTargetNode.h"

// Numbered parameters of a camera.
enum : int {
    e3_PARAM_CAMERAFOV = 501,
    e3_PARAM_CAMERAZOOM = 502,
    e3_PARAM_CAMERAPERSPECTIVE = 503,
    e3_PARAM_CAMERAORIGIN = 504,
    e3_PARAM_CAMERATARGET = 505,
    e3_PARAM_CAMERAUP = 506,
    e3_PARAM_CAMERABINDING = 507, // can only be read
    e3_PARAM_CAMERANEARCLIP = 508,
    e3_PARAM_CAMERAFARCLIP = 509,
};

// The extent of the viewport that the field of view, or 2 / zoom, spans.
enum CAMERA_BINDING : int {
    CAMERA_BINDING_MIN = 0, // the smaller of width and height
    CAMERA_BINDING_MAX = 1,
    CAMERA_BINDING_WIDTH = 2,
    CAMERA_BINDING_HEIGHT = 3,
};

class e3_CAMERA : public e3_OBJECT
{
public:
    virtual void SetOrg(const POINT3D* point) = 0;
    virtual void GetOrg(POINT3D* point) = 0;
    virtual void SetTarget(const POINT3D* point) = 0;
    virtual void GetTarget(POINT3D* point) = 0;
    virtual void SetUp(const POINT3D* point) = 0;
    virtual void GetUp(POINT3D* point) = 0;
    virtual void SetAspect(float ratio) = 0;
    virtual float GetAspect() = 0;
    virtual void SetFOV(float angle) = 0; // radians, kept within 0.01 to pi - 0.01
    virtual float GetFOV() = 0;
    virtual void SetFOVBinding(int binding) = 0;
    virtual int GetFOVBinding() = 0;
    virtual void SetFarNearClip(float farDistance, float nearDistance) = 0; // negative: automatic
    virtual void GetFarNearClip(float& farDistance, float& nearDistance) = 0;
    virtual void GetWorldToView(e3_NODE* node, MATRIX3D* matrix) = 0;
    virtual bool SetOrtho(bool on) = 0; // answers the previous state
    virtual bool IsOrtho() = 0;
    virtual void GetWorldToView(const POINT3D& eye, const POINT3D& look, const POINT3D& top,
                                MATRIX3D* matrix) = 0;
    virtual bool SetTargetNode(e3_NODE* node) = 0;
    virtual e3_NODE* GetTargetNode() = 0;

    // The three points under a matrix; null leaves them in the node's space.
    virtual bool GetCameraPoints(const MATRIX3D* matrix, POINT3D& eye, POINT3D& look,
                                 POINT3D& top) = 0;
    virtual void GetWorldToView(const _point3d& eye, const _point3d& look, const _point3d& top,
                                MATRIX3D* matrix) = 0;
};

class CAMERA3D : public e3_CAMERA
{
public:
    explicit CAMERA3D(TSCENE3D* owner);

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
    CAMERA3D* Clone(uint32_t flags) override;                 // without the target node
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
    bool Transform(const MATRIX3D* matrix) override;
    bool PostProcess(e3_NODE* node, e3_CONTEXT* context) override; // mends a useless up point

    void SetOrg(const POINT3D* point) override;
    void GetOrg(POINT3D* point) override;
    void SetTarget(const POINT3D* point) override;
    void GetTarget(POINT3D* point) override;
    void SetUp(const POINT3D* point) override;
    void GetUp(POINT3D* point) override;
    void SetAspect(float ratio) override;
    float GetAspect() override;
    void SetFOV(float angle) override;
    float GetFOV() override;
    void SetFOVBinding(int binding) override;
    int GetFOVBinding() override;
    void SetFarNearClip(float farDistance, float nearDistance) override;
    void GetFarNearClip(float& farDistance, float& nearDistance) override;
    void GetWorldToView(e3_NODE* node, MATRIX3D* matrix) override;
    bool SetOrtho(bool on) override;
    bool IsOrtho() override;
    void GetWorldToView(const POINT3D& eye, const POINT3D& look, const POINT3D& top,
                        MATRIX3D* matrix) override;
    bool SetTargetNode(e3_NODE* node) override;
    e3_NODE* GetTargetNode() override;
    bool GetCameraPoints(const MATRIX3D* matrix, POINT3D& eye, POINT3D& look,
                         POINT3D& top) override;
    void GetWorldToView(const _point3d& eye, const _point3d& look, const _point3d& top,
                        MATRIX3D* matrix) override;

    static e3_PARAMETER FindParameter(int id); // 0 when no member is behind it
    virtual void CopyFrom(CAMERA3D* source); // all but name, texts, controllers and target node
    virtual bool GetCameraPoints(const MATRIX3D* matrix, _point3d& eye, _point3d& look,
                                 _point3d& top);

    void MakeDefault(); // the points, the field of view and its binding
    void GetCameraMatrix(e3_VIEWPORT* viewport, const MATRIX3D* matrix, MATRIX3D& out); // icon
    void CheckUP(); // turns the up point upright about the viewing line

    e3_TARGETNODE targetNode;
    bool absoluteBinding = false; // these two belong to the scripts' camera object
    double absoluteBindingScale = 1;
    POINT3D origin;
    POINT3D target{0, 0, -1};
    POINT3D up{0, 1, 0};
    float aspect = 1;
    float fov = 0.7853982f;
    int binding = CAMERA_BINDING_MIN;
    float nearClip = -1;
    float farClip = -1;
    float zoom = 1; // an orthographic view spans 2 / zoom
    bool ortho = false;

protected:
    ~CAMERA3D() override;
};
