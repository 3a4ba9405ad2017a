// The descriptions of cameras, lights, bones and meshes for editors.
#include "Graph/E3GCPropertyInfo.h"

#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCXmlNode.h"
#include "Graph/E3GCBone.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCLight.h"
#include "Mesh/E3GCMesh.h"

#include <string>

e3_XMLNODE* AddProperties(e3_XMLNODE* object)
{
    return object->AddChild("Interface")->AddChild("Properties");
}

e3_XMLNODE* AddCategory(e3_XMLNODE* parent, const wchar_t* name)
{
    e3_XMLNODE* const category = parent->AddChild("Category");
    category->SetAttribute(L"name", name);
    return category;
}

e3_XMLNODE* AddProperty(e3_XMLNODE* category, const e3_PROPERTYINFO& property)
{
    const auto add = property.isReadOnly ? mAddParam : AddParam;
    return add(category, property.id, property.name, property.type, property.defaultValue,
               property.minimum, property.maximum, nullptr);
}

E3RESULT CAMERA3D::QueryInfo(e3_XMLNODE* node, uint32_t)
{
    constexpr int CAMERA = 1609, BINDINGS = 1785, POINTS = 3395;

    e3_XMLNODE* const properties = AddProperties(node);
    e3_XMLNODE* category = AddCategory(properties, Lstr(CAMERA));
    AddProperty(category, {e3_PARAM_CAMERAPERSPECTIVE, 1025, "bool", "1"});
    AddProperty(category, {e3_PARAM_CAMERAZOOM, 1740, "float", "1", "0.0", "1e20"});
    AddProperty(category, {e3_PARAM_CAMERAFOV, 702, "float", "0.7853981633", "0", "1.5707"})
        ->AddChild(L"control")
        ->SetAttribute(L"scale", L"57.29577951308"); // radians, shown as degrees
    e3_XMLNODE* const binding =
        AddProperty(category, {e3_PARAM_CAMERABINDING, 1783, "int", "0", "0", "3"});
    for (int i = CAMERA_BINDING_MIN; i <= CAMERA_BINDING_HEIGHT; ++i) {
        e3_XMLNODE* const choice = binding->AddChild(L"Enum");
        choice->SetAttribute(L"name", Lstr(BINDINGS + i));
        choice->SetAttribute("value", std::to_string(i).c_str());
    }
    AddProperty(category, {e3_PARAM_CAMERAFARCLIP, 3196, "float", "0", "0", "1e30"});
    AddProperty(category, {e3_PARAM_CAMERANEARCLIP, 3197, "float", "0", "0", "1e30"});

    category = AddCategory(properties, Lstr(POINTS));
    const struct {
        int id, name;
        POINT3D point;
    } points[] = {
        {e3_PARAM_CAMERAORIGIN, 3309, origin},
        {e3_PARAM_CAMERATARGET, 3310, target},
        {e3_PARAM_CAMERAUP, 3311, up},
    };
    for (const auto& each : points) {
        wchar_t text[128];
        e3sprintf(text, std::size(text), L"%g,%g,%g", each.point.x, each.point.y, each.point.z);
        AddProperty(category,
                    {each.id, each.name, "point3d", e3Narrow(text).c_str(), "-1e30", "1e30"});
    }
    return 1;
}

E3RESULT LIGHT3D::QueryInfo(e3_XMLNODE* node, uint32_t)
{
    constexpr int ATTENUATION = 1764;

    node->SetDeclaration(L"xml version=\"1.0\"");
    e3_XMLNODE* const category = AddCategory(AddProperties(node), L"Light");
    AddProperty(category, {e3_PARAM_LIGHTTYPE, 2796, "string", "none", nullptr, nullptr, true});
    AddProperty(category, {e3_PARAM_LIGHTCOLOR, 703, "color", "0", "0", "1e31", true});
    AddProperty(category, {e3_PARAM_LIGHTMULTIPLIER, 704, "float", "1.0", "0", "1e31"});
    AddProperty(category, {e3_PARAM_LIGHTINNERRANGE, 1767, "float", "0.0", "0", "1e31"});
    AddProperty(category, {e3_PARAM_LIGHTOUTERRANGE, 1768, "float", "0.0", "0", "1e31"});

    e3_XMLNODE* const inner = AddCategory(category, Lstr(ATTENUATION));
    AddProperty(inner,
                {e3_PARAM_LIGHTATTENUATION, ATTENUATION, "string", "none", nullptr, nullptr, true});
    AddProperty(inner, {e3_PARAM_LIGHTA, 1770, "float", "0.0", "0", "1e31"});
    AddProperty(inner, {e3_PARAM_LIGHTB, 1771, "float", "0.0", "0", "1e31"});
    AddProperty(inner, {e3_PARAM_LIGHTC, 1772, "float", "0.0", "0", "1e31"});
    return 1;
}

E3RESULT TBONE3D::QueryInfo(e3_XMLNODE* node, uint32_t)
{
    constexpr int BONE = 2927;

    e3_XMLNODE* const category = AddCategory(AddProperties(node), Lstr(BONE));
    const auto add = [&](int id, int name, const char* type, const char* defaultValue) {
        return AddProperty(category, {id, name, type, defaultValue, "", "", true});
    };
    char vertexSet[128] = "";
    text.Get(vertexSet, sizeof vertexSet);

    add(e3_PARAM_BONELENGTH, 2928, "float", "1");
    e3_XMLNODE* const falloffElement = add(e3_PARAM_BONEFALLOFF, 2933, "float", "1/r^XX");
    falloffElement->AddChild(L"control")->SetAttribute(L"format", L"1/r^%g");
    add(e3_PARAM_BONERADIUS1, 2929, "float", "n/a");
    add(e3_PARAM_BONERADIUS2, 2930, "float", "n/a");
    add(e3_PARAM_BONETEXT, 2931, "string", vertexSet);
    add(e3_PARAM_BONESTRENGTH, 2371, "float", "100");
    add(e3_PARAM_BONENORADII, 2372, "bool", "1");
    add(e3_PARAM_BONESCALEWEIGHTS, 2932, "bool", "1");
    return 1;
}

E3RESULT TOBJ3D::QueryInfo(e3_XMLNODE* node, uint32_t)
{
    constexpr int MESH = 2926;

    node->SetDeclaration(L"xml version=\"1.0\"");
    e3_XMLNODE* const category = AddCategory(AddProperties(node), Lstr(MESH));
    const std::pair<int, int> counts[] = {{e3_PARAM_POINTCOUNT, 2921},
                                          {e3_PARAM_FACECOUNT, 2922},
                                          {e3_PARAM_TEXPOINTCOUNT, 2923},
                                          {e3_PARAM_NORMALCOUNT, 2924}};
    for (const auto& [id, name] : counts)
        AddProperty(category, {id, name, "int", "0", "0", "1e31", true});
    return 1;
}
