// Which faces of a mesh meet at its points, and the chains of edges that go on from one: the rim of
// a hole, or the end of a cylinder, is a chain of short edges that turn about one axis. Indices are
// those of the mesh, which must not change meanwhile.
#pragma once

#include "Math/E3GCPoint.h"
#include "Mesh/E3GCCornerTable.h"

#include <vector>

class e3_MESH;

class MeshAnalyzer
{
public:
    struct Loop {
        std::vector<int> vertices; // in order; a closed loop ends with its first one again
        double angle = 0;          // of the whole arc, in radians
        double edge_length = 0;
        POINT3D center;
    };

    struct LoopLess {
        bool operator()(const Loop& a, const Loop& b) const
        {
            return a.vertices.size() < b.vertices.size();
        }
    };

    // How much the edges of a loop may differ: in length, as a part of it, and in the cosine of
    // their turns.
    MeshAnalyzer(const e3_MESH& mesh, double rel_length_tol, double cos_tol);

    void build_edge_loop(int a, int b); // fills loops with those that go on from a through b
    std::vector<Loop> loops;

    // The longest chain through a and b whose edges may have any length, but whose points lie on
    // one circle. Empty when it has fewer than six points.
    std::vector<int> uneven_loop(int a, int b) const;

    std::vector<int> propagate_edge(int a, int b) const;          // the straight chain through both
    std::vector<std::vector<int>> propagate_face(int face) const; // outlines of the flat region

    // A strong bend, broken shading, or more than two faces. A border isn't one.
    bool is_featured_edge(int a, int b) const;

    // Joined to it by a side of a face; none where hundreds of faces meet.
    std::vector<int> adjacent_vertices(int vertex) const;
    std::vector<int> vertex_faces(int vertex) const; // in rising order

private:
    using CHAIN = std::vector<int>;

    const POINT3D& At(int vertex) const;
    POINT3D Direction(int from, int to) const;
    int FaceOf(uint32_t corner) const;
    std::span<const uint32_t> FaceVertices(int face) const;
    POINT3D FaceNormal(int face) const;
    std::vector<int> FacesBeside(int a, int b) const; // with both points
    POINT3D CornerNormal(int face, int vertex) const;
    POINT3D Center(const CHAIN& chain) const;

    // misfit(from, to, turn) tells how badly an edge continues a chain, or 1 and more if it
    // doesn't; turn is the cosine of the angle between it and the edge before.
    template<class Misfit>
    int get_next_step(int current, POINT3D& direction, const POINT3D& normal, double leastCosine,
                      const Misfit& misfit) const;
    template<class Misfit>
    void Walk(CHAIN& chain, POINT3D direction, const POINT3D& normal, double leastCosine,
              const Misfit& misfit) const;
    template<class Misfit>
    CHAIN Grow(int a, int b, int c, double leastCosine, const Misfit& misfit) const;

    const e3_MESH& mesh;
    const double rel_length_tol;
    const double cos_tol;
    e3_LARGEARRAY<uint32_t> faceStarts; // of each face's part of the corners, and the end
    e3_CORNERTABLE corners;             // of the faces, one after another
};
