// Triangulates the outlines of letters. For the host's thread only: the working tables are shared.
#pragma once

namespace v4c_char_tesselator
{

// The outer contour comes first and runs counter-clockwise, then the holes, clockwise; none repeats
// its first point. Vertices are numbered from 1 through all contours, vertices[0] isn't read.
// Answers how many triangles were written: with n vertices and h holes n + 2h - 2, for which there
// must be room, or 0 for contours that can't be triangulated, such as crossing ones or more than
// 1999 vertices.
int triangulate_polygon(int contour_count, const int* contour_sizes, const double (*vertices)[2],
                        int (*triangles)[3]);

// In the polygon of the last triangulation.
bool is_point_inside_polygon(const double* point);

} // namespace v4c_char_tesselator
