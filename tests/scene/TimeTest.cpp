/*
 * Checks the time of a scene: playing clips, writing and reading times as text, moving animated
 * elements, and managing the clips to which keys belong. A controller with a fixed span of keys
 * stands in for real animation, and a scene that notes repaint requests shows what a change of
 * time would redraw. Elements get their controllers through Animate, a controller joins a clip
 * through AddRange, and the scene then works out spans and active ranges by asking the
 * controllers. The message log proves the order in which listeners are told.
 */
#include "MessageLog.h"
#include "Streams.h"
#include "TestControl.h"
#include "TestObject.h"

#include <cmath>
#include <gmock/gmock.h>
#include <vector>

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

namespace
{

// Messages carry pointers as plain words, so an expected pointer has to be converted in the same
// way before it is compared.
e3_WORD Word(const void* value) { return reinterpret_cast<e3_WORD>(value); }

// Has keys from first to last in each clip that it takes part in.
class KeyControl : public TestControl
{
public:
    KeyControl(float first, float last, uint32_t change = 0)
        : TestControl(e3_PROP_TRANSFORM, change), first(first), last(last)
    {
    }

    // A plain range is enough, because the span comes from the controller itself and not from
    // stored keys.
    e3_RANGE* NEW_INSTANCE() override { return new e3_RANGE; }
    // Returns false without touching start and end if the controller takes no part in the clip, so
    // that it can't widen a span it doesn't belong to.
    bool GetTimeRange(float& start, float& end, e3_MAINRANGE* range) override
    {
        if (!GetRange(range))
            return false;
        start = first;
        end = last;
        return true;
    }

    float first, last;
};

// Notes the flags of each repaint request instead of painting, so that a test can compare both
// their number and their content.
class SeenScene : public TSCENE3D
{
public:
    SeenScene() : TSCENE3D(nullptr) {}
    void UpdateScreen(uint32_t what, e3_VIEWPORT*) override { updates.push_back(what); }
    std::vector<uint32_t> updates;
};

class Time : public testing::Test
{
protected:
    // The time format is shared by the whole program, not held by a scene. It is put back to
    // frames so that a test doesn't depend on the one before.
    ~Time() override { e3SetTimeFormat(SHOWTIME_FRAMES); }

    // Returns the controller with its own type, so that a call can go straight on to AddRange.
    KeyControl* Animate(e3_GENERIC* element, KeyControl* controller)
    {
        element->AddController(controller);
        return controller;
    }

    // Declared before the scene and therefore destroyed after it, so that the log is still there
    // while the scene goes.
    MessageLog log;
    e3_PTR<SeenScene> scene{new SeenScene};
};

class Clips : public Time
{
};

} // namespace

TEST_F(Time, OfAClipStopsAtItsEndOrBeginsAgain)
{
    constexpr uint32_t LOOP = e3_MAINRANGE_LOOP;
    // With a loop, 1.9 + 0.5 = 2.4 passes the end by 0.4 and goes on at 0.4; backwards, 1.5 - 1 =
    // 0.5 lies 0.5 before the start and becomes 2.5. A step of 5 from 1 gives 6, a whole number of
    // rounds, and stops on the end, 2, not on the start. A clip without length stays where it is,
    // and one of almost no length must not upset the division. NAN marks a step so large that only
    // the bounds can be checked.
    const struct {
        float start, end, time, step;
        uint32_t flags;
        float then;
        bool isPlaying;
    } cases[] = {{0, 2, 1.0f, 0.5f, 0, 1.5f, true},    {0, 2, 1.9f, 0.5f, 0, 2, false},
                 {0, 2, 1.9f, 0.5f, LOOP, 0.4f, true}, {0, 2, 1, 5, LOOP, 2, true},
                 {1, 3, 1.5f, -1, 0, 1, false},        {1, 3, 1.5f, -1, LOOP, 2.5f, true},
                 {1, 1, 1, 1, LOOP, 1, true},          {0, 1e-30f, 0, 1, LOOP, 0, true},
                 {0, 2, 1, 1e30f, LOOP, NAN, true}};
    e3_MAINRANGE* const clip = scene->AddRange(L"walk");
    for (const auto& test : cases) {
        clip->start = test.start;
        clip->end = test.end;
        clip->time = test.time;
        // The playing flag is set anew for each case, because a clip that reaches its end without
        // a loop loses it.
        clip->flags = test.flags | e3_MAINRANGE_PLAYING;
        scene->PlayAnimation(test.step, 0);
        if (std::isnan(test.then)) // somewhere
            EXPECT_TRUE(clip->time >= test.start && clip->time <= test.end) << clip->time;
        else
            EXPECT_NEAR(clip->time, test.then, 1e-6) << test.time << " + " << test.step;
        EXPECT_EQ(static_cast<bool>(clip->flags & e3_MAINRANGE_PLAYING), test.isPlaying);
    }
    // With no clip playing, there is nothing to advance and the call says so.
    clip->flags = 0;
    EXPECT_FALSE(scene->PlayAnimation(1, 0));
}

