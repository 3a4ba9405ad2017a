// What glTF 2 files can have besides what the models of other tests show. Their numbers lie in a
// file beside them.
#include "ModelFixture.h"
#include "TempFolder.h"

#include <array>
#include <cmath>
#include <meshoptimizer.h>
#include <span>
#include <string>
#include <tuple>
#include <vector>

namespace
{

const std::string MODELS = "/usr/share/assimp/models/glTF2/";

class GltfTest : public ModelTest
{
protected:
    // Numbers of one type in a view of their own; answers the number of their accessor.
    template<class Number>
    std::string Add(const std::string& type, const std::vector<Number>& numbers,
                    const std::string& more = "")
    {
        constexpr int CODE = std::is_same_v<Number, float>      ? 5126
                             : std::is_same_v<Number, uint16_t> ? 5123
                             : std::is_same_v<Number, int16_t>  ? 5122
                                                                : 5121;
        const size_t size = numbers.size() * sizeof(Number);
        const size_t count = numbers.size() / (type == "SCALAR" ? 1
                                               : type == "MAT4" ? 16
                                                                : type.back() - '0');
        views += (views.empty() ? "" : ",") + std::string("{\"buffer\":0,\"byteOffset\":") +
                 std::to_string(bytes.size()) + ",\"byteLength\":" + std::to_string(size) + '}';
        accessors += (accessors.empty() ? "" : ",") + std::string("{\"bufferView\":") +
                     std::to_string(added) + ",\"componentType\":" + std::to_string(CODE) +
                     ",\"count\":" + std::to_string(count) + ",\"type\":\"" + type + '"' + more +
                     '}';
        bytes.append(reinterpret_cast<const char*>(numbers.data()), size);
        bytes.resize(bytes.size() + -bytes.size() % 4);
        return std::to_string(added++);
    }

    // The same as meshoptimizer packs them. Both texts have what only this view or accessor has.
    std::string AddPacked(const std::string& packed, int count, int step, const std::string& view,
                          const std::string& accessor)
    {
        const std::string number = std::to_string(count);
        views += (views.empty() ? "" : ",") +
                 ("{\"buffer\":1,\"byteLength\":" + std::to_string(count * step)) +
                 R"(,"extensions":{"EXT_meshopt_compression":{"buffer":0,"byteOffset":)" +
                 std::to_string(bytes.size()) + ",\"byteLength\":" + std::to_string(packed.size()) +
                 ",\"count\":" + number + ",\"byteStride\":" + std::to_string(step) + ',' + view +
                 "}}}";
        accessors += (accessors.empty() ? "" : ",") + ("{\"bufferView\":" + std::to_string(added)) +
                     ",\"count\":" + number + ',' + accessor + '}';
        bytes += packed;
        return std::to_string(added++);
    }

    // As some editors and programs write it: with a mark before the text, and with names that
    // aren't in UTF-8.
    bool LoadText(const std::string& rest)
    {
        folder.Write("its numbers.bin", bytes);
        folder.Write("model.gltf", "\xEF\xBB\xBF{\"asset\":{\"copyright\":\"M\xFCller\"},"
                                   R"("buffers":[{"byteLength":)" +
                                       std::to_string(bytes.size()) +
                                       R"(,"uri":"its%20numbers.bin"})" + otherBuffers +
                                       "],\"bufferViews\":[" + views + "],\"accessors\":[" +
                                       accessors + "]," + rest + "}");
        scene.reset(new TSCENE3D(nullptr));
        context.messages.clear();
        return Load(folder.File("model.gltf"));
    }

    // Of the mesh that the scene shows first.
    std::vector<POINT3D> GetPoints(int mesh = 0) const
    {
        const TOBJ3D& from = *GetMeshes().at(mesh);
        return {from.points, from.points + from.pointcount};
    }

    TempFolder folder;
    std::string bytes, otherBuffers, views, accessors;
    int added = 0;
};

const char* const ONENODE = R"("scenes":[{"nodes":[0]}],"nodes":[{"mesh":0}],"meshes":)";

// The same triangle in all of them.
TEST_F(GltfTest, PointsHaveNumbersOfAllTypes)
{
    const std::string floats = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    const std::string changed = Add<float>("VEC3", {1, 0, 0}),
                      second = Add<uint16_t>("SCALAR", {1});
    const auto getSparse = [&](const std::string& places, const std::string& values) {
        return R"(,"sparse":{"count":1,"indices":{"componentType":5123,"bufferView":)" + places +
               R"(},"values":{"bufferView":)" + values + "}}";
    };
    const std::string all[] = {
        floats,
        Add<uint8_t>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0}),
        Add<int16_t>("VEC3", {0, 0, 0, 32767, 0, 0, 0, 32767, 0}, ",\"normalized\":true"),
        Add<float>("VEC3", {0, 0, 0, 9, 9, 9, 0, 1, 0}, getSparse(second, changed)),
        Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0, -0.f, 0, 0, 0, 1, 1e-17f, 1, -1e-17f, 0}),
    };
    for (const std::string& points : all) {
        ASSERT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                             "}}]}]"))
            << points;
        EXPECT_THAT(GetPoints(),
                    testing::UnorderedElementsAre(POINT3D(), POINT3D(1, 0, 0), POINT3D(0, 1, 0)))
            << points;
    }
}

