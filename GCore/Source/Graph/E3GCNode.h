// The element of the scene tree. A node places its payload object and its children: a point p of
// the object lies at p x extra x local in the parent's space, a child's point at p x local. The
// scene itself is the root node, and its own matrix never enters a world matrix.
//
// A parent holds one reference on each child and listens to it; parent and sibling links are plain.
// Trees may be very deep, so every walk over one (drawing, picking, bounds, animation, removal) is
// a loop, see E3GCTreeWalk.h. It calls the operation of the same name only on descendants whose
// class comes from a module. Whoever is called on the way may change the tree.
#pragma once

#include "Graph/E3GCGeneric.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"
#include "View/E3GCRenderSpec.h"

#include <memory>

struct e3_HITTEST;
class e3_NODE;
class e3_OBJECT;
class e3_VIEWPORT;
class TreeLevel;

// Numbered parameters that nodes add to those of every named object.
enum : int {
    e3_PARAM_LOCALMATRIX = 99,
    e3_PARAM_VISIBLE = 100,      // the inverse of e3_FLAG_HIDDEN
    e3_PARAM_CALLERSFLAG1 = 101, // e3_FLAG_CALLERS1, and the next e3_FLAG_CALLERS2
    e3_PARAM_CALLERSFLAG2 = 102,
    e3_PARAM_WIRECOLOR = 103, // a POINT3D of 0 to 1, or the colour word
    e3_PARAM_OPACITY = 210,
    e3_PARAM_RENDERMODE = 301,
    e3_PARAM_ROLL = 500,
};

// What Enum and GetWorldMatrix understand in their flags.
enum : uint32_t {
    e3_ENUM_SELF = 0x200, // begin with the node itself

    e3_WORLD_EXTRA = 0x1,    // include the node's extra matrix
    e3_WORLD_REST = 0x10000, // a node with e3_FLAG_RESTISWORLD answers its rest matrix
};

// Which objects count in GetBoundingBox.
enum e3_FILTER : uint32_t {
    e3_FILTER_HIDDEN = 0x1, // hidden nodes too
    e3_FILTER_RENDERABLES = 0x2,
    e3_FILTER_LIGHTS = 0x4,
    e3_FILTER_CAMERAS = 0x8,
    e3_FILTER_BONES = 0x10,
    e3_FILTER_SPRITES = 0x20,
    e3_FILTER_ALL = 0xFE,
    e3_FILTER_EMPTY = 0x1000, // nodes without an object
};

// The answer 0 leaves out the node's children.
using e3_ENUMPROC = int (*)(e3_NODE* node, e3_WORD user);

// The matrices lead from the node's object and from its children to where the walk began; null
// means the identity.
using e3_ENUMEXPROC = int (*)(e3_NODE* node, const MATRIX3D* object, const MATRIX3D* children,
                              e3_WORD user);

class e3_NODE : public e3_GENERIC
{
public:
    explicit e3_NODE(e3_SCENE* owner);
    static e3_NODE* Create(e3_SCENE* owner);   // null when memory runs out
    static e3_PARAMETER FindParameter(int id); // 0 when no member is behind it

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override;
    bool IsTypeOf(e3_TYPE type) override;
    int GetDisplayNameA(char* buffer, int size) override;
    e3_NODE* Clone(uint32_t flags) override; // shares the payload objects and controllers
    uint32_t Animate(float time, uint32_t flags) override;
    bool ActivateRange(e3_MAINRANGE* range) override;
    bool SetScene(e3_SCENE* owner) override;

    // Null or the identity removes a matrix. GetMatrix with extra answers extra x local.
    virtual bool SetMatrix(const MATRIX3D* matrix, bool extra);
    virtual bool GetMatrix(MATRIX3D* matrix, bool extra);
    virtual bool GetWorldMatrix(MATRIX3D* matrix, uint32_t flags);
    virtual bool SetWorldMatrix(const MATRIX3D* matrix, bool extra); // false for the extra matrix
    virtual bool SetRestMatrix(const MATRIX3D* matrix);
    virtual bool Transform(const MATRIX3D* matrix, bool world); // after the local matrix

