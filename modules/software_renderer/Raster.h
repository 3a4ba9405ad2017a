// The rasteriser. A frame is a list of entries in calling order; Paint works through it with the
// engine's workers:
//
//   points     are transformed and lit,
//   triangles  are cut where they must be and sorted into tiles of the view,
//   tiles      find out which triangle each of the four samples of a pixel shows, colour each
//              triangle once a pixel, and then blend what is translucent or lies over the model.
//
// Whatever the number of threads, the picture is the same.
#pragma once

#include "MeshCopy.h"
#include "Texture.h"

#include <climits>
#include <optional>
#include <span>

struct VERTEX {
    static constexpr int CUT = INT_MIN;

    int x, y;    // in 1/256 pixel from the top left corner; x is CUT where triangles must be cut
    float depth; // grows with the distance and is linear on the screen
    float scale; // 1 / distance in perspective, else 1: makes the rest linear on the screen
    uint32_t front, back; // the colours of both sides, 0x00BBGGRR
    float u, v;
};

// When things are painted: what is solid finds its order by depth, lines win against the faces on
// which they lie, and the rest is blended in calling order.
enum LAYER : int { LAYER_SOLID, LAYER_LINES, LAYER_BLENDED, LAYER_COUNT };

struct SURFACE {
    LAYER layer = LAYER_SOLID;
    float opacity = 1;
    bool testsDepth = true;
    bool isLine = false;
    bool showsFront = true, showsBack = true;
    bool clampsU = false, clampsV = false;
    uint32_t pattern = 0; // dashes a line
    float textureAmount = 1;
    std::shared_ptr<const TEXTURE> texture;
    float textureMatrix[3][2] = {{1, 0}, {0, 1}, {0, 0}};
    MATERIALVALUES material; // of a mesh: lights fall on it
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
};

struct MARK { // of fixed size on the screen
    POINT3D point;
    uint32_t color;
    bool isCross = false; // else a square
};

struct TRIANGLE { // of what isn't a mesh
    POINT3D points[3];
    uint32_t colors[3]; // of the corners
};

struct QUAD { // flat on the screen, in pixels and the lens's depth
    POINT3D corners[4];
    POINT2D texture[4];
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
        const TEXTURE* picture = nullptr;
        bool hasAlpha = false; // where nothing is, the frame stays transparent
    };

    RASTER();
    ~RASTER();
    void Clear();

    // Answers the number of the first, for the calls below. A mesh has one for each material.
    uint32_t AddSurfaces(std::vector<SURFACE> group);

    void AddMesh(std::shared_ptr<const MESHCOPY> copy, const PLACE& place, uint32_t firstSurface,
                 uint32_t firstTriangle, uint32_t count);
    void AddSegments(std::span<const SEGMENT> segments, const PLACE& place, uint32_t surface,
                     float width);
    void AddMarks(std::span<const MARK> marks, const PLACE& place, uint32_t surface, float size);
    void AddTriangles(std::span<const TRIANGLE> triangles, const PLACE& place, uint32_t surface);
    void AddQuad(const QUAD& quad, uint32_t surface);

    // Fills the frame from the top left pixel: blue in the lowest byte, alpha in the highest.
    void Paint(const VIEW& view, std::vector<uint32_t>& frame);

private:
    friend class TILE;
    friend class SHADER;

    static constexpr int TILESIZE = 64;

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
        // While the frame is painted.
        matrix3d toWorld{MATRIX3D()}, toCamera{MATRIX3D()}, normalsToWorld{MATRIX3D()};
        bool isMirrored = false;
    };

    struct CORNER; // of a triangle that may have to be cut
    struct SHAPE { // a triangle on the screen; its corners have a positive area in this order
        uint32_t corners[3]; // numbers of vertices; with OWN: of the job's own
        uint32_t surface;    // with BACK: seen from behind
    };
    // The triangles that come from PIECE elements.
    struct JOB {
        std::vector<SHAPE> shapes;
        std::vector<VERTEX> vertices;
        std::vector<std::pair<uint32_t, uint32_t>> found; // tile of a layer, shape
        std::vector<uint32_t> starts;                     // of each layer's tiles in the list
        std::vector<uint32_t> list;                       // shapes, tile by tile
    };
    struct SAMPLES; // of a tile
    static constexpr uint32_t PIECE = 2048;
    static constexpr uint32_t SHAPEBITS = 14; // a job never has more shapes
    static constexpr uint32_t OWN = 0x80000000, BACK = 0x80000000;

    ENTRY& Add(const PLACE& place, uint32_t surface, size_t count);
    template<class Element>
    void AddElements(std::vector<Element> ENTRY::*list, std::span<const Element> elements,
                     const PLACE& place, uint32_t surface, float size);
    void Prepare(ENTRY& entry) const;
    template<class Job>
    void ForEntries(uint32_t ENTRY::*first, uint32_t begin, uint32_t end, Job job) const;
    void MakeVertex(const ENTRY& entry, const MESHCOPY::CORNER& corner, VERTEX& out) const;
    bool IsInside(const POINT3D& camera, bool isClipped) const;
    void Project(const POINT3D& camera, int level, VERTEX& out) const;

    void Collect(JOB& job, uint32_t begin, uint32_t end) const;
    void AddMeshTriangle(JOB& job, const ENTRY& entry, uint32_t triangle) const;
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

    std::vector<ENTRY> entries;
    std::vector<SURFACE> surfaces;
    size_t lastGroup = 0; // of surfaces
    uint32_t vertexCount = 0, elementCount = 0;

    VIEW view;
    int columns = 0, rows = 0; // of tiles
    // The projection, in pixels.
    bool isOrtho = false;
    float focalLength = 1, centerX = 0, centerY = 0;
    std::optional<e3_VIEWDIRECTION> toViewer;
    std::vector<VERTEX> vertices;
    std::vector<JOB> jobs;
    std::vector<std::unique_ptr<SAMPLES>> samples; // for each worker
};
