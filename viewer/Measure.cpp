// What the measure tool asks its host: units, texts, preferences, and the outlines of letters.
#include "Commands.h"
#include "Viewer.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <cwchar>
#include <map>
#include <vector>

namespace
{

struct UNIT {
    int unit;
    const char* label;
    double metres;
};
constexpr UNIT units[] = {{V4E_UNITS_MILLIMETRES, "mm", 0.001},
                          {V4E_UNITS_METRES, "m", 1},
                          {V4E_UNITS_INCHES, "in", 0.0254}};

const UNIT* unit = units;
int mode = V4E_MEASUREMODE_BYPICKS;
std::map<std::wstring, bool> snaps; // preferences that were switched

// How many units of the model the chosen one has. A model without a unit counts millimetres.
double UnitOver(V4CRuntimeInstance* instance)
{
    double metres = 0;
    instance->GetParameter(V4E_PARAMETER_UNITSCALE, &metres, nullptr);
    return unit->metres / (metres > 0 ? metres : 0.001);
}

bool GetSettings(V4CMeasureSettings* settings, void* instance)
{
    settings->units = unit->unit;
    settings->scaleTo = 1;
    settings->scaleFrom = UnitOver(static_cast<V4CRuntimeInstance*>(instance));
    settings->mode = mode;
    settings->addLabel = true;
    std::copy_n(unit->label, std::strlen(unit->label) + 1, settings->unitsLabel);
    std::char_traits<char16_t>::copy(settings->degreesLabel, u"°", 2);
    std::strcpy(settings->decimalPoint, ".");
    return true;
}

// Of measures and hints: on bright backgrounds, and on dark ones.
constexpr double colors[2][2][3] = {{{0.1, 0, 0.5}, {0.7, 0, 0}}, {{1, 0.45, 0}, {1, 0.2, 0.2}}};

bool GetPreference(const wchar_t*, const wchar_t* key, V4EPreferenceType type, double* real,
                   unsigned long* integer, const wchar_t*, void*)
{
    if (type == V4E_PREFERENCE_COLOR) {
        std::copy_n(colors[IsDark()][!std::wcscmp(key, L"HintColor3D")], 3, real);
        return true;
    }
    const auto snap = snaps.find(key);
    if (type != V4E_PREFERENCE_BOOL || snap == snaps.end())
        return false; // the runtime has its own
    *integer = snap->second;
    return true;
}

// --- What the last line says: the latest measure, and what to do next

std::string measured;

void TellNext(const std::string& value, const char* next)
{
    Tell(value.empty() ? next : value + ".   " + next);
}

bool ShowValue(V4EMeasureType type, double value, double, double, double, double, double, double,
               bool isComplete, void*)
{
    static const std::map<V4EMeasureType, const char*> names{{V4E_MEASURE_DISTANCE, "Distance"},
                                                             {V4E_MEASURE_RADIUS, "Radius"},
                                                             {V4E_MEASURE_ANGLE, "Angle"}};
    const auto name = names.find(type);
    if (name == names.end())
        return true;
    const std::string label = type == V4E_MEASURE_ANGLE ? "°" : std::string(" ") + unit->label;
    const std::string text = std::string(name->second) + " " + InFigures(value, 5) + label;
    TellNext(text, isComplete ? "Click where its text shall stand." : "Click to keep it.");
    if (isComplete)
        measured = text;
    return true;
}

void ShowStep(V4EMeasureCommandState state, void*)
{
    static const std::map<int, const char*> first{
        {V4E_MEASUREMODE_BYPICKS,
         "Double click an edge or circle for its size, or click two points, edges or circles."},
        {V4E_MEASUREMODE_CIRCLES, "Double click a circle, or click three points on it."},
        {V4E_MEASUREMODE_ANGLES, "Click two edges, or three points: the corner is the second."},
        {V4E_MEASUREMODE_POINTS, "Click two points."}};
    static const std::map<V4EMeasureCommandState, const char*> next{
        {V4E_MEASURESTATE_FIRSTPICK, "Click what it shall be measured to."},
        {V4E_MEASURESTATE_ANGLEFIRSTEDGE, "Click the other edge."},
        {V4E_MEASURESTATE_ANGLEFIRSTPOINT, "Click the corner."},
        {V4E_MEASURESTATE_ANGLENEXTPOINT, "Click a point on the other side."},
        {V4E_MEASURESTATE_CIRCLEFIRSTPOINT, "Click two more points on the circle."},
        {V4E_MEASURESTATE_CIRCLENEXTPOINT, "Click one more point on the circle."}};
    if (!IsChecked("measure")) // it has ended
        return;
    if (state == V4E_MEASURESTATE_RESET)
        TellNext(measured, first.at(mode));
    else
        TellNext("", next.at(state));
    measured.clear();
}

// The outlines of a text: a thousand units to the letter's height, y down.
unsigned GetOutlines(const short* text, const short* font, void*& points, void*& operations, void*)
{
    constexpr double HEIGHT = 1000;
    constexpr short FIRSTCONTOUR = 0x80; // the others lie beside or in it
    static std::vector<double> outline;
    static std::vector<short> steps;
    const auto toUtf8 = [](const short* units) {
        char* const bytes = units ? g_utf16_to_utf8(reinterpret_cast<const gunichar2*>(units), -1,
                                                    nullptr, nullptr, nullptr)
                                  : nullptr;
        const std::string copy = bytes ? bytes : "";
        g_free(bytes);
        return copy;
    };
    outline.clear();
    steps.clear();
    cairo_surface_t* const surface = cairo_image_surface_create(CAIRO_FORMAT_A8, 1, 1);
    cairo_t* const pen = cairo_create(surface);
    const std::string family = toUtf8(font);
    cairo_select_font_face(pen, family.empty() ? "Sans" : family.c_str(), CAIRO_FONT_SLANT_NORMAL,
                           CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(pen, HEIGHT);
    cairo_text_path(pen, toUtf8(text).c_str());
    cairo_path_t* const path = cairo_copy_path(pen);
    for (int i = 0; i < path->num_data; i += path->data[i].header.length) {
        const cairo_path_data_t* const data = &path->data[i];
        const int count = data->header.length - 1;
        const bool isLast = i + data->header.length >= path->num_data;
        if (data->header.type == CAIRO_PATH_CLOSE_PATH ||
            (isLast && data->header.type == CAIRO_PATH_MOVE_TO))
            continue; // contours are closed anyway, and the pen's last place is none
        for (int point = 1; point <= count; ++point) {
            outline.push_back(data[point].point.x);
            outline.push_back(data[point].point.y);
        }
        switch (data->header.type) {
        case CAIRO_PATH_MOVE_TO:
            steps.push_back(steps.empty() ? FIRSTCONTOUR : 0);
            break;
        case CAIRO_PATH_LINE_TO:
            steps.push_back(1);
            break;
        default:
            steps.insert(steps.end(), {2, 0, 0});
        }
    }
    cairo_path_destroy(path);
    cairo_destroy(pen);
    cairo_surface_destroy(surface);
    points = outline.data();
    operations = steps.data();
    return unsigned(steps.size());
}

} // namespace

double SizeInUnit(double size)
{
    double metres = 0;
    int units = V4E_UNITS_NONE;
    model->GetParameter(V4E_PARAMETER_UNITSCALE, &metres, nullptr);
    model->GetParameter(V4E_PARAMETER_UNITS, &units, nullptr);
    // From models with an odd unit, such as 0.1 m, the runtime gives metres.
    const bool isOdd = units == V4E_UNITS_METRES && metres > 0.001f && std::abs(metres - 1) >= 0.05;
    return size / (isOdd ? unit->metres : UnitOver(model));
}

const char* GetUnitLabel() { return unit->label; }

std::string InFigures(double value, int count)
{
    char text[400];
    if (std::abs(value) < std::pow(10, count))
        std::snprintf(text, sizeof text, "%.*g", count, value);
    else
        std::snprintf(text, sizeof text, "%.0f", value);
    return text;
}

void SetMeasureHandlers(V4CRuntimeInstance* instance)
{
    instance->SetMeasureQuerySettingsHandler(GetSettings, instance);
    instance->SetApplicationPreferenceQueryHandler(GetPreference, nullptr);
    instance->SetMeasureUpdateEventHandler(ShowValue, nullptr);
    instance->SetMeasureStateChangeHandler(ShowStep, nullptr);
    instance->SetTextOutlineHandler(GetOutlines, nullptr);
}

// --- Commands

void ChooseMeasure(const COMMAND& command, bool)
{
    mode = command.value;
    Choose("measure");
}

void ChooseUnits(const COMMAND& command, bool)
{
    unit = std::find_if(units, std::end(units) - 1,
                        [&](const UNIT& row) { return row.unit == command.value; });
    model->MeasureSettingsChangeEvent();
    ShowDetails();
}

void SwitchSnap(const COMMAND& command, bool on)
{
    snaps[command.name] = on;
    if (model)
        model->PreferencesChangeEvent();
}
