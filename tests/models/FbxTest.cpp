// Where parts of FBX files stand and how they move, in the file's own axes.
#include "ModelFixture.h"
#include "TempFolder.h"

#include <map>
#include <string>
#include <utility>
#include <vector>

namespace
{

class FbxTest : public ModelTest
{
protected:
    // Answers its id.
    std::string Add(const std::string& kind, const std::string& name, const std::string& type,
                    const std::string& body, const std::string& parent,
                    const std::string& property = "")
    {
        const std::string id = std::to_string(++added);
        objects += kind + ": " + id + ", \"" + kind + "::" + name + "\", \"" + type + "\" {\n" +
                   body + "\nVersion: 100\n}\n";
        if (!parent.empty())
            Link(id, parent, property);
        return id;
    }

    void Link(const std::string& child, const std::string& parent, const std::string& property = "")
    {
        links += "C: \"" + std::string(property.empty() ? "OO" : "OP") + "\"," + child + ',' +
                 parent + (property.empty() ? "" : ", \"" + property + '"') + '\n';
    }

    // With a triangle, whose first corner is its origin.
    std::string AddPart(const std::string& name, const std::map<std::string, std::string>& values,
                        const std::string& parent = "0")
    {
        const std::string id = Add("Model", name, "Mesh", Properties(values), parent);
        Add("Geometry", "", "Mesh",
            "Vertices: *9 { a: 0,0,0,1,0,0,0,2,0 }\nPolygonVertexIndex: *3 { a: 0,1,-3 }\n"
            "LayerElementMaterial: 0 {\nMappingInformationType: \"AllSame\"\n"
            "ReferenceInformationType: \"IndexToDirect\"\nMaterials: *1 { a: 0 }\n}\n"
            "Layer: 0 {\nLayerElement: {\nType: \"LayerElementMaterial\"\nTypedIndex: 0\n}\n}",
            id);
        return id;
    }

    // The clip's, which lasts two seconds.
    void AddLayer(const std::map<std::string, std::string>& values = {})
    {
        if (clip.empty())
            clip =
                Add("AnimationStack", "clip", "", Properties({{"LocalStop", "92372316000"}}), "");
        layer = Add("AnimationLayer", "", "", Properties(values), clip);
    }

    // In the last layer, which is made when it is first needed. Keys have a second each.
    void Move(const std::string& object, const std::string& property, const std::string& values,
              const std::string& axis = "d|X", const std::string& way = "4",
              const std::string& still = "0", const std::string& slope = "4")
    {
        if (layer.empty())
            AddLayer();
        const std::string move =
            Add("AnimationCurveNode", "", "", Properties({{"d|Y", still}}), layer);
        const std::string earlier = std::exchange(links, "");
        Link(move, object, property);
        links += earlier; // Maya names those of the last layer first
        Add("AnimationCurve", "", "",
            "KeyTime: *3 { a: 0,46186158000,92372316000 }\nKeyValueFloat: *3 { a: " + values +
                " }\nKeyAttrFlags: *1 { a: " + way + " }\nKeyAttrDataFloat: *4 { a: " + slope +
                ",0,0,0 }\nKeyAttrRefCount: *1 { a: 3 }",
            move, axis);
    }

    bool LoadIt()
    {
        const TempFolder folder;
        folder.Write("a.fbx", "; FBX 7.5.0 project file\nFBXHeaderExtension: { FBXVersion: 7500 }\n"
                              "Objects: {\n" +
                                  objects + "}\nConnections: {\n" + links + "}\n");
        scene.reset(new TSCENE3D(nullptr));
        return Load(folder.File("a.fbx"));
    }

    // The corners of each part's triangle.
    std::vector<std::vector<POINT3D>> GetCorners(float time = 0)
    {
        scene->SetTime(time, 1);
        std::vector<std::vector<POINT3D>> corners;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList)) {
            if (!node->CastObject(e3_TYPE_RENDERABLE))
                continue;
            const e3_PTR<e3_MESH> mesh(node->object->EvaluateMesh(e3_CLONE_SELF, nullptr));
            MATRIX3D world;
            node->GetWorldMatrix(&world, 0);
            std::vector<POINT3D>& list = corners.emplace_back();
            for (uint32_t i = 0; i < mesh->pointcount; ++i) {
                const POINT3D point = world.PointTransform(mesh->points[i]);
                list.emplace_back(point.x, point.z, -point.y);
            }
        }
        return corners;
    }

