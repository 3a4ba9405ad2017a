// The script class "Material".
#pragma once

#include "Scripting/Modules/V4CWqSceneObject.h"

#include <array>

class e3_MATERIAL;
class V4CWqColor;
class V4CWqTexture;

class V4CWqMaterial final : public V4CWqSceneObject
{
public:
    static constexpr char mClassName[] = "Material";
    static V4CWqClass& Class();

    V4CWqMaterial(V4CTeruInstance* instance, e3_MATERIAL* material);
    ~V4CWqMaterial() override;

    e3_MATERIAL* GetMaterial() const; // null once it has ended

private:
    template<int ID> static constexpr Access Amount();
    template<long SELECTOR> QxCore::InterfacePtr<V4CWqColor> Color() const; // V4EOwnedColor
    template<int SLOT> QxCore::InterfacePtr<V4CWqTexture> Texture() const;
    void SetPhong(Loose<double> value);

    // Made when first read: ambient, diffuse, emissive and specular; and by the material's maps.
    mutable std::array<QxCore::InterfacePtr<V4CWqColor>, 4> colors;
    mutable std::array<QxCore::InterfacePtr<V4CWqTexture>, 8> textures;
};
