#include "MessageLog.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TestScene.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

e3_WORD Word(const void* object) { return reinterpret_cast<e3_WORD>(object); }

std::vector<void*> Members(const e3_LAYER* layer)
{
    return std::vector<void*>(layer->members->items, layer->members->items + layer->members->count);
}

class Layer : public testing::Test
{
protected:
    e3_NODE* NewNode() { return scene->CreateChild(0, nullptr, nullptr); }

    RunningEngine engine;
    MessageLog log;
    e3_PTR<TestScene> scene{new TestScene};
};

TEST_F(Layer, ListsANodeOnceUntilItLeavesOrEnds)
{
    e3_LAYER* const layer = scene->CreateLayer(0);
    e3_NODE *const a = NewNode(), *const b = NewNode();
    log.Listen(layer, "layer");

    EXPECT_TRUE(layer->Add(a));
    EXPECT_TRUE(layer->Add(b));
    EXPECT_FALSE(layer->Add(a));
    EXPECT_FALSE(layer->Add(nullptr));
    EXPECT_THAT(Members(layer), ElementsAre(a, b));
    EXPECT_THAT(log.Take(),
                ElementsAre(MESSAGE{"layer", 3200, Word(a)}, MESSAGE{"layer", 3200, Word(b)}));

    EXPECT_TRUE(layer->Delete(a));
    EXPECT_FALSE(layer->Delete(a));
    EXPECT_THAT(log.Take(),
                ElementsAre(MESSAGE{"layer", 3201, Word(a)}, MESSAGE{"layer", 3202, Word(a)}));
    EXPECT_TRUE(layer->Add(a)); // it doesn't listen to the node any more

    scene->RemoveChild(b);
    EXPECT_THAT(Members(layer), ElementsAre(a));
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"layer", 3200, Word(a)}));

    scene->DeleteLayer(layer);
    a->SetNameA("nobody listens"); // the address sanitizer sees a layer that stayed registered
}

TEST_F(Layer, PushesThreeFlagsOntoItsMembersAndLeavesTheOthers)
{
    constexpr uint32_t PUSHED = 0x30001;
    e3_LAYER* const layer = scene->CreateLayer(PUSHED);
    e3_NODE* const node = NewNode();
    layer->Add(node);
    const uint32_t before = node->flags & ~PUSHED;

    layer->ApplyToNodes();
    EXPECT_EQ(node->flags, before | PUSHED);
    layer->flags = e3_FLAG_DEFAULT;
    layer->ApplyToNodes();
    EXPECT_EQ(node->flags, before);
}

TEST_F(Layer, BelongsToTheSceneUntilItIsDeletedThere)
{
    log.Listen(scene.get(), "scene");
    const e3_PTR<e3_LAYER> foreign(e3_LAYER::Create());
    EXPECT_EQ(scene->DeleteLayer(foreign.get()), E3_NOTHING);

    e3_LAYER *const first = scene->CreateLayer(0), *const second = scene->CreateLayer(0);
    EXPECT_EQ(scene->DeleteLayer(foreign.get()), E3_NOTFOUND);
    char text[16];
    EXPECT_EQ(second->GetDisplayNameA(text, sizeof text), 8);
    EXPECT_STREQ(text, "layer #1");
    EXPECT_EQ(second->GetDisplayNameA(text, 4), 3);
    EXPECT_STREQ(text, "lay");
    second->SetNameA("walls");
    EXPECT_EQ(second->GetDisplayNameA(text, sizeof text), 5);
    EXPECT_STREQ(text, "walls");

    log.Take();
    EXPECT_EQ(scene->DeleteLayer(first), 1);
    EXPECT_EQ(scene->DeleteLayer(second), 1);
    EXPECT_EQ(scene->layers, nullptr);
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"scene", 3008, Word(first)},
                                        MESSAGE{"scene", 3009, Word(first)},
                                        MESSAGE{"scene", 3008, Word(second)},
                                        MESSAGE{"scene", 3009, Word(second)}));
    e3_LAYER* const next = scene->CreateLayer(0);
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"scene", 3007, Word(next)}));
}

TEST_F(Layer, CopiesItsNameFlagsAndMembersButNotItsColor)
{
    e3_LAYER* const layer = scene->CreateLayer(e3_FLAG_HIDDEN);
    e3_NODE* const node = NewNode();
    layer->Add(node);
    layer->SetNameA("walls");
    layer->color = {1, 0, 0};

    const e3_PTR<e3_LAYER> copy(layer->Clone(0));
    EXPECT_THAT(Members(copy.get()), ElementsAre(node));
    EXPECT_EQ(copy->name, layer->name);
    EXPECT_EQ(copy->flags, layer->flags);
    EXPECT_EQ(copy->color.y, 1);
    EXPECT_EQ(scene->layers->IndexOf(copy.get()), -1);
}

