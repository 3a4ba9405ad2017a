#include "NativeFile.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TestContext.h"
#include "TestScene.h"
#include "TestView.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

class SpriteStream : public testing::Test
{
protected:
    // The sprite's own chunks.
    std::vector<uint8_t> Save(TSPRITE& sprite)
    {
        const auto stream = NewMemoryStream();
        EXPECT_EQ(sprite.Save(stream.get(), nullptr), 1);
        return Bytes(stream.get());
    }

    // The sprite as the payload of a node that its points are attached to.
    std::vector<uint8_t> SaveWithNode(TSPRITE& sprite)
    {
        const e3_PTR<e3_NODE> node(e3_NODE::Create(nullptr));
        node->SetObject(&sprite);
        for (int i = 0; sprite.points && i < sprite.points->count; ++i)
            static_cast<E3MPOINT*>(sprite.points->items[i])->attachNode = node.get();
        return SaveTree(node.get());
    }

    E3MPOINT* Point(TSPRITE& sprite, int index)
    {
        return static_cast<E3MPOINT*>(sprite.points->At(index));
    }

    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
    TestContext context;
    e3_PTR<TSPRITE> sprite{new TSPRITE(nullptr)};
};

} // namespace

TEST_F(SpriteStream, WritesOnlyWhatIsNotUsual)
{
    std::vector<uint8_t> expected{0x10, 0x1A, 0, 0, 0, 18};
    expected.resize(18);
    EXPECT_EQ(Save(*sprite), expected);

    tagLOGFONTW font;
    font.height = 0x01020304;
    font.italic = 5;
    font.faceName[0] = L'A';
    sprite->SetFont(&font);
    const std::vector<uint8_t> bytes = Save(*sprite);
    ASSERT_EQ(bytes.size(), 18u + 6 + 156);
    EXPECT_THAT(std::vector(bytes.begin() + 18, bytes.begin() + 28),
                ElementsAre(0x10, 0x0A, 0, 0, 0, 162, 1, 2, 3, 4));
    EXPECT_EQ(bytes[24 + 20], 5);
    EXPECT_EQ(bytes[24 + 28 + 3], 'A');
}

TEST_F(SpriteStream, HasItsChunksInOneOrder)
{
    const e3_PTR<MATERIAL3D> material(new MATERIAL3D(nullptr));
    sprite->spriteFlags = e3_SPRITE_ONTOP;
    sprite->SetHandler("helper");
    sprite->spare = 1;
    sprite->material = material.get();
    sprite->markupKind = e3_MARKUP_PLAIN;
    sprite->text.Set(L"Text");
    const tagLOGFONTW font;
    sprite->SetFont(&font);
    sprite->AddKnot();
    sprite->AddLine();
    const auto stream = NewMemoryStream();
    stream->NewChunk(1);
    sprite->Save(stream.get(), nullptr);
    stream->CloseChunk();
    stream->Seek(0, e3_SEEK_START);
    stream->OpenChunk(nullptr);
    std::vector<int> chunks;
    while (stream->CanReadChunk()) {
        chunks.push_back(stream->OpenChunk(nullptr));
        stream->CloseChunk();
    }
    EXPECT_THAT(chunks, ElementsAre(0x1001, 0x101C, 0x101A, 0x1003, 0x1004, 0x1005, 0x1009, 0x100A,
                                    0x100C, 0x1015));
}

TEST_F(SpriteStream, KeepsEverything)
{
    sprite->SetNameW(L"Leader");
    sprite->spriteFlags = e3_SPRITE_ONTOP;
    sprite->SetHandler("helper_a");
    sprite->labelPosition = {1, 2, 3};
    sprite->hotSpot = {0.5f, 0};
    sprite->labelSize = {100, 20};
    sprite->texOffset = {0, 0.25f};
    sprite->labelExtent = {5, 6, 7};
    sprite->spare = 8;
    sprite->markupKind = e3_MARKUP_DISTANCE;
    sprite->shapeStyle = e3_SHAPE_CIRCLE;
    sprite->labelColor = 0x445566;
    sprite->labelColor3 = 0x77;
    sprite->text.Set(L"Länge");
    tagLOGFONTW font;
    font.height = -12;
    wcscpy(font.faceName, L"Sans");
    sprite->SetFont(&font);

    E3MPOINT* const anchor = sprite->AddAnchor();
    anchor->weights = {0.25f, 0.25f, 0.5f};
    anchor->itemIndex[2] = 77;
    anchor->pointMode = 1;
    E3MPOINT* const knot = sprite->AddKnot();
    knot->pointFlags = E3MPOINT_OFFSET | E3MPOINT_HANDLE;
    knot->color = {0, 0.5f, 1};
    knot->localPos = {4, 5, 6};
    knot->reference = anchor;
    E3MLINE* const line = sprite->AddLine();
    line->knots = {anchor, nullptr, knot};
    line->lineFlags = E3MLINE_MIRROR;
    line->lineColor = {1, 0, 0};
    line->startMarker = E3MLINE_ARROW;
    line->endMarker = E3MLINE_CIRCLE;
    line->markerSize = {2, 3, 4};
    line->lineWidth = 1.5f;

    const std::vector<uint8_t> file = SaveWithNode(*sprite);
    const auto top = LoadTree(file, scene.get(), &context);
    auto* const node = dynamic_cast<e3_NODE*>(top.get());
    ASSERT_TRUE(node);
    auto* const copy = dynamic_cast<TSPRITE*>(node->object.get());
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->name.Compare(L"Leader"), 0);
    EXPECT_EQ(copy->text.Compare(L"Länge"), 0);
    ASSERT_TRUE(copy->font);
    EXPECT_EQ(copy->font->height, -12);
    EXPECT_STREQ(copy->font->faceName, L"Sans");
    EXPECT_EQ(copy->handler, "helper_a");
    EXPECT_EQ(Point(*copy, 0)->attachNode, node);
    EXPECT_EQ(Point(*copy, 1)->reference, Point(*copy, 0));
    auto* const copiedLine = static_cast<E3MLINE*>(copy->lines->At(0));
    EXPECT_THAT(copiedLine->knots, ElementsAre(Point(*copy, 0), nullptr, Point(*copy, 1)));
    EXPECT_EQ(SaveTree(node), file) << "and all the other values";
}

