#include "ModelBuilder.h"

#include "ClipKeys.h"
#include "Graph/E3GCTreeWalk.h"
#include "Scene/E3GCExport.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <string>

namespace
{

constexpr int COLORS[] = {e3_PARAM_AMBIENT, e3_PARAM_DIFFUSE};
constexpr int NUMBERS[] = {e3_PARAM_REFLECTION, e3_PARAM_REFRACTIONINDEX, e3_PARAM_METALNESS,
                           e3_PARAM_ROUGHNESS, e3_PARAM_ALPHACUTOFF};

const e3_GUID PICTUREFORMATS[] = {IID_FT_JPG, IID_FT_PNG}; // that all programs know

// Model files have cameras and lights that look along -z, with y upwards.
MATRIX3D GetFrame(const POINT3D& eye, POINT3D forward, POINT3D up)
{
    forward.Normalize();
    POINT3D side = Cross(forward, up);
    if (side.Length() < 1e-6f)
        side = std::fabs(forward.z) < 0.9f ? Cross(forward, {0, 0, 1}) : POINT3D{1, 0, 0};
    side.Normalize();
    up = Cross(side, forward);
    const float rows[] = {side.x,     side.y,     side.z,     up.x,  up.y,  up.z,
                          -forward.x, -forward.y, -forward.z, eye.x, eye.y, eye.z};
    return MATRIX3D(rows, 12);
}

// As lines have it: they aren't lit.
bool HasColor(const e3_MATERIAL* material, const POINT3D& color)
{
    const auto* const own = static_cast<const MATERIAL3D*>(material);
    return own && color == (own->diffuse == POINT3D() ? own->emissive : own->diffuse);
}

// Of a controller that takes the children along. Its way is part of the node's matrix, where it
// wouldn't go straight from key to key.
POINT3D GetPivot(e3_NODE& node)
{
    auto* const control = static_cast<e3_CONTROL*>(node.GetController(e3_PROP_TRANSFORM));
    POINT3D pivot;
    if (control && control->GetFlags() & e3_CONTROL_PIVOTCHILDREN)
        control->GetPivotPoint(&pivot);
    return pivot;
}

// By its bones, which turn its faces inside out.
bool IsMirrored(e3_SKIN& skin)
{
    e3_NODE* bone = nullptr;
    skin.GetBoneAndWeight(0, 0, &bone, nullptr);
    if (!bone || !bone->restMatrix)
        return false;
    MATRIX3D world;
    bone->GetWorldMatrix(&world, 0);
    return world.IsFlipped() != bone->restMatrix->IsFlipped();
}

} // namespace

ModelBuilder::ModelBuilder(TSCENE3D& scene, const std::wstring& file,
                           std::list<FileReplacement>* pictureFiles, bool moves,
                           e3_CONTEXT* context)
    : scene(scene), embedsPictures(!pictureFiles), moves(moves), context(context)
{
    model.unit = scene.unitScale;
    if (!embedsPictures && !file.empty())
        SavePictures(file, pictureFiles);
    WalkTree(&scene, [&](e3_NODE* node) { return AddNode(node); });
    if (moves)
        AddClips();
    for (e3_NODE* const node : e3Each<e3_NODE>(scene.nodeList))
        if (const auto place = nodes.find(node); place != nodes.end() && node->object)
            AddObject(place->second.object, node);
    std::erase_if(model.clips,
                  [](const MODELCLIP& clip) { return clip.tracks.empty() && clip.blends.empty(); });
    model.cameras = cameras;
    model.lights = lights;
}

// --- Nodes

MODELNODE& ModelBuilder::AddChild(uint32_t parent, const MATRIX3D& matrix)
{
    MODELNODE& node = model.nodes.emplace_back();
    node.parent = parent;
    node.matrix = matrix;
    return node;
}

// The node itself will do for what already stands as files have it.
MODELNODE& ModelBuilder::AddView(uint32_t place, const MATRIX3D& frame)
{
    constexpr double EQUAL = 1e-6;
    return frame.IsIdentity(EQUAL) ? model.nodes[place] : AddChild(place, frame);
}

