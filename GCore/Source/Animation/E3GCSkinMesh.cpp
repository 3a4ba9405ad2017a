// What the skin makes from its weights: the deformed mesh, and skins over converted meshes.
#include "Animation/E3GCSkin.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCNode.h"
#include "Mesh/E3GCConvert.h"
#include "Mesh/E3GCNumbering.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <utility>

namespace
{

// x, y and z of a point at once; the last element is not used.
using FLOATS = float __attribute__((vector_size(16)));
using DOUBLES = double __attribute__((vector_size(32)));

void SetPoints(TOBJ3D& mesh, const std::vector<POINT3D>& points)
{
    if (points.empty() || !mesh.UnShareItem(e3_ITEM_POINTS, TOBJ3D::COPY))
        return;
    std::copy(points.begin(), points.end(), mesh.points);
    mesh.FlushGeometryCache(e3_CACHE_ONPOINTS & ~e3_CACHE_EVALUATEDMESH);
}

} // namespace

struct e3_SKIN::MOVE {
    explicit MOVE(const MATRIX3D& matrix)
    {
        for (int row = 0; row < 4; ++row)
            rows[row] = DOUBLES{matrix.m[row][0], matrix.m[row][1], matrix.m[row][2], 0};
    }

    DOUBLES rows[4];
};

// --- Deformation

E3RESULT e3_SKIN::UpdateMesh(e3_CONTEXT* context)
{
    const e3_PTR<e3_MESH> shape(source ? source->EvaluateMesh(e3_CLONE_SELF, context) : nullptr);
    if (!shape || !MakeMesh(*shape))
        return E3_NOTHING;
    if (influences.empty() || !isUsable)
        return E3_NOTHING;
    if (evaluatedMesh->pointcount != vertexCount) {
        if (context)
            context->Message(nullptr, L"object was somehow modified and "
                                      L"MessageObjectWasOptimized() was not called");
        return E3_FAILED;
    }
    std::vector<MOVE> moves;
    if (!FindMoves(moves))
        return E3_FAILED;
    Deform(restPoints.empty() ? shape->points : restPoints.data(), moves);
    TurnNormals(moves);
    evaluatedMesh->FlushGeometryCache(e3_CACHE_ONPOINTS);
    Notify(e3_MSG_GEOMETRY, 0);
    return 1;
}

// The mesh has points and normals of its own and shares everything else with the source's, until
// that gets other faces.
bool e3_SKIN::MakeMesh(e3_MESH& shape)
{
    if (!HasNewShape(shape) && evaluatedMesh)
        return evaluatedMesh->UnShareItem(e3_ITEM_POINTS, TOBJ3D::COPY);
    evaluatedMesh = nullptr; // until the new one is complete: memory may end
    const e3_PTR<e3_MESH> copy(shape.EvaluateMesh(e3_CLONE_SHARE, nullptr));
    const e3_PTR<TOBJ3D> mesh = e3Share(dynamic_cast<TOBJ3D*>(copy.get()));
    if (!mesh)
        return false;
    mesh->SetScene(scene);
    mesh->meshopts |= e3_MESHOPT_MOVING;
    if (!SplitNormals(*mesh) || !mesh->UnShareItem(e3_ITEM_POINTS, TOBJ3D::COPY))
        return false;
    evaluatedMesh = mesh;
    return true;
}