TEST_F(SpriteStream, PointsAtAMaterialOfTheScene)
{
    const e3_PTR<MATERIAL3D> material(new MATERIAL3D(nullptr));
    sprite->material = material.get();
    const auto stream = NewMemoryStream();
    stream->NewChunk(1);
    sprite->Save(stream.get(), nullptr);
    stream->CloseChunk();
    stream->Seek(0, e3_SEEK_START);
    stream->OpenChunk(nullptr);
    const e3_PTR<TSPRITE> copy(new TSPRITE(nullptr));
    copy->Load(stream.get(), nullptr);
    EXPECT_EQ(copy->material, material.get());
}

TEST_F(SpriteStream, TakesOlderAndForeignFiles)
{
    const auto stream = NewMemoryStream();
    const auto write = [&](uint16_t id, std::initializer_list<uint32_t> values) {
        stream->NewChunk(id);
        for (const uint32_t value : values)
            stream->WriteLong(value);
        stream->CloseChunk();
    };
    stream->NewChunk(1);
    write(0x1008, {0x00112233, 0x00445566}); // without the third colour
    write(0x1999, {1, 2, 3});
    write(0x100C, {E3MPOINT_ANCHOR | E3MPOINT_HANDLE}); // a knot that claims to be an anchor
    stream->NewChunk(0x1015);
    stream->WriteLong(0);
    write(0x1011, {0x40000000, 0, 5}); // more knots than there are, and one that names no point
    stream->CloseChunk();
    stream->CloseChunk();
    stream->Seek(0, e3_SEEK_START);
    stream->OpenChunk(nullptr);
    EXPECT_EQ(sprite->Load(stream.get(), nullptr), 1);
    EXPECT_EQ(sprite->labelColor, 0x00445566u);
    EXPECT_EQ(sprite->labelColor3, 0x00112233u);
    EXPECT_EQ(Point(*sprite, 0)->pointFlags, static_cast<uint32_t>(E3MPOINT_HANDLE));
    EXPECT_THAT(static_cast<E3MLINE*>(sprite->lines->At(0))->knots,
                ElementsAre(Point(*sprite, 0), nullptr));
}

TEST_F(SpriteStream, SurvivesDamage)
{
    const e3_PTR<MATERIAL3D> material(new MATERIAL3D(nullptr));
    sprite->material = material.get();
    sprite->SetHandler("none");
    sprite->text.Set(L"Text");
    E3MPOINT* const anchor = sprite->AddAnchor();
    E3MPOINT* const knot = sprite->AddKnot();
    knot->reference = anchor;
    knot->pointFlags = E3MPOINT_OFFSET;
    sprite->AddLine()->knots = {anchor, knot};
    const std::vector<uint8_t> file = SaveWithNode(*sprite);

    TestViewport viewport;
    viewport.width = viewport.height = 100;
    for (size_t i = 0; i < file.size(); ++i)
        for (const bool isCut : {false, true}) {
            std::vector<uint8_t> damaged = file;
            if (isCut)
                damaged.resize(i);
            else
                damaged[i] ^= 0xFF;
            const auto top = LoadTree(damaged, scene.get(), &context);
            const auto* const node = dynamic_cast<e3_NODE*>(top.get());
            auto* const copy = node ? dynamic_cast<TSPRITE*>(node->object.get()) : nullptr;
            if (!copy)
                continue;
            copy->Update(&viewport);
            copy->Render(&viewport, nullptr, nullptr);
        }
}
