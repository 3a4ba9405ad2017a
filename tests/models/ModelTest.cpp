// Models of Debian's package assimp-testmodels, which come from many programs.
#include "Animation/E3GCSkin.h"
#include "Archive.h"
#include "common/Meanwhile.h"
#include "common/Random15.h"
#include "ModelFixture.h"
#include "TempFolder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sys/wait.h>
#include <tuple>

namespace
{

const std::string MODELS = "/usr/share/assimp/models/";

std::string ReadAll(const std::string& file)
{
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

struct MODELCASE {
    const char* file;
    size_t points, faces, lines;
    int materials, pictures;
};

void PrintTo(const MODELCASE& model, std::ostream* out) { *out << model.file; }

class EveryFormat : public ModelTest, public testing::WithParamInterface<MODELCASE>
{
};

TEST_P(EveryFormat, BringsGeometryMaterialsAndPictures)
{
    const MODELCASE& expected = GetParam();
    ASSERT_TRUE(Load(MODELS + expected.file));
    size_t points = 0, faces = 0, lines = 0;
    for (TOBJ3D* const mesh : GetMeshes()) {
        points += mesh->pointcount;
        faces += mesh->facecount;
        lines += mesh->linecount;
    }
    EXPECT_EQ(points, expected.points);
    EXPECT_EQ(faces, expected.faces);
    EXPECT_EQ(lines, expected.lines);
    EXPECT_EQ(scene->materials->count - 1, expected.materials); // without the default one
    EXPECT_EQ(scene->pictures ? scene->pictures->count : 0, expected.pictures);
    EXPECT_TRUE(context.messages.empty());
}

INSTANTIATE_TEST_SUITE_P(
    Models, EveryFormat,
    testing::Values(MODELCASE{"OBJ/spider.obj", 734, 1312, 0, 4, 4}, // ".\" before its pictures
                    MODELCASE{"OBJ/testmixed.obj", 8, 6, 18, 1, 0},
                    MODELCASE{"OBJ/testline.obj", 8, 0, 18, 0, 0},
                    MODELCASE{"Collada/duck.dae", 2108, 2144, 0, 1, 1}, // large polygons
                    MODELCASE{"Collada/human.zae", 14444, 14398, 0, 2, 1},
                    MODELCASE{"glTF2/BoxTextured-glTF-Binary/BoxTextured.glb", 8, 12, 0, 1, 1},
                    MODELCASE{"glTF2/BoxTextured-glTF/BoxTextured.gltf", 8, 12, 0, 1, 1},
                    MODELCASE{"glTF2/draco/2CylinderEngine.gltf", 57384, 110326, 0, 34, 0},
                    MODELCASE{"glTF2/issue_3269/texcoord_crash.gltf", 20, 10, 0, 5, 1},
                    MODELCASE{"glTF/CesiumMilkTruck/CesiumMilkTruck.gltf", 1840, 3624, 0, 4, 1},
                    MODELCASE{"FBX/embedded_ascii/box.FBX", 8, 6, 0, 1, 1},
                    MODELCASE{"LWO/LWO2/boxuv.lwo", 8, 6, 0, 1, 1},
                    MODELCASE{"PLY/points.ply", 4, 0, 0, 0, 0},
                    MODELCASE{"OBJ/box_UTF16BE.obj", 8, 6, 0, 1, 0},
                    MODELCASE{"Collada/cube_UTF16LE.dae", 8, 6, 0, 1, 0},
                    MODELCASE{"STL/Spider_ascii.stl", 722, 1312, 0, 1, 0},
                    MODELCASE{"STL/Spider_binary.stl", 722, 1312, 0, 1, 0}),
    [](const auto& info) {
        std::string name = std::filesystem::path(info.param.file).filename();
        std::ranges::replace(name, '.', '_');
        return name;
    });

// --- How it stands in the scene

TEST_F(ModelTest, StandsUprightInMetresOrInTheUnitOfTheScene)
{
    const auto load = [&] {
        EXPECT_TRUE(Load(MODELS + "Collada/duck.dae"));
        BOX3D box;
        EXPECT_TRUE(
            scene->lastChild->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES));
        return box;
    };
    const BOX3D metres = load();
    EXPECT_FLOAT_EQ(scene->unitScale, 1);
    EXPECT_NEAR(metres.min.z, 0.1f, 0.01f); // it is higher than it is thick
    EXPECT_GT(metres.max.z - metres.min.z, metres.max.y - metres.min.y);

    scene->unitScale = 0.01f;
    const BOX3D centimetres = load();
    EXPECT_FLOAT_EQ(scene->unitScale, 0.01f);
    EXPECT_NEAR(centimetres.max.z, 100 * metres.max.z, 0.01f);
}

// Millimetres count where a file has no unit.
TEST_F(ModelTest, KeepsItsSizeBesideModelsWithAnotherUnitOrNone)
{
    const std::string metres = MODELS + "Collada/duck.dae", none = MODELS + "OBJ/box.obj";
    const auto getHeight = [&](const std::string& file) {
        EXPECT_TRUE(Load(file));
        BOX3D box;
        scene->lastChild->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
        return box.max.z - box.min.z;
    };
    const float duck = getHeight(metres), besideDuck = getHeight(none);
    scene.reset(new TSCENE3D(nullptr));
    const float box = getHeight(none), besideBox = getHeight(metres);
    EXPECT_NEAR(box / besideDuck, 1000, 0.1);
    EXPECT_NEAR(besideBox / duck, 1000, 0.1);
}

// Old programs count the centre of a part, about which it turns, from another place.
TEST_F(ModelTest, PartsOf3dsStandWhereTheirPointsAre)
{
    const auto bytes = [](auto... values) {
        std::string all;
        (all.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
        return all;
    };
    const auto chunk = [&](uint16_t id, const std::string& data) {
        return bytes(id, uint32_t(6 + data.size())) + data;
    };
    using SHORT = uint16_t;
    const std::string name("part", 5);
    const std::string points =
        chunk(0x4110, bytes(SHORT(3), 10.f, 20.f, 30.f, 11.f, 20.f, 30.f, 10.f, 21.f, 30.f));
    const std::string faces =
        chunk(0x4120, bytes(SHORT(1), SHORT(0), SHORT(1), SHORT(2), SHORT(0)));
    const std::string part = chunk(0x4000, name + chunk(0x4100, points + faces));
    const std::string node = chunk(0xB010, name + bytes(SHORT(0), SHORT(0), SHORT(0xFFFF))) +
                             chunk(0xB013, bytes(5.f, 6.f, 7.f));
    const TempFolder folder;
    folder.Write("a.3ds", chunk(0x4D4D, chunk(0x3D3D, part) + chunk(0xB000, chunk(0xB002, node))));
    const auto getBox = [&](const std::string& file) {
        EXPECT_TRUE(Load(file)) << file;
        BOX3D box;
        scene->lastChild->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
        return box;
    };
    const BOX3D box = getBox(folder.File("a.3ds"));
    EXPECT_EQ(box.min, POINT3D(10, 20, 30));
    EXPECT_EQ(box.max, POINT3D(11, 21, 30));

    // Where a part moves, its points are from any time of the clip.
    const BOX3D moving = getBox(MODELS + "3DS/RotatingCube.3DS");
    const BOX3D same = getBox(MODELS + "ASE/RotatingCube.ASE");
    EXPECT_LT((moving.min - same.min).Length() + (moving.max - same.max).Length(), 0.1f);
}

TEST_F(ModelTest, IsNamedAfterTheFileThatHasNoNameForIt)
{
    for (const char* const file : {"STL/Spider_binary.stl", "PLY/cube.ply"}) {
        ASSERT_TRUE(Load(MODELS + file)) << file;
        char name[80];
        scene->lastChild->GetNameA(name, sizeof name);
        EXPECT_EQ(name, std::filesystem::path(file).filename());
    }
}

TEST_F(ModelTest, NodesMoveAsTheFileSays)
{
    TempFolder folder;
    // Times 0 and 0.5; places (0, 0, 0) and (3, 1, 0); turns by 0 and 90 degrees about z.
    folder.Write(
        "arm.gltf",
        R"({"asset":{"version":"2.0"},"scene":0,"scenes":[{"nodes":[0]}],
        "nodes":[{"name":"Arm","children":[1]},{"name":"Hand","translation":[0,2,0]}],
        "buffers":[{"byteLength":64,"uri":"data:application/octet-stream;base64,)"
        "AAAAAAAAAD8AAAAAAAAAAAAAAAAAAEBAAACAPwAAAAAAAAAAAAAAAAAAAAAAAIA/AAAAAAAAAADzBDU/8wQ1Pw=="
        R"("}],
        "bufferViews":[{"buffer":0,"byteLength":64}],
        "accessors":[
            {"bufferView":0,"componentType":5126,"count":2,"type":"SCALAR"},
            {"bufferView":0,"byteOffset":8,"componentType":5126,"count":2,"type":"VEC3"},
            {"bufferView":0,"byteOffset":32,"componentType":5126,"count":2,"type":"VEC4"}],
        "animations":[{"name":"Wave","samplers":[{"input":0,"output":1},{"input":0,"output":2}],
            "channels":[{"sampler":0,"target":{"node":0,"path":"translation"}},
                        {"sampler":1,"target":{"node":0,"path":"rotation"}}]}]})");
    ASSERT_TRUE(Load(folder.File("arm.gltf")));
    ASSERT_TRUE(scene->GetRange(L"Wave"));
    EXPECT_FLOAT_EQ(scene->GetRange(L"Wave")->end, 0.5f);
    e3_NODE* const hand = scene->lastChild->lastChild;
    const float half = std::sqrt(2.f); // of the way, the arm of length 2 leans by 45 degrees
    for (const auto& [time, x, z] :
         {std::tuple(0.f, 0.f, 2.f), {0.25f, 1.5f - half, 0.5f + half}, {0.5f, 1.f, 1.f}}) {
        scene->SetTime(time, 1);
        MATRIX3D world;
        hand->GetWorldMatrix(&world, 0);
        EXPECT_NEAR(world.m[3][0], x, 1e-4f) << time;
        EXPECT_NEAR(world.m[3][1], 0, 1e-4f) << time;
        EXPECT_NEAR(world.m[3][2], z, 1e-4f) << time;
    }
}

// A strip of two units, whose upper half follows a bone that turns to the right and back.
TEST_F(ModelTest, MeshesBendWithTheirBones)
{
    ASSERT_TRUE(Load(MODELS + "glTF2/simple_skin/simple_skin.gltf"));
    e3_SKIN* skin = nullptr;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (auto* const found = dynamic_cast<e3_SKIN*>(node->object.get()))
            skin = found;
    ASSERT_TRUE(skin);
    const auto bounds = [&](float time) {
        scene->SetTime(time, 1);
        BOX3D box;
        const e3_PTR<e3_MESH> mesh(skin->EvaluateMesh(e3_CLONE_SELF, nullptr));
        for (uint32_t i = 0; i < mesh->pointcount; ++i)
            box.Add(mesh->points[i]);
        return box;
    };
    const BOX3D straight = bounds(0), bent = bounds(1), back = bounds(5.5f);
    EXPECT_NEAR((straight.max - straight.min).Length(), std::sqrt(5.f), 1e-3f);
    EXPECT_LT((bent.max - bent.min).z, 1.8f);
    EXPECT_LT((back.max - straight.max).Length(), 1e-3f);
}

// Two triangles on a hip and a knee. The second one was bound when the knee was further away.
TEST_F(ModelTest, SkinsWithDifferentRestPosesShareTheirBones)
{
    const auto place = [](int x) {
        return "1.0,0.0,0.0,0.0,0.0,1.0,0.0,0.0,0.0,0.0,1.0,0.0," + std::to_string(x) +
               ".0,0.0,0.0,1.0;;";
    };
    const auto triangle = [&](int x) {
        const std::string number = std::to_string(x);
        return "Frame Leg" + number + " { Mesh { 3; 0.0;0.0;0.0;, " + number +
               ".0;0.0;0.0;, 0.0;1.0;0.0;; 1; 3; 0,1,2;; SkinWeights { \"Hip\"; 2; 0,2; 1.0,1.0; " +
               place(0) + " } SkinWeights { \"Knee\"; 1; 1; 1.0; " + place(-x) + " } } }\n";
    };
    const TempFolder folder;
    folder.Write("legs.x", "xof 0303txt 0032\nFrame Hip { FrameTransformMatrix { " + place(0) +
                               " } Frame Knee { FrameTransformMatrix { " + place(1) + " } } }\n" +
                               triangle(1) + triangle(5));
    ASSERT_TRUE(Load(folder.File("legs.x")));
    std::vector<float> widths;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (auto* const skin = dynamic_cast<e3_SKIN*>(node->object.get())) {
            const e3_PTR<e3_MESH> mesh(skin->EvaluateMesh(e3_CLONE_SELF, nullptr));
            BOX3D box;
            for (uint32_t i = 0; i < mesh->pointcount; ++i)
                box.Add(mesh->points[i]);
            widths.push_back((box.max - box.min).x);
        }
    EXPECT_THAT(widths, testing::Pointwise(testing::FloatNear(1e-5f), {1.f, 1.f}));
}

// The normal of the third face is the wrong way round.
TEST_F(ModelTest, FacesOfDirectXFilesAreLitByTheirNormals)
{
    const TempFolder folder;
    for (const std::string corners : {"3; 0,1,2;", "3; 0,2,1;"}) {
        folder.Write("a.x", "xof 0303txt 0032\nMesh { 3; 0.0;0.0;0.0;, 1.0;0.0;0.0;, 0.0;1.0;0.0;; "
                            "3; " +
                                corners + ',' + corners + ',' + corners +
                                "; MeshNormals { 2; 0.0;0.0;-1.0;, 0.0;0.0;1.0;; "
                                "3; 3; 0,0,0;, 3; 0,0,0;, 3; 1,1,1;; } }\n");
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File("a.x"))) << corners;
        const TOBJ3D& mesh = *GetMeshes().at(0);
        ASSERT_EQ(mesh.normalcount, 1u) << corners;
        for (uint32_t face = 0; face < 3; ++face) {
            const auto corner = [&](int i) { return mesh.points[mesh.faces[face][i]]; };
            const POINT3D front = Cross(corner(1) - corner(0), corner(2) - corner(0));
            EXPECT_GT(Dot(front, mesh.normalpoints[0]), 0) << corners;
        }
    }
}