private:
    static std::string Properties(const std::map<std::string, std::string>& values)
    {
        std::string text = "Properties70: {\n";
        for (const auto& [name, value] : values)
            text += "P: \"" + name + "\", \"\", \"\", \"\"," + value + '\n';
        return text + '}';
    }

    std::string objects, links, clip, layer;
    int added = 0;
};

MATCHER_P3(IsNear, x, y, z, "")
{
    return (arg - POINT3D(float(x), float(y), float(z))).Length() < 0.002f;
}

} // namespace

// What hangs on a part doesn't move with its mesh, which lies beside it.
TEST_F(FbxTest, PartsStandWhereTheirPropertiesSay)
{
    for (const char* const isActive : {"1", "0"}) { // else turns before and after don't count
        const std::string upper = AddPart("upper", {{"Lcl Translation", "1,2,3"},
                                                    {"Lcl Rotation", "30,40,50"},
                                                    {"Lcl Scaling", "1,2,3"},
                                                    {"RotationOffset", "1,0,0"},
                                                    {"RotationPivot", "0,1,0"},
                                                    {"ScalingOffset", "0,0,1"},
                                                    {"ScalingPivot", "1,1,0"},
                                                    {"PreRotation", "0,90,0"},
                                                    {"PostRotation", "20,0,0"},
                                                    {"RotationOrder", "3"},
                                                    {"RotationActive", isActive},
                                                    {"GeometricTranslation", "1,0,0"},
                                                    {"GeometricRotation", "0,0,90"},
                                                    {"GeometricScaling", "2,1,1"}});
        AddPart("lower", {{"Lcl Translation", "1,0,0"}}, upper);
    }
    using testing::ElementsAre;
    ASSERT_TRUE(LoadIt());
    EXPECT_THAT(
        GetCorners(),
        ElementsAre(ElementsAre(IsNear(1.7519, 3.3374, 0.5866), IsNear(2.7236, 5.0929, 4.0469),
                                IsNear(2.8652, 1.7505, 1.079)),
                    ElementsAre(IsNear(1.7519, 3.3374, 0.5866), IsNear(1.1952, 4.1308, 0.3404),
                                IsNear(2.7236, 5.0929, 4.0469)),
                    ElementsAre(IsNear(4.1469, 2.0861, 2.2546), IsNear(2.3196, 5.2976, 3.7867),
                                IsNear(3.1621, 0.9125, 3.5402)),
                    ElementsAre(IsNear(4.1469, 2.0861, 2.2546), IsNear(4.6393, 2.6729, 1.6118),
                                IsNear(2.3196, 5.2976, 3.7867))));
}

TEST_F(FbxTest, MovesAsItsCurvesSay)
{
    struct CASE {
        const char* way;
        float half;
        const char* slope = "4";
    };
    constexpr CASE CASES[] = {
        {"4", 1},                       // straight
        {"2", 0},                       // stays until the next key
        {"1032", 1.5f},                 // with its own slope of 4
        {"1032", 1.5f, "1082130432"},   // which newer text tells so
        {"1032", 0.5f, "-1065353216"},  // -4
        {"1032", 375e6f, "3000000000"}, // too large for bits
        {"264", 1.0625f},               // smooth
        {"24840", 0.8125f}              // smooth, and level at the ends
    };
    for (const CASE& each : CASES)
        Move(AddPart(each.way, {}), "Lcl Translation", "0,2,3", "d|X", each.way, "7", each.slope);
    ASSERT_TRUE(LoadIt());
    const auto half = GetCorners(0.5f), later = GetCorners(1), end = GetCorners(2);
    for (size_t i = 0; i < std::size(CASES); ++i) {
        EXPECT_THAT(half.at(i).at(0), IsNear(CASES[i].half, 7, 0)) << CASES[i].way;
        EXPECT_THAT(later.at(i).at(0), IsNear(2, 7, 0)) << CASES[i].way;
        EXPECT_THAT(end.at(i).at(0), IsNear(3, 7, 0)) << CASES[i].way;
    }
}

