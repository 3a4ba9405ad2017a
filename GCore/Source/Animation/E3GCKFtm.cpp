#include "Animation/E3GCKFtm.h"

#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"
#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <strings.h>

namespace
{

// In the order in which they act.
constexpr KEYTYPE TYPES[] = {KEYTYPE_SCALE, KEYTYPE_ROTATION, KEYTYPE_POSITION};

constexpr float PIVOTTOLERANCE = 1e-6f;

} // namespace

void TKeyNode::DeleteThis() { delete this; }

const char* TKeyNode::GetInterfaceName() { return "e3_controltm"; }

bool TKeyNode::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_controltm") || e3_REFSOURCE::IsTypeOf(name);
}

e3_PROPERTIES TKeyNode::GetProp() { return e3_PROP_TRANSFORM; }

// --- Tracks

e3_RANGE* TKeyNode::NEW_INSTANCE() { return new (std::nothrow) e3_TMRANGE; }

TTrack* TKeyNode::GetTrack(KEYTYPE type, e3_RANGE* range)
{
    if (!range)
        range = activeRange;
    const bool isTrack = type >= KEYTYPE_POSITION && type <= KEYTYPE_SCALE;
    return range && isTrack ? static_cast<e3_TMRANGE*>(range)->tracks[type - 1].get() : nullptr;
}

TTrack* TKeyNode::NewTrack(KEYTYPE type, e3_RANGE* range)
{
    const int index = type - 1;
    e3_PTR<TTrack>& track = static_cast<e3_TMRANGE*>(range)->tracks[index];
    track = e3Take(new (std::nothrow) TTrack(static_cast<TTrack::TRACK_TYPE>(index)));
    if (track)
        track->controller = this;
    else if (scene)
        scene->OnError(E3_OUTOFMEMORY);
    return track;
}

int TKeyNode::GetKeysCount(KEYTYPE type, e3_RANGE* range)
{
    const TTrack* const track = GetTrack(type, range);
    return track ? track->count : 0;
}

e3_KEY* TKeyNode::GetKey(KEYTYPE type, int index, e3_RANGE* range)
{
    TTrack* const track = GetTrack(type, range);
    return track ? static_cast<e3_KEY*>(track->At(index)) : nullptr;
}

bool TKeyNode::DeleteKey(KEYTYPE type, int index, e3_RANGE* range)
{
    TTrack* const track = GetTrack(type, range);
    if (!track || !track->AtFree(index))
        return false;
    track->FlushCache();
    return true;
}

bool TKeyNode::SetTrackFlags(KEYTYPE type, uint32_t newFlags, e3_RANGE* range)
{
    TTrack* const track = GetTrack(type, range);
    if (!track)
        return false;
    track->flags = newFlags;
    Notify(e3_MSG_PROPERTIES, type);
    return true;
}

uint32_t TKeyNode::GetTrackFlags(KEYTYPE type, e3_RANGE* range)
{
    const TTrack* const track = GetTrack(type, range);
    return track ? track->flags : 0;
}

void TKeyNode::Flush(e3_RANGE* range)
{
    for (const KEYTYPE type : TYPES)
        if (TTrack* const track = GetTrack(type, range))
            track->FlushCache();
}

e3_KEY* TKeyNode::AddKey(KEYTYPE type, float time)
{
    if (!ranges)
        AddRange(nullptr);
    if (!activeRange)
        return nullptr;
    TTrack* track = GetTrack(type, nullptr);
    if (!track)
        track = NewTrack(type, activeRange);
    return track ? track->AddKey(time) : nullptr;
}

e3_KEY* TKeyNode::AddRotationKey(float time, e3_RANGE*) { return AddKey(KEYTYPE_ROTATION, time); }

e3_KEY* TKeyNode::AddPositionKey(float time, e3_RANGE*) { return AddKey(KEYTYPE_POSITION, time); }

e3_KEY* TKeyNode::AddScaleKey(float time, e3_RANGE*) { return AddKey(KEYTYPE_SCALE, time); }

// --- Fixed parts

void TKeyNode::SetPivotPoint(const POINT3D* point) { pivot = *point; }

void TKeyNode::GetPivotPoint(POINT3D* point) { *point = pivot; }

void TKeyNode::SetFlags(uint32_t newFlags) { flags = newFlags; }

uint32_t TKeyNode::GetFlags() { return flags; }

void TKeyNode::SetLocalMatrix(const MATRIX3D* matrix)
{
    localMatrix = matrix ? *matrix : MATRIX3D();
    hasLocalMatrix = matrix;
}

bool TKeyNode::GetLocalMatrix(MATRIX3D* matrix)
{
    *matrix = localMatrix;
    return hasLocalMatrix;
}

// --- Evaluation

bool TKeyNode::Animatable()
{
    return std::ranges::any_of(TYPES,
                               [&](KEYTYPE type) { return GetKeysCount(type, nullptr) > 0; });
}

bool TKeyNode::_GetTransform(float time, MATRIX3D& own, MATRIX3D& forChildren)
{
    own = forChildren = localMatrix; // the identity when there is none
    if (!Animatable())
        return hasLocalMatrix;
    const bool isSame = flags & e3_CONTROL_PIVOTCHILDREN || pivot == POINT3D();
    own.SetTranslate(-pivot);
    forChildren.IdentityMatrix();
    for (const KEYTYPE type : TYPES)
        if (TTrack* const track = GetTrack(type, nullptr))
            track->SetPos(nullptr, &own, isSame ? nullptr : &forChildren, time);
    if (isSame)
        forChildren = own;
    return true;
}

