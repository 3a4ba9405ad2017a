// The window: menus and tool bar from the table of commands, the panes, and what keys do.
#include "Commands.h"
#include "Icons.h"
#include "Viewer.h"

#include <cstring>
#include <gdk/gdkkeysyms.h>
#include <map>

namespace
{

GtkWidget *window, *scriptMenu, *bar, *notice, *noticeText, *pages, *status;
std::map<std::string, GtkAction*> actions; // by the ids of their commands
bool isTicking = false;                    // commands are ticked, not run
bool isClosing = false;
std::string lastFolder; // where the next dialog begins; at first where the viewer was started

void Activated(GtkAction* action, const COMMAND* command)
{
    const bool on =
        !GTK_IS_TOGGLE_ACTION(action) || gtk_toggle_action_get_active(GTK_TOGGLE_ACTION(action));
    if (isTicking || IsBusy() || (command->kind == CHOICE && !on)) // the choice that ends
        return;
    if (!model && !command->always)
        return;
    if (command->hint)
        Tell(command->hint);
    command->run(*command, on);
}

// What belongs to an instance, and would be lost with the next model.
bool IsAboutShowing(const COMMAND& command)
{
    return command.run == DrawAs || command.run == ChooseLights || command.run == SwitchProperty ||
           command.run == ChooseSides || command.run == KeepUpright || command.run == ShowSection;
}

GtkAction* MakeAction(const COMMAND& command, GtkRadioAction*& group)
{
    const char* const icon = gtk_icon_factory_lookup_default(command.id) ? command.id : nullptr;
    if (command.kind == PUSH)
        return gtk_action_new(command.id, command.label, command.hint, icon);
    if (command.kind != CHOICE) {
        GtkToggleAction* const check =
            gtk_toggle_action_new(command.id, command.label, command.hint, icon);
        gtk_toggle_action_set_active(check, command.kind == CHECKED);
        return GTK_ACTION(check);
    }
    GtkRadioAction* const choice =
        gtk_radio_action_new(command.id, command.label, command.hint, icon, 0);
    if (group)
        gtk_radio_action_set_group(choice, gtk_radio_action_get_group(group));
    else
        gtk_toggle_action_set_active(GTK_TOGGLE_ACTION(choice), TRUE);
    group = choice;
    return GTK_ACTION(choice);
}

void SetKey(GtkAction* action, const char* text, GtkAccelGroup* keys)
{
    const std::string path = std::string("<Viewer>/") + gtk_action_get_name(action);
    guint key;
    GdkModifierType modifiers;
    gtk_accelerator_parse(text, &key, &modifiers);
    gtk_accel_map_add_entry(path.c_str(), key, modifiers);
    gtk_action_set_accel_path(action, path.c_str());
    gtk_action_set_accel_group(action, keys);
}

GtkWidget* Menu(std::map<std::string, GtkWidget*>& menus, const std::string& path)
{
    GtkWidget*& menu = menus[path];
    if (!menu) {
        const size_t cut = path.rfind('/');
        GtkWidget* const above = Menu(menus, cut == std::string::npos ? "" : path.substr(0, cut));
        GtkWidget* const item = gtk_menu_item_new_with_mnemonic(path.substr(cut + 1).c_str());
        gtk_menu_item_set_submenu(GTK_MENU_ITEM(item), menu = gtk_menu_new());
        gtk_menu_shell_append(GTK_MENU_SHELL(above), item);
    }
    return menu;
}

GtkWidget* MakeMenus()
{
    GtkAccelGroup* const keys = gtk_accel_group_new();
    gtk_window_add_accel_group(GTK_WINDOW(window), keys);
    std::map<std::string, GtkWidget*> menus{{"", gtk_menu_bar_new()}};
    std::map<std::string, GtkRadioAction*> groups;
    for (const COMMAND& command : commands) {
        GtkWidget* item;
        if (command.kind == LINE) {
            item = gtk_separator_menu_item_new();
        } else {
            GtkAction* const action = MakeAction(command, groups[command.menu]);
            SetKey(action, command.key, keys);
            g_signal_connect(action, "activate", G_CALLBACK(Activated),
                             const_cast<COMMAND*>(&command));
            actions[command.id] = action;
            item = gtk_action_create_menu_item(action);
        }
        GtkWidget* const menu = Menu(menus, command.menu);
        gtk_menu_shell_append(GTK_MENU_SHELL(menu), item);
        if (command.run == RunScript)
            scriptMenu = menu;
    }
    // While another program holds the mouse, GTK opens no menu by keys, but the hidden one would
    // take all input for ever.
    const auto freeInput = [](GtkWidget*, gboolean isFree) {
        GtkWidget* const taker = gtk_grab_get_current();
        if (!isFree && taker && !gtk_widget_get_mapped(taker))
            gtk_grab_remove(taker);
    };
    g_signal_connect(menus[""], "grab-notify", G_CALLBACK(+freeInput), nullptr);
    return menus[""];
}

GtkWidget* MakeToolBar()
{
    bar = gtk_toolbar_new();
    gtk_toolbar_set_style(GTK_TOOLBAR(bar), GTK_TOOLBAR_BOTH_HORIZ);
    for (const char* name : toolBar) {
        GtkToolItem* item = nullptr;
        if (name) {
            gtk_action_set_is_important(actions[name], TRUE); // its text stands beside it
            item = GTK_TOOL_ITEM(gtk_action_create_tool_item(actions[name]));
        } else {
            item = gtk_separator_tool_item_new();
        }
        gtk_toolbar_insert(GTK_TOOLBAR(bar), item, -1);
    }
    return bar;
}

GtkWidget* MakeNotice()
{
    notice = gtk_info_bar_new_with_buttons(GTK_STOCK_CLOSE, GTK_RESPONSE_CLOSE, nullptr);
    gtk_info_bar_set_message_type(GTK_INFO_BAR(notice), GTK_MESSAGE_WARNING);
    noticeText = gtk_label_new("");
    gtk_label_set_ellipsize(GTK_LABEL(noticeText), PANGO_ELLIPSIZE_END);
    gtk_container_add(GTK_CONTAINER(gtk_info_bar_get_content_area(GTK_INFO_BAR(notice))),
                      noticeText);
    g_signal_connect(notice, "response", G_CALLBACK(gtk_widget_hide), nullptr);
    return Hidden(notice);
}

GtkWidget* MakeEmptyPage()
{
    GtkWidget* const box = gtk_vbox_new(FALSE, 12);
    GtkWidget* const open = gtk_button_new_with_mnemonic("_Open a Model…");
    g_signal_connect(open, "clicked", G_CALLBACK(+[] { Choose("open"); }), nullptr);
    gtk_box_pack_start(GTK_BOX(box), gtk_label_new("Drop a 3D model here, or"), FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(box), open, FALSE, FALSE, 0);
    GtkWidget* const centre = gtk_alignment_new(0.5, 0.4, 0, 0);
    gtk_container_add(GTK_CONTAINER(centre), box);
    return centre;
}

GtkWidget* MakeModelPage()
{
    GtkWidget* const centre = gtk_vbox_new(FALSE, 0);
    gtk_box_pack_start(GTK_BOX(centre), MakeView(), TRUE, TRUE, 0);
    gtk_box_pack_start(GTK_BOX(centre), MakeSection(), FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(centre), MakeAnimation(), FALSE, FALSE, 0);
    GtkWidget* const right = gtk_vpaned_new();
    gtk_paned_pack1(GTK_PANED(right), centre, TRUE, TRUE);
    gtk_paned_pack2(GTK_PANED(right), MakeConsole(), FALSE, FALSE);
    GtkWidget* const page = gtk_hpaned_new();
    gtk_paned_pack1(GTK_PANED(page), MakeParts(), FALSE, FALSE); // only F9 hides it all
    gtk_paned_pack2(GTK_PANED(page), right, TRUE, FALSE);
    gtk_paned_set_position(GTK_PANED(page), 220);
    return page;
}

GtkWidget* MakePages()
{
    pages = gtk_notebook_new();
    gtk_notebook_set_show_tabs(GTK_NOTEBOOK(pages), FALSE);
    gtk_notebook_set_show_border(GTK_NOTEBOOK(pages), FALSE);
    gtk_notebook_append_page(GTK_NOTEBOOK(pages), MakeEmptyPage(), nullptr);
    gtk_notebook_append_page(GTK_NOTEBOOK(pages), MakeModelPage(), nullptr);
    return pages;
}

GtkWidget* MakeStatus()
{
    GtkWidget* const bar = gtk_hbox_new(FALSE, 6);
    gtk_widget_set_size_request(bar, -1, 36); // the same with and without the Stop button
    gtk_container_set_border_width(GTK_CONTAINER(bar), 3);
    status = gtk_label_new("");
    gtk_misc_set_alignment(GTK_MISC(status), 0, 0.5);
    gtk_label_set_ellipsize(GTK_LABEL(status), PANGO_ELLIPSIZE_END);
    gtk_box_pack_start(GTK_BOX(bar), status, TRUE, TRUE, 3);
    gtk_box_pack_start(GTK_BOX(bar), MakeProgress(), FALSE, FALSE, 0);
    return bar;
}

// GTK gives a key to the menus first. Here the focused widget comes first, so that commands can
// be single letters and the console can still be typed in. A grab doesn't hold back the menus'
// keys, so while a file is loaded or saved only Esc is left.
gboolean Key(GtkWidget*, GdkEventKey* event, void*)
{
    const bool isDown = event->type == GDK_KEY_PRESS;
    if (IsBusy()) {
        if (isDown && event->keyval == GDK_Escape)
            StopWork();
        return TRUE;
    }
    if (event->state & GDK_MOD1_MASK) // Alt opens menus: its letters are no others
        return FALSE;
    GtkWidget* const focus = gtk_window_get_focus(GTK_WINDOW(window));
    const bool isInView = GTK_IS_LAYOUT(focus);
    const bool isPlay = GTK_IS_TREE_VIEW(focus) && event->keyval == GDK_space; // Return fits a part
    if (!isInView && !isPlay && isDown && gtk_window_propagate_key_event(GTK_WINDOW(window), event))
        return TRUE;
    if (model && isDown && event->keyval == GDK_Escape)
        ChoosePart(nullptr);
    if (!isInView)
        return FALSE;
    if (ViewKey(event, isDown))
        return TRUE;
    const guint digit = event->keyval - GDK_KP_0; // the keypad's digits are other keys to GTK
    return isDown && digit < 10 &&
           gtk_accel_groups_activate(G_OBJECT(window), GDK_0 + digit,
                                     GdkModifierType(event->state & GDK_CONTROL_MASK));
}

gboolean Close(GtkWidget*, GdkEvent*, void*)
{
    isClosing = true;
    if (IsSaving())
        Tell("The window closes when the model is saved. Esc stops both.");
    else if (IsBusy()) // the work ends first
        StopWork();
    else if (gtk_main_level())
        gtk_main_quit();
    return TRUE;
}

void Dropped(GtkWidget*, GdkDragContext*, int, int, GtkSelectionData* data, guint, guint, void*)
{
    const auto open = [](void* uris) -> gboolean {
        std::vector<std::string> paths;
        for (char** uri = static_cast<char**>(uris); *uri; ++uri)
            if (char* const path = g_filename_from_uri(*uri, nullptr, nullptr)) {
                paths.push_back(path);
                g_free(path);
            }
        if (!gtk_grab_get_current()) // else a dialog asks about the shown model
            OpenFiles(paths);
        g_strfreev(static_cast<char**>(uris));
        return FALSE;
    };
    if (char** const uris = gtk_selection_data_get_uris(data))
        g_idle_add(open, uris); // later: the other program waits until this handler is done
}

// The desktop's theme may have no part for GTK 2, which then looks as it did in 1999.
void UseTheme()
{
    GtkSettings* const settings = gtk_settings_get_default();
    char* name;
    g_object_get(settings, "gtk-theme-name", &name, nullptr);
    const std::string theme = name;
    g_free(name);
    char* const folder = gtk_rc_get_theme_dir();
    const std::string file = folder + ("/" + theme) + "/gtk-2.0/gtkrc";
    g_free(folder);
    if (theme == "Raleigh" || !g_file_test(file.c_str(), G_FILE_TEST_EXISTS))
        gtk_settings_set_string_property(settings, "gtk-theme-name",
                                         theme.ends_with("dark") ? "Adwaita-dark" : "Adwaita",
                                         "viewer");
    // A click beside a slider's knob brings it there.
    gtk_settings_set_long_property(settings, "gtk-primary-button-warps-slider", TRUE, "viewer");
    // The clips open near the lower end of the screen, where a menu shows only the first one.
    gtk_rc_parse_string("style 'list' { GtkComboBox::appears-as-list = 1 }"
                        "class 'GtkComboBox' style 'list'");
}

} // namespace

