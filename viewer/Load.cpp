// Models, scripts and pictures in files. The runtime works inside the host's call, so the window
// lives only by the stream: each Read moves the bar and handles what the user does. While a model
// is converted, the runtime reads or writes nothing now and then.
#include "Commands.h"
#include "FileReplacement.h"
#include "Viewer.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
#include <memory>
#include <unordered_set>
#include <utility>
#include <vector>

namespace
{

constexpr FILEKIND MODELS{"3D models",
                          " glb gltf fbx obj dae zae stl ply 3ds prj 3mf amf x3d x off dxf ifc lwo "
                          "lxo lws blend ac acc ac3d ase ask md2 md5mesh ms3d b3d ogex bvh scene "};
constexpr FILEKIND SAVED{"", " glb dae obj stl ply scene "};
constexpr FILEKIND PICTURES{"Pictures", " png jpg jpeg bmp gif tif tiff webp "};
constexpr FILEKIND SCRIPTS{"Scripts", " js "};

GtkWidget *progress, *stopButton;
std::string shownName = "model"; // of the file, without its ending
std::filesystem::path scriptFolder;
enum class WORK { NONE, NEWMODEL, SHOWNMODEL } work = WORK::NONE;
bool isSaving = false, isStopped = false;

// Shows the part of the work that is done, below 0 an unknown one. False: somebody has stopped it.
bool GoOn(double share)
{
    if (IsBusy()) {
        if (share < 0)
            gtk_progress_bar_pulse(GTK_PROGRESS_BAR(progress));
        else
            gtk_progress_bar_set_fraction(GTK_PROGRESS_BAR(progress), share);
        while (gtk_events_pending())
            gtk_main_iteration_do(FALSE);
    }
    return !isStopped;
}

class FileStream : public V4CRuntimeStream
{
public:
    // Null, with errno, when the file can't be opened.
    static FileStream* Open(const std::string& path, const char* mode, const std::string& name)
    {
        FILE* const file = std::fopen(path.c_str(), mode);
        return file ? new FileStream(file, name) : nullptr;
    }

    int AddRef() override { return ++references; }
    int Release() override
    {
        const int left = --references;
        if (!left)
            delete this;
        return left;
    }
    const wchar_t* GetTypeText() override { return name.c_str(); }
    int Read(void* buffer, int length) override
    {
        const auto count = static_cast<int>(std::fread(buffer, 1, length, file));
        const int64_t size = length && IsBusy() ? GetSize() : 0;
        return GoOn(size ? double(GetPosition()) / double(size) : -1) ? count : -1;
    }
    int Write(const void* buffer, int length) override
    {
        if (!length)
            return GoOn(-1) ? 0 : -1;
        // What is only in a buffer may find no room later, when other files of the model are there.
        if (!failure &&
            (std::fwrite(buffer, 1, length, file) != size_t(length) || std::fflush(file)))
            failure = errno;
        return failure ? 0 : length;
    }
    int64_t Seek(int64_t offset, int origin) override
    {
        return fseeko(file, offset, origin) == 0 ? GetPosition() : -1;
    }
    int64_t GetPosition() override { return ftello(file); }
    int64_t GetSize() override
    {
        const int64_t place = GetPosition();
        fseeko(file, 0, SEEK_END);
        const int64_t size = GetPosition();
        fseeko(file, place, SEEK_SET);
        return size;
    }

    // Why not all that was written has reached the file, as errno says it; else 0.
    int Finish() { return std::fflush(file) && !failure ? errno : failure; }

private:
    FileStream(FILE* file, const std::string& path)
        : file(file), name(Wide(std::filesystem::absolute(path).string()))
    {
    }
    ~FileStream() override { std::fclose(file); }

