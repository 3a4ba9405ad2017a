// Where the clip plane cuts the model: an outline of lines in the world, made by the next frame
// after anything changed that it shows.
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCShadow.h"

#include <utility>

void TSCENE3D::UpdateXSection()
{
    if (TOBJ3D* const outline = std::exchange(crossSection, nullptr))
        outline->Release();
    if (dropShadow)
        dropShadow->valid = false;
}
