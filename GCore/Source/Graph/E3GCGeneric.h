// The named engine object: base of nodes, payload objects, materials and layers. It has a name, an
// info text, an id, flags, custom parameters, animation controllers and the scene it belongs to.
// The scene may be null (the class factory makes objects without one, and somebody may hold an
// object when its scene ends), so every use must ask.
#pragma once

#include "Foundation/E3GCString.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCPoint.h"

#include <vector>

class e3_BASECONTROL;
class e3_MAINRANGE;
struct e3_PARAMETER;
enum e3_PROPERTIES : int;
class e3_SCENE;
class TSCENE3D;

// Numbered parameters of every named object.
enum : int {
    e3_PARAM_INFOA = 1, // sets the info text; the W forms take wide text
    e3_PARAM_INFOW = 2,
    e3_PARAM_APPENDINFOA = 3,
    e3_PARAM_APPENDINFOW = 4,
    e3_PARAM_FLAGS = 80,
    e3_PARAM_GUID = 105,        // custom: the object's identity for scripts
    e3_PARAM_LODLEVEL = 106,    // custom: the level of a child of a level of detail
    e3_PARAM_CALLERS1 = 110,    // custom: two without a meaning of their own
    e3_PARAM_CALLERS2 = 111,
    e3_PARAM_SPRITELINE1 = 112, // custom: texts that a sprite draws below its label
    e3_PARAM_SPRITELINE2 = 113,
    e3_PARAM_SHOWHIDDEN = 223,    // flag e3_FLAG_ALWAYSSHOWHIDDEN
    e3_PARAM_SOURCETEXT = 303,    // custom: text on a scene made from a stream
    e3_PARAM_EXPORTMATRIX = 2004, // custom: what moves the scene while a module exports it
    e3_PARAM_CUSTOM = 0x6000,     // from here on callers store what they like
};

// Counts the names that objects get, for those who remember some.
inline unsigned nameChanges = 0;

class e3_GENERIC : public e3_REFSOURCE
{
public:
    e3_GENERIC();

    bool IsTypeOf(const char* name) override;
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override;

    // The base block: it has no chunk of its own, the caller opens chunk 0x100 around it.
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;

    virtual e3_TYPE GetType() = 0;
    virtual bool IsTypeOf(e3_TYPE type); // the class's own code, its groups, and e3_TYPE_ANY
    virtual bool SetNameA(const char* text);
    virtual bool SetNameW(const wchar_t* text);
    virtual int GetNameA(char* buffer, int size);
    virtual int GetNameW(wchar_t* buffer, int size);
    virtual void Update(uint32_t flags);                 // recomputes derived data
    virtual int GetDisplayNameA(char* buffer, int size); // the name, or a generated one
    virtual int GetDisplayNameW(wchar_t* buffer, int size);
    virtual e3_GENERIC* Clone(uint32_t flags); // null when the class can't be cloned
    virtual e3_BASECONTROL* AddController(e3_PROPERTIES property); // finds or makes it
    virtual bool AddController(e3_BASECONTROL* controller); // takes over the caller's reference
    virtual bool RemoveController(e3_PROPERTIES property);
    virtual e3_BASECONTROL* GetController(e3_PROPERTIES property);
    virtual uint32_t Animate(float time, uint32_t flags); // what changed, as bits
    virtual bool ActivateRange(e3_MAINRANGE* range);
    virtual bool RemoveController(e3_BASECONTROL* controller);
    virtual bool SetScene(e3_SCENE* owner);
    virtual bool Compare(e3_GENERIC* other, uint32_t flags); // equal enough to share one object

    e3_STRING name;
    e3_STRING info;
    e3_PTR<e3_COLLECTION> controllers; // e3_BASECONTROL*, a reference each; null while empty
    e3_PTR<e3_PARAM> params;           // custom values; null until the first one
    e3_LINK<TSCENE3D, true> scene;
    uint32_t objectId = 0; // the application's; 0 means none
    uint32_t flags = e3_FLAG_DEFAULT;
    uint32_t postProcessed = 0; // 1 after the scene finished the object, once

protected:
    ~e3_GENERIC() override;

private:
    std::vector<e3_PTR<e3_BASECONTROL>> HoldControllers() const;
};

// Parameters whose value travels behind a pointer. One that the object doesn't have leaves the
// value that was given.
inline float e3GetFloat(e3_EXTENSION* object, int id, float value = 0)
{
    object->GetParam(id, reinterpret_cast<e3_WORD>(&value), e3_VALUE_FLOAT);
    return value;
}

inline POINT3D e3GetPoint(e3_EXTENSION* object, int id, POINT3D value = {})
{
    object->GetParam(id, reinterpret_cast<e3_WORD>(&value), e3_VALUE_POINT3D);
    return value;
}

inline e3_WORD e3SetFloat(e3_EXTENSION* object, int id, float value)
{
    return object->SetParam(id, reinterpret_cast<e3_WORD>(&value), e3_VALUE_FLOAT);
}

inline e3_WORD e3SetPoint(e3_EXTENSION* object, int id, const POINT3D& value)
{
    return object->SetParam(id, reinterpret_cast<e3_WORD>(&value), e3_VALUE_POINT3D);
}
