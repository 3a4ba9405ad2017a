/*
 * Turns on the reduction options that keep texture coordinates and vertex colours when a mesh in
 * the scene needs them. adjust_options_for_scene walks the elements listed by the scene scan and
 * asks check_uv_in_mesh about textures, which in turn puts the mesh's materials to check_material.
 * The two options are never turned off here, so what the caller has set stays.
 */
#include "Rendering/V4CReduceOptions.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCPlatform.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Mesh/E3GCMesh.h"

#include <unordered_set>

void ReduceOptions::adjust_for_scene(e3_SCENE* scene) { adjust_options_for_scene(scene, *this); }

void adjust_options_for_scene(e3_SCENE* scene, ReduceOptions& options)
{
    constexpr uint32_t SCANOPTIONS = 64;
    if (!scene)
        return;
    const auto scan = e3Take(static_cast<V4CSceneScan*>(api->CreateExtension("KFSAVE")));
    if (!scan)
        return;
    scan->scene = scene;
    scan->options = SCANOPTIONS;
    const e3_PTR<e3_CONTEXT> context = e3Take(api->CreateContext(0, 0));
    // If the scan can't be made or isn't ready, the options stay as they were.
    if (!scan->Prepare(context))
        return;
    bool& keepsTextures = options.options[ReduceOptions::KEEPTEXTURECOORDINATES];
    bool& keepsColors = options.options[ReduceOptions::KEEPVERTEXCOLORS];
    for (const V4CSceneScan::Item* const item : e3Each<V4CSceneScan::Item>(scan->items)) {
        // Once both are on, no further mesh can change anything.
        if (keepsTextures && keepsColors)
            return;
        auto* const node = item && !(item->flags & V4CSceneScan::LEAVEOUT)
                               ? dynamic_cast<e3_NODE*>(item->node)
                               : nullptr;
        auto* const mesh = node ? static_cast<e3_MESH*>(node->CastObject(e3_TYPE_MESH)) : nullptr;
        if (!mesh)
            continue;
        keepsTextures |=
            mesh->texfaces && mesh->texcount && mesh->texpoints && check_uv_in_mesh(mesh);
        keepsColors |= mesh->colorfaces && mesh->colorcount && mesh->colorpoints;
    }
}

bool check_uv_in_mesh(e3_MESH* mesh)
{
    if (check_material(mesh->GetMaterialObject(mesh->material)))
        return true;
    // Faces often share a material, so each is tested once. A null one goes in as well and counts
    // as needing nothing.
    std::unordered_set<e3_MATERIAL*> tested;
    for (uint32_t face = 0; mesh->facematerials && face < mesh->facecount; ++face) {
        e3_MATERIAL* const material = mesh->GetFaceMaterial(face);
        if (tested.insert(material).second && check_material(material))
            return true;
    }
    return false;
}

// Whether a map needs the mesh's texture coordinates.
bool check_material(e3_MATERIAL* material)
{
    for (int map = 0; material && map < MAP_COUNT; ++map) {
        char file[E3_MAXPATH] = {};
        material->GetParam(e3MapParam(map, MAPPARAM_FILEA), e3_WORD(file), e3_VALUE_STRINGA);
        // A map counts when it has a file name or a picture and its source parameter is 0.
        if ((*file || material->GetPicture(map)) &&
            !material->GetParam(e3MapParam(map, MAPPARAM_SOURCE), 0, e3_VALUE_INT))
            return true;
    }
    return false;
}
