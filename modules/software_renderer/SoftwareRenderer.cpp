// The render driver: paints the scene with the processor's cores, into the host's window or into
// memory. The engine creates it under two names; the second one leaves the frame transparent where
// nothing is.
//
// The drawing operations only note what is to be painted, with all values that may change until
// the end of the frame. DRIVER_PHASE_DRAWN paints.
#include "common/Saturate.h"
#include "Foundation/E3GCModule.h"
#include "FrameText.h"
#include "Raster.h"

#include <algorithm>
#include <cstring>
#include <gtk/gtk.h>
#include <unordered_map>

namespace
{

constexpr float POINTSIZE = 3, CROSSSIZE = 5; // in pixels

uint32_t Word(const POINT3D& color)
{
    const auto part = [](float value) { return uint32_t(Saturate<uint8_t>(value * 255 + 0.5f)); };
    return part(color.x) | part(color.y) << 8 | part(color.z) << 16;
}

class SoftwareRenderer final : public DRIVER3D
{
public:
    explicit SoftwareRenderer(bool hasAlpha) : hasAlpha(hasAlpha)
    {
        description.name.Set(GetInterfaceName());
        info = &description;
    }

    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return hasAlpha ? E3_ALPHADRIVER : E3_DEFAULTDRIVER; }
    int GetInterfaceVersion() override { return E3_INTERFACE_VERSION; }
    int GetCaps(int question) override;
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override;

    int Attach(_GtkWidget* newWidget, e3_VIEWPORT* newViewport, uint32_t, uint32_t) override;
    int FramePhase(DRIVER_PHASE phase, int value) override;
    void SetViewportSize(int width, int height) override;
    void SetBackground(uint32_t color) override { background3D = color; }
    void SetModelMatrix(const MATRIX3D* model) override
    {
        place.world = model ? *model : MATRIX3D();
    }
    void AdjustLevel(int delta) override { place.level += delta; }

    int DrawMesh(TOBJ3D* mesh, RENDER_SPEC& spec) override;
    int DrawMeshClipped(TOBJ3D* mesh, RENDER_SPEC& spec) override { return DrawMesh(mesh, spec); }
    int DrawMeshEdges(TOBJ3D* mesh, uint32_t color, uint32_t edges) override;
    int DrawMeshEdgesClipped(TOBJ3D* mesh, uint32_t color, uint32_t edges) override
    {
        return DrawMeshEdges(mesh, color, edges);
    }
    void DrawMeshLines(TOBJ3D* mesh) override;
    void DrawVertexCrosses(TOBJ3D* mesh, uint32_t color) override;
    void DrawMeshPoints(TOBJ3D* mesh, uint32_t color) override;
    void DrawMeshColorPoints(TOBJ3D* mesh) override;
    void DrawMeshShadedPoints(TOBJ3D* mesh) override;

    void DrawLines(const POINT3D* points, int count, uint32_t color) override;
    void DrawPolygon(const POINT3D* points, const POINT3D* colors, int count, uint32_t color,
                     uint32_t face) override;
    void DrawPoints(TOBJ3D* mesh, const POINT3D* points, const uint32_t* colors,
                    int count) override;
    void DrawSprite(TSPRITE* sprite) override;
    void DrawText(const tagRECT* position, const wchar_t* text, uint32_t color) override
    {
        texts.push_back({position->left, position->top, text, color});
    }

    void PresentFrame(_GdkDrawable* drawable, const tagRECT* rect) override;
    e3_WORD GetFrameData(DRIVER_FRAMEDATA item, uint32_t) override;
    bool Capture(TPicture* picture) override;
    void SetStageTexture(TPicture* picture, bool load, int stage) override;
    void OnReleased(DRIVER_RELEASED what, e3_GENERIC* object) override;

    // Nothing is drawn outside of frames.
    void SetDynamicsUp(_GtkWidget*) override {}
    bool DynamicsValid(_GtkWidget*) override { return false; }
    void DrawTransientLine(_GtkWidget*, const POINT3D&, const POINT3D&) override {}
    void MoveWindow(int, int) override {}

private:
    struct TEXT {
        int x, y;
        std::wstring text;
        uint32_t color;
    };

    ~SoftwareRenderer() override { SetBkImage(nullptr); }

