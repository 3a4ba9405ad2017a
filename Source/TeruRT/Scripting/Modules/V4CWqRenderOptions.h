// The script class "RenderOptions": the colours of render modes, axes and grid, as objects that
// write into the scene.
#pragma once

#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqObject.h"

#include <array>

class V4CWqColor;

class V4CWqRenderOptions final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "RenderOptions";
    static V4CWqClass& Class();

    V4CWqRenderOptions(V4CTeruInstance* instance, TSCENE3D* scene);
    ~V4CWqRenderOptions() override;

private:
    template<int ENTRY> QxCore::InterfacePtr<V4CWqColor> Color() const; // SCENE_COLOR

    const e3_LINK<TSCENE3D, true> scene;
    // Made when first read, by their entry.
    mutable std::array<QxCore::InterfacePtr<V4CWqColor>, SCENE_COLOR_COUNT> colors;
};
