#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCPlugin.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCMaterial.h"
#include "Images/E3GCPicture.h"
#include "Rendering/V4CPainting.h"
#include "Rendering/V4CRenderers.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqImage.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"
#include "View/E3GCDriver.h"
#include "View/E3GCViewport.h"

#include <cmath>
#include <cstring>
#include <gtk/gtk.h>

namespace
{

const RENDERER* FindKnown(const char* id)
{
    for (const RENDERER& renderer : RENDERERS)
        if (!strcmp(renderer.driver, id))
            return &renderer;
    return nullptr;
}

void FillRendererInfo(e3_COLLECTION* drivers, int index, V4CRendererInfo& info)
{
    const char* const id = static_cast<const char*>(drivers->At(index));
    const RENDERER* const known = FindKnown(id);
    snprintf(info.name, sizeof info.name, "%s", known ? known->name : id);
    info.index = index;
    info.isSoftware = known == RENDERERS;
}

} // namespace

// --- Frames

bool V4CZQRenderContext::Visible() const { return isCapturing || HasWindow(); }

void V4CZQRenderContext::Update() { Render(); }

void V4CZQRenderContext::RenderTimeSlice()
{
    if (scene)
        scene->SetTime(0, 2);
    Render();
}

void V4CZQRenderContext::ActivateForRendering(bool on)
{
    if (on == isActive)
        return;
    if (on) {
        SetDriver(std::string(requestedDriver).c_str());
        scene->UpdateScreen(SCREEN_CHANGED, nullptr);
    }
    isActive = on; // when memory has ended before, the next frame tries again
    if (!on)
        RetireDriver();
}

// Without 2D transforms a driver can't paint views that are larger than this.
bool V4CZQRenderContext::CanPaint()
{
    constexpr unsigned long LARGEST = 4096;
    DRIVER3D* const driver = viewport->driver;
    if (std::exchange(viewport->sizeChanged, false)) // it may be able to paint the new size
        driver->SetViewportSize(viewport->width, viewport->height);
    if (driver->GetCaps(DRIVER_CAPS_UNUSABLE))
        return false;
    return driver->GetCaps(DRIVER_CAPS_LARGEVIEWS) ||
           (renderWidth <= LARGEST && renderHeight <= LARGEST);
}

void V4CZQRenderContext::Render()
{
    if (isPainting || !Success())
        return;
    ActivateForRendering(Visible());
    if (!isActive)
        return;
    const V4CPainting painting(isPainting);
    if (V4CTeruInstance* const instance = GetInstance())
        instance->PreRenderEvent();
    PrepareLightsAndMaterials();
    if (viewport->driver && (renderWidth || renderHeight) && !IsHidden()) {
        PaintFrame();
        scene->UpdateScreen(SCREEN_CONTENT | SCREEN_VIEW, viewport);
    }
    if (transientGraphics)
        transientGraphics->ValidateTransientGraphics();
}

// On a page of the host, for instance, that nobody sees. When it comes back, GTK asks for a frame.
bool V4CZQRenderContext::IsHidden() const
{
    return hostWidget && !ownToplevel && !isCapturing &&
           !gdk_window_is_viewable(childWindow->window);
}

void V4CZQRenderContext::PaintFrame()
{
    GdkDrawable* const window = childWindow ? Gdk_Window(childWindow, 0) : nullptr;
    tagRECT rect{0, 0, static_cast<int>(renderWidth), static_cast<int>(renderHeight)};
    if (CanPaint()) {
        viewport->lensValid = false; // scripts move cameras without telling anybody
        scene->Render(viewport, window, &rect, context, SCENE_RENDER_FORCE);
    } else if (window) {
        GdkColor gray{0, 127, 127, 127};
        gdk_color_parse("gray", &gray);
        GdkGC* const gc = gdk_gc_new(window);
        gdk_gc_set_rgb_fg_color(gc, &gray);
        gdk_draw_rectangle(window, gc, TRUE, 0, 0, rect.right, rect.bottom);
        g_object_unref(gc);
    }
}

