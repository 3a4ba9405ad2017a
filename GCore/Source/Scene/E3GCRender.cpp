#include "Scene/E3GCRender.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCError.h"
#include "Graph/E3GCPalette.h"
#include "Math/E3GCPoint.h"

#include <algorithm>
#include <iterator>
#include <string>

namespace
{

// In the order of SCENE_COLOR.
constexpr uint32_t DEFAULTCOLORS[SCENE_COLOR_COUNT] = {
    0x323232, 0x32B432, 0xFFFFFF, 0xC0C0C0, 0x7FC0FF, 0xFFFFFF, 0xCCCCCC, 0x8C8282, 0xCC6464,
    0x8C5050, 0xFFFFFF, 0xC0C0C0, 0x1E1E1E, 0xC0C0C0, 0x00FF00, 0xFF0000, 0x0000FF, 0x7F7F7F,
    0xFF8080, 0xFFFFFF, 0xFFFFFF, 0x000000, 0xFF8080, 0x00FFFF, 0x7F7F7F, 0x00FF00, 0x0000FF,
    0xFFCCC0, 0xFFC0C0, 0x000000, 0x000000, 0x000000, 0xC7C7C7, 0x0A0AFF, 0x000000, 0xFFFFFF,
};

} // namespace

RENDER::RENDER(const RENDER* source)
{
    if (source && source->size == sizeof(RENDER)) {
        *this = *source;
        refCount = 1;
    } else {
        SetDefaultColors(colors);
        if (api)
            ReadRegistryColors(nullptr, colors);
    }
}

int RENDER::AddRef() { return ++refCount; }

int RENDER::Release()
{
    if (--refCount)
        return refCount;
    delete this;
    return 0;
}

void RENDER::SetDefaultColors(uint32_t* table)
{
    if (table)
        std::copy(std::begin(DEFAULTCOLORS), std::end(DEFAULTCOLORS), table);
    else
        e3ASSERT("no table of colours");
}

void RENDER::ReadRegistryColors(const char* root, uint32_t* table)
{
    if (!table) {
        e3ASSERT("no table of colours");
        return;
    }
    for (int i = 0; i < SCENE_COLOR_COUNT; ++i) {
        const std::string name = std::string(root ? root : "Colors") + '\\' + std::to_string(i);
        table[i] = api->GetValueI(nullptr, name.c_str(), table[i]);
    }
}

bool RENDER::Compare(const RENDER* other, bool partial) const
{
    const auto sameSwitches = [&](uint32_t mask) {
        return (switches & mask) == (other->switches & mask);
    };
    const auto sameExtraColors = [&] {
        return std::equal(extraColors, extraColors + 3, other->extraColors) &&
               std::equal(extraColorAmounts, extraColorAmounts + 3, other->extraColorAmounts);
    };
    if (renderType != other->renderType ||
        (switches2 ^ other->switches2) & RENDER_SWITCH2_SHOWHIDDEN ||
        lightScheme != other->lightScheme || smoothAngle != other->smoothAngle ||
        !sameSwitches(RENDER_SWITCH_OWNLIGHTS | RENDER_SWITCH_SMOOTH | RENDER_SWITCH_STOREDNORMALS |
                      RENDER_SWITCH_NOTRANSPARENCY | RENDER_SWITCH_DEFAULTMATERIALS |
                      RENDER_SWITCH_TEXTURES | RENDER_SWITCH_HIGHLIGHTS))
        return false;
    if (partial)
        return renderType != RENDER_MODE_SHADED_ILLUSTRATION || sameExtraColors();
    return sameExtraColors() &&
           std::equal(std::begin(byteSettings), std::end(byteSettings), other->byteSettings) &&
           optionWord1 == other->optionWord1 && optionByte1 == other->optionByte1 &&
           optionByte2 == other->optionByte2 && gridMode == other->gridMode &&
           sameSwitches(RENDER_SWITCH_BOUNDS | RENDER_SWITCH_LIGHTS | RENDER_SWITCH_VERTEXCROSSES |
                        RENDER_SWITCH_BONES | RENDER_SWITCH_SPRITES | RENDER_SWITCH_TEXTUREALPHA |
                        RENDER_SWITCH_POINTLIGHTS | RENDER_SWITCH_FOG | RENDER_SWITCH_CLIPPLANE |
                        RENDER_SWITCH_AXIS | RENDER_SWITCH_DROPSHADOW) &&
           outlineWidth == other->outlineWidth && outlineAngle == other->outlineAngle &&
           defaultGlossiness == other->defaultGlossiness &&
           defaultSpecularStrength == other->defaultSpecularStrength &&
           defaultReflection == other->defaultReflection &&
           lightIconScale == other->lightIconScale && optionByte3 == other->optionByte3 &&
           drawOptions == other->drawOptions && gridSize == other->gridSize &&
           optionWord2 == other->optionWord2 && optionWord3 == other->optionWord3 &&
           optionByte4 == other->optionByte4 && ghostFactor == other->ghostFactor &&
           transparencyFactor == other->transparencyFactor && defaultZoom == other->defaultZoom &&
           showNodeAxis == other->showNodeAxis && viewAngle1 == other->viewAngle1 &&
           viewAngle2 == other->viewAngle2;
}

uint32_t UnifyColorI(e3_WORD value, e3_VALUETYPE type)
{
    if (type != e3_VALUE_POINT3D)
        return static_cast<uint32_t>(value);
    return PackColor(*reinterpret_cast<const POINT3D*>(value));
}
