/*
 * Keeps a bone as two points with influence values, and draws, picks, measures and stores it. One
 * property table drives reading by number, comparison, saving and loading. Drawing and hit testing
 * walk the same edges, so what can be picked matches what is painted. The influence capsules reuse
 * the bone's frame, in which the length runs along +Y.
 */
#include "Graph/E3GCBone.h"

#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCProperty.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace
{

constexpr double PI = std::numbers::pi;

// Wraps the base class's data. It lies apart from the table's ids, 0x1001 to 0x1008, so Load can
// tell the two kinds of chunk from each other.
constexpr uint16_t CHUNK_BASE = 0x100;

// In the order in which they are stored.
constexpr e3_PROPERTY<TBONE3D> ROWS[] = {
    {0, &TBONE3D::boneFlags, 0x1008, BONE_FLAG_SKINNING},
    {0, &TBONE3D::head, 0x1006},
    {0, &TBONE3D::tail, 0x1007},
    {0, &TBONE3D::text, 0x1005},
    {e3_PARAM_BONEFALLOFF, &TBONE3D::falloff, 0x1004, 1},
    {e3_PARAM_BONESTRENGTH, &TBONE3D::strength, 0x1003, 1},
    {e3_PARAM_BONERADIUS1, &TBONE3D::radius1, 0x1002},
    {e3_PARAM_BONERADIUS2, &TBONE3D::radius2, 0x1001},
};
constexpr e3_PROPERTYTABLE<TBONE3D> PROPERTIES(ROWS);

constexpr int SPINDLE_EDGES = 12;

// The bone's own frame: the head is its origin and +Y runs to the tail.
MATRIX3D BoneFrame(const TBONE3D& bone, const MATRIX3D* matrix)
{
    POINT3D direction = bone.tail - bone.head;
    direction.Normalize();
    // The dot product of the unit direction with +Y is just its y, so acos gives the angle between
    // them. A bone along +X has y = 0 and gets a quarter turn about the cross product (0, 0, -1).
    const float angle = static_cast<float>(std::acos(double(direction.y)));
    MATRIX3D frame;
    frame.SetRotate(ANGLEAXIS(Cross(POINT3D(0, 1, 0), direction), angle));
    // The head is added after the rotation, which would otherwise turn it too, and the caller's
    // matrix comes last because it applies to the node's space.
    frame.Offset(bone.head);
    if (matrix)
        frame.Transform(*matrix);
    return frame;
}

// Two pyramids on a common square, which lies at a tenth of the length. Calls visit(start, end).
template<typename Visit> void ForEachEdge(const TBONE3D& bone, const MATRIX3D* matrix, Visit visit)
{
    // For a bone of length 10, w is 1 and the corners of the square are (±1, 1, ±1) in the bone's
    // frame.
    const float w = (bone.tail - bone.head).Length() / 10;
    // This frame already contains the caller's matrix, so the corners pass through it alone. Head
    // and tail are given in the node's space and need the matrix itself.
    const MATRIX3D frame = BoneFrame(bone, matrix);
    const MATRIX3D place = matrix ? *matrix : MATRIX3D();
    const POINT3D points[] = {
        place.PointTransform(bone.head),         place.PointTransform(bone.tail),
        frame.PointTransform(POINT3D(w, w, w)),  frame.PointTransform(POINT3D(-w, w, w)),
        frame.PointTransform(POINT3D(w, w, -w)), frame.PointTransform(POINT3D(-w, w, -w)),
    };
    // Indices into points: 0 is the head, 1 the tail, 2 to 5 the corners. The first eight edges
    // join both ends to each corner, the last four run around the square as 2, 3, 5, 4, 2.
    constexpr int edges[SPINDLE_EDGES][2] = {{0, 2}, {2, 1}, {0, 3}, {3, 1}, {0, 4}, {4, 1},
                                             {0, 5}, {5, 1}, {2, 3}, {3, 5}, {4, 5}, {4, 2}};
    for (const auto& edge : edges)
        visit(points[edge[0]], points[edge[1]]);
}

} // namespace

// The methods below test this pointer for null, so a bone without its collection counts as one
// that deforms nothing.
e3_BONE::e3_BONE() : affected(e3Take(e3_COLLECTION::Create())) {}

e3_BONE::~e3_BONE() = default;

void e3_BONE::AddAffectedObject(e3_MESH* mesh)
{
    if (affected && affected->IndexOf(mesh) < 0)
        affected->Insert(mesh);
}

int e3_BONE::GetAffectedObjectsCount() { return affected ? affected->count : 0; }

e3_MESH* e3_BONE::GetAffectedObject(int index)
{
    return affected ? static_cast<e3_MESH*>(affected->At(index)) : nullptr;
}

TBONE3D::TBONE3D(TSCENE3D* owner)
{
    if (owner)
        SetScene(owner);
}

TBONE3D::~TBONE3D() = default;

void TBONE3D::DeleteThis() { delete this; }

const char* TBONE3D::GetInterfaceName() { return "e3_bone"; }

e3_TYPE TBONE3D::GetType() { return e3_TYPE_BONE; }

bool TBONE3D::IsTypeOf(e3_TYPE type) { return type == e3_TYPE_BONE || e3_BONE::IsTypeOf(type); }

const char* TBONE3D::GetNamePrefix() { return "bone"; }

e3_PARAMETER TBONE3D::FindParameter(int id) { return PROPERTIES.Describe(id); }

