// Pictures of the view in the host's memory, and the host's pictures over the view.
#include "common/Meanwhile.h"
#include "GCore.h"
#include "Rendering/V4CPainting.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace
{

bool IsUsable(const V4CPixelBuffer& buffer)
{
    return buffer.pixels && buffer.width > 0 && buffer.height > 0 &&
           std::abs(int64_t(buffer.rowBytes)) >= int64_t(buffer.width) * 4;
}

unsigned char* RowOf(const V4CPixelBuffer& buffer, int y)
{
    return static_cast<unsigned char*>(buffer.pixels) + ptrdiff_t(buffer.rowBytes) * y;
}

// What both have room for.
void CopyPicture(TPicture& picture, const V4CPixelBuffer& buffer)
{
    const int width = std::min(picture.width, buffer.width);
    const int height = std::min(picture.height, buffer.height);
    std::vector<unsigned char> line(ScanBytes(picture.width, 24));
    for (int y = 0; y < height && picture.ConvertScanLine(y, 24, line.data()); ++y) {
        unsigned char* out = RowOf(buffer, y);
        for (int x = 0; x < width; ++x, out += 4) {
            const unsigned char* const in = &line[size_t(x) * 3]; // blue, green, red
            const uint32_t word =
                0xFF000000u | uint32_t(in[0]) << 16 | uint32_t(in[1]) << 8 | in[2];
            std::memcpy(out, &word, sizeof word);
        }
    }
}

} // namespace

void V4CZQRenderContext::RenderToPixelBuffer(V4CPixelBuffer& buffer)
{
    if (!scene || !IsUsable(buffer))
        return;
    const bool wasActive = isActive;
    const std::string driver = requestedDriver;
    if (!wasActive) {
        SetRequestedDriver(DEFAULTDRIVER);
        ActivateForRendering(true);
    }
    if (transientGraphics) {
        transientGraphics->ShowPicture2D("ToolToggleUp", false);
        transientGraphics->ShowPicture2D("ToolToggleDown", false);
    }
    scene->SetTime(0, e3_ANIMATE_CLIPTIME); // moves what is animated, as each frame does
    PrepareLightsAndMaterials();
    e3_BMPEXPORT request;
    request.width = buffer.width;
    request.height = buffer.height;
    bool isPainted;
    {
        const V4CPainting painting(isPainting);
        isPainted = scene->GetThumbnailImage(&request, context);
    }
    const e3_PTR<TPicture> picture = e3Take(request.picture);
    if (isPainted && picture)
        CopyPicture(*picture, buffer);
    if (!wasActive) {
        ActivateForRendering(false);
        SetRequestedDriver(driver.c_str());
    }
}

void V4CZQRenderContext::CapturePixelBuffer(V4CPixelBuffer& buffer)
{
    if (!viewport || !IsUsable(buffer))
        return;
    const bool wasActive = isActive;
    ActivateForRendering(true);
    const e3_PTR<TPicture> picture = e3Take(new TPicture);
    if (viewport->driver && viewport->driver->Capture(picture)) {
        const Meanwhile capturing(isCapturing, true);
        Render();
        if (viewport->driver)
            viewport->driver->Capture(nullptr);
    }
    CopyPicture(*picture, buffer);
    ActivateForRendering(wasActive);
}

void V4CZQRenderContext::SetSpriteFromPixelBuffer(char* name, V4CPixelBuffer& buffer)
{
    if (!transientGraphics || !name || !IsUsable(buffer))
        return;
    const e3_PTR<TPicture> picture = e3Take(new TPicture(buffer.width, buffer.height, 1));
    if (picture->width != buffer.width || picture->height != buffer.height)
        return; // too large
    picture->flags |= e3_PICTURE_USEALPHA;
    for (int y = 0; y < buffer.height; ++y)
        std::memcpy(picture->GetLine(y), RowOf(buffer, y), size_t(buffer.width) * 4);
    transientGraphics->SetPicture2D(name, picture);
    DirtyViews();
}
