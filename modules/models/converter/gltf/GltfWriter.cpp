#include "GltfWriter.h"

#include "Export.h"
#include "Faces.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCMaterial.h"
#include "LinearColor.h"
#include "Matrix.h"
#include "Roughness.h"
#include "Vertices.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <map>
#include <numbers>
#include <set>
#include <span>
#include <utility>
#include <vector>

namespace
{

// --- JSON

using FIELDS = std::vector<std::pair<const char*, std::string>>; // empty ones are left out

std::string Number(uint32_t value) { return std::to_string(value); }

std::string Number(float value)
{
    char text[32];
    return {text, std::to_chars(text, std::end(text), std::isfinite(value) ? value : 0).ptr};
}

// Floats are coarse where maps lie.
std::string Number(double value)
{
    char text[32];
    return std::abs(value) > FAR && std::isfinite(value)
               ? std::string(text, std::to_chars(text, std::end(text), value).ptr)
               : Number(float(value));
}

std::string Text(std::string_view text)
{
    std::string quoted = "\"";
    for (const char letter : text) {
        if (letter == '"' || letter == '\\')
            quoted += '\\';
        quoted += uint8_t(letter) < ' ' ? ' ' : letter;
    }
    return quoted + '"';
}

std::string Array(const std::vector<std::string>& items)
{
    std::string text;
    for (const std::string& item : items)
        text += (text.empty() ? "[" : ",") + item;
    return text.empty() ? text : text + ']';
}

std::string Object(const FIELDS& fields)
{
    std::string text = "{";
    for (const auto& [name, value] : fields)
        if (!value.empty())
            text += (text.size() > 1 ? ",\"" : "\"") + std::string(name) + "\":" + value;
    return text + '}';
}

template<class Numbers> std::string List(const Numbers& numbers)
{
    std::vector<std::string> items;
    for (const auto number : numbers)
        items.push_back(Number(number));
    return Array(items);
}

std::array<float, 3> Limited(const POINT3D& color)
{
    return {std::clamp(color.x, 0.f, 1.f), std::clamp(color.y, 0.f, 1.f),
            std::clamp(color.z, 0.f, 1.f)};
}

std::string Color(const POINT3D& color) { return List(Limited(color)); }

// --- The file

template<size_t Size> using ROW = std::array<float, Size>;

ROW<3> Row(const POINT3D& p) { return {p.x, p.y, p.z}; }

// The numbers of a matrix lie as here, because points are columns there.
ROW<16> Row(const MATRIX3D& matrix)
{
    ROW<16> row;
    for (int i = 0; i < 16; ++i)
        row[i] = float(matrix.m[i / 4][i % 4]);
    return row;
}

constexpr size_t GROUP = 4; // bones
constexpr const char* GROUPS[][2] = {{"JOINTS_0", "WEIGHTS_0"},
                                     {"JOINTS_1", "WEIGHTS_1"},
                                     {"JOINTS_2", "WEIGHTS_2"},
                                     {"JOINTS_3", "WEIGHTS_3"}};

// The bones of a point by their weights, the strongest first.
using INFLUENCES = std::vector<std::pair<float, uint16_t>>;

// Of all points; none without bones.
std::vector<INFLUENCES> GetInfluences(const MODELMESH& mesh)
{
    std::vector<INFLUENCES> points(mesh.bones.empty() ? 0 : mesh.points.elements.size());
    for (size_t bone = 0; bone < mesh.bones.size(); ++bone)
        for (const MODELWEIGHT& weight : mesh.bones[bone].weights)
            if (weight.weight > 0)
                points[weight.point].emplace_back(weight.weight, uint16_t(bone));
    for (INFLUENCES& influences : points) {
        std::ranges::sort(influences, std::greater());
        influences.resize(std::min(influences.size(), std::size(GROUPS) * GROUP));
        float sum = 0;
        for (const auto& [weight, bone] : influences)
            sum += weight;
        for (auto& [weight, bone] : influences)
            weight /= sum;
    }
    return points;
}

class GLTF
{
public:
    explicit GLTF(const MODEL& model) : model(model) {}

    std::string Write();

private:
    enum COMPONENT : int { WORDS = 5123, LONGS = 5125, FLOATS = 5126 };

