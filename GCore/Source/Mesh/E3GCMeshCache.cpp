// The geometry cache of a mesh as a whole: what is asked for, built, flushed and freed.
#include "Mesh/E3GCMesh.h"

#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCViewport.h"

// What is valid while it exists must be freed; of the rest only the marks go.
bool TOBJ3D::FlushGeometryCache(uint32_t parts)
{
    constexpr uint32_t TANGENTBASE =
        e3_CACHE_TRIANGLES | e3_CACHE_BOUNDS | e3_CACHE_TRIANGLENORMALS | e3_CACHE_VERTEXNORMALS;
    constexpr uint32_t FREED = e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES | e3_CACHE_MATERIALS |
                               e3_CACHE_EVALUATEDMESH | e3_CACHE_EDGES;
    constexpr uint32_t EDGEFLAGS = e3_CACHE_SILHOUETTE | e3_CACHE_CREASES;

    if (parts & e3_CACHE_TRIANGLENORMALS)
        parts |= e3_CACHE_CREASES;
    if (parts & TANGENTBASE)
        DeleteItem(e3_ITEM_TANGENTS);
    if (parts & e3_CACHE_BOUNDS) {
        revision = NewRevision();
        // The outline of the cut must outlive its own changes.
        if (scene && !(flags & e3_FLAG_AUXILIARY) && (scene->crossSection || scene->dropShadow))
            scene->OnModelChanged();
    }
    if (parts & (TANGENTBASE | e3_CACHE_RENDERVERTICES))
        Notify(e3_MSG_CACHEFLUSHED, 0);
    if (parts & FREED)
        DestroyGeometryCache((parts & FREED) | (parts & e3_CACHE_EDGES ? EDGEFLAGS : 0));
    cacheflags &= ~parts;
    return true;
}

bool TOBJ3D::DestroyGeometryCache(uint32_t parts)
{
    if (parts & e3_CACHE_MATERIALS)
        usedmaterials = nullptr;
    if (parts & e3_CACHE_TRIANGLES) {
        tris = nullptr;
        tricorners = nullptr;
        tricount = 0;
        firsttransparent = -1;
        renderstate &= ~(e3_MESHSTATE_OPAQUE | e3_MESHSTATE_TRANSPARENT);
        parts |= e3_CACHE_FACETCOLORS | e3_CACHE_FACETHIGHLIGHTS | e3_CACHE_EDGES |
                 e3_CACHE_SCREENPOINTS | e3_CACHE_VERTEXCOLORS | e3_CACHE_TRIANGLENORMALS |
                 e3_CACHE_VERTEXNORMALS;
    }
    if (parts & e3_CACHE_TRIANGLENORMALS) {
        trinormals = nullptr;
        parts |= e3_CACHE_CREASES;
    }
    if (parts & e3_CACHE_FACETCOLORS && parts & e3_CACHE_FACETHIGHLIGHTS) {
        facetcolors = nullptr;
        facetbackcolors = nullptr;
    }
    if (parts & e3_CACHE_SCREENPOINTS)
        pverts = nullptr;
    if (parts & e3_CACHE_RENDERVERTICES) {
        if (rverts)
            revision = NewRevision();
        rverts = nullptr;
        rvcount = 0;
        vnormals = nullptr;
        vncount = 0;
        vnlookup = nullptr;
        normalcorners = nullptr;
        parts |= e3_CACHE_VERTEXCOLORS;
    }
    if (parts & e3_CACHE_VERTEXCOLORS) {
        rvcolors = nullptr;
        rvbackcolors = nullptr;
    }
    if (parts & e3_CACHE_EDGES) {
        edges = nullptr;
        edgecount = 0;
    }
    cacheflags &= ~parts;
    return true;
}

// --- What is asked for

RENDER_MODE GetRenderType(e3_VIEWPORT* viewport, e3_NODE* node)
{
    if (node->renderMode)
        return node->renderMode;
    if (viewport && viewport->renderType)
        return viewport->renderType;
    // Where nobody chooses a mode, things are solid.
    return node->scene->render->renderType ? node->scene->render->renderType : RENDER_MODE_SOLID;
}

int GetColorsMode(uint32_t request)
{
    return (request & e3_CACHE_TINTCAD ? 1 : 0) | (request & e3_CACHE_TINTSELECTED ? 2 : 0);
}

uint32_t GetSolidFlags(TOBJ3D* mesh, uint32_t request)
{
    const bool isSmooth = request & e3_CACHE_SMOOTH;
    uint32_t parts = e3_CACHE_TRIANGLES;
    if (isSmooth)
        parts |= e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS;
    else
        parts |= e3_CACHE_TRIANGLENORMALS;
    if (!(request & e3_CACHE_DRIVERLIGHTS)) {
        parts |= isSmooth ? e3_CACHE_VERTEXCOLORS : e3_CACHE_FACETCOLORS;
        if (request & e3_CACHE_HIGHLIGHTS)
            parts |= isSmooth ? e3_CACHE_VERTEXHIGHLIGHTS : e3_CACHE_FACETHIGHLIGHTS;
    }
    if (mesh->scene && mesh->scene->render->byteSettings[1])
        parts |= e3_CACHE_TWOSIDED;
    return parts;
}