// Some programs write a mirrored face so. With lines, Assimp reads the file.
TEST_F(ModelTest, MirroredFacesOfObjFilesAreLitByTheirNormals)
{
    const TempFolder folder;
    for (const std::string line : {"", "l 1 2\n"}) {
        folder.Write("a.obj", "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nvt 0 0\nvt 1 0\nvt 1 1\nvt 0 1\n"
                              "vn 0 0 1\nf 1/1/1 2/2/1 3/3/1 4/4/1\nf 1/1/1 3/3/1 2/2/1\n" +
                                  line);
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File("a.obj"))) << line;
        const TOBJ3D& mesh = *GetMeshes().at(0);
        ASSERT_EQ(mesh.facecount, 2u) << line;
        for (uint32_t face = 0; face < 2; ++face) {
            const auto corner = [&](int i) { return mesh.points[mesh.faces[face][i]]; };
            EXPECT_EQ(Cross(corner(1) - corner(0), corner(2) - corner(0)), POINT3D(0, 0, 1));
            for (int i = 0; i < 3; ++i) {
                const POINT2D place = mesh.texpoints[mesh.texfaces[face][i]];
                EXPECT_EQ(POINT3D(place.x, place.y, 0), corner(i)) << "its picture stays";
            }
        }
    }
}

