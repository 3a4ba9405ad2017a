/*
 * Exports a small scene through a file type registered for the test and checks what the writer
 * sees and what remains afterwards. Save calls SaveA, which reaches the type's function and
 * through it the replaceable write. During that call the scene may be cut down, moved or
 * repainted; a STATE taken before and one taken after must be equal. The target file starts out as
 * "old", which shows whether a failed export touched it.
 */
#include "ErrorLog.h"
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TempFolder.h"
#include "TestContext.h"

#include <csignal>
#include <functional>
#include <gmock/gmock.h>
#include <new>
#include <sys/resource.h>

using testing::ElementsAre;
using testing::FloatNear;

namespace
{

constexpr e3_GUID FORMAT{7, 7, 7, {}};

// All that an export may change for a while.
struct STATE {
    explicit STATE(TSCENE3D& scene) : flags(scene.sceneFlags & SCENE_FLAG_OPTION1006)
    {
        // The scene is itself a node whose links to its children change during a partial export,
        // so it is recorded along with the nodes in its list.
        AddNode(&scene);
        for (e3_NODE* node : e3Each<e3_NODE>(scene.nodeList))
            AddNode(node);
        for (MATERIAL3D* material : e3Each<MATERIAL3D>(scene.materials)) {
            // The addresses reveal a material that was added, removed or exchanged; the numbers
            // below reveal one that was repainted.
            pointers.push_back(material);
            numbers.insert(numbers.end(), {material->diffuse.x, material->specular.x,
                                           material->opacity, material->glossiness});
        }
        pointers.push_back(scene.dropShadow);
        pointers.push_back(scene.clipPlaneNode);
    }
    void AddNode(e3_NODE* node)
    {
        MATRIX3D local;
        node->GetMatrix(&local, false);
        // Copies all sixteen numbers of the local matrix, relative to the parent.
        numbers.insert(numbers.end(), &local.m[0][0], &local.m[0][0] + 16);
        // With these links a node that returns to the right parent but to the wrong place among
        // its siblings is noticed too.
        pointers.insert(pointers.end(), {node, node->parent, node->next, node->previous,
                                         node->firstChild, node->lastChild});
        // The marks of all nodes are merged into one value, so a forgotten mark shows up, but not
        // on which node.
        flags |= node->flags & e3_FLAG_MARK;
    }
    // Compares numbers exactly, without tolerance: matrices and colours have to return to their
    // very values, so undoing a change by inverse arithmetic could fail here through rounding.
    bool operator==(const STATE&) const = default;

    std::vector<const void*> pointers;
    std::vector<double> numbers;
    uint32_t flags;
};

// "parent" lies to the right, with "child" turned about its middle, with "leaf"; "other" is hidden.
class Export : public testing::Test
{
protected:
    Export()
    {
        type = api->RegisterType(L"tst", L"Test", 0, E3_FORMAT_SCENE | E3_FORMAT_WRITE, &FORMAT);
        type->plugin = &module;
        // A plain function pointer cannot capture the fixture, so the call goes on through the
        // static write, which a test can replace. A result other than zero means success.
        type->func = [](e3_WORD operation, e3_WORD stream, e3_WORD scene, e3_WORD context) {
            return operation == E3_FORMATOP_SAVESCENE
                       ? e3_WORD(write(reinterpret_cast<e3_STREAM*>(stream),
                                       reinterpret_cast<TSCENE3D*>(scene),
                                       reinterpret_cast<e3_CONTEXT*>(context)))
                       : 0;
        };
        // The default writer notes the nodes in the order of the list it is shown. It captures
        // this fixture, and the next fixture's constructor replaces it.
        write = [this](e3_STREAM* stream, TSCENE3D* seen, e3_CONTEXT*) {
            for (e3_NODE* node : e3Each<e3_NODE>(seen->nodeList))
                names.push_back(Name(node));
            return stream->WriteLnA("new");
        };
        scene->render->gridMode = GRID_MODE_OFF;
        parent = Add(scene.get(), L"parent");
        child = Add(parent, L"child");
        leaf = Add(child, L"leaf");
        other = Add(scene.get(), L"other");
        other->flags |= e3_FLAG_HIDDEN;
        MATRIX3D place;
        place.SetTranslate(POINT3D(10, 0, 0));
        parent->SetMatrix(&place, false);
        place.SetRotateZ(1);
        // The turn comes first and the shift second, so child's origin stays at (0, 5, 0) within
        // parent, which is (10, 5, 0) in the world.
        place.Offset(POINT3D(0, 5, 0));
        child->SetMatrix(&place, false);
        // Shadow and clip plane exist so that STATE has their pointers to compare.
        scene->CreateShadow();
        scene->CreateClipPlane(0);
        folder.Write("a.tst", "old");
    }

