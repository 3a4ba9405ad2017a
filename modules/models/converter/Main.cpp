// Reads or writes one model for the module that has started this program. Damaged files crash or
// hang Assimp, which knows most formats, and then only this program ends.
//
//     model_converter read NAME FOLDER MEGABYTES
//     model_converter write NAME "" MEGABYTES
//
// File 0 holds the model's bytes, or its records when it is to be written; the answer, a MODEL or
// MODELFILES, goes to file 1. File 3 hears how far the work is: a byte of percent each time, and
// CONVERTER_DONE when the answer is complete.
#include "../Protocol.h"
#include "Amf.h"
#include "Collada.h"
#include "Dxf.h"
#include "Export.h"
#include "Fbx.h"
#include "Files.h"
#include "GltfReader.h"
#include "Ifc.h"
#include "Import.h"
#include "ModelFile.h"
#include "Obj.h"
#include "Stl.h"
#include "ThreeDs.h"
#include "ThreeMf.h"
#include "X3d.h"
#include "Zip.h"

#include <algorithm>
#include <assimp/DefaultLogger.hpp>
#include <assimp/Importer.hpp>
#include <assimp/LogStream.hpp>
#include <assimp/postprocess.h>
#include <assimp/ProgressHandler.hpp>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iconv.h>
#include <new>
#include <optional>
#include <stdexcept>
#include <string>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{

constexpr std::string_view CUT = "ends too early", DAMAGED = "is damaged";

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

// Assimp leaves out what it can't read of an FBX file, and only its log hears of it.
class Omissions final : public Assimp::LogStream
{
public:
    void write(const char* message) override
    {
        areThere |= !strstr(message, "FBX: "); // these are about what it does read
        isMemoryShort |= strstr(message, std::bad_alloc().what()) != nullptr;
    }

    static inline bool areThere = false, isMemoryShort = false;
};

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

// The model; text of two bytes a letter comes in UTF-8, because Assimp reads nothing from it.
std::span<const char> MapText()
{
    const std::span<const char> model = MapModel();
    const std::string_view start(model.data(), std::min<size_t>(model.size(), 4));
    const bool isLittle = start.starts_with("\xFF\xFE") && start.ends_with('\0');
    const bool isBig = start.starts_with(std::string_view("\xFE\xFF\0", 3));
    const iconv_t converter = isLittle || isBig ? iconv_open("UTF-8", "UTF-16") : iconv_t(-1);
    if (converter == iconv_t(-1))
        return model;
    std::string text(model.size() / 2 * 3, 0);
    char *from = const_cast<char*>(model.data()), *to = text.data();
    size_t left = model.size(), room = text.size();
    if (iconv(converter, &from, &left, &to, &room) == size_t(-1))
        return model;
    text.resize(text.size() - room);
    return Keep(std::move(text));
}

// Pictures lie by the first texture coordinates, so those that the material asks for become them.
void PutUsedCoordinatesFirst(const aiScene& scene)
{
    for (aiMesh* const mesh : std::span(scene.mMeshes, scene.mNumMeshes)) {
        const aiMaterial& material = *scene.mMaterials[mesh->mMaterialIndex];
        int used = 0;
        if (material.Get(AI_MATKEY_UVWSRC_DIFFUSE(0), used) == aiReturn_SUCCESS && used >= 0 &&
            used < int(mesh->GetNumUVChannels())) {
            std::swap(mesh->mTextureCoords[0], mesh->mTextureCoords[used]);
            std::swap(mesh->mNumUVComponents[0], mesh->mNumUVComponents[used]);
        }
    }
}

// Assimp knows strips of triangles in PLY files by name only, so they are told as faces, which are
// cut afterwards.
constexpr std::string_view STRIPS = "element tristrips ", TOLD = "comment strips\nelement face ";

std::span<const char> TellStrips(std::span<const char> ply)
{
    const std::string_view text(ply.data(), ply.size());
    const size_t strips = text.substr(0, text.find("end_header")).find(STRIPS);
    if (strips == text.npos)
        return ply;
    std::string told(text);
    told.replace(strips, STRIPS.size(), TOLD);
    return Keep(std::move(told));
}

// Every other triangle is turned over. Where the file says -1, a new strip begins.
void CutStrips(aiMesh& mesh)
{
    std::vector<aiFace> triangles;
    for (const aiFace& face : std::span(mesh.mFaces, mesh.mNumFaces))
        for (unsigned i = 0, start = 0; i < face.mNumIndices; ++i) {
            const unsigned* const corner = &face.mIndices[i];
            if (*corner == UINT32_MAX)
                start = i + 1;
            if (i < start + 2)
                continue;
            const int turned = (i - start) % 2;
            aiFace& triangle = triangles.emplace_back();
            triangle.mNumIndices = 3;
            triangle.mIndices = new unsigned[3]{corner[turned - 2], corner[-1 - turned], *corner};
        }
    delete[] std::exchange(mesh.mFaces, new aiFace[triangles.size()]);
    std::ranges::copy(triangles, mesh.mFaces);
    mesh.mNumFaces = unsigned(triangles.size());
}

