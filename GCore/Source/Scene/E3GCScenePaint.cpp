// One frame of a viewport: what has changed is brought up to date, the node tree is queued, the
// queue is drawn, and the driver shows the result.
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCMemory.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCObject.h"
#include "Images/E3GCSprite.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCLens.h"
#include "View/E3GCRenderQueue.h"
#include "View/E3GCShadow.h"
#include "View/E3GCViewport.h"
#include "View/E3GCWidget.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <iterator>
#include <numeric>

namespace
{

double Milliseconds()
{
    using namespace std::chrono;
    return duration<double, std::milli>(steady_clock::now().time_since_epoch()).count();
}

bool Answers(int phase) { return phase & 0xFF; }

// The driver's state while one object is drawn.
class DRAWSTATE
{
public:
    DRAWSTATE(TSCENE3D& scene, DRIVER3D& driver, const RENDERITEM& item, int level)
        : driver(driver), isClipped(scene.clipPlaneNode && scene.IsClipRequied(&item)), level(level)
    {
        if (isClipped)
            driver.SetParam(DRIVER_STATE_CLIPPLANE, 1, e3_VALUE_BOOL);
        if (level)
            driver.AdjustLevel(level);
    }
    DRAWSTATE(const DRAWSTATE&) = delete;
    ~DRAWSTATE()
    {
        if (level)
            driver.AdjustLevel(-level);
        if (isClipped)
            driver.SetParam(DRIVER_STATE_CLIPPLANE, 0, e3_VALUE_BOOL);
    }

private:
    DRIVER3D& driver;
    const bool isClipped;
    const int level;
};

class FRAME
{
public:
    FRAME(TSCENE3D& scene, e3_VIEWPORT& viewport, e3_CONTEXT* context, uint32_t flags)
        : scene(scene), viewport(viewport), driver(*viewport.driver), context(context),
          flags(flags), start(Milliseconds()),
          gridMode(viewport.gridMode >= 0 ? viewport.gridMode : scene.render->gridMode)
    {
        driver.context = context;
    }
    FRAME(const FRAME&) = delete;
    // However the frame ends, nothing of it stays behind.
    ~FRAME()
    {
        scene.sortQueue->DeleteAll();
        scene.renderQueue.clear();
        driver.context = nullptr;
    }

    E3RESULT Paint(_GdkDrawable* drawable, const tagRECT* rect);

private:
    bool Interrupted(uint32_t how = ~0u) const { return context && context->interruptFlags & how; }
    bool UpdateDriver();
    void UpdateLights();
    void Draw();
    void DrawMainPass();
    void DrawSortedPass();
    void DrawItem(RENDERITEM& item, RENDER_SPEC2& spec);
    void DrawCrossSection();
    void DrawSprites(bool onTop);
    void DrawGrid();
    void DrawWidgets();
    bool IsAboveFloor() const;
    void SetFlags(RENDER_SPEC& spec, e3_NODE* node, uint8_t passFlags) const;
    void MeasureRate();

