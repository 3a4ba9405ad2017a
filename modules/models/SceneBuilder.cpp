#include "SceneBuilder.h"

#include "Animation/E3GCKFtm.h"
#include "Animation/E3GCMorph.h"
#include "Animation/E3GCSkin.h"
#include "Foundation/E3GCWorkers.h"
#include "ModelCheck.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <ranges>
#include <set>
#include <string>

namespace
{

std::wstring Wide(std::string_view text) { return e3Wide(std::string(text).c_str()); }

// Where the corners of each face begin; null when all faces have one size.
std::vector<uint32_t> GetStarts(const MODELMESH& mesh)
{
    std::vector<uint32_t> starts;
    if (mesh.sizes.size() > 1) {
        starts.reserve(mesh.sizes.size());
        uint32_t sum = 0;
        for (const uint32_t size : mesh.sizes) {
            starts.push_back(sum);
            sum += size;
        }
    }
    return starts;
}

// Faces with their points; the sizes come first, because every list needs them.
void MakeFaces(TOBJ3D* mesh, const MODELMESH& from)
{
    if (from.sizes.size() == 1) {
        e3Need(mesh->CreateFaces(uint32_t(from.points.corners.size() / from.sizes[0]),
                                 int(from.sizes[0]), false));
        return;
    }
    e3Need(mesh->CreateFaces(uint32_t(from.sizes.size()), -1, false));
    std::ranges::copy(from.sizes, mesh->facesizes);
    for (uint32_t face = 0; face < mesh->facecount; ++face)
        e3Need(mesh->CreateFace(face, e3_ITEM_FACES));
}

void CopyCorners(const TOBJ3D* mesh, e3_FACE* lists, std::span<const uint32_t> corners,
                 const std::vector<uint32_t>& starts)
{
    e3Parallel(mesh->facecount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t face = begin; face < end; ++face) {
            const uint32_t size = mesh->GetFaceSize(face);
            const size_t start = starts.empty() ? size_t(face) * size : starts[face];
            std::copy_n(&corners[start], size, lists[face]);
        }
    });
}

// What the corners of the faces have: points, normals, texture places and colours.
void AddCorners(TOBJ3D* mesh, const MODELMESH& from)
{
    const std::vector<uint32_t> starts = GetStarts(from);
    const auto copyCorners = [&](uint16_t item, std::span<const uint32_t> corners) {
        CopyCorners(mesh, mesh->GetItem(item)->Elements<e3_FACE>().data(), corners, starts);
    };
    copyCorners(e3_ITEM_FACES, from.points.corners);
    if (!from.normals.elements.empty()) {
        e3Need(mesh->CreateNPoints(uint32_t(from.normals.elements.size()), false) &&
               mesh->CreateNFaces(true, false));
        std::ranges::copy(from.normals.elements, mesh->normalpoints);
        copyCorners(e3_ITEM_NORMALFACES, from.normals.corners);
    }
    for (int channel = 0; channel < int(from.textures.size()); ++channel) {
        const MODELCHANNEL<POINT2D>& texture = from.textures[channel];
        if (texture.elements.empty())
            continue;
        e3Need(mesh->CreateTPointsEx(channel, uint32_t(texture.elements.size()), false) &&
               mesh->CreateTFacesEx(channel, true, false));
        MESHITEM* const points = mesh->GetItem(uint16_t(e3_ITEM_TEXPOINTS + channel));
        std::ranges::copy(texture.elements, points->Elements<POINT2D>().data());
        copyCorners(uint16_t(e3_ITEM_TEXFACES + channel), texture.corners);
    }
    if (!from.colors.elements.empty()) {
        e3Need(mesh->CreateCPoints(uint32_t(from.colors.elements.size()), false) &&
               mesh->CreateCFaces(true, false) && mesh->CreatePerVertexAlpha());
        std::ranges::transform(from.colors.elements, mesh->colorpoints, &MODELCOLOR::color);
        std::ranges::transform(from.colors.elements, mesh->alpha, &MODELCOLOR::alpha);
        copyCorners(e3_ITEM_COLORFACES, from.colors.corners);
    }
}

