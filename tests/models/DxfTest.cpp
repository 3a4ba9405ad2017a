// Drawings from CAD.
#include "ModelFixture.h"
#include "TempFolder.h"

#include <algorithm>
#include <numbers>
#include <string>

namespace
{

constexpr float PI = std::numbers::pi_v<float>;
constexpr POINT3D NONE(-1, -1, -1), RED(1, 0, 0), GREEN(0, 1, 0), BLUE(0, 0, 1);

// Layers, a stick and a tree with a stick; then the drawing, in inches, and the end as old programs
// write it. Files have a line for each word.
std::string Draw(const char* things)
{
    std::string text = "0 SECTION 2 HEADER 9 $INSUNITS 70 1 9 $DWGCODEPAGE 3 ANSI_1258 0 ENDSEC "
                       "0 SECTION 2 TABLES "
                       "0 LAYER 2 Cut 62 1 0 LAYER 2 off 62 -3 0 LAYER 2 frozen 70 1 0 ENDSEC "
                       "0 SECTION 2 BLOCKS "
                       "0 BLOCK 2 stick 10 1 20 0 0 LINE 8 0 62 0 10 1 20 0 11 2 21 0 0 ENDBLK "
                       "0 BLOCK 2 Tree 0 INSERT 2 stick 62 0 10 0 20 1 0 ENDBLK 0 ENDSEC "
                       "0 SECTION 2 ENTITIES " +
                       std::string(things) + " 0 ENDSEC 0 EOF \x1A ";
    std::ranges::replace(text, ' ', '\n');
    return text;
}

TEST_F(ModelTest, DrawingsHaveTheirLinesCurvesAndFaces)
{
    const struct {
        const char* things;
        float length; // of all lines
        uint32_t faces;
        POINT3D min, max;
        POINT3D color;
    } cases[] = {
        {"0 CIRCLE 8 cut 10 5 20 3 30 1 40 2 230 -1", 4 * PI, 0, {-7, 1, -1}, {-3, 5, -1}, RED},
        {"0 LINE 67 1 10 0 11 2", 2, 0, {0, 0, 0}, {2, 0, 0}, NONE}, // all is on the paper
        {"0 ARC 10 0 20 0 40 1 50 270 51 90", PI, 0, {0, -1, 0}, {1, 1, 0}, NONE},
        // A bend of a railway, and an edge that is as good as straight.
        {"0 ARC 10 0 20 -1E+05 40 1E+05 50 89.9999 51 90.0001",
         0.3490659f,
         0,
         {-0.1745329f, 0, 0},
         {0.1745329f, 0, 0},
         NONE},
        {"0 LWPOLYLINE 10 0 20 1 42 1.2e-16 10 100 20 1", 100, 0, {0, 1, 0}, {100, 1, 0}, NONE},
        {"0 LWPOLYLINE 420 255 70 1 38 2 10 0 20 0 10 2 20 0 42 1 10 2 20 2 10 0 20 2",
         6 + PI,
         0,
         {0, 0, 2},
         {3, 2, 2},
         BLUE},
        {"0 POLYLINE 70 1 0 VERTEX 10 0 0 VERTEX 10 3 0 VERTEX 10 3 20 4 0 SEQEND",
         12,
         0,
         {0, 0, 0},
         {3, 4, 0},
         NONE},
        {"0 ELLIPSE 10 0 20 0 11 2 21 0 40 0.5 41 0 42 3.14159265 230 2",
         4.84422f,
         0,
         {-2, 0, 0},
         {2, 1, 0},
         NONE},
        {"0 SPLINE 71 2 40 0 40 0 40 0 40 1 40 1 40 1 41 1 41 0.70710678 41 1 "
         "10 1 20 0 10 1 20 1 10 0 20 1",
         PI / 2,
         0,
         {0, 0, 0},
         {1, 1, 0},
         NONE},
        {"0 SPLINE 71 3 11 0 21 0 11 1 21 1 11 2 21 0", 2.95789f, 0, {0, 0, 0}, {2, 1, 0}, NONE},
        {"0 INSERT 2 tree 62 5 10 10 20 0 41 2 50 90", 2, 0, {9, 0, 0}, {9, 2, 0}, BLUE},
        {"0 INSERT 2 tree 70 3 71 2 44 5 45 4 43 9", 6, 0, {0, 1, 0}, {11, 5, 0}, NONE},
        {"0 DIMENSION 2 tree 10 7 12 2 230 -1", 1, 0, {-2, 1, 0}, {-1, 1, 0}, NONE},
        {"0 ACAD_TABLE 2 tree 10 2", 1, 0, {2, 1, 0}, {3, 1, 0}, NONE},
        {"0 HELIX 71 1 40 0 40 0 40 1 40 1 10 0 10 2 10 9 40 7 41 5",
         2,
         0,
         {0, 0, 0},
         {2, 0, 0},
         NONE},
        {"0 MLINE 71 2 11 0 13 1 23 1 74 2 41 1 41 9 74 2 41 2 41 9 "
         "11 8 13 -1 23 1 74 2 41 1 41 9 74 2 41 2 41 9",
         20,
         0,
         {1, 1, 0},
         {7, 2, 0},
         NONE},
        {"0 POINT 10 1 20 2 0 POINT 10 3 20 4", 0, 0, {1, 2, 0}, {3, 4, 0}, NONE},
        {"0 SOLID 230 -1 10 0 11 +1,5 12 0 22 1 13 1 23 1", 0, 1, {-1.5f, 0, 0}, {0, 1, 0}, NONE},
        // An area with a hole, and one between an arc to the right and a line; then its other
        // points.
        {"0 HATCH 10 0 20 0 30 5 70 1 91 2 92 3 93 4 10 0 20 0 10 4 20 0 10 4 20 4 10 0 20 4 "
         "92 16 93 4 72 1 10 1 20 1 11 2 21 1 72 1 10 2 20 1 11 2 21 2 72 1 10 2 20 2 11 1 21 2 "
         "72 1 10 1 20 2 11 1 21 1 75 0 98 1 10 99 20 99",
         0,
         8,
         {0, 0, 5},
         {4, 4, 5},
         NONE},
        {"0 HATCH 70 1 91 1 92 1 93 2 72 2 10 0 20 0 40 2 50 180 51 360 73 0 "
         "72 1 10 2 20 0 11 -2 21 0 75 0 98 1 10 99 20 99",
         0,
         1,
         {-2, 0, 0},
         {2, 2, 0},
         NONE},
        {"0 HATCH 70 1 91 1 92 1 93 1 72 3 11 2 40 0.5 50 90 51 450.0000001 73 1 75 0",
         0,
         1,
         {-1.999537f, -0.999074f, 0},
         {1.999537f, 1, 0},
         NONE},
        {"0 LINE 39 2 11 1", 1, 1, {0, 0, 0}, {1, 0, 2}, NONE}, // a wall
        {"0 MESH 10 0 10 1 10 0 20 1 93 8 90 3 90 0 90 1 90 2 90 3 90 2 90 1 90 0 94 1 90 0 90 1",
         0,
         2,
         {0, 0, 0},
         {1, 1, 0},
         NONE},
        {"0 LINE 8 off 11 9 0 INSERT 8 frozen 2 tree 0 INSERT 8 off 2 tree 0 LINE 11 1",
         1,
         0,
         {0, 0, 0},
         {1, 0, 0},
         NONE},
        {"0 TEXT 1 no 10 9 0 LINE 67 1 11 9 0 LINE 60 1 11 9 0 LINE 62 3 11 1",
         1,
         0,
         {0, 0, 0},
         {1, 0, 0},
         GREEN},
        {"0 POLYLINE 70 64 0 VERTEX 70 192 0 VERTEX 70 192 10 1 0 VERTEX 70 192 20 1 "
         "0 VERTEX 70 128 71 1 72 -2 73 3 0 SEQEND",
         0,
         1,
         {0, 0, 0},
         {1, 1, 0},
         NONE},
        {"0 POLYLINE 70 16 71 3 72 2 0 VERTEX 0 VERTEX 10 1 0 VERTEX 20 1 0 VERTEX 10 1 20 1 "
         "0 VERTEX 20 2 0 VERTEX 10 1 20 2 0 SEQEND",
         0,
         2,
         {0, 0, 0},
         {1, 2, 0},
         NONE},
    };
    const TempFolder folder;
    for (const auto& [things, length, faces, min, max, color] : cases) {
        SCOPED_TRACE(things);
        folder.Write("a.dxf", Draw(things));
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File("a.dxf")));
        ASSERT_EQ(GetMeshes().size(), 1u);
        const TOBJ3D& mesh = *GetMeshes()[0];
        float sum = 0;
        for (uint32_t line = 0; line < mesh.linecount; ++line)
            sum += (mesh.points[mesh.lines[line][0]] - mesh.points[mesh.lines[line][1]]).Length();
        EXPECT_NEAR(sum, length, 0.001f * length);
        EXPECT_EQ(mesh.facecount, faces);
        BOX3D box;
        for (uint32_t i = 0; i < mesh.pointcount; ++i)
            box.Add(mesh.points[i]);
        EXPECT_LT((box.min - min).Length() + (box.max - max).Length(), 1e-5f);
        const auto* const material =
            mesh.linecount ? static_cast<const MATERIAL3D*>(mesh.linematerials[0]) : nullptr;
        EXPECT_EQ(material ? material->diffuse : NONE, color);
        EXPECT_FLOAT_EQ(scene->unitScale, 0.0254f);
    }
    EXPECT_THAT(context.messages, testing::IsEmpty());
}

