/*
 * Runs the mesh through its optimizing steps, its checks and repairs, its parameters, bounds and
 * comparison. Tests fill a small mesh by hand, damage or change it, call one method and look at
 * the lists that are left, at the return value and at the messages sent. Several keep a clone that
 * shares data with the mesh, to show that a change to one of them does not reach the other. Face,
 * line and point lists name each other by index, so most expectations are about indices that must
 * follow when elements go away.
 */
#include "MeshFixture.h"

#include <random>

using testing::Each;
using testing::ElementsAre;

TEST_F(Mesh, WeldsEqualPoints)
{
    Fill(7, {{0, 1, 2}, {3, 4, 5, 6}});
    // Point 3 repeats point 0 and point 4 repeats point 2. The old points 0, 1, 2, 5 and 6 stay
    // and become 0 to 4, so the second face 3, 4, 5, 6 turns into 0, 2, 3, 4.
    const POINT3D corners[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0},    {0, 0, 0},
                               {1, 1, 0}, {0, 1, 0}, {-0.0f, 0, 0}};
    std::ranges::copy(corners, mesh->points);
    mesh->CreateLines(1, 2, false);
    // Names a point that will be welded to point 2, so the line has to follow as well.
    mesh->lines[0][1] = 4;
    log.Listen(mesh, "mesh");
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_WELDPOINTS), 1);
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"mesh", e3_MSG_GEOMETRY, 3}));
    EXPECT_THAT(Elements<POINT3D>(mesh, e3_ITEM_POINTS),
                ElementsAre(corners[0], corners[1], corners[2], corners[5], corners[6]));
    EXPECT_EQ(Lists(mesh), (CORNERS{{0, 1, 2}, {0, 2, 3, 4}})); // 0 and -0 differ
    EXPECT_EQ(Lists(mesh, e3_ITEM_LINES), (CORNERS{{0, 2}}));
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_WELDPOINTS), 1); // nothing left to do
    EXPECT_EQ(mesh->pointcount, 5u);
    // An object without any points is no failure either.
    EXPECT_EQ(e3Take(new TOBJ3D(scene))->Optimize(MESH_OPTIMIZE_WELDPOINTS), 1);

    const e3_PTR<TOBJ3D> cloud(new TOBJ3D(scene));
    cloud->CreatePoints(2, false);
    // There are as many colours as points, so a colour belongs to a point by its index. Welding
    // the two equal points would lose one.
    cloud->CreateCPoints(2, false);
    EXPECT_EQ(cloud->Optimize(MESH_OPTIMIZE_WELDPOINTS), 1);
    EXPECT_EQ(cloud->pointcount, 2u) << "each has a colour";
}

TEST_F(Mesh, DropsUnusedPointsWithAllThatRunsParallelToThem)
{
    // Points 0 and 3 are used by no face. The old points 1, 2 and 4 move up to 0, 1 and 2, which
    // turns the face into 2, 1, 0, and the source numbers 11, 12 and 14 must move with them.
    Fill(5, {{4, 2, 1}}, 3);
    EXPECT_TRUE(mesh->_CreateFaceItems(e3_ITEM_SOURCEPOINTS)); // parallel to points
    std::copy_n(std::array{10u, 11u, 12u, 13u, 14u}.begin(), 5,
                mesh->GetItem(e3_ITEM_SOURCEPOINTS)->Elements<uint32_t>().data());
    // Shares its data with the mesh, and must still have its five points and old indices after the
    // mesh has dropped two.
    const e3_PTR<TOBJ3D> clone = e3Take(mesh->Clone(e3_CLONE_SHARE));
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_UNUSEDPOINTS), 1);
    EXPECT_EQ(mesh->points[0], (POINT3D{1, 0, 0}));
    EXPECT_EQ(Lists(mesh), (CORNERS{{2, 1, 0}}));
    EXPECT_THAT(Elements<uint32_t>(mesh, e3_ITEM_SOURCEPOINTS), ElementsAre(11, 12, 14));
    // The second run finds nothing to drop and returns 0, unlike welding, which returns 1 in that
    // case too.
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_UNUSEDPOINTS), 0);
    EXPECT_EQ(MeshFaults(clone), "");
    EXPECT_EQ(clone->pointcount, 5u);
    EXPECT_EQ(Lists(clone), (CORNERS{{4, 2, 1}}));
}