    FILE* const file;
    const std::wstring name; // with its folder, where the model's other files are found
    int references = 1;
    int failure = 0;
};

// What the runtime says meanwhile, a line each.
void Listen(const wchar_t* text, void* said) { *static_cast<std::string*>(said) += Narrow(text); }

struct Closer {
    void operator()(FileStream* stream) const { stream->Release(); }
};
using Stream = std::unique_ptr<FileStream, Closer>;

std::string NameOf(const std::string& path)
{
    char* const name = g_filename_display_basename(path.c_str());
    const std::string copy = name;
    g_free(name);
    return copy;
}

Stream OpenStream(const std::string& path, std::string& error)
{
    Stream stream(g_file_test(path.c_str(), G_FILE_TEST_IS_DIR)
                      ? (errno = EISDIR, nullptr)
                      : FileStream::Open(path, "rb", path));
    if (!stream)
        error = NameOf(path) + " can't be opened: " + std::strerror(errno) + ".";
    return stream;
}

// The older file goes only when the new one is complete. False without an error: write couldn't
// make it.
bool Replace(const std::string& path, const std::function<bool(FileStream&)>& write,
             std::string& error)
{
    FileReplacement file(path);
    const Stream stream(file.GetPath().empty() ? nullptr
                                               : FileStream::Open(file.GetPath(), "wb+", path));
    const bool isMade = stream && write(*stream);
    int failure = stream ? stream->Finish() : errno;
    if (isMade && !failure && !file.Commit())
        failure = errno;
    if (failure)
        error = NameOf(path) + " can't be written: " + std::strerror(failure) + ".";
    return isMade && !failure;
}

// By the name's ending; null: the viewer doesn't write it.
const char* GetPictureFormat(const std::string& path)
{
    const std::string ending = std::filesystem::path(path).extension().string();
    const auto is = [&](const char* other) { return !g_ascii_strcasecmp(ending.c_str(), other); };
    if (is(".jpg") || is(".jpeg"))
        return "jpeg";
    return is(".png") || ending.empty() ? "png" : nullptr;
}

void ShowProgress(bool on)
{
    ShowWidget(progress, on);
    ShowWidget(stopButton, on);
    EnableCommands();
    // The grab leaves nothing to press but Stop.
    (on ? gtk_grab_add : gtk_grab_remove)(stopButton);
}

void BeginWork(WORK kind, const std::string& text)
{
    constexpr int64_t MOMENT = 150'000; // microseconds
    work = WORK::NEWMODEL;
    Complain("");
    Tell(text + " Esc stops it.");
    gtk_progress_bar_set_fraction(GTK_PROGRESS_BAR(progress), 0);
    ShowProgress(true);
    gtk_widget_grab_focus(stopButton);
    // A busy model can't be painted. Before, it is where a dialog has covered it.
    for (const int64_t end = g_get_monotonic_time() + MOMENT;
         kind == WORK::SHOWNMODEL && g_get_monotonic_time() < end;)
        gtk_main_iteration();
    work = kind;
}

// True: a person has stopped it.
bool EndWork()
{
    work = WORK::NONE;
    ShowProgress(false);
    FitAgain();                          // the view may have another size since
    if (IsClosing() && gtk_main_level()) // the window was closed meanwhile
        gtk_main_quit();
    return std::exchange(isStopped, false);
}

// Chosen parts have another colour, which isn't theirs. Scripts that hear of the picture may remove
// them meanwhile.
class Unselected
{
public:
    explicit Unselected(V4CRuntimeInstance* instance) : instance(instance)
    {
        ForEachNode([&](void* node) {
            int isSelected = 0;
            instance->GetNodeParam(node, V4E_NODE_SELECTED, &isSelected);
            if (isSelected)
                nodes.insert(node);
        });
        Select(0);
    }
    Unselected(const Unselected&) = delete;
    ~Unselected() { Select(1); }

private:
    template<class Visit> void ForEachNode(Visit visit)
    {
        for (long i = instance->GetNumNodes(); i-- > 0;)
            visit(instance->GetNthNode(i));
    }
    void Select(int on)
    {
        ForEachNode([&](void* node) {
            if (nodes.contains(node))
                instance->SetNodeParam(node, V4E_NODE_SELECTED, &on, false);
        });
    }

    V4CRuntimeInstance* const instance;
    std::unordered_set<void*> nodes;
};

} // namespace

bool IsBusy() { return work != WORK::NONE; }
bool IsModelBusy() { return work == WORK::SHOWNMODEL; }
bool IsSaving() { return isSaving; }
void StopWork() { isStopped = true; }