// Of faces in one plane the first one is seen.
TEST_F(ModelTest, ShapesOfDrawingsLieAboveThoseBeforeThem)
{
    const TempFolder folder;
    folder.Write("a.dxf", Draw("0 SOLID 8 a 10 0 11 1 12 0 22 1 0 SOLID 8 b 10 0 11 2 12 0 22 2 "
                               "0 SOLID 8 b 10 0 11 3 12 0 22 3"));
    ASSERT_TRUE(Load(folder.File("a.dxf")));
    std::vector<float> widths;
    for (const TOBJ3D* const mesh : GetMeshes())
        for (uint32_t face = 0; face < mesh->facecount; ++face)
            widths.push_back(mesh->points[mesh->faces[face][1]].x);
    EXPECT_THAT(widths, testing::ElementsAre(3, 2, 1));
}

TEST_F(ModelTest, PointsOfDrawingsHaveTheirColours)
{
    const TempFolder folder;
    folder.Write("a.dxf", Draw("0 POINT 10 0 0 POINT 62 3 10 1 0 POINT 62 5 10 2"));
    ASSERT_TRUE(Load(folder.File("a.dxf")));
    EXPECT_EQ(GetMeshes().size(), 2u); // scans have a million colours
    constexpr POINT3D COLORS[] = {NONE, GREEN, BLUE};
    for (const TOBJ3D* const mesh : GetMeshes())
        for (uint32_t i = 0; i < mesh->pointcount; ++i)
            EXPECT_EQ(mesh->colorpoints ? mesh->colorpoints[i] : NONE,
                      COLORS[size_t(mesh->points[i].x)]);
}