    void Paint();
    bool IsOpened(const TSCENE3D& shown) const;
    SURFACE Plain(LAYER layer, float opacity = 1) const;
    void AddLines(std::span<const SEGMENT> segments, const PLACE& where, float width);
    void AddMarks(std::span<const MARK> marks, float size);
    std::shared_ptr<const TEXTURE> GetTexture(TPicture* picture);
    TEXTUREMAP GetMap(const MATERIALMAP& map);
    void FillRows(unsigned char* rows, int bits) const; // as in a TPicture
    GdkImage* GetImage(GdkDrawable* drawable);

    const bool hasAlpha;
    DRIVERINFO description;
    e3_VIEWPORT* viewport = nullptr;
    int width = 0, height = 0;
    uint32_t background3D = 0;

    // The state that later drawing operations take along.
    PLACE place;
    bool testsDepth = true;
    uint32_t pattern = 0;
    float lineWidth = 1;

    RASTER raster;
    std::vector<TEXT> texts;
    std::span<const uint32_t> frame; // as it is shown
    std::vector<uint32_t> withTexts;
    std::vector<unsigned char> frameData;
    std::unique_ptr<GdkImage, void (*)(void*)> image{nullptr, g_object_unref}; // for the window
    e3_PTR<TPicture> capture;
    // Pictures stay while their textures do, so no other one takes their address.
    std::unordered_map<TPicture*, std::pair<e3_PTR<TPicture>, std::shared_ptr<const TEXTURE>>>
        textures;
};

// --- Settings and state

int SoftwareRenderer::GetCaps(int question)
{
    switch (question) {
    case DRIVER_CAPS_FLOATSCREEN:
    case DRIVER_CAPS_TRANSFORM:
    case DRIVER_CAPS_BLENDING:
    case DRIVER_CAPS_SURFACEOFFSET:
    case DRIVER_CAPS_LARGEVIEWS:
        return 1;
    case DRIVER_CAPS_RENDERSIZE:
        return DRIVER_RENDERSIZE;
    case DRIVER_CAPS_SCENESIZE:
        return DRIVER_SCENESIZE;
    case DRIVER_CAPS_MESHSIZE:
        return DRIVER_MESHSIZE;
    default:
        return 0;
    }
}

e3_WORD SoftwareRenderer::SetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    switch (id) {
    case DRIVER_STATE_PATTERN:
        pattern = uint32_t(value);
        return 1;
    case DRIVER_STATE_DEPTHTEST:
        testsDepth = value;
        return 1;
    case DRIVER_STATE_CLIPPLANE:
        place.isClipped = value;
        return 1;
    case DRIVER_STATE_LINEWIDTH:
        lineWidth = type == e3_VALUE_FLOAT && value ? *reinterpret_cast<float*>(value) : 1;
        return 1;
    default:
        return 0;
    }
}

int SoftwareRenderer::Attach(_GtkWidget* newWidget, e3_VIEWPORT* newViewport, uint32_t, uint32_t)
{
    widget = newWidget;
    viewport = newViewport;
    image.reset();
    scene = viewport && viewport->cameraNode ? viewport->cameraNode->scene : nullptr;
    raster.Forget();
    return 1;
}

void SoftwareRenderer::SetViewportSize(int newWidth, int newHeight)
{
    constexpr int LARGEST = 15000; // the rasteriser's coordinates end a little further out
    width = std::clamp(newWidth, 0, LARGEST);
    height = std::clamp(newHeight, 0, LARGEST);
}

int SoftwareRenderer::FramePhase(DRIVER_PHASE phase, int)
{
    switch (phase) {
    case DRIVER_PHASE_BACKGROUND:
        raster.Clear();
        texts.clear();
        place = {};
        testsDepth = true;
        pattern = 0;
        lineWidth = 1;
        break;
    case DRIVER_PHASE_DRAWN:
        Paint();
        break;
    default:
        break;
    }
    return 1;
}