// DirectX lights faces by their normals alone, whichever way the corners go round. Maya turns these
// over, since it writes a mirror as the place of the whole model.
void TurnToNormals(const aiMesh& mesh)
{
    for (const aiFace& face : std::span(mesh.mFaces, mesh.mNormals ? mesh.mNumFaces : 0)) {
        const std::span corners(face.mIndices, face.mNumIndices);
        aiVector3D front, normal, last;
        for (const unsigned corner : corners) {
            const aiVector3D arm = mesh.mVertices[corner] - mesh.mVertices[corners[0]];
            front += last ^ arm;
            last = arm;
            normal += mesh.mNormals[corner];
        }
        if (front * normal < 0)
            std::ranges::reverse(corners);
    }
}

std::string_view TypeOf(std::string_view name) { return name.substr(name.rfind('.') + 1); }

// Of a Blender later than 3.0, which Assimp doesn't know: it says so in the first bytes, or packs
// the file in another way.
bool IsNewBlend(std::string_view file)
{
    return file.starts_with("\x28\xB5\x2F\xFD") || file.starts_with("BLENDER17-") ||
           (file.starts_with("BLENDER") && file.size() > 12 && file.substr(9, 3) > "300");
}

// Null for a file without a model.
aiScene* LoadScene(Assimp::Importer& importer, const ModelFiles& files, const std::string& name)
{
    importer.SetIOHandler(new ModelFiles(files));
    importer.SetProgressHandler(new Progress);
    importer.SetPropertyBool(AI_CONFIG_IMPORT_NO_SKELETON_MESHES, !name.ends_with(".bvh"));
    importer.SetPropertyBool(AI_CONFIG_IMPORT_FBX_PRESERVE_PIVOTS, false); // as nodes
    const aiScene* const scene = importer.ReadFile(name, aiProcess_GenUVCoords);
    if (!scene || !scene->mRootNode)
        return nullptr;
    PutUsedCoordinatesFirst(*scene);
    const bool hasStrips = TypeOf(name) == "ply" && files.Mentions(TOLD);
    const bool isBlend = TypeOf(name) == "blend"; // it shows colours of corners only on demand
    for (aiMesh* const mesh : std::span(scene->mMeshes, scene->mNumMeshes)) {
        if (hasStrips)
            CutStrips(*mesh);
        if (TypeOf(name) == "x")
            TurnToNormals(*mesh);
        if (isBlend)
            std::fill(std::begin(mesh->mColors), std::end(mesh->mColors), nullptr);
    }
    return importer.GetOrphanedScene();
}

std::optional<MODEL> ReadFastObj(std::span<const char> file, const std::string& name,
                                 const std::string& folder)
{
    std::optional<OBJFILE> obj = ReadObj(file);
    if (!obj)
        return {};
    const ModelFiles files(name, Keep(obj->MakeSample()), folder);
    const aiScene* const scene = LoadScene(*new Assimp::Importer, files, name);
    if (!scene || scene->mRootNode->mNumChildren != obj->materials.size())
        return {};
    MODEL sample;
    IMPORTER{*scene, files, "obj"}.ImportMaterials(sample);
    for (const aiNode* const node : std::span(scene->mRootNode->mChildren, obj->materials.size())) {
        if (node->mNumMeshes != 1)
            return {};
        obj->model.materials.push_back(
            sample.materials[scene->mMeshes[node->mMeshes[0]]->mMaterialIndex]);
    }
    obj->model.pictures = std::move(sample.pictures);
    obj->model.nodes[0].name = Keep(std::string(name));
    return std::move(obj->model);
}

