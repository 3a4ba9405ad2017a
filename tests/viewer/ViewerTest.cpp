// The viewer as somebody in front of it uses it: real mouse and key events go to its window, and
// the model that it shows is asked what has come of them.
#include "Viewer.h"

#include "Commands.h"
#include "TempFolder.h"
#include "VirtualDisplay.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <csignal>
#include <cstring>
#include <gdk/gdkkeysyms.h>
#include <gtest/gtest.h>
#include <map>
#include <sstream>
#include <sys/resource.h>

#include <gdk/gdkx.h>
#include <X11/extensions/XTest.h>

namespace
{

// Two boxes of 2 x 2 x 2 units, 4 apart.
std::string TwoBoxes()
{
    std::string text;
    for (int box = 0; box < 2; ++box) {
        text += box ? "o right\n" : "o left\n";
        for (int corner = 0; corner < 8; ++corner)
            text += "v " + std::to_string((corner & 1) * 2 + box * 4) + " " +
                    std::to_string((corner >> 1 & 1) * 2) + " " +
                    std::to_string((corner >> 2) * 2) + "\n";
        for (const char* face :
             {"1 3 4 2", "5 6 8 7", "1 2 6 5", "3 7 8 4", "1 5 7 3", "2 4 8 6"}) {
            text += "f";
            for (const char* digit = face; *digit; ++digit)
                text += *digit == ' ' ? "" : " " + std::to_string(*digit - '0' + box * 8);
            text += "\n";
        }
    }
    return text;
}

struct PART {
    std::vector<std::array<double, 3>> points;
    std::vector<std::vector<int>> faces;
};

// A plate of 10 x 10 units with a slanted side, and a round peg of radius 2 in its middle.
PART PegOnPlate()
{
    constexpr int SIDES = 32;
    PART part;
    for (const double z : {0, 1})
        for (const double y : {-5, 5})
            for (const double x : {-5.0, 5 - z})
                part.points.push_back({x, y, z});
    part.faces = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4},
                  {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
    std::vector<int> lid;
    for (int i = 0; i < SIDES; ++i) {
        const double angle = 2 * M_PI * i / SIDES;
        for (const double z : {1, 2})
            part.points.push_back({2 * std::cos(angle), 2 * std::sin(angle), z});
        const int here = 8 + 2 * i, next = 8 + 2 * ((i + 1) % SIDES);
        part.faces.push_back({here, next, next + 1, here + 1});
        lid.push_back(here + 1);
    }
    part.faces.push_back(lid);
    return part;
}

std::string AsObj(const PART& part)
{
    std::ostringstream text;
    for (const auto& [x, y, z] : part.points) // such files have y up
        text << "v " << x << ' ' << z << ' ' << -y << '\n';
    for (const auto& face : part.faces) {
        text << 'f';
        for (const int corner : face)
            text << ' ' << corner + 1;
        text << '\n';
    }
    return text.str();
}

// Half as large and lying on its side, in a node that makes up for both.
std::string AsCollada(const PART& part)
{
    std::ostringstream points, sizes, corners, text;
    for (const auto& [x, y, z] : part.points)
        points << y / 2 << ' ' << z / 2 << ' ' << (x - 7) / 2 << ' ';
    for (const auto& face : part.faces) {
        sizes << face.size() << ' ';
        for (const int corner : face)
            corners << corner << ' ';
    }
    text << R"(<COLLADA xmlns="http://www.collada.org/2005/11/COLLADASchema" version="1.4.1">
<asset><unit meter="1"/><up_axis>Z_UP</up_axis></asset>
<library_geometries><geometry id="part"><mesh>
<source id="points"><float_array id="floats" count=")"
         << part.points.size() * 3 << "\">" << points.str() << R"(</float_array><technique_common>
<accessor source="#floats" stride="3" count=")"
         << part.points.size() << R"("><param name="X" type="float"/><param name="Y" type="float"/>
<param name="Z" type="float"/></accessor></technique_common></source>
<vertices id="corners"><input semantic="POSITION" source="#points"/></vertices>
<polylist count=")"
         << part.faces.size()
         << R"("><input semantic="VERTEX" source="#corners" offset="0"/><vcount>)" << sizes.str()
         << "</vcount><p>" << corners.str() << R"(</p></polylist>
</mesh></geometry></library_geometries>
<library_visual_scenes><visual_scene id="all"><node>
<matrix>0 0 2 7  2 0 0 0  0 2 0 0  0 0 0 1</matrix><instance_geometry url="#part"/>
</node></visual_scene></library_visual_scenes>
<scene><instance_visual_scene url="#all"/></scene></COLLADA>)";
    return text.str();
}

