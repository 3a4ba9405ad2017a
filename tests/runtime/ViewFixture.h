// A view in a host's GTK widget, as somebody in front of the screen sees it.
#pragma once

#include "MakeMesh.h"
#include "Rendering/V4CZQRenderContext.h"
#include "TestHost.h"
#include "V4CTeruInstance.h"
#include "VirtualDisplay.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <memory>
#include <set>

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

    std::unique_ptr<TestHost> host;
};
