// The pictures of the materials' maps: found by their file names, shared by all maps that name the
// same file, and made ready in the render driver.
//
// A map that holds a picture has one reference, one scene use and one use of the stage with the
// map's number. The scene's list holds no references: a picture leaves it with its last scene use.
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCPlatform.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCTreeWalk.h"
#include "Images/E3GCPicture.h"
#include "Mesh/E3GCRenderVertex.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"

#include <algorithm>

namespace
{

// Search flags; the lowest two are e3_PICTURECHECK.
enum : uint32_t {
    SEARCH_LISTONLY = 4, // loads nothing
    SEARCH_FOLDER = 8,   // the folder itself too
};

constexpr int TEXTSIZE = 260;

// Brings the status text back that others set meanwhile.
class KEEPSTATUS
{
public:
    explicit KEEPSTATUS(e3_CONTEXT* context) : context(context)
    {
        if (context)
            context->GetStatusText(0, text, TEXTSIZE);
    }
    KEEPSTATUS(const KEEPSTATUS&) = delete;
    ~KEEPSTATUS()
    {
        if (context)
            context->SetStatusText(0, L"%ls", text);
    }

private:
    e3_CONTEXT* context;
    wchar_t text[TEXTSIZE] = {};
};

void ShowStatus(e3_CONTEXT* context, int id, const wchar_t* name)
{
    wchar_t text[TEXTSIZE];
    if (context && Lsprintf(text, id, name))
        context->SetStatusText(0, L"%ls", text);
}

std::wstring FolderOf(const e3_STRING& file)
{
    if (!file.Length())
        return {};
    std::wstring folder(file.GetBuffer());
    const size_t slash = folder.rfind(L'/');
    folder.resize(slash == std::wstring::npos ? 0 : slash + 1);
    return folder;
}

std::wstring WithoutFolder(const wchar_t* name)
{
    const std::wstring whole(name);
    const size_t slash = whole.find_last_of(L"/\\");
    return slash == std::wstring::npos ? whole : whole.substr(slash + 1);
}

uint32_t CheckFlags(const TSCENE3D& scene, const MATERIAL3D* material)
{
    const bool usesAlpha = (material && material->options & MATERIAL_OPTION_TEXTUREALPHA) ||
                           scene.render->switches & RENDER_SWITCH_TEXTUREALPHA;
    return e3_PICTURECHECK_RUN | (usesAlpha ? e3_PICTURECHECK_ALPHA : 0);
}

bool HasAlphaPicture(const MATERIAL3D& material)
{
    const TPicture* const picture = material.maps[MAP_DIFFUSE].picture;
    const int bits = picture && picture->header ? picture->header->bits : 0;
    return bits == 32 || bits == 64 || bits == 128;
}

} // namespace

// --- Finding a file

int TSCENE3D::GetPicture(TPicture** picture, const wchar_t* path, e3_GUID* format,
                         e3_CONTEXT* context, uint32_t flags)
{
    for (TPicture* const known : e3Each<TPicture>(pictures))
        if (known->sourceName.Length() && !my_wcscasecmp(known->sourceName.GetBuffer(), path)) {
            known->AddRef();
            known->AddSceneRef();
            *picture = known;
            return 1;
        }
    if (flags & SEARCH_LISTONLY)
        return 0;
    const int answer = ::GetPicture(picture, path, format, context, flags);
    if (answer == 1) {
        InsertPictureToList(*picture);
        (*picture)->AddSceneRef();
    }
    return answer;
}

bool TSCENE3D::_LoadTexture(MATERIAL3D* material, TPicture** picture, const wchar_t* name,
                            e3_CONTEXT* context, bool listOnly)
{
    const uint32_t flags = CheckFlags(*this, material) | (listOnly ? uint32_t(SEARCH_LISTONLY) : 0);
    const auto tries = [&](const std::wstring& path) {
        return GetPicture(picture, path.c_str(), nullptr, context, flags) == 1; // 2: it is damaged
    };
    const std::wstring folder = FolderOf(fileName), base = WithoutFolder(name);
    const bool isAbsolute = e3IsAbsolutePath(name) == E3_PATH_ABSOLUTE;
    wchar_t replaced[1024];
    long time = 0;
    if (api->PreprocessFileName(name, replaced, &time) && tries(replaced))
        return true;
    if (isAbsolute && tries(name))
        return true;
    if (!base.empty() && tries(folder + base))
        return true;
    if (!isAbsolute && tries(folder.empty() ? name : e3AbsoluteName(folder.c_str(), name)))
        return true;
    if (material && material->textureFolder.Length() &&
        tries(material->textureFolder.GetBuffer() + base))
        return true;

    // The folders of the host's settings.
    for (int n = 0; context; ++n) {
        const std::string key = "Textures\\" + std::to_string(n);
        wchar_t setting[TEXTSIZE] = {};
        if (!context->GetValueW(nullptr, key.c_str(), setting, TEXTSIZE - 1) || !*setting)
            break;
        if (context->GetValueI(nullptr, (key + "_exclude").c_str(), 0))
            continue;
        AddSlash(setting);
        if (tries(setting + base) || tries(e3AbsoluteName(setting, name)))
            return true;
        if (context->GetValueI(nullptr, (key + "_sub").c_str(), 0) &&
            RecursiveTxtSearch(picture, setting, base.c_str(), nullptr, context, flags))
            return true;
    }
    return false;
}

