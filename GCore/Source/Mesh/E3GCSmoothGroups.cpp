// Smoothing groups from render vertices: for file formats that know no normals, but draw an edge
// smooth when its two triangles have a group in common.

#include "Mesh/E3GCCornerTable.h"
#include "Mesh/E3GCMesh.h"

#include <algorithm>

namespace
{

class SMGen
{
public:
    explicit SMGen(const TOBJ3D& mesh)
        : mesh(mesh), table(mesh), groups(new uint32_t[mesh.tricount]()), forbidden(mesh.tricount)
    {
        FindNeighbours();
    }

    std::unique_ptr<uint32_t[]> Process()
    {
        for (uint32_t triangle = 0; triangle < mesh.tricount; ++triangle) {
            const uint32_t taken = Taken(triangle);
            for (const uint32_t other : Smooth(triangle)) {
                if (!(groups[triangle] & groups[other])) {
                    const uint32_t all = taken | Taken(other);
                    const uint32_t lowestFree = ~all & (all + 1);
                    groups[triangle] |= lowestFree;
                    groups[other] |= lowestFree;
                }
                Forbid(other);
            }
            Forbid(triangle);
        }
        return std::move(groups);
    }

private:
    // Triangles that share a point; those that share a render vertex there come first.
    struct NEIGHBOURS {
        size_t begin, sharp, end;
    };

    void FindNeighbours()
    {
        std::vector<uint32_t> seenBy(mesh.tricount, mesh.tricount);
        std::vector<uint32_t> sharp;
        for (uint32_t triangle = 0; triangle < mesh.tricount; ++triangle) {
            NEIGHBOURS range{list.size(), 0, 0};
            sharp.clear();
            seenBy[triangle] = triangle;
            for (int corner = 0; corner < 3; ++corner) {
                const std::span<const uint32_t> corners =
                    table.At(table.points[3 * triangle + corner]);
                for (size_t i = corners.size(); i-- > 0;) {
                    const uint32_t other = corners[i] / 3;
                    if (std::exchange(seenBy[other], triangle) != triangle)
                        (Smoothed(triangle, other) ? list : sharp).push_back(other);
                }
            }
            range.sharp = list.size();
            list.insert(list.end(), sharp.begin(), sharp.end());
            range.end = list.size();
            neighbours.push_back(range);
        }
    }

    bool Smoothed(uint32_t a, uint32_t b) const
    {
        const uint32_t* const others = mesh.tris[b].rv;
        return std::any_of(mesh.tris[a].rv, mesh.tris[a].rv + 3, [&](uint32_t vertex) {
            const POINT3D& normal = *mesh.rverts[vertex].normal;
            return std::find(others, others + 3, vertex) != others + 3 && normal == normal;
        });
    }

    std::span<const uint32_t> Smooth(uint32_t triangle) const
    {
        const NEIGHBOURS& range = neighbours[triangle];
        return {list.data() + range.begin, list.data() + range.sharp};
    }
    std::span<const uint32_t> Sharp(uint32_t triangle) const
    {
        const NEIGHBOURS& range = neighbours[triangle];
        return {list.data() + range.sharp, list.data() + range.end};
    }

    // The groups that a triangle can't get without being smooth with a sharp neighbour, its own or
    // one of those it is smooth with.
    uint32_t Taken(uint32_t triangle) const
    {
        uint32_t taken = forbidden[triangle];
        for (const uint32_t other : Smooth(triangle))
            taken |= forbidden[other];
        for (const uint32_t other : Sharp(triangle))
            taken |= groups[other];
        return taken;
    }

    // Keeps the groups of a triangle and of its sharp neighbours apart.
    void Forbid(uint32_t triangle)
    {
        for (const uint32_t other : Sharp(triangle)) {
            forbidden[other] |= groups[triangle];
            forbidden[triangle] |= groups[other];
        }
    }

    const TOBJ3D& mesh;
    const e3_CORNERTABLE table;
    std::vector<uint32_t> list;
    std::vector<NEIGHBOURS> neighbours;
    std::unique_ptr<uint32_t[]> groups;
    std::vector<uint32_t> forbidden;
};

} // namespace

std::unique_ptr<uint32_t[]> TOBJ3D::Generate3DSSmGroup(uint32_t)
{
    return tris && rverts ? SMGen(*this).Process() : nullptr;
}
