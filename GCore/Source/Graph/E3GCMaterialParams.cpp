// The numbered parameters of a material and of its maps.
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCPlatform.h"
#include "Graph/E3GCMaterialTable.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <cwchar>
#include <utility>

namespace
{

// What a change must bring about, for the scene.
enum : uint32_t {
    CHANGE_NONE = 0,
    CHANGE_VALUE = 1,
    CHANGE_TEXTURE = 0x8000000,
};

constexpr uint32_t REPAINT = SCREEN_CHANGED | SCREEN_MATERIALS | SCREEN_OBJECTCOLORS;
constexpr uint32_t PICTURE_NOTCHANGED = 1, PICTURE_SHARED = 2;

struct OPTIONPARAM {
    int id;
    uint32_t option;
};

constexpr OPTIONPARAM OPTIONPARAMS[] = {
    {e3_PARAM_TEXTUREALPHA, MATERIAL_OPTION_TEXTUREALPHA},
    {e3_PARAM_USE233, MATERIAL_OPTION_USE233},
};

constexpr int HIGHLIGHTS[] = {e3_PARAM_SPECULAR, e3_PARAM_SPECULARSTRENGTH, e3_PARAM_GLOSSINESS,
                              e3_PARAM_PHONG};

// Other names for parameters of the first maps.
struct ALIAS {
    int id;
    int map;
    MATERIAL_MAPPARAM part;
};

constexpr ALIAS ALIASES[] = {
    {e3_PARAM_MAP0FILE, MAP_DIFFUSE, MAPPARAM_FILEA},
    {e3_PARAM_MAP0HANDLE, MAP_DIFFUSE, MAPPARAM_HANDLE},
    {e3_PARAM_MAP1FILE, MAP_BUMP, MAPPARAM_FILEA},
};

constexpr float MATERIALMAP::*MAPFLOATS[] = {
    nullptr,
    nullptr,
    &MATERIALMAP::uScale,
    &MATERIALMAP::vScale,
    &MATERIALMAP::uOffset,
    &MATERIALMAP::vOffset,
    &MATERIALMAP::angle,
    &MATERIALMAP::amount,
};

// The transform of map 0 has numbers of its own, through which changes are not reported.
constexpr int MAP0FLOATS = e3_PARAM_MAP0USCALE - int(MAPPARAM_USCALE);

template<class Row, size_t Count> const Row* Find(const Row (&rows)[Count], int id)
{
    const Row* const end = rows + Count;
    const Row* const row = std::find_if(rows, end, [&](const Row& each) { return each.id == id; });
    return row == end ? nullptr : row;
}

template<class Value> void Store(Value& field, const Value& value, uint32_t& change)
{
    if (field == value)
        return;
    field = value;
    change = CHANGE_VALUE;
}

template<class Value> const Value& At(e3_WORD word)
{
    return *reinterpret_cast<const Value*>(word);
}

template<class Value> e3_WORD CopyOut(e3_WORD word, const Value& value)
{
    *reinterpret_cast<Value*>(word) = value;
    return 1;
}

e3_WORD CopyOut(e3_WORD word, const e3_STRING& text, bool isWide)
{
    return (isWide ? text.Get(reinterpret_cast<wchar_t*>(word), E3_MAXPATH)
                   : text.Get(reinterpret_cast<char*>(word), E3_MAXPATH)) != 0;
}

// Files may be named as "file:///x/y.png". Maps keep their names with backslashes.
std::wstring CheckFileName(std::wstring name)
{
    constexpr wchar_t PREFIX[] = L"file://";
    constexpr size_t LENGTH = std::size(PREFIX) - 1;
    if (name.size() > LENGTH && !my_wcsncasecmp(name.c_str(), PREFIX, LENGTH))
        name.erase(0, LENGTH);
    name.erase(name.find_last_not_of(L" \t") + 1);
    std::replace(name.begin(), name.end(), L'/', L'\\');
    return name;
}

} // namespace

e3_PARAMETER MATERIAL3D::FindParameter(int id) { return MATERIALTABLE.Describe(id); }

