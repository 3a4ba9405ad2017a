#include "common/Random15.h"
#include "MeshFixture.h"
#include "RunningEngine.h"
#include "Streams.h"

#include <cstring>
#include <gmock/gmock.h>

using testing::ElementsAre;

// Under the address sanitizer, no damaged count may lead to a larger allocation than this.
extern "C" const char* __asan_default_options() { return "max_allocation_size_mb=64"; }

namespace
{

class MeshStream : public Mesh
{
protected:
    // A mesh with every kind of item.
    void FillAll(int size)
    {
        Fill(7, {{0, 1, 2}, {2, 1, 3}, {4, 5, 6}}, size);
        mesh->SetNameW(L"Länge");
        mesh->points[6] = {0.1f, -1e20f, 1e-20f};
        mesh->CreateNPoints(2, false);
        mesh->normalpoints[0] = {0, 0, 1};
        mesh->normalpoints[1] = {0.6f, 0, 0.8f};
        mesh->CreateDefTFaces();
        mesh->CreateTPointsEx(0, 7, false);
        mesh->texpoints[2] = {1 / 255.0f, 1};
        mesh->CreateNFaces(true, false);
        mesh->normalfaces[1][2] = 1;
        mesh->CreateCPoints(3, false);
        mesh->colorpoints[1] = {0.5f, 0.25f, 1};
        mesh->CreatePerVertexAlpha();
        mesh->alpha[2] = 0.3f;
        mesh->CreateCFaces(false, false); // no list at all
        mesh->CreateFlags();
        mesh->faceflags[1] = e3_FACE_EDGES | e3_FACE_SUBDIVIDED;
        mesh->CreateSmGroup();
        mesh->smoothgroups[2] = 0x80000001;
        mesh->CreateFaceColors();
        mesh->facecolors[2] = {1, 2, 3};
        mesh->CreateFaceMaterials();
        mesh->facematerials[0] = mesh->facematerials[2] = wood;
        mesh->facematerials[1] = steel;
        mesh->CreateLines(2, -1, false);
        mesh->SetLineSize(0, 2);
        mesh->SetLineSize(1, 5);
        mesh->lines[1][4] = 6;
        mesh->CreateLineColors();
        mesh->linecolors[1] = {3, 2, 1};
        MESHITEMINFO own;
        own.id = e3_ITEM_OWN + 5;
        own.elemsize = 3;
        own.count = 2;
        own.flags = e3_ITEMFLAG_COUNTED | 0x20000;
        own.name.Set(L"own");
        memcpy(mesh->CreateItem(&own, false)->buffer->data, "abcdef", 6);
        mesh->material = steel;
        EXPECT_EQ(MeshFaults(mesh), "");
    }

    // What a file holds, and the classes of its objects.
    struct Saved {
        std::vector<uint8_t> bytes;
        std::vector<const char*> classes;
    };

    Saved Save(E3_STREAM_BINARY_MODE order = E3_BINARY_BIGENDIAN)
    {
        const auto stream = NewMemoryStream();
        stream->SetBinaryMode(order);
        EXPECT_EQ(stream->Put(mesh, &context, 1), 1);
        Saved saved{Bytes(stream.get()), {}};
        const e3_COLLECTION* const table = stream->GetObjectTable();
        for (int i = 0; i < table->count; ++i)
            saved.classes.push_back(
                static_cast<e3_REFSOURCE*>(table->items[i])->GetInterfaceName());
        return saved;
    }

    e3_PTR<TOBJ3D> Load(Saved saved, E3_STREAM_BINARY_MODE order = E3_BINARY_BIGENDIAN)
    {
        auto table = e3Take(e3_COLLECTION::Create());
        objects.clear();
        for (const char* const name : saved.classes) {
            objects.push_back(e3Take(dynamic_cast<e3_REFSOURCE*>(api->CreateExtension(name))));
            if (auto* const named = dynamic_cast<e3_GENERIC*>(objects.back().get()))
                named->SetScene(scene);
            table->Insert(e3Share(objects.back().get()).release());
        }
        const e3_PTR<e3_STREAM> stream(e3_STREAM::CreateFromMemory(
            saved.bytes.data(), static_cast<uint32_t>(saved.bytes.size())));
        stream->SetBinaryMode(order);
        stream->SetObjectTable(table);
        table = nullptr; // the stream drops what it alone holds
        stream->OpenChunk(nullptr);
        auto loaded = e3GetReference<TOBJ3D>(stream.get(), &context);
        stream->CloseChunk();
        return loaded;
    }

