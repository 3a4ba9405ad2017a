// The sprite object: its markup records and its label's text and picture. What happens in a
// viewport has files of its own: placement, drawing and picking, dragging, the outline as a mesh.
#include "Images/E3GCSprite.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Images/E3GCLabelText.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

namespace
{

template<class T> std::span<T* const> Items(const e3_COLLECTION* collection)
{
    // A list that was never filled is a null pointer and reads as empty, so callers can loop
    // without testing. The count is the one at the time of the call.
    return collection ? std::span(reinterpret_cast<T* const*>(collection->items), collection->count)
                      : std::span<T* const>();
}

// The list is created with its first record. Its freeItem deletes records as T, so one list must
// hold records of a single type.
template<class T> T* AddRecord(e3_COLLECTION*& collection)
{
    if (!collection) {
        collection = e3_COLLECTION::Create();
        if (!collection)
            throw std::bad_alloc();
        collection->freeItem = [](void* record) { delete static_cast<T*>(record); };
    }
    // The record belongs to this function until Insert succeeds; if that fails, the throw deletes
    // it. Afterwards the list owns it, and the returned pointer is only for use.
    auto record = std::make_unique<T>();
    if (collection->Insert(record.get()) < 0)
        throw std::bad_alloc();
    return record.release();
}

// Frees the records before letting go of the list, and clears the caller's pointer so that Items
// sees an empty list afterwards.
void Drop(e3_COLLECTION*& collection)
{
    if (!collection)
        return;
    collection->FreeAll();
    collection->Release();
    collection = nullptr;
}

} // namespace

TSPRITE::TSPRITE(TSCENE3D* owner) { scene = owner; }

TSPRITE::~TSPRITE()
{
    // Lines hold pointers to the points as their knots, so they go first.
    Drop(lines);
    Drop(points);
}

const char* TSPRITE::GetInterfaceName() { return "e3_sprite"; }

const char* TSPRITE::GetNamePrefix() { return "Sprite"; }

bool TSPRITE::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "e3_SPRITE") || e3_OBJECT::IsTypeOf(className);
}

bool TSPRITE::IsTypeOf(e3_TYPE type) { return type == e3_TYPE_SPRITE || e3_OBJECT::IsTypeOf(type); }

// Identity only: two sprites with equal contents still differ.
bool TSPRITE::Compare(e3_GENERIC* other, uint32_t) { return other == this; }

bool TSPRITE::FillObjectDialog(e3_IODIALOG*) { return false; }

bool e3_SPRITEHELPER::IsTypeOf(const char* name) { return !strcasecmp(name, "e3_SPRITEHELPER"); }

// --- Points and lines

std::span<E3MPOINT* const> TSPRITE::Points() const { return Items<E3MPOINT>(points); }

std::span<E3MLINE* const> TSPRITE::Lines() const { return Items<E3MLINE>(lines); }

POINT3D TSPRITE::GetHandlePlace() const
{
    POINT3D place;
    // If several points carry the handle flag, the last one in the list wins.
    for (const E3MPOINT* const point : Points())
        if (point->pointFlags & E3MPOINT_HANDLE)
            place = point->worldPos;
    return place;
}

E3MARKNOT* TSPRITE::AddKnot() { return AddRecord<E3MPOINT>(points); }

E3MARKANCHOR* TSPRITE::AddAnchor()
{
    // Knots and anchors are the same kind of record in the same list; only the flag tells them
    // apart.
    E3MARKANCHOR* const anchor = AddRecord<E3MPOINT>(points);
    anchor->pointFlags = E3MPOINT_ANCHOR;
    return anchor;
}

bool TSPRITE::RemovePoint(E3MPOINT* point)
{
    // A point that is not in this sprite's list counts as removed already.
    if (!points || points->IndexOf(point) < 0)
        return true;
    // Everything that refers to the point has to be cleared before it is freed, or it would
    // dangle.
    for (E3MPOINT* const other : Points())
        if (other->reference == point)
            other->reference = nullptr;
    // The knot's slot becomes null instead of being erased, so the other knots keep their indices:
    // A, B, C without B is A, null, C, and CountVertices still gives 3.
    for (E3MLINE* const line : Lines())
        std::replace(line->knots.begin(), line->knots.end(), point,
                     static_cast<E3MPOINT*>(nullptr));
    points->FreeItem(point);
    return true;
}

E3MLINE* TSPRITE::AddLine() { return AddRecord<E3MLINE>(lines); }

bool TSPRITE::RemoveLine(E3MLINE* line)
{
    if (lines)
        lines->FreeItem(line);
    return true;
}

bool E3MLINE::SetNumKnots(int count)
{
    // A negative count empties the line. Added slots are null until the caller fills them, and
    // GetVertex returns null for them.
    knots.resize(std::max(count, 0));
    return true;
}

bool E3MLINE::SetNumPoints(int count)
{
    points.resize(std::max(count, 0));
    return true;
}

// Points given directly take precedence over knots: a line with 2 knots and 5 points has 5
// vertices.
int E3MLINE::CountVertices() const
{
    return static_cast<int>(points.empty() ? knots.size() : points.size());
}