// The encoded bytes in memory; null when there are none.
e3_PTR<e3_STREAM> ReadPicture(const MODELPICTURE& from)
{
    e3_PTR<e3_STREAM> bytes(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
    const auto isRead = [&] {
        if (!from.bytes.empty())
            return from.bytes.size() <= INT32_MAX &&
                   bytes->Write(from.bytes.data(), int(from.bytes.size())) > 0;
        const e3_PTR<e3_STREAM> file(e3_STREAM::CreateW(
            nullptr, Wide(from.path).c_str(), E3_STREAM_FILE | E3_STREAM_READ | E3_STREAM_SILENT));
        return file && file->GetSize() > 0 && file->CopyTo(bytes, 0, -1) == file->GetSize();
    };
    return bytes && isRead() && bytes->Seek(0, e3_SEEK_START) == 0 ? std::move(bytes) : nullptr;
}

const FILETYPE* FindPictureFormat(const MODELPICTURE& from, e3_STREAM* bytes)
{
    FTINFO query;
    query.kind = E3_FORMAT_PICTURE;
    query.hint = e3GetFileFormat_ByName(Wide(from.name).c_str(), &query); // older TGA has no mark
    return bytes ? e3GetFileFormat(bytes, &query) : nullptr;
}

// The scale is that of the node's space.
void AddKeys(e3_CONTROL* control, const MODELTRACKS& tracks, float scale)
{
    for (const MODELKEY& from : tracks.positions) {
        const POINT3D position{from.x * scale, from.y * scale, from.z * scale};
        if (auto* const key =
                static_cast<e3_POSITIONKEY*>(control->AddPositionKey(from.time, nullptr)))
            key->SetPosition(&position);
    }
    for (const MODELKEY& from : tracks.rotations) {
        const QUAT rotation(from.x, from.y, from.z, from.w);
        if (auto* const key =
                static_cast<e3_ROTATIONKEY*>(control->AddRotationKey(from.time, nullptr)))
            key->SetQuaternion(&rotation);
    }
    for (const MODELKEY& from : tracks.scales) {
        const POINT3D factors{from.x * scale, from.y * scale, from.z * scale};
        if (auto* const key = static_cast<e3_SCALEKEY*>(control->AddScaleKey(from.time, nullptr)))
            key->SetScale(&factors);
    }
    control->Flush(nullptr);
}

// A key has the mixture of the shapes at its time: between two keys it changes evenly, as files
// mean.
void AddBlends(TOBJ3D* mesh, e3_MAINRANGE* clip, const MODELBLENDS& blends, const MODELMESH& from,
               size_t step)
{
    auto* const control = static_cast<E3_MORPHCONTROL*>(mesh->AddController(e3_PROP_MORPH));
    e3_RANGE* const range = control ? control->AddRange(clip) : nullptr;
    if (!range)
        return;
    control->ActivateRange(range); // which takes the keys
    const std::span<const POINT3D> points = from.points.elements;
    for (size_t i = 0; i < blends.times.size(); i += step) {
        const e3_PTR<e3_VBUFFER> mixture(e3_VBUFFER::Create());
        mixture->elemsize = sizeof(POINT3D);
        mixture->flags = e3_ITEMFLAG_FLOATS;
        auto* const key = static_cast<TMorphKey*>(control->AddKey(blends.times[i], nullptr));
        if (!key || mixture->SetSize(uint32_t(points.size())) < 0)
            return;
        const std::span mixed(static_cast<POINT3D*>(mixture->data), points.size());
        std::ranges::copy(points, mixed.begin());
        for (size_t shape = 0; shape < from.shapes.size(); ++shape)
            if (const float weight = blends.weights[i * from.shapes.size() + shape])
                for (size_t point = 0; point < points.size(); ++point)
                    mixed[point] += (from.shapes[shape].points[point] - points[point]) * weight;
        key->SetBuffer(mixture);
    }
}

// In a clip that doesn't blend its shapes, a mesh has its own one.
void AddOwnShape(TOBJ3D* mesh, e3_MAINRANGE* clip)
{
    auto* const control = static_cast<E3_MORPHCONTROL*>(mesh->GetController(e3_PROP_MORPH));
    e3_RANGE* const range = control && !control->GetRange(clip) ? control->AddRange(clip) : nullptr;
    if (!range)
        return;
    control->ActivateRange(range); // which takes the key
    if (auto* const key = static_cast<TMorphKey*>(control->AddKey(clip->end, nullptr)))
        key->SetBuffer(mesh->GetItem(e3_ITEM_POINTS)->buffer);
}

// Each key of a mesh's shape holds all its points, and a small file can ask for any number of them.
// Which ones are enough: 1 for all, 2 for every second one.
size_t GetBlendStep(const MODEL& model)
{
    constexpr int MOSTPOINTS = 26, MOSTMIXED = 32; // powers of two
    uint64_t points = 0, mixed = 0;
    for (const MODELCLIP& clip : model.clips)
        for (const MODELBLENDS& blends : clip.blends) {
            const MODELMESH& mesh = model.meshes[model.nodes[blends.node].mesh];
            const uint64_t size = mesh.points.elements.size();
            points += blends.times.size() * size;
            mixed += (blends.weights.size() - std::ranges::count(blends.weights, 0.f)) * size;
        }
    return std::max(points >> MOSTPOINTS, mixed >> MOSTMIXED) + 1;
}

// As unlit materials do. Lines have no light, but the colour of their material.
bool OnlyGlows(const e3_MATERIAL* material)
{
    const auto* const own = static_cast<const MATERIAL3D*>(material);
    return own && own->diffuse == POINT3D() && own->emissive != POINT3D();
}

// How much larger the model's unit is than that of the scene. Beside others, models and scenes
// without one count millimetres.
double GetUnitScale(const MODEL& model, TSCENE3D& scene)
{
    constexpr float MILLIMETRE = 0.001f;
    const float unit = std::max(model.unit, 0.f), own = std::max(scene.unitScale, 0.f);
    if (unit == own || ((unit == 0 || own == 0) && !scene.GetFirstLoaded(0)))
        return 1;
    return GetExact(unit > 0 ? unit : MILLIMETRE) / GetExact(own > 0 ? own : MILLIMETRE);
}

} // namespace

