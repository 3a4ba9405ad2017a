#include "Animation/E3GCKFtm.h"
#include "Animation/E3GCSkin.h"
#include "Effort.h"
#include "MakeMesh.h"
#include "ModelFixture.h"
#include "TempFolder.h"

#include <cmath>
#include <csignal>
#include <cwchar>
#include <functional>
#include <set>
#include <sstream>
#include <sys/resource.h>

namespace
{

struct WRITECASE {
    const char* ending;
    int mostPictures; // of a model that keeps them
    bool keepsViews;
    bool keepsBones; // and the clips of nodes
};

void PrintTo(const WRITECASE& format, std::ostream* out) { *out << format.ending; }

class WrittenModel : public ModelTest, public testing::WithParamInterface<WRITECASE>
{
protected:
    struct CONTENT {
        BOX3D box;
        uint32_t triangles = 0;
        int pictures = 0, cameras = 0, lights = 0;
    };

    CONTENT GetContent()
    {
        CONTENT content;
        for (TOBJ3D* const mesh : GetMeshes()) {
            mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, nullptr, nullptr);
            content.triangles += mesh->tricount;
        }
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList)) {
            content.cameras += node->CastObject(e3_TYPE_CAMERA) != nullptr;
            content.lights += node->CastObject(e3_TYPE_LIGHT) != nullptr;
        }
        scene->GetBoundingBox(&content.box, nullptr, nullptr, e3_FILTER_RENDERABLES);
        content.pictures = scene->pictures ? scene->pictures->count : 0;
        return content;
    }

    // All that can be seen of each corner and line, as far as the format holds it. Files may have
    // them in another order.
    std::multiset<std::string> GetLook()
    {
        const bool hasColors = GetParam().mostPictures > 0,
                   hasMaterials = GetParam().mostPictures > 1;
        std::multiset<std::string> look;
        const auto tell = [&](const char* what, std::initializer_list<float> numbers) {
            std::ostringstream text;
            text << what;
            for (const float number : numbers)
                text << ' ' << std::round(number * 100) / 100 + 0; // no -0
            return text.str();
        };
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList)) {
            auto* const mesh = static_cast<TOBJ3D*>(node->CastObject(e3_TYPE_MESH));
            if (!mesh)
                continue;
            mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES |
                                          e3_CACHE_VERTEXNORMALS,
                                      nullptr, nullptr, nullptr);
            MATRIX3D world;
            node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
            const auto place = [&](uint32_t point) {
                return world.PointTransform(mesh->points[point]);
            };
            for (uint32_t i = 0; i < mesh->tricount; ++i) {
                const auto getNormal = [&](const auto& get) {
                    const POINT3D first = get(mesh->GetTriPoint(i, 0));
                    return Cross(get(mesh->GetTriPoint(i, 1)) - first,
                                 get(mesh->GetTriPoint(i, 2)) - first)
                        .Normalize();
                };
                const POINT3D flat = getNormal([&](uint32_t point) { return mesh->points[point]; });
                const POINT3D outwards = getNormal(place) * (world.Det() < 0 ? -1.f : 1.f);
                const uint32_t face = mesh->tris[i].face;
                const auto* const material = static_cast<MATERIAL3D*>(mesh->GetFaceMaterial(face));
                const MATERIALMAP& map = material->maps[MAP_DIFFUSE];
                for (int k = 0; k < 3; ++k) {
                    const POINT3D at = place(mesh->GetTriPoint(i, k));
                    const float smooth = Dot(flat, *mesh->rverts[mesh->tris[i].rv[k]].normal);
                    std::string corner = tell(
                        "corner", {at.x, at.y, at.z, outwards.x, outwards.y, outwards.z, smooth});
                    const uint32_t own = mesh->GetTriCorner(i, k);
                    if (hasColors) {
                        const POINT3D color = mesh->colorfaces
                                                  ? mesh->colorpoints[mesh->colorfaces[face][own]]
                                                  : POINT3D(1, 1, 1);
                        corner += tell(" colour", {color.x, color.y, color.z});
                    }
                    if (hasColors && map.picture) {
                        const auto& [u, v] = mesh->texpoints[mesh->texfaces[face][own]];
                        const auto& [a, b, c] = map.matrix;
                        corner += tell(" picture",
                                       {u * a[0] + v * b[0] + c[0], u * a[1] + v * b[1] + c[1]});
                    } else if (hasMaterials) {
                        corner += tell(" material",
                                       {material->diffuse.x, material->diffuse.y,
                                        material->diffuse.z, material->opacity * node->opacity});
                    }
                    look.insert(corner);
                }
            }
            for (uint32_t line = 0; line < mesh->linecount && hasColors; ++line) {
                const POINT3D from = place(mesh->lines[line][0]), to = place(mesh->lines[line][1]);
                const POINT3D own = mesh->linecolors ? mesh->linecolors[line] : POINT3D();
                look.insert(
                    tell("line", {from.x, from.y, from.z, to.x, to.y, to.z, own.x, own.y, own.z}));
            }
        }
        return look;
    }

    // Where the points of all objects are at a time.
    BOX3D GetBounds(float time)
    {
        scene->SetTime(time, 1);
        BOX3D box;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList)) {
            if (!node->CastObject(e3_TYPE_RENDERABLE))
                continue;
            const e3_PTR<e3_MESH> mesh(node->object->EvaluateMesh(e3_CLONE_SELF, nullptr));
            MATRIX3D world;
            node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
            for (uint32_t i = 0; i < mesh->pointcount; ++i)
                box.Add(world.PointTransform(mesh->points[i]));
        }
        return box;
    }

    // Saves the scene as it is at the first time and loads it. Then it moves as before, or stands.
    void ExpectSameMoves(bool moves, const std::vector<float>& times, float tolerance)
    {
        std::vector<BOX3D> before;
        for (const float time : times)
            before.push_back(GetBounds(time));
        EXPECT_GT((before[1].min - before[0].min).Length() +
                      (before[1].max - before[0].max).Length(),
                  2 * tolerance);
        GetBounds(times[0]);
        PassThroughFile();
        for (size_t i = 0; i < times.size(); ++i) {
            const BOX3D now = GetBounds(times[i]), &expected = before[moves ? i : 0];
            EXPECT_NEAR((now.min - expected.min).Length(), 0, tolerance) << times[i];
            EXPECT_NEAR((now.max - expected.max).Length(), 0, tolerance) << times[i];
        }
    }

    // Saves the scene and loads it into a new one.
    void PassThroughFile() { PassThroughFile(GetParam().ending); }
    void PassThroughFile(const std::string& ending)
    {
        const std::string name = "model." + ending;
        const FILETYPE* const type = e3GetFileFormat_ByName(e3Wide(name.c_str()).c_str(), nullptr);
        ASSERT_TRUE(type);
        ASSERT_TRUE(scene->SaveA(folder.File(name).c_str(), &type->e3_type, &context, SAVE_ALL));
        const float unit = scene->unitScale;
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File(name)));
        EXPECT_THAT(context.messages, testing::IsEmpty());
        if (unit > 0 && scene->unitScale <= 0) { // the format has none: it is in millimetres
            MATRIX3D matrix;
            matrix.SetScale(POINT3D(1, 1, 1) * (0.001f / unit));
            for (e3_NODE* node = scene->firstChild; node; node = node->next)
                node->Transform(&matrix, true);
        }
    }

    TempFolder folder;
};

TEST_P(WrittenModel, IsTheSameWhenItComesBack)
{
    for (const char* const file :
         {"glTF2/BoxTextured-glTF-Binary/BoxTextured.glb", "Collada/duck.dae", "OBJ/spider.obj"}) {
        SCOPED_TRACE(file);
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load("/usr/share/assimp/models/" + std::string(file)));
        const CONTENT before = GetContent();
        scene->NewCamera(false, true); // a view's own, which isn't part of the model
        PassThroughFile();
        const CONTENT after = GetContent();
        EXPECT_EQ(after.triangles, before.triangles);
        EXPECT_NEAR((after.box.min - before.box.min).Length(), 0, 1e-3f);
        EXPECT_NEAR((after.box.max - before.box.max).Length(), 0, 1e-3f);
        EXPECT_EQ(after.pictures, before.pictures <= GetParam().mostPictures ? before.pictures : 0);
        EXPECT_EQ(after.cameras, GetParam().keepsViews ? before.cameras : 0);
        EXPECT_EQ(after.lights, GetParam().keepsViews ? before.lights : 0);
    }
}

