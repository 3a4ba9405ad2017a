// Reads or writes one model for the module that has started this program. Damaged files crash or
// hang Assimp, which knows most formats, and then only this program ends.
//
//     model_converter read NAME FOLDER MEGABYTES
//     model_converter write NAME "" MEGABYTES
//
// File 0 holds the model's bytes, or its records when it is to be written; the answer, a MODEL or
// MODELFILES, goes to file 1. File 3 hears how far the work is: a byte of percent each time, and
// CONVERTER_DONE when the answer is complete.
#include "assimp_formats/Assimp.h"
#include "assimp_formats/Collada.h"
#include "dxf/Dxf.h"
#include "Export.h"
#include "Files.h"
#include "gltf/GltfReader.h"
#include "ifc/Ifc.h"
#include "Keep.h"
#include "Letters.h"
#include "ModelFile.h"
#include "obj/Obj.h"
#include "printing/Amf.h"
#include "printing/Stl.h"
#include "printing/ThreeMf.h"
#include "Progress.h"
#include "x3d/X3d.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <new>
#include <optional>
#include <string>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

void SetLimits(uint64_t megabytes)
{
    prctl(PR_SET_PDEATHSIG, SIGKILL); // of the host
    const rlimit none = {0, 0};
    setrlimit(RLIMIT_CORE, &none);
#ifndef __SANITIZE_ADDRESS__ // which reserves terabytes
    rlimit memory = {};
    getrlimit(RLIMIT_AS, &memory);
    memory.rlim_cur = std::min<rlim_t>(megabytes << 20, memory.rlim_max); // grows with side files
    setrlimit(RLIMIT_AS, &memory);
#else
    (void)megabytes;
#endif
}

std::span<const char> MapModel()
{
    struct stat status = {};
    if (fstat(CONVERTER_INPUT, &status) || !status.st_size)
        return {};
    void* const bytes =
        mmap(nullptr, status.st_size, PROT_READ, MAP_PRIVATE | MAP_POPULATE, CONVERTER_INPUT, 0);
    if (bytes == MAP_FAILED)
        throw std::bad_alloc();
    return {static_cast<const char*>(bytes), size_t(status.st_size)};
}

// The model; text of two bytes a letter comes in UTF-8, because Assimp reads nothing from it. Nor
// does it always know the mark with which programs for Windows begin.
std::span<const char> MapText()
{
    constexpr std::string_view MARK = "\xEF\xBB\xBF";
    const std::span<const char> model = MapModel();
    if (std::string_view(model.data(), model.size()).starts_with(MARK))
        return model.subspan(MARK.size());
    const std::string_view start(model.data(), std::min<size_t>(model.size(), 4));
    const bool isLittle = start.starts_with("\xFF\xFE") && start.ends_with('\0');
    const bool isBig = start.starts_with(std::string_view("\xFE\xFF\0", 3));
    if (isLittle || isBig)
        if (auto text = ToUtf8({model.data(), model.size()}, "UTF-16"))
            return Keep(std::move(*text));
    return model;
}

MODEL Read(const std::string& name, const std::string& folder)
{
    const std::string_view type = std::string_view(name).substr(name.rfind('.') + 1);
    const std::span<const char> file = MapText();
    ModelFiles files(name, file, folder);
    if (type == "glb" || type == "gltf")
        if (MODEL model; ReadGltf(model, file, files))
            return model;
    if (type == "obj") {
        std::optional<MODEL> model = ReadObj(file, name, folder);
        if (!model)
            model = ReadWithAssimp(file, name, folder);
        std::ranges::for_each(model->meshes, TurnMirroredFaces);
        return std::move(*model);
    }
    if (type == "stl")
        return ReadStl(file, name, folder);
    if (type == "zae")
        return ReadZippedCollada(name, folder);
    if (type != "3mf" && type != "amf" && type != "dxf" && type != "ifc" && type != "x3d")
        return ReadWithAssimp(file, name, folder);
    MODEL model = type == "3mf"   ? ReadThreeMf()
                  : type == "amf" ? ReadAmf(file)
                  : type == "dxf" ? ReadDxf(file)
                  : type == "ifc" ? ReadIfc(file)
                                  : ReadX3d(file, files);
    model.nodes[0].name = Keep(std::string(name));
    return model;
}

MODELFILES Write(const std::string& name)
{
    MODEL model;
    ModelReader reader(MapModel());
    model.Pass(reader);
    return ExportModel(std::move(model), name);
}

// The end needs no cleaning up, and the host waits for it.
template<class Answer, class Work> [[noreturn]] void Run(const Work& work)
{
    Answer answer;
    try {
        answer = work();
    } catch (const std::exception& exception) {
        answer = {};
        answer.error = Keep(std::string(dynamic_cast<const std::bad_alloc*>(&exception)
                                            ? "it needs too much memory"
                                            : exception.what()));
    }
    ModelWriter writer(CONVERTER_OUTPUT);
    answer.Pass(writer);
    if (!writer.Finish())
        _exit(EXIT_FAILURE);
    TellProgress(CONVERTER_DONE);
    _exit(EXIT_SUCCESS);
}

} // namespace

int main(int count, char** arguments)
{
    if (count != 5)
        return EXIT_FAILURE;
    const std::string work = arguments[1], name = arguments[2], folder = arguments[3];
    SetLimits(strtoull(arguments[4], nullptr, 10));
    if (work == "read")
        Run<MODEL>([&] {
            MODEL model = Read(name, folder);
            for (const std::string_view name : ModelFiles::GetMissing())
                model.missing.push_back(name);
            return model;
        });
    if (work == "write")
        Run<MODELFILES>([&] { return Write(name); });
    return EXIT_FAILURE;
}