// The last face is a fold in a smooth sheet: most of its corners are lit from the other side.
TEST_F(ModelTest, FoldsInObjFilesLieLikeTheFacesBesideThem)
{
    const TempFolder folder;
    for (const std::string faces :
         {"f 1//1 2//1 3//1\nf 1//2 3//2 4//1\n", "f 3//1 2//1 1//1\nf 4//1 3//2 1//2\n"}) {
        folder.Write("a.obj", "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nvn 0 0 1\nvn 0 0 -1\n" + faces);
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File("a.obj"))) << faces;
        const TOBJ3D& mesh = *GetMeshes().at(0);
        ASSERT_EQ(mesh.facecount, 2u) << faces;
        for (uint32_t face = 0; face < 2; ++face) {
            const auto corner = [&](int i) { return mesh.points[mesh.faces[face][i]]; };
            EXPECT_EQ(Cross(corner(1) - corner(0), corner(2) - corner(0)), POINT3D(0, 0, 1))
                << faces << face;
        }
    }
}

// The file names four bones and has two of them.
TEST_F(ModelTest, WhatHangsOnAMissingBoneFollowsTheOneBeforeIt)
{
    ASSERT_TRUE(Load(MODELS + "X/anim_test.x"));
    const auto width = [&](float time) {
        scene->SetTime(time, 1);
        BOX3D box;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            if (auto* const skin = dynamic_cast<e3_SKIN*>(node->object.get())) {
                const e3_PTR<e3_MESH> mesh(skin->EvaluateMesh(e3_CLONE_SELF, nullptr));
                for (uint32_t i = 0; i < mesh->pointcount; ++i)
                    box.Add(mesh->points[i]);
            }
        return (box.max - box.min).x + (box.max - box.min).y;
    };
    EXPECT_NEAR(width(0), 4, 0.5f);
    EXPECT_GT(width(0.5f), 5);
    EXPECT_GT(width(0.75f), 5);
}

TEST_F(ModelTest, MotionsWithoutAMeshShowTheirBones)
{
    ASSERT_TRUE(Load(MODELS + "BVH/Boxing_Toes.bvh"));
    EXPECT_NEAR(scene->GetAnimEnd(), 30.68f, 0.02f);
    BOX3D box;
    EXPECT_TRUE(scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES));
    EXPECT_GT((box.max - box.min).z, 150);
}

// A cube that grows thin, then wide, by two shapes.
TEST_F(ModelTest, ShapesBlendIntoEachOther)
{
    ASSERT_TRUE(
        Load(MODELS + "glTF2/glTF-Sample-Models/AnimatedMorphCube-glTF/AnimatedMorphCube.gltf"));
    const TOBJ3D* const cube = GetMeshes().at(0);
    const auto size = [&](float time) {
        scene->activeRange->time = time;
        scene->SetTime(0, e3_ANIMATE_CLIPTIME);
        BOX3D box;
        for (uint32_t i = 0; i < cube->pointcount; ++i)
            box.Add(cube->points[i]);
        return box.max - box.min;
    };
    const POINT3D still = size(0), half = size(0.5f), later = size(2);
    EXPECT_GT((half - still).Length(), still.Length() / 20);
    EXPECT_GT((later - half).Length(), still.Length() / 20);
    EXPECT_LT((size(4.2f) - still).Length(), still.Length() / 1000);
}

TEST_F(ModelTest, ShapesStayAsTheyAreInClipsOfAnOlderModel)
{
    ASSERT_TRUE(Load(MODELS + "FBX/huesitos.fbx"));
    e3_MAINRANGE* const older = scene->activeRange;
    ASSERT_TRUE(
        Load(MODELS + "glTF2/glTF-Sample-Models/AnimatedMorphCube-glTF/AnimatedMorphCube.gltf"));
    const TOBJ3D* const cube = GetMeshes().back();
    const std::vector<POINT3D> still(cube->points, cube->points + cube->pointcount);
    const auto showsStill = [&](e3_MAINRANGE* clip) {
        scene->ActivateRange(clip);
        scene->SetTime(1, 1);
        return std::ranges::equal(still, std::span(cube->points, cube->pointcount));
    };
    EXPECT_FALSE(
        showsStill(static_cast<e3_MAINRANGE*>(scene->ranges->At(scene->ranges->count - 1))));
    EXPECT_TRUE(showsStill(older));
}

TEST_F(ModelTest, CamerasKeepTheirPlaceAndKind)
{
    ASSERT_TRUE(Load(MODELS + "glTF2/cameras/Cameras.gltf"));
    std::vector<bool> kinds;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList)) {
        auto* const camera = static_cast<CAMERA3D*>(node->CastObject(e3_TYPE_CAMERA));
        if (!camera)
            continue;
        kinds.push_back(camera->IsOrtho());
        POINT3D eye, target, up;
        scene->GetCameraPoints(node, eye, target, up, nullptr);
        EXPECT_EQ(eye, POINT3D(0.5f, -3, 0.5f));
        EXPECT_GT(target.y, eye.y);
        EXPECT_GT(up.z, eye.z);
    }
    EXPECT_EQ(kinds, (std::vector{false, true}));
}

TEST_F(ModelTest, StreamsWithoutANameAreKnownByTheirContent)
{
    for (const char* const file : {"glTF2/BoxTextured-glTF-Binary/BoxTextured.glb",
                                   "Collada/cube_triangulate.dae", "3DS/fels.3ds"}) {
        std::string bytes = ReadAll(MODELS + file);
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateFromMemory(bytes.data(), uint32_t(bytes.size())));
        EXPECT_TRUE(Load(stream)) << file;
    }
}

TEST_F(ModelTest, ComesWithoutAnEnvironmentToo)
{
    const Meanwhile none(environ, nullptr); // as after clearenv()
    EXPECT_TRUE(Load(MODELS + "OBJ/spider.obj"));
}

// --- Materials

class MaterialTest : public ModelTest
{
protected:
    // The first one that the model brings.
    const MATERIAL3D& Read(const std::string& file)
    {
        scene.reset(new TSCENE3D(nullptr));
        EXPECT_TRUE(Load(file)) << file;
        const int last = scene->materials->count - 1;
        auto* const material = static_cast<MATERIAL3D*>(scene->materials->At(std::min(last, 1)));
        material->Update(0);
        return *material;
    }
    const MATERIAL3D& Read(const char* name, const std::string& content)
    {
        folder.Write(name, content);
        return Read(folder.File(name));
    }

    TempFolder folder;
};

TEST_F(MaterialTest, ShinesAsItsFormatMeans)
{
    struct CASE {
        const char* file;
        float exponent, strength;
    };
    const CASE cases[] = {
        {"X3D/ComputerKeyboard.x3d", 0.2f * 128, 1},
        {"Collada/Cinema4D.dae", 0.5f * 128, 1},
        {"Collada/teapots.DAE", 4 * 2, 1},     // Phong's own formula
        {"Collada/ConcavePolygon.dae", 10, 1}, // Blinn's
        {"FBX/phong_cube.fbx", 4 * 10, 0.5f},
        {"Collada/sphere.dae", 10, 0}, // matt, from here on
        {"3DS/cube_with_diffuse_texture.3DS", 0, 0},
        {"glTF2/BoxTextured-glTF/BoxTextured.gltf", 0, 0},
    };
    for (const CASE& expected : cases) {
        const MATERIAL3D& material = Read(MODELS + expected.file);
        EXPECT_FLOAT_EQ(material.specularStrength, expected.strength) << expected.file;
        if (expected.strength > 0) {
            EXPECT_NEAR(material.phong, expected.exponent, 0.01f) << expected.file;
        }
    }
}

TEST_F(MaterialTest, OnlyMattIlluminationOfObjFilesHasNoHighlights)
{
    for (const int illumination : {1, 2, 3, 9}) {
        folder.Write("a.mtl", "newmtl a\nNs 50\nKs 0.5 0.5 0.5\nillum " +
                                  std::to_string(illumination) + '\n');
        const MATERIAL3D& material =
            Read("a.obj", "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl a\nf 1 2 3\n");
        EXPECT_EQ(material.specularStrength > 0, illumination > 1) << illumination;
    }
}

