// Surface materials: colours, amounts, an optional shader and 26 texture maps. Callers set the
// properties through numbered parameters; Update derives from them what painting and the lighting
// of meshes read. The scene owns its materials and the pictures of their maps.
#pragma once

#include "Graph/E3GCGeneric.h"
#include "Math/E3GCPoint.h"

#include <memory>

class e3_PICTURE;
class e3_SHADER;
class TPicture;

// Numbered parameters of a material. Floats, colours and blocks travel as pointers. Those that have
// a number for a name are kept for modules: the engine gives them no meaning.
enum : int {
    e3_PARAM_AMBIENT = 200,
    e3_PARAM_DIFFUSE = 201,
    e3_PARAM_SPECULAR = 202,
    e3_PARAM_OPTIONS = 203, // MATERIAL_OPTION
    e3_PARAM_MAP0FILE = 204,
    e3_PARAM_MAP0USCALE = 205,
    e3_PARAM_MAP0VSCALE = 206,
    e3_PARAM_MAP0UOFFSET = 207,
    e3_PARAM_MAP0VOFFSET = 208,
    e3_PARAM_SHADINGMODEL = 209,
    e3_PARAM_MATERIALOPACITY = 210,
    e3_PARAM_ANGLE211 = 211,
    e3_PARAM_MAP0HANDLE = 212,
    e3_PARAM_REFLECTION = 213,
    e3_PARAM_MAP1FILE = 214,
    e3_PARAM_EMISSIVE = 215,
    e3_PARAM_TEXTUREALPHA = 217,
    e3_PARAM_SPECULARSTRENGTH = 220,
    e3_PARAM_GLOSSINESS = 221,
    e3_PARAM_VALUE222 = 222,
    e3_PARAM_PHONG = 224,
    e3_PARAM_TEXTUREFOLDER = 225,
    e3_PARAM_REFRACTIONINDEX = 226,
    e3_PARAM_BLOCK227 = 227,
    e3_PARAM_VALUE228 = 228,
    e3_PARAM_VALUE229 = 229,
    e3_PARAM_VALUE230 = 230,
    e3_PARAM_VALUE231 = 231,
    e3_PARAM_USE233 = 232,
    e3_PARAM_VALUE233 = 233,
    e3_PARAM_METALNESS = 234,
    e3_PARAM_ROUGHNESS = 235,
    e3_PARAM_ALPHACUTOFF = 236,

    // The parameters of the maps, see e3MapParam.
    e3_PARAM_MAP = 0x4000,
    e3_PARAM_MAPSTEP = 0x100,
    e3_PARAM_MAPEND = 0x7FFF,
};

enum MATERIAL_MAPPARAM : int {
    MAPPARAM_FLAGS = 1,
    MAPPARAM_USCALE = 2,
    MAPPARAM_VSCALE = 3,
    MAPPARAM_UOFFSET = 4,
    MAPPARAM_VOFFSET = 5,
    MAPPARAM_ANGLE = 6,
    MAPPARAM_AMOUNT = 7,
    MAPPARAM_FILEA = 8,
    MAPPARAM_HANDLE = 9, // a bitmap's memory handle
    MAPPARAM_FILEW = 10,
    MAPPARAM_PICTURE = 11,
    MAPPARAM_WORDA = 12,
    MAPPARAM_WORDB = 13,
    MAPPARAM_SECONDNAMEW = 14,
    MAPPARAM_SECONDNAMEA = 15,
    MAPPARAM_SOURCE = 16,
};

constexpr int e3MapParam(int map, MATERIAL_MAPPARAM item)
{
    return e3_PARAM_MAP + map * e3_PARAM_MAPSTEP + static_cast<int>(item);
}

enum MATERIAL_OPTION : uint32_t {
    MATERIAL_OPTION_USE233 = 0x2,
    MATERIAL_OPTION_TEXTUREALPHA = 0x10, // pictures keep their alpha channel
    MATERIAL_OPTION_OPAQUE = 0x20,       // though nothing shows through it
};