Loading Load(V4CRuntimeInstance* instance, const std::string& path, bool add, std::string& error)
{
    const Stream stream = OpenStream(path, error);
    if (!stream)
        return Loading::Failed;
    V4CConversionSettings settings;
    instance->SetApplicationDebugPrintHandler(Listen, &error);
    const bool isKnown = instance->LoadObject(stream.get(), add, &settings);
    instance->SetApplicationDebugPrintHandler(PrintText, nullptr);
    if (isStopped)
        return Loading::Stopped;
    if (isKnown && settings.status != 2) {
        int lights = V4E_LIGHTING_NONE;
        instance->GetParameter(V4E_PARAMETER_LIGHTING, &lights, nullptr);
        SetLights(instance, lights); // they are new
        return Loading::Done;
    }
    if (error.empty())
        error = NameOf(path) + (isKnown ? " has nothing to show. Perhaps it is damaged."
                                        : " isn't a 3D model that the viewer can read.");
    return Loading::Failed;
}

static Loading OpenOne(const std::string& path, bool add, std::string& error)
{
    if (IsBusy() || IsClosing())
        return Loading::Stopped;
    add = add && model;
    V4CRuntimeInstance* const instance = add ? model : NewInstance();
    if (!instance) {
        error = "There is no memory for another model.";
        return Loading::Failed;
    }
    BeginWork(add ? WORK::SHOWNMODEL : WORK::NEWMODEL, "Opening " + NameOf(path) + ".");
    const Loading result = Load(instance, path, add, error);
    if (!error.empty())
        Print(error);
    error = error.substr(0, error.find('\n')); // the console has all
    EndWork();
    TellTool();
    if (result != Loading::Done) {
        if (!add) // the old model is still there
            V4CRetireInstanceRT(instance);
        if (result == Loading::Stopped)
            Tell("Stopped. Nothing has changed.");
        return result;
    }
    if (!add) {
        SetTitle(NameOf(path));
        BeginNextChoiceAt(path);
        shownName = std::filesystem::path(path).stem().string();
        Show(instance);
        LookFrom(V4E_VIEW_NONE); // the tools wait for a first camera
        RepeatChoices();
    }
    EnableCommands();
    FillParts();
    FillAnimation(!add);
    if (add)
        Tell(NameOf(path) + " is added. F shows the whole model."); // it may lie out of sight
    else
        Choose("turn"); // a new instance has no tool yet
    FocusView();
    return result;
}

void OpenFile(const std::string& path, bool add)
{
    std::string error;
    if (OpenOne(path, add, error) != Loading::Stopped && !error.empty())
        Complain(error);
}

void OpenFiles(const std::vector<std::string>& paths)
{
    constexpr int MOSTERRORS = 5; // or people who drop a whole folder see nothing else
    std::string errors;
    int errorCount = 0;
    bool hasModel = false;
    for (const std::string& path : paths) {
        std::string error;
        const Loading result = OpenOne(path, hasModel, error);
        if (result == Loading::Stopped)
            break;
        hasModel = hasModel || result == Loading::Done;
        if (!error.empty() && ++errorCount <= MOSTERRORS)
            errors += (errors.empty() ? "" : "\n") + error;
    }
    if (errorCount > MOSTERRORS)
        errors += "\n… and " + std::to_string(errorCount - MOSTERRORS) + " more.";
    if (hasModel)
        LookFrom(V4E_VIEW_NONE); // now all of them fit
    if (!errors.empty())
        Complain(errors);
}

V4CRuntimeStream* OpenResource(const wchar_t* name, void*)
{
    std::string error;
    const std::string path = scriptFolder / Narrow(name);
    Stream stream = OpenStream(path, error);
    if (!stream)
        Print(error);
    return stream.release();
}

bool RunFile(V4CRuntimeInstance* instance, const std::string& path, std::string& error)
{
    const Stream stream = OpenStream(path, error);
    if (!stream)
        return false;
    scriptFolder = std::filesystem::path(path).parent_path();
    return instance->RunScript(stream.get(), false, 0);
}