    void ExpectEqual(TOBJ3D* loaded)
    {
        ASSERT_TRUE(loaded);
        EXPECT_EQ(MeshFaults(loaded), "");
        EXPECT_EQ(loaded->name.Compare(L"Länge"), 0);
        EXPECT_EQ(loaded->fixedfacesize, mesh->fixedfacesize);
        ASSERT_EQ(loaded->items.size(), mesh->items.size());
        for (size_t i = 0; i < mesh->items.size(); ++i) {
            const MESHITEM& item = mesh->items[i];
            const MESHITEM& copy = loaded->items[i];
            SCOPED_TRACE(item.id);
            EXPECT_EQ(copy.id, item.id);
            EXPECT_EQ(copy.flags, item.flags);
            EXPECT_EQ(copy.sizeid, item.sizeid);
            EXPECT_EQ(copy.name.Compare(item.name), 0);
            ASSERT_EQ(copy.buffer->allocated, item.buffer->allocated);
            if (item.flags & e3_ITEMFLAG_LISTS) {
                EXPECT_EQ(Lists(loaded, item.id), Lists(mesh, item.id));
            } else if (!(item.flags & e3_ITEMFLAG_MATERIALS)) {
                EXPECT_EQ(memcmp(copy.buffer->data, item.buffer->data, item.buffer->allocated), 0);
            }
        }
        EXPECT_EQ(loaded->facematerials[0], loaded->facematerials[2]);
        EXPECT_NE(loaded->facematerials[0], loaded->facematerials[1]);
        EXPECT_EQ(loaded->facematerials[1], loaded->material);
    }

    RunningEngine engine;
    TestContext context;
    e3_PTR<MATERIAL3D> wood{new MATERIAL3D(scene)};
    e3_PTR<MATERIAL3D> steel{new MATERIAL3D(scene)};
    std::vector<e3_PTR<e3_REFSOURCE>> objects; // of the file that was loaded last
};

} // namespace

TEST_F(MeshStream, BringsEveryKindOfItemBack)
{
    for (const int size : {-1, 3})
        for (const auto order : {E3_BINARY_BIGENDIAN, E3_BINARY_LITTLEENDIAN}) {
            mesh = e3Take(new TOBJ3D(scene));
            FillAll(size);
            ExpectEqual(Load(Save(order), order).get());
        }
}

TEST_F(MeshStream, StoresEqualListsOnce)
{
    FillAll(3);
    const auto loaded = Load(Save());
    ASSERT_EQ(loaded->texfaces, loaded->faces);
    loaded->UnShareItem(e3_ITEM_TEXFACES, uint32_t(-1));
    loaded->texfaces[0][0] = 5;
    EXPECT_EQ(loaded->faces[0][0], 0u);
}

TEST_F(MeshStream, LeavesOutWhatTheQualityForbids)
{
    FillAll(3);
    context.settings = {{"q_normals", L"0"}, {"q_uv", L"0"}};
    const auto loaded = Load(Save());
    EXPECT_TRUE(loaded->faces && loaded->colorpoints);
    EXPECT_FALSE(loaded->normalpoints || loaded->normalfaces || loaded->texpoints);
}

TEST_F(MeshStream, KeepsPointsAsExactlyAsAsked)
{
    constexpr uint32_t COUNT = 1000;
    mesh->CreatePoints(COUNT, false);
    mesh->CreateNPoints(COUNT, false);
    for (uint32_t i = 0; i < COUNT; ++i) {
        mesh->points[i] = {sinf(float(i)) * 10, float(i % 50), 7};
        mesh->normalpoints[i] = POINT3D(sinf(float(i)), cosf(float(i)), i * 0.01f).Normalize();
    }
    size_t last = Save().bytes.size();
    for (const auto& [quality, error] : {std::pair(L"90", 1e-4), {L"70", 1e-3}, {L"10", 0.2}}) {
        SCOPED_TRACE(quality);
        context.settings = {{"q_normals", quality}, {"q_points", quality}};
        const Saved saved = Save();
        EXPECT_LT(saved.bytes.size(), last);
        last = saved.bytes.size();
        const auto loaded = Load(saved);
        for (uint32_t i = 0; i < COUNT; ++i) {
            ASSERT_LT((loaded->points[i] - mesh->points[i]).Length(), error);
            ASSERT_LT((loaded->normalpoints[i] - mesh->normalpoints[i]).Length(), error);
        }
    }
}

TEST_F(MeshStream, KeepsNormalsWhenOnlyPointsMayBeLessExact)
{
    mesh->CreatePoints(9, false);
    mesh->CreateNPoints(9, false);
    for (int i = 0; i < 9; ++i)
        mesh->normalpoints[i] = POINT3D(sinf(float(i)), cosf(float(i)), 0);
    context.settings = {{"q_points", L"50"}};
    const auto loaded = Load(Save());
    EXPECT_EQ(Elements<POINT3D>(loaded, e3_ITEM_NORMALPOINTS),
              Elements<POINT3D>(mesh, e3_ITEM_NORMALPOINTS));
}