void MakeWindow()
{
    UseTheme();
    window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_title(GTK_WINDOW(window), "Viewer");
    gtk_window_set_default_size(GTK_WINDOW(window), 1280, 800);
    gtk_widget_ensure_style(window);
    MakeIcons(gtk_widget_get_style(window)->fg[GTK_STATE_NORMAL]);

    GtkWidget* const all = gtk_vbox_new(FALSE, 0);
    gtk_box_pack_start(GTK_BOX(all), MakeMenus(), FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(all), MakeToolBar(), FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(all), MakeNotice(), FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(all), MakePages(), TRUE, TRUE, 0);
    gtk_box_pack_start(GTK_BOX(all), MakeStatus(), FALSE, FALSE, 0);
    gtk_container_add(GTK_CONTAINER(window), all);

    gtk_drag_dest_set(window, GTK_DEST_DEFAULT_ALL, nullptr, 0, GDK_ACTION_COPY);
    gtk_drag_dest_add_uri_targets(window);
    g_signal_connect(window, "drag-data-received", G_CALLBACK(Dropped), nullptr);
    g_signal_connect(window, "key-press-event", G_CALLBACK(Key), nullptr);
    g_signal_connect(window, "key-release-event", G_CALLBACK(Key), nullptr);
    g_signal_connect(window, "delete-event", G_CALLBACK(Close), nullptr);
    EnableCommands();
    gtk_widget_show_all(window);
}

