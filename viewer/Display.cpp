// How the model is shown: render mode, lights and colours.
#include "Commands.h"
#include "Viewer.h"

namespace
{

double background[] = {0.55, 0.6, 0.65}; // black and white things stand out
bool hasEdges = false;                   // on solid parts

} // namespace

bool IsDark() { return 0.3 * background[0] + 0.6 * background[1] + 0.1 * background[2] < 0.4; }

// Lines stand out from the background, edges from parts, which are mostly bright.
void SetColors(V4CRuntimeInstance* instance)
{
    double box[2][3] = {{0.7, 0, 0}, {1, 0.7, 0.4}}; // around what is chosen
    instance->SetParameter(V4E_PARAMETER_BACKGROUND, background);
    instance->SetParameter(V4E_PARAMETER_SELECTIONBOX, box[IsDark()]);
    const double line = IsDark() ? 0.9 : 0.1, edge = hasEdges ? 0.1 : line;
    instance->EvalJS(("(function (line, edge) {"
                      "    var options = scene.defaultRenderOptions;"
                      "    for (var name in {boundingBox: 0, illustrationRenderModeLine: 0,"
                      "                      pointsRenderMode: 0, solidRenderModeLine: 0})"
                      "        options[name + 'Color'].set(line, line, line);"
                      "    options.wireframeRenderModeColor.set(edge, edge, edge);"
                      "})(" +
                      ScriptNumber(line) + ", " + ScriptNumber(edge) + ")")
                         .c_str());
    instance->PreferencesChangeEvent(); // so do measures
}

void DrawAs(const COMMAND& command, bool)
{
    model->EvalJS((L"scene.renderMode = '" + std::wstring(command.name) + L"'").c_str());
    hasEdges = command.name == std::wstring(L"solid wireframe");
    SetColors(model);
    Redraw();
}

// What faces the eye shall have its own colour, from every side. The usual lamp at the eye is too
// weak for that, those around the model are too strong, and all are bluish. The light around them
// would lay a grey veil over many materials.
void SetLights(V4CRuntimeInstance* instance, int scheme)
{
    instance->SetParameter(V4E_PARAMETER_LIGHTING, &scheme);
    instance->EvalJS("scene.ambientIlluminationColor.set(0, 0, 0)");
    instance->EvalJS(scheme != V4E_LIGHTING_CAD
                         ? "scene.lightScaleFactor = 1"
                         : "(function () {"
                           "    scene.lightScaleFactor = 1.4;"
                           "    for (var i = 0; i < scene.lights.count; i++) {"
                           "        var lamp = scene.lights.getByIndex(i);"
                           "        if (lamp.name) continue;" // the model's
                           "        var grey = lamp.color.r / (lamp.type == 'point' ? 1 : 4);"
                           "        lamp.color.set(grey, grey, grey);"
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
    GdkColor words{};
    guint16* const parts[] = {&words.red, &words.green, &words.blue};
    for (int i = 0; i < 3; ++i)
        *parts[i] = guint16(background[i] * 65535);
    gtk_color_selection_set_current_color(choice, &words);
    if (gtk_dialog_run(GTK_DIALOG(dialog)) == GTK_RESPONSE_OK) {
        gtk_color_selection_get_current_color(choice, &words);
        for (int i = 0; i < 3; ++i)
            background[i] = *parts[i] / 65535.0;
        SetColors(model);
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

void ChooseSides(const COMMAND& command, bool)
{
    auto sides = uint8_t(command.value);
    model->SetParameter(V4E_PARAMETER_DOUBLESIDED, &sides);
    Redraw();
}