void SoftwareRenderer::Paint()
{
    if (!viewport || !viewport->lens || !viewport->cameraNode || !width || !height)
        return;
    TSCENE3D& shown = *viewport->cameraNode->scene;
    RASTER::VIEW view;
    view.width = width;
    view.height = height;
    view.lens = viewport->lens;
    view.lights = shown.GetLights();
    view.hasHighlights = shown.render->switches & RENDER_SWITCH_HIGHLIGHTS;
    view.hasBackColors = dataProc(&shown, DRIVER_DATA_BACKCOLORS);
    view.background = background3D;
    if (background)
        view.picture = GetTexture(background);
    view.hasAlpha = hasAlpha;
    frame = {}; // should there be no memory for a new one
    frame = raster.Paint(view);
    if (!texts.empty()) {
        withTexts.assign(frame.begin(), frame.end());
        for (const TEXT& text : texts)
            PaintText(text.text, text.x, text.y, text.color, withTexts.data(), width, height);
        frame = withTexts;
    }
    texts.clear();
    AgeMeshCopies();
    if (const e3_PTR<TPicture> target = std::exchange(capture, nullptr))
        if (target->Create(hasAlpha ? 32 : 24, width, height))
            FillRows(target->GetScanLine(height - 1), hasAlpha ? 32 : 24);
}

// --- Meshes

SURFACE SoftwareRenderer::Plain(LAYER layer, float opacity) const
{
    SURFACE surface;
    surface.layer = !testsDepth ? LAYER_OVERLAYS : opacity == 1 ? layer : LAYER_BLENDED;
    surface.opacity = opacity;
    return surface;
}

// Whether one looks through the section into what it has cut open.
bool SoftwareRenderer::IsOpened(const TSCENE3D& shown) const
{
    const PLANE3D& plane = static_cast<const CAMERATRANSFORM*>(viewport->lens)->userPlane;
    return shown.clipPlaneNode &&
           (viewport->lens->IsOrtho() ? plane.abc.z > 0 : plane.Distance({}) < 0);
}

int SoftwareRenderer::DrawMesh(TOBJ3D* mesh, RENDER_SPEC& spec)
{
    if (!mesh->tris || !mesh->points || spec.first >= mesh->tricount)
        return 1;
    const bool isSmooth = mesh->scene->render->switches & RENDER_SWITCH_SMOOTH;
    std::shared_ptr<const MESHCOPY> copy = GetMeshCopy(*mesh, isSmooth);
    const bool isSorted = spec.pass == RENDER_PASS_SORTED;
    const bool isMask =
        spec.mode == RENDER_MODE_ILLUSTRATION || spec.mode == RENDER_MODE_HIDDEN_WIREFRAME;
    std::vector<SURFACE> surfaces;
    for (const uint32_t face : copy->materialFaces) {
        SURFACE& surface = surfaces.emplace_back(Plain(isSorted ? LAYER_BLENDED : LAYER_SOLID));
        surface.showsBack = spec.flags & RENDER_SPEC_SHOWHIDDEN;
        surface.hasColors = !isMask;
        const auto* const material = static_cast<MATERIAL3D*>(mesh->GetFaceMaterial(face));
        if (!material)
            continue;
        surface.material = *material;
        surface.showsBack &=
            !material->IsOneSided() || mesh->scene->showsAllBacks || IsOpened(*mesh->scene);
        if (isSorted)
            surface.opacity = spec.opacity * material->opacity;
        if (!copy->hasTexture || !(spec.flags & RENDER_SPEC_TEXTURES))
            continue;
        surface.colorMap = GetMap(material->maps[MAP_DIFFUSE]);
        if (!(material->maps[MAP_DIFFUSE].flags & MAPFLAG_MODULATE)) // white is lit then
            surface.colorMap.under = material->diffuse;
        if (material->maps[MAP_SPECULAR].flags & MAPFLAG_METAL)
            surface.metalMap = GetMap(material->maps[MAP_SPECULAR]);
        surface.opacityMap = GetMap(material->maps[MAP_OPACITY]);
        surface.glowMap = GetMap(material->maps[MAP_EMISSION]);
    }
    raster.AddMesh(std::move(copy), place, raster.AddSurfaces(surfaces), spec.first,
                   std::min(spec.count, mesh->tricount - spec.first));
    return 1;
}

