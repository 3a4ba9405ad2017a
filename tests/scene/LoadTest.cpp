// How files come into a scene, and how a scene survives those that don't.
#include "ErrorLog.h"
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TempFolder.h"
#include "TestContext.h"

#include <functional>
#include <gmock/gmock.h>
#include <new>

using testing::ElementsAre;

namespace
{

// What two formats do with a file; the test says it. They belong to a module that is this program.
using MODULE = std::function<e3_WORD(TSCENE3D* scene, e3_CONTEXT* context)>;
// What Format<0> and Format<1> run for the load operation. A test swaps an entry to decide what
// its file brings; the fixture sets both back to a refusal before each test, so nothing carries
// over.
MODULE load[2];
std::vector<std::string> calls;

// The index is a template argument so that each format has a function of its own behind one plain
// signature and still knows its slot in load. Scene and context arrive as integers and are cast
// back to pointers.
template<int INDEX> e3_WORD Format(e3_WORD operation, e3_WORD, e3_WORD scene, e3_WORD context)
{
    calls.push_back(std::to_string(INDEX) + ":" + std::to_string(operation));
    if (operation == E3_FORMATOP_BEGINSCENE)
        return INDEX;
    return operation == E3_FORMATOP_LOADSCENE ? load[INDEX](reinterpret_cast<TSCENE3D*>(scene),
                                                            reinterpret_cast<e3_CONTEXT*>(context))
                                              : 0;
}

e3_WORD Hear(e3_WORD message, e3_WORD, e3_WORD value)
{
    if (message == SCENE_BROADCAST_LOADED)
        calls.push_back("loaded " + std::to_string(value));
    return 0;
}

// Green and blue stay 0, so red alone makes two materials of these tests equal or different, which
// decides what LOF_SHAREMATERIALS can share. The colour goes over as an address, so it has to live
// until SetParam returns.
void Paint(MATERIAL3D* material, float red)
{
    POINT3D color(red, 0, 0);
    material->SetParam(e3_PARAM_DIFFUSE, reinterpret_cast<e3_WORD>(&color), e3_VALUE_POINT3D);
}

// A node with a cube in a material of its own.
e3_NODE* AddCube(TSCENE3D* scene, e3_NODE* parent, float red)
{
    e3_NODE* const node = parent->CreateChild(0, nullptr, nullptr);
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    MATERIAL3D* const material = scene->CreateMaterial(0);
    Paint(material, red);
    cube->SetMaterial(material);
    node->SetObject(cube);
    return node;
}

void* GetMaterial(e3_NODE* node)
{
    return static_cast<TOBJ3D*>(node->CastObject(e3_TYPE_MESH))->material;
}

std::vector<void*> Items(const e3_COLLECTION* list)
{
    return std::vector<void*>(list->items, list->items + list->count);
}

// Everything that a failed merge must leave alone.
std::vector<void*> Content(TSCENE3D* scene)
{
    std::vector<void*> content = Items(scene->nodeList);
    for (const std::vector<void*>& more :
         {Items(scene->materials),
          Items(scene->selection),
          Items(scene->lights),
          Items(scene->viewports),
          {scene->currentNode, scene->defaultMaterial, scene->arena, scene->activeRange,
           scene->fileType, scene->firstChild, scene->lastChild}})
        content.insert(content.end(), more.begin(), more.end());
    // The links are taken too, because a node may keep its place in nodeList and yet be hooked up
    // wrongly among parent, siblings and children after a merge was undone.
    for (e3_NODE* node : e3Each<e3_NODE>(scene->nodeList))
        for (e3_NODE* link :
             {node->parent, node->previous, node->next, node->firstChild, node->lastChild})
            content.push_back(link);
    return content;
}

// Sets up two formats that both take "file.both". The first has a signature that matches the
// content "ONE", the second has none and can be found only by the name. Create goes through a
// stream, Load through the file name.
class Loading : public testing::Test
{
protected:
    // The engine is built from folder.path, so folder has to be declared before it; in the reverse
    // order of destruction it also outlasts the engine.
    Loading() : engine(folder.path)
    {
        api->AddNotifyCALLBACK(Hear);
        Register(L"one,both", L"#signature{\"ONE\"} ", 1, Format<0>);
        Register(L"two,both", L"", 2, Format<1>);
        calls.clear();
        load[0] = load[1] = [](TSCENE3D*, e3_CONTEXT*) { return 0; };
        folder.Write("file.both", "ONE");
    }

    void Register(const wchar_t* extensions, const wchar_t* signature, uint32_t id,
                  E3FORMATFUNC func)
    {
        const e3_GUID guid = {id, 0, 0, {}};
        types.push_back(
            api->RegisterType(extensions, extensions, 0, E3_FORMAT_SCENE | E3_FORMAT_READ, &guid));
        types.back()->signature = e3Narrow(signature);
        types.back()->func = func;
        types.back()->plugin = static_cast<e3_PLUGIN*>(api->plugins->At(api->plugins->count - 1));
    }

