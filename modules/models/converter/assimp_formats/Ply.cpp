#include "Ply.h"

#include "Keep.h"
#include "Model.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <sstream>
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

// Of a number in binary files.
size_t GetSize(std::string_view type)
{
    return type.ends_with("64") || type == "double"          ? 8
           : type.ends_with("16") || type.ends_with("short") ? 2
           : type.ends_with("8") || type.ends_with("char")   ? 1
                                                             : 4;
}

struct PROPERTY {
    size_t count; // bytes of the number that tells how long the list is; 0: no list
    size_t size;  // of each number
};

std::vector<PROPERTY> ReadProperties(const std::string& header)
{
    std::vector<PROPERTY> properties;
    std::istringstream words(header);
    for (std::string word, type, count; words >> word; std::getline(words, word))
        if (word == "property" && words >> type) {
            const bool isList = type == "list" && words >> count >> type;
            properties.push_back({isList ? GetSize(count) : 0, GetSize(type)});
        }
    return properties;
}

// Where the next point or face of a binary file begins; beyond the file when this one isn't whole.
size_t SkipElement(std::string_view ply, size_t at, const std::vector<PROPERTY>& properties,
                   bool isBigEndian)
{
    for (const auto& [count, size] : properties) {
        size_t length = count ? 0 : 1;
        for (size_t i = 0; i < count && at + count <= ply.size(); ++i)
            length |= size_t(uint8_t(ply[at + (isBigEndian ? count - 1 - i : i)])) << 8 * i;
        at += count + length * size;
    }
    return at;
}

// Of a file that was copied only in part Assimp makes up the rest, or reads nothing. So the header
// counts what is there.
std::span<const char> CountWhole(std::span<const char> ply, std::string_view& fault)
{
    constexpr std::string_view ELEMENT = "\nelement ";
    const std::string_view text(ply.data(), ply.size());
    const std::string_view header = text.substr(0, text.find("\nend_header"));
    const bool isText = header.find("format ascii") != header.npos;
    const bool isBigEndian = header.find("format binary_big_endian") != header.npos;
    size_t at = text.find('\n', header.size() + 1) + 1;
    size_t start = std::min(header.find(ELEMENT), header.size());
    std::string told(header.substr(0, start));
    for (size_t end; start < header.size(); start = end) {
        end = std::min(header.find(ELEMENT, start + 1), header.size());
        std::istringstream words(std::string(header.substr(start, end - start)));
        std::string element, name, rest;
        size_t count = 0, whole = 0;
        words >> element >> name >> count;
        std::getline(words, rest, '\0');
        const std::vector<PROPERTY> properties = ReadProperties(rest);
        for (; whole < count; ++whole) {
            size_t next =
                isText ? text.find('\n', at) + 1 : SkipElement(text, at, properties, isBigEndian);
            if (isText && !next && whole + 1 == count)
                next = text.size(); // the last line may lack its end
            if (next <= at || next > text.size()) {
                fault = MODEL_CUT;
                at = text.size();
                break;
            }
            at = next;
        }
        told += "\nelement " + name + ' ' + std::to_string(whole) + rest;
    }
    return fault.empty() ? ply : Keep(told + std::string(text.substr(header.size())));
}

} // namespace

std::span<const char> MendPly(std::span<const char> ply, std::string_view& fault)
{
    return KeepFirstByte(TellStrips(CountWhole(ply, fault)));
}

void CutStrips(const aiScene& scene, std::span<const char> mended)
{
    const std::string_view text(mended.data(), mended.size());
    if (text.substr(0, text.find("end_header")).find(TOLD) != text.npos)
        for (aiMesh* const mesh : std::span(scene.mMeshes, scene.mNumMeshes))
            CutIntoTriangles(*mesh);
}