TEST_P(WrittenModel, LooksTheSameWhenItComesBack)
{
    using CHANGE = void (*)(TSCENE3D&, e3_NODE&, TOBJ3D&);
    const std::pair<const char*, CHANGE> models[] = {
        {"mirrored",
         [](TSCENE3D&, e3_NODE& node, TOBJ3D&) {
             MATRIX3D mirror;
             mirror.SetScale({-1, 1, 1});
             node.SetMatrix(&mirror, false);
         }},
        {"stretched aslant",
         [](TSCENE3D&, e3_NODE& node, TOBJ3D&) {
             MATRIX3D matrix;
             matrix.Rotate(POINT3D(0.5f, 0, 0.3f));
             matrix.Scale({1, 4, 1});
             node.SetMatrix(&matrix, false);
         }},
        {"picture that is moved",
         [](TSCENE3D& scene, e3_NODE&, TOBJ3D& cube) {
             const e3_PTR<TPicture> picture(new TPicture(16, 8, false));
             MATERIAL3D* const material = scene.CreateMaterial(0);
             scene.ReplaceTexture2(material, picture, MAP_DIFFUSE);
             MATERIALMAP& map = material->maps[MAP_DIFFUSE];
             map.uScale = 2, map.vScale = 3, map.uOffset = 0.25f, map.vOffset = 0.5f;
             map.angle = 0.4f;
             material->Update(0);
             cube.SetMaterial(material);
             cube.CreateTPoints(4, true);
             cube.CreateTFaces(true, true);
             for (uint32_t i = 0; i < 4; ++i)
                 cube.texpoints[i] = {float(i & 1), float(i / 2)};
             for (uint32_t face = 0; face < 6; ++face)
                 for (uint32_t corner = 0; corner < 4; ++corner)
                     cube.texfaces[face][corner] = corner ^ corner / 2;
         }},
        {"colours at corners",
         [](TSCENE3D&, e3_NODE&, TOBJ3D& cube) {
             cube.CreateCPoints(8, true);
             cube.CreateCFaces(true, true);
             for (uint32_t i = 0; i < 8; ++i)
                 cube.colorpoints[i] = cube.points[i];
             for (uint32_t face = 0; face < 6; ++face)
                 std::copy_n(cube.faces[face], 4, cube.colorfaces[face]);
         }},
        {"lines",
         [](TSCENE3D&, e3_NODE&, TOBJ3D& cube) {
             cube.CreateLines(1, 2, false);
             cube.lines[0][0] = 1, cube.lines[0][1] = 6;
         }},
        {"lines of one material with colours of their own, from one point",
         [](TSCENE3D& scene, e3_NODE&, TOBJ3D& cube) {
             MATERIAL3D* const material = scene.CreateMaterial(0);
             material->diffuse = {0, 0.5f, 0};
             cube.SetMaterial(material);
             cube.CreateLines(3, 2, false);
             cube.CreateLineColors();
             for (uint32_t i = 0; i < 3; ++i) {
                 cube.lines[i][0] = 1, cube.lines[i][1] = 4 + i;
                 cube.linecolors[i] = {i * 0.5f, 0.5f, 0}; // the first one has that of the material
             }
         }},
        {"a part that is more transparent than another one of its mesh and material",
         [](TSCENE3D& scene, e3_NODE& node, TOBJ3D& cube) {
             MATERIAL3D* const material = scene.CreateMaterial(0);
             material->opacity = 0.5f;
             cube.SetMaterial(material);
             node.opacity = 0.5f;
             node.CreateChild(0, nullptr, nullptr)->SetObject(&cube);
         }},
        {"a part that isn't seen", [](TSCENE3D&, e3_NODE& node, TOBJ3D&) { node.opacity = 0; }},
        {"names whose last letter would take the next line along",
         [](TSCENE3D& scene, e3_NODE& node, TOBJ3D& cube) {
             MATERIAL3D* const material = scene.CreateMaterial(0);
             material->SetNameW(L"metal\\");
             material->diffuse = {1, 0.2f, 0};
             cube.SetMaterial(material);
             node.SetNameW(L"part\\");
         }},
        {"names in other alphabets, and a control letter",
         [](TSCENE3D& scene, e3_NODE& node, TOBJ3D& cube) {
             MATERIAL3D* const material = scene.CreateMaterial(0);
             material->SetNameW(L"синий");
             material->diffuse = {0, 0.2f, 1};
             cube.SetMaterial(material);
             cube.SetNameW(L"край");
             node.SetNameW(L"建\x1D\xFFFE");
         }},
        {"materials of one name, with a space",
         [](TSCENE3D& scene, e3_NODE& node, TOBJ3D& cube) {
             for (const float red : {1.f, 0.4f}) {
                 MATERIAL3D* const material = scene.CreateMaterial(0);
                 material->SetNameW(L"blank metal");
                 material->diffuse = {red, 0.2f, 0};
                 const e3_PTR<TOBJ3D> other = MakeCube(&scene);
                 (red == 1 ? cube : *other).SetMaterial(material);
                 if (red != 1)
                     node.CreateChild(0, nullptr, nullptr)->SetObject(other);
             }
         }},
    };
    for (const auto& [name, change] : models) {
        SCOPED_TRACE(name);
        scene.reset(new TSCENE3D(nullptr));
        e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
        const e3_PTR<TOBJ3D> cube = MakeCube(scene);
        change(*scene, *node, *cube);
        node->SetObject(cube);
        const std::multiset<std::string> before = GetLook();
        PassThroughFile();
        EXPECT_THAT(GetLook(), testing::ElementsAreArray(before));
        if (GetParam().ending == std::string("dae")) { // which other programs must open, too
            EXPECT_THAT(folder.Read("model.dae"),
                        testing::Not(testing::ContainsRegex("\x1D|\uFFFE")));
            EXPECT_EQ(folder.Read("model.dae").find("<input semantic=\"COLOR"), std::string::npos);
        }
        const bool endsAtSpaces = GetParam().ending == std::string("obj"); // in many programs
        for (int i = 1; i < scene->materials->count && endsAtSpaces; ++i) {
            const auto* const material = static_cast<MATERIAL3D*>(scene->materials->At(i));
            EXPECT_FALSE(std::wcschr(material->name.GetBuffer(), L' '));
        }
    }
}

// Only some formats know the unit, and a model may have none.
TEST_P(WrittenModel, MeasuresTheSameWhenItComesBack)
{
    for (const float unit : {0.f, 0.001f, 1.f}) {
        scene.reset(new TSCENE3D(nullptr));
        scene->unitScale = unit;
        const e3_PTR<TOBJ3D> cube = MakeCube(scene);
        scene->CreateChild(0, nullptr, nullptr)->SetObject(cube);
        PassThroughFile();
        const BOX3D box = GetContent().box;
        const float size = (box.max.x - box.min.x) * (scene->unitScale > 0 ? scene->unitScale : 1);
        EXPECT_FLOAT_EQ(size, GetParam().keepsViews && unit > 0 ? unit : 1) << unit;
        EXPECT_EQ(scene->unitScale > 0, GetParam().keepsViews && unit > 0) << unit;
    }
}