    e3_PTR<e3_STREAM> Open()
    {
        return e3_PTR<e3_STREAM>(e3_STREAM::CreateW(nullptr, folder.WideFile(L"file.both").c_str(),
                                                    E3_STREAM_FILE | E3_STREAM_READ));
    }

    // The scene goes in and out: null asks for a new one, anything else is loaded into.
    // TellsWhyNothingCameIn expects the pointer to keep its value when the answer is a failure.
    int Create(TSCENE3D*& scene, uint32_t flags)
    {
        CREATESCENESTRUCT info;
        info.context = &context;
        return TSCENE3D::Create(Open().get(), nullptr, &scene, flags, &info);
    }

    // Answers the first node that came in, the group if one was asked for, or null if the load
    // failed.
    e3_NODE* Load(TSCENE3D* scene, uint32_t flags)
    {
        return scene->LoadObjectW(folder.WideFile(L"file.both").c_str(), &context,
                                  flags | LOF_NOPOSTPROCESS, nullptr);
    }

    TempFolder folder;
    ErrorLog errors;
    RunningEngine engine;
    TestContext context;
    std::vector<FILETYPE*> types;
};

} // namespace

TEST_F(Loading, MakesASceneOfAFile)
{
    load[0] = [](TSCENE3D* scene, e3_CONTEXT*) { return AddCube(scene, scene, 1) != nullptr; };
    TSCENE3D* scene = nullptr;
    ASSERT_EQ(Create(scene, CSF_NOPOSTPROCESS), 1);
    EXPECT_THAT(calls, ElementsAre("0:1", "0:10"));
    EXPECT_EQ(scene->fileType, types[0]);
    EXPECT_EQ(scene->fileName.Compare(folder.WideFile(L"file.both").c_str()), 0);
    EXPECT_EQ(scene->fileSize, 3);
    EXPECT_GT(scene->lights->count, 0) << "the lighting scheme lights it";
    scene->Release();
}

TEST_F(Loading, TriesOtherFormatsThatTakeTheName)
{
    load[1] = [](TSCENE3D* scene, e3_CONTEXT*) { return AddCube(scene, scene, 1) != nullptr; };
    TSCENE3D* scene = nullptr;
    ASSERT_EQ(Create(scene, CSF_NOPOSTPROCESS), 1);
    EXPECT_EQ(scene->fileType, types[1]);
    scene->Release();
}

// Each case runs twice, without a scene and with one, and must give the same answer. A module that
// claims success but leaves the scene empty counts as nothing, and a stop counts as interrupted
// although the module also returns 0.
TEST_F(Loading, TellsWhyNothingCameIn)
{
    const MODULE nothing = [](TSCENE3D*, e3_CONTEXT*) { return 1; };
    const MODULE interrupted = [](TSCENE3D*, e3_CONTEXT* context) {
        context->interruptFlags = e3_INTERRUPT_STOP;
        return 0;
    };
    const MODULE failed = [](TSCENE3D*, e3_CONTEXT*) { return 0; };
    const struct {
        MODULE module;
        uint32_t flags;
        int answer;
    } cases[] = {{nothing, 0, SCENE_RESULT_NOTHING},
                 {failed, 0, SCENE_RESULT_NOTHING},
                 {failed, CSF_PREPARE, SCENE_RESULT_REFUSED}, // by the other format
                 {interrupted, 0, SCENE_RESULT_INTERRUPTED}};
    const e3_PTR<TSCENE3D> present(new TSCENE3D(nullptr));
    for (const auto& test : cases) {
        load[0] = test.module;
        TSCENE3D* scene = nullptr;
        EXPECT_EQ(Create(scene, test.flags), test.answer);
        EXPECT_EQ(scene, nullptr);
        // The stop stays in the context that all cases share, so it has to be cleared before the
        // next load.
        context.interruptFlags = 0;
        scene = present;
        EXPECT_EQ(Create(scene, test.flags), test.answer) << "into a scene that was there";
        EXPECT_EQ(scene, present);
        context.interruptFlags = 0;
    }
}

TEST_F(Loading, DropsOnlyTheCamerasThatTheFileBrings)
{
    const auto addCamera = [](TSCENE3D* scene) {
        return scene->CreateChild(0, nullptr, "e3_camera");
    };
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    e3_NODE* const own = addCamera(scene);
    load[0] = [&](TSCENE3D* into, e3_CONTEXT*) { return addCamera(into) != nullptr; };
    // The loaded node itself stays and only loses its camera object, while the camera that the
    // scene had before is untouched.
    e3_NODE* const loaded = Load(scene, LOF_NOCAMERAS);
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(own->object);
    EXPECT_FALSE(loaded->object);
}

