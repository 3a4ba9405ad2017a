// How the model is shown: render mode, lights, colours, and the section.
#include "Commands.h"
#include "Viewer.h"

#include <algorithm>
#include <iterator>

namespace
{

GtkWidget *section, *axes[3], *position;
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

void Move(V4CCrossSectionInfo& info, double share)
{
    for (int axis = 0; axis < 3; ++axis)
        info.position[axis] = (info.boxMin[axis] + info.boxMax[axis]) / 2;
    info.position[info.axis] =
        info.boxMin[info.axis] + share * (info.boxMax[info.axis] - info.boxMin[info.axis]);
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

GtkWidget* Push(const char* label, void (*run)())
{
    GtkWidget* const button = gtk_button_new_with_label(label);
    g_signal_connect(button, "clicked", G_CALLBACK(run), nullptr);
    return button;
}

} // namespace

GtkWidget* MakeSection()
{
    section = gtk_hbox_new(FALSE, 6);
    gtk_container_set_border_width(GTK_CONTAINER(section), 4);
    GtkBox* const bar = GTK_BOX(section);
    gtk_box_pack_start(bar, gtk_label_new("Section"), FALSE, FALSE, 0);
    const char* const names[] = {"X", "Y", "Z"};
    for (int axis = 0; axis < 3; ++axis) {
        axes[axis] = gtk_radio_button_new_with_label_from_widget(
            axis ? GTK_RADIO_BUTTON(axes[0]) : nullptr, names[axis]);
        g_signal_connect(axes[axis], "toggled", G_CALLBACK(AxisChosen), nullptr);
        gtk_box_pack_start(bar, axes[axis], FALSE, FALSE, 0);
    }
    position = gtk_hscale_new_with_range(0, 1, 0.01);
    gtk_scale_set_draw_value(GTK_SCALE(position), FALSE);
    gtk_widget_set_size_request(position, 80, -1);
    // "value-changed" would also tell of the program's own moves.
    g_signal_connect(position, "change-value",
                     G_CALLBACK(+[](GtkRange*, GtkScrollType, double share, void*) {
                         V4CCrossSectionInfo info = GetSection();
                         Move(info, std::clamp(share, 0.0, 1.0));
                         SetSection(info);
                         return FALSE;
                     }),
                     nullptr);
    gtk_box_pack_start(bar, position, TRUE, TRUE, 0);
    gtk_box_pack_start(bar,
                       Push("Flip",
                            [] {
                                V4CCrossSectionInfo info = GetSection();
                                info.flip = !info.flip;
                                SetSection(info);
                            }),
                       FALSE, FALSE, 0);
    gtk_box_pack_start(bar,
                       Push("At a Face",
                            [] {
                                LaySectionWithNextClick();
                                Tell("Click the face that the section shall lie on.");
                            }),
                       FALSE, FALSE, 0);
    gtk_box_pack_start(bar,
                       Push("Look at It",
                            [] {
                                model->SetParameter(V4E_PARAMETER_FACECROSSSECTION, nullptr);
                                Redraw();
                            }),
                       FALSE, FALSE, 0);
    return Hidden(section);
}

void RefreshSection()
{
    const V4CCrossSectionInfo info = GetSection();
    isRefreshing = true;
    SetCheck("_Section", info.on);
    ShowWidget(section, info.on);
    const int axis = std::clamp(info.axis, 0, 2);
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(axes[axis]), TRUE);
    const double size = info.boxMax[axis] - info.boxMin[axis];
    gtk_range_set_value(GTK_RANGE(position),
                        size > 0 ? (info.position[axis] - info.boxMin[axis]) / size : 0.5);
    isRefreshing = false;
}

// --- Commands

void ShowSection(const COMMAND&, bool on)
{
    V4CCrossSectionInfo info = GetSection();
    if (info.on == on)
        return;
    info.on = on;
    SetSection(info);
    if (!on)
        return;
    info = GetSection(); // its box is known now
    Move(info, 0.5);
    SetSection(info);
}

void DrawAs(const COMMAND& command, bool)
{
    int mode = command.value;
    model->SetNodeParam(model->GetSceneRoot(), V4E_NODE_RENDERMODE, &mode, true);
    Redraw();
}

void ChooseLights(const COMMAND& command, bool)
{
    int scheme = command.value;
    model->SetParameter(V4E_PARAMETER_LIGHTING, &scheme);
    Redraw();
}

void ChooseBackground(const COMMAND&, bool)
{
    GtkWidget* const dialog = gtk_color_selection_dialog_new("Background");
    auto* const choice = GTK_COLOR_SELECTION(
        gtk_color_selection_dialog_get_color_selection(GTK_COLOR_SELECTION_DIALOG(dialog)));
    double colour[3];
    GdkColor words{};
    model->GetParameter(V4E_PARAMETER_BACKGROUND, colour, nullptr);
    words.red = guint16(colour[0] * 65535);
    words.green = guint16(colour[1] * 65535);
    words.blue = guint16(colour[2] * 65535);
    gtk_color_selection_set_current_color(choice, &words);
    if (gtk_dialog_run(GTK_DIALOG(dialog)) == GTK_RESPONSE_OK) {
        gtk_color_selection_get_current_color(choice, &words);
        colour[0] = words.red / 65535.0;
        colour[1] = words.green / 65535.0;
        colour[2] = words.blue / 65535.0;
        model->SetParameter(V4E_PARAMETER_BACKGROUND, colour);
    }
    gtk_widget_destroy(dialog);
    Redraw();
}

void SwitchProperty(const COMMAND& command, bool on)
{
    model->EvalJS(
        (L"scene." + std::wstring(command.name) + (on ? L" = true" : L" = false")).c_str());
    Redraw();
}

void ShowBothSides(const COMMAND&, bool on)
{
    model->SetParameter(V4E_PARAMETER_DOUBLESIDED, &on);
    Redraw();
}