int SoftwareRenderer::DrawMeshEdges(TOBJ3D* mesh, uint32_t color, uint32_t edges)
{
    if (!mesh->edges || !mesh->tris || !mesh->points)
        return 1;
    const bool isShaded = edges & DRIVER_EDGE_SHADED && mesh->facetcolors;
    const bool onlyOutline = edges & (DRIVER_EDGE_OUTLINE | DRIVER_EDGE_SELECTION);
    std::vector<SEGMENT> segments;
    segments.reserve(mesh->edgecount);
    for (uint32_t i = 0; i < mesh->edgecount; ++i) {
        const REdge& edge = mesh->edges[i];
        if (edge.tri1 == REdge::NoTriangle)
            continue;
        // The side is known by the corner at which it begins.
        const int side = edge.corner2 == (edge.corner1 + 1) % 3 ? edge.corner1 : edge.corner2;
        const bool isOutline = edge.flags & (REDGE_SILHOUETTE | REDGE_CREASE);
        if (onlyOutline ? !isOutline : !(mesh->tris[edge.tri1].flags >> side & 1))
            continue;
        segments.push_back({mesh->points[mesh->GetTriPoint(edge.tri1, edge.corner1)],
                            mesh->points[mesh->GetTriPoint(edge.tri1, edge.corner2)],
                            isShaded ? Word(mesh->facetcolors[edge.tri1]) : color});
    }
    PLACE where = place;
    where.level += edges & DRIVER_EDGE_RAISED ? 1 : 0;
    AddLines(segments, where, mesh->scene->render->outlineWidth);
    return 1;
}

void SoftwareRenderer::DrawMeshLines(TOBJ3D* mesh)
{
    std::vector<SEGMENT> segments;
    const uint32_t plain = mesh->scene ? mesh->scene->colors[SCENE_COLOR_LINES] : 0;
    for (uint32_t line = 0; mesh->lines && line < mesh->linecount; ++line) {
        const auto* const material = static_cast<MATERIAL3D*>(mesh->GetLineMaterial(line));
        const bool hasOwn = material && material != mesh->GetSceneMaterial();
        const uint32_t color = mesh->linecolors ? Word(mesh->linecolors[line])
                               : hasOwn         ? material->packedDiffuse
                                                : plain;
        const uint32_t size = mesh->lines[line] ? mesh->GetLineSize(line) : 0;
        for (uint32_t i = 1; i < size; ++i) {
            const uint32_t from = mesh->lines[line][i - 1], to = mesh->lines[line][i];
            if (from < mesh->pointcount && to < mesh->pointcount)
                segments.push_back({mesh->points[from], mesh->points[to], color});
        }
    }
    AddLines(segments, place, lineWidth);
}

void SoftwareRenderer::DrawVertexCrosses(TOBJ3D* mesh, uint32_t color)
{
    std::vector<MARK> marks;
    for (uint32_t i = 0; i < mesh->pointcount; ++i)
        marks.push_back({mesh->points[i], color, true});
    AddMarks(marks, CROSSSIZE);
}

void SoftwareRenderer::DrawMeshPoints(TOBJ3D* mesh, uint32_t color)
{
    std::vector<MARK> marks;
    for (uint32_t i = 0; i < mesh->pointcount; ++i)
        marks.push_back({mesh->points[i], color});
    AddMarks(marks, POINTSIZE);
}

void SoftwareRenderer::DrawMeshColorPoints(TOBJ3D* mesh)
{
    std::vector<MARK> marks;
    for (uint32_t i = 0; i < std::min(mesh->pointcount, mesh->colorcount); ++i)
        marks.push_back({mesh->points[i], Word(mesh->colorpoints[i])});
    AddMarks(marks, POINTSIZE);
}

void SoftwareRenderer::DrawMeshShadedPoints(TOBJ3D* mesh)
{
    e3_VIEWDIRECTION toViewer(viewport->lens);
    toViewer.ToObject(place.world);
    std::vector<MARK> marks;
    for (uint32_t i = 0; mesh->rverts && mesh->rvcolors && i < mesh->rvcount; ++i) {
        const POINT3D& point = mesh->points[mesh->rverts[i].point];
        const bool isBack =
            mesh->rvbackcolors && Dot(toViewer.From(point), *mesh->rverts[i].normal) < 0;
        marks.push_back({point, Word(isBack ? mesh->rvbackcolors[i] : mesh->rvcolors[i].color)});
    }
    AddMarks(marks, POINTSIZE);
}

// --- Lines, polygons, points, labels

