// The tree of parts. A row keeps the node's handle and asks the runtime for all else.
#include "Commands.h"
#include "Viewer.h"

#include <algorithm>
#include <cmath>
#include <gdk/gdkkeysyms.h>
#include <iterator>
#include <sstream>
#include <unordered_map>
#include <vector>

namespace
{

GtkWidget *side, *searchLine, *tree, *details;
struct PART {
    std::string name; // as it is searched for
    bool isFound;     // or encloses what is found: the tree has a row for it
    GtkTreeIter row;
};
std::vector<void*> shownNodes; // as the runtime listed them when the tree was filled
std::unordered_map<void*, PART> parts;
bool areNamesKnown = false; // scripts may change them
bool isFilling = false;
constexpr char NODETAILS[] = "\n\n\n"; // as high as the details, so that the tree keeps its size

int GetInt(void* node, V4ENodeParam param)
{
    int value = 0;
    return model->GetNodeParam(node, param, &value) == 0 ? value : 0;
}

void SetInt(void* node, V4ENodeParam param, int value, bool recursive)
{
    model->SetNodeParam(node, param, &value, recursive);
    gtk_widget_queue_draw(tree);
    Redraw();
}

std::string NameOf(void* node)
{
    wchar_t name[256] = {};
    model->GetNodeParam(node, V4E_NODE_WIDENAME, name);
    return *name ? Narrow(name) : "(no name)";
}

std::vector<void*> ListNodes()
{
    std::vector<void*> nodes(size_t(model->GetNumNodes()));
    for (size_t i = 0; i < nodes.size(); ++i)
        nodes[i] = model->GetNthNode(long(i));
    return nodes;
}

std::string Folded(const std::string& text)
{
    char* const folded = g_utf8_casefold(text.c_str(), -1);
    const std::string copy = folded;
    g_free(folded);
    return copy;
}

void ReadParts()
{
    std::vector<void*> nodes = ListNodes();
    if (areNamesKnown && nodes == shownNodes)
        return;
    shownNodes = std::move(nodes);
    areNamesKnown = true;
    parts.clear();
    parts.reserve(shownNodes.size());
    for (void* node : shownNodes)
        parts[node].name = Folded(NameOf(node));
}

// The parts whose names contain all words that are searched for, and what encloses them.
size_t FindParts()
{
    std::istringstream text(Folded(gtk_entry_get_text(GTK_ENTRY(searchLine))));
    const std::vector<std::string> words{std::istream_iterator<std::string>(text), {}};
    for (auto& [node, part] : parts)
        part.isFound = words.empty();
    size_t count = words.empty() ? parts.size() : 0;
    for (const auto& [node, part] : parts) {
        const auto isInName = [&name = part.name](const std::string& word) {
            return name.find(word) != std::string::npos;
        };
        if (part.isFound || !std::ranges::all_of(words, isInName))
            continue;
        for (auto each = parts.find(node); each != parts.end() && !each->second.isFound;
             each = parts.find(model->GetParent(each->first))) {
            each->second.isFound = true;
            ++count;
        }
    }
    return count;
}

void* NodeAt(GtkTreeModel* rows, GtkTreeIter* row)
{
    void* node;
    gtk_tree_model_get(rows, row, 0, &node, -1);
    return node;
}

// --- The cells

void DrawPart(GtkTreeViewColumn*, GtkCellRenderer* cell, GtkTreeModel* rows, GtkTreeIter* row,
              void*)
{
    void* const node = NodeAt(rows, row);
    const bool isVisible = GetInt(node, V4E_NODE_VISIBLE);
    if (GTK_IS_CELL_RENDERER_TOGGLE(cell))
        g_object_set(cell, "active", isVisible, nullptr);
    else
        g_object_set(cell, "text", NameOf(node).c_str(), "foreground-gdk",
                     &gtk_widget_get_style(tree)->text_aa[GTK_STATE_NORMAL], "foreground-set",
                     !isVisible, nullptr);
}

// A name that the pane cuts off.
gboolean ShowName(GtkWidget*, int x, int y, gboolean byKeys, GtkTooltip* tip, void*)
{
    constexpr int TICK = 24;
    auto* const view = GTK_TREE_VIEW(tree);
    GtkTreeModel* rows;
    GtkTreePath* path;
    GtkTreeIter row;
    if (!gtk_tree_view_get_tooltip_context(view, &x, &y, byKeys, &rows, &path, &row))
        return FALSE;
    const std::string name = NameOf(NodeAt(rows, &row));
    GdkRectangle cell, shown;
    gtk_tree_view_get_cell_area(view, path, gtk_tree_view_get_column(view, 0), &cell);
    gtk_tree_view_get_visible_rect(view, &shown);
    gtk_tree_path_free(path);
    PangoLayout* const text = gtk_widget_create_pango_layout(tree, name.c_str());
    int width;
    pango_layout_get_pixel_size(text, &width, nullptr);
    g_object_unref(text);
    gtk_tooltip_set_text(tip, name.c_str());
    return cell.x + TICK + width > shown.x + shown.width;
}

void PartTicked(GtkCellRendererToggle*, char* path, void*)
{
    GtkTreeModel* const rows = gtk_tree_view_get_model(GTK_TREE_VIEW(tree));
    GtkTreeIter row;
    gtk_tree_model_get_iter_from_string(rows, &row, path);
    void* const node = NodeAt(rows, &row);
    SetInt(node, V4E_NODE_VISIBLE, !GetInt(node, V4E_NODE_VISIBLE), true);
}

int CountFaces(void* top)
{
    int faces = 0;
    for (std::vector<void*> open{top}; !open.empty();) {
        void* const node = open.back();
        open.pop_back();
        faces += GetInt(node, V4E_NODE_FACECOUNT);
        for (long i = model->GetNumChildren(node); i-- > 0;)
            open.push_back(model->GetNthChild(node, i));
    }
    return faces;
}

// What it is made of, or nothing.
std::string MaterialOf(void* part)
{
    const size_t number = std::ranges::find(shownNodes, part) - shownNodes.begin();
    return Evaluate("(function (part) { return part.material ? part.material.name : '' })"
                    "(scene.nodes.getByIndex(" +
                    std::to_string(number) + "))");
}

// Letters are mostly narrower.
int GetDigitWidth()
{
    PangoFontMetrics* const metrics = pango_context_get_metrics(
        gtk_widget_get_pango_context(tree), gtk_widget_get_style(tree)->font_desc, nullptr);
    const int width = PANGO_PIXELS_CEIL(pango_font_metrics_get_approximate_digit_width(metrics));
    pango_font_metrics_unref(metrics);
    return width;
}

void FillTree()
{
    isFilling = true;
    ReadParts();
    const size_t count = FindParts();
    GtkTreeStore* const rows = gtk_tree_store_new(1, G_TYPE_POINTER);
    struct OPEN {
        void* node;
        GtkTreeIter* row;
        int level;
    };
    std::vector<OPEN> open{{model->GetSceneRoot(), nullptr, 0}};
    // GTK would measure the name of every row to find out how wide the column is.
    constexpr int TICK = 40, INDENT = 20;
    const int letter = GetDigitWidth();
    int width = 1;
    while (!open.empty()) {
        const OPEN above = open.back();
        open.pop_back();
        // The last part comes first, since GTK walks over all that stand before a new row.
        for (long i = model->GetNumChildrenFiltered(above.node, V4E_FILTER_ANY); i-- > 0;) {
            void* const node = model->GetNthChildFiltered(above.node, i, V4E_FILTER_ANY);
            const auto part = parts.find(node);
            if (part == parts.end() || !part->second.isFound)
                continue;
            GtkTreeIter& row = part->second.row;
            gtk_tree_store_insert_with_values(rows, &row, above.row, 0, 0, node, -1);
            width = std::max(width,
                             TICK + INDENT * above.level + letter * int(part->second.name.size()));
            open.push_back({node, &row, above.level + 1});
        }
    }
    auto* const view = GTK_TREE_VIEW(tree);
    gtk_tree_view_column_set_fixed_width(gtk_tree_view_get_column(view, 0), width);
    gtk_tree_view_set_model(view, GTK_TREE_MODEL(rows));
    g_object_unref(rows);
    gtk_tree_view_scroll_to_point(view, 0, 0);
    GtkTreePath* const first = gtk_tree_path_new_first();
    if (count < 1000)
        gtk_tree_view_expand_all(view);
    else
        gtk_tree_view_expand_row(view, first, FALSE);
    gtk_tree_path_free(first);
    isFilling = false;
}

void PartChosen(GtkTreeSelection*, void*)
{
    if (isFilling || !model)
        return;
    int off = 0;
    model->SetNodeParam(model->GetSceneRoot(), V4E_NODE_SELECTED, &off, true);
    if (void* const part = ChosenPart())
        SetInt(part, V4E_NODE_SELECTED, 1, false);
    ShowDetails();
    TellTool();
    Redraw();
}

// False: the tree doesn't show the part.
bool MarkRow(void* part)
{
    const auto found = parts.find(part);
    if (found == parts.end() || !found->second.isFound)
        return false;
    auto* const view = GTK_TREE_VIEW(tree);
    GtkTreePath* const path =
        gtk_tree_model_get_path(gtk_tree_view_get_model(view), &found->second.row);
    gtk_tree_view_expand_to_path(view, path);
    gtk_tree_view_set_cursor(view, path, nullptr, FALSE);
    gtk_tree_view_scroll_to_cell(view, path, nullptr, FALSE, 0, 0);
    gtk_tree_path_free(path);
    return true;
}

// After other words or nodes.
void Refill()
{
    auto* const line = GTK_ENTRY(searchLine);
    gtk_entry_set_icon_from_stock(line, GTK_ENTRY_ICON_SECONDARY,
                                  *gtk_entry_get_text(line) ? GTK_STOCK_CLOSE : nullptr);
    if (isFilling || !model)
        return;
    void* const part = ChosenPart();
    FillTree();
    if (part && !MarkRow(part)) // it isn't among the found ones
        PartChosen(nullptr, nullptr);
}

// The chosen part; without one, how to choose it is said.
void* NeedPart()
{
    void* const part = ChosenPart();
    if (!part)
        Tell("Choose a part first: click it in the model or in the list.");
    return part;
}

} // namespace

