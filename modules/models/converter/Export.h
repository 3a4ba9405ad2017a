// From the records of Model.h to files.
#pragma once

#include <string>

#include "Model.h"

// The name's ending tells the format.
MODELFILES ExportModel(MODEL model, const std::string& name);

// What wrote a file, as the file itself says. Formats in metres have no other place to tell that
// the model has no unit, so that it comes back without one.
constexpr const char* GENERATOR = "TeruRT";
constexpr const char* UNITLESSGENERATOR = "TeruRT, from a model without a unit";
inline const char* GetGenerator(const MODEL& model)
{
    return model.unit > 0 ? GENERATOR : UNITLESSGENERATOR;
}