TEST_F(MaterialTest, LooksLikeTheScenesOwnWhereTheFileHasNone)
{
    const std::string ply =
        "ply\nformat ascii 1.0\nelement vertex 3\nproperty float x\nproperty float y\n"
        "property float z\n";
    const std::string face = "element face 1\nproperty list uchar int vertex_indices\nend_header\n";
    // Autodesk's programs give triangles without a colour one that would be black.
    const float numbers[] = {0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 1, 0};
    const std::string stl = std::string(80, ' ') + std::string("\1\0\0\0", 4) +
                            std::string(reinterpret_cast<const char*>(numbers), sizeof numbers) +
                            std::string("\0\x80", 2);
    folder.Write("b.mtl", "newmtl red\nKd 1 0 0\n");
    const std::pair<const char*, std::string> files[] = {
        {"a.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"},
        {"b.obj", // Blender names none with an empty name
         "mtllib b.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl \nf 1 2 3\nusemtl red\nf 1 2 3\n"},
        {"a.off", "OFF\n3 1 0\n0 0 0\n1 0 0\n0 1 0\n3 0 1 2\n"},
        {"a.ply", ply + face + "0 0 0\n1 0 0\n0 1 0\n3 0 1 2\n"},
        {"a.stl", "solid a\nfacet normal 0 0 1\nouter loop\nvertex 0 0 0\nvertex 1 0 0\n"
                  "vertex 0 1 0\nendloop\nendfacet\nendsolid\n"},
        {"b.stl", stl},
        {"a.dae", // others may have the red one
         "<COLLADA version='1.4.1'><library_effects><effect id='e'><profile_COMMON><technique "
         "sid='t'><lambert><diffuse><color>1 0 0 1</color></diffuse></lambert></technique>"
         "</profile_COMMON></effect></library_effects><library_materials><material id='Red'>"
         "<instance_effect url='#e'/></material></library_materials><library_geometries><geometry "
         "id='g'><mesh><source id='s'><float_array id='f' count='9'>0 0 0 1 0 0 0 1 0</float_array>"
         "<technique_common><accessor source='#f' count='3' stride='3'><param name='X'/>"
         "<param name='Y'/><param name='Z'/></accessor></technique_common></source><vertices "
         "id='v'><input semantic='POSITION' source='#s'/></vertices><triangles count='1'><input "
         "semantic='VERTEX' source='#v' offset='0'/><p>0 1 2</p></triangles></mesh></geometry>"
         "</library_geometries><library_visual_scenes><visual_scene "
         "id='n'><node><instance_geometry "
         "url='#g'/></node></visual_scene></library_visual_scenes><scene><instance_visual_scene "
         "url='#n'/></scene></COLLADA>"},
    };
    for (const auto& [name, content] : files) {
        const MATERIAL3D& material = Read(name, content);
        EXPECT_EQ(material.diffuse, scene->defaultMaterial->diffuse) << name;
        EXPECT_EQ(material.ambient, scene->defaultMaterial->ambient) << name;
        EXPECT_EQ(material.specularStrength, scene->defaultMaterial->specularStrength) << name;
    }
    // Colours of corners shall be seen as they are.
    const std::string red = " 255 0 0\n";
    EXPECT_EQ(Read("a.ply", ply +
                                "property uchar red\nproperty uchar green\n"
                                "property uchar blue\n" +
                                face + "0 0 0" + red + "1 0 0" + red + "0 1 0" + red + "3 0 1 2\n")
                  .diffuse,
              POINT3D(1, 1, 1));
    // A file may have a grey material that is called as Assimp's own.
    folder.Write("a.mtl", "newmtl DefaultMaterial\nKd 0.6 0.6 0.6\n");
    EXPECT_EQ(Read("a.obj", "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl DefaultMaterial\n"
                            "f 1 2 3\n")
                  .diffuse,
              POINT3D(0.6f, 0.6f, 0.6f));
}

// Programs disagree about "Tr", and some write it beside "d".
TEST_F(MaterialTest, OfObjIsAsOpaqueAsItsDissolveSays)
{
    for (const auto& [text, opacity] : std::initializer_list<std::pair<const char*, float>>{
             {"Tr 1\n", 1.f},
             {"d 1\n  Tr 1\n", 1.f},
             {"Tr 0.7\nd 0.3\n", 0.3f},
             {"d 0\n", 0.f},
             {"aniso 0.7\nanisor 0.8\nd 0.3\n", 0.3f}}) {
        folder.Write("a.mtl", std::string("newmtl a\n") + text);
        EXPECT_EQ(
            Read("a.obj", "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl a\nf 1 2 3\n").opacity,
            opacity)
            << text;
    }
}

// Numbers count light there, the colour tints its picture, and alpha only counts when it is asked
// for. This picture lies by the second texture coordinates.
TEST_F(MaterialTest, OfGltfLooksAsTheFormatMeans)
{
    const auto read = [&](const char* mode) -> const MATERIAL3D& {
        // A triangle; its corners have the texture coordinates (0, 0), then (1, 0).
        return Read(
            "a.gltf",
            R"({"asset":{"version":"2.0"},"scene":0,"scenes":[{"nodes":[0]}],"nodes":[{"mesh":0}],
            "buffers":[{"byteLength":84,"uri":"data:;base64,)"
            "AAAAAAAAAAAAAAAAAACAPwAAAAAAAAAAAAAAAAAAgD8AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA"
            R"(AACAPwAAAAAAAIA/AAAAAAAAgD8AAAAA"}],"bufferViews":[{"buffer":0,"byteLength":84}],
            "accessors":[{"bufferView":0,"componentType":5126,"count":3,"type":"VEC3",
                          "min":[0,0,0],"max":[1,1,0]},
                {"bufferView":0,"byteOffset":36,"componentType":5126,"count":3,"type":"VEC2"},
                {"bufferView":0,"byteOffset":60,"componentType":5126,"count":3,"type":"VEC2"}],
            "meshes":[{"primitives":[{"material":0,
                "attributes":{"POSITION":0,"TEXCOORD_0":1,"TEXCOORD_1":2}}]}],
            "images":[{"uri":"data:image/png;base64,)"
            "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVQI12Ng+M9QDwADgQF/"
            "X8lZcwAAAABJRU5E"
            R"(rkJggg=="}],"textures":[{"source":0}],"materials":[{)" +
                std::string(mode) +
                R"("pbrMetallicRoughness":{"baseColorTexture":{"index":0,"texCoord":1},
                "baseColorFactor":[0.5,0.1,1,0.2]}}]})");
    };
    const MATERIAL3D& blended = read(R"("alphaMode":"BLEND",)");
    EXPECT_FLOAT_EQ(blended.opacity, 0.2f);
    const MATERIAL3D& opaque = read("");
    EXPECT_FALSE(opaque.transparent);
    EXPECT_LT((opaque.litDiffuse * 255 - POINT3D(188, 89, 255)).Length(), 1);
    EXPECT_EQ(GetMeshes().at(0)->texpoints[0].x, 1);
    const MATERIAL3D& unlit = read(R"("extensions":{"KHR_materials_unlit":{}},)");
    EXPECT_EQ(unlit.litDiffuse, POINT3D());
    EXPECT_LT((unlit.emissive * 255 - POINT3D(188, 89, 255)).Length(), 1);
}

TEST_F(MaterialTest, NamesWhatIsMissing)
{
    const std::string triangle = "v 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\nusemtl a\nf 1/1 2/1 3/1\n";
    Read("a.obj", "mtllib lost.mtl\nmtllib st.mtl\n" + triangle);
    folder.Write("b.mtl", "newmtl a\nmap_Kd C:\\wood.png\nmap_Ks bad.png\n");
    folder.Write("bad.png", "?");
    Read("b.obj", "mtllib b.mtl\n" + triangle);
    Read("a.lws", "LWSC\n5\n\nLoadObjectLayer 1 10000000 C:\\parts\\box.lwo\n");
    using testing::EndsWith;
    EXPECT_THAT(context.messages,
                testing::ElementsAre(EndsWith(L": lost.mtl, st.mtl"),
                                     EndsWith(L": bad.png, wood.png"), EndsWith(L": box.lwo")));
}

