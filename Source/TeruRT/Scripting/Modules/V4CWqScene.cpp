#include "Scripting/Modules/V4CWqScene.h"

#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCCamera.h"
#include "Scripting/Modules/V4CWqCollection.h"
#include "Scripting/Modules/V4CWqColor.h"
#include "Scripting/Modules/V4CWqImage.h"
#include "Scripting/Modules/V4CWqMainAnimation.h"
#include "Scripting/Modules/V4CWqRenderOptions.h"
#include "Scripting/Modules/V4CWqResource.h"

#include <algorithm>
#include <iterator>
#include <numbers>
#include <string>
#include <utility>

using namespace QxCore;

// --- Names

static_assert(int(V4E_RENDER_COUNT) == RENDER_MODE_COUNT); // hosts count them as the engine does

// Second names, which scripts may write.
constexpr struct {
    const char* name;
    RENDER_MODE mode;
} OTHERNAMES[] = {
    {"bounds", RENDER_MODE_BOUNDING_BOX},
    {"transparent bounds", RENDER_MODE_TRANSPARENT_BOUNDING_BOX},
    {"transparent bounds 2", RENDER_MODE_TRANSPARENT_BOUNDING_BOX_OUTLINE},
    {"points", RENDER_MODE_VERTICES},
    {"shaded points", RENDER_MODE_SHADED_VERTICES},
    {"transparent outline", RENDER_MODE_TRANSPARENT_WIREFRAME},
    {"CAD illustration", RENDER_MODE_SHADED_ILLUSTRATION},
};

const char* V4CGetRenderModeName(int mode)
{
    return mode >= 0 && mode < int(RENDER_MODE_COUNT) ? e3GetRenderMode(mode).name : nullptr;
}

int V4CGetRenderMode(const String& name)
{
    for (int mode = 0; mode < int(RENDER_MODE_COUNT); ++mode)
        if (name == e3GetRenderMode(mode).name)
            return mode;
    for (const auto& known : OTHERNAMES)
        if (name == known.name)
            return known.mode;
    return -1;
}

namespace
{

constexpr struct {
    const char* name;
    V4ELightingScheme scheme;
} LIGHTSCHEMES[] = {
    {"file", V4E_LIGHTING_FILE},     {"none", V4E_LIGHTING_NONE},
    {"white", V4E_LIGHTING_WHITE},   {"day", V4E_LIGHTING_DAY},
    {"bright", V4E_LIGHTING_BRIGHT}, {"rgb", V4E_LIGHTING_RGB},
    {"night", V4E_LIGHTING_NIGHT},   {"blue", V4E_LIGHTING_BLUE},
    {"red", V4E_LIGHTING_RED},       {"cube", V4E_LIGHTING_CUBE},
    {"cad", V4E_LIGHTING_CAD},       {"headlamp", V4E_LIGHTING_HEADLAMP},
};

// "solid wireframe" is the value of RENDER_MODE_SOLID_WIREFRAME.
std::string GetRenderModeConstant(int mode)
{
    std::string name = std::string("RENDER_MODE_") + e3GetRenderMode(mode).name;
    for (char& letter : name)
        if (letter == ' ')
            letter = '_';
        else if (letter >= 'a')
            letter += 'A' - 'a';
    return name;
}

constexpr const char* GRIDMODES[] = {"off", "wire", "solid", "transparent"}; // GRID_MODE
constexpr char SOLID[] = "solid", TRANSPARENT[] = "transparent", WIRE[] = "wire";

} // namespace

// --- The class