// --- Lights

// A light exactly along an axis would leave the faces beside it without any shading.
void V4CZQRenderContext::PrepareLightsAndMaterials()
{
    for (e3_NODE* node : e3Each<e3_NODE>(scene->lights)) {
        auto* const light = static_cast<LIGHT3D*>(node->CastObject(e3_TYPE_LIGHT));
        if (!light)
            continue;
        MATRIX3D matrix;
        node->GetMatrix(&matrix, false);
        POINT3D direction = matrix.VectorTransform(light->direction);
        for (float* part : {&direction.x, &direction.y, &direction.z})
            if (std::abs(*part) < 0.0001f)
                *part = 0.0002f;
        light->direction = matrix.Invert().VectorTransform(direction);
        light->Update(0);
    }
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(scene->materials))
        material->Update(0);
}

void V4CZQRenderContext::AddDefaultLights()
{
    AddInfiniteLight({1.00001f, -0.99999f, 1.00001f}, 0.35f);
    AddInfiniteLight({-0.99999f, 1.00001f, -0.99999f}, 0.95f);
}

void V4CZQRenderContext::AddInfiniteLight(POINT3D direction, float grey)
{
    const e3_PTR<e3_COLLECTION> lights(GetDefaultLightCollection());
    e3_NODE* const node = lights && scene ? scene->CreateChild(0, nullptr, "e3_light") : nullptr;
    if (!node)
        return;
    node->SetNameA("Default_Light");
    auto* const light = static_cast<LIGHT3D*>(node->CastObject(e3_TYPE_LIGHT));
    light->type = LIGHT_INFINITE;
    light->color = {grey, grey, grey};
    light->direction = direction.Normalize();
    node->AddRef();
    lights->Insert(node);
    scene->PostProcess(nullptr);
    if (scriptScene) {
        scriptScene->UpdateCollections();
        scriptScene->UpdateScreen(SCREEN_ALL);
    }
}

void V4CZQRenderContext::RemoveDefaultLights()
{
    if (!defaultLights)
        return;
    for (e3_NODE* node : e3Each<e3_NODE>(defaultLights)) {
        if (node->parent)
            node->parent->RemoveChild(node);
        node->Release();
    }
    defaultLights->DeleteAll();
    if (scriptScene) {
        scriptScene->UpdateCollections();
        scriptScene->UpdateScreen(SCREEN_ALL);
    }
}

e3_COLLECTION* V4CZQRenderContext::GetDefaultLightCollection()
{
    if (!defaultLights)
        defaultLights = e3Take(e3_COLLECTION::Create());
    return e3Share(defaultLights.get()).release();
}

// --- Drivers

e3_COLLECTION* V4CZQRenderContext::GetDriverCollection()
{
    if (!drivers && engine) {
        drivers = e3Take(api->EnumExtensions(E3_EXTENSION_DRIVER));
        QualifyRenderers();
    }
    return e3Share(drivers.get()).release();
}

void V4CZQRenderContext::QualifyRenderers()
{
    for (int i = drivers ? drivers->count : 0; i-- > 0;)
        if (!RendererQualified(static_cast<const char*>(drivers->At(i))))
            drivers->AtDelete(i);
}

bool V4CZQRenderContext::RendererQualified(const char* id) { return id; }

unsigned long V4CZQRenderContext::GetRendererCount()
{
    const e3_PTR<e3_COLLECTION> list(GetDriverCollection());
    return list ? list->count : 0;
}

long V4CZQRenderContext::GetRendererInfo(unsigned long index, V4CRendererInfo& info)
{
    if (index >= GetRendererCount())
        return 2;
    FillRendererInfo(drivers, static_cast<int>(index), info);
    return 0;
}

