// Text lines over a finished frame.
#pragma once

#include <cstdint>
#include <string>

// x and y are the top left corner; the colour is 0x00BBGGRR. Pixels have blue in the lowest byte.
void PaintText(const std::wstring& text, int x, int y, uint32_t color, uint32_t* frame, int width,
               int height);
