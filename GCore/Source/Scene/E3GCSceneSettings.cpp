// The scene's numbered parameters: where each is kept, and what has to follow when it changes. What
// the tables don't hold (texts, the driver's answers, the drop shadow) stands below them.
#include "Foundation/E3CApi.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPalette.h"
#include "Mesh/E3GCRenderVertex.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCShadow.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <iterator>
#include <numbers>
#include <type_traits>
#include <utility>
#include <variant>

namespace
{

constexpr int TEXTSIZE = 260; // of the buffers that texts are read into
constexpr double DEGREES = 180 / std::numbers::pi;

// --- Where a setting is kept

struct SWITCH {
    uint32_t bit;
    uint32_t RENDER::*word = &RENDER::switches;
};
struct FLAG {
    SCENE_FLAG bit;
};
struct AMOUNT {
    int extraColor;
};
using PLACE =
    std::variant<SWITCH, FLAG, AMOUNT, float RENDER::*, int RENDER::*, uint8_t RENDER::*,
                 RENDER_MODE RENDER::*, float TSCENE3D::*, int TSCENE3D::*, int8_t TSCENE3D::*,
                 uint8_t TSCENE3D::*, POINT3D TSCENE3D::*, BOX3D TSCENE3D::*>;

struct BIT {
    uint32_t& word;
    uint32_t mask;
};

BIT Find(TSCENE3D& scene, SWITCH place) { return {scene.render->*place.word, place.bit}; }
BIT Find(TSCENE3D& scene, FLAG place) { return {scene.sceneFlags, place.bit}; }
float& Find(TSCENE3D& scene, AMOUNT place)
{
    return scene.render->extraColorAmounts[place.extraColor];
}
template<class Value> Value& Find(TSCENE3D& scene, Value RENDER::*member)
{
    return scene.render->*member;
}
template<class Value> Value& Find(TSCENE3D& scene, Value TSCENE3D::*member)
{
    return scene.*member;
}

// Numbers without a fraction travel as the word itself, all else behind a pointer.
template<class Value> constexpr bool IS_WORD = std::is_integral_v<Value> || std::is_enum_v<Value>;

// These answer whether the value is another one now.
bool Put(BIT kept, e3_WORD word)
{
    const uint32_t bits = word ? kept.word | kept.mask : kept.word & ~kept.mask;
    return std::exchange(kept.word, bits) != bits;
}
template<class Value> bool Put(Value& kept, e3_WORD word)
{
    Value value;
    if constexpr (IS_WORD<Value>)
        value = static_cast<Value>(word);
    else
        value = *reinterpret_cast<const Value*>(word);
    return !(std::exchange(kept, value) == value);
}

e3_WORD Take(BIT kept, e3_WORD) { return (kept.word & kept.mask) != 0; }
template<class Value> e3_WORD Take(const Value& kept, e3_WORD word)
{
    if constexpr (IS_WORD<Value>)
        return static_cast<uint32_t>(kept);
    else
        return *reinterpret_cast<Value*>(word) = kept, 1;
}

// --- The settings

enum TRAIT : uint32_t {
    ALWAYS = 0x1,   // acts even when the value is the same; the others do nothing then
    QUIET = 0x2,    // nothing has to be painted anew
    OFFILE = 0x4,   // describes the scene's file: one that is merged in can't change it
    NEGATED = 0x8,  // the switch is off while the parameter is on
    CANTSET = 0x10, // here, like the next
    CANTGET = 0x20,
};

struct SETTING {
    int id;
    PLACE place;
    uint32_t traits = 0;
    void (*follow)(TSCENE3D& scene) = nullptr; // after a change
};

void Smooth(TSCENE3D& scene) { scene.DoneSmoothGroups(); }

void Light(TSCENE3D& scene) { scene.SetLight(scene.render->lightScheme); }

void Recolor(TSCENE3D& scene) { scene.UpdateObjectsColors(); }

void ShowTextures(TSCENE3D& scene) { scene.UpdateShowTextures(); }

void UseDefaultMaterials(TSCENE3D& scene)
{
    scene.SetDefaultMaterial(scene.render->switches & RENDER_SWITCH_DEFAULTMATERIALS);
}

void SwitchClipPlane(TSCENE3D& scene)
{
    if (scene.render->switches & RENDER_SWITCH_CLIPPLANE)
        scene.CreateClipPlane(0);
    else
        scene.DoneClipPlane();
}

void DropOutline(TSCENE3D& scene) { scene.UpdateXSection(); }

void FindCreases(TSCENE3D& scene) { scene.FlushGeometryCache(e3_CACHE_CREASES); }

// The square of the drop shadow is made for one floor.
void MoveFloor(TSCENE3D& scene)
{
    if (scene.dropShadow) {
        scene.DoneShadow();
        scene.CreateShadow();
    }
}

void TellModules(TSCENE3D& scene)
{
    if (api)
        api->XForEach(SCENE_BROADCAST_OPTION1035, reinterpret_cast<e3_WORD>(&scene),
                      (scene.sceneFlags & SCENE_FLAG_OPTION1035) != 0);
}

constexpr SETTING SETTINGS[] = {
    {SCENE_PARAM_FILEKIND, &TSCENE3D::fileKind, OFFILE | QUIET},
    {SCENE_PARAM_FLOORPLANE, &TSCENE3D::floorPlane, OFFILE, MoveFloor},
    {SCENE_PARAM_VIEWANGLES, &TSCENE3D::viewAngles, OFFILE | QUIET},
    {SCENE_PARAM_CONSTANTAMBIENT, &TSCENE3D::constantAmbient, ALWAYS},
    {SCENE_PARAM_OPTION1006, FLAG{SCENE_FLAG_OPTION1006}, CANTSET},
    {SCENE_PARAM_GLOSSINESS, &RENDER::defaultGlossiness, QUIET},
    {SCENE_PARAM_SPECULARSTRENGTH, &RENDER::defaultSpecularStrength, QUIET},
    {SCENE_PARAM_REFLECTION, &RENDER::defaultReflection, QUIET},
    {SCENE_PARAM_LIGHTICONSCALE, &RENDER::lightIconScale, QUIET},
    {SCENE_PARAM_UNITSCALE, &TSCENE3D::unitScale, ALWAYS},
    {SCENE_PARAM_CONSTANTLIGHT, &TSCENE3D::constantLight, ALWAYS},
    {SCENE_PARAM_LIGHTSCALE, &TSCENE3D::lightScale, CANTSET},
    {SCENE_PARAM_NOSUBDIVISION, FLAG{SCENE_FLAG_NOSUBDIVISION}, CANTSET},
    {SCENE_PARAM_OPTION1034, FLAG{SCENE_FLAG_OPTION1034}, QUIET | CANTGET},
    {SCENE_PARAM_OPTION1035, FLAG{SCENE_FLAG_OPTION1035}, QUIET, TellModules},
    {SCENE_PARAM_RENDERTYPE, &RENDER::renderType},
    {SCENE_PARAM_OWNLIGHTS, SWITCH{RENDER_SWITCH_OWNLIGHTS}, 0, Light},
    {SCENE_PARAM_LIGHTSCHEME, &RENDER::lightScheme, 0, Light},
    {SCENE_PARAM_HIGHLIGHTS, SWITCH{RENDER_SWITCH_HIGHLIGHTS}, 0, Recolor},
    {SCENE_PARAM_GRIDMODE, &RENDER::gridMode, CANTSET},
    {SCENE_PARAM_GRIDSIZE, &RENDER::gridSize, ALWAYS},
    {SCENE_PARAM_SMOOTH, SWITCH{RENDER_SWITCH_SMOOTH}, ALWAYS, Smooth},
    {SCENE_PARAM_SMOOTHANGLE, &RENDER::smoothAngle, CANTSET},
    {SCENE_PARAM_STOREDNORMALS, SWITCH{RENDER_SWITCH_STOREDNORMALS}, 0, Smooth},
    {SCENE_PARAM_DEFAULTMATERIALS, SWITCH{RENDER_SWITCH_DEFAULTMATERIALS}, 0, UseDefaultMaterials},
    {SCENE_PARAM_TRANSPARENCY, SWITCH{RENDER_SWITCH_NOTRANSPARENCY}, ALWAYS | NEGATED},
    {SCENE_PARAM_TEXTURES, SWITCH{RENDER_SWITCH_TEXTURES}, 0, ShowTextures},
    {SCENE_PARAM_BOUNDS, SWITCH{RENDER_SWITCH_BOUNDS}},
    {SCENE_PARAM_AXIS, SWITCH{RENDER_SWITCH_AXIS}},
    {SCENE_PARAM_LIGHTS, SWITCH{RENDER_SWITCH_LIGHTS}},
    {SCENE_PARAM_VERTEXCROSSES, SWITCH{RENDER_SWITCH_VERTEXCROSSES}},
    {SCENE_PARAM_FOG, SWITCH{RENDER_SWITCH_FOG}, QUIET},
    {SCENE_PARAM_SHOWHIDDEN, SWITCH{RENDER_SWITCH2_SHOWHIDDEN, &RENDER::switches2}},
    {SCENE_PARAM_BONES, SWITCH{RENDER_SWITCH_BONES}},
    {SCENE_PARAM_CLIPPLANE, SWITCH{RENDER_SWITCH_CLIPPLANE}, 0, SwitchClipPlane},
    {SCENE_PARAM_XSECTIONOUTLINE, SWITCH{RENDER_SWITCH_XSECTIONOUTLINE}, 0, DropOutline},
    {SCENE_PARAM_SPRITES, SWITCH{RENDER_SWITCH_SPRITES}},
    {SCENE_PARAM_TRANSPARENCYFACTOR, &RENDER::transparencyFactor},
    {SCENE_PARAM_OUTLINEWIDTH, &RENDER::outlineWidth},
    {SCENE_PARAM_OUTLINEANGLE, &RENDER::outlineAngle, 0, FindCreases},
    {SCENE_PARAM_EXTRACOLORAMOUNT, AMOUNT{0}},
    {SCENE_PARAM_EXTRACOLORAMOUNT + 1, AMOUNT{1}},
    {SCENE_PARAM_EXTRACOLORAMOUNT + 2, AMOUNT{2}},
    {SCENE_PARAM_EXTRACOLORAMOUNT + 3, AMOUNT{3}},
    {SCENE_PARAM_VALUE1068, &TSCENE3D::value1068, QUIET},
    {SCENE_PARAM_GRIDBOX, &TSCENE3D::gridBox, CANTSET},
};

const SETTING* FindSetting(int id, TRAIT unless)
{
    const auto* const row = std::find_if(std::begin(SETTINGS), std::end(SETTINGS),
                                         [id](const SETTING& each) { return each.id == id; });
    return row != std::end(SETTINGS) && !(row->traits & unless) ? row : nullptr;
}

void Set(TSCENE3D& scene, const SETTING& setting, e3_WORD value)
{
    if (setting.traits & OFFILE && scene.sceneFlags & SCENE_FLAG_LOADING)
        return;
    if (setting.traits & NEGATED)
        value = !value;
    const bool isChanged =
        std::visit([&](auto place) { return Put(Find(scene, place), value); }, setting.place);
    if (!isChanged && !(setting.traits & ALWAYS))
        return;
    if (setting.follow)
        setting.follow(scene);
    if (!(setting.traits & QUIET))
        scene.UpdateScreen(SCREEN_CHANGED, nullptr);
}

e3_WORD Get(TSCENE3D& scene, const SETTING& setting, e3_WORD value)
{
    const e3_WORD answer =
        std::visit([&](auto place) { return Take(Find(scene, place), value); }, setting.place);
    return setting.traits & NEGATED ? !answer : answer;
}

// --- Colours

// The number of the colour in the table, or -1. The extra colours share their numbers with
// parameters that are no colours.
int GetColorIndex(int id, e3_VALUETYPE type)
{
    if (id >= SCENE_PARAM_COLOR && id < int(SCENE_PARAM_COLOR) + SCENE_COLOR_COUNT)
        return id - SCENE_PARAM_COLOR;
    const bool isExtra = id >= SCENE_COLOR_EXTRA && id < SCENE_COLOR_EXTRA + 4 &&
                         (type == e3_VALUE_INT || type == e3_VALUE_POINT3D);
    return isExtra ? id : -1;
}

e3_WORD TakeColor(uint32_t color, e3_WORD value, e3_VALUETYPE type)
{
    if (type == e3_VALUE_INT)
        return color;
    *reinterpret_cast<POINT3D*>(value) = UnpackColor(color);
    return 1;
}

// --- The drop shadow, whose parameters are custom values

bool IsOfShadow(int id)
{
    return id >= SCENE_PARAM_SHADOWRADIUS && id <= SCENE_PARAM_SHADOWOPACITY;
}

void UpdateShadow(TSCENE3D& scene, int id)
{
    e3_SHADOW* const shadow = scene.dropShadow;
    if (id == SCENE_PARAM_SHADOWRADIUS || id == SCENE_PARAM_SHADOWSIZE) {
        if (!shadow || !std::exchange(shadow->valid, false))
            return;
    } else if (shadow && shadow->node && id == SCENE_PARAM_SHADOWSHOWHIDDEN) {
        shadow->node->flags &= ~(e3_FLAG_ALWAYSSHOWHIDDEN | e3_FLAG_NEVERSHOWHIDDEN);
        shadow->node->flags |= scene.GetParam(id, 0, e3_VALUE_INT) ? e3_FLAG_ALWAYSSHOWHIDDEN
                                                                   : e3_FLAG_NEVERSHOWHIDDEN;
    } else if (shadow && shadow->node) {
        shadow->node->opacity = e3GetFloat(&scene, id, 0.7f);
    }
    scene.UpdateScreen(SCREEN_CHANGED, nullptr);
}

} // namespace