bool ModelBuilder::AddNode(e3_NODE* node)
{
    const bool isTop = node == &scene;
    if (!isTop && node->flags & (e3_FLAG_NOTSAVED | e3_FLAG_AUXILIARY))
        return false; // such as the view's own camera
    const auto number = uint32_t(model.nodes.size());
    PLACE& place = nodes[node] = {number, number, number};
    if (isTop) {
        AddChild(MODEL_NONE, MATRIX3D());
        return true;
    }
    const POINT3D pivot = moves ? GetPivot(*node) : POINT3D();
    MATRIX3D local, matrix, offset;
    node->GetMatrix(&local, false);
    offset.SetTranslate(pivot);
    matrix.SetMul(offset, local);
    AddChild(nodes[node->parent].node, matrix).name = Keep(e3Narrow(node->name.GetBuffer()));
    if (pivot != POINT3D()) {
        place.node = place.object = uint32_t(model.nodes.size());
        offset.SetTranslate(-pivot);
        AddChild(number, offset);
    }
    if (node->extraMatrix) {
        place.object = uint32_t(model.nodes.size());
        AddChild(place.node, *node->extraMatrix);
    }
    return true;
}

void ModelBuilder::AddObject(uint32_t place, e3_NODE* node)
{
    e3_OBJECT* const object = node->object;
    if (object->IsTypeOf(e3_TYPE_RENDERABLE)) {
        const uint32_t mesh = model.nodes[place].mesh = AddMesh(node);
        const auto [first, last] = blends.equal_range(mesh);
        for (auto blend = first; blend != last; ++blend) {
            blend->second.record.node = place;
            model.clips[blend->second.clip].blends.push_back(blend->second.record);
        }
    } else if (const auto* const camera = dynamic_cast<CAMERA3D*>(object)) {
        MODELCAMERA record;
        record.target = {0, 0, -1};
        record.up = {0, 1, 0};
        record.fov = camera->fov;
        record.aspect = camera->aspect;
        record.zoom = camera->ortho ? camera->zoom : 0;
        AddView(place, GetFrame(camera->origin, camera->target - camera->origin,
                                camera->up - camera->origin))
            .camera = uint32_t(cameras.size());
        cameras.push_back(record);
    } else if (const auto* const light = dynamic_cast<LIGHT3D*>(object)) {
        MODELLIGHT record;
        record.type = light->type;
        record.direction = {0, 0, -1};
        record.color = light->color * light->multiplier;
        record.innerCone = light->innerCone;
        record.outerCone = light->outerCone;
        const POINT3D direction = light->type == LIGHT_POINT ? record.direction : light->direction;
        AddView(place, GetFrame(light->position, direction, {0, 1, 0})).light =
            uint32_t(lights.size());
        lights.push_back(record);
    }
}

// --- Meshes

uint32_t ModelBuilder::AddMesh(e3_NODE* node)
{
    e3_OBJECT* object = node->object;
    // 1 also if it is no number.
    const float opacity = node->opacity < 1 ? std::max(node->opacity, 0.f) : 1;
    const auto [known, isNew] = meshes.try_emplace({object, opacity}, MODEL_NONE);
    if (!isNew)
        return known->second;
    MODELMESH result;
    result.name = Keep(e3Narrow(object->name.GetBuffer()));
    auto* const skin = moves ? dynamic_cast<e3_SKIN*>(object) : nullptr;
    if (skin)
        result.bones = GetBones(node, *skin);
    const bool isAtRest = !result.bones.empty();
    const e3_PTR<TOBJ3D> mesh(dynamic_cast<TOBJ3D*>(
        (isAtRest ? skin->GetSource(0) : object)->EvaluateMesh(e3_CLONE_SELF, context)));
    if (!mesh)
        return MODEL_NONE;
    e3Need(mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES |
                                         e3_CACHE_VERTEXNORMALS,
                                     nullptr, nullptr, context) != E3_OUTOFMEMORY);
    result.points.elements = {mesh->points, mesh->pointcount};
    if (isAtRest && skin->GetRestPoints().size() == mesh->pointcount)
        result.points.elements = skin->GetRestPoints();
    AddFaces(result, mesh, opacity);
    if (isAtRest && !mesh->normalpoints && IsMirrored(*skin)) { // they are made from the faces
        std::vector<POINT3D> normals;
        for (const POINT3D& normal : result.normals.elements)
            normals.push_back(normal * -1);
        result.normals.elements = Keep(std::move(normals));
    }
    AddLines(result, mesh, opacity);
    if (!mesh->tricount && !mesh->linecount)
        AddPointLooks(result, mesh, opacity);
    if (moves)
        AddShapes(result, mesh);
    Keep(e3_PTR<TOBJ3D>(mesh)); // until the model is written
    known->second = uint32_t(model.meshes.size());
    model.meshes.push_back(result);
    return known->second;
}

