#include "MakeMesh.h"
#include "MessageLog.h"
#include "TestObject.h"
#include "TestScene.h"

#include <algorithm>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

class Scene : public testing::Test
{
protected:
    e3_NODE* Add(e3_NODE* parent = nullptr)
    {
        return (parent ? parent : scene.get())->CreateChild(0, nullptr, nullptr);
    }
    std::vector<e3_NODE*> Selection() const
    {
        const auto each = e3Each<e3_NODE>(scene->selection);
        std::vector<e3_NODE*> nodes;
        for (e3_NODE* node : each)
            nodes.push_back(node);
        return nodes;
    }

    MessageLog log;
    e3_PTR<TestScene> scene{new TestScene};
};

} // namespace

TEST_F(Scene, BeginsWithADefaultMaterialAndSharedSettings)
{
    ASSERT_EQ(scene->materials->count, 1);
    EXPECT_EQ(scene->materials->At(0), scene->defaultMaterial);
    EXPECT_TRUE(scene->IsTypeOf("e3_scene"));
    EXPECT_FALSE(scene->IsTypeOf("e3_scenes"));
    EXPECT_TRUE(scene->IsTypeOf(e3_TYPE_NODE));
    EXPECT_FALSE(scene->IsTypeOf(e3_TYPE_MESH));

    CREATESCENESTRUCT info;
    info.render = scene->render;
    const e3_PTR<TSCENE3D> other(new TSCENE3D(&info));
    scene->SetColor(SCENE_COLOR_BACKGROUND, 0x123456);
    EXPECT_EQ(other->GetColor(SCENE_COLOR_BACKGROUND), 0x123456u);
    EXPECT_EQ(scene->render->switches, 0x18750000u);
}

TEST_F(Scene, KnowsItsColors)
{
    e3_NODE* const node = Add();
    const e3_PTR<TestObject> object(new TestObject);
    node->SetObject(object.get());
    const struct {
        int index;
        bool isStored;
        uint32_t then;
    } cases[] = {{SCENE_COLOR_WIREFRAME, true, 0x010203},
                 {SCENE_COLOR_EXTRA + 3, false, 0x010203},
                 {SCENE_COLOR_COUNT, false, 0xFFFFFFFF},
                 {-1, false, 0xFFFFFFFF}};
    for (const auto& test : cases) {
        EXPECT_EQ(scene->SetColor(test.index, 0x010203), test.isStored);
        EXPECT_EQ(scene->GetColor(test.index), test.then);
    }
    EXPECT_EQ(node->wireColor, 0x010203u);
}

TEST_F(Scene, RepaintsOnceForAllThatChangesWhileItIsLocked)
{
    scene->Lock();
    scene->Lock();
    scene->sceneFlags |= SCENE_FLAG_REPAINTPENDING;
    scene->updates.clear();
    scene->UnLock();
    EXPECT_TRUE(scene->updates.empty());
    scene->UnLock();
    scene->UnLock(); // one too many
    EXPECT_THAT(scene->updates, ElementsAre(SCREEN_REPAINT));
    EXPECT_EQ(scene->lockCount, 0);
}

TEST_F(Scene, SelectsNodes)
{
    e3_NODE *const a = Add(), *const b = Add(a), *const c = Add(), *const own = Add();
    own->flags |= e3_FLAG_AUXILIARY;
    const struct {
        e3_NODE* node;
        uint32_t flags;
        bool hasChanged;
        std::vector<e3_NODE*> then;
        e3_NODE* current;
    } cases[] = {
        {c, SELECT_ON, true, {c}, c},
        {a, SELECT_ON | SELECT_KEEP, true, {a, c}, a},
        {a, SELECT_ON | SELECT_KEEP, false, {a, c}, a},
        {nullptr, SELECT_KEEP, false, {a, c}, a},
        {a, SELECT_KEEP, true, {c}, c},
        {b, SELECT_ON | SELECT_SILENT, true, {b}, b},
        {nullptr, 0, true, {}, nullptr},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(scene->SelectNode(test.node, test.flags), test.hasChanged);
        EXPECT_EQ(Selection(), test.then);
        EXPECT_EQ(scene->GetSelected(), test.current);
    }
    scene->SelectAll(true);
    EXPECT_EQ(Selection(), (std::vector<e3_NODE*>{a, b, c}));
    scene->SelectNode(b, 0);
    scene->SelectNode(b, SELECT_ON);
    scene->InvertSelection();
    EXPECT_EQ(Selection(), (std::vector<e3_NODE*>{a, c}));
    scene->nodeList->DeleteAll(); // as scripts can
    c->SetParent(nullptr);
    EXPECT_EQ(Selection(), (std::vector<e3_NODE*>{a}));
}

TEST_F(Scene, ForgetsASelectedNodeThatNeverJoinedIt)
{
    e3_PTR<e3_NODE> node(e3_NODE::Create(scene));
    scene->SelectNode(node, SELECT_ON);
    node.reset();
    EXPECT_EQ(scene->GetSelected(), nullptr);
}

