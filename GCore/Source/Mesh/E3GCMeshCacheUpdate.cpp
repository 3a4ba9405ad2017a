// Brings the geometry cache up to date: finds out which of the wanted parts are missing, drops what
// depends on them, and computes all that in one fixed order.

#include "Foundation/E3CContext.h"
#include "Foundation/E3GCWorkers.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"

#include <atomic>
#include <cmath>
#include <numbers>
#include <optional>

namespace
{

constexpr uint32_t VERTEXPARTS = e3_CACHE_VERTEXCOLORS | e3_CACHE_VERTEXHIGHLIGHTS;
constexpr uint32_t FACETPARTS = e3_CACHE_FACETCOLORS | e3_CACHE_FACETHIGHLIGHTS;
constexpr uint32_t COLORPARTS = VERTEXPARTS | FACETPARTS;
constexpr uint32_t COLORKIND = e3_MESHOPT_TINTS | e3_MESHOPT_BACKGROUND;
constexpr uint32_t TRIANGLEPARTS = e3_CACHE_TRIANGLES | e3_CACHE_EDGES;
constexpr uint32_t EDGEPARTS = e3_CACHE_SILHOUETTE | e3_CACHE_CREASES;

// The materials have other colours while this exists.
class TINT
{
public:
    TINT(TOBJ3D& mesh, uint32_t request) : mesh(mesh), mode(GetColorsMode(request))
    {
        if (mode)
            mesh.FixMaterialsForCAD(request);
    }
    TINT(const TINT&) = delete;
    ~TINT()
    {
        if (mode)
            mesh.FixMaterialsForCAD(0);
    }

private:
    TOBJ3D& mesh;
    const int mode;
};

class CACHEUPDATE
{
public:
    CACHEUPDATE(TOBJ3D& mesh, uint32_t request, const MATRIX3D* world, e3_VIEWPORT* viewport,
                e3_CONTEXT* context)
        : mesh(mesh), request(mesh.facecount ? request : request & ~TRIANGLEPARTS), world(world),
          viewport(viewport), context(context),
          isObjectSpace(request & e3_CACHE_DRAWING && request & e3_CACHE_DRIVERLIGHTS)
    {
    }

    // The triangles, and what is missing besides.
    E3RESULT Run()
    {
        if (request & e3_CACHE_TRIANGLES && !mesh.tris) {
            const E3RESULT result = mesh.Tesselate(context);
            if (result < 0)
                return result;
            mesh.SortFaces();
        }
        const bool wantsAllEdges = request & e3_CACHE_SILHOUETTE;
        const bool hasAllEdges = mesh.meshopts & e3_MESHOPT_ALLEDGES;
        if (request & e3_CACHE_EDGES && (!mesh.edges || wantsAllEdges != hasAllEdges)) {
            mesh.BuildEdgeList(wantsAllEdges);
            Drop(EDGEPARTS);
        }
        CheckColors();
        const uint32_t work = FindWork();
        if (request & e3_CACHE_MATERIALS)
            mesh.UpdateMaterialsList();
        return work ? DoWork(work) : 1;
    }

private:
    uint32_t Missing(uint32_t parts) const { return request & parts & ~mesh.cacheflags; }
    void Drop(uint32_t parts) { mesh.cacheflags &= ~parts; }

    // Colours that were computed for other materials, or for one side only, don't count.
    void CheckColors()
    {
        constexpr uint32_t FIRSTTINT = e3_MESHOPT_TINTS & -e3_MESHOPT_TINTS;
        uint32_t kind = uint32_t(GetColorsMode(request)) * FIRSTTINT;
        if (request & e3_CACHE_FLATBACKGROUND)
            kind |= e3_MESHOPT_BACKGROUND;
        if (request & COLORPARTS && (mesh.meshopts & COLORKIND) != kind) {
            Drop(COLORPARTS);
            mesh.meshopts = (mesh.meshopts & ~COLORKIND) | kind;
        }
        if (!(request & e3_CACHE_TWOSIDED)) {
            mesh.rvbackcolors = nullptr;
            mesh.facetbackcolors = nullptr;
            return;
        }
        if (request & VERTEXPARTS && !mesh.rvbackcolors)
            Drop(VERTEXPARTS);
        if (request & FACETPARTS && !mesh.facetbackcolors)
            Drop(FACETPARTS);
    }

