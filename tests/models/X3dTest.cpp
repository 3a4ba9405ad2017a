#include "Effort.h"
#include "ModelFixture.h"
#include "TempFolder.h"

#include <string>
#include <utility>
#include <vector>

namespace
{

// Six times the volume of a pyramid over the face, with its tip at the origin. It is negative for
// faces that are seen from there.
float GetVolume(const TOBJ3D& mesh, uint32_t face)
{
    const auto get = [&](uint32_t corner) { return mesh.points[mesh.faces[face][corner]]; };
    float volume = 0;
    for (uint32_t i = 2; i < mesh.GetFaceSize(face); ++i)
        volume += Dot(get(0), Cross(get(i - 1), get(i)));
    return volume;
}

struct CASE {
    std::string shape;
    uint32_t faces, lines;
    float volume; // within it, or between it and the origin
};

class X3dTest : public ModelTest
{
protected:
    bool LoadParts(const std::string& parts)
    {
        folder.Write("a.x3d", "<?xml version='1.0'?><X3D><Scene>" + parts + "</Scene></X3D>");
        scene.reset(new TSCENE3D(nullptr));
        return Load(folder.File("a.x3d"));
    }

    void Check(const CASE& expected, float height)
    {
        const std::string& shape = expected.shape;
        ASSERT_TRUE(LoadParts("<Shape>" + shape + "</Shape>")) << shape;
        const TOBJ3D& mesh = *GetMeshes().at(0);
        EXPECT_EQ(mesh.facecount, expected.faces) << shape;
        EXPECT_EQ(mesh.linecount, expected.lines) << shape;
        for (POINT3D& point : std::span(mesh.points, mesh.pointcount))
            point.z += height;
        float sum = 0;
        for (uint32_t face = 0; face < mesh.facecount; ++face)
            sum += GetVolume(mesh, face) / 6;
        EXPECT_NEAR(sum, expected.volume, 0.01f * expected.volume) << shape;
    }

    const MATERIAL3D& GetMaterial(int mesh) const
    {
        return *static_cast<MATERIAL3D*>(GetMeshes().at(mesh)->GetFaceMaterial(0));
    }

    const TempFolder folder;
};

TEST_F(X3dTest, HasAllPartsOfItsGroups)
{
    const std::string box = "<Shape><Box/></Shape>";
    folder.Write("other.x3d", "<X3D><Scene>" + box + box + "</Scene></X3D>");
    const std::pair<std::string, size_t> cases[] = {
        {"<Group DEF='a'>" + box + "</Group><Transform><Group USE='a'/></Transform>" +
             "<Transform><Group USE='a'/></Transform>" + box,
         4},
        {"<Anchor>" + box + "</Anchor><CADPart>" + box + "</CADPart>", 2},
        {"<LOD>" + box + box + "</LOD><MetadataString value='\"b\"'/><Transform/>", 1},
        {"<Switch>" + box + "</Switch><Switch whichChoice='1'>" + box + box + "</Switch>", 1},
        {"<Group USE='nowhere'/><Shape><Appearance USE='nowhere'/><Box/></Shape>", 1},
        {"<Shape><IndexedFaceSet coordIndex='0 1 2 -1'/></Shape>" + box, 1},
        {"<Collision><Shape containerField='proxy'><Sphere/></Shape>" + box + "</Collision>", 1},
        {"<HAnimHumanoid><HAnimJoint DEF='hip' containerField='skeleton'>" + box +
             "</HAnimJoint><HAnimJoint USE='hip' containerField='joints'/></HAnimHumanoid>",
         1},
        {"<Inline url='\"lost.x3d\" \"other.x3d\"'/>" + box, 3},
        {"<Inline url='other.x3d'/><Transform><Inline url='other.x3d'/></Transform>", 4},
    };
    for (const auto& [parts, count] : cases) {
        EXPECT_TRUE(LoadParts(parts)) << parts;
        EXPECT_EQ(GetMeshes().size(), count) << parts;
    }
    EXPECT_THAT(context.messages, testing::IsEmpty());
    EXPECT_FALSE(LoadParts("<Group DEF='a'><Group USE='a'/></Group>"));
    EXPECT_FALSE(LoadParts("<Shape>"));
    EXPECT_FALSE(LoadParts(""));
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"too deep"),
                                                       testing::HasSubstr(L"damaged"),
                                                       testing::HasSubstr(L"holds no model")));
}

