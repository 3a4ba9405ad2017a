// Formats of 3D models, over Assimp in a program of its own.
#include "Converter.h"
#include "Foundation/E3GCModule.h"
#include "GCore.h"
#include "ModelBuilder.h"
#include "ModelFile.h"
#include "SceneBuilder.h"

#include <algorithm>
#include <cfloat>
#include <cwchar>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <list>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace
{

constexpr e3_GUID Id(uint8_t number)
{
    return {0x3F6A90D2, 0x51C8, 0x4D0E, {0xB2, 0x74, 0x1E, 0x95, 0xC3, 0x08, 0x6D, number}};
}

constexpr const char* XML = "#signature { \"<?xml\" }";
constexpr const char* ZIP = "#signature { \"PK\" }";

// The first extension tells Assimp the format. What a signature doesn't tell, the file's name does.
// Of several formats with one signature the last in the registry's order takes files without a
// name: of XML that is Collada, of archives 3MF.
constexpr E3FORMATROW FORMATS[] = {
    {Id(1), L"glTF binary", L"glb", "#signature { \"glTF\" }", E3_FORMAT_WRITE},
    {Id(2), L"glTF", L"gltf", "#signature { 0x7B }"},
    {Id(3), L"FBX", L"fbx", "#signature { \"Kaydara FBX Binary\" } #signature { \"; FBX\" }"},
    {Id(4), L"Wavefront OBJ", L"obj", nullptr, E3_FORMAT_WRITE},
    {Id(5), L"Collada", L"dae", XML, E3_FORMAT_WRITE, -1},
    {Id(6), L"Collada archive", L"zae", ZIP, E3_FORMAT_NEEDSNAME},
    {Id(7), L"STL", L"stl", "#signature { \"solid\" }", E3_FORMAT_WRITE},
    {Id(8), L"Stanford PLY", L"ply", "#signature { \"ply\" }", E3_FORMAT_WRITE},
    {Id(9), L"3D Studio", L"3ds,prj", "#signature { 0x4D, 0x4D, $filesize }"},
    {Id(10), L"3D Manufacturing Format", L"3mf", ZIP, 0, -1},
    {Id(11), L"Additive Manufacturing File", L"amf",
     "#signature { \"<?xml\" } #signature { \"PK\" }"},
    {Id(12), L"X3D", L"x3d", XML},
    {Id(13), L"DirectX", L"x", "#signature { \"xof \" }"},
    {Id(14), L"Object File Format", L"off", "#signature { \"OFF\" }"},
    {Id(15), L"AutoCAD DXF", L"dxf"},
    {Id(16), L"Industry Foundation Classes", L"ifc", "#signature { \"ISO-10303-21\" }"},
    {Id(17), L"LightWave object", L"lwo", "#signature { \"FORM\" $seek 8 \"LWO\" }"},
    {Id(18), L"Modo", L"lxo", "#signature { \"FORM\" $seek 8 \"LXO\" }"},
    {Id(19), L"LightWave scene", L"lws", "#signature { \"LWSC\" }"},
    {Id(20), L"Blender", L"blend", "#signature { \"BLENDER\" }"},
    {Id(21), L"AC3D", L"ac,acc,ac3d", "#signature { \"AC3D\" }"},
    {Id(22), L"3ds Max ASCII", L"ase,ask", "#signature { \"*3DSMAX_ASCIIEXPORT\" }"},
    {Id(23), L"Quake II model", L"md2", "#signature { \"IDP2\" }"},
    {Id(24), L"Doom 3 model", L"md5mesh", "#signature { \"MD5Version\" }"},
    {Id(25), L"MilkShape 3D", L"ms3d", "#signature { \"MS3D000000\" }"},
    {Id(26), L"Blitz3D", L"b3d", "#signature { \"BB3D\" }"},
    {Id(27), L"Open Game Engine Exchange", L"ogex"},
    {Id(28), L"Biovision motion", L"bvh", "#signature { \"HIERARCHY\" }"},
};

void Tell(e3_CONTEXT* context, const char* level, const std::string& text)
{
    e3_MSGINFO info;
    info.kind = 1;
    if (context)
        context->Message(&info, L"%hs:%hs", level, text.c_str());
    else
        api->MessageEx(&info, L"%hs:%hs", level, text.c_str());
}

// Side files are only looked for when the stream has a file, and so a folder.
std::filesystem::path GetFile(e3_STREAM* stream)
{
    const wchar_t* const name = stream->_GetFileName();
    std::error_code ignored;
    return name ? std::filesystem::absolute(e3Narrow(name), ignored) : std::filesystem::path();
}

// What Assimp shall call the model: its ending decides the format.
std::string GetModelName(const E3FORMATROW& format, const std::filesystem::path& file)
{
    const std::wstring extensions = format.extensions;
    const std::string stem = file.stem();
    return (stem.empty() ? "model" : stem) + '.' +
           e3Narrow(extensions.substr(0, extensions.find(L',')).c_str());
}

// Around a sound model, in its world.
BOX3D GetBounds(const MODEL& model)
{
    std::vector<BOX3D> boxes(model.meshes.size());
    for (size_t i = 0; i < boxes.size(); ++i)
        for (const POINT3D& point : model.meshes[i].points.elements)
            boxes[i].Add(point);
    BOX3D all;
    std::vector<MATRIX3D> worlds;
    for (const MODELNODE& node : model.nodes) {
        MATRIX3D world = node.matrix;
        if (node.parent != MODEL_NONE)
            world.SetMul(node.matrix, worlds[node.parent]);
        worlds.push_back(world);
        if (node.mesh == MODEL_NONE || boxes[node.mesh].IsEmpty())
            continue;
        const auto& [min, max] = boxes[node.mesh];
        for (int corner = 0; corner < 8; ++corner) {
            const POINT3D place(corner & 1 ? max.x : min.x, corner & 2 ? max.y : min.y,
                                corner & 4 ? max.z : min.z);
            all.Add(world.PointTransform(place));
        }
    }
    return all;
}

// Places are floats, which are coarse as far from the origin as coordinates of maps lie. 0: it
// doesn't matter for a model of this size.
double GetCoarseness(const MODEL& model)
{
    constexpr double MUCH = 1e-4; // of the size
    const BOX3D box = GetBounds(model);
    const double step = FLT_EPSILON * std::max(box.min.Length(), box.max.Length());
    const double size = (box.max - box.min).Length(); // 0 for a single point
    return size > 0 && step > MUCH * size ? step : 0;
}

bool Load(const E3FORMATROW& format, e3_STREAM* stream, TSCENE3D* scene, e3_CONTEXT* context)
{
    const std::filesystem::path file = GetFile(stream);
    const std::string name = GetModelName(format, file);
    const std::string shownName = file.empty() ? name : file.filename().string();
    const auto fail = [&](std::string_view why) {
        Tell(context, "error", shownName + " can't be loaded: " + std::string(why));
        return false;
    };
    CONVERTER converter;
    if (!converter.CopyInput(stream, context) ||
        !converter.Run("read", name, file.parent_path(), stream, context))
        return converter.IsStopped() ? false : fail(converter.GetError());
    MODEL model;
    ModelReader reader(converter.GetResult());
    model.Pass(reader);
    if (!model.error.empty())
        return fail(model.error);
    SceneBuilder builder(model, *scene, context);
    if (!reader.IsGood() || !builder.Build())
        return fail("it is damaged");
    if (!model.fault.empty())
        Tell(context, "warning",
             shownName + ' ' + std::string(model.fault) + ": parts of the model may be missing");
    if (const std::string missing = builder.GetMissing(); !missing.empty())
        Tell(context, "warning",
             shownName + " needs files that can't be found or read: " + missing);
    if (const double step = GetCoarseness(model); step > 0) {
        std::ostringstream text;
        text << std::setprecision(3) << step;
        Tell(context, "warning",
             shownName + " lies so far from its origin that its lengths are wrong by up to " +
                 text.str());
    }
    return true;
}

// For formats that have floats alone: who prints a hill needs its shape more than its place.
void BringNear(MODEL& model, const std::string& name, e3_CONTEXT* context)
{
    constexpr float FAR = 1e5f, STEP = 1000;
    POINT3D origin = GetBounds(model).min;
    if (GetCoarseness(model) <= 0 || origin.Length() < FAR)
        return;
    origin.Round(STEP);
    origin += POINT3D(); // no -0
    for (MODELNODE& node : model.nodes)
        for (int i = 0; i < 3 && node.parent == 0; ++i)
            node.matrix.m[3][i] -= origin[i];
    std::ostringstream text;
    text << std::fixed << std::setprecision(0) << name << " has its origin at " << origin.x << ' '
         << origin.y << ' ' << origin.z << " of the model: such files have no details so far away";
    Tell(context, "warning", text.str());
}

// Whether a model has a place for other files beside it. A host that saves into its memory tells a
// name alone.
bool HasFolder(e3_STREAM* stream)
{
    const wchar_t* const name = stream->_GetFileName();
    return name && (stream->IsTypeOf("E3_FILESTREAM") || std::wcschr(name, L'/'));
}

// A full disk may show only when the bytes reach it.
bool WriteAll(e3_STREAM* stream, std::span<const char> bytes)
{
    if (bytes.size() > INT32_MAX ||
        stream->Write(bytes.data(), int(bytes.size())) != int(bytes.size()))
        return false;
    stream->Flush();
    return !stream->GetStatus();
}

// Some formats keep a part in files of their own, beside the model. Older ones stay until Commit.
e3_PTR<E3_FILESTREAM> WriteBeside(const std::filesystem::path& file, const MODELPICTURE& part)
{
    const std::filesystem::path name = std::filesystem::path(part.name).filename();
    e3_PTR<E3_FILESTREAM> stream(
        new E3_FILESTREAM(e3Wide((file.parent_path() / name).c_str()).c_str(),
                          E3_STREAM_FILE | E3_STREAM_WRITE | E3_STREAM_REPLACE));
    return WriteAll(stream, part.bytes) ? std::move(stream) : nullptr;
}

// The materials of an OBJ have its name. Where those of another model lie there, they get a number.
std::string GetMaterialsName(const std::filesystem::path& file)
{
    std::error_code ignored;
    std::string name = file.stem(), older(1000, '\0');   // whose start names its own materials
    if (std::filesystem::is_regular_file(file, ignored)) // a pipe would never end
        std::ifstream(file).read(older.data(), std::ssize(older));
    if (!older[0] && std::filesystem::exists(file, ignored)) // its host has emptied it already
        return name;
    for (int number = 1; std::filesystem::exists(file.parent_path() / (name + ".mtl"), ignored) &&
                         older.find("mtllib " + name + ".mtl") == older.npos;
         ++number)
        name = std::string(file.stem()) + std::to_string(number);
    return name;
}

bool Save(const E3FORMATROW& format, e3_STREAM* stream, TSCENE3D* scene, e3_CONTEXT* context)
{
    std::filesystem::path file = GetFile(stream);
    std::error_code ignored;
    // What belongs to a model lies beside it, not beside a link to it.
    if (std::filesystem::is_symlink(file, ignored) &&
        std::filesystem::is_regular_file(file, ignored))
        file = std::filesystem::canonical(file, ignored);
    const std::string name = GetModelName(format, file);
    const bool hasFolder = HasFolder(stream);
    const auto fail = [&](std::string_view why) {
        Tell(context, "error", name + " can't be written: " + std::string(why));
        return false;
    };
    CONVERTER converter;
    std::list<FileReplacement> pictures;
    {
        const std::wstring_view type = format.extensions;
        const bool embedsPictures = type == L"glb", moves = type == L"glb" || type == L"dae";
        const bool namesPictures = hasFolder && type != L"stl";
        ModelBuilder builder(*scene, namesPictures ? e3Wide(file.c_str()) : L"",
                             embedsPictures ? nullptr : &pictures, moves, context);
        if (type == L"stl" || type == L"ply")
            BringNear(builder.GetModel(), name, context);
        ModelWriter writer(converter.GetInput());
        builder.GetModel().Pass(writer);
        if (type == L"ply" && builder.GetModel().materials.size() > 1)
            pictures.clear(); // it can name one
        if (std::ranges::any_of(pictures, [](auto& file) { return file.GetPath().empty(); }) ||
            builder.LacksPicture())
            return fail("a picture can't be written");
        if (!writer.Finish())
            return fail("the system has no resources for it");
    }
    const bool hasMaterials = hasFolder && name.ends_with(".obj");
    if (!converter.Run("write", hasMaterials ? GetMaterialsName(file) + ".obj" : name, "", stream,
                       context))
        return converter.IsStopped() ? false : fail(converter.GetError());
    MODELFILES files;
    ModelReader reader(converter.GetResult());
    files.Pass(reader);
    if (!files.error.empty() || !reader.IsGood() || files.files.empty())
        return fail(files.error);
    std::vector<e3_PTR<E3_FILESTREAM>> parts;
    for (size_t i = 1; hasFolder && i < files.files.size(); ++i)
        if (!parts.emplace_back(WriteBeside(file, files.files[i])))
            return fail("a part of it has no place");
    if (!WriteAll(stream, files.files[0].bytes))
        return fail(files.files[0].bytes.size() > INT32_MAX ? "it would be larger than 2 GB"
                                                            : "the disk is full");
    if (context && context->interruptFlags) // the older model stays, and so must its parts
        return false;
    return (std::ranges::all_of(parts, [](auto& part) { return part->Commit(); }) &&
            std::ranges::all_of(pictures, &FileReplacement::Commit)) ||
           fail("a part of it has no place");
}

} // namespace

const E3MODULE e3_module = {.formats = e3DescribeFormats<TSCENE3D, FORMATS, Load, Save>(),
                            .startFlags = E3DLL_ONDEMAND};
