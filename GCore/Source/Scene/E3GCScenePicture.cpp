// A view painted into a picture, without a window.
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCMemory.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCExport.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cstring>
#include <cwchar>
#include <memory>

namespace
{

// What a picture of a view shows is what the view shows; the camera and the switches are shared.
void VPCopy(e3_VIEWPORT& to, const e3_VIEWPORT& from)
{
    to.SetCamera(from.cameraNode);
    to.viewName = from.viewName;
    to.renderType = from.renderType;
    to.showHidden = from.showHidden;
    to.gridMode = from.gridMode;
    to.showBounds = from.showBounds;
    to.showLights = from.showLights;
    to.extraSwitch1 = from.extraSwitch1;
    to.showBones = from.showBones;
    to.extraSwitch2 = from.extraSwitch2;
    to.showAxis = from.showAxis;
    to.showNodeAxis = from.showNodeAxis;
    to.extraValue = from.extraValue;
    to.mode = from.mode;
}

// Averages a frame of twice the width and height into the picture. Pixels weigh as much as they
// are opaque, so that the colour behind the model leaves no fringe.
void SaveX2(TPicture& picture, const unsigned char* frame)
{
    const int bytes = picture.header->bits / 8;
    const size_t stride = ScanBytes(2 * picture.width, picture.header->bits);
    for (int y = 0; y < picture.height; ++y) {
        unsigned char* out = picture.GetScanLine(picture.height - 1 - y);
        const unsigned char* low = frame + 2 * y * stride;
        for (int x = 0; x < picture.width; ++x, out += bytes, low += 2 * bytes) {
            const unsigned char* const four[] = {low, low + bytes, low + stride,
                                                 low + stride + bytes};
            int weight = 0;
            for (const unsigned char* pixel : four)
                weight += bytes == 4 ? pixel[3] : 1;
            for (int k = 0; k < 3; ++k) {
                int sum = 0;
                for (const unsigned char* pixel : four)
                    sum += pixel[k] * (bytes == 4 && weight ? pixel[3] : 1);
                out[k] = static_cast<unsigned char>(sum / (weight ? weight : 4));
            }
            if (bytes == 4)
                out[3] = static_cast<unsigned char>(weight / 4);
        }
    }
}

bool PaintWithModule(TSCENE3D& scene, const e3_BMPEXPORT& request, e3_CONTEXT* context)
{
    const e3_PTR<e3_RENDER> renderer(
        static_cast<e3_RENDER*>(api->CreateExtension(request.rendererName)));
    if (!renderer || !renderer->Query(2))
        return false;
    renderer->SetTarget(request.picture, 0);
    renderer->SetSource(&scene,
                        scene.activeViewport ? scene.activeViewport->cameraNode.get() : nullptr);
    renderer->RenderPicture(context);
    return true;
}

// Whether the picture got the whole frame.
bool TakeFrame(DRIVER3D& driver, TPicture& picture, bool isDouble)
{
    const auto* const pixels =
        reinterpret_cast<const unsigned char*>(driver.GetFrameData(DRIVER_FRAMEDATA_PIXELS, 0));
    const int scale = isDouble ? 2 : 1;
    const size_t size =
        size_t(ScanBytes(picture.width * scale, picture.header->bits)) * picture.height * scale;
    if (!pixels || driver.GetFrameData(DRIVER_FRAMEDATA_SIZE, 0) != size)
        return false;
    if (isDouble)
        SaveX2(picture, pixels);
    else
        memcpy(picture.GetScanLine(picture.height - 1), pixels, size);
    return true;
}

} // namespace

