// The render drivers that have names for people and scripts.
#pragma once

#include "Rendering/V4CZQRenderContext.h"

struct RENDERER {
    const char* driver;
    const char* name;
    bool transforms2D;
};

inline constexpr RENDERER RENDERERS[] = {
    {V4CZQRenderContext::DEFAULTDRIVER, "Software", false},
    {"viewport_DX9", "DirectX 9", true},
    {"viewport_DX8", "DirectX 8", true},
    {"viewport_OPENGL", "OpenGL", false},
    {"viewport_NVIDIAOPENGL", "NVIDIA OpenGL", false},
    {"viewport_OPENGL14", "OpenGL 1.4", true},
};
