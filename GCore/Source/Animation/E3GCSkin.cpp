// The skin's source, its bones and their weights. What it makes from them is in E3GCSkinMesh.cpp,
// how it is shown in E3GCSkinView.cpp, and its file format in E3GCSkinStream.cpp.
#include "Animation/E3GCSkin.h"

#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Graph/E3GCBone.h"
#include "Graph/E3GCNode.h"

#include <algorithm>
#include <strings.h>

namespace
{

// Upper limit for a single weight when Fix builds the table.
constexpr float HIGHESTWEIGHT = 128;
constexpr double LOWESTWEIGHT = 1e-6; // after normalising; below, a weight goes

const e3_BONE* GetBone(const e3_NODE* node) { return dynamic_cast<e3_BONE*>(node->object.get()); }

// Such a bone has weights only at the vertices that it lists itself.
bool ListsVertices(const e3_NODE* node)
{
    const e3_BONE* const bone = GetBone(node);
    return bone && bone->text.Length();
}

// False as well for a node that doesn't carry a bone.
bool ScalesWeights(e3_NODE* node)
{
    e3_OBJECT* const bone = node->CastObject(e3_TYPE_BONE);
    return bone && bone->GetParam(e3_PARAM_BONESCALEWEIGHTS, 0, e3_VALUE_INT);
}

} // namespace

e3_SKIN::~e3_SKIN()
{
    // A bone can be in the list, among the named ones, or in both, so both are walked. Either may
    // have empty places.
    for (e3_NODE* bone : e3Each<e3_NODE>(bones))
        if (bone)
            bone->RemoveRefTarget(this);
    for (const NAMED& bone : named)
        if (bone.node)
            bone.node->RemoveRefTarget(this);
    Replace(source, nullptr);
}

void e3_SKIN::DeleteThis() { delete this; }

const char* e3_SKIN::GetInterfaceName() { return "e3_skin"; }

bool e3_SKIN::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_skin") || e3_MODIFIER::IsTypeOf(name);
}

const char* e3_SKIN::GetNamePrefix() { return "Skin"; }

void e3_SKIN::Recreate() {}

int e3_SKIN::OnNotify(e3_REFSOURCE* notifier, uint32_t message, e3_WORD parameter)
{
    const auto isBone = [&] { return bones && bones->IndexOf(notifier) >= 0; };
    switch (message) {
    case e3_MSG_DESTROYED:
        while (bones && bones->DeleteItem(notifier)) { // SetWidget may have listed it twice
        }
        // The entry stays, with a null node, because the influences refer to bones by their place
        // in named. If bone 1 of three were erased, the weights of bone 2 would point past the
        // end.
        if (const auto found = numbers.find(notifier); found != numbers.end()) {
            named[found->second].node = nullptr;
            numbers.erase(found);
        }
        weightColors.clear();
        Spoil();
        return 1;
    case e3_MSG_QUERYREMOVE:
        // The answer goes back through the parameter, which holds the address of an int; 1 reports
        // that the node is in use as a bone.
        if (!isBone())
            return 0;
        *reinterpret_cast<int*>(parameter) = 1;
        return 1;
    case e3_MSG_MATRIX:
    case e3_MSG_PARENTMATRIX:
        Spoil();
        return 1;
    case e3_MSG_WIRECOLOR:
        if (isBone())
            weightColors.clear();
        return 1;
    case e3_MSG_GEOMETRY:
    case e3_MSG_SOURCECHANGED:
        OnSourceChanged();
        return 0;
    default:
        return 0;
    }
}

// --- Source and rest pose

int e3_SKIN::GetNumberOfSources() { return 1; }

e3_OBJECT* e3_SKIN::GetSource(int index) { return index == 0 ? source.get() : nullptr; }

bool e3_SKIN::SetSource(int index, e3_OBJECT* object)
{
    if (index != 0)
        return false;
    if (object == source)
        return true;
    Notify(e3_MSG_SOURCECHANGING, 0);
    // Checked before anything is replaced, so a refused object leaves the old source and its
    // weights as they were.
    if (object && (!object->IsTypeOf(e3_TYPE_RENDERABLE) || !CanBeSource(object)))
        return false;
    Replace(source, object);
    evaluatedMesh = nullptr;
    // Weights and rest points belong to the points of the old source, so they go with it. Without
    // a source there are 0 vertices.
    Resize(object ? object->GetNumberOfPoints(nullptr) : 0);
    Notify(e3_MSG_SOURCECHANGED, index);
    return true;
}