// Programs for construction and maps put the vertices of all parts into one list.
TEST_F(GltfTest, PartsHaveOnlyTheirOwnPointsOfACommonList)
{
    const std::string corners = Add<uint8_t>("SCALAR", {2, 3, 4}),
                      last = Add<uint8_t>("SCALAR", {4}), place = Add<float>("VEC3", {4, 4, 4});
    const std::string sparse =
        R"(,"sparse":{"count":1,"indices":{"componentType":5121,"bufferView":)" + last +
        R"(},"values":{"bufferView":)" + place + "}}";
    const std::vector<float> places = {0, 0, 0, 0, 0, 1, 2, 0, 0, 3, 0, 0, 4, 4, 4};
    for (const std::string& points : {Add("VEC3", places), Add("VEC3", places, sparse)}) {
        ASSERT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                             "},\"indices\":" + corners + "}]}]"));
        EXPECT_THAT(GetPoints(), testing::UnorderedElementsAre(POINT3D(2, 0, 0), POINT3D(3, 0, 0),
                                                               POINT3D(4, 4, 4)));
    }
}

// A square, a line and a copy of both that is turned by 180 degrees. The file for programs that
// can't unpack is missing.
TEST_F(GltfTest, PartsCanBePacked)
{
    otherBuffers = R"(,{"uri":"spare.bin","extensions":{"EXT_meshopt_compression":
                       {"fallback":true}}})";
    const float places[] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0}, normal[] = {0, 0, 1, 0};
    const float turns[] = {0, 0, 0, 1, 0, 0, 1, 0};
    const uint32_t corners[] = {0, 1, 2, 0, 2, 3}, ends[] = {0, 2};
    uint32_t points[12];
    meshopt_encodeFilterExp(points, 4, 12, 20, places);
    std::array<int8_t, 4> normals[4];
    for (auto& packed : normals)
        meshopt_encodeFilterOct(&packed, 1, 4, 8, normal);
    int16_t rotations[8];
    meshopt_encodeFilterQuat(rotations, 2, 8, 16, turns);
    const auto packNumbers = [](const void* numbers, size_t count, size_t step) {
        std::string packed(meshopt_encodeVertexBufferBound(count, step), 0);
        packed.resize(meshopt_encodeVertexBuffer(reinterpret_cast<uint8_t*>(packed.data()),
                                                 packed.size(), numbers, count, step));
        return packed;
    };
    using ENCODER = size_t (*)(uint8_t*, size_t, const uint32_t*, size_t);
    const auto packCorners = [](ENCODER encode, std::span<const uint32_t> numbers) {
        std::string packed(100, 0);
        packed.resize(encode(reinterpret_cast<uint8_t*>(packed.data()), packed.size(),
                             numbers.data(), numbers.size()));
        return packed;
    };
    const std::string point = AddPacked(packNumbers(points, 4, 12), 4, 12,
                                        R"("mode":"ATTRIBUTES","filter":"EXPONENTIAL")",
                                        R"("componentType":5126,"type":"VEC3")");
    const std::string smooth =
        AddPacked(packNumbers(normals, 4, 4), 4, 4, R"("mode":"ATTRIBUTES","filter":"OCTAHEDRAL")",
                  R"("componentType":5120,"type":"VEC3","normalized":true)");
    const std::string turn = AddPacked(packNumbers(rotations, 2, 8), 2, 8,
                                       R"("mode":"ATTRIBUTES","filter":"QUATERNION")",
                                       R"("componentType":5122,"type":"VEC4","normalized":true)");
    const std::string face =
        AddPacked(packCorners(meshopt_encodeIndexBuffer, corners), 6, 2, R"("mode":"TRIANGLES")",
                  R"("componentType":5123,"type":"SCALAR")");
    const std::string line =
        AddPacked(packCorners(meshopt_encodeIndexSequence, ends), 2, 4, R"("mode":"INDICES")",
                  R"("componentType":5125,"type":"SCALAR")");
    ASSERT_TRUE(LoadText(
        R"("scenes":[{"nodes":[0]}],"nodes":[{"mesh":0,"extensions":{"EXT_mesh_gpu_instancing":
        {"attributes":{"ROTATION":)" +
        turn + R"(}}}}],"meshes":[{"primitives":[{"attributes":{"POSITION":)" + point +
        ",\"NORMAL\":" + smooth + "},\"indices\":" + face + R"(},{"mode":1,"attributes":
        {"POSITION":)" +
        point + "},\"indices\":" + line + "}]}]"));
    const TOBJ3D& mesh = *GetMeshes().at(1);
    EXPECT_THAT(GetPoints(), testing::UnorderedElementsAre(POINT3D(), POINT3D(1, 0, 0),
                                                           POINT3D(1, 1, 0), POINT3D(0, 1, 0)));
    EXPECT_EQ(mesh.facecount, 2u);
    EXPECT_EQ(mesh.linecount, 1u);
    ASSERT_TRUE(mesh.normalpoints);
    EXPECT_EQ(mesh.normalpoints[0], POINT3D(0, 0, 1));
    BOX3D box;
    scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
    EXPECT_LT((box.min - POINT3D(-1, 0, -1)).Length(), 1e-3);
}