long V4CZQRenderContext::SetCurrentRenderer(unsigned long index)
{
    if (index >= GetRendererCount())
        return 2;
    return SetDriver(static_cast<const char*>(drivers->At(static_cast<int>(index)))) ? 0 : 1;
}

void V4CZQRenderContext::GetCurrentRendererInfo(V4CRendererInfo& info)
{
    DRIVER3D* const driver = viewport ? viewport->driver : nullptr;
    if (driver && FindValidRenderer(driver->GetInterfaceName(), info))
        return;
    info = {};
    info.isSoftware = true;
}

void V4CZQRenderContext::GetDefaultRendererInfo(V4CRendererInfo& info)
{
    if (!FindValidRenderer("viewport_OPENGL", info))
        FindValidRenderer(DEFAULTDRIVER, info);
}

bool V4CZQRenderContext::FindValidRenderer(const char* id, V4CRendererInfo& info)
{
    const e3_PTR<e3_COLLECTION> list(GetDriverCollection());
    for (int i = 0; list && id && i < list->count; ++i) {
        if (!strcmp(static_cast<const char*>(list->At(i)), id)) {
            FillRendererInfo(list, i, info);
            return true;
        }
    }
    return false;
}

bool V4CZQRenderContext::IsValidDriver(const char* id)
{
    V4CRendererInfo info;
    return FindValidRenderer(id, info);
}

void V4CZQRenderContext::SetRequestedDriver(const char* id)
{
    snprintf(requestedDriver, sizeof requestedDriver, "%s", id);
}

bool V4CZQRenderContext::SetDriver(const char* id)
{
    SetRequestedDriver(std::string(IsValidDriver(id) ? id : DEFAULTDRIVER).c_str());
    if (!scene || !viewport || !HasWindow())
        return false;
    gtk_widget_realize(childWindow);
    const auto isRequested = [&] {
        return viewport->driver && !strcmp(viewport->driver->GetInterfaceName(), requestedDriver);
    };
    if (isRequested())
        return true;
    RetireDriver();
    const auto attach = [&](const char* name) {
        return ChooseDriver(&viewport->driver, name) && viewport->driver &&
               viewport->driver->Attach(childWindow, viewport, 0, 0) >= 0;
    };
    if (!attach(requestedDriver)) {
        RetireDriver();
        if (!attach(nullptr)) {
            RetireDriver();
            return false;
        }
    }
    NameMouseWindow(); // the driver may have put one into the child
    ManageBackgroundImage();
    scene->driver = viewport->driver;
    scene->OnDriverChanged();
    UpdateSceneViewSize();
    scene->UpdateScreen(SCREEN_SIZECHANGED, viewport);
    scene->LoadTexturesToDriver(true, nullptr);
    scene->UpdateScreen(SCREEN_VIEWCHANGED, nullptr);
    return isRequested();
}

void V4CZQRenderContext::RetireDriver()
{
    if (!scene || !viewport || !viewport->driver)
        return;
    viewport->driver->SetBkImage(nullptr);
    scene->LoadTexturesToDriver(false, nullptr);
    viewport->driver->Attach(nullptr, nullptr, 0, 0);
    scene->driver = nullptr;
    RemoveDriver(viewport->driver, false);
}

void V4CZQRenderContext::ManageBackgroundImage()
{
    V4CWqImage* const image = scriptScene ? scriptScene->GetBackgroundImage() : nullptr;
    if (image && image->GetPicture() && viewport && viewport->driver)
        viewport->driver->SetBkImage(static_cast<TPicture*>(image->GetPicture()));
}

bool V4CZQRenderContext::SupportsTransform2D()
{
    DRIVER3D* const driver = viewport ? viewport->driver : nullptr;
    if (!driver)
        return false;
    const RENDERER* const known = FindKnown(driver->GetInterfaceName());
    return known ? known->transforms2D : driver->GetCaps(DRIVER_CAPS_LARGEVIEWS) != 0;
}
