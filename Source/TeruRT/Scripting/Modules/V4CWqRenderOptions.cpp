#include "Scripting/Modules/V4CWqRenderOptions.h"

#include "Scripting/Modules/V4CWqColor.h"

using namespace QxCore;

// The number is the selector of the scene's colour.
V4CWqClass& V4CWqRenderOptions::Class()
{
    using Self = V4CWqRenderOptions;
    static constexpr Member ROWS[] = {
        {"boundingBoxColor", 0, "Color", Reads<&Self::Color<0, 5>>()},
        {"clippingPlaneColor", 1, "Color", Reads<&Self::Color<1, 19>>()},
        {"clippingPlaneIntersectionColor", 2, "Color", Reads<&Self::Color<2, 18>>()},
        {"defaultAmbientColor", 3, "Color", Reads<&Self::Color<3, 8>>()},
        {"defaultDiffuseColor", 4, "Color", Reads<&Self::Color<4, 7>>()},
        {"defaultEmissiveColor", 5, "Color", Reads<&Self::Color<5, 10>>()},
        {"defaultSpecularColor", 6, "Color", Reads<&Self::Color<6, 9>>()},
        {"illustrationRenderModeFaceColor", 7, "Color", Reads<&Self::Color<7, 21>>()},
        {"illustrationRenderModeLineColor", 8, "Color", Reads<&Self::Color<8, 20>>()},
        {"pointsRenderModeColor", 9, "Color", Reads<&Self::Color<9, 3>>()},
        {"shadedIllustrationRenderModeLineColor", 10, "Color", Reads<&Self::Color<10, 22>>()},
        {"solidRenderModeLineColor", 11, "Color", Reads<&Self::Color<11, 4>>()},
        {"transparentBoundsRenderModeColor", 12, "Color", Reads<&Self::Color<12, 6>>()},
        {"wireframeRenderModeColor", 13, "Color", Reads<&Self::Color<13, 2>>()},
        {"xAxisColor", 14, "Color", Reads<&Self::Color<14, 11>>()},
        {"yAxisColor", 15, "Color", Reads<&Self::Color<15, 12>>()},
        {"zAxisColor", 16, "Color", Reads<&Self::Color<16, 13>>()},
        {"solidGridColorEven", 17, "Color", Reads<&Self::Color<17, 14>>()},
        {"solidGridColorOdd", 18, "Color", Reads<&Self::Color<18, 15>>()},
        {"transparentGridColorEven", 19, "Color", Reads<&Self::Color<19, 16>>()},
        {"transparentGridColorOdd", 20, "Color", Reads<&Self::Color<20, 17>>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqRenderOptions::V4CWqRenderOptions(V4CTeruInstance* instance, TSCENE3D* scene)
    : V4CWqObject(Class(), instance), scene(scene)
{
}

V4CWqRenderOptions::~V4CWqRenderOptions() = default;

template<int INDEX, long SELECTOR> InterfacePtr<V4CWqColor> V4CWqRenderOptions::Color() const
{
    InterfacePtr<V4CWqColor>& color = colors[INDEX];
    if (!color)
        color = V4CNew<V4CWqColorOwned>(GetInstance(), scene.get(), SELECTOR, true).get();
    return color;
}