e3_WORD MATERIAL3D::SetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    const e3_PTR<MATERIAL3D> self = e3Share(this);
    uint32_t change = CHANGE_NONE;
    if (scene)
        scene->Enter();
    const e3_WORD answer = _SetParam(id, value, change, type);
    if (change) {
        attached.reset();
        if (std::count(std::begin(HIGHLIGHTS), std::end(HIGHLIGHTS), id))
            roughness = -1; // not known any more
        if (change == CHANGE_VALUE && postProcessed && scene)
            scene->sceneFlags |= SCENE_FLAG_MATERIALSSTALE;
        Notify(e3_MSG_PROPERTIES, 0);
    }
    if (scene)
        scene->Leave();
    return answer;
}

e3_WORD MATERIAL3D::GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    if (scene)
        scene->Enter();
    const e3_WORD answer = _GetParam(id, value, type);
    if (scene)
        scene->Leave();
    return answer;
}

e3_WORD MATERIAL3D::_SetParam(int id, e3_WORD value, uint32_t& change, e3_VALUETYPE type)
{
    if (id >= e3_PARAM_MAP && id <= e3_PARAM_MAPEND)
        return SetMapParam((id - e3_PARAM_MAP) / e3_PARAM_MAPSTEP,
                           (id - e3_PARAM_MAP) % e3_PARAM_MAPSTEP, value, change);
    if (const ALIAS* alias = Find(ALIASES, id))
        return SetMapParam(alias->map, alias->part, value, change) != 0;
    if (id >= e3_PARAM_MAP0USCALE && id <= e3_PARAM_MAP0VOFFSET) {
        maps[MAP_DIFFUSE].*MAPFLOATS[id - MAP0FLOATS] = At<float>(value);
        return 1;
    }
    if (const auto* property = MATERIALTABLE.Find(id)) {
        if (!MATERIALTABLE.Set(*this, *property, value) || property->traits & e3_PROPERTY_QUIET)
            return 1;
        if (id == e3_PARAM_MATERIALOPACITY) {
            if (!postProcessed)
                return 1;
            OnTransparencyChanged();
        }
        change = CHANGE_VALUE;
        return 1;
    }
    if (const OPTIONPARAM* param = Find(OPTIONPARAMS, id)) {
        Store(options, value ? options | param->option : options & ~param->option, change);
        return 1;
    }
    switch (id) {
    case e3_PARAM_OPTIONS:
        Store(options, static_cast<uint32_t>(value), change);
        return 1;
    case e3_PARAM_PHONG:
        Store(glossiness, static_cast<float>(PhongToGlossiness(At<float>(value))), change);
        return 1;
    case e3_PARAM_TEXTUREFOLDER:
        textureFolder.Set(reinterpret_cast<const char*>(value));
        return 1;
    case e3_PARAM_BLOCK227:
        memcpy(block227, reinterpret_cast<const void*>(value), sizeof block227);
        return 1;
    default:
        return e3_MATERIAL::SetParam(id, value, type);
    }
}

e3_WORD MATERIAL3D::_GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    if (id >= e3_PARAM_MAP && id <= e3_PARAM_MAPEND)
        return GetMapParam((id - e3_PARAM_MAP) / e3_PARAM_MAPSTEP,
                           (id - e3_PARAM_MAP) % e3_PARAM_MAPSTEP, value);
    if (const ALIAS* alias = Find(ALIASES, id); alias && alias->part == MAPPARAM_FILEA)
        return maps[alias->map].fileName.Get(reinterpret_cast<char*>(value), E3_MAXPATH);
    if (id >= e3_PARAM_MAP0USCALE && id <= e3_PARAM_MAP0VOFFSET)
        return CopyOut(value, maps[MAP_DIFFUSE].*MAPFLOATS[id - MAP0FLOATS]);
    if (const auto* property = MATERIALTABLE.Find(id))
        return MATERIALTABLE.Get(*this, *property, value);
    if (const OPTIONPARAM* param = Find(OPTIONPARAMS, id))
        return (options & param->option) != 0;
    switch (id) {
    case e3_PARAM_OPTIONS:
        return options;
    case e3_PARAM_PHONG:
        return CopyOut(value, phong);
    case e3_PARAM_TEXTUREFOLDER:
        textureFolder.Get(reinterpret_cast<char*>(value), E3_MAXPATH);
        return 1;
    case e3_PARAM_BLOCK227:
        memcpy(reinterpret_cast<void*>(value), block227, sizeof block227);
        return 1;
    default:
        return e3_MATERIAL::GetParam(id, value, type);
    }
}

