// The script class "Color" in two forms: one has its own components, the other reads and writes a
// colour of the engine.
#pragma once

#include "Graph/E3GCGeneric.h"
#include "Scripting/Modules/V4CWqObject.h"

#include <cstdint>

class V4CWqColor : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Color";
    static V4CWqClass& Class();

    // Components are nominally 0 to 1. False when the engine object refuses.
    virtual bool Set3(float r, float g, float b) = 0;
    virtual bool Get3(float& r, float& g, float& b) const = 0;

    uint32_t getColorRef() const; // 0x00BBGGRR, each component's low 8 bits

protected:
    explicit V4CWqColor(V4CTeruInstance* instance) : V4CWqObject(Class(), instance) {}

    int Construct(const QxCore::Array& args) override; // none, a Color, or three numbers

private:
    template<int INDEX> float GetComponent() const;
    template<int INDEX> void SetComponent(Loose<double> value);
    QxCore::ErrorCode Set(Rest args) { return QxCore::ErrorCode(Construct(*args.args)); }
    QxCore::String ToString(Rest);
};

class V4CWqColorStandAlone final : public V4CWqColor
{
public:
    explicit V4CWqColorStandAlone(float r = 0, float g = 0, float b = 0)
        : V4CWqColor(nullptr), r(r), g(g), b(b)
    {
    }
    bool Set3(float newR, float newG, float newB) override
    {
        return r = newR, g = newG, b = newB, true;
    }
    bool Get3(float& outR, float& outG, float& outB) const override
    {
        return outR = r, outG = g, outB = b, true;
    }

private:
    float r, g, b;
};

// Which colour of an object. A scene's others are the entries of its colour table, SCENE_COLOR.
enum V4EOwnedColor : long {
    V4E_COLOR_SCENEAMBIENT = -1, // of a scene
    V4E_COLOR_LIGHT = 1,         // of a node with a light
    V4E_COLOR_AMBIENT = 2,       // of a material, like the next three
    V4E_COLOR_DIFFUSE = 3,
    V4E_COLOR_EMISSIVE = 4,
    V4E_COLOR_SPECULAR = 5,
    V4E_COLOR_WIRE = 6, // of a node
};

class V4CWqColorOwned final : public V4CWqColor
{
public:
    V4CWqColorOwned(V4CTeruInstance* instance, e3_GENERIC* object, long selector,
                    bool isSceneColor);
    bool Set3(float r, float g, float b) override;
    bool Get3(float& r, float& g, float& b) const override;

protected:
    int CallAsFunction(const QxCore::Array& args, QxCore::Variant& result) override; // another one
    bool IsGone() const override { return !object.get() || V4CWqColor::IsGone(); }

private:
    const e3_LINK<e3_GENERIC> object;
    const long selector;     // V4EOwnedColor, or an entry of the scene
    const bool isSceneColor; // the object is the scene
};
