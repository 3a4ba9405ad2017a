#include "common/Saturate.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCMaterialTable.h"
#include "Graph/E3GCPalette.h"
#include "Graph/E3GCShader.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <strings.h>
#include <tuple>
#include <utility>

namespace
{

// Flags of Update with which the shader looks at the material again.
constexpr uint32_t UPDATE_SHADER = 0x600;
constexpr uint16_t NOCOORDINATES = 0xFFFF;

constexpr uint32_t SIDES = e3_FLAG_NEVERSHOWHIDDEN | e3_FLAG_ALWAYSSHOWHIDDEN;

uint32_t Byte(float part) { return Saturate<int>(part * 255) & 0xFF; }

POINT3D Limited(POINT3D color)
{
    color.Limit(0, 1);
    return color;
}

POINT3D Product(const POINT3D& a, const POINT3D& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }

// Coordinates are moved, turned and scaled, those of a centred map about its middle.
void BuildMatrix(MATERIALMAP& map)
{
    const float middle = map.flags & MAPFLAG_CENTERED ? 0.5f : 0;
    const double angle = map.angle;
    const double cosine = angle ? std::cos(angle) : 1; // a material has many maps, and few are
    const double sine = angle ? std::sin(angle) : 0;   // turned
    const auto setRow = [&](int row, double u, double v) {
        map.matrix[row][0] = static_cast<float>((u * cosine - v * sine) * map.uScale);
        map.matrix[row][1] = static_cast<float>((u * sine + v * cosine) * map.vScale);
    };
    setRow(0, 1, 0);
    setRow(1, 0, 1);
    setRow(2, map.uOffset - middle, map.vOffset - middle);
    map.matrix[2][0] += middle;
    map.matrix[2][1] += middle;
}

bool HasAlphaChannel(const TPicture* picture)
{
    return picture && picture->header &&
           (picture->header->bits == 32 || picture->header->bits == 64 ||
            picture->header->bits == 128);
}

bool HaveSameBytes(e3_STREAM& a, e3_STREAM& b)
{
    const void *const bytes = a.GetMemoryBase(), *const others = b.GetMemoryBase();
    return bytes && others && a.GetSize() == b.GetSize() && !memcmp(bytes, others, a.GetSize());
}

bool HaveSameImage(TPicture* a, TPicture* b)
{
    if (a == b)
        return true;
    if (!a || !b)
        return false;
    if (!a->header && !b->header)
        return a->source && b->source && HaveSameBytes(*a->source, *b->source);
    if (!a->header || !b->header || a->width != b->width || a->height != b->height ||
        a->header->bits != b->header->bits)
        return false;
    if (a->palette && (a->colorCount != b->colorCount ||
                       memcmp(a->palette, b->palette, a->colorCount * sizeof(uint32_t))))
        return false;
    for (int y = 0; y < a->height; ++y) {
        if (memcmp(a->GetScanLine(y), b->GetScanLine(y), a->stride))
            return false;
    }
    return true;
}

// A file name stands for its picture, which may not be loaded yet.
bool HaveSameLook(const MATERIALMAP& a, const MATERIALMAP& b)
{
    const auto values = [](const MATERIALMAP& m) {
        return std::tie(m.flags, m.wordA, m.wordB, m.uScale, m.vScale, m.uOffset, m.vOffset,
                        m.angle, m.amount, m.source, m.fileName, m.secondName);
    };
    return values(a) == values(b) && (a.fileName.Length() || HaveSameImage(a.picture, b.picture));
}

// The block moves: names and pictures have one holder at a time.
void MoveBlock(MATERIALBLOCK& from, MATERIALBLOCK& to)
{
    to = from;
    for (MATERIALMAP& map : from.maps) {
        map.fileName.Done();
        map.secondName.Done();
        map.picture = nullptr;
    }
}

} // namespace

double GlossinessToPhong(double glossiness) { return 2 * exp2(10 * glossiness); }

double PhongToGlossiness(double phong) { return phong < 1e-10 ? 0 : log2(phong / 2) / 10; }

MATERIAL3D::MATERIAL3D(TSCENE3D* owner)
{
    scene = owner;
    SetDefault();
}

MATERIAL3D::~MATERIAL3D()
{
    if (backup)
        Restore();
    for (int map = 0; map < MAP_COUNT; ++map)
        DropPicture(map);
    DoneShader();
}

void MATERIAL3D::DeleteThis() { delete this; }
const char* MATERIAL3D::GetInterfaceName() { return "e3_material"; }
e3_TYPE MATERIAL3D::GetType() { return e3_TYPE_MATERIAL; }

bool MATERIAL3D::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_material") || e3_MATERIAL::IsTypeOf(name);
}

bool MATERIAL3D::IsTypeOf(e3_TYPE type) { return type == e3_TYPE_MATERIAL || type == e3_TYPE_ANY; }

int MATERIAL3D::GetDisplayNameA(char* buffer, int size)
{
    if (!buffer || size <= 0)
        return 0;
    if (name.Length())
        return name.Get(buffer, size);
    const int index = scene && scene->materials ? scene->materials->IndexOf(this) : -1;
    const int length = index == 0 ? snprintf(buffer, size, "Wendrake Default")
                                  : snprintf(buffer, size, "Material #%d", index);
    return std::min(length, size - 1);
}

