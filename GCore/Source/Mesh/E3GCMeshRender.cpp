// Drawing a mesh through the viewport's driver: what is drawn at once, what is left for the sorted
// pass, and what selected nodes show besides.

#include "common/Meanwhile.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPalette.h"
#include "Graph/E3GCPointer.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCLens.h"
#include "View/E3GCShadow.h"
#include "View/E3GCViewport.h"

#include <algorithm>

namespace
{

bool IsSelected(const e3_NODE* node) { return node->flags & e3_FLAG_SELECTED; }

// Draws the whole surface, opaque.
void DrawAll(const TOBJ3D& mesh, RENDER_SPEC& spec)
{
    spec.flags &= ~(RENDER_SPEC_ALLTRIANGLES | RENDER_SPEC_SORTED);
    spec.opacity = 1;
    spec.first = 0;
    spec.count = mesh.tricount;
}

// Whether the selection makes a node translucent: the selected ones, or all others.
bool IsGhost(const TSCENE3D& scene, const e3_NODE* node)
{
    const uint16_t options = scene.render->drawOptions;
    if (!(options & RENDER_DRAW_GHOST))
        return false;
    const bool others = options & RENDER_DRAW_GHOSTOTHERS;
    return IsSelected(node) ? !others : others && scene.selection->count;
}

// The lines or points that a mode draws over its faces.
RENDER_MODE GetOverlay(uint32_t shows)
{
    if (shows & RENDER_SHOWS_OUTLINE)
        return RENDER_MODE_OUTLINE_LINES;
    if (shows & RENDER_SHOWS_EDGES)
        return RENDER_MODE_WIREFRAME;
    return shows & RENDER_SHOWS_POINTS ? RENDER_MODE_VERTICES : RENDER_MODE_DEFAULT;
}

// Faces, and what is drawn over them. What is transparent waits for the sorted pass.
void PrepareFaces(const TOBJ3D& mesh, const e3_NODE* node, RENDER_MODE limit, RENDER_SPEC2& spec)
{
    const RENDER& settings = *mesh.scene->render;
    const uint32_t shows = e3GetRenderMode(spec.mode).shows;
    const bool hasOutline = shows & RENDER_SHOWS_OUTLINE;
    const RENDER_MODE mode = hasOutline ? spec.mode : RENDER_MODE_SOLID;
    const bool isIllustration = mode == RENDER_MODE_SHADED_ILLUSTRATION;
    const bool isGhost = IsGhost(*mesh.scene, node);
    const bool hasTransparency = !(settings.switches & RENDER_SWITCH_NOTRANSPARENCY);

    DrawAll(mesh, spec);
    if (hasOutline)
        spec.extraWord = 0;
    if (hasOutline || !limit)
        spec.second = GetOverlay(shows);

    if (shows & RENDER_SHOWS_THROUGH) {
        spec.mode = RENDER_MODE_DEFAULT;
        spec.later = RENDER_MODE_TRANSPARENT;
        spec.laterOpacity = settings.transparencyFactor;
    } else if (isGhost || (node->opacity < 1 && hasTransparency)) {
        spec.mode = RENDER_MODE_DEFAULT;
        spec.later =
            isIllustration ? RENDER_MODE_SORTED_SHADED_ILLUSTRATION : RENDER_MODE_TRANSPARENT;
        spec.laterOpacity = node->opacity * (isGhost ? settings.ghostFactor : 1);
    } else if (mesh.renderstate & e3_MESHSTATE_TRANSPARENT && hasTransparency) {
        spec.later = isIllustration                      ? RENDER_MODE_SORTED_SHADED_ILLUSTRATION
                     : mode == RENDER_MODE_SOLID_OUTLINE ? RENDER_MODE_TRANSPARENT
                                                         : RENDER_MODE_SOLID;
        if (mesh.renderstate & e3_MESHSTATE_OPAQUE) {
            spec.mode = mode;
            spec.count = mesh.firsttransparent;
        } else {
            spec.mode = RENDER_MODE_DEFAULT;
        }
    } else {
        spec.mode = mode;
        spec.flags |= RENDER_SPEC_ALLTRIANGLES;
    }
}

// Draws through the driver. A mesh that reaches out of the view is clipped by the driver's other
// operations, unless the driver transforms it itself.
class PAINTER
{
public:
    PAINTER(e3_VIEWPORT* viewport, TOBJ3D* mesh)
        : driver(viewport->driver), mesh(mesh),
          mustClip(mesh->renderstate & e3_MESHSTATE_MUSTCLIP && !mesh->scene->GPU())
    {
    }