SceneBuilder::SceneBuilder(const MODEL& model, TSCENE3D& scene, e3_CONTEXT* context)
    : model(model), scene(scene), context(context), unitScale(GetUnitScale(model, scene)),
      meshes(model.meshes.size()), materials(model.materials.size()),
      pictures(model.pictures.size()), missing(model.missing.begin(), model.missing.end())
{
}

bool SceneBuilder::Build()
{
    if (!IsSound(model))
        return false;
    std::vector<e3_NODE*> nodes;
    for (const MODELNODE& from : model.nodes) {
        if (nodes.empty() && !NeedsTop()) {
            nodes.push_back(&scene);
            continue;
        }
        e3_NODE* const parent = from.parent == MODEL_NONE ? &scene : nodes[from.parent];
        e3_NODE* const node = parent->CreateChild(0, nullptr, nullptr);
        if (!node)
            return false;
        node->SetNameW(Wide(from.name).c_str());
        node->SetMatrix(&from.matrix, false);
        AddObjects(node, from);
        nodes.push_back(node);
    }
    AddSkins(nodes);
    SetUnit(nodes[0]);
    AddClips(nodes, float(unitScale));
    for (size_t i = 1; i < nodes.size(); ++i) { // whose skins stand elsewhere now
        const bool isEmpty = !nodes[i]->object && !nodes[i]->firstChild && !nodes[i]->controllers;
        if (isEmpty && model.nodes[i].mesh != MODEL_NONE)
            nodes[i]->parent->RemoveChild(nodes[i]);
    }
    return true;
}

// Exported files have a top node that turns the axes and is named after the file. The scene that
// was saved had none.
bool SceneBuilder::NeedsTop() const
{
    constexpr double EQUAL = 1e-6;
    const MODELNODE& top = model.nodes[0];
    const bool isExported = top.name.ends_with(".glb") || top.name.ends_with(".dae");
    const bool isEmpty = top.mesh == MODEL_NONE && top.camera == MODEL_NONE &&
                         top.light == MODEL_NONE && top.matrix.IsIdentity(EQUAL);
    const auto isTop = [](const auto& part) { return part.node == 0; }; // of a bone or of tracks
    return !isExported || !isEmpty || unitScale != 1 ||
           std::ranges::any_of(
               model.meshes,
               [&](const MODELMESH& mesh) { return std::ranges::any_of(mesh.bones, isTop); }) ||
           std::ranges::any_of(model.clips, [&](const MODELCLIP& clip) {
               return std::ranges::any_of(clip.tracks, isTop);
           });
}

