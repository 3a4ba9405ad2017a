#include "Rendering/V4CZQRenderContext.h"

#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCCamera.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CWindowNames.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "Tools/V4CMeasureEventHandler.h"
#include "Tools/V4CZQSnapObserver.h"
#include "V4CTeruInstance.h"
#include "View/E3GCDriver.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <gtk/gtk.h>
#include <tuple>

namespace
{

constexpr uint16_t DRAWOPTIONS = 0xC09;

// Windows of the X server end here, and so do sizes.
int Pixels(unsigned long size) { return static_cast<int>(std::min(size, 32767ul)); }

// The view is a widget of its own, which GTK puts into containers only. Some are full, or take only
// a certain kind, such as menu items; containers of hosts needn't tell.
bool HasRoom(GtkWidget* widget, const GtkWidget* child)
{
    if (child && child->parent == widget)
        return true;
    if (!GTK_IS_CONTAINER(widget))
        return false;
    const auto askType = GTK_CONTAINER_GET_CLASS(widget)->child_type;
    return !askType || g_type_is_a(GTK_TYPE_DRAWING_AREA, askType(GTK_CONTAINER(widget)));
}

void child_size_allocate(GtkWidget* child, GdkRectangle* place, void*)
{
    V4CResizeEmbeddedWindows(child, std::max(place->width, 1), std::max(place->height, 1));
}

} // namespace

V4CZQRenderContext::V4CZQRenderContext(V4CTeruInstance* instance) : V4CRenderContext(instance) {}

V4CZQRenderContext::V4CZQRenderContext(V4CTeruInstance* instance, GtkWidget* parent, long x, long y,
                                       unsigned long width, unsigned long height,
                                       double widthInPoints, double heightInPoints)
    : V4CZQRenderContext(instance)
{
    renderWidth = width;
    renderHeight = height;
    this->widthInPoints = widthInPoints;
    this->heightInPoints = heightInPoints;
    SetRequestedDriver(DEFAULTDRIVER);
    if (!CreatePlatformWindow(parent, x, y, width, height))
        return;
    V4CString folder;
    engine = e3_InitMiniLib(GetPluginPath(folder) ? folder.getWBuffer() : nullptr);
    if (!engine)
        return;
    context = e3Take(static_cast<E3_CONTEXT*>(api->CreateContext(0, 0)));
    scene = e3Take(static_cast<TSCENE3D*>(
        api->CreateSceneW(nullptr, nullptr, nullptr, E3_SCENE_NOPOSTLOAD | E3_SCENE_KEEPFLAGS)));
    if (!scene)
        return;
    viewport =
        e3Share(scene->CreateViewport(nullptr, Pixels(width), Pixels(height), e3_VIEWPORT_MODEL));
    if (!viewport) {
        scene = nullptr;
        return;
    }
    viewport->showNodeAxis = 0;
    scene->render->drawOptions = DRAWOPTIONS;
    scene->SetViewSize(nullptr, Pixels(width), Pixels(height), true);
    isActive = true;
    SetDriver(DEFAULTDRIVER);

    cameraNode = scene->GetActiveCamera();
    if (e3_OBJECT* const object =
            viewport->cameraNode ? viewport->cameraNode->CastObject(e3_TYPE_CAMERA) : nullptr) {
        auto* const camera = static_cast<e3_CAMERA*>(object);
        const POINT3D up{0, 0, 1}, eye{0, -10, 0}, target{0, 0, 0};
        camera->SetUp(&up);
        camera->SetOrg(&eye);
        camera->SetTarget(&target);
    }
    transientGraphics = std::make_unique<V4CTransientGraphics>(this, scene);

    // The measure tool relies on the snap of the same event, so it comes second. Neither may stay
    // without this view, when memory ends between them.
    auto snaps = std::make_unique<V4CZQSnapObserver>(instance, this, scene);
    auto measures = std::make_unique<V4CMeasureEventHandler>(instance, this, scene);
    instance->AddSelectObserver(snaps.release());
    instance->AddSelectObserver(measures.release());
}

