// From the records of Model.h to files.
#pragma once

#include "Model.h"

#include <string>

// The name's ending tells the format.
MODELFILES ExportModel(MODEL model, const std::string& name);

// What wrote a file, as the file itself says. The lengths of a model without a unit are written as
// they are: other programs read metres then, as they do when they convert such a model themselves.
// Here it comes back without a unit, unless another program has written the file anew since.
constexpr const char* GENERATOR = "TeruRT";
constexpr const char* UNITLESSGENERATOR = "TeruRT, from a model without a unit";
inline const char* GetGenerator(const MODEL& model)
{
    return model.unit > 0 ? GENERATOR : UNITLESSGENERATOR;
}