e3_WORD TBONE3D::GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    const bool hasRadii = boneFlags & BONE_FLAG_RADII;
    switch (id) {
    // The caller passes the address of a float in value. The two flag parameters below answer
    // through the return value instead.
    case e3_PARAM_BONELENGTH:
        *reinterpret_cast<float*>(value) = (head - tail).Length();
        return 1;
    case e3_PARAM_BONENORADII:
        return !hasRadii;
    case e3_PARAM_BONESCALEWEIGHTS:
        return !(boneFlags & BONE_FLAG_UNSCALED);
    case e3_PARAM_BONERADIUS1:
    case e3_PARAM_BONERADIUS2:
        // Without BONE_FLAG_RADII the answer is 0 and the caller's variable stays untouched; with
        // it the radii go on to the table like other members.
        if (!hasRadii)
            return 0;
    }
    const auto* property = PROPERTIES.Find(id);
    return property ? PROPERTIES.Get(*this, *property, value) : e3_BONE::GetParam(id, value, type);
}

bool TBONE3D::Flip(uint32_t)
{
    // (1, 2, 3) becomes (1, 3, 2), and a second call restores it.
    std::swap(head.y, head.z);
    std::swap(tail.y, tail.z);
    return true;
}

bool TBONE3D::GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT*)
{
    *box = {};
    // The points are transformed before they are added, so the box fits the moved ends;
    // transforming a finished box could make it larger than needed.
    for (const POINT3D& point : {head, tail})
        box->Add(matrix ? matrix->PointTransform(point) : point);
    return true;
}

E3RESULT TBONE3D::PreRender(e3_VIEWPORT* viewport, e3_NODE*, const MATRIX3D*, RENDER_SPEC2&,
                            e3_CONTEXT*)
{
    // HitTest asks the same question, so a bone that is hidden in a viewport can't be picked
    // there.
    return scene && scene->_IsShowBones(viewport);
}

E3RESULT TBONE3D::Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix, RENDER_SPEC&,
                         e3_CONTEXT*)
{
    ForEachEdge(*this, matrix, [&](const POINT3D& start, const POINT3D& end) {
        viewport->PaintLine(&start, &end, node->wireColor);
    });
    if (node->flags & e3_FLAG_SELECTED)
        RenderInfluence(viewport, matrix);
    return 1;
}

void TBONE3D::RenderInfluence(e3_VIEWPORT* viewport, const MATRIX3D* matrix)
{
    if (!scene)
        return;
    const uint32_t color = scene->colors[SCENE_COLOR_BONEAREA];
    const float length = (tail - head).Length();
    const MATRIX3D frame = BoneFrame(*this, matrix);
    const auto line = [&](const POINT3D& a, const POINT3D& b) {
        const POINT3D start = frame.PointTransform(a), end = frame.PointTransform(b);
        viewport->PaintLine(&start, &end, color);
    };
    // From angle 0 on u towards v, in steps of 1/32 of a turn.
    const auto arc = [&](const POINT3D& center, const POINT3D& u, const POINT3D& v, int segments) {
        // The angle i * PI / 16 reaches a full turn after 32 segments and half a turn after 16.
        // Each segment starts where the last one ended, so the curve has no gaps.
        POINT3D last = center + u;
        for (int i = 1; i <= segments; ++i) {
            const double angle = i * PI / 16;
            const POINT3D next = center + u * static_cast<float>(std::cos(angle)) +
                                 v * static_cast<float>(std::sin(angle));
            line(last, next);
            last = next;
        }
    };

    const POINT3D top(0, length, 0);
    for (const float r : {radius1, radius2}) {
        // The negated test skips a NaN radius too, for which r <= 0 would be false.
        if (!(r > 0))
            continue;
        const POINT3D x(r, 0, 0), y(0, r, 0), z(0, 0, r);
        for (const POINT3D& side : {x, -x, z, -z})
            line(side, side + top);
        for (const POINT3D& center : {POINT3D(), top})
            arc(center, x, z, 32);
        // Half circles cap the ends in two planes. The sign of y decides the side: at the head
        // they bulge towards -Y, at the tail towards +Y, away from the body.
        arc({}, -z, -y, 16);
        arc(top, z, y, 16);
        arc({}, x, -y, 16);
        arc(top, -x, y, 16);
    }
}

bool TBONE3D::HitTest(e3_HITTEST* pick, const MATRIX3D* matrix)
{
    if (!scene || !scene->_IsShowBones(pick->viewport))
        return false;
    bool hit = false;
    ForEachEdge(*this, matrix, [&](const POINT3D& start, const POINT3D& end) {
        // The |= doesn't short-circuit, so HitLine gets the remaining edges even after a hit.
        hit |= pick->viewport->lens->HitLine(nullptr, &start, &end, pick);
    });
    if (hit) {
        pick->hit.kind = e3_HITKIND_OBJECT;
        pick->hit.index = 0;
    }
    return hit;
}

bool TBONE3D::Compare(e3_GENERIC* other, uint32_t)
{
    const auto* bone = dynamic_cast<TBONE3D*>(other);
    // An object of another class makes the cast null and the answer false. The affected meshes
    // have no row in the table and don't count here.
    return bone && PROPERTIES.AreEqual(*this, *bone);
}

E3RESULT TBONE3D::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    // The caller gets the base's result, but the chunk is closed and the table written whatever it
    // is.
    const E3RESULT result = e3_BONE::Save(stream, context);
    stream->CloseChunk();
    PROPERTIES.Save(*this, stream);
    return result;
}

E3RESULT TBONE3D::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        const int chunk = stream->OpenChunk(nullptr);
        // The id picks the reader, so the order of the chunks in the stream doesn't matter.
        if (chunk == CHUNK_BASE)
            e3_BONE::Load(stream, context);
        else
            PROPERTIES.Load(*this, chunk, stream);
        stream->CloseChunk();
    }
    return 1;
}