// A scene that has a unit or other models keeps what it has.
void SceneBuilder::SetUnit(e3_NODE* top)
{
    if (unitScale != 1) {
        MATRIX3D matrix;
        for (int i = 0; i < 3; ++i)
            matrix.m[i][i] = unitScale;
        top->Transform(&matrix, false);
    } else if (scene.unitScale <= 0 && model.unit > 0) {
        scene.unitScale = model.unit;
    }
}

void SceneBuilder::AddClips(const std::vector<e3_NODE*>& nodes, float topScale)
{
    std::set<std::string_view> names;
    std::set<TOBJ3D*> blended;
    std::vector<e3_GENERIC*> moving;
    std::ranges::copy_if(nodes, std::back_inserter(moving),
                         [&](const e3_NODE* node) { return node->parent == &scene; });
    const size_t blendStep = GetBlendStep(model);
    for (const MODELCLIP& from : model.clips) {
        // Clips without a name of their own would mix their keys.
        const bool isNamed = !from.name.empty() && names.insert(from.name).second;
        e3_MAINRANGE* const clip = scene.AddRange(isNamed ? Wide(from.name).c_str() : nullptr);
        if (!clip)
            return;
        clip->start = std::min(clip->start, 0.f);
        clip->end = std::max(clip->end, from.duration);
        for (const MODELTRACKS& tracks : from.tracks) {
            auto* const control =
                static_cast<e3_CONTROL*>(nodes[tracks.node]->AddController(e3_PROP_TRANSFORM));
            e3_RANGE* const range = control ? control->AddRange(clip) : nullptr;
            if (!range)
                return;
            MATRIX3D still; // for clips in which it doesn't move
            nodes[tracks.node]->GetMatrix(&still, false);
            control->SetLocalMatrix(&still);
            control->ActivateRange(range); // which takes the keys
            AddKeys(control, tracks, tracks.node ? 1 : topScale);
        }
        for (const MODELBLENDS& blends : from.blends) {
            const uint32_t number = model.nodes[blends.node].mesh;
            TOBJ3D* const mesh = meshes[number];
            if (!mesh || model.meshes[number].shapes.empty())
                continue;
            AddBlends(mesh, clip, blends, model.meshes[number], blendStep);
            blended.insert(mesh);
        }
    }
    for (TOBJ3D* const mesh : blended)
        for (e3_MAINRANGE* const clip : e3Each<e3_MAINRANGE>(scene.ranges)) // also of others
            if (clip->HasTimes())
                AddOwnShape(mesh, clip);
    moving.insert(moving.end(), blended.begin(), blended.end());
    if (!model.clips.empty() && scene.activeRange)
        for (e3_GENERIC* const part : moving)
            part->ActivateRange(scene.activeRange);
}

// A bone has one rest pose. Skins that were made in another one get a bone that hangs on it.
e3_NODE* SceneBuilder::GetBone(e3_NODE* node, const MATRIX3D& rest)
{
    constexpr double EQUAL = 1e-4;
    if (node->restMatrix) {
        MATRIX3D difference;
        difference.SetM1(rest, *node->restMatrix);
        const float distance = rest.PointTransform(POINT3D()).Length();
        for (int axis = 0; axis < 3; ++axis) // far away, places are less exact
            difference.m[3][axis] /= 1 + distance;
        if (!difference.IsIdentity(EQUAL))
            node = node->CreateChild(0, nullptr, nullptr);
    }
    if (!node->restMatrix)
        node->SetRestMatrix(&rest);
    if (!node->object)
        node->SetObject(e3_PTR<TBONE3D>(new TBONE3D(&scene)).get());
    return node;
}

