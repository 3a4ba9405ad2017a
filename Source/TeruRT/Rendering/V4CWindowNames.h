// The names under which GTK widgets carry each other's windows: so render drivers, the host and the
// runtime find them without knowing each other.
#pragma once

typedef struct _GtkWidget GtkWidget;

// On the host's widget.
constexpr char V4C_CHILDWINDOW[] = "3d_child_window";        // GtkWidget*: the view
constexpr char V4C_MOUSEWINDOW[] = "child_window_for_mouse"; // GdkWindow*: what the mouse is over

// On the view. The rest are names of a driver that has put a window of its own into it.
constexpr char V4C_RENDERCONTEXT[] = "RenderContext";     // V4CZQRenderContext*
constexpr char V4C_VIEWPORTWINDOW[] = "ViewportWindow";   // GtkWidget**, where the context keeps it
constexpr char V4C_TOPLEVELPARENT[] = "toplevel_parent";  // GtkWidget* around a view without a host
constexpr char V4C_EMBEDDEDWINDOW[] = "embedded_window";  // an X window
constexpr char V4C_EMBEDDEDGDK[] = "embedded_gdk_window"; // GdkWindow*
constexpr char V4C_FILTER[] = "filterFunc";               // its GdkFilterFunc, for this widget

void* V4CGetNamed(GtkWidget* widget, const char* name);
void V4CSetNamed(GtkWidget* widget, const char* name, void* value);

// What a driver has put into the view: follows its size, and ends.
void V4CResizeEmbeddedWindows(GtkWidget* view, int width, int height);
void V4CCloseEmbeddedWindows(GtkWidget* view);
