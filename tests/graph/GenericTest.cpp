#include "GCore.h"
#include "MessageLog.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TestControl.h"
#include "TestObject.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

e3_WORD Word(const void* value) { return reinterpret_cast<e3_WORD>(value); }

// The plainest named object there is.
class Named : public e3_GENERIC
{
public:
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return "test_named"; }
    e3_TYPE GetType() override { return e3_TYPE_ANY; }
};

class Generic : public testing::Test
{
protected:
    RunningEngine engine;
    MessageLog log;
    e3_PTR<Named> object{new Named};
};

TEST_F(Generic, KnowsItsClassInAnyCase)
{
    EXPECT_TRUE(object->IsTypeOf("E3_Generic"));
    EXPECT_TRUE(object->IsTypeOf("e3_refsource"));
    EXPECT_FALSE(object->IsTypeOf("e3_node"));
    EXPECT_TRUE(object->IsTypeOf(e3_TYPE_ANY));
    EXPECT_FALSE(object->IsTypeOf(e3_TYPE_OBJECT));
}

TEST_F(Generic, TellsListenersAboutNameAndFlags)
{
    log.Listen(object.get(), "o");
    object->SetNameW(L"abc");
    object->SetParam(e3_PARAM_FLAGS, 0x19, e3_VALUE_INT);
    object->SetParam(e3_PARAM_FLAGS, 0x19, e3_VALUE_INT);
    object->SetParam(e3_PARAM_SHOWHIDDEN, 1, e3_VALUE_BOOL);
    EXPECT_THAT(log.Take(),
                ElementsAre(MESSAGE{"o", e3_MSG_NAME, 0}, MESSAGE{"o", e3_MSG_FLAGS, 0x18},
                            MESSAGE{"o", e3_MSG_FLAGS, 0x19}));
    EXPECT_EQ(object->GetParam(e3_PARAM_SHOWHIDDEN, 0, e3_VALUE_BOOL), 1u);
    EXPECT_EQ(object->flags, 0x819u);
}

TEST_F(Generic, CollectsItsInfoText)
{
    object->SetParam(e3_PARAM_INFOA, Word("one"), e3_VALUE_STRINGA);
    object->SetParam(e3_PARAM_APPENDINFOW, Word(L" two"), e3_VALUE_STRINGW);
    object->SetParam(e3_PARAM_APPENDINFOA, Word(" three"), e3_VALUE_STRINGA);
    EXPECT_EQ(object->info.Compare(L"one two three"), 0);
}

TEST_F(Generic, KeepsOnlyCustomValues)
{
    struct {
        int id;
        bool kept;
    } const cases[] = {{-1, false},   {100, false}, {104, false},  {105, true},    {113, true},
                       {114, false},  {303, true},  {1999, false}, {2000, true},   {2004, true},
                       {2005, false}, {2006, true}, {2007, false}, {24575, false}, {24576, true}};
    EXPECT_EQ(object->GetParam(105, 7, e3_VALUE_INT), 7u);
    for (const auto& c : cases) {
        EXPECT_EQ(object->SetParam(c.id, 5, e3_VALUE_INT), c.kept) << c.id;
        EXPECT_EQ(object->GetParam(c.id, 0, e3_VALUE_INT), c.kept ? 5u : 0u) << c.id;
    }
}

TEST_F(Generic, HoldsOneControllerForEachProperty)
{
    const e3_PTR<TestControl> move(new TestControl), fade(new TestControl(e3_PROPERTIES(210)));
    log.Listen(object.get(), "o");
    for (TestControl* controller : {move.get(), fade.get()}) {
        controller->AddRef(); // the object takes this reference
        EXPECT_TRUE(object->AddController(controller));
    }
    EXPECT_EQ(object->AddController(e3_PROP_TRANSFORM), move.get()) << "it is there already";
    EXPECT_EQ(object->GetController(e3_PROPERTIES(210)), fade.get());
    EXPECT_EQ(move->attachments, 1u);

    EXPECT_TRUE(object->RemoveController(e3_PROP_TRANSFORM));
    EXPECT_FALSE(object->RemoveController(e3_PROP_TRANSFORM));
    EXPECT_FALSE(object->RemoveController(move.get()));
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"o", e3_MSG_CONTROLLERADDED, Word(move.get())},
                                        MESSAGE{"o", e3_MSG_CONTROLLERADDED, Word(fade.get())},
                                        MESSAGE{"o", e3_MSG_CONTROLLERREMOVING, Word(move.get())},
                                        MESSAGE{"o", e3_MSG_CONTROLLERREMOVED, Word(move.get())}));
    object.reset();
    for (TestControl* controller : {move.get(), fade.get()}) {
        EXPECT_EQ(controller->attachments, 0u);
        EXPECT_EQ(controller->AddRef(), 2);
        controller->Release();
    }
}

