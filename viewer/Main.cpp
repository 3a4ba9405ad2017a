// The command line: a window, or with --output a picture without one.
#include "Viewer.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

namespace
{

struct OPTIONS {
    char* output = nullptr;
    char* size = nullptr;
    char* view = nullptr;
    char* script = nullptr;
    double time = 0;
    char** models = nullptr;
};

struct NAMEDVIEW {
    const char* name;
    int view;
};
constexpr NAMEDVIEW views[] = {{"left", V4E_VIEW_LEFT},     {"right", V4E_VIEW_RIGHT},
                               {"top", V4E_VIEW_TOP},       {"bottom", V4E_VIEW_BOTTOM},
                               {"back", V4E_VIEW_BACK},     {"front", V4E_VIEW_FRONT},
                               {"corner", V4E_VIEW_CORNER}, {"fit", V4E_VIEW_NONE}};

OPTIONS ReadOptions(int& count, char**& arguments)
{
    OPTIONS options;
    GOptionEntry entries[] = {
        {"output", 'o', 0, G_OPTION_ARG_FILENAME, &options.output,
         "Save a picture (png or jpg) and open no window", "PICTURE"},
        {"size", 0, 0, G_OPTION_ARG_STRING, &options.size, "Of the picture; 1280x800", "WxH"},
        {"view", 0, 0, G_OPTION_ARG_STRING, &options.view,
         "front, back, left, right, top, bottom, corner or fit", "NAME"},
        {"time", 0, 0, G_OPTION_ARG_DOUBLE, &options.time, "Into the animation", "SECONDS"},
        {"script", 0, 0, G_OPTION_ARG_FILENAME, &options.script, "Run it once the model is there",
         "FILE"},
        {G_OPTION_REMAINING, 0, 0, G_OPTION_ARG_FILENAME_ARRAY, &options.models, nullptr,
         "[MODEL...]"},
        {}};
    GError* error = nullptr;
    if (!gtk_init_with_args(&count, &arguments, "- shows 3D models", entries, nullptr, &error)) {
        g_printerr("%s\n", error ? error->message : "There is no display.");
        std::exit(1);
    }
    return options;
}

// False, with words, when an option makes no sense.
bool Apply(const OPTIONS& options, std::string& error)
{
    if (options.script && !RunFile(model, options.script, error)) {
        if (error.empty())
            error = "The script failed.";
        return false;
    }
    if (options.time != 0) {
        V4CPlayState state;
        state.mode = V4E_PLAY_LOOP;
        model->SetParameter(V4E_PARAMETER_PLAYSTATE, &state);
        model->TimeStep(1); // the clock starts here
        model->TimeStep(1 + static_cast<unsigned long>(options.time * 1000));
        state.mode = V4E_PLAY_OFF;
        model->SetParameter(V4E_PARAMETER_PLAYSTATE, &state);
    }
    if (!options.view)
        return true;
    for (const NAMEDVIEW& view : views)
        if (std::string(options.view) == view.name) {
            LookFrom(view.view);
            return true;
        }
    error = std::string("There is no view called ") + options.view + ".";
    return false;
}

int Paint(const OPTIONS& options)
{
    if (!options.models) {
        g_printerr("--output needs a model.\n");
        return 1;
    }
    int width = 1280, height = 800;
    if (options.size && (std::sscanf(options.size, "%dx%d", &width, &height) != 2 || width < 1 ||
                         height < 1 || width > 16384 || height > 16384)) {
        g_printerr("--size takes a width and a height, such as 1280x800.\n");
        return 1;
    }
    model = NewInstance();
    std::string error = model ? "" : "There is no memory.";
    SetViewSize(width, height);
    bool isDone = model;
    for (char** path = options.models; isDone && *path; ++path) {
        isDone = Load(model, *path, path != options.models, error) == Loading::Done;
        if (isDone && !error.empty())
            Print(std::exchange(error, "")); // what the model lacks
    }
    if (isDone)
        LookFrom(V4E_VIEW_NONE);
    isDone =
        isDone && Apply(options, error) && SavePicture(model, options.output, width, height, error);
    V4CRetireInstanceRT(std::exchange(model, nullptr));
    if (!isDone)
        Print(error);
    return isDone ? 0 : 1;
}

} // namespace

int main(int count, char** arguments)
{
    const OPTIONS options = ReadOptions(count, arguments);
    if (options.output)
        return Paint(options);
    MakeWindow();
    std::vector<std::string> paths;
    for (char** path = options.models; path && *path; ++path)
        paths.push_back(*path);
    OpenFiles(paths);
    std::string error;
    if (model && !Apply(options, error))
        Complain(error);
    if (model)
        RefreshParts();
    if (!IsClosing())
        gtk_main();
    V4CRetireInstanceRT(std::exchange(model, nullptr));
    return 0;
}
