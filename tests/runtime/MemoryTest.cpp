// Views when there is no memory left: what was asked for isn't done, and later frames are whole.
#include "EndingMemory.h"
#include "ViewFixture.h"

// What is half made when memory ends may be lost. Without the sanitizers these don't exist.
extern "C" [[gnu::weak]] void __lsan_disable();
extern "C" [[gnu::weak]] void __lsan_enable();

TEST_F(View, OutlivesTheEndOfMemory)
{
    AddCube();
    GtkWidget* const content = gtk_event_box_new();
    GtkWidget* const window = NewWindow(content);
    ASSERT_TRUE(Show(content));
    V4CCrossSectionInfo section;
    uint32_t pixel;
    V4CPixelBuffer picture{1, 1, 4, &pixel};
    const std::function<void()> actions[] = {
        [&] {
            section.on = !section.on;
            (*host)->SetParameter(V4E_PARAMETER_CROSSSECTION, &section);
            (*host)->Render();
        },
        [&] { (*host)->SetSpriteFromPixelBuffer(const_cast<char*>("picture"), picture); },
        [] {
            V4CRuntimeInstance* const other = V4CCreateInstanceRT();
            if (other)
                other->SetApplicationDebugPrintHandler([](const wchar_t*, void*) {}, nullptr);
            if (other && other->Init(V4E_RUNTIME_PLAYBACK))
                other->Render();
            V4CRetireInstanceRT(other);
        },
    };
    for (const auto& action : actions) {
        bool hasFailed = true;
        for (int granted = 0; hasFailed; ++granted) {
            if (__lsan_disable)
                __lsan_disable();
            grants = granted;
            hasMemory = false;
            action();
            hasMemory = true;
            if (__lsan_enable)
                __lsan_enable();
            hasFailed = grants < 0;
            (*host)->Render();
        }
    }
    EXPECT_GT(Colors(content), 1u);
    gtk_widget_destroy(window);
    host.reset();
    EXPECT_FALSE(api) << "the engine ends with its last view";
}