class Viewer : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        ASSERT_TRUE(VirtualDisplay::Open());
        MakeWindow();
        GList* const windows = gtk_window_list_toplevels();
        for (GList* each = windows; each; each = each->next)
            if (gtk_window_get_title(GTK_WINDOW(each->data)))
                window = GTK_WIDGET(each->data);
        g_list_free(windows);
        Settle();
        XSetInputFocus(Display(), GDK_WINDOW_XID(gtk_widget_get_window(window)), RevertToParent,
                       CurrentTime);
        Settle();
    }
    static void TearDownTestSuite() { V4CRetireInstanceRT(std::exchange(model, nullptr)); }

    void SetUp() override
    {
        folder.Write("boxes.obj", TwoBoxes());
        OpenFile(folder.File("boxes.obj"), false);
        ASSERT_TRUE(model);
        Settle();
    }

    static ::Display* Display() { return GDK_DISPLAY_XDISPLAY(gdk_display_get_default()); }

    // Some frames, however long they take, with all that the display has to say in between.
    static void Settle()
    {
        int left = 5;
        const auto count = [](void* left) -> gboolean {
            XSync(Display(), False);
            return --*static_cast<int*>(left) > 0;
        };
        g_timeout_add_full(GDK_PRIORITY_REDRAW + 10, 16, count, &left, nullptr); // as frames come
        while (left > 0)
            gtk_main_iteration();
    }

    // What has been sent to the window, without waiting for a frame.
    static void Deliver()
    {
        XSync(Display(), False);
        while (gtk_events_pending())
            gtk_main_iteration_do(FALSE);
    }

    static GtkWidget* Find(GtkWidget* top, GType type)
    {
        struct SEARCH {
            GType type;
            GtkWidget* found;
        } search{type, nullptr};
        if (g_type_is_a(G_OBJECT_TYPE(top), type))
            return top;
        if (GTK_IS_CONTAINER(top))
            gtk_container_forall(
                GTK_CONTAINER(top),
                [](GtkWidget* child, void* data) {
                    auto* const search = static_cast<SEARCH*>(data);
                    if (!search->found)
                        search->found = Find(child, search->type);
                },
                &search);
        return search.found;
    }
    static void PressButton(GtkWidget* top, const std::string& label)
    {
        if (GTK_IS_BUTTON(top) && gtk_button_get_label(GTK_BUTTON(top)) &&
            gtk_button_get_label(GTK_BUTTON(top)) == label)
            return gtk_button_clicked(GTK_BUTTON(top));
        if (GTK_IS_TOOL_BUTTON(top) && gtk_tool_button_get_label(GTK_TOOL_BUTTON(top)) &&
            gtk_tool_button_get_label(GTK_TOOL_BUTTON(top)) == label)
            return gtk_button_clicked(GTK_BUTTON(gtk_bin_get_child(GTK_BIN(top))));
        GList* const children =
            GTK_IS_CONTAINER(top) ? gtk_container_get_children(GTK_CONTAINER(top)) : nullptr;
        for (GList* child = children; child; child = child->next)
            PressButton(GTK_WIDGET(child->data), label);
        g_list_free(children);
    }
    static void ChooseFromMenu(const std::string& label) // of any menu, which is a window, too
    {
        GList* const windows = gtk_window_list_toplevels();
        for (GList* each = windows; each; each = each->next) {
            GtkWidget* const menu = Find(GTK_WIDGET(each->data), GTK_TYPE_MENU);
            GList* const items = menu ? gtk_container_get_children(GTK_CONTAINER(menu)) : nullptr;
            for (GList* item = items; item; item = item->next)
                if (Says(GTK_WIDGET(item->data), label))
                    gtk_menu_item_activate(GTK_MENU_ITEM(item->data));
            g_list_free(items);
        }
        g_list_free(windows);
    }
    static GtkWidget* View() { return Find(window, GTK_TYPE_LAYOUT); }

    static void MoveTo(int x, int y)
    {
        int left, top;
        gdk_window_get_origin(gtk_widget_get_window(View()), &left, &top);
        XTestFakeMotionEvent(Display(), -1, left + x, top + y, CurrentTime);
        XFlush(Display());
    }
    static void Drag(int dx, int dy, unsigned button = 1)
    {
        int width, height;
        GetViewSize(width, height);
        MoveTo(width / 2, height / 2);
        Settle();
        XTestFakeButtonEvent(Display(), button, True, CurrentTime);
        for (int step = 1; step <= 4; ++step) {
            Settle();
            MoveTo(width / 2 + dx * step / 4, height / 2 + dy * step / 4);
        }
        Settle();
        XTestFakeButtonEvent(Display(), button, False, CurrentTime);
        Settle();
    }
    static void Click(int x, int y)
    {
        MoveTo(x, y);
        Deliver();
        for (const Bool down : {True, False}) {
            XTestFakeButtonEvent(Display(), 1, down, CurrentTime);
            Deliver();
        }
    }

    // The picture of a plan, so that a click finds a place in the model.
    static constexpr double SHOWN = 16; // units, from the view's upper end to its lower one
    static void LookDown()
    {
        V4CCameraInfo camera{.frame = {{-1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1, 0}, {0, 0, 50, 1}},
                             .projection = V4E_ORTHOGRAPHIC,
                             .orthographicScale = 1 / SHOWN,
                             .binding = V4E_BINDING_VERTICAL};
        ASSERT_EQ(model->SetParameter(V4E_PARAMETER_CAMERA, &camera), 0);
        Redraw();
        Settle();
    }
    static void ClickAt(double x, double y)
    {
        int width, height;
        GetViewSize(width, height);
        Click(int(width / 2 + x * height / SHOWN), int(height / 2 - y * height / SHOWN));
    }
    static void Press(unsigned key)
    {
        const KeyCode code = XKeysymToKeycode(Display(), key);
        XTestFakeKeyEvent(Display(), code, True, CurrentTime);
        XTestFakeKeyEvent(Display(), code, False, CurrentTime);
        Settle();
    }

    static V4CCameraInfo Camera()
    {
        V4CCameraInfo camera;
        EXPECT_EQ(model->GetParameter(V4E_PARAMETER_CAMERA, &camera, nullptr), 0);
        return camera;
    }
    // How far the eye went: along the old direction of view, and across it.
    static void GetWay(const V4CCameraInfo& from, const V4CCameraInfo& to, double& ahead,
                       double& across)
    {
        double way[3], length = 0;
        ahead = 0;
        for (int axis = 0; axis < 3; ++axis) {
            way[axis] = to.frame[3][axis] - from.frame[3][axis];
            ahead += way[axis] * from.frame[2][axis];
            length += way[axis] * way[axis];
        }
        across = std::sqrt(std::max(0.0, length - ahead * ahead));
    }
    static double Turned(const V4CCameraInfo& from, const V4CCameraInfo& to)
    {
        double cosine = 0;
        for (int axis = 0; axis < 3; ++axis)
            cosine += from.frame[2][axis] * to.frame[2][axis];
        return std::acos(std::min(1.0, cosine));
    }

    // What the screen shows of the view.
    static std::vector<uint32_t> Picture()
    {
        Redraw();
        Settle();
        int left, top, width, height;
        gdk_window_get_origin(gtk_widget_get_window(View()), &left, &top);
        GetViewSize(width, height);
        GdkPixbuf* const picture = gdk_pixbuf_get_from_drawable(
            nullptr, gdk_get_default_root_window(), nullptr, left, top, 0, 0, width, height);
        std::vector<uint32_t> pixels;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const guchar* const pixel = gdk_pixbuf_get_pixels(picture) +
                                            y * gdk_pixbuf_get_rowstride(picture) +
                                            x * gdk_pixbuf_get_n_channels(picture);
                pixels.push_back(pixel[0] | pixel[1] << 8 | pixel[2] << 16);
            }
        g_object_unref(picture);
        return pixels;
    }
    static size_t CountShown() // pixels that aren't background
    {
        const std::vector<uint32_t> picture = Picture();
        return picture.size() - std::count(picture.begin(), picture.end(), picture[0]);
    }

    static bool Says(GtkWidget* top, const std::string& words) // in any line of the window
    {
        if (GTK_IS_LABEL(top) && std::string(gtk_label_get_text(GTK_LABEL(top))).starts_with(words))
            return true;
        bool found = false;
        GList* const children =
            GTK_IS_CONTAINER(top) ? gtk_container_get_children(GTK_CONTAINER(top)) : nullptr;
        for (GList* child = children; child; child = child->next)
            found = found || Says(GTK_WIDGET(child->data), words);
        g_list_free(children);
        return found;
    }
    static std::string Notice()
    {
        GtkWidget* const bar = Find(window, GTK_TYPE_INFO_BAR);
        return gtk_widget_get_visible(bar)
                   ? gtk_label_get_text(GTK_LABEL(
                         Find(gtk_info_bar_get_content_area(GTK_INFO_BAR(bar)), GTK_TYPE_LABEL)))
                   : "";
    }

    static inline GtkWidget* window = nullptr;
    TempFolder folder;
};

TEST_F(Viewer, ShowsAModelItsNameAndItsParts)
{
    EXPECT_STREQ(gtk_window_get_title(GTK_WINDOW(window)), "boxes.obj");
    EXPECT_GT(CountShown(), 10000u);
    int names = 0;
    for (long i = 0; i < model->GetNumNodes(); ++i) {
        char name[256] = {};
        model->GetNodeParam(model->GetNthNode(i), V4E_NODE_NAME, name);
        names += !std::strcmp(name, "left") || !std::strcmp(name, "right");
    }
    EXPECT_EQ(names, 2);
}

