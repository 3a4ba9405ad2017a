// How snapping looks at a mesh. Points, rays and lengths are in the mesh's own space. A triangle
// has the corners 0, 1 and 2, and the edges 1, 2 and 3, which begin at them.
#pragma once

#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCMesh.h"
#include "Tools/V4CSnapObserver.h"
#include "View/E3GCHitTest.h"

#include <memory>
#include <vector>

namespace v4csnap
{

// A triangle under the cursor, or beside it.
struct Pick {
    V4CSnapObserver& observer; // what may be found
    e3_NODE* node;
    TOBJ3D& mesh;
    MATRIX3D world; // of the node
    RAY3D ray;
    double aperture; // how far from the ray an edge may be
    POINT3D point;   // where the ray meets the mesh
    int triangle;
    double depth = 0;       // of the point, seen from an eye; 0 in parallel views
    bool onlyClear = false; // finds only clear edges

    // From the ray to an edge as it is seen, and to which place of it; infinite when it isn't seen.
    float DistanceTo(int edge, POINT3D* place = nullptr) const;
    float DistanceTo(const POINT3D& place) const;
    bool IsNear(int edge) const { return DistanceTo(edge) < aperture; }
    bool IsClear(int edge) const; // a border, a strong bend or broken shading
    bool IsSeen() const;          // false for the back of a triangle with one side
};

// --- The mesh. Triangles and points that don't exist count as point 0, or the origin.
int GetFaceVertexIndex(const e3_MESH& mesh, int triangle, int corner);
void GetVertices(const e3_MESH& mesh, int triangle, int edge, int& from, int& to);
POINT3D GetMeshPoint(const e3_MESH& mesh, int point);
POINT3D GetPoint(const e3_MESH& mesh, int triangle, int corner);
POINT3D GetNormal(const e3_MESH& mesh, int triangle, int corner); // smoothed
POINT3D GetMeshFaceNormal(const e3_MESH& mesh, int triangle);     // away from who sees the front

// Those that have all the points, in rising order.
std::vector<int> TrianglesAt(TOBJ3D& mesh, std::initializer_list<int> points);

std::vector<int> TrianglesNear(const Pick& pick); // within its aperture; of very many the nearer

// The first other triangle with the edge, and which of its own it is; -1 at a border.
int FindAdjacentTriangle(TOBJ3D& mesh, int triangle, int edge, int* neighbourEdge = nullptr);

// Where the straight line from one point through a vertex goes on along an edge, other than to the
// excluded point; -1: nowhere.
int FindColinearEdge(TOBJ3D& mesh, int exclude, int vertex, int from);

float RayPointDistance(const RAY3D& ray, const POINT3D& point); // of its whole line

// --- The finders. Each answers null when it finds nothing. The first two tell which edge of the
// triangle led them.
std::unique_ptr<V4CSnap> GetLinearEdgeSnap(const Pick& pick, int& edge);
std::unique_ptr<V4CSnap> GetCircularEdgeSnap(const Pick& pick, int& edge);

// The outline of a surface, in orthographic views. No setting of the user asks for it.
std::unique_ptr<V4CSnap> GetSilhouetteSnap(const Pick& pick);

// Finds the circle of an arc's polyline, in its own plane or in one with the given normal. False
// where there is none; then the arc stays as it is.
bool InterpolateCircularPolyline(V4CSnapCirArc& arc, const POINT3D* planeNormal);

} // namespace v4csnap
