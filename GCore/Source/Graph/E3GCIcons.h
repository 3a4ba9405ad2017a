// The small built-in meshes by which lights, cameras and marker balls show in the view. They keep
// their size on screen: whoever paints one scales it by the world length of a few pixels.
#pragma once

#include "Math/E3GCPoint.h"

class e3_SCENE;
class e3_VIEWPORT;
class MATRIX3D;

// A run of consecutive faces of one colour. The runs of an icon cover all its faces.
struct MREF {
    POINT3D color;
    int count;
};

// Faces are three vertex indices, then three normal indices; normals have unit length.
extern const unsigned char (&face_indicies_point)[268][6];
extern const float (&verticies_point)[138][3];
extern const float (&normals_point)[151][3];

extern const unsigned char (&face_indicies_infinite)[120][6];
extern const float (&verticies_infinite)[64][3];
extern const float (&normals_infinite)[50][3];

extern const unsigned char (&face_indicies_spot)[185][6];
extern const float (&verticies_spot)[87][3];
extern const float (&normals_spot)[101][3];

extern const unsigned char (&face_indicies_dir)[112][6];
extern const float (&vertices_dir)[52][3];
extern const float (&normals_dir)[51][3];

extern const unsigned char (&face_camera)[124][6];
extern const float (&verticies_camera)[64][3];
extern const float (&normals_camera)[119][3];

extern const unsigned char (&SPHERE_face_indicies)[168][6];
extern const float (&SPHERE_vertices)[86][3];
extern const float (&SPHERE_normals)[86][3];

// Paints an icon through the viewport's driver, shaded by how its faces turn to the eye; at half
// the brightness when bright is false.
void PaintSpecObject(e3_VIEWPORT* viewport, const MREF* runs, const MATRIX3D& matrix,
                     const float (*vertices)[3], int vertexCount, const unsigned char (*faces)[6],
                     int faceCount, const float (*normals)[3], bool bright);

// The scene's bounds as icons need them; all 0 while the scene is empty.
struct SCENEBOX {
    explicit SCENEBOX(const e3_SCENE* scene);

    // Where a light from far away has its icon.
    POINT3D BesideScene(const POINT3D& direction, float distance) const;

    POINT3D center;
    float size = 0; // the largest extent
};