    // The parts to compute. Whatever is made from one of them is dropped.
    uint32_t FindWork()
    {
        constexpr uint32_t FROMNORMALS = e3_CACHE_VERTEXNORMALS | COLORPARTS;
        uint32_t work = 0;
        if (request & e3_CACHE_RENDERVERTICES && !mesh.rverts) {
            work |= e3_CACHE_RENDERVERTICES;
            Drop(FROMNORMALS);
        }
        const bool needsNormals = work || Missing(e3_CACHE_VERTEXNORMALS | FACETPARTS);
        if (!(mesh.cacheflags & e3_CACHE_TRIANGLENORMALS) &&
            (needsNormals || request & e3_CACHE_TRIANGLENORMALS)) {
            work |= e3_CACHE_TRIANGLENORMALS;
            Drop(FROMNORMALS);
        }
        if (Missing(e3_CACHE_VERTEXNORMALS))
            Drop(VERTEXPARTS);
        if (Missing(e3_CACHE_VERTEXCOLORS))
            Drop(e3_CACHE_VERTEXHIGHLIGHTS);
        if (Missing(e3_CACHE_FACETCOLORS))
            Drop(e3_CACHE_FACETHIGHLIGHTS);
        return work | Missing(FROMNORMALS);
    }

    E3RESULT DoWork(uint32_t work)
    {
        FindWorkingPoints();
        if (work & e3_CACHE_TRIANGLENORMALS) {
            if (!mesh.trinormals)
                mesh.trinormals = MakeRArray<POINT3D>(mesh.tricount);
            mesh.CalcNormals(1, points, world);
        }
        if (work & e3_CACHE_RENDERVERTICES) {
            const E3RESULT result = Smooth();
            if (result < 0)
                return result;
        }
        if (work & e3_CACHE_VERTEXNORMALS)
            mesh.CalcNormals(isObjectSpace ? 2 : 2 | 4, points, world);
        if (work & FACETPARTS && mesh.tricount)
            ColorFacets(work);
        const E3RESULT result = work & VERTEXPARTS && mesh.rverts ? ColorVertices(work) : 1;
        if (!(request & e3_CACHE_TRIANGLENORMALS) && work & e3_CACHE_TRIANGLENORMALS &&
            !(mesh.meshopts & e3_MESHOPT_MOVING)) {
            mesh.trinormals = nullptr;
            Drop(e3_CACHE_TRIANGLENORMALS);
        }
        return result;
    }

    // In the world, unless the driver transforms. Light is always found there.
    void FindWorkingPoints()
    {
        points = litPoints = mesh.points;
        if (!world || world->IsIdentity(0) || (isObjectSpace && !(request & COLORPARTS)))
            return;
        moved.resize(mesh.pointcount);
        const matrix3d matrix(*world);
        e3Parallel(mesh.pointcount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            matrix.TransformPoints(mesh.points + begin, &moved[begin], int(end - begin));
        });
        litPoints = moved.data();
        if (!isObjectSpace) {
            points = litPoints;
            return;
        }
        normalsToWorld = world->GetNormalMatrix();
    }

    const MATRIX3D* GetTurn() const { return normalsToWorld ? &*normalsToWorld : nullptr; }

    E3RESULT Smooth()
    {
        constexpr float ALLSMOOTH = 0.01f; // so near to half a turn, everything is
        float angle = mesh.smoothangle, cosine = mesh.smoothcos;
        if (mesh.scene && !(mesh.renderstate & e3_MESHSTATE_OWNANGLE)) {
            const double radians = mesh.scene->render->smoothAngle * std::numbers::pi / 180;
            angle = float(radians);
            cosine = float(std::cos(radians));
        }
        TOBJ3D::SMOOTH_MODE mode = TOBJ3D::SMOOTH_ANGLE;
        if (mesh.scene && mesh.scene->render->switches & RENDER_SWITCH_STOREDNORMALS) {
            if (mesh.smoothgroups)
                mode = TOBJ3D::SMOOTH_GROUPS;
            else if (mesh.normalpoints && mesh.normalfaces)
                mode = TOBJ3D::SMOOTH_NORMALS;
        }
        if (mode == TOBJ3D::SMOOTH_ANGLE && std::fabs(angle - std::numbers::pi) < ALLSMOOTH)
            mode = TOBJ3D::SMOOTH_ALL;
        return mesh.ConstructSmoothGroups(cosine, mode, context);
    }

