// Bodies as lists of flat faces, which go round to the left as they are seen from outside.
#pragma once

#include "Curves.h"

#include <cstdint>
#include <span>
#include <vector>

struct SOLID {
    struct FACE {
        uint32_t first, size; // of its corners
        uint32_t material;
    };

    PATH corners; // of all faces, one after the other
    std::vector<FACE> faces;
    uint32_t material = 0; // of faces that are added

    std::span<const VECTOR> GetCorners(const FACE& face) const
    {
        return std::span(corners).subspan(face.first, face.size);
    }

    void Add(std::span<const VECTOR> outline);
    void AddWithHoles(const std::vector<PATH>& contours); // the outline is one of them

    // Walls between rings, which have the same contours: an outline to the left, and its holes to
    // the right. The first and the last ring become faces.
    void AddSweep(const std::vector<std::vector<PATH>>& rings);

    void Add(const SOLID& other, const MATRIX& matrix);
    void TurnOver();
    void LookOutwards(); // whichever way its faces went round
};

// Moves corners outwards into planes of the other solid's faces that are at most so far away.
void Align(SOLID& solid, SOLID& other, double distance);

enum class CUT : uint8_t { DIFFERENCE, INTERSECTION, UNION };

// Faces that the second solid doesn't touch stay whole. Lengths up to nothing don't count, such as
// what a hole leaves of a wall. False: it would take too long, and the first one stays as it is.
[[nodiscard]] bool Combine(CUT cut, SOLID& first, SOLID second, double nothing);