void ShowDetails()
{
    void* const part = model ? ChosenPart() : nullptr;
    std::string text = NODETAILS;
    if (part) {
        double size[3] = {}, world[4][4] = {}; // the size is the part's own
        model->GetNodeParam(part, V4E_NODE_SIZE, size);
        model->GetNodeParam(part, V4E_NODE_WORLDMATRIX, world);
        text = NameOf(part) + "\n" + std::to_string(CountFaces(part)) + " faces\n";
        for (int axis = 0; axis < 3; ++axis) {
            const auto& [x, y, z, unused] = world[axis];
            text +=
                (axis ? " x " : "") + InFigures(SizeInUnit(size[axis] * std::hypot(x, y, z)), 4);
        }
        text += std::string(" ") + GetUnitLabel() + "\n" + MaterialOf(part);
    }
    gtk_label_set_text(GTK_LABEL(details), text.c_str());
    gtk_widget_set_tooltip_text(details, text.c_str()); // in a narrow pane lines are cut off
}

void FillParts()
{
    areNamesKnown = false;
    isFilling = true; // nothing is searched for or chosen yet
    gtk_entry_set_text(GTK_ENTRY(searchLine), "");
    gtk_label_set_text(GTK_LABEL(details), NODETAILS);
    isFilling = false;
    FillTree();
}

