#include "Rendering/V4CTransientGraphics.h"

#include "GCore.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Tools/V4CMeasureMarkup.h"

#include <algorithm>

// --- A group

V4CTransientItemGroup::~V4CTransientItemGroup() { Clear(); }

// A sprite that ends here takes all points along. One by one they would cost more time than the
// frame.
void V4CTransientItemGroup::Clear()
{
    if (spriteNode)
        spriteNode->SetParent(nullptr);
    spriteNode = nullptr;
    items.clear();
}

// Hints follow the mouse, so they must not be what it points at.
e3_NODE* V4CTransientItemGroup::CreateSpriteNode(TSCENE3D* scene)
{
    constexpr uint32_t FLAGS = e3_FLAG_AUXILIARY | e3_FLAG_NOTSAVED | e3_FLAG_NOTPICKABLE;
    return scene ? scene->CreateChild(FLAGS, nullptr, "e3_sprite") : nullptr;
}

TSPRITE* V4CTransientItemGroup::GetSprite(TSCENE3D* scene)
{
    const bool isNew = !spriteNode && scene;
    if (isNew)
        spriteNode = CreateSpriteNode(scene);
    auto* const sprite =
        spriteNode ? static_cast<TSPRITE*>(spriteNode->CastObject(e3_TYPE_SPRITE)) : nullptr;
    if (isNew && sprite) {
        sprite->spriteFlags |= e3_SPRITE_ONTOP;
        sprite->markupKind = e3_MARKUP_PLAIN;
    }
    return sprite;
}

// --- The registry

V4CTransientGraphics::V4CTransientGraphics(V4CZQRenderContext* context, TSCENE3D* scene)
    : context(context), scene(scene)
{
}

V4CTransientGraphics::~V4CTransientGraphics() = default;

V4CTransientItemGroup* V4CTransientGraphics::GetItemGroup(const char* name)
{
    const auto found = std::find_if(groups.begin(), groups.end(),
                                    [name](const auto& g) { return g->name == name; });
    return found != groups.end() ? found->get() : nullptr;
}

void V4CTransientGraphics::AddTransientGroup(const char* name)
{
    if (!GetItemGroup(name))
        groups.push_back(std::make_unique<V4CTransientItemGroup>(name));
}

void V4CTransientGraphics::DeleteTransientGroup(const char* name)
{
    std::erase_if(groups, [name](const auto& group) { return group->name == name; });
    dirty = true;
}

void V4CTransientGraphics::ClearTransientGroup(const char* name)
{
    V4CTransientItemGroup* const group = GetItemGroup(name);
    if (!group)
        return;
    group->Clear();
    dirty = true;
}

void V4CTransientGraphics::ClearLastTransientItem(const char* name)
{
    V4CTransientItemGroup* const group = GetItemGroup(name);
    if (!group || group->items.empty())
        return;
    group->items.pop_back();
    if (group->items.empty())
        group->Clear();
    dirty = true;
}

// --- Items

template<class Item, class... Arguments>
void V4CTransientGraphics::Add(const char* name, const Arguments&... arguments)
{
    V4CTransientItemGroup* const group = GetItemGroup(name);
    if (!group)
        return;
    group->items.push_back(std::make_unique<Item>(group, arguments...));
    dirty = true;
}

void V4CTransientGraphics::AddLine(const char* name, const POINT3D& p0, const POINT3D& p1,
                                   unsigned long color, int flagsA, int flagsB)
{
    Add<V4CTransientLine>(name, p0, p1, scene, color, flagsA, flagsB);
}

void V4CTransientGraphics::AddArc(const char* name, const POINT3D& centre, const POINT3D& start,
                                  const POINT3D& end, float radius, unsigned long color, int flagsA,
                                  int flagsB)
{
    Add<V4CTransientArc>(name, centre, start, end, radius, scene, color, flagsA, flagsB);
}

void V4CTransientGraphics::AddAnchor(const char* name, const POINT3D& point, unsigned long color,
                                     int flagsA, int flagsB)
{
    Add<V4CTransientAnchor>(name, point, scene, color, flagsA, flagsB);
}

void V4CTransientGraphics::AddText(const char* name, const POINT3D&, const char*, unsigned long,
                                   int)
{
    dirty |= GetItemGroup(name) != nullptr;
}

void V4CTransientGraphics::AddMarkupNode(const char* name, V4CMeasureMarkup* markup)
{
    if (GetItemGroup(name))
        Add<V4CTransientNode>(name, markup);
    else
        delete markup;
}

// --- Pictures of the host

// The host chooses the name, and may choose that of a tool's group.
V4CTransientPicture2D* V4CTransientGraphics::FindPicture(const char* name)
{
    V4CTransientItemGroup* const group = GetItemGroup(name);
    return group && !group->items.empty()
               ? dynamic_cast<V4CTransientPicture2D*>(group->items.front().get())
               : nullptr;
}

void V4CTransientGraphics::SetPicture2D(const char* name, TPicture* picture)
{
    if (V4CTransientPicture2D* const present = FindPicture(name)) {
        present->SetPicture(picture);
        dirty = true;
        return;
    }
    AddTransientGroup(name);
    V4CTransientItemGroup* const group = GetItemGroup(name);
    if (group->items.empty())
        group->items.push_back(std::make_unique<V4CTransientPicture2D>(nullptr, scene, picture));
}

void V4CTransientGraphics::PositionPicture2D(const char* name, float x, float y)
{
    V4CTransientPicture2D* const picture = FindPicture(name);
    TSPRITE* const sprite = picture ? picture->GetSprite() : nullptr;
    if (!sprite || (sprite->labelPosition.x == x && sprite->labelPosition.y == y))
        return;
    sprite->labelPosition.x = x;
    sprite->labelPosition.y = y;
    context->DirtyViews();
}

void V4CTransientGraphics::ShowPicture2D(const char* name, bool show)
{
    V4CTransientPicture2D* const picture = FindPicture(name);
    e3_NODE* const node = picture ? picture->GetNode() : nullptr;
    if (!node)
        return;
    if (show != (node->GetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL) != 0))
        context->DirtyViews();
    node->SetParam(e3_PARAM_VISIBLE, show, e3_VALUE_BOOL);
}

void V4CTransientGraphics::ProcessDirtyGraphics()
{
    if (!dirty)
        return;
    context->RenderTimeSlice();
    dirty = false; // also of what the frame's observers have changed: it shows that
}