// --- Maps

e3_WORD MATERIAL3D::SetMapParam(int index, int part, e3_WORD value, uint32_t& change)
{
    if (index >= MAP_COUNT)
        return 0;
    MATERIALMAP& map = maps[index];
    switch (part) {
    case MAPPARAM_FLAGS:
        Store(map.flags, static_cast<uint32_t>(value), change);
        break;
    case MAPPARAM_USCALE:
    case MAPPARAM_VSCALE:
    case MAPPARAM_UOFFSET:
    case MAPPARAM_VOFFSET:
    case MAPPARAM_ANGLE:
    case MAPPARAM_AMOUNT:
        Store(map.*MAPFLOATS[part], At<float>(value), change);
        break;
    case MAPPARAM_FILEA:
        SetMapFile(index, e3Wide(reinterpret_cast<const char*>(value)), change);
        break;
    case MAPPARAM_FILEW:
        SetMapFile(index, value ? reinterpret_cast<const wchar_t*>(value) : L"", change);
        break;
    case MAPPARAM_HANDLE:
        return SetMapHandle(index, reinterpret_cast<void*>(value), change);
    case MAPPARAM_PICTURE:
        SetMapPicture(index, reinterpret_cast<TPicture*>(value), change);
        break;
    case MAPPARAM_WORDA:
        Store(map.wordA, static_cast<uint32_t>(value), change);
        break;
    case MAPPARAM_WORDB:
        Store(map.wordB, static_cast<uint32_t>(value), change);
        break;
    case MAPPARAM_SECONDNAMEW:
        map.secondName.Set(reinterpret_cast<const wchar_t*>(value));
        break;
    case MAPPARAM_SECONDNAMEA:
        map.secondName.Set(reinterpret_cast<const char*>(value));
        break;
    case MAPPARAM_SOURCE:
        Store(map.source, static_cast<uint16_t>(value), change);
        break;
    }
    return 1;
}

e3_WORD MATERIAL3D::GetMapParam(int index, int part, e3_WORD value)
{
    if (index >= MAP_COUNT)
        return 0;
    const MATERIALMAP& map = maps[index];
    switch (part) {
    case MAPPARAM_FLAGS:
        return map.flags;
    case MAPPARAM_USCALE:
    case MAPPARAM_VSCALE:
    case MAPPARAM_UOFFSET:
    case MAPPARAM_VOFFSET:
    case MAPPARAM_ANGLE:
    case MAPPARAM_AMOUNT:
        return CopyOut(value, map.*MAPFLOATS[part]);
    case MAPPARAM_FILEA:
    case MAPPARAM_FILEW:
        return CopyOut(value, map.fileName, part == MAPPARAM_FILEW);
    case MAPPARAM_PICTURE:
        return reinterpret_cast<e3_WORD>(map.picture);
    case MAPPARAM_WORDA:
        return map.wordA;
    case MAPPARAM_WORDB:
        return map.wordB;
    case MAPPARAM_SECONDNAMEW:
    case MAPPARAM_SECONDNAMEA:
        return CopyOut(value, map.secondName, part == MAPPARAM_SECONDNAMEW);
    case MAPPARAM_SOURCE:
        return map.source;
    default:
        return 1;
    }
}

void MATERIAL3D::SetMapFile(int index, const std::wstring& text, uint32_t& change)
{
    const std::wstring file = CheckFileName(text);
    if (!postProcessed || !scene) {
        maps[index].fileName.Set(file.c_str());
        return;
    }
    scene->ReplaceTexture(this, file.empty() ? nullptr : file.c_str(), index);
    OnMapChanged(index);
    change = CHANGE_TEXTURE;
}