V4CWqClass& V4CWqScene::Class()
{
    using Self = V4CWqScene;
    static constexpr Member ROWS[] = {
        {"activateAnimation", 0, "undefined,what:V4CWqMainAnimation::mClassName",
         Calls<&Self::ActivateAnimation>(KIND_BADLIST | REPAINTS)},
        {"addModel", 1, "Object,resource:Resource", Calls<&Self::AddModel>(REPAINTS)},
        {"createClippingPlane", 11, "ClippingPlane", Calls<&Self::CreateClippingPlane>(REPAINTS)},
        {"createLight", 14, "Light", Calls<&Self::CreateLight>(REPAINTS)},
        {"createSquareMesh", 13, "Mesh,width:number,height:number,name:string",
         Calls<&Self::CreateSquareMesh>(REPAINTS)},
        {"computeBoundingBox", 24, "BoundingBox", Calls<&Self::ComputeBoundingBox>()},
        {"update", 2, "undefined", Calls<&Self::ResetAnimation>(REPAINTS)},

        {"ambientIlluminationColor", 45, "Color", Reads<&Self::AmbientColor>()},
        {"animations", 46, "SceneObjectList", Reads<&Self::List<&Self::animations>>()},
        {"cameras", 47, "SceneObjectList", Reads<&Self::List<&Self::cameras>>()},
        {"defaultRenderOptions", 49, "RenderOptions", Reads<&Self::RenderOptions>()},
        {"gridMode", 65, "string", ReadsAndWrites<&Self::GridMode, &Self::SetGridMode>()},
        {"gridSize", 64, "number", ReadsAndWrites<&Self::GridSize, &Self::SetGridSize>(REPAINTS)},
        {"lengthUnits", 52, "number", Reads<&Self::GetLengthUnits>()},
        {"lights", 53, "SceneObjectList", Reads<&Self::List<&Self::lights>>()},
        {"lightScaleFactor", 55, "number",
         ReadsAndWrites<&Self::LightScaleFactor, &Self::SetLightScaleFactor>(REPAINTS)},
        {"lightScheme", 54, "string",
         ReadsAndWrites<&Self::LightScheme, &Self::SetLightScheme>(REPAINTS)},
        {"materials", 56, "SceneObjectList", Reads<&Self::List<&Self::materials>>()},
        {"meshes", 57, "SceneObjectList", Reads<&Self::List<&Self::meshes>>()},
        {"nodes", 58, "SceneObjectList", Reads<&Self::List<&Self::nodes>>()},
        {"outlineAngle", 6, "number",
         ReadsAndWrites<&Self::GetNumber<SCENE_PARAM_OUTLINEANGLE>,
                        &Self::SetNumber<SCENE_PARAM_OUTLINEANGLE>>(REPAINTS)},
        {"outlineWidth", 7, "number",
         ReadsAndWrites<&Self::GetNumber<SCENE_PARAM_OUTLINEWIDTH>,
                        &Self::SetNumber<SCENE_PARAM_OUTLINEWIDTH>>(REPAINTS)},
        {"renderMode", 60, "string",
         ReadsAndWrites<&Self::RenderMode, &Self::SetRenderMode>(REPAINTS)},
        {"renderDoubleSided", 59, "boolean",
         ReadsAndWrites<&Self::IsDoubleSided, &Self::SetSwitch<SCENE_PARAM_SHOWHIDDEN>>(REPAINTS)},
        {"smoothing", 8, "string",
         ReadsAndWrites<&Self::GetSwitch<SCENE_PARAM_SMOOTH>, &Self::SetSwitch<SCENE_PARAM_SMOOTH>>(
             REPAINTS)},
        {"smoothingAngle", 10, "number",
         ReadsAndWrites<&Self::GetNumber<SCENE_PARAM_SMOOTHANGLE>, &Self::SetSmoothingAngle>(
             REPAINTS)},
        {"smoothingOverride", 9, "string",
         ReadsAndWrites<&Self::SmoothingOverride, &Self::SetSmoothingOverride>(REPAINTS)},
        {"showAxes", 62, "boolean", ReadsAndWrites<&Self::AreAxesShown, &Self::ShowAxes>(REPAINTS)},
        {"showGrid", 63, "boolean", ReadsAndWrites<&Self::IsGridShown, &Self::ShowGrid>(REPAINTS)},

        {"GRID_MODE_SOLID", 67, "string", Is<SOLID>()},
        {"GRID_MODE_TRANSPARENT", 68, "string", Is<TRANSPARENT>()},
        {"GRID_MODE_WIRE", 69, "string", Is<WIRE>()},
        {"LIGHT_MODE_FILE", 70, "string", Reads<&Self::LightSchemeName<0>>()},
        {"LIGHT_MODE_NONE", 71, "string", Reads<&Self::LightSchemeName<1>>()},
        {"LIGHT_MODE_WHITE", 72, "string", Reads<&Self::LightSchemeName<2>>()},
        {"LIGHT_MODE_DAY", 73, "string", Reads<&Self::LightSchemeName<3>>()},
        {"LIGHT_MODE_BRIGHT", 74, "string", Reads<&Self::LightSchemeName<4>>()},
        {"LIGHT_MODE_RGB", 75, "string", Reads<&Self::LightSchemeName<5>>()},
        {"LIGHT_MODE_NIGHT", 76, "string", Reads<&Self::LightSchemeName<6>>()},
        {"LIGHT_MODE_BLUE", 77, "string", Reads<&Self::LightSchemeName<7>>()},
        {"LIGHT_MODE_RED", 78, "string", Reads<&Self::LightSchemeName<8>>()},
        {"LIGHT_MODE_CUBE", 79, "string", Reads<&Self::LightSchemeName<9>>()},
        {"LIGHT_MODE_CAD", 80, "string", Reads<&Self::LightSchemeName<10>>()},
        {"LIGHT_MODE_HEADLAMP", 81, "string", Reads<&Self::LightSchemeName<11>>()},
    };
    static const V4CWqClass rest(mClassName, ROWS);

    // And a constant for each render mode.
    const auto addModes = []<int... MODE>(std::integer_sequence<int, MODE...>)
    {
        constexpr int FIRST = 82; // all numbers from here on are theirs
        static const std::string NAMES[] = {GetRenderModeConstant(MODE)...};
        static const Member MODES[] = {
            {NAMES[MODE].c_str(), FIRST + MODE, "string", Reads<&Self::ModeName<MODE>>()}...};
        static V4CWqClass type(mClassName, MODES, &rest);
        return &type;
    };
    return *addModes(std::make_integer_sequence<int, RENDER_MODE_COUNT>());
}