void SoftwareRenderer::AddLines(std::span<const SEGMENT> segments, const PLACE& where, float size)
{
    SURFACE surface = Plain(pattern ? LAYER_BLENDED : LAYER_LINES);
    surface.isLine = true;
    surface.pattern = pattern;
    raster.AddSegments(segments, where, raster.AddSurfaces({&surface, 1}), size);
}

void SoftwareRenderer::AddMarks(std::span<const MARK> marks, float size)
{
    SURFACE surface = Plain(LAYER_LINES);
    surface.isLine = true;
    raster.AddMarks(marks, place, raster.AddSurfaces({&surface, 1}), size);
}

void SoftwareRenderer::DrawLines(const POINT3D* points, int count, uint32_t color)
{
    std::vector<SEGMENT> segments;
    for (int i = 0; i + 1 < count; i += 2)
        segments.push_back({points[i], points[i + 1], color});
    AddLines(segments, place, lineWidth);
}

void SoftwareRenderer::DrawPolygon(const POINT3D* points, const POINT3D* colors, int count,
                                   uint32_t color, uint32_t face)
{
    const float opacity = face == DRIVER_FACE_TRANSLUCENT ? float(color >> 24) / 255 : 1;
    SURFACE plain = Plain(LAYER_SOLID, opacity);
    const uint32_t surface = raster.AddSurfaces({&plain, 1});
    for (int i = 2; i < count; ++i) {
        const int corners[] = {0, i - 1, i};
        TRIANGLE triangle;
        for (int k = 0; k < 3; ++k) {
            triangle.points[k] = points[corners[k]];
            triangle.colors[k] = colors ? Word(colors[corners[k]]) : color & 0xFFFFFF;
        }
        raster.AddTriangles({&triangle, 1}, place, surface);
    }
}

void SoftwareRenderer::DrawPoints(TOBJ3D* mesh, const POINT3D* points, const uint32_t* colors,
                                  int count)
{
    if (!points && mesh) {
        points = mesh->points;
        count = std::min(count, int(mesh->pointcount));
    }
    std::vector<MARK> marks;
    for (int i = 0; points && i < count; ++i)
        marks.push_back({points[i], colors[i] & 0xFFFFFF});
    AddMarks(marks, POINTSIZE);
}

void SoftwareRenderer::DrawSprite(TSPRITE* sprite)
{
    TPicture* const picture =
        sprite->material ? sprite->material->maps[MAP_DIFFUSE].picture : nullptr;
    if (!picture)
        return;
    SURFACE surface = Plain(LAYER_BLENDED);
    surface.colorMap.texture = GetTexture(picture);
    surface.colorMap.clampsU = surface.colorMap.clampsV = true;
    QUAD quad;
    for (int i = 0; i < 4; ++i) {
        quad.corners[i] = sprite->labelScreenQuad[i];
        quad.texture[i] = {sprite->labelTexCoords[i].x, 1 - sprite->labelTexCoords[i].y};
    }
    raster.AddQuad(quad, raster.AddSurfaces({&surface, 1}));
}

// --- Pictures

std::shared_ptr<const TEXTURE> SoftwareRenderer::GetTexture(TPicture* picture)
{
    auto& [held, texture] = textures[picture];
    if (!texture) {
        held = e3Share(picture);
        texture = std::make_shared<TEXTURE>(*picture);
    }
    return texture;
}

TEXTUREMAP SoftwareRenderer::GetMap(const MATERIALMAP& map)
{
    TEXTUREMAP result;
    if (!map.picture)
        return result;
    result.texture = GetTexture(map.picture);
    result.amount = std::clamp(map.amount, 0.f, 1.f);
    result.clampsU = map.flags & MAPFLAG_CLAMPU;
    result.clampsV = map.flags & MAPFLAG_CLAMPV;
    memcpy(result.matrix, map.matrix, sizeof map.matrix);
    return result;
}

void SoftwareRenderer::SetStageTexture(TPicture* picture, bool, int) { textures.erase(picture); }

void SoftwareRenderer::OnReleased(DRIVER_RELEASED what, e3_GENERIC*)
{
    if (what != DRIVER_RELEASED_SCENE)
        return;
    raster.Forget();
    textures.clear();
    viewport = nullptr;
    scene = nullptr;
}

// --- The frame

