// 3MF files are archives of XML. Assimp reads only their main part, and neither the names of
// objects nor the colours of triangles.
#pragma once

#include "Model.h"

// Throws what is wrong with the file, which is this program's input.
MODEL ReadThreeMf();