TEST_F(Mesh, KeepsTheOpacityOfItsColors)
{
    Fill(3, {{0, 1, 2}}, 3);
    mesh->CreateCPoints(4, false);
    mesh->CreatePerVertexAlpha();
    std::copy_n(std::array{0.1f, 0.2f, 0.3f, 0.1f}.begin(), 4, mesh->alpha);
    mesh->CreateCFaces(true, false);
    // Colour 1 is not used. Without it the opacities are 0.1, 0.3, 0.1 and the face names 0, 1, 2.
    // Welding then joins the first and the last, which gives 0, 1, 0.
    std::copy_n(std::array{0u, 2u, 3u}.begin(), 3, mesh->colorfaces[0]);
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_UNUSEDCOLORS), 1);
    EXPECT_THAT(Elements<float>(mesh, e3_ITEM_ALPHA), ElementsAre(0.1f, 0.3f, 0.1f));
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_WELDCOLORS), 1); // all black, but not all alike
    EXPECT_THAT(Elements<float>(mesh, e3_ITEM_ALPHA), ElementsAre(0.1f, 0.3f));
    EXPECT_EQ(Lists(mesh, e3_ITEM_COLORFACES), (CORNERS{{0, 1, 0}}));
}

TEST_F(Mesh, TakesWhatAllFacesHaveInCommonForItself)
{
    Fill(5, {{0, 1, 2}, {1, 2, 3}, {2, 3, 4}});
    mesh->CreateDefTFaces();
    mesh->CreateFlags();
    std::fill_n(mesh->faceflags, 3, 5u);
    // One face that differs is enough to keep the flags with the faces: the step returns 0 until
    // the three are equal again.
    mesh->faceflags[2] = 1;
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_FACEFLAGS), 0);
    mesh->faceflags[2] = 5;
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_FACEFLAGS), 1);
    EXPECT_EQ(mesh->defflags, 5u);

    const e3_PTR<TOBJ3D> clone = e3Take(mesh->Clone(e3_CLONE_SHARE));
    // The three faces have three corners each, so one size in the mesh replaces the list of sizes.
    // The texture faces must still be read with the right length.
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_FACESIZES), 1);
    EXPECT_EQ(mesh->fixedfacesize, 3);
    EXPECT_EQ(mesh->GetItem(e3_ITEM_FACESIZES), nullptr);
    EXPECT_EQ(Lists(mesh, e3_ITEM_TEXFACES), Lists(mesh));
    EXPECT_EQ(MeshFaults(clone), "");
    // The clone still has sizes of its own, and once one of them differs they can't be replaced by
    // a single number.
    clone->SetFaceSize(1, 4);
    EXPECT_EQ(clone->Optimize(MESH_OPTIMIZE_FACESIZES), 0);
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_LINESIZES), 0);
    // A step that does not exist is told apart from one that had nothing to do, which returns 0.
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE(5)), E3_NOTIMPLEMENTED);
}

TEST_F(Mesh, DropsEmptyItems)
{
    Fill(3, {{0, 1, 2}}, 3);
    mesh->CreateNPoints(0, false);
    mesh->CreateTFaces(false, false); // without a list
    mesh->CreateFaceColors();
    // Returns 0 although the empty normals and the texture faces without a list go away. Face
    // colours stay, as there is a face for them.
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_EMPTYITEMS), 0);
    std::vector<int> ids;
    for (const MESHITEM& item : mesh->items)
        ids.push_back(item.id);
    EXPECT_THAT(ids, ElementsAre(e3_ITEM_POINTS, e3_ITEM_FACES, e3_ITEM_FACECOLORS));

    // With its only list gone the face item counts as empty. The face colours go with it, and just
    // the points remain.
    mesh->faces[0] = nullptr;
    mesh->Optimize(MESH_OPTIMIZE_EMPTYITEMS);
    EXPECT_EQ(mesh->items.size(), 1u) << "faces take along what runs parallel to them";
}

// --- Checks

namespace
{

// A sound mesh of four points and three triangles with texture faces, which each test then damages
// in its own way. The context collects the messages of the checks.
class Damaged : public Mesh
{
protected:
    Damaged()
    {
        Fill(4, {{0, 1, 2}, {1, 2, 3}, {2, 3, 0}}, 3);
        mesh->CreateDefTFaces();
    }

    const RunningEngine engine; // items have names
    TestContext context;
};

} // namespace

TEST_F(Damaged, IsLeftAloneWhileAllIsWell)
{
    EXPECT_TRUE(mesh->CheckItems(nullptr, &context) && mesh->CheckFloatFormat(nullptr, &context));
    EXPECT_THAT(context.messages, testing::IsEmpty());
}