TEST_P(WrittenModel, StaysAsDeepAsItWas)
{
    const auto getLevels = [&] {
        int most = 0;
        for (const e3_NODE* node : e3Each<e3_NODE>(scene->nodeList)) {
            int levels = 0;
            for (; node != scene; node = node->parent)
                ++levels;
            most = std::max(most, levels);
        }
        return most;
    };
    for (const char* const file :
         {"glTF2/BoxTextured-glTF-Binary/BoxTextured.glb", "glTF2/simple_skin/simple_skin.gltf",
          "Collada/box_nested_animation.dae", "OBJ/spider.obj"}) {
        SCOPED_TRACE(file);
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load("/usr/share/assimp/models/" + std::string(file)));
        const e3_PTR<LIGHT3D> light(new LIGHT3D(scene));
        light->type = LIGHT_POINT;
        scene->CreateChild(0, nullptr, nullptr)->SetObject(light);
        const int levels = getLevels();
        for (int i = 0; i < 3; ++i)
            PassThroughFile();
        EXPECT_LE(getLevels(), levels);
    }
}

TEST_P(WrittenModel, KeepsItsHighlights)
{
    const auto get = [&] {
        const auto& material = *static_cast<MATERIAL3D*>(scene->materials->At(1));
        return POINT2D(material.specular.x * material.specularStrength, material.glossiness);
    };
    ASSERT_TRUE(Load("/usr/share/assimp/models/FBX/huesitos.fbx"));
    const POINT2D before = get();
    EXPECT_GT(before.y, 0.2f);
    PassThroughFile();
    if (GetParam().mostPictures < 2) // no materials either
        return;
    EXPECT_NEAR(get().x, before.x, 1e-3f);
    EXPECT_NEAR(get().y, before.y, 1e-3f);
    if (GetParam().ending == std::string("glb")) { // for programs that know only this
        const double roughness = std::pow(2 / (GlossinessToPhong(before.y) + 2), 0.25);
        EXPECT_THAT(
            folder.Read("model.glb"),
            testing::HasSubstr("\"roughnessFactor\":" + std::to_string(roughness).substr(0, 5)));
    }
}

TEST_P(WrittenModel, OnlyGlassHasTheIlluminationOfGlass)
{
    if (GetParam().ending != std::string("obj"))
        return;
    folder.Write("a.mtl", "newmtl steel\nd 1\nnewmtl glass\nd 0.5\nnewmtl wood\nd 1\n");
    folder.Write("a.obj", "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl steel\nf 1 2 3\n"
                          "usemtl glass\nf 1 2 3\nusemtl wood\nf 1 2 3\n");
    ASSERT_TRUE(Load(folder.File("a.obj")));
    PassThroughFile();
    std::istringstream lines(folder.Read("model.mtl"));
    std::string line, name;
    while (std::getline(lines, line)) {
        if (line.starts_with("newmtl "))
            name = line.substr(7);
        if (line.starts_with("illum ")) {
            EXPECT_EQ(line == "illum 9", name == "glass") << name;
        }
    }
    EXPECT_FALSE(name.empty());
}

TEST_P(WrittenModel, StaysDarkWhereThePictureOfItsGlowIsMissing)
{
    MATERIAL3D* const material = scene->CreateMaterial(0);
    material->emissive = {1, 1, 1};
    material->maps[MAP_EMISSION].fileName.Set(L"missing.png");
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    cube->SetMaterial(material);
    scene->CreateChild(0, nullptr, nullptr)->SetObject(cube);
    PassThroughFile();
    for (const MATERIAL3D* const loaded : e3Each<MATERIAL3D>(scene->materials))
        EXPECT_EQ(loaded->emissive, POINT3D());
}

// glTF measures cones from the middle, the engine from side to side.
TEST_P(WrittenModel, SpotsStayAsWide)
{
    if (GetParam().ending != std::string("glb"))
        return;
    folder.Write("spot.gltf", R"({"asset":{"version":"2.0"},"scenes":[{"nodes":[0]}],
        "nodes":[{"extensions":{"KHR_lights_punctual":{"light":0}}}],
        "extensions":{"KHR_lights_punctual":{"lights":[
            {"type":"spot","spot":{"innerConeAngle":0.25,"outerConeAngle":0.5}}]}}})");
    ASSERT_TRUE(Load(folder.File("spot.gltf")));
    ASSERT_TRUE(Load("/usr/share/assimp/models/glTF2/BoxTextured-glTF-Binary/BoxTextured.glb"));
    for (int round = 0; round < 2; ++round) {
        std::vector<float> cones;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            if (auto* const light = static_cast<LIGHT3D*>(node->CastObject(e3_TYPE_LIGHT)))
                cones.insert(cones.end(), {light->innerCone, light->outerCone});
        EXPECT_THAT(cones, testing::ElementsAre(0.5f, 1.f)) << round;
        PassThroughFile();
    }
}

// Nothing paints it, but whoever opens a model and saves it must not lose it.
TEST_P(WrittenModel, KeepsWhatOnlyGltfTellsOfSurfaces)
{
    if (GetParam().ending != std::string("glb"))
        return;
    std::filesystem::copy("/usr/share/assimp/models/glTF2/BoxTexcoords-glTF/texture.png",
                          folder.File("bumps.png"));
    folder.Write("gold.gltf", R"({"asset":{"version":"2.0"},"scenes":[{"nodes":[0]}],
        "nodes":[{"mesh":0}],"meshes":[{"primitives":[{"attributes":{"POSITION":0},"material":0},
                                                      {"attributes":{"POSITION":0},"material":1},
                                                      {"attributes":{"POSITION":0},"material":2}]}],
        "accessors":[{"bufferView":0,"componentType":5126,"count":3,"type":"VEC3"}],
        "bufferViews":[{"buffer":0,"byteLength":36}],
        "buffers":[{"byteLength":36,"uri":"data:;base64,AAAAAAAAAAAAAAAAAACAPwAAAAAAAAAAAAAAAAAAgD8AAAAA"}],
        "images":[{"uri":"bumps.png"}],"textures":[{"source":0}],
        "materials":[{"pbrMetallicRoughness":{"metallicFactor":0.5,
                                              "metallicRoughnessTexture":{"index":0}},
                      "normalTexture":{"index":0,"scale":0.5},
                      "occlusionTexture":{"index":0,"texCoord":1}},
                     {"alphaMode":"MASK","alphaCutoff":0.25,"doubleSided":true,
                      "pbrMetallicRoughness":{"baseColorTexture":{"index":0,
                         "extensions":{"KHR_texture_transform":{"scale":[2,2],"rotation":1}}}},
                      "normalTexture":{"index":0,"extensions":{"KHR_texture_transform":
                         {"scale":[6,6],"rotation":0.5,"offset":[0.1,0.2]}}}},
                     {"extensions":{"KHR_materials_pbrSpecularGlossiness":{
                         "diffuseTexture":{"index":0},"specularGlossinessTexture":{"index":0}}}}]})");
    ASSERT_TRUE(Load(folder.File("gold.gltf")));
    const std::string bytes = folder.Read("bumps.png");
    POINT2D place{0.3f, 0.6f};
    for (const char* const ending : {"glb", "scene", "glb"}) {
        SCOPED_TRACE(ending);
        const auto move = [&](int map) { // by the second material
            auto* const material = static_cast<MATERIAL3D*>(GetMeshes()[0]->GetFaceMaterial(1));
            material->Update(0);
            POINT2D moved;
            material->MapPoint(place, moved, map);
            return moved;
        };
        const POINT2D bumps = move(MAP_NORMAL);
        if (ending == std::string("glb"))
            place = move(MAP_DIFFUSE); // as texture points of the file are
        PassThroughFile(ending);
        EXPECT_NEAR(move(MAP_NORMAL).x, bumps.x, 1e-4f);
        EXPECT_NEAR(move(MAP_NORMAL).y, bumps.y, 1e-4f);
        auto* const cut = static_cast<MATERIAL3D*>(GetMeshes()[0]->GetFaceMaterial(1));
        EXPECT_EQ(cut->alphaCutoff, 0.25f);
        auto* const material = static_cast<MATERIAL3D*>(GetMeshes()[0]->GetFaceMaterial(0));
        EXPECT_TRUE(material->IsOneSided() && !cut->IsOneSided());
        auto* const partlyMetal = static_cast<MATERIAL3D*>(GetMeshes()[0]->GetFaceMaterial(2));
        EXPECT_TRUE(partlyMetal->maps[MAP_SPECULAR].picture);
        EXPECT_TRUE(partlyMetal->maps[MAP_SPECULAR].flags & MAPFLAG_METAL);
        EXPECT_EQ(material->metalness, 0.5f);
        EXPECT_EQ(material->roughness, 1);
        EXPECT_EQ(material->maps[MAP_NORMAL].amount, 0.5f);
        EXPECT_EQ(material->maps[MAP_OCCLUSION].source, 1);
        for (const int map : {MAP_NORMAL, MAP_METAL, MAP_OCCLUSION}) {
            const TPicture* const picture = material->maps[map].picture;
            ASSERT_TRUE(picture) << map;
            EXPECT_FALSE(picture->header) << "pixels that nobody needs";
            EXPECT_EQ(size_t(picture->source->GetSize()), bytes.size());
        }
    }
    float highlights = 0.5f; // which somebody sets: now they tell what the surface is like
    auto* const material = static_cast<MATERIAL3D*>(GetMeshes()[0]->GetFaceMaterial(0));
    material->SetParam(e3_PARAM_GLOSSINESS, reinterpret_cast<e3_WORD>(&highlights), e3_VALUE_FLOAT);
    PassThroughFile();
    auto* const changed = static_cast<MATERIAL3D*>(GetMeshes()[0]->GetFaceMaterial(0));
    EXPECT_NEAR(changed->glossiness, highlights, 1e-3f);
    EXPECT_LT(changed->roughness, 0);

    const e3_PTR<TPicture> damaged(new TPicture); // which is no reason to refuse the model
    damaged->SetSourceFile(Open(folder.File("gold.gltf")).get());
    damaged->format = IID_FT_WEBP;
    changed->SetParam(e3MapParam(MAP_NORMAL, MAPPARAM_PICTURE),
                      reinterpret_cast<e3_WORD>(damaged.get()), e3_VALUE_ANY);
    PassThroughFile();
}

