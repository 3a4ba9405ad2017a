// A view in a host's GTK widget, as somebody in front of the screen sees it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <set>

#include "MakeMesh.h"
#include "ModuleFolder.h"
#include "Rendering/V4CZQRenderContext.h"
#include "TestHost.h"
#include "V4CTeruInstance.h"
#include "VirtualDisplay.h"

namespace
{

class View : public testing::Test
{
protected:
    View()
    {
        if (!VirtualDisplay::Open())
            abort();
        host = std::make_unique<TestHost>();
    }

    static GtkWidget* NewWindow(GtkWidget* content)
    {
        GtkWidget* const window = gtk_window_new(GTK_WINDOW_POPUP);
        gtk_window_set_default_size(GTK_WINDOW(window), 300, 200);
        gtk_container_add(GTK_CONTAINER(window), content);
        gtk_widget_show_all(window);
        Settle();
        return window;
    }
    static void Settle()
    {
        while (gtk_events_pending())
            gtk_main_iteration();
        gdk_display_sync(gdk_display_get_default());
    }

    V4CZQRenderContext* Context()
    {
        return static_cast<V4CTeruInstance*>(host->instance)->GetRenderContext();
    }
    bool Show(GtkWidget* widget, unsigned long clip = 0)
    {
        const bool isShown =
            (*host)->SetViewport(widget, 0, 0, 200, 150, 200, 150, 0, 0, clip, clip);
        Settle();
        return isShown;
    }
    void AddCube()
    {
        TSCENE3D* const scene = Context()->GetScene();
        const e3_PTR<TOBJ3D> cube = MakeCube(scene);
        scene->CreateChild(0, nullptr, nullptr)->SetObject(cube);
        scene->PostProcess(nullptr);
        Context()->AddDefaultLights();
    }
    // How many colours the screen shows there after a frame.
    size_t Colors(GtkWidget* widget)
    {
        (*host)->Render();
        Settle();
        GdkPixbuf* const picture = gdk_pixbuf_get_from_drawable(
            nullptr, gtk_widget_get_root_window(widget), nullptr, 0, 0, 0, 0, 200, 150);
        std::set<uint32_t> colors;
        for (int y = 0; y < 150; ++y) {
            const guchar* const row =
                gdk_pixbuf_get_pixels(picture) + y * gdk_pixbuf_get_rowstride(picture);
            for (int x = 0; x < 200; ++x) {
                const guchar* const pixel = row + x * gdk_pixbuf_get_n_channels(picture);
                colors.insert(pixel[0] << 16 | pixel[1] << 8 | pixel[2]);
            }
        }
        g_object_unref(picture);
        return colors.size();
    }

    const ModuleFolder modules;
    std::unique_ptr<TestHost> host;
};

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

} // namespace
