// The icons' meshes. All are turned on a lathe: rings of corners around an axis, joined by bands of
// triangles and closed by fans, while the library is loaded.
#include "Graph/E3GCIcons.h"

#include <cmath>
#include <numbers>

namespace
{

using std::numbers::pi;

struct RING {
    int first; // vertex
    int sides; // 1 for a pole, the corner of a fan
    double radius;
    double height;
};

// Normals for the corners of a ring, or one for all of them.
struct NORMALS {
    int first;
    bool isOne = false;

    int At(int corner) const { return isOne ? first : first + corner; }
};

// Which way the lathe's axis points.
enum AXIS { ALONG_Z, ALONG_Y, ALONG_X };

template<int FaceCount, int VertexCount, int NormalCount> class Lathe
{
public:
    // start is the angle of each ring's first corner; stretch makes the rings oval.
    explicit Lathe(AXIS axis, double start = 0, double stretch = 1)
        : axis(axis), start(start), stretch(stretch)
    {
    }

    RING Ring(int sides, double radius, double height)
    {
        const RING ring{vertexCount, sides, radius, height};
        for (int i = 0; i < sides; ++i)
            Put(vertices[vertexCount++], radius * std::cos(Angle(i, sides)) * stretch,
                radius * std::sin(Angle(i, sides)), height);
        return ring;
    }

    RING Pole(double height) { return Ring(1, 0, height); }

    // Leaning outward and up; smooth shading needs the mean of the neighbouring bands.
    NORMALS RingNormals(int sides, double outward, double up)
    {
        const NORMALS normals{normalCount};
        for (int i = 0; i < sides; ++i) {
            const double x = outward * std::cos(Angle(i, sides)) / stretch;
            const double y = outward * std::sin(Angle(i, sides));
            const double length = std::sqrt(x * x + y * y + up * up);
            Put(this->normals[normalCount++], x / length, y / length, up / length);
        }
        return normals;
    }

    NORMALS FlatNormal(double up)
    {
        const NORMALS normals{normalCount, true};
        Put(this->normals[normalCount++], 0, 0, up);
        return normals;
    }

    // Across the surface from one ring to the next higher one.
    NORMALS RingNormals(const RING& ring, const RING& low, const RING& high)
    {
        return RingNormals(ring.sides, high.height - low.height, low.radius - high.radius);
    }

    // Rings of any two numbers of sides; a pole makes it a fan.
    void Band(const RING& low, NORMALS lowNormals, const RING& high, NORMALS highNormals)
    {
        const int lowSteps = low.sides > 1 ? low.sides : 0;
        const int highSteps = high.sides > 1 ? high.sides : 0;
        for (int i = 0, j = 0; i < lowSteps || j < highSteps;) {
            const bool isLow =
                j == highSteps || (i < lowSteps && (i + 1) * highSteps <= (j + 1) * lowSteps);
            const int l = i % low.sides, h = j % high.sides;
            if (isLow) {
                const int next = ++i % low.sides;
                Face(low, l, lowNormals, low, next, lowNormals, high, h, highNormals);
            } else {
                const int next = ++j % high.sides;
                Face(low, l, lowNormals, high, next, highNormals, high, h, highNormals);
            }
        }
    }

    // A fan around a pole above the ring. Its faces start with the pole.
    void Cap(const RING& pole, NORMALS poleNormal, const RING& ring, NORMALS normals)
    {
        for (int i = 0; i < ring.sides; ++i)
            Face(pole, 0, poleNormal, ring, i, normals, ring, (i + 1) % ring.sides, normals);
    }

    // A fan whose tip takes the normal of each side, so that it stays sharp.
    void Cone(const RING& ring, NORMALS normals, const RING& tip)
    {
        for (int i = 0; i < ring.sides; ++i) {
            const int next = (i + 1) % ring.sides;
            const int first = tip.height > ring.height ? i : next;
            Face(ring, first, normals, ring, i + next - first, normals, tip, 0,
                 {normals.At(i), true});
        }
    }

    // A flat lid over a ring, without a corner in the middle.
    void Lid(const RING& ring, NORMALS normals)
    {
        for (int i = 1; i + 1 < ring.sides; ++i)
            Face(ring, 0, normals, ring, i, normals, ring, i + 1, normals);
    }

    // Numbers the normals in the order in which the faces use them.
    void SortNormals()
    {
        const Lathe unsorted = *this;
        int places[NormalCount] = {}; // from 1
        int count = 0;
        for (auto& face : faces) {
            for (int k = 3; k < 6; ++k) {
                int& place = places[face[k]];
                if (!place) {
                    for (int i = 0; i < 3; ++i)
                        normals[count][i] = unsorted.normals[face[k]][i];
                    place = ++count;
                }
                face[k] = static_cast<unsigned char>(place - 1);
            }
        }
    }

    unsigned char faces[FaceCount][6] = {};
    float vertices[VertexCount][3] = {};
    float normals[NormalCount][3] = {};

private:
    double Angle(int corner, int sides) const { return start + 2 * pi * corner / sides; }

    void Put(float (&out)[3], double across1, double across2, double along) const
    {
        const int first = axis == ALONG_Z ? 0 : axis == ALONG_Y ? 2 : 1;
        out[first] = static_cast<float>(across1);
        out[(first + 1) % 3] = static_cast<float>(across2);
        out[(first + 2) % 3] = static_cast<float>(along);
    }

    void Face(const RING& a, int i, NORMALS na, const RING& b, int j, NORMALS nb, const RING& c,
              int k, NORMALS nc)
    {
        auto& face = faces[faceCount++];
        face[0] = static_cast<unsigned char>(a.first + i);
        face[1] = static_cast<unsigned char>(b.first + j);
        face[2] = static_cast<unsigned char>(c.first + k);
        face[3] = static_cast<unsigned char>(na.At(i));
        face[4] = static_cast<unsigned char>(nb.At(j));
        face[5] = static_cast<unsigned char>(nc.At(k));
    }

    AXIS axis;
    double start;
    double stretch;
    int faceCount = 0;
    int vertexCount = 0;
    int normalCount = 0;
};

// A ball: from the pole at +z down.
auto MakeSphere()
{
    constexpr int RINGS = 6, SIDES = 14;
    Lathe<168, 86, 86> mesh(ALONG_Z, pi / 2);
    RING upper = mesh.Pole(1);
    NORMALS upperNormals = mesh.FlatNormal(1);
    for (int k = 1; k <= RINGS; ++k) {
        const double sine = std::sin(pi * k / 7), cosine = std::cos(pi * k / 7);
        const RING ring = mesh.Ring(SIDES, sine, cosine);
        const NORMALS normals = mesh.RingNormals(SIDES, sine, cosine);
        if (k == 1)
            mesh.Cap(upper, upperNormals, ring, normals);
        else
            mesh.Band(ring, normals, upper, upperNormals);
        upper = ring;
        upperNormals = normals;
    }
    const RING pole = mesh.Pole(-1);
    mesh.Band(pole, mesh.FlatNormal(-1), upper, upperNormals);
    return mesh;
}

// A glass bulb from the top down, smooth all over, then its socket: the last 44 faces.
auto MakeBulb()
{
    constexpr int SIDES = 16;
    struct {
        double radius, height, outward, up;
    } constexpr GLASS[] = {
        {0.1384, 0.469, 0.40, 0.92},  {0.270, 0.380, 0.76, 0.65},  {0.3263, 0.250, 1.00, 0.05},
        {0.312, 0.150, 0.96, -0.27},  {0.250, 0.020, 0.90, -0.43}, {0.170, -0.150, 0.97, -0.25},
        {0.130, -0.290, 0.75, -0.65},
    };
    Lathe<268, 138, 151> mesh(ALONG_Z, -pi / 2);
    RING upper = mesh.Pole(0.5);
    const RING bottom = mesh.Pole(-0.3152);
    NORMALS upperNormals = mesh.FlatNormal(1);
    for (const auto& profile : GLASS) {
        const RING ring = mesh.Ring(SIDES, profile.radius, profile.height);
        const NORMALS normals = mesh.RingNormals(SIDES, profile.outward, profile.up);
        mesh.Band(ring, normals, upper, upperNormals);
        upper = ring;
        upperNormals = normals;
    }
    mesh.Band(bottom, mesh.FlatNormal(-1), upper, upperNormals);

    const RING end = mesh.Pole(-0.5);
    const RING foot = mesh.Ring(9, 0.085, -0.470);
    const RING neck = mesh.Ring(13, 0.135, -0.200);
    const RING lid = mesh.Pole(-0.200);
    const NORMALS footNormals = mesh.RingNormals(9, 0.9, -0.4);
    mesh.Band(end, mesh.FlatNormal(-1), foot, footNormals);
    mesh.Band(foot, footNormals, neck, mesh.RingNormals(neck, foot, neck));
    mesh.Band(neck, mesh.RingNormals(13, 0, 1), lid, mesh.FlatNormal(1));
    mesh.SortNormals();
    return mesh;
}

auto MakeArrow()
{
    constexpr double SHAFT = 0.098, HEAD = 0.1423, NECK = 0.276;
    Lathe<120, 64, 50> mesh(ALONG_Y);
    const NORMALS back = mesh.FlatNormal(-1), front = mesh.FlatNormal(1);
    const RING end = mesh.Pole(-0.5), low = mesh.Ring(12, SHAFT, -0.5);
    const RING high = mesh.Ring(12, SHAFT, NECK), inside = mesh.Pole(NECK);
    const NORMALS side = mesh.RingNormals(12, 1, 0);
    mesh.Band(end, back, low, back);
    mesh.Band(low, side, high, side);
    mesh.Band(high, front, inside, front);

    const RING base = mesh.Pole(NECK), rim = mesh.Ring(36, HEAD, NECK), tip = mesh.Pole(0.5);
    mesh.Band(base, back, rim, back);
    mesh.Cone(rim, mesh.RingNormals(rim, rim, tip), tip);
    return mesh;
}

// A flat round lamp that shines towards -x: the shell, the lens, the reflector around it.
auto MakeLamp()
{
    Lathe<185, 87, 101> mesh(ALONG_X);
    const RING rim = mesh.Ring(31, 0.5, 0), shell1 = mesh.Ring(12, 0.34, 0.15);
    const RING shell2 = mesh.Ring(8, 0.16, 0.215), top = mesh.Pole(0.2325);
    const RING lens1 = mesh.Ring(17, 0.36, -0.06), lens2 = mesh.Ring(17, 0.24, -0.19);
    const RING bottom = mesh.Pole(-0.2325);

    mesh.Band(rim, mesh.RingNormals(rim, rim, shell1), shell1,
              mesh.RingNormals(shell1, rim, shell1));
    const NORMALS shellNormals = mesh.RingNormals(shell2, shell1, top);
    mesh.Band(shell1, mesh.RingNormals(shell1, shell1, shell2), shell2, shellNormals);
    mesh.Band(shell2, shellNormals, top, mesh.FlatNormal(1));
    mesh.Lid(lens1, mesh.FlatNormal(1));

    const NORMALS lensNormals = mesh.RingNormals(lens2, bottom, lens1);
    mesh.Band(lens2, lensNormals, lens1, mesh.RingNormals(lens1, lens2, lens1));
    mesh.Band(bottom, mesh.FlatNormal(-1), lens2, lensNormals);
    const NORMALS reflector = mesh.FlatNormal(-1);
    mesh.Band(lens1, reflector, rim, reflector);
    return mesh;
}

// A disc with a cone standing on it.
auto MakeBeam()
{
    constexpr int SIDES = 16;
    constexpr double DISC = 0.3635, LOW = -0.5, HIGH = -0.432, CONE = 0.17, COLLAR = -0.36;
    Lathe<112, 52, 51> mesh(ALONG_Z);
    const RING low = mesh.Ring(SIDES, DISC, LOW), high = mesh.Ring(SIDES, DISC, HIGH);
    const RING foot = mesh.Ring(SIDES, CONE, COLLAR);
    const RING bottom = mesh.Pole(LOW), top = mesh.Pole(HIGH);
    const RING inside = mesh.Pole(COLLAR), tip = mesh.Pole(0.5);
    const NORMALS side = mesh.RingNormals(SIDES, 1, 0);
    const NORMALS down = mesh.FlatNormal(-1), up = mesh.FlatNormal(1);

    mesh.Band(low, side, high, side);
    mesh.Band(bottom, down, low, down);
    mesh.Band(high, up, top, up);
    mesh.Cone(foot, mesh.RingNormals(foot, top, foot), top);
    mesh.Cone(foot, mesh.RingNormals(foot, foot, tip), tip);
    const NORMALS base = mesh.FlatNormal(-1);
    mesh.Band(inside, base, foot, base);
    return mesh;
}

// An oval body that looks along +y, with its lens in front.
auto MakeCamera()
{
    constexpr double WIDTH = 0.1138, HEIGHT = 0.2662;
    struct {
        int sides;
        double radius, height;
    } constexpr BODY[] = {
        {12, WIDTH, -0.5}, {12, WIDTH, 0.1}, {12, 0.1, 0.14},
        {12, 0.09, 0.18},  {7, 0.085, 0.2},  {7, 0.075, 0.5},
    };
    Lathe<124, 64, 119> mesh(ALONG_Y, 0, HEIGHT / WIDTH);
    RING lower = mesh.Pole(-0.5);
    NORMALS lowerNormals = mesh.FlatNormal(-1);
    for (int i = 0; i < 6; ++i) {
        const RING ring = mesh.Ring(BODY[i].sides, BODY[i].radius, BODY[i].height);
        const NORMALS below = mesh.RingNormals(ring, lower, ring);
        mesh.Band(lower, lowerNormals, ring, below);
        // Edges are sharp but for the lens.
        if (i < 5) {
            const RING next{0, 0, BODY[i + 1].radius, BODY[i + 1].height};
            lowerNormals = mesh.RingNormals(ring, ring, next);
        } else {
            lowerNormals = below;
        }
        lower = ring;
    }
    const RING front = mesh.Pole(0.5);
    mesh.Band(lower, lowerNormals, front, mesh.FlatNormal(1));
    return mesh;
}

const auto BULB = MakeBulb();
const auto ARROW = MakeArrow();
const auto LAMP = MakeLamp();
const auto BEAM = MakeBeam();
const auto CAMERA = MakeCamera();
const auto SPHERE = MakeSphere();

} // namespace

