// The scene tree at sizes of real models: each case at two sizes, so that growth shows.
#include "GCore.h"

#include <benchmark/benchmark.h>

namespace
{

// A payload that has bounds.
class Box : public e3_OBJECT
{
public:
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return "box"; }
    e3_TYPE GetType() override { return e3_TYPE_BONE; }
    using e3_OBJECT::IsTypeOf;
    // Must agree with GetType; other types are left to the base class.
    bool IsTypeOf(e3_TYPE type) override
    {
        return type == e3_TYPE_BONE || e3_OBJECT::IsTypeOf(type);
    }

    bool GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT*) override
    {
        *box = BOX3D();
        // Two opposite corners are enough because the trees here only shift their boxes; under a
        // rotation the other six would matter too.
        for (const POINT3D& corner : {POINT3D(0, 0, 0), POINT3D(1, 1, 1)})
            box->Add(matrix ? matrix->PointTransform(corner) : corner);
        return true;
    }
};

// The top counts as one of the nodes, so count - 1 are added. With deep each node is the child of
// the one before, a chain of count levels; otherwise all are children of the top.
e3_PTR<e3_NODE> MakeTree(int count, bool deep)
{
    e3_PTR<e3_NODE> top(e3_NODE::Create(nullptr));
    MATRIX3D step;
    step.SetTranslate(POINT3D(1, 0, 0));
    e3_NODE* parent = top.get();
    for (int i = 1; i < count; ++i) {
        e3_NODE* node = parent->CreateChild(0, nullptr, nullptr);
        node->SetMatrix(&step, false);
        // The temporary pointer lets go at the end of the statement, and from then on the node
        // keeps the Box alive.
        node->SetObject(e3_PTR<Box>(new Box).get());
        if (deep)
            parent = node;
    }
    return top;
}

// Groups of a hundred, as models have them.
e3_PTR<e3_NODE> MakeModel(int count)
{
    e3_PTR<e3_NODE> top(e3_NODE::Create(nullptr));
    // For 10,000 this makes 100 groups of 100 nodes, their own tops included, below one more top.
    // Other counts are rounded up to full hundreds.
    for (int i = 0; i < count; i += 100)
        top->AddChild(MakeTree(100, false).get());
    return top;
}

void SaveAndLoad(benchmark::State& state)
{
    const e3_PTR<e3_NODE> top = MakeModel(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        const e3_PTR<e3_STREAM> stream(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
        stream->Put(top.get(), nullptr, 0x1001);

        // The reader's objects: new ones in the places of those that were written.
        const e3_PTR<e3_COLLECTION> objects(e3_COLLECTION::Create(32, 16));
        for (int i = stream->GetObjectTable()->count; i-- > 0;)
            objects->Insert(e3_NODE::Create(nullptr));
        // With the writer's table still in place, references in the stream would lead back to the
        // nodes of top instead of new ones.
        stream->SetObjectTable(objects.get());
        // Put left the position behind the data, so reading has to go back and enter the chunk
        // first.
        stream->Seek(0, e3_SEEK_START);
        stream->OpenChunk(nullptr);
        const e3_PTR<e3_REFSOURCE> loaded(stream->Get(nullptr));
        if (static_cast<e3_NODE*>(loaded.get())->firstChild == nullptr)
            state.SkipWithError("the tree didn't come back");
    }
    state.SetComplexityN(state.range(0));
}

void Walk(benchmark::State& state)
{
    const e3_PTR<e3_NODE> top = MakeTree(static_cast<int>(state.range(0)), state.range(1));
    for (auto _ : state) {
        int count = 0;
        // The lambda captures nothing, since a plain function is wanted; the address of the
        // counter travels in the user word. It returns the new count, which is nonzero for each
        // node.
        top->EnumEx(
            e3_ENUM_SELF, nullptr,
            [](e3_NODE*, const MATRIX3D*, const MATRIX3D*, e3_WORD user) {
                return ++*reinterpret_cast<int*>(user);
            },
            reinterpret_cast<e3_WORD>(&count));
        benchmark::DoNotOptimize(count);
    }
}

void Bound(benchmark::State& state)
{
    const e3_PTR<e3_NODE> top = MakeTree(static_cast<int>(state.range(0)), state.range(1));
    for (auto _ : state) {
        // Without this, rounds after the first would find all bounds still valid and measure next
        // to nothing. The comma makes the callback return 1 after it has cleared the flag. This
        // walk is part of the measured time.
        top->Enum(
            e3_ENUM_SELF, [](e3_NODE* n, e3_WORD) { return n->boundsValid = false, 1; }, 0);
        top->UpdateBoundingBox(nullptr);
        BOX3D box;
        benchmark::DoNotOptimize(top->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_ALL));
    }
}

void MakeAndDestroy(benchmark::State& state)
{
    // The returned pointer is a temporary, so the tree is destroyed within the same round and both
    // halves are timed.
    for (auto _ : state)
        MakeTree(static_cast<int>(state.range(0)), state.range(1));
}

// As a host does that lists all nodes beside the view, and then takes them out one by one.
void NameAndRemove(benchmark::State& state)
{
    for (auto _ : state) {
        const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
        // Each pass makes a child and a grandchild, hence the step of 2: 10,000 nodes are 5,000
        // children of the scene with one child each.
        for (int i = 0; i < state.range(0); i += 2)
            scene->CreateChild(0, nullptr, nullptr)->CreateChild(0, nullptr, nullptr);
        char name[64];
        for (e3_NODE* node = scene->firstChild; node; node = node->next)
            benchmark::DoNotOptimize(node->GetDisplayNameA(name, sizeof name));
        // Relies on RemoveChild moving firstChild on; each removal takes the grandchild out along
        // with its parent.
        while (scene->firstChild)
            scene->RemoveChild(scene->firstChild);
    }
}

// As an assembly does that holds one screw many times.
void ShareOneObject(benchmark::State& state)
{
    for (auto _ : state) {
        const e3_PTR<e3_NODE> top(e3_NODE::Create(nullptr));
        // Goes before top at the end of the round, so the last references are those of the nodes,
        // and letting go of them is timed too.
        const e3_PTR<CAMERA3D> object(new CAMERA3D(nullptr));
        for (int i = 0; i < state.range(0); ++i)
            top->CreateChild(0, nullptr, nullptr)->SetObject(object.get());
    }
}

void Shapes(benchmark::internal::Benchmark* b)
{
    // Four runs: both sizes, each as a flat tree and as a chain.
    b->ArgNames({"nodes", "deep"})->ArgsProduct({{10000, 100000}, {0, 1}});
    b->Unit(benchmark::kMillisecond);
}

BENCHMARK(SaveAndLoad)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(Walk)->Apply(Shapes);
BENCHMARK(Bound)->Apply(Shapes);
BENCHMARK(MakeAndDestroy)->Apply(Shapes);
BENCHMARK(NameAndRemove)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(ShareOneObject)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

} // namespace
