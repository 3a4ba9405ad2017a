// What the module and its program agree on besides the records.
#pragma once

#include <cstdint>

enum : int {
    CONVERTER_INPUT = 0,
    CONVERTER_OUTPUT = 1,
    CONVERTER_PROGRESS = 3, // a pipe: bytes of percent, then CONVERTER_DONE
};

constexpr uint8_t CONVERTER_DONE = 255;

// The program may have so many times what it reads.
constexpr uint64_t CONVERTER_MEMORYPERBYTE = 20, CONVERTER_MEMORYPERPACKEDBYTE = 200;