    E3RESULT Surface(RENDER_SPEC& spec) const
    {
        return mustClip ? driver->DrawMeshClipped(mesh, spec) : driver->DrawMesh(mesh, spec);
    }
    E3RESULT Edges(uint32_t color, uint32_t flags) const
    {
        return mustClip ? driver->DrawMeshEdgesClipped(mesh, color, flags)
                        : driver->DrawMeshEdges(mesh, color, flags);
    }

private:
    DRIVER3D* driver;
    TOBJ3D* mesh;
    bool mustClip;
};

// The surface of a solid mode. A driver that lights the mesh itself sees the tinted materials.
E3RESULT DrawSolid(const PAINTER& painter, TOBJ3D& mesh, RENDER_SPEC& spec)
{
    if (!spec.count)
        return 1;
    uint32_t tint = 0;
    if (spec.flags & RENDER_SPEC_SELECTED)
        tint |= e3_CACHE_TINTSELECTED;
    if (spec.mode == RENDER_MODE_SHADED_ILLUSTRATION)
        tint |= e3_CACHE_TINTCAD;
    if (!mesh.scene->GPU())
        tint = 0;
    if (!mesh.texpoints || !mesh.texfaces)
        spec.flags &= ~RENDER_SPEC_TEXTURES;
    if (tint)
        mesh.FixMaterialsForCAD(tint);
    const E3RESULT result = painter.Surface(spec);
    if (tint)
        mesh.FixMaterialsForCAD(0);
    return result;
}

// The surface in the colour of the background, so that it hides the edges behind it.
void DrawMask(const PAINTER& painter, TOBJ3D& mesh, RENDER_SPEC& spec)
{
    if (!mesh.scene->GPU()) {
        painter.Surface(spec); // the cache holds this colour already
        return;
    }
    const e3_PTR<MATERIAL3D> background(new MATERIAL3D(mesh.scene));
    background->ambient = background->litBase =
        UnpackColor(mesh.scene->colors[SCENE_COLOR_BACKGROUND]);
    background->diffuse = background->specular = background->emissive = {};
    background->litDiffuse = background->litSpecular = {};
    const Meanwhile material(mesh.material, background.get());
    const Meanwhile faceMaterials(mesh.facematerials, nullptr);
    painter.Surface(spec);
}

// Only edges, with the surface as their mask.
E3RESULT DrawIllustration(const PAINTER& painter, DRIVER3D* driver, TOBJ3D& mesh, RENDER_SPEC& spec)
{
    const bool raisesEdges = driver->GetCaps(DRIVER_CAPS_SURFACEOFFSET);
    spec.flags &= ~RENDER_SPEC_TEXTURES;
    if (spec.count) {
        if (raisesEdges)
            driver->AdjustLevel(-1);
        DrawMask(painter, mesh, spec);
        if (raisesEdges)
            driver->AdjustLevel(1);
    }
    if (driver->context && driver->context->interruptFlags)
        return -1;
    uint32_t edges = DRIVER_EDGE_MESH;
    if (!raisesEdges)
        edges |= DRIVER_EDGE_RAISED;
    if (spec.mode == RENDER_MODE_ILLUSTRATION)
        edges |= DRIVER_EDGE_OUTLINE;
    return painter.Edges(mesh.scene->colors[SCENE_COLOR_ILLUSTRATIONLINES], edges);
}

// What a solid surface needs.
uint32_t GetSolidFlags(const TOBJ3D& mesh, uint32_t request)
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
    if (mesh.scene && mesh.scene->render->byteSettings[1])
        parts |= e3_CACHE_TWOSIDED;
    return parts;
}

