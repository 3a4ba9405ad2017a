// Most formats have one vertex for all that a corner of a face has. Here equal points, normals and
// texture points become one each.
#pragma once

#include "Faces.h"
#include "Foundation/E3GCWorkers.h"
#include "Mesh/E3GCNumbering.h"
#include "Model.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

// What bones and shapes do with each vertex, as a number; empty when there are none.
struct MOVES {
    size_t vertices = 0;
    std::vector<uint32_t> hashes;

    void Mix(uint32_t vertex, uint64_t what, const std::array<float, 3>& how)
    {
        hashes.resize(vertices);
        struct {
            uint64_t what;
            std::array<float, 3> how;
            uint32_t before;
        } const next = {what, how, hashes[vertex]};
        hashes[vertex] = uint32_t(e3HashBits(next));
    }
};

class WELDER
{
public:
    // Vertices of one place become one point, unless they part when the mesh moves, as lips do.
    WELDER(MODELMESH& mesh, const e3_LARGEARRAY<POINT3D>& all, const MOVES& moves) : mesh(mesh)
    {
        if (moves.hashes.empty()) {
            places = Weld(all, mesh.points);
            return;
        }
        struct POINT {
            POINT3D place;
            uint32_t moves;
        };
        e3_LARGEARRAY<POINT> points(all.size());
        for (size_t i = 0; i < all.size(); ++i)
            points[i] = {all[i], moves.hashes[i]};
        MODELCHANNEL<POINT> welded;
        places = Weld(points, welded);
        e3_LARGEARRAY<POINT3D> kept(welded.elements.size());
        std::ranges::transform(welded.elements, kept.begin(), &POINT::place);
        mesh.points.elements = Keep(std::move(kept));
    }

    void Reserve(size_t faces)
    {
        vertices.reserve(3 * faces);
        sizes.reserve(faces);
        materials.reserve(faces);
    }

    // Faces that lie in fewer places than their kind needs are left out, and so are single points:
    // these stay as points of the mesh. Corners count from the first vertex of their part.
    void AddFace(std::span<const uint32_t> corners, uint32_t first, uint32_t material)
    {
        if (corners.size() > MOSTCORNERS) {
            AddLargeFace(corners, first, material);
            return;
        }
        const auto place = [&](uint32_t corner) { return places[first + corner]; };
        const int count = CountPlaces(corners, place);
        if (corners.size() == 2 && count == 2) {
            lines.insert(lines.end(), {first + corners[0], first + corners[1]});
            lineMaterials.push_back(material);
        } else if (count == 3) {
            for (const uint32_t corner : corners)
                vertices.push_back(first + corner);
            sizes.push_back(uint32_t(corners.size()));
            materials.push_back(material);
        }
    }

    void EndFaces()
    {
        SetCorners(mesh.points, places);
        mesh.sizes = KeepValues(std::move(sizes));
        mesh.materials = KeepValues(std::move(materials));
        e3_LARGEARRAY<uint32_t> ends(lines.size());
        std::ranges::transform(lines, ends.begin(), [&](uint32_t i) { return places[i]; });
        mesh.lines = Keep(std::move(ends));
        mesh.lineMaterials = KeepValues(std::move(lineMaterials));
    }

    // After the faces. Without them each point has a value of its own.
    template<class Element>
    void AddChannel(MODELCHANNEL<Element>& channel, const e3_LARGEARRAY<Element>& all)
    {
        if (!mesh.sizes.empty()) {
            SetCorners(channel, Weld(all, channel));
            return;
        }
        e3_LARGEARRAY<Element> kept(mesh.points.elements.size());
        for (size_t vertex = 0; vertex < places.size(); ++vertex)
            kept[places[vertex]] = all[vertex];
        channel.elements = Keep(std::move(kept));
    }

    // After the faces, too. A line has one colour: that of its middle.
    void AddColors(const e3_LARGEARRAY<MODELCOLOR>& all)
    {
        AddChannel(mesh.colors, all);
        e3_LARGEARRAY<MODELCOLOR> colors(lines.size() / 2);
        for (size_t i = 0; i < colors.size(); ++i)
            colors[i].color = (all[lines[2 * i]].color + all[lines[2 * i + 1]].color) * 0.5f;
        mesh.lineColors = Keep(std::move(colors));
    }

    e3_LARGEARRAY<uint32_t> places; // the point of each vertex

private:
    void AddLargeFace(std::span<const uint32_t> corners, uint32_t first, uint32_t material)
    {
        std::vector<POINT3D> outline;
        for (const uint32_t corner : corners)
            outline.push_back(mesh.points.elements[places[first + corner]]);
        const std::vector<uint32_t> cut = CutLargeFace(outline);
        for (size_t i = 0; i < cut.size(); i += 3)
            AddFace(std::array{corners[cut[i]], corners[cut[i + 1]], corners[cut[i + 2]]}, first,
                    material);
    }

    // The elements that differ; answers which one each vertex has.
    template<class Element>
    static e3_LARGEARRAY<uint32_t> Weld(const e3_LARGEARRAY<Element>& all,
                                        MODELCHANNEL<Element>& channel)
    {
        e3_NUMBERING numbering = e3Number(all.data(), uint32_t(all.size()));
        e3_LARGEARRAY<Element> kept(numbering.firsts.size());
        std::ranges::transform(numbering.firsts, kept.begin(), [&](uint32_t i) { return all[i]; });
        channel.elements = Keep(std::move(kept));
        return std::move(numbering.numbers);
    }

    template<class Element>
    void SetCorners(MODELCHANNEL<Element>& channel, const e3_LARGEARRAY<uint32_t>& numbers)
    {
        e3_LARGEARRAY<uint32_t> corners(vertices.size());
        e3Parallel(uint32_t(vertices.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t i = begin; i < end; ++i)
                corners[i] = numbers[vertices[i]];
        });
        channel.corners = Keep(std::move(corners));
    }

    MODELMESH& mesh;
    e3_LARGEARRAY<uint32_t> vertices; // of all corners
    e3_LARGEARRAY<uint32_t> lines;    // the vertices at their ends
    e3_LARGEARRAY<uint32_t> sizes, materials, lineMaterials;
};
