// The rasteriser. A frame is a list of entries in calling order; Paint works through it with the
// engine's workers:
//
//   points     are transformed and lit (Lighting.h),
//   triangles  are cut where they must be and sorted into tiles of the view,
//   tiles      find out which triangle each of the four samples of a pixel shows (Coverage.h),
//              colour each triangle once a pixel (Shader.h), blend what is translucent, and lay the
//              overlays over it (Tile.h).
//
// Whatever the number of threads, the picture is the same.
//
// The last frame is kept, with and without its overlays. As far as the next one begins like it,
// points and triangles stay, and so do the tiles that nothing else touches. So a hint that follows
// the mouse costs little, however large the model is.
#pragma once

#include "Coverage.h"
#include "Lighting.h"
#include "MeshCopy.h"
#include "Texture.h"

#include <array>
#include <optional>
#include <span>

// When things are painted: what is solid, then lines, which win against the faces on which they
// lie, then what is translucent. Each finds its order by depth. Overlays lie over the finished
// picture, in calling order.
enum LAYER : int { LAYER_SOLID, LAYER_LINES, LAYER_BLENDED, LAYER_OVERLAYS, LAYER_COUNT };

struct SURFACE {
    LAYER layer = LAYER_SOLID;
    float opacity = 1;
    bool isLine = false;
    bool showsFront = true, showsBack = true;
    bool hasColors = true; // those in the corners of a mesh
    uint32_t pattern = 0; // dashes a line
    TEXTUREMAP colorMap;
    TEXTUREMAP metalMap;     // brightens the colour's map, and lies like it
    TEXTUREMAP opacityMap;   // where it is black, or transparent if it can be, nothing is
    TEXTUREMAP glowMap;      // of the emissive colour; it lies as the colour's map, if there is one
    MATERIALVALUES material; // of a mesh: lights fall on it

    static bool HasSameLook(const SURFACE& a, const SURFACE& b);
};

// Where an entry stands.
struct PLACE {
    MATRIX3D world;
    int level = 0;          // steps towards the viewer
    bool isClipped = false; // by the scene's clip plane

    bool operator==(const PLACE& other) const
    {
        return level == other.level && isClipped == other.isClipped && world.Equal(other.world, 0);
    }
};

struct SEGMENT {
    POINT3D a, b;
    uint32_t color;

    bool operator==(const SEGMENT&) const = default;
};

struct MARK { // of fixed size on the screen
    POINT3D point;
    uint32_t color;
    bool isCross = false; // else a square

    bool operator==(const MARK&) const = default;
};

struct TRIANGLE { // of what isn't a mesh
    POINT3D points[3];
    uint32_t colors[3]; // of the corners

    bool operator==(const TRIANGLE&) const = default;
};

struct QUAD { // flat on the screen, in pixels and the lens's depth
    POINT3D corners[4];
    POINT2D texture[4];

    bool operator==(const QUAD&) const = default;
};

class RASTER
{
public:
    // What is valid during Paint.
    struct VIEW {
        int width = 0, height = 0;
        CAMERATRANSFORM* lens = nullptr;
        e3_COLLECTION* lights = nullptr; // LIGHTCACHE*; null: nothing is lit
        bool hasHighlights = false;
        bool hasBackColors = false; // back sides are lit by themselves, else like the front
        uint32_t background = 0;    // 0x00BBGGRR
        std::shared_ptr<const TEXTURE> picture;
        bool hasAlpha = false; // where nothing is, the frame stays transparent
    };

    RASTER();
    ~RASTER();
    void Clear();  // empties the list
    void Forget(); // and drops the last frame

    // Takes them, and answers the number of the first, for the calls below. A mesh has one for each
    // material.
    uint32_t AddSurfaces(std::span<SURFACE> group);

    void AddMesh(std::shared_ptr<const MESHCOPY> copy, const PLACE& place, uint32_t firstSurface,
                 uint32_t firstTriangle, uint32_t count);
    void AddSegments(std::span<const SEGMENT> segments, const PLACE& place, uint32_t surface,
                     float width);
    void AddMarks(std::span<const MARK> marks, const PLACE& place, uint32_t surface, float size);
    void AddTriangles(std::span<const TRIANGLE> triangles, const PLACE& place, uint32_t surface);
    void AddQuad(const QUAD& quad, uint32_t surface);

    // Paints the list and empties it. The frame begins at the top left pixel: blue in the lowest
    // byte, alpha in the highest. It is valid until the next one.
    const std::vector<uint32_t>& Paint(const VIEW& view);

private:
    friend class TILE;

    struct ENTRY {
        std::shared_ptr<const MESHCOPY> copy;
        std::vector<SEGMENT> segments;
        std::vector<MARK> marks;
        std::vector<TRIANGLE> triangles;
        std::vector<QUAD> quads;
        PLACE place;
        uint32_t surface = 0;
        float size = 1;           // of lines and marks, in pixels
        uint32_t firstVertex = 0; // of the frame's
        uint32_t firstElement = 0;
        uint32_t firstTriangle = 0; // of the copy
        uint32_t count = 0;         // elements
        // While the frame is painted, if anything is made anew.
        matrix3d toWorld{MATRIX3D()}, toCamera{MATRIX3D()}, normalsToWorld{MATRIX3D()};
        bool isMirrored = false;
    };

