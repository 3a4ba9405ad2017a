// IFC 4 tells some things in other ways than IFC 2x3, which is all that Assimp knows. So its files
// are told in the older way first.
#pragma once

#include <span>

// Other files stay as they are.
std::span<const char> ReadIfc(std::span<const char> text);

// In metres, of lengths whose unit Assimp leaves out: feet and inches. Else 1.
float GetIfcUnit(std::span<const char> text);
