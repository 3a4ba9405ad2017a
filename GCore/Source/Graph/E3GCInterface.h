// The four interfaces below every engine object: counted, creatable by class name, listening, and
// listened to. A source and its listeners hold plain pointers to each other; whoever registers a
// listener removes it before the listener dies.
#pragma once

#include "E3Types.h"

class e3_COLLECTION;
class e3_CONTEXT;
class e3_PARAM;
class e3_REFSOURCE;
class e3_STREAM;
class e3_XMLNODE;

// Notification messages. The parameter is 0 unless the comment names one.
enum e3_MESSAGE : uint32_t {
    e3_MSG_DESTROYED = 1,   // the source is going away
    e3_MSG_REGISTERED = 2,  // to the new listener only
    e3_MSG_REMOVED = 3,     // to the removed listener only
    e3_MSG_QUERYREMOVE = 4, // int*: who needs the node stores a non-zero value
    e3_MSG_PROPERTIES = 10,
    e3_MSG_NAME = 11,
    e3_MSG_FLAGS = 12,            // the previous flags
    e3_MSG_CONTROLLERADDED = 100, // e3_BASECONTROL*, as in the next two
    e3_MSG_CONTROLLERREMOVING = 101,
    e3_MSG_CONTROLLERREMOVED = 102,
    e3_MSG_RANGEACTIVATING = 110,
    e3_MSG_RANGEACTIVATED = 111,
    e3_MSG_TIME = 112,
    e3_MSG_ANIMATIONEND = 113,
    e3_MSG_ANIMATIONSTART = 114,
    e3_MSG_RANGEADDED = 200, // the range, as in all range messages
    e3_MSG_RANGEDELETED = 201,
    e3_MSG_RANGEDELETING = 202,
    e3_MSG_CONTROLRANGEADDED = 300, // sent on the scene
    e3_MSG_CONTROLRANGEDELETED = 301,
    e3_MSG_CONTROLRANGEDELETING = 302,
    e3_MSG_MATRIX = 1000, // 1: the extra matrix, 0: the local matrix
    e3_MSG_PARENTMATRIX = 1001,
    e3_MSG_WIRECOLOR = 1002,
    e3_MSG_CHILDADDED = 1003,   // the child
    e3_MSG_CHILDREMOVED = 1004, // the child
    e3_MSG_DETACHED = 1005,
    e3_MSG_OBJECTREPLACED = 1006, // the previous payload object, or 0
    e3_MSG_GEOMETRY = 2000,
    e3_MSG_CACHEFLUSHED = 2003,
    e3_MSG_MATERIALSREPLACED = 2004,
    e3_MSG_SHADERRELEASED = 2005,
    e3_MSG_SOURCECHANGING = 2500,
    e3_MSG_SOURCECHANGED = 2501,
    e3_MSG_SCENEDESTROYED = 3000,
    e3_MSG_SELECTION = 3001,
    e3_MSG_UPDATESCREEN = 3003,
    e3_MSG_MATERIALDELETED = 3004, // the material, as in the next two
    e3_MSG_MATERIALDELETING = 3005,
    e3_MSG_MATERIALCREATED = 3006,
    e3_MSG_LAYERADDED = 3007, // the layer, as in the next two
    e3_MSG_LAYERDELETING = 3008,
    e3_MSG_LAYERDELETED = 3009,
    e3_MSG_STATISTICS = 3010,
    e3_MSG_VIEWPORTCREATED = 3011, // the viewport
    e3_MSG_VIEWPORTDELETED = 3012, // the viewport
    e3_MSG_LAYERNODEADDED = 3200,  // the node, as in the next two
    e3_MSG_LAYERNODEREMOVING = 3201,
    e3_MSG_LAYERNODEREMOVED = 3202,
};

// A listener answers a message with this bit to be removed from the source.
constexpr int e3_NOTIFY_REMOVEME = 0x100;

class e3_interface;

// What an e3_LINK (E3GCPointer.h) is made of. The links of an object form a chain, so that
// following it needs no memory and reading a link costs nothing.
class e3_LINKBASE
{
protected:
    e3_LINKBASE() = default;
    e3_LINKBASE(const e3_LINKBASE&) = delete;
    ~e3_LINKBASE() { Follow(nullptr); }

    void Follow(e3_interface* newObject);
    bool IsEnding() const; // the last reference has gone, the destructor may be at work

    e3_interface* object = nullptr; // null once the destructor is through

private:
    friend class e3_interface;
    e3_LINKBASE* next = nullptr;
    e3_LINKBASE* previous = nullptr;
};

// Born with reference count 1, owned by its creator.
class e3_interface
{
public:
    e3_interface() = default;
    e3_interface(const e3_interface&) = delete;
    e3_interface& operator=(const e3_interface&) = delete;

    virtual void DeleteThis();
    virtual int AddRef();
    virtual int Release();

    e3_WORD userword = 0; // the owner's; the runtime keeps a node's script object here

protected:
    virtual ~e3_interface();
    void EndLinks();

    int refcount = 1; // above ENDING while the object goes away

private:
    friend class e3_LINKBASE;
    static constexpr int ENDING = 1 << 29;

    e3_LINKBASE* links = nullptr;
};

inline bool e3_LINKBASE::IsEnding() const { return object->refcount > e3_interface::ENDING; }

class e3_EXTENSION : public e3_interface
{
public:
    virtual const char* GetInterfaceName() = 0;
    virtual int GetInterfaceVersion();
    virtual bool IsTypeOf(const char* name);
    virtual e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type);
    virtual e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type);
    virtual E3RESULT QueryInfo(e3_XMLNODE* node, uint32_t flags);
    virtual int Invoke(int command, e3_PARAM* params, e3_CONTEXT* context);
};

class e3_REFTARGET : public e3_EXTENSION
{
public:
    using e3_EXTENSION::IsTypeOf;
    bool IsTypeOf(const char* name) override;

    // Answers 0 to stay registered, or e3_NOTIFY_REMOVEME.
    virtual int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter);
};

class e3_REFSOURCE : public e3_REFTARGET
{
public:
    using e3_REFTARGET::IsTypeOf;
    bool IsTypeOf(const char* name) override;

    virtual bool AddRefTarget(e3_REFTARGET* listener);
    virtual bool RemoveRefTarget(e3_REFTARGET* listener);
    virtual bool Notify(uint32_t message, e3_WORD parameter);
    virtual E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context);
    virtual E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context);

protected:
    ~e3_REFSOURCE() override;

private:
    class LISTENERS;
    LISTENERS* listeners = nullptr; // null while there are none
};