TEST_F(Viewer, FirstShowsTheFrontOneSideAndTheTopInTheirColours)
{
    const struct {
        const char *name, *colour, *corners;
    } sides[] = {{"front", "0.8 0 0", "5 6 8 7"},  {"right", "0 0.8 0", "2 4 8 6"},
                 {"top", "0 0 0.8", "3 7 8 4"},    {"back", "0.8 0.8 0", "1 3 4 2"},
                 {"left", "0 0.8 0.8", "1 5 7 3"}, {"bottom", "0.8 0 0.8", "1 2 6 5"}};
    std::string materials, text = "mtllib dice.mtl\n";
    for (int corner = 0; corner < 8; ++corner)
        text += "v " + std::to_string(corner & 1) + " " + std::to_string(corner >> 1 & 1) + " " +
                std::to_string(corner >> 2) + "\n";
    for (const auto& [name, colour, corners] : sides) {
        materials += std::string("newmtl ") + name + "\nKd " + colour + "\n";
        text += std::string("usemtl ") + name + "\nf " + corners + "\n";
    }
    folder.Write("dice.mtl", materials);
    folder.Write("dice.obj", text);
    OpenFile(folder.File("dice.obj"), false);

    std::map<uint32_t, std::pair<int, int>> shown; // by the channels that aren't dark
    const std::vector<uint32_t> picture = Picture();
    for (const uint32_t pixel : picture) {
        uint32_t channels = 0;
        int brightest = 0;
        for (const int shift : {0, 8, 16})
            if (const int value = pixel >> shift & 0xFF; value > 40) {
                channels |= 0xFF << shift;
                brightest = std::max(brightest, value);
            }
        auto& [count, light] = shown[channels];
        ++count;
        light = std::max(light, brightest);
    }
    for (const uint32_t seen : {0xFFu, 0xFF00u, 0xFF0000u})
        EXPECT_GT(shown[seen].first, 5000);
    EXPECT_NEAR(shown[0xFF].second, 0.8 * 0xFF, 25); // the front's colour, not a dim one
    for (const uint32_t hidden : {0xFFFFu, 0xFFFF00u, 0xFF00FFu})
        EXPECT_LT(shown[hidden].first, 1000); // where two sides meet
    for (const char* const side : {"front", "back", "right", "left", "top", "bottom"}) {
        Choose(side);
        int brightest = 0;
        for (const uint32_t pixel : Picture())
            for (const int shift : {0, 8, 16})
                brightest = std::max<int>(brightest, pixel >> shift & 0xFF);
        EXPECT_NEAR(brightest, 0.8 * 0xFF, 25) << side;
    }
}

TEST_F(Viewer, FirstShowsADrawingFromAbove)
{
    folder.Write("plan.obj", "v 0 0 0\nv 1 0 0\nv 1 1e-7 1\nf 1 2 3\n"); // rounded
    OpenFile(folder.File("plan.obj"), false);
    const V4CCameraInfo first = Camera();
    Choose("top");
    EXPECT_TRUE(std::ranges::equal(first.frame[2], Camera().frame[2]));
    Choose("front");
    EXPECT_FALSE(std::ranges::equal(first.frame[2], Camera().frame[2]));
}

TEST_F(Viewer, ShowsTheWholeModelFromEverySideThroughTheSameLens)
{
    int width, height;
    GetViewSize(width, height);
    for (const char* const entry : {"front", "back", "right", "left", "top", "bottom", "corner"})
        for (int projection = 0; projection < 2; ++projection) {
            SCOPED_TRACE(entry);
            Choose("perspective");
            const V4CCameraInfo before = Camera();
            Choose(entry);
            EXPECT_EQ(Camera().projection, before.projection);
            EXPECT_EQ(Camera().fieldOfView, before.fieldOfView);

            const std::vector<uint32_t> picture = Picture();
            const uint32_t background = picture[0];
            const auto isBackground = [=](uint32_t pixel) { return pixel == background; };
            EXPECT_TRUE(std::all_of(picture.begin(), picture.begin() + width, isBackground));
            EXPECT_TRUE(std::all_of(picture.end() - width, picture.end(), isBackground));
            for (int y = 0; y < height; ++y) {
                EXPECT_EQ(picture[y * width], background);
                EXPECT_EQ(picture[(y + 1) * width - 1], background);
            }
            EXPECT_LT(std::count_if(picture.begin(), picture.end(), isBackground),
                      0.98 * picture.size());
        }
}

TEST_F(Viewer, LaysTheSectionOnTheFaceThatIsClicked)
{
    Choose("front");
    Choose("section");
    V4CCrossSectionInfo before, after;
    model->GetParameter(V4E_PARAMETER_CROSSSECTION, &before, nullptr);
    EXPECT_FALSE(before.planeVisible); // it would hide the cut
    PressButton(window, "At a Face");

    const std::vector<uint32_t> picture = Picture(); // a little above the model's lowest pixel
    const auto lowest = std::find_if(picture.rbegin(), picture.rend(),
                                     [&](uint32_t pixel) { return pixel != picture[0]; });
    int width, height;
    GetViewSize(width, height);
    const int place = int(picture.rend() - lowest) - 1;
    Click(place % width - 10, place / width - 10);
    Settle();
    model->GetParameter(V4E_PARAMETER_CROSSSECTION, &after, nullptr);
    EXPECT_TRUE(after.axis != before.axis || after.angle1 != before.angle1 ||
                after.angle2 != before.angle2);
    EXPECT_EQ(ChosenPart(), nullptr);

    GtkWidget* const slider = Find(window, GTK_TYPE_HSCALE); // it goes on from there
    const double share = gtk_range_get_value(GTK_RANGE(slider));
    const std::vector<uint32_t> cut = Picture();
    gboolean isHandled;
    g_signal_emit_by_name(slider, "change-value", GTK_SCROLL_JUMP, share, &isHandled);
    EXPECT_TRUE(Picture() == cut);
    g_signal_emit_by_name(slider, "change-value", GTK_SCROLL_JUMP, share / 2, &isHandled);
    EXPECT_FALSE(Picture() == cut);
    EXPECT_NEAR(gtk_range_get_value(GTK_RANGE(slider)), share / 2, 0.01);

    const V4CCameraInfo camera = Camera();
    Drag(100, 0); // the tool is back
    EXPECT_GT(Turned(camera, Camera()), 0.05);

    OpenFile(folder.File("boxes.obj"), false); // the next model has a section, too
    model->GetParameter(V4E_PARAMETER_CROSSSECTION, &after, nullptr);
    EXPECT_TRUE(after.on);
    Evaluate("scene.meshes.getByName('Clip Plane').remove()");
    EXPECT_FALSE(IsChecked("section"));
}

TEST_F(Viewer, PlaysWhatIsAddedToAStillModel)
{
    OpenFile("/usr/share/assimp/models/FBX/huesitos.fbx", true);
    EXPECT_TRUE(Says(window, "0.0 of 1.6 s"));

    OpenFile("/usr/share/assimp/models/glTF2/simple_skin/simple_skin.gltf", true);
    GtkComboBox* const clips = GTK_COMBO_BOX(Find(window, GTK_TYPE_COMBO_BOX));
    gtk_combo_box_set_active(clips, 2);
    OpenFile(folder.File("boxes.obj"), true);
    EXPECT_EQ(gtk_combo_box_get_active(clips), 2) << "it goes on";
}

