#include "MakeMesh.h"
#include "MessageLog.h"
#include "NativeFile.h"
#include "RunningEngine.h"
#include "TestContext.h"
#include "TestScene.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

// Stands for copies of its sources, as often as it can.
class Copier : public e3_MODIFIER
{
public:
    explicit Copier(int sources) : sources(sources) {}

    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return "test_copier"; }
    int GetNumberOfSources() override { return static_cast<int>(sources.size()); }
    e3_OBJECT* GetSource(int index) override { return sources[index]; }
    bool SetSource(int index, e3_OBJECT* object) override
    {
        if (!CanBeSource(object))
            return false;
        Replace(sources[index], object);
        return true;
    }
    int OnNotify(e3_REFSOURCE*, uint32_t message, e3_WORD) override
    {
        if (message == e3_MSG_GEOMETRY)
            Expire(0);
        return 0;
    }
    E3RESULT UpdateMesh(e3_CONTEXT* context) override
    {
        ++updates;
        if (fails)
            return E3_FAILED;
        const e3_PTR<e3_MESH> mesh(sources.back()->EvaluateMesh(0, context));
        evaluatedMesh = e3Share(static_cast<TOBJ3D*>(mesh.get()));
        Notify(e3_MSG_GEOMETRY, 0);
        return 1;
    }

    std::vector<e3_PTR<e3_OBJECT>> sources;
    bool fails = false;
    int updates = 0;

protected:
    ~Copier() override
    {
        for (e3_PTR<e3_OBJECT>& source : sources)
            Replace(source, nullptr);
    }
};

class Modifier : public testing::Test
{
protected:
    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
    e3_PTR<TOBJ3D> cube = MakeCube(scene);
};

TEST_F(Modifier, MakesItsMeshOnceForEachChange)
{
    const e3_PTR<Copier> copier(new Copier(1)), upper(new Copier(1));
    copier->SetSource(0, cube);
    upper->SetSource(0, copier);
    EXPECT_TRUE(upper->SortFaces());
    EXPECT_EQ(upper->updates, 0);
    BOX3D box;
    EXPECT_TRUE(upper->GetBoundingBox(&box, nullptr, nullptr));
    EXPECT_EQ(upper->GetNumberOfPoints(nullptr), 8u);
    EXPECT_EQ(upper->GetNumberOfFaces(nullptr), 6u);
    EXPECT_EQ(upper->updates, 1);

    cube->SetPoint(7, {1, 1, 5});
    cube->Notify(e3_MSG_GEOMETRY, 0);
    EXPECT_TRUE(upper->GetBoundingBox(&box, nullptr, nullptr));
    EXPECT_EQ(box.max.z, 5);
    EXPECT_EQ(upper->updates, 2);
    EXPECT_EQ(copier->updates, 2);

    const e3_PTR<e3_MESH> copy(upper->EvaluateMesh(0, nullptr));
    copy->SetPoint(7, {});
    EXPECT_TRUE(upper->GetBoundingBox(&box, nullptr, nullptr));
    EXPECT_EQ(box.max.z, 5);
}

TEST_F(Modifier, TriesAgainAsLongAsItHasNoMesh)
{
    const e3_PTR<Copier> copier(new Copier(1));
    copier->SetSource(0, cube);
    copier->fails = true;
    BOX3D box;
    EXPECT_FALSE(copier->GetBoundingBox(&box, nullptr, nullptr));
    EXPECT_EQ(copier->GetNumberOfPoints(nullptr), 0u);
    EXPECT_EQ(copier->updates, 2);
    copier->fails = false;
    EXPECT_EQ(copier->GetNumberOfPoints(nullptr), 8u);

    copier->fails = true;
    cube->Notify(e3_MSG_GEOMETRY, 0);
    EXPECT_EQ(copier->GetNumberOfPoints(nullptr), 8u); // the last mesh stays
    EXPECT_EQ(copier->GetNumberOfPoints(nullptr), 8u);
    EXPECT_EQ(copier->updates, 4);
}

TEST_F(Modifier, IsNotMadeFromItself)
{
    const e3_PTR<Copier> a(new Copier(2)), b(new Copier(2));
    EXPECT_FALSE(a->SetSource(0, a));
    EXPECT_TRUE(a->SetSource(1, b));
    EXPECT_FALSE(b->SetSource(0, a));
    EXPECT_TRUE(b->SetSource(0, cube));

    // Chains that everybody follows by recursion end somewhere.
    std::vector<e3_PTR<Copier>> chain{b};
    while (chain.size() < 1000) {
        chain.emplace_back(new Copier(1));
        if (!chain.back()->SetSource(0, chain[chain.size() - 2]))
            break;
    }
    EXPECT_GT(chain.size(), 50u);
    EXPECT_LT(chain.size(), 1000u);
}

TEST_F(Modifier, ChangesMaterialsOfItsSourcesAndItsMesh)
{
    const e3_PTR<MATERIAL3D> material(new MATERIAL3D(scene));
    const e3_PTR<Copier> copier(new Copier(2));
    copier->SetSource(1, cube);
    copier->GetNumberOfPoints(nullptr);
    copier->SetMaterial(material);
    EXPECT_EQ(cube->material, material.get());
    EXPECT_TRUE(copier->IsMaterialUsed(material, 0));
    EXPECT_TRUE(copier->IsTypeOf(e3_TYPE_MODIFIER) && copier->IsTypeOf(e3_TYPE_RENDERABLE));
    EXPECT_FALSE(copier->IsTypeOf(e3_TYPE_RENDERABLE_WITH_MESH));
}

} // namespace