// With each row ending at 0, Row gives an empty span for each vertex. Bones and their numbers
// stay.
void e3_SKIN::Resize(uint32_t count)
{
    rowEnds.assign(count, 0);
    vertexCount = count;
    restPoints.clear();
    DropNewWeights();
    influences.clear();
    weightColors.clear();
}

// Tells the listeners only if the mesh was up to date. Of a hundred changes in a row, just the
// first gets through until the mesh is made again.
void e3_SKIN::Spoil()
{
    if (cacheflags & e3_CACHE_EVALUATEDMESH)
        Expire(1);
}

uint32_t e3_SKIN::GetRestPointsCount() { return vertexCount; }

// The caller must supply vertexCount points; they are copied.
bool e3_SKIN::SetRestPoints(const POINT3D* points)
{
    if (!vertexCount || !points)
        return false;
    restPoints.assign(points, points + vertexCount);
    Spoil();
    return true;
}

bool e3_SKIN::SetRestPoint(uint32_t index, const POINT3D* point)
{
    // Compared with restPoints, not vertexCount: single points can be set only once SetRestPoints
    // has filled the array.
    if (index >= restPoints.size())
        return false;
    restPoints[index] = *point;
    Spoil();
    return true;
}

bool e3_SKIN::SetSkinnedObjectRestMatrix(const MATRIX3D& matrix)
{
    restMatrix = matrix;
    Spoil();
    return true;
}

// Without a rest matrix the answer is false and *out keeps its value.
bool e3_SKIN::GetSkinnedObjectRestMatrix(MATRIX3D* out)
{
    if (restMatrix)
        *out = *restMatrix;
    return restMatrix.has_value();
}

// --- Bones

e3_COLLECTION* e3_SKIN::GetBonesList()
{
    // The caller receives a reference of its own and has to release it. Null until Fix has built a
    // table.
    return isUsable ? e3_PTR<e3_COLLECTION>(bones).release() : nullptr;
}

int e3_SKIN::GetBonesInSkinIndex(e3_NODE* bone) { return bones ? bones->IndexOf(bone) : -1; }

bool e3_SKIN::IsInfluencing(e3_NODE* bone) { return GetBonesInSkinIndex(bone) >= 0; }

int e3_SKIN::GetNumberOfWidgets() { return bones ? bones->count : 0; }

e3_NODE* e3_SKIN::GetWidget(int index)
{
    return bones && bones->IsIndexValid(index) ? static_cast<e3_NODE*>(bones->items[index])
                                               : nullptr;
}

bool e3_SKIN::SetWidget(int index, e3_NODE* node)
{
    if (!MakeBones())
        return false;
    // A file may name a later place first. For index 2 in an empty list, three nulls go in and the
    // node then replaces the last one. Outside loading, an index may be at most the count, which
    // appends.
    while (isLoading && bones->count <= index)
        bones->Insert(nullptr);
    if (!node || index < 0 || index > bones->count)
        return false;
    if (index == bones->count) {
        bones->Insert(node);
    } else {
        auto* const old = static_cast<e3_NODE*>(bones->items[index]);
        bones->AtPut(index, node);
        // The old bone is let go only if no weight number and no other place in the list still
        // needs it. This has to follow AtPut, or IsInfluencing would find the bone in the place it
        // is just leaving.
        if (old && !numbers.contains(old) && !IsInfluencing(old))
            old->RemoveRefTarget(this);
    }
    node->AddRefTarget(this);
    weightColors.clear();
    Spoil();
    return true;
}

bool e3_SKIN::MakeBones()
{
    if (!bones)
        bones = e3Take(e3_COLLECTION::Create());
    return static_cast<bool>(bones);
}

// Memory may end at each step. The node stands in its place once the skin hears of its end.
uint32_t e3_SKIN::NumberOf(e3_NODE* bone)
{
    if (const auto found = numbers.find(bone); found != numbers.end())
        return found->second;
    const auto number = static_cast<uint32_t>(named.size());
    named.push_back({nullptr});
    numbers.emplace(bone, number);
    bone->AddRefTarget(this);
    named[number].node = bone;
    return number;
}

