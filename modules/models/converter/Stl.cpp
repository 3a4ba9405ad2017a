#include "Stl.h"

#include "Faces.h"
#include "Foundation/E3GCWorkers.h"
#include "Keep.h"
#include "Matrix.h"
#include "Mesh/E3GCNumbering.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>

namespace
{

#pragma pack(push, 2)
struct TRIANGLE {
    POINT3D normal;
    POINT3D points[3];
    uint16_t color; // with its highest bit; else anything
};
#pragma pack(pop)
static_assert(sizeof(TRIANGLE) == 50);

constexpr size_t TITLE = 80;

} // namespace

std::string WriteStl(const MODEL& model)
{
    std::string bytes(TITLE + sizeof(uint32_t), '\0');
    uint32_t count = 0;
    for (const MODELNODE& node : model.nodes) {
        if (node.mesh == MODEL_NONE)
            continue;
        const auto& [points, corners] = model.meshes[node.mesh].points;
        const bool isMirrored =
            ToColumns(node.matrix).Determinant() < 0; // which would turn it inside out
        for (size_t i = 0; i < corners.size(); i += 3, ++count) {
            TRIANGLE triangle{};
            auto& [a, b, c] = triangle.points;
            a = node.matrix.PointTransform(points[corners[i]]);
            b = node.matrix.PointTransform(points[corners[i + (isMirrored ? 2 : 1)]]);
            c = node.matrix.PointTransform(points[corners[i + (isMirrored ? 1 : 2)]]);
            const POINT3D normal = Cross(b - a, c - a);
            if (const float length = std::sqrt(Dot(normal, normal)); length > 0)
                triangle.normal = normal * (1 / length);
            bytes.append(reinterpret_cast<const char*>(&triangle), sizeof triangle);
        }
    }
    memcpy(&bytes[TITLE], &count, sizeof count);
    return bytes;
}

std::optional<STLFILE> ReadStl(std::span<const char> bytes)
{
    constexpr size_t START = TITLE + sizeof(uint32_t);
    constexpr uint32_t MOST = 1 << 26; // that a stream holds
    uint32_t count = 0;
    if (bytes.size() > START)
        memcpy(&count, bytes.data() + TITLE, sizeof count);
    if (!count || count > MOST) // text
        return {};
    // Some programs fill the file up. Others leave triangles out, as broken transfers do.
    const size_t whole = (bytes.size() - START) / sizeof(TRIANGLE);
    const bool isCut = whole < count;
    count = std::min(count, uint32_t(whole));

    e3_LARGEARRAY<POINT3D> all(3 * size_t(count));
    std::atomic<bool> hasColors = false;
    e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i) {
            TRIANGLE triangle;
            memcpy(&triangle, bytes.data() + START + i * sizeof triangle, sizeof triangle);
            for (int k = 0; k < 3; ++k)
                all[3 * size_t(i) + k] = WithCleanZeros(triangle.points[k]);
            if (triangle.color >> 15)
                hasColors = true;
        }
    });
    if (hasColors)
        return {};

    e3_NUMBERING numbering = e3Number(all.data(), uint32_t(all.size()));
    e3_LARGEARRAY<POINT3D> points(numbering.firsts.size());
    std::ranges::transform(numbering.firsts, points.begin(), [&](uint32_t i) { return all[i]; });
    // Triangles that lie in fewer than three places don't count.
    e3_LARGEARRAY<uint32_t>& corners = numbering.numbers;
    size_t kept = 0;
    for (size_t i = 0; i < corners.size(); i += 3) {
        const uint32_t a = corners[i], b = corners[i + 1], c = corners[i + 2];
        corners[kept] = a;
        corners[kept + 1] = b;
        corners[kept + 2] = c;
        kept += a != b && b != c && c != a ? 3 : 0;
    }
    corners.resize(kept);
    if (!kept)
        return {};

    const TRIANGLE triangle = {{0, 0, 1}, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, 0};
    const uint32_t one = 1;
    STLFILE file;
    file.isCut = isCut;
    file.sample.assign(bytes.data(), TITLE);
    file.sample.append(reinterpret_cast<const char*>(&one), sizeof one);
    file.sample.append(reinterpret_cast<const char*>(&triangle), sizeof triangle);
    file.points = {Keep(std::move(points)), Keep(std::move(corners))};
    return file;
}