    std::string AddView(const void* data, size_t size);
    std::string AddAccessor(const void* data, size_t size, COMPONENT type, size_t count,
                            size_t width, const FIELDS& limits = {});
    template<size_t Size> std::string AddRows(const std::vector<ROW<Size>>& rows);

    std::string AddTexture(const MODELMATERIAL& from, int kind, const char* amount = nullptr);
    void AddMaterial(const MODELMATERIAL& from);
    std::string AddVertices(const PART& part, int place, const auto& get);
    std::string AddAttributes(const MODELMESH& from, const PART& part,
                              const std::vector<INFLUENCES>& influences);
    std::string AddShapes(const MODELMESH& from, const PART& part);
    void AddMesh(const MODELMESH& from);
    void AddWeights(FIELDS& attributes, const PART& part,
                    const std::vector<INFLUENCES>& influences);
    std::string AddSkin(const MODELMESH& from);
    void AddCamera(const MODELCAMERA& from);
    void AddLight(const MODELLIGHT& from);
    void AddNodes();
    void AddClip(const MODELCLIP& from);

    const MODEL& model;
    std::string bytes;
    std::vector<std::string> views, accessors, images, samplers, textures, materials, meshes, skins,
        cameras, lights, nodes, clips;
    std::set<std::string> extensions;
    std::map<uint32_t, std::string> imageNumbers;      // by picture
    std::map<std::string, std::string> textureNumbers; // of samplers, too, by what they are
    std::vector<FIELDS> meshFields;                    // of the nodes that have the mesh
    std::map<std::vector<ROW<1>>, std::string> times;  // mostly all keys have the same
};

std::string GLTF::AddView(const void* data, size_t size)
{
    views.push_back(Object({{"buffer", "0"},
                            {"byteOffset", std::to_string(bytes.size())},
                            {"byteLength", std::to_string(size)}}));
    bytes.append(static_cast<const char*>(data), size);
    bytes.resize(bytes.size() + -bytes.size() % 4);
    return std::to_string(views.size() - 1);
}

std::string GLTF::AddAccessor(const void* data, size_t size, COMPONENT type, size_t count,
                              size_t width, const FIELDS& limits)
{
    FIELDS fields = {{"bufferView", AddView(data, size)},
                     {"componentType", std::to_string(type)},
                     {"count", std::to_string(count)},
                     {"type", width == 1    ? "\"SCALAR\""
                              : width == 16 ? "\"MAT4\""
                                            : "\"VEC" + std::to_string(width) + '"'}};
    fields.insert(fields.end(), limits.begin(), limits.end());
    accessors.push_back(Object(fields));
    return std::to_string(accessors.size() - 1);
}

template<size_t Size> std::string GLTF::AddRows(const std::vector<ROW<Size>>& rows)
{
    ROW<Size> least = rows.at(0), most = rows[0];
    for (const ROW<Size>& row : rows)
        for (size_t i = 0; i < Size; ++i) {
            least[i] = std::min(least[i], row[i]);
            most[i] = std::max(most[i], row[i]);
        }
    return AddAccessor(rows.data(), rows.size() * sizeof rows[0], FLOATS, rows.size(), Size,
                       {{"min", List(least)}, {"max", List(most)}});
}

// --- Materials

// How a map lies by the texture points of the file, which lie by the first one of the material (see
// GetTexturePoints). Empty when that is the same. Texture points go down there.
std::string GetTransform(const MODELMAP& map, const MODELMAP& first)
{
    const auto toColumns = [](const MODELMAP& map) {
        const auto& [u, v, place] = map.matrix;
        return aiMatrix3x3(u[0], v[0], place[0], u[1], v[1], place[1], 0, 0, 1);
    };
    if (std::ranges::equal(std::span(map.matrix[0], 6), std::span(first.matrix[0], 6)))
        return {};
    const aiMatrix3x3 way = toColumns(map) * toColumns(first).Inverse();
    const float angle = std::atan2(way.b1, way.a1), sine = std::sin(angle),
                cosine = std::cos(angle), v = cosine * way.b2 - sine * way.a2;
    return Object({{"offset", List(std::array{way.a3 - sine * v, 1 - cosine * v - way.b3})},
                   {"rotation", Number(angle)},
                   {"scale", List(std::array{std::hypot(way.a1, way.b1), v})}});
}

// A use of the material's picture of this kind; empty when it has none.
std::string GLTF::AddTexture(const MODELMATERIAL& from, int kind, const char* amount)
{
    constexpr const char *CLAMP = "33071", *REPEAT = "10497", *LINEAR = "9729",
                         *LINEARMIPMAPS = "9987";
    const auto map = std::ranges::find(from.maps, kind, &MODELMAP::map);
    if (map == from.maps.end() || model.pictures[map->picture].bytes.empty() ||
        map->channel >= MOSTTEXTURES)
        return {};
    const MODELPICTURE& picture = model.pictures[map->picture];
    const auto [image, isNew] = imageNumbers.try_emplace(map->picture);
    if (isNew) {
        image->second = std::to_string(images.size());
        const bool isPng = picture.bytes.size() > 1 && picture.bytes[1] == 'P';
        images.push_back(
            Object({{"bufferView", AddView(picture.bytes.data(), picture.bytes.size())},
                    {"mimeType", isPng ? "\"image/png\"" : "\"image/jpeg\""}}));
    }
    // Programs load a picture once for each texture.
    const auto add = [&](std::vector<std::string>& list, const std::string& item) {
        const auto [number, isNew] = textureNumbers.try_emplace(item, std::to_string(list.size()));
        if (isNew)
            list.push_back(item);
        return number->second;
    };
    const std::string sampler =
        add(samplers, Object({{"magFilter", LINEAR},
                              {"minFilter", LINEARMIPMAPS},
                              {"wrapS", map->flags & MAPFLAG_CLAMPU ? CLAMP : REPEAT},
                              {"wrapT", map->flags & MAPFLAG_CLAMPV ? CLAMP : REPEAT}}));
    FIELDS fields = {
        {"index", add(textures, Object({{"source", image->second}, {"sampler", sampler}}))},
        {"texCoord", map->channel ? Number(map->channel) : ""}};
    if (amount)
        fields.emplace_back(amount, Number(map->amount));
    const std::string transform = GetTransform(*map, map->channel ? MODELMAP() : from.maps[0]);
    if (!transform.empty()) {
        extensions.insert("\"KHR_texture_transform\"");
        fields.emplace_back("extensions", Object({{"KHR_texture_transform", transform}}));
    }
    return Object(fields);
}

void GLTF::AddMaterial(const MODELMATERIAL& from)
{
    const auto get = [&](int parameter, const POINT3D& defaultValue) {
        const auto value = std::ranges::find(from.values, parameter, &MODELVALUE::parameter);
        return value == from.values.end() ? defaultValue : value->value;
    };
    // There a picture is multiplied by the colour, which ours mostly cover.
    const auto cover = std::ranges::find(from.maps, int(MAP_DIFFUSE), &MODELMAP::map);
    const bool isCovered = cover != from.maps.end() && !(cover->flags & MAPFLAG_MODULATE);
    const POINT3D diffuse =
        isCovered ? POINT3D(1, 1, 1) : ToLight(get(e3_PARAM_DIFFUSE, {1, 1, 1}));
    const float opacity = get(e3_PARAM_MATERIALOPACITY, {1, 0, 0}).x;

    const float cutoff = get(e3_PARAM_ALPHACUTOFF, {-1, 0, 0}).x;
    const bool isClear = opacity < 1 || from.usesTextureAlpha;
    const bool isMasked = opacity >= 1 && from.usesTextureAlpha && cutoff >= 0;

    const std::string picture = AddTexture(from, MAP_DIFFUSE);
    const POINT3D emissive = get(e3_PARAM_EMISSIVE, {});
    std::string glow = AddTexture(from, MAP_EMISSION);
    if (glow.empty() && emissive != POINT3D()) // ours shines through the other
        glow = picture;

    // Without a picture, many programs show what only glows black.
    const POINT3D specular = get(e3_PARAM_SPECULAR, {});
    const bool isUnlit =
        diffuse == POINT3D() && specular == POINT3D() && emissive != POINT3D() && glow.empty();
    const auto [red, green, blue] = Limited(isUnlit ? ToLight(emissive) : diffuse);
    const std::string color = List(std::array{red, green, blue, opacity});

    // Programs that know the extension get the highlights themselves, all others a surface that has
    // such ones.
    const float glossiness = 1 - ToRoughness(get(e3_PARAM_PHONG, {}).x);
    const auto mirror = std::ranges::find(from.maps, int(MAP_SPECULAR), &MODELMAP::map);
    const bool hasMetal = mirror != from.maps.end() && mirror->flags & MAPFLAG_METAL;
    const std::string highlights =
        Object({{"diffuseFactor", color},
                {"diffuseTexture", picture},
                {"specularFactor", Color(ToLight(specular))},
                {"glossinessFactor", Number(glossiness)},
                {"specularGlossinessTexture", hasMetal ? AddTexture(from, MAP_SPECULAR) : ""}});
    float roughness = get(e3_PARAM_ROUGHNESS, {1, 0, 0}).x;
    const bool isKnown = roughness >= 0; // as glTF tells it
    if (!isKnown)
        roughness = specular == POINT3D() ? 1 : 1 - glossiness;
    std::string extension;
    if (isUnlit || !isKnown) {
        const char* const name =
            isUnlit ? "KHR_materials_unlit" : "KHR_materials_pbrSpecularGlossiness";
        extension = Object({{name, isUnlit ? "{}" : highlights}});
        extensions.insert(Text(name));
    }
    const std::string surface =
        Object({{"baseColorFactor", color},
                {"baseColorTexture", picture},
                {"metallicFactor", Number(isKnown ? get(e3_PARAM_METALNESS, {}).x : 0)},
                {"roughnessFactor", Number(roughness)},
                {"metallicRoughnessTexture", isKnown ? AddTexture(from, MAP_METAL) : ""}});
    materials.push_back(Object({{"name", Text(from.name)},
                                {"pbrMetallicRoughness", surface},
                                {"emissiveFactor", isUnlit ? "" : Color(ToLight(emissive))},
                                {"emissiveTexture", glow},
                                {"alphaMode", isMasked  ? "\"MASK\""
                                              : isClear ? "\"BLEND\""
                                                        : ""},
                                {"alphaCutoff", isMasked ? Number(cutoff) : ""},
                                {"doubleSided", from.isOneSided ? "" : "true"},
                                {"normalTexture", AddTexture(from, MAP_NORMAL, "scale")},
                                {"occlusionTexture", AddTexture(from, MAP_OCCLUSION, "strength")},
                                {"extensions", extension}}));
}

// --- Meshes

// A row for each vertex of the part, which get makes from the number of the vertex's element.
std::string GLTF::AddVertices(const PART& part, int place, const auto& get)
{
    std::vector<decltype(get(0))> rows;
    rows.reserve(part.vertices.size());
    for (const CORNER& vertex : part.vertices)
        rows.push_back(get(vertex[place]));
    return AddRows(rows);
}

std::string GLTF::AddAttributes(const MODELMESH& from, const PART& part,
                                const std::vector<INFLUENCES>& influences)
{
    constexpr const char* TEXTURES[] = {"TEXCOORD_0", "TEXCOORD_1", "TEXCOORD_2"};
    FIELDS fields;
    const auto add = [&](const char* name, int place, const auto& get) {
        fields.emplace_back(name, AddVertices(part, place, get));
    };
    add("POSITION", CORNER_POINT, [&](uint32_t i) { return Row(from.points.elements[i]); });
    if (part.size != 2 && !from.normals.elements.empty())
        add("NORMAL", CORNER_NORMAL, [&](uint32_t i) { return Row(from.normals.elements[i]); });
    if (!part.colors.empty())
        add("COLOR_0", CORNER_COLOR, [&](uint32_t i) {
            const auto& [color, alpha] = part.colors[i];
            const auto [red, green, blue] = Limited(ToLight(color));
            return ROW<4>{red, green, blue, std::clamp(alpha, 0.f, 1.f)};
        });
    for (size_t n = 0; part.IsSurface() && n < CountTextures(from); ++n) {
        std::vector<ROW<2>> rows;
        for (const POINT2D& point : GetTexturePoints(model, from, part, n))
            rows.push_back({point.x, 1 - point.y});
        fields.emplace_back(TEXTURES[n], AddRows(rows));
    }
    AddWeights(fields, part, influences);
    return Object(fields);
}

std::string GLTF::AddShapes(const MODELMESH& from, const PART& part)
{
    std::vector<std::string> shapes;
    for (const MODELSHAPE& shape : from.shapes) {
        const auto way = [&](uint32_t i) { return Row(shape.points[i] - from.points.elements[i]); };
        shapes.push_back(Object({{"POSITION", AddVertices(part, CORNER_POINT, way)}}));
    }
    return Array(shapes);
}

void GLTF::AddMesh(const MODELMESH& from)
{
    const std::vector<INFLUENCES> influences = GetInfluences(from);
    constexpr const char* MODES[] = {"", "0", "1", "4"}; // by the size of faces
    std::vector<std::string> primitives;
    for (const PART& part : SplitMesh(from))
        primitives.push_back(Object(
            {{"attributes", AddAttributes(from, part, influences)},
             {"targets", AddShapes(from, part)},
             {"indices", AddAccessor(part.indices.data(), part.indices.size() * sizeof(uint32_t),
                                     LONGS, part.indices.size(), 1)},
             {"material", std::to_string(part.material)},
             {"mode", MODES[part.size]}}));
    FIELDS& fields = meshFields.emplace_back();
    if (primitives.empty())
        return;
    fields = {{"mesh", std::to_string(meshes.size())}};
    const std::vector<float> weights(from.shapes.size()); // without them some programs crash
    meshes.push_back(Object({{"name", Text(from.name)},
                             {"primitives", Array(primitives)},
                             {"weights", List(weights)}}));
    if (!from.bones.empty())
        fields.emplace_back("skin", AddSkin(from));
}

// A vertex has its bones in groups: many programs read only the first one.
void GLTF::AddWeights(FIELDS& attributes, const PART& part,
                      const std::vector<INFLUENCES>& influences)
{
    size_t most = 0;
    for (const INFLUENCES& each : influences)
        most = std::max(most, each.size());
    for (size_t first = 0; first < most; first += GROUP) {
        std::vector<std::array<uint16_t, GROUP>> joints(part.vertices.size());
        std::vector<ROW<GROUP>> weights(part.vertices.size());
        for (size_t vertex = 0; vertex < part.vertices.size(); ++vertex) {
            const INFLUENCES& own = influences[part.vertices[vertex][CORNER_POINT]];
            for (size_t i = first; i < std::min(first + GROUP, own.size()); ++i)
                std::tie(weights[vertex][i - first], joints[vertex][i - first]) = own[i];
        }
        const auto& [joint, weight] = GROUPS[first / GROUP];
        attributes.emplace_back(joint, AddAccessor(joints.data(), joints.size() * sizeof joints[0],
                                                   WORDS, joints.size(), GROUP));
        attributes.emplace_back(weight, AddRows(weights));
    }
}

std::string GLTF::AddSkin(const MODELMESH& from)
{
    std::vector<ROW<16>> matrices;
    std::vector<uint32_t> joints;
    for (const MODELBONE& bone : from.bones) {
        matrices.push_back(Row(bone.toBone));
        joints.push_back(bone.node);
    }
    skins.push_back(Object({{"inverseBindMatrices", AddRows(matrices)}, {"joints", List(joints)}}));
    return std::to_string(skins.size() - 1);
}

// --- Nodes

void GLTF::AddCamera(const MODELCAMERA& from)
{
    constexpr const char *NEAREST = "0.01", *FARTHEST = "100000"; // the engine finds them itself
    const float aspect = from.aspect > 0 ? from.aspect : 1;
    if (from.zoom > 0) {
        const std::string lens = Object({{"xmag", Number(1 / from.zoom)},
                                         {"ymag", Number(1 / from.zoom / aspect)},
                                         {"znear", NEAREST},
                                         {"zfar", FARTHEST}});
        cameras.push_back(Object({{"type", "\"orthographic\""}, {"orthographic", lens}}));
        return;
    }
    const float height = 2 * std::atan(std::tan(from.fov / 2) / aspect);
    const std::string lens =
        Object({{"yfov", Number(height)}, {"aspectRatio", Number(aspect)}, {"znear", NEAREST}});
    cameras.push_back(Object({{"type", "\"perspective\""}, {"perspective", lens}}));
}

void GLTF::AddLight(const MODELLIGHT& from)
{
    // There the cones are measured from the middle.
    const float outer = std::clamp(from.outerCone / 2, 0.01f, std::numbers::pi_v<float> / 2);
    const float inner = std::clamp(from.innerCone / 2, 0.f, outer * 0.99f);
    const bool isSpot = from.type == LIGHT_SPOT;
    const std::string cone =
        Object({{"innerConeAngle", Number(inner)}, {"outerConeAngle", Number(outer)}});
    lights.push_back(Object({{"type", isSpot                     ? "\"spot\""
                                      : from.type == LIGHT_POINT ? "\"point\""
                                                                 : "\"directional\""},
                             {"color", Color(from.color)},
                             {"spot", isSpot ? cone : ""}}));
}

void GLTF::AddNodes()
{
    std::vector<std::vector<uint32_t>> children(model.nodes.size());
    for (uint32_t i = 1; i < model.nodes.size(); ++i)
        children[model.nodes[i].parent].push_back(i);
    std::set<uint32_t> moving, bones; // what moves may have no matrix
    for (const MODELCLIP& clip : model.clips)
        for (const MODELTRACKS& tracks : clip.tracks)
            moving.insert(tracks.node);
    for (const MODELMESH& mesh : model.meshes)
        for (const MODELBONE& bone : mesh.bones)
            bones.insert(bone.node);

    const std::vector<aiMatrix4x4> worlds = GetWorlds(model.nodes);
    for (uint32_t i = 0; i < model.nodes.size(); ++i) {
        const MODELNODE& from = model.nodes[i];
        FIELDS fields = {{"name", Text(from.name)}, {"children", List(children[i])}};
        if (from.mesh != MODEL_NONE)
            fields.insert(fields.end(), meshFields[from.mesh].begin(), meshFields[from.mesh].end());
        if (from.camera != MODEL_NONE)
            fields.emplace_back("camera", Number(from.camera));
        if (from.light != MODEL_NONE) {
            const std::string light = Object({{"light", Number(from.light)}});
            fields.emplace_back("extensions", Object({{"KHR_lights_punctual", light}}));
        }
        const aiMatrix4x4 above = i ? worlds[from.parent] : aiMatrix4x4();
        // The node of a skin doesn't move it. But some programs think so: it stands at the origin,
        // where nothing else hangs on it.
        const bool isSkinAlone = from.mesh != MODEL_NONE &&
                                 !model.meshes[from.mesh].bones.empty() && children[i].empty() &&
                                 !moving.contains(i) && !bones.contains(i);
        if (isSkinAlone || moving.contains(i)) {
            aiVector3D scale, position;
            aiQuaternion turn;
            (isSkinAlone ? aiMatrix4x4(above).Inverse() : ToColumns(from.matrix))
                .Decompose(scale, turn, position);
            fields.emplace_back("translation",
                                List(std::array{position.x, position.y, position.z}));
            fields.emplace_back("rotation", List(std::array{turn.x, turn.y, turn.z, turn.w}));
            fields.emplace_back("scale", List(std::array{scale.x, scale.y, scale.z}));
        } else if (Row(from.matrix) != Row(MATRIX3D())) { // some programs fail at one beside a skin
            fields.emplace_back("matrix", List(std::span(from.matrix.m[0], 16)));
        }
        nodes.push_back(Object(fields));
    }
}

// --- Clips

void GLTF::AddClip(const MODELCLIP& from)
{
    std::vector<std::string> channels, tracks;
    float start = 0; // there is no time before 0
    for (const MODELTRACKS& each : from.tracks)
        start = std::min(start, each.positions.empty() ? 0 : each.positions[0].time);
    for (const MODELBLENDS& blends : from.blends)
        start = std::min(start, blends.times.empty() ? 0 : blends.times[0]);
    const auto add = [&](uint32_t node, const char* path, const std::vector<ROW<1>>& keys,
                         const std::string& values) {
        const auto [input, isNew] = times.try_emplace(keys);
        if (isNew)
            input->second = AddRows(keys);
        channels.push_back(
            Object({{"sampler", std::to_string(tracks.size())},
                    {"target", Object({{"node", std::to_string(node)}, {"path", Text(path)}})}}));
        tracks.push_back(Object({{"input", input->second}, {"output", values}}));
    };
    const auto addKeys = [&](uint32_t node, const char* path, std::span<const MODELKEY> keys,
                             const auto& get) {
        std::vector<ROW<1>> when;
        std::vector<decltype(get(keys[0]))> values;
        for (const MODELKEY& key : keys) {
            when.push_back({key.time - start});
            values.push_back(get(key));
        }
        if (!keys.empty())
            add(node, path, when, AddRows(values));
    };
    const auto place = [](const MODELKEY& key) { return ROW<3>{key.x, key.y, key.z}; };
    const auto turn = [](const MODELKEY& key) { // the other way round
        return ROW<4>{-key.x, -key.y, -key.z, key.w};
    };
    for (const MODELTRACKS& each : from.tracks) {
        addKeys(each.node, "translation", each.positions, place);
        addKeys(each.node, "rotation", each.rotations, turn);
        addKeys(each.node, "scale", each.scales, place);
    }
    for (const MODELBLENDS& blends : from.blends) {
        std::vector<ROW<1>> when, weights;
        for (const float time : blends.times)
            when.push_back({time - start});
        for (const float weight : blends.weights)
            weights.push_back({weight});
        if (!weights.empty())
            add(blends.node, "weights", when, AddRows(weights));
    }
    clips.push_back(Object(
        {{"name", Text(from.name)}, {"channels", Array(channels)}, {"samplers", Array(tracks)}}));
}

// --- All together

std::string GLTF::Write()
{
    for (const MODELMATERIAL& material : model.materials)
        AddMaterial(material);
    for (const MODELMESH& mesh : model.meshes)
        AddMesh(mesh);
    for (const MODELCAMERA& camera : model.cameras)
        AddCamera(camera);
    for (const MODELLIGHT& light : model.lights)
        AddLight(light);
    AddNodes();
    for (const MODELCLIP& clip : model.clips)
        AddClip(clip);

    std::string lightList;
    if (!lights.empty()) {
        lightList = Object({{"KHR_lights_punctual", Object({{"lights", Array(lights)}})}});
        extensions.insert("\"KHR_lights_punctual\"");
    }
    const std::string size = Object({{"byteLength", std::to_string(bytes.size())}});
    const std::string asset =
        Object({{"version", "\"2.0\""}, {"generator", Text(GetGenerator(model))}});
    std::string json = Object({{"asset", asset},
                               {"extensionsUsed", Array({extensions.begin(), extensions.end()})},
                               {"extensions", lightList},
                               {"scene", "0"},
                               {"scenes", R"([{"nodes":[0]}])"},
                               {"nodes", Array(nodes)},
                               {"meshes", Array(meshes)},
                               {"skins", Array(skins)},
                               {"animations", Array(clips)},
                               {"cameras", Array(cameras)},
                               {"materials", Array(materials)},
                               {"textures", Array(textures)},
                               {"samplers", Array(samplers)},
                               {"images", Array(images)},
                               {"accessors", Array(accessors)},
                               {"bufferViews", Array(views)},
                               {"buffers", Array({size})}});
    json.resize(json.size() + -json.size() % 4, ' ');

    // Its words are least significant byte first, like this processor's.
    std::string file;
    const auto addWords = [&](std::initializer_list<uint32_t> words) {
        file.append(reinterpret_cast<const char*>(words.begin()), words.size() * sizeof(uint32_t));
    };
    constexpr uint32_t MARK = 0x46546C67, JSON = 0x4E4F534A, BINARY = 0x004E4942;
    constexpr size_t HEADERS = 28;
    addWords(
        {MARK, 2, uint32_t(HEADERS + json.size() + bytes.size()), uint32_t(json.size()), JSON});
    file += json;
    addWords({uint32_t(bytes.size()), BINARY});
    return file += bytes;
}

} // namespace

std::string WriteGltf(const MODEL& model) { return GLTF(model).Write(); }