bool IsClosing() { return isClosing; }
void StayOpen() { isClosing = false; }
void SetTitle(const std::string& text) { gtk_window_set_title(GTK_WINDOW(window), text.c_str()); }
void Tell(const std::string& text) { gtk_label_set_text(GTK_LABEL(status), text.c_str()); }

void TellTool()
{
    const char* hint = "The wheel zooms, the middle button pans."; // also with a script's tool
    for (const COMMAND& command : commands)
        if (command.run == ChooseTool && IsChecked(command.id))
            hint = command.hint;
    Tell(model ? hint : "");
}

void ShowWidget(GtkWidget* widget, bool on) { gtk_widget_set_visible(widget, on); }

void Complain(const std::string& text)
{
    TellTool(); // what the last line says of an earlier file would seem to belong to this
    gtk_label_set_text(GTK_LABEL(noticeText), text.c_str());
    gtk_widget_set_tooltip_text(noticeText, text.c_str()); // in a narrow window lines are cut off
    ShowWidget(notice, !text.empty());
}

void EnableCommands()
{
    for (const COMMAND& command : commands)
        if (command.kind != LINE)
            gtk_action_set_sensitive(actions[command.id], model || command.always);
    // What lies under the view stays visible until the first frame, which may take a while.
    gtk_notebook_set_current_page(GTK_NOTEBOOK(pages), model || IsBusy() ? 1 : 0);
}