// However they name it; what lies beside the model has the same name, but isn't meant.
TEST_F(X3dTest, FilesInFoldersFindWhatLiesBesideThem)
{
    std::filesystem::create_directory(folder.path / "parts");
    std::filesystem::copy("/usr/share/assimp/models/glTF2/BoxTexcoords-glTF/texture.png",
                          folder.path / "parts/a.png");
    folder.Write("a.png", "?");
    std::string boxes;
    for (const char* const name : {"a.png", "../parts/a.png", "http://a.example/b/a.png"})
        boxes += std::string("<Shape><Appearance><ImageTexture url='\"") + name +
                 "\"'/></Appearance><Box/></Shape>";
    folder.Write("parts/b.x3d", "<X3D><Scene>" + boxes + "</Scene></X3D>");
    folder.Write("parts/c.x3d", "<X3D><Scene><Inline url='b.x3d'/></Scene></X3D>");
    ASSERT_TRUE(LoadParts("<Inline url='\"parts/c.x3d\"'/>"));
    EXPECT_THAT(context.messages, testing::IsEmpty());
    for (int i = 0; i < 3; ++i)
        EXPECT_TRUE(GetMaterial(i).maps[MAP_DIFFUSE].picture) << i;
}

TEST_F(X3dTest, PicturesCanStandInAddresses)
{
    // A red point, and many bytes that nobody reads.
    const std::string picture = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4z8AAAA"
                                "MBAQDJ/pLvAAAAAElFTkSuQmCC";
    std::string bytes;
    for (int i = 0; i < 100'000; ++i)
        bytes += "////////AAAA";
    ASSERT_TRUE(
        LoadParts("<Shape><Appearance><ImageTexture url='\"b.png\" \"data:image/png;base64," +
                  picture + bytes + "\"'/></Appearance><Box/></Shape>"));
    EXPECT_TRUE(GetMaterial(0).maps[MAP_DIFFUSE].picture);
}

TEST_F(X3dTest, GroupsOfAllKindsMoveTheirParts)
{
    for (const std::string group : {"Transform", "CADPart", "HAnimJoint"}) {
        ASSERT_TRUE(
            LoadParts('<' + group + " translation='5 0 0'><Shape><Box/></Shape></" + group + '>'));
        BOX3D box;
        scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
        EXPECT_EQ(box.min, POINT3D(4, -1, -1)) << group;
    }
}

TEST_F(X3dTest, HasShapesOfAllKinds)
{
    const std::string points = "<Coordinate point='0 0 1, 1 0 1, 1 1 1, 0 1 1,'/>"; // as VTK does
    const CASE cases[] = {
        {"<Box size='1 2 3'/>", 6, 0, 6},
        {"<Sphere/>", 512, 0, 4.1f},
        {"<Cylinder/>", 34, 0, 6.24f},
        {"<Cone/>", 33, 0, 2.08f},
        {"<Extrusion spine='0 0 0 0 0 2' scale='1 1 0.5 0.5'/>", 6, 0, 4.67f},
        {"<ElevationGrid xDimension='3' zDimension='2' height='3 3 3 3 3 3'/>", 2, 0, 2},
        {"<IndexedFaceSet coordIndex='0 1 2 3'>" + points + "</IndexedFaceSet>", 1, 0, 0.333f},
        {"<IndexedFaceSet ccw='false' coordIndex='3 2 1 0 -1'>" + points + "</IndexedFaceSet>", 1,
         0, 0.333f},
        {"<IndexedTriangleSet index='0 1 2 0 2 3'>" + points + "</IndexedTriangleSet>", 2, 0,
         0.333f},
        {"<IndexedTriangleStripSet index='0 1 3 2 -1'>" + points + "</IndexedTriangleStripSet>", 2,
         0, 0.333f},
        {"<TriangleFanSet fanCount='4'>" + points + "</TriangleFanSet>", 2, 0, 0.333f},
        {"<QuadSet>" + points + "</QuadSet>", 1, 0, 0.333f},
        {"<IndexedLineSet coordIndex='0 1 2 -1 3 0 -1'>" + points + "</IndexedLineSet>", 0, 3, 0},
        // Those that lack a point are left out.
        {"<IndexedTriangleSet index='0 1 9 0 1 2'>" + points + "</IndexedTriangleSet>", 1, 0,
         0.167f},
        {"<LineSet vertexCount='2 2'>" + points + "</LineSet>", 0, 2, 0},
    };
    for (const CASE& each : cases)
        Check(each, 0);
    ASSERT_TRUE(LoadParts("<Shape><Cone/></Shape>"));
    const TOBJ3D& cone = *GetMeshes()[0];
    EXPECT_EQ(std::ranges::count(std::span(cone.points, cone.pointcount), POINT3D(0, 1, 0)), 1);
}

TEST_F(X3dTest, HasFlatShapes)
{
    const CASE cases[] = {
        {"<Arc2D/>", 0, 32, 0},
        {"<ArcClose2D/>", 1, 0, 0.785f},
        {"<ArcClose2D closureType='CHORD' startAngle='-1.5708' endAngle='0'/>", 1, 0, 0.285f},
        {"<ArcClose2D startAngle='1.5708' endAngle='0'/>", 1, 0, 2.356f},
        {"<ArcClose2D endAngle='6.28318'/>", 1, 0, 3.142f},
        {"<Circle2D/>", 0, 32, 0},
        {"<Disk2D/>", 32, 0, 3.142f},
        {"<Disk2D innerRadius='1' outerRadius='2'/>", 64, 0, 9.425f},
        {"<Polyline2D lineSegments='0 0 1 0 1 1'/>", 0, 2, 0},
        {"<Polypoint2D point='0 0 1 0'/>", 0, 0, 0},
        {"<Rectangle2D size='2 3'/>", 1, 0, 6},
        {"<TriangleSet2D vertices='0 0 1 0 1 1 0 0 1 1 0 1'/>", 2, 0, 1},
    };
    for (const CASE& each : cases) // below a height of 3 the volume is the area
        Check(each, 3);
}

TEST_F(X3dTest, LongListsAreReadOnceForAllParts)
{
    const auto getSeconds = [&](int length) {
        std::string list, parts;
        for (int i = 0; i < length; ++i)
            list += "0 1 0 1 1 0 ";
        for (int i = 0; i < 500; ++i) {
            const std::string name = i ? "USE='" : "point='" + list + "' DEF='";
            parts +=
                "<Shape><TriangleSet><Coordinate point='0 0 0 1 0 0 0 1 0'/><TextureCoordinate " +
                name + "a'/></TriangleSet></Shape>";
        }
        const double start = GetSecondsOfPrograms();
        EXPECT_TRUE(LoadParts(parts));
        return GetSecondsOfPrograms() - start + 0.01; // less can't be measured
    };
    EXPECT_TRUE(GrowsLessThan(10, getSeconds, 1, 50000));
}

// The engine's faces have a limit.
TEST_F(X3dTest, HasFacesWithManyCorners)
{
    std::string points, corners;
    for (int i = 0; i < 20000; ++i) {
        points += std::to_string(i) + ' ' + std::to_string(i % 2 + i / 19999 * 5) + " 0 ";
        corners += std::to_string(i) + ' ';
    }
    ASSERT_TRUE(LoadParts("<Shape><IndexedFaceSet coordIndex='" + corners +
                          "'><Coordinate point='" + points + "'/></IndexedFaceSet></Shape>"));
    EXPECT_GT(GetMeshes().at(0)->facecount, 9000u);
}

TEST_F(X3dTest, FacesAndLinesHaveLooksOfTheirOwn)
{
    const std::string red = "<Appearance><Material diffuseColor='1 0 0'/></Appearance>";
    ASSERT_TRUE(LoadParts(
        "<Shape>" + red + "<IndexedFaceSet colorPerVertex='false' coordIndex='0 1 2 -1 0 2 3 -1' " +
        "texCoordIndex='0 0 0 -1 1 1 1 -1'><Coordinate point='0 0 0 1 0 0 1 1 0 0 1 0'/>"
        "<TextureCoordinate point='0 0 1 0'/><Color color='1 0 0 0 1 0'/></IndexedFaceSet></Shape>"
        "<Shape>" +
        red +
        "<Box/></Shape><Shape><Box/></Shape>"
        "<Shape><IndexedLineSet colorPerVertex='false' coordIndex='0 1 2 -1 3 4 -1'><Coordinate "
        "point='0 0 0 1 0 0 0 1 0 3 0 0 3 1 0'/><Color color='1 0 0 0 1 0'/></IndexedLineSet>"
        "</Shape>"
        "<Shape><Appearance><Material emissiveColor='0 0 1'/></Appearance><Polyline2D "
        "lineSegments='0 0 1 1'/></Shape>"));
    const TOBJ3D &square = *GetMeshes().at(0), &lines = *GetMeshes().at(3);
    for (int face = 0; face < 2; ++face)
        for (int corner = 0; corner < 3; ++corner) {
            EXPECT_EQ(square.colorpoints[square.colorfaces[face][corner]],
                      face ? POINT3D(0, 1, 0) : POINT3D(1, 0, 0));
            EXPECT_EQ(square.texpoints[square.texfaces[face][corner]].x, face);
        }
    EXPECT_EQ(GetMaterial(0).diffuse, POINT3D(1, 1, 1)) << "it would multiply the colours";
    EXPECT_EQ(GetMaterial(1).diffuse, POINT3D(1, 0, 0));
    EXPECT_EQ(GetMaterial(2).diffuse, scene->defaultMaterial->diffuse);
    EXPECT_THAT(std::vector(lines.linecolors, lines.linecolors + lines.linecount),
                testing::ElementsAre(POINT3D(1, 0, 0), POINT3D(1, 0, 0), POINT3D(0, 1, 0)));
    EXPECT_EQ(static_cast<MATERIAL3D*>(GetMeshes().at(4)->GetLineMaterial(0))->diffuse,
              POINT3D(0, 0, 1));
}

} // namespace
