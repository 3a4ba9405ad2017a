// Changes of whole rotations, scales and positions, at a time or in all keys.
#include "Animation/E3GCKFtm.h"
#include "Graph/E3GCNode.h"
#include "Math/E3GCAffine.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <numbers>
#include <utility>
#include <vector>

namespace
{

constexpr double SNAP = 100 * 180 / std::numbers::pi; // steps of a hundredth of a degree

// Those of the rotation that follow the angles before without a jump.
POINT3D NextAngles(const POINT3D& angles, const POINT3D& before)
{
    MATRIX3D matrix;
    matrix.SetRotate(angles);
    return GetRightAngle(matrix, before, false);
}

void Turn(TRotKey* key, const QUAT& rotation)
{
    MATRIX3D matrix;
    matrix.SetRotate(key->euler);
    matrix.Rotate(rotation);
    POINT3D angles = GetRightAngle(matrix, key->euler, false);
    SnapEuler(angles);
    key->SetEulerAngles(&angles);
}

// Angles and axes turn the other way round than matrices.
ANGLEAXIS Turned(const ANGLEAXIS& turn, const QUAT& rotation)
{
    MATRIX3D matrix;
    matrix.SetRotate(ANGLEAXIS(-turn.axis, turn.angle));
    matrix.Rotate(rotation);
    return ANGLEAXIS(matrix);
}

bool IsScale(const POINT3D& factors) { return factors != POINT3D(1, 1, 1); }

POINT3D Product(const POINT3D& a, const POINT3D& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }

} // namespace

// --- Transforms

bool TKeyNode::Transform(float time, const AFFINEPARTS& parts, uint32_t mode, e3_RANGE* range)
{
    // Keys are added to the active range.
    e3_RANGE* const active = activeRange;
    if (range)
        activeRange = range;
    if (!activeRange)
        return false;
    const bool isForAll = mode & TRANSFORMMODE_ALLKEYS;
    const auto isAsked = [&](TRANSFORMMODE part) { return !isForAll && mode & part; };
    if (parts.t.Length() != 0 || isAsked(TRANSFORMMODE_POSITION))
        Move(time, parts.t, isForAll);
    if (IsScale(parts.k) || isAsked(TRANSFORMMODE_SCALE))
        Scale(time, parts.k, isForAll);
    if (std::abs(ANGLEAXIS(parts.q).angle) > 1e-10 || isAsked(TRANSFORMMODE_ROTATION))
        Rotate(time, parts.q, isForAll);
    activeRange = active;
    Notify(e3_MSG_PROPERTIES, 0);
    return true;
}

void TKeyNode::Move(float time, const POINT3D& way, bool isForAll)
{
    TTrack* const track = GetTrack(KEYTYPE_POSITION, nullptr);
    if (!track) {
        if (auto* const key = static_cast<TPosKey*>(AddKey(KEYTYPE_POSITION, time)))
            key->position = way;
        return;
    }
    if (isForAll) {
        for (TPosKey* key : e3Each<TPosKey>(track))
            key->position += way;
    } else {
        POINT3D place;
        bool isNew;
        GetTrackValue(KEYTYPE_POSITION, time, &place, nullptr);
        if (auto* const key = static_cast<TPosKey*>(track->GetOrCreateKey(time, scene, isNew)))
            key->position = (isNew ? place : key->position) + way;
    }
    track->FlushCache();
}

void TKeyNode::Scale(float time, const POINT3D& factors, bool isForAll)
{
    TTrack* const track = GetTrack(KEYTYPE_SCALE, nullptr);
    if (!track) {
        if (auto* const key = static_cast<TScaleKey*>(AddKey(KEYTYPE_SCALE, time)))
            key->scale = factors;
        return;
    }
    if (isForAll) {
        for (TScaleKey* key : e3Each<TScaleKey>(track))
            key->scale = Product(key->scale, factors);
    } else {
        POINT3D present;
        bool isNew;
        GetTrackValue(KEYTYPE_SCALE, time, &present, nullptr);
        if (auto* const key = static_cast<TScaleKey*>(track->GetOrCreateKey(time, scene, isNew)))
            key->scale = Product(isNew ? present : key->scale, factors);
    }
    track->FlushCache();
}

