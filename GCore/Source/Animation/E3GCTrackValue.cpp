// What the keys of a track make of a matrix, a numbered parameter or the points of a mesh.
#include "Animation/E3GCKFtm.h"
#include "Animation/E3GCMorph.h"
#include "Animation/E3GCParamControl.h"
#include "Animation/E3GCSpline.h"
#include "Animation/E3GCTrack.h"
#include "common/Saturate.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCProperty.h"
#include "Mesh/E3GCMesh.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <vector>

namespace
{

// --- Parameters

constexpr int CUSTOMNUMBERS[] = {e3_PARAM_LODLEVEL, e3_PARAM_CALLERS1, e3_PARAM_CALLERS2};

constexpr e3_VALUETYPE KEYTYPES[] = {e3_VALUE_POINT3D, e3_VALUE_INT, e3_VALUE_FLOAT}; // PARAMKEY

// Ids and value types come from files, and an object reads and writes what the id says: so a key
// must be of the right type, and texts, handles and pointers stay out.
bool IsAnimatable(e3_GENERIC* object, int id, uint32_t type)
{
    if (id >= e3_PARAM_CUSTOM || std::ranges::count(CUSTOMNUMBERS, id))
        return true; // these are kept with their types
    return type < std::size(KEYTYPES) && e3FindParameter(id, object).keys == KEYTYPES[type];
}

int IntBetween(int from, int to, float blend)
{
    return Saturate<int>(static_cast<float>(to) * blend + static_cast<float>(from) * (1 - blend));
}

template<class Value> bool Set(e3_GENERIC* object, int id, Value value, e3_VALUETYPE type)
{
    object->SetParam(id, reinterpret_cast<e3_WORD>(&value), type);
    return true;
}

// --- Morphs

// The target's points, if it has as many as needed.
const POINT3D* PointsOf(const e3_VBUFFER* buffer)
{
    const bool hasPoints =
        buffer && buffer->elemsize == sizeof(POINT3D) && buffer->flags & e3_ITEMFLAG_FLOATS;
    return hasPoints ? static_cast<const POINT3D*>(buffer->data) : nullptr;
}

// Moves the points to where At says; false when all are there already.
template<class At> bool MovePoints(e3_MESH* mesh, At at)
{
    uint32_t first = 0;
    while (first < mesh->pointcount && mesh->points[first] == at(first))
        ++first;
    if (first == mesh->pointcount || !mesh->UnShareItem(e3_ITEM_POINTS, TOBJ3D::COPY))
        return false;
    POINT3D* const points = mesh->points;
    e3Parallel(mesh->pointcount - first, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = first + begin; i < first + end; ++i)
            points[i] = at(i);
    });
    mesh->Update(e3_CHANGE_POINTS);
    mesh->Notify(e3_MSG_GEOMETRY, 0); // for modifiers
    return true;
}

// The keys of one target around a time.
struct TARGET {
    const e3_VBUFFER* buffer;
    const TMorphKey* before = nullptr;
    const TMorphKey* after = nullptr;

    void Add(const TMorphKey* key, float time)
    {
        if (key->time <= time && (!before || key->time > before->time))
            before = key;
        if (key->time >= time && (!after || key->time < after->time))
            after = key;
    }

    float GetWeight(float time) const
    {
        const TMorphKey* const from = before ? before : after;
        const TMorphKey* const to = before && after != before ? after : nullptr;
        if (!from || !(from->amount + (to ? to->amount : 0) > 0)) // no key is beside a time of NaN
            return 0;
        if (!to || to->time == from->time)
            return from->amount;
        return from->amount +
               (to->amount - from->amount) * (time - from->time) / (to->time - from->time);
    }
};

} // namespace

bool TTrack::SetPos(e3_GENERIC* object, MATRIX3D* first, MATRIX3D* second, float time)
{
    if (flags & TRACKFLAG_SPLINE && count > 2 && (type == POSITION || type == SCALE) &&
        FollowSpline(first, second, time))
        return true;
    if (type == MORPH && flags & TRACKFLAG_BLEND) {
        if (!object || !object->IsTypeOf(e3_TYPE_OBJECT)) {
            e3ASSERT("only objects have shapes");
            return false;
        }
        MorphBlend(static_cast<e3_OBJECT*>(object), time);
        return true;
    }
    if (type == PARAMETER)
        return SetParam(object, time);

    int index;
    float blend;
    const int keys = FindKeys(time, index, blend);
    if (!keys)
        return false;
    if (type == MORPH)
        return Morph(object, keys, index, blend);

    MATRIX3D* const matrices[] = {first, second};
    for (int which = 0; which < 2; ++which) {
        MATRIX3D* const matrix = matrices[which];
        if (!matrix)
            continue;
        if (type == POSITION)
            matrix->Offset(Between(&TPosKey::position, keys, index, blend));
        else if (type == SCALE)
            matrix->Scale(Between(&TScaleKey::scale, keys, index, blend));
        else
            Rotate(keys, index, blend, *matrix, which);
    }
    return true;
}