// Bones turn points that share a stored normal in different ways: each gets one of its own.
bool e3_SKIN::SplitNormals(TOBJ3D& mesh)
{
    normals.clear();
    if (mesh.HasLitPoints()) {
        for (uint32_t i = 0; i < mesh.pointcount; ++i)
            normals.push_back({i, mesh.normalpoints[i]});
        mesh.meshopts |= e3_MESHOPT_TURNSNORMALS;
        return true;
    }
    if (!mesh.normalpoints || !mesh.normalfaces)
        return true;
    if (!mesh.UnShareItem(e3_ITEM_NORMALFACES, TOBJ3D::COPY))
        return false;
    std::vector<std::pair<uint32_t, uint32_t>> corners; // point and normal
    const auto forEachCorner = [&](auto&& visit) { // but for those that name nothing
        for (uint32_t face = 0; face < mesh.facecount; ++face) {
            const e3_FACE points = mesh.faces[face], its = mesh.normalfaces[face];
            for (uint32_t i = 0; points && its && i < mesh.GetFaceSize(face); ++i)
                if (points[i] < mesh.pointcount && its[i] < mesh.normalcount)
                    visit(points[i], its[i]);
        }
    };
    forEachCorner([&](uint32_t point, uint32_t normal) { corners.emplace_back(point, normal); });
    if (corners.empty())
        return true;
    const e3_NUMBERING own = e3Number(corners.data(), uint32_t(corners.size()));
    for (const uint32_t corner : own.firsts)
        normals.push_back({corners[corner].first, mesh.normalpoints[corners[corner].second]});
    const uint32_t* number = own.numbers.data();
    forEachCorner([&](uint32_t, uint32_t& normal) { normal = *number++; });
    // When there are as many as before, they are still those of the source.
    if (!mesh.CreateNPoints(uint32_t(normals.size()), false) ||
        !mesh.UnShareItem(e3_ITEM_NORMALPOINTS, TOBJ3D::COPY))
        return false;
    std::ranges::transform(normals, mesh.normalpoints, &NORMAL::atRest);
    mesh.meshopts |= e3_MESHOPT_TURNSNORMALS;
    return true;
}

// A node that has left the list of bones moves nothing. False when a bone has no rest pose.
bool e3_SKIN::FindMoves(std::vector<MOVE>& moves)
{
    const MATRIX3D rest = restMatrix.value_or(MATRIX3D());
    MATRIX3D toObject;
    toObject.Invert(rest);
    std::vector<MOVE> ofBones;
    for (e3_NODE* bone : e3Each<e3_NODE>(bones)) {
        if (!bone->restMatrix)
            return false;
        MATRIX3D move, toBone, world;
        toBone.Invert(*bone->restMatrix);
        bone->GetWorldMatrix(&world, e3_WORLD_EXTRA);
        move.SetMul(rest, toBone);
        move.Transform(world);
        move.Transform(toObject);
        ofBones.emplace_back(move);
    }
    for (const int place : FindPlaces())
        moves.push_back(place < 0 ? MOVE(MATRIX3D()) : ofBones[place]);
    return true;
}

void e3_SKIN::Deform(const POINT3D* rest, const std::vector<MOVE>& moves)
{
    POINT3D* const points = evaluatedMesh->points;
    e3Parallel(vertexCount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        const INFLUENCE* influence = influences.data() + (begin ? rowEnds[begin - 1] : 0);
        for (uint32_t vertex = begin; vertex < end; ++vertex) {
            const POINT3D& p = rest[vertex];
            const FLOATS from{p.x, p.y, p.z, 0};
            const INFLUENCE* const rowEnd = influences.data() + rowEnds[vertex];
            FLOATS sum = from;
            for (; influence != rowEnd; ++influence) {
                const DOUBLES* const m = moves[influence->bone].rows;
                const DOUBLES to = p.x * m[0] + p.y * m[1] + p.z * m[2] + m[3];
                sum += (__builtin_convertvector(to, FLOATS) - from) * influence->weight;
            }
            points[vertex] = {sum[0], sum[1], sum[2]};
        }
    });
}

void e3_SKIN::TurnNormals(const std::vector<MOVE>& moves)
{
    if (normals.empty() || !evaluatedMesh->UnShareItem(e3_ITEM_NORMALPOINTS, TOBJ3D::COPY))
        return;
    e3Parallel(uint32_t(normals.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i) {
            const auto& [vertex, n] = normals[i];
            const DOUBLES from{n.x, n.y, n.z, 0};
            DOUBLES sum = from;
            for (uint32_t k = vertex ? rowEnds[vertex - 1] : 0; k < rowEnds[vertex]; ++k) {
                const DOUBLES* const m = moves[influences[k].bone].rows;
                sum += (n.x * m[0] + n.y * m[1] + n.z * m[2] - from) * double(influences[k].weight);
            }
            evaluatedMesh->normalpoints[i] = POINT3D(float(sum[0]), float(sum[1]), float(sum[2]));
        }
    });
}