TEST_P(WrittenModel, KeepsPointsWithoutFaces)
{
    ASSERT_TRUE(Load("/usr/share/assimp/models/PLY/points.ply"));
    if (GetParam().ending != std::string("glb")) { // the others are refused
        const std::string name = std::string("a.") + GetParam().ending;
        const FILETYPE* const type = e3GetFileFormat_ByName(e3Wide(name.c_str()).c_str(), nullptr);
        EXPECT_FALSE(scene->SaveA(folder.File(name).c_str(), &type->e3_type, &context, SAVE_ALL));
        return;
    }
    PassThroughFile();
    EXPECT_THAT(folder.Read("model.glb"), testing::HasSubstr(R"("baseColorFactor":[1,1,1,1])"))
        << "it would multiply the colours";
    ASSERT_EQ(GetMeshes().size(), 1u);
    const TOBJ3D& cloud = *GetMeshes()[0];
    ASSERT_EQ(cloud.colorcount, 4u);
    const POINT3D* const yellow =
        std::find_if(cloud.colorpoints, cloud.colorpoints + 4, [](const POINT3D& color) {
            return (color - POINT3D(1, 1, 0)).Length() < 1e-3f;
        });
    ASSERT_NE(yellow, cloud.colorpoints + 4);
    MATRIX3D world;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (node->object == &cloud)
            node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    const POINT3D place = world.PointTransform(cloud.points[yellow - cloud.colorpoints]);
    EXPECT_NEAR((place - POINT3D(0, 1, 0)).Length(), 0, 1e-6f);
}

TEST_P(WrittenModel, KeepsATextureThatCameFromNoFile)
{
    ASSERT_TRUE(Load("/usr/share/assimp/models/glTF2/BoxTextured-glTF-Binary/BoxTextured.glb"));
    const e3_PTR<TPicture> made(new TPicture(16, 8, false));
    made->Clear(0x204060);
    for (MATERIAL3D* const material : e3Each<MATERIAL3D>(scene->materials))
        if (material->maps[MAP_DIFFUSE].picture)
            scene->ReplaceTexture2(material, made, MAP_DIFFUSE);
    PassThroughFile();
    if (!GetParam().mostPictures)
        return;
    ASSERT_EQ(GetContent().pictures, 1);
    auto* const kept = static_cast<TPicture*>(scene->pictures->At(0));
    EXPECT_EQ(kept->width, 16);
    EXPECT_EQ(kept->GetTexel(3, 3), 0x204060u);
}

TEST_P(WrittenModel, LeavesTheOlderFileWhenAPictureCantBeWritten)
{
    ASSERT_TRUE(Load("/usr/share/assimp/models/glTF2/BoxTextured-glTF-Binary/BoxTextured.glb"));
    ASSERT_EQ(GetContent().pictures, 1);
    auto* const picture = static_cast<TPicture*>(scene->pictures->At(0));
    picture->SetSourceFile(nullptr);
    picture->width = 0; // which nobody can encode
    const std::string name = std::string("model.") + GetParam().ending;
    const FILETYPE* const type = e3GetFileFormat_ByName(e3Wide(name.c_str()).c_str(), nullptr);
    folder.Write(name, "old");
    const bool isSaved =
        scene->SaveA(folder.File(name).c_str(), &type->e3_type, &context, SAVE_ALL);
    EXPECT_EQ(isSaved, !GetParam().mostPictures);
    EXPECT_EQ(folder.Read(name) == "old", !isSaved);
}

TEST_P(WrittenModel, MovesAsBeforeWhenItComesBack)
{
    struct CASE {
        const char* file;
        bool moves;
    };
    const bool keepsAll = GetParam().keepsBones && GetParam().ending == std::string("glb");
    const CASE cases[] = {
        {"glTF2/simple_skin/simple_skin.gltf", GetParam().keepsBones},
        {"Collada/box_nested_animation.dae", GetParam().keepsBones},
        {"glTF2/glTF-Sample-Models/AnimatedMorphCube-glTF/AnimatedMorphCube.gltf", keepsAll},
        {"X/Testwuson.X", GetParam().keepsBones},
    };
    for (const CASE& model : cases) {
        SCOPED_TRACE(model.file);
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load("/usr/share/assimp/models/" + std::string(model.file)));
        ExpectSameMoves(model.moves, {0.1f, 0.3f, 0.5f, 0.9f}, 1e-3f);
    }
}

// Collada files hold one clip.
TEST_P(WrittenModel, ComesBackWithTheClipThatWasActive)
{
    ASSERT_TRUE(Load("/usr/share/assimp/models/X/Testwuson.X"));
    EXPECT_TRUE(scene->ActivateRange(scene->GetRange(L"Wuson_Walk")));
    PassThroughFile();
    ASSERT_EQ(scene->activeRange != nullptr, GetParam().keepsBones);
    if (!scene->activeRange)
        return;
    EXPECT_NEAR(scene->GetAnimEnd(), 3.6f, 0.01f);
    EXPECT_STREQ(scene->activeRange->name.GetBuffer(), L"Wuson_Walk");
    EXPECT_EQ(scene->GetRange(L"Wuson_Run") != nullptr, GetParam().ending == std::string("glb"));
}

// glTF knows no time before 0.
TEST_P(WrittenModel, ClipsThatBeginBeforeTimeZeroKeepTheirLength)
{
    e3_MAINRANGE* const clip = scene->AddRange(L"early");
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    node->SetObject(cube);
    auto* const control = static_cast<e3_CONTROL*>(node->AddController(e3_PROP_TRANSFORM));
    control->AddRange(clip);
    for (const float time : {-2.f, 1.f}) {
        const POINT3D place(time, 0, 0);
        static_cast<e3_POSITIONKEY*>(control->AddPositionKey(time, nullptr))->SetPosition(&place);
    }
    PassThroughFile();
    float start = 0, end = 0;
    EXPECT_EQ(scene->GetTimeRange(start, end, scene->activeRange), GetParam().keepsBones);
    EXPECT_FLOAT_EQ(end - start, GetParam().keepsBones ? 3 : 0);
    EXPECT_TRUE(start == 0 || GetParam().ending != std::string("glb"));
}

