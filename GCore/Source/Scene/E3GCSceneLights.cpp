// Lighting schemes: hidden lights that the scene brings itself, while it has none of its own or
// whoever looks at it wants others.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <vector>

namespace
{

constexpr uint32_t SCHEMELIGHT = e3_FLAG_AUXILIARY | e3_FLAG_CALLERS1 | e3_FLAG_CALLERS2 |
                                 e3_FLAG_NOTSAVED | e3_FLAG_NOTINBOUNDS;

struct SCHEMELAMP {
    POINT3D direction;
    POINT3D color;
};

struct SCHEME {
    std::vector<SCHEMELAMP> lamps;
    POINT3D ambient;
    POINT3D headLight;                // colour of a light at the eye; black: none
    std::vector<SCHEMELAMP> asPoints; // where the lamps around the scene differ from these
};

constexpr POINT3D FRONT(-2, -1.5f, -0.5f), BACK(2, 1.1f, -2.5f), BELOW(0, 0, 2);

constexpr POINT3D Bytes(float r, float g, float b) { return POINT3D(r, g, b) / 255; }

// By LIGHT_SCHEME, from LIGHT_SCHEME_WHITE on.
const std::vector<SCHEME>& Schemes()
{
    static const std::vector<SCHEME> schemes = {
        {{{FRONT, {0.38f, 0.38f, 0.45f}},
          {BACK, {0.6f, 0.6f, 0.67f}},
          {{-0.5f, 0, 2}, {0.5f, 0.5f, 0.57f}}},
         {},
         {},
         {}},
        {{{FRONT, {0.5f, 0.5f, 0.5f}},
          {BACK, {0.8f, 0.8f, 0.9f}},
          {{0.02f, 0.01f, 2}, {0.9f, 0.9f, 0.9f}}},
         {},
         {},
         {{FRONT, {0.5f, 0.5f, 0.5f}}, {BACK, {0.8f, 0.8f, 0.9f}}, {BELOW, {0.8f, 0.8f, 0.9f}}}},
        {{{{-1.5f, -1.5f, -1.5f}, {0.5f, 0.5f, 0.5f}},
          {{1.5f, 1.5f, -1.5f}, {0.8f, 0.8f, 0.9f}},
          {{-0.5f, 0, 2}, {0.9f, 0.9f, 0.9f}}},
         {0.5f, 0.5f, 0.5f},
         {},
         {}},
        {{{FRONT, {1, 0.2f, 0.5f}}, {BACK, {0.2f, 1, 0.5f}}, {BELOW, {0, 0, 1}}}, {}, {}, {}},
        {{{FRONT, Bytes(255, 200, 100)},
          {BACK, Bytes(80, 120, 140)},
          {BELOW, Bytes(127, 127, 255)}},
         {},
         {},
         {{FRONT, {0.95f, 0.95f, 0.5f}}, {BACK, {0.7f, 0.7f, 0.2f}}, {BELOW, {0.2f, 0.2f, 0.51f}}}},
        {{{FRONT, {0.4f, 0.4f, 0.7f}}, {BACK, {0.75f, 0.75f, 0.95f}}, {BELOW, {0.7f, 0.7f, 0.95f}}},
         {},
         {},
         {}},
        {{{FRONT, {0.8f, 0.3f, 0.4f}}, {BACK, {0.95f, 0.5f, 0.7f}}, {BELOW, {0.95f, 0.4f, 0.5f}}},
         {},
         {},
         {}},
        {{{{1, 0.01f, 0.01f}, {0.4f, 0.4f, 0.4f}},
          {{0.01f, 1, 0.01f}, {0.4f, 0.4f, 0.4f}},
          {{0.01f, 0.01f, 1}, {0.4f, 0.4f, 0.4f}},
          {{-1, 0.01f, 0.01f}, {0.4f, 0.4f, 0.4f}},
          {{0.01f, -1, 0.01f}, {0.4f, 0.4f, 0.4f}},
          {{0.01f, 0.01f, -1}, {0.4f, 0.4f, 0.4f}}},
         {},
         {},
         {}},
        {{{FRONT, {0.2f, 0.2f, 0.2f}},
          {BACK, {0.32f, 0.32f, 0.36f}},
          {{0.04f, 0.01f, 2}, {0.36f, 0.36f, 0.36f}}},
         {},
         {0.72f, 0.72f, 0.81f},
         {}},
        {{}, {0.1f, 0.1f, 0.1f}, {0.8f, 0.8f, 0.9f}, {}},
    };
    return schemes;
}

} // namespace