// Faces leave as the triangles in which they are drawn.
void ModelBuilder::AddFaces(MODELMESH& result, TOBJ3D* mesh, float opacity)
{
    if (!mesh->tricount || !mesh->tris)
        return;
    const auto corners = [&](const auto& get) -> std::span<const uint32_t> {
        std::vector<uint32_t> all;
        all.reserve(3 * size_t(mesh->tricount));
        for (uint32_t triangle = 0; triangle < mesh->tricount; ++triangle)
            for (int k = 0; k < 3; ++k)
                all.push_back(get(triangle, k));
        return Keep(std::move(all));
    };
    // The list of a face may be missing.
    const auto fromLists = [&](const e3_FACE* lists) {
        return corners([=](uint32_t triangle, int k) {
            const e3_FACE list = lists[mesh->tris[triangle].face];
            return list ? list[mesh->GetTriCorner(triangle, k)] : 0;
        });
    };
    result.sizes = Keep(std::vector<uint32_t>{3});
    result.points.corners = corners([&](uint32_t t, int k) { return mesh->GetTriPoint(t, k); });
    if (mesh->rverts && mesh->vnormals) {
        result.normals.elements = {mesh->vnormals.get(), mesh->vncount};
        result.normals.corners = corners([&](uint32_t triangle, int k) {
            return uint32_t(mesh->rverts[mesh->tris[triangle].rv[k]].normal - mesh->vnormals.get());
        });
    }
    for (int channel = 0; mesh->GetItem(uint16_t(e3_ITEM_TEXPOINTS + channel)); ++channel) {
        const MESHITEM* const lists = mesh->GetItem(uint16_t(e3_ITEM_TEXFACES + channel));
        const auto points =
            mesh->GetItem(uint16_t(e3_ITEM_TEXPOINTS + channel))->Elements<POINT2D>();
        if (!lists || points.empty())
            break;
        result.textures.push_back({points, fromLists(lists->Elements<e3_FACE>().data())});
    }
    if (mesh->colorfaces && mesh->colorcount) {
        std::vector<MODELCOLOR> colors(mesh->colorcount);
        for (uint32_t i = 0; i < mesh->colorcount; ++i)
            colors[i] = {mesh->colorpoints[i], mesh->alpha ? mesh->alpha[i] : 1};
        result.colors = {Keep(std::move(colors)), fromLists(mesh->colorfaces)};
    }
    std::vector<uint32_t> used(mesh->facematerials ? mesh->tricount : 1);
    for (uint32_t i = 0; i < used.size(); ++i)
        used[i] = GetMaterial(mesh->GetFaceMaterial(mesh->tris[i].face), opacity);
    result.materials = Keep(std::move(used));
}

void ModelBuilder::AddLines(MODELMESH& result, TOBJ3D* mesh, float opacity)
{
    std::vector<uint32_t> ends, used;
    std::vector<MODELCOLOR> colors;
    bool hasColors = false; // besides those of the materials
    for (uint32_t line = 0; mesh->linecolors && line < mesh->linecount; ++line)
        hasColors |= !HasColor(mesh->GetLineMaterial(line), mesh->linecolors[line]);
    for (uint32_t line = 0; line < mesh->linecount; ++line)
        for (uint32_t k = 1; mesh->lines[line] && k < mesh->GetLineSize(line); ++k) {
            ends.insert(ends.end(), {mesh->lines[line][k - 1], mesh->lines[line][k]});
            used.push_back(GetMaterial(mesh->GetLineMaterial(line), opacity, hasColors));
            if (hasColors)
                colors.push_back({mesh->linecolors[line]});
        }
    result.lineColors = Keep(std::move(colors));
    result.lines = Keep(std::move(ends));
    result.lineMaterials = Keep(std::move(used));
}

// Without faces and lines, each point has its own looks, if any.
void ModelBuilder::AddPointLooks(MODELMESH& result, TOBJ3D* mesh, float opacity)
{
    if (mesh->colorpoints && mesh->colorcount == mesh->pointcount) {
        std::vector<MODELCOLOR> colors(mesh->colorcount);
        for (uint32_t i = 0; i < mesh->colorcount; ++i)
            colors[i].color = mesh->colorpoints[i];
        result.colors.elements = Keep(std::move(colors));
    } else if (mesh->HasLitPoints()) {
        result.normals.elements = {mesh->normalpoints, mesh->pointcount};
    }
    result.materials = Keep(std::vector{
        GetMaterial(mesh->GetFaceMaterial(0), opacity, !result.colors.elements.empty())});
}

// --- What moves