float LargestExtent(const BOX3D& box)
{
    const POINT3D size = box.max - box.min;
    return size.x < 0 ? 0 : std::max({size.x, size.y, size.z});
}

} // namespace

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
    case RENDER_MODE_ILLUSTRATION:
        parts |= WIRES | OUTLINES | e3_CACHE_FLATBACKGROUND | unlessDriver(e3_CACHE_FACETCOLORS);
        break;
    case RENDER_MODE_HIDDEN_WIREFRAME:
        parts |= WIRES | e3_CACHE_TRIANGLENORMALS | e3_CACHE_FLATBACKGROUND |
                 unlessDriver(e3_CACHE_FACETCOLORS);
        break;
    case RENDER_MODE_SOLID_OUTLINE:
        parts |= GetSolidFlags(*this, request) | OUTLINES | VERTICES;
        break;
    case RENDER_MODE_OUTLINE_LINES:
        parts = 0;
        [[fallthrough]];
    case RENDER_MODE_SHADED_ILLUSTRATION:
    case RENDER_MODE_SORTED_SHADED_ILLUSTRATION:
        parts |= GetSolidFlags(*this, request & ~e3_CACHE_HIGHLIGHTS) | OUTLINES | VERTICES |
                 e3_CACHE_MATERIALS | unlessDriver(e3_CACHE_TINTCAD);
        break;
    default: {
        const uint32_t shows = e3GetRenderMode(mode).shows;
        if (!(shows & RENDER_SHOWS_FACES))
            return 0;
        parts |= GetSolidFlags(*this, request);
        if (shows & RENDER_SHOWS_EDGES)
            parts |= e3_CACHE_EDGES;
    }
    }
    return parts | e3_CACHE_BOUNDS | e3_CACHE_VISIBILITY;
}

uint32_t TOBJ3D::_PreRender(e3_VIEWPORT* viewport, const MATRIX3D* world, const RENDER_SPEC& spec)
{
    const RENDER& settings = *scene->render;
    uint32_t options = e3_CACHE_DRAWING;
    if (settings.switches & RENDER_SWITCH_HIGHLIGHTS)
        options |= e3_CACHE_HIGHLIGHTS;
    if (settings.switches & RENDER_SWITCH_SMOOTH)
        options |= e3_CACHE_SMOOTH;
    if (spec.flags & RENDER_SPEC_SELECTED)
        options |= uint32_t(e3_CACHE_TINTSELECTED) | e3_CACHE_MATERIALS;
    // Outlines, and the colours of edges and points, are made here for each place and view.
    const bool dependsOnView =
        meshopts & e3_MESHOPT_OUTLINE ||
        e3GetRenderMode(spec.mode).shows & (RENDER_SHOWS_OUTLINE | RENDER_SHOWS_SHADED);
    if (scene->GPU()) {
        options |= e3_CACHE_DRIVERLIGHTS;
        if (!dependsOnView)
            return options;
    }
    if (CheckMatrixCache(viewport, world) && spec.pass == RENDER_PASS_SORTED)
        options |= GetRequiredCache(spec.mode, options);
    return options;
}

