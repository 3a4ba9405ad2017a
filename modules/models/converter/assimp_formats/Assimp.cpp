#include "Assimp.h"

#include "Collada.h"
#include "fbx/Fbx.h"
#include "Files.h"
#include "Import.h"
#include "Ply.h"
#include "Progress.h"
#include "ThreeDs.h"

#include <algorithm>
#include <assimp/DefaultLogger.hpp>
#include <assimp/Importer.hpp>
#include <assimp/LogStream.hpp>
#include <assimp/postprocess.h>
#include <assimp/ProgressHandler.hpp>
#include <cstring>
#include <new>
#include <optional>

namespace
{

class Progress final : public Assimp::ProgressHandler
{
public:
    bool Update(float part) override
    {
        if (part >= 0)
            TellProgress(uint8_t(std::min(part * 100, 100.f)));
        return true;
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

// DirectX lights faces by their normals alone, whichever way the corners go round. Maya turns all
// of them over, since it writes a mirror as the place of the whole model. Some programs turn over a
// few normals.
void AgreeOnSides(const aiMesh& mesh)
{
    const std::span faces(mesh.mFaces, mesh.mNormals ? mesh.mNumFaces : 0);
    const auto disagrees = [&](const aiFace& face) {
        aiVector3D front, normal, last;
        for (const unsigned corner : std::span(face.mIndices, face.mNumIndices)) {
            const aiVector3D arm = mesh.mVertices[corner] - mesh.mVertices[face.mIndices[0]];
            front += last ^ arm;
            last = arm;
            normal += mesh.mNormals[corner];
        }
        return front * normal < 0;
    };
    if (std::ranges::count_if(faces, disagrees) > std::ssize(faces) / 2)
        for (const aiFace& face : faces)
            std::reverse(face.mIndices, face.mIndices + face.mNumIndices);
    for (const aiFace& face : faces)
        if (disagrees(face)) // no other face has these corners
            for (const unsigned corner : std::span(face.mIndices, face.mNumIndices))
                mesh.mNormals[corner] = aiVector3D() - mesh.mNormals[corner]; // without -0
}

// Of a Blender later than 3.0, which Assimp doesn't know: it says so in the first bytes, or packs
// the file in another way.
bool IsNewBlend(std::string_view file)
{
    return file.starts_with("\x28\xB5\x2F\xFD") || file.starts_with("BLENDER17-") ||
           (file.starts_with("BLENDER") && file.size() > 12 && file.substr(9, 3) > "300");
}

// Why there is no model, for people.
std::string_view GetReason(const Assimp::Importer& importer, std::string_view type,
                           std::string_view file)
{
    // These name no reason, and one shows all the rest of the file.
    constexpr std::string_view VAGUE[] = {"No suitable reader", "Failed to determine",
                                          "Cannot parse string"};
    const std::string_view error = importer.GetErrorString();
    if (error == std::bad_alloc().what())
        throw std::bad_alloc();
    if (std::ranges::any_of(VAGUE, [=](auto text) { return error.starts_with(text); }))
        return "it is damaged";
    if (error.starts_with("FBX-DOM unsupported, old"))
        return "it is in a form older than FBX 2011";
    if (type == "blend" && IsNewBlend(file))
        return "it is in a form newer than Blender 3.0";
    return error.empty() ? "the file holds no model" : error;
}

// What Assimp has read in another way than the format's own programs show it.
void Mend(const aiScene& scene, std::string_view type, std::span<const char> file,
          std::span<const char> mended)
{
    if (type == "3ds")
        KeepPlacesOf3ds(scene, file);
    if (type == "ply")
        CutStrips(scene, mended);
    for (aiMesh* const mesh : std::span(scene.mMeshes, scene.mNumMeshes))
        if (type == "x")
            AgreeOnSides(*mesh);
        else if (type == "blend") // it shows colours of corners only on demand
            std::fill(std::begin(mesh->mColors), std::end(mesh->mColors), nullptr);
}

} // namespace

aiScene* LoadScene(Assimp::Importer& importer, const ModelFiles& files, const std::string& name)
{
    importer.SetIOHandler(new ModelFiles(files));
    importer.SetProgressHandler(new Progress);
    importer.SetPropertyBool(AI_CONFIG_IMPORT_NO_SKELETON_MESHES, !name.ends_with(".bvh"));
    importer.SetPropertyBool(AI_CONFIG_IMPORT_FBX_PRESERVE_PIVOTS, false); // as nodes
    // Without materials, faces of FBX files may still have a number each, of which Assimp would
    // make as many meshes. A material is called so in files of text, and in packed ones.
    if (name.ends_with(".fbx"))
        importer.SetPropertyBool(AI_CONFIG_IMPORT_FBX_READ_MATERIALS,
                                 files.Mentions("Material::") || files.Mentions("\1Material"));
    const aiScene* const scene = importer.ReadFile(name, aiProcess_GenUVCoords);
    if (!scene || !scene->mRootNode)
        return nullptr;
    PutUsedCoordinatesFirst(*scene);
    return importer.GetOrphanedScene();
}

MODEL ReadWithAssimp(std::span<const char> file, const std::string& name, const std::string& folder)
{
    const std::string_view type = std::string_view(name).substr(name.rfind('.') + 1);
    MODEL model;
    const ModelFiles files(name, file, folder);
    COLLADAFILE collada;
    if (type == "dae")
        collada = ReadCollada(file);
    const std::span<const char> mended = type == "dae"   ? collada.text
                                         : type == "ply" ? MendPly(file, model.fault)
                                                         : file;
    if (type == "fbx")
        Assimp::DefaultLogger::create("", Assimp::Logger::NORMAL, 0)
            ->attachStream(new Omissions, Assimp::Logger::Err);
    auto& importer = *new Assimp::Importer; // has the error
    aiScene* const scene = LoadScene(importer, ModelFiles(name, mended, folder), name);
    if (Omissions::isMemoryShort)
        throw std::bad_alloc();
    if (!scene) {
        model.error = GetReason(importer, type, {file.data(), file.size()});
        return model;
    }
    Mend(*scene, type, file, mended);
    std::optional<FBXREADER> fbx;
    if (type == "fbx")
        fbx.emplace(file).PlaceNodes(*scene);
    const IMPORTER import{*scene, files, type};
    import.ImportMaterials(model);
    import.ImportNodes(model);
    if (fbx) {
        fbx->FindBones(model);
        fbx->ImportClips(model);
        model.fault = Omissions::areThere ? "is damaged" : "";
    } else {
        import.ImportClips(model);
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