void RefreshParts()
{
    areNamesKnown = false;
    if (ListNodes() != shownNodes)
        Refill();
    gtk_widget_queue_draw(tree);
}

// The section's plane is no part.
bool HasHiddenParts()
{
    for (std::vector<void*> open{model->GetSceneRoot()}; !open.empty();) {
        void* const above = open.back();
        open.pop_back();
        for (long i = model->GetNumChildrenFiltered(above, V4E_FILTER_ANY); i-- > 0;) {
            open.push_back(model->GetNthChildFiltered(above, i, V4E_FILTER_ANY));
            if (!GetInt(open.back(), V4E_NODE_VISIBLE))
                return true;
        }
    }
    return false;
}

void* ChosenPart()
{
    GtkTreeSelection* const selection = gtk_tree_view_get_selection(GTK_TREE_VIEW(tree));
    GtkTreeModel* rows;
    GtkTreeIter row;
    return gtk_tree_selection_get_selected(selection, &rows, &row) ? NodeAt(rows, &row) : nullptr;
}

void ChoosePart(void* node)
{
    if (MarkRow(node))
        return;
    gtk_tree_selection_unselect_all(gtk_tree_view_get_selection(GTK_TREE_VIEW(tree)));
    if (node) { // it isn't among the found ones, or a script's handler has added it
        gtk_entry_set_text(GTK_ENTRY(searchLine), "");
        RefreshParts();
        MarkRow(node);
    }
}

