// The working state of a mesh conversion, between Convert and PostConvert. First each source face
// is planned: it stays whole, its triangles take its place, or it goes. Then the faces and corners
// of all results are known, and what a corner has in a channel is a number among different values.
//
// Two ways lead on: the unwelded one keeps the points of the source in one result; the welded one
// makes corners that agree in everything one vertex, and closes a mesh when it is full.
#pragma once

#include "Foundation/E3GCWorkers.h"
#include "Mesh/E3GCConvert.h"
#include "Mesh/E3GCCornerTable.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCNumbering.h"

#include <optional>
#include <vector>

// A face of the results.
struct TMPFACE {
    uint32_t srcface;
    uint32_t tri; // of the source: the one that it is, or the first one of a whole face
    uint32_t size;
    uint32_t first; // its first corner among those of all results
    bool istriangle;
};

// Red, green, blue, alpha.
struct TMPCOLOR {
    POINT3D color{1, 1, 1};
    float alpha = 1;
};

// What the corners of the results have in one channel.
template<class Value> struct TMPVALUES {
    e3_LARGEARRAY<Value> values;
    e3_LARGEARRAY<uint32_t> numbers; // of its value, for each corner

    // Equal values become one. They are equal when all their bits are.
    void Weld()
    {
        const e3_NUMBERING equal = e3Number(values.data(), uint32_t(values.size()));
        e3Parallel(uint32_t(numbers.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t corner = begin; corner < end; ++corner)
                numbers[corner] = equal.numbers[numbers[corner]];
        });
        Choose(equal.firsts);
    }
    void Choose(const e3_LARGEARRAY<uint32_t>& chosen)
    {
        e3_LARGEARRAY<Value> left(chosen.size());
        for (size_t i = 0; i < chosen.size(); ++i)
            left[i] = values[chosen[i]];
        values = std::move(left);
    }
};

// Gives things that have numbers new ones, in the order in which they are added.
class TVData
{
public:
    explicit TVData(size_t things) : indices(things, NONE) { added.reserve(things); }

    uint32_t Add(uint32_t thing)
    {
        uint32_t& index = indices[thing];
        if (index == NONE) {
            index = uint32_t(added.size());
            added.push_back(thing);
        }
        return index;
    }
    void Clear()
    {
        for (const uint32_t thing : added)
            indices[thing] = NONE;
        added.clear();
    }

    e3_LARGEARRAY<uint32_t> added;

private:
    static constexpr uint32_t NONE = 0xFFFFFFFF;
    e3_LARGEARRAY<uint32_t> indices;
};

struct TMPCONV {
    TMPCONV(TOBJ3D& mesh, e3_CONVERT& conv) : mesh(mesh), conv(conv) {}

    // Calls visit(face, k, position) for each corner k of the results, on all cores; position is
    // its place in the lists of the source face.
    template<class Visit> void VisitCorners(const Visit& visit) const
    {
        VisitCorners(0, uint32_t(faces.size()), visit);
    }
    template<class Visit>
    void VisitCorners(uint32_t firstface, uint32_t count, const Visit& visit) const
    {
        e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t i = firstface + begin; i < firstface + end; ++i)
                for (uint32_t k = 0; k < faces[i].size; ++k)
                    visit(i, k, faces[i].istriangle ? mesh.GetTriCorner(faces[i].tri, int(k)) : k);
        });
    }

    // The source's own, or moved to where the results shall be.
    const POINT3D* GetPoints(e3_LARGEARRAY<POINT3D>& moved) const;
    void CalcNormals(); // the source's, of these points
    TMPVALUES<POINT3D> GetNormals() const;
    TMPVALUES<POINT2D> GetTexture(int channel) const;
    TMPVALUES<TMPCOLOR> GetColors(bool withFaceColors) const;

    void FindChannels(); // what the results get, as far as the source has it

    TOBJ3D* MakeMesh() const; // a new, empty result
    void AddResult(TOBJ3D* result);

    TOBJ3D& mesh; // the source
    e3_CONVERT& conv;
    e3_PTR<e3_MEM> arena = e3Take(e3_MEM::Create()); // of the lists of all results
    uint32_t gained = 0;                             // e3_CACHE: what the source hadn't before

    std::optional<e3_CORNERTABLE> triangles; // of each source face
    e3_LARGEARRAY<TMPFACE> faces;
    uint32_t cornercount = 0;

    std::vector<int> channels; // texture channels that the results get, in rising order
    bool colors = false;

private:
    void MapTexture(int channel, TMPVALUES<POINT2D>& texture) const;
};

// The two ways.
void ConvertUnwelded(TMPCONV& conversion);
void ConvertWelded(TMPCONV& conversion);

// Where memory runs out the conversion ends.
inline void e3Need(bool made)
{
    if (!made)
        throw std::bad_alloc();
}

e3_COLLECTION* MakeList(); // for results

// Gives a result its faces, from the given one of all results on, with everything that they take
// from their source faces. The corners are numbers of points. With size -1 each face has its own.
void CreateFaces(const TMPCONV& conversion, TOBJ3D& result, uint32_t firstface, uint32_t count,
                 int size, const e3_LARGEARRAY<uint32_t>& corners);

// Gives them lists in another channel.
void CreateLists(const TMPCONV& conversion, TOBJ3D& result, uint16_t id, uint32_t firstface,
                 const e3_LARGEARRAY<uint32_t>& corners);

void SetColors(TOBJ3D& result, const e3_LARGEARRAY<TMPCOLOR>& colors);

uint32_t* CreatePRef(TOBJ3D& mesh); // e3_ITEM_SOURCEPOINTS