V4CZQRenderContext::~V4CZQRenderContext()
{
    transientGraphics.reset();
    drivers = nullptr;
    RetireDriver();
    RemoveDefaultLights();
    defaultLights = nullptr;
    InvalidateWqScene();
    if (scene && viewport)
        scene->DeleteViewport(viewport, true);
    viewport = nullptr;
    scene = nullptr;
    context = nullptr;
    if (engine)
        e3_DoneMiniLib(engine);
    CloseWindow();
}

// The host may name the folder by two variables. Without them it is the installed one, beside this
// library, which may have been loaded through a link.
bool V4CZQRenderContext::GetPluginPath(V4CString& folder)
{
    const char* const place = getenv("DRAV_INSTALL_DIR");
    const char* const configuration = getenv("DRAV_CONFIG");
    std::filesystem::path path;
    if (place && configuration) {
        path = std::string(place) + "/" + configuration;
    } else {
        static const char inLibrary = 0;
        Dl_info library;
        std::error_code error;
        if (dladdr(&inLibrary, &library))
            path = std::filesystem::canonical(library.dli_fname, error).parent_path() / "TeruRT";
        if (path.is_relative()) // the library's file is gone
            return false;
    }
    folder = V4CString::fromHost((path / "plug_ins3d").c_str());
    return true;
}

void V4CZQRenderContext::InvalidateWqScene()
{
    if (V4CWqScene* const previous = std::exchange(scriptScene, nullptr))
        previous->release();
}

// --- The child window

GdkDrawable* V4CZQRenderContext::Gdk_Window(GtkWidget* widget, int kind)
{
    gtk_widget_realize(widget);
    return kind && GTK_IS_LAYOUT(widget) ? GTK_LAYOUT(widget)->bin_window : widget->window;
}

GtkWidget* V4CZQRenderContext::CreatePlatformWindow(GtkWidget* parent, long x, long y,
                                                    unsigned long width, unsigned long height)
{
    if (!gdk_display_get_default() || (parent && !HasRoom(parent, nullptr)))
        return nullptr;
    childWindow = gtk_drawing_area_new();
    gtk_widget_set_sensitive(childWindow, FALSE); // the mouse goes to the host's widget
    gtk_widget_set_double_buffered(childWindow, FALSE);
    V4CSetNamed(childWindow, V4C_RENDERCONTEXT, this);
    V4CSetNamed(childWindow, V4C_VIEWPORTWINDOW, &childWindow);
    constexpr int AFTER = G_CONNECT_AFTER, BEFORE = 0;
    const auto on = [this](const char* signal, int when, void (*handler)(V4CZQRenderContext*)) {
        g_signal_connect_data(childWindow, signal, G_CALLBACK(handler), this, nullptr,
                              GConnectFlags(G_CONNECT_SWAPPED | when));
    };
    on("realize", AFTER, [](V4CZQRenderContext* self) { self->OpenChild(); });
    on("unrealize", BEFORE, [](V4CZQRenderContext* self) { self->LeaveChild(); });
    on("destroy", BEFORE, [](V4CZQRenderContext* self) { self->ForgetChild(); });
    g_signal_connect(childWindow, "size-allocate", G_CALLBACK(child_size_allocate), nullptr);
    g_signal_connect_swapped(childWindow, "expose-event",
                             G_CALLBACK(+[](V4CZQRenderContext* self) -> gboolean {
                                 if (self->Success())
                                     self->DirtyViews();
                                 return FALSE;
                             }),
                             this);
    MoveViewport(parent, x, y, width, height);
    return childWindow;
}

bool V4CZQRenderContext::HasWindow() const
{
    return childWindow && gtk_widget_is_toplevel(gtk_widget_get_toplevel(childWindow));
}

void V4CZQRenderContext::OpenChild()
{
    gdk_window_ensure_native(childWindow->window); // drivers paint with X
    gdk_window_set_back_pixmap(childWindow->window, nullptr, FALSE);
    NameMouseWindow();
}

// The child's window ends, with all that a driver keeps inside. This also happens when the child or
// the host's widget changes parents; the next frame then attaches the driver again.
void V4CZQRenderContext::LeaveChild()
{
    ActivateForRendering(false);
    V4CCloseEmbeddedWindows(childWindow);
    if (hostWidget && V4CGetNamed(hostWidget, V4C_CHILDWINDOW) == childWindow)
        V4CSetNamed(hostWidget, V4C_MOUSEWINDOW, nullptr);
}

