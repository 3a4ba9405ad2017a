// The geometry cache of a mesh as a whole: what is asked for, built, flushed and freed.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCNode.h"
#include "Mesh/E3GCMesh.h"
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