// Each is looked for in several places, whatever the case of its letters.
TEST_F(MaterialTest, CanLackManyPicturesInAFolderOfManyFiles)
{
    std::string library, model = "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\n";
    for (int i = 0; i < 1000; ++i) {
        const std::string name = std::to_string(i);
        library += "newmtl " + name + "\nmap_Kd C:\\a\\b\\c\\d\\" + name + ".png\n";
        model += "usemtl " + name + "\nf 1/1 2/1 3/1\n";
    }
    for (int i = 0; i < 10'000; ++i)
        folder.Write(std::to_string(i), "");
    folder.Write("a.mtl", library);
    folder.Write("a.obj", model);
    EXPECT_TRUE(Load(folder.File("a.obj")));
}

TEST_F(MaterialTest, FindsItsPicturesInFoldersNearTheModel)
{
    std::filesystem::create_directory(folder.File("Textures"));
    std::filesystem::copy(MODELS + "glTF2/BoxTexcoords-glTF/texture.png",
                          folder.File("Textures/Wood.png"));
    folder.Write("Textures/wood.dds", "which nobody reads");
    std::filesystem::create_directory(folder.File("source"));
    for (const std::string place : {"", "source/"})
        for (const char* const name : {"C:\\work\\textures\\wood.png", "/textures/Wood.png",
                                       "wood.png ", "wood.TGA", "wood.dds"}) {
            folder.Write(place + "a.mtl", std::string("newmtl a\nmap_Kd ") + name + '\n');
            const MATERIAL3D& material =
                Read((place + "a.obj").c_str(), // begins as programs for Windows do
                     "\xEF\xBB\xBFmtllib a.mtl\nv 0 0 0\nv 1 0 0\n"
                     "v 0 1 0\nusemtl a\nf 1 2 3\nl 1 2\n");
            EXPECT_TRUE(material.maps[MAP_DIFFUSE].picture) << place << name;
        }
}

// X3D lists addresses, each in quotes, of which the first good one counts. Older TGA files begin
// with no mark.
TEST_F(MaterialTest, FindsPicturesInX3dAndInsideOthers)
{
    std::filesystem::copy(MODELS + "glTF2/BoxTexcoords-glTF/texture.png", folder.File("a.png"));
    for (const char* const list :
         {"'\"a.png\"'", "'\"b.png\" \"a.png\"'", "\"&quot;a.png&quot;\""}) {
        const MATERIAL3D& material = Read(
            "a.x3d", std::string("<?xml version=\"1.0\"?><X3D><Scene><Shape><Appearance><Material/>"
                                 "<ImageTexture url=") +
                         list +
                         "/></Appearance><IndexedFaceSet coordIndex=\"0 1 2 -1\"><Coordinate "
                         "point=\"0 0 0 1 0 0 0 1 0\"/></IndexedFaceSet></Shape></Scene></X3D>");
        EXPECT_TRUE(material.maps[MAP_DIFFUSE].picture) << list;
    }
    for (const char* const file : {"FBX/box_orphant_embedded_texture.fbx", "Collada/duck.zae"})
        EXPECT_TRUE(Read(MODELS + file).maps[MAP_DIFFUSE].picture) << file;
}

TEST_F(ModelTest, NumbersOfColladaMayBeginWithASpace)
{
    EXPECT_TRUE(Load(MODELS + "Collada/library_animation_clips.dae"));
}

TEST_F(ModelTest, PartsOfColladaHaveTheirNamesAlsoWithoutIds)
{
    const TempFolder folder;
    const std::string text = R"(<COLLADA version="1.4.1"><library_visual_scenes>
        <visual_scene id="s"><node id="node-1" name="Car"><node name="Door"/></node></visual_scene>
        </library_visual_scenes><scene><instance_visual_scene url="#s"/></scene></COLLADA>)";
    folder.Write("a.dae", text);
    WriteArchive(folder.File("a.zae"),
                 {{"other.dae", "<COLLADA/>"},
                  {"models/my car.dae", text},
                  {"manifest.xml", "<dae_root>./models/my%20car.dae</dae_root>"}});
    for (const char* const file : {"a.dae", "a.zae"}) {
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File(file))) << file;
        std::wstring names;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            names.append(L" ").append(node->name.GetBuffer());
        EXPECT_THAT(names, testing::EndsWith(L" Car Door")) << file;
    }
}

TEST_F(ModelTest, ColladaOpensWhenAPictureHasNoFile)
{
    const TempFolder folder;
    folder.Write("a.dae", R"(<COLLADA version="1.4.1"><library_images><image id="wood"/>
        </library_images><library_effects><effect id="e"><profile_COMMON><technique sid="t">
        <lambert><diffuse><texture texture="wood"/></diffuse></lambert></technique>
        </profile_COMMON></effect></library_effects><library_materials><material id="m">
        <instance_effect url="#e"/></material></library_materials><library_visual_scenes>
        <visual_scene id="s"><node/></visual_scene></library_visual_scenes>
        <scene><instance_visual_scene url="#s"/></scene></COLLADA>)");
    EXPECT_TRUE(Load(folder.File("a.dae")));
}

TEST_F(ModelTest, LinesOfDrawingsStandOutFromTheBackground)
{
    const TempFolder folder;
    folder.Write("a.dxf", "0\nSECTION\n2\nENTITIES\n0\nLINE\n8\n0\n10\n0\n20\n0\n30\n0\n"
                          "11\n1\n21\n0\n31\n0\n0\nENDSEC\n0\nEOF\n");
    const std::string line = "usemtl a\nv 0 0 0\nv 1 0 0\nl 1 2\n";
    folder.Write("none.obj", line);
    folder.Write("missing.obj", "mtllib missing.mtl\n" + line);
    for (const char* const name : {"a.dxf", "none.obj", "missing.obj"}) {
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File(name))) << name;
        ASSERT_EQ(GetMeshes().size(), 1u) << name;
        const TOBJ3D& mesh = *GetMeshes()[0]; // without a colour they do
        EXPECT_FALSE(mesh.linecolors || (mesh.linematerials && mesh.linematerials[0])) << name;
    }
}

TEST_F(ModelTest, NumbersOfPlyMayBeginLikeTheEndOfALine)
{
    std::string ply = "ply\nformat binary_little_endian 1.0\nelement vertex 1\nproperty float x\n"
                      "property float y\nproperty float z\nend_header\n";
    const uint32_t begin = 0x3F80000A; // a little more than 1
    const POINT3D point(std::bit_cast<float>(begin), 2, 3);
    ply.append(reinterpret_cast<const char*>(&point), sizeof point);
    const e3_PTR<e3_STREAM> stream(e3_STREAM::CreateFromMemory(ply.data(), uint32_t(ply.size())));
    ASSERT_TRUE(Load(stream));
    EXPECT_EQ(GetMeshes().at(0)->points[0], point);
}

