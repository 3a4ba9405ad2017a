// From X3D to the records of Model.h. Assimp knows too few of its shapes, and loses parts that
// stand in several places.
#pragma once

#include "Model.h"

class ModelFiles;

// Throws what is wrong with the file.
MODEL ReadX3d(std::span<const char> bytes, ModelFiles& files);
