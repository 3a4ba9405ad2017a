// A line for scripts, and what they print.
#include "Commands.h"
#include "Viewer.h"

#include <cstring>
#include <gdk/gdkkeysyms.h>
#include <vector>

namespace
{

GtkWidget *console, *output, *input;
std::vector<std::string> history;
size_t recalled = 0;

// A text that this program hands to scripts.
class HostText : public V4CRuntimeScriptVariant
{
public:
    explicit HostText(std::string text) : text(std::move(text)) {}
    int AddRef() override { return ++references; }
    int Release() override
    {
        const int left = --references;
        if (!left)
            delete this;
        return left;
    }
    int GetType() override { return V4E_SCRIPT_STRING; }
    bool GetBool() override { return !text.empty(); }
    double GetDouble() override { return g_ascii_strtod(text.c_str(), nullptr); }
    int GetString(char* buffer) override
    {
        if (buffer)
            std::strcpy(buffer, text.c_str());
        return int(text.size());
    }
    int Get(const char*, V4CRuntimeScriptVariant**) override { return 1; }
    int Put(const char*, V4CRuntimeScriptVariant*) override { return 1; }
    int Invoke(V4CRuntimeScriptVariant*, unsigned long, V4CRuntimeScriptVariant**,
               V4CRuntimeScriptVariant**) override
    {
        return 1;
    }
    bool IsKeloObject() override { return false; }

private:
    const std::string text;
    int references = 1;
};

// The value that a script ends with, with a reference, or null. EvalJS would give none.
V4CRuntimeScriptVariant* Run(const std::string& script)
{
    V4CRuntimeScriptVariant *eval = nullptr, *result = nullptr;
    V4CRuntimeScriptVariant* const global = model ? model->GetGlobalScriptContext() : nullptr;
    if (!global)
        return nullptr;
    if (global->Get("eval", &eval) == 0 && eval) {
        V4CRuntimeScriptVariant* text = new HostText(script);
        if (eval->Invoke(global, 1, &text, &result) != 0)
            result = nullptr;
        text->Release();
        eval->Release();
    }
    global->Release();
    return result;
}

void Enter(GtkEntry* entry, void*)
{
    const std::string text = gtk_entry_get_text(entry);
    if (text.empty() || !model)
        return;
    history.push_back(text);
    recalled = history.size();
    Print("> " + text);
    gtk_entry_set_text(entry, "");
    if (const std::string value = Evaluate(text); !value.empty())
        Print(value);
    RefreshParts();
    Redraw();
}

// A script may print a million lines a second. They are shown together when it pauses, and of very
// many only the last.
constexpr int MOSTLINES = 20'000;
constexpr size_t MOSTBYTES = 500'000; // at once
std::string printed;

gboolean ShowLastLine(void*)
{
    GtkTextBuffer* const buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(output));
    gtk_text_view_scroll_mark_onscreen(GTK_TEXT_VIEW(output), gtk_text_buffer_get_insert(buffer));
    return FALSE;
}

gboolean ShowPrinted(void*)
{
    GtkTextBuffer* const buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(output));
    GtkTextIter start, end;
    gtk_text_buffer_get_end_iter(buffer, &end);
    gtk_text_buffer_insert(buffer, &end, printed.c_str(), -1);
    printed.clear();
    if (const int extra = gtk_text_buffer_get_line_count(buffer) - MOSTLINES; extra > 0) {
        gtk_text_buffer_get_start_iter(buffer, &start);
        gtk_text_buffer_get_iter_at_line(buffer, &end, extra);
        gtk_text_buffer_delete(buffer, &start, &end);
    }
    gtk_text_buffer_get_end_iter(buffer, &end);
    gtk_text_buffer_place_cursor(buffer, &end);
    return ShowLastLine(nullptr);
}

gboolean Recall(GtkEntry* entry, GdkEventKey* event, void*)
{
    if (event->keyval != GDK_Up && event->keyval != GDK_Down)
        return FALSE;
    if (event->keyval == GDK_Up && recalled > 0)
        --recalled;
    if (event->keyval == GDK_Down && recalled < history.size())
        ++recalled;
    gtk_entry_set_text(entry, recalled < history.size() ? history[recalled].c_str() : "");
    gtk_editable_set_position(GTK_EDITABLE(entry), -1);
    return TRUE;
}

} // namespace

std::string Evaluate(const std::string& script)
{
    V4CRuntimeScriptVariant* const value = Run(script);
    if (!value)
        return "";
    std::string text(size_t(value->GetString(nullptr)) + 1, '\0');
    value->GetString(text.data());
    text.resize(std::strlen(text.c_str()));
    value->Release();
    return text;
}

double EvaluateNumber(const std::string& script)
{
    V4CRuntimeScriptVariant* const value = Run(script);
    const double number = value && value->GetType() == V4E_SCRIPT_NUMBER ? value->GetDouble() : 0;
    if (value)
        value->Release();
    return number;
}

// Most texts bring the end of their line along.
void Print(std::string text)
{
    if (text.ends_with('\n'))
        text.pop_back();
    if (!output) {
        g_printerr("%s\n", text.c_str());
        return;
    }
    char* const valid =
        g_utf8_validate(text.c_str(), -1, nullptr)
            ? g_strdup(text.c_str())
            : g_convert(text.c_str(), -1, "UTF-8", "ISO-8859-1", nullptr, nullptr, nullptr);
    if (printed.empty())
        g_idle_add_full(G_PRIORITY_HIGH_IDLE, ShowPrinted, nullptr, nullptr);
    printed += valid + std::string("\n");
    g_free(valid);
    if (printed.size() > 2 * MOSTBYTES)
        if (const size_t line = printed.find('\n', printed.size() - MOSTBYTES) + 1;
            line < printed.size()) // else it is a single one
            printed.erase(0, line);
}

GtkWidget* MakeConsole()
{
    output = gtk_text_view_new();
    gtk_text_view_set_editable(GTK_TEXT_VIEW(output), FALSE);
    gtk_text_view_set_wrap_mode(GTK_TEXT_VIEW(output), GTK_WRAP_WORD_CHAR);
    input = gtk_entry_new();
    PangoFontDescription* const font = pango_font_description_from_string("Monospace 9");
    gtk_widget_modify_font(output, font);
    gtk_widget_modify_font(input, font);
    pango_font_description_free(font);
    g_signal_connect(input, "activate", G_CALLBACK(Enter), nullptr);
    g_signal_connect(input, "key-press-event", G_CALLBACK(Recall), nullptr);
    console = gtk_vbox_new(FALSE, 2);
    gtk_widget_set_size_request(console, -1, 120);
    gtk_box_pack_start(GTK_BOX(console), Scrolled(output), TRUE, TRUE, 0);
    gtk_box_pack_start(GTK_BOX(console), input, FALSE, FALSE, 0);
    return Hidden(console);
}

void ShowConsole(const COMMAND&, bool on)
{
    ShowWidget(console, on);
    if (on) {
        g_idle_add(ShowLastLine, nullptr); // once it has its size: a hidden text doesn't scroll
        gtk_widget_grab_focus(input);
    } else {
        FocusView();
    }
}