void MATERIAL3D::SetDefault()
{
    static_cast<MATERIALVALUES&>(*this) = {};
    if (scene && scene->render) {
        const RENDER& settings = *scene->render;
        diffuse = UnpackColor(settings.colors[SCENE_COLOR_DIFFUSE]);
        ambient = UnpackColor(settings.colors[SCENE_COLOR_AMBIENT]);
        specular = UnpackColor(settings.colors[SCENE_COLOR_SPECULAR]);
        emissive = UnpackColor(settings.colors[SCENE_COLOR_EMISSIVE]);
        glossiness = settings.defaultGlossiness;
        specularStrength = settings.defaultSpecularStrength;
        reflection = settings.defaultReflection;
    }
    for (MATERIALMAP& map : maps) {
        map.uScale = map.vScale = 1;
        map.uOffset = map.vOffset = 0;
        map.amount = 1;
        map.source = 0;
    }
    maps[MAP_REFLECTION].source = NOCOORDINATES;
    maps[MAP_DIFFUSE].flags = MAPFLAG_DIFFUSE;
}

bool MATERIAL3D::IsDefault()
{
    MATERIAL3D* const fresh = new MATERIAL3D(scene);
    const bool isEqual = *this == *fresh;
    fresh->Release();
    return isEqual;
}

void MATERIAL3D::Update(uint32_t updateFlags)
{
    for (POINT3D* color : {&diffuse, &specular, &emissive, &ambient})
        color->Limit(0, 1);

    const MATERIALMAP& diffuseMap = maps[MAP_DIFFUSE];
    if (opacity < 1) {
        transparent = true;
        alpha = Saturate<int>(opacity * 255);
    } else {
        alpha = 255;
        transparent = (!(options & MATERIAL_OPTION_OPAQUE) && HasAlphaChannel(diffuseMap.picture) &&
                       diffuseMap.picture->flags & e3_PICTURE_USEALPHA) ||
                      (maps[MAP_OPACITY].picture && scene && scene->transparencyMode);
    }

    litDiffuse =
        diffuseMap.picture && !(diffuseMap.flags & MAPFLAG_MODULATE) ? POINT3D(1, 1, 1) : diffuse;
    packedDiffuse = Byte(diffuse.x) | Byte(diffuse.y) << 8 | Byte(diffuse.z) << 16;
    // Where a surface glows only its picture knows, which drivers add themselves.
    const MATERIALMAP& glow = maps[MAP_EMISSION];
    litBase = glow.picture || glow.fileName.Length() ? POINT3D() : emissive;
    if (scene)
        litBase = Limited(litBase + Product(ambient, scene->ambientLight) +
                          Product(ambient, scene->constantAmbient) + scene->constantLight);
    glossiness = std::clamp(glossiness, 0.0f, 1.0f);
    phong = static_cast<float>(std::max(GlossinessToPhong(glossiness), 0.0));
    litSpecular = specular * specularStrength;

    mapMask = 0;
    for (int map = 0; map < MAP_COUNT; ++map) {
        if (maps[map].picture)
            mapMask |= 1u << map;
        BuildMatrix(maps[map]);
    }
    if (shader && updateFlags & UPDATE_SHADER)
        shader->Attach(this, 0, 0);
}

// --- Copies

MATERIAL3D* MATERIAL3D::Clone(uint32_t)
{
    MATERIAL3D* const clone = scene ? scene->CreateMaterial(0) : new MATERIAL3D(nullptr);
    if (!clone)
        return nullptr;
    clone->DuplicateFrom(this);
    if (postProcessed) {
        clone->Update(0);
        clone->postProcessed = 1;
    }
    return clone;
}

void MATERIAL3D::DuplicateFrom(const MATERIAL3D* source)
{
    if (source == this)
        return;
    for (int i = 0; i < MAP_COUNT; ++i) {
        TPicture* const picture = source->maps[i].picture;
        if (picture)
            TakePicture(i, picture);
        else
            DropPicture(i);
        maps[i] = source->maps[i];
    }
    MATERIALTABLE.Copy(*this, *source);
    std::copy(std::begin(source->block227), std::end(source->block227), block227);
    alpha = source->alpha;
    transparent = source->transparent;
    mapMask = source->mapMask;
    options = source->options;
    flags = (flags & ~SIDES) | (source->flags & SIDES);
    textureFolder = source->textureFolder;
    name = source->name;
}

void MATERIAL3D::Copy(MATERIAL3D* target)
{
    if (target) {
        for (int map = 0; map < MAP_COUNT; ++map)
            target->DropPicture(map);
        MoveBlock(*this, *target);
    } else if (!backup) {
        backup = std::make_unique<MATERIALBLOCK>();
        MoveBlock(*this, *backup);
    }
}

void MATERIAL3D::Restore()
{
    if (!backup)
        return;
    for (int map = 0; map < MAP_COUNT; ++map)
        DropPicture(map);
    MoveBlock(*backup, *this);
    backup.reset();
}

bool MATERIAL3D::Compare(e3_GENERIC* other, uint32_t)
{
    const auto* const material = dynamic_cast<MATERIAL3D*>(other);
    return material && *this == *material;
}

bool operator==(const MATERIAL3D& a, const MATERIAL3D& b)
{
    return a.options == b.options && !((a.flags ^ b.flags) & SIDES) &&
           MATERIALTABLE.AreEqual(a, b) &&
           std::equal(a.maps, a.maps + MAP_COUNT, b.maps, HaveSameLook);
}

// --- Shader

bool MATERIAL3D::SetShaderEx(e3_SHADER* newShader)
{
    e3_PTR<e3_SHADER> next = e3Share(newShader); // it may be the one that goes
    DoneShader();
    shader = std::move(next);
    if (shader)
        shader->Attach(this, 0, 0);
    return true;
}

void MATERIAL3D::DoneShader()
{
    if (!shader)
        return;
    if (scene && scene->driver)
        scene->driver->OnReleased(DRIVER_RELEASED_SHADER, this);
    shader.reset();
}
