// What the renderer keeps of a mesh: its triangles with all that their corners need to be lit and
// painted, packed. Made when a mesh is drawn for the first time, and shared by all renderers.
#pragma once

#include "GCore.h"

#include <memory>

struct MESHCOPY {
    // Corners are joined where they agree in everything.
    struct CORNER {
        POINT3D point;
        POINT3D normal;
        POINT2D texture; // as in the mesh: each material transforms it
        uint32_t material;
        uint32_t color = 0xFFFFFF; // 0x00BBGGRR; the material's colours are multiplied by it
    };

    std::vector<CORNER> corners;
    std::vector<uint32_t> triangles;         // three corners each
    std::vector<uint32_t> triangleMaterials; // positions in the list below; empty: all 0
    std::vector<uint32_t> materialFaces;     // for each material, a face that has it
    bool hasTexture = false;
    BOX3D bounds;
};

// The copy that fits the mesh as it is now.
std::shared_ptr<const MESHCOPY> GetMeshCopy(TOBJ3D& mesh, bool smooth);

// Ends a frame: copies that none of the last frames used go.
void AgeMeshCopies();
