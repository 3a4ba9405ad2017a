// Binary glTF 2 from the records of Model.h. Assimp's own writer leaves out cameras, lights, clips
// of shapes and all but four bones a point, and fails where a clip is called like a node.
#pragma once

#include "Model.h"

#include <string>

std::string WriteGltf(const MODEL& model);
