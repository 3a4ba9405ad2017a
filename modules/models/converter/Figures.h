// Figures (meshes that bones move) in forms that other programs show right, too.
#pragma once

#include "Model.h"

// Many programs tell the size of a model by the points of its skins as they are, without the bones.
// So they are written where their first bone holds them.
void PlaceSkins(MODEL& model);

// Blender moves the bones of Collada files as if nothing above them were moved, turned or scaled,
// and forgets the file's unit there. So what stands above bones hands its matrix on to its
// children. The top node keeps the way up, which the file's header tells.
void HandMatricesToBones(MODEL& model);
