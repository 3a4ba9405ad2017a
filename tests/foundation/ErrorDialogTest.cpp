#include "GCore.h"
#include "VirtualDisplay.h"

#include <gtest/gtest.h>

// Without a sink of the host, a person reads errors in a dialog and closes it.
TEST(Error, IsShownInADialogWhereThereIsADisplay)
{
    ASSERT_TRUE(VirtualDisplay::Open());
    std::string title, text;
    VirtualDisplay::Later([&] {
        GList* const windows = gtk_window_list_toplevels();
        for (GList* window = windows; window; window = window->next) {
            if (!GTK_IS_MESSAGE_DIALOG(window->data))
                continue;
            title = gtk_window_get_title(GTK_WINDOW(window->data));
            char* shown;
            g_object_get(window->data, "text", &shown, nullptr);
            text = shown;
            g_free(shown);
            gtk_dialog_response(GTK_DIALOG(window->data), GTK_RESPONSE_OK);
        }
        g_list_free(windows);
    });
    _e3Error("100% of \xC3\xA9.png can't be read");
    EXPECT_EQ(title, "Grenwick code error");
    EXPECT_EQ(text, "100% of \xC3\xA9.png can't be read");
}
