#include "Stl.h"

#include "assimp_formats/Assimp.h"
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

constexpr uint16_t NOCOLOR = 0x8000; // Autodesk's programs write it, not for black
constexpr size_t TITLE = 80, START = TITLE + sizeof(uint32_t);

// Some programs begin binary files with "solid", too. But these have zeros soon.
bool IsText(std::span<const char> bytes)
{
    constexpr size_t SOON = START + 10 * sizeof(TRIANGLE);
    return !memchr(bytes.data(), 0, std::min(bytes.size(), SOON));
}

struct STLFILE {
    std::span<const char> rest;   // for Assimp: all, or the title and one triangle
    MODELCHANNEL<POINT3D> points; // none when Assimp has all
    bool isCut = false;
};

// Assimp knows small letters only, and refuses numbers that are cut off.
STLFILE ReadText(std::string_view text)
{
    if (text.starts_with("SOLID")) {
        std::string small(text);
        std::ranges::transform(small, small.begin(), [](char c) {
            return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c;
        });
        text = Keep(std::move(small));
    }
    constexpr std::string_view FACETEND = "endfacet";
    const size_t last = text.rfind(FACETEND);
    STLFILE file;
    file.isCut = last != text.npos && text.find("endsolid", last) == text.npos;
    file.rest = file.isCut ? text.substr(0, last + FACETEND.size()) : text;
    return file;
}

TRIANGLE GetTriangle(std::span<const char> bytes, size_t number)
{
    TRIANGLE triangle;
    memcpy(&triangle, bytes.data() + START + number * sizeof triangle, sizeof triangle);
    return triangle;
}

// Other files would be triangles of any numbers.
bool HasNormal(const TRIANGLE& triangle)
{
    const float square = Dot(triangle.normal, triangle.normal);
    return square == 0 || std::abs(square - 1) < 0.01f;
}

// The binary file with so many triangles.
std::string WithCount(std::span<const char> bytes, uint32_t count)
{
    std::string file(bytes.data(), START + count * sizeof(TRIANGLE));
    memcpy(&file[TITLE], &count, sizeof count);
    return file;
}

STLFILE ReadFile(std::span<const char> bytes)
{
    if (bytes.size() < START + sizeof(TRIANGLE) || IsText(bytes))
        return ReadText({bytes.data(), bytes.size()});
    // Some programs fill the file up, and some don't know the count when they write it. Others
    // leave triangles out, as broken transfers do.
    constexpr uint32_t UNKNOWN[] = {0, 0xFFFFFFFF};
    uint32_t told = 0;
    memcpy(&told, bytes.data() + TITLE, sizeof told);
    const auto whole = uint32_t((bytes.size() - START) / sizeof(TRIANGLE));
    const uint32_t count = told ? std::min(told, whole) : whole;
    if (told != count && !HasNormal(GetTriangle(bytes, 0)))
        return {bytes, {}};
    STLFILE file;
    file.isCut = told != count && std::ranges::count(UNKNOWN, told) == 0;

    e3_LARGEARRAY<POINT3D> all(3 * size_t(count));
    std::atomic<bool> hasColors = false;
    e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i) {
            const TRIANGLE triangle = GetTriangle(bytes, i);
            for (int k = 0; k < 3; ++k)
                all[3 * size_t(i) + k] = WithCleanZeros(triangle.points[k]);
            if (triangle.color > NOCOLOR)
                hasColors = true;
        }
    });
    const auto leaveToAssimp = [&] {
        file.rest = Keep(WithCount(bytes, count));
        return file;
    };
    if (hasColors)
        return leaveToAssimp();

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
    if (!kept)
        return leaveToAssimp();
    corners.resize(kept);

    const TRIANGLE triangle = {{0, 0, 1}, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, 0};
    std::string sample = WithCount(bytes, 1);
    memcpy(&sample[START], &triangle, sizeof triangle);
    file.rest = Keep(std::move(sample));
    file.points = {Keep(std::move(points)), Keep(std::move(corners))};
    return file;
}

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

MODEL ReadStl(std::span<const char> file, const std::string& name, const std::string& folder)
{
    const STLFILE stl = ReadFile(file);
    MODEL model = ReadWithAssimp(stl.rest, name, folder);
    if (!stl.points.corners.empty() && !model.meshes.empty())
        model.meshes[0].points = stl.points; // the one size and the one material stand for all
    model.fault = stl.isCut ? MODEL_CUT : "";
    return model;
}
