// From the records of Model.h to files.
#pragma once

#include <string>

#include "Model.h"

// The name's ending tells the format.
MODELFILES ExportModel(MODEL model, const std::string& name);