TEST_F(Viewer, DragsAsTheToolSays)
{
    double ahead, across;
    Choose("turn");
    V4CCameraInfo before = Camera();
    Drag(100, 0);
    EXPECT_GT(Turned(before, Camera()), 0.05);

    Choose("pan");
    before = Camera();
    Drag(100, 0);
    GetWay(before, Camera(), ahead, across);
    EXPECT_LT(Turned(before, Camera()), 0.001);
    EXPECT_GT(across, 0.2);
    EXPECT_LT(std::abs(ahead), across / 10);

    Choose("zoom");
    before = Camera();
    Drag(0, -100);
    GetWay(before, Camera(), ahead, across);
    EXPECT_GT(ahead, 0.2);

    Choose("walk");
    before = Camera();
    Drag(0, -100);
    GetWay(before, Camera(), ahead, across);
    EXPECT_GT(std::hypot(ahead, across), 0.01);

    Choose("turn"); // the middle button pans and the wheel zooms, whatever the tool
    before = Camera();
    Drag(100, 0, 2);
    GetWay(before, Camera(), ahead, across);
    EXPECT_GT(across, 0.2);
    EXPECT_LT(Turned(before, Camera()), 0.001);
    before = Camera();
    Drag(0, 0, 4);
    GetWay(before, Camera(), ahead, across);
    EXPECT_GT(ahead, 0.2);
    Choose("measure"); // and the right button zooms
    before = Camera();
    Drag(0, -100, 3);
    GetWay(before, Camera(), ahead, across);
    EXPECT_GT(ahead, 0.2);
    Choose("turn");
}

// Or what lies behind the eye would be missing from a parallel view.
TEST_F(Viewer, ComesOutOfTheModelWhenAPersonMovesAway)
{
    constexpr double SIZE = 6.9; // of both boxes, from corner to corner
    MoveTo(100, 100);
    const auto turnWheel = [](unsigned button, int times) {
        for (int i = 0; i < 2 * times; ++i) {
            XTestFakeButtonEvent(Display(), button, i % 2 == 0, CurrentTime);
            Deliver();
        }
    };
    if (Camera().projection == V4E_ORTHOGRAPHIC)
        Choose("perspective");
    turnWheel(4, 12);
    EXPECT_LT(Camera().targetDistance, SIZE);
    Choose("perspective");
    ASSERT_EQ(Camera().projection, V4E_ORTHOGRAPHIC);
    turnWheel(5, 14);
    EXPECT_GT(Camera().targetDistance, SIZE);
}

TEST_F(Viewer, FindsBackFromTheNearestAndTheFarthestView)
{
    for (int projection = 0; projection < 2; ++projection) {
        Choose("perspective");
        const V4CCameraInfo before = Camera();
        for (const double factor : {1.15, 1 / 1.15}) {
            for (int i = 0; i < 1000; ++i)
                Zoom(factor);
            for (int axis = 0; axis < 3; ++axis)
                EXPECT_NEAR(Camera().frame[2][axis], before.frame[2][axis], 0.01);
        }
        EXPECT_GT(CountShown(), 50u);
    }
}

TEST_F(Viewer, TurnsAboutTheModelAfterALookThroughItsCamera)
{
    folder.Write("eye.gltf",
                 R"({"asset": {"version": "2.0"}, "scene": 0, "scenes": [{"nodes": [0]}],
        "nodes": [{"name": "eye", "camera": 0, "translation": [0.003, 0.001, 0.02]}],
        "cameras": [{"type": "perspective", "perspective": {"yfov": 0.6, "znear": 0.0001}}]})");
    OpenFile(folder.File("eye.gltf"), true);
    void* const eye = model->GetNthChildFiltered(model->GetNthNode(model->GetNumNodes() - 1), 0,
                                                 V4E_FILTER_CAMERA);
    ASSERT_TRUE(eye || model->GetNodeByName("eye"));
    LookThrough(eye ? eye : model->GetNodeByName("eye"));
    const size_t shown = CountShown();
    EXPECT_GT(shown, 1000u);
    Drag(150, 0);
    EXPECT_GT(CountShown(), shown / 2);
}

// Materials of glTF files have one side unless they say otherwise.
TEST_F(Viewer, ShowsTheChosenSidesOfFaces)
{
    folder.Write(
        "leaf.gltf",
        R"({"asset": {"version": "2.0"}, "scenes": [{"nodes": [0]}], "nodes": [{"mesh": 0}],
        "meshes": [{"primitives": [{"attributes": {"POSITION": 0}}]}],
        "accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3"}],
        "bufferViews": [{"buffer": 0, "byteLength": 36}], "buffers": [{"byteLength": 36, "uri":
        "data:;base64,AAAAAAAAAAAAAAAAAACAPwAAAAAAAAAAAAAAAAAAgD8AAAAA"}]})");
    OpenFile(folder.File("leaf.gltf"), false);
    EXPECT_TRUE(IsChecked("file-sides"));
    for (const std::string sides : {"both-sides", "fronts", "file-sides"}) {
        Choose(sides.c_str());
        Choose("front");
        EXPECT_GT(CountShown(), 1000u) << sides;
        Choose("back");
        EXPECT_EQ(CountShown() > 1000, sides == "both-sides") << sides;
    }
}

TEST_F(Viewer, TellsWhatAModelLacks)
{
    folder.Write("plain.obj", "mtllib lost.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl a\nf 1 2 3\n");
    std::string error;
    EXPECT_EQ(Load(model, folder.File("plain.obj"), true, error), Loading::Done);
    EXPECT_TRUE(error.ends_with("lost.mtl\n")) << error;
}

TEST_F(Viewer, MeasuresWhatIsClicked)
{
    const struct {
        const char* mode;
        double clicks[3][2]; // the last one places the value
        const char* words;
    } cases[] = {
        {"measure-any", {{-4.9, 1}, {-7, 1}, {-6.5, 0}}, "Distance 10 "},
        {"measure-any", {{-4.9, 1}, {4.9, 1}, {0, 6.5}}, "Distance 10.05 "}, // to the lower edge
        {"measure-any", {{1.9, 0}, {7, 1}, {4, -4}}, "Radius 2 "},
        {"measure-radius", {{0, 1.9}, {7, 1}, {4, 3}}, "Radius 2 "},
        {"measure-angle", {{-4.9, 1}, {-1, 4.9}, {-3, 3}}, "Angle 90°"},
        {"measure-points", {{-4.9, -4.9}, {3.9, 4.9}, {-5, 0}}, "Distance 13.454 "},
    };
    folder.Write("peg.obj", AsObj(PegOnPlate())); // without a unit
    folder.Write("peg.dae", AsCollada(PegOnPlate()));
    for (const auto& [name, unit] : {std::pair("peg.dae", "metres"), {"peg.obj", "millimetres"}}) {
        OpenFile(folder.File(name), false);
        Choose(unit);
        LookDown();
        Choose("measure");
        for (const auto& [mode, clicks, words] : cases) {
            Choose(mode);
            for (const auto& [x, y] : clicks)
                ClickAt(x, y);
            EXPECT_TRUE(Says(window, words)) << name << ", " << mode << ": " << words;
        }
    }
    Choose("metres"); // of which the obj file's units are thousandths
    Choose("measure-any");
    for (const auto& [x, y] : cases[0].clicks)
        ClickAt(x, y);
    EXPECT_TRUE(Says(window, "Distance 0.01 m"));
    // Beside the model stands the end of "2.0000 mm", whose last letter is lower than the digits.
    const std::vector<uint32_t> picture = Picture();
    int width, height;
    GetViewSize(width, height);
    std::vector<std::pair<int, int>> ink;
    for (int x = int(width / 2 + 5.2 * height / SHOWN); x < width; ++x)
        for (int y = height / 2; y < height; ++y)
            if ((picture[y * width + x] & 0xFF) < 0x40)
                ink.emplace_back(x, y);
    ASSERT_FALSE(ink.empty());
    int top[2] = {height, height}, bottom[2] = {};
    for (const auto& [x, y] : ink) {
        const bool isLast = x > ink.back().first - 15;
        top[isLast] = std::min(top[isLast], y);
        bottom[isLast] = std::max(bottom[isLast], y);
    }
    EXPECT_GT(top[1], top[0] + 2);
    EXPECT_NEAR(bottom[1], bottom[0], 1);
    Choose("measure-any");
    Choose("millimetres");
    Choose("turn");
}