void SoftwareRenderer::FillRows(unsigned char* rows, int bits) const
{
    const int stride = ScanBytes(width, bits);
    for (int y = 0; y < height; ++y) {
        const uint32_t* const from = &frame[size_t(height - 1 - y) * width];
        unsigned char* to = rows + size_t(y) * stride;
        if (bits == 32) {
            memcpy(to, from, size_t(width) * 4);
            continue;
        }
        for (int x = 0; x < width; ++x, to += 3)
            memcpy(to, &from[x], 3);
    }
}

e3_WORD SoftwareRenderer::GetFrameData(DRIVER_FRAMEDATA item, uint32_t)
{
    const int bits = hasAlpha ? 32 : 24;
    if (frame.size() != size_t(width) * height || frame.empty())
        return 0;
    const size_t size = size_t(ScanBytes(width, bits)) * height;
    if (item == DRIVER_FRAMEDATA_SIZE)
        return size;
    if (item != DRIVER_FRAMEDATA_PIXELS)
        return 0;
    frameData.assign(size, 0);
    FillRows(frameData.data(), bits);
    return reinterpret_cast<e3_WORD>(frameData.data());
}

bool SoftwareRenderer::Capture(TPicture* picture)
{
    capture = e3Share(picture);
    return true;
}

void SoftwareRenderer::PresentFrame(_GdkDrawable* drawable, const tagRECT* rect)
{
    if (!drawable || frame.size() != size_t(width) * height || frame.empty())
        return;
    const int left = rect ? std::clamp(rect->left, 0, width) : 0;
    const int top = rect ? std::clamp(rect->top, 0, height) : 0;
    const int right = rect ? std::clamp(rect->right, left, width) : width;
    const int bottom = rect ? std::clamp(rect->bottom, top, height) : height;
    if (left == right || top == bottom)
        return;
    if (GdkImage* const image = GetImage(drawable)) {
        for (int y = top; y < bottom; ++y)
            memcpy(static_cast<char*>(image->mem) + size_t(y) * image->bpl + size_t(left) * 4,
                   &frame[size_t(y) * width + left], size_t(right - left) * 4);
        GdkGC* const gc = gdk_gc_new(drawable);
        gdk_draw_image(drawable, gc, image, left, top, left, top, right - left, bottom - top);
        g_object_unref(gc);
    } else { // Cairo knows every kind of screen
        cairo_t* const canvas = gdk_cairo_create(drawable);
        auto* const pixels = const_cast<uint32_t*>(frame.data()); // it only reads them
        cairo_surface_t* const picture = cairo_image_surface_create_for_data(
            reinterpret_cast<unsigned char*>(pixels), CAIRO_FORMAT_RGB24, width, height, width * 4);
        cairo_set_source_surface(canvas, picture, 0, 0);
        cairo_rectangle(canvas, left, top, right - left, bottom - top);
        cairo_fill(canvas);
        cairo_surface_destroy(picture);
        cairo_destroy(canvas);
    }
}

// An image of the frame's size whose pixels are like the frame's; null when the screen has others.
// It stays from frame to frame, since new memory for it costs more than to fill it.
GdkImage* SoftwareRenderer::GetImage(GdkDrawable* drawable)
{
    GdkVisual* const visual = gdk_drawable_get_visual(drawable);
    if (!visual || visual->red_mask != 0xFF0000 || visual->blue_mask != 0xFF)
        return nullptr;
    if (image && image->visual == visual && image->width == width && image->height == height) {
        gdk_display_sync(gdk_drawable_get_display(drawable)); // it may still show the last frame
    } else {
        image.reset(gdk_image_new(GDK_IMAGE_FASTEST, visual, width, height));
        if (image && (image->bpp != 4 || image->byte_order != GDK_LSB_FIRST))
            image.reset();
    }
    return image.get();
}

} // namespace

// Hosts list the classes of the first kind as renderers.
const E3MODULE e3_module = {
    .classes = {{E3_DEFAULTDRIVER, L"Software renderer", E3_EXTENSION_DRIVER,
                 []() -> e3_EXTENSION* { return new SoftwareRenderer(false); }},
                {E3_ALPHADRIVER, L"Software renderer with transparency", 0,
                 []() -> e3_EXTENSION* { return new SoftwareRenderer(true); }}}};
