#pragma once

#include "Model.h"

#include <span>

MODEL ReadDxf(std::span<const char> text);
