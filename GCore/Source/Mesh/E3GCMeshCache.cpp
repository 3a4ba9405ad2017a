// The geometry cache of a mesh as a whole: what is asked for, built, flushed and freed.
#include "Mesh/E3GCMesh.h"

#include "Foundation/E3GCCollection.h"
#include "Scene/E3GCScene.h"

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
        if (scene && (scene->crossSection || scene->dropShadow))
            scene->UpdateXSection();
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
        rverts = nullptr;
        rvcount = 0;
        vnormals = nullptr;
        vncount = 0;
        vnlookup = nullptr;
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
