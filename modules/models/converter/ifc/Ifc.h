// Buildings: a tree of storeys and parts, whose shapes are told as an architect draws them.
#pragma once

#include "Model.h"

#include <span>

MODEL ReadIfc(std::span<const char> text);