    // The payload objects of the subtree that pass the filter, under the matrix. False when empty.
    virtual bool GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context,
                                uint32_t filter);
    virtual void HitTest(e3_HITTEST* pick, const MATRIX3D* matrix);

    // Null class names mean a plain node and no object; so does an object class that nobody knows.
    // Flags other than 0 become the child's. The child belongs to this node; the caller gets no
    // reference.
    virtual e3_NODE* CreateChild(uint32_t flags, const char* nodeClass, const char* objectClass);
    virtual bool AddChild(e3_NODE* child);      // refuses the node itself and its ancestors
    virtual bool SetParent(e3_NODE* newParent); // null detaches; the local matrix stays
    virtual bool RemoveChild(e3_NODE* child);   // it dies unless somebody else holds a reference

    virtual E3RESULT Draw(e3_VIEWPORT* viewport, const MATRIX3D* matrix, e3_CONTEXT* context);
    virtual bool SetObject(e3_OBJECT* payload);
    virtual bool FlushGeometryCache(uint32_t parts);
    virtual bool Enum(uint32_t flags, e3_ENUMPROC callback, e3_WORD user);
    virtual bool EnumEx(uint32_t flags, const MATRIX3D* matrix, e3_ENUMEXPROC callback,
                        e3_WORD user);
    virtual int GetNumberOfObjects(e3_TYPE type);
    virtual int GetObjectsList(e3_COLLECTION* list, e3_TYPE type); // a reference on each
    virtual bool InvalidateBoundingBox(); // false when it was invalid already
    virtual bool AddModifier(const char* className);
    virtual bool SetRoll(float angle); // of the node's camera, in radians; answers false
    virtual float GetRoll();
    virtual e3_OBJECT* CastObject(e3_TYPE type); // the payload if it is of the type
    virtual void DrawSelection(e3_VIEWPORT* viewport, const MATRIX3D* matrix,
                               const MATRIX3D* objectMatrix, const MATRIX3D* childMatrix,
                               e3_CONTEXT* context);
    virtual void DrawAxis(e3_VIEWPORT* viewport, const MATRIX3D* matrix, uint32_t flags);
    virtual void NotifyChildsAboutTMChange();
    virtual void UpdateBoundingBox(e3_CONTEXT* context);
    virtual E3RESULT ChildsDraw(e3_VIEWPORT* viewport, const MATRIX3D* matrix, e3_CONTEXT* context);
    virtual void ChildsHitTest(e3_HITTEST* pick, const MATRIX3D* matrix);

    // As the cached bounds, but around the points themselves: boxes of turned parts are larger.
    BOX3D GetTightBounds(e3_CONTEXT* context);
    bool CanBeCut() const;  // by the section, or throw a shadow: something is shown, or lies below
    int FindInList() const; // the place in the scene's nodeList, or -1

    e3_NODE* parent = nullptr;
    e3_NODE* next = nullptr;
    e3_NODE* previous = nullptr;
    e3_NODE* firstChild = nullptr;
    e3_NODE* lastChild = nullptr;
    uint32_t listNumber = 0; // rises along the scene's nodeList, and never returns; 0 outside it
    int partPlace = -1;      // in the scene's e3_PARTLIST, which alone changes it; -1 outside it
    std::unique_ptr<MATRIX3D> extraMatrix; // null means the identity, or none
    std::unique_ptr<MATRIX3D> localMatrix;
    std::unique_ptr<MATRIX3D> restMatrix; // in the world
    e3_PTR<e3_OBJECT> object;             // SetObject changes it, so that the node listens
    BOX3D bounds;                         // of the subtree, in the space of the node's children
    bool boundsValid = false;             // UpdateBoundingBox makes it so
    uint32_t wireColor = 0;               // 0x00BBGGRR
    float opacity = 1;
    RENDER_MODE renderMode = RENDER_MODE_DEFAULT;
    int32_t drawBias = 0; // not 0: drawn nearer to the eye, or farther

protected:
    ~e3_NODE() override;

    // The one child that a frame or a pick visits; null means all of them.
    virtual e3_NODE* ChooseChild(bool picking);
    virtual e3_NODE* MakeAlike(); // a new node of the class and its settings, for Clone

private:
    friend class e3_PARTLIST;

    void UpdateSection(); // after the node has changed what is cut or shadowed
    bool IsBelow(const e3_NODE* node) const;
    void Adopt(e3_NODE* branch); // into the scene and its lists
    void RemoveFromLists(e3_NODE* branch);
    bool StoreMatrix(const MATRIX3D* matrix, bool extra);
    bool Place(const MATRIX3D& local);
    E3RESULT DrawObject(e3_VIEWPORT* viewport, const TreeLevel& level, e3_CONTEXT* context);
    void HitObject(e3_HITTEST* pick, const MATRIX3D* matrix);
    e3_NODE* CopyWithoutChildren();
};
