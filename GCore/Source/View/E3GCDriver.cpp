#include "View/E3GCDriver.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCMemory.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"

#include <strings.h>

const char* DRIVER_Error(const char* text)
{
    if (api)
        api->ImportMessageA(0, text);
    return text;
}

// Drivers ask by these numbers for settings that say how they should draw.
uint32_t DRIVER_GetData(TSCENE3D* scene, uint32_t item)
{
    const RENDER* const settings = scene ? scene->render.get() : nullptr;
    switch (item) {
    case 1:
        return settings ? settings->optionWord1 : 4096;
    case 2:
        return settings ? settings->optionByte1 : 1;
    case DRIVER_DATA_FOGCOLOR:
        return settings ? settings->colors[SCENE_COLOR_FOG] : 0;
    case 4:
        return settings ? settings->byteSettings[0] : 32;
    case DRIVER_DATA_BACKCOLORS:
        return settings ? settings->byteSettings[1] : 0;
    case 9:
        return settings ? settings->byteSettings[2] : 0;
    default:
        return 0;
    }
}

// The background counts as a use of the picture in texture stage 0, so that several drivers and
// materials can share it.
bool DRIVER3D::SetBkImage(TPicture* picture)
{
    if (picture == background)
        return true;
    if (background) {
        if (--background->stages[0].uses == 0) {
            SetStageTexture(background, false, 0);
            background->stages[0].loaded = false;
        }
        background->Release();
    }
    background = picture;
    if (background) {
        if (background->stages[0].uses++ == 0) {
            SetStageTexture(background, true, 0);
            background->stages[0].loaded = true;
        }
        background->AddRef();
    }
    return true;
}

bool ChooseDriver(DRIVER3D** driver, const char* name)
{
    const TWaiting waiting;
    return _ChooseDriver(driver, name, 0);
}

bool _ChooseDriver(DRIVER3D** driver, const char* name, int depth)
{
    if (depth > 1) {
        e3Error("Software driver not found!");
        return false;
    }
    if (!name || !*name)
        name = E3_DEFAULTDRIVER;
    if (*driver) {
        if (!strcasecmp((*driver)->GetInterfaceName(), name))
            return true;
        RemoveDriver(*driver, true);
    }

    e3_EXTENSION* const extension = api->CreateExtension(name);
    const bool isOutdated =
        extension && extension->GetInterfaceVersion() != static_cast<int>(E3_INTERFACE_VERSION);
    if (extension && !isOutdated) {
        *driver = static_cast<DRIVER3D*>(extension);
        if ((*driver)->GetCaps(DRIVER_CAPS_RENDERSIZE) != DRIVER_RENDERSIZE ||
            (*driver)->GetCaps(DRIVER_CAPS_SCENESIZE) != DRIVER_SCENESIZE ||
            (*driver)->GetCaps(DRIVER_CAPS_MESHSIZE) != DRIVER_MESHSIZE)
            e3Error("Driver (%s) was not properly compiled.\n"
                    "Please recompile it, using correct compiler settings",
                    name);
        return true;
    }
    if (extension)
        extension->Release();
    if (isOutdated && !strcasecmp(name, E3_DEFAULTDRIVER))
        return false;
    const bool hasDefault = _ChooseDriver(driver, E3_DEFAULTDRIVER, depth + 1);
    if (isOutdated)
        api->ImportMessageA(1, "Driver version not valid, please recompile driver;");
    return hasDefault;
}

bool RemoveDriver(DRIVER3D*& driver, bool unloadTextures)
{
    DRIVER3D* const removed = driver;
    if (!removed)
        return false;
    if (unloadTextures && removed->scene)
        removed->scene->LoadTexturesToDriver(false, nullptr);
    removed->SetBkImage(nullptr);
    driver = nullptr;
    if (removed->scene)
        removed->scene->driver = nullptr;
    removed->Release();
    return true;
}