TEST_F(Viewer, SaysWhatToClickNextWhileItMeasures)
{
    struct CLICK {
        double x, y;
        const char* then;
    };
    const struct {
        const char *mode, *first;
        std::vector<CLICK> clicks;
    } cases[] = {
        {"measure-any",
         "Double click an edge or circle",
         {{-4.9, 1, "Click what it shall be measured to."},
          {4.9, 1, "Distance 10.05 mm.   Click where its text shall stand."},
          {0, 6.5, "Distance 10.05 mm.   Double click an edge or circle"}}},
        {"measure-angle",
         "Click two edges",
         {{-4.9, 1, "Click the other edge."},
          {-1, 4.9, "Angle 90°.   Click where its text shall stand."},
          {-3, 3, "Angle 90°.   Click two edges"}}},
        {"measure-points",
         "Click two points.",
         {{-4.9, -4.9, "Click what it shall be measured to."}}},
        {"measure-radius", "Double click a circle", {}},
    };
    folder.Write("peg.obj", AsObj(PegOnPlate()));
    OpenFile(folder.File("peg.obj"), false);
    LookDown();
    for (const auto& [mode, first, clicks] : cases) {
        Choose(mode);
        EXPECT_TRUE(IsChecked("measure"));
        EXPECT_TRUE(Says(window, first)) << mode;
        for (const auto& [x, y, then] : clicks) {
            ClickAt(x, y);
            EXPECT_TRUE(Says(window, then)) << mode << ": " << then;
        }
    }
    Choose("measure-any");
    ClickAt(-4.9, 1);
    ClickAt(-4.9, 1); // a double click
    EXPECT_TRUE(Says(window, "Distance 10 mm."));
    Choose("turn");
}

TEST_F(Viewer, TellsTheSizeOfAPartInTheChosenUnit)
{
    ChoosePart(model->GetNodeByName("left"));
    EXPECT_TRUE(Says(window, "left\n6 faces\n2 x 2 x 2 mm\n"));
    Choose("inches");
    EXPECT_TRUE(Says(window, "left\n6 faces\n0.07874 x 0.07874 x 0.07874 in\n"));
    Choose("millimetres");
    ChoosePart(nullptr);
}

TEST_F(Viewer, ChangesThePictureByItsCommands)
{
    for (const char* command :
         {"front", "right", "top", "corner", "edges", "wireframe", "transparent", "boxes", "points",
          "hidden", "outline", "solid", "white-lights", "night-lights", "axes", "grid", "section",
          "perspective"}) {
        SCOPED_TRACE(command);
        const std::vector<uint32_t> before = Picture();
        Choose(command);
        EXPECT_TRUE(Picture() != before);
    }
    Choose("section");
    Choose("axes");
    Choose("grid");

    const std::vector<uint32_t> solid = Picture();
    Evaluate("scene.renderMode = 'wireframe'"); // scripts can do the same
    EXPECT_TRUE(Picture() != solid);
    Choose("solid");
    EXPECT_TRUE(Picture() == solid);
}