void TSCENE3D::AddLight(const POINT3D& direction, const POINT3D& color)
{
    e3_NODE* const node = AddPointLight(POINT3D(), color);
    auto* const light = static_cast<LIGHT3D*>(node->object.get());
    light->direction = direction;
    light->type = LIGHT_INFINITE;
}

e3_NODE* TSCENE3D::AddPointLight(const POINT3D& position, const POINT3D& color)
{
    const e3_PTR<LIGHT3D> light(new LIGHT3D(this));
    light->position = position;
    light->color = color;
    e3_NODE* const node = CreateChild(SCHEMELIGHT, nullptr, nullptr);
    node->SetObject(light.get());
    lights->Insert(node);
    return node;
}

void TSCENE3D::SetLight(int scheme)
{
    constexpr int LASTWITHPOINTS = LIGHT_SCHEME_RED;
    constexpr float DISTANCE = 2.8284f / 5; // of the point lights, in sizes of the scene
    sceneFlags &= ~SCENE_FLAG_HEADLIGHT;
    while (lights->count) {
        auto* const node = static_cast<e3_NODE*>(lights->At(lights->count - 1));
        lights->AtDelete(lights->count - 1);
        RemoveChild(node);
    }
    ambientLight = {};
    const bool keepsOwn = scheme != LIGHT_SCHEME_NONE &&
                          render->switches & RENDER_SWITCH_OWNLIGHTS &&
                          GetNumberOfObjects(e3_TYPE_LIGHT);
    if (!keepsOwn && scheme > 0 && scheme <= static_cast<int>(Schemes().size())) {
        const SCHEME& wanted = Schemes()[scheme - 1];
        ambientLight = wanted.ambient;
        if (wanted.headLight != POINT3D()) {
            AddPointLight(POINT3D(), wanted.headLight);
            sceneFlags |= SCENE_FLAG_HEADLIGHT;
        }
        if (render->switches & RENDER_SWITCH_POINTLIGHTS && scheme <= LASTWITHPOINTS) {
            const POINT3D size = bounds.IsEmpty() ? POINT3D() : bounds.max - bounds.min;
            const POINT3D center = bounds.IsEmpty() ? POINT3D() : (bounds.min + bounds.max) / 2;
            const float distance = std::max({size.x, size.y, size.z}) * DISTANCE;
            for (const auto& [direction, color] :
                 wanted.asPoints.empty() ? wanted.lamps : wanted.asPoints)
                AddPointLight(center - direction * distance, color);
        } else {
            for (const auto& [direction, color] : wanted.lamps)
                AddLight(direction, color);
        }
    }
    UpdateObjectsColors();
    UpdateMaterials();
}

bool TSCENE3D::SetLightScheme(int scheme)
{
    SetLight(scheme);
    return true;
}

bool TSCENE3D::SetLightScaleFactor(float scale)
{
    lightScale = scale;
    if (GetLights()) {
        UpdateObjectsColors();
        UpdateMaterials();
        UpdateScreen(SCREEN_CHANGED, nullptr);
    }
    return true;
}

float TSCENE3D::GetLightScaleFactor() { return lightScale; }

// What lights the meshes; null when nothing does.
e3_COLLECTION* TSCENE3D::GetLights()
{
    return render->lightScheme < 0 || !lightCache->count ? nullptr : lightCache;
}