// The numbers are shared with the usage counts of pictures and the texture stages of drivers.
enum MATERIAL_MAPID : int {
    MAP_DIFFUSE = 0,
    MAP_BUMP = 1,
    MAP_OPACITY = 2,
    MAP_REFLECTION = 3,
    MAP_REFRACTION = 4,
    MAP_SPECULAR = 5,
    MAP_AMBIENT = 6,
    MAP_EMISSION = 7,
    MAP_SPECULARSTRENGTH = 8,
    MAP_GLOSSINESS = 9,
    // Nothing paints these. Models are saved with them, and their pictures stay packed until then:
    // they have no pixels. Up to 15 and behind them all are free.
    MAP_NORMAL = 16,
    MAP_METAL = 17, // blue; green is the roughness
    MAP_OCCLUSION = 18,
    MAP_COUNT = 26,
};

enum MATERIAL_MAPFLAG : uint32_t {
    MAPFLAG_CLAMPU = 0x1,
    MAPFLAG_CLAMPV = 0x2,
    MAPFLAG_CENTERED = 0x4, // the transform turns and scales about (0.5, 0.5)
    MAPFLAG_MODULATE = 0x8, // the picture multiplies the colour instead of covering it
    MAPFLAG_DIFFUSE = 0x10, // set on map 0; no meaning of its own
    MAPFLAG_METAL = 0x20,   // of MAP_SPECULAR: where it is bright, the surface has its colour
};

struct MATERIALMAP {
    uint32_t flags = 0;
    uint32_t wordA = 0; // kept for modules, like wordB and secondName
    uint32_t wordB = 0;
    float uScale = 1;
    float vScale = 1;
    float uOffset = 0;
    float vOffset = 0;
    float angle = 0;
    float amount = 1;
    // 0: the mesh's texture coordinates; else it needs none. Mesh conversions take the first map
    // whose source is the number of a texture channel for that channel.
    uint16_t source = 0;
    float matrix[3][2] = {{1, 0}, {0, 1}, {0, 0}}; // (u, v, 1) x matrix; derived by Update
    e3_STRING fileName;
    e3_STRING secondName;
    TPicture* picture = nullptr; // one reference, one scene use, one use of this map
};

// The properties without the maps, as they are on a material that has no scene.
struct MATERIALVALUES {
    POINT3D ambient;
    POINT3D diffuse;
    POINT3D specular;
    POINT3D emissive;
    float glossiness = 0.2f;
    float specularStrength = 1;
    float value222 = 0.1f;
    float reflection = 0;
    float refractionIndex = 1.5f;
    int shadingModel = 2; // 0 flat, 1 Gouraud, 2 Phong, 3 metal, 4 Blinn
    float opacity = 1;
    float angle211 = 0.5585054f;
    float value233 = 1;
    float block227[3] = {0, 0, 0.0039215689f};
    float value228 = 0;
    float value229 = 0;
    float value230 = 0;
    float value231 = 1;
    // How some files tell of a surface. Highlights that are set take the place of both.
    float metalness = 0;
    float roughness = -1; // below 0: only the highlights are known
    // Where the picture's alpha is less, nothing is there, and elsewhere nothing shines through.
    // Below 0: it blends. Views always do.
    float alphaCutoff = -1;

    // Derived by Update.
    POINT3D litBase;    // ambient light and emission
    POINT3D litDiffuse; // white where a picture takes the colour's place
    POINT3D litSpecular;
    float phong = 0;
    uint32_t packedDiffuse = 0; // 0x00BBGGRR
    int alpha = 255;
    bool transparent = false;
    uint32_t mapMask = 0; // bit k: map k has a picture

    POINT3D savedColors[4];      // while a mesh tints the four colours
    uint32_t useCount = 0;       // scratch of those who count uses; they clear it first
    bool texturesLoaded = false; // the scene has looked up the maps' files
};

struct MATERIALBLOCK : MATERIALVALUES {
    MATERIALMAP maps[MAP_COUNT];
};

class e3_MATERIAL : public e3_GENERIC
{
public:
    virtual e3_PICTURE* GetPicture(int map) = 0;

