#include "Rendering/V4CWindowNames.h"

#include <gtk/gtk.h>
#include <initializer_list>

#include <gdk/gdkx.h>

static GdkWindow* GetEmbeddedGdk(GtkWidget* view)
{
    return static_cast<GdkWindow*>(V4CGetNamed(view, V4C_EMBEDDEDGDK));
}

// Calls an operation of Xlib on the X window, which may have ended without a word.
template<class Operation> static void WithEmbeddedWindow(GtkWidget* view, Operation operation)
{
    const auto window = reinterpret_cast<Window>(V4CGetNamed(view, V4C_EMBEDDEDWINDOW));
    if (!window)
        return;
    gdk_error_trap_push();
    operation(GDK_WINDOW_XDISPLAY(view->window), window);
    gdk_flush();
    gdk_error_trap_pop();
}

void* V4CGetNamed(GtkWidget* widget, const char* name)
{
    return g_object_get_data(G_OBJECT(widget), name);
}

void V4CSetNamed(GtkWidget* widget, const char* name, void* value)
{
    g_object_set_data(G_OBJECT(widget), name, value);
}

void V4CResizeEmbeddedWindows(GtkWidget* view, int width, int height)
{
    if (GdkWindow* const window = GetEmbeddedGdk(view))
        gdk_window_resize(window, width, height);
    WithEmbeddedWindow(view, [&](Display* display, Window window) {
        XResizeWindow(display, window, width, height);
    });
}

void V4CCloseEmbeddedWindows(GtkWidget* view)
{
    WithEmbeddedWindow(view, XDestroyWindow);
    if (GdkWindow* const window = GetEmbeddedGdk(view)) {
        if (void* const filter = V4CGetNamed(view, V4C_FILTER))
            gdk_window_remove_filter(window, reinterpret_cast<GdkFilterFunc>(filter), view);
        gdk_window_destroy(window);
    }
    for (const char* const name : {V4C_EMBEDDEDWINDOW, V4C_EMBEDDEDGDK, V4C_FILTER})
        V4CSetNamed(view, name, nullptr);
}
