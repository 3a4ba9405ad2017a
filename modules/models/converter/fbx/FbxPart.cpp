#include "FbxPart.h"

#include "common/Saturate.h"

#include <algorithm>
#include <numbers>

FBXPART::PROPERTY FBXPART::Find(std::string_view name)
{
    constexpr std::string_view NAMES[COUNT] = {
        "Lcl Translation", "Lcl Rotation",         "Lcl Scaling",       "RotationOffset",
        "RotationPivot",   "ScalingOffset",        "ScalingPivot",      "PreRotation",
        "PostRotation",    "GeometricTranslation", "GeometricRotation", "GeometricScaling",
        "RotationOrder",   "RotationActive"};
    return PROPERTY(std::ranges::find(NAMES, name) - NAMES);
}

void FBXPART::Read(const FBXNODE& node)
{
    for (const FBXNODE& from : node["Properties70"].children)
        if (const PROPERTY property = Find(from.GetText(0)); property != COUNT)
            for (unsigned axis = 0; axis < 3; ++axis)
                values[property][axis] = from.GetNumber(FBXPROPERTYVALUE + axis);
}

aiQuaterniont<double> FBXPART::GetTurn(PROPERTY property, int order) const
{
    constexpr double DEGREE = std::numbers::pi / 180;
    constexpr unsigned ORDERS[][3] = {{0, 1, 2}, {0, 2, 1}, {1, 2, 0},
                                      {1, 0, 2}, {2, 0, 1}, {2, 1, 0}}; // the first axis first
    aiQuaterniont<double> turn;
    for (const unsigned axis : ORDERS[order > 0 && order < int(std::size(ORDERS)) ? order : 0]) {
        aiVector3t<double> about;
        about[axis] = 1;
        turn = aiQuaterniont<double>(about, values[property][axis] * DEGREE) * turn;
    }
    return turn;
}

// T * Roff * Rp * Rpre * R * Rpost^-1 * Rp^-1 * Soff * Sp * S * Sp^-1
FBXPLACE FBXPART::GetPlace() const
{
    FBXPLACE place{values[SCALING], GetTurn(ROTATION), {}};
    if (values[ROTATIONACTIVE].x != 0)
        place.turn = GetTurn(PREROTATION) *
                     GetTurn(ROTATION, Saturate<int>(values[ROTATIONORDER].x)) *
                     GetTurn(POSTROTATION).Conjugate();
    place.position =
        values[TRANSLATION] + values[ROTATIONOFFSET] + values[ROTATIONPIVOT] +
        place.turn.Rotate(values[SCALINGOFFSET] + values[SCALINGPIVOT] - values[ROTATIONPIVOT] -
                          place.scale.SymMul(values[SCALINGPIVOT]));
    return place;
}

FBXPLACE FBXPART::GetMeshPlace() const
{
    return {values[MESHSCALING], GetTurn(MESHROTATION), values[MESHTRANSLATION]};
}
