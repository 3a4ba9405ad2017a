/*
 * Formats reports and takes them to one sink, at once or when the last pause has ended. The
 * variants of e3Error, the assertions and the graver messages meet in _e3Error, which drops,
 * queues or shows a text according to showing and pauses. That state is plain global data without
 * a lock, so it serves one thread at a time.
 */
#include "Foundation/E3GCError.h"

#include "common/Meanwhile.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCString.h"

#include <cstdio>
#include <cstring>
#include <cwchar>
#include <gtk/gtk.h>
#include <string>
#include <utility>
#include <vector>

namespace
{

void Print(const char* text) { fprintf(stderr, "%s\n", text); }

void ShowError(const char* text)
{
    if (!gdk_display_get_default()) {
        Print(text);
        return;
    }
    // The text goes in through %s, so that a percent sign in it is not read as a format.
    GtkWidget* box = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR,
                                            GTK_BUTTONS_OK, "%s", text);
    gtk_window_set_title(GTK_WINDOW(box), "Grenwick code error");
    gtk_dialog_run(GTK_DIALOG(box));
    gtk_widget_destroy(box);
}

E3ERRORSINK errorSink = ShowError;
bool showing = false;
int pauses = 0;
std::vector<std::string> waiting;

} // namespace

E3ERRORSINK e3SetErrorSink(E3ERRORSINK sink)
{
    return std::exchange(errorSink, sink ? sink : ShowError);
}

E3ERRORPAUSE::E3ERRORPAUSE() { ++pauses; }

E3ERRORPAUSE::~E3ERRORPAUSE()
{
    if (--pauses)
        return;
    // An exception that left the destructor would end the program. The texts are taken out of
    // waiting first, so the loop walks a list that nobody else can change.
    try {
        for (const std::string& text : std::exchange(waiting, {}))
            _e3Error(text.c_str());
    } catch (...) { // there may be no memory left to tell it
    }
}

int _e3Error(const char* text)
{
    if (showing)
        return 0;
    if (pauses) {
        waiting.push_back(text);
        return 0;
    }
    // The box runs an event loop of its own, from which engine code may be called and report
    // again. While the flag is up, such a report returns at the top.
    const Meanwhile isShown(showing, true);
    errorSink(text);
    return 0;
}

int _e3Error(const wchar_t* text) { return _e3Error(e3Narrow(text).c_str()); }

int e3Error(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    const std::string text = e3Format(format, args);
    va_end(args);
    return _e3Error(text.c_str());
}

int e3Error(const wchar_t* format, ...)
{
    va_list args;
    va_start(args, format);
    const std::wstring text = e3Format(format, args);
    va_end(args);
    return _e3Error(text.c_str());
}

int e3Message(const wchar_t* format, va_list args)
{
    constexpr int ERRORLEVEL = 1; // warnings lie above
    const std::wstring text = e3Format(format, args);
    const wchar_t* message = text.c_str();
    const int level = E3_CONTEXT::PreProcessMsgText(message);
    message += wcsspn(message, L" ");
    // A sink put in by a host gets warnings as well. With the usual one they go straight to
    // standard error, past showing and pauses.
    if (level <= ERRORLEVEL || errorSink != ShowError)
        return _e3Error(message);
    Print(e3Narrow(message).c_str()); // nobody has to answer it
    return 0;
}

void e3ASSERT(const char* file, int line, const char* comment)
{
    e3Error("Assertion failed in file %s [%d]\n%s", file, line, comment ? comment : "no comment");
}

void e3ASSERT(const char* comment, std::source_location place)
{
    const char* const path = place.file_name();
    // /a/b/Mesh.cpp is reported as Mesh.cpp.
    const char* const slash = strrchr(path, '/');
    e3ASSERT(slash ? slash + 1 : path, static_cast<int>(place.line()), comment);
}