void SetCheck(const char* id, bool on)
{
    isTicking = true;
    gtk_toggle_action_set_active(GTK_TOGGLE_ACTION(actions[id]), on);
    isTicking = false;
}

void RepeatChoices()
{
    for (const COMMAND& command : commands)
        if (IsAboutShowing(command) && (command.kind != CHOICE || IsChecked(command.id)))
            command.run(command, IsChecked(command.id));
}

bool IsChecked(const char* id)
{
    return gtk_toggle_action_get_active(GTK_TOGGLE_ACTION(actions[id]));
}

void Choose(const char* id)
{
    GtkAction* const action = actions[id];
    if (GTK_IS_RADIO_ACTION(action) && IsChecked(id)) { // GTK does nothing when it is chosen
        for (const COMMAND& command : commands)
            if (command.id == std::string(id))
                Activated(action, &command);
    } else {
        gtk_action_activate(action);
    }
}

bool IsOfKind(const std::string& name, const FILEKIND& kind)
{
    const size_t dot = name.rfind('.');
    char* const ending = g_ascii_strdown(dot == name.npos ? "" : name.c_str() + dot + 1, -1);
    const bool isOfKind = std::strstr(kind.endings, (std::string(" ") + ending + " ").c_str());
    g_free(ending);
    return isOfKind;
}

