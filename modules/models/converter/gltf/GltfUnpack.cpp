// KHR_draco_mesh_compression: the points and faces of a part as a packed mesh.
// EXT_meshopt_compression: numbers of any kind, packed a view at a time.
#include "GltfFile.h"
#include "Keep.h"

#include <algorithm>
#include <draco/compression/decode.h>
#include <meshoptimizer.h>
#include <stdexcept>
#include <utility>

namespace
{

constexpr std::pair<draco::DataType, GLTFTYPE> TYPES[] = {
    {draco::DT_INT8, GLTF_INT8},     {draco::DT_UINT8, GLTF_UINT8},
    {draco::DT_INT16, GLTF_INT16},   {draco::DT_UINT16, GLTF_UINT16},
    {draco::DT_UINT32, GLTF_UINT32}, {draco::DT_FLOAT32, GLTF_FLOAT32}};

[[noreturn]] void Refuse() { throw std::runtime_error("its packed parts are damaged"); }

GLTFTYPE GetType(draco::DataType packed)
{
    for (const auto& [from, to] : TYPES)
        if (from == packed)
            return to;
    Refuse();
}

} // namespace

void GLTFFILE::Unpack(const GLTFVALUE& primitive)
{
    const GLTFVALUE packed = primitive["extensions"]["KHR_draco_mesh_compression"];
    const uint32_t faces = primitive["indices"].GetIndex();
    if (!packed || unpacked.contains(faces))
        return;
    const std::span<const char> bytes = GetView(packed["bufferView"].GetIndex());
    draco::DecoderBuffer buffer;
    buffer.Init(bytes.data(), bytes.size());
    const auto answer = draco::Decoder().DecodeMeshFromBuffer(&buffer);
    if (!answer.ok())
        Refuse();
    const draco::Mesh& mesh = *answer.value();

    for (const GLTFVALUE& id : packed["attributes"].GetItems()) {
        const draco::PointAttribute* const from = mesh.GetAttributeByUniqueId(id.GetIndex());
        const uint32_t accessor = primitive["attributes"][id.GetName()].GetIndex();
        if (!from)
            Refuse();
        NUMBERS numbers = Find(accessor);
        numbers.type = GetType(from->data_type());
        numbers.width = from->num_components();
        numbers.count = mesh.num_points();
        numbers.step = size_t(from->byte_stride());
        e3_LARGEARRAY<char> values(numbers.count * numbers.step);
        for (uint32_t i = 0; i < numbers.count; ++i) {
            if (from->mapped_index(draco::PointIndex(i)) >= from->size())
                Refuse();
            from->GetMappedValue(draco::PointIndex(i), &values[i * numbers.step]);
        }
        numbers.bytes = Keep(std::move(values));
        unpacked[accessor] = numbers;
    }

    e3_LARGEARRAY<uint32_t> corners;
    corners.reserve(3 * size_t(mesh.num_faces()));
    for (uint32_t i = 0; i < mesh.num_faces(); ++i)
        for (const draco::PointIndex& corner : mesh.face(draco::FaceIndex(i)))
            corners.push_back(corner.value());
    NUMBERS numbers;
    numbers.type = GLTF_UINT32;
    numbers.count = corners.size();
    numbers.step = sizeof corners[0];
    const e3_LARGEARRAY<uint32_t>& kept = Keep(std::move(corners));
    numbers.bytes = {reinterpret_cast<const char*>(kept.data()), kept.size() * sizeof kept[0]};
    unpacked[faces] = numbers;
}

std::span<const char> GLTFFILE::UnpackView(const GLTFVALUE& packed) const
{
    constexpr size_t LONGEST = 256; // step
    const std::string_view mode = packed["mode"].GetText(),
                           filter = packed["filter"].GetText("NONE");
    const size_t count = packed["count"].GetSize(), step = packed["byteStride"].GetSize();
    const std::span<const char> bytes = GetBytes(packed);
    const auto* const from = reinterpret_cast<const unsigned char*>(bytes.data());
    if (count > INT32_MAX || step > LONGEST)
        Refuse();
    e3_LARGEARRAY<char> values(count * step);

    // The library ends the program when it is called with other steps and counts.
    const bool areCorners = step == 2 || step == 4, areNumbers = step && step % 4 == 0;
    int error = -1;
    if (mode == "ATTRIBUTES" && areNumbers)
        error = meshopt_decodeVertexBuffer(values.data(), count, step, from, bytes.size());
    else if (mode == "TRIANGLES" && areCorners && count % 3 == 0)
        error = meshopt_decodeIndexBuffer(values.data(), count, step, from, bytes.size());
    else if (mode == "INDICES" && areCorners)
        error = meshopt_decodeIndexSequence(values.data(), count, step, from, bytes.size());
    if (error)
        Refuse();
    if (filter == "OCTAHEDRAL" && (step == 4 || step == 8))
        meshopt_decodeFilterOct(values.data(), count, step);
    else if (filter == "QUATERNION" && step == 8)
        meshopt_decodeFilterQuat(values.data(), count, step);
    else if (filter == "EXPONENTIAL" && areNumbers)
        meshopt_decodeFilterExp(values.data(), count, step);
    else if (filter != "NONE")
        Refuse();
    return Keep(std::move(values));
}