TEST_F(Viewer, HasRoomForTheNamesOfParts)
{
    GtkSettings* const settings = gtk_settings_get_default();
    gtk_settings_set_string_property(settings, "gtk-font-name", "Sans 20", "test");
    const std::string name(60, '0');
    folder.Write("long.obj", "o " + name + "\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    OpenFile(folder.File("long.obj"), false);
    Settle();
    GtkWidget* const tree = Find(window, GTK_TYPE_TREE_VIEW);
    PangoLayout* const text = gtk_widget_create_pango_layout(tree, name.c_str());
    int width;
    pango_layout_get_pixel_size(text, &width, nullptr);
    g_object_unref(text);
    EXPECT_GT(gtk_tree_view_column_get_width(gtk_tree_view_get_column(GTK_TREE_VIEW(tree), 0)),
              width);
    gtk_settings_set_string_property(settings, "gtk-font-name", "Sans 10", "test");

    auto* const panes = GTK_PANED(Find(window, GTK_TYPE_HPANED));
    const int before = gtk_paned_get_position(panes);
    gtk_paned_set_position(panes, 0); // as far as a person can drag it
    Settle();
    GtkAllocation place;
    gtk_widget_get_allocation(tree, &place);
    EXPECT_GT(place.width, 50);
    gtk_paned_set_position(panes, before);
}

TEST_F(Viewer, HidesAndShowsParts)
{
    const size_t both = CountShown();
    Choose("hide");
    EXPECT_TRUE(Says(window, "Choose a part first"));
    ChoosePart(model->GetNodeByName("left"));
    ASSERT_EQ(ChosenPart(), model->GetNodeByName("left"));
    Choose("hide");
    ChoosePart(nullptr);
    const size_t one = CountShown();
    EXPECT_LT(one, both * 3 / 4);
    EXPECT_GT(one, both / 4);
    Choose("show-all");
    EXPECT_EQ(CountShown(), both);
}

TEST_F(Viewer, FillsTheViewWithWhatIsNotHidden)
{
    const auto expectFilled = [](const char* when) {
        const std::vector<uint32_t> picture = Picture();
        int width, height, left = INT_MAX, right = 0, top = INT_MAX, bottom = 0;
        GetViewSize(width, height);
        for (int i = 0; i < int(picture.size()); ++i)
            if (picture[i] != picture[0]) {
                left = std::min(left, i % width);
                right = std::max(right, i % width);
                top = std::min(top, i / width);
                bottom = std::max(bottom, i / width);
            }
        EXPECT_NEAR(std::max(double(right - left) / width, double(bottom - top) / height), 0.95,
                    0.02)
            << when;
    };
    Choose("front");
    expectFilled("a wide model");
    Choose("parts");
    expectFilled("a wider view");
    Choose("parts");
    expectFilled("a narrower view");
    const auto resize = [](void*) -> gboolean {
        gtk_window_resize(GTK_WINDOW(window), 700, 800);
        Settle();
        return PressButton(window, "Stop"), FALSE;
    };
    g_idle_add(resize, nullptr);
    OpenFile(folder.File("boxes.obj"), false);
    expectFilled("a view that became narrower while a file was read");
    gtk_window_resize(GTK_WINDOW(window), 1280, 800);
    Settle();
    ChoosePart(model->GetNodeByName("left"));
    Choose("show-only");
    ChoosePart(nullptr);
    Choose("front");
    expectFilled("a part");
    Choose("perspective");
    Choose("front");
    expectFilled("a part without perspective");
    Choose("perspective");
    Choose("show-all");
}

TEST_F(Viewer, FitsTheModelWithoutTurningIt)
{
    const V4CCameraInfo first = Camera();
    Turn(2, 0.3);
    const V4CCameraInfo turned = Camera();
    Zoom(0.05);
    ASSERT_LT(CountShown(), 1000u);
    Choose("fit-all");
    EXPECT_NEAR(Turned(turned, Camera()), 0, 1e-3);
    EXPECT_GT(CountShown(), 10000u);
    Choose("first");
    EXPECT_NEAR(Turned(first, Camera()), 0, 1e-3);
}

TEST_F(Viewer, FindsPartsByWordsOfTheirNames)
{
    const auto countRows = [] {
        int count = 0;
        gtk_tree_model_foreach(
            gtk_tree_view_get_model(GTK_TREE_VIEW(Find(window, GTK_TYPE_TREE_VIEW))),
            [](GtkTreeModel*, GtkTreePath*, GtkTreeIter*, void* count) -> gboolean {
                return ++*static_cast<int*>(count), FALSE;
            },
            &count);
        return count;
    };
    void *const left = model->GetNodeByName("left"), *const right = model->GetNodeByName("right");
    const int all = countRows();
    ChoosePart(right);
    Choose("find");
    for (const unsigned key : {GDK_t, GDK_space, GDK_r, GDK_i})
        Press(key);
    EXPECT_EQ(countRows(), all - 1);
    EXPECT_EQ(ChosenPart(), right);

    const V4CCameraInfo before = Camera();
    for (const unsigned key : {GDK_Return, GDK_Return}) // to the list, and to the part
        Press(key);
    double ahead, across;
    GetWay(before, Camera(), ahead, across);
    EXPECT_GT(ahead, 0.2);
    int isVisible = 0;
    model->GetNodeParam(right, V4E_NODE_VISIBLE, &isVisible);
    EXPECT_TRUE(isVisible);

    ChoosePart(left); // as a click on it does
    EXPECT_EQ(ChosenPart(), left);
    EXPECT_EQ(countRows(), all);

    Choose("find");
    Press(GDK_r);
    EXPECT_EQ(countRows(), all - 1);
    EXPECT_EQ(ChosenPart(), nullptr);
    Press(GDK_Escape);
    EXPECT_EQ(countRows(), all);

    model->EvalJS("scene.createLight().name = 'sun'"); // as handlers do, of which nobody hears
    ChoosePart(model->GetNodeByName("sun"));
    EXPECT_EQ(ChosenPart(), model->GetNodeByName("sun"));
    ChoosePart(nullptr);
}

TEST_F(Viewer, ShowsTheLatestWordsOfTheConsole)
{
    GtkWidget* const page = gtk_widget_get_parent(Find(window, GTK_TYPE_TEXT_VIEW));
    GtkAdjustment* const place = gtk_scrolled_window_get_vadjustment(GTK_SCROLLED_WINDOW(page));
    for (int time = 0; time < 2; ++time) {
        for (int i = 0; i < 100; ++i)
            Print("a line that comes while the console is hidden");
        Choose("console");
        Settle();
        const double end = gtk_adjustment_get_value(place) + gtk_adjustment_get_page_size(place);
        EXPECT_NEAR(end, gtk_adjustment_get_upper(place), 5);
        Choose("console");
    }
}

TEST_F(Viewer, ListensThoughAMenuCouldNotOpenWhileAnotherProgramHeldTheMouse)
{
    ::Display* const other = XOpenDisplay(DisplayString(Display()));
    XGrabPointer(other, DefaultRootWindow(other), False, 0, GrabModeAsync, GrabModeAsync, None,
                 None, CurrentTime);
    XSync(other, False);
    const KeyCode alt = XKeysymToKeycode(Display(), GDK_Alt_L);
    XTestFakeKeyEvent(Display(), alt, True, CurrentTime);
    Press(GDK_f);
    XTestFakeKeyEvent(Display(), alt, False, CurrentTime);
    XCloseDisplay(other);
    Press(GDK_Escape);
    const V4CCameraInfo before = Camera();
    Drag(100, 0);
    EXPECT_GT(Turned(before, Camera()), 0.05);
}

TEST_F(Viewer, TypesInTheConsoleWhereLettersAreCommandsElsewhere)
{
    Choose("console");
    Settle(); // the view is smaller now
    const V4CCameraInfo before = Camera();
    Press(GDK_f);
    GtkWidget* const line = gtk_window_get_focus(GTK_WINDOW(window));
    EXPECT_STREQ(gtk_entry_get_text(GTK_ENTRY(line)), "f");
    EXPECT_EQ(std::memcmp(before.frame, Camera().frame, sizeof before.frame), 0);
    gtk_entry_set_text(GTK_ENTRY(line), "");
    EXPECT_EQ(Evaluate("1 + 2"), "3");
    EXPECT_EQ(Evaluate("'Größe ' + '€'.length"), "Größe 1");
    EXPECT_EQ(EvaluateNumber("scene.meshes.count"), 2);
    Choose("console");

    Zoom(0.5);
    const V4CCameraInfo far = Camera();
    Press(GDK_f); // the view has the focus again: fits the model
    EXPECT_NE(std::memcmp(far.frame, Camera().frame, sizeof far.frame), 0);
}

TEST_F(Viewer, TellsScriptsOfLettersButNotOfThoseThatOpenMenus)
{
    Evaluate("var heard = '', keys = new KeyEventHandler(); keys.onKeyUp = true;"
             "keys.onEvent = function (event) {"
             "    heard += String.fromCharCode(event.characterCode);"
             "};"
             "runtime.addEventHandler(keys)");
    const KeyCode alt = XKeysymToKeycode(Display(), GDK_Alt_L);
    XTestFakeKeyEvent(Display(), alt, True, CurrentTime);
    Press(GDK_b);
    XTestFakeKeyEvent(Display(), alt, False, CurrentTime);
    Press(GDK_c);
    EXPECT_EQ(Evaluate("heard"), "cc");
}

TEST_F(Viewer, OffersWhatScriptsAddUntilTheyEnd)
{
    Evaluate("var told = ''; var tools = new ToolEventHandler(), menu = new MenuEventHandler();"
             "tools.onEvent = function (event) { told += event.toolName + ' '; };"
             "menu.onEvent = function (event) {"
             "    told += event.menuItemName + ' ' + event.menuItemChecked + ' ';"
             "};"
             "runtime.addEventHandler(tools); runtime.addEventHandler(menu);"
             "runtime.addCustomMenuItem('loud', 'Be Loud', 'checked', true);"
             "runtime.addCustomToolButton('mine', 'My Tool', 'tool button')");
    PressButton(window, "My Tool");
    EXPECT_FALSE(IsChecked("turn"));
    EXPECT_FALSE(Says(window, "Drag to turn"));
    Choose("turn");
    EXPECT_TRUE(Says(window, "Drag to turn"));
    ChooseFromMenu("Be Loud");
    ChooseFromMenu("Be Loud");
    EXPECT_EQ(Evaluate("told"), "mine Rotate loud false loud true ");

    Evaluate("told = ''; runtime.setCurrentTool('mine'); runtime.setCurrentTool('Pan')");
    EXPECT_TRUE(IsChecked("pan"));
    EXPECT_EQ(Evaluate("told"), "mine Pan ");

    Evaluate("tools.onEvent = function (event) {"
             "    if (event.toolName != 'mine') return;"
             "    runtime.removeCustomToolButton('mine'); runtime.setCurrentTool('Pan');"
             "}");
    PressButton(window, "My Tool"); // which gives way at once
    EXPECT_TRUE(IsChecked("pan"));
    EXPECT_FALSE(IsChecked("turn"));
    Evaluate("runtime.addCustomToolButton('mine', 'My Tool', 'tool button')");

    PressButton(window, "My Tool");
    Choose("end-scripts");
    EXPECT_TRUE(IsChecked("turn"));
    EXPECT_EQ(Evaluate("typeof told"), "undefined");
    ChooseFromMenu("Be Loud"); // is gone
    const V4CCameraInfo before = Camera();
    Drag(100, 0);
    EXPECT_GT(Turned(before, Camera()), 0.05);
}

TEST_F(Viewer, SaysWhatIsWrongWithAFileAndKeepsTheModel)
{
    V4CRuntimeInstance* const shown = model;
    folder.Write("text.xyz", "This is no model.");
    folder.Write("old.fbx", "; FBX 6.1.0 project file\nFBXHeaderExtension: { FBXVersion: 6100 }\n");
    folder.Write("large.stl", "solid");
    std::filesystem::resize_file(folder.File("large.stl"), 1u << 31); // takes no room on the disk
    folder.Write("cut.obj", "v 0 0");
    const std::pair<const char*, const char*> files[] = {
        {"missing.obj", "missing.obj can't be opened: No such file or directory."},
        {"text.xyz", "text.xyz isn't a 3D model that the viewer can read."},
        {"old.fbx", "old.fbx can't be loaded: it is in a form older than FBX 2011"},
        {"large.stl", "No model can be loaded that is larger than 2 GB."},
    };
    for (const auto& [name, words] : files) {
        OpenFile(folder.File(name), false);
        EXPECT_EQ(Notice(), words);
        EXPECT_EQ(model, shown);
    }
    OpenFile(folder.File("cut.obj"), false);
    EXPECT_NE(Notice(), "");
    EXPECT_EQ(model, shown);
    EXPECT_GT(CountShown(), 10000u);

    const long count = model->GetNumNodes();
    OpenFiles({folder.File("text.xyz"), folder.File("boxes.obj"), folder.File("missing.obj")});
    EXPECT_EQ(Notice(), files[1].second + std::string("\n") + files[0].second);
    EXPECT_EQ(model->GetNumNodes(), count); // the boxes aren't added to the older model
    OpenFiles(std::vector<std::string>(100, folder.File("missing.obj"))); // such as a whole folder
    EXPECT_LT(std::ranges::count(Notice(), '\n'), 10);
    EXPECT_TRUE(Notice().ends_with("and 95 more.")) << Notice();
}

TEST_F(Viewer, OpensDroppedFilesUnlessADialogAsksAboutTheModel)
{
    V4CRuntimeInstance* const shown = model;
    const auto drop = [&] {
        GtkSelectionData data{};
        data.display = gdk_display_get_default();
        data.target = gdk_atom_intern("text/uri-list", FALSE);
        std::string uri = "file://" + folder.File("boxes.obj");
        char* uris[] = {uri.data(), nullptr};
        gtk_selection_data_set_uris(&data, uris);
        g_signal_emit_by_name(window, "drag-data-received", nullptr, 0, 0, &data, 0, 0);
        g_free(data.data);
        Settle();
    };
    GtkWidget* const dialog =
        gtk_dialog_new_with_buttons("", GTK_WINDOW(window), GTK_DIALOG_MODAL, nullptr, nullptr);
    gtk_widget_show(dialog);
    drop();
    EXPECT_EQ(model, shown);
    gtk_widget_destroy(dialog);
    drop();
    EXPECT_NE(model, shown);
}

TEST_F(Viewer, ShowsAllModelsThatAreOpenedTogether)
{
    folder.Write("far.obj", "v 100 0 0\nv 101 0 0\nv 100 1 0\nf 1 2 3\n");
    const double before = Camera().targetDistance;
    OpenFiles({folder.File("boxes.obj"), folder.File("far.obj")});
    EXPECT_GT(Camera().targetDistance, 5 * before);
}

TEST_F(Viewer, StopsALoadAndKeepsTheModel)
{
    V4CRuntimeInstance* const shown = model;
    const auto stop = [](void*) -> gboolean { return PressButton(window, "Stop"), FALSE; };
    g_idle_add(stop, nullptr); // events are handled while the file is read
    OpenFile(folder.File("boxes.obj"), false);
    EXPECT_EQ(model, shown);
    EXPECT_EQ(Notice(), "");
    EXPECT_TRUE(Says(window, "Stopped."));
    EXPECT_GT(CountShown(), 10000u);
}

TEST_F(Viewer, SavesModelsWithWhatBelongsBesideThem)
{
    std::string error;
    const std::string name = "Größe", path = folder.File(name + ".obj");
    ASSERT_TRUE(SaveFile(model, path, error)) << error;
    EXPECT_NE(folder.Read(name + ".obj").find("mtllib " + name + ".mtl"), std::string::npos);
    EXPECT_NE(folder.Read(name + ".mtl"), "");
    const size_t shown = CountShown();
    OpenFile(path, false);
    EXPECT_EQ(Notice(), "");
    EXPECT_EQ(CountShown(), shown);

    EXPECT_FALSE(SaveFile(model, folder.File("none/saved.glb"), error));
    EXPECT_EQ(error, "saved.glb can't be written: No such file or directory.");
    EXPECT_FALSE(SaveFile(model, folder.File("saved.xyz"), error));
    EXPECT_FALSE(std::filesystem::exists(folder.File("saved.xyz")));
    EXPECT_FALSE(std::filesystem::exists(folder.File(".saving-saved.xyz")));
}

TEST_F(Viewer, SavesPicturesInTheFormatThatTheirNameTells)
{
    constexpr const char *PNG = "\x89PNG", *JPEG = "\xFF\xD8\xFF";
    const std::pair<const char*, const char*> pictures[] = {
        {"a.png", PNG}, {"a", PNG}, {"a.PNG", PNG}, {"a.jpg", JPEG}, {"\xFC.JPEG", JPEG}};
    for (const auto& [name, start] : pictures) {
        std::string error;
        EXPECT_TRUE(SavePicture(model, folder.File(name), 40, 30, error)) << error;
        EXPECT_TRUE(folder.Read(name).starts_with(start)) << name;
    }
    std::string error;
    ChoosePart(model->GetNodeByName("left")); // which isn't as red as in the window
    EXPECT_TRUE(SavePicture(model, folder.File("chosen.png"), 40, 30, error));
    EXPECT_TRUE(folder.Read("chosen.png") == folder.Read("a.png"));
    int isSelected = 0;
    model->GetNodeParam(ChosenPart(), V4E_NODE_SELECTED, &isSelected);
    EXPECT_TRUE(isSelected);
    ChoosePart(nullptr);
    EXPECT_FALSE(SavePicture(model, folder.File("a.bmp"), 40, 30, error));
    EXPECT_EQ(error, "a.bmp isn't saved. Pictures are saved as png or jpg.");
    EXPECT_FALSE(std::filesystem::exists(folder.File("a.bmp")));
}

// No file may grow beyond a hundred bytes, as if the disk were full then.
TEST_F(Viewer, LeavesTheOlderFileWhenTheDiskIsFull)
{
    const auto savePicture = [](V4CRuntimeInstance* instance, const std::string& path,
                                std::string& error) {
        return SavePicture(instance, path, 400, 300, error);
    };
    const std::pair<const char*, bool (*)(V4CRuntimeInstance*, const std::string&, std::string&)>
        files[] = {{"old.png", savePicture}, {"old.scene", SaveFile}};
    for (const auto& [name, save] : files) {
        folder.Write(name, "old");
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        const rlimit small = {100, limit.rlim_max};
        const auto handler = std::signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &small);
        std::string error;
        const bool isSaved = save(model, folder.File(name), error);
        setrlimit(RLIMIT_FSIZE, &limit);
        std::signal(SIGXFSZ, handler);
        EXPECT_FALSE(isSaved);
        EXPECT_EQ(error, name + std::string(" can't be written: File too large."));
        EXPECT_EQ(folder.Read(name), "old");
        EXPECT_FALSE(std::filesystem::exists(folder.File(std::string(".saving-") + name)));
    }
}