void BeginNextChoiceAt(const std::string& path)
{
    lastFolder = path.substr(0, path.rfind('/') + 1);
}

std::string ChooseFile(const char* title, const char* newName, const FILEKIND& kind)
{
    GtkWidget* const dialog = gtk_file_chooser_dialog_new(
        title, GTK_WINDOW(window),
        newName ? GTK_FILE_CHOOSER_ACTION_SAVE : GTK_FILE_CHOOSER_ACTION_OPEN, GTK_STOCK_CANCEL,
        GTK_RESPONSE_CANCEL, newName ? GTK_STOCK_SAVE : GTK_STOCK_OPEN, GTK_RESPONSE_ACCEPT,
        nullptr);
    gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT);
    gtk_file_chooser_set_do_overwrite_confirmation(GTK_FILE_CHOOSER(dialog), TRUE);
    gtk_file_chooser_set_current_folder(GTK_FILE_CHOOSER(dialog),
                                        lastFolder.empty() ? "." : lastFolder.c_str());
    const auto suggest = [&](const std::string& name) { // which needn't be UTF-8
        char* const shown = g_filename_display_name(name.c_str());
        gtk_file_chooser_set_current_name(GTK_FILE_CHOOSER(dialog), shown);
        g_free(shown);
    };
    if (newName)
        suggest(newName);
    const auto isShown = [](const GtkFileFilterInfo* file, void* kind) -> gboolean {
        return IsOfKind(file->display_name, *static_cast<const FILEKIND*>(kind));
    };
    GtkFileFilter* const known = gtk_file_filter_new();
    gtk_file_filter_set_name(known, kind.name);
    gtk_file_filter_add_custom(known, GTK_FILE_FILTER_DISPLAY_NAME, isShown,
                               const_cast<FILEKIND*>(&kind), nullptr);
    gtk_file_chooser_add_filter(GTK_FILE_CHOOSER(dialog), known);
    GtkFileFilter* const all = gtk_file_filter_new();
    gtk_file_filter_set_name(all, "All files");
    gtk_file_filter_add_pattern(all, "*");
    gtk_file_chooser_add_filter(GTK_FILE_CHOOSER(dialog), all);
    std::string path;
    while (gtk_dialog_run(GTK_DIALOG(dialog)) == GTK_RESPONSE_ACCEPT) {
        char* const chosen = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(dialog));
        path = chosen ? chosen : "";
        g_free(chosen);
        BeginNextChoiceAt(path);
        if (!newName || path.size() == lastFolder.size() || IsOfKind(path, kind))
            break;
        // It gets an ending, and the dialog asks again whether another file may be replaced.
        suggest(path + std::strrchr(newName, '.'));
        path.clear();
        const auto accept = [](void* dialog) -> gboolean {
            gtk_dialog_response(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT);
            return FALSE;
        };
        g_idle_add_full(G_PRIORITY_DEFAULT, accept, dialog, nullptr); // before frames, which go on
    }
    g_idle_remove_by_data(dialog); // somebody may have been quicker
    gtk_widget_destroy(dialog);
    return path;
}