// One point has no weight, as Blender 2.8 writes it.
TEST_F(GltfTest, PackedFiguresKeepTheirShape)
{
    const std::string points = Add<uint16_t>("VEC3", {16000, 0, 0, 16100, 0, 0, 16000, 100, 0}),
                      bones = Add<uint16_t>("VEC4", std::vector<uint16_t>(12)),
                      weights = Add<float>("VEC4", {1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0}),
                      toBone = Add<float>(
                          "MAT4", {1e-5f, 0, 0, 0, 0, 1e-5f, 0, 0, 0, 0, 1e-5f, 0, 0, 0, 0, 1});
    ASSERT_TRUE(LoadText(
        R"("scenes":[{"nodes":[0,1]}],"nodes":[{"mesh":0,"skin":0},{"translation":[1,0,0]}],
        "skins":[{"joints":[1],"inverseBindMatrices":)" +
        toBone + R"(}],"meshes":[{"primitives":[{"attributes":{"POSITION":)" + points +
        ",\"JOINTS_0\":" + bones + ",\"WEIGHTS_0\":" + weights + "}}]}]"));
    BOX3D box;
    scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
    EXPECT_NEAR(box.max.x - box.min.x, 0.001f, 1e-6);
}

// Two figures in one place, whose bones alone move them. Only the node of the first one is mirrored
// with these, and tells that its outside stays outside.
TEST_F(GltfTest, MirroredFiguresHaveTheirOutsideOutside)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0}),
                      bones = Add<uint16_t>("VEC4", std::vector<uint16_t>(12)),
                      weights = Add<float>("VEC4", {1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0});
    const auto getFronts = [&] {
        std::vector<float> fronts;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            if (dynamic_cast<e3_SKIN*>(node->object.get())) {
                const e3_PTR<e3_MESH> mesh(node->object->EvaluateMesh(e3_CLONE_SELF, nullptr));
                MATRIX3D world;
                node->GetWorldMatrix(&world, 0);
                POINT3D corners[3];
                for (int i = 0; i < 3; ++i)
                    corners[i] = world.PointTransform(mesh->points[mesh->faces[0][i]]);
                const POINT3D front = Cross(corners[1] - corners[0], corners[2] - corners[0]);
                fronts.push_back(front.y * (world.IsFlipped() ? -1 : 1));
                if (mesh->normalpoints) { // saved with it
                    const POINT3D normal(world.VectorTransform(mesh->normalpoints[0]));
                    EXPECT_GT(Dot(front, normal), 0);
                }
            }
        return fronts;
    };
    for (const std::string width : {"1", "-1"}) {
        ASSERT_TRUE(
            LoadText(R"("scenes":[{"nodes":[0,3]}],"nodes":[{"children":[1,2],"scale":[)" + width +
                     R"(,1,1]},{"mesh":0,"skin":0},{},{"mesh":0,"skin":0}],"skins":[{"joints":[2]}],
            "meshes":[{"primitives":[{"attributes":{"POSITION":)" +
                     points + ",\"JOINTS_0\":" + bones + ",\"WEIGHTS_0\":" + weights + "}}]}]"));
        const auto areRight = testing::ElementsAre(-1, width == "1" ? -1 : 1);
        EXPECT_THAT(getFronts(), areRight);
        const FILETYPE* const type = e3GetFileFormat_ByName(L"saved.glb", nullptr);
        ASSERT_TRUE(
            scene->SaveA(folder.File("saved.glb").c_str(), &type->e3_type, &context, SAVE_ALL));
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File("saved.glb")));
        EXPECT_THAT(getFronts(), areRight) << "saved";
    }
}

TEST_F(GltfTest, TrianglesOfAllKindsFaceTheSameWay)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0});
    const std::pair<int, std::vector<uint8_t>> kinds[] = {
        {4, {0, 1, 2, 0, 2, 3}}, {5, {0, 1, 3, 2}}, {6, {0, 1, 2, 3}}};
    for (const auto& [mode, corners] : kinds) {
        ASSERT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                             "},\"mode\":" + std::to_string(mode) +
                             ",\"indices\":" + Add("SCALAR", corners) + "}]}]"));
        const TOBJ3D& square = *GetMeshes().at(0);
        ASSERT_EQ(square.facecount, 2u) << mode;
        for (int face = 0; face < 2; ++face) {
            EXPECT_EQ(square.smoothgroups[face], 0u) << "without normals it is flat";
            const auto point = [&](int corner) {
                return square.points[square.faces[face][corner]];
            };
            EXPECT_GT(Cross(point(1) - point(0), point(2) - point(0)).z, 0) << mode;
        }
    }
}