void ModelBuilder::AddClips()
{
    if (scene.activeRange)
        clips.push_back(scene.activeRange);
    for (e3_MAINRANGE* const clip : e3Each<e3_MAINRANGE>(scene.ranges))
        if (clip != scene.activeRange)
            clips.push_back(clip);
    for (e3_MAINRANGE* const clip : clips) {
        MODELCLIP& result = model.clips.emplace_back();
        result.name = Keep(e3Narrow(clip->name.GetBuffer()));
        result.duration = std::max(clip->end, 0.f);
        for (const auto& [node, place] : nodes) {
            NODEKEYS keys = GetNodeKeys(*node, *clip);
            if (!keys.positions.empty())
                result.tracks.push_back({place.moving, Keep(std::move(keys.positions)),
                                         Keep(std::move(keys.rotations)),
                                         Keep(std::move(keys.scales))});
        }
        std::ranges::sort(result.tracks, {}, &MODELTRACKS::node);
    }
}

// In files a skin's node doesn't move it. So there are bones only for a skin that stands where its
// rest pose is, and none when one of them isn't saved.
std::vector<MODELBONE> ModelBuilder::GetBones(e3_NODE* node, e3_SKIN& skin)
{
    constexpr double EQUAL = 1e-4;
    constexpr float LEAST = 1e-4f;
    MATRIX3D rest, world;
    skin.GetSkinnedObjectRestMatrix(&rest);
    node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    if (!world.Equal(rest, EQUAL))
        return {};

    std::map<e3_NODE*, std::vector<MODELWEIGHT>> weights;
    std::vector<MODELWEIGHT> still; // with the skin's own node
    for (uint32_t point = 0; point < skin.GetRestPointsCount(); ++point) {
        float left = 1;
        for (int i = 0; i < skin.GetBoneInfluencesCount(point); ++i) {
            e3_NODE* bone = nullptr;
            float weight = 0;
            skin.GetBoneAndWeight(point, i, &bone, &weight);
            if (!bone || !skin.IsInfluencing(bone))
                continue;
            weights[bone].push_back({point, weight});
            left -= weight;
        }
        if (left > LEAST)
            still.push_back({point, left});
    }
    if (!weights.empty() && !still.empty())
        weights[node] = std::move(still);
    std::vector<MODELBONE> bones;
    for (auto& [bone, list] : weights) {
        const auto found = nodes.find(bone);
        if (found == nodes.end() || (bone != node && !bone->restMatrix))
            return {};
        MODELBONE& result = bones.emplace_back();
        result.node = found->second.object;
        if (bone != node)
            result.toBone.SetM1(rest, *bone->restMatrix);
        result.weights = Keep(std::move(list));
    }
    std::ranges::sort(bones, {}, &MODELBONE::node);
    return bones;
}

void ModelBuilder::AddShapes(MODELMESH& result, TOBJ3D* mesh)
{
    std::vector<std::vector<float>> times;
    std::vector<POINTS> poses;
    for (e3_MAINRANGE* const clip : clips) {
        POSES added = GetPoses(*mesh, *clip);
        times.push_back(std::move(added.times));
        std::ranges::move(added.points, std::back_inserter(poses));
    }
    if (poses.empty())
        return;
    MIXTURES mixtures =
        FindShapes({mesh->points, mesh->points + mesh->pointcount}, std::move(poses));
    for (POINTS& shape : mixtures.shapes)
        result.shapes.push_back({Keep(std::move(shape))});
    auto pose = mixtures.weights.begin();
    for (size_t clip = 0; clip < clips.size(); ++clip) {
        std::vector<float> weights;
        for (size_t i = 0; i < times[clip].size(); ++i, ++pose)
            weights.insert(weights.end(), pose->begin(), pose->end());
        if (!weights.empty())
            blends.emplace(
                uint32_t(model.meshes.size()),
                BLENDS{clip, {0, Keep(std::move(times[clip])), Keep(std::move(weights))}});
    }
}

// --- Materials