TEST_F(Scene, MakesOneOfEqualMaterials)
{
    MATERIAL3D* const red = scene->CreateMaterial(0);
    POINT3D color(1, 0, 0);
    red->SetParam(e3_PARAM_DIFFUSE, reinterpret_cast<e3_WORD>(&color), e3_VALUE_POINT3D);
    MATERIAL3D* const gray = scene->CreateMaterial(0);
    MATERIAL3D* const alsoRed = scene->CreateMaterial(0);
    alsoRed->SetParam(e3_PARAM_DIFFUSE, reinterpret_cast<e3_WORD>(&color), e3_VALUE_POINT3D);
    MATERIAL3D* const engines = scene->CreateMaterial(e3_FLAG_AUXILIARY);
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    cube->SetMaterial(alsoRed);
    for (int i = 0; i < 3; ++i)
        Add()->SetObject(cube);

    EXPECT_EQ(scene->CanMergeMaterials(), 1);
    EXPECT_EQ(alsoRed->replacement, red);
    log.Listen(cube, "cube");
    EXPECT_EQ(scene->MergeMaterials(), 1);
    EXPECT_EQ(cube->material, red);
    const std::vector<MESSAGE> messages = log.Take();
    EXPECT_EQ(std::ranges::count(messages, e3_MSG_MATERIALSREPLACED, &MESSAGE::message), 1)
        << "it tells all its nodes at once";
    EXPECT_THAT(std::vector<void*>(scene->materials->items,
                                   scene->materials->items + scene->materials->count),
                ElementsAre(scene->defaultMaterial, red, gray, engines));
}

TEST_F(Scene, ShowsTheDefaultLookAndBack)
{
    MATERIAL3D* const red = scene->CreateMaterial(0);
    POINT3D color(1, 0, 0), shown;
    red->SetParam(e3_PARAM_DIFFUSE, reinterpret_cast<e3_WORD>(&color), e3_VALUE_POINT3D);
    red->opacity = 0.5f;
    red->Update(0);
    const e3_PTR<TOBJ3D> glass = MakeCube(scene);
    glass->SetMaterial(red);
    Add()->SetObject(glass);
    for (const bool on : {true, true, false}) {
        scene->SetDefaultMaterial(on);
        red->GetParam(e3_PARAM_DIFFUSE, reinterpret_cast<e3_WORD>(&shown), e3_VALUE_POINT3D);
        EXPECT_EQ(shown == color, !on);
        glass->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, nullptr, nullptr);
        EXPECT_EQ(glass->firsttransparent, on ? -1 : 0) << "it is drawn as what it looks like";
    }
    scene->SetParam(SCENE_PARAM_DEFAULTMATERIALS, true, e3_VALUE_BOOL);
    scene->PostProcess(nullptr);
    MATERIAL3D* const later = scene->CreateMaterial(0);
    later->emissive = color;
    scene->PostProcess(nullptr); // as after each load
    EXPECT_NE(later->emissive, color);
    scene->SetParam(SCENE_PARAM_DEFAULTMATERIALS, false, e3_VALUE_BOOL);
    EXPECT_EQ(later->emissive, color);
}

TEST_F(Scene, DeletesNoMaterialThatAMeshNames)
{
    MATERIAL3D* const common = scene->CreateMaterial(0);
    MATERIAL3D* const ofFaces = scene->CreateMaterial(0);
    const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
    scene->CreateChild(0, nullptr, nullptr)->SetObject(cube.get());
    cube->SetMaterial(common);
    cube->CreateFaceMaterials();
    std::fill_n(cube->facematerials, cube->facecount, ofFaces);
    EXPECT_FALSE(scene->CanDeleteMaterial(common));
    EXPECT_EQ(scene->DeleteUnUsedMaterials(), 1) << "no face shows it";
    EXPECT_EQ(cube->material, scene->defaultMaterial);
    EXPECT_EQ(cube->facematerials[0], ofFaces);
    scene->nodeList->DeleteAll(); // as scripts can, and the cube is still seen
    EXPECT_FALSE(scene->CanDeleteMaterial(ofFaces));
}

// Also while they look like others, since their texts come later.
TEST_F(Scene, LeavesTextLabelsTheirMaterials)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    cube->SetMaterial(scene->defaultMaterial);
    Add()->SetObject(cube);
    e3_PTR<TSPRITE> labels[2];
    for (e3_PTR<TSPRITE>& label : labels) {
        label = e3Take(new TSPRITE(scene));
        label->material = scene->CreateMaterial(0);
        Add()->SetObject(label);
        EXPECT_FALSE(scene->CanDeleteMaterial(label->material));
    }
    EXPECT_EQ(scene->DeleteUnUsedMaterials(), 0);
    EXPECT_EQ(scene->MergeMaterials(), 0);
    EXPECT_TRUE(labels[0]->material);
    EXPECT_NE(labels[0]->material, labels[1]->material);
}

TEST_F(Scene, ReportsTheEndOfMemoryOnce)
{
    const e3_PTR<TSCENE3D> plain(new TSCENE3D(nullptr));
    EXPECT_EQ(plain->OnError(E3_OUTOFMEMORY), E3_OUTOFMEMORY);
    EXPECT_TRUE(plain->sceneFlags & SCENE_FLAG_OUTOFMEMORY);
    EXPECT_EQ(plain->Alloc(0), nullptr);
    EXPECT_EQ(plain->Alloc(-1), nullptr);
    char* const large = static_cast<char*>(plain->Alloc(200000));
    ASSERT_TRUE(large);
    large[199999] = 1;
}

TEST_F(Scene, TellsWhatItHolds)
{
    const e3_PTR<TestObject> object(new TestObject(e3_TYPE_LIGHT));
    for (int i = 0; i < 3; ++i)
        Add()->SetObject(object.get());
    EXPECT_EQ(scene->GetObjectUsage(object.get()), 3);
}
