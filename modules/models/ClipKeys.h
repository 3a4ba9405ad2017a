// What clips hold, as files have it: keys between which everything changes evenly. Where the engine
// follows a spline, turns further or repeats, there is a key for each frame.
#pragma once

#include "GCore.h"
#include "Model.h"

#include <span>
#include <vector>

// All three lists have the same times.
struct NODEKEYS {
    std::vector<MODELKEY> positions, rotations, scales;
};

// Empty when the node stands in the clip as it does now.
NODEKEYS GetNodeKeys(e3_NODE& node, e3_MAINRANGE& clip);

using POINTS = std::vector<POINT3D>;

// How a mesh changes its shape in a clip; empty when it doesn't.
struct POSES {
    std::vector<float> times;
    std::vector<POINTS> points;
};

POSES GetPoses(TOBJ3D& mesh, e3_MAINRANGE& clip);

// Shapes from which all poses can be mixed, as few as possible: a pose is the rest, and for each
// shape its weight times the way there.
struct MIXTURES {
    std::vector<POINTS> shapes;
    std::vector<std::vector<float>> weights; // of each pose
};

MIXTURES FindShapes(const POINTS& rest, std::vector<POINTS> poses);