void TKeyNode::Rotate(float time, const QUAT& rotation, bool isForAll)
{
    TTrack* const track = GetTrack(KEYTYPE_ROTATION, nullptr);
    if (!track || !track->count) {
        if (auto* const key = static_cast<TRotKey*>(AddKey(KEYTYPE_ROTATION, time)))
            key->InitQ(rotation);
    } else if (isForAll) {
        RotateAll(track, rotation);
    } else {
        RotateAt(time, rotation);
    }
}

void TKeyNode::RotateAll(TTrack* track, const QUAT& rotation)
{
    auto* const first = static_cast<TRotKey*>(track->Key(0));
    switch (first->type) {
    case ROTATIONKEY_EULER:
        MakeEditableRotTrack(nullptr); // the angles may be about the axes in another order
        for (TRotKey* key : e3Each<TRotKey>(track))
            Turn(key, rotation);
        break;
    case ROTATIONKEY_QUATERNION:
        for (TRotKey* key : e3Each<TRotKey>(track)) {
            MATRIX3D matrix;
            matrix.SetRotate(key->quaternion);
            matrix.Rotate(rotation);
            matrix.GetRotate(key->quaternion);
        }
        break;
    case ROTATIONKEY_ANGLEAXIS: // the later ones go on from there
        first->Init(Turned(first->Turn(), rotation));
        break;
    }
}

void TKeyNode::RotateAt(float time, const QUAT& rotation)
{
    MakeEditableRotTrack(nullptr);
    POINT3D angles;
    bool isNew;
    GetTrackValue(KEYTYPE_ROTATION, time, &angles, nullptr);
    auto* const key = static_cast<TRotKey*>(
        GetTrack(KEYTYPE_ROTATION, nullptr)->GetOrCreateKey(time, scene, isNew));
    if (!key)
        return;
    if (isNew)
        key->SetEulerAngles(&angles);
    Turn(key, rotation);
}

// --- Without the parent

template<class KEY> void TKeyNode::CopyKeys(KEYTYPE type, TTrack* from)
{
    if (!from || !from->count)
        return;
    TTrack* const track = NewTrack(type, activeRange);
    if (!track)
        throw std::bad_alloc();
    track->flags = from->flags;
    for (const KEY* key : e3Each<KEY>(from))
        track->TakeKey(new KEY(*key));
}

// Transform alone moves all places the same way, and of angles and axes it turns the first only.
void TKeyNode::LeaveParent(const MATRIX3D& parent, const AFFINEPARTS& parts)
{
    float start, end;
    if (!GetTimeRange(start, end, nullptr))
        return;
    for (TPosKey* key : e3Each<TPosKey>(GetTrack(KEYTYPE_POSITION, nullptr)))
        key->position = POINT3D(parent.PointTransform(key->position)) - parts.t;
    MATRIX3D rotation;
    rotation.SetRotate(parts.q);
    for (int i = 1; i < GetKeysCount(KEYTYPE_ROTATION, nullptr); ++i) {
        auto* const key = static_cast<TRotKey*>(GetKey(KEYTYPE_ROTATION, i, nullptr));
        const ANGLEAXIS& turn = key->Turn();
        key->SetTurn(ANGLEAXIS(POINT3D(rotation.PointTransform(turn.axis)), turn.angle));
    }
    Transform(start, parts, TRANSFORMMODE_ALLKEYS, nullptr);
}