TEST_F(ModelTest, FilledShapesOfDrawingsDontShine)
{
    const TempFolder folder;
    folder.Write("a.dxf", Draw("0 SOLID 62 3 10 0 11 1 12 0 22 1"));
    ASSERT_TRUE(Load(folder.File("a.dxf")));
    EXPECT_EQ(static_cast<MATERIAL3D*>(GetMeshes().at(0)->GetFaceMaterial(0))->specularStrength, 0);
}

TEST_F(ModelTest, DrawingsWithTheCoordinatesOfMapsKeepTheirShape)
{
    constexpr double INCH = 25.4;
    const TempFolder folder;
    folder.Write("a.dxf", Draw("0 LINE 10 5400321.25 11 5400321.75"));
    const auto expectLine = [&](const char* file, double unit) {
        ASSERT_TRUE(Load(folder.File(file)));
        const TOBJ3D& mesh = *GetMeshes().at(0);
        MATRIX3D world;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            if (node->object.get() == &mesh)
                node->GetWorldMatrix(&world, 0);
        EXPECT_NEAR(world.PointTransform(_point3d(mesh.points[0])).x, 5400321.25 * unit, 1e-4);
        EXPECT_NEAR(world.PointTransform(_point3d(mesh.points[1])).x, 5400321.75 * unit, 1e-4);
    };
    expectLine("a.dxf", 1);
    const FILETYPE* const type = e3GetFileFormat_ByName(L"a.obj", nullptr);
    ASSERT_TRUE(scene->SaveA(folder.File("a.obj").c_str(), &type->e3_type, &context, SAVE_ALL));
    scene->unitScale = 0.001f; // as many drawings say whose numbers are metres
    ASSERT_TRUE(scene->SaveA(folder.File("b.obj").c_str(), &type->e3_type, &context, SAVE_ALL));
    for (const char* const file : {"a.obj", "a.dxf"}) {
        scene.reset(new TSCENE3D(nullptr));
        scene->unitScale = 0.001f;
        expectLine(file, INCH);
    }
    scene.reset(new TSCENE3D(nullptr));
    expectLine("b.obj", 1);
}