TEST_F(GltfTest, FacesStayRoundBesideLines)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    const std::string normals = Add<float>("VEC3", {0, 0, 1, 1, 0, 0, 0, 1, 0});
    const std::string part = "{\"attributes\":{\"POSITION\":" + points;
    ASSERT_TRUE(LoadText(ONENODE + ("[{\"primitives\":[" + part + ",\"NORMAL\":" + normals) +
                         "}}," + part + "},\"mode\":1}]}]"));
    EXPECT_TRUE(GetMeshes().at(0)->normalpoints);
}

// Some programs list all nodes as those at the top. What has no name is found by its place.
TEST_F(GltfTest, ANodeCanStandInSeveralPlaces)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    const auto load = [&](const std::string& below) {
        return LoadText(R"("scenes":[{"nodes":[0,1]}],"nodes":[{"children":[1]},{"mesh":0)" +
                        below + R"(}],"meshes":[{"primitives":[{"attributes":{"POSITION":)" +
                        points + "}}]}]");
    };
    ASSERT_TRUE(load(""));
    ASSERT_EQ(GetMeshes().size(), 2u);
    EXPECT_STREQ(GetMeshes()[0]->name.GetBuffer(), L"meshes[0]");
    EXPECT_FALSE(load(",\"children\":[0]")) << "below itself";
}

// As programs write it that make files small.
TEST_F(GltfTest, AMeshStandsWhereItsCopiesAre)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    const std::string places = Add<float>("VEC3", {0, 0, 5, 0, 0, 9});
    const std::string turns = Add<int16_t>("VEC4", {0, 0, 32767, 0, 0, 0, 0, 32767}, // by 180
                                           ",\"normalized\":true");
    ASSERT_TRUE(LoadText(R"("scenes":[{"nodes":[0]}],"nodes":[{"mesh":0,"translation":[3,0,0],
        "extensions":{"EXT_mesh_gpu_instancing":{"attributes":{"TRANSLATION":)" +
                         places + ",\"ROTATION\":" + turns +
                         R"(}}}}],"meshes":[{"primitives":[{"attributes":{"POSITION":)" + points +
                         "}}]}]"));
    EXPECT_EQ(GetMeshes().size(), 2u);
    BOX3D box;
    scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
    EXPECT_LT((box.min - POINT3D(2, -9, -1)).Length(), 1e-3);
    EXPECT_LT((box.max - POINT3D(4, -5, 1)).Length(), 1e-3);
}

TEST_F(GltfTest, LinesFromOnePointHaveTheirOwnColors)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 1, 0});
    const std::string colors = Add<float>("VEC3", {1, 0, 0, 1, 0, 0, 0, 1, 0, 0, 1, 0});
    ASSERT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                         ",\"COLOR_0\":" + colors + "},\"mode\":1}]}]"));
    const TOBJ3D& axes = *GetMeshes().at(0);
    EXPECT_EQ(axes.pointcount, 3u);
    ASSERT_TRUE(axes.linecolors && axes.linecount == 2);
    EXPECT_LT((axes.linecolors[0] - POINT3D(1, 0, 0)).Length(), 1e-3);
    EXPECT_LT((axes.linecolors[1] - POINT3D(0, 1, 0)).Length(), 1e-3);
}

