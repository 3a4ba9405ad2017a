#include "ErrorLog.h"
#include "MakeMesh.h"
#include "RunningEngine.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::FloatNear;

namespace
{

class Nodes : public testing::Test
{
protected:
    e3_NODE* Add(e3_NODE* parent, e3_OBJECT* object, const POINT3D& place = {})
    {
        e3_NODE* const node = parent->CreateChild(0, nullptr, nullptr);
        node->SetObject(object);
        MATRIX3D matrix;
        matrix.SetTranslate(place);
        node->SetMatrix(&matrix, false);
        return node;
    }

    RunningEngine engine;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
};

class Collapse : public Nodes
{
protected:
    e3_PTR<TOBJ3D> Join(const std::vector<e3_NODE*>& nodes, uint32_t flags = 0)
    {
        const e3_PTR<e3_COLLECTION> list(e3_COLLECTION::Create());
        for (e3_NODE* node : nodes)
            list->Insert(node);
        e3_PTR<TOBJ3D> target(new TOBJ3D(scene.get()));
        EXPECT_TRUE(scene->Collapse(target.get(), &space, list.get(), flags));
        return target;
    }

    const e3_PTR<TOBJ3D> triangle =
        MakeMesh(scene.get(), {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    MATRIX3D space;
};

TEST_F(Collapse, JoinsGeometryAtItsPlaceInTheWorld)
{
    e3_NODE* const first = Add(scene.get(), triangle.get(), {5, 0, 0});
    e3_NODE* const empty = Add(first, nullptr);
    e3_NODE* const second = Add(empty, MakeCube(scene.get()).get(), {0, 0, 2});
    MATERIAL3D* const red = scene->CreateMaterial(0);
    triangle->SetMaterial(red);

    e3_PTR<TOBJ3D> joined = Join({first, empty});
    EXPECT_EQ(joined->fixedfacesize, 3);
    EXPECT_EQ(joined->points[0], POINT3D(5, 0, 0));

    space.SetTranslate(POINT3D(5, 0, 0));
    joined = Join({first, empty, second});
    EXPECT_EQ(joined->fixedfacesize, -1);
    EXPECT_EQ(joined->pointcount, 11u);
    EXPECT_EQ(joined->facecount, 7u);
    EXPECT_EQ(joined->GetFaceSize(0), 3u);
    EXPECT_EQ(joined->GetFaceSize(6), 4u);
    EXPECT_EQ(joined->points[0], POINT3D(0, 0, 0));
    EXPECT_EQ(joined->points[10], POINT3D(1, 1, 3));
    EXPECT_EQ(joined->faces[1][0], 3u);
    EXPECT_EQ(joined->facematerials[0], red);

    EXPECT_EQ(Join({first, first}, COLLAPSE_OPTIMIZE)->pointcount, 3u) << "equal points are one";
    EXPECT_EQ(Join({empty})->points, nullptr);
}

TEST_F(Collapse, KeepsTheOutsideOfMirroredPartsOutside)
{
    e3_NODE* const plain = Add(scene.get(), triangle.get());
    e3_NODE* const mirrored = Add(scene.get(), triangle.get());
    MATRIX3D mirror;
    mirror.SetScale({-1, 1, 1});
    mirrored->SetMatrix(&mirror, false);
    const e3_PTR<TOBJ3D> joined = Join({plain, mirrored});
    for (uint32_t i = 0; i < 2; ++i) {
        const uint32_t* const face = joined->faces[i];
        POINT3D normal;
        CalcFaceNormal(&joined->points[face[0]], &joined->points[face[1]], &joined->points[face[2]],
                       &normal);
        EXPECT_EQ(normal, POINT3D(0, 0, 1));
    }
}

TEST_F(Collapse, TakesNormalsTexturesAndLinesAlong)
{
    const e3_PTR<TOBJ3D> textured =
        MakeMesh(scene.get(), {{0, 0, 0}, {1, 0, 0}, {0, 1, 1}}, {{0, 1, 2}});
    textured->CreateTPoints(3, false);
    textured->texpoints[2] = {0.25f, 0.5f};
    textured->CreateDefTFaces();
    textured->CreateNPoints(3, false);
    std::fill_n(textured->normalpoints, 3, POINT3D(0, -1, 1).Normalize());
    textured->CreateDefNFaces();
    e3_PTR<TOBJ3D> lines[] = {e3_PTR<TOBJ3D>(new TOBJ3D(scene.get())),
                              e3_PTR<TOBJ3D>(new TOBJ3D(scene.get()))};
    for (const auto& line : lines) {
        line->CreatePoints(2, false);
        line->CreateLines(1, 2, false);
        line->lines[0][1] = 1;
    }
    lines[0]->CreateLineColors();
    lines[0]->linecolors[0] = {1, 0, 0};
    e3_NODE* const last = Add(scene.get(), textured.get());
    MATRIX3D turn;
    turn.SetRotateX(1);
    turn.Scale(POINT3D(3, 3, 1));
    last->SetMatrix(&turn, false);

    const e3_PTR<TOBJ3D> joined =
        Join({Add(scene.get(), triangle.get()), Add(scene.get(), lines[0].get()),
              Add(scene.get(), lines[1].get()), last});
    ASSERT_EQ(joined->facecount, 2u);
    EXPECT_EQ(joined->texfaces[0], nullptr);
    EXPECT_EQ(joined->texpoints[joined->texfaces[1][2]], textured->texpoints[2]);
    const POINT3D normal = joined->normalpoints[joined->normalfaces[1][0]];
    const uint32_t* const face = joined->faces[1];
    POINT3D upright;
    CalcFaceNormal(&joined->points[face[0]], &joined->points[face[1]], &joined->points[face[2]],
                   &upright);
    EXPECT_NEAR(Dot(normal, upright), 1, 1e-6);
    EXPECT_EQ(joined->fixedlinesize, 2);
    EXPECT_EQ(joined->lines[1][1], 6u);
    EXPECT_EQ(joined->linecolors[0], POINT3D(1, 0, 0));
    EXPECT_EQ(joined->linecolors[1], POINT3D(1, 1, 1));
}

TEST_F(Nodes, AreDraggedWithWhatIsAboveThem)
{
    e3_NODE* const parent = Add(scene.get(), nullptr);
    e3_NODE* const child = Add(Add(parent, nullptr), nullptr);
    e3_NODE* const other = Add(scene.get(), nullptr);
    e3_COLLECTION* made = nullptr;
    EXPECT_FALSE(scene->PrepareDragList(&made, nullptr, false));
    EXPECT_EQ(made, nullptr);
    for (e3_NODE* node : {parent, child, other})
        scene->SelectNode(node, SELECT_ON | SELECT_KEEP);
    const auto list = [&](e3_NODE* first, bool all) {
        EXPECT_TRUE(scene->PrepareDragList(&made, first, all));
        return std::vector<void*>(made->items, made->items + made->count);
    };
    EXPECT_THAT(list(nullptr, false), ElementsAre(parent, other));
    EXPECT_THAT(list(other, true), ElementsAre(other, parent, child));
    scene->SelectAll(false);
    EXPECT_FALSE(scene->PrepareDragList(&made, nullptr, false));
    EXPECT_EQ(made->count, 0);
    made->Release();
}

// --- Skins for meshes that bones claim

class ClaimedMesh : public Nodes
{
protected:
    // From (0, 0, 0) to (0, 0, 1).
    TBONE3D* AddBone(const POINT3D& place)
    {
        const e3_PTR<TBONE3D> bone(new TBONE3D(scene.get()));
        bone->tail = {0, 0, 1};
        bone->AddAffectedObject(mesh.get());
        e3_NODE* const node = Add(scene.get(), bone.get(), place);
        MATRIX3D world;
        node->GetWorldMatrix(&world, 0);
        node->SetRestMatrix(&world);
        bones.push_back(node);
        return bone.get();
    }
    float Weight(uint32_t point, int bone)
    {
        return static_cast<e3_SKIN*>(node->object.get())->GetBoneWeight(point, bones[bone]);
    }

    const e3_PTR<TOBJ3D> mesh =
        MakeMesh(scene.get(), {{0, 0, 0}, {3, 0, 0.5f}, {1, 0, 5}}, {{0, 1, 2}});
    e3_NODE* const node = Add(scene.get(), mesh.get());
    std::vector<e3_NODE*> bones;
};

TEST_F(ClaimedMesh, FollowsItsBonesByDistance)
{
    AddBone({0, 0, 0})->boneFlags = 0;
    EXPECT_TRUE(scene->FixBones());
    EXPECT_EQ(node->object, mesh.get()) << "no bone takes part";

    AddBone({0, 0, 0});
    AddBone({4, 0, 0});
    EXPECT_TRUE(scene->FixBones());
    ASSERT_STREQ(node->object->GetInterfaceName(), "e3_skin");
    // 1 / (1 + distance), to a sum of 1
    const float near = 1 / 1.001f, far = 1 / 5.f;
    EXPECT_THAT(Weight(0, 1), FloatNear(near / (near + far), 1e-4f));
    EXPECT_THAT(Weight(1, 2), FloatNear((1 / 2.f) / (1 / 2.f + 1 / 4.f), 1e-4f));
    EXPECT_THAT(Weight(2, 1) + Weight(2, 2), FloatNear(1, 1e-5f));
    EXPECT_GT(Weight(2, 1), Weight(2, 2));
    EXPECT_FALSE(FixBones(node)) << "it has its skin";
}

TEST_F(ClaimedMesh, FollowsRadiiAndWeightSets)
{
    TBONE3D* const inside = AddBone({0, 0, 0});
    inside->boneFlags |= BONE_FLAG_RADII;
    inside->radius1 = 1;
    inside->radius2 = 5;
    TBONE3D* const named = AddBone({4, 0, 0});
    named->text.Set("Arm");
    named->boneFlags |= BONE_FLAG_UNSCALED;
    MESHITEMINFO info;
    info.id = e3_ITEM_WEIGHTS;
    info.elemsize = 8;
    info.count = 3;
    info.flags = e3_ITEMFLAG_COUNTED;
    MESHITEM* const item = mesh->CreateItem(&info, false);
    ASSERT_NE(item, nullptr);
    item->name.Set("ARM");
    struct WEIGHT {
        uint32_t point;
        float weight;
    };
    const WEIGHT weights[] = {{1, 0.5f}, {2, -1}, {1000, 1}};
    std::copy(std::begin(weights), std::end(weights), item->Elements<WEIGHT>().data());

    const ErrorLog log;
    EXPECT_TRUE(FixBones(node));
    EXPECT_EQ(Weight(0, 0), 1);
    EXPECT_THAT(Weight(1, 0), FloatNear(0.5f, 1e-5f)) << "1 - (3 - 1) / (5 - 1), beside 0.5";
    EXPECT_EQ(Weight(2, 1), 0);
    EXPECT_THAT(log.texts, testing::IsEmpty());
}

} // namespace