template<class KEY>
POINT3D TTrack::Between(POINT3D KEY::*value, int keys, int first, float blend) const
{
    const POINT3D& from = static_cast<KEY*>(Key(first))->*value;
    return keys == 1 ? from
                     : static_cast<KEY*>(Key(first + 1))->*value * blend + from * (1 - blend);
}

bool TTrack::FollowSpline(MATRIX3D* first, MATRIX3D* second, float time)
{
    if (!spline && splineAllowed) {
        const e3_PTR<e3_TCB> made(e3_TCB::Create());
        splineAllowed = static_cast<bool>(made);
        for (int i = 0; made && i < count; ++i) {
            const e3_KEY* const key = Key(i);
            const POINT3D point = type == POSITION ? Between(&TPosKey::position, 1, i, 1)
                                                   : Between(&TScaleKey::scale, 1, i, 1);
            made->Add(key->time, &point, key->tension, key->continuity, key->bias);
        }
        spline = made;
    }
    if (!spline)
        return false;
    POINT3D point;
    AdjustTime(time, true);
    spline->Interpolate(time, &point);
    for (MATRIX3D* matrix : {first, second})
        if (matrix)
            type == POSITION ? matrix->Offset(point) : matrix->Scale(point);
    return true;
}

// --- Rotations

// The whole track is read in the form of its first key.
void TTrack::Rotate(int keys, int first, float blend, MATRIX3D& matrix, int which)
{
    const auto* const from = static_cast<TRotKey*>(Key(first));
    const auto* const to = static_cast<TRotKey*>(Key(first + keys - 1));
    switch (static_cast<TRotKey*>(Key(0))->type) {
    case ROTATIONKEY_EULER: {
        const POINT3D angles =
            keys == 1 ? from->euler : from->euler + (to->euler - from->euler) * blend;
        RotateMatrix(matrix, angles, from->eulerOrder);
        break;
    }
    case ROTATIONKEY_QUATERNION: {
        MATRIX3D rotation;
        rotation.SetRotate(keys == 1 ? from->quaternion
                                     : QUAT(blend, from->quaternion, to->quaternion, 0));
        matrix.Transform(rotation);
        break;
    }
    case ROTATIONKEY_ANGLEAXIS:
        if (!turns)
            turns = std::make_unique<TURNS[]>(2);
        RotateByAll(keys, first, blend, matrix, turns[which]);
        break;
    }
}

static void Turn(MATRIX3D& matrix, const e3_KEY* key, float part)
{
    const ANGLEAXIS& turn = static_cast<const TRotKey*>(key)->Turn();
    if (turn.angle == 0)
        return;
    MATRIX3D rotation;
    rotation.SetRotate(ANGLEAXIS(-turn.axis, turn.angle * part));
    matrix.Transform(rotation);
}

// Angles and axes add up from key to key.
void TTrack::RotateByAll(int keys, int first, float blend, MATRIX3D& matrix, TURNS& kept)
{
    const uint32_t changes = TRotKey::Turns();
    if (kept.done > first + 1 || kept.changes != changes || !kept.begin.Equal(matrix, 0) ||
        (kept.done && Key(kept.done - 1) != kept.last)) {
        kept.begin = kept.product = matrix;
        kept.done = 0;
        kept.changes = changes;
    }
    for (; kept.done <= first; ++kept.done)
        Turn(kept.product, Key(kept.done), 1);
    kept.last = Key(first);
    matrix = kept.product;
    if (keys == 2)
        Turn(matrix, Key(first + 1), blend);
}

// --- Parameters

bool TTrack::GetParamValue(float time, POINT3D* out)
{
    int first;
    float blend;
    const int keys = FindKeys(time, first, blend);
    if (!keys)
        return false;
    const auto* const from = static_cast<TParamKey*>(Key(first));
    const auto* const to = static_cast<TParamKey*>(Key(first + keys - 1));
    switch (from->valueType) {
    case PARAMKEY_POINT:
    case PARAMKEY_FLOAT:
        *out = Between(&TParamKey::pointValue, keys, first, blend);
        if (from->valueType == PARAMKEY_FLOAT)
            out->y = out->z = 0;
        return true;
    case PARAMKEY_INT:
        *out = {static_cast<float>(keys == 1 ? from->intValue
                                             : IntBetween(from->intValue, to->intValue, blend)),
                0, 0};
        return true;
    }
    return false;
}

