// What scripts add to the window: items in their menu, and buttons in the tool bar, which they can
// also choose.
#include "Commands.h"
#include "Viewer.h"

#include <map>

namespace
{

struct ADDED {
    GtkAction* action;
    GtkWidget* widget;
};
std::map<std::wstring, ADDED> items, buttons;
bool isSetting = false; // a script ticks an item itself

void Remove(std::map<std::wstring, ADDED>& from, const std::wstring& name)
{
    const auto found = from.find(name);
    if (found == from.end())
        return;
    const ADDED added = found->second;
    from.erase(found);
    const bool isTool = GTK_IS_RADIO_ACTION(added.action);
    const bool isCurrent = isTool && gtk_toggle_action_get_active(GTK_TOGGLE_ACTION(added.action));
    if (isTool) // it may be this tool's own event, which would hold it in its group
        gtk_radio_action_set_group(GTK_RADIO_ACTION(added.action), nullptr);
    gtk_widget_destroy(added.widget);
    g_object_unref(added.action);
    if (isCurrent)
        Choose("turn");
}

bool IsOn(GtkAction* action)
{
    return GTK_IS_TOGGLE_ACTION(action) && gtk_toggle_action_get_active(GTK_TOGGLE_ACTION(action));
}

void ItemChosen(GtkAction* action, void*)
{
    const std::wstring name = Wide(gtk_action_get_name(action));
    if (!isSetting)
        model->MenuEvent(name.c_str(), IsOn(action));
    RefreshParts();
    Redraw();
}

void ButtonPressed(GtkAction* action, void*)
{
    const std::wstring name = Wide(gtk_action_get_name(action));
    const bool isTool = GTK_IS_RADIO_ACTION(action);
    if (isTool && !IsOn(action)) // it gives way to another tool
        return;
    TellTool();
    model->ToolEvent(name.c_str(), isTool ? V4E_BUTTON_TOOL : V4E_BUTTON_PUSH);
    RefreshParts();
    Redraw();
}

bool CheckItem(const wchar_t*, const wchar_t* name, bool checked, void*)
{
    const auto found = items.find(name);
    if (found == items.end() || !GTK_IS_TOGGLE_ACTION(found->second.action))
        return false;
    isSetting = true;
    gtk_toggle_action_set_active(GTK_TOGGLE_ACTION(found->second.action), checked);
    isSetting = false;
    return true;
}

bool ChangeItem(bool add, const wchar_t*, const wchar_t* name, const wchar_t* label,
                const wchar_t* type, bool checked, void*)
{
    Remove(items, name);
    if (!add)
        return true;
    const std::string id = Narrow(name), text = *label ? Narrow(label) : id;
    GtkAction* const action =
        std::wstring(type) == L"checked"
            ? GTK_ACTION(gtk_toggle_action_new(id.c_str(), text.c_str(), nullptr, nullptr))
            : gtk_action_new(id.c_str(), text.c_str(), nullptr, nullptr);
    items[name] = {action, AddMenuItem(action)};
    CheckItem(nullptr, name, checked, nullptr);
    g_signal_connect(action, "activate", G_CALLBACK(ItemChosen), nullptr);
    return true;
}

bool ChangeButton(bool add, const wchar_t*, const wchar_t* name, const wchar_t* label,
                  const wchar_t* type, long, void*)
{
    Remove(buttons, name);
    if (!add)
        return true;
    const std::string id = Narrow(name), text = *label ? Narrow(label) : id;
    GtkAction* const action =
        std::wstring(type) == L"push button"
            ? gtk_action_new(id.c_str(), text.c_str(), nullptr, nullptr)
            : GTK_ACTION(gtk_radio_action_new(id.c_str(), text.c_str(), nullptr, nullptr, 0));
    buttons[name] = {action, AddToolButton(action)};
    g_signal_connect(action, "activate", G_CALLBACK(ButtonPressed), nullptr);
    return true;
}

bool ChooseToolByName(const wchar_t* name, void*)
{
    for (const COMMAND& command : commands)
        if (command.run == ChooseTool && std::wstring(command.name) == name)
            return Choose(command.id), true;
    const auto found = buttons.find(name);
    if (found == buttons.end())
        return false;
    gtk_action_activate(found->second.action);
    return true;
}

} // namespace

void SetScriptHandlers(V4CRuntimeInstance* instance)
{
    instance->SetApplicationCurrentToolHandler(ChooseToolByName, nullptr);
    instance->SetApplicationMenuItemHandler(ChangeItem, nullptr);
    instance->SetApplicationMenuItemCheckedHandler(CheckItem, nullptr);
    instance->SetApplicationToolButtonHandler(ChangeButton, nullptr);
}

void RemoveAdded()
{
    while (!items.empty())
        Remove(items, items.begin()->first);
    while (!buttons.empty())
        Remove(buttons, buttons.begin()->first);
}

void EndScripts(const COMMAND&, bool)
{
    RemoveAdded();
    model->ResetScriptEngine();
    model->EnableDefaultNavigation(); // it was a script, too
    Choose("turn");
}