e3_WORD TSCENE3D::SetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    if (const int color = GetColorIndex(id, type); color >= 0) {
        SetColor(color, UnifyColorI(value, type == e3_VALUE_INT ? type : e3_VALUE_POINT3D));
        SetColors();
        UpdateScreen(SCREEN_CHANGED, nullptr);
        return 1;
    }
    if (const SETTING* const setting = FindSetting(id, CANTSET)) {
        Set(*this, *setting, value);
        return id == SCENE_PARAM_FLOORPLANE ? value : 1;
    }
    if (IsOfShadow(id)) {
        const e3_WORD answer =
            e3_NODE::SetParam(id, value, type == e3_VALUE_BOOL ? e3_VALUE_INT : type);
        UpdateShadow(*this, id);
        return answer;
    }
    const bool isMerging = sceneFlags & SCENE_FLAG_LOADING;
    const auto* const narrow = reinterpret_cast<const char*>(value);
    const auto* const wide = reinterpret_cast<const wchar_t*>(value);
    switch (id) {
    case SCENE_PARAM_CALLERTEXTA:
        return callerText && AtoWex(narrow, callerText, CREATESCENESTRUCT::TEXTSIZE);
    case SCENE_PARAM_CALLERTEXTW:
        return callerText && wide && strcpynW(callerText, wide, CREATESCENESTRUCT::TEXTSIZE);
    case SCENE_PARAM_NOTEA:
        return !isMerging && loaderNote.Set(narrow);
    case SCENE_PARAM_NOTEW:
        return !isMerging && loaderNote.Set(wide);
    case SCENE_PARAM_APPENDNOTEA:
        return narrow && loaderNote.Add(narrow);
    case SCENE_PARAM_APPENDNOTEW:
        return wide && loaderNote.Add(wide);
    case SCENE_PARAM_FORMATNAMEA:
        return isMerging || formatName.Set(narrow);
    case SCENE_PARAM_FORMATNAMEW:
        return isMerging || formatName.Set(wide);
    case SCENE_PARAM_DRIVERNAME:
        return driverName.Set(narrow);
    case SCENE_PARAM_RESERVED1016:
        return 0;
    case SCENE_PARAM_GRIDMODE:
        if (const int mode = static_cast<int>(value); mode != render->gridMode) {
            _SetGridMode(mode);
            UpdateScreen(SCREEN_CHANGED, nullptr);
        }
        return 1;
    case SCENE_PARAM_SMOOTHANGLE:
        render->smoothAngle = float(*reinterpret_cast<const float*>(value) * DEGREES);
        DoneSmoothGroups();
        UpdateScreen(SCREEN_CHANGED, nullptr);
        return 1;
    default:
        return e3_NODE::SetParam(id, value, type);
    }
}

