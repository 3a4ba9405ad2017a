// Views when there is no memory left: what was asked for isn't done, and later frames are whole.
#include "ViewFixture.h"

#include <new>

namespace
{

bool hasMemory = true;
int grants = 0; // when there is none

// Also for what is made without exceptions.
void* Allocate(size_t size) noexcept
{
    return hasMemory || grants-- > 0 ? std::malloc(size) : nullptr;
}

} // namespace

void* operator new(size_t size)
{
    if (void* const block = Allocate(size))
        return block;
    throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return Allocate(size); }
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }
void operator delete(void* block, const std::nothrow_t&) noexcept { std::free(block); }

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