GtkWidget* Hidden(GtkWidget* widget)
{
    gtk_widget_show_all(widget);
    gtk_widget_hide(widget);
    gtk_widget_set_no_show_all(widget, TRUE);
    return widget;
}

GtkWidget* MakeSwitch(const char* id)
{
    GtkWidget* const button = gtk_toggle_button_new();
    gtk_activatable_set_related_action(GTK_ACTIVATABLE(button), actions[id]);
    return button;
}

GtkWidget* Scrolled(GtkWidget* child)
{
    GtkWidget* const scrolled = gtk_scrolled_window_new(nullptr, nullptr);
    gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(scrolled), GTK_POLICY_AUTOMATIC,
                                   GTK_POLICY_AUTOMATIC);
    gtk_scrolled_window_set_shadow_type(GTK_SCROLLED_WINDOW(scrolled), GTK_SHADOW_IN);
    gtk_container_add(GTK_CONTAINER(scrolled), child);
    return scrolled;
}

// --- What scripts add

GtkWidget* AddMenuItem(GtkAction* action)
{
    GtkWidget* const item = gtk_action_create_menu_item(action);
    gtk_menu_shell_append(GTK_MENU_SHELL(scriptMenu), item);
    gtk_widget_show_all(item);
    return item;
}

GtkWidget* AddToolButton(GtkAction* action)
{
    if (GTK_IS_RADIO_ACTION(action)) // it ends the other tools
        gtk_radio_action_set_group(GTK_RADIO_ACTION(action),
                                   gtk_radio_action_get_group(GTK_RADIO_ACTION(actions["turn"])));
    gtk_action_set_is_important(action, TRUE); // its text is shown
    GtkWidget* const button = gtk_action_create_tool_item(action);
    gtk_toolbar_insert(GTK_TOOLBAR(bar), GTK_TOOL_ITEM(button), -1);
    gtk_widget_show_all(button);
    return button;
}

// --- Commands

void Quit(const COMMAND&, bool) { Close(nullptr, nullptr, nullptr); }

void ExplainKeys(const COMMAND&, bool)
{
    GtkWidget* const dialog = gtk_message_dialog_new(
        GTK_WINDOW(window), GTK_DIALOG_MODAL, GTK_MESSAGE_INFO, GTK_BUTTONS_CLOSE,
        "Drag: the chosen tool\nRight button or wheel: zoom\nMiddle button: pan\n"
        "Click: choose a part\nDouble click on a part's name: fit it, or look through a camera\n\n"
        "Arrow keys: turn\nShift and arrow keys: pan\n+ and -: zoom\n"
        "F6: next pane\nEsc: choose nothing\n\n"
        "While measuring:\nCtrl, Shift and drag: turn\nShift and drag: pan\n"
        "Click a text, then Delete: remove the measure\n\nAll other keys stand in the menus.");
    gtk_dialog_run(GTK_DIALOG(dialog));
    gtk_widget_destroy(dialog);
}