    TSCENE3D& scene;
    e3_VIEWPORT& viewport;
    DRIVER3D& driver;
    e3_CONTEXT* const context;
    const uint32_t flags;
    const double start;
    int gridMode; // GRID_MODE_OFF once it is painted
    E3RESULT result = 1;
};

E3RESULT FRAME::Paint(_GdkDrawable* drawable, const tagRECT* rect)
{
    scene.CheckDropShadowValidity(context);
    scene.CheckLens(&viewport, context);
    const bool isCorrected = !viewport.lens->IsOrtho() && scene.render->optionByte2 & 1;
    scene.sceneFlags = isCorrected ? scene.sceneFlags | SCENE_FLAG_PERSPECTIVE
                                   : scene.sceneFlags & ~SCENE_FLAG_PERSPECTIVE;
    if (!Answers(driver.FramePhase(DRIVER_PHASE_BEGIN, 0)))
        return result;
    if (!UpdateDriver()) {
        scene.UpdateScreen(SCREEN_REPAINT, nullptr);
        return SCENE_RESULT_UNUSABLE;
    }
    UpdateLights();

    const bool isForced = flags & SCENE_RENDER_FORCE;
    if (isForced || viewport.dirty & (e3_DIRTY_CONTENT | e3_DIRTY_ALWAYS)) {
        driver.FramePhase(DRIVER_PHASE_BACKGROUND, 1);
        if (isForced)
            driver.FramePhase(DRIVER_PHASE_FORCED, 0);
        driver.SetBackground(scene.colors[SCENE_COLOR_BACKGROUND]);
        if (Answers(driver.FramePhase(DRIVER_PHASE_DRAW, 0)))
            Draw();
        if (!(flags & SCENE_RENDER_NOSTATUS))
            scene.SetRenderProcess(0, context);
        // What an interrupt has left out is painted next time.
        viewport.dirty &= ~e3_DIRTY_ALWAYS;
        if (!Interrupted(e3_INTERRUPT_CANCEL))
            viewport.dirty &= ~e3_DIRTY_CONTENT;
        if (isForced)
            driver.FramePhase(DRIVER_PHASE_FORCEDDONE, 0);
        scene.RenderViewportTexts(&viewport, result);
        driver.FramePhase(DRIVER_PHASE_DRAWN, 0); // most of the work
        if (!(flags & SCENE_RENDER_NOSTATUS) && !(scene.sceneFlags & SCENE_FLAG_QUIET))
            MeasureRate();
    }
    if (drawable && !Interrupted(e3_INTERRUPT_CANCEL))
        driver.PresentFrame(drawable, rect);
    driver.FramePhase(DRIVER_PHASE_END, 0);
    if (context && scene.render->reportProgress)
        context->SetProgress(-1, -1, 0);
    return result;
}

// False when it can't paint at this size.
bool FRAME::UpdateDriver()
{
    const bool isGPU = scene.GPU();
    if (isGPU != static_cast<bool>(scene.sceneFlags & SCENE_FLAG_GPU)) {
        scene.sceneFlags ^= SCENE_FLAG_GPU;
        for (e3_VIEWPORT* each : e3Each<e3_VIEWPORT>(scene.viewports))
            each->gpuTransform = isGPU;
        viewport.dirty |= e3_DIRTY_CONTENT | e3_DIRTY_VIEW;
        scene.FlushGeometryCache(e3_CACHE_ONMATRIX);
    }
    if (viewport.sizeChanged) {
        driver.SetViewportSize(viewport.width, viewport.height);
        viewport.sizeChanged = false;
        if (driver.GetCaps(DRIVER_CAPS_UNUSABLE))
            return false;
    }
    if (driver.GetCaps(DRIVER_CAPS_FULLFRAMES))
        viewport.dirty |= e3_DIRTY_ALWAYS;
    return true;
}

void FRAME::UpdateLights()
{
    constexpr uint32_t CHANGED = SCENE_FLAG_LIGHTSCHANGED | SCENE_FLAG_STRUCTURECHANGED;
    constexpr uint32_t DIRTY = e3_DIRTY_CONTENT | e3_DIRTY_VIEW;
    const bool hasChanged = scene.sceneFlags & CHANGED;
    if (hasChanged)
        scene.RecreateLightCache(true);
    if (hasChanged || viewport.dirty & DIRTY || scene.sceneFlags & SCENE_FLAG_HEADLIGHT)
        scene.UpdateLightCache(&viewport);
    if (!(viewport.dirty & DIRTY))
        return;
    scene.ResetObjects(context);
    if (!(flags & SCENE_RENDER_NOSTATUS))
        scene.SetRenderProcess(1, context);
    viewport.dirty &= ~e3_DIRTY_VIEW;
}

void FRAME::Draw()
{
    scene.renderQueue.clear();
    scene.queueMatrices.clear();
    scene.partList->Update();
    const e3_PARTLIST::USE use(*scene.partList);
    scene.partList->Draw(&viewport, context);
    if (Interrupted(e3_INTERRUPT_CANCEL)) {
        result = SCENE_RESULT_INTERRUPTED;
        return;
    }
    if (scene._IsShowAxis(&viewport))
        scene.PaintAxis(&viewport);
    DrawMainPass();
    if (Interrupted(e3_INTERRUPT_CANCEL)) {
        DrawGrid();
        return;
    }
    if (scene._IsShowBounds(&viewport) && !(scene.sceneFlags & SCENE_FLAG_EMPTY))
        viewport.PaintBOX(nullptr, scene.bounds, scene.colors[SCENE_COLOR_SCENEBOUNDS],
                          e3_PAINTBOX_EDGES);
    if (gridMode != GRID_MODE_TRANSPARENT)
        DrawGrid();
    DrawCrossSection();
    DrawSprites(false);
    if (scene.sortQueue->count) {
        scene.SortPhase2();
        if (gridMode != GRID_MODE_OFF && (scene.clipPlaneNode || IsAboveFloor()))
            DrawGrid();
        DrawSortedPass();
    }
    DrawSprites(true);
    DrawGrid();
    DrawWidgets();
}

void FRAME::SetFlags(RENDER_SPEC& spec, e3_NODE* node, uint8_t passFlags) const
{
    const bool isSelected =
        node->flags & e3_FLAG_SELECTED && scene.render->drawOptions & RENDER_DRAW_HIGHLIGHT;
    spec.flags = passFlags | (isSelected ? RENDER_SPEC_SELECTED : 0) |
                 (scene.render->switches & RENDER_SWITCH_TEXTURES ? RENDER_SPEC_TEXTURES : 0) |
                 (scene._IsShowHidden(&viewport, node) ? RENDER_SPEC_SHOWHIDDEN : 0);
}

// Every object prepares itself, and says whether it wants to be drawn once more later.
void FRAME::DrawMainPass()
{
    RENDER_SPEC2 spec;
    const int count = static_cast<int>(scene.renderQueue.size());
    for (int i = 0; i < count; ++i) {
        RENDERITEM& item = scene.renderQueue[i];
        constexpr int AHEAD = 4;
        if (i + AHEAD < count) {
            e3Prefetch(scene.renderQueue[i + AHEAD].object, sizeof(TOBJ3D));
            e3Prefetch(scene.renderQueue[i + AHEAD].node, sizeof(e3_NODE));
        }
        if (!item.node)
            continue; // an object that was asked before has taken it away
        spec.pass = RENDER_PASS_PREPARE;
        spec.mode = RENDER_MODE_DEFAULT;
        if (Interrupted()) {
            result = SCENE_RESULT_INTERRUPTED;
            if (Interrupted(e3_INTERRUPT_CANCEL))
                return;
            spec.mode = scene.GetDegradeRenderMode(item.node);
        }
        SetFlags(spec, item.node, 0);
        spec.clip = static_cast<uint16_t>(item.clipResult);
        spec.later = RENDER_MODE_DEFAULT;
        spec.laterOpacity = 1;
        spec.extraWord = 1;
        DrawItem(item, spec);
        if (context && scene.render->reportProgress)
            context->SetProgress(i, count, 0);
    }
}

void FRAME::DrawItem(RENDERITEM& item, RENDER_SPEC2& spec)
{
    E3RESULT answer;
    {
        const DRAWSTATE state(scene, driver, item, 0);
        answer = item.object->PreRender(&viewport, item.node, item.matrix, spec, context);
    }
    if (answer == SCENE_RESULT_INTERRUPTED) {
        result = Interrupted(e3_INTERRUPT_CANCEL)
                     ? SCENE_RESULT_INTERRUPTED
                     : scene.DrawPartiallyRenderedObject(&viewport, &item, spec, context);
        return;
    }
    if (answer != 1 || !item.node)
        return;
    if (spec.later != RENDER_MODE_DEFAULT) {
        item.later = spec.later;
        item.second = spec.second;
        item.laterOpacity = spec.laterOpacity;
        scene.sortQueue->Insert(&item);
    }
    const DRAWSTATE state(scene, driver, item, item.node->drawBias);
    spec.pass = RENDER_PASS_MAIN;
    if (item.object->Render(&viewport, item.node, item.matrix, spec, context) ==
        SCENE_RESULT_INTERRUPTED)
        result = scene.DrawPartiallyRenderedObject(&viewport, &item, spec, context);
}

void FRAME::DrawSortedPass()
{
    RENDER_SPEC2 spec;
    for (RENDERITEM* item : e3Each<RENDERITEM>(scene.sortQueue)) {
        if (!item->node)
            continue;
        if (Interrupted(e3_INTERRUPT_CANCEL)) {
            result = SCENE_RESULT_INTERRUPTED;
            if (!Interrupted(e3_INTERRUPT_ABORT))
                return;
        }
        spec.pass = RENDER_PASS_SORTED;
        SetFlags(spec, item->node, RENDER_SPEC_ALLTRIANGLES | RENDER_SPEC_SORTED);
        spec.mode = item->later;
        spec.second = item->second;
        spec.opacity = item->laterOpacity;
        spec.clip = static_cast<uint16_t>(item->clipResult);
        const DRAWSTATE state(scene, driver, *item, item->node->drawBias);
        if (item->object->Render(&viewport, item->node, item->matrix, spec, context) ==
            SCENE_RESULT_INTERRUPTED)
            result = SCENE_RESULT_INTERRUPTED;
    }
}

// The outline of the cut, a mesh of lines in the world.
void FRAME::DrawCrossSection()
{
    if (!scene.clipPlaneNode)
        return;
    if (Interrupted()) {
        result = SCENE_RESULT_INTERRUPTED;
        return;
    }
    if (!scene.crossSection)
        scene.CreateXSection();
    TOBJ3D* const outline = scene.crossSection;
    BOX3D box;
    if (!outline || !outline->GetBoundingBox(&box, nullptr, context))
        return;
    const int clip = viewport.lens->Clip(nullptr, box);
    outline->renderstate = (outline->renderstate & ~e3_MESHSTATE_CLIP) | (clip & e3_MESHSTATE_CLIP);
    if (clip & CLIP_OUTSIDE)
        return;

    constexpr uint32_t TEXTURED = 0x40000000;
    const struct {
        bool isOn;
        uint32_t option;
    } options[] = {
        {true, e3_CACHE_DRAWING},
        {bool(scene.render->switches & RENDER_SWITCH_HIGHLIGHTS), e3_CACHE_HIGHLIGHTS},
        {bool(scene.render->switches & RENDER_SWITCH_TEXTURES), TEXTURED},
        {bool(scene.render->switches & RENDER_SWITCH_SMOOTH), e3_CACHE_SMOOTH},
        {bool(scene.sceneFlags & SCENE_FLAG_GPU), e3_CACHE_DRIVERLIGHTS},
    };
    uint32_t request = 0;
    for (const auto& [isOn, option] : options)
        request |= isOn ? option : 0;
    request |= outline->GetRequiredCache(RENDER_MODE_WIREFRAME, request);
    const MATRIX3D world;
    if (!(scene.sceneFlags & SCENE_FLAG_GPU))
        outline->CheckMatrixCache(&viewport, &world);
    const E3RESULT answer = outline->UpdateGeometryCache(request, &world, &viewport, context);
    if (answer < 0)
        scene.OnError(answer);
    driver.DrawMeshLines(outline);
}

void FRAME::DrawSprites(bool onTop)
{
    if (!scene._IsShowSprites(&viewport))
        return;
    for (e3_NODE* node : e3Each<e3_NODE>(scene.spriteNodes)) {
        auto* const sprite = static_cast<TSPRITE*>(node->CastObject(e3_TYPE_SPRITE));
        if (sprite && !(node->flags & e3_FLAG_HIDDEN) &&
            static_cast<bool>(sprite->spriteFlags & e3_SPRITE_ONTOP) == onTop)
            sprite->Render(&viewport, node, context);
    }
}

void FRAME::DrawGrid()
{
    if (gridMode == GRID_MODE_OFF)
        return;
    scene.PaintGrid(&viewport, gridMode);
    gridMode = GRID_MODE_OFF;
}

bool FRAME::IsAboveFloor() const
{
    const POINT3D eye = viewport.lens->GetOrigin();
    const BOX3D& box = scene.bounds;
    switch (scene.floorPlane) {
    case 0:
        return eye.z > box.min.z;
    case 1:
        return eye.z < box.max.z;
    case 4:
        return eye.y > box.min.y;
    case 5:
        return eye.y < box.max.y;
    }
    return false;
}

void FRAME::DrawWidgets()
{
    if (!scene.widgetState || !scene.widgetState->mode)
        return;
    scene.PrepareWidgets(&viewport);
    for (e3_NODE* node : e3Each<e3_NODE>(scene.widgetNodes)) {
        scene.PaintObjectWidget(&viewport, node, scene.widgetState->mode);
        if (scene.widgetNodes->count > 1 && scene.IsOnlyOneWidget())
            return;
    }
}

void FRAME::MeasureRate()
{
    float* const rates = scene.frameRates;
    const int most = static_cast<int>(std::size(scene.frameRates));
    rates[scene.frameRateIndex] = static_cast<float>(Milliseconds() - start);
    scene.frameRateIndex = (scene.frameRateIndex + 1) % most;
    scene.frameRateCount = std::min(scene.frameRateCount + 1, most);
    const float average =
        std::accumulate(rates, rates + scene.frameRateCount, 0.0f) / scene.frameRateCount;
    scene.renderFPS = average > 0 ? 1000 / average : 100;
    if (!context)
        return;
    constexpr int FRAMERATE = 2318; // text
    wchar_t text[256] = L"";
    Lsprintf(text, FRAMERATE, std::round(scene.renderFPS * 100.0) / 100);
    context->SetStatusText(1, L"%ls", text);
}

} // namespace

