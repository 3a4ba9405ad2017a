// The working state of a mesh conversion, between Convert and PostConvert. Two paths share it: the
// unwelded one keeps the points and lists of the source in one result; the welded one turns every
// corner into a vertex of floats, lets equal vertices become one, and closes a mesh when it is
// full. Everything lies in arenas and goes with them.
#pragma once

#include "Mesh/E3GCMesh.h"

#include <vector>

class MATERIAL3D;
struct e3_CONVERT;

// A vertex: position, then on request normal, colour with alpha, and u, v of each texture channel.
struct TVNODE {
    TVNODE* next = nullptr; // in index order
    TVNODE* left = nullptr; // of the search tree: by hash, then by the values
    TVNODE* right = nullptr;
    uint32_t index = 0;
    uint32_t srcpoint = 0xFFFFFFFF; // the source point that made it
    uint32_t uses = 1;              // corners
    uint32_t hash = 0;

    float* Values() { return reinterpret_cast<float*>(this + 1); }
};

// Makes equal records of floats one vertex. They are equal when all their bits are.
class TVData
{
public:
    TVData(e3_MEM* memory, int floats);

    TVNODE* Add(const float* values, uint32_t& index);

    uint32_t nfloats = 0;    // of one record
    e3_MEM* arena = nullptr; // not counted
    uint32_t count = 0;
    TVNODE* head = nullptr;
    TVNODE* tail = nullptr;
    TVNODE* root = nullptr;
};

enum genFACE_FLAG : uint32_t {
    genFACE_KEPTHOLE = 0x20000000,
    genFACE_SKIP = 0x40000000,  // the result doesn't have it
    genFACE_SPLIT = 0x80000000, // its triangles take its place
};

// What becomes of a source face; without SKIP and SPLIT it stays whole.
struct genFACE {
    RTri** trilist = nullptr; // its triangles, in the source's tris
    uint32_t ntris = 0;
    uint32_t flags = 0; // genFACE_FLAG
};

// A face of the welded mesh that is being filled.
struct TMPFACE {
    TMPFACE* next = nullptr;
    uint32_t size = 0;
    uint32_t srcface = 0;
    uint32_t tri = 0;            // source triangle
    uint32_t* corners = nullptr; // positions in the source face, if wanted

    uint32_t* Points() { return reinterpret_cast<uint32_t*>(this + 1); }
};

struct TMPCONV {
    TOBJ3D* mesh = nullptr; // the source
    e3_CONVERT* conv = nullptr;
    e3_MEM* arena = nullptr;   // of the plans and of all results; holds a reference
    uint32_t savedcache = 0;   // the source's cacheflags before
    std::vector<genFACE> plan; // one a source face

    // Texture channels that the results get, in rising order, and for each the map of mapmaterial
    // through which its coordinates go (empty: through none).
    std::vector<uint32_t> channels;
    std::vector<uint32_t> mapslots;
    MATERIAL3D* mapmaterial = nullptr;

    bool normals = false;
    bool uv0 = false; // channel 0 is one of them
    bool colors = false;
    uint32_t uvoffset = 0; // where the texture coordinates begin in a vertex

    // The welded mesh that is being filled.
    e3_MEM* subarena = nullptr;
    TVData* vertices = nullptr;
    TMPFACE* facehead = nullptr;
    TMPFACE* facetail = nullptr;
    uint32_t nfaces = 0;

    TMPFACE* AddFace(int srcface, int size);
};

// The welded path: builds the results of a planned conversion.
void ConvertWelded(TMPCONV& conversion);

void CopyMeshData(TOBJ3D* target, const TOBJ3D* source); // the scene and the object's flags
uint32_t* CreatePRef(e3_MESH* mesh);                     // e3_ITEM_SOURCEPOINTS; null on failure

// The normal at a corner of a face that stays whole; null when none of its triangles
// has the corner.
POINT3D* GetVertexNormal(TOBJ3D* mesh, const genFACE* plan, int corner);