// As scanners write them: two strips, of two triangles and of one, which all face up.
TEST_F(ModelTest, StripsOfPlyAreTriangles)
{
    const std::string header = "element vertex 4\nproperty float x\nproperty float y\n"
                               "property float z\nelement tristrips 1\nproperty list int int "
                               "vertex_indices\nend_header\n";
    const float points[] = {0, 0, 0, 1, 0, 0, 0, 1, 0, 1, 1, 0};
    const int32_t strip[] = {8, 0, 1, 2, 3, -1, 0, 1, 2};
    const TempFolder folder;
    folder.Write("text.ply", "ply\nformat ascii 1.0\n" + header +
                                 "0 0 0\n1 0 0\n0 1 0\n1 1 0\n8 0 1 2 3 -1 0 1 2\n");
    folder.Write("binary.ply",
                 "ply\nformat binary_little_endian 1.0\n" + header +
                     std::string(reinterpret_cast<const char*>(points), sizeof points) +
                     std::string(reinterpret_cast<const char*>(strip), sizeof strip));
    for (const char* const name : {"text.ply", "binary.ply"}) {
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File(name))) << name;
        TOBJ3D& mesh = *GetMeshes().at(0);
        ASSERT_EQ(mesh.facecount, 3u) << name;
        for (uint32_t face = 0; face < mesh.facecount; ++face) {
            const auto corner = [&](int i) { return mesh.points[mesh.faces[face][i]]; };
            EXPECT_GT(Cross(corner(1) - corner(0), corner(2) - corner(0)).z, 0) << name << face;
        }
    }
}

TEST_F(ModelTest, LeavesOutWhatItsProgramDoesNotShow)
{
    ASSERT_TRUE(Load(MODELS + "3DS/cube_with_diffuse_texture.3DS"));
    EXPECT_EQ(GetMeshes().at(0)->normalcount, 0u) << "Assimp makes smooth ones for its flat faces";
    scene.reset(new TSCENE3D(nullptr));
    ASSERT_TRUE(Load(MODELS + "BLEND/BlenderDefault_250.blend"));
    EXPECT_EQ(GetMeshes().at(0)->colorcount, 0u) << "its black corners";
    EXPECT_EQ(GetMeshes().at(0)->normalcount, 0u) << "round ones for a cube";
}

TEST_F(ModelTest, PointCloudsAreSeenInTheirColors)
{
    ASSERT_TRUE(Load(MODELS + "PLY/points.ply"));
    ASSERT_EQ(GetMeshes().size(), 1u);
    const TOBJ3D& cloud = *GetMeshes()[0];
    ASSERT_EQ(cloud.colorcount, 4u);
    const POINT3D* const yellow = std::find(cloud.points, cloud.points + 4, POINT3D(0, 1, 0));
    ASSERT_NE(yellow, cloud.points + 4);
    EXPECT_EQ(cloud.colorpoints[yellow - cloud.points], POINT3D(1, 1, 0));
    const auto* const top = static_cast<e3_NODE*>(scene->nodeList->At(0));
    EXPECT_EQ(top->renderMode, RENDER_MODE_VERTICES);
}

TEST_F(ModelTest, PointsWithNormalsAreLit)
{
    struct CASE {
        std::string properties, values;
        RENDER_MODE mode;
    };
    const std::string normal = "property float nx\nproperty float ny\nproperty float nz\n";
    const CASE cases[] = {
        {"", "", RENDER_MODE_VERTICES},
        {normal, " 0 0 0", RENDER_MODE_VERTICES}, // some programs write these for all points
        {normal, " 0 2 0", RENDER_MODE_SHADED_VERTICES},
    };
    for (const CASE& expected : cases) {
        std::string text = "ply\nformat ascii 1.0\nelement vertex 2\nproperty float x\n"
                           "property float y\nproperty float z\n" +
                           expected.properties + "end_header\n0 0 0" + expected.values + "\n1 1 0" +
                           expected.values + "\n";
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateFromMemory(text.data(), uint32_t(text.size())));
        ASSERT_TRUE(Load(stream)) << text;
        const int last = scene->nodeList->count - 1;
        EXPECT_EQ(static_cast<e3_NODE*>(scene->nodeList->At(last))->renderMode, expected.mode)
            << text;
    }
}

TEST_F(ModelTest, FiguresHaveTheirOwnBonesThoughTheNamesAreTheSame)
{
    std::string text = "xof 0303txt 0032\n";
    for (const std::string place : {"1.0", "5.0"}) {
        const std::string matrix =
            "1.0,0.0,0.0,0.0,0.0,1.0,0.0,0.0,0.0,0.0,1.0,0.0," + place + ",0.0,0.0,1.0;;";
        text +=
            "Frame Hips {\n FrameTransformMatrix {\n" + matrix + "\n }\n}\nFrame Body" +
            place.substr(0, 1) + " {\n FrameTransformMatrix {\n" + matrix +
            "\n }\n Mesh {\n3;\n0.0;0.0;0.0;,\n1.0;0.0;0.0;,\n0.0;1.0;0.0;;\n1;\n3;0,1,2;;\n"
            "XSkinMeshHeader {\n1;\n1;\n1;\n}\nSkinWeights {\n\"Hips\";\n3;\n0,\n1,\n2;\n"
            "1.0,\n1.0,\n1.0;\n1.0,0.0,0.0,0.0,0.0,1.0,0.0,0.0,0.0,0.0,1.0,0.0,0.0,0.0,0.0,1.0;;"
            "\n}\n }\n}\n";
    }
    TempFolder folder;
    folder.Write("a.x", text);
    ASSERT_TRUE(Load(folder.File("a.x")));
    std::vector<float> places;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (dynamic_cast<e3_SKIN*>(node->object.get())) {
            const e3_PTR<e3_MESH> mesh(node->object->EvaluateMesh(e3_CLONE_SELF, nullptr));
            MATRIX3D world;
            node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
            places.push_back(std::abs(world.PointTransform(mesh->points[0]).x));
        }
    EXPECT_THAT(places, testing::ElementsAre(1, 5));
}

// Many programs write -0 or what rounding has left, some more bytes than triangles, and some begin
// binary files like text or don't tell how many triangles there are.
TEST_F(ModelTest, TrianglesMeetWhereZerosDiffer)
{
    std::string stl(80, ' ');
    const uint32_t count = 2;
    stl.append(reinterpret_cast<const char*>(&count), sizeof count);
    for (const float sign : {1.f, -1.f}) {
        const POINT3D triangle[] = {
            {0, 0, sign}, {sign * 1e-17f, sign * 0, 0}, {sign, 0, 0}, {sign * 1e-17f, 1, sign * 0}};
        stl.append(reinterpret_cast<const char*>(triangle), sizeof triangle).append(2, '\0');
    }
    const std::pair<const char*, std::string> files[] = {
        {"a.obj",
         "v 0 0 0\nv 1 0 0\nv 0 1 0\nv -0 -0 1e-17\nv -1 0 0\nv 1e-17 1 -0\nf 1 2 3\nf 4 6 5\n"},
        {"a.ply",
         "ply\nformat ascii 1.0\nelement vertex 6\nproperty float x\nproperty float y\n"
         "property float z\nelement face 2\nproperty list uchar int vertex_indices\n"
         "end_header\n0 0 0\n1 0 0\n0 1 0\n-0 -0 1e-17\n-1 0 0\n1e-17 1 -0\n3 0 1 2\n3 3 5 4\n"},
        {"a.stl", stl},
        {"b.stl", stl + '\0'},
        {"c.stl", "solid" + stl.substr(5, 75) + std::string(4, '\0') + stl.substr(84)},
    };
    TempFolder folder;
    for (const auto& [name, text] : files) {
        folder.Write(name, text);
        ASSERT_TRUE(Load(folder.File(name))) << name;
        EXPECT_EQ(GetMeshes().back()->pointcount, 4u) << name;
        EXPECT_EQ(GetMeshes().back()->facecount, 2u) << name;
    }
}

// The module replaces these.
TEST_F(ModelTest, InfiniteNumbersTakeNoOthersAlong)
{
    ASSERT_TRUE(Load(MODELS + "glTF2/BoxWithInfinites-glTF-Binary/BoxWithInfinites.glb"));
    EXPECT_EQ(GetMeshes().at(0)->facecount, 12u);
    const TempFolder folder;
    folder.Write("map.obj", "v 5410000 0 0\nv 5410012 0 nan\nv 5410012 9 0\nf 1 2 3\n");
    ASSERT_TRUE(Load(folder.File("map.obj")));
    const TOBJ3D& ground = *GetMeshes().back();
    EXPECT_EQ((ground.points[2] - ground.points[0]).Length(), 15);
}