// --- When the mesh must be made anew

bool e3_SKIN::DestroyGeometryCache(uint32_t parts)
{
    if (parts & e3_CACHE_EVALUATEDMESH)
        evaluatedMesh = nullptr;
    return e3_MODIFIER::DestroyGeometryCache(parts);
}

// The source is an object of the scene like any other, and is flipped by itself.
bool e3_SKIN::Flip(uint32_t)
{
    for (POINT3D& point : restPoints)
        std::swap(point.y, point.z);
    if (restMatrix)
        restMatrix->Flip();
    DestroyGeometryCache(e3_CACHE_EVALUATEDMESH);
    return false;
}

// --- Conversion

// With e3_CONVERT_SKINS the source converts itself, in its rest pose, and each result becomes a
// skin.
bool e3_SKIN::Convert(e3_CONVERT* record, e3_CONTEXT* context)
{
    if (!source)
        return false;
    if (!(record->flags & e3_CONVERT_SKINS) || !isUsable)
        return e3_MODIFIER::Convert(record, context);

    record->flags |= e3_CONVERT_SOURCEPOINTS | e3_CONVERT_SKINPOINTS;
    CONVERSION conversion{record, source, {}};
    auto* const mesh = dynamic_cast<TOBJ3D*>(source.get());
    if (mesh && mesh->pointcount == restPoints.size()) {
        conversion.points.assign(mesh->points, mesh->points + mesh->pointcount);
        SetPoints(*mesh, restPoints);
    }
    if (!source->Convert(record, context)) {
        conversion.GiveBack();
        return false;
    }
    conversions.push_back(std::move(conversion));
    if (e3_COLLECTION* const results = record->results) {
        for (int i = 0; i < results->count; ++i)
            results->items[i] = GenSkin(this, static_cast<e3_MESH*>(results->items[i]));
    } else if (record->result) {
        record->result = GenSkin(this, static_cast<e3_MESH*>(record->result));
    }
    return true;
}

void e3_SKIN::CONVERSION::GiveBack() const
{
    if (!points.empty())
        SetPoints(static_cast<TOBJ3D&>(*source), points);
}

bool e3_SKIN::PostConvert(e3_CONVERT* record)
{
    if (conversions.empty() || conversions.back().record != record)
        return e3_MODIFIER::PostConvert(record);
    const CONVERSION conversion = std::move(conversions.back());
    conversions.pop_back();
    conversion.GiveBack();
    return conversion.source->PostConvert(record);
}

// Rest points and rest matrix stay behind: the new mesh is in its rest pose.
e3_OBJECT* GenSkin(e3_SKIN* skin, e3_MESH* mesh)
{
    const MESHITEM* const item = mesh->GetItem(e3_ITEM_SOURCEPOINTS);
    const std::span<uint32_t> sources = item ? item->Elements<uint32_t>() : std::span<uint32_t>();
    if (sources.size() < mesh->pointcount || sources.empty())
        return mesh;
    auto* const made = new e3_SKIN;
    made->SetScene(mesh->scene);
    made->SetSource(0, mesh);
    mesh->Release();
    for (uint32_t vertex = 0; vertex < mesh->pointcount; ++vertex)
        for (int i = skin->GetBoneInfluencesCount(sources[vertex]); i-- > 0;) {
            e3_NODE* bone = nullptr;
            float weight = 0;
            skin->GetBoneAndWeight(sources[vertex], i, &bone, &weight);
            if (skin->IsInfluencing(bone))
                made->AddVertexWeightEx(vertex, bone, weight, SKINWEIGHT_ANYVERTEX);
        }
    made->Fix();
    return made;
}
