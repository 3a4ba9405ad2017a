// Stand-ins for operations of rooms that aren't built yet. They are weak: an operation takes the
// place of its stand-in as soon as it is defined anywhere, and this file goes with the last room.
// Most do nothing but say so.
#include "GCore.h"
#include "TeruRT.h"

#include <cstdio>
#include <source_location>

#define WEAK __attribute__((weak))
#pragma GCC diagnostic ignored "-Wunused-parameter"

static void Unbuilt(std::source_location place = std::source_location::current())
{
    fprintf(stderr, "not built yet: %s\n", place.function_name());
}

// clang-format off: a line each

#pragma weak _ZTV15V4CTeruInstance
#pragma weak _ZTI15V4CTeruInstance
#pragma weak _ZTS15V4CTeruInstance
#pragma weak _ZTV16V4CWqBoundingBox
#pragma weak _ZTI16V4CWqBoundingBox
#pragma weak _ZTS16V4CWqBoundingBox
#pragma weak _ZTV10V4CWqColor
#pragma weak _ZTI10V4CWqColor
#pragma weak _ZTS10V4CWqColor
#pragma weak _ZTV15V4CWqColorOwned
#pragma weak _ZTI15V4CWqColorOwned
#pragma weak _ZTS15V4CWqColorOwned
#pragma weak _ZTV14V4CWqMatrix4x4
#pragma weak _ZTI14V4CWqMatrix4x4
#pragma weak _ZTS14V4CWqMatrix4x4
#pragma weak _ZTV19V4CWqMatrix4x4Owned
#pragma weak _ZTI19V4CWqMatrix4x4Owned
#pragma weak _ZTS19V4CWqMatrix4x4Owned
#pragma weak _ZTV15V4CWqQuaternion
#pragma weak _ZTI15V4CWqQuaternion
#pragma weak _ZTS15V4CWqQuaternion
#pragma weak _ZTV12V4CWqVector3
#pragma weak _ZTI12V4CWqVector3
#pragma weak _ZTS12V4CWqVector3
#pragma weak _ZTV17V4CWqVector3Owned
#pragma weak _ZTI17V4CWqVector3Owned
#pragma weak _ZTS17V4CWqVector3Owned

// --- V4CWqBoundingBox
WEAK auto V4CWqBoundingBox::Class() -> V4CWqClass & { static V4CWqClass type(mClassName); return type; }
WEAK V4CWqBoundingBox::V4CWqBoundingBox(const BOX3D & box) : V4CWqObject(Class()) {}
WEAK V4CWqBoundingBox::~V4CWqBoundingBox() {}
WEAK auto V4CWqBoundingBox::CallAsFunction(const QxCore::Array &, QxCore::Variant &) -> int { Unbuilt(); return {}; }
// --- V4CWqColor
WEAK auto V4CWqColor::Class() -> V4CWqClass & { static V4CWqClass type(mClassName); return type; }
WEAK auto V4CWqColor::getColorRef() const -> uint32_t { Unbuilt(); return {}; }
WEAK auto V4CWqColor::Construct(const QxCore::Array &) -> int { Unbuilt(); return {}; }

// --- V4CWqColorOwned
WEAK V4CWqColorOwned::V4CWqColorOwned(V4CTeruInstance * instance, e3_GENERIC * object, long selector, bool isSceneColor) : V4CWqColor(instance), object(object), selector(selector), isSceneColor(isSceneColor) {}
WEAK auto V4CWqColorOwned::Set3(float, float, float) -> bool { Unbuilt(); return {}; }
WEAK auto V4CWqColorOwned::Get3(float &, float &, float &) const -> bool { Unbuilt(); return {}; }

// --- V4CWqMatrix4x4
WEAK auto V4CWqMatrix4x4::Class() -> V4CWqClass & { static V4CWqClass type(mClassName); return type; }
WEAK auto V4CWqMatrix4x4::Construct(const QxCore::Array &) -> int { Unbuilt(); return {}; }

// --- V4CWqMatrix4x4Owned
WEAK V4CWqMatrix4x4Owned::V4CWqMatrix4x4Owned(V4CTeruInstance * instance, e3_NODE * node) : V4CWqMatrix4x4(instance), node(node) {}
WEAK auto V4CWqMatrix4x4Owned::GetMatrix3D(MATRIX3D &) const -> int { Unbuilt(); return {}; }
WEAK auto V4CWqMatrix4x4Owned::SetMatrix3D(const MATRIX3D &) -> int { Unbuilt(); return {}; }

// --- V4CWqQuaternion
WEAK auto V4CWqQuaternion::Class() -> V4CWqClass & { static V4CWqClass type(mClassName); return type; }
WEAK V4CWqQuaternion::V4CWqQuaternion() : V4CWqObject(Class()) {}
WEAK V4CWqQuaternion::V4CWqQuaternion(const QUAT & value) : V4CWqObject(Class()) {}
WEAK auto V4CWqQuaternion::Construct(const QxCore::Array &) -> int { Unbuilt(); return {}; }
// --- V4CWqVector3
WEAK auto V4CWqVector3::Class() -> V4CWqClass & { static V4CWqClass type(mClassName); return type; }
WEAK auto V4CWqVector3::Get() const -> POINT3D { Unbuilt(); return {}; }
WEAK auto V4CWqVector3::Construct(const QxCore::Array &) -> int { Unbuilt(); return {}; }
WEAK auto V4CWqVector3::CallAsFunction(const QxCore::Array &, QxCore::Variant &) -> int { Unbuilt(); return {}; }

// --- V4CWqVector3Owned
WEAK V4CWqVector3Owned::V4CWqVector3Owned(V4CTeruInstance * instance, e3_NODE * node, V4CWqVector3Owned::V4EOwnedVectorType kind) : V4CWqVector3(instance), node(node), kind(kind) {}
WEAK auto V4CWqVector3Owned::Set3(const POINT3D &) -> bool { Unbuilt(); return {}; }
WEAK auto V4CWqVector3Owned::Get3(POINT3D &) const -> bool { Unbuilt(); return {}; }


// --- V4CTeruInstance
WEAK auto V4CTeruInstance::TimeStep(unsigned long) -> bool { Unbuilt(); return {}; }
WEAK auto V4CTeruInstance::MenuEvent(const wchar_t *, bool) -> void { Unbuilt(); }
WEAK auto V4CTeruInstance::ToolEvent(const wchar_t *, V4ECustomButtonType) -> void { Unbuilt(); }
WEAK auto V4CTeruInstance::MouseEvent(long, long, unsigned long) -> void { Unbuilt(); }
WEAK auto V4CTeruInstance::KeyEvent(long, unsigned long) -> void { Unbuilt(); }
WEAK auto V4CTeruInstance::GetStandardCamera(V4CCameraInfo *) -> bool { Unbuilt(); return {}; }
WEAK auto V4CTeruInstance::GetTextOutlines(const short *, const short *, void *&, void *&) -> unsigned int { Unbuilt(); return {}; }
WEAK auto V4CTeruInstance::GetTextVectors(const short *, const short *, std::vector<double> &, std::vector<short> &) -> bool { Unbuilt(); return {}; }

// --- Free functions
