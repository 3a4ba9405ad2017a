// How the model is shown: render mode, lights and colours.
#include "Commands.h"
#include "Viewer.h"

void DrawAs(const COMMAND& command, bool)
{
    int mode = command.value;
    model->SetNodeParam(model->GetSceneRoot(), V4E_NODE_RENDERMODE, &mode, true);
    Redraw();
}

// What faces the viewer shall have its own colour. The usual lamps are too weak for that, and
// bluish, and the light around them would lay a grey veil over many materials.
void SetLights(V4CRuntimeInstance* instance, int scheme)
{
    instance->SetParameter(V4E_PARAMETER_LIGHTING, &scheme);
    instance->EvalJS("scene.ambientIlluminationColor.set(0, 0, 0)");
    instance->EvalJS(scheme != V4E_LIGHTING_CAD
                         ? "scene.lightScaleFactor = 1"
                         : "(function () {"
                           "    scene.lightScaleFactor = 1.25;"
                           "    for (var i = 0; i < scene.lights.count; i++) {"
                           "        var lamp = scene.lights.getByIndex(i);"
                           "        if (!lamp.name) lamp.color.b = lamp.color.r;"
                           "    }"
                           "})()");
}

void ChooseLights(const COMMAND& command, bool)
{
    SetLights(model, command.value);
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
