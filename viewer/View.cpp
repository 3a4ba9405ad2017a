// An instance of the runtime in a widget: size, frames, mouse and keys. This is what every host
// needs.
#include "Commands.h"
#include "Viewer.h"

#include <cmath>
#include <gdk/gdkkeysyms.h>
#include <utility>

V4CRuntimeInstance* model = nullptr;

namespace
{

GtkWidget* layout;
int viewWidth = 640, viewHeight = 480; // until GTK has laid it out
bool isFrameWanted = false;

// --- What the runtime asks this program

bool AskMetaKey(V4EMetaKey key, void*)
{
    GdkModifierType state{};
    gdk_window_get_pointer(gtk_widget_get_window(layout), nullptr, nullptr, &state);
    return state & (key == V4E_METAKEY_SHIFT ? GDK_SHIFT_MASK : GDK_CONTROL_MASK);
}

void ParameterChanged(V4EParameterSelector selector, void*)
{
    if (selector == V4E_PARAMETER_CROSSSECTION)
        RefreshSection();
    Redraw();
}

// --- Frames

void Resized(GtkWidget*, GdkRectangle* place, void*)
{
    SetViewSize(place->width, place->height);
    if (!IsBusy())
        FitAgain();
}

// All that happens by itself happens here: scripts' timers, the animation, and painting when the
// runtime or this program has changed something.
gboolean Frame(void*)
{
    if (!model || IsModelBusy())
        return TRUE;
    V4CRuntimeInstance* const shown = model;
    if (!IsBusy()) // else only what other windows have covered is shown again
        shown->TimeStep(static_cast<unsigned long>(g_get_monotonic_time() / 1000));
    if (shown != model) // a script's callback may have opened another model
        return TRUE;
    bool isDirty = false;
    model->GetParameter(V4E_PARAMETER_VIEWSDIRTY, &isDirty, nullptr);
    if (!isDirty && !isFrameWanted)
        return TRUE;
    isFrameWanted = isDirty = false;
    model->SetParameter(V4E_PARAMETER_VIEWSDIRTY, &isDirty);
    model->Render();
    ShowTime();
    return TRUE;
}

// --- Input

unsigned long Buttons(guint state)
{
    unsigned long flags = 0;
    if (state & GDK_BUTTON1_MASK)
        flags |= V4E_MOUSE_LEFT;
    if (state & GDK_BUTTON3_MASK)
        flags |= V4E_MOUSE_RIGHT;
    if (state & GDK_MOD1_MASK)
        flags |= V4E_MOUSE_ALT;
    if (state & GDK_CONTROL_MASK)
        flags |= V4E_MOUSE_CONTROL;
    if (state & GDK_SHIFT_MASK)
        flags |= V4E_MOUSE_SHIFT;
    return flags;
}

constexpr int CLICK = 3; // pixels: less is no drag
double pressedX, pressedY, lastX, lastY;
bool isLayingSection = false; // until the next click

gboolean Button(GtkWidget*, GdkEventButton* event, void*)
{
    gtk_widget_grab_focus(layout);
    if (!model)
        return TRUE;
    const bool isUp = event->type == GDK_BUTTON_RELEASE;
    if (!isUp)
        pressedX = event->x, pressedY = event->y;
    lastX = event->x, lastY = event->y;
    if (event->button != 1 && (event->button != 3 || IsChecked("measure")))
        return TRUE; // the middle button pans, whatever the tool; the right one would measure
    unsigned long flags =
        Buttons(event->state) | (event->button == 1 ? V4E_MOUSE_LEFT : V4E_MOUSE_RIGHT);
    if (event->type == GDK_2BUTTON_PRESS)
        flags |= V4E_MOUSE_DOUBLECLICK;
    else if (event->type == GDK_3BUTTON_PRESS)
        return TRUE;
    const long x = std::lround(event->x), y = std::lround(event->y);
    model->MouseEvent(x, y, flags | (isUp ? V4E_MOUSE_UP : V4E_MOUSE_DOWN));
    Redraw();
    if (std::exchange(isLayingSection, false)) {
        pressedX = -G_MAXDOUBLE; // this click chooses no part
        for (const COMMAND& command : commands)
            if (command.run == ChooseTool && IsChecked(command.id))
                Choose(command.id);
        return TRUE;
    }

    bool isScripts = false; // a script does the selecting
    if (isUp && event->button == 1 && !IsChecked("measure") && model &&
        std::hypot(event->x - pressedX, event->y - pressedY) < CLICK) {
        model->GetParameter(V4E_PARAMETER_OVERRIDESELECTION, &isScripts, nullptr);
        if (!isScripts)
            ChoosePart(model->GetSelectedNode(x, y));
    }
    return TRUE;
}

gboolean Motion(GtkWidget*, GdkEventMotion* event, void*)
{
    int width, height;
    GetViewSize(width, height);
    if (model && event->state & GDK_BUTTON2_MASK)
        Pan((event->x - lastX) / width, (event->y - lastY) / width);
    else if (model && event->state & GDK_BUTTON3_MASK && IsChecked("measure"))
        Zoom(std::exp((lastY - event->y) / 150)); // as fast as the other tools do
    else if (model)
        model->MouseEvent(std::lround(event->x), std::lround(event->y),
                          Buttons(event->state) | V4E_MOUSE_MOVE);
    lastX = event->x, lastY = event->y;
    return TRUE; // the runtime knows whether that has changed anything
}

gboolean Wheel(GtkWidget*, GdkEventScroll* event, void*)
{
    constexpr double STEP = 1.15;
    if (event->direction == GDK_SCROLL_UP)
        Zoom(STEP);
    else if (event->direction == GDK_SCROLL_DOWN)
        Zoom(1 / STEP);
    return TRUE;
}

struct MOVE {
    guint key;
    bool shift;
    void (*run)();
};

constexpr MOVE moves[] = {
    {GDK_Left, false, [] { Turn(-0.1, 0); }},   {GDK_Right, false, [] { Turn(0.1, 0); }},
    {GDK_Up, false, [] { Turn(0, -0.1); }},     {GDK_Down, false, [] { Turn(0, 0.1); }},
    {GDK_Left, true, [] { Pan(-0.05, 0); }},    {GDK_Right, true, [] { Pan(0.05, 0); }},
    {GDK_Up, true, [] { Pan(0, -0.05); }},      {GDK_Down, true, [] { Pan(0, 0.05); }},
    {GDK_plus, true, [] { Zoom(1.15); }},       {GDK_plus, false, [] { Zoom(1.15); }},
    {GDK_KP_Add, false, [] { Zoom(1.15); }},    {GDK_equal, false, [] { Zoom(1.15); }},
    {GDK_minus, false, [] { Zoom(1 / 1.15); }}, {GDK_KP_Subtract, false, [] { Zoom(1 / 1.15); }},
};

} // namespace