bool TKeyNode::GetTransform(float time, MATRIX3D* own, MATRIX3D* forChildren, e3_RANGE*)
{
    MATRIX3D unused[2];
    return _GetTransform(time, own ? *own : unused[0], forChildren ? *forChildren : unused[1]);
}

// The node hands on its local matrix to its children; the pivot's offset is in the extra matrix,
// which moves the node's own object only.
uint32_t TKeyNode::Animate(e3_GENERIC* object, float time, uint32_t animateFlags)
{
    if (!object->IsTypeOf(e3_TYPE_NODE))
        return 0;
    auto* const node = static_cast<e3_NODE*>(object);
    if (animateFlags & e3_ANIMATE_CLIPTIME)
        time = activeRange ? activeRange->mainRange->time : 0;
    MATRIX3D own, forChildren, present;
    if (!_GetTransform(time, own, forChildren))
        return 0;

    bool hasMoved = false;
    node->GetMatrix(&present, false);
    if (!present.Equal(forChildren, 0)) {
        node->SetMatrix(&forChildren, false);
        hasMoved = true;
    }
    if (!(flags & e3_CONTROL_PIVOTCHILDREN) && pivot != POINT3D()) {
        MATRIX3D offset;
        offset.SetTranslate(-pivot);
        if (!node->extraMatrix || !node->extraMatrix->Equal(offset, PIVOTTOLERANCE)) {
            node->SetMatrix(&offset, true);
            hasMoved = true;
        }
    } else if (node->extraMatrix) {
        node->SetMatrix(nullptr, true);
        hasMoved = true;
    }
    return hasMoved && node->scene ? node->scene->OnNodeMoved(node) : 0;
}

// Nodes whose controllers have nothing to say stay where they are.
bool TKeyNode::GetWorldTM(e3_NODE* node, float time, MATRIX3D* out, e3_RANGE* range)
{
    if (!GetTransform(time, out, nullptr, range))
        node->GetMatrix(out, true);
    for (e3_NODE* above = node->parent; above && above != node->scene; above = above->parent) {
        MATRIX3D matrix;
        auto* const control = static_cast<e3_CONTROL*>(above->GetController(e3_PROP_TRANSFORM));
        if (!control || !control->GetTransform(time, nullptr, &matrix, range))
            above->GetMatrix(&matrix, false);
        out->Transform(matrix);
    }
    return true;
}

bool TKeyNode::GetTrackValue(KEYTYPE type, float time, POINT3D* out, e3_RANGE* range)
{
    if (type < KEYTYPE_POSITION || type > KEYTYPE_SCALE)
        return false;
    MATRIX3D matrix;
    TTrack* const track = GetTrack(type, range);
    if (track && type == KEYTYPE_ROTATION) {
        e3_KEY* keys[2];
        float blend;
        const int number = track->GetKeys(keys, time, blend);
        const auto* const from = number ? static_cast<TRotKey*>(keys[0]) : nullptr;
        if (from && from->type == ROTATIONKEY_EULER && from->eulerOrder == EULERAXES_XYZ) {
            *out = from->euler;
            if (number == 2)
                *out += (static_cast<TRotKey*>(keys[1])->euler - from->euler) * blend;
            return true;
        }
    }
    if (track)
        track->SetPos(nullptr, &matrix, nullptr, time);
    if (type == KEYTYPE_POSITION)
        *out = POINT3D(matrix.PointTransform(_point3d()));
    else if (type == KEYTYPE_SCALE)
        *out = matrix.GetScale();
    else
        matrix.GetRotate(*out);
    return true;
}

bool TKeyNode::GetTimeRange(float& start, float& end, e3_MAINRANGE* mainRange)
{
    start = end = 0;
    e3_RANGE* const range = mainRange ? GetRange(mainRange) : activeRange;
    if (!range)
        return false;
    bool hasKeys = false;
    for (const KEYTYPE type : TYPES) {
        const TTrack* const track = GetTrack(type, range);
        if (!track || !track->count)
            continue;
        const float first = track->Key(0)->time, last = track->Key(track->count - 1)->time;
        start = hasKeys ? std::min(start, first) : first;
        end = hasKeys ? std::max(end, last) : last;
        hasKeys = true;
    }
    return hasKeys;
}

void TKeyNode::GetInfo(e3_STREAM* stream)
{
    if (pivot != POINT3D()) {
        wchar_t text[128];
        e3sprintf(text, std::size(text), L"Pivot point(%g,%g,%g)", pivot.x, pivot.y, pivot.z);
        stream->WriteLnW(text);
        stream->WriteLnW(flags & e3_CONTROL_PIVOTCHILDREN ? L"Pivot affect childs"
                                                          : L"Pivot do not affect childs");
    }
    if (!Animatable())
        return;
    stream->WriteLnW(L"Animation:");
    for (const KEYTYPE type : TYPES)
        if (TTrack* const track = GetTrack(type, nullptr))
            track->GetInfo(stream);
}
