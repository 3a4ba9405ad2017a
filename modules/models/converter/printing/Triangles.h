// The triangles of a part in files for 3D printing. Their vertices are shared, or should be.
#pragma once

#include "Faces.h"
#include "Looks.h"
#include "Mesh/E3GCNumbering.h"

#include <array>
#include <iterator>

class TRIANGLES
{
public:
    using CORNERS = std::array<uint32_t, 3>;

    explicit TRIANGLES(e3_LARGEARRAY<POINT3D>&& vertices)
    {
        std::ranges::transform(vertices, vertices.begin(), WithCleanZeros);
        e3_NUMBERING welded = e3Number(vertices.data(), uint32_t(vertices.size()));
        e3_LARGEARRAY<POINT3D> points(welded.firsts.size());
        std::ranges::transform(welded.firsts, points.begin(),
                               [&](uint32_t i) { return vertices[i]; });
        mesh.points.elements = Keep(std::move(points));
        places = std::move(welded.numbers);
    }

    // One that lacks a vertex, or lies in fewer than three places, is left out.
    void Add(const CORNERS& vertices, const CORNERS& itsLooks)
    {
        const auto place = [&](uint32_t vertex) { return places[vertex]; };
        if (std::ranges::max(vertices) >= places.size() || CountPlaces(vertices, place) < 3)
            return;
        std::ranges::transform(vertices, std::back_inserter(corners), place);
        looks.insert(looks.end(), itsLooks.begin(), itsLooks.end());
    }

    MODELMESH MakeMesh(LOOKS& all)
    {
        static constexpr uint32_t THREE = 3;
        mesh.sizes = std::span(&THREE, corners.empty() ? 0 : 1);
        mesh.points.corners = Keep(std::move(corners));
        all.Set(mesh, looks);
        return std::move(mesh);
    }

private:
    MODELMESH mesh;
    e3_LARGEARRAY<uint32_t> places; // which point each vertex is
    e3_LARGEARRAY<uint32_t> corners, looks;
};
