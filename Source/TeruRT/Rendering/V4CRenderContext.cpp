/*
 * Loads a scene that the host supplies by name, and releases the stream whether or not LoadObject
 * succeeds.
 */
#include "Rendering/V4CRenderContext.h"

#include "V4CTeruInstance.h"

bool V4CRenderContext::LoadSceneFromResource(const V4CString& name, bool add)
{
    V4CTeruInstance* const instance = GetInstance();
    V4CRuntimeStream* const stream = instance ? instance->GetResourceStream(name) : nullptr;
    if (!stream)
        return false;
    const bool isLoaded = LoadObject(nullptr, stream, add, nullptr);
    stream->Release();
    return isLoaded;
}