bool TTrack::SetParam(e3_GENERIC* object, float time)
{
    auto* const owner = static_cast<e3_PARAMCONTROL*>(controller.get());
    int first;
    float blend;
    const int keys = object && owner ? FindKeys(time, first, blend) : 0;
    if (!keys)
        return false;
    const auto* const from = static_cast<TParamKey*>(Key(first));
    const int id = owner->GetProp();
    if (!IsAnimatable(object, id, from->valueType))
        return false;

    const double threshold = owner->GetThreshold();
    const auto isOther = [threshold](float a, float b) {
        return std::abs(double(a - b)) > threshold;
    };
    switch (from->valueType) {
    case PARAMKEY_POINT: {
        const POINT3D value = Between(&TParamKey::pointValue, keys, first, blend);
        POINT3D current;
        return object->GetParam(id, reinterpret_cast<e3_WORD>(&current), e3_VALUE_POINT3D) &&
               (isOther(value.x, current.x) || isOther(value.y, current.y) ||
                isOther(value.z, current.z)) &&
               Set(object, id, value, e3_VALUE_POINT3D);
    }
    case PARAMKEY_FLOAT: {
        const float value = Between(&TParamKey::pointValue, keys, first, blend).x;
        float current = 0;
        return object->GetParam(id, reinterpret_cast<e3_WORD>(&current), e3_VALUE_FLOAT) &&
               isOther(value, current) && Set(object, id, value, e3_VALUE_FLOAT);
    }
    case PARAMKEY_INT: {
        const int to = static_cast<TParamKey*>(Key(first + keys - 1))->intValue;
        const int value = keys == 1 ? from->intValue : IntBetween(from->intValue, to, blend);
        if (static_cast<int>(object->GetParam(id, 0, e3_VALUE_INT)) == value)
            return false;
        object->SetParam(id, static_cast<uint32_t>(value), e3_VALUE_INT);
        return true;
    }
    }
    return false;
}

// --- Shapes

// From one target to the next.
bool TTrack::Morph(e3_GENERIC* object, int keys, int first, float blend)
{
    if (!object || !object->IsTypeOf(e3_TYPE_MESH))
        return false;
    auto* const mesh = static_cast<e3_MESH*>(object);
    const POINT3D* targets[2] = {};
    for (int i = 0; i < keys; ++i) {
        const e3_VBUFFER* const buffer = static_cast<TMorphKey*>(Key(first + i))->target;
        targets[i] = PointsOf(buffer);
        if (!targets[i] || buffer->count != mesh->pointcount)
            return false;
    }
    const POINT3D *const from = targets[0], *const to = targets[1];
    if (keys == 1)
        return MovePoints(mesh, [from](uint32_t i) { return from[i]; });
    return MovePoints(mesh, [=](uint32_t i) { return to[i] * blend + from[i] * (1 - blend); });
}

void TTrack::MorphBlend(e3_OBJECT* object, float time)
{
    if (!object->IsTypeOf(e3_TYPE_MESH))
        return;
    auto* const mesh = static_cast<e3_MESH*>(object);
    std::vector<TARGET> targets;
    for (int i = 0; i < count; ++i) {
        const auto* const key = static_cast<TMorphKey*>(Key(i));
        const e3_VBUFFER* const buffer = key->target;
        if (!PointsOf(buffer) || buffer->count < mesh->pointcount)
            continue;
        auto target = std::ranges::find(targets, buffer, &TARGET::buffer);
        if (target == targets.end())
            target = targets.insert(target, {buffer});
        target->Add(key, time);
    }

    struct SHARE {
        const POINT3D* points;
        float weight;
    };
    std::vector<SHARE> shares;
    float sum = 0;
    for (const TARGET& target : targets)
        if (const float weight = target.GetWeight(time); weight != 0) {
            shares.push_back({PointsOf(target.buffer), weight});
            sum += weight;
        }
    if (sum == 0 || !std::isfinite(sum))
        return;
    MovePoints(mesh, [&](uint32_t i) {
        POINT3D point;
        for (const SHARE& share : shares)
            point += share.points[i] * share.weight;
        return sum == 1 ? point : point / sum;
    });
}