bool TSCENE3D::RecursiveTxtSearch(TPicture** picture, const wchar_t* folder, const wchar_t* name,
                                  e3_GUID* format, e3_CONTEXT* context, uint32_t flags)
{
    if (context && context->interruptFlags)
        return false;
    std::wstring path(folder);
    if (!path.ends_with(L'/'))
        path += L'/';
    if (flags & SEARCH_FOLDER)
        GetPicture(picture, (path + name).c_str(), format, context, flags & ~SEARCH_FOLDER);
    if (*picture)
        return true;
    e3_FILEITERATOR folders(folder, L"*.*", true);
    while (folders.GetNext())
        if (RecursiveTxtSearch(picture, (path + folders.GetFileName()).c_str(), name, format,
                               context, flags | SEARCH_FOLDER))
            return true;
    return false;
}

// --- Maps

bool TSCENE3D::LoadTexture(MATERIAL3D* material, int map, e3_CONTEXT* context)
{
    TPicture*& picture = material->maps[map].picture;
    if (!material->maps[map].fileName.Length())
        return false;
    std::wstring name(material->maps[map].fileName.GetBuffer());
    std::replace(name.begin(), name.end(), L'\\', L'/'); // maps keep them with backslashes
    DeletePicture(&picture, map);
    material->texturesLoaded = true;

    const bool isAbsolute = e3IsAbsolutePath(name.c_str()) == E3_PATH_ABSOLUTE;
    const uint32_t flags = CheckFlags(*this, material) | SEARCH_LISTONLY;
    bool isFound = isAbsolute ? GetPicture(&picture, name.c_str(), nullptr, context, flags) == 1
                              : _LoadTexture(material, &picture, name.c_str(), context, true);
    if (!isFound) {
        const KEEPSTATUS status(context);
        ShowStatus(context, 1, name.c_str());
        isFound = _LoadTexture(material, &picture, name.c_str(), context, false);
    }
    if (picture)
        ++picture->stages[map].uses;
    return isFound;
}

void TSCENE3D::LoadTextures(e3_CONTEXT* given, bool)
{
    const e3_PTR<e3_CONTEXT> own(given ? nullptr : api->CreateContext(0, 0));
    e3_CONTEXT* const context = given ? given : own.get();
    const KEEPSTATUS status(given);
    const TWaiting waiting;
    for (MATERIAL3D* const material : e3Each<MATERIAL3D>(materials)) {
        for (int map = 0; map < MAP_COUNT; ++map)
            if (material->maps[map].fileName.Length() && !material->maps[map].picture)
                LoadTexture(material, map, context);
        const bool wasTransparent = material->transparent;
        material->Update(0);
        if (HasAlphaPicture(*material) && !wasTransparent)
            UpdateMaterialTransparency(material);
    }
    LoadTexturesToDriver(true, context);
    if (driver)
        sceneFlags |= SCENE_FLAG_TEXTURESLOADED;
}

void TSCENE3D::InsertPictureToList(e3_PICTURE* picture)
{
    auto* const item = static_cast<TPicture*>(picture);
    if (!pictures)
        pictures = e3_COLLECTION::Create();
    if (pictures && pictures->IndexOf(item) < 0)
        pictures->Insert(item);
}

void TSCENE3D::DeletePicture(TPicture** place, int map)
{
    TPicture* const picture = *place;
    if (!picture)
        return;
    if (map >= 0 && --picture->stages[map].uses <= 0)
        driverLoadTexture(picture, false, map, nullptr);
    if (!picture->ReleaseScene() && pictures)
        pictures->DeleteItem(picture);
    *place = nullptr;
    picture->Release();
}

// After a map got another picture, or none.
void TSCENE3D::OnTextureReplaced(MATERIAL3D* material, bool wasTransparent, bool isGenerated)
{
    material->Update(0);
    if (!isGenerated)
        WalkTree(this, [&](e3_NODE* node) {
            if (node->object && node->object->IsTypeOf(e3_TYPE_RENDERABLE)) {
                auto* const object = static_cast<e3_RENDERABLE*>(node->object.get());
                if (object->IsMaterialUsed(material, 0))
                    object->FlushGeometryCache(e3_CACHE_ONLIGHT);
            }
            return true;
        });
    if (material->transparent == wasTransparent) {
        UpdateScreen(SCREEN_CHANGED, nullptr);
        return;
    }
    if (!isGenerated)
        UpdateMaterialTransparency(material);
    UpdateScreen(SCREEN_CHANGED | SCREEN_MATERIALS | SCREEN_OBJECTCOLORS, nullptr);
}

