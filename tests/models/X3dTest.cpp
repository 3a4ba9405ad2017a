#include "ModelFixture.h"
#include "TempFolder.h"

#include <string>
#include <utility>
#include <vector>

namespace
{

class X3dTest : public ModelTest
{
protected:
    bool LoadParts(const std::string& parts)
    {
        folder.Write("a.x3d", "<?xml version='1.0'?><X3D><Scene>" + parts + "</Scene></X3D>");
        scene.reset(new TSCENE3D(nullptr));
        return Load(folder.File("a.x3d"));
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
        {"<Inline url='\"lost.x3d\" \"other.x3d\"'/>" + box, 3},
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

TEST_F(X3dTest, HasShapesOfAllKinds)
{
    const std::string points = "<Coordinate point='0 0 1, 1 0 1, 1 1 1, 0 1 1,'/>"; // as VTK does
    struct CASE {
        std::string shape;
        uint32_t faces, lines;
        float volume; // within it, or between it and the origin
    };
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
        {"<LineSet vertexCount='2 2'>" + points + "</LineSet>", 0, 2, 0},
    };
    for (const auto& [shape, faces, lines, volume] : cases) {
        ASSERT_TRUE(LoadParts("<Shape>" + shape + "</Shape>")) << shape;
        const TOBJ3D& mesh = *GetMeshes().at(0);
        EXPECT_EQ(mesh.facecount, faces) << shape;
        EXPECT_EQ(mesh.linecount, lines) << shape;
        float sum = 0;
        for (uint32_t face = 0; face < faces; ++face)
            sum += GetVolume(mesh, face) / 6;
        EXPECT_NEAR(sum, volume, 0.01f * volume) << shape;
    }
    ASSERT_TRUE(LoadParts("<Shape><Cone/></Shape>"));
    const TOBJ3D& cone = *GetMeshes()[0];
    EXPECT_EQ(std::ranges::count(std::span(cone.points, cone.pointcount), POINT3D(0, 1, 0)), 1);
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
        "</Shape>"));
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
}

} // namespace