// Each damaged file ends in a mesh that keeps the rules, once its corners were checked.
TEST_F(MeshStream, TakesNoHarmFromDamagedFiles)
{
    Random15 random;
    for (const int size : {-1, 3}) {
        mesh = e3Take(new TOBJ3D(scene));
        FillAll(size);
        const Saved saved = Save();
        const auto load = [this](const Saved& damaged, size_t place) {
            if (const auto loaded = Load(damaged)) {
                loaded->CheckItems(nullptr, &context);
                ASSERT_EQ(MeshFaults(loaded.get()), "") << "byte " << place;
            }
        };
        for (size_t i = 0; i < saved.bytes.size(); ++i) {
            Saved cut = saved;
            cut.bytes.resize(i + 1);
            load(cut, i);
            for (const uint8_t change : {0x01, 0x04, 0xFF}) {
                Saved damaged = saved;
                damaged.bytes[i] ^= change;
                load(damaged, i);
            }
            Saved huge = saved;
            for (size_t k = i; k < std::min(i + 4, huge.bytes.size()); ++k)
                huge.bytes[k] = k == i ? 0x7F : 0xFF;
            load(huge, i);
            Saved torn = saved;
            for (int k = 0; k < 3; ++k)
                torn.bytes[size_t(random()) % torn.bytes.size()] = uint8_t(random());
            load(torn, i);
        }
    }
}

// Forms that only older writers produce, or that a writer takes seldom.
TEST(MeshBuffer, ReadsEveryStoredForm)
{
    const auto load = [](uint32_t flags, uint16_t elemsize, uint32_t count, uint16_t form,
                         const std::vector<uint8_t>& payload) {
        const auto stream = NewMemoryStream();
        stream->NewChunk(1);
        stream->WriteLong(count);
        stream->WriteWord(elemsize);
        stream->WriteLong(flags);
        stream->NewChunk(0x1005); // the size of each list
        stream->WriteWord(2);
        stream->CloseChunk();
        stream->NewChunk(form);
        stream->Write(payload.data(), static_cast<int>(payload.size()));
        stream->CloseChunk();
        stream->CloseChunk();
        stream->Seek(0, e3_SEEK_START);
        stream->OpenChunk(nullptr);
        auto buffer = e3Take(e3_VBUFFER::Create());
        buffer->Load(stream.get(), nullptr);
        return buffer;
    };

    const struct {
        uint16_t form;
        uint16_t elemsize;
        std::vector<uint8_t> payload;
        std::vector<float> values;
    } floats[] = {
        {0x1003, 4, {0x3F, 0x80, 0, 0}, {1}},
        {0x1009, 8, {0xFF, 0xFF, 0, 0}, {1, 0}},
        {0x100A, 8, {0xFF, 0}, {1, 0}},
        {0x100F, 8, {0, 0, 0, 0, 0x40, 0, 0, 0, 0xFF, 0xFF, 0x3F, 0x80, 0, 0, 0, 0, 0, 0}, {2, 1}},
        {0x1013, 12, {0, 0, 0, 0}, {0, 0, 1}},
        {0x1014, 4, {1, 0x3F, 0x80, 0, 0}, {1}},
        {0x1015, 12, {0, 0, 1, 0x67, 0x00, 0x49, 0x16}, {0, 0, -1}},
    };
    for (const auto& [form, elemsize, payload, values] : floats) {
        SCOPED_TRACE(form);
        const auto buffer = load(e3_ITEMFLAG_FLOATS, elemsize, 1, form, payload);
        ASSERT_EQ(buffer->count, 1u);
        for (size_t i = 0; i < values.size(); ++i)
            EXPECT_NEAR(static_cast<float*>(buffer->data)[i], values[i], 1e-6);
        const auto asLists = load(e3_ITEMFLAG_LISTS, 4, 1, form, payload);
        EXPECT_FALSE(static_cast<e3_FACE*>(asLists->data)[0]);
    }

    const std::pair<uint16_t, std::vector<uint8_t>> lists[] = {
        {0x1006, {0, 0, 0, 1, 0, 0, 0, 2, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 3, 0, 0, 0, 1}},
        {0x1007, {0, 0, 0, 1, 0, 0, 0, 1, 0xFF, 0xFF, 0, 2, 0, 0}},
        {0x1008, {0, 0, 0, 1, 0, 1, 0xFF, 2, 0}},
    };
    for (const auto& [form, payload] : lists) {
        SCOPED_TRACE(form);
        const auto buffer = load(e3_ITEMFLAG_LISTS, 4, 3, form, payload);
        const auto* const faces = static_cast<e3_FACE*>(buffer->data);
        ASSERT_TRUE(faces[0] && !faces[1] && faces[2]);
        EXPECT_THAT(std::vector(faces[0], faces[0] + 2), ElementsAre(1, 2));
        EXPECT_THAT(std::vector(faces[2], faces[2] + 2), ElementsAre(3, 1));
    }
}

