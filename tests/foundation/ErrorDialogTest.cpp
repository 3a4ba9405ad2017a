#include "GCore.h"
#include "RunningEngine.h"
#include "VirtualDisplay.h"

#include <gtest/gtest.h>

namespace
{

struct DIALOG {
    std::string title, text;
};

// What a person reads in the dialog that a report opens, and closes; empty when it opens none.
DIALOG Read(const std::function<void()>& report)
{
    DIALOG dialog;
    VirtualDisplay::Later([&] {
        GList* const windows = gtk_window_list_toplevels();
        for (GList* window = windows; window; window = window->next) {
            if (!GTK_IS_MESSAGE_DIALOG(window->data))
                continue;
            dialog.title = gtk_window_get_title(GTK_WINDOW(window->data));
            char* shown;
            g_object_get(window->data, "text", &shown, nullptr);
            dialog.text = shown;
            g_free(shown);
            gtk_dialog_response(GTK_DIALOG(window->data), GTK_RESPONSE_OK);
        }
        g_list_free(windows);
    });
    report();
    while (gtk_events_pending())
        gtk_main_iteration();
    return dialog;
}

// Without a sink of the host, a person reads errors in a dialog and closes it.
TEST(Error, IsShownInADialogWhereThereIsADisplay)
{
    ASSERT_TRUE(VirtualDisplay::Open());
    const DIALOG dialog = Read([] { _e3Error("100% of \xC3\xA9.png can't be read"); });
    EXPECT_EQ(dialog.title, "Grenwick code error");
    EXPECT_EQ(dialog.text, "100% of \xC3\xA9.png can't be read");
}

// A host that shows a model without one of its pictures must not stand still, whenever that shows.
TEST(Error, WaitsForAnAnswerUnlikeAWarning)
{
    ASSERT_TRUE(VirtualDisplay::Open());
    const RunningEngine engine;
    EXPECT_EQ(Read([] { api->Message(L"error: no model"); }).text, "no model");
    EXPECT_EQ(Read([] { api->Message(L"warning: no picture"); }).text, "");
    EXPECT_EQ(Read([] {
                  const E3ERRORPAUSE frame;
                  api->Message(L"warning: no picture");
              }).text,
              "");
}

} // namespace