TEST_F(GltfTest, LinesHaveTheColorOfAnUnlitMaterial)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0});
    ASSERT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                         R"(},"mode":1,"material":0}]}],"materials":[{"pbrMetallicRoughness":
                         {"baseColorFactor":[1,0,0,1],"roughnessFactor":0.5},
                         "extensions":{"KHR_materials_unlit":{}}}])"));
    const TOBJ3D& line = *GetMeshes().at(0);
    EXPECT_EQ(static_cast<MATERIAL3D*>(line.GetLineMaterial(0))->specularStrength, 0);
    ASSERT_TRUE(line.linecolors);
    EXPECT_LT((line.linecolors[0] - POINT3D(1, 0, 0)).Length(), 1e-3);
}

// Jumps, bent ways, and a shape that goes the other way than its own.
TEST_F(GltfTest, MovesAsItsCurvesSay)
{
    const std::string times = Add<float>("SCALAR", {0, 1, 2});
    const std::string jumps = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 2, 0, 0});
    // For each key how the way comes, the place, and how the way goes.
    const std::string bends = Add<float>("VEC3", {0, 0, 0, 0, 0, 0, 0, 0, 0, //
                                                  0, 0, 0, 1, 0, 0, 0, 0, 0, //
                                                  0, 0, 0, 2, 0, 0, 0, 0, 0});
    const std::string weights = Add<float>("SCALAR", {0, -1, -1});
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    const std::string ways = Add<float>("VEC3", {0, 0, 1, 0, 0, 1, 0, 0, 1});
    const auto sampler = [&](const std::string& values, const char* kind) {
        return "{\"input\":" + times + ",\"output\":" + values + ",\"interpolation\":" + kind + '}';
    };
    ASSERT_TRUE(LoadText(
        R"("scenes":[{"nodes":[0]}],
        "nodes":[{"children":[1,2]},{"name":"Jumps"},{"name":"Glides","mesh":0}],
        "meshes":[{"primitives":[{"attributes":{"POSITION":)" +
        points + "},\"targets\":[{\"POSITION\":" + ways + "}]}]}],\"animations\":[{\"samplers\":[" +
        sampler(jumps, "\"STEP\"") + ',' + sampler(bends, "\"CUBICSPLINE\"") + ',' +
        sampler(weights, "0") + // as Babylon.js' exporter for Maya writes it
        R"(],"channels":[{"sampler":0,"target":{"node":1,"path":"translation"}},
                         {"sampler":1,"target":{"node":2,"path":"translation"}},
                         {"sampler":2,"target":{"node":2,"path":"weights"}}]}])"));
    for (const auto& [time, jump, way, weight] : {std::tuple(0.25f, 0.f, 0.156f, -0.25f),
                                                  {0.75f, 0.f, 0.844f, -0.75f},
                                                  {1.25f, 1.f, 1.156f, -1.f}}) {
        scene->SetTime(time, 1);
        const auto getPlace = [&](const wchar_t* name) {
            MATRIX3D world;
            for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
                if (node->name.GetBuffer() == std::wstring_view(name))
                    node->GetWorldMatrix(&world, 0);
            return world.m[3][0];
        };
        EXPECT_NEAR(getPlace(L"Jumps"), jump, 1e-4) << time;
        EXPECT_NEAR(getPlace(L"Glides"), way, 1e-2) << time;
        EXPECT_THAT(GetPoints(),
                    testing::UnorderedElementsAre(POINT3D(0, 0, weight), POINT3D(1, 0, weight),
                                                  POINT3D(0, 1, weight)));
    }
}

// It moves in the first clip alone.
TEST_F(GltfTest, NodesStandAsBeforeInClipsThatDontMoveThem)
{
    const std::string times = Add<float>("SCALAR", {0, 1});
    const std::string places = Add<float>("VEC3", {0, 0, 0, 9, 0, 0});
    const auto clip = [&](int node) {
        return "{\"samplers\":[{\"input\":" + times + ",\"output\":" + places +
               "}],\"channels\":[{\"sampler\":0,\"target\":{\"node\":" + std::to_string(node) +
               ",\"path\":\"translation\"}}]}";
    };
    ASSERT_TRUE(LoadText(R"("scenes":[{"nodes":[0,1]}],"nodes":[{"translation":[5,0,0]},{}],
        "animations":[)" +
                         clip(0) + ',' + clip(1) + ']'));
    e3_NODE* const node = scene->lastChild->firstChild;
    for (const auto& [number, place] : {std::pair(0, 9), {1, 5}}) {
        scene->ActivateRange(static_cast<e3_MAINRANGE*>(scene->ranges->At(number)));
        scene->SetTime(1, 1);
        MATRIX3D world;
        node->GetWorldMatrix(&world, 0);
        EXPECT_EQ(world.m[3][0], place);
    }
}

TEST_F(GltfTest, MeshesHaveTheirOwnShapeInClipsThatDontBlendIt)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    const std::string way = Add<float>("VEC3", {0, 0, 0, 0, 0, 0, 0, 1, 0});
    const std::string times = Add<float>("SCALAR", {0, 1}), weights = Add<float>("SCALAR", {0, 5});
    const std::string places = Add<float>("VEC3", {0, 0, 0, 9, 0, 0});
    const auto clip = [&](const std::string& output, const char* path) {
        return "{\"samplers\":[{\"input\":" + times + ",\"output\":" + output +
               "}],\"channels\":[{\"sampler\":0,\"target\":{\"node\":0,\"path\":\"" + path +
               "\"}}]}";
    };
    ASSERT_TRUE(LoadText(
        R"("scenes":[{"nodes":[0]}],"nodes":[{"mesh":0}],"meshes":[{"primitives":[{"attributes":
        {"POSITION":)" +
        points + "},\"targets\":[{\"POSITION\":" + way + "}]}]}],\"animations\":[" +
        clip(weights, "weights") + ',' + clip(places, "translation") + ']'));
    for (const auto& [number, height] : {std::pair(0, 6.f), {1, 1.f}}) {
        scene->ActivateRange(static_cast<e3_MAINRANGE*>(scene->ranges->At(number)));
        scene->SetTime(1, 1);
        EXPECT_THAT(GetPoints(), testing::Contains(POINT3D(0, height, 0)));
    }
}

