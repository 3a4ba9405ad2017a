// The description of a scene for editors: its settings in three categories, and for each render
// mode which of them matter.
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCXmlNode.h"
#include "Graph/E3GCPropertyInfo.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"

#include <span>
#include <string>

namespace
{

constexpr e3_PROPERTYINFO SHADOWSIZE = {SCENE_PARAM_SHADOWSIZE, 1435, "int", "512", "64", "2048"};
constexpr e3_PROPERTYINFO SHADOW[] = {
    {SCENE_PARAM_SHADOWRADIUS, 3301, "int", "10", "1", "64"},
    {SCENE_PARAM_SHADOWSHOWHIDDEN, 1544, "bool", "false"},
    {SCENE_PARAM_SHADOWOPACITY, 709, "float", "0.6", "0", "1.0"},
};

constexpr e3_PROPERTYINFO DISPLAY[] = {
    {SCENE_PARAM_OWNLIGHTS, 2799, "bool", "false"},
    {SCENE_PARAM_HIGHLIGHTS, 2275, "bool", "true"},
    {SCENE_PARAM_GRIDMODE, 2024, "int", "1", "0", "3"},
    {SCENE_PARAM_GRIDSIZE, 3115, "int", "10", "1", "30"},
    {SCENE_PARAM_SMOOTH, 1202, "bool", "true"},
    {SCENE_PARAM_SMOOTHANGLE, 2801, "float", "35", "0.0", "180.0"},
    {SCENE_PARAM_STOREDNORMALS, 1221, "bool", "true"},
    {SCENE_PARAM_DEFAULTMATERIALS, 1231, "bool", "false"},
    {SCENE_PARAM_TRANSPARENCY, 1232, "bool", "true"},
    {SCENE_PARAM_TEXTURES, 1233, "bool", "true"},
    {SCENE_PARAM_BOUNDS, 1240, "bool", "false"},
    {SCENE_PARAM_AXIS, 1241, "bool", "false"},
    {SCENE_PARAM_LIGHTS, 1242, "bool", "false"},
    {SCENE_PARAM_VERTEXCROSSES, 1243, "bool", "false"},
    {SCENE_PARAM_FOG, 2660, "bool", "false"},
    {SCENE_PARAM_SHOWHIDDEN, 1245, "bool", "true"},
    {SCENE_PARAM_BONES, 2435, "bool", "false"},
    {SCENE_PARAM_CLIPPLANE, 1224, "bool", "false"},
    {SCENE_PARAM_SPRITES, 2437, "bool", "true"},
};
constexpr e3_PROPERTYINFO LIGHTSCHEME = {SCENE_PARAM_LIGHTSCHEME, 2796, "int", "9", "1", "10"};
constexpr e3_PROPERTYINFO MOREDISPLAY[] = {
    {SCENE_PARAM_CONSTANTAMBIENT, 2613, "color", "0", "0", "1e31"},
    {SCENE_PARAM_CONSTANTLIGHT, 2614, "color", "0", "0", "1e31"},
    {SCENE_PARAM_FLOORPLANE, 3306, "int", "0", "0", "5"},
    {SCENE_PARAM_OUTLINEWIDTH, 3358, "float", "1.4", "0", "64"},
    {SCENE_PARAM_OUTLINEANGLE, 3359, "float", "45", "0", "64"},
    {SCENE_PARAM_EXTRACOLORAMOUNT, 3360, "float", "0.4", "0", "1"},
    {SCENE_PARAM_EXTRACOLORAMOUNT + 1, 3361, "float", "0.4", "0", "1"},
    {SCENE_PARAM_EXTRACOLORAMOUNT + 2, 3362, "float", "0.4", "0", "1"},
    {SCENE_PARAM_EXTRACOLORAMOUNT + 3, 3363, "float", "0", "0", "1"},
};

// By LIGHT_SCHEME, from LIGHT_SCHEME_SCENE on.
constexpr int SCHEMENAMES[] = {1177, 1169, 1170, 1171, 1172, 1173, 1174, 1175, 2555, 2556, 1176};

// What matters in every render mode, in the lit ones, and in shaded illustrations besides.
constexpr int COMMON[] = {
    SCENE_PARAM_FLOORPLANE,
    SCENE_PARAM_GRIDMODE,
    SCENE_PARAM_GRIDSIZE,
    SCENE_PARAM_BOUNDS,
    SCENE_PARAM_AXIS,
    SCENE_PARAM_LIGHTS,
    SCENE_PARAM_VERTEXCROSSES,
    SCENE_PARAM_CLIPPLANE,
    SCENE_PARAM_SPRITES,
    SCENE_PARAM_BONES,
    SCENE_PARAM_FOG,
    int(SCENE_PARAM_COLOR) + SCENE_COLOR_BACKGROUND,
    int(SCENE_PARAM_COLOR) + SCENE_COLOR_GRADIENT,
};
constexpr int LIT[] = {
    SCENE_PARAM_OWNLIGHTS,       SCENE_PARAM_SMOOTHANGLE,      SCENE_PARAM_STOREDNORMALS,
    SCENE_PARAM_SMOOTH,          SCENE_PARAM_DEFAULTMATERIALS, SCENE_PARAM_TRANSPARENCY,
    SCENE_PARAM_TEXTURES,        SCENE_PARAM_LIGHTSCHEME,      SCENE_PARAM_HIGHLIGHTS,
    SCENE_PARAM_CONSTANTAMBIENT, SCENE_PARAM_CONSTANTLIGHT,    SCENE_PARAM_SHOWHIDDEN,
};
constexpr int ILLUSTRATION[] = {
    SCENE_PARAM_OUTLINEWIDTH,         SCENE_PARAM_OUTLINEANGLE,
    SCENE_PARAM_EXTRACOLORAMOUNT,     SCENE_PARAM_EXTRACOLORAMOUNT + 1,
    SCENE_PARAM_EXTRACOLORAMOUNT + 2, SCENE_PARAM_EXTRACOLORAMOUNT + 3,
};

void SetNumber(e3_XMLNODE* node, const char* name, int number)
{
    node->SetAttribute(name, std::to_string(number).c_str());
}

void AddAll(e3_XMLNODE* category, std::span<const e3_PROPERTYINFO> properties)
{
    for (const e3_PROPERTYINFO& property : properties)
        AddProperty(category, property);
}

void AddColor(e3_XMLNODE* category, int id, int name, uint32_t defaultValue)
{
    AddProperty(category, {id, name, "color", std::to_string(defaultValue).c_str()});
}

void Refer(e3_XMLNODE* group, std::span<const int> ids)
{
    for (const int id : ids)
        SetNumber(group->AddChild("Property"), "prop", id);
}

void AddRenderTypes(e3_XMLNODE* category, e3_XMLNODE* groups)
{
    constexpr int NAMES = 1840;
    const std::string last = std::to_string(RENDER_MODE_COUNT - 1);
    e3_XMLNODE* const property =
        AddProperty(category, {SCENE_PARAM_RENDERTYPE, 1471, "int", "8", "1", last.c_str()});
    for (int type = RENDER_MODE_BOUNDING_BOX; type < int(RENDER_MODE_COUNT); ++type) {
        const std::wstring ownName = e3Wide(e3GetRenderMode(type).name);
        const wchar_t* const name = LstrEx(NAMES + type, ownName.c_str());
        e3_XMLNODE* const choice = property->AddChild("Enum");
        SetNumber(choice, "value", type);
        choice->SetAttribute("name", name);
        SetNumber(choice, "group", type);

        e3_XMLNODE* const group = groups->AddChild("Group");
        SetNumber(group, "id", type);
        group->SetAttribute("name", name);
        Refer(group, COMMON);
        const bool isIllustration = type == RENDER_MODE_SHADED_ILLUSTRATION;
        if (type == RENDER_MODE_SOLID || type == RENDER_MODE_TRANSPARENT || isIllustration)
            Refer(group, LIT);
        if (isIllustration)
            Refer(group, ILLUSTRATION);
    }
}

void AddColors(e3_XMLNODE* category)
{
    constexpr int NAMES = 2640, EXTRANAMES = 3364;
    uint32_t colors[SCENE_COLOR_COUNT];
    RENDER::SetDefaultColors(colors);
    for (int i = 0; i < SCENE_COLOR_COUNT; ++i)
        AddColor(category, SCENE_PARAM_COLOR + i, NAMES + i, colors[i]);
    for (int i = 0; i < 4; ++i)
        AddColor(category, SCENE_COLOR_EXTRA + i, EXTRANAMES + i, i % 2 ? 0xFFFFFF : 0);
}

} // namespace