TEST_F(Damaged, LosesFacesThatNameMissingPoints)
{
    // Valid points are 0 to 3. A face with a wrong point is removed, while a wrong texture index
    // is only replaced by 0: the face 2, 3, 0 keeps its place and its texture face becomes 0, 3,
    // 0.
    mesh->faces[1][2] = 4;
    mesh->texfaces[2][0] = 9;
    const e3_PTR<TOBJ3D> clone = e3Take(mesh->Clone(e3_CLONE_SHARE));
    const e3_PTR<e3_NODE> node = e3Take(e3_NODE::Create(scene));
    // The percent sign shows that a name is put into the message as text and not read as a format.
    node->SetNameW(L"100%s");
    EXPECT_TRUE(mesh->CheckItems(node, &context));
    EXPECT_THAT(context.messages,
                ElementsAre(L"warning:[ 100%s ]-Mesh checking error", L"Faces", L"index[1][2]=4",
                            L"warning:[ 100%s ]-Mesh checking error", L"Texture faces 0",
                            L"index[2][0]=9", L"1 degenerate faces was removed"));
    EXPECT_EQ(Lists(mesh), (CORNERS{{0, 1, 2}, {2, 3, 0}}));
    EXPECT_EQ(Lists(mesh, e3_ITEM_TEXFACES), (CORNERS{{0, 1, 2}, {0, 3, 0}}));
    EXPECT_EQ(clone->faces[1][2], 4u); // each mesh is checked by itself
    // Both wrong indices are still in the clone. Once they are put right, nothing else may be
    // wrong with it.
    clone->faces[1][2] = clone->texfaces[2][0] = 0;
    EXPECT_EQ(MeshFaults(clone), "");
}

// Hosts may do anything when they hear a message: it comes when the mesh is sound again.
TEST_F(Damaged, IsRepairedBeforeSomebodyHearsOfIt)
{
    // Looks at the mesh at the moment of each message. One wrong index gives four of them: the
    // warning, the item, the index and the number of removed faces.
    struct USER : TestContext {
        TOBJ3D* mesh = nullptr;
        std::vector<std::string> faults;
        int Message(const e3_MSGINFO*, const wchar_t*, ...) override
        {
            faults.push_back(MeshFaults(mesh));
            return 0;
        }
    } user;
    mesh->faces[1][2] = 4;
    user.mesh = mesh;
    EXPECT_TRUE(mesh->CheckItems(nullptr, &user));
    EXPECT_EQ(mesh->facecount, 2u);
    EXPECT_THAT(user.faults, testing::AllOf(testing::SizeIs(4), testing::Each("")));
}

TEST_F(Damaged, TellsAHundredProblemsAndRepairsAll)
{
    mesh->CreateTFacesEx(1, true, false);
    mesh->CreateTPointsEx(1, 1, false);
    mesh->CreateFaces(50, 3, true);
    // The second texture channel has a single point, so 0 is the only valid index and each 7 is
    // wrong. That is more than the hundred that are told, yet the untold ones must be replaced,
    // too.
    for (const e3_FACE list : Elements<e3_FACE>(mesh, e3_ITEM_TEXFACES + 1))
        std::fill_n(list, 3, 7);
    EXPECT_TRUE(mesh->CheckItems(nullptr, &context));
    EXPECT_EQ(std::ranges::count(context.messages, L"Texture faces 1"), 100);
    EXPECT_THAT(Lists(mesh, e3_ITEM_TEXFACES + 1), Each(ElementsAre(0, 0, 0)));
}

TEST_F(Damaged, LosesWhatCanNameNothing)
{
    // Texture faces can't name anything without texture points and are dropped. Without points the
    // same happens to faces, lines and the colours of the lines.
    mesh->DeleteItem(e3_ITEM_TEXPOINTS);
    mesh->CreateLines(1, 2, false);
    mesh->CreateLineColors();
    EXPECT_TRUE(mesh->CheckItems(nullptr, &context));
    EXPECT_EQ(mesh->texfaces, nullptr);
    mesh->CreatePoints(0, false);
    EXPECT_TRUE(mesh->CheckItems(nullptr, &context));
    EXPECT_EQ(mesh->facecount, 0u);
    EXPECT_TRUE(!mesh->lines && !mesh->linecolors);
}

TEST_F(Damaged, TellsWhichNumbersItHasReplaced)
{
    mesh->points[1].y = -1e21f;
    const e3_PTR<e3_NODE> node = e3Take(e3_NODE::Create(scene));
    node->SetNameW(L"50%n");
    // Returns false when it had to replace a number, whereas CheckItems returns true after its
    // repairs. The huge coordinate becomes 0.
    EXPECT_FALSE(mesh->CheckFloatFormat(node, &context));
    EXPECT_EQ(mesh->points[1], (POINT3D{1, 0, 0}));
    EXPECT_THAT(context.messages,
                ElementsAre(L"warning: Invalid numbers were replaced in Points :50%n"));
}

// --- Parameters, bounds, comparison