// The first one stands as the mesh says, the second one has its own mixture, and the third moves.
TEST_F(GltfTest, EachNodeHasTheShapeOfItsOwnWeights)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    const std::string way = Add<float>("VEC3", {0, 0, 0, 0, 0, 0, 0, 1, 0});
    const std::string times = Add<float>("SCALAR", {0, 1}), weights = Add<float>("SCALAR", {3, 5});
    ASSERT_TRUE(LoadText(
        R"("scenes":[{"nodes":[0,1,2]}],"nodes":[{"mesh":0},{"mesh":0,"weights":[2]},{"mesh":0}],
        "meshes":[{"weights":[1],"primitives":[{"attributes":{"POSITION":)" +
        points + "},\"targets\":[{\"POSITION\":" + way +
        "}]}]}],\"animations\":[{\"samplers\":[{\"input\":" + times + ",\"output\":" + weights +
        R"(}],"channels":[{"sampler":0,"target":{"node":2,"path":"weights"}}]}])"));
    scene->SetTime(0.5f, 1);
    for (const auto& [mesh, height] : {std::pair(0, 2.f), {1, 3.f}, {2, 5.f}})
        EXPECT_THAT(GetPoints(mesh), testing::Contains(POINT3D(0, height, 0)));
}

// One of them is turned by 0.3, scaled by 1.5 and moved by (-0.2, -0.1), all from its left upper
// corner.
TEST_F(GltfTest, TurnsItsPictures)
{
    ASSERT_TRUE(Load(MODELS + "textureTransform/TextureTransformTest.gltf"));
    const float across = 1.5f * (std::cos(0.3f) + std::sin(0.3f)) - 0.2f;
    const float down = 1.5f * (std::cos(0.3f) - std::sin(0.3f)) - 0.1f;
    bool isFound = false;
    for (const TOBJ3D* const mesh : GetMeshes()) {
        auto* const material = static_cast<MATERIAL3D*>(mesh->GetFaceMaterial(0));
        material->Update(0);
        const auto& m = material->maps[MAP_DIFFUSE].matrix; // for the right lower corner, (1, 0)
        isFound = isFound ||
                  std::hypot(m[0][0] + m[2][0] - across, m[0][1] + m[2][1] - (1 - down)) < 1e-5f;
    }
    EXPECT_TRUE(isFound);
}

TEST_F(GltfTest, OpensWhenItsNumbersLieInALargeFile)
{
    folder.Write("large.bin", "");
    std::filesystem::resize_file(folder.File("large.bin"), 1 << 30); // the disk keeps nothing of it
    folder.Write("model.gltf", R"({"buffers":[{"uri":"large.bin"}],
        "bufferViews":[{"buffer":0,"byteLength":36}],
        "accessors":[{"bufferView":0,"componentType":5126,"count":3,"type":"VEC3"}],)" +
                                   std::string(ONENODE) +
                                   R"([{"primitives":[{"attributes":{"POSITION":0}}]}]})");
    EXPECT_TRUE(Load(folder.File("model.gltf")));
    EXPECT_THAT(context.messages, testing::IsEmpty());
}

// These numbers are all 0, so unpacking them fails, but not for want of memory.
TEST_F(GltfTest, PackedNumbersMayBecomeManyTimesAsLarge)
{
    folder.Write("packed.bin", "");
    std::filesystem::resize_file(folder.File("packed.bin"), 10 << 20);
    folder.Write("model.gltf", R"({"extensionsUsed":["EXT_meshopt_compression"],"nodes":[],
        "buffers":[{"uri":"packed.bin"}],"bufferViews":[{"extensions":{"EXT_meshopt_compression":
        {"buffer":0,"byteLength":10485760,"mode":"ATTRIBUTES","count":10000000,
        "byteStride":160}}}]})");
    EXPECT_FALSE(Load(folder.File("model.gltf")));
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::EndsWith(L"parts are damaged")));
}