    e3_NODE* Add(e3_NODE* above, const wchar_t* name)
    {
        e3_NODE* const node = above->CreateChild(0, nullptr, nullptr);
        node->SetObject(MakeCube(scene.get()).get());
        node->SetNameW(name);
        return node;
    }
    static std::string Name(e3_NODE* node) { return e3Narrow(node->name.GetBuffer()); }
    bool Save(uint32_t flags = SAVE_ALL)
    {
        return scene->SaveA(folder.File("a.tst").c_str(), &FORMAT, &context, flags);
    }

    // Static because the type's function has no other way to reach it; a test that needs its own
    // writer assigns it before Save.
    inline static std::function<bool(e3_STREAM*, TSCENE3D*, e3_CONTEXT*)> write;

    // The registered type points to this module. Declared before the engine, it is destroyed after
    // it.
    e3_PLUGIN module{[](e3_WORD, e3_WORD, e3_WORD) -> e3_WORD { return 0; }};
    RunningEngine engine;
    TempFolder folder;
    TestContext context;
    FILETYPE* type;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_NODE *parent, *child, *leaf, *other;
    std::vector<std::string> names;
};

TEST_F(Export, HandsOverWhatIsWanted)
{
    const STATE before(*scene);
    const auto saved = [&](uint32_t flags) {
        names.clear();
        EXPECT_TRUE(Save(flags));
        // Only the start is compared, since WriteLnA adds a line end.
        EXPECT_EQ(folder.Read("a.tst").substr(0, 3), "new");
        return names;
    };
    EXPECT_THAT(saved(SAVE_ALL), ElementsAre("parent", "child", "leaf", "other"));
    EXPECT_THAT(saved(SAVE_VISIBLE), ElementsAre("parent", "child", "leaf"));
    // An empty choice counts as a failure; no empty file is written.
    EXPECT_FALSE(Save(SAVE_SELECTED)) << "nothing is selected";
    // This flag is what SAVE_MARKED goes by. It brings child alone, without leaf, whereas
    // selecting child below brings leaf along.
    child->flags |= e3_FLAG_ZOOM;
    EXPECT_THAT(saved(SAVE_MARKED), ElementsAre("child"));
    EXPECT_TRUE(STATE(*scene) == before);
    scene->SelectNode(child, SELECT_ON);
    EXPECT_THAT(saved(SAVE_SELECTED), ElementsAre("child", "leaf"));
}

TEST_F(Export, KeepsThePlaceOfNodesWithoutTheirParents)
{
    const STATE before(*scene);
    MATRIX3D place, leafPlace;
    // Measured while parent is still above child; the writer compares against these places once
    // parent is gone.
    child->GetWorldMatrix(&place, 0);
    leaf->GetWorldMatrix(&leafPlace, 0);
    child->flags |= e3_FLAG_ZOOM;
    leaf->flags |= e3_FLAG_ZOOM;
    other->flags |= e3_FLAG_ZOOM;
    write = [&](e3_STREAM* stream, TSCENE3D* seen, e3_CONTEXT*) {
        std::vector<e3_NODE*> children;
        // Walks backwards to test the previous links, hence the reversed order: child has moved up
        // and stands before other.
        for (e3_NODE* node = seen->lastChild; node; node = node->previous)
            children.push_back(node);
        EXPECT_THAT(children, ElementsAre(other, child));
        EXPECT_EQ(seen->firstChild, child);
        EXPECT_EQ(child->parent, seen);
        EXPECT_EQ(child->firstChild, leaf);
        MATRIX3D now;
        // Directly below the scene, the local matrix has to equal the former world matrix. Leaf
        // keeps its parent, so its world place must not change either.
        child->GetMatrix(&now, false);
        EXPECT_TRUE(now.Equal(place, 1e-9));
        leaf->GetWorldMatrix(&now, 0);
        EXPECT_TRUE(now.Equal(leafPlace, 1e-9));
        BOX3D box;
        EXPECT_TRUE(seen->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_ALL));
        EXPECT_GT(box.min.x, 8) << "that of the part";
        return stream->WriteLnA("new");
    };
    EXPECT_TRUE(Save(SAVE_MARKED));
    EXPECT_TRUE(STATE(*scene) == before);
    BOX3D box;
    scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_ALL);
    // The cube reaches from 0 to 1. Turned by 1 radian, its corner (0, 1) lands at x = -sin(1),
    // about -0.84, and parent adds 10, which gives about 9.16. The hidden cube at the origin does
    // not count, or the minimum would be 0.
    EXPECT_EQ(box.min.x, 9 + 1 - std::sin(1.f)) << "of all again";
}