// Somebody who types a name when a dialog asks for one, presses Save once, and says yes to the
// question whether another file may be replaced.
class Person
{
public:
    explicit Person(std::string path) : path(std::move(path)), timer(g_timeout_add(200, Act, this))
    {
    }
    Person(const Person&) = delete;
    ~Person() { g_source_remove(timer); }

    bool wasAsked = false;
    std::string suggested;        // the last path before the person typed a name
    void (*thenDoes)() = nullptr; // once Save is pressed

private:
    static gboolean Act(void* data)
    {
        auto* const person = static_cast<Person*>(data);
        GtkWidget *dialog = nullptr, *question = nullptr;
        GList* const windows = gtk_window_list_toplevels();
        for (GList* each = windows; each; each = each->next)
            if (GTK_IS_DIALOG(each->data))
                (GTK_IS_FILE_CHOOSER(each->data) ? dialog : question) = GTK_WIDGET(each->data);
        g_list_free(windows);
        if (question) {
            person->wasAsked = true;
            gtk_dialog_response(GTK_DIALOG(question), GTK_RESPONSE_ACCEPT);
        } else if (dialog && !person->hasPressed) {
            auto* const chooser = GTK_FILE_CHOOSER(dialog);
            char* const path = gtk_file_chooser_get_filename(chooser);
            person->hasPressed = path && path == person->path;
            if (path && !person->hasTyped)
                person->suggested = path;
            g_free(path);
            if (!person->hasPressed) { // a dialog that still opens may forget it again
                gtk_file_chooser_set_current_name(chooser, person->path.c_str());
                person->hasTyped = true;
                return TRUE;
            }
            gtk_dialog_response(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT);
            if (person->thenDoes)
                person->thenDoes();
        }
        return TRUE;
    }

