// The bodies of buildings: swept profiles, faces, and what is cut from them.
#pragma once

#include "IfcCurve.h"

#include <unordered_map>

class IFCSHAPES
{
public:
    explicit IFCSHAPES(const STEPFILE& file) : curves(file), file(file) {}

    // In the material of the solid, unless the item has one of its own.
    void Add(SOLID& solid, const STEPENTITY& item, uint32_t level = 0);

    // A shape is a list of items.
    std::vector<const STEPENTITY*> GetItems(const STEPENTITY& shape) const
    {
        return file.GetAll(shape.Split()[3]);
    }
    void AddItems(SOLID& solid, const STEPENTITY& shape, uint32_t level = 0);

    // One by one, also of shapes in it: as one, they would leave a wall where they touch.
    std::vector<SOLID> GetBodies(const STEPENTITY& shape, uint32_t level = 0);

    // An item can be a whole shape, which stands in many places.
    struct MAPPED {
        const STEPENTITY& shape;
        MATRIX place;
    };
    MAPPED GetMapped(const STEPENTITY& item) const;

    IFCCURVES curves;
    std::unordered_map<uint64_t, uint32_t> materials; // of items that have one

    struct COLORS {
        std::vector<uint32_t> materials, faces; // these count from 1
    };
    std::unordered_map<uint64_t, COLORS> colors; // of lists of faces
    bool isPartial = false;                      // some items can't be read

private:
    using RINGS = std::vector<std::vector<PATH>>;

    void AddSolid(SOLID& solid, const STEPENTITY& item, uint32_t level);
    bool AddSweep(SOLID& solid, const STEPENTITY& item) const;
    RINGS GetRings(const STEPENTITY& item, const STEPENTITY& section, MATRIX& place) const;
    RINGS GetTurned(const std::vector<PATH>& profile, const STEPENTITY& axis, double turn) const;
    static RINGS GetPipe(const std::vector<PATH>& contours, const PATH& path, const VECTOR& x);

    std::vector<PATH> GetEdges(const STEPENTITY& bound) const;
    void AddFace(SOLID& solid, const STEPENTITY& face);
    void AddCurvedFace(SOLID& solid, const std::vector<const STEPENTITY*>& bounds,
                       const STEPENTITY& surface, bool isForward);
    void AddFaceList(SOLID& solid, const STEPENTITY& list) const;
    void AddBoolean(SOLID& solid, const STEPENTITY& item, uint32_t level);
    SOLID GetHalfSpace(const STEPENTITY& item, const SOLID& other);

    const STEPFILE& file;
    size_t count = 0; // of items
};