E3RESULT TSCENE3D::Render(e3_VIEWPORT* viewport, _GdkDrawable* drawable, tagRECT* rect,
                          e3_CONTEXT* context, uint32_t renderFlags)
{
    if (!viewport)
        viewport = activeViewport;
    if (!viewport)
        return 1;
    if (lockCount && !(renderFlags & SCENE_RENDER_LOCKED)) {
        sceneFlags |= SCENE_FLAG_REPAINTPENDING;
        return SCENE_RESULT_LOCKED;
    }
    const tagRECT all{0, 0, viewport->width, viewport->height};
    render->reportProgress = renderFlags & SCENE_RENDER_PROGRESS;
    _ActivateViewport(viewport);
    E3RESULT result = 1;
    try {
        if (viewport->driver)
            result =
                FRAME(*this, *viewport, context, renderFlags).Paint(drawable, rect ? rect : &all);
    } catch (const std::bad_alloc&) { // the window stays as it is
        viewport->driver->FramePhase(DRIVER_PHASE_END, 0);
        return OnError(E3_OUTOFMEMORY);
    }
    return context && context->interruptFlags ? SCENE_RESULT_INTERRUPTED : result;
}

E3RESULT TSCENE3D::Present(e3_VIEWPORT* viewport, _GdkDrawable* drawable, tagRECT* rect,
                           e3_CONTEXT* context)
{
    return Render(viewport, drawable, rect, context, 0);
}