e3_PTR<TKeyNode> TKeyNode::CloneWithoutParent(const MATRIX3D& parent)
{
    AFFINEPARTS parts;
    parent.AffineDecompose(parts);
    parts.k = parts.k * parts.f;
    e3_PTR<TKeyNode> clone(new TKeyNode);
    clone->flags = flags;
    clone->pivot = pivot;
    clone->hasLocalMatrix = hasLocalMatrix;
    clone->localMatrix = localMatrix;
    if (hasLocalMatrix)
        clone->localMatrix.Transform(parent);
    for (e3_RANGE* range : e3Each<e3_RANGE>(ranges)) {
        clone->activeRange = clone->AddRange(range->mainRange);
        if (!clone->activeRange)
            throw std::bad_alloc();
        clone->CopyKeys<TPosKey>(KEYTYPE_POSITION, GetTrack(KEYTYPE_POSITION, range));
        clone->CopyKeys<TRotKey>(KEYTYPE_ROTATION, GetTrack(KEYTYPE_ROTATION, range));
        clone->CopyKeys<TScaleKey>(KEYTYPE_SCALE, GetTrack(KEYTYPE_SCALE, range));
        clone->LeaveParent(parent, parts);
    }
    clone->activeRange = activeRange ? clone->GetRange(activeRange->mainRange) : nullptr;
    clone->scene = scene;
    return clone;
}

// --- Editable rotations

bool TKeyNode::MakeEditableRotTrack(e3_RANGE* range)
{
    const TTrack* const track = GetTrack(KEYTYPE_ROTATION, range);
    const auto* const first =
        track && track->count ? static_cast<TRotKey*>(track->Key(0)) : nullptr;
    const bool isEditable =
        !first || first->type < ROTATIONKEY_ANGLEAXIS || first->type > ROTATIONKEY_EULER ||
        (first->type == ROTATIONKEY_EULER && first->eulerOrder == EULERAXES_XYZ);
    if (!isEditable)
        ConvertRotationTrack(range);
    return isEditable;
}

// The angles follow the rotation through each interval, since from key to key it can go either way.
void TKeyNode::ConvertRotationTrack(e3_RANGE* range)
{
    TTrack* const track = GetTrack(KEYTYPE_ROTATION, range);
    if (!track || !track->count)
        return;
    const int steps = __GetNumSubItems(this, range);
    std::vector<POINT3D> converted;
    POINT3D angles;
    for (int i = 0; i < track->count; ++i) {
        const float from = track->Key(i)->time;
        const float to = track->Key(std::min(i + 1, track->count - 1))->time;
        for (int step = 0; step < (to > from ? steps : 1); ++step) {
            POINT3D now;
            GetTrackValue(KEYTYPE_ROTATION, from + step * (to - from) / steps, &now, range);
            angles = NextAngles(now, angles);
            if (!step)
                converted.push_back(angles);
        }
    }
    for (int i = 0; i < track->count; ++i)
        static_cast<TRotKey*>(track->Key(i))->SetEulerAngles(&converted[i]);
}

int __GetNumSubItems(e3_CONTROL* control, e3_RANGE* range)
{
    constexpr int QUATERNIONSTEPS = 8, LEASTSTEPS = 4, MAXSTEPS = 10000;
    const int count = control->GetKeysCount(KEYTYPE_ROTATION, range);
    if (count <= 1)
        return QUATERNIONSTEPS;
    const auto keyAt = [&](int i) {
        return static_cast<TRotKey*>(control->GetKey(KEYTYPE_ROTATION, i, range));
    };
    if (keyAt(0)->type == ROTATIONKEY_QUATERNION)
        return QUATERNIONSTEPS;
    if (keyAt(0)->type == ROTATIONKEY_EULER)
        return 1;
    float widest = std::numbers::pi_v<float> / 2;
    for (int i = 0; i < count; ++i)
        widest = std::max(widest, std::abs(2 * keyAt(i)->Turn().angle));
    const double steps = std::min<double>(widest / (std::numbers::pi / 5), MAXSTEPS);
    return std::max(static_cast<int>(steps), LEASTSTEPS);
}

void SnapEuler(POINT3D& angles)
{
    for (int axis = 0; axis < 3; ++axis)
        angles[axis] = static_cast<float>(std::round(angles[axis] * SNAP) / SNAP);
}

void ModifyRotKey(TRotKey* key, const QUAT& rotation)
{
    constexpr float SAME = 1e-5f;
    const ANGLEAXIS more(rotation);
    ANGLEAXIS turn = key->Turn();
    if ((turn.axis - more.axis).Length() < SAME)
        turn.angle += more.angle;
    else if ((turn.axis + more.axis).Length() < SAME)
        turn.angle -= more.angle;
    else
        turn = Turned(turn, rotation);
    key->SetTurn(turn);
}

