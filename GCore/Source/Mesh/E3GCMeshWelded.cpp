// The welded way of a conversion: points, normals, colours and texture points of a result run
// parallel, one each a vertex, and its meshes stay below the limits of the record.
#include "Mesh/E3GCConversion.h"

#include <algorithm>
#include <array>
#include <optional>

namespace
{

class WELDING
{
public:
    explicit WELDING(TMPCONV& conversion)
        : conversion(conversion), conv(conversion.conv), points(conversion.GetPoints(moved)),
          sources(conversion.cornercount), vertices(conversion.cornercount)
    {
        const e3_NUMBERING places = e3Number(points, conversion.mesh.pointcount);
        conversion.VisitCorners([&](uint32_t face, uint32_t k, uint32_t position) {
            const TMPFACE& owner = conversion.faces[face];
            const uint32_t point = conversion.mesh.faces[owner.srcface][position];
            sources[owner.first + k] = point;
            vertices[owner.first + k] = places.numbers[point];
        });
        if (conv.flags & e3_CONVERT_NORMALS)
            Distinguish(normals.emplace(conversion.GetNormals()));
        if (conversion.colors)
            Distinguish(colors.emplace(conversion.GetColors(false)));
        for (const int channel : conversion.channels)
            Distinguish(textures.emplace_back(conversion.GetTexture(channel)));
    }

    void Run()
    {
        if (!conversion.cornercount)
            return;
        TVData store(*std::ranges::max_element(vertices) + size_t(1));
        firsts.reserve(store.added.capacity());
        uint32_t begin = 0;
        for (uint32_t face = 0; face < conversion.faces.size(); ++face) {
            const auto& [srcface, tri, size, first, istriangle] = conversion.faces[face];
            if (face > begin && CheckFinish(face - begin, size)) {
                FinishMesh(begin, face);
                store.Clear();
                firsts.clear();
                begin = face;
            }
            for (uint32_t corner = first; corner < first + size; ++corner) {
                vertices[corner] = store.Add(vertices[corner]);
                if (vertices[corner] == firsts.size())
                    firsts.push_back(corner);
            }
        }
        FinishMesh(begin, uint32_t(conversion.faces.size()));
    }

private:
    // Corners with different values in the channel become different vertices.
    template<class Value> void Distinguish(TMPVALUES<Value>& channel)
    {
        channel.Weld();
        e3_LARGEARRAY<std::array<uint32_t, 2>> pairs(vertices.size());
        e3Parallel(uint32_t(pairs.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t corner = begin; corner < end; ++corner)
                pairs[corner] = {vertices[corner], channel.numbers[corner]};
        });
        vertices = e3Number(pairs.data(), uint32_t(pairs.size())).numbers;
    }

    // Whether a mesh of so many faces must end before one of so many corners.
    bool CheckFinish(uint32_t faces, uint32_t corners) const
    {
        return (conv.maxfaces > 0 && faces == uint32_t(conv.maxfaces) - 1) ||
               (conv.maxpoints > 0 &&
                int64_t(firsts.size()) >= int64_t(conv.maxpoints) - int64_t(corners));
    }

    void FinishMesh(uint32_t begin, uint32_t end)
    {
        TOBJ3D& result = *conversion.MakeMesh();
        conversion.AddResult(&result);
        const auto count = uint32_t(firsts.size());
        const auto write = [&]<class Value>(const Value* values,
                                            const e3_LARGEARRAY<uint32_t>& numbers, Value* out) {
            e3Parallel(count, E3_PIECE, [&](uint32_t from, uint32_t to) {
                for (uint32_t vertex = from; vertex < to; ++vertex)
                    out[vertex] = values[numbers[firsts[vertex]]];
            });
        };
        const auto writeChannel = [&]<class Value>(const TMPVALUES<Value>& channel, Value* out) {
            write(channel.values.data(), channel.numbers, out);
        };
        e3Need(result.CreatePoints(count, true));
        write(points, sources, result.points);
        CreateFaces(conversion, result, begin, end - begin, conv.maxfacesize == 3 ? 3 : -1,
                    vertices);

        if (normals) {
            e3Need(result.CreateNPoints(count, true));
            writeChannel(*normals, result.normalpoints);
            CreateLists(conversion, result, e3_ITEM_NORMALFACES, begin, vertices);
        }
        if (colors) {
            e3_LARGEARRAY<TMPCOLOR> own(count);
            writeChannel(*colors, own.data());
            SetColors(result, own);
            CreateLists(conversion, result, e3_ITEM_COLORFACES, begin, vertices);
        }
        // Each channel has faces of its own: Optimize renumbers only its own points with them.
        for (size_t i = 0; i < textures.size(); ++i) {
            const int channel = conversion.channels[i];
            e3Need(result.CreateTPointsEx(channel, count, true));
            writeChannel(
                textures[i],
                result.GetItem(uint16_t(e3_ITEM_TEXPOINTS + channel))->Elements<POINT2D>().data());
            CreateLists(conversion, result, uint16_t(e3_ITEM_TEXFACES + channel), begin, vertices);
        }
        if (conv.flags & e3_CONVERT_SOURCEPOINTS) {
            uint32_t* const references = CreatePRef(result);
            e3Need(references);
            for (uint32_t vertex = 0; vertex < count; ++vertex)
                references[vertex] = sources[firsts[vertex]];
        }
    }

    TMPCONV& conversion;
    const e3_CONVERT& conv;
    e3_LARGEARRAY<POINT3D> moved;
    const POINT3D* const points; // moved, or the source's
    std::optional<TMPVALUES<POINT3D>> normals;
    std::optional<TMPVALUES<TMPCOLOR>> colors;
    std::vector<TMPVALUES<POINT2D>> textures; // like the channels

    // One each a corner.
    e3_LARGEARRAY<uint32_t> sources;  // its point
    e3_LARGEARRAY<uint32_t> vertices; // equal for corners that agree in everything; once their
                                      // mesh is being filled, the vertex's index there

    e3_LARGEARRAY<uint32_t> firsts; // of the mesh that is being filled: each vertex's first corner
};

} // namespace

void ConvertWelded(TMPCONV& conversion) { WELDING(conversion).Run(); }