TEST_F(Generic, HasADisplayNameInBothWidths)
{
    char narrow[8];
    wchar_t wide[64];
    EXPECT_EQ(object->GetDisplayNameW(wide, 64), 46);
    EXPECT_STREQ(wide, L"e3_GENERIC::GetDisplayNameA is not implemented");
    EXPECT_EQ(object->GetDisplayNameA(nullptr, 8), 0);
    object->SetNameA("a long name");
    object->GetDisplayNameA(narrow, sizeof narrow);
    EXPECT_STREQ(narrow, "a long ");
}

TEST_F(Generic, SavesOnlyWhatItHas)
{
    const e3_PTR<e3_STREAM> plain = NewMemoryStream();
    object->flags |= e3_FLAG_SELECTED;
    EXPECT_EQ(object->Save(plain.get(), nullptr), 1);
    EXPECT_THAT(Bytes(plain.get()), ElementsAre(0, 0, 2, 0x18));

    const e3_PTR<e3_STREAM> stream = NewMemoryStream();
    object->flags = e3_FLAG_DEFAULT;
    object->objectId = 7;
    object->SetNameA("ab");
    object->Save(stream.get(), nullptr);
    EXPECT_THAT(Bytes(stream.get()), ElementsAre(0, 0, 0, 0x18,                       // flags
                                                 2, 2, 0, 0, 0, 10, 0, 0, 0, 7,       // id
                                                 1, 1, 0, 0, 0, 10, 0, 2, 'a', 'b')); // name
}

TEST_F(Generic, LoadsAndSkipsWhatItDoesNotKnow)
{
    const e3_PTR<e3_STREAM> stream = NewMemoryStream();
    const auto chunk = [&](uint16_t id, auto write) {
        stream->NewChunk(id);
        write();
        stream->CloseChunk();
    };
    chunk(0x100, [&] {
        stream->WriteLong(e3_FLAG_SELECTED | e3_FLAG_HIDDEN);
        chunk(0x203, [&] { stream->WriteLong(1); });
        chunk(0x202, [&] { stream->WriteLong(12); });
        chunk(0x201, [&] { stream->WriteLong(0x00026869); });
    });
    stream->Seek(0, e3_SEEK_START);
    stream->OpenChunk(nullptr);
    EXPECT_EQ(object->Load(stream.get(), nullptr), 1);
    EXPECT_EQ(object->flags, e3_FLAG_HIDDEN);
    EXPECT_EQ(object->objectId, 12u);
    EXPECT_EQ(object->info.Compare(L"hi"), 0);
}

TEST_F(Generic, KeepsItsCustomValuesThroughAStream)
{
    const e3_PTR<e3_STREAM> stream = NewMemoryStream();
    object->SetParam(0x7000, 5, e3_VALUE_INT);
    stream->NewChunk(0x100);
    object->Save(stream.get(), nullptr);
    stream->CloseChunk();

    // Reading back from the stream that wrote: its table holds the block itself.
    stream->Seek(0, e3_SEEK_START);
    stream->OpenChunk(nullptr);
    const e3_PTR<Named> loaded(new Named);
    loaded->Load(stream.get(), nullptr);
    EXPECT_EQ(loaded->params, object->params);
    EXPECT_EQ(loaded->GetParam(0x7000, 0, e3_VALUE_INT), 5u);
}

// A mesh between Convert and PostConvert must be found again, the latest first.
TEST(PayloadObject, AnswersNeutrallyWhatItDoesNotHave)
{
    class Inert : public e3_OBJECT
    {
    public:
        void DeleteThis() override { delete this; }
        const char* GetInterfaceName() override { return "test_inert"; }
        e3_TYPE GetType() override { return e3_TYPE_OBJECT; }
    };
    const e3_PTR<Inert> object(new Inert);
    BOX3D box;
    e3_CONVERT record;
    EXPECT_FALSE(object->GetBoundingBox(&box, nullptr, nullptr));
    EXPECT_FALSE(object->HitTest(nullptr, nullptr));
    EXPECT_EQ(object->EvaluateMesh(17, nullptr), nullptr);
    EXPECT_FALSE(object->Convert(&record, nullptr));
    EXPECT_FALSE(object->PostConvert(&record));
    EXPECT_FALSE(object->PostConvert(nullptr));
    EXPECT_EQ(object->UpdateGeometryCache(0, nullptr, nullptr, nullptr), E3_NOTIMPLEMENTED);
    EXPECT_EQ(object->GetPoint(3), POINT3D());
    EXPECT_TRUE(object->IsTypeOf("E3_OBJECT"));
    EXPECT_TRUE(object->IsTypeOf(e3_TYPE_OBJECT));
    EXPECT_FALSE(object->IsTypeOf(e3_TYPE_RENDERABLE));
}

} // namespace
