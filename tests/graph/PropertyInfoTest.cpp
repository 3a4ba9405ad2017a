#include "RunningEngine.h"
#include "Streams.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

std::string Describe(e3_GENERIC* object)
{
    const e3_PTR<e3_XMLNODE> document(
        static_cast<e3_XMLNODE*>(api->CreateExtension(E3_XMLDOCUMENT)));
    EXPECT_EQ(object->QueryInfo(document.get(), 0), 1);
    const e3_PTR<e3_STREAM> stream = NewMemoryStream();
    document->SaveText(stream.get());
    const std::vector<uint8_t> text = Bytes(stream.get());
    return {text.begin(), text.end()};
}

} // namespace

TEST(PropertyInfo, DescribesParametersToEditors)
{
    const RunningEngine engine;
    const e3_PTR<CAMERA3D> camera(new CAMERA3D(nullptr));
    const e3_PTR<LIGHT3D> light(new LIGHT3D(nullptr));
    const e3_PTR<TBONE3D> bone(new TBONE3D(nullptr));
    const e3_PTR<TOBJ3D> mesh(new TOBJ3D(nullptr));
    camera->origin = {1, 2.5f, -3};
    bone->text.Set(L"arm");

    const e3_PTR<e3_SUBD> smooth(new e3_SUBD);
    const e3_PTR<e3_SKIN> skin(new e3_SKIN);
    const e3_PTR<e3_NODE> joint(e3_NODE::Create(nullptr));
    joint->SetNameA("elbow");
    mesh->CreatePoints(3, false);
    skin->SetSource(0, mesh);
    skin->AddVertexWeight(0, joint, 1);
    skin->AddVertexWeight(2, joint, 1);
    skin->Fix();
    const struct {
        e3_GENERIC* object;
        const char* part;
    } cases[] = {
        {camera.get(), R"(<Category name="Camera">)"},
        {camera.get(), R"(name="Near clip distance" type="float" default="0" min="0" max="1e30" )"
                       R"(prop="508")"},
        {camera.get(), R"(name="Far clip distance" type="float" default="0" min="0" max="1e30" )"
                       R"(prop="509")"},
        {camera.get(), R"(<control scale="57.29577951308")"},
        {camera.get(), R"(<Enum name="Height" value="3")"},
        {camera.get(), R"(name="Position" type="point3d" default="1,2.5,-3")"},
        {light.get(), R"(<?xml version="1.0"?>)"},
        {light.get(), R"(name="Color" type="color" default="0" min="0" max="1e31" prop="400" )"
                      R"(readonly="1")"},
        {light.get(), R"(<Category name="Attenuation">)"},
        {bone.get(), R"(type="string" default="arm" min="" max="" prop="308" readonly="1")"},
        {bone.get(), R"(<control format="1/r^%g")"},
        {smooth.get(), R"(<Category name="Parameters">)"},
        {smooth.get(), R"(name="Subdivision level" type="int" default="2" min="1" max="16" )"
                       R"(prop="304")"},
        {skin.get(), R"(<Category name="Bones">)"},
        {skin.get(), R"(<Property name="elbow" default="2")"},
        {mesh.get(), R"(<Category name="Mesh">)"},
        {mesh.get(), R"(name="Faces" type="int" default="0" min="0" max="1e31" prop="309" )"
                     R"(readonly="1")"},
    };
    for (const auto& c : cases)
        EXPECT_THAT(Describe(c.object), HasSubstr(c.part));
}
