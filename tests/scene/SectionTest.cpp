#include "../mesh/MakeMesh.h"
#include "RunningEngine.h"

#include <gmock/gmock.h>

namespace
{

// A cube from (0, 0, 0) to (1, 1, 1).
class Section : public testing::Test
{
protected:
    Section()
    {
        cube = scene->CreateChild(0, nullptr, nullptr);
        cube->SetObject(MakeCube(scene.get()).get());
    }

    RunningEngine engine;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_NODE* cube = nullptr;
};

} // namespace

TEST_F(Section, PlaneSpansTheModelAndLeavesNothingBehind)
{
    const int nodes = scene->nodeList->count;
    EXPECT_FALSE(scene->DoneClipPlane());
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(scene->CreateClipPlane(0));
        e3_NODE* const plane = scene->clipPlaneNode;
        ASSERT_TRUE(plane);
        EXPECT_TRUE(scene->CreateClipPlane(0));
        EXPECT_EQ(scene->clipPlaneNode, plane);
        BOX3D box;
        ASSERT_TRUE(plane->object->GetBoundingBox(&box, nullptr, nullptr));
        EXPECT_EQ(box, (BOX3D{{-1.2f, -1.2f, 0}, {1.2f, 1.2f, 0}}));
        MATRIX3D place;
        plane->GetWorldMatrix(&place, 0);
        EXPECT_EQ(place.PointTransform(POINT3D()), POINT3D(0.5f, 0.5f, 0.5f));
        scene->UpdateBoundingBox(nullptr);
        EXPECT_EQ(scene->bounds, (BOX3D{{0, 0, 0}, {1, 1, 1}})) << "the square doesn't count";

        scene->SelectNode(cube, SELECT_ON);
        if (round)
            scene->SelectNode(plane, SELECT_ON | SELECT_KEEP);
        EXPECT_TRUE(scene->DoneClipPlane());
        EXPECT_EQ(scene->clipPlaneNode, nullptr);
        EXPECT_EQ(scene->nodeList->count, nodes);
        EXPECT_EQ(scene->GetSelected(), round ? nullptr : cube);
        EXPECT_EQ(scene->materials->count, 2) << "the next plane uses the same material";
    }
}