TEST_F(Time, ReadsBackAsItIsWritten)
{
    // Rounding has to carry into the larger unit: 59.999 s becomes "1:0", not "0:60", and 0.99 s
    // at 30 frames per second is 29.7 frames, which rounds to a full second. Hundredths are
    // written without a leading zero, so 5.07 s is "0:5,7" and the 7 must be read back as 0.07. In
    // 75.2 s at 25 frames per second, the last 0.2 s are 5 frames.
    const struct {
        int mode;
        float rate, time;
        const char* text;
    } cases[] = {{SHOWTIME_FRAMES, 30, 1, "30"},
                 {SHOWTIME_FRAMES, 30, -1, "-30"},
                 {SHOWTIME_SECONDS, 30, 1.25f, "1.25"},
                 {SHOWTIME_MINUTES, 30, 75.25f, "1:15,25"},
                 {SHOWTIME_MINUTES, 30, 60, "1:0"},
                 {SHOWTIME_MINUTES, 30, 59.999f, "1:0"},
                 {SHOWTIME_MINUTES, 30, 5.07f, "0:5,7"},
                 {SHOWTIME_MINUTESFRAMES, 25, 75.2f, "1:15:5"},
                 {SHOWTIME_MINUTESFRAMES, 30, 59.99f, "1:0:0"},
                 {SHOWTIME_MINUTESFRAMES, 0.5f, 61, "1:1:0"},
                 {SHOWTIME_MINUTESFRAMES, 29.97f, 1200, "20:0:0"}};
    for (const auto& test : cases) {
        e3SetTimeFormat(static_cast<SHOWTIME>(test.mode));
        scene->SetFPS(test.rate);
        char text[256];
        scene->TimeToStringA(test.time, text);
        EXPECT_STREQ(text, test.text);
        // NAN fails the comparison below if the function returns true without setting the time.
        float time = NAN;
        EXPECT_TRUE(scene->StringToTimeW(e3Wide(text).c_str(), time)) << text;
        // Rounding may cost up to a hundredth: 59.99 s is written as "1:0:0" and comes back as 60,
        // so the tolerance lies just above 0.01.
        EXPECT_NEAR(time, test.time, 0.011) << text;
    }
}

TEST_F(Time, IsNotReadFromPartOfAText)
{
    // A text fails if one of its parts is missing, and also if the rate is 0, since frames then
    // have no length in seconds.
    const struct {
        int mode;
        float rate;
        const char* text;
    } cases[] = {{SHOWTIME_FRAMES, 0, "30"},          {SHOWTIME_FRAMES, 30, "x"},
                 {SHOWTIME_SECONDS, 30, ""},          {SHOWTIME_MINUTES, 30, "1"},
                 {SHOWTIME_MINUTES, 30, "1,5"},       {SHOWTIME_MINUTESFRAMES, 30, "0:1"},
                 {SHOWTIME_MINUTESFRAMES, 0, "0:1:2"}};
    for (const auto& test : cases) {
        e3SetTimeFormat(static_cast<SHOWTIME>(test.mode));
        scene->SetFPS(test.rate);
        // A failed call must leave the caller's value alone; 7 is not a result of these texts.
        float time = 7;
        EXPECT_FALSE(scene->StringToTimeA(test.text, time)) << test.text;
        EXPECT_EQ(time, 7);
    }
}