e3_WORD MATERIAL3D::SetMapHandle(int index, void* handle, uint32_t& change)
{
    MATERIALMAP& map = maps[index];
    if (map.picture && map.picture->handle == handle)
        return PICTURE_NOTCHANGED;
    DropPicture(index);
    if (!handle) {
        OnMapChanged(index);
        change = CHANGE_TEXTURE;
        return 1;
    }
    for (TPicture* known : e3Each<TPicture>(scene ? scene->pictures : nullptr)) {
        if (known->handle != handle)
            continue;
        TakePicture(index, known);
        change = CHANGE_TEXTURE;
        return PICTURE_SHARED;
    }
    if (TPicture* const picture = PictureFromHandle(handle)) {
        TakePicture(index, picture);
        picture->Release();
        if (scene)
            scene->InsertPictureToList(picture);
        OnMapChanged(index);
        change = CHANGE_TEXTURE;
    }
    return 1;
}

void MATERIAL3D::SetMapPicture(int index, TPicture* picture, uint32_t& change)
{
    if (picture == maps[index].picture)
        return;
    if (picture) {
        if (scene)
            scene->InsertPictureToList(picture);
        // One that isn't loaded yet may have an alpha channel that says something.
        if (UsesTextureAlpha() && (!picture->header || picture->IsAlphaChannelValid()))
            picture->flags |= e3_PICTURE_USEALPHA;
    }
    if (postProcessed && scene && picture) {
        scene->ReplaceTexture2(this, picture, index);
        OnMapChanged(index);
        change = CHANGE_TEXTURE;
    } else if (picture) {
        TakePicture(index, picture);
    } else {
        DropPicture(index);
        if (postProcessed) {
            OnTransparencyChanged();
            change = CHANGE_TEXTURE;
        }
    }
}

bool MATERIAL3D::UsesTextureAlpha() const
{
    return options & MATERIAL_OPTION_TEXTUREALPHA ||
           (scene && scene->render && scene->render->switches & RENDER_SWITCH_TEXTUREALPHA);
}

void MATERIAL3D::TakePicture(int index, TPicture* picture)
{
    picture->AddRef();
    picture->AddSceneRef();
    ++picture->stages[index].uses;
    DropPicture(index);
    maps[index].picture = picture;
}

void MATERIAL3D::DropPicture(int index)
{
    TPicture*& picture = maps[index].picture;
    if (!picture)
        return;
    if (scene) {
        scene->DeletePicture(&picture, index);
        return;
    }
    --picture->stages[index].uses;
    picture->ReleaseScene();
    std::exchange(picture, nullptr)->Release();
}

void MATERIAL3D::OnMapChanged(int index)
{
    if (postProcessed && index == MAP_OPACITY)
        OnTransparencyChanged();
}

void MATERIAL3D::OnTransparencyChanged()
{
    Update(0);
    if (!scene)
        return;
    scene->UpdateScreen(REPAINT, nullptr);
    scene->UpdateMaterialTransparency(this);
}

e3_PICTURE* MATERIAL3D::GetPicture(int map)
{
    return map >= 0 && map < MAP_COUNT ? maps[map].picture : nullptr;
}

bool MATERIAL3D::MapPoint(const POINT2D& in, POINT2D& out, int map)
{
    const auto& m = maps[map].matrix;
    out = {m[0][0] * in.x + m[1][0] * in.y + m[2][0], m[0][1] * in.x + m[1][1] * in.y + m[2][1]};
    return true;
}

int MATERIAL3D::MapTexturePointsEx(const POINT2D* in, POINT2D* out, const int* index, int count,
                                   int map, uint32_t)
{
    for (int i = 0; i < count; ++i)
        MapPoint(in[index[i]], out[i], map);
    return 0;
}

int MATERIAL3D::MapTexturePoints(const POINT2D* in, POINT2D* out, const int* index, int count,
                                 uint32_t mapFlags)
{
    return MapTexturePointsEx(in, out, index, count, MAP_DIFFUSE, mapFlags);
}

void MATERIAL3D::GetSolidAndMapAmount(int map, const POINT3D* color, POINT3D* solid,
                                      POINT3D* mapPart)
{
    const float amount = maps[map].amount;
    if (!maps[map].picture) {
        *solid = *color;
        *mapPart = {};
    } else if (maps[map].flags & MAPFLAG_MODULATE) {
        *mapPart = *color * amount;
        *solid = {};
    } else {
        *solid = *color * (1 - std::min(amount, 1.0f));
        *mapPart = {amount, amount, amount};
    }
}
