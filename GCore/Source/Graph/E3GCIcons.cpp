/*
 * Paints icon meshes triangle by triangle, with the shade of each corner worked out on the
 * processor. PaintBall sizes and places the sphere mesh and hands it over as a single run of
 * faces. PaintSpecObject walks faces and colour runs side by side, so the run counts must add up
 * to the face count.
 */
#include "Graph/E3GCIcons.h"

#include "Graph/E3GCNode.h"
#include "Math/E3GCMatrix3d.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <cmath>
#include <iterator>

// The driver places the corners; only the normals are turned here, for the shading.
void PaintSpecObject(e3_VIEWPORT* viewport, const MREF* runs, const MATRIX3D& matrix,
                     const float (*vertices)[3], int, const unsigned char (*faces)[6],
                     int faceCount, const float (*normals)[3], bool bright)
{
    DRIVER3D* const driver = viewport->driver;
    const MATRIX3D& worldToView = viewport->lens->viewMatrix;
    const float brightness = bright ? 1 : 0.5f;

    driver->SetModelMatrix(&matrix);
    int painted = 0; // faces of the current run
    for (int i = 0; i < faceCount; ++i) {
        const POINT3D color = runs->color;
        POINT3D points[3], colors[3];
        for (int k = 0; k < 3; ++k) {
            const float(&vertex)[3] = vertices[faces[i][k]];
            const float(&normal)[3] = normals[faces[i][k + 3]];
            points[k] = {vertex[0], vertex[1], vertex[2]};
            const POINT3D toEye =
                worldToView
                    .VectorTransform(matrix.VectorTransform({normal[0], normal[1], normal[2]}))
                    .Normalize();
            // The absolute value shades a normal facing away like one facing the eye, and the
            // factor goes from 0.5 edge-on to 1. With z = -0.6 it is 0.8, or 0.4 when bright is
            // false.
            colors[k] = color * ((std::fabs(0.5f * toEye.z) + 0.5f) * brightness);
            colors[k].Limit(0, 1);
        }
        driver->DrawPolygon(points, colors, 3, 0, 0);
        // Steps on only while another face follows, so that runs never passes the last run: counts
        // 2 and 3 over 5 faces advance once, after the second face.
        if (++painted >= runs->count && i + 1 < faceCount) {
            ++runs;
            painted = 0;
        }
    }
    driver->SetModelMatrix(nullptr);
}

void e3_VIEWPORT::PaintBall(const POINT3D* position, const POINT3D* color)
{
    constexpr float RADIUS = 3; // pixels

    if (!driver || !lens || !cameraNode || !cameraNode->scene)
        return;
    const float size =
        TSCENE3D::CalcWidgetScaleFactor(this, *position, RADIUS) * cameraNode->scene->exportScale;
    MATRIX3D matrix;
    matrix.SetScale(POINT3D(size, size, size));
    matrix.Offset(*position);
    // A null color gives a yellow ball.
    const MREF run{color ? *color : POINT3D(1, 1, 0), int(std::size(SPHERE_face_indicies))};
    PaintSpecObject(this, &run, matrix, SPHERE_vertices, std::size(SPHERE_vertices),
                    SPHERE_face_indicies, std::size(SPHERE_face_indicies), SPHERE_normals, true);
}