// As far as coordinates of maps.
TEST_F(ModelTest, AWarningTellsWhatIsLostFarFromTheOrigin)
{
    TempFolder folder;
    folder.Write("near.obj", "v 1000 0 0\nv 1012 0 0\nv 1012 9 0\nf 1 2 3\n");
    folder.Write("map.obj", "v 5410000 0 0\nv 5410012 0 0\nv 5410012 9 0\nf 1 2 3\n");
    folder.Write("moved.x3d", "<X3D><Scene><Transform translation='5410000 0 0'><Shape>"
                              "<IndexedFaceSet coordIndex='0 1 2 -1'>"
                              "<Coordinate point='0 0 0 12 0 0 12 9 0'/></IndexedFaceSet>"
                              "</Shape></Transform></Scene></X3D>");
    folder.Write("point.ply", "ply\nformat ascii 1.0\nelement vertex 1\nproperty float x\n"
                              "property float y\nproperty float z\nend_header\n5 5 5\n");
    for (const char* const name : {"near.obj", "map.obj", "moved.x3d", "point.ply"})
        EXPECT_TRUE(Load(folder.File(name))) << name;
    const std::wstring words = L" lies so far from its origin that its lengths are wrong by up to ";
    EXPECT_THAT(context.messages, testing::ElementsAre(L"warning:map.obj" + words + L"0.645",
                                                       L"warning:moved.x3d" + words + L"0.645"));
}

// The engine's faces have at most 16,383 corners.
TEST_F(ModelTest, OnlyFacesOfVeryManyCornersAreCut)
{
    constexpr int MANY = 20'000;
    std::string obj, large = "f";
    for (int i = 0; i < MANY; ++i) {
        const double angle = 2 * M_PI * i / MANY;
        obj += "v " + std::to_string(cos(angle)) + " " + std::to_string(sin(angle)) + " 0\n";
        large += " " + std::to_string(i + 1);
    }
    TempFolder folder;
    folder.Write("a.obj", obj + large + "\nf 1 5000 10000 15000\n");
    ASSERT_TRUE(Load(folder.File("a.obj")));
    ASSERT_EQ(GetMeshes().size(), 1u);
    EXPECT_EQ(GetMeshes()[0]->facecount, uint32_t(MANY - 2 + 1));
}

// Common files and rare ones are read by different readers.
TEST_F(ModelTest, ObjKeepsGroupsSmoothingAndAllWaysToCountPoints)
{
    const std::string square = "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv 0 0 0\n";
    struct CASE {
        std::string text;
        size_t meshes, points, faces, lines;
    };
    const CASE cases[] = {
        {"f 1 2 3\nf -3 -2 4 -1 # the last point equals the first\n", 1, 4, 2, 0},
        {"vt 0 0\ng a\nf 1/1 2/1 3/1\ng b\nf 1 2 5\ng c\r\nf 1/1/ 3/1/ 4/1/\r\n", 2, 6, 2, 0},
        {"vt 0 0\nf 1/1 2 3\n", 1, 3, 1, 0}, // only one corner has a texture point
        {"l 1 2 3\nf 1 2 3 4\n", 1, 4, 1, 2},
        {"vn 0 0 1\nf 1/1/1 2/2/1 3/3/1\n", 1, 3, 1, 0}, // the file has no texture points
        // A sheet, its lining and a rim without a width
        {square + "s 1\nf 1 2 3 4\nf 9 8 7 6\nf 1 2 7 6\n", 1, 8, 2, 0},
        {square + "s off\nf 1 2 3 4\nf 9 8 7 6\n", 1, 4, 2, 0},
        {square + "s 1\nf 1 2 3\nf 6 8 9\n", 1, 4, 2, 0},
    };
    for (const CASE& expected : cases) {
        std::string text = square + expected.text;
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateFromMemory(text.data(), uint32_t(text.size())));
        scene.reset(new TSCENE3D(nullptr));
        FILETYPE* const type = e3GetFileFormat_ByName(L"a.obj", nullptr);
        ASSERT_TRUE(type->Func3d(E3_FORMATOP_LOADSCENE, stream, scene, &context)) << expected.text;
        size_t points = 0, faces = 0, lines = 0;
        for (TOBJ3D* const mesh : GetMeshes()) {
            points += mesh->pointcount;
            faces += mesh->facecount;
            lines += mesh->linecount;
        }
        EXPECT_EQ(GetMeshes().size(), expected.meshes) << expected.text;
        EXPECT_EQ(points, expected.points) << expected.text;
        EXPECT_EQ(faces, expected.faces) << expected.text;
        EXPECT_EQ(lines, expected.lines) << expected.text;
    }

    std::string text = square + "s 1\nf 1 2 3\ns off\nf 1 3 4\n";
    const e3_PTR<e3_STREAM> stream(e3_STREAM::CreateFromMemory(text.data(), uint32_t(text.size())));
    scene.reset(new TSCENE3D(nullptr));
    e3GetFileFormat_ByName(L"a.obj", nullptr)
        ->Func3d(E3_FORMATOP_LOADSCENE, stream, scene, &context);
    ASSERT_EQ(GetMeshes().size(), 1u);
    const uint32_t* const groups = GetMeshes()[0]->smoothgroups;
    ASSERT_TRUE(groups);
    EXPECT_EQ(std::vector(groups, groups + 2), (std::vector<uint32_t>{1, 0}));
}

// --- Files that can't be loaded

class BadModel : public ModelTest
{
protected:
    ~BadModel() override
    {
        EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "a program is left behind";
    }

    bool IsUntouched() const
    {
        return !scene->firstChild && scene->materials->count == 1 && !scene->unitScale;
    }

    TempFolder folder;
};

TEST_F(BadModel, IsRefusedWithTheReason)
{
    EXPECT_FALSE(Load(MODELS + "glTF2/MissingBin/BoxTextured.gltf"));
    EXPECT_FALSE(Load(MODELS + "glTF/BoxTextured-glTF-Binary/BoxTextured.glb")); // lacks its end
    folder.Write("wood.stl", ReadAll(MODELS + "glTF2/BoxTextured-glTF/CesiumLogoFlat.png"));
    EXPECT_FALSE(Load(folder.File("wood.stl")));
    folder.Write("old.fbx", "; FBX 6.1.0 project file\nFBXHeaderExtension: { FBXVersion: 6100 }\n");
    EXPECT_FALSE(Load(folder.File("old.fbx")));
    folder.Write("screw.step", "ISO-10303-21;\nHEADER;\nFILE_SCHEMA(('AUTOMOTIVE_DESIGN'));\n"
                               "ENDSEC;\nDATA;\nENDSEC;\nEND-ISO-10303-21;\n");
    EXPECT_FALSE(Load(folder.File("screw.step")));
    for (const char* const start : {"BLENDER-v304", "BLENDER17-01v0500", "\x28\xB5\x2F\xFD"}) {
        folder.Write("new.blend", start + std::string(100, ' '));
        EXPECT_FALSE(Load(folder.File("new.blend")));
        EXPECT_THAT(context.messages.back(), testing::HasSubstr(L"newer than Blender 3.0"));
        context.messages.pop_back();
    }
    EXPECT_TRUE(IsUntouched());
    EXPECT_THAT(context.messages,
                testing::ElementsAre(
                    L"error:BoxTextured.gltf can't be loaded: \"BoxTextured0.bin\" is missing",
                    L"error:BoxTextured.glb can't be loaded: it is damaged",
                    L"error:wood.stl can't be loaded: it is damaged",
                    L"error:old.fbx can't be loaded: it is in a form older than FBX 2011",
                    L"error:screw.step can't be loaded: it is a STEP file, of which only buildings "
                    L"(IFC) can be read"));
}

