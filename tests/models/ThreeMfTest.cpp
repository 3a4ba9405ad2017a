// 3MF and AMF, the formats for printing, as slicers and CAD write them.
#include "Archive.h"
#include "ModelFixture.h"
#include "TempFolder.h"

#include <list>
#include <string>
#include <utility>
#include <vector>

namespace
{

const std::string MODELS = "/usr/share/assimp/models/";

std::string ReadAll(const std::string& file)
{
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

class ThreeMfTest : public ModelTest
{
protected:
    static std::string Triangle(const std::string& object, const std::string& triangle = "")
    {
        return "<object " + object +
               "><mesh><vertices><vertex x='0' y='0' z='0'/><vertex x='1' y='0' z='0'/>"
               "<vertex x='-1e-17' y='1' z='0'/></vertices><triangles><triangle v1='0' v2='1' "
               "v3='2'" +
               triangle + "/></triangles></mesh></object>";
    }

    static std::string Model(const std::string& resources, const std::string& items)
    {
        return "<model unit='inch'><resources>" + resources + "</resources><build>" + items +
               "</build></model>";
    }

    // What is in the scene: names, and colours of first faces.
    std::vector<std::wstring> Describe() const
    {
        std::vector<std::wstring> parts;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList)) {
            std::wstring part = node->name.GetBuffer();
            if (auto* const mesh = static_cast<TOBJ3D*>(node->CastObject(e3_TYPE_MESH))) {
                const POINT3D& color = static_cast<MATERIAL3D*>(mesh->GetFaceMaterial(0))->diffuse;
                part += color == POINT3D(1, 0, 0)   ? L" red"
                        : color == POINT3D(0, 1, 0) ? L" green"
                        : color == POINT3D(0, 0, 1) ? L" blue"
                                                    : L"";
            }
            if (!part.empty())
                parts.push_back(part);
        }
        return parts;
    }

    const TempFolder folder;
};