MATRIX3D& RotateMatrix(MATRIX3D& matrix, const POINT3D& angles, int order)
{
    for (int step = 0; step < 3; ++step) {
        MATRIX3D rotation;
        switch (order >> 2 * step & 3) {
        case 0:
            rotation.RotateX(angles.x);
            break;
        case 1:
            rotation.RotateY(angles.y);
            break;
        case 2:
            rotation.RotateZ(angles.z);
            break;
        }
        matrix.Transform(rotation);
    }
    return matrix;
}

POINT3D GetEAFromMatrix(const MATRIX3D& matrix, int order)
{
    return matrix.GetEulerAngles(order == EULERAXES_ZXY ? 8 : order == EULERAXES_YXZ ? 2 : 0);
}

// --- The node's fixed placement

bool TKeyNode::FillEmptyTracks(e3_NODE* node)
{
    const bool isMoving = GetKeysCount(KEYTYPE_POSITION, nullptr) > 0,
               isTurning = GetKeysCount(KEYTYPE_ROTATION, nullptr) > 0,
               isGrowing = GetKeysCount(KEYTYPE_SCALE, nullptr) > 0;
    if (isMoving == isTurning && isTurning == isGrowing)
        return false;
    MATRIX3D matrix;
    if (!GetLocalMatrix(&matrix))
        node->GetMatrix(&matrix, false);
    POINT3D place, angles, factors;
    if (!matrix.Decompose(&place, &angles, &factors, nullptr, nullptr))
        return true;
    if (!isMoving && place != POINT3D())
        if (auto* const key = static_cast<TPosKey*>(AddKey(KEYTYPE_POSITION, 0)))
            key->position = place;
    if (!isGrowing && IsScale(factors))
        if (auto* const key = static_cast<TScaleKey*>(AddKey(KEYTYPE_SCALE, 0)))
            key->scale = factors;
    if (!isTurning && angles != POINT3D())
        if (auto* const key = static_cast<TRotKey*>(AddKey(KEYTYPE_ROTATION, 0))) {
            QUAT rotation;
            matrix.SetRotate(angles);
            matrix.GetRotate(rotation);
            key->InitQ(rotation);
        }
    return true;
}

// --- Exchange of Y and Z

// With its angles turned round, an order of Z, X, Y becomes Y, X, Z. The node's flag tells which of
// the two it was in the scene's own axes.
static void Flip(TRotKey* key, bool isFlipped)
{
    POINT3D& angles = key->euler;
    if (key->type == ROTATIONKEY_QUATERNION) {
        key->quaternion.Flip();
    } else if (key->type == ROTATIONKEY_EULER && key->eulerOrder == EULERAXES_XYZ) {
        std::swap(angles.y, angles.z);
    } else if (key->type == ROTATIONKEY_EULER &&
               (key->eulerOrder == EULERAXES_ZXY ||
                (key->eulerOrder == EULERAXES_YXZ && isFlipped))) {
        angles = {-angles.x, -angles.z, -angles.y};
        if (key->eulerOrder == EULERAXES_YXZ)
            key->eulerOrder = EULERAXES_ZXY;
        else if (!isFlipped)
            key->eulerOrder = EULERAXES_YXZ;
    }
}

void TKeyNode::Flip(e3_NODE* node)
{
    std::swap(pivot.y, pivot.z);
    localMatrix.Flip();
    const bool isFlipped = node->flags & e3_FLAG_FLIPPED;
    for (e3_RANGE* range : e3Each<e3_RANGE>(ranges)) {
        for (TPosKey* key : e3Each<TPosKey>(GetTrack(KEYTYPE_POSITION, range)))
            std::swap(key->position.y, key->position.z);
        for (TScaleKey* key : e3Each<TScaleKey>(GetTrack(KEYTYPE_SCALE, range)))
            std::swap(key->scale.y, key->scale.z);
        for (TRotKey* key : e3Each<TRotKey>(GetTrack(KEYTYPE_ROTATION, range)))
            ::Flip(key, isFlipped);
        Flush(range);
    }
}
