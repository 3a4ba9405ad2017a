#include "Scripting/Modules/V4CWqRenderOptions.h"

#include "Scripting/Modules/V4CWqColor.h"

using namespace QxCore;

V4CWqClass& V4CWqRenderOptions::Class()
{
    using Self = V4CWqRenderOptions;
    static constexpr Member ROWS[] = {
        {"boundingBoxColor", 0, "Color", Reads<&Self::Color<SCENE_COLOR_BOUNDS>>()},
        {"clippingPlaneColor", 1, "Color", Reads<&Self::Color<SCENE_COLOR_CLIPPLANE>>()},
        {"clippingPlaneIntersectionColor", 2, "Color", Reads<&Self::Color<SCENE_COLOR_XSECTION>>()},
        {"defaultAmbientColor", 3, "Color", Reads<&Self::Color<SCENE_COLOR_AMBIENT>>()},
        {"defaultDiffuseColor", 4, "Color", Reads<&Self::Color<SCENE_COLOR_DIFFUSE>>()},
        {"defaultEmissiveColor", 5, "Color", Reads<&Self::Color<SCENE_COLOR_EMISSIVE>>()},
        {"defaultSpecularColor", 6, "Color", Reads<&Self::Color<SCENE_COLOR_SPECULAR>>()},
        {"illustrationRenderModeFaceColor", 7, "Color",
         Reads<&Self::Color<SCENE_COLOR_ILLUSTRATIONFACES>>()},
        {"illustrationRenderModeLineColor", 8, "Color",
         Reads<&Self::Color<SCENE_COLOR_ILLUSTRATIONLINES>>()},
        {"pointsRenderModeColor", 9, "Color", Reads<&Self::Color<SCENE_COLOR_VERTICES>>()},
        {"shadedIllustrationRenderModeLineColor", 10, "Color",
         Reads<&Self::Color<SCENE_COLOR_SHADEDILLUSTRATIONLINES>>()},
        {"solidRenderModeLineColor", 11, "Color", Reads<&Self::Color<SCENE_COLOR_LINES>>()},
        {"transparentBoundsRenderModeColor", 12, "Color",
         Reads<&Self::Color<SCENE_COLOR_TRANSPARENTBOUNDS>>()},
        {"wireframeRenderModeColor", 13, "Color", Reads<&Self::Color<SCENE_COLOR_WIREFRAME>>()},
        {"xAxisColor", 14, "Color", Reads<&Self::Color<SCENE_COLOR_XAXIS>>()},
        {"yAxisColor", 15, "Color", Reads<&Self::Color<SCENE_COLOR_YAXIS>>()},
        {"zAxisColor", 16, "Color", Reads<&Self::Color<SCENE_COLOR_ZAXIS>>()},
        {"solidGridColorEven", 17, "Color", Reads<&Self::Color<SCENE_COLOR_GRIDDARK>>()},
        {"solidGridColorOdd", 18, "Color", Reads<&Self::Color<SCENE_COLOR_GRIDLIGHT>>()},
        {"transparentGridColorEven", 19, "Color",
         Reads<&Self::Color<SCENE_COLOR_TRANSPARENTGRIDDARK>>()},
        {"transparentGridColorOdd", 20, "Color",
         Reads<&Self::Color<SCENE_COLOR_TRANSPARENTGRIDLIGHT>>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqRenderOptions::V4CWqRenderOptions(V4CTeruInstance* instance, TSCENE3D* scene)
    : V4CWqObject(Class(), instance), scene(scene)
{
}

V4CWqRenderOptions::~V4CWqRenderOptions() = default;

template<int ENTRY> InterfacePtr<V4CWqColor> V4CWqRenderOptions::Color() const
{
    InterfacePtr<V4CWqColor>& color = colors[ENTRY];
    if (!color)
        color = V4CNew<V4CWqColorOwned>(GetInstance(), scene.get(), ENTRY, true).get();
    return color;
}