// As slicers write them: parts lie in files of their own, names and colours beside the model.
TEST_F(ThreeMfTest, HasThePartsOfSlicersWithTheirNamesAndColors)
{
    const std::string items = "<item objectid='3' transform='1 0 0 0 1 0 0 0 1 7 0 0'/>";
    WriteArchive(
        folder.File("a.3mf"),
        {{"_rels/.rels", "<Relationships><Relationship Target='/3D/main.model' Id='a' Type="
                         "'http://schemas.microsoft.com/3dmanufacturing/2013/01/3dmodel'/>"
                         "</Relationships>"},
         {"3D/main.model",
          Model("<object id='3'><components><component objectid='1' p:path='/3D/a.model'/>"
                "<component objectid='2' p:path='/3D/a.model' transform='1 0 0 0 1 0 0 0 1 0 0 5'/>"
                "<component objectid='4' p:path='/3D/a.model'/></components></object>",
                items)},
         {"3D/a.model",
          Model(Triangle("id='1'") + Triangle("id='2'") + Triangle("id='4' type='other'"), "")},
         {"Metadata/model_settings.config",
          "<config><object id='3'><metadata key='name' value='Boat'/><metadata key='extruder' "
          "value='1'/><part id='1'><metadata key='name' value='Hull'/></part><part "
          "id='2'><metadata "
          "key='name' value='Sail'/><metadata key='extruder' value='2'/></part></object></config>"},
         {"Metadata/project_settings.config",
          R"({"default_filament_colour": [""], "filament_colour": ["#FF0000", "#00FF00"]})"}});
    ASSERT_TRUE(Load(folder.File("a.3mf")));
    EXPECT_THAT(Describe(), testing::ElementsAre(L"a.3mf", L"Boat", L"Hull red", L"Sail green"));
    BOX3D box;
    scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
    EXPECT_EQ(box.min, POINT3D(7, 0, 0));
    EXPECT_EQ(box.max, POINT3D(8, 1, 5));

    // All parts of an object can be one mesh.
    std::string boat = Triangle("id='3'");
    const size_t end = boat.find("</triangles>");
    boat.insert(end, "<triangle v1='0' v2='2' v3='1'/><triangle v1='1' v2='2' v3='0'/>");
    WriteArchive(
        folder.File("b.3mf"),
        {{"3D/3dmodel.model", Model(boat, items)},
         {"Metadata/Slic3r_PE_model.config",
          "<config><object id='3'><metadata key='name' value='Boat'/><volume firstid='0' "
          "lastid='0'><metadata key='volume_type' value='ParameterModifier'/></volume>"
          "<volume firstid='1' lastid='2'><metadata key='extruder' value='2'/></volume>"
          "</object></config>"},
         {"Metadata/Slic3r_PE.config", "; filament_colour = #FF0000;#0000FF\n; x = #00FF00"}});
    scene.reset(new TSCENE3D(nullptr));
    ASSERT_TRUE(Load(folder.File("b.3mf")));
    EXPECT_THAT(Describe(), testing::ElementsAre(L"b.3mf", L"Boat blue"));
    EXPECT_EQ(GetMeshes()[0]->facecount, 2u);
}

TEST_F(ThreeMfTest, OpensWhenThousandsOfPartsLieInFilesOfTheirOwn)
{
    constexpr size_t PARTS = 2000;
    std::list<std::string> names;
    std::vector<std::pair<const char*, std::string>> files;
    std::string items;
    for (size_t i = 0; i < PARTS; ++i) {
        names.push_back(std::to_string(i) + ".model");
        files.emplace_back(names.back().c_str(), Model(Triangle("id='1'"), ""));
        items += "<item objectid='1' p:path='/" + names.back() + "'/>";
    }
    files.emplace_back("3D/3dmodel.model", Model("", items));
    WriteArchive(folder.File("a.3mf"), files);
    ASSERT_TRUE(Load(folder.File("a.3mf")));
    EXPECT_EQ(GetMeshes().size(), PARTS);
}

TEST_F(ThreeMfTest, HasItsMaterialsColorsAndPictures)
{
    const std::string picture = ReadAll(MODELS + "Collada/duckCM.tga");
    WriteArchive(
        folder.File("a.3mf"),
        {{"3D/3dmodel.model",
          Model("<basematerials id='1'><base name='Jade' displaycolor='#00FF0080'/>"
                "<base name='Steel' displaycolor='#0000FF00'/></basematerials>"
                "<x:colorgroup id='2'><x:color color='#FF0000'/><x:color color='#0000FF'/>"
                "</x:colorgroup><x:texture2d id='3' path='/3D/wood.tga'/><x:texture2dgroup id='4' "
                "texid='3'><x:tex2coord u='0' v='0'/><x:tex2coord u='1' v='0.5'/>"
                "</x:texture2dgroup><x:multiproperties id='5' pids='1 4'><x:multi pindices='0 1'/>"
                "</x:multiproperties><x:texture2d id='6' path='/3D/lost.png'/>" +
                    Triangle("id='11' name='Jade' pid='1' pindex='0'") +
                    Triangle("id='12' name='Plain'") +
                    Triangle("id='13' name='All'", " pid='2' p1='1'") +
                    Triangle("id='14' name='Corners' pid='2'", " p1='0' p2='1' p3='0'") +
                    Triangle("id='15' name='Wood' pid='4'", " p1='0' p2='1' p3='0'") +
                    Triangle("id='16' name='Layers' pid='5' pindex='0'") +
                    Triangle("id='17' name='Steel' pid='1' pindex='1'"),
                "<item objectid='11'/><item objectid='12'/><item objectid='13'/>"
                "<item objectid='14'/><item objectid='15'/><item objectid='16'/>"
                "<item objectid='17'/>")},
         {"3D/wood.tga", picture}});
    ASSERT_TRUE(Load(folder.File("a.3mf")));
    EXPECT_THAT(Describe(), testing::ElementsAre(L"a.3mf", L"Jade green", L"Plain", L"All blue",
                                                 L"Corners", L"Wood", L"Layers", L"Steel blue"));
    const std::vector<TOBJ3D*> meshes = GetMeshes();
    const auto getMaterial = [&](int mesh) {
        return static_cast<MATERIAL3D*>(meshes[mesh]->GetFaceMaterial(0));
    };
    EXPECT_NEAR(getMaterial(0)->opacity, 0.5, 0.01);
    EXPECT_EQ(getMaterial(6)->opacity, 1);
    const TOBJ3D &corners = *meshes[3], &wood = *meshes[4];
    EXPECT_EQ(corners.colorpoints[corners.colorfaces[0][0]], POINT3D(1, 0, 0));
    EXPECT_EQ(corners.colorpoints[corners.colorfaces[0][1]], POINT3D(0, 0, 1));
    EXPECT_EQ(wood.texpoints[wood.texfaces[0][1]].y, 0.5f);
    for (const int mesh : {4, 5})
        EXPECT_TRUE(getMaterial(mesh)->maps[MAP_DIFFUSE].picture);
}

TEST_F(ThreeMfTest, IsRefusedWhenItIsDamagedOrEndless)
{
    const std::string item = "<item objectid='1'/>";
    WriteArchive(folder.File("good.3mf"), {{"3D/3dmodel.model", Model(Triangle("id='1'"), item)}});
    std::string bytes = ReadAll(folder.File("good.3mf"));
    bytes[bytes.find("PK\1\2") + 16] ^= 1; // the check sum of a part
    folder.Write("changed.3mf", bytes);
    WriteArchive(folder.File("endless.3mf"),
                 {{"3D/3dmodel.model", Model("<object id='1'><components><component objectid='1'/>"
                                             "</components></object>",
                                             item)}});
    WriteArchive(folder.File("empty.3mf"), {{"3D/3dmodel.model", Model(Triangle("id='1'"), "")}});
    WriteArchive(folder.File("photos.zip"), {{"a.jpg", "?"}});
    for (const char* const name : {"changed.3mf", "endless.3mf", "empty.3mf", "photos.zip"})
        EXPECT_FALSE(Load(folder.File(name))) << name;
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"damaged"),
                                                       testing::HasSubstr(L"too deep"),
                                                       testing::HasSubstr(L"holds no model"),
                                                       testing::HasSubstr(L"other files")));
}