TEST_F(MeshStream, MakesItemsFromOtherBuffers)
{
    const auto source = e3Take(new TOBJ3D(scene));
    source->CreatePoints(1, false);
    source->points[0] = {1, 2, 3};
    for (const uint16_t form : {0x1007, 0x1008}) {
        const auto stream = NewMemoryStream();
        stream->NewChunk(1);
        stream->NewChunk(0x1001);
        stream->WriteWord(e3_ITEM_POINTS);
        stream->WriteWord(e3_ITEMFLAG_COUNTED | e3_ITEMFLAG_FLOATS);
        stream->NewChunk(form);
        if (form == 0x1007) {
            stream->WriteWord(1); // x is negative
        } else {
            const double offset = 10;
            stream->WriteWord(0x1000); // x is moved
            stream->_WriteData(&offset, 1, sizeof offset);
        }
        EXPECT_EQ(stream->Put(source->GetItem(e3_ITEM_POINTS)->buffer, nullptr, 0), 1);
        for (int i = 0; i < 3; ++i)
            stream->CloseChunk();
        stream->Seek(0, e3_SEEK_START);
        stream->OpenChunk(nullptr);
        mesh = e3Take(new TOBJ3D(scene));
        EXPECT_EQ(mesh->Load(stream.get(), nullptr), 1);
        ASSERT_EQ(mesh->pointcount, 1u);
        EXPECT_EQ(mesh->points[0], POINT3D(form == 0x1007 ? -1 : 11, 2, 3));
    }
}

TEST(IndexCompressor, WritesTheCommandsThatFilesHold)
{
    const struct {
        std::vector<uint32_t> values;
        std::vector<uint8_t> stream;
    } cases[] = {
        {{0}, {0x00}},
        {{3}, {0x30}},
        {{500}, {0x19, 0x1F}},
        {std::vector<uint32_t>(41, 7), {0x70, 0xDF, 0x03, 0x00}},
        {{100, 103}, {0x19, 0x06, 0x51}},
        {{100, 104}, {0x19, 0x06, 0x19, 0x00}},
        {{100, 4198}, {0x19, 0x06, 0xF9, 0xFF}},
        {{0x100000}, {0xBF, 0x00, 0x00, 0x10}},
        {{0, 0x1000000}, {0x00, 0xCF, 0x00, 0x00, 0x00, 0x01}},
        {{1000, 1000}, {0x59, 0x3E, 0x00}},
    };
    for (const auto& [values, expected] : cases) {
        const auto count = static_cast<uint32_t>(values.size());
        std::vector<uint8_t> stream(expected.size() + 1);
        const auto room = static_cast<uint32_t>(stream.size());
        EXPECT_EQ(CompressUINTs(count, stream.data(), room - 1, values.data(), true), 0u);
        ASSERT_EQ(CompressUINTs(count, stream.data(), room, values.data(), true), room - 1);
        stream.pop_back();
        EXPECT_EQ(stream, expected);
        std::vector<uint32_t> back(count);
        DecompressUINTs(count, stream.data(), room - 1, back.data(), true);
        EXPECT_EQ(back, values);
    }

    uint32_t lists[][3] = {{1000, 1001, 1002}, {1000, 1001, 1003}};
    uint32_t* const faces[] = {lists[0], nullptr, lists[1]};
    uint8_t stream[40];
    ASSERT_EQ(CompressIndices(3, stream, sizeof stream, faces, nullptr, 3), 7u);
    EXPECT_THAT(std::vector(stream, stream + 7),
                ElementsAre(0x59, 0x3E, 0x11, 0x11, 0xAF, 0xFD, 0x31));
    uint32_t* back[3];
    uint32_t memory[9];
    DecompressIndices(3, stream, 7, back, nullptr, 3, memory);
    EXPECT_FALSE(back[1]);
    EXPECT_THAT(std::vector(memory, memory + 6), ElementsAre(1000, 1001, 1002, 1000, 1001, 1003));
}

TEST(IndexCompressor, KeepsFacesHoweverFarTheirCornersLie)
{
    std::vector<std::array<uint32_t, 3>> faces;
    std::vector<uint32_t*> lists, back(200);
    for (uint32_t i = 0; i < 200; ++i)
        faces.push_back({1000 + i * i, 9000 - i * i / 7, 5000 + i % 2 * i});
    for (auto& face : faces)
        lists.push_back(face.data());
    std::vector<uint8_t> stream(4000);
    const uint32_t length = CompressIndices(200, stream.data(), 4000, lists.data(), nullptr, 3);
    std::vector<std::array<uint32_t, 3>> memory(200);
    DecompressIndices(200, stream.data(), length, back.data(), nullptr, 3, memory[0].data());
    EXPECT_EQ(memory, faces);
}