E3RESULT TSCENE3D::QueryInfo(e3_XMLNODE* node, uint32_t)
{
    constexpr int SHADOWNAME = 2674, DISPLAYNAME = 2323, COLORSNAME = 1300;

    node->SetDeclaration(L"xml version=\"1.0\"");
    e3_XMLNODE* const description = node->AddChild("Interface");
    e3_XMLNODE* const methods = description->AddChild("Methods");
    e3_XMLNODE* const properties = description->AddChild("Properties");
    e3_XMLNODE* const groups = description->AddChild("Groups");

    e3_XMLNODE* category = AddCategory(properties, Lstr(SHADOWNAME));
    e3_XMLNODE* const edge = AddProperty(category, SHADOWSIZE);
    for (int size = 64; size <= 2048; size *= 2) {
        e3_XMLNODE* const choice = edge->AddChild("Enum");
        SetNumber(choice, "name", size);
        SetNumber(choice, "value", size);
    }
    AddAll(category, SHADOW);

    category = AddCategory(properties, Lstr(DISPLAYNAME));
    AddRenderTypes(category, groups);
    AddAll(category, DISPLAY);
    e3_XMLNODE* const schemes = AddProperty(category, LIGHTSCHEME);
    for (int scheme = LIGHT_SCHEME_SCENE; scheme <= LIGHT_SCHEME_HEADLAMP; ++scheme) {
        e3_XMLNODE* const choice = schemes->AddChild("Enum");
        SetNumber(choice, "value", scheme);
        choice->SetAttribute("name", Lstr(SCHEMENAMES[scheme]));
    }
    AddAll(category, MOREDISPLAY);

    AddColors(AddCategory(properties, Lstr(COLORSNAME)));

    e3_XMLNODE* const collapse = methods->AddChild("Method");
    collapse->AddChild("Name")->SetText(L"Collapse");
    collapse->AddChild("Id")->SetText(L"1");
    return 1;
}
