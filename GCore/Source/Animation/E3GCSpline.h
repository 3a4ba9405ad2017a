// A Kochanek-Bartels spline: a smooth curve through points at given times, shaped by the tension,
// continuity and bias at each of them. The class name is "TCB".
#pragma once

#include "Graph/E3GCInterface.h"
#include "Math/E3GCPoint.h"

#include <memory>
#include <vector>

class e3_TCB : public e3_EXTENSION
{
public:
    static e3_TCB* Create(); // null when memory runs out

    virtual int SetFlags(int) = 0;
    virtual void Clear() = 0;
    virtual int Count() = 0;

    // In the order of their times, before the first Interpolate. Answers the index.
    virtual int Add(float time, const POINT3D* point, float tension, float continuity,
                    float bias) = 0;

    // Before the first point and after the last the curve stands still. False without any points.
    virtual bool Interpolate(float time, POINT3D* out) = 0;
};

struct SPLINEKEY {
    float time;
    POINT3D point;
    float tension;
    float continuity;
    float bias;
};

// One segment: c0 + u (c1 + u (c2 + u c3)) for u from 0 to 1.
struct CubicPolynomial {
    POINT3D c0, c1, c2, c3;
    float start, end, range;
};

struct SplineInfo {
    std::vector<CubicPolynomial> segments;
    std::vector<float> lengths; // before each segment, and the whole at the end
    float totalLength = 0;
};

class TCB : public e3_TCB
{
public:
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override;
    int GetInterfaceVersion() override;
    int SetFlags(int) override;
    void Clear() override;
    int Count() override;
    int Add(float time, const POINT3D* point, float tension, float continuity, float bias) override;
    bool Interpolate(float time, POINT3D* out) override;

private:
    std::unique_ptr<SplineInfo> spline;
    std::vector<SPLINEKEY> keys; // until the spline is built
    int keyCount = 0;
};

// The first and the last key only shape the curve's ends: n keys give n - 3 segments.
SplineInfo* KB_PosInitialize(int n, const SPLINEKEY* keys);
void KB_PosTerminate(SplineInfo* spline);

// The point and its first two derivatives, at a time or at a length along the curve (_AL).
void KB_PosInterpolate0(const SplineInfo* spline, float time, POINT3D& out);
void KB_PosInterpolate1(const SplineInfo* spline, float time, POINT3D& out);
void KB_PosInterpolate2(const SplineInfo* spline, float time, POINT3D& out);
void KB_PosInterpolate0_AL(const SplineInfo* spline, float length, POINT3D& out);
void KB_PosInterpolate1_AL(const SplineInfo* spline, float length, POINT3D& out);
void KB_PosInterpolate2_AL(const SplineInfo* spline, float length, POINT3D& out);
float KB_PosLength(const SplineInfo* spline, float time); // from the start of the time's segment
float KB_PosTotalLength(const SplineInfo* spline);

// What they are made of. u goes from 0 to 1 within a segment, and i is the segment's index.
void InterpolateSingle0(float u, const CubicPolynomial& segment, POINT3D& out);
void InterpolateSingle1(float u, const CubicPolynomial& segment, POINT3D& out);
void InterpolateSingle2(float u, const CubicPolynomial& segment, POINT3D& out);
void ComputeIAndU(const SplineInfo* spline, float time, int& i, float& u);
float Speed(const CubicPolynomial& segment, float u);
float Length(const CubicPolynomial& segment, float u); // from the segment's start
void ComputeArcLength(SplineInfo* spline);
void InvertIntegral(const SplineInfo* spline, float length, int& i, float& u);
