// Reads one model with Assimp for the module that has started this program. Damaged files crash or
// hang the library, and then only this program ends.
//
//     model_converter read NAME FOLDER MEGABYTES
//
// The model's bytes are file 0, the records of Model.h go to file 1, and file 3 tells how far the
// work is: a byte of percent each time, and CONVERTER_DONE when the records are complete.
#include <assimp/Importer.hpp>
#include <assimp/postprocess.h>
#include <assimp/ProgressHandler.hpp>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <new>
#include <string>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "../Protocol.h"
#include "Files.h"
#include "Import.h"
#include "ModelFile.h"

namespace
{

constexpr unsigned MOSTCORNERS = 16383; // of a face in the engine

class Progress final : public Assimp::ProgressHandler
{
public:
    bool Update(float part) override
    {
        if (part >= 0)
            Tell(uint8_t(std::min(part * 100, 100.f)));
        return true;
    }

    static void Tell(uint8_t percent)
    {
        if (write(CONVERTER_PROGRESS, &percent, 1) != 1)
            _exit(EXIT_FAILURE); // nobody waits any more
    }
};

void SetLimits(uint64_t megabytes)
{
    prctl(PR_SET_PDEATHSIG, SIGKILL); // of the host
    const rlimit none = {0, 0};
    setrlimit(RLIMIT_CORE, &none);
#ifndef __SANITIZE_ADDRESS__ // which reserves terabytes
    const rlimit memory = {megabytes << 20, megabytes << 20};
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
    void* const bytes = mmap(nullptr, status.st_size, PROT_READ, MAP_PRIVATE, CONVERTER_INPUT, 0);
    if (bytes == MAP_FAILED)
        return {};
    return {static_cast<const char*>(bytes), size_t(status.st_size)};
}

bool HasLargeFaces(const aiScene& scene)
{
    for (const aiMesh* const mesh : std::span(scene.mMeshes, scene.mNumMeshes))
        for (const aiFace& face : std::span(mesh->mFaces, mesh->mNumFaces))
            if (face.mNumIndices > MOSTCORNERS)
                return true;
    return false;
}

MODEL Read(const std::string& name, const std::string& folder)
{
    MODEL model;
    auto& files = *new ModelFiles(name, MapModel(), folder); // the importer's, like the progress
    auto& importer = *new Assimp::Importer;
    importer.SetIOHandler(&files);
    importer.SetProgressHandler(new Progress);
    importer.SetPropertyBool(AI_CONFIG_IMPORT_NO_SKELETON_MESHES, true);
    importer.SetPropertyBool(AI_CONFIG_IMPORT_FBX_PRESERVE_PIVOTS, false);
    const aiScene* scene = importer.ReadFile(name, aiProcess_GenUVCoords);
    if (scene && HasLargeFaces(*scene))
        scene = importer.ApplyPostProcessing(aiProcess_Triangulate);
    if (!scene || !scene->mRootNode) {
        model.error = importer.GetErrorString();
        if (model.error.empty())
            model.error = "the file holds no model";
        return model;
    }
    const IMPORTER import{*scene, files, std::string_view(name).substr(name.rfind('.') + 1)};
    import.ImportMaterials(model);
    if (!import.ImportNodes(model)) {
        model = {};
        model.error = "its nodes are nested too deep";
    }
    return model;
}

} // namespace

// The end needs no cleaning up, and the host waits for it.
int main(int count, char** arguments)
{
    if (count != 5 || std::string(arguments[1]) != "read")
        return EXIT_FAILURE;
    SetLimits(strtoull(arguments[4], nullptr, 10));
    MODEL model;
    try {
        model = Read(arguments[2], arguments[3]);
    } catch (const std::bad_alloc&) {
        model = {};
        model.error = "it needs too much memory";
    }
    ModelWriter writer(CONVERTER_OUTPUT);
    model.Pass(writer);
    if (!writer.Finish())
        _exit(EXIT_FAILURE);
    Progress::Tell(CONVERTER_DONE);
    _exit(EXIT_SUCCESS);
}