// Frames are painted whole, inside the call.
bool TSCENE3D::Refine(e3_VIEWPORT*) { return false; }

bool TSCENE3D::StopAllBKTasks() { return true; }

RENDER_MODE TSCENE3D::GetDegradeRenderMode(e3_NODE*) { return RENDER_MODE_DEFAULT; }

float TSCENE3D::GetRenderFPS() { return renderFPS; }

// --- The queue

E3RESULT TSCENE3D::AddObjectToRenderQueue(e3_NODE* node, e3_OBJECT* payload, const MATRIX3D* matrix,
                                          int clipResult)
{
    RENDERITEM& item = renderQueue.emplace_back();
    item.node = node;
    item.object = payload;
    item.matrix = &queueMatrices.emplace_back(matrix ? *matrix : MATRIX3D());
    item.clipResult = clipResult;
    return 1;
}

// The shadow lies under everything else that is translucent.
void TSCENE3D::SortPhase2()
{
    if (!dropShadow || !dropShadow->node)
        return;
    for (int i = 1; i < sortQueue->count; ++i) {
        auto* const item = static_cast<RENDERITEM*>(sortQueue->At(i));
        if (item->node != dropShadow->node)
            continue;
        sortQueue->AtDelete(i);
        sortQueue->AtInsert(0, item);
        return;
    }
}

