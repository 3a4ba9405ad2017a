// The geometry of OBJ files: read in a third of the time that Assimp takes, with smoothing groups,
// and written in a third, with the details of maps. Materials are left to Assimp, and so are whole
// files that have more than points, lines, faces and names.
#pragma once

#include "Model.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

// Nothing when Assimp has to read all.
std::optional<MODEL> ReadObj(std::span<const char> file, const std::string& name,
                             const std::string& folder);

// Some programs write a mirrored part with the right normals, but let the corners of its faces go
// round as they did before.
void TurnMirroredFaces(MODELMESH& mesh);

// The parts of the model where their nodes' matrices say, without parents. The library has the
// materials, by the names that they have here.
std::string WriteObj(const MODEL& model, std::string_view library);