// Files go straight from key to key. Here cubes fly along curves and turn by more than half a turn
// about their corners, while a skin hangs on a bone by some of its points.
TEST_P(WrittenModel, CurvesTurnsAndHalfHeldPointsComeBack)
{
    scene.reset(new TSCENE3D(nullptr));
    e3_MAINRANGE* const clip = scene->AddRange(L"Flight");
    clip->end = 2;
    const auto addNode = [&](const char* object) {
        e3_NODE* const node = scene->CreateChild(0, nullptr, object);
        auto* const control = static_cast<e3_CONTROL*>(node->AddController(e3_PROP_TRANSFORM));
        control->AddRange(clip);
        return std::pair(node, control);
    };
    const auto move = [](e3_CONTROL* control, float time, const POINT3D& place) {
        static_cast<e3_POSITIONKEY*>(control->AddPositionKey(time, nullptr))->SetPosition(&place);
    };
    for (const uint32_t flags : {0u, e3_CONTROL_PIVOTCHILDREN}) {
        const auto [flyer, flight] = addNode(nullptr);
        const e3_PTR<TOBJ3D> cube = MakeCube(scene);
        flyer->SetObject(cube);
        const POINT3D corner(1, 1, 1);
        flight->SetPivotPoint(&corner);
        flight->SetFlags(flags);
        const float side = flags ? -20 : 20;
        for (const auto& [time, x] : {std::pair(0.f, 0.f), {1.f, side}, {2.f, 0.f}})
            move(flight, time, {x, side, 0});
        flight->SetTrackFlags(KEYTYPE_POSITION, TRACKFLAG_SPLINE, nullptr);
        for (const float time : {0.f, 2.f}) {
            const ANGLEAXIS turn({0, 0, 1}, time * 2);
            static_cast<e3_ROTATIONKEY*>(flight->AddRotationKey(time, nullptr))
                ->SetAngleAxis(&turn);
        }
    }

    const e3_PTR<e3_SKIN> skin(new e3_SKIN);
    skin->SetScene(scene);
    skin->SetSource(0, MakeCube(scene).get());
    for (int i = 0; i < 6; ++i) { // more than many formats hold
        const auto [bone, pull] = addNode("e3_bone");
        const MATRIX3D rest;
        bone->SetRestMatrix(&rest);
        move(pull, 0, {0, 0, 0});
        move(pull, 2, {0, 0, -60.f * float(i)});
        skin->AddVertexWeight(0, bone, 1 / 6.f);
        skin->AddVertexWeight(1, bone, 1 / 60.f);
    }
    skin->Fix();
    scene->CreateChild(0, nullptr, nullptr)->SetObject(skin);

    ExpectSameMoves(GetParam().keepsBones, {0, 0.25f, 1, 1.7f, 2}, 0.02f);
}

// Two triangles share a corner until a bone takes one of them away.
TEST_P(WrittenModel, PointsThatMeetAndPartStayTwo)
{
    const e3_PTR<TOBJ3D> mesh =
        MakeMesh(scene, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 0}, {-1, 0, 0}, {0, -1, 0}},
                 {{0, 1, 2}, {3, 4, 5}});
    const e3_PTR<e3_SKIN> skin(new e3_SKIN);
    skin->SetScene(scene);
    skin->SetSource(0, mesh);
    for (uint32_t i = 0; i < 2; ++i) {
        e3_NODE* const bone = scene->CreateChild(0, nullptr, "e3_bone");
        const MATRIX3D rest;
        bone->SetRestMatrix(&rest);
        for (uint32_t point = 0; point < 3; ++point)
            skin->AddVertexWeight(3 * i + point, bone, 1);
    }
    skin->Fix();
    scene->CreateChild(0, nullptr, nullptr)->SetObject(skin);
    PassThroughFile();
    uint32_t points = 0;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (node->CastObject(e3_TYPE_RENDERABLE))
            points += node->object->GetNumberOfPoints(nullptr);
    EXPECT_EQ(points, GetParam().keepsBones ? 6u : 5u);
}

// It moves in the clip that is seen, and stands elsewhere in the other one.
TEST_P(WrittenModel, NodesStandWhereEachClipHasThem)
{
    if (GetParam().ending != std::string("glb")) // others have one clip at most
        return;
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(mesh);
    auto* const control = static_cast<e3_CONTROL*>(node->AddController(e3_PROP_TRANSFORM));
    MATRIX3D still;
    still.SetTranslate(POINT3D(0, 0, 7));
    control->SetLocalMatrix(&still);
    for (const wchar_t* const name : {L"still", L"moving"}) {
        e3_MAINRANGE* const clip = scene->AddRange(name);
        clip->start = 0;
        clip->end = 2; // after the last key
    }
    control->ActivateRange(control->AddRange(scene->GetRange(L"moving")));
    for (const float time : {0.f, 1.f}) {
        const POINT3D place{3 + time, 0, 0};
        static_cast<e3_POSITIONKEY*>(control->AddPositionKey(time, nullptr))->SetPosition(&place);
    }
    scene->ActivateRange(scene->GetRange(L"moving"));
    scene->SetTime(1, 1);
    PassThroughFile();
    for (const auto& [name, place] :
         {std::pair(L"moving", POINT3D(4, 0, 0)), {L"still", {0, 0, 7}}}) {
        ASSERT_TRUE(scene->ActivateRange(scene->GetRange(name)));
        EXPECT_LT((GetBounds(1).min - place).Length(), 1e-4f);
        EXPECT_FLOAT_EQ(scene->GetAnimEnd(), 2);
    }
}

TEST_P(WrittenModel, SkinsFollowWhenTheExportMovesTheScene)
{
    ASSERT_TRUE(Load("/usr/share/assimp/models/glTF2/simple_skin/simple_skin.gltf"));
    context.settings = {{"tm\\enable", L"1"}, {"tm\\CenterPos", L"0"}, {"tm\\X", L"3"}};
    const BOX3D before = GetBounds(0.5f);
    PassThroughFile();
    const BOX3D moved = GetBounds(0.5f);
    EXPECT_NEAR((moved.min - before.min - POINT3D(3, 0, 0)).Length(), 0, 1e-3f);
    EXPECT_NEAR((moved.max - before.max - POINT3D(3, 0, 0)).Length(), 0, 1e-3f);
}

// Many programs look for a figure where its points are, whatever its bones do with them.
TEST_P(WrittenModel, PointsOfSkinsLieWhereTheyAreSeen)
{
    ASSERT_TRUE(Load("/usr/share/assimp/models/Collada/box_nested_animation.dae"));
    GetBounds(0);
    PassThroughFile();
    const BOX3D seen = GetBounds(0);
    POINT3D middle = seen.min + seen.max;
    if (GetParam().ending == std::string("glb")) // y points up there
        middle = {middle.x, middle.z, -middle.y};
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (auto* const skin = dynamic_cast<e3_SKIN*>(node->object.get())) {
            BOX3D points;
            const e3_PTR<e3_MESH> mesh(skin->GetSource(0)->EvaluateMesh(e3_CLONE_SELF, nullptr));
            for (uint32_t i = 0; i < mesh->pointcount; ++i)
                points.Add(mesh->points[i]);
            EXPECT_LT((points.min + points.max - middle).Length(), 1e-3f);
        }
}

