// The geometry of OBJ files: read in a third of the time that Assimp takes, with smoothing groups,
// and written in a third. Materials are left to Assimp, and so are whole files that have more than
// points, faces and names.
#pragma once

#include "Model.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct OBJFILE {
    MODEL model; // without materials
    std::vector<std::string_view> libraries;
    std::vector<std::string_view> materials; // by number; one without a name is the default one

    // A file that has one triangle in each material, and a node for each.
    std::string MakeSample() const;
};

std::optional<OBJFILE> ReadObj(std::span<const char> bytes);

// The parts of the model where their nodes' matrices say, without parents. The library has the
// materials, by the names that they have here.
std::string WriteObj(const MODEL& model, std::string_view library);