    // out[i] is the transformed in[index[i]]; the first form means map 0.
    virtual int MapTexturePoints(const POINT2D* in, POINT2D* out, const int* index, int count,
                                 uint32_t flags) = 0;
    virtual int MapTexturePointsEx(const POINT2D* in, POINT2D* out, const int* index, int count,
                                   int map, uint32_t flags) = 0;
    virtual bool MapPoint(const POINT2D& in, POINT2D& out, int map) = 0;

    // Splits a colour into what the map leaves of it and what the picture is multiplied with.
    virtual void GetSolidAndMapAmount(int map, const POINT3D* color, POINT3D* solid,
                                      POINT3D* mapPart) = 0;
    virtual bool SetShaderEx(e3_SHADER* newShader) = 0;
    virtual bool IsDefault() = 0;

    // Its faces are seen from the front only, unless the section opens the model.
    bool IsOneSided() const
    {
        return (flags & (e3_FLAG_NEVERSHOWHIDDEN | e3_FLAG_ALWAYSSHOWHIDDEN)) ==
               e3_FLAG_NEVERSHOWHIDDEN;
    }
};

class MATERIAL3D : public e3_MATERIAL, public MATERIALBLOCK
{
public:
    explicit MATERIAL3D(TSCENE3D* owner);

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override;
    bool IsTypeOf(e3_TYPE type) override;
    void Update(uint32_t flags) override;
    int GetDisplayNameA(char* buffer, int size) override;
    MATERIAL3D* Clone(uint32_t flags) override;               // a new material of the scene
    bool Compare(e3_GENERIC* other, uint32_t flags) override; // operator==

    e3_PICTURE* GetPicture(int map) override;
    int MapTexturePoints(const POINT2D* in, POINT2D* out, const int* index, int count,
                         uint32_t flags) override;
    int MapTexturePointsEx(const POINT2D* in, POINT2D* out, const int* index, int count, int map,
                           uint32_t flags) override;
    bool MapPoint(const POINT2D& in, POINT2D& out, int map) override;
    void GetSolidAndMapAmount(int map, const POINT3D* color, POINT3D* solid,
                              POINT3D* mapPart) override;
    bool SetShaderEx(e3_SHADER* newShader) override;
    bool IsDefault() override;

    static e3_PARAMETER FindParameter(int id); // 0 when no member is behind it
    void SetDefault();                         // keeps the maps' names, pictures and flags
    void DuplicateFrom(const MATERIAL3D* source);

    // Moves the properties, map names and pictures included, into the target; null means the
    // backup that Restore brings back.
    void Copy(MATERIAL3D* target);
    void Restore();
    void DoneShader();

    e3_PTR<e3_SHADER> shader;
    e3_PTR<e3_interface> attached; // given up with the next change
    std::unique_ptr<MATERIALBLOCK> backup;
    uint32_t options = 0;              // MATERIAL_OPTION
    e3_STRING textureFolder;           // ends in a slash
    MATERIAL3D* replacement = nullptr; // which ReplaceMaterials of meshes puts in place

protected:
    ~MATERIAL3D() override;

private:
    e3_WORD _SetParam(int id, e3_WORD value, uint32_t& change, e3_VALUETYPE type);
    e3_WORD _GetParam(int id, e3_WORD value, e3_VALUETYPE type);
    e3_WORD SetMapParam(int index, int part, e3_WORD value, uint32_t& change);
    e3_WORD GetMapParam(int index, int part, e3_WORD value);
    void SetMapFile(int index, const std::wstring& text, uint32_t& change);
    e3_WORD SetMapHandle(int index, void* handle, uint32_t& change);
    void SetMapPicture(int index, TPicture* picture, uint32_t& change);
    bool UsesTextureAlpha() const;
    void TakePicture(int index, TPicture* picture); // in place of the map's own
    void DropPicture(int index);
    void OnMapChanged(int index);
    void OnTransparencyChanged();
    E3RESULT WriteMap(e3_STREAM* stream, e3_CONTEXT* context, int index);
    void ReadMap(e3_STREAM* stream, e3_CONTEXT* context);
};

// Equal enough for a scene to keep only one of them.
bool operator==(const MATERIAL3D& a, const MATERIAL3D& b);

double GlossinessToPhong(double glossiness); // 2 x 2^(10 g)
double PhongToGlossiness(double phong);