// Blender needs it in Collada files. This figure is in centimetres, its armature is turned, and a
// bone in its middle holds no points.
TEST_P(WrittenModel, BonesHangOnEachOtherBelowWhatStandsAtTheOrigin)
{
    if (GetParam().ending != std::string("dae"))
        return;
    ASSERT_TRUE(Load("/usr/share/assimp/models/FBX/huesitos.fbx"));
    const BOX3D before = GetBounds(1);
    PassThroughFile();
    EXPECT_LT((GetBounds(1).max - before.max * 0.01f).Length(), 1e-3f);
    EXPECT_THAT(folder.Read("model.dae"), testing::HasSubstr(R"(name="Bone.005" type="JOINT")"));
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (!std::wcscmp(node->name.GetBuffer(), L"Armature")) {
            MATRIX3D place;
            node->GetWorldMatrix(&place, 0);
            EXPECT_TRUE(place.IsIdentity(1e-5));
        }
}

// Programs find bones by their names, such as those of a clip from elsewhere.
TEST_P(WrittenModel, BonesOfTwoFiguresKeepTheirNames)
{
    if (GetParam().ending != std::string("glb"))
        return;
    ASSERT_TRUE(Load("/usr/share/assimp/models/FBX/huesitos.fbx"));
    ASSERT_TRUE(Load("/usr/share/assimp/models/FBX/huesitos.fbx"));
    const auto countBones = [&] {
        int count = 0;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            count += !std::wcscmp(node->name.GetBuffer(), L"Bone.004");
        return count;
    };
    ASSERT_EQ(countBones(), 2);
    PassThroughFile();
    EXPECT_EQ(countBones(), 2);
}

// In OBJ files only names tell them apart.
TEST_P(WrittenModel, PartsThatShareAMeshStayApart)
{
    if (GetParam().mostPictures < 2) // STL and PLY have one part
        return;
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    for (const wchar_t* const name : {L"left wheel", L"right wheel"}) {
        e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
        node->SetNameW(name);
        node->SetObject(mesh);
    }
    PassThroughFile();
    std::set<std::wstring> names;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (node->CastObject(e3_TYPE_MESH))
            names.insert(node->name.GetBuffer());
    EXPECT_EQ(names, (std::set<std::wstring>{L"left wheel", L"right wheel"}));
    if (GetParam().ending == std::string("obj")) { // many programs ignore groups, which "g" begins
        EXPECT_THAT(folder.Read("model.obj"), testing::HasSubstr("\no right wheel\n"));
    }
}

// Each has a mesh of its own, and in Collada a material: Assimp seeks those of OBJ files one by
// one.
TEST_P(WrittenModel, ManyPartsOfOneNameTakeAsLongAsOthers)
{
    const auto getSeconds = [&](int count) {
        scene.reset(new TSCENE3D(nullptr));
        for (int i = 0; i < count; ++i) {
            const e3_PTR<TOBJ3D> mesh =
                MakeMesh(scene, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
            mesh->SetNameW(L"part");
            if (GetParam().ending == std::string("dae")) {
                mesh->SetMaterial(scene->CreateMaterial(0));
                mesh->material->SetNameW(L"part");
            }
            e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
            node->SetNameW(L"part");
            node->SetObject(mesh);
        }
        const double start = GetSecondsOfPrograms();
        PassThroughFile();
        return GetSecondsOfPrograms() - start + 0.01; // less can't be measured
    };
    EXPECT_TRUE(GrowsLessThan(9, getSeconds, 2500, 10000));
}

// The way of the second shape goes partly against that of the first.
TEST_P(WrittenModel, ShapesComeBack)
{
    if (GetParam().ending != std::string("glb"))
        return;
    folder.Write(
        "shapes.gltf",
        R"({"asset":{"version":"2.0"},"scene":0,"scenes":[{"nodes":[0]}],"nodes":[{"mesh":0}],
        "buffers":[{"byteLength":144,"uri":"data:;base64,)"
        "AAAAAAAAAAAAAAAAAACAPwAAAAAAAAAAAAAAAAAAgD8AAAAAAABAQAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA"
        "AAAAAAAAAACAvwAAgD8AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAgD8AAABAAAAAAAAAAAAAAIA/"
        R"(AAAAAAAAAAAAAIA/"}],"bufferViews":[{"buffer":0,"byteLength":144}],"accessors":[
        {"bufferView":0,"componentType":5126,"count":3,"type":"VEC3"},
        {"bufferView":0,"byteOffset":36,"componentType":5126,"count":3,"type":"VEC3"},
        {"bufferView":0,"byteOffset":72,"componentType":5126,"count":3,"type":"VEC3"},
        {"bufferView":0,"byteOffset":108,"componentType":5126,"count":3,"type":"SCALAR"},
        {"bufferView":0,"byteOffset":120,"componentType":5126,"count":6,"type":"SCALAR"}],
        "meshes":[{"primitives":[{"attributes":{"POSITION":0},
                                  "targets":[{"POSITION":1},{"POSITION":2}]}]}],
        "animations":[{"samplers":[{"input":3,"output":4}],
                       "channels":[{"sampler":0,"target":{"node":0,"path":"weights"}}]}]})");
    ASSERT_TRUE(Load(folder.File("shapes.gltf")));
    ExpectSameMoves(true, {0, 1, 1.5f, 2}, 1e-3f);
}

TEST_P(WrittenModel, HasItsNormalsBesideLines)
{
    if (!GetParam().keepsViews)
        return;
    folder.Write("a.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nvn 0 0 1\nvn 1 0 0\nvn 0 1 0\n"
                          "f 1//1 2//2 3//3\nl 1 2\n");
    ASSERT_TRUE(Load(folder.File("a.obj")));
    PassThroughFile();
    EXPECT_EQ(GetMeshes().at(0)->linecount, 1u);
    EXPECT_TRUE(GetMeshes().at(0)->normalpoints);
}

// Another encoding would take long and much room, and a JPEG picture would lose with each.
TEST_P(WrittenModel, HasTheVeryPicturesThatItCameWith)
{
    if (!GetParam().mostPictures)
        return;
    std::filesystem::create_directory(folder.File("from"));
    folder.Write("from/a.obj", "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\n"
                               "usemtl a\nf 1/1 2/1 3/1\n");
    e3_PTR<TPicture>(new TPicture(16, 8, false))
        ->SaveA(folder.File("from/wood.jpg").c_str(), &IID_FT_JPG, nullptr, -1);
    std::filesystem::copy("/usr/share/assimp/models/glTF2/BoxTexcoords-glTF/texture.png",
                          folder.File("from/wood.png"));
    for (const auto& [name, format] :
         {std::pair("wood.jpg", IID_FT_JPG), {"wood.png", IID_FT_PNG}}) {
        SCOPED_TRACE(name);
        const std::string file = folder.File(std::string("from/") + name);
        folder.Write("from/a.mtl", std::string("newmtl a\nmap_Kd ") + name + '\n');
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File("from/a.obj")));
        PassThroughFile();
        PassThroughFile(); // some models hold the picture now
        ASSERT_EQ(GetContent().pictures, 1);
        const auto& picture = *static_cast<TPicture*>(scene->pictures->At(0));
        EXPECT_TRUE(picture.format == format);
        EXPECT_EQ(size_t(picture.sourceSize), std::filesystem::file_size(file));
        EXPECT_STRNE(picture.sourceName.GetBuffer(), e3Wide(file.c_str()).c_str());
    }
}