// --- The shown instance

void PrintText(const wchar_t* text, void*) { Print(Narrow(text)); }

V4CRuntimeInstance* NewInstance()
{
    V4CRuntimeInstance* const instance = V4CCreateInstanceRT();
    if (!instance)
        return nullptr;
    instance->SetApplicationPrintHandler(PrintText, nullptr);
    instance->SetApplicationDebugPrintHandler(PrintText, nullptr);
    if (layout) {
        instance->SetApplicationMetaKeyStateHandler(AskMetaKey, nullptr);
        instance->SetApplicationParameterHandler(ParameterChanged, nullptr);
        SetScriptHandlers(instance);
    }
    instance->SetApplicationResourceRequestHandler(OpenResource, nullptr);
    SetMeasureHandlers(instance);
    instance->Init(V4E_RUNTIME_PLAYBACK);
    instance->EnableDefaultNavigation();
    SetLights(instance, V4E_LIGHTING_CAD); // a new scene is dark, and few models bring lights
    SetColors(instance);
    return instance;
}

void Show(V4CRuntimeInstance* instance)
{
    RemoveAdded();
    V4CRuntimeInstance* const previous = std::exchange(model, instance);
    V4CRetireInstanceRT(previous);
    SetViewSize(viewWidth, viewHeight);
}

void Redraw() { isFrameWanted = true; }

void SetViewSize(int width, int height)
{
    viewWidth = width, viewHeight = height;
    if (!model || width < 1 || height < 1)
        return;
    const double points = // of a pixel; a picture has no resolution
        layout ? 72 / gdk_screen_get_resolution(gdk_screen_get_default()) : 1;
    model->SetViewport(layout, 0, 0, width, height, width * points, height * points, 0, 0, 0, 0);
    // The runtime's window takes no input and is insensitive, which also refuses dropped files.
    if (layout)
        gtk_container_foreach(
            GTK_CONTAINER(layout),
            [](GtkWidget* child, void*) { gtk_widget_set_sensitive(child, TRUE); }, nullptr);
    Redraw();
}

void GetViewSize(int& width, int& height)
{
    width = viewWidth;
    height = viewHeight;
}

void FocusView() { gtk_widget_grab_focus(layout); }

// The runtime sees each key, also those that are commands.
bool ViewKey(const GdkEventKey* event, bool down)
{
    if (!model)
        return false;
    long code = gdk_keyval_to_unicode(event->keyval);
    if (!code) // these have none for GDK
        code = event->keyval == GDK_Escape      ? 27
               : event->keyval == GDK_BackSpace ? 8
               : event->keyval == GDK_Delete    ? 127
                                                : 0;
    unsigned long flags = 0;
    if (down)
        flags |= V4E_KEY_DOWN;
    if (event->state & GDK_CONTROL_MASK)
        flags |= V4E_KEY_CONTROL;
    if (event->state & GDK_SHIFT_MASK)
        flags |= V4E_KEY_SHIFT;
    if (code)
        model->KeyEvent(code, flags);
    Redraw();
    const bool shift = event->state & GDK_SHIFT_MASK;
    for (const MOVE& move : moves)
        if (down && move.key == event->keyval && move.shift == shift) {
            move.run();
            return true;
        }
    return false;
}

GtkWidget* MakeView()
{
    layout = gtk_layout_new(nullptr, nullptr); // other containers would never shrink again
    gtk_widget_set_can_focus(layout, TRUE);
    gtk_widget_add_events(layout, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK |
                                      GDK_POINTER_MOTION_MASK);
    g_signal_connect(layout, "size-allocate", G_CALLBACK(Resized), nullptr);
    g_signal_connect(layout, "button-press-event", G_CALLBACK(Button), nullptr);
    g_signal_connect(layout, "button-release-event", G_CALLBACK(Button), nullptr);
    g_signal_connect(layout, "motion-notify-event", G_CALLBACK(Motion), nullptr);
    g_signal_connect(layout, "scroll-event", G_CALLBACK(Wheel), nullptr);
    // Frames come after GTK's own drawing, or slow ones would leave it no time.
    g_timeout_add_full(GDK_PRIORITY_REDRAW + 10, 16, Frame, nullptr, nullptr);
    return layout;
}

void LaySectionWithNextClick()
{
    model->ToolEvent(L"_alignToFace", V4E_BUTTON_TOOL);
    isLayingSection = true;
}

void ChooseTool(const COMMAND& command, bool)
{
    isLayingSection = false;
    model->ToolEvent(command.name, V4E_BUTTON_TOOL);
    Redraw();
}