bool TSCENE3D::IsClipRequied(const RENDERITEM* item)
{
    return item->node != clipPlaneNode && !(dropShadow && item->node == dropShadow->node) &&
           item->object->IsTypeOf(e3_TYPE_RENDERABLE);
}

E3RESULT TSCENE3D::DrawPartiallyRenderedObject(e3_VIEWPORT* viewport, RENDERITEM* item,
                                               RENDER_SPEC2& spec, e3_CONTEXT* context)
{
    const RENDER_MODE mode = GetDegradeRenderMode(item->node);
    if (mode < spec.mode) {
        RENDER_SPEC2 lower = spec;
        lower.mode = mode;
        item->object->Render(viewport, item->node, item->matrix, lower, context);
    }
    return SCENE_RESULT_INTERRUPTED;
}

// --- A new driver

void TSCENE3D::OnDriverChanged()
{
    if (!driver)
        return;
    sceneFlags = driver->GetCaps(DRIVER_CAPS_FLOATSCREEN) & 1
                     ? sceneFlags | SCENE_FLAG_FLOATSCREEN
                     : sceneFlags & ~SCENE_FLAG_FLOATSCREEN;
    frameRateIndex = frameRateCount = 0;
    for (e3_VIEWPORT* viewport : e3Each<e3_VIEWPORT>(viewports))
        viewport->lensValid = false;

    constexpr uint8_t NEVERASKED = 2;
    const auto mode = static_cast<uint8_t>(driver->GetCaps(DRIVER_CAPS_BLENDING));
    const bool hasChanged = transparencyMode != NEVERASKED && transparencyMode != mode;
    transparencyMode = mode;
    if (!hasChanged)
        return;
    bool isSorted = true;
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials)) {
        const auto before = material->transparent;
        material->Update(0);
        isSorted &= material->transparent == before;
    }
    if (!isSorted)
        UpdateMaterialTransparency(nullptr);
}