TEST_P(WrittenModel, HasItsPicturesAsTheyAreSeen)
{
    static constexpr uint32_t COLOR = 0x204060;
    if (!GetParam().mostPictures)
        return;
    const std::string file = folder.File("wood.jpg");
    const e3_PTR<TPicture> wood(new TPicture(16, 8, false));
    wood->Clear(COLOR);
    folder.Write("a.mtl", "newmtl a\nmap_Kd wood.jpg\n");
    folder.Write("a.obj", "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\n"
                          "usemtl a\nf 1/1 2/1 3/1\n");
    const std::pair<const char*, std::function<void(TPicture&)>> changes[] = {
        {"cleared", [](TPicture& picture) { picture.Clear(COLOR); }},
        {"painted on",
         [](TPicture& picture) {
             for (int i = 0; i < 16 * 8; ++i)
                 picture._SetPixel(i % 16, i / 16, COLOR);
         }},
        {"another bitmap",
         [&](TPicture& picture) {
             void* const block = e3_MEM_Alloc(wood->header->blockSize, false);
             memcpy(block, wood->handle, wood->header->blockSize);
             picture.CreateFromHandle(block);
         }},
        {"changed by its rows",
         [&](TPicture& picture) {
             memcpy(picture.pixels, wood->pixels, size_t(wood->stride) * wood->height);
             picture.SetSourceFile(nullptr);
         }},
        {"from a file that is damaged now", [&](TPicture& picture) {
             ASSERT_TRUE(wood->SaveA(file.c_str(), &IID_FT_JPG, nullptr, 1));
             ASSERT_TRUE(picture.Reload(e3Wide(file.c_str()).c_str(), nullptr));
             folder.Write("wood.jpg", std::string(std::filesystem::file_size(file), '!'));
         }}};
    for (const auto& [name, change] : changes)
        for (const bool isEmbedded : {false, true}) {
            SCOPED_TRACE(name + std::string(isEmbedded ? ", embedded" : ", in a file"));
            e3_PTR<TPicture>(new TPicture(16, 8, false))
                ->SaveA(file.c_str(), &IID_FT_JPG, nullptr, -1);
            scene.reset(new TSCENE3D(nullptr));
            ASSERT_TRUE(Load(folder.File("a.obj")));
            if (isEmbedded)
                PassThroughFile("glb");
            ASSERT_EQ(GetContent().pictures, 1);
            change(*static_cast<TPicture*>(scene->pictures->At(0)));
            PassThroughFile();
            ASSERT_EQ(GetContent().pictures, 1);
            const uint32_t now = static_cast<TPicture*>(scene->pictures->At(0))->GetTexel(3, 3);
            for (int shift = 0; shift < 24; shift += 8)
                EXPECT_NEAR(int(now >> shift & 0xFF), int(COLOR >> shift & 0xFF), 2);
        }
}

// Both have a picture of one name.
TEST_P(WrittenModel, KeepsToItsOwnPicturesBesideOtherModels)
{
    if (!GetParam().mostPictures)
        return;
    const auto save = [&](const std::string& name, const std::string& model) {
        const std::string file = name + "." + GetParam().ending;
        const FILETYPE* const type = e3GetFileFormat_ByName(e3Wide(file.c_str()).c_str(), nullptr);
        scene.reset(new TSCENE3D(nullptr));
        return Load(model) &&
               scene->SaveA(folder.File(file).c_str(), &type->e3_type, &context, SAVE_ALL);
    };
    const auto getWidth = [&](const std::string& name) {
        scene.reset(new TSCENE3D(nullptr));
        return Load(folder.File(name + "." + GetParam().ending)) && GetContent().pictures == 1
                   ? static_cast<TPicture*>(scene->pictures->At(0))->width
                   : 0;
    };
    for (const int width : {16, 8}) {
        const std::string from = std::to_string(width);
        std::filesystem::create_directory(folder.File(from));
        folder.Write(from + "/a.mtl", "newmtl a\nmap_Kd wood.png\n");
        folder.Write(from + "/a.obj", "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\n"
                                      "usemtl a\nf 1/1 2/1 3/1\n");
        e3_PTR<TPicture>(new TPicture(width, 8, false))
            ->SaveA(folder.File(from + "/wood.png").c_str(), &IID_FT_PNG, nullptr, -1);
        ASSERT_TRUE(save("wide" + from, folder.File(from + "/a.obj")));
    }
    const auto countFiles = [&] {
        const std::filesystem::directory_iterator files(folder.path);
        return std::distance(begin(files), end(files));
    };
    const auto count = countFiles();
    ASSERT_TRUE(save("wide16", folder.File("16/a.obj")));
    ASSERT_TRUE(save("wide8", folder.File(std::string("wide8.") + GetParam().ending)));
    EXPECT_EQ(countFiles(), count) << "they have their files already";
    EXPECT_EQ(getWidth("wide16"), 16);
    EXPECT_EQ(getWidth("wide8"), 8);
    EXPECT_THAT(context.messages, testing::IsEmpty());
}

// Its materials and pictures are found from both places.
TEST_P(WrittenModel, KeepsItsPartsBesideItselfWhenALinkLeadsThere)
{
    const std::string name = std::string("model.") + GetParam().ending;
    std::filesystem::create_directory(folder.File("real"));
    folder.Write("real/" + name, "old");
    std::filesystem::create_symlink("real/" + name, folder.File(name));
    ASSERT_TRUE(Load("/usr/share/assimp/models/glTF2/BoxTextured-glTF-Binary/BoxTextured.glb"));
    PassThroughFile();
    EXPECT_EQ(GetContent().pictures, GetParam().mostPictures ? 1 : 0);
    const std::filesystem::directory_iterator files(folder.path);
    EXPECT_EQ(std::distance(begin(files), end(files)), 2) << "the link and the folder";

    for (const auto& entry : std::filesystem::directory_iterator(folder.File("real")))
        if (const std::string part = entry.path().filename(); part != name)
            folder.Write(part, "of another model, beside the link");
    PassThroughFile();
    EXPECT_EQ(GetContent().pictures, GetParam().mostPictures ? 1 : 0);
}

// Nothing is left to convert, but the textures could still be written.
TEST_P(WrittenModel, LeavesOlderFilesWhenTheConversionFailsOrIsStopped)
{
    ASSERT_TRUE(Load("/usr/share/assimp/models/glTF2/BoxTextured-glTF-Binary/BoxTextured.glb"));
    const std::string name = std::string("model.") + GetParam().ending;
    const e3_GUID& format = e3GetFileFormat_ByName(e3Wide(name.c_str()).c_str(), nullptr)->e3_type;
    ASSERT_TRUE(scene->SaveA(folder.File(name).c_str(), &format, &context, SAVE_ALL));
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path))
        folder.Write(files.emplace_back(entry.path().filename()), "old");
    context.interruptFlags = e3_INTERRUPT_STOP;
    EXPECT_FALSE(scene->SaveA(folder.File(name).c_str(), &format, &context, SAVE_ALL));
    context.interruptFlags = 0;
    while (scene->firstChild)
        scene->RemoveChild(scene->firstChild);
    EXPECT_FALSE(scene->SaveA(folder.File(name).c_str(), &format, &context, SAVE_ALL));
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"there are no faces")));
    for (const std::string& file : files)
        EXPECT_TRUE(folder.Read(file) == "old") << file;
    const std::filesystem::directory_iterator now(folder.path);
    EXPECT_EQ(size_t(std::distance(begin(now), end(now))), files.size());
}

TEST_F(ModelTest, PlyHasColorsForAllItsPartsWhenOneHasThem)
{
    const TempFolder folder;
    for (const char* const file : {"cube_with_vertexcolors.obj", "box.obj"})
        ASSERT_TRUE(Load("/usr/share/assimp/models/OBJ/" + std::string(file)));
    const FILETYPE* const type = e3GetFileFormat_ByName(L"a.ply", nullptr);
    ASSERT_TRUE(scene->SaveA(folder.File("a.ply").c_str(), &type->e3_type, &context, SAVE_ALL));
    std::istringstream text(folder.Read("a.ply"));
    std::string line;
    int numbers = -1; // of a vertex; the last property is that of the faces
    while (std::getline(text, line) && line != "end_header")
        numbers += line.starts_with("property");
    EXPECT_GT(numbers, 6);
    while (std::getline(text, line) && !line.starts_with("3 ")) // until the first triangle
        EXPECT_EQ(std::ranges::count(line, ' ') + 1, numbers) << line;
}