GtkWidget* MakeParts()
{
    tree = gtk_tree_view_new();
    gtk_tree_view_set_headers_visible(GTK_TREE_VIEW(tree), FALSE);
    gtk_tree_view_set_enable_search(GTK_TREE_VIEW(tree), FALSE); // letters are commands
    GtkTreeViewColumn* const column = gtk_tree_view_column_new();
    GtkCellRenderer* const tick = gtk_cell_renderer_toggle_new();
    GtkCellRenderer* const name = gtk_cell_renderer_text_new();
    // With one active cell in the column, a click on the name would change the tick.
    g_object_set(name, "mode", GTK_CELL_RENDERER_MODE_ACTIVATABLE, nullptr);
    for (GtkCellRenderer* cell : {tick, name}) {
        gtk_tree_view_column_pack_start(column, cell, FALSE);
        gtk_tree_view_column_set_cell_data_func(column, cell, DrawPart, nullptr, nullptr);
    }
    gtk_tree_view_column_set_sizing(column, GTK_TREE_VIEW_COLUMN_FIXED);
    gtk_tree_view_append_column(GTK_TREE_VIEW(tree), column);
    gtk_tree_view_set_fixed_height_mode(GTK_TREE_VIEW(tree), TRUE); // or each row is measured
    gtk_widget_set_has_tooltip(tree, TRUE);
    g_signal_connect(tree, "query-tooltip", G_CALLBACK(ShowName), nullptr);
    g_signal_connect(tick, "toggled", G_CALLBACK(PartTicked), nullptr);
    g_signal_connect(tree, "row-activated", G_CALLBACK(+[] { Choose("fit-part"); }), nullptr);
    g_signal_connect(tree, "key-press-event", // which would change the tick
                     G_CALLBACK(+[](GtkWidget*, GdkEventKey* event) -> gboolean {
                         const bool isReturn =
                             event->keyval == GDK_Return || event->keyval == GDK_KP_Enter;
                         if (isReturn)
                             Choose("fit-part");
                         return isReturn;
                     }),
                     nullptr);
    g_signal_connect(gtk_tree_view_get_selection(GTK_TREE_VIEW(tree)), "changed",
                     G_CALLBACK(PartChosen), nullptr);

    details = gtk_label_new(NODETAILS);
    gtk_misc_set_alignment(GTK_MISC(details), 0, 0);
    gtk_misc_set_padding(GTK_MISC(details), 6, 4);
    gtk_label_set_ellipsize(GTK_LABEL(details), PANGO_ELLIPSIZE_END);
    searchLine = gtk_entry_new();
    gtk_entry_set_icon_from_stock(GTK_ENTRY(searchLine), GTK_ENTRY_ICON_PRIMARY, GTK_STOCK_FIND);
    gtk_widget_set_tooltip_text(searchLine, "Shows the parts whose names contain these words");
    g_signal_connect(searchLine, "changed", G_CALLBACK(Refill), nullptr);
    g_signal_connect(searchLine, "icon-press",
                     G_CALLBACK(+[](GtkEntry* line, GtkEntryIconPosition icon) {
                         if (icon == GTK_ENTRY_ICON_SECONDARY)
                             gtk_entry_set_text(line, "");
                     }),
                     nullptr);
    g_signal_connect(searchLine, "key-press-event",
                     G_CALLBACK(+[](GtkEntry* line, GdkEventKey* event) -> gboolean {
                         if (event->keyval != GDK_Escape)
                             return FALSE;
                         gtk_entry_set_text(line, "");
                         FocusView();
                         return TRUE;
                     }),
                     nullptr);
    g_signal_connect_swapped(searchLine, "activate", G_CALLBACK(gtk_widget_grab_focus), tree);
    side = gtk_vbox_new(FALSE, 0);
    gtk_box_pack_start(GTK_BOX(side), searchLine, FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(side), Scrolled(tree), TRUE, TRUE, 0);
    gtk_box_pack_start(GTK_BOX(side), details, FALSE, FALSE, 0);
    return side;
}

// --- Commands

void ShowParts(const COMMAND&, bool on) { ShowWidget(side, on); }

void FindPart(const COMMAND&, bool)
{
    if (!IsChecked("parts"))
        Choose("parts");
    gtk_widget_grab_focus(searchLine);
}

// A camera is looked through.
void FitPart(const COMMAND&, bool)
{
    void* const part = NeedPart();
    if (part && model->IsNodeTypeOf(part, V4E_FILTER_CAMERA))
        LookThrough(part);
    else if (part)
        model->ZoomToNode(part);
    Redraw();
}

void HideOrShow(const COMMAND&, bool)
{
    if (void* const part = NeedPart())
        SetInt(part, V4E_NODE_VISIBLE, !GetInt(part, V4E_NODE_VISIBLE), true);
}

// What encloses the part must be visible too.
void ShowOnly(const COMMAND&, bool)
{
    void* const part = NeedPart();
    if (!part)
        return;
    SetInt(model->GetSceneRoot(), V4E_NODE_VISIBLE, 0, true);
    SetInt(part, V4E_NODE_VISIBLE, 1, true);
    for (void* above = part; above; above = model->GetParent(above))
        SetInt(above, V4E_NODE_VISIBLE, 1, false);
}

void ShowAll(const COMMAND&, bool) { SetInt(model->GetSceneRoot(), V4E_NODE_VISIBLE, 1, true); }
