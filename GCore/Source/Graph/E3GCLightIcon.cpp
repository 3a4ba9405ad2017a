// The icons of lights: which one, where, and how it is painted and picked.
#include "Graph/E3GCIcons.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCNode.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCViewMatrix.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCRenderSpec.h"

#include <algorithm>
#include <iterator>
#include <numbers>
#include <vector>

namespace
{

constexpr float PI = std::numbers::pi_v<float>;
constexpr POINT3D WHITE{1, 1, 1};
constexpr POINT3D BLUE{128 / 255.f, 152 / 255.f, 1};
constexpr POINT3D SOCKET{220 / 255.f, 160 / 255.f, 128 / 255.f};

enum SHAPE { BULB, ARROW, LAMP, BEAM };

struct ICON {
    const unsigned char (*faces)[6];
    int faceCount;
    const float (*vertices)[3];
    int vertexCount;
    const float (*normals)[3];
};

ICON IconOf(int shape)
{
    const auto icon = [](const auto& faces, const auto& vertices, const auto& normals) {
        return ICON{faces, int(std::size(faces)), vertices, int(std::size(vertices)), normals};
    };
    switch (shape) {
    case ARROW:
        return icon(face_indicies_infinite, verticies_infinite, normals_infinite);
    case LAMP:
        return icon(face_indicies_spot, verticies_spot, normals_spot);
    case BEAM:
        return icon(face_indicies_dir, vertices_dir, normals_dir);
    default:
        return icon(face_indicies_point, verticies_point, normals_point);
    }
}

// The parts in the order of the icon's faces. What shines has the colour of the light.
std::vector<MREF> ColorsOf(int shape, const POINT3D& light)
{
    switch (shape) {
    case ARROW:
        return {{light, 120}};
    case LAMP:
        return {{BLUE, 43}, {WHITE, 11}, {BLUE, 14}, {WHITE, 8},
                {BLUE, 10}, {light, 51}, {WHITE, 48}};
    case BEAM:
        return {{light, 32}, {WHITE, 48}, {light, 32}};
    default:
        return {{light, 224}, {SOCKET, 44}};
    }
}

// Turns the icon so that its front looks along +z. A bulb hangs down, whichever axis that is.
POINT3D BaseRotation(int shape, uint8_t floorPlane)
{
    switch (shape) {
    case ARROW:
        return {-PI / 2, 0, 0};
    case LAMP:
        return {0, -PI / 2, 0};
    case BEAM:
        return {0, PI, 0};
    default:
        return floorPlane <= 1   ? POINT3D(0, PI / 2, 0)
               : floorPlane == 4 ? POINT3D(PI / 2, 0, 0)
                                 : POINT3D();
    }
}

} // namespace

int LIGHT3D::GetShape()
{
    return type == LIGHT_INFINITE      ? ARROW
           : type == LIGHT_SPOT        ? LAMP
           : type == LIGHT_DIRECTIONAL ? BEAM
                                       : BULB;
}

void LIGHT3D::GetLightMatrix(e3_VIEWPORT* viewport, const MATRIX3D* nodeMatrix, MATRIX3D& out)
{
    constexpr float PIXELS = 10, BULBSIZE = 1.666666f, LAMPSIZE = 1.66666f, ARROWSIZE = 5;

    const MATRIX3D toWorld = nodeMatrix ? *nodeMatrix : MATRIX3D();
    POINT3D place = type == LIGHT_INFINITE ? POINT3D() : toWorld.PointTransform(position);
    POINT3D aim(1, 0, 0);
    float size = BULBSIZE;
    if (GetShape() != BULB) {
        POINT3D travel = toWorld.VectorTransform(direction);
        if (targetNode)
            travel = targetNode.GetPlace() - place;
        if (travel.Length() != 0)
            travel.Normalize();
        aim = -travel;
        size = LAMPSIZE;
    }
    if (type == LIGHT_INFINITE) {
        place = SCENEBOX(scene).BesideScene(aim, scene->render->lightIconScale);
        size = ARROWSIZE * scene->exportScale;
    }
    size *= TSCENE3D::CalcWidgetScaleFactor(viewport, place, PIXELS);

    MATRIX3D view, aimAtLight;
    out.SetScale(POINT3D(size, size, size));
    out.Rotate(BaseRotation(GetShape(), scene->floorPlane));
    GetMatrixFromUpDir(view, POINT3D(), aim, POINT3D(0, 1, 0));
    aimAtLight.Invert(view);
    out.Transform(aimAtLight);
    out.Offset(place);
}

E3RESULT LIGHT3D::PreRender(e3_VIEWPORT* viewport, e3_NODE*, const MATRIX3D*, RENDER_SPEC2&,
                            e3_CONTEXT*)
{
    return scene && scene->_IsShowLights(viewport);
}

E3RESULT LIGHT3D::Render(e3_VIEWPORT* viewport, e3_NODE*, const MATRIX3D* matrix, RENDER_SPEC& spec,
                         e3_CONTEXT*)
{
    if (spec.pass != RENDER_PASS_MAIN || !scene)
        return E3_NOTIMPLEMENTED;
    const ICON icon = IconOf(GetShape());
    const std::vector<MREF> runs = ColorsOf(GetShape(), color);
    MATRIX3D place;
    GetLightMatrix(viewport, matrix, place);
    PaintSpecObject(viewport, runs.data(), place, icon.vertices, icon.vertexCount, icon.faces,
                    icon.faceCount, icon.normals, true);
    return 1;
}

bool LIGHT3D::HitTest(e3_HITTEST* pick, const MATRIX3D* matrix)
{
    if (!scene || !scene->_IsShowLights(pick->viewport))
        return false;
    const ICON icon = IconOf(GetShape());
    MATRIX3D place;
    GetLightMatrix(pick->viewport, matrix, place);
    return TSCENE3D::SpecHitTest(pick, place, icon.vertices, icon.vertexCount, icon.faces,
                                 icon.faceCount);
}