// A skin stands at the top of the scene, in its rest pose: its bones alone move it. A later skin
// stands where that makes its points meet the first bone that has a rest pose already.
void SceneBuilder::AddSkins(const std::vector<e3_NODE*>& nodes)
{
    for (size_t i = 0; i < nodes.size(); ++i) {
        const uint32_t number = model.nodes[i].mesh;
        if (number == MODEL_NONE || model.meshes[number].bones.empty())
            continue;
        const std::vector<MODELBONE>& bones = model.meshes[number].bones;
        MATRIX3D rest;
        const auto known = std::ranges::find_if(
            bones, [&](const MODELBONE& bone) { return bool(nodes[bone.node]->restMatrix); });
        if (known != bones.end())
            rest.SetMul(known->toBone, *nodes[known->node]->restMatrix);

        const e3_PTR<e3_SKIN> skin(new e3_SKIN);
        skin->SetScene(&scene);
        meshes[number] = MakeMesh(model.meshes[number]);
        skin->SetSource(0, meshes[number]);
        skin->SetSkinnedObjectRestMatrix(rest);
        for (const MODELBONE& bone : bones) {
            MATRIX3D place;
            place.Invert(bone.toBone);
            place.Transform(rest);
            e3_NODE* const node = GetBone(nodes[bone.node], place);
            for (const MODELWEIGHT& weight : bone.weights)
                skin->AddVertexWeight(weight.point, node, weight.weight);
        }
        skin->Fix();
        skin->NormalizeWeights();
        e3_NODE* const top = scene.CreateChild(0, nullptr, nullptr);
        top->SetNameW(Wide(model.nodes[i].name).c_str());
        top->SetMatrix(&rest, false);
        top->SetObject(skin);
    }
}

void SceneBuilder::AddObjects(e3_NODE* node, const MODELNODE& from)
{
    const auto add = [&](e3_OBJECT* object) {
        e3_NODE* const place = node->object ? node->CreateChild(0, nullptr, nullptr) : node;
        place->SetObject(object);
        return place;
    };
    if (from.mesh != MODEL_NONE && model.meshes[from.mesh].bones.empty()) {
        e3_PTR<TOBJ3D>& mesh = meshes[from.mesh];
        if (!mesh)
            mesh = MakeMesh(model.meshes[from.mesh]);
        e3_NODE* const place = add(mesh);
        if (!mesh->facecount && !mesh->linecount) // else nothing of a point cloud would be seen
            place->renderMode =
                mesh->HasLitPoints() ? RENDER_MODE_SHADED_VERTICES : RENDER_MODE_VERTICES;
    }
    if (from.camera != MODEL_NONE) {
        const MODELCAMERA& camera = model.cameras[from.camera];
        const e3_PTR<CAMERA3D> object(new CAMERA3D(&scene));
        object->SetOrg(&camera.eye);
        object->SetTarget(&camera.target);
        object->SetUp(&camera.up);
        object->SetFOV(camera.fov);
        object->SetFOVBinding(CAMERA_BINDING_WIDTH);
        if (camera.aspect > 0)
            object->SetAspect(camera.aspect);
        if (camera.zoom > 0) {
            object->zoom = camera.zoom;
            object->SetOrtho(true);
        }
        add(object);
    }
    if (from.light != MODEL_NONE) {
        const MODELLIGHT& light = model.lights[from.light];
        const e3_PTR<LIGHT3D> object(new LIGHT3D(&scene));
        object->type = std::clamp<int>(light.type, LIGHT_POINT, LIGHT_DIRECTIONAL);
        object->position = light.position;
        object->direction = light.direction;
        object->color = light.color;
        object->innerCone = light.innerCone;
        object->outerCone = light.outerCone;
        add(object);
    }
}

// --- Meshes

e3_PTR<TOBJ3D> SceneBuilder::MakeMesh(const MODELMESH& from)
{
    e3_PTR<TOBJ3D> mesh(new TOBJ3D(&scene));
    mesh->SetNameW(Wide(from.name).c_str());
    e3Need(mesh->CreatePoints(uint32_t(from.points.elements.size()), false));
    std::ranges::copy(from.points.elements, mesh->points);
    if (!from.sizes.empty())
        AddFaces(mesh, from);
    else
        AddPointLooks(mesh, from);
    if (!from.lines.empty())
        AddLines(mesh, from);
    mesh->Flush();
    return mesh;
}