E3RESULT TOBJ3D::PreRender(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* world,
                           RENDER_SPEC2& spec, e3_CONTEXT* context)
{
    const RENDER& settings = *scene->render;
    const RENDER_MODE limit = spec.mode;
    spec.mode = GetRenderType(viewport, node);
    spec.second = RENDER_MODE_DEFAULT;
    const uint32_t options = _PreRender(viewport, world, spec);
    if (spec.flags & RENDER_SPEC_SELECTED)
        spec.extraWord = 0;
    if (IsSelected(node) && !(settings.drawOptions & RENDER_DRAW_OBJECT))
        spec.mode = RENDER_MODE_DEFAULT;
    if (limit)
        spec.mode = std::min(spec.mode, limit);

    // Which triangles are transparent is known only with the triangles.
    if (e3GetRenderMode(spec.mode).shows & RENDER_SHOWS_FACES && facecount && !tricount) {
        const E3RESULT result = UpdateGeometryCache(e3_CACHE_TRIANGLES, world, viewport, context);
        if (result < 0)
            return scene->OnError(result);
    }
    switch (spec.mode) {
    case RENDER_MODE_TRANSPARENT_BOUNDING_BOX:
        spec.mode = RENDER_MODE_DEFAULT;
        if (!limit || limit == RENDER_MODE_TRANSPARENT_BOUNDING_BOX)
            spec.later = RENDER_MODE_TRANSPARENT_BOUNDING_BOX;
        break;
    case RENDER_MODE_TRANSPARENT_BOUNDING_BOX_OUTLINE:
        spec.mode = RENDER_MODE_BOUNDING_BOX;
        if (!limit)
            spec.later = RENDER_MODE_TRANSPARENT_BOUNDING_BOX;
        break;
    case RENDER_MODE_ILLUSTRATION:
    case RENDER_MODE_HIDDEN_WIREFRAME:
        if (rvcolors)
            DestroyGeometryCache(e3_CACHE_VERTEXCOLORS);
        if (limit)
            spec.mode = limit;
        else
            DrawAll(*this, spec);
        break;
    default:
        if (e3GetRenderMode(spec.mode).shows & RENDER_SHOWS_FACES)
            PrepareFaces(*this, node, limit, spec);
        break;
    }

    uint32_t request = options;
    for (const RENDER_MODE mode : {spec.later, spec.second, spec.mode})
        if (mode)
            request |= GetRequiredCache(mode, options);
    if (!scene->GPU() && settings.switches & RENDER_SWITCH_VERTEXCROSSES)
        request |= GetRequiredCache(RENDER_MODE_VERTICES, options);
    if (IsSelected(node)) {
        if (settings.drawOptions & RENDER_DRAW_BOX)
            request |= GetRequiredCache(RENDER_MODE_BOUNDING_BOX, options);
        if (settings.drawOptions & RENDER_DRAW_VERTICES)
            request |= GetRequiredCache(RENDER_MODE_VERTICES, options);
        if (settings.drawOptions & RENDER_DRAW_WIREFRAME)
            request |= GetRequiredCache(RENDER_MODE_WIREFRAME, options);
        if (meshopts & e3_MESHOPT_OUTLINE)
            request |= GetRequiredCache(RENDER_MODE_OUTLINE_LINES, options);
    }
    if (trinormals && !(request & e3_CACHE_TRIANGLENORMALS) && !(meshopts & e3_MESHOPT_MOVING))
        DestroyGeometryCache(e3_CACHE_TRIANGLENORMALS);
    renderstate = (renderstate & ~e3_MESHSTATE_CLIP) | spec.clip;
    const E3RESULT result = UpdateGeometryCache(request, world, viewport, context);
    return result < 0 ? scene->OnError(result) : result;
}

E3RESULT TOBJ3D::Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* world,
                        RENDER_SPEC& spec, e3_CONTEXT* context)
{
    DRIVER3D* const driver = viewport->driver;
    const RENDER& settings = *scene->render;
    driver->SetModelMatrix(world);
    if (IsShowHidden(node))
        spec.flags |= RENDER_SPEC_SHOWHIDDEN;
    const E3RESULT result = spec.pass == RENDER_PASS_SORTED
                                ? RenderSorted(viewport, node, world, spec, context)
                                : RenderMain(viewport, node, spec);
    driver->SetModelMatrix(nullptr);
    if (spec.pass == RENDER_PASS_MAIN && IsSelected(node)) {
        if (settings.drawOptions & RENDER_DRAW_NORMALS)
            RenderNormals(viewport, world);
        if (settings.drawOptions & RENDER_DRAW_TANGENTS)
            RenderTangents(viewport, world);
    }
    return result;
}