    struct CORNER; // of a triangle that may have to be cut
    struct SHAPE { // a triangle on the screen; its corners have a positive area in this order
        uint32_t corners[3]; // numbers of vertices; with OWN: of the job's own
        uint32_t surface;    // with BACK: seen from behind
        float nearest;       // depth of a corner
    };
    // The triangles that come from at most PIECE elements.
    struct JOB {
        uint32_t begin, end; // elements
        std::vector<SHAPE> shapes;
        std::vector<VERTEX> vertices;
        std::vector<std::pair<uint32_t, uint32_t>> found; // tile of a layer, shape
        std::vector<uint32_t> starts;                     // of each layer's tiles in the list
        std::vector<uint32_t> list;                       // shapes, tile by tile
    };
    struct VEIL;
    struct VEILS;
    struct SAMPLES; // of a tile
    static constexpr uint32_t PIECE = 2048;
    static constexpr uint32_t SHAPEBITS = 14; // a job never has more shapes
    static constexpr uint32_t OWN = 0x80000000, BACK = 0x80000000;

    // What decides how an entry is seen, apart from the entry: compared from frame to frame.
    struct LOOK {
        std::vector<double> values;
        std::shared_ptr<const TEXTURE> picture;
        float nearClip = 0;
        std::array<float, 3> depths{}; // how the lens measures them

        bool HasSameValues(const LOOK& other) const
        {
            return values == other.values && picture == other.picture;
        }
    };

    ENTRY& Add(const PLACE& place, uint32_t surface, size_t count);
    template<class Element>
    void AddElements(std::vector<Element> ENTRY::*list, std::span<const Element> elements,
                     const PLACE& place, uint32_t surface, float size);
    void SetView(const VIEW& newView);
    LOOK GetLook() const; // these four: LastFrame.cpp
    size_t CountKept(const LOOK& newLook) const;
    bool IsKept(const ENTRY& entry, const ENTRY& before, const LOOK& newLook) const;
    bool IsBeyond(const ENTRY& entry, float distance) const;
    void DropJobs(uint32_t firstNew);
    void PrepareEntries();
    void MakeVertices(uint32_t first);
    void MakeJobs(uint32_t firstNew);
    uint32_t JobsEnd() const { return jobCount ? jobs[jobCount - 1].end : 0; }
    void Touch(const JOB& job);
    void PaintTiles();
    void Prepare(ENTRY& entry) const;
    template<class Job>
    void ForEntries(uint32_t ENTRY::*first, uint32_t begin, uint32_t end, Job job) const;
    void MakeFour(const ENTRY& entry, std::span<const MESHCOPY::CORNER> corners, VERTEX* out) const;
    bool IsInside(const POINT3D& camera, bool isClipped) const;
    void Project(const POINT3D& camera, int level, VERTEX& out) const;

    void Collect(JOB& job) const;
    void AddMeshTriangle(JOB& job, const ENTRY& entry, uint32_t triangle) const;
    bool CutLine(const ENTRY& entry, POINT3D (&ends)[2]) const;
    void AddSegment(JOB& job, const ENTRY& entry, const SEGMENT& segment) const;
    void AddMark(JOB& job, const ENTRY& entry, const MARK& mark) const;
    void AddTriangle(JOB& job, const ENTRY& entry, const TRIANGLE& triangle) const;
    void AddQuad(JOB& job, const ENTRY& entry, const QUAD& quad) const;
    void AddCut(JOB& job, const ENTRY& entry, const CORNER* corners, uint32_t surface) const;
    void AddFan(JOB& job, const VERTEX* corners, int count, uint32_t surface,
                bool isMirrored) const;
    void AddShape(JOB& job, uint32_t a, uint32_t b, uint32_t c, uint32_t surface,
                  bool isMirrored) const;
    const VERTEX& At(const JOB& job, uint32_t corner) const
    {
        return corner & OWN ? job.vertices[corner & ~OWN] : vertices[corner];
    }

    // What tiles ask for. A facet's number is made of those of its job and its shape.
    FACET GetFacet(const JOB& job, uint32_t shape) const
    {
        const auto& [corners, surface, nearest] = job.shapes[shape];
        return {At(job, corners[0]),       At(job, corners[1]),  At(job, corners[2]),
                surfaces[surface & ~BACK], bool(surface & BACK), nearest};
    }
    FACET GetFacet(int number) const
    {
        return GetFacet(jobs[uint32_t(number) >> SHAPEBITS], number & ((1 << SHAPEBITS) - 1));
    }
    size_t GetPlace(LAYER layer, int tile) const { return size_t(layer) * columns * rows + tile; }
    AREA GetTileArea(int tile) const
    {
        const int left = tile % columns * TILESIZE, top = tile / columns * TILESIZE;
        return AREA{left, top, left + TILESIZE - 1, top + TILESIZE - 1}.Common(GetViewArea());
    }
    AREA GetViewArea() const { return {0, 0, view.width - 1, view.height - 1}; }

    std::vector<ENTRY> entries;
    std::vector<SURFACE> surfaces;
    size_t lastGroup = 0; // of surfaces
    uint32_t vertexCount = 0, elementCount = 0;

    VIEW view;
    int columns = 0, rows = 0; // of tiles
    // The projection, in pixels.
    bool isOrtho = false;
    float focalLength = 1, centerX = 0, centerY = 0;
    std::optional<LIGHTING> lighting;
    std::vector<VERTEX> vertices;
    std::vector<JOB> jobs; // the first jobCount are in use
    uint32_t jobCount = 0;
    bool isNewView = true;
    std::vector<uint8_t> isModelTouched, areOverlaysTouched; // of each tile: it must be painted
    std::vector<std::unique_ptr<SAMPLES>> samples;           // for each worker

    // The last frame.
    std::vector<ENTRY> paintedEntries;
    std::vector<SURFACE> paintedSurfaces;
    LOOK look;
    std::vector<uint32_t> model; // without overlays
    std::vector<uint32_t> frame;
};
