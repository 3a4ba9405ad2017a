#include "Rendering/V4CTransientItems.h"

#include "common/Meanwhile.h"
#include "GCore.h"
#include "Graph/E3GCPalette.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Tools/V4CMeasureMarkup.h"

#include <utility>

namespace
{

constexpr unsigned long WHITE = 0xFFFFFF;

} // namespace

// --- Points and lines

V4CTransientDrawing::V4CTransientDrawing(V4CTransientItemGroup* group, TSCENE3D* scene,
                                         unsigned long color, int flagsA, int flagsB)
    : V4CTransientItem(group, color, flagsA, flagsB), sprite(group->GetSprite(scene))
{
}

V4CTransientDrawing::~V4CTransientDrawing()
{
    if (!sprite)
        return;
    for (E3MLINE* const line : lines)
        sprite->RemoveLine(line);
    for (E3MARKANCHOR* const anchor : anchors)
        sprite->RemovePoint(anchor);
    Show();
}

void V4CTransientDrawing::Show() const
{
    if (sprite)
        sprite->Notify(e3_MSG_GEOMETRY, 0);
}

// View coordinates come from the lens as it is, so it may not be computed anew before they are
// turned back. The point then stays where it is in the world.
E3MARKANCHOR* V4CTransientDrawing::AddAnchor(POINT3D place, bool isShown)
{
    if (!sprite)
        return nullptr;
    const e3_VIEWPORT* const view = sprite->scene ? sprite->scene->activeViewport : nullptr;
    if (flagsB & V4E_TRANSIENT_VIEWCOORDINATES && view && view->lens)
        view->lens->ViewToWorld(place);
    E3MARKANCHOR* const anchor = sprite->AddAnchor();
    anchor->worldPos = anchor->localPos = place;
    anchor->color = UnpackColor(uint32_t(color));
    anchor->pointFlags = E3MPOINT_HANDLE;
    anchor->pointMode = isShown;
    anchors.push_back(anchor);
    return anchor;
}

void V4CTransientDrawing::AddLine(std::vector<E3MPOINT*> knots, unsigned long lineColor,
                                  int markers)
{
    if (!sprite)
        return;
    E3MLINE* const line = sprite->AddLine();
    line->knots = std::move(knots);
    line->lineColor = UnpackColor(uint32_t(lineColor));
    const auto arrow = [&](V4ETransientFlag marker) {
        return flagsB & markers & marker ? uint32_t(E3MLINE_ARROW) : 0;
    };
    line->startMarker = arrow(V4E_TRANSIENT_STARTMARKER);
    line->endMarker = arrow(V4E_TRANSIENT_ENDMARKER);
    lines.push_back(line);
}

V4CTransientAnchor::V4CTransientAnchor(V4CTransientItemGroup* group, const POINT3D& point,
                                       TSCENE3D* scene, unsigned long color, int flagsA, int flagsB)
    : V4CTransientDrawing(group, scene, color, flagsA, flagsB)
{
    AddAnchor(point, true);
    Show();
}

V4CTransientLine::V4CTransientLine(V4CTransientItemGroup* group, const POINT3D& p0,
                                   const POINT3D& p1, TSCENE3D* scene, unsigned long color,
                                   int flagsA, int flagsB)
    : V4CTransientDrawing(group, scene, color, flagsA, flagsB)
{
    E3MARKANCHOR* const first = AddAnchor(p0, flagsB & V4E_TRANSIENT_SHOWFIRSTANCHOR);
    E3MARKANCHOR* const second = AddAnchor(p1, flagsB & V4E_TRANSIENT_SHOWSECONDANCHOR);
    AddLine({first, second}, color, V4E_TRANSIENT_STARTMARKER | V4E_TRANSIENT_ENDMARKER);
    Show();
}

