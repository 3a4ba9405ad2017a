#include "Ply.h"

#include "Keep.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace
{

// Assimp knows strips of triangles in PLY files by name only, so they are told as faces, which are
// cut afterwards.
constexpr std::string_view STRIPS = "element tristrips ", TOLD = "comment strips\nelement face ";

std::span<const char> TellStrips(std::span<const char> ply)
{
    const std::string_view text(ply.data(), ply.size());
    const size_t strips = text.substr(0, text.find("end_header")).find(STRIPS);
    if (strips == text.npos)
        return ply;
    std::string told(text);
    told.replace(strips, STRIPS.size(), TOLD);
    return Keep(std::move(told));
}

// Every other triangle is turned over. Where the file says -1, a new strip begins.
void CutIntoTriangles(aiMesh& mesh)
{
    std::vector<std::array<unsigned, 3>> triangles;
    for (const aiFace& face : std::span(mesh.mFaces, mesh.mNumFaces))
        for (unsigned i = 0, start = 0; i < face.mNumIndices; ++i) {
            const unsigned* const corner = &face.mIndices[i];
            if (*corner == UINT32_MAX)
                start = i + 1;
            if (i < start + 2)
                continue;
            const int turned = (i - start) % 2;
            triangles.push_back({corner[turned - 2], corner[-1 - turned], *corner});
        }
    mesh.mNumFaces = unsigned(triangles.size());
    delete[] std::exchange(mesh.mFaces, new aiFace[triangles.size()]);
    for (size_t i = 0; i < triangles.size(); ++i) {
        mesh.mFaces[i].mNumIndices = 3;
        mesh.mFaces[i].mIndices =
            new unsigned[3]{triangles[i][0], triangles[i][1], triangles[i][2]};
    }
}

// Assimp takes away one end of a line behind the header of binary PLY files, though it can be the
// first byte of a number. So this gets one more.
std::span<const char> KeepFirstByte(std::span<const char> ply)
{
    constexpr std::string_view END = "end_header\n";
    const std::string_view text(ply.data(), ply.size());
    const size_t data = text.find(END) + END.size();
    if (data < END.size() || data >= text.size() || text[data] != '\n' ||
        text.substr(0, data).find("format binary") == text.npos)
        return ply;
    return Keep(std::string(text.substr(0, data)) + std::string(text.substr(data - 1)));
}

} // namespace

std::span<const char> MendPly(std::span<const char> ply) { return KeepFirstByte(TellStrips(ply)); }

void CutStrips(const aiScene& scene, std::span<const char> mended)
{
    const std::string_view text(mended.data(), mended.size());
    if (text.substr(0, text.find("end_header")).find(TOLD) != text.npos)
        for (aiMesh* const mesh : std::span(scene.mMeshes, scene.mNumMeshes))
            CutIntoTriangles(*mesh);
}