V4CWqScene::V4CWqScene(V4CTeruInstance* instance, TSCENE3D* scene)
    : V4CWqObject(Class(), instance), scene(scene)
{
    const auto list = [&](V4CWqCollection::Kind kind) {
        return V4CNew<V4CWqCollection>(instance, scene, kind);
    };
    meshes = list(V4CWqCollection::MESHES);
    lights = list(V4CWqCollection::LIGHTS);
    cameras = list(V4CWqCollection::CAMERAS);
    nodes = list(V4CWqCollection::NODES);
    materials = list(V4CWqCollection::MATERIALS);
    animations = list(V4CWqCollection::ANIMATIONS);
    ambientColor =
        V4CNew<V4CWqColorOwned>(instance, scene, static_cast<long>(V4E_COLOR_SCENEAMBIENT), true)
            .get();
    renderOptions = V4CNew<V4CWqRenderOptions>(instance, scene);
    SetDefaults();
}

V4CWqScene::~V4CWqScene() = default;

void V4CWqScene::SetDefaults()
{
    constexpr uint32_t DARKGREY = 0x333333, WHITE = 0xFFFFFF;
    constexpr std::pair<int, uint32_t> COLORS[] = {
        {SCENE_COLOR_BACKGROUND, DARKGREY}, {SCENE_COLOR_GRADIENT, DARKGREY},
        {SCENE_COLOR_XAXIS, 0x0000FF},      {SCENE_COLOR_YAXIS, 0x00FF00},
        {SCENE_COLOR_ZAXIS, 0xFF0000},      {SCENE_COLOR_EXTRA, 0},
        {SCENE_COLOR_EXTRA + 1, WHITE},     {SCENE_COLOR_EXTRA + 2, 0},
        {SCENE_COLOR_EXTRA + 3, WHITE},
    };
    constexpr float EXTRACOLORAMOUNT = 0.4f;
    scene->SetParam(SCENE_PARAM_GRIDMODE, GRID_MODE_OFF, e3_VALUE_INT);
    scene->SetParam(SCENE_PARAM_STOREDNORMALS, true, e3_VALUE_BOOL);
    scene->SetParam(SCENE_PARAM_SHOWHIDDEN, true, e3_VALUE_BOOL);
    for (const auto& [entry, color] : COLORS)
        scene->SetColor(entry, color);
    for (int i = 0; i < 4; ++i)
        e3SetFloat(scene, SCENE_PARAM_EXTRACOLORAMOUNT + i, EXTRACOLORAMOUNT);
}