TEST_F(ThreeMfTest, HasItsUnitAsOthersHaveTheirs)
{
    WriteArchive(folder.File("inches.3mf"),
                 {{"3D/3dmodel.model", Model(Triangle("id='1'"), "<item objectid='1'/>")}});
    WriteArchive(folder.File("inches.amf"), {{"a.amf", ReadAll(MODELS + "AMF/test_with_mat.amf")}});
    const std::pair<std::string, float> files[] = {{folder.File("inches.3mf"), 0.0254f},
                                                   {folder.File("inches.amf"), 0.0254f},
                                                   {MODELS + "AMF/test_with_mat.amf", 0.0254f},
                                                   {MODELS + "AMF/test1.amf", 0.001f},
                                                   {MODELS + "X3D/ComputerKeyboard.x3d", 1}};
    for (const auto& [file, unit] : files) {
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(file)) << file;
        EXPECT_FLOAT_EQ(scene->unitScale, unit) << file;
    }
}

class AmfTest : public ThreeMfTest
{
};

TEST_F(AmfTest, HasAllItsVolumesInTheirMaterialsAndColors)
{
    ASSERT_TRUE(Load(MODELS + "AMF/test_with_mat.amf"));
    const TOBJ3D& pyramid = *GetMeshes().at(0);
    ASSERT_EQ(pyramid.facecount, 8u);
    EXPECT_STREQ(pyramid.GetFaceMaterial(0)->name.GetBuffer(), L"Hard material");
    EXPECT_STREQ(pyramid.GetFaceMaterial(7)->name.GetBuffer(), L"Soft material");
    scene.reset(new TSCENE3D(nullptr));
    ASSERT_TRUE(Load(MODELS + "AMF/test5.amf"));
    EXPECT_EQ(GetMeshes().at(0)->colorcount, 4u) << "its corners have colours";
}

// Slicers give groups the ids of objects, and count angles in another way.
TEST_F(AmfTest, HasItsPartsInTheirPlaces)
{
    const std::string mesh =
        "<mesh><vertices><vertex><coordinates><x>0</x><y>0</y><z>0</z></coordinates></vertex>"
        "<vertex><coordinates><x>2</x><y>0</y><z>0</z></coordinates></vertex><vertex><coordinates>"
        "<x>0</x><y>1</y><z>0</z></coordinates></vertex></vertices><volume><triangle><v1>0</v1>"
        "<v2>1</v2><v3>2</v3></triangle></volume></mesh>";
    const std::pair<std::string, std::string> angles[] = {
        {"", "90"}, {"<metadata type='slic3rpe_amf_version'>2</metadata>", "1.5707963"}};
    for (const auto& [version, angle] : angles) {
        folder.Write("a.amf", "<?xml version='1.0'?><amf>" + version +
                                  "<object id='1'><metadata type='name'>Sail</metadata>" + mesh +
                                  "</object><constellation id='1'><instance objectid='1'><deltax>10"
                                  "</deltax><rz>" +
                                  angle + "</rz></instance></constellation></amf>");
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File("a.amf")));
        EXPECT_THAT(Describe(), testing::ElementsAre(L"a.amf", L"Object_1", L"Sail"));
        BOX3D box;
        scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
        EXPECT_LT((box.min - POINT3D(9, 0, 0)).Length(), 1e-5f);
        EXPECT_LT((box.max - POINT3D(10, 2, 0)).Length(), 1e-5f);
    }
}

} // namespace