// Gives for each number in named the bone's index in the list, or -1. The walk goes backwards so
// that the first of two places wins: a bone at 0 and 2 gets 0.
std::vector<int> e3_SKIN::FindPlaces()
{
    std::vector<int> places(named.size(), -1);
    for (int i = GetNumberOfWidgets(); i-- > 0;)
        if (const auto found = numbers.find(GetWidget(i)); found != numbers.end())
            places[found->second] = i;
    return places;
}

// --- New weights

bool e3_SKIN::AddVertexWeight(uint32_t vertex, e3_NODE* bone, float weight)
{
    return AddVertexWeightEx(vertex, bone, weight, 0);
}

bool e3_SKIN::AddVertexWeightEx(uint32_t vertex, e3_NODE* bone, float weight, uint32_t weightFlags)
{
    if (vertex >= vertexCount || !bone)
        return false;
    // Holds the newest weight of each vertex, as an index into newWeights. Fix takes an empty
    // array to mean that no weights have been added.
    if (newestWeights.empty())
        newestWeights.assign(vertexCount, NONE);
    const uint32_t number = NumberOf(bone);
    // A vertex has at most one weight from each bone. A repeat is multiplied in if the first was
    // scalable and the bone scales, so 0.5 and 0.5 make 0.25; otherwise it is ignored. Either way
    // the answer is false, as nothing was added.
    if (const uint32_t known = FindNewWeight(vertex, number); known != NONE) {
        if (newWeights[known].isScalable && ScalesWeights(bone))
            newWeights[known].weight *= weight;
        return false;
    }
    // A bone that lists its vertices refuses plain weights; either of the two flags gets past
    // this.
    if (!(weightFlags & (SKINWEIGHT_ANYVERTEX | SKINWEIGHT_SCALABLE)) && ListsVertices(bone))
        return false;

    const auto added = static_cast<uint32_t>(newWeights.size());
    // The new record points to the one that was newest so far. If vertex 7 gets records 0 and 3,
    // newestWeights[7] is 3, the next of 3 is 0, and the next of 0 is NONE.
    newWeights.push_back(
        {number, weight, (weightFlags & SKINWEIGHT_SCALABLE) != 0, newestWeights[vertex]});
    newestWeights[vertex] = added;
    NAMED& node = named[number];
    // Keeps the highest vertex of this bone, not the latest: FindNewWeight concludes from it that
    // there is nothing beyond.
    if (node.lastWeight == NONE || vertex > node.lastVertex) {
        node.lastVertex = vertex;
        node.lastWeight = added;
    }
    return true;
}

// Weights mostly come in the order of the vertices, and then there is nothing to search.
uint32_t e3_SKIN::FindNewWeight(uint32_t vertex, uint32_t bone) const
{
    // If the bone's highest vertex is 10, vertex 11 has no weight yet, 10 has lastWeight, and only
    // a lower one such as 4 needs a walk along its chain.
    const NAMED& node = named[bone];
    if (node.lastWeight == NONE || vertex > node.lastVertex)
        return NONE;
    if (vertex == node.lastVertex)
        return node.lastWeight;
    uint32_t weight = newestWeights[vertex];
    while (weight != NONE && newWeights[weight].bone != bone)
        weight = newWeights[weight].next;
    return weight;
}

// --- The table

bool e3_SKIN::Fix()
{
    isUsable = !newestWeights.empty();
    if (!isUsable)
        return false;
    std::vector<INFLUENCE> table;
    table.reserve(newWeights.size());
    for (uint32_t vertex = 0; vertex < vertexCount; ++vertex) {
        for (uint32_t i = newestWeights[vertex]; i != NONE; i = newWeights[i].next)
            table.push_back({newWeights[i].bone, std::min(newWeights[i].weight, HIGHESTWEIGHT)});
        rowEnds[vertex] = static_cast<uint32_t>(table.size());
    }
    influences = std::move(table);
    DropNewWeights();
    // Reads the influences, so it has to come after the new table is in place.
    ListBones();
    weightColors.clear();
    Spoil();
    return true;
}

void e3_SKIN::DropNewWeights()
{
    newestWeights = {};
    newWeights = {};
    // lastWeight is an index into the array just emptied. lastVertex can stay, since it isn't
    // looked at while lastWeight is NONE. The numbers stay too, because the table uses them.
    for (NAMED& node : named)
        node.lastWeight = NONE;
}