// Without faces, points have colours of their own, in which the light is already, or are lit by
// normals.
void SceneBuilder::AddPointLooks(TOBJ3D* mesh, const MODELMESH& from)
{
    const uint32_t count = mesh->pointcount;
    const auto isKnown = [](const POINT3D& normal) { return normal != POINT3D(); };
    if (from.colors.elements.size() == count) {
        e3Need(mesh->CreateCPoints(count, false));
        std::ranges::transform(from.colors.elements, mesh->colorpoints, &MODELCOLOR::color);
    } else if (from.normals.elements.size() == count &&
               std::ranges::any_of(from.normals.elements, isKnown)) {
        e3Need(mesh->CreateNPoints(count, false));
        std::ranges::copy(from.normals.elements, mesh->normalpoints);
    }
}

void SceneBuilder::AddFaces(TOBJ3D* mesh, const MODELMESH& from)
{
    MakeFaces(mesh, from);
    AddCorners(mesh, from);
    if (!from.smoothings.empty()) {
        e3Need(mesh->CreateSmGroup());
        if (from.smoothings.size() == 1)
            std::fill_n(mesh->smoothgroups, mesh->facecount, from.smoothings[0]);
        else
            std::ranges::copy(from.smoothings, mesh->smoothgroups);
    }
    if (from.materials.size() == 1) {
        mesh->SetMaterial(GetMaterial(from.materials[0]));
    } else if (mesh->facecount) {
        e3Need(mesh->CreateFaceMaterials());
        std::ranges::transform(from.materials, mesh->facematerials,
                               [&](uint32_t number) { return GetMaterial(number); });
    }
}

void SceneBuilder::AddLines(TOBJ3D* mesh, const MODELMESH& from)
{
    e3Need(mesh->CreateLines(uint32_t(from.lines.size() / 2), 2, false));
    for (uint32_t line = 0; line < mesh->linecount; ++line)
        std::copy_n(&from.lines[2 * line], 2, mesh->lines[line]);
    e3Need(mesh->CreateLineMaterials());
    for (uint32_t line = 0; line < mesh->linecount; ++line) {
        const uint32_t number = from.lineMaterials[from.lineMaterials.size() == 1 ? 0 : line];
        // Without a colour of their own, lines get one that stands out from the background.
        if (std::ranges::count(model.materials[number].values, int(e3_PARAM_DIFFUSE),
                               &MODELVALUE::parameter))
            mesh->linematerials[line] = GetMaterial(number);
    }
    const std::span used(mesh->linematerials, mesh->linecount);
    if (from.lineColors.empty() && std::ranges::none_of(used, OnlyGlows))
        return;
    e3Need(mesh->CreateLineColors());
    for (uint32_t line = 0; line < mesh->linecount; ++line) {
        POINT3D& color = mesh->linecolors[line];
        color = from.lineColors.empty() ? POINT3D(1, 1, 1) : from.lineColors[line].color;
        if (const auto* const own = static_cast<MATERIAL3D*>(used[line]))
            for (int k = 0; k < 3; ++k)
                color[k] *= OnlyGlows(own) ? own->emissive[k] : own->diffuse[k];
    }
}

// --- Materials

MATERIAL3D* SceneBuilder::GetMaterial(uint32_t number)
{
    MATERIAL3D*& material = materials[number];
    if (!material)
        material = MakeMaterial(model.materials[number]);
    return material;
}

MATERIAL3D* SceneBuilder::MakeMaterial(const MODELMATERIAL& from)
{
    MATERIAL3D* const material = scene.CreateMaterial(0);
    material->SetNameW(Wide(from.name).c_str());
    for (const MODELVALUE& value : from.values) {
        POINT3D copy = value.value;
        material->SetParam(value.parameter, reinterpret_cast<e3_WORD>(&copy), e3_VALUE_ANY);
    }
    if (from.usesTextureAlpha)
        material->SetParam(e3_PARAM_TEXTUREALPHA, true, e3_VALUE_BOOL);
    if (from.isOpaque)
        material->options |= MATERIAL_OPTION_OPAQUE;
    if (from.isOneSided)
        material->flags |= e3_FLAG_NEVERSHOWHIDDEN;
    for (const MODELMAP& map : from.maps)
        SetMap(material, map);
    return material;
}