// The chord from start to end is cut into equal parts, whose ends are pushed out onto the circle.
V4CTransientArc::V4CTransientArc(V4CTransientItemGroup* group, const POINT3D& centre,
                                 const POINT3D& start, const POINT3D& end, float radius,
                                 TSCENE3D* scene, unsigned long color, int flagsA, int flagsB)
    : V4CTransientDrawing(group, scene, color, flagsA, flagsB)
{
    // The middle of a chord through the centre has no direction of its own.
    const auto pushOut = [&](const POINT3D& point) {
        POINT3D direction = point - centre;
        if (direction.Length() < 0.0001f * radius)
            direction = start - centre;
        return centre + direction.Normalize() * radius;
    };

    // The arc is halved until it is flat, and each time makes one part more.
    constexpr float FLAT = 1;
    constexpr int MOST = 100;
    int parts = 5;
    float height;
    POINT3D last = end;
    do {
        const POINT3D middle = (start + last) * 0.5f;
        height = radius - (middle - centre).Length();
        last = pushOut(middle);
    } while (++parts < MOST && height > FLAT);

    const auto place = [&](int i) {
        return pushOut(start + (end - start) * (float(i) / float(parts)));
    };
    const auto add = [&](const POINT3D& point) { return AddAnchor(point, false); };
    AddLine({add(start), add(place(1))}, color, V4E_TRANSIENT_STARTMARKER);
    std::vector<E3MPOINT*> knots;
    for (int i = 0; i <= parts; ++i)
        knots.push_back(add(place(i)));
    AddLine(std::move(knots), color, 0);
    AddLine({add(place(parts - 1)), add(place(parts))}, WHITE, V4E_TRANSIENT_ENDMARKER);
    Show();
}

// --- What draws itself

V4CTransientNode::V4CTransientNode(V4CTransientItemGroup* group, V4CMeasureMarkup* markup)
    : V4CTransientItem(group, 0, 1, 0), markup(markup)
{
}

V4CTransientNode::~V4CTransientNode() = default;

V4CTransientPicture2D::V4CTransientPicture2D(V4CTransientItemGroup* group, TSCENE3D* scene,
                                             TPicture* picture)
    : V4CTransientItem(group, 0, 1, 0), node(V4CTransientItemGroup::CreateSpriteNode(scene))
{
    TSPRITE* const sprite = GetSprite();
    if (!sprite)
        return;
    sprite->material = scene->CreateMaterial(e3_FLAG_AUXILIARY | e3_FLAG_NOTSAVED);
    sprite->spriteFlags |= e3_SPRITE_LABEL | e3_SPRITE_ONTOP | e3_SPRITE_OWNPICTURE;
    SetPicture(picture);
}

V4CTransientPicture2D::~V4CTransientPicture2D()
{
    if (!node)
        return;
    TSCENE3D* const scene = node->scene;
    const TSPRITE* const sprite = GetSprite();
    MATERIAL3D* const material = sprite ? sprite->material.get() : nullptr;
    node->SetParent(nullptr);
    if (scene && material)
        scene->DeleteMaterial(material);
}

TSPRITE* V4CTransientPicture2D::GetSprite() const
{
    return node ? static_cast<TSPRITE*>(node->CastObject(e3_TYPE_SPRITE)) : nullptr;
}

void V4CTransientPicture2D::SetPicture(TPicture* picture)
{
    TSPRITE* const sprite = GetSprite();
    if (!sprite || !sprite->material || !node->scene)
        return;
    TSCENE3D& scene = *node->scene;
    // Drivers ask for this option while they take a picture. Overlays go without it.
    const Meanwhile option(scene.render->optionByte1, 0);
    sprite->material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_PICTURE),
                               reinterpret_cast<e3_WORD>(picture), e3_VALUE_INT);
    if (picture)
        sprite->labelSize = {float(picture->width), float(picture->height)};
    scene.PostProcess(nullptr);
    scene.UpdateScreen(SCREEN_CHANGED, nullptr);
}