// Adds the bones that the table names and that aren't in the list, in the order of the table.
void e3_SKIN::ListBones()
{
    if (!MakeBones())
        return;
    const std::vector<int> places = FindPlaces();
    std::vector<bool> isListed(places.size());
    // A bone that has ended counts as listed, so that no null is inserted for it.
    for (size_t i = 0; i < places.size(); ++i)
        isListed[i] = places[i] >= 0 || !named[i].node;
    for (const INFLUENCE& influence : influences)
        if (!isListed[influence.bone]) {
            isListed[influence.bone] = true;
            bones->Insert(named[influence.bone].node);
        }
}

// The vertex must be below vertexCount. With the rowEnds 2, 2 and 5, vertex 1 has an empty row and
// vertex 2 has the three influences from 2 on.
std::span<e3_SKIN::INFLUENCE> e3_SKIN::Row(uint32_t vertex)
{
    const uint32_t begin = vertex ? rowEnds[vertex - 1] : 0;
    return std::span(influences).subspan(begin, rowEnds[vertex] - begin);
}

// Scales each row to a sum of 1, so that 1 and 3 become 0.25 and 0.75, and removes the weights
// that are then too small to matter.
void e3_SKIN::NormalizeWeights()
{
    if (!isUsable)
        return;
    size_t dropped = 0, kept = 0;
    for (uint32_t vertex = 0; vertex < vertexCount; ++vertex) {
        double sum = 0;
        for (const INFLUENCE& influence : Row(vertex))
            sum += influence.weight;
        // Written as a negation to catch NaN along with zero and negative sums; such a row isn't
        // scaled.
        if (!(sum > 0))
            continue;
        for (INFLUENCE& influence : Row(vertex)) {
            const double weight = influence.weight * (1 / sum);
            const bool isKept = weight >= LOWESTWEIGHT;
            // 0 marks the weight for the packing below, which can't run yet because the rows still
            // depend on the old rowEnds.
            influence.weight = isKept ? static_cast<float>(weight) : 0;
            ++(isKept ? kept : dropped);
        }
    }
    // If no weight was kept, the table isn't packed and the rows keep their lengths.
    if (dropped && kept) {
        uint32_t count = 0, begin = 0;
        for (uint32_t& rowEnd : rowEnds) {
            // Packs in place: count never overtakes begin, so nothing unread is overwritten. begin
            // runs on from the old end of the row, which may therefore be replaced afterwards. If
            // the second of five influences goes, rowEnds 2, 2, 5 become 1, 1, 4.
            for (; begin < rowEnd; ++begin)
                if (influences[begin].weight != 0)
                    influences[count++] = influences[begin];
            rowEnd = count;
        }
        influences.resize(count);
        if (count != kept)
            e3ASSERT(nullptr);
    }
    weightColors.clear();
    Spoil();
}

uint32_t e3_SKIN::GetMaxInfluencesPerVertex()
{
    size_t longest = 0;
    for (uint32_t vertex = 0; isUsable && vertex < vertexCount; ++vertex)
        longest = std::max(longest, Row(vertex).size());
    return static_cast<uint32_t>(longest);
}

// 0 if the skin has no vertices at all, -1 for a vertex out of range.
int e3_SKIN::GetBoneInfluencesCount(uint32_t vertex)
{
    if (rowEnds.empty())
        return 0;
    return vertex < vertexCount ? static_cast<int>(Row(vertex).size()) : -1;
}

// A vertex out of range gives null and 0, but an index outside the row leaves both outputs
// untouched. Either pointer may be null. The bone can also be null for a valid index, if its node
// has ended.
void e3_SKIN::GetBoneAndWeight(uint32_t vertex, int index, e3_NODE** bone, float* weight)
{
    e3_NODE* foundBone = nullptr;
    float foundWeight = 0;
    if (vertex < vertexCount) {
        const std::span<INFLUENCE> row = Row(vertex);
        if (index < 0 || static_cast<size_t>(index) >= row.size())
            return;
        foundBone = named[row[index].bone].node;
        foundWeight = row[index].weight;
    }
    if (bone)
        *bone = foundBone;
    if (weight)
        *weight = foundWeight;
}

float e3_SKIN::GetBoneWeight(uint32_t vertex, e3_NODE* bone)
{
    // A null bone must be kept out, as it would match the entries of bones that have ended.
    if (vertex < vertexCount && isUsable && bone)
        for (const INFLUENCE& influence : Row(vertex))
            if (named[influence.bone].node == bone)
                return influence.weight;
    return 0;
}