    const std::string path;
    bool hasTyped = false, hasPressed = false;
    const guint timer;
};

TEST_F(Viewer, GivesNewFilesAnEndingAndAsksBeforeItReplacesOne)
{
    ChoosePart(model->GetNodeByName("left"));
    Choose("hide");
    for (const std::string name : {"plain", "part v1.2"})
        for (const bool isThere : {false, true}) {
            Person person(folder.File(name));
            person.thenDoes = [] { // frames that take long leave no time for anything less urgent
                const auto paint = [](void*) -> gboolean { return !IsBusy(); };
                g_idle_add_full(GDK_PRIORITY_REDRAW + 10, paint, nullptr, nullptr);
            };
            Choose("save-model");
            EXPECT_TRUE(folder.Read(name + ".glb").starts_with("glTF")) << name;
            EXPECT_EQ(person.wasAsked, isThere);
            EXPECT_TRUE(Says(window, name + ".glb is saved, with the hidden parts."));
        }
    Choose("show-all");
    Choose("section"); // whose plane is hidden
    const Person person(folder.File("whole.glb"));
    Choose("save-model");
    EXPECT_TRUE(Says(window, "whole.glb is saved."));
    Choose("section");
    Complain("Something else has failed.");
    EXPECT_FALSE(Says(window, "part v1.2.glb is saved"));
    Complain("");
}

TEST_F(Viewer, SaysThatASavedMapHasAnotherOrigin)
{
    folder.Write("map.obj", "v 500000 0 0\nv 500001 0 0\nv 500000 1 0\nf 1 2 3\n");
    OpenFile(folder.File("map.obj"), false);
    const Person person(folder.File("map.stl"));
    Choose("save-model");
    EXPECT_TRUE(Notice().starts_with("map.stl has its origin at 500000 0 0")) << Notice();
    EXPECT_TRUE(Says(window, "map.stl is saved."));
}

TEST_F(Viewer, SuggestsANameBesideEveryModel)
{
    folder.Write("T\xFCr.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"); // not UTF-8
    OpenFile(folder.File("T\xFCr.obj"), false);
    const Person person(folder.File("a.glb"));
    Choose("save-model");
    EXPECT_EQ(person.suggested, folder.File("T\uFFFDr.glb"));
}

TEST_F(Viewer, StopsWhenAModelIsSaved)
{
    std::ostringstream text; // a net that takes a while
    constexpr int SIDE = 300;
    for (int i = 0; i < SIDE * SIDE; ++i)
        text << "v " << i % SIDE << ' ' << i / SIDE << ' ' << i * 7 % 10 << '\n';
    for (int i = 0; i < SIDE * (SIDE - 1); ++i)
        if (i % SIDE < SIDE - 1)
            text << "f " << i + 1 << ' ' << i + 2 << ' ' << i + SIDE + 2 << ' ' << i + SIDE + 1
                 << '\n';
    folder.Write("net.obj", text.str());
    OpenFile(folder.File("net.obj"), false);
    folder.Write("net.dae", "old");
    Person person(folder.File("net.dae"));
    person.thenDoes = [] {
        const auto stop = [](void*) -> gboolean {
            if (IsBusy())
                PressButton(window, "Stop");
            return !IsBusy();
        };
        g_timeout_add(1, stop, nullptr);
    };
    Choose("save-model");
    EXPECT_TRUE(Says(window, "Stopped. Nothing has changed."));
    EXPECT_TRUE(folder.Read("net.dae") == "old");
    EXPECT_FALSE(IsBusy());

    static bool thenStops; // who closes the window meanwhile
    for (const bool stops : {true, false}) {
        thenStops = stops;
        Person hasty(folder.File("net.dae"));
        hasty.thenDoes = [] {
            const auto close = [](void*) -> gboolean {
                gboolean isHandled;
                if (!IsBusy())
                    return TRUE;
                g_signal_emit_by_name(window, "delete-event", nullptr, &isHandled);
                EXPECT_TRUE(Says(window, "The window closes when the model is saved."));
                if (thenStops)
                    PressButton(window, "Stop");
                return FALSE;
            };
            g_timeout_add(1, close, nullptr);
        };
        Choose("save-model");
        EXPECT_EQ(IsClosing(), !stops);
        EXPECT_EQ(folder.Read("net.dae").ends_with("</COLLADA>\n"), !stops);
    }
    StayOpen();
}

TEST_F(Viewer, FollowsTheSizeOfTheWindow)
{
    Choose("section"); // whose pane needs no more room than there is
    Complain(std::string(300, 'm'));
    gtk_window_resize(GTK_WINDOW(window), 640, 480);
    int width = 640, height;
    for (int i = 0; i < 50 && width >= 500; ++i) { // a busy display takes its time
        Settle();
        GetViewSize(width, height);
    }
    EXPECT_GT(width, 400);
    EXPECT_LT(width, 500);
    EXPECT_GT(CountShown(), 3000u);
    Choose("section");
    Complain("");
    gtk_window_resize(GTK_WINDOW(window), 1280, 800);
    Settle();
}

} // namespace