// The index must be below CountVertices; it is not checked. A pointer into the line's own points
// is no longer valid once SetNumPoints moves them.
const POINT3D* E3MLINE::GetVertex(int index) const
{
    if (!points.empty())
        return &points[index];
    return knots[index] ? &knots[index]->worldPos : nullptr;
}

// --- The label

bool TSPRITE::SetHandler(const char* name)
{
    handler = name ? name : "";
    return true;
}

// Called with null, it only tells whether a handler is set.
bool TSPRITE::GetHandler(char* name)
{
    if (name)
        strcpy(name, handler.c_str());
    return !handler.empty();
}

e3_PICTURE* TSPRITE::GetLabelPicture() const
{
    return material ? material->GetPicture(MAP_DIFFUSE) : nullptr;
}

bool TSPRITE::SetText(const wchar_t* newText)
{
    if (!material)
        return false;
    // Empty or null text never counts as the same, so it gets through to UpdatePicture, which can
    // then remove the old label. Equal text is also let through while there is no picture yet.
    const bool isSame = newText && *newText && text.Length() && !text.Compare(newText);
    if (isSame && GetLabelPicture())
        return false;
    text.Set(newText);
    // Before the scene has this flag only the text is stored, and no picture is made here.
    if (scene && scene->sceneFlags & SCENE_FLAG_POSTPROCESSED)
        UpdatePicture();
    return true;
}

bool TSPRITE::SetFont(const tagLOGFONTW* newFont)
{
    if (!newFont && !font)
        return true;
    // The sprite keeps its own copy, so the caller's structure need not outlive the call. Null
    // goes back to having no font.
    font = newFont ? std::make_unique<tagLOGFONTW>(*newFont) : nullptr;
    if (scene && scene->sceneFlags & SCENE_FLAG_POSTPROCESSED)
        UpdatePicture();
    return true;
}

bool TSPRITE::GetFont(tagLOGFONTW* out)
{
    // Without a font the caller's structure is left untouched.
    if (font)
        *out = *font;
    return font != nullptr;
}

void TSPRITE::UpdatePicture()
{
    if (spriteFlags & e3_SPRITE_OWNPICTURE)
        return;
    float size[2] = {};
    e3_PTR<e3_PICTURE> picture;
    // The handler has the first try. If there is no such extension, it is of another kind or it
    // makes nothing, picture stays empty and MakeLabel takes over, filling size anew.
    if (!handler.empty() && api) {
        const e3_PTR<e3_EXTENSION> extension(api->CreateExtension(handler.c_str()));
        if (auto* const helper = dynamic_cast<e3_SPRITEHELPER*>(extension.get()))
            picture.reset(helper->CreateLabelPicture(this, size));
    }
    if (!picture)
        picture.reset(MakeLabel(size));
    if (picture)
        picture->flags |= e3_PICTURE_GENERATED;

    // Without any text there is no picture. Then only one that was made here goes.
    const e3_PICTURE* const old = GetLabelPicture();
    // The flag set above lets a later call tell a generated picture from one that the application
    // supplied, which stays when there is nothing to show.
    if (material && (picture || (old && old->flags & e3_PICTURE_GENERATED)))
        material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_PICTURE),
                           reinterpret_cast<e3_WORD>(picture.get()), e3_VALUE_BOOL);
    // Guards the divisions below; labelSize and texScale then keep their former values.
    if (!picture || !picture->width || !picture->height)
        return;
    labelSize = {size[0], size[1]};
    // The share of the picture that the label takes up: 100 units of label on a picture 128 pixels
    // wide give 0.78125.
    texScale = {size[0] / static_cast<float>(picture->width),
                size[1] / static_cast<float>(picture->height)};
}

// The text and below it two lines that the application has stored, as the engine itself draws them.
e3_PICTURE* TSPRITE::MakeLabel(float* size)
{
    std::wstring label = text.Length() ? text.GetBuffer() : L"";
    for (const int id : {e3_PARAM_SPRITELINE1, e3_PARAM_SPRITELINE2}) {
        e3_STRING line;
        GetParam(id, reinterpret_cast<e3_WORD>(&line), e3_VALUE_STRING);
        // An empty line adds no line break, so "Pump" with only the second line "A" becomes two
        // lines, not three.
        if (line.Length())
            label += std::wstring(L"\r\n") + line.GetBuffer();
    }
    MRKTEXT renderer;
    // The renderer gets a pointer into label, which must therefore live until Make is done.
    renderer.text = label.c_str();
    renderer.size = 12;
    renderer.color = labelColor;
    renderer.color2 = labelColor2;
    renderer.color3 = labelColor3;
    renderer.font = font.get();
    renderer.shapeStyle = shapeStyle;
    renderer.extent = labelExtent;
    renderer.window = scene && scene->driver ? scene->driver->widget : nullptr;
    renderer.Make();
    size[0] = static_cast<float>(renderer.width);
    size[1] = static_cast<float>(renderer.height);
    return renderer.picture;
}
