#include "TestDriver.h"
#include "TestObject.h"
#include "Tools/V4CSelectObserver.h"
#include "ViewFixture.h"

#include <gdk/gdkx.h>

namespace
{

TEST_F(View, PaintsInEveryWidgetThatTheHostGives)
{
    ASSERT_TRUE(Context());
    AddCube();
    for (GtkWidget* const content :
         {gtk_layout_new(nullptr, nullptr), gtk_fixed_new(), gtk_event_box_new()}) {
        GtkWidget* const window = NewWindow(content);
        ASSERT_TRUE(Show(content));
        EXPECT_GT(Colors(content), 1u) << G_OBJECT_TYPE_NAME(content);
        gtk_widget_destroy(window); // and the view with it
        EXPECT_FALSE(Context()->Visible());
        (*host)->Render();
        EXPECT_FALSE(Context()->GetViewport()->driver);
    }
}

// The view is a widget of its own, and stays where it is when another one can't take it in.
TEST_F(View, NeedsAContainerWithRoom)
{
    AddCube();
    GtkWidget* const content = gtk_event_box_new();
    GtkWidget* const window = NewWindow(content);
    ASSERT_TRUE(Show(content));
    GtkWidget* const full = gtk_event_box_new();
    gtk_container_add(GTK_CONTAINER(full), gtk_label_new("full"));
    TestHost other;
    for (GtkWidget* const widget : {gtk_drawing_area_new(), full, gtk_menu_bar_new(), content}) {
        g_object_ref_sink(widget);
        EXPECT_EQ(Show(widget), widget == content) << G_OBJECT_TYPE_NAME(widget);
        EXPECT_FALSE(other->SetViewport(widget, 0, 0, 200, 150, 200, 150, 0, 0, 0, 0));
        EXPECT_GT(Colors(content), 1u);
        g_object_unref(widget);
    }
    gtk_widget_destroy(window);
}

// Hosts hand on each size that GTK gives their widget.
TEST_F(View, IsContentWithItsPlace)
{
    struct Widget {
        V4CRuntimeInstance* instance;
        int sizes;
    } widget{host->instance, 0};
    GtkWidget* const content = gtk_layout_new(nullptr, nullptr);
    const auto resized = +[](GtkWidget* content, GdkRectangle* place, Widget* widget) {
        if (++widget->sizes < 100)
            widget->instance->SetViewport(content, 0, 0, place->width, place->height, 1, 1, 0, 0,
                                          place->width, place->height);
    };
    g_signal_connect(content, "size-allocate", G_CALLBACK(resized), &widget);
    GtkWidget* const window = NewWindow(content);
    EXPECT_LT(widget.sizes, 5);
    EXPECT_FALSE(Context()->GetViewport()->lens->windowActive) << "all of it can be seen";
    gtk_widget_destroy(window);
}

// A sum of places that overflows would end the host.
TEST_F(View, MayLieFarAway)
{
    GtkWidget* const content = gtk_layout_new(nullptr, nullptr);
    GtkWidget* const window = NewWindow(content);
    for (const long place : {long(INT_MAX), LONG_MIN, 0l}) {
        EXPECT_TRUE((*host)->SetViewport(content, place, 0, 200, 150, 1, 1, 0, 0, 0, 0));
        Settle();
        (*host)->MouseEvent(~place, place, V4E_MOUSE_MOVE);
    }
    gtk_widget_destroy(window);
}

TEST_F(View, ShowsTheModelWhereNobodyChoosesARenderMode)
{
    AddCube();
    GtkWidget* const content = gtk_event_box_new();
    GtkWidget* const window = NewWindow(content);
    ASSERT_TRUE(Show(content));
    host->Run("scene.renderMode = scene.RENDER_MODE_DEFAULT");
    EXPECT_GT(Colors(content), 1u);
    gtk_widget_destroy(window);
}

// Scripts leave it to the next picture to work out what their changes of a texture mean.
TEST_F(View, GivesPicturesOfWhatAScriptHasJustMoved)
{
    AddCube();
    GtkWidget* const content = gtk_event_box_new();
    GtkWidget* const window = NewWindow(content);
    ASSERT_TRUE(Show(content));
    host->Run("t = scene.createSquareMesh(1, 1).material.diffuseTexture");
    uint32_t pixel;
    V4CPixelBuffer picture{1, 1, 4, &pixel};
    for (int frame = 0; frame < 2; ++frame) // the first ones update all materials
        (*host)->Render();
    const e3_COLLECTION& materials = *Context()->GetScene()->materials;
    const auto* const material = static_cast<MATERIAL3D*>(materials.items[materials.count - 1]);
    host->Run("t.uOffset = 0.5");
    (*host)->RenderToPixelBuffer(picture);
    EXPECT_EQ(material->maps[MAP_DIFFUSE].matrix[2][0], 0.5f);
    gtk_widget_destroy(window);
}

TEST_F(View, WaitsUntilItsWidgetIsInAWindow)
{
    int complaints = 0;
    const GLogFunc usual =
        g_log_set_default_handler([](const gchar*, GLogLevelFlags, const gchar*,
                                     void* count) { ++*static_cast<int*>(count); },
                                  &complaints);
    AddCube();
    for (GtkWidget* const content : {gtk_layout_new(nullptr, nullptr), gtk_event_box_new()}) {
        EXPECT_TRUE(Show(content));
        (*host)->Render();
        GtkWidget* const window = NewWindow(content);
        EXPECT_GT(Colors(content), 1u);
        gtk_widget_destroy(window);
    }
    g_log_set_default_handler(usual, nullptr);
    EXPECT_EQ(complaints, 0);
}

TEST_F(View, PaintsAgainAfterAFailure)
{
    struct Failing : V4CSelectObserver {
        explicit Failing(V4CTeruInstance* instance) : V4CSelectObserver(instance) {}
        void MouseEvent(long, long, unsigned long) override {}
        void ToolEvent(const wchar_t*) override {}
        void ProcessPreRepaint() override
        {
            if (!std::exchange(hasFailed, true))
                throw std::bad_alloc();
        }
        bool hasFailed = false;
    };
    AddCube();
    GtkWidget* const content = gtk_event_box_new();
    GtkWidget* const window = NewWindow(content);
    uint32_t pixel;
    V4CPixelBuffer picture{1, 1, 4, &pixel};
    Context()->CloseWindow();
    (*host)->CapturePixelBuffer(picture); // of a view that has no window
    ASSERT_TRUE(Show(content));
    auto* const instance = static_cast<V4CTeruInstance*>(host->instance);
    instance->AddSelectObserver(new Failing(instance));
    (*host)->Render();
    EXPECT_GT(Colors(content), 1u);
    gtk_widget_destroy(window);
}

// The host may close the window over a report of the engine.
TEST_F(View, ReportsWhenTheFrameIsComplete)
{
    struct Complaining : TestObject {
        Complaining() : TestObject(e3_TYPE_RENDERABLE, {{0, 0, 0}, {1, 1, 1}}) {}
        E3RESULT PreRender(e3_VIEWPORT* viewport, e3_NODE*, const MATRIX3D*, RENDER_SPEC2&,
                           e3_CONTEXT*) override
        {
            e3Error("damaged");
            EXPECT_TRUE(viewport->driver);
            return E3_OK;
        }
    };
    const e3_PTR<e3_OBJECT> object = e3Take(new Complaining);
    Context()->GetScene()->CreateChild(0, nullptr, nullptr)->SetObject(object);
    GtkWidget* const content = gtk_event_box_new();
    GtkWidget* window = NewWindow(content);
    ASSERT_TRUE(Show(content));
    (*host)->SetApplicationDebugPrintHandler(
        [](const wchar_t*, void* window) {
            gtk_widget_destroy(std::exchange(*static_cast<GtkWidget**>(window), nullptr));
        },
        &window);
    (*host)->Render();
    EXPECT_FALSE(window);
    EXPECT_FALSE(Context()->Visible());
}

// A driver may not be able to paint a view as large as that, and a hidden one isn't worth it.
TEST_F(View, IsPaintedWhereItCanBeSeen)
{
    struct Small : TestDriver {
        void SetViewportSize(int width, int) override { caps[DRIVER_CAPS_UNUSABLE] = width > 1000; }
        void PresentFrame(_GdkDrawable*, const tagRECT*) override { ++frames; }
        int frames = 0;
    };
    GtkWidget* const content = gtk_event_box_new();
    GtkWidget* const window = NewWindow(content);
    ASSERT_TRUE(Show(content));
    (*host)->Render();
    Small small;
    DRIVER3D* const usual = std::exchange(Context()->GetViewport()->driver, &small);
    const struct {
        unsigned long width;
        bool isShown;
        int frames;
    } cases[] = {{2000, true, 0}, {200, true, 1}, {200, false, 1}, {200, true, 2}};
    for (const auto& [width, isShown, frames] : cases) {
        (*host)->SetViewport(content, 0, 0, width, 100, width, 100, 0, 0, 0, 0);
        gtk_widget_set_visible(window, isShown);
        (*host)->Render();
        EXPECT_EQ(small.frames, frames);
    }
    Context()->GetViewport()->driver = usual;
    gtk_widget_destroy(window);
}

TEST_F(View, HasTheModulesOfTheFolderThatItsHostNames)
{
    EXPECT_GT((*host)->GetRendererCount(), 0u);
    host.reset(); // the engine starts anew with the next one
    setenv("DRAV_INSTALL_DIR", "/no", 1);
    setenv("DRAV_CONFIG", "where", 1);
    EXPECT_EQ(TestHost()->GetRendererCount(), 0u);
    unsetenv("DRAV_INSTALL_DIR");
    unsetenv("DRAV_CONFIG");
}

TEST_F(View, ListsRenderersAndFallsBack)
{
    ASSERT_TRUE(Context());
    V4CRendererInfo info;
    ASSERT_GT((*host)->GetRendererCount(), 0u);
    (*host)->GetCurrentRendererInfo(info);
    EXPECT_STREQ(info.name, "Software");
    EXPECT_TRUE(info.isSoftware);
    EXPECT_EQ((*host)->SetCurrentRenderer(info.index), 0);
    EXPECT_EQ((*host)->GetRendererInfo((*host)->GetRendererCount(), info), 2);
    EXPECT_TRUE(Context()->SetDriver("nobody's"));
}

TEST_F(View, AddsAndRemovesDefaultLights)
{
    ASSERT_TRUE(Context());
    TSCENE3D* const scene = Context()->GetScene();
    const int before = scene->nodeList->count;
    Context()->AddDefaultLights();
    Context()->AddDefaultLights();
    EXPECT_EQ(scene->nodeList->count, before + 4);
    Context()->RemoveDefaultLights();
    EXPECT_EQ(scene->nodeList->count, before);
}

TEST_F(View, KnowsWhatPartIsShown)
{
    ASSERT_TRUE(Context());
    GtkWidget* const content = gtk_fixed_new();
    GtkWidget* const window = NewWindow(content);
    ASSERT_TRUE((*host)->SetViewport(content, 10, 20, 200, 100, 200, 100, 50, 0, 100, 100));
    unsigned long width, height;
    Context()->GetViewportSizeInPixels(width, height);
    EXPECT_EQ(width, 100u);
    long x = 65, y = 25;
    Context()->RemapMouseCoordinates(x, y);
    EXPECT_EQ(x, 5);
    EXPECT_EQ(y, 5);
    EXPECT_EQ(Context()->GetViewport()->lens->windowOffsetX, 0);
    EXPECT_TRUE(Context()->GetViewport()->lens->windowActive);
    host->Retire(); // the instance goes before the widget
    gtk_widget_destroy(window);
}

// A driver may paint into a window of its own inside the view, and hosts look for what lies under
// the mouse.
TEST_F(View, SharesWindowsByName)
{
    ASSERT_TRUE(Context());
    const auto named = [](GtkWidget* widget, const char* name) {
        return g_object_get_data(G_OBJECT(widget), name);
    };
    GtkWidget* const first = gtk_fixed_new();
    GtkWidget* const second = gtk_layout_new(nullptr, nullptr);
    GtkWidget* const box = gtk_event_box_new();
    GtkWidget* const windows[] = {NewWindow(first), NewWindow(second), NewWindow(box)};
    ASSERT_TRUE(Show(first));
    auto* const view = static_cast<GtkWidget*>(named(first, "3d_child_window"));
    ASSERT_TRUE(view);
    EXPECT_EQ(named(first, "child_window_for_mouse"), view->window);
    EXPECT_EQ(named(view, "RenderContext"), Context());

    GdkWindowAttr attributes{};
    attributes.window_type = GDK_WINDOW_CHILD;
    attributes.wclass = GDK_INPUT_OUTPUT;
    attributes.width = attributes.height = 10;
    GdkWindow* const gdk = gdk_window_new(view->window, &attributes, 0);
    g_object_ref(gdk);
    g_object_set_data(G_OBJECT(view), "embedded_gdk_window", gdk);
    Display* const display = gdk_x11_display_get_xdisplay(gdk_display_get_default());
    const XID x =
        XCreateSimpleWindow(display, gdk_x11_drawable_get_xid(view->window), 0, 0, 10, 10, 0, 0, 0);
    g_object_set_data(G_OBJECT(view), "embedded_window", reinterpret_cast<void*>(x));
    ASSERT_TRUE(Show(first, 50));
    EXPECT_EQ(gdk_window_get_width(gdk), 50);
    XWindowAttributes found;
    XGetWindowAttributes(display, x, &found);
    EXPECT_EQ(found.height, 50);

    ASSERT_TRUE(Show(second));
    EXPECT_TRUE(gdk_window_is_destroyed(gdk));
    g_object_unref(gdk);
    EXPECT_FALSE(named(view, "embedded_window"));
    EXPECT_FALSE(named(first, "3d_child_window"));
    EXPECT_FALSE(named(first, "child_window_for_mouse"));
    EXPECT_EQ(named(second, "child_window_for_mouse"), view->window);

    // The host may put its own widget elsewhere, and the view goes on.
    AddCube();
    gtk_widget_reparent(second, box);
    Settle();
    EXPECT_GT(Colors(second), 1u);
    for (GtkWidget* const window : windows)
        gtk_widget_destroy(window);
    EXPECT_FALSE(Context()->Visible());
}

} // namespace