MODEL ReadWithAssimp(std::span<const char> file, const std::string& name, const std::string& folder)
{
    const std::string_view type = TypeOf(name);
    MODEL model;
    const ModelFiles files(name, file, folder);
    const COLLADAFILE collada = type == "dae" ? ReadCollada(file) : COLLADAFILE{file, {}};
    if (type == "fbx")
        Assimp::DefaultLogger::create("", Assimp::Logger::NORMAL, 0)
            ->attachStream(new Omissions, Assimp::Logger::Err);
    auto& importer = *new Assimp::Importer; // has the error
    aiScene* const scene = LoadScene(importer, ModelFiles(name, collada.text, folder), name);
    if (Omissions::isMemoryShort)
        throw std::bad_alloc();
    if (!scene) {
        // These name no reason, and one shows all the rest of the file.
        constexpr std::string_view VAGUE[] = {"No suitable reader", "Failed to determine",
                                              "Cannot parse string"};
        model.error = importer.GetErrorString();
        if (model.error == std::bad_alloc().what())
            throw std::bad_alloc();
        if (std::ranges::any_of(VAGUE, [&](auto text) { return model.error.starts_with(text); }))
            model.error = "it is damaged";
        else if (model.error.starts_with("FBX-DOM unsupported, old"))
            model.error = "it is in a form older than FBX 2011";
        else if (model.error.starts_with("IFC: Unrecognized file schema"))
            model.error = "it is a STEP file, of which only buildings (IFC) can be read";
        else if (type == "blend" && IsNewBlend({file.data(), file.size()}))
            model.error = "it is in a form newer than Blender 3.0";
        else if (model.error.empty())
            model.error = "the file holds no model";
        return model;
    }
    if (type == "3ds")
        KeepPlacesOf3ds(*scene, file);
    std::optional<FBXREADER> fbx;
    if (type == "fbx")
        fbx.emplace(file).PlaceNodes(*scene);
    const IMPORTER import{*scene, files, type};
    import.ImportMaterials(model);
    import.ImportNodes(model);
    if (fbx) {
        fbx->FindBones(model);
        fbx->ImportClips(model);
        model.fault = Omissions::areThere ? DAMAGED : "";
    } else {
        import.ImportClips(model);
    }
    if (type == "ifc") {
        model.fault = files.Mentions("END-ISO-10303-21") ? "" : CUT;
        model.unit = GetIfcUnit(file);
    }
    for (MODELNODE& node : model.nodes)
        if (const auto found = collada.names.find(std::string(node.name));
            found != collada.names.end())
            node.name = Keep(std::string(found->second));
    const std::string_view top = model.nodes[0].name;
    if (top.empty() || top[0] == '<') // Assimp's, such as <STL_BINARY>
        model.nodes[0].name = Keep(std::string(name));
    return model;
}

MODEL ReadZippedCollada(const std::string& name, const std::string& folder)
{
    const fs::path model = FindZippedCollada();
    MODEL result =
        ReadWithAssimp(Keep(Unzip(model)), fs::path(name).replace_extension("dae"), folder);
    for (MODELPICTURE& picture : result.pictures)
        picture.bytes = Keep(Unzip(model.parent_path() / picture.name));
    return result;
}

// Assimp takes away one end of a line behind the header of binary PLY files, though it can be the
// first byte of a number. So this gets one more.
std::span<const char> KeepFirstByte(std::span<const char> ply)
{
    constexpr std::string_view END = "end_header\n";
    const std::string_view text(ply.data(), ply.size());
    const size_t data = text.find(END) + END.size();
    if (data < END.size() || data >= text.size() || text[data] != '\n' ||
        text.substr(0, data).find("format binary") == text.npos)
        return ply;
    return Keep(std::string(text.substr(0, data)) + std::string(text.substr(data - 1)));
}

MODEL Read(const std::string& name, const std::string& folder)
{
    const std::string_view type = TypeOf(name);
    const std::span<const char> file = MapText();
    ModelFiles files(name, file, folder);
    if (type == "glb" || type == "gltf")
        if (MODEL model; ReadGltf(model, file, files))
            return model;
    if (type == "3mf" || type == "amf" || type == "dxf" || type == "x3d") {
        MODEL model = type == "3mf"   ? ReadThreeMf()
                      : type == "amf" ? ReadAmf(file)
                      : type == "dxf" ? ReadDxf(file)
                                      : ReadX3d(file, files);
        model.nodes[0].name = Keep(std::string(name));
        return model;
    }
    if (type == "zae")
        return ReadZippedCollada(name, folder);
    if (type == "obj")
        if (std::optional<MODEL> model = ReadFastObj(file, name, folder))
            return std::move(*model);
    if (type == "stl") {
        const STLFILE stl = ReadStl(file);
        MODEL model = ReadWithAssimp(stl.rest, name, folder);
        if (!stl.points.corners.empty() && !model.meshes.empty())
            model.meshes[0].points = stl.points; // the one size and the one material stand for all
        model.fault = stl.isCut ? CUT : "";
        return model;
    }
    return ReadWithAssimp(type == "ply"   ? KeepFirstByte(TellStrips(file))
                          : type == "ifc" ? ReadIfc(file)
                                          : file,
                          name, folder);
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
    Progress::Tell(CONVERTER_DONE);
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