// Meanwhile other nodes may have drawn the same mesh from elsewhere, or in a mode that needs less.
E3RESULT TOBJ3D::RenderSorted(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* world,
                              RENDER_SPEC& spec, e3_CONTEXT* context)
{
    if (scene->dropShadow && scene->dropShadow->node == node)
        spec.flags |= RENDER_SPEC_TEXTURES;
    renderstate = (renderstate & ~e3_MESHSTATE_CLIP) |
                  (viewport->lens->Clip(world, bbox) & e3_MESHSTATE_CLIP);
    const uint32_t options = _PreRender(viewport, world, spec);
    const uint32_t needed = GetRequiredCache(spec.mode, options) & ~e3_CACHE_SCREENPOINTS;
    UpdateGeometryCache(options | needed, world, viewport, context);
    spec.first = 0;
    if (spec.mode == RENDER_MODE_SOLID)
        spec.first = std::max(firsttransparent, 0);
    else if (spec.mode == RENDER_MODE_TRANSPARENT)
        spec.mode = RENDER_MODE_SOLID;
    else if (spec.mode == RENDER_MODE_SORTED_SHADED_ILLUSTRATION)
        spec.mode = RENDER_MODE_SHADED_ILLUSTRATION;
    spec.count = tricount - spec.first;
    return _Render(viewport, node, spec);
}

E3RESULT TOBJ3D::RenderMain(e3_VIEWPORT* viewport, e3_NODE* node, const RENDER_SPEC& spec)
{
    DRIVER3D* const driver = viewport->driver;
    const RENDER& settings = *scene->render;
    const auto draw = [&](RENDER_MODE mode) {
        RENDER_SPEC copy = spec;
        copy.mode = mode;
        return _Render(viewport, node, copy);
    };
    E3RESULT result = draw(spec.mode);
    if (result != -1 && spec.second)
        result = draw(spec.second);
    const bool isBoxOrPoints = e3GetRenderMode(spec.mode).shows &
                               (RENDER_SHOWS_BOX | RENDER_SHOWS_BOXFACES | RENDER_SHOWS_POINTS);
    const bool isGone = node->opacity <= 0 && !(settings.switches & RENDER_SWITCH_NOTRANSPARENCY);
    if (linecount && !isBoxOrPoints && !isGone)
        driver->DrawMeshLines(this);
    if (settings.switches & RENDER_SWITCH_VERTEXCROSSES) {
        driver->AdjustLevel(1);
        driver->DrawVertexCrosses(this, scene->colors[SCENE_COLOR_VERTEXCROSS]);
        driver->AdjustLevel(-1);
    }
    if (IsSelected(node)) {
        if (settings.drawOptions & RENDER_DRAW_WIREFRAME)
            draw(RENDER_MODE_WIREFRAME);
        if (settings.drawOptions & RENDER_DRAW_VERTICES)
            draw(RENDER_MODE_VERTICES);
        if (meshopts & e3_MESHOPT_OUTLINE)
            result =
                PAINTER(viewport, this)
                    .Edges(scene->colors[SCENE_COLOR_ILLUSTRATIONLINES], DRIVER_EDGE_SELECTION);
    }
    return result;
}