TEST_F(Time, MovesNodesAndMaterialsAndRepaintsWhatTheyChange)
{
    // The flags of all controllers are gathered into a single repaint. In the last case the clip
    // plane brings SCREEN_VIEWCHANGED, the material adds SCREEN_MATERIALS, and one request holds
    // both.
    const struct {
        uint32_t ofNode, ofMaterial, update;
    } cases[] = {
        {SCENE_CHANGE_OBJECT, 0, SCREEN_CHANGED},
        {SCENE_CHANGE_LIGHT, 0, SCREEN_CHANGED | SCREEN_OBJECTCOLORS},
        {SCENE_CHANGE_CLIPPLANE, SCENE_CHANGE_MATERIAL, SCREEN_VIEWCHANGED | SCREEN_MATERIALS}};
    auto* const move = Animate(scene->CreateChild(0, nullptr, nullptr), new KeyControl(0, 1));
    auto* const fade = Animate(scene->CreateMaterial(0), new KeyControl(0, 1));
    float time = 0;
    for (const auto& test : cases) {
        move->change = test.ofNode;
        fade->change = test.ofMaterial;
        scene->updates.clear();
        // The time grows with each case, because setting the same time again would change nothing.
        scene->SetTime(++time, 1);
        EXPECT_EQ(move->time, time);
        EXPECT_EQ(fade->time, time);
        EXPECT_THAT(scene->updates, ElementsAre(test.update));
    }
    log.Listen(scene.get(), "s");
    scene->updates.clear();
    // With 0 as the second argument the time moves without a repaint. The second call sets the
    // time that is already there, so listeners hear of it only once.
    scene->SetTime(9, 0);
    scene->SetTime(9, 0);
    EXPECT_EQ(scene->GetTime(), 9);
    EXPECT_THAT(scene->updates, IsEmpty());
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"s", e3_MSG_TIME, Word(&scene->time)}));
}

TEST_F(Time, HasARateBeforeThereIsAClip)
{
    EXPECT_EQ(scene->GetFPS(), 30);
    EXPECT_EQ(scene->GetAnimLength(), 0);
    // Setting an end doesn't create a clip, while setting a rate does: it makes the default one to
    // hold the value.
    scene->SetAnimEnd(5);
    EXPECT_EQ(scene->ranges, nullptr);
    scene->SetFPS(25);
    ASSERT_TRUE(scene->GetRange(L"Default"));
    EXPECT_EQ(scene->GetRange(L"Default")->fps, 25);
}

TEST_F(Clips, SpanTheKeysOfNodesObjectsAndMaterials)
{
    const e3_PTR<TestObject> object(new TestObject);
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(object.get());
    EXPECT_EQ(scene->Animatable(), 0);
    e3_MAINRANGE* const clip = scene->AddRange(L"walk");
    // The three spans in the clip are 2 to 3, 1 to 2 and 2 to 7, which together give 1 to 7 and a
    // length of 6. The node and its object count as 1 for Animatable, and the material raises it
    // to 2.
    Animate(node, new KeyControl(2, 3))->AddRange(clip);
    Animate(object.get(), new KeyControl(1, 2))->AddRange(clip);
    EXPECT_EQ(scene->Animatable(), 1);
    Animate(scene->CreateMaterial(0), new KeyControl(2, 7))->AddRange(clip);
    Animate(node, new KeyControl(0, 9)); // has no keys in the clip
    EXPECT_EQ(scene->Animatable(), 2);

    EXPECT_EQ(scene->GetAnimStart(), 1);
    EXPECT_EQ(scene->GetAnimEnd(), 7);
    EXPECT_EQ(scene->GetAnimLength(), 6);
    float start = -5, end = -6;
    // No controller has keys in this clip, so the call fails and both values stay as they were.
    EXPECT_FALSE(scene->GetTimeRange(start, end, scene->AddRange(L"rest")));
    EXPECT_EQ(start, -5);
    EXPECT_EQ(end, -6);
}

