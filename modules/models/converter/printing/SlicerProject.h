// What slicers keep beside the model of a 3MF file: names for its parts, and the colours of the
// filaments that print them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct SLICERPART {
    int id = 0;                 // of an object of the model; 0: some of its triangles
    uint32_t last = UINT32_MAX; // of these triangles; they follow those of the part before
    std::string name;
    std::string color;     // "#RRGGBB"; empty: not known
    bool isPrinted = true; // what isn't only changes how others are
    std::vector<SLICERPART> parts;
};

// The parts are the objects on the plate. There are none when this program's input isn't a project.
SLICERPART ReadSlicerProject();