// Two wheels of one name; the second one turns twice about its pivot in each second.
TEST_F(FbxTest, PartsOfOneNameTurnEachInItsOwnWay)
{
    Move(AddPart("wheel", {}), "Lcl Rotation", "0,90,180", "d|Z");
    Move(AddPart("wheel", {{"RotationPivot", "1,0,0"}}), "Lcl Rotation", "0,720,1440", "d|Z");
    ASSERT_TRUE(LoadIt());
    EXPECT_THAT(GetCorners(1).at(0).at(1), IsNear(0, 1, 0));
    EXPECT_THAT(GetCorners(0.125f).at(1).at(0), IsNear(1, -1, 0));
    EXPECT_THAT(GetCorners(0.25f).at(1).at(0), IsNear(2, 0, 0));
}

TEST_F(FbxTest, LayersAddUpOrReplaceOthers)
{
    const std::string added = AddPart("added", {}), replaced = AddPart("replaced", {});
    for (const std::string& part : {added, replaced})
        Move(part, "Lcl Translation", "1,2,3");
    Move(added, "Lcl Scaling", "2,2,2", "d|X", "4", "1");
    AddLayer();
    Move(added, "Lcl Translation", "5,6,7");
    Move(added, "Lcl Scaling", "3,3,3", "d|X", "4", "1");
    AddLayer({{"ScaleAccumulationMode", "1"}, {"Weight", "50"}});
    Move(added, "Lcl Translation", "4,4,4");
    Move(added, "Lcl Scaling", "2,2,2");
    AddLayer({{"BlendMode", "1"}});
    Move(replaced, "Lcl Translation", "5,6,7");
    AddLayer({{"BlendMode", "2"}, {"Weight", "25"}});
    Move(replaced, "Lcl Translation", "10,10,10");
    AddLayer({{"BlendMode", "1"}, {"Mute", "1"}});
    Move(replaced, "Lcl Translation", "8,8,8");
    ASSERT_TRUE(LoadIt());
    const auto corners = GetCorners(1);
    EXPECT_THAT(corners.at(0).at(0), IsNear(10, 0, 0));
    EXPECT_THAT(corners.at(0).at(1), IsNear(17, 0, 0));
    EXPECT_THAT(corners.at(0).at(2), IsNear(10, 2, 0));
    EXPECT_THAT(corners.at(1).at(0), IsNear(7, 0, 0));
}

TEST_F(FbxTest, MirroredPartsStaySoInLayersThatCountInPart)
{
    const std::string added = AddPart("added", {}), replaced = AddPart("replaced", {});
    for (const std::string& part : {added, replaced})
        Move(part, "Lcl Scaling", "-1,-1,-1", "d|X", "4", "1");
    AddLayer({{"Weight", "50"}});
    Move(added, "Lcl Scaling", "-4,-4,-4", "d|X", "4", "1");
    AddLayer({{"BlendMode", "1"}, {"Weight", "50"}});
    Move(replaced, "Lcl Scaling", "-4,-4,-4", "d|X", "4", "1");
    ASSERT_TRUE(LoadIt());
    const auto corners = GetCorners(1);
    EXPECT_THAT(corners.at(0).at(1), IsNear(2, 0, 0)) << "mirrored twice";
    EXPECT_THAT(corners.at(1).at(1), IsNear(-2, 0, 0));
}

TEST_F(FbxTest, CurvesWithoutKeysChangeNothing)
{
    Move(AddPart("part", {}), "Lcl Scaling", "", "d|X", "4", "1");
    ASSERT_TRUE(LoadIt());
    EXPECT_THAT(GetCorners(1).at(0).at(1), IsNear(1, 0, 0));
}

// The first channel leads over its first shape to the second one. The other has a percent that no
// clip changes.
TEST_F(FbxTest, ShapesHaveTheirPercent)
{
    const std::string part = AddPart("face", {});
    const std::string mesh = std::to_string(std::stoi(part) + 1);
    const std::string face = Add("Deformer", "", "BlendShape", "", mesh);
    const auto addChannel = [&](const std::string& percent, const std::string& full) {
        return Add("Deformer", "", "BlendShapeChannel",
                   "DeformPercent: " + percent + "\nFullWeights: *2 { a: " + full + " }", face);
    };
    const auto addShape = [&](const std::string& channel, const std::string& way) {
        Add("Geometry", "", "Shape",
            "Indexes: *1 { a: 0 }\nVertices: *3 { a: " + way + " }\nNormals: *3 { a: 0,0,0 }",
            channel);
    };
    const std::string smile = addChannel("0", "50,100"), still = addChannel("25", "100");
    addShape(smile, "1,0,0");
    addShape(smile, "0,1,0");
    addShape(still, "0,0,4");
    ASSERT_TRUE(LoadIt());
    EXPECT_THAT(GetCorners().at(0), testing::Contains(IsNear(0, 0, 1)));

    Move(smile, "DeformPercent", "0,50,100", "d|DeformPercent");
    ASSERT_TRUE(LoadIt());
    EXPECT_THAT(GetCorners(0.5f).at(0), testing::Contains(IsNear(0.5, 0, 1)));
    EXPECT_THAT(GetCorners(1.5f).at(0), testing::Contains(IsNear(0.5, 0.5, 1)));
    EXPECT_THAT(GetCorners(2).at(0), testing::Contains(IsNear(0, 1, 1)));
}

