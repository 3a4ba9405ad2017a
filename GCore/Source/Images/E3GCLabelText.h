// The built-in drawing of sprite labels, asked when no e3_SPRITEHELPER makes the picture. Fill in
// what the label should look like and call Make.
#pragma once

#include "E3Types.h"
#include "Math/E3GCPoint.h"

#include <string>

class e3_PICTURE;
struct tagLOGFONTW;
typedef struct _GdkDrawable GdkDrawable;
typedef struct _GtkWidget GtkWidget;

struct MRKTEXT {
    std::string faceName = "Arial";
    int size = 16;
    const wchar_t* text = L"*"; // lines end with CR LF
    uint32_t color = 0xD5FFFF;  // 0x00BBGGRR, of the text
    uint32_t color2 = 0;
    uint32_t color3 = 0;
    const tagLOGFONTW* font = nullptr; // goes before faceName and size
    uint32_t shapeStyle = 0;           // e3_SHAPESTYLE
    POINT3D extent;                    // size factors
    GtkWidget* window = nullptr;
    GdkDrawable* drawable = nullptr; // target of DrawACircle

    // Made by Make: a new picture with a reference for the caller, or null, and its size in pixels.
    e3_PICTURE* picture = nullptr;
    int width = 0;
    int height = 0;

    bool Make();
    void DrawACircle(); // the outline of a round label, into drawable
};
