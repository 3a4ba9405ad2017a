// Skins in files.
#include "Animation/E3GCSkin.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCNode.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <unordered_set>
#include <utility>
#include <vector>

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_RESTPOINTS = 0x1001,
    CHUNK_BONE = 0x1002, // only read
    CHUNK_WEIGHTS = 0x1004,
    CHUNK_RESTMATRIX = 0x1005,
};

// The weights begin with the length of the longest row. For each vertex follow its number of pairs
// and the pairs: the bone's place in the list, and the weight. Counts and places take one byte, or
// two where the longest row or the list has more than 255 of them. The highest number stands for a
// bone that has left the list.
class NUMBERS
{
public:
    explicit NUMBERS(size_t count) : isLong(count > 255) {}

    uint32_t Read(e3_STREAM* stream) const
    {
        uint8_t byte = 0;
        return isLong ? stream->ReadWord() : (stream->Read(&byte, 1), byte);
    }
    void Write(e3_STREAM* stream, uint32_t number) const
    {
        const auto byte = static_cast<uint8_t>(number);
        if (isLong)
            stream->WriteWord(static_cast<uint16_t>(number));
        else
            stream->Write(&byte, 1);
    }
    uint32_t None() const { return isLong ? 0xFFFF : 0xFF; }

private:
    bool isLong;
};

} // namespace

E3RESULT e3_SKIN::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    const E3RESULT result = e3_MODIFIER::Save(stream, context);
    stream->CloseChunk();
    if (!restPoints.empty()) {
        stream->NewChunk(CHUNK_RESTPOINTS);
        stream->_WriteData(restPoints.data(), static_cast<int>(3 * restPoints.size()), 4);
        stream->CloseChunk();
    }
    stream->NewChunk(CHUNK_WEIGHTS);
    SaveWeights(stream);
    stream->CloseChunk();
    if (restMatrix)
        restMatrix->Save(stream, CHUNK_RESTMATRIX, true);
    return result;
}

// A table that is out of use is saved as one without weights.
void e3_SKIN::SaveWeights(e3_STREAM* stream)
{
    const uint32_t longest = GetMaxInfluencesPerVertex();
    const NUMBERS counts(longest), indexes(GetNumberOfWidgets());
    const std::vector<int> places = FindPlaces();
    stream->WriteWord(static_cast<uint16_t>(longest));
    for (uint32_t vertex = 0; vertex < vertexCount; ++vertex) {
        const std::span<INFLUENCE> row = isUsable ? Row(vertex) : std::span<INFLUENCE>();
        counts.Write(stream, static_cast<uint32_t>(row.size()));
        for (const INFLUENCE& influence : row) {
            indexes.Write(stream, static_cast<uint32_t>(places[influence.bone]));
            stream->WriteFloat(influence.weight);
        }
    }
}

E3RESULT e3_SKIN::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    isLoading = true;
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_BASE:
            e3_MODIFIER::Load(stream, context);
            break;
        case CHUNK_RESTPOINTS: {
            const auto count =
                static_cast<uint32_t>(stream->GetCurrentChunkSize()) / sizeof(POINT3D);
            Resize(static_cast<uint32_t>(count));
            restPoints.resize(count);
            stream->_ReadData(restPoints.data(), static_cast<int>(3 * count), 4);
            CheckFloatRange(reinterpret_cast<float*>(restPoints.data()),
                            static_cast<int>(3 * count));
            break;
        }
        case CHUNK_BONE:
            SetWidget(GetNumberOfWidgets(), e3GetLink<e3_NODE>(stream, context).get());
            break;
        case CHUNK_WEIGHTS:
            LoadWeights(stream);
            break;
        case CHUNK_RESTMATRIX: {
            MATRIX3D matrix;
            matrix.Load(stream);
            SetSkinnedObjectRestMatrix(matrix);
            break;
        }
        }
        stream->CloseChunk();
    }
    isLoading = false;
    PackBones();
    Fix();
    return 1;
}

void e3_SKIN::LoadWeights(e3_STREAM* stream)
{
    const NUMBERS counts(stream->ReadWord()), indexes(GetNumberOfWidgets());
    std::vector<std::pair<uint32_t, float>> row;
    bool isReported = false;
    for (uint32_t vertex = 0; vertex < vertexCount && stream->CanReadChunk(); ++vertex) {
        row.clear();
        for (uint32_t left = counts.Read(stream); left && stream->CanReadChunk(); --left) {
            const uint32_t place = indexes.Read(stream);
            row.emplace_back(place, stream->ReadFloat());
        }
        // What is added last comes to stand first. In another order the points would be rounded
        // differently.
        for (const auto& [place, weight] : std::views::reverse(row)) {
            if (std::isfinite(weight))
                AddVertexWeightEx(vertex, GetWidget(place), weight, SKINWEIGHT_ANYVERTEX);
            if (bones && place != indexes.None() && !bones->IsIndexValid(place) && !isReported) {
                bones->At(place); // reports it; once is enough for a damaged file
                isReported = true;
            }
        }
    }
}

// While the weights were read, nodes that couldn't be had kept their places, and a file may name
// one twice.
void e3_SKIN::PackBones()
{
    if (!bones)
        return;
    std::unordered_set<void*> known{nullptr};
    void** const end = std::remove_if(bones->items, bones->items + bones->count,
                                      [&](void* bone) { return !known.insert(bone).second; });
    bones->count = static_cast<int>(end - bones->items);
}
