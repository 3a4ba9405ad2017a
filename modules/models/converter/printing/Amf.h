// From AMF to the records of Model.h. Assimp puts parts in wrong places, and leaves most volumes
// out.
#pragma once

#include "Model.h"

// Throws what is wrong with the file.
MODEL ReadAmf(std::span<const char> bytes);