E3RESULT TOBJ3D::_Render(e3_VIEWPORT* viewport, e3_NODE* node, RENDER_SPEC& spec)
{
    DRIVER3D* const driver = viewport->driver;
    const PAINTER painter(viewport, this);
    RENDER& settings = *scene->render;
    const uint32_t* const colors = scene->colors;
    const auto paintBox = [&](uint32_t flags) {
        viewport->PaintBOX(nullptr, bbox, colors[SCENE_COLOR_BOUNDS], flags);
    };
    switch (spec.mode) {
    case RENDER_MODE_BOUNDING_BOX:
    case RENDER_MODE_TRANSPARENT_BOUNDING_BOX_OUTLINE:
        // The selection's box is drawn by the node.
        if (!IsSelected(node) || !(settings.drawOptions & RENDER_DRAW_BOX))
            paintBox(spec.mode == RENDER_MODE_BOUNDING_BOX ? uint32_t(e3_PAINTBOX_EDGES)
                                                           : e3_PAINTBOX_FACES | e3_PAINTBOX_EDGES);
        return 1;
    case RENDER_MODE_TRANSPARENT_BOUNDING_BOX:
        paintBox(e3_PAINTBOX_FACES);
        return 1;
    case RENDER_MODE_VERTICES:
        if (colorpoints && colorcount == pointcount)
            driver->DrawMeshColorPoints(this);
        else
            driver->DrawMeshPoints(this, colors[SCENE_COLOR_VERTICES]);
        return 1;
    case RENDER_MODE_SHADED_VERTICES:
        driver->DrawMeshShadedPoints(this);
        return 1;
    case RENDER_MODE_WIREFRAME:
    case RENDER_MODE_SHADED_WIREFRAME: {
        const Meanwhile thinLines(settings.outlineWidth, 1);
        return painter.Edges(node->wireColor, spec.mode == RENDER_MODE_WIREFRAME
                                                  ? uint32_t(DRIVER_EDGE_MESH)
                                                  : DRIVER_EDGE_MESH | DRIVER_EDGE_SHADED);
    }
    case RENDER_MODE_SOLID:
    case RENDER_MODE_SOLID_OUTLINE:
    case RENDER_MODE_SHADED_ILLUSTRATION:
        return DrawSolid(painter, *this, spec);
    case RENDER_MODE_ILLUSTRATION:
    case RENDER_MODE_HIDDEN_WIREFRAME:
        return DrawIllustration(painter, driver, *this, spec);
    case RENDER_MODE_ILLUSTRATION_LINES:
    case RENDER_MODE_OUTLINE_LINES:
        return painter.Edges(
            colors[spec.mode == RENDER_MODE_OUTLINE_LINES ? SCENE_COLOR_SHADEDILLUSTRATIONLINES
                                                          : SCENE_COLOR_ILLUSTRATIONLINES],
            DRIVER_EDGE_MESH | DRIVER_EDGE_OUTLINE | DRIVER_EDGE_RAISED);
    default:
        return 1;
    }
}

// --- Lines for whoever looks for errors in a model

void TOBJ3D::RenderNormals(e3_VIEWPORT* viewport, const MATRIX3D* world)
{
    if (!(scene->render->switches & RENDER_SWITCH_SMOOTH) || !vnormals || !rverts)
        return;
    const float length = 0.05f * LargestExtent(scene->bounds);
    const MATRIX3D turn = world && scene->GPU() ? world->GetNormalMatrix() : MATRIX3D();
    for (uint32_t i = 0; i < rvcount; ++i) {
        POINT3D point = points[rverts[i].point];
        if (world)
            point = world->PointTransform(point);
        const POINT3D normal = turn.VectorTransform(*rverts[i].normal).Normalize();
        const POINT3D tip = point + normal * length;
        viewport->PaintLine(&point, &tip, scene->colors[SCENE_COLOR_VERTEXNORMAL]);
    }
}

void TOBJ3D::RenderTangents(e3_VIEWPORT* viewport, const MATRIX3D* world)
{
    constexpr uint32_t TANGENT = 0xFF0000, BINORMAL = 0x0000FF;
    const MESHITEM* const item = GetItem(e3_ITEM_TANGENTS);
    if (!item || item->Elements<RTriTangent>().size() != tricount) // a file may hold any number
        return;
    const float length = 0.07f * LargestExtent(scene->bounds);
    viewport->driver->AdjustLevel(1);
    for (uint32_t triangle = 0; triangle < tricount; ++triangle) {
        POINT3D middle = GetTriMiddle(triangle, points);
        if (world)
            middle = world->PointTransform(middle);
        const auto paint = [&](POINT3D direction, uint32_t color) {
            if (world)
                direction = world->VectorTransform(direction);
            const POINT3D tip = middle + direction.Normalize() * length;
            viewport->PaintLine(&middle, &tip, color);
        };
        paint(cacheitem[triangle].tangent, TANGENT);
        paint(cacheitem[triangle].binormal, BINORMAL);
    }
    viewport->driver->AdjustLevel(-1);
}