void V4CZQRenderContext::ForgetChild()
{
    g_signal_handlers_disconnect_matched(childWindow, G_SIGNAL_MATCH_DATA, 0, 0, nullptr, nullptr,
                                         this);
    for (const char* const name : {V4C_RENDERCONTEXT, V4C_VIEWPORTWINDOW})
        V4CSetNamed(childWindow, name, nullptr);
    SetHostWidget(nullptr);
    childWindow = nullptr;
}

// Several views may lie in one widget. It names the newest.
void V4CZQRenderContext::SetHostWidget(GtkWidget* widget)
{
    auto* const link = reinterpret_cast<void**>(&hostWidget); // null once the widget has ended
    if (hostWidget) {
        if (V4CGetNamed(hostWidget, V4C_CHILDWINDOW) == childWindow)
            for (const char* const name : {V4C_CHILDWINDOW, V4C_MOUSEWINDOW})
                V4CSetNamed(hostWidget, name, nullptr);
        g_object_remove_weak_pointer(G_OBJECT(hostWidget), link);
    }
    hostWidget = widget;
    if (hostWidget) {
        V4CSetNamed(hostWidget, V4C_CHILDWINDOW, childWindow);
        g_object_add_weak_pointer(G_OBJECT(hostWidget), link);
    }
}

void V4CZQRenderContext::NameMouseWindow()
{
    if (!hostWidget || V4CGetNamed(hostWidget, V4C_CHILDWINDOW) != childWindow)
        return;
    void* const embedded = V4CGetNamed(childWindow, V4C_EMBEDDEDGDK);
    V4CSetNamed(hostWidget, V4C_MOUSEWINDOW, embedded ? embedded : childWindow->window);
}

void V4CZQRenderContext::CloseWindow()
{
    if (childWindow)
        gtk_widget_destroy(childWindow);
    if (GtkWidget* const toplevel = std::exchange(ownToplevel, nullptr))
        gtk_widget_destroy(toplevel);
}

void V4CZQRenderContext::MoveViewport(GtkWidget* parent, long x, long y, unsigned long width,
                                      unsigned long height)
{
    viewX = x;
    viewY = y;
    fullWidth = width;
    fullHeight = height;
    GtkWidget* const previousToplevel = ownToplevel;
    if (!parent && !childWindow->parent)
        parent = ownToplevel = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    if (parent && parent != childWindow->parent) {
        g_object_ref(childWindow);
        if (childWindow->parent)
            gtk_container_remove(GTK_CONTAINER(childWindow->parent), childWindow);
        SetHostWidget(parent);
        if (GTK_IS_LAYOUT(parent))
            gtk_layout_put(GTK_LAYOUT(parent), childWindow, 0, 0);
        else
            gtk_container_add(GTK_CONTAINER(parent), childWindow);
        g_object_unref(childWindow);
        if (HasWindow()) // else GTK does it later
            gtk_widget_realize(childWindow);
        gtk_widget_show(childWindow);
        if (previousToplevel) {
            ownToplevel = nullptr;
            gtk_widget_destroy(previousToplevel);
        }
        V4CSetNamed(childWindow, V4C_TOPLEVELPARENT, ownToplevel);
    }
    PlaceChild();
}

void V4CZQRenderContext::PlaceChild()
{
    const bool isClipped = clipWidth && clipHeight;
    const int x = static_cast<int>(viewX + clipX), y = static_cast<int>(viewY + clipY);
    gtk_widget_set_size_request(childWindow, Pixels(isClipped ? clipWidth : fullWidth),
                                Pixels(isClipped ? clipHeight : fullHeight));
    GtkWidget* const parent = childWindow->parent;
    if (GTK_IS_LAYOUT(parent))
        gtk_layout_move(GTK_LAYOUT(parent), childWindow, x, y);
    else if (GTK_IS_FIXED(parent))
        gtk_fixed_move(GTK_FIXED(parent), childWindow, x, y);
    else if (childWindow->window)
        gdk_window_move(childWindow->window, x, y);
}