TEST_F(GltfTest, SurfacesThatOnlyGlowHaveTheirPictureWhereItBelongs)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    const std::string first = Add<float>("VEC2", {0, 0, 0, 0, 0, 0}),
                      second = Add<float>("VEC2", {5, 0, 6, 0, 5, 1});
    ASSERT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                         ",\"TEXCOORD_0\":" + first + ",\"TEXCOORD_1\":" + second +
                         R"(},"material":0}]}],
        "materials":[{"emissiveTexture":{"index":0,"texCoord":1}}],"textures":[{"source":0}],
        "images":[{"uri":"lamp.png"}])"));
    EXPECT_EQ(GetMeshes().at(0)->texpoints[0].x, 5);
}

// Metal has the colour of what it mirrors, whichever way a file tells that.
TEST_F(GltfTest, MetalHasItsColor)
{
    constexpr POINT3D GOLD{1, 0.5f, 0.25f}, BLACK;
    const std::string mirrors = R"("specularFactor":[1,0.5,0.25])";
    const auto older = [](const std::string& values) {
        return R"("extensions":{"KHR_materials_pbrSpecularGlossiness":{)" + values + "}}";
    };
    const struct {
        const char* name;
        std::string material;
        POINT3D color;
        float metalness; // -1: it is told by highlights
    } cases[] = {
        {"plain", R"("pbrMetallicRoughness":{"baseColorFactor":[1,0.5,0.25,1]})", GOLD, 1},
        {"older", older(R"("diffuseFactor":[0,0,0,1],)" + mirrors), GOLD, 1},
        {"converted", R"("pbrMetallicRoughness":{"baseColorFactor":[0,0,0,1],"metallicFactor":0},
            "extensions":{"KHR_materials_ior":{"ior":1000},
                          "KHR_materials_specular":{"specularColorFactor":[1,0.5,0.25]}})",
         GOLD, 1},
        {"black paint that shines",
         R"("pbrMetallicRoughness":{"metallicFactor":0},)" +
             older(R"("diffuseFactor":[0,0,0,1],)" + mirrors),
         BLACK, -1},
        {"rubber", older(R"("diffuseFactor":[0,0,0,1],"specularFactor":[0.04,0.04,0.04])"), BLACK,
         -1},
        {"paint", older(R"("diffuseFactor":[1,0.5,0.25,1])"), GOLD, -1},
    };
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    for (const auto& [name, text, color, metalness] : cases) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                             R"(},"material":0}]}],"materials":[{)" + text + "}]"));
        const auto* const material = static_cast<MATERIAL3D*>(GetMeshes().at(0)->GetMaterial());
        EXPECT_EQ(material->metalness, std::max(metalness, 0.f));
        EXPECT_EQ(material->roughness < 0, metalness < 0);
        EXPECT_NEAR(material->diffuse.x, color.x, 1e-5f);
        EXPECT_NEAR(material->diffuse.y, color.y ? 0.735358f : 0, 1e-5f) << "as a screen shows it";
    }
}

// Files that other programs wrote, and older ones of ours, have another measure.
TEST_F(GltfTest, HighlightsAreAsSmallAsTheyWereSaved)
{
    const struct {
        const char *roughness, *glossiness;
        float exponent;
    } cases[] = {
        {"0.66874", "0.33126", 8}, {"0", "1", 2048}, {"0.98", "0.008", 8}, {"1", "0.5", 500}};
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    for (const auto& [roughness, glossiness, exponent] : cases) {
        ASSERT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                             R"(},"material":0}]}],"materials":[{"pbrMetallicRoughness":{
                                     "metallicFactor":0,"roughnessFactor":)" +
                             roughness + R"(},"extensions":{
                                     "KHR_materials_pbrSpecularGlossiness":{"glossinessFactor":)" +
                             glossiness + "}}}]"));
        const auto* const material = static_cast<MATERIAL3D*>(GetMeshes().at(0)->GetMaterial());
        EXPECT_NEAR(GlossinessToPhong(material->glossiness), exponent, 0.01 * exponent);
    }
}

