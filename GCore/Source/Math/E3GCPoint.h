// Points, vectors, colours (r, g, b), Euler angles and scale factors: plain sequences of their
// components, so that arrays of them are packed element after element. POINT3D is the engine's
// everyday type; _point3d serves where single precision is too coarse (pick rays, cameras).
// Operators work in the precision of their type.
#pragma once

class e3_STREAM;
struct QUAT;

struct POINT2D {
    float x = 0, y = 0;

    constexpr POINT2D() = default;
    constexpr POINT2D(float x, float y) : x(x), y(y) {}

    constexpr bool operator==(const POINT2D&) const = default;
};

struct _point2d {
    double x = 0, y = 0;

    constexpr _point2d() = default;
    constexpr _point2d(double x, double y) : x(x), y(y) {}
    constexpr _point2d(const POINT2D& p) : x(p.x), y(p.y) {}

    constexpr bool operator==(const _point2d&) const = default;
};

struct _point3d;

struct POINT3D {
    float x = 0, y = 0, z = 0;

    constexpr POINT3D() = default;
    constexpr POINT3D(float x, float y, float z) : x(x), y(y), z(z) {}
    constexpr explicit POINT3D(const _point3d& p);

    // The angles from which MATRIX3D::SetRotate rebuilds the quaternion's rotation. Not the reverse
    // of QUAT(const POINT3D&), which negates the Y angle.
    explicit POINT3D(const QUAT& q);

    constexpr bool operator==(const POINT3D&) const = default;

    constexpr float& operator[](int axis) { return axis == 0 ? x : axis == 1 ? y : z; }
    constexpr float operator[](int axis) const { return axis == 0 ? x : axis == 1 ? y : z; }

    float Length() const;
    POINT3D& Normalize();   // the zero vector becomes (0, 0, 1)
    void Round(float step); // to multiples of step, halves away from zero
    void Limit(float min, float max);
    POINT3D&(ABS)(); // GLib has a macro of this name; parentheses keep it out

    // Reorders the components: 1 (x, z, y), 2 (y, x, z), 3 (y, z, x), 4 (z, x, y), 5 (z, y, x);
    // any other mode changes nothing.
    void Swap(int mode);

    // Three floats, in a chunk of their own when id is not 0. Answer 1 or E3_FAILED.
    int Save(e3_STREAM* stream, unsigned short id) const;
    int Load(e3_STREAM* stream);

    // A direction packed into 32 bits: the azimuth step in the low half, the polar step in the high
    // half, both 0 to steps (1 to 65535). The length of the vector doesn't matter.
    unsigned int EncodeNormal(unsigned int steps) const;
    void DecodeNormal(unsigned int packed, unsigned int steps);
};

struct _point3d {
    double x = 0, y = 0, z = 0;

    constexpr _point3d() = default;
    constexpr _point3d(double x, double y, double z) : x(x), y(y), z(z) {}
    constexpr _point3d(const POINT3D& p) : x(p.x), y(p.y), z(p.z) {}

    constexpr bool operator==(const _point3d&) const = default;

    constexpr double& operator[](int axis) { return axis == 0 ? x : axis == 1 ? y : z; }
    constexpr double operator[](int axis) const { return axis == 0 ? x : axis == 1 ? y : z; }

    double Length() const;
    _point3d& Normalize();
    void Round(double step);
    void Limit(double min, double max);
    _point3d&(ABS)();
};

struct POINT4D {
    float x = 0, y = 0, z = 0, w = 0;

    constexpr POINT4D() = default;
    constexpr POINT4D(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}

    constexpr bool operator==(const POINT4D&) const = default;
};

constexpr POINT3D::POINT3D(const _point3d& p)
    : x(static_cast<float>(p.x)), y(static_cast<float>(p.y)), z(static_cast<float>(p.z))
{
}

// Rounds a value to a multiple of step, halves away from zero; a step that isn't above 0 leaves it.
void _round(double& v, double step);
void _round(float& v, float step);

constexpr POINT2D operator+(const POINT2D& a, const POINT2D& b) { return {a.x + b.x, a.y + b.y}; }
constexpr POINT2D operator-(const POINT2D& a, const POINT2D& b) { return {a.x - b.x, a.y - b.y}; }
constexpr POINT2D operator*(const POINT2D& a, float k) { return {a.x * k, a.y * k}; }

constexpr _point2d operator+(const _point2d& a, const _point2d& b)
{
    return {a.x + b.x, a.y + b.y};
}
constexpr _point2d operator-(const _point2d& a, const _point2d& b)
{
    return {a.x - b.x, a.y - b.y};
}
constexpr _point2d operator*(const _point2d& a, double k) { return {a.x * k, a.y * k}; }

constexpr POINT3D operator-(const POINT3D& a) { return {-a.x, -a.y, -a.z}; }
constexpr POINT3D operator+(const POINT3D& a, const POINT3D& b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr POINT3D operator-(const POINT3D& a, const POINT3D& b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr POINT3D operator*(const POINT3D& a, float k) { return {a.x * k, a.y * k, a.z * k}; }
constexpr POINT3D operator/(const POINT3D& a, float k) { return {a.x / k, a.y / k, a.z / k}; }
constexpr POINT3D& operator+=(POINT3D& a, const POINT3D& b) { return a = a + b; }
constexpr POINT3D& operator-=(POINT3D& a, const POINT3D& b) { return a = a - b; }
constexpr POINT3D& operator*=(POINT3D& a, float k) { return a = a * k; }
constexpr POINT3D& operator/=(POINT3D& a, float k) { return a = a / k; }
constexpr float Dot(const POINT3D& a, const POINT3D& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr POINT3D Cross(const POINT3D& a, const POINT3D& b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

constexpr _point3d operator-(const _point3d& a) { return {-a.x, -a.y, -a.z}; }
constexpr _point3d operator+(const _point3d& a, const _point3d& b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr _point3d operator-(const _point3d& a, const _point3d& b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr _point3d operator*(const _point3d& a, double k) { return {a.x * k, a.y * k, a.z * k}; }
constexpr _point3d operator/(const _point3d& a, double k) { return {a.x / k, a.y / k, a.z / k}; }
constexpr _point3d& operator+=(_point3d& a, const _point3d& b) { return a = a + b; }
constexpr _point3d& operator-=(_point3d& a, const _point3d& b) { return a = a - b; }
constexpr _point3d& operator*=(_point3d& a, double k) { return a = a * k; }
constexpr _point3d& operator/=(_point3d& a, double k) { return a = a / k; }
constexpr double Dot(const _point3d& a, const _point3d& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr _point3d Cross(const _point3d& a, const _point3d& b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
