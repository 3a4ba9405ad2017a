// What the scene draws around the model: grid, world axis, brackets, motion paths and texts.
#include "Animation/E3GCControl.h"
#include "Animation/E3GCKFtm.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCLanguage.h"
#include "Graph/E3GCNode.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCDriver.h"
#include "View/E3GCViewport.h"
#include "View/E3GCWidget.h"

#include <algorithm>
#include <cmath>
#include <cwchar>
#include <numbers>
#include <string>
#include <vector>

namespace
{

// The plane of the floor: the second axis of its square (the first is x), and its height a little
// outside of the box, so that it never cuts the model.
struct FLOORPLANE {
    int across;
    int height;
    float place;
};

bool GetFloor(const BOX3D& box, int plane, float distance, FLOORPLANE& floor)
{
    switch (plane) {
    case 0:
        floor = {1, 2, box.min.z - distance};
        return true;
    case 1:
        floor = {1, 2, box.max.z + distance};
        return true;
    case 4:
        floor = {2, 1, box.min.y - distance};
        return true;
    case 5:
        floor = {2, 1, box.max.y + distance};
        return true;
    }
    return false;
}

} // namespace

void TSCENE3D::PaintGrid(e3_VIEWPORT* viewport, int mode)
{
    const int cells = render->gridSize;
    const float side = Largest(Size(gridBox)) * 1.5f;
    FLOORPLANE floor;
    if (!cells || gridBox.IsEmpty() || !(side > 0) || mode < GRID_MODE_WIRE ||
        mode > GRID_MODE_TRANSPARENT || !GetFloor(gridBox, floorPlane, 0.005f * side, floor))
        return;
    const POINT3D center = (gridBox.min + gridBox.max) / 2;
    const int count = cells + 1;
    std::vector<POINT3D> points(count * count);
    for (int row = 0; row < count; ++row)
        for (int column = 0; column < count; ++column) {
            POINT3D& point = points[row * count + column];
            point.x = center.x - side / 2 + side * column / cells;
            point[floor.across] = center[floor.across] - side / 2 + side * row / cells;
            point[floor.height] = floor.place;
        }

    if (mode == GRID_MODE_WIRE) {
        std::vector<POINT3D> lines;
        for (int row = 0; row < count; ++row)
            for (int column = 0; column < cells; ++column)
                lines.insert(lines.end(),
                             {points[row * count + column], points[row * count + column + 1]});
        for (int row = 0; row < cells; ++row)
            for (int column = 0; column < count; ++column)
                lines.insert(lines.end(),
                             {points[row * count + column], points[(row + 1) * count + column]});
        viewport->driver->DrawLines(lines.data(), static_cast<int>(lines.size()),
                                    colors[SCENE_COLOR_GRIDLINES]);
        return;
    }
    const bool isTranslucent = render->gridMode == GRID_MODE_TRANSPARENT;
    const int firstColor = isTranslucent ? SCENE_COLOR_TRANSPARENTGRIDLIGHT : SCENE_COLOR_GRIDLIGHT;
    for (int row = 0; row < cells; ++row)
        for (int column = 0; column < cells; ++column) {
            const POINT3D* const corner = &points[row * count + column];
            const POINT3D* const quad[] = {corner, corner + 1, corner + count + 1, corner + count};
            const uint32_t color = colors[firstColor + !((row + column) & 1)];
            viewport->PaintFace(quad, 4, isTranslucent ? color | 0xFF000000 : color,
                                isTranslucent ? DRIVER_FACE_TRANSLUCENT : DRIVER_FACE_OPAQUE);
        }
}

// Beside the corner of the grid.
void TSCENE3D::PaintAxis(e3_VIEWPORT* viewport)
{
    if (gridBox.IsEmpty())
        return;
    const POINT3D size = Size(gridBox);
    MATRIX3D place;
    FLOORPLANE floor;
    if (GetFloor(gridBox, floorPlane, 0, floor)) {
        const float x = size.x, y = size[floor.across], side = std::max(x, y);
        const float gap = (side - side / 1.2f) * 0.5f;
        GetFloor(gridBox, floorPlane, 0.004f * side, floor);
        POINT3D offset;
        offset.x = gridBox.min.x - gap - (y >= x ? (y - x) / 2.4f : 0);
        offset[floor.across] = gridBox.min[floor.across] - gap - (x > y ? (x - y) / 2.4f : 0);
        offset[floor.height] = floor.place;
        place.Offset(offset);
    }
    viewport->PaintAxis(&place, Largest(size) / 3, e3_PAINTAXIS_PLAIN);
}