TEST_F(Export, KeepsTheWayOfNodesWithoutTheirParents)
{
    auto* const control = static_cast<e3_CONTROL*>(child->AddController(e3_PROP_TRANSFORM));
    // Both nodes share one controller, so a change made to it for child's sake would move other as
    // well. The extra reference is handed over by release.
    other->AddController(e3Share<e3_BASECONTROL>(control).release());
    for (const int time : {0, 1}) {
        // The keys are relative to parent: y is 5 at time 0 and 6 at time 1.
        const POINT3D place(0, 5 + time, 0);
        static_cast<TPosKey*>(control->AddPositionKey(time, nullptr))->SetPosition(&place);
    }
    child->flags |= e3_FLAG_ZOOM;
    const STATE before(*scene);
    write = [&](e3_STREAM* stream, TSCENE3D*, e3_CONTEXT*) {
        MATRIX3D place;
        // Asked for anew, because child may carry another controller during the export.
        auto* const seen = static_cast<e3_CONTROL*>(child->GetController(e3_PROP_TRANSFORM));
        EXPECT_TRUE(seen->GetWorldTM(child, 1, &place, nullptr));
        // At time 1 the key gives (0, 6, 0), and the missing parent's shift of 10 in x must still
        // be included.
        EXPECT_EQ(POINT3D(place.PointTransform(POINT3D())), POINT3D(10, 6, 0));
        return stream->WriteLnA("new");
    };
    EXPECT_TRUE(Save(SAVE_MARKED));
    EXPECT_TRUE(STATE(*scene) == before);
    EXPECT_EQ(child->GetController(e3_PROP_TRANSFORM), control);
    // The two nodes are attached as before, and the range has a single use: nothing made for the
    // export still holds on to them.
    EXPECT_EQ(control->attachments, 2u);
    EXPECT_EQ(control->activeRange->mainRange->uses, 1u);
    POINT3D place;
    // The key itself still holds its place relative to parent, not the world place (10, 6, 0).
    control->GetTrackValue(KEYTYPE_POSITION, 1, &place, nullptr);
    EXPECT_EQ(place, POINT3D(0, 6, 0));
}