bool V4CZQRenderContext::SetViewport(GtkWidget* widget, long x, long y, unsigned long width,
                                     unsigned long height, double newWidthInPoints,
                                     double newHeightInPoints, long newClipX, long newClipY,
                                     unsigned long newClipWidth, unsigned long newClipHeight)
{
    if (widget && !HasRoom(widget, childWindow))
        return false;
    widthInPoints = newWidthInPoints;
    heightInPoints = newHeightInPoints;
    // The view's own place as its visible part means all of it.
    if (!newClipWidth || !newClipHeight ||
        std::tie(newClipX, newClipY, newClipWidth, newClipHeight) == std::tie(x, y, width, height))
        newClipX = newClipY = newClipWidth = newClipHeight = 0;

    // Hosts come here with each allocation, and a child that is moved asks GTK for another one.
    GtkWidget* const parent = childWindow ? childWindow->parent : nullptr;
    const bool isMoved =
        std::tie(viewX, viewY, fullWidth, fullHeight) != std::tie(x, y, width, height) ||
        std::tie(clipX, clipY, clipWidth, clipHeight) !=
            std::tie(newClipX, newClipY, newClipWidth, newClipHeight);
    if (parent && (!widget || widget == parent) && !isMoved)
        return true;
    clipX = newClipX;
    clipY = newClipY;
    clipWidth = newClipWidth;
    clipHeight = newClipHeight;
    if (childWindow)
        MoveViewport(widget, x, y, width, height);
    else if (!CreatePlatformWindow(widget, x, y, width, height))
        return false;
    UpdateSceneViewSize();
    return true;
}

void V4CZQRenderContext::HideViewport(GtkWidget*) {}

void V4CZQRenderContext::Resize(long width, long height)
{
    if (!scene)
        return;
    renderWidth = std::max(width, 0l);
    renderHeight = std::max(height, 0l);
    scene->SetViewSize(nullptr, Pixels(renderWidth), Pixels(renderHeight), true);
}

void V4CZQRenderContext::RemapMouseCoordinates(long& x, long& y)
{
    x -= viewX + clipX;
    y -= viewY + clipY;
}

void V4CZQRenderContext::GetViewportSizeInPixels(unsigned long& width, unsigned long& height)
{
    width = renderWidth;
    height = renderHeight;
}

void V4CZQRenderContext::GetViewportSizeInPoints(double& width, double& height) const
{
    width = widthInPoints;
    height = heightInPoints;
}

void V4CZQRenderContext::SetWindow(bool on, float offsetX, float offsetY, float scale)
{
    const auto set = [&](auto* shown) {
        if (!shown)
            return;
        shown->windowActive = on;
        shown->windowOffsetX = offsetX;
        shown->windowOffsetY = offsetY;
        shown->windowScaleX = shown->windowScaleY = scale;
    };
    set(viewport->driver);
    set(viewport->lens.get());
}

// While only a part of the view is shown, that part is all that is painted: the projection is that
// of the full view, moved and scaled.
void V4CZQRenderContext::UpdateSceneViewSize()
{
    if (!scene || !viewport)
        return;
    const auto fit = [&](unsigned long width, unsigned long height) {
        scene->SetViewSize(viewport, Pixels(width), Pixels(height), true);
        viewport->lensValid = false;
        scene->CheckLens(viewport, context);
        return viewport->lens ? viewport->lens->focalLength : 0;
    };
    const bool isClipped = clipWidth && clipHeight && viewport->lens;
    renderWidth = isClipped ? clipWidth : fullWidth;
    renderHeight = isClipped ? clipHeight : fullHeight;
    SetWindow(false, 0, 0, 1);
    const float whole = fit(fullWidth, fullHeight);
    if (isClipped) {
        const float part = fit(clipWidth, clipHeight);
        const auto offset = [](double full, double start, double size) {
            return static_cast<float>(2 * (full / 2 - (start + size / 2)) / size);
        };
        SetWindow(true, offset(fullWidth, clipX, clipWidth), offset(fullHeight, clipY, clipHeight),
                  std::abs(part) >= 1e-8f ? whole / part : 1);
        fit(clipWidth, clipHeight);
    }
    if (viewport->driver)
        viewport->driver->MoveWindow(static_cast<int>(viewX + clipX),
                                     static_cast<int>(viewY + clipY));
}