const unsigned char (&face_indicies_point)[268][6] = BULB.faces;
const float (&verticies_point)[138][3] = BULB.vertices;
const float (&normals_point)[151][3] = BULB.normals;

const unsigned char (&face_indicies_infinite)[120][6] = ARROW.faces;
const float (&verticies_infinite)[64][3] = ARROW.vertices;
const float (&normals_infinite)[50][3] = ARROW.normals;

const unsigned char (&face_indicies_spot)[185][6] = LAMP.faces;
const float (&verticies_spot)[87][3] = LAMP.vertices;
const float (&normals_spot)[101][3] = LAMP.normals;

const unsigned char (&face_indicies_dir)[112][6] = BEAM.faces;
const float (&vertices_dir)[52][3] = BEAM.vertices;
const float (&normals_dir)[51][3] = BEAM.normals;

const unsigned char (&face_camera)[124][6] = CAMERA.faces;
const float (&verticies_camera)[64][3] = CAMERA.vertices;
const float (&normals_camera)[119][3] = CAMERA.normals;

const unsigned char (&SPHERE_face_indicies)[168][6] = SPHERE.faces;
const float (&SPHERE_vertices)[86][3] = SPHERE.vertices;
const float (&SPHERE_normals)[86][3] = SPHERE.normals;
