// The keys of the transform controller.
#include "Animation/E3GCKFtm.h"
#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"

#include <atomic>
#include <iterator>
#include <numbers>

namespace
{

// Counted in wide characters, not bytes, since it sizes a wchar_t buffer and is passed to
// e3sprintf along with it.
constexpr size_t LINESIZE = 256;

double Degrees(float angle) { return angle * (180 / std::numbers::pi); }

// Raised with every new rotation key and every change of an angle or axis.
std::atomic<uint32_t> turns;

} // namespace

// --- Positions and scales

void TPosKey::GetInfo(e3_STREAM* stream)
{
    wchar_t text[LINESIZE];
    e3sprintf(text, LINESIZE, L"time: %f\tpos(%f,%f,%f)", time, position.x, position.y, position.z);
    stream->WriteLnW(text);
}

bool TPosKey::SetPosition(const POINT3D* newPosition)
{
    position = *newPosition;
    return true;
}

bool TPosKey::GetPosition(POINT3D* out)
{
    *out = position;
    return true;
}

void TScaleKey::GetInfo(e3_STREAM* stream)
{
    wchar_t text[LINESIZE];
    e3sprintf(text, LINESIZE, L"time: %f\tscale(%f,%f,%f)", time, scale.x, scale.y, scale.z);
    stream->WriteLnW(text);
}

bool TScaleKey::SetScale(const POINT3D* newScale)
{
    scale = *newScale;
    return true;
}

bool TScaleKey::GetScale(POINT3D* out)
{
    *out = scale;
    return true;
}

// --- Rotations

TRotKey::TRotKey() { ++turns; }

uint32_t TRotKey::Turns() { return turns; }

// Leaves type and quaternion alone, so the loading code can put back each form by itself. Raising
// turns makes Turns() answer differently after the change.
void TRotKey::SetTurn(const ANGLEAXIS& rotation)
{
    angleAxis = rotation;
    ++turns;
}

void TRotKey::Init(const ANGLEAXIS& rotation)
{
    SetTurn(rotation);
    type = ROTATIONKEY_ANGLEAXIS;
    // Keeps the same rotation in both forms. InitQ has no such step the other way: it leaves
    // angleAxis and turns as they were.
    quaternion = QUAT(rotation);
}

void TRotKey::InitQ(const QUAT& rotation)
{
    type = ROTATIONKEY_QUATERNION;
    quaternion = rotation;
    quaternion.Normalize();
}

bool TRotKey::SetAngleAxis(const ANGLEAXIS* rotation)
{
    Init(*rotation);
    return true;
}

// Fills out whatever the type is; only the result tells whether this is the form in use.
// GetQuaternion does the same, but GetEulerAngles2 leaves its arguments untouched when it returns
// false.
bool TRotKey::GetAngleAxis(ANGLEAXIS* out)
{
    *out = angleAxis;
    return type == ROTATIONKEY_ANGLEAXIS;
}

bool TRotKey::SetQuaternion(const QUAT* rotation)
{
    InitQ(*rotation);
    return true;
}

bool TRotKey::GetQuaternion(QUAT* out)
{
    *out = quaternion;
    return type == ROTATIONKEY_QUATERNION;
}

bool TRotKey::SetEulerAngles(const POINT3D* angles)
{
    return SetEulerAngles2(angles, EULERAXES_XYZ);
}

// Stores the angles and their order only; angleAxis and quaternion keep their former values.
bool TRotKey::SetEulerAngles2(const POINT3D* angles, int order)
{
    type = ROTATIONKEY_EULER;
    euler = *angles;
    eulerOrder = order;
    return true;
}

bool TRotKey::GetEulerAngles2(POINT3D* out, int& order)
{
    if (type != ROTATIONKEY_EULER)
        return false;
    *out = euler;
    order = eulerOrder;
    return true;
}

int TRotKey::GetType() { return type; }

void TRotKey::GetInfo(e3_STREAM* stream)
{
    // Stays empty for a type that no case handles, and then an empty line is written.
    wchar_t text[LINESIZE] = L"";
    switch (type) {
    case ROTATIONKEY_ANGLEAXIS:
        e3sprintf(text, LINESIZE, L"time: %f\taxis(%.4f,%.4g,%.4g) angle:%.2f\u00B0", time,
                  angleAxis.axis.x, angleAxis.axis.y, angleAxis.axis.z, Degrees(angleAxis.angle));
        break;
    case ROTATIONKEY_QUATERNION: {
        // The matrix is only a way to turn the quaternion into angles about the three axes.
        MATRIX3D matrix;
        POINT3D angles;
        matrix.SetRotate(quaternion);
        matrix.GetRotate(angles);
        e3sprintf(text, LINESIZE, L"time: %f\tangle (x:%.2f\u00B0 y:%.2f\u00B0 z:%.2f\u00B0)", time,
                  Degrees(angles.x), Degrees(angles.y), Degrees(angles.z));
        break;
    }
    case ROTATIONKEY_EULER: {
        int length = e3sprintf(text, LINESIZE, L"time: %f\tangle (", time);
        for (int step = 0; step < 3; ++step) {
            // Each step takes two bits, the lowest first: order 36 (binary 10 01 00) gives 0, 1,
            // 2, so x, y, z. The value 3 names no axis, and only the separator is printed for it.
            // The angle is picked by axis, not by step.
            const int axis = eulerOrder >> 2 * step & 3;
            if (axis < 3)
                length += e3sprintf(text + length, LINESIZE - length, L"%c:%.2f\u00B0",
                                    L"xyz"[axis], Degrees(euler[axis]));
            length += e3sprintf(text + length, LINESIZE - length, step < 2 ? L" " : L")");
        }
        break;
    }
    }
    stream->WriteLnW(text);
}