TEST_F(Clips, HaveNamesOfTheirOwn)
{
    e3_MAINRANGE* const walk = scene->AddRange(L"walk");
    // A known name leads to the existing clip, while a null name makes a new clip with a name that
    // isn't taken yet.
    EXPECT_EQ(scene->AddRange(L"walk"), walk);
    std::vector<e3_MAINRANGE*> unnamed;
    for (int i = 0; i < 3; ++i)
        unnamed.push_back(scene->AddRange(nullptr));
    ASSERT_EQ(scene->ranges->count, 4);
    // If two clips shared a name, the search would return the first one for both.
    for (e3_MAINRANGE* clip : unnamed)
        EXPECT_EQ(scene->GetRange(clip->name.GetBuffer()), clip);
}

TEST_F(Clips, TakeTheirKeysAlongWhenTheyAreDeleted)
{
    e3_MAINRANGE *const walk = scene->AddRange(L"walk"), *const run = scene->AddRange(L"run");
    auto* const move = Animate(scene->CreateChild(0, nullptr, nullptr), new KeyControl(0, 1));
    auto* const fade = Animate(scene->CreateMaterial(0), new KeyControl(0, 1));
    const e3_PTR<LIGHT3D> light(new LIGHT3D(scene));
    // The scene reaches the light only through a node, so this covers controllers of objects as
    // well as those of nodes and materials.
    scene->firstChild->SetObject(light);
    auto* const shine = Animate(light, new KeyControl(0, 1));
    for (KeyControl* controller : {move, fade, shine})
        for (e3_MAINRANGE* clip : {walk, run})
            controller->AddRange(clip);
    EXPECT_EQ(run->uses, 3u);
    // The first range that a controller gets becomes its active one; adding run afterwards doesn't
    // change that.
    EXPECT_EQ(move->activeRange, move->GetRange(walk)) << "the first one";

    EXPECT_TRUE(scene->ActivateRange(run));
    EXPECT_EQ(move->activeRange, move->GetRange(run));
    EXPECT_EQ(fade->activeRange, fade->GetRange(run));
    EXPECT_EQ(shine->activeRange, shine->GetRange(run));
    EXPECT_FALSE(scene->ActivateRange(nullptr));
    EXPECT_FALSE(scene->DelRange(walk)) << "the main range";

    log.Listen(scene.get(), "s");
    // The clip to be deleted is the active one, so the scene first activates the main range. Then
    // the deletion is announced, the three controllers drop their ranges one after the other with
    // two messages each, and the end is reported last.
    EXPECT_TRUE(scene->DelRange(run));
    std::vector<uint32_t> messages;
    for (const MESSAGE& message : log.Take())
        messages.push_back(message.message);
    EXPECT_THAT(messages, ElementsAre(e3_MSG_RANGEACTIVATING, e3_MSG_RANGEACTIVATED,
                                      e3_MSG_RANGEDELETING, e3_MSG_CONTROLRANGEDELETING,
                                      e3_MSG_CONTROLRANGEDELETED, e3_MSG_CONTROLRANGEDELETING,
                                      e3_MSG_CONTROLRANGEDELETED, e3_MSG_CONTROLRANGEDELETING,
                                      e3_MSG_CONTROLRANGEDELETED, e3_MSG_RANGEDELETED));
    EXPECT_EQ(scene->activeRange, walk);
    EXPECT_EQ(move->activeRange, move->GetRange(walk));
    EXPECT_EQ(move->ranges->count, 1);
    EXPECT_FALSE(scene->DelRange(run));
}