    void ColorFacets(uint32_t work)
    {
        if (!mesh.facetcolors)
            mesh.facetcolors = MakeRArray<RColor>(mesh.tricount);
        if (!mesh.facetbackcolors && request & e3_CACHE_TWOSIDED)
            mesh.facetbackcolors = MakeRArray<RColor>(mesh.tricount);
        if (request & e3_CACHE_FLATBACKGROUND) {
            const uint32_t color = mesh.scene ? mesh.scene->colors[SCENE_COLOR_BACKGROUND] : 0;
            const uint8_t r = uint8_t(color), g = uint8_t(color >> 8), b = uint8_t(color >> 16);
            for (RColor* const colors : {mesh.facetcolors.get(), mesh.facetbackcolors.get()})
                if (colors)
                    std::fill_n(colors, mesh.tricount, RColor{{r, g, b}, {r, g, b}});
        } else {
            const TINT tint(mesh, request);
            if (work & e3_CACHE_FACETCOLORS)
                mesh.CalcFacetColors(litPoints, GetTurn());
            if (work & e3_CACHE_FACETHIGHLIGHTS)
                mesh.CalcSpecularFacets(viewport, litPoints, GetTurn());
        }
        mesh.cacheflags |= work & FACETPARTS;
    }

    // Answers -1 when somebody wants the frame to end soon, and colours are still missing.
    E3RESULT ColorVertices(uint32_t work)
    {
        const uint32_t interrupt = context ? context->interruptFlags : 0;
        if (!mesh.rvcolors || work & e3_CACHE_VERTEXCOLORS)
            FindMaterials();
        if (!mesh.rvbackcolors && request & e3_CACHE_TWOSIDED)
            mesh.rvbackcolors = MakeRArray<RColor>(mesh.rvcount);
        E3RESULT result = 1;
        const TINT tint(mesh, request);
        if (work & e3_CACHE_VERTEXCOLORS) {
            if (interrupt & e3_INTERRUPT_CANCEL) {
                result = -1;
            } else {
                mesh.CalcVertexesColors(litPoints, GetTurn());
                mesh.cacheflags |= e3_CACHE_VERTEXCOLORS;
            }
        }
        if (work & e3_CACHE_VERTEXHIGHLIGHTS) {
            if (interrupt & e3_INTERRUPT_STOP) {
                result = -1;
            } else {
                mesh.CalcSpecular(viewport, litPoints, GetTurn());
                mesh.cacheflags |= e3_CACHE_VERTEXHIGHLIGHTS;
            }
        }
        return result;
    }

    // All corners of a render vertex have the same material.
    void FindMaterials()
    {
        if (!mesh.rvcolors)
            mesh.rvcolors = MakeRArray<RVertColor>(mesh.rvcount);
        std::fill_n(mesh.rvcolors.get(), mesh.rvcount, RVertColor{mesh.GetFaceMaterial(0), {}});
        if (!mesh.facematerials)
            return;
        e3Parallel(mesh.tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t i = begin; i < end; ++i)
                for (const uint32_t vertex : mesh.tris[i].rv)
                    std::atomic_ref(mesh.rvcolors[vertex].material)
                        .store(mesh.GetFaceMaterial(mesh.tris[i].face), std::memory_order_relaxed);
        });
    }

    TOBJ3D& mesh;
    const uint32_t request;
    const MATRIX3D* const world;
    e3_VIEWPORT* const viewport;
    e3_CONTEXT* const context;
    const bool isObjectSpace;
    e3_LARGEARRAY<POINT3D> moved;
    POINT3D *points = nullptr, *litPoints = nullptr; // moved, or the mesh's own
    std::optional<MATRIX3D> normalsToWorld;          // unless they are there
};

} // namespace

E3RESULT TOBJ3D::UpdateGeometryCache(uint32_t request, const MATRIX3D* world, e3_VIEWPORT* viewport,
                                     e3_CONTEXT* context)
{
    try {
        if (request & e3_CACHE_BOUNDS & ~cacheflags)
            CalcBoundingBox();
        if (!pointcount)
            return 0;
        if (request & e3_CACHE_VISIBILITY && !CheckPerspective(request, viewport, world) &&
            request & e3_CACHE_DRAWING)
            return 0;
        const E3RESULT result = facecount || HasLitPoints()
                                    ? CACHEUPDATE(*this, request, world, viewport, context).Run()
                                    : 1;
        const uint32_t edgeParts = request & EDGEPARTS & ~cacheflags;
        if (result >= -1 && edgeParts && CalcEdgeFlags(viewport, request, world))
            cacheflags |= edgeParts;
        return result;
    } catch (const std::bad_alloc&) {
        return E3_OUTOFMEMORY;
    }
}
