// The shapes of X3D: lists of faces, lines and points, solids that are told by their sizes, and
// flat ones. All are runs of vertices, such as the corners of a face.
#pragma once

#include "Model.h"
#include "X3dFile.h"

#include <functional>
#include <vector>

constexpr uint32_t X3DSTEPS = 32; // of a circle

// Elements, and which of them each vertex has.
template<class Element> struct X3DLIST {
    std::span<const Element> elements;
    std::vector<uint32_t> indices;
};

struct X3DSHAPE {
    // What the vertices of a run become.
    enum KIND { FACE, TRIANGLES, QUADS, STRIP, FAN, LINE, POINTS } kind = FACE;
    struct RUN {
        uint32_t begin, end; // of vertices
    };
    std::vector<RUN> runs;
    X3DLIST<POINT3D> points, normals;
    X3DLIST<POINT2D> places; // on a picture
    X3DLIST<MODELCOLOR> colors;

    // Of solids and flat shapes, which aren't lists of the file.
    std::vector<POINT3D> ownPoints;
    std::vector<POINT2D> ownPlaces; // one each

    void AddRun(const std::vector<uint32_t>& corners);

    // Faces between rows of points. Seen from outside, columns go to the right and rows up.
    void AddGrid(uint32_t columns, uint32_t rows,
                 const std::function<POINT3D(uint32_t column, uint32_t row)>& get);

    // New points, which are a run: faces go round to the left. One place on a picture for each.
    void AddOutline(const std::vector<POINT3D>& outline, const std::vector<POINT2D>& picture);
};

// False: it isn't one.
bool AddX3dSolid(X3DSHAPE& shape, const pugi::xml_node& from);
bool AddX3dFlat(X3DSHAPE& shape, const pugi::xml_node& from);

// Has no points when this isn't a shape, or a text. The materials are missing.
MODELMESH ReadX3dShape(const X3DFILE& file, const pugi::xml_node& from);