TEST_F(ModelTest, LayersOfDrawingsHaveTheirNamesWhateverTheLetters)
{
    const TempFolder folder;
    folder.Write("a.dxf", Draw("0 LINE 8 \xF0\xE1 11 1 0 LINE 8 Стена 11 1 "
                               "0 LINE 8 \\U+0416\\U+4E2Da 11 1"));
    ASSERT_TRUE(Load(folder.File("a.dxf")));
    std::vector<std::string> names;
    for (const TOBJ3D* const mesh : GetMeshes())
        names.push_back(e3Narrow(mesh->name.GetBuffer()));
    EXPECT_THAT(names, testing::UnorderedElementsAre("đá", "Стена", "Ж中a"));
}

TEST_F(ModelTest, DrawingsTellWhatIsMissing)
{
    const struct {
        std::string text;
        const wchar_t* message;
    } cases[] = {
        {Draw("0 TEXT 1 Hello"), L"only text"},
        {Draw("0 LINE 11 1 0 3DSOLID 1 packed"), L"a.dxf has solids"},
        {Draw("0 3DSOLID 1 packed"), L"a.dxf can't be loaded: it has solids"},
        {Draw("0 LINE 11 1 0 ACAD_PROXY_ENTITY"), L"only other programs know"},
        {Draw("0 LINE 11 1 0 AEC_WALL"), L"only other programs know"},
        {Draw("0 LINE 11 1 0 ENDSEC 0 BLOCK 2 house 70 36 1 C:\\plans\\\\U+0416.dwg 0 ENDBLK"),
         L"can't be found or read: Ж.dwg"},
        {Draw("0 LINE 11 1").substr(0, Draw("0 LINE 11 1").find("EOF")), L"ends too early"},
        {Draw("").substr(0, Draw("").find("BLOCKS")), L"a.dxf can't be loaded: it ends too early"},
    };
    const TempFolder folder;
    for (const auto& [text, message] : cases) {
        folder.Write("a.dxf", text);
        Load(folder.File("a.dxf"));
        EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(message)));
        context.messages.clear();
    }
}

} // namespace