// Where it is grey, they are lit by their normals or stand out from the background.
TEST_F(GltfTest, PointsHaveTheColorOfTheirMaterial)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0}), green = Add<float>("VEC3", {0, 1, 0});
    const auto load = [&](const std::string& attributes, const std::string& color) {
        EXPECT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"mode":0,"material":0,"attributes":{
            "POSITION":)" + points) +
                             attributes + R"(}}]}],"materials":[{"pbrMetallicRoughness":{
                "baseColorFactor":)" +
                             color + "}}]"));
        const TOBJ3D& cloud = *GetMeshes().at(0);
        std::vector colors(cloud.colorpoints, cloud.colorpoints + cloud.colorcount);
        for (POINT3D& color : colors)
            color = {std::round(color.x), std::round(color.y), std::round(color.z)};
        return colors;
    };
    EXPECT_THAT(load("", "[1,0,0,1]"), testing::ElementsAre(POINT3D(1, 0, 0)));
    EXPECT_THAT(load(",\"COLOR_0\":" + green, "[1,0,0,1]"), testing::ElementsAre(POINT3D(0, 1, 0)));
    EXPECT_THAT(load("", "[0.5,0.5,0.5,1]"), testing::IsEmpty());
}

// Such pictures stand in extensions. The second one is of a kind that nobody reads here.
TEST_F(GltfTest, HasWebpPicturesAndTellsWhichOnesItLacks)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    ASSERT_TRUE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                         R"(},"material":0},{"attributes":{"POSITION":)" + points +
                         R"(},"material":1}]}],
        "materials":[{"pbrMetallicRoughness":{"baseColorTexture":{"index":0}}},
                     {"pbrMetallicRoughness":{"baseColorTexture":{"index":1}}}],
        "textures":[{"extensions":{"EXT_texture_webp":{"source":0}}},
                    {"extensions":{"KHR_texture_basisu":{"source":1}}}],
        "images":[{"uri":"data:image/webp;base64,UklGRhwAAABXRUJQVlA4TA8AAAAvAAAAAAcQ/Y/+ByKi/wEA",
                   "mimeType":"image/webp"},
                  {"uri":"data:image/ktx2;base64,q0tUWCAyMLsNChoK","mimeType":"image/ktx2",
                   "name":"wood"}])"));
    const auto* const material = static_cast<MATERIAL3D*>(GetMeshes().at(0)->GetFaceMaterial(0));
    TPicture* const picture = material->maps[MAP_DIFFUSE].picture;
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->GetTexel(0, 0) & 0xFFFFFF, 0xFFu);
    EXPECT_THAT(context.messages,
                testing::ElementsAre(
                    L"warning:model.gltf needs files that can't be found or read: wood.ktx2"));
}

TEST_F(GltfTest, IsRefusedWithTheReasonWhenItIsDamaged)
{
    const std::string points = Add<float>("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    const std::string sound = accessors;
    struct CASE {
        const char *from, *to; // in the accessor
        const wchar_t* reason;
    };
    const CASE cases[] = {
        {"\"count\":3", "\"count\":4", L"a part of it is missing"},
        {"\"count\":3", "\"count\":3,\"byteOffset\":4", L"a part of it is missing"},
        {"\"count\":3", "\"count\":3,\"byteOffset\":9007199254740992", L"a part of it is missing"},
        {"\"count\":3", "\"count\":-1", L"its \"count\" is wrong"},
        {"\"count\":3", "\"count\":4000000000", L"it has too many elements"},
        {"\"bufferView\":0,", "\"bufferView\":1,", L"one of its \"bufferViews\" is missing"},
        {"5126", "5127", L"it has numbers of an unknown type"},
    };
    for (const auto& [from, to, reason] : cases) {
        accessors = sound;
        accessors.replace(accessors.find(from), strlen(from), to);
        EXPECT_FALSE(LoadText(ONENODE + (R"([{"primitives":[{"attributes":{"POSITION":)" + points) +
                              "}}]}]"));
        ASSERT_EQ(context.messages.size(), 1u) << to;
        EXPECT_EQ(context.messages[0],
                  L"error:model.gltf can't be loaded: " + std::wstring(reason));
    }
}

} // namespace