// The pictures are loaded here: after a merge the scene doesn't know the model's folder.
void SceneBuilder::SetMap(MATERIAL3D* material, const MODELMAP& from)
{
    const MODELPICTURE& picture = model.pictures[from.picture];
    MATERIALMAP& map = material->maps[from.map];
    map.flags |= from.flags;
    const auto& [u, v, place] = from.matrix; // the map moves, turns and scales, in this order
    map.angle = v[0] ? std::atan2(-v[0], u[0]) : 0;
    const float sine = std::sin(map.angle), cosine = std::cos(map.angle);
    map.uScale = u[0] * cosine - v[0] * sine;
    map.vScale = u[1] * sine + v[1] * cosine;
    const float across = place[0] / map.uScale, up = place[1] / map.vScale;
    map.uOffset = across * cosine + up * sine;
    map.vOffset = up * cosine - across * sine;
    map.amount = from.amount;
    const bool isPainted = from.map < MAP_NORMAL;
    if (!isPainted)
        map.source = uint16_t(from.channel);
    if (!picture.bytes.empty() || !isPainted) {
        TPicture* const its =
            isPainted ? GetEmbedded(from.picture, material) : GetPacked(from.picture);
        material->SetParam(e3MapParam(from.map, MAPPARAM_PICTURE), reinterpret_cast<e3_WORD>(its),
                           e3_VALUE_ANY);
    } else {
        map.fileName.Set(Wide(picture.path.empty() ? picture.name : picture.path).c_str());
        scene.LoadTexture(material, from.map, context);
    }
    // Of loaders' own names none is a file's: "Procedural,num=0", "$texture_dummy.bmp", "*1".
    const std::string_view name = picture.name.substr(picture.name.find_last_of("/\\") + 1);
    if (!map.picture && name.find('.') != name.npos && !name.starts_with('$'))
        missing.insert(name);
}

std::string SceneBuilder::GetMissing() const
{
    constexpr size_t MOST = 10;
    std::string text;
    for (const std::string_view name : missing | std::views::take(MOST))
        (text += text.empty() ? "" : ", ") += name;
    if (missing.size() > MOST)
        text += " and " + std::to_string(missing.size() - MOST) + " more";
    return text;
}

// Null when nobody can decode it.
TPicture* SceneBuilder::GetEmbedded(uint32_t number, MATERIAL3D* material)
{
    e3_PTR<TPicture>& picture = pictures[number];
    if (picture && picture->header)
        return picture;
    const MODELPICTURE& from = model.pictures[number];
    const e3_PTR<e3_STREAM> bytes = ReadPicture(from);
    const FILETYPE* const type = FindPictureFormat(from, bytes);
    if (!type)
        return nullptr;
    picture.reset(new TPicture);
    picture->LoadEx(bytes, &type->e3_type, context);
    if (!picture->header) {
        picture.reset();
        return nullptr;
    }
    picture->name.Set(Wide(from.name).c_str());
    if (type->flags & E3_FORMAT_KEEPSOURCE)
        picture->SetSourceFile(bytes);
    picture->CheckBitCount(material->options & MATERIAL_OPTION_TEXTUREALPHA ? e3_PICTURECHECK_ALPHA
                                                                            : 0);
    return picture;
}

// For maps that nothing paints: pixels would take long and much memory.
TPicture* SceneBuilder::GetPacked(uint32_t number)
{
    e3_PTR<TPicture>& picture = pictures[number];
    if (picture)
        return picture;
    const MODELPICTURE& from = model.pictures[number];
    const e3_PTR<e3_STREAM> bytes = ReadPicture(from);
    const FILETYPE* const type = FindPictureFormat(from, bytes);
    if (!type)
        return nullptr;
    picture.reset(new TPicture);
    picture->SetSourceFile(bytes);
    picture->format = type->e3_type;
    picture->name.Set(Wide(from.name).c_str());
    return picture;
}