// The module also changes the lighting, which takes nodes out of the content that is set aside.
TEST_F(Loading, MergesAFileBehindWhatWasThere)
{
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    scene->SetLight(LIGHT_SCHEME_CAD);
    e3_NODE* const old = AddCube(scene, scene, 1);
    e3_NODE* const below = AddCube(scene, old, 1);
    scene->SelectNode(old, SELECT_ON);
    load[0] = [](TSCENE3D* into, e3_CONTEXT*) {
        // While the module runs, the old nodes are set aside and the scene looks empty to it,
        // apart from one material.
        EXPECT_EQ(into->nodeList->count, 0);
        EXPECT_EQ(into->firstChild, nullptr);
        EXPECT_EQ(into->materials->count, 1);
        into->AddFileW(L"wood.png", nullptr, nullptr, 0);
        into->SetParam(SCENE_PARAM_LIGHTSCHEME, LIGHT_SCHEME_DAY, e3_VALUE_INT);
        e3_NODE* const node = AddCube(into, into, 1);
        // The cube reaches from 0 to 1, so moving it by 10 puts its far side at 11, the max.x
        // expected of the scene's box below.
        MATRIX3D away;
        away.SetTranslate(POINT3D(10, 0, 0));
        node->SetMatrix(&away, false);
        AddCube(into, into, 0.5f);
        return 1;
    };
    e3_NODE* const loaded = Load(scene, LOF_MERGE | LOF_SHAREMATERIALS);
    ASSERT_TRUE(loaded);

    std::vector<void*> nodes;
    for (e3_NODE* node : e3Each<e3_NODE>(scene->nodeList))
        if (!(node->flags & e3_FLAG_AUXILIARY))
            nodes.push_back(node);
    EXPECT_THAT(nodes, ElementsAre(old, below, loaded, loaded->next));
    EXPECT_EQ(scene->lights->count, 3);
    EXPECT_EQ(scene->GetNumberOfObjects(e3_TYPE_LIGHT), 3);
    EXPECT_THAT(Items(scene->selection), ElementsAre(old));
    EXPECT_EQ(scene->defaultMaterial, scene->materials->At(0));
    // The default, the two equal ones of old and below, and the one with red 0.5 make 4. The
    // module's first cube has red 1 and takes over the material of below, so it adds none.
    EXPECT_EQ(scene->materials->count, 4) << "the equal one is shared";
    EXPECT_EQ(GetMaterial(loaded), GetMaterial(below));

    BOX3D box;
    ASSERT_TRUE(scene->GetSceneBounds(false, &box, nullptr));
    EXPECT_EQ(box.min.x, 0);
    EXPECT_EQ(box.max.x, 11);

    EXPECT_EQ(scene->AddFileW(L"WOOD.png", nullptr, nullptr, 0), 1) << "known from the module";
    scene->RemoveChild(old);
    EXPECT_EQ(scene->firstChild->parent, scene);
    scene->RemoveChild(loaded);
}