TEST_F(Mesh, TellsItsCountsAndSwitches)
{
    Fill(4, {{0, 1, 2}, {1, 2, 3}}, 3);
    mesh->CreateTPoints(2, false);
    mesh->CreateNPoints(1, false);
    const std::pair<int, e3_WORD> counts[] = {{e3_PARAM_POINTCOUNT, 4},
                                              {e3_PARAM_FACECOUNT, 2},
                                              {e3_PARAM_TEXPOINTCOUNT, 2},
                                              {e3_PARAM_NORMALCOUNT, 1}};
    for (const auto& [id, count] : counts)
        EXPECT_EQ(mesh->GetParam(id, 0, e3_VALUE_INT), count);
    // A switch knows only on and off: 5 reads back as 1.
    EXPECT_EQ(mesh->SetParam(e3_PARAM_OUTLINE, 5, e3_VALUE_BOOL), 1u);
    EXPECT_EQ(mesh->GetParam(e3_PARAM_OUTLINE, 0, e3_VALUE_BOOL), 1u);
    const e3_PTR<MATERIAL3D> material = e3Take(new MATERIAL3D(scene));
    mesh->SetParam(e3_PARAM_MATERIAL, reinterpret_cast<e3_WORD>(material.get()), e3_VALUE_OBJECT);
    EXPECT_EQ(mesh->GetParam(e3_PARAM_MATERIAL, 0, e3_VALUE_OBJECT),
              reinterpret_cast<e3_WORD>(material.get()));
    mesh->SetParam(e3_PARAM_FLAGS, 0x18, e3_VALUE_INT); // of every object
    EXPECT_EQ(mesh->flags, 0x18u);
}

TEST_F(Mesh, KnowsItsBounds)
{
    BOX3D box{{0, 0, 0}, {1, 1, 1}};
    // Without points there are no bounds, and the box of the caller is emptied instead of keeping
    // its old values.
    EXPECT_FALSE(mesh->GetBoundingBox(&box, nullptr, nullptr));
    EXPECT_EQ(box, BOX3D());
    mesh->CreatePoints(10000, false);
    // The other points are at the origin, so the last one alone sets the far sides of the box.
    mesh->points[9999] = {1, -2, 3};
    EXPECT_TRUE(mesh->GetBoundingBox(&box, nullptr, nullptr));
    EXPECT_EQ(box, (BOX3D{{0, -2, 0}, {1, 0, 3}}));
    MATRIX3D matrix;
    matrix.SetTranslate(POINT3D(10, 0, 0));
    EXPECT_TRUE(mesh->GetBoundingBox(&box, &matrix, nullptr));
    EXPECT_EQ(box, (BOX3D{{10, -2, 0}, {11, 0, 3}}));
    // The matrix moves only the box that is given back. The one kept in the mesh stays in its own
    // space.
    EXPECT_EQ(mesh->bbox, (BOX3D{{0, -2, 0}, {1, 0, 3}}));
    mesh->points[0].x = -5;
    // Needed because a point written directly does not change the box that is kept.
    mesh->CalcBoundingBox();
    EXPECT_EQ(mesh->bbox.min.x, -5);
}

TEST_F(Mesh, ComparesItselfWithOthers)
{
    const e3_PTR<MATERIAL3D> material = e3Take(new MATERIAL3D(scene));
    // Each row changes a fresh clone in one way and names the number that CompareMesh gives for
    // it. Compare must be true just where that number is 0.
    const struct {
        const char* name;
        void (*change)(TOBJ3D&);
        int difference;
    } cases[] = {
        {"nothing", [](TOBJ3D&) {}, 0},
        {"a point more", [](TOBJ3D& other) { other.CreatePoints(5, true); }, 1},
        {"another item",
         [](TOBJ3D& other) {
             // One item goes and one comes, so the meshes differ in the kinds of their items.
             other.DeleteItem(e3_ITEM_FACECOLORS);
             other.CreateSmGroup();
         },
         3},
        {"flags of all faces", [](TOBJ3D& other) { other.defflags = 0x17; }, 5},
        {"sizes", [](TOBJ3D& other) { other.CreateTPoints(3, true); }, 4},
        {"a corner", [](TOBJ3D& other) { other.faces[0][0] = 3; }, 8},
    };
    Fill(4, {{0, 1, 2}}, 3);
    mesh->CreateFaceColors();
    mesh->CreateTPoints(2, false);
    for (const auto& row : cases) {
        const e3_PTR<TOBJ3D> other = e3Take(mesh->Clone(0));
        row.change(*other);
        EXPECT_EQ(CompareMesh(mesh, other, 0), row.difference) << row.name;
        EXPECT_EQ(mesh->Compare(other, 0), !row.difference);
    }
    const e3_PTR<TOBJ3D> other = e3Take(mesh->Clone(0));
    other->material = material;
    EXPECT_EQ(CompareMesh(mesh, other, 0), 2);
    // With this flag the material is left out of the comparison, and nothing else differs.
    EXPECT_EQ(CompareMesh(mesh, other, 1), 0);
    EXPECT_FALSE(mesh->Compare(material, 0));
    EXPECT_TRUE(mesh->Compare(mesh, 0));
}