void V4CWqScene::UpdateCollections()
{
    for (const auto& list : {meshes, lights, cameras})
        list->PickAgain();
}

void V4CWqScene::FillCollections()
{
    for (const auto& list : {meshes, lights, cameras})
        list->GetCount();
}

// --- Properties

template<InterfacePtr<V4CWqCollection> V4CWqScene::*LIST> LiveObject* V4CWqScene::List() const
{
    return (this->*LIST).get();
}

template<int INDEX> const char* V4CWqScene::LightSchemeName() const
{
    return LIGHTSCHEMES[INDEX].name;
}

LiveObject* V4CWqScene::AmbientColor() const { return ambientColor.get(); }
LiveObject* V4CWqScene::RenderOptions() const { return renderOptions.get(); }
double V4CWqScene::GetLengthUnits() const { return GetNumber<SCENE_PARAM_UNITSCALE>(); }

const char* V4CWqScene::GridMode() const
{
    const e3_WORD mode = scene->GetParam(SCENE_PARAM_GRIDMODE, 0, e3_VALUE_INT);
    return mode < std::size(GRIDMODES) ? GRIDMODES[mode] : "";
}

void V4CWqScene::SetGridMode(String name)
{
    const auto* const found = std::find_if(std::begin(GRIDMODES), std::end(GRIDMODES),
                                           [&](const char* known) { return name == known; });
    if (found != std::end(GRIDMODES)) {
        const int mode = static_cast<int>(found - GRIDMODES);
        if (mode != GRID_MODE_OFF)
            rememberedGridMode = mode;
        scene->SetParam(SCENE_PARAM_GRIDMODE, mode, e3_VALUE_INT);
    }
    DirtyViews();
}

int V4CWqScene::GridSize() const
{
    return static_cast<int>(scene->GetParam(SCENE_PARAM_GRIDSIZE, 0, e3_VALUE_INT));
}

void V4CWqScene::SetGridSize(Loose<int> size)
{
    scene->SetParam(SCENE_PARAM_GRIDSIZE, size.value, e3_VALUE_INT);
}

bool V4CWqScene::IsGridShown() const
{
    return scene->GetParam(SCENE_PARAM_GRIDMODE, 0, e3_VALUE_INT) != GRID_MODE_OFF;
}

void V4CWqScene::ShowGrid(Loose<bool> on)
{
    scene->SetParam(SCENE_PARAM_GRIDMODE, on.value ? rememberedGridMode : GRID_MODE_OFF,
                    e3_VALUE_INT);
    scene->CalcViewVolume(nullptr);
}

void V4CWqScene::ShowAxes(Loose<bool> on)
{
    SetSwitch<SCENE_PARAM_AXIS>(on);
    scene->CalcViewVolume(nullptr);
}

void V4CWqScene::SetLightScaleFactor(double factor)
{
    scene->SetLightScaleFactor(static_cast<float>(factor));
}

const char* V4CWqScene::LightScheme() const
{
    for (const auto& known : LIGHTSCHEMES)
        if (known.scheme == lightingScheme)
            return known.name;
    return "none";
}

ErrorCode V4CWqScene::SetLightScheme(Loose<String> name)
{
    for (const auto& known : LIGHTSCHEMES)
        if (name.value == known.name)
            SetLightingScheme(known.scheme);
    return name.value.length() ? OK : ERR_BADARGUMENTLIST;
}

std::optional<const char*> V4CWqScene::RenderMode() const
{
    const char* const name = V4CGetRenderModeName(
        static_cast<int>(scene->GetParam(SCENE_PARAM_RENDERTYPE, 0, e3_VALUE_INT)));
    return name ? std::optional(name) : std::nullopt;
}

void V4CWqScene::SetRenderMode(String name)
{
    if (const int mode = V4CGetRenderMode(name); mode >= 0)
        scene->SetParam(SCENE_PARAM_RENDERTYPE, mode, e3_VALUE_INT);
}

void V4CWqScene::SetSmoothingAngle(Loose<double> degrees)
{
    SetNumber<SCENE_PARAM_SMOOTHANGLE>({degrees.value * (std::numbers::pi / 180)});
}

void V4CWqScene::SetSmoothingOverride(Loose<bool> on)
{
    SetSwitch<SCENE_PARAM_STOREDNORMALS>({!on.value});
}