TEST_F(Loading, LeavesASceneAsItWasWhenAMergeFails)
{
    // Touches many parts of the scene before the failure: lights, clip plane, ranges, layers,
    // viewports, selection, grid and shadow. Undoing the merge has to put them back.
    const auto leaveSome = [](TSCENE3D* scene) {
        scene->SetParam(SCENE_PARAM_LIGHTSCHEME, LIGHT_SCHEME_DAY, e3_VALUE_INT);
        scene->SetParam(SCENE_PARAM_CLIPPLANE, true, e3_VALUE_BOOL);
        scene->AddRange(L"new");
        scene->CreateLayer(0);
        scene->CreateViewport(nullptr, 32, 32, e3_VIEWPORT_MODE1);
        scene->SelectNode(AddCube(scene, scene, 1), SELECT_ON | SELECT_KEEP);
        scene->gridBox.Add(POINT3D(50, 50, 50));
        scene->UpdateShadowSize();
    };
    // Four ways to fail: an answer of 0, a stop despite the answer 1, an exception that has to be
    // caught within the load, and a success that brings a material but no node.
    const std::pair<const char*, MODULE> modules[] = {
        {"refuses", [](TSCENE3D*, e3_CONTEXT*) { return 0; }},
        {"is stopped",
         [&](TSCENE3D* scene, e3_CONTEXT* context) {
             leaveSome(scene);
             context->interruptFlags = e3_INTERRUPT_STOP;
             return 1;
         }},
        {"has no memory",
         [&](TSCENE3D* scene, e3_CONTEXT*) -> int {
             leaveSome(scene);
             throw std::bad_alloc();
         }},
        {"leaves a material",
         [](TSCENE3D* scene, e3_CONTEXT*) { return scene->CreateMaterial(0) != nullptr; }},
    };
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    scene->CreateViewport(nullptr, 32, 32, e3_VIEWPORT_MODEL);
    AddCube(scene, AddCube(scene, scene, 1), 0);
    AddCube(scene, scene, 1);
    scene->SelectNode(scene->firstChild, SELECT_ON);
    scene->ShowDropShadow(true);
    // Reads the mesh anew on each call, because a size update may have changed it in the meantime.
    // The corner stands for the size of the shadow, which leaveSome updates after enlarging
    // gridBox.
    const auto shadowCorner = [&] {
        return static_cast<e3_MESH*>(scene->dropShadow->node->object.get())->points[0];
    };
    const POINT3D corner = shadowCorner();
    const std::vector<void*> before = Content(scene);
    const uint32_t flags = scene->sceneFlags;
    // These bits may change in a failed merge. Or-ing them into both sides of the comparison sets
    // them alike, so that only the other flags can differ.
    constexpr uint32_t FREE = SCENE_FLAG_VIEWVOLUMEVALID | SCENE_FLAG_STRUCTURECHANGED |
                              SCENE_FLAG_LIGHTSCHANGED | SCENE_FLAG_OUTOFMEMORY;
    for (const auto& [name, module] : modules) {
        for (const uint32_t more : {0u, 0u + LOF_NEWDEFAULTMATERIAL, 0u + LOF_SHAREMATERIALS,
                                    0u + LOF_NEWDEFAULTMATERIAL + LOF_SHAREMATERIALS}) {
            SCOPED_TRACE(name + std::to_string(more));
            load[0] = module;
            context.messages.clear();
            EXPECT_EQ(Load(scene, LOF_MERGE | more), nullptr);
            context.interruptFlags = 0;
            EXPECT_EQ(Content(scene), before);
            EXPECT_EQ(scene->sceneFlags | FREE, flags | FREE);
            EXPECT_EQ(scene->render->lightScheme, LIGHT_SCHEME_CAD);
            EXPECT_EQ(shadowCorner(), corner);
            EXPECT_THAT(context.messages,
                        ElementsAre(L"An error was occured during loading file, merge canceled"));
        }
    }
}

TEST_F(Loading, GroupsWhatCameIn)
{
    load[0] = [](TSCENE3D* scene, e3_CONTEXT*) {
        AddCube(scene, scene, 1);
        AddCube(scene, scene, 1);
        return 1;
    };
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    AddCube(scene, scene, 1);
    for (const uint32_t merge : {0u, uint32_t(LOF_MERGE)}) {
        // The first round loads plainly, the second merges. The group has to be the last child
        // each time, and firstChild->next being lastChild shows that it holds just the module's
        // two cubes.
        e3_NODE* const group = Load(scene, LOF_GROUP2 | merge);
        ASSERT_TRUE(group);
        EXPECT_EQ(group, scene->lastChild);
        EXPECT_EQ(group->firstChild->next, group->lastChild);
    }
}

TEST_F(Loading, ReportsAFileThatCantBeOpened)
{
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    EXPECT_EQ(scene->LoadObjectW(L"/none", &context, 0, nullptr), nullptr);
    EXPECT_THAT(context.messages, ElementsAre(L"Open error:/none"));
}

TEST(UsedFiles, AreListedOnce)
{
    // The rows build on one another, so their order matters. Names match in any case: the first
    // three rows answer 1, 1 and 2, and USEDFILE_NOCOUNT leaves it at 2. The row with "/a" gives
    // the entry its path, after which the path alone finds it and answers 3. Another path makes an
    // entry of its own, and without name and path nothing is added.
    const struct {
        const wchar_t *name, *path;
        uint32_t flags;
        int answer;
    } cases[] = {
        {L"Wood.png", nullptr, 0, 1},
        {L"wood.PNG", nullptr, 0, 1},
        {L"wood.png", nullptr, 0, 2},
        {L"wood.png", nullptr, USEDFILE_NOCOUNT, 2},
        {L"wood.png", L"/a/wood.png", 0, 1},
        {nullptr, L"/a/wood.png", 2, 3},
        {L"wood.png", L"/b/wood.png", 0, 1},
        {nullptr, L"C:\\c\\stone.png", 4, 1},
        {nullptr, nullptr, 0, 0},
    };
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    for (const auto& test : cases)
        EXPECT_EQ(scene->AddFileW(test.name, test.path, nullptr, test.flags), test.answer);
    const USEDFILE* const wood = scene->usedFiles;
    EXPECT_STREQ(wood->path, L"/a/wood.png");
    EXPECT_EQ(wood->flags, 2u);
    EXPECT_STREQ(wood->next->path, L"/b/wood.png");
    EXPECT_STREQ(wood->next->next->name, L"stone.png");
    EXPECT_EQ(wood->next->next->next, nullptr);
}
