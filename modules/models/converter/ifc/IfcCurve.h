// Places, curves and profiles of buildings.
#pragma once

#include "Solid.h"
#include "StepFile.h"

class IFCCURVES
{
public:
    explicit IFCCURVES(const STEPFILE& file) : file(file) {}

    VECTOR GetPoint(std::string_view reference) const;
    VECTOR GetDirection(std::string_view reference, const VECTOR& otherwise) const; // of length 1
    MATRIX GetPlace(std::string_view reference) const;     // an axis placement
    MATRIX GetTransform(std::string_view reference) const; // with a scale

    PATH GetCurve(const STEPENTITY& curve, uint32_t level = 0) const;

    // The part between two points; the same ones are those of a whole circle.
    PATH GetCurve(const STEPENTITY& curve, const VECTOR& start, const VECTOR& end,
                  bool isForward) const;

    // The outline to the left, then its holes to the right; empty when it isn't known.
    std::vector<PATH> GetProfile(const STEPENTITY& profile, uint32_t level = 0) const;

    double degree = 1; // the file's unit of angles, in radians
    double metre = 1;  // its unit of lengths, in metres

    // The longest length that doesn't count: files often round to tenths of a millimetre.
    double GetNothing() const { return 1.5e-4 / metre; }

private:
    PATH GetIndexedCurve(const STEPVALUES& values) const;
    PATH GetSplineCurve(const STEPVALUES& values) const;
    PATH GetTrimmedCurve(const STEPVALUES& values) const;

    const STEPFILE& file;
};

// Of a flat path: the outline goes round to the left, holes to the right. The last corner isn't the
// first one again.
void CloseContour(PATH& path, bool isOutline);

// Of an arc. Long walls bend though they hardly turn: so the radius counts, if it's told, in
// metres.
int CountPieces(double turn, double radius = 0);
PATH MakeCircle(double radius);
MATRIX MakePlace(const VECTOR& origin, const VECTOR& z, const VECTOR& x);
