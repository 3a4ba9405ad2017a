// The pane of the section: a plane that cuts the model open. The runtime keeps where it lies.
#include "Commands.h"
#include "Viewer.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace
{

GtkWidget *section, *axes[3], *position, *tilt;
GtkToggleAction* plane;
bool isRefreshing = false;

V4CCrossSectionInfo GetSection()
{
    V4CCrossSectionInfo info;
    if (model)
        model->GetParameter(V4E_PARAMETER_CROSSSECTION, &info, nullptr);
    return info;
}

void SetSection(V4CCrossSectionInfo info)
{
    model->SetParameter(V4E_PARAMETER_CROSSSECTION, &info);
    Redraw();
}

// The way from the middle of the model, square to the plane, to where it leaves the model's box.
struct WAY {
    double middle[3], step[3], length;

    explicit WAY(const V4CCrossSectionInfo& info) : length(0)
    {
        const double tilt = info.angle1 * G_PI / 180, turn = info.angle2 * G_PI / 180;
        const double across = std::cos(tilt), up = std::sin(tilt);
        const double ahead = across * std::cos(turn), aside = across * std::sin(turn);
        const double steps[3][3] = {{ahead, aside, -up}, {-aside, ahead, up}, {aside, -up, ahead}};
        for (int axis = 0; axis < 3; ++axis) {
            middle[axis] = (info.boxMin[axis] + info.boxMax[axis]) / 2;
            step[axis] = steps[std::clamp(info.axis, 0, 2)][axis];
            length += std::abs(step[axis]) * (info.boxMax[axis] - info.boxMin[axis]) / 2;
        }
    }
};

void Move(V4CCrossSectionInfo& info, double share)
{
    const WAY way(info);
    for (int axis = 0; axis < 3; ++axis)
        info.position[axis] = way.middle[axis] + way.step[axis] * way.length * (2 * share - 1);
}

double GetShare(const V4CCrossSectionInfo& info)
{
    const WAY way(info);
    double distance = 0;
    for (int axis = 0; axis < 3; ++axis)
        distance += (info.position[axis] - way.middle[axis]) * way.step[axis];
    return way.length > 0 ? 0.5 + distance / way.length / 2 : 0.5;
}

void Tilt(V4CCrossSectionInfo& info, double degrees) { info.angle1 = degrees; }

template<void (*change)(V4CCrossSectionInfo& info, double value)>
GtkWidget* Slider(double min, double max, double step, int width)
{
    GtkWidget* const slider = gtk_hscale_new_with_range(min, max, step);
    gtk_scale_set_draw_value(GTK_SCALE(slider), FALSE);
    gtk_widget_set_size_request(slider, width, -1);
    // "value-changed" would also tell of the program's own moves.
    g_signal_connect(slider, "change-value",
                     G_CALLBACK(+[](GtkRange* range, GtkScrollType, double value, void*) {
                         const GtkAdjustment* const ends = gtk_range_get_adjustment(range);
                         V4CCrossSectionInfo info = GetSection();
                         change(info, std::clamp(value, ends->lower, ends->upper));
                         SetSection(info);
                         return FALSE;
                     }),
                     nullptr);
    return slider;
}

void AxisChosen(GtkToggleButton* button, void*)
{
    if (isRefreshing || !gtk_toggle_button_get_active(button))
        return;
    V4CCrossSectionInfo info = GetSection();
    info.axis = int(std::find(axes, std::end(axes), GTK_WIDGET(button)) - axes);
    info.angle1 = info.angle2 = 0;
    Move(info, gtk_range_get_value(GTK_RANGE(position)));
    SetSection(info);
}

void PlaneTicked(GtkAction*, void*)
{
    if (isRefreshing)
        return;
    V4CCrossSectionInfo info = GetSection();
    info.planeVisible = gtk_toggle_action_get_active(plane);
    SetSection(info);
}

// What finds no room in a narrow window goes into the menu at the bar's end, if it has an item
// there.
void AddToBar(GtkWidget* widget, bool isWide = false, GtkWidget* menuItem = nullptr)
{
    GtkToolItem* const place = gtk_tool_item_new();
    gtk_container_set_border_width(GTK_CONTAINER(place), 3);
    gtk_container_add(GTK_CONTAINER(place), widget);
    gtk_tool_item_set_expand(place, isWide);
    gtk_tool_item_set_proxy_menu_item(place, "", menuItem);
    gtk_toolbar_insert(GTK_TOOLBAR(section), place, -1);
}

void AddButton(GtkWidget* button, GtkAction* action, void (*run)(GtkAction*, void*))
{
    g_signal_connect(action, "activate", G_CALLBACK(run), nullptr);
    gtk_activatable_set_related_action(GTK_ACTIVATABLE(button), action);
    AddToBar(button, false, gtk_action_create_menu_item(action));
}

void AddButton(const char* label, void (*run)(GtkAction*, void*))
{
    AddButton(gtk_button_new(), gtk_action_new(label, label, nullptr, nullptr), run);
}

} // namespace

GtkWidget* MakeSection()
{
    section = gtk_toolbar_new();
    AddToBar(gtk_label_new("Section"));
    const char* const names[] = {"X", "Y", "Z"};
    for (int axis = 0; axis < 3; ++axis) {
        axes[axis] = gtk_radio_button_new_with_label_from_widget(
            axis ? GTK_RADIO_BUTTON(axes[0]) : nullptr, names[axis]);
        g_signal_connect(axes[axis], "toggled", G_CALLBACK(AxisChosen), nullptr);
        AddToBar(axes[axis]);
    }
    AddToBar(position = Slider<Move>(0, 1, 0.01, 120), true);
    GtkWidget* const tilting = gtk_hbox_new(FALSE, 6);
    gtk_box_pack_start(GTK_BOX(tilting), gtk_label_new("Tilt"), FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(tilting), tilt = Slider<Tilt>(-90, 90, 1, 110), TRUE, TRUE, 0);
    AddToBar(tilting);
    AddButton("Flip", [](GtkAction*, void*) {
        V4CCrossSectionInfo info = GetSection();
        info.flip = !info.flip;
        SetSection(info);
    });
    AddButton("At a Face", [](GtkAction*, void*) {
        LaySectionWithNextClick();
        Tell("Click the face that the section shall lie on.");
    });
    AddButton("Look at It", [](GtkAction*, void*) {
        model->SetParameter(V4E_PARAMETER_FACECROSSSECTION, nullptr);
        FitModel();
    });
    plane = gtk_toggle_action_new("Plane", "Plane", nullptr, nullptr);
    AddButton(gtk_check_button_new(), GTK_ACTION(plane), PlaneTicked);
    return Hidden(section);
}

void RefreshSection()
{
    const V4CCrossSectionInfo info = GetSection();
    isRefreshing = true;
    SetCheck("section", info.on);
    ShowWidget(section, info.on);
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(axes[std::clamp(info.axis, 0, 2)]), TRUE);
    gtk_toggle_action_set_active(plane, info.planeVisible);
    gtk_range_set_value(GTK_RANGE(position), GetShare(info));
    gtk_range_set_value(GTK_RANGE(tilt), info.angle1);
    isRefreshing = false;
}

void ShowSection(const COMMAND&, bool on)
{
    V4CCrossSectionInfo info = GetSection();
    if (info.on == on)
        return;
    info.on = on;
    info.planeVisible = false; // it would lie over the cut like fog
    SetSection(info);
    if (!on)
        return;
    info = GetSection(); // its box is known now
    Move(info, 0.5);
    SetSection(info);
}