// --- In files

constexpr uint16_t CHUNK_OBJECT = 0x700;

// Objects as they come back from a file, each made from its class name.
class ReadBack
{
public:
    explicit ReadBack(const std::vector<e3_REFSOURCE*>& saved)
    {
        const e3_PTR<e3_STREAM> file = NewMemoryStream();
        for (e3_REFSOURCE* object : saved)
            EXPECT_EQ(file->Put(object, nullptr, CHUNK_OBJECT), 1);
        bytes = Bytes(file.get());
        const e3_PTR<e3_COLLECTION> table(e3_COLLECTION::Create());
        for (e3_REFSOURCE* object : e3Each<e3_REFSOURCE>(file->GetObjectTable()))
            table->Insert(api->CreateExtension(object->GetInterfaceName()));
        stream.reset(
            e3_STREAM::CreateFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())));
        stream->SetObjectTable(table.get());
        for (size_t i = 0; i < saved.size(); ++i) {
            stream->OpenChunk(nullptr);
            objects.emplace_back(stream->Get(nullptr));
            stream->CloseChunk();
        }
    }

    e3_LAYER* Layer(size_t index) const { return dynamic_cast<e3_LAYER*>(objects[index].get()); }

    // What an object wrote of its own.
    std::vector<int> Chunks(size_t index) const
    {
        stream->Seek(0, e3_SEEK_START);
        for (; index; --index) {
            stream->OpenChunk(nullptr);
            stream->CloseChunk();
        }
        std::vector<int> ids;
        stream->OpenChunk(nullptr);
        stream->ReadLong();
        while (stream->CanReadChunk()) {
            ids.push_back(stream->OpenChunk(nullptr));
            stream->CloseChunk();
        }
        stream->CloseChunk();
        return ids;
    }

private:
    std::vector<uint8_t> bytes;
    e3_PTR<e3_STREAM> stream;
    std::vector<e3_PTR<e3_REFSOURCE>> objects;
};

TEST_F(Layer, IsStoredWithItsMembersWhereverTheyWereWritten)
{
    e3_LAYER *const layer = scene->CreateLayer(0), *const empty = scene->CreateLayer(0);
    e3_NODE *const a = NewNode(), *const b = NewNode();
    a->SetNameA("a");
    b->SetNameA("b");
    layer->Add(b);
    layer->Add(a);
    layer->color = {1, 0.5f, 1};

    const auto names = [](const e3_LAYER* read) {
        std::vector<std::wstring> result;
        for (const e3_NODE* node : e3Each<e3_NODE>(read->members))
            result.push_back(node->name.GetBuffer());
        return result;
    };
    const ReadBack after({a, b, layer, empty});
    EXPECT_THAT(names(after.Layer(2)), ElementsAre(L"b", L"a"));
    EXPECT_EQ(after.Layer(2)->color.y, 0.5f);
    EXPECT_THAT(after.Chunks(2), ElementsAre(0x1001, 0x1002));
    EXPECT_THAT(Members(after.Layer(3)), IsEmpty());
    EXPECT_THAT(after.Chunks(3), IsEmpty());

    layer->SetNameA("walls");
    const ReadBack before({layer, a, b});
    EXPECT_THAT(names(before.Layer(0)), ElementsAre(L"b", L"a"));
    EXPECT_EQ(before.Layer(0)->name, layer->name);
    EXPECT_THAT(before.Chunks(0), ElementsAre(0x100, 0x1003, 0x1003, 0x1002));
}

TEST_F(Layer, ReadsNoMoreMembersThanADamagedFileHolds)
{
    const e3_PTR<e3_STREAM> file = NewMemoryStream();
    file->NewChunk(CHUNK_OBJECT);
    file->NewChunk(0x1001);
    file->WriteLong(0xFFFFFFFF);
    file->WriteLong(1);
    file->CloseChunk();
    file->CloseChunk();
    const e3_PTR<e3_COLLECTION> table(e3_COLLECTION::Create());
    e3_NODE* const node = e3_NODE::Create(nullptr); // the table's
    table->Insert(node);
    const e3_PTR<e3_LAYER> layer(e3_LAYER::Create());
    for (const bool hasTable : {false, true}) {
        if (hasTable)
            file->SetObjectTable(table.get());
        file->Seek(0, e3_SEEK_START);
        file->OpenChunk(nullptr);
        EXPECT_EQ(layer->Load(file.get(), nullptr), 1);
        file->CloseChunk();
        EXPECT_EQ(layer->members->count, hasTable);
    }
}

} // namespace