TEST_F(BadModel, IsRefusedWithTheReasonWhenItIsTooLarge)
{
    folder.Write("model.stl", "solid");
    std::filesystem::resize_file(folder.File("model.stl"), 1u << 31); // takes no room on the disk
    const ErrorLog errors;
    EXPECT_FALSE(Load(folder.File("model.stl")));
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"larger than 2 GB")));
}

#ifndef __SANITIZE_ADDRESS__ // which ends programs that ask for so much

// Rather than opened without this part.
TEST_F(BadModel, IsRefusedWhenOnePartNeedsTooMuchMemory)
{
    std::string cubes = ReadAll(MODELS + "FBX/cubes_with_names.fbx");
    folder.Write("a.fbx", cubes.replace(cubes.find("Vertices: *24"), 13, "Vertices: *24000000000"));
    EXPECT_FALSE(Load(folder.File("a.fbx")));
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"too much memory")));
}

#endif

// What there is may still be of use.
TEST_F(BadModel, OpensWithAWarningWhenAPartIsMissing)
{
    std::string building = ReadAll(MODELS + "IFC/AC14-FZK-Haus.ifc");
    building.resize(building.find('\n', 100'000)); // between two entities
    folder.Write("cut.ifc", building);
    folder.Write("whole.ifc", building + "\nENDSEC;\nEND-ISO-10303-21;\n");
    folder.Write("cut.stl", ReadAll(MODELS + "STL/Spider_binary.stl").substr(0, 50'000));
    const std::string text = ReadAll(MODELS + "STL/Spider_ascii.stl");
    folder.Write("text.stl", text.substr(0, text.find("vertex", 50'000) + 7)); // before a number
    std::string cubes = ReadAll(MODELS + "FBX/cubes_with_names.fbx");
    folder.Write("cube.fbx", cubes.replace(cubes.find("Vertices: *24"), 11, "Vertices: ?"));
    std::string figure = ReadAll(MODELS + "FBX/huesitos.fbx");
    ++figure[figure.find("KeyTimel(") + 100]; // in a packed list of 40 numbers
    folder.Write("move.fbx", figure);
    for (const char* const name :
         {"cut.ifc", "whole.ifc", "cut.stl", "text.stl", "cube.fbx", "move.fbx"})
        EXPECT_TRUE(Load(folder.File(name))) << name;
    EXPECT_THAT(
        context.messages,
        testing::ElementsAre(L"warning:cut.ifc ends too early: parts of the model may be missing",
                             L"warning:cut.stl ends too early: parts of the model may be missing",
                             L"warning:text.stl ends too early: parts of the model may be missing",
                             L"warning:cube.fbx is damaged: parts of the model may be missing",
                             L"warning:move.fbx is damaged: parts of the model may be missing"));
}

// Of short ones Assimp would make up the rest, and refuse long ones.
TEST_F(BadModel, ShowsWhatIsThereOfAScanThatWasCopiedInPart)
{
    const std::string text = ReadAll(MODELS + "PLY/cube.ply");
    const std::string binary = ReadAll(MODELS + "PLY/cube_binary.ply");
    std::string scan = "ply\nformat binary_little_endian 1.0\nelement vertex 900000\n"
                       "property float x\nproperty float y\nproperty float z\nend_header\n";
    for (int i = 0; i < 200'000; ++i) {
        const POINT3D point(float(i), 1, 2);
        scan.append(reinterpret_cast<const char*>(&point), sizeof point);
    }
    const struct {
        std::string file;
        uint32_t points, faces;
        bool isCut;
    } rows[] = {
        {text.substr(0, text.size() - 1), 8, 6, false}, // some programs write no last end of line
        {text.substr(0, 300), 8, 3, true},
        {binary.substr(0, binary.size() - 1), 8, 11, true},
        {scan, 200'000, 0, true},
    };
    for (const auto& [file, points, faces, isCut] : rows) {
        folder.Write("scan.ply", file);
        scene.reset(new TSCENE3D(nullptr));
        context.messages.clear();
        ASSERT_TRUE(Load(folder.File("scan.ply"))) << file.size();
        EXPECT_EQ(GetMeshes().at(0)->pointcount, points) << file.size();
        EXPECT_EQ(GetMeshes().at(0)->facecount, faces) << file.size();
        EXPECT_EQ(context.messages.size(), isCut) << file.size();
    }
}

TEST_F(BadModel, DamageHarmsNeitherHostNorScene)
{
    Random15 random;
    for (const char* const name : {"FBX/huesitos.fbx", "X/anim_test.x", "BVH/Boxing_Toes.bvh",
                                   "3DS/fels.3ds", "LWO/LWO2/boxuv.lwo", "OBJ/spider.obj",
                                   "glTF2/BoxTextured-glTF-Binary/BoxTextured.glb"}) {
        const std::string whole = ReadAll(MODELS + name);
        const std::string file = std::filesystem::path(name).filename();
        for (int round = 0; round < 8; ++round) {
            std::string bytes = whole.substr(0, round ? whole.size() : whole.size() / 2);
            for (int i = 0; i < round * 4; ++i)
                bytes[(random() * 32768u + random()) % bytes.size()] = char(random());
            folder.Write(file, bytes);
            scene.reset(new TSCENE3D(nullptr));
            context.messages.clear();
            if (!Load(folder.File(file))) {
                EXPECT_TRUE(IsUntouched()) << name << " round " << round;
                EXPECT_EQ(context.messages.size(), 1u);
                continue;
            }
            BOX3D box;
            scene->SetTime(0.3f, 1);
            scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
        }
    }
}

// Assimp looks for the end of this header for ever.
TEST_F(BadModel, EndsSoonWhenItIsSmall)
{
    folder.Write("cut.ply", "ply\nformat ascii 1.0\nelement vertex 3\n");
    EXPECT_FALSE(Load(folder.File("cut.ply")));
    ASSERT_EQ(context.messages.size(), 1u);
    EXPECT_EQ(context.messages[0], L"error:cut.ply can't be loaded: it is damaged")
        << "nor does it take too long";
}

// Nodes that hang below each other: 10,000 of them overflow Assimp's stack.
TEST_F(BadModel, NodesCanBeNestedTooDeep)
{
    for (const int levels : {100, 950, 10000}) {
        std::string nodes;
        for (int i = 1; i < levels; ++i)
            nodes += "{\"children\":[" + std::to_string(i) + "]},";
        folder.Write("deep.gltf",
                     "{\"asset\":{\"version\":\"2.0\"},\"scene\":0,\"scenes\":[{\"nodes\":"
                     "[0]}],\"nodes\":[" +
                         nodes + "{}]}");
        scene.reset(new TSCENE3D(nullptr));
        EXPECT_EQ(Load(folder.File("deep.gltf")), levels == 100) << levels;
        EXPECT_EQ(IsUntouched(), levels != 100) << levels;
    }
}

class LongModel : public BadModel
{
protected:
    LongModel()
    {
        std::string text = "v 0 0 0\nv 1 0 0\nv 0 1 0\n";
        for (int i = 0; i < 1000000; ++i)
            text += "f 1 2 3\n";
        folder.Write("long.obj", text);
    }
};

TEST_F(LongModel, IsStoppedByTheHost)
{
    context.SetStopProc(
        [](e3_CONTEXT* asked, e3_WORD) -> uint32_t {
            return asked->interruptFlags = e3_INTERRUPT_STOP;
        },
        0);
    EXPECT_FALSE(Load(folder.File("long.obj")));
    EXPECT_TRUE(IsUntouched());
    EXPECT_TRUE(context.messages.empty()); // the host knows why
}

TEST_F(LongModel, IsNotCalledDamagedWhenTheSystemIsShortOfMemory)
{
    context.SetStopProc(
        [](e3_CONTEXT*, e3_WORD) -> uint32_t { // ends the reader as the system does
            pid_t reader = 0;
            if (std::ifstream("/proc/thread-self/children") >> reader)
                kill(reader, SIGKILL);
            return 0;
        },
        0);
    EXPECT_FALSE(Load(folder.File("long.obj")));
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"too much memory")));
}

} // namespace