bool SavePicture(V4CRuntimeInstance* instance, const std::string& path, int width, int height,
                 std::string& error)
{
    const char* const format = GetPictureFormat(path);
    if (!format) {
        error = NameOf(path) + " isn't saved. Pictures are saved as png or jpg.";
        return false;
    }
    std::vector<unsigned char> pixels(size_t(width) * height * 4);
    V4CPixelBuffer buffer;
    buffer.width = width;
    buffer.height = height;
    buffer.rowBytes = width * 4;
    buffer.pixels = pixels.data();
    instance->Render(); // moves what is animated
    {
        const Unselected colours(instance);
        instance->RenderToPixelBuffer(buffer);
    }
    if (!pixels[3]) { // all that is painted is opaque
        error = "There is no memory for a picture of this size.";
        return false;
    }
    GdkPixbuf* const picture = gdk_pixbuf_new_from_data(pixels.data(), GDK_COLORSPACE_RGB, TRUE, 8,
                                                        width, height, width * 4, nullptr, nullptr);
    char* bytes = nullptr;
    gsize size = 0;
    const bool isEncoded =
        gdk_pixbuf_save_to_buffer(picture, &bytes, &size, format, nullptr, nullptr);
    g_object_unref(picture);
    const bool isSaved =
        isEncoded &&
        Replace(
            path, [&](FileStream& file) { return file.Write(bytes, int(size)) >= 0; }, error);
    g_free(bytes);
    if (!isEncoded)
        error = "There is no memory for the picture.";
    return isSaved;
}

bool SaveFile(V4CRuntimeInstance* instance, const std::string& path, std::string& error)
{
    const auto save = [&](FileStream& file) { return instance->SaveObject(&file, nullptr); };
    std::string said;
    instance->SetApplicationDebugPrintHandler(Listen, &said);
    const bool isSaved = Replace(path, save, error);
    instance->SetApplicationDebugPrintHandler(PrintText, nullptr);
    if (!said.empty())
        Print(said);
    if (isSaved) {
        error = said.substr(0, said.find('\n')); // the console has all
        return true;
    }
    if (error.empty())
        error = NameOf(path) + " couldn't be saved. " +
                (IsOfKind(path, SAVED) ? "The console (F4) tells why."
                                       : "Models are saved as glb, dae, obj, stl or ply.");
    return false;
}

GtkWidget* MakeProgress()
{
    GtkWidget* const box = gtk_hbox_new(FALSE, 6);
    progress = gtk_progress_bar_new();
    stopButton = gtk_button_new_with_label("Stop");
    g_signal_connect(stopButton, "clicked", G_CALLBACK(StopWork), nullptr);
    gtk_box_pack_start(GTK_BOX(box), Hidden(progress), FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(box), Hidden(stopButton), FALSE, FALSE, 0);
    return box;
}

// --- Commands

void Open(const COMMAND&, bool)
{
    if (const std::string path = ChooseFile("Open a Model", nullptr, MODELS); !path.empty())
        OpenFile(path, false);
}

void Add(const COMMAND&, bool)
{
    if (const std::string path = ChooseFile("Add a Model", nullptr, MODELS); !path.empty())
        OpenFile(path, true);
}

void SaveModel(const COMMAND&, bool)
{
    const std::string path = ChooseFile("Save the Model: glb, dae, obj, stl or ply",
                                        (shownName + ".glb").c_str(), MODELS);
    std::string error;
    if (path.empty())
        return;
    isSaving = true;
    BeginWork(WORK::SHOWNMODEL, "Saving " + NameOf(path) + ".");
    const bool isSaved = SaveFile(model, path, error);
    isSaving = false;
    if (!isSaved)
        StayOpen();
    const bool wasStopped = EndWork();
    if (isSaved) {
        Complain(error);
        Tell(NameOf(path) +
             (HasHiddenParts() ? " is saved, with the hidden parts." : " is saved."));
    } else if (wasStopped) {
        Tell("Stopped. Nothing has changed.");
    } else {
        Complain(error);
    }
}

void SavePictureAs(const COMMAND&, bool)
{
    const std::string path =
        ChooseFile("Save a Picture: png or jpg", (shownName + ".png").c_str(), PICTURES);
    int width, height;
    GetViewSize(width, height);
    std::string error;
    if (path.empty())
        return;
    const bool isSaved = SavePicture(model, path, width, height, error);
    Complain(error);
    if (isSaved)
        Tell(NameOf(path) + " is saved.");
}

void RunScript(const COMMAND&, bool)
{
    const std::string path = ChooseFile("Run a Script", nullptr, SCRIPTS);
    std::string error;
    if (path.empty())
        return;
    if (!RunFile(model, path, error) && error.empty())
        error = "The script failed. The console (F4) tells why.";
    Complain(error);
    RefreshParts();
    Redraw();
}
