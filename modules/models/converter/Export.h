// From the records of Model.h to files that Assimp writes.
#pragma once

#include <string>

#include "Model.h"

// The name's ending tells the format.
MODELFILES ExportModel(const MODEL& model, const std::string& name);