// Floats know only each half metre there.
TEST_F(ModelTest, FilesHaveTheDetailsOfMaps)
{
    const TempFolder folder;
    const auto save = [&](const std::string& name) {
        const std::wstring file = e3Wide(folder.File(name).c_str());
        const FILETYPE* const type = e3GetFileFormat_ByName(file.c_str(), nullptr);
        ASSERT_TRUE(scene->SaveW(file.c_str(), &type->e3_type, &context, SAVE_ALL));
    };
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene, {{0, 0, 0}, {0.25f, 0, 0}, {0, 0, 1}}, {{0, 1, 2}});
    MATRIX3D place;
    place.SetTranslate(POINT3D(5400321, 0, 0));
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetMatrix(&place, false);
    node->SetObject(mesh);
    scene->unitScale = 1;
    save("a.stl");
    save("a.ply");
    const std::wstring words = L" has its origin at 5400000 0 0"; // so that it can be brought back
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"a.stl" + words),
                                                       testing::HasSubstr(L"a.ply" + words)));
    scene->CreateChild(0, nullptr, nullptr)->SetObject(mesh); // a part beside the map
    save("a.obj");
    EXPECT_THAT(folder.Read("a.obj"), testing::AllOf(testing::HasSubstr("\nv 5400321250 0 0\n"),
                                                     testing::HasSubstr("\nv 250 0 0\n")));
    for (const char* const name : {"a.stl", "a.ply", "a.obj"}) {
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File(name)));
        for (const TOBJ3D* const part : GetMeshes())
            EXPECT_EQ((part->points[1] - part->points[0]).Length(), 250) << name;
    }
}

TEST_F(ModelTest, PartsInGlbStandWhereMapsSay)
{
    const TempFolder folder;
    MATRIX3D place;
    place.SetTranslate(_point3d(5400321.2, 0, 0));
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetMatrix(&place, false);
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene, {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}}, {{0, 1, 2}});
    node->SetObject(mesh);
    const FILETYPE* const type = e3GetFileFormat_ByName(L"a.glb", nullptr);
    ASSERT_TRUE(scene->SaveA(folder.File("a.glb").c_str(), &type->e3_type, &context, SAVE_ALL));
    scene.reset(new TSCENE3D(nullptr));
    ASSERT_TRUE(Load(folder.File("a.glb")));
    double farthest = 0;
    for (e3_NODE* const each : e3Each<e3_NODE>(scene->nodeList)) {
        each->GetWorldMatrix(&place, 0);
        farthest = std::max(farthest, place.m[3][0]);
    }
    EXPECT_NEAR(farthest, 5400321.2, 1e-3); // floats know only each half metre there
}

TEST_F(ModelTest, OtherProgramsShowUnlitSurfacesAsTheyAre)
{
    const TempFolder folder;
    const auto save = [&](const char* name) {
        const FILETYPE* const type = e3GetFileFormat_ByName(e3Wide(name).c_str(), nullptr);
        EXPECT_TRUE(scene->SaveA(folder.File(name).c_str(), &type->e3_type, &context, SAVE_ALL));
    };
    ASSERT_TRUE(Load("/usr/share/assimp/models/glTF2/BoxTextured-glTF-Binary/BoxTextured.glb"));
    auto* const box = static_cast<MATERIAL3D*>(GetMeshes().at(0)->GetFaceMaterial(0));
    box->diffuse = {};
    box->emissive = {1, 1, 1};
    box->SetParam(e3MapParam(MAP_EMISSION, MAPPARAM_PICTURE),
                  reinterpret_cast<e3_WORD>(box->maps[MAP_DIFFUSE].picture), e3_VALUE_ANY);
    save("a.dae");
    EXPECT_THAT(folder.Read("a.dae"),
                testing::AllOf(testing::ContainsRegex("<emission>[[:space:]]*<texture"),
                               testing::ContainsRegex("<diffuse>[[:space:]]*<color")));
    box->SetParam(e3_PARAM_TEXTUREALPHA, true, e3_VALUE_BOOL); // leaves would be black squares
    save("a.dae");
    EXPECT_THAT(folder.Read("a.dae"), testing::ContainsRegex("<diffuse>[[:space:]]*<texture"));

    // Programs multiply the picture by the colour, and don't know that of the glow.
    box->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_PICTURE), 0, e3_VALUE_ANY);
    for (const char* const picture : {"map_Kd ", ""}) {
        save("a.obj");
        EXPECT_THAT(folder.Read("a.mtl"),
                    testing::AllOf(testing::HasSubstr("Kd 1 1 1"), testing::HasSubstr("Ke 0 0 0"),
                                   testing::HasSubstr(picture)));
        box->SetParam(e3MapParam(MAP_EMISSION, MAPPARAM_PICTURE), 0, e3_VALUE_ANY);
    }
    save("a.glb");
    EXPECT_THAT(folder.Read("a.glb"),
                testing::AllOf(testing::HasSubstr(R"("baseColorFactor":[1,1,1,1])"),
                               testing::HasSubstr(R"("extensions":{"KHR_materials_unlit":{}})")));
}

TEST_F(ModelTest, ObjLeavesTheMaterialsOfOtherModels)
{
    const TempFolder folder;
    ASSERT_TRUE(Load("/usr/share/assimp/models/OBJ/box.obj"));
    const FILETYPE* const type = e3GetFileFormat_ByName(L"a.obj", nullptr);
    folder.Write("a.mtl", "of another model");
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(scene->SaveA(folder.File("a.obj").c_str(), &type->e3_type, &context, SAVE_ALL));
        EXPECT_EQ(folder.Read("a.mtl"), "of another model");
        EXPECT_THAT(folder.Read("a.obj"), testing::StartsWith("mtllib a1.mtl\n"));
    }
    EXPECT_NE(folder.Read("a1.mtl"), "");
    EXPECT_FALSE(std::filesystem::exists(folder.File("a2.mtl")));
}

using FullDisk = ModelTest;

// The materials of an OBJ lie in a file of their own.
TEST_F(FullDisk, LeavesTheOlderMaterialsOfAModel)
{
    const TempFolder folder;
    folder.Write("model.mtl", "old");
    std::filesystem::create_symlink("/dev/full", folder.File("model.obj"));
    ASSERT_TRUE(Load("/usr/share/assimp/models/OBJ/box.obj"));
    const e3_PTR<e3_STREAM> file(
        new E3_FILESTREAM(folder.WideFile(L"model.obj").c_str(),
                          E3_STREAM_FILE | E3_STREAM_WRITE | E3_STREAM_SILENT));
    FILETYPE* const type = e3GetFileFormat_ByName(L"model.obj", nullptr);
    EXPECT_FALSE(type->Func3d(E3_FORMATOP_SAVESCENE, file, scene, &context));
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"the disk is full")));
    EXPECT_EQ(folder.Read("model.mtl"), "old");
}

TEST_F(FullDisk, LeavesTheOlderModelWhenAPictureHasNoRoom)
{
    const TempFolder folder;
    folder.Write("model.obj", "old");
    ASSERT_TRUE(Load("/usr/share/assimp/models/glTF2/BoxTexcoords-glTF/boxTexcoords.gltf"));
    const FILETYPE* const type = e3GetFileFormat_ByName(L"model.obj", nullptr);
    const auto before = signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit small = {8192, limit.rlim_max}; // enough for all but the picture
    setrlimit(RLIMIT_FSIZE, &small);
    const bool isSaved =
        scene->SaveA(folder.File("model.obj").c_str(), &type->e3_type, &context, SAVE_ALL);
    setrlimit(RLIMIT_FSIZE, &limit);
    signal(SIGXFSZ, before);
    EXPECT_FALSE(isSaved);
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"a picture")));
    EXPECT_EQ(folder.Read("model.obj"), "old");
}

INSTANTIATE_TEST_SUITE_P(Formats, WrittenModel,
                         testing::Values(WRITECASE{"glb", 10, true, true},
                                         WRITECASE{"dae", 10, true, true},
                                         WRITECASE{"obj", 10, false, false},
                                         WRITECASE{"stl", 0, false, false},
                                         WRITECASE{"ply", 1, false, false}),
                         [](const auto& info) { return info.param.ending; });

} // namespace