TEST_F(Clips, BeginWithADefaultOneForTheFirstKeys)
{
    auto* const move = Animate(scene->CreateChild(0, nullptr, nullptr), new KeyControl(0, 1));
    log.Listen(move, "c");
    // Without a clip, the keys go to the scene's default one, which is made on demand. A second
    // call finds the same keys and sends no message.
    e3_RANGE* const keys = move->AddRange(nullptr);
    ASSERT_TRUE(keys);
    EXPECT_EQ(keys->mainRange, scene->GetRange(L"Default"));
    EXPECT_EQ(move->AddRange(nullptr), keys);
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"c", e3_MSG_RANGEADDED, Word(keys)}));

    scene->firstChild->ActivateRange(nullptr);
    EXPECT_EQ(move->activeRange, nullptr) << "no clip: the keys rest";

    // When the last range goes, the list goes too, and the clip's count of uses falls back to 0.
    EXPECT_TRUE(move->DelRange(keys));
    EXPECT_EQ(move->activeRange, nullptr);
    EXPECT_EQ(move->ranges, nullptr);
    EXPECT_FALSE(move->ActivateRange(nullptr));
    EXPECT_EQ(scene->mainRange->uses, 0u);

    const e3_PTR<KeyControl> alone(new KeyControl(0, 1));
    // This controller belongs to no element, so there is no scene to supply a default clip; one
    // has to be given.
    EXPECT_EQ(alone->AddRange(nullptr), nullptr);
    alone->AddRange(scene->mainRange);
    scene.reset(); // the keys outlive it, with their clip
    EXPECT_EQ(alone->activeRange->mainRange->uses, 1u);
}

TEST_F(Clips, KeepWhatTheySave)
{
    const e3_PTR<e3_MAINRANGE> clip(new e3_MAINRANGE), loaded(new e3_MAINRANGE);
    // A start after the end marks a clip whose span hasn't been set.
    EXPECT_GT(clip->start, clip->end) << "not set";
    clip->name.Set(L"walk");
    clip->start = 1;
    clip->end = 2;
    clip->time = 1.5f;
    clip->flags = e3_MAINRANGE_LOOP;
    // The same object loads all four streams. The rate of 25 from the first pass must survive 0,
    // -1 and NAN, and so must the time of 1.5.
    for (const float rate : {25.0f, 0.0f, -1.0f, NAN}) {
        clip->fps = rate;
        clip->time = rate > 0 ? 1.5f : NAN;
        const e3_PTR<e3_STREAM> stream = NewMemoryStream();
        stream->NewChunk(1);
        EXPECT_EQ(clip->Save(stream.get(), nullptr), 1);
        stream->CloseChunk();
        // Reading begins at the chunk just written, so the stream has to be wound back first.
        stream->Seek(0, e3_SEEK_START);
        stream->OpenChunk(nullptr);
        EXPECT_EQ(loaded->Load(stream.get(), nullptr), 1);
        EXPECT_EQ(loaded->fps, 25) << "no frame has that length: " << rate;
    }
    const e3_PTR<e3_MAINRANGE> nameless(new e3_MAINRANGE);
    nameless->start = 0;
    nameless->end = 1;
    const e3_PTR<e3_STREAM> bytes = NewMemoryStream();
    // The stored form is compared byte by byte, because a change made to both Save and Load would
    // go unnoticed in a round trip but make existing files unreadable.
    nameless->Save(bytes.get(), nullptr);
    EXPECT_THAT(Bytes(bytes.get()),
                ElementsAreArray<uint8_t>({0x10, 0x01, 0, 0, 0, 0x16, 0, 0,    0,    0, 0x3F,
                                           0x80, 0,    0, 0, 0, 0,    0, 0x41, 0xF0, 0, 0,
                                           0x10, 0x02, 0, 0, 0, 0x0A, 0, 0,    0,    0}));

    EXPECT_EQ(loaded->name.Compare(L"walk"), 0);
    EXPECT_EQ(loaded->secondText.Length(), 0);
    EXPECT_EQ(loaded->start, 1);
    EXPECT_EQ(loaded->end, 2);
    EXPECT_EQ(loaded->time, 1.5f);
    EXPECT_EQ(loaded->flags, e3_MAINRANGE_LOOP);
}
