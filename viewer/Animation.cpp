// Playing the clips of a model. The host sets how they play; scripts know which there are.
#include "Commands.h"
#include "Viewer.h"

#include <algorithm>
#include <cstdio>

namespace
{

GtkWidget *bar, *slider, *clockText, *clips;
int loopMode = V4E_PLAY_LOOP;
bool isFilling = false;

std::string Clip(const std::string& member)
{
    const int chosen = std::max(0, gtk_combo_box_get_active(GTK_COMBO_BOX(clips)));
    return "scene.animations.getByIndex(" + std::to_string(chosen) + ")" + member;
}

void SetTime(double time)
{
    model->EvalJS(Wide(Clip(".currentTime = ") + ScriptNumber(time)).c_str());
    Redraw();
}

void SetPlaying(bool on)
{
    if (on && EvaluateNumber(Clip(".currentTime")) >= EvaluateNumber(Clip(".endTime")))
        SetTime(EvaluateNumber(Clip(".startTime")));
    V4CPlayState state;
    state.mode = !on                             ? V4E_PLAY_OFF
                 : loopMode == V4E_PLAY_PINGPONG ? V4E_PLAY_PINGPONG
                                                 : V4E_PLAY_LOOP;
    state.loopCount = loopMode == V4E_PLAY_OFF ? 1 : -1;
    model->SetParameter(V4E_PARAMETER_PLAYSTATE, &state);
}

bool IsPlaying()
{
    V4CPlayState state;
    model->GetParameter(V4E_PARAMETER_PLAYSTATE, &state, nullptr);
    return state.mode != V4E_PLAY_OFF;
}

// The clock stands while the slider is held.
gboolean SliderHeld(GtkWidget*, GdkEventButton* event, void*)
{
    static bool wasPlaying = false;
    if (event->type == GDK_BUTTON_PRESS)
        wasPlaying = IsChecked("play");
    else if (event->type != GDK_BUTTON_RELEASE)
        return FALSE;
    if (wasPlaying) {
        SetPlaying(event->type == GDK_BUTTON_RELEASE);
        SetCheck("play", event->type == GDK_BUTTON_RELEASE);
    }
    return FALSE;
}

} // namespace

void ShowTime()
{
    if (!gtk_widget_get_visible(bar))
        return;
    const double start = EvaluateNumber(Clip(".startTime")), end = EvaluateNumber(Clip(".endTime"));
    const double time = std::max(start, EvaluateNumber(Clip(".currentTime")));
    char text[60];
    std::snprintf(text, sizeof text, "%.1f of %.1f s", time - start, end - start);
    gtk_label_set_text(GTK_LABEL(clockText), text);
    if (end > start)
        gtk_range_set_range(GTK_RANGE(slider), start, end);
    gtk_range_set_value(GTK_RANGE(slider), time);
    if (IsChecked("play") && !IsPlaying()) { // it was the last loop
        SetCheck("play", false);
        SetTime(end); // where the runtime has left it
    }
}

void FillAnimation(bool isNew)
{
    const int chosen = isNew ? 0 : gtk_combo_box_get_active(GTK_COMBO_BOX(clips));
    isFilling = true;
    gtk_list_store_clear(GTK_LIST_STORE(gtk_combo_box_get_model(GTK_COMBO_BOX(clips))));
    const int count = int(EvaluateNumber("scene.animations.count"));
    int moving = count; // the chosen clip, or else the first that isn't empty
    for (int i = 0; i < count; ++i) {
        const std::string name =
            Evaluate("scene.animations.getByIndex(" + std::to_string(i) + ").name");
        if ((i == chosen || moving == count) &&
            EvaluateNumber("scene.animations.getByIndex(" + std::to_string(i) + ").length") > 0)
            moving = i;
        gtk_combo_box_text_append_text(GTK_COMBO_BOX_TEXT(clips),
                                       name.empty() ? "Clip" : name.c_str());
    }
    isFilling = false;
    gtk_combo_box_set_active(GTK_COMBO_BOX(clips), moving < count ? moving : 0); // it begins
    ShowWidget(clips, count > 1);
    ShowWidget(bar, moving < count);
    SetCheck("play", IsPlaying());
    ShowTime();
}

GtkWidget* MakeAnimation()
{
    bar = gtk_hbox_new(FALSE, 6);
    gtk_container_set_border_width(GTK_CONTAINER(bar), 4);
    slider = gtk_hscale_new_with_range(0, 1, 0.01);
    gtk_scale_set_draw_value(GTK_SCALE(slider), FALSE);
    g_signal_connect(slider, "change-value",
                     G_CALLBACK(+[](GtkRange*, GtkScrollType, double time, void*) {
                         SetTime(time);
                         return FALSE;
                     }),
                     nullptr);
    for (const char* signal : {"button-press-event", "button-release-event"})
        g_signal_connect(slider, signal, G_CALLBACK(SliderHeld), nullptr);
    clockText = gtk_label_new("");
    clips = gtk_combo_box_text_new();
    g_signal_connect(clips, "changed", G_CALLBACK(+[] {
                         if (isFilling || !model)
                             return;
                         model->EvalJS(Wide("scene.activateAnimation(" + Clip("") + ")").c_str());
                         Redraw();
                     }),
                     nullptr);
    gtk_box_pack_start(GTK_BOX(bar), MakeSwitch("play"), FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(bar), slider, TRUE, TRUE, 0);
    gtk_box_pack_start(GTK_BOX(bar), clockText, FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(bar), clips, FALSE, FALSE, 0);
    return Hidden(bar);
}

// --- Commands

void Play(const COMMAND&, bool on) { SetPlaying(on); }

void ChooseLoop(const COMMAND& command, bool)
{
    loopMode = command.value;
    if (IsChecked("play"))
        SetPlaying(true);
}