TEST_F(FbxTest, FiguresInOnePlaceHaveTheirOwnBones)
{
    const std::string still = "*16 { a: 1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1 }";
    for (const char* const way : {"0,1,2", "0,3,6"}) {
        const std::string mesh = std::to_string(std::stoi(AddPart("figure", {})) + 1);
        const std::string skin = Add("Deformer", "", "Skin", "", mesh);
        const std::string weights = Add("Deformer", "", "Cluster",
                                        "Indexes: *3 { a: 0,1,2 }\nWeights: *3 { a: 1,1,1 }\n"
                                        "Transform: " +
                                            still + "\nTransformLink: " + still,
                                        skin);
        const std::string bone = Add("Model", "bone", "LimbNode", "", "0");
        Link(bone, weights);
        Move(bone, "Lcl Translation", way);
    }
    ASSERT_TRUE(LoadIt());
    const auto corners = GetCorners(1);
    EXPECT_THAT(corners.at(0).at(0), IsNear(1, 0, 0));
    EXPECT_THAT(corners.at(1).at(0), IsNear(3, 0, 0));
}

// Each face of the hand has a number of its own for a material, though there is none.
TEST_F(FbxTest, FiguresWithoutMaterialsOpenSoon)
{
    constexpr int FACES = 10'000;
    const std::string still = "*16 { a: 1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1 }";
    std::string corners = "0,1,-3", numbers = "0";
    for (int i = 1; i < FACES; ++i) {
        corners += ",0,1,-3";
        numbers += ',' + std::to_string(i);
    }
    const std::string mesh =
        Add("Geometry", "", "Mesh",
            "Vertices: *9 { a: 0,0,0,1,0,0,0,2,0 }\nPolygonVertexIndex: *3 { a: " + corners +
                " }\nLayerElementMaterial: 0 {\nMappingInformationType: \"ByPolygon\"\n"
                "ReferenceInformationType: \"IndexToDirect\"\nMaterials: *1 { a: " +
                numbers +
                " }\n}\nLayer: 0 {\nLayerElement: {\nType: \"LayerElementMaterial\"\n"
                "TypedIndex: 0\n}\n}",
            Add("Model", "hand", "Mesh", "", "0"));
    const std::string skin = Add("Deformer", "", "Skin", "", mesh);
    for (int finger = 0; finger < 5; ++finger)
        Link(Add("Model", "bone", "LimbNode", "", "0"),
             Add("Deformer", "", "Cluster",
                 "Indexes: *3 { a: 0,1,2 }\nWeights: *3 { a: 1,1,1 }\nTransform: " + still +
                     "\nTransformLink: " + still,
                 skin));
    ASSERT_TRUE(LoadIt()); // else it takes too long
    EXPECT_EQ(GetCorners().at(0).size(), 3u);
}

TEST_F(FbxTest, SurfacesHaveTheirNormalMaps)
{
    const std::string material = Add(
        "Material", "rough", "", R"(Properties70: { P: "BumpFactor", "double", "Number", "",0.5 })",
        AddPart("part", {}));
    Add("Texture", "bumps", "",
        R"(RelativeFilename: "/usr/share/assimp/models/glTF2/BoxTexcoords-glTF/texture.png")",
        material, "NormalMap");
    ASSERT_TRUE(LoadIt());
    const auto* const own =
        static_cast<MATERIAL3D*>(scene->materials->At(scene->materials->count - 1));
    EXPECT_TRUE(own->maps[MAP_NORMAL].picture);
    EXPECT_EQ(own->maps[MAP_NORMAL].amount, 0.5f);
}