e3_WORD TSCENE3D::GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    if (const int color = GetColorIndex(id, type); color >= 0)
        return TakeColor(GetColor(color), value, type);
    if (const SETTING* const setting = FindSetting(id, CANTGET))
        return Get(*this, *setting, value);
    const DRIVERINFO* const info = driver ? driver->info : nullptr;
    auto* const wide = reinterpret_cast<wchar_t*>(value);
    switch (id) {
    case SCENE_PARAM_DRIVERINFO:
        return reinterpret_cast<e3_WORD>(info);
    case SCENE_PARAM_DRIVERNAME:
        (info ? info->name : driverName).Get(wide, TEXTSIZE);
        return 1;
    case SCENE_PARAM_FORMATNAMEA:
        formatName.Get(reinterpret_cast<char*>(value), TEXTSIZE);
        return 1;
    case SCENE_PARAM_FORMATNAMEW:
        formatName.Get(wide, TEXTSIZE);
        return 1;
    case SCENE_PARAM_RESERVED1016:
        return 0;
    case SCENE_PARAM_SMOOTHRADIANS:
        *reinterpret_cast<float*>(value) = float(render->smoothAngle / DEGREES);
        return 1;
    case SCENE_PARAM_VIEWWIDTH:
        return activeViewport ? activeViewport->width : 0;
    case SCENE_PARAM_VIEWHEIGHT:
        return activeViewport ? activeViewport->height : 0;
    default:
        return e3_NODE::GetParam(id, value, type);
    }
}

// --- The engine's settings

uint32_t TSCENE3D::GetValueI(const e3_GUID* root, const char* key, uint32_t value)
{
    return api->GetValueI(root, key, value);
}

bool TSCENE3D::SetValueI(const e3_GUID* root, const char* key, uint32_t value)
{
    return api->SetValueI(root, key, value);
}

bool TSCENE3D::GetValueC(const e3_GUID* root, const char* key, char* buffer, int size)
{
    return api->GetValueC(root, key, buffer, size);
}

bool TSCENE3D::SetValueC(const e3_GUID* root, const char* key, const char* value)
{
    return api->SetValueC(root, key, value);
}

float TSCENE3D::GetValueF(const e3_GUID* root, const char* key, float value)
{
    return api->GetValueF(root, key, value);
}

bool TSCENE3D::SetValueF(const e3_GUID* root, const char* key, float value)
{
    return api->SetValueF(root, key, value);
}

bool TSCENE3D::GetValueW(const e3_GUID* root, const char* key, wchar_t* buffer, int size)
{
    return api->GetValueW(root, key, buffer, size);
}

bool TSCENE3D::SetValueW(const e3_GUID* root, const char* key, const wchar_t* value)
{
    return api->SetValueW(root, key, value);
}