uint32_t TOBJ3D::GetRequiredCache(RENDER_MODE mode, uint32_t request)
{
    constexpr uint32_t WIRES = e3_CACHE_TRIANGLES | e3_CACHE_EDGES;
    constexpr uint32_t OUTLINES =
        e3_CACHE_EDGES | e3_CACHE_TRIANGLENORMALS | e3_CACHE_CREASES | e3_CACHE_SILHOUETTE;
    constexpr uint32_t VERTICES = e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS;

    if (!pointcount)
        return 0;
    // Some parts are needed only while the driver doesn't transform and light, or with highlights.
    const auto unlessDriver = [request](uint32_t parts) {
        return request & e3_CACHE_DRIVERLIGHTS ? 0 : parts;
    };
    const auto highlights = [request](uint32_t parts) {
        return request & e3_CACHE_HIGHLIGHTS ? parts : 0;
    };
    uint32_t parts = unlessDriver(e3_CACHE_SCREENPOINTS);
    switch (mode) {
    case RENDER_MODE_BOUNDING_BOX:
    case RENDER_MODE_TRANSPARENT_BOUNDING_BOX:
    case RENDER_MODE_TRANSPARENT_BOUNDING_BOX_OUTLINE: {
        const bool hasCrosses = scene && scene->render->switches & RENDER_SWITCH_VERTEXCROSSES;
        parts = 0;
        if (hasCrosses || linecount)
            parts = e3_CACHE_SCREENPOINTS;
        break;
    }
    case RENDER_MODE_VERTICES:
        break;
    case RENDER_MODE_SHADED_VERTICES:
        parts |= e3_CACHE_TRIANGLES | e3_CACHE_TRIANGLENORMALS | VERTICES | e3_CACHE_VERTEXCOLORS |
                 highlights(e3_CACHE_VERTEXHIGHLIGHTS);
        if (HasLitPoints()) // their normals may point to either side
            parts |= e3_CACHE_TWOSIDED;
        break;
    case RENDER_MODE_WIREFRAME:
        parts |= WIRES;
        break;
    case RENDER_MODE_SHADED_WIREFRAME:
        parts |= WIRES | e3_CACHE_TRIANGLENORMALS | e3_CACHE_FACETCOLORS |
                 highlights(e3_CACHE_FACETHIGHLIGHTS);
        break;
    case RENDER_MODE_SOLID:
    case RENDER_MODE_TRANSPARENT:
        parts |= GetSolidFlags(this, request);
        break;
    case RENDER_MODE_SOLID_WIREFRAME:
    case RENDER_MODE_TRANSPARENT_WIREFRAME:
        parts |= GetSolidFlags(this, request) | e3_CACHE_EDGES;
        break;
    case RENDER_MODE_ILLUSTRATION:
        parts |= WIRES | OUTLINES | e3_CACHE_FLATBACKGROUND | unlessDriver(e3_CACHE_FACETCOLORS);
        break;
    case RENDER_MODE_HIDDEN_WIREFRAME:
        parts |= WIRES | e3_CACHE_TRIANGLENORMALS | e3_CACHE_FLATBACKGROUND |
                 unlessDriver(e3_CACHE_FACETCOLORS);
        break;
    case RENDER_MODE_SOLID_OUTLINE:
        parts |= GetSolidFlags(this, request) | OUTLINES | VERTICES;
        break;
    case RENDER_MODE_OUTLINE_LINES:
        parts = 0;
        [[fallthrough]];
    case RENDER_MODE_SHADED_ILLUSTRATION:
    case RENDER_MODE_SORTED_SHADED_ILLUSTRATION:
        parts |= GetSolidFlags(this, request & ~e3_CACHE_HIGHLIGHTS) | OUTLINES | VERTICES |
                 e3_CACHE_MATERIALS | unlessDriver(e3_CACHE_TINTCAD);
        break;
    default:
        return 0;
    }
    return parts | e3_CACHE_BOUNDS | e3_CACHE_VISIBILITY;
}

// What the change bits of an object mean for the cache.
void TOBJ3D::Update(uint32_t changes)
{
    uint32_t spoiled = 0;
    if (changes & e3_CHANGE_POINTS)
        spoiled |= e3_CACHE_ONPOINTS;
    if (changes & e3_CHANGE_PLACEMENT)
        spoiled |= scene && scene->GPU() ? uint32_t(e3_CACHE_VISIBILITY) | e3_CACHE_SCREENPOINTS
                                         : e3_CACHE_ONMATRIX;
    if (changes & (e3_CHANGE_COLORS | e3_CHANGE_MATERIALS))
        spoiled |= e3_CACHE_ONLIGHT;
    if (changes & e3_CHANGE_MATERIALS && tris) {
        SortFaces();
        spoiled |= e3_CACHE_MATERIALS;
    }
    if (spoiled)
        FlushGeometryCache(spoiled);
}
