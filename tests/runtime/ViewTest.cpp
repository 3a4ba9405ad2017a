#include "ViewFixture.h"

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