TEST_F(Export, LeavesSceneAndOldFileWhateverFails)
{
    // Moving and painting are switched on so that each failure also has to undo these changes.
    context.settings = {{"tm\\enable", L"1"},
                        {"tm\\X", L"3"},
                        {"mat\\enable", L"1"},
                        {"mat\\diffuse_mode", L"1"},
                        {"mat\\diffuse_color", L"0"}};
    const std::pair<const char*, decltype(write)> failures[] = {
        {"refused", [](e3_STREAM*, TSCENE3D*, e3_CONTEXT*) { return false; }},
        {"given up",
         [](e3_STREAM* stream, TSCENE3D* seen, e3_CONTEXT*) {
             // Nodes and materials that a writer adds before it fails must vanish again, or the
             // comparison with the earlier STATE fails.
             seen->CreateChild(0, nullptr, nullptr)->CreateChild(0, nullptr, nullptr);
             seen->CreateMaterial(0);
             // Some bytes do get written before the refusal, and still the old file has to
             // survive.
             return stream->WriteLnA("part") && false;
         }},
        {"interrupted",
         [](e3_STREAM* stream, TSCENE3D*, e3_CONTEXT* context) {
             context->Interrupt(e3_INTERRUPT_STOP);
             // The writer reports success here, so the interrupt alone must make the export fail.
             return stream->WriteLnA("part");
         }},
        {"no memory",
         [](e3_STREAM*, TSCENE3D* seen, e3_CONTEXT*) -> bool {
             seen->CreateChild(0, nullptr, nullptr);
             seen->CreateMaterial(0);
             // The exception must not leave SaveA: the scene is restored and false returned, as
             // for an ordinary failure.
             throw std::bad_alloc();
         }},
        {"full disk",
         [](e3_STREAM* stream, TSCENE3D*, e3_CONTEXT*) {
             // Twice the limit of 50000 bytes set below, so the data cannot fit.
             const std::vector<char> much(100000);
             stream->Write(much.data(), int(much.size()));
             return true; // without asking whether that worked
         }},
    };
    child->flags |= e3_FLAG_ZOOM;
    const STATE before(*scene);
    const ErrorLog log;
    // Going over the file size limit raises this signal, which by default ends the process. When
    // it is ignored, the write fails with an error instead.
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Only the soft limit drops. The hard one stays, because an ordinary process could not raise
    // it again.
    const rlimit small{50000, limit.rlim_max};
    for (const auto& [name, failure] : failures) {
        for (const uint32_t choice : {SAVE_ALL, SAVE_MARKED}) {
            SCOPED_TRACE(name);
            write = failure;
            // The interrupted case leaves its flag set, which would make the following rounds fail
            // for the wrong reason.
            context.interruptFlags = 0;
            // The limit applies to the whole process, so it is in force just for the call under
            // test.
            setrlimit(RLIMIT_FSIZE, &small);
            EXPECT_FALSE(Save(choice));
            setrlimit(RLIMIT_FSIZE, &limit);
            EXPECT_TRUE(STATE(*scene) == before);
            EXPECT_EQ(folder.Read("a.tst"), "old");
        }
    }
    signal(SIGXFSZ, SIG_DFL);
    const std::filesystem::directory_iterator files(folder.path);
    // Only a.tst may remain; a leftover from any of the ten failed rounds would raise the count.
    EXPECT_EQ(std::distance(begin(files), end(files)), 1) << "nothing is left behind";

    // Three refusals before a writer is of use: a folder that does not exist, a format without a
    // type, and a type that cannot write.
    EXPECT_FALSE(scene->SaveA(folder.File("none/a.tst").c_str(), &FORMAT, nullptr, 0));
    EXPECT_FALSE(scene->SaveA(folder.File("a.tst").c_str(), &IID_FT_NULL, nullptr, 0));
    type->flags &= ~E3_FORMAT_WRITE;
    EXPECT_FALSE(Save());
}