void TSCENE3D::PaintParentBox(e3_VIEWPORT* viewport, const MATRIX3D& matrix, const BOX3D& box,
                              uint32_t color)
{
    constexpr int EDGES[12][2] = {{0, 1}, {1, 3}, {2, 3}, {2, 0}, {4, 5}, {5, 7},
                                  {6, 7}, {6, 4}, {0, 4}, {1, 5}, {2, 6}, {3, 7}};
    constexpr float BRACKET = 0.2f; // of an edge
    POINT3D corners[8];
    GetBoundPoints(&box.min, &box.max, corners);
    for (const auto& [from, to] : EDGES) {
        const POINT3D a = corners[from], b = corners[to];
        if (a == b)
            continue;
        const POINT3D ends[] = {a, a + (b - a) * BRACKET, a + (b - a) * (1 - BRACKET), b};
        POINT3D placed[4];
        matrix.TransformPoints(ends, placed, 4);
        viewport->PaintLine(&placed[0], &placed[1], color);
        viewport->PaintLine(&placed[2], &placed[3], color);
    }
}

void TSCENE3D::PaintMotion(e3_VIEWPORT* viewport, e3_NODE* node, e3_CONTROL* control)
{
    constexpr int STEPS = 100;
    constexpr uint32_t COLOR = 0x0000FFFF;
    const float start = GetAnimStart(), end = GetAnimEnd();
    POINT3D before;
    for (int i = 0; i <= STEPS && start != end; ++i) {
        MATRIX3D world;
        control->GetWorldTM(node, start + i * (end - start) / STEPS, &world, nullptr);
        const POINT3D place = world.PointTransform(POINT3D());
        if (i)
            viewport->PaintLine(&before, &place, COLOR);
        if (i == 0 || i == STEPS)
            viewport->PaintBall(&place, nullptr);
        before = place;
    }
    POINT3D pivot;
    control->GetPivotPoint(&pivot);
    if (pivot == POINT3D())
        return;
    MATRIX3D place;
    place.Offset(pivot);
    if (node->localMatrix)
        place.Transform(*node->localMatrix);
    viewport->PaintAxis(&place, 0.3f * Largest(Size(bounds)),
                        e3_PAINTAXIS_PLAIN | e3_PAINTAXIS_BOX);
}

// The view's name and whatever makes the picture differ from the model, in the corner.
void TSCENE3D::RenderViewportTexts(e3_VIEWPORT* viewport, E3RESULT result)
{
    constexpr int LINEHEIGHT = 15;
    tagRECT place{2, 2, 2, 2};
    const auto write = [&](const wchar_t* text) {
        viewport->driver->DrawText(&place, text, colors[SCENE_COLOR_TEXT]);
        place.top += LINEHEIGHT;
    };
    if (viewport->viewName.Length())
        write(viewport->viewName.GetBuffer());

    constexpr int NOTRANSPARENCY = 3392, DEFAULTMATERIALS = 1903, NOTEXTURES = 3394; // texts
    std::vector<std::wstring> notes;
    if (widgetState && widgetState->showSweep &&
        (widgetState->mode == WIDGET_MODE_ROTATE || widgetState->mode == WIDGET_MODE_ROTATEBALL)) {
        wchar_t text[64];
        const double degrees = widgetState->sweep * 180 / std::numbers::pi;
        swprintf(text, std::size(text), L"%g°", std::round(degrees * 10) / 10);
        notes.push_back(text);
    }
    if (render->switches & RENDER_SWITCH_NOTRANSPARENCY)
        notes.push_back(Lstr(NOTRANSPARENCY));
    if (render->switches & RENDER_SWITCH_DEFAULTMATERIALS)
        notes.push_back(Lstr(DEFAULTMATERIALS));
    if (!(render->switches & RENDER_SWITCH_TEXTURES) && pictures && pictures->count)
        notes.push_back(Lstr(NOTEXTURES));
    if (notes.empty())
        return;
    if (result > 0)
        notes.push_back(L"Result: OK");
    else if (result == SCENE_RESULT_INTERRUPTED)
        notes.push_back(L"Result: Interrupted");
    for (const std::wstring& note : notes)
        write(note.c_str());
}

// --- The picture behind the model is the driver's

e3_PICTURE* TSCENE3D::GetBKImage(e3_VIEWPORT* viewport)
{
    if (!viewport)
        viewport = activeViewport;
    if (!viewport || !viewport->driver || !viewport->driver->background)
        return nullptr;
    viewport->driver->background->AddRef();
    return viewport->driver->background;
}

bool TSCENE3D::SetBKImage(e3_VIEWPORT* viewport, e3_PICTURE* picture)
{
    return viewport && viewport->driver &&
           viewport->driver->SetBkImage(static_cast<TPicture*>(picture));
}
