// The way of the host's input: the mouse reaches the observers before the scripts, since the
// measure tool works on what the user points at; keys reach the scripts first.
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scripting/Modules/V4CWqApplication.h"
#include "Tools/V4CSelectObserver.h"
#include "V4CTeruInstance.h"

// What observers and handlers have changed in the overlays is painted once, after the event.
static void ShowOverlays(V4CZQRenderContext& view)
{
    if (V4CTransientGraphics* const overlays = view.GetTransientGraphics())
        overlays->ProcessDirtyGraphics();
}

void V4CTeruInstance::MouseEvent(long x, long y, unsigned long flags)
{
    LimitPlaces({&x, &y});
    Serve([&] {
        if (!renderContext)
            return;
        renderContext->RemapMouseCoordinates(x, y);
        unsigned long width = 0, height = 0;
        renderContext->GetViewportSizeInPixels(width, height);
        // By index: an observer may call the host, and the list may change.
        for (size_t i = 0; i < observers.size(); ++i)
            observers[i]->MouseEvent(x, y, flags);
        GetWqApplication()->MouseEvent(width, height, x, y, flags);
        ShowOverlays(*renderContext);
    });
}

void V4CTeruInstance::KeyEvent(long key, unsigned long flags)
{
    Serve([&] {
        if (!renderContext)
            return;
        unsigned long width = 0, height = 0;
        renderContext->GetViewportSizeInPixels(width, height);
        GetWqApplication()->KeyEvent(width, height, key, flags);
        for (size_t i = 0; i < observers.size(); ++i)
            observers[i]->KeyEvent(key, flags);
        ShowOverlays(*renderContext);
    });
}

void V4CTeruInstance::ToolEvent(const wchar_t* name, V4ECustomButtonType type)
{
    if (!name)
        name = L""; // no tool
    Serve([&] {
        unsigned long width = 0, height = 0;
        if (renderContext) {
            renderContext->GetViewportSizeInPixels(width, height);
            for (size_t i = 0; i < observers.size(); ++i)
                observers[i]->ToolEvent(name);
        }
        GetWqApplication()->ToolEvent(width, height, name, type);
    });
}

void V4CTeruInstance::MenuEvent(const wchar_t* name, bool checked)
{
    Serve([&] { GetWqApplication()->MenuEvent(name, checked); });
}
