// Loads each of the named models into a scene of its own and tells what came in, or why not. With a
// folder it also paints them there.
//
//     models [--pictures FOLDER] FILE...
#include "GCore.h"

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <string>
#include <string_view>

namespace
{

// Prints the messages of a load.
class CONTEXT final : public E3_CONTEXT
{
public:
    int Message(const e3_MSGINFO*, const wchar_t* format, ...) override
    {
        va_list args;
        va_start(args, format);
        printf("    %s\n", e3Narrow(e3Format(format, args).c_str()).c_str());
        va_end(args);
        return 0;
    }
};

e3_PTR<TSCENE3D> Load(const char* file, e3_CONTEXT* context)
{
    const e3_PTR<e3_STREAM> stream(
        e3_STREAM::CreateW(nullptr, e3Wide(file).c_str(), E3_STREAM_FILE | E3_STREAM_READ));
    CREATESCENESTRUCT info;
    info.context = context;
    TSCENE3D* scene = nullptr;
    if (stream)
        TSCENE3D::Create(stream, nullptr, &scene, CSF_DETECT, &info);
    return e3_PTR<TSCENE3D>(scene);
}

void Paint(TSCENE3D* scene, const std::filesystem::path& file, e3_CONTEXT* context)
{
    e3_BMPEXPORT request;
    request.width = 400;
    request.height = 300;
    request.flags = e3_BMPEXPORT_ANTIALIAS | e3_BMPEXPORT_PLAIN;
    if (scene->ChooseDriver(nullptr, E3_DEFAULTDRIVER) &&
        scene->GetThumbnailImage(&request, context) && request.picture) {
        request.picture->SaveA(file.c_str(), &IID_FT_PNG, context, -1);
        request.picture->Release();
    }
    scene->ChooseDriver(nullptr, nullptr);
}

void Report(const TSCENE3D& scene)
{
    uint64_t points = 0, faces = 0, lines = 0;
    int meshes = 0;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene.nodeList))
        if (const auto* const mesh = static_cast<TOBJ3D*>(node->CastObject(e3_TYPE_MESH))) {
            ++meshes;
            points += mesh->pointcount;
            faces += mesh->facecount;
            lines += mesh->linecount;
        }
    printf("    %d nodes, %d meshes, %lu points, %lu faces, %lu lines, %d materials, %d pictures\n",
           scene.nodeList ? scene.nodeList->count : 0, meshes, points, faces, lines,
           scene.materials->count - 1, scene.pictures ? scene.pictures->count : 0);
}

} // namespace

int main(int count, char** arguments)
{
    std::filesystem::path folder;
    int next = 1;
    if (count > 2 && std::string_view(arguments[1]) == "--pictures") {
        folder = arguments[2];
        next = 3;
    }
    e3_InitMiniLib(e3Wide(PLUGIN_DIR "/").c_str());
    for (; next < count; ++next) {
        printf("%s\n", arguments[next]);
        const auto start = std::chrono::steady_clock::now();
        const e3_PTR<e3_CONTEXT> context(new CONTEXT);
        const e3_PTR<TSCENE3D> scene = Load(arguments[next], context);
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        printf("    %s, %.2f s\n", scene ? "loaded" : "REFUSED", time.count());
        if (scene)
            Report(*scene);
        if (scene && !folder.empty())
            Paint(scene,
                  folder / (std::filesystem::path(arguments[next]).filename().string() + ".png"),
                  context);
        fflush(stdout);
    }
    e3_DoneMiniLib(api);
}
