/*
 * Builds a closed ring of side * side quads over side * side shared points, so that one number
 * sets the size of a mesh.
 */
#pragma once

#include "GCore.h"

#include <cmath>
#include <numbers>

// A torus of quads, side by side.
inline e3_PTR<TOBJ3D> MakeTorus(TSCENE3D* scene, uint32_t side)
{
    e3_PTR<TOBJ3D> mesh(new TOBJ3D(scene));
    mesh->CreatePoints(side * side, false);
    mesh->CreateFaces(side * side, 4, false);
    for (uint32_t i = 0; i < side; ++i)
        for (uint32_t k = 0; k < side; ++k) {
            const double a = 2 * std::numbers::pi * i / side, b = 2 * std::numbers::pi * k / side;
            // The tube has radius 1 around a circle of radius 3, so r runs from 2 to 4.
            const double r = 3 + cos(b);
            mesh->points[i * side + k] = POINT3D(_point3d(r * cos(a), r * sin(a), sin(b)));
            // The last row and column join the first: with side 707, 706 is followed by 0.
            const uint32_t nextI = (i + 1) % side, nextK = (k + 1) % side;
            const uint32_t corners[] = {i * side + k, nextI * side + k, nextI * side + nextK,
                                        i * side + nextK};
            std::copy_n(corners, 4, mesh->faces[i * side + k]);
        }
    return mesh;
}