bool SaveBMP(TSCENE3D* scene, e3_BMPEXPORT* request, e3_CONTEXT* context)
{
    constexpr int LARGEST = 1 << 14; // of a side, also when doubled
    const TWaiting waiting;
    const bool isDouble = request->flags & e3_BMPEXPORT_ANTIALIAS;
    const bool hasAlpha = request->flags & e3_BMPEXPORT_ALPHA;
    const int scale = isDouble ? 2 : 1;
    e3_VIEWPORT* const shown = request->viewport ? request->viewport : scene->activeViewport;
    request->picture = nullptr;
    if (!shown || request->width <= 0 || request->height <= 0 ||
        std::max(request->width, request->height) > LARGEST / scale)
        return false;
    e3_PTR<TPicture> picture(new TPicture(request->width, request->height, hasAlpha));
    if (!picture->header)
        return false;
    request->picture = picture.release();
    if (*request->rendererName)
        return PaintWithModule(*scene, *request, context);

    // A shadow that is out of date belongs to the scene's own driver.
    scene->CheckDropShadowValidity(context);
    const e3_PTR<e3_VIEWPORT> view(new e3_VIEWPORT);
    VPCopy(*view, *shown);
    if (request->flags & e3_BMPEXPORT_PLAIN)
        view->showBounds = view->showNodeAxis = view->showAxis = view->gridMode = view->showLights =
            0;
    if (request->flags & e3_BMPEXPORT_SHOWHIDDEN)
        view->showHidden = 1;

    DRIVER3D* const old = scene->driver;
    DRIVER3D* driver = nullptr;
    bool isPainted = false;
    if (ChooseDriver(&driver, hasAlpha ? E3_ALPHADRIVER : nullptr)) {
        if (isDouble)
            scene->sceneFlags |= SCENE_FLAG_DOUBLESIZE;
        scene->driver = view->driver = driver;
        driver->Attach(nullptr, view.get(), 0, 0);
        scene->OnDriverChanged();
        scene->SetViewSize(view.get(), request->width * scale, request->height * scale, true);
        if (old && old->background)
            driver->SetBkImage(old->background);
        isPainted =
            scene->Render(view.get(), nullptr, nullptr, context, SCENE_RENDER_LOCKED) == 1 &&
            TakeFrame(*driver, *request->picture, isDouble);
        scene->sceneFlags &= ~SCENE_FLAG_DOUBLESIZE;
        view->driver = nullptr;
        RemoveDriver(driver, false);
    }
    scene->driver = old;
    scene->OnDriverChanged();
    return isPainted;
}

bool TSCENE3D::GetThumbnailImage(e3_BMPEXPORT* request, e3_CONTEXT* context)
{
    if (request->size != sizeof(e3_BMPEXPORT) || !request->width || !request->height)
        return false;
    e3_VIEWPORT* temporary = nullptr;
    if (!request->viewport)
        request->viewport = activeViewport;
    if (!request->viewport)
        request->viewport = temporary = CreateViewport(nullptr, 32, 32, e3_VIEWPORT_MODEL);
    if (request->viewport->mode != e3_VIEWPORT_MODEL)
        return false;
    if (request->flags & e3_BMPEXPORT_OVERLAYSCALE)
        exportScale = request->overlayScale;
    StopAllBKTasks();
    const bool isPainted = SaveBMP(this, request, context);
    exportScale = 1;
    if (!isPainted && request->picture) {
        request->picture->Release();
        request->picture = nullptr;
    }
    if (temporary) {
        const e3_PTR<e3_NODE> camera = temporary->cameraNode;
        request->viewport = nullptr;
        DeleteViewport(temporary, false);
        if (camera)
            RemoveChild(camera.get());
        activeViewport = nullptr; // as before, also if there are views of other kinds
    }
    return isPainted;
}

void GetHQRenderSize(e3_RENDER* renderer, int& width, int& height, int& bits, e3_SCENE* scene)
{
    constexpr int STANDARDSIZES = 110; // texts of the form "800x600"
    const auto setting = [](const char* name, int value) {
        return static_cast<int>(api->GetValueI(nullptr, name, value));
    };
    width = height = 0;
    bits = 24;
    if (const int type = setting("2D\\SizeType2d", 0)) {
        width = setting("2D\\CustomWidth", 256);
        height = setting("2D\\CustomHeight", 256);
        if (type == 1)
            swscanf(LstrEx(STANDARDSIZES + setting("2D\\StdSize2d", 0), L""), L"%dx%d", &width,
                    &height);
    }
    const e3_VIEWPORT* const active =
        scene ? static_cast<TSCENE3D*>(scene)->activeViewport : nullptr;
    if ((width <= 0 || height <= 0) && active) {
        width = active->width;
        height = active->height;
    }
    if (renderer && !renderer->Query(3))
        return;
    constexpr int DEPTHS[] = {24, 32, 48, 64, 128};
    const int format = setting("2D\\PixelFormat", 0);
    bits = format > 0 && format < 5 ? DEPTHS[format] : 24;
}

void RestoreBMPEXPORT(e3_BMPEXPORT& request, TSCENE3D* scene)
{
    int bits;
    request = {};
    GetHQRenderSize(nullptr, request.width, request.height, bits, scene);
    api->GetValueC(nullptr, "Render\\Def_HQ_Render", request.rendererName,
                   sizeof request.rendererName - 1);
    if (api->GetValueI(nullptr, "2D\\antiallias", 0))
        request.flags |= e3_BMPEXPORT_ANTIALIAS;
    request.quality = static_cast<float>(api->GetValueI(nullptr, "2D\\JPG_quality", 60)) / 100;
    if (!(request.quality >= 0.01f && request.quality <= 1))
        request.quality = 0.6f;
}