TEST_F(Export, TellsTheNameAndTheListeners)
{
    // The listener captures nothing and can reach only static data; the count is reset in case the
    // test runs repeatedly.
    static int broadcasts;
    broadcasts = 0;
    const E3CALLBACK listener = [](e3_WORD message, e3_WORD info, e3_WORD) -> e3_WORD {
        // The message is checked first, because info is read as an EXPORTINFO only for this
        // broadcast.
        broadcasts += message == SCENE_BROADCAST_SAVED &&
                      reinterpret_cast<const EXPORTINFO*>(info)->format == FORMAT;
        return 0;
    };
    api->AddNotifyCALLBACK(listener);
    write = [&](e3_STREAM* stream, TSCENE3D* seen, e3_CONTEXT*) {
        char name[E3_MAXPATH];
        EXPECT_TRUE(stream->GetFileNameA(name, E3_MAXPATH));
        EXPECT_EQ(name, folder.File("a.tst")) << "textures are written beside it";
        // The save option appears as a scene flag while the writer runs and is gone again
        // afterwards.
        EXPECT_TRUE(seen->sceneFlags & SCENE_FLAG_OPTION1006);
        return stream->WriteLnA("new");
    };
    EXPECT_TRUE(Save(SAVE_OPTION1006));
    EXPECT_FALSE(scene->sceneFlags & SCENE_FLAG_OPTION1006);
    write = [](auto...) { return false; };
    EXPECT_FALSE(Save());
    // One successful save and one refused one: only the success is announced.
    EXPECT_EQ(broadcasts, 1);
    api->RemoveNotifyCALLBACK(listener);
}

TEST_F(Export, MovesAndPaintsTheModelForAWhile)
{
    const STATE before(*scene);
    BOX3D old;
    scene->GetBoundingBox(&old, nullptr, nullptr, 0xFF);
    const POINT3D size = old.max - old.min;
    // The scale is measured by the longest side. The visible cubes reach in y from 0 to 5 + sin(1)
    // + cos(1), about 6.38, so the factor 30 / largest is about 4.7.
    const float largest = std::max({size.x, size.y, size.z});
    context.settings = {{"tm\\enable", L"1"},
                        {"tm\\ScaleMode", L"1"},
                        {"tm\\FX", L"10"},
                        {"tm\\FY", L"20"},
                        {"tm\\FZ", L"30"},
                        {"tm\\Z", L"100"},
                        {"mat\\enable", L"1"},
                        {"mat\\diffuse_mode", L"1"},
                        {"mat\\diffuse_color", L"255"},
                        {"mat\\specular_mode", L"2"},
                        {"mat\\specular_scale", L"0.5"}};
    write = [&](e3_STREAM* stream, TSCENE3D* seen, e3_CONTEXT*) {
        BOX3D box;
        seen->GetBoundingBox(&box, nullptr, nullptr, 0xFF);
        const POINT3D newSize = box.max - box.min, middle = (box.min + box.max) / 2;
        EXPECT_THAT(newSize.x / size.x, FloatNear(30 / largest, 1e-4f)) << "one factor for all";
        EXPECT_THAT(newSize.z / size.z, FloatNear(30 / largest, 1e-4f));
        // The model is centred and then shifted: x has no setting and ends at 0, z ends at 100.
        EXPECT_THAT(middle.x, FloatNear(0, 1e-4f));
        EXPECT_THAT(middle.z, FloatNear(100, 1e-4f));
        MATRIX3D matrix;
        EXPECT_TRUE(seen->GetParam(e3_PARAM_EXPORTMATRIX, reinterpret_cast<e3_WORD>(&matrix),
                                   e3_VALUE_MATRIX));
        // The writer can ask for the applied matrix; without a turn, its first element is the
        // scale factor.
        EXPECT_NEAR(matrix.m[0][0], 30 / largest, 1e-4);
        // The setting 255 fills the lowest byte, which is red, and arrives as 1 on a scale from 0
        // to 1.
        EXPECT_EQ(seen->defaultMaterial->diffuse, POINT3D(1, 0, 0));
        return stream->WriteLnA("new");
    };
    EXPECT_TRUE(Save());
    EXPECT_TRUE(STATE(*scene) == before);
}

} // namespace
