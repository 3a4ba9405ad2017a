// How a number of an FBX file changes with time.
#pragma once

#include "FbxFile.h"

#include <span>
#include <vector>

constexpr double FBXSECOND = 46186158000; // of the files' clock

class FBXCURVE
{
public:
    FBXCURVE(const FBXNODE& from, double still, bool isAngle); // in degrees

    double At(double time) const; // seconds

    // Who goes straight from one to the next follows all curves nearly.
    static std::vector<double> GetTimes(std::span<const FBXCURVE> curves, double start, double end);

private:
    struct KEY {
        double time, value;
        int flags;
        double out, in; // slopes: its own, and where the next key is reached
    };

    double GetSlope(size_t key) const;
    double GetStraightSlope(size_t key) const
    {
        return (keys[key + 1].value - keys[key].value) / (keys[key + 1].time - keys[key].time);
    }
    void AddTimes(std::vector<double>& times) const;

    std::vector<KEY> keys;
    bool isAngle;
};