void TSCENE3D::ReplaceTexture2(MATERIAL3D* material, TPicture* picture, int map)
{
    const bool wasTransparent = material->transparent;
    TPicture*& place = material->maps[map].picture;
    const e3_PTR<TPicture> kept = e3Share(picture); // it may be the present one
    DeletePicture(&place, map);
    place = picture;
    if (picture) {
        picture->AddRef();
        picture->AddSceneRef();
        ++picture->stages[map].uses;
        InsertPictureToList(picture);
        driverLoadTexture(picture, true, map, nullptr);
    }
    OnTextureReplaced(material, wasTransparent, picture && picture->flags & e3_PICTURE_GENERATED);
}

void TSCENE3D::ReplaceTexture(MATERIAL3D* material, const wchar_t* name, int map)
{
    const bool wasTransparent = material->transparent;
    TPicture*& place = material->maps[map].picture;
    material->maps[map].fileName.Set(name);
    DeletePicture(&place, map);
    if (render->switches & RENDER_SWITCH_TEXTURES) {
        const e3_PTR<e3_CONTEXT> context(api->CreateContext(0, 0));
        LoadTexture(material, map, context.get());
        if (place)
            driverLoadTexture(place, true, map, nullptr);
    }
    OnTextureReplaced(material, wasTransparent, false);
}

// --- The driver

void TSCENE3D::driverLoadTexture(TPicture* picture, bool load, int stage, e3_CONTEXT* context)
{
    constexpr int LOADING = 2320; // text
    if (!driver || picture->stages[stage].loaded == load)
        return;
    const KEEPSTATUS status(load ? context : nullptr);
    if (load && context)
        context->SetStatusText(0, L"%ls", Lstr(LOADING));
    driver->SetStageTexture(picture, load, stage);
    picture->stages[stage].loaded = load;
}

void TSCENE3D::LoadTexturesToDriver(TPicture* picture, bool load, e3_CONTEXT* context)
{
    const KEEPSTATUS status(picture->sourceName.Length() ? context : nullptr);
    if (context && picture->sourceName.Length())
        context->SetStatusText(0, L"%ls", picture->sourceName.GetBuffer());
    for (int stage = 0; stage < TPicture::StageCount; ++stage)
        if (picture->stages[stage].uses)
            driverLoadTexture(picture, load, stage, context);
}

void TSCENE3D::LoadTexturesToDriver(bool load, e3_CONTEXT* context)
{
    for (TPicture* const picture : e3Each<TPicture>(pictures))
        if (picture->header)
            LoadTexturesToDriver(picture, load, context);
    for (MATERIAL3D* const material : e3Each<MATERIAL3D>(materials))
        if (material->scene)
            material->Update(0);
}

// --- Pictures for others

e3_PICTURE* TSCENE3D::LoadTextureExW(const e3_MATERIAL* material, const wchar_t* file,
                                     e3_CONTEXT* context)
{
    auto* const its = static_cast<MATERIAL3D*>(const_cast<e3_MATERIAL*>(material));
    TPicture* picture = nullptr;
    if (_LoadTexture(its, &picture, file, context, true))
        return picture;
    {
        const KEEPSTATUS status(context);
        ShowStatus(context, 1, file);
        _LoadTexture(its, &picture, file, context, false);
    }
    wchar_t text[TEXTSIZE];
    if (!picture && context && Lsprintf(text, 2, file))
        context->Message(nullptr, L"%ls", text);
    return picture;
}

e3_PICTURE* TSCENE3D::LoadTextureExA(const e3_MATERIAL* material, const char* file,
                                     e3_CONTEXT* context)
{
    return LoadTextureExW(material, e3Wide(file).c_str(), context);
}

void TSCENE3D::UnLoadTextureEx(e3_PICTURE* picture)
{
    auto* item = static_cast<TPicture*>(picture);
    if (item && pictures && pictures->IndexOf(item) >= 0)
        DeletePicture(&item, -1);
}

void TSCENE3D::ReloadTexture(e3_PICTURE* picture, e3_CONTEXT* context)
{
    auto* const item = static_cast<TPicture*>(picture);
    if (!item || !item->sourceName.Length())
        return;
    const std::wstring name(item->sourceName.GetBuffer()); // the picture forgets its own
    LoadTexturesToDriver(item, false, context);
    item->Reload(name.c_str(), context);
    LoadTexturesToDriver(item, true, context);
    UpdateScreen(SCREEN_CHANGED, nullptr);
}