// White ones are for lines and points with colours of their own, by which files multiply it.
uint32_t ModelBuilder::GetMaterial(e3_MATERIAL* material, float opacity, bool isWhite)
{
    const auto [place, isNew] =
        materials.try_emplace({material, opacity, isWhite}, uint32_t(materials.size()));
    if (!isNew)
        return place->second;
    auto* const from = static_cast<MATERIAL3D*>(material);
    MODELMATERIAL& result = model.materials.emplace_back();
    if (!from)
        return place->second;
    result.name = Keep(e3Narrow(from->name.GetBuffer()));
    std::vector<MODELVALUE> values;
    for (const int color : COLORS)
        values.push_back({color, isWhite ? POINT3D(1, 1, 1) : e3GetPoint(from, color)});
    // Where a surface glows only its picture knows, which may be missing.
    const MATERIALMAP& glow = from->maps[MAP_EMISSION];
    const bool isDark = glow.fileName.Length() && (!glow.picture || !glow.picture->header);
    values.push_back({e3_PARAM_EMISSIVE, isDark || isWhite ? POINT3D() : from->emissive});
    // Most formats know no strength of highlights besides their colour.
    values.push_back({e3_PARAM_SPECULAR, e3GetPoint(from, e3_PARAM_SPECULAR) *
                                             e3GetFloat(from, e3_PARAM_SPECULARSTRENGTH)});
    values.push_back({e3_PARAM_PHONG, {float(GlossinessToPhong(from->glossiness)), 0, 0}});
    for (const int number : NUMBERS)
        values.push_back({number, {e3GetFloat(from, number), 0, 0}});
    values.push_back(
        {e3_PARAM_MATERIALOPACITY, {e3GetFloat(from, e3_PARAM_MATERIALOPACITY) * opacity, 0, 0}});
    result.values = Keep(std::move(values));
    // The scene may show the alpha of all pictures.
    result.usesTextureAlpha = from->options & MATERIAL_OPTION_TEXTUREALPHA ||
                              (from->transparent && !from->maps[MAP_OPACITY].picture);
    result.isOneSided = from->IsOneSided();
    std::vector<MODELMAP> maps;
    for (int i = 0; i < MAP_COUNT; ++i) {
        const MATERIALMAP& map = from->maps[i];
        // Other models have no place for the packed ones.
        if (!map.picture || (!map.picture->header && !(embedsPictures && map.picture->source)))
            continue;
        MODELMAP& record = maps.emplace_back(MODELMAP{i, GetPicture(map.picture), map.flags});
        std::copy_n(&map.matrix[0][0], 6, &record.matrix[0][0]);
        record.channel = i < MAP_NORMAL ? 0 : map.source;
        record.amount = map.amount;
    }
    result.maps = Keep(std::move(maps));
    return place->second;
}

uint32_t ModelBuilder::GetPicture(TPicture* picture)
{
    const auto [place, isNew] = pictures.try_emplace(picture, uint32_t(pictures.size()));
    if (isNew) {
        MODELPICTURE& result = model.pictures.emplace_back();
        if (embedsPictures) {
            result.bytes = Keep(Encode(picture));
            // A packed one that is damaged has never been seen.
            lacksPicture |= result.bytes.empty() && picture->header;
        } else if (picture->saveRecord && picture->saveRecord->reference.wide) {
            result.name = Keep(e3Narrow(picture->saveRecord->reference.wide));
        }
    }
    return place->second;
}

// As it came, if models can hold that, else as PNG. Empty when that fails.
std::vector<char> ModelBuilder::Encode(TPicture* picture)
{
    const bool isKnown = std::ranges::count(PICTUREFORMATS, picture->format);
    e3_PTR<e3_STREAM> stream = isKnown ? picture->OpenSource() : nullptr;
    if (!stream) {
        e3_PTR<TPicture> pixels = e3Share(picture);
        if (!picture->header) {
            pixels.reset(new TPicture);
            picture->source->Seek(0, e3_SEEK_START);
            pixels->LoadEx(picture->source, &picture->format, context);
        }
        stream.reset(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
        if (!stream || !pixels->SaveEx(stream, &IID_FT_PNG, context, -1))
            return {};
    }
    std::vector<char> bytes(stream->GetSize());
    stream->Seek(0, e3_SEEK_START);
    const bool isWhole = stream->Read(bytes.data(), int(bytes.size())) == int(bytes.size());
    return isWhole ? bytes : std::vector<char>();
}

void ModelBuilder::SavePictures(const std::wstring& file, std::list<FileReplacement>* files)
{
    const e3_PTR<e3_COLLECTION> list(scene.GetPicturesList(nullptr, 0));
    const e3_PTR<e3_CONTEXT> own(context ? nullptr : api->CreateContext(0, 0));
    e3_SAVE_PICTURES request;
    request.pictures = list;
    request.arena = arena;
    request.format = IID_FT_PNG; // keeps the alpha channel
    request.linkFormats = PICTUREFORMATS;
    request.linkCount = std::size(PICTUREFORMATS);
    request.flags = SPF_WIDE | SPF_OUTPUTISFILE | SPF_CONVERTALL;
    request.output = file.c_str();
    request.waiting = files;
    if (list)
        scene.StdSavePictures2(&request, context ? context : own.get(), nullptr, nullptr, 0);
}
