#include "View/E3GCRenderMode.h"

#include "Scene/E3GCRender.h"

#include <iterator>

namespace
{

constexpr uint32_t BOX = RENDER_SHOWS_BOX, BOXFACES = RENDER_SHOWS_BOXFACES,
                   POINTS = RENDER_SHOWS_POINTS, EDGES = RENDER_SHOWS_EDGES,
                   FACES = RENDER_SHOWS_FACES, CREASES = RENDER_SHOWS_CREASES,
                   OUTLINE = RENDER_SHOWS_OUTLINE, SHADED = RENDER_SHOWS_SHADED,
                   THROUGH = RENDER_SHOWS_THROUGH;

// By RENDER_MODE.
constexpr RENDER_MODEINFO MODES[] = {
    {"default", 0},
    {"bounding box", BOX, SCENE_COLOR_BOUNDS, SCENE_COLOR_TRANSPARENTBOUNDS},
    {"transparent bounding box", BOXFACES | THROUGH, SCENE_COLOR_BOUNDS,
     SCENE_COLOR_TRANSPARENTBOUNDS},
    {"transparent bounding box outline", BOX | BOXFACES | THROUGH, SCENE_COLOR_BOUNDS,
     SCENE_COLOR_TRANSPARENTBOUNDS},
    {"vertices", POINTS, SCENE_COLOR_VERTICES},
    {"shaded vertices", POINTS | SHADED, SCENE_COLOR_VERTICES},
    {"wireframe", EDGES, SCENE_COLOR_WIREFRAME},
    {"shaded wireframe", EDGES | SHADED, SCENE_COLOR_WIREFRAME},
    {"solid", FACES},
    {"transparent", FACES | THROUGH},
    {"solid wireframe", FACES | EDGES, SCENE_COLOR_WIREFRAME},
    {"transparent wireframe", FACES | EDGES | THROUGH, SCENE_COLOR_WIREFRAME},
    {"illustration", FACES | CREASES | OUTLINE, SCENE_COLOR_ILLUSTRATIONLINES,
     SCENE_COLOR_ILLUSTRATIONFACES},
    {"solid outline", FACES | CREASES | OUTLINE, SCENE_COLOR_SHADEDILLUSTRATIONLINES},
    {"shaded illustration", FACES | CREASES | OUTLINE, SCENE_COLOR_SHADEDILLUSTRATIONLINES},
    {"hidden wireframe", FACES | CREASES, SCENE_COLOR_ILLUSTRATIONLINES,
     SCENE_COLOR_ILLUSTRATIONFACES},
};
static_assert(std::size(MODES) == RENDER_MODE_COUNT);

} // namespace

const RENDER_MODEINFO& e3GetRenderMode(uint32_t mode)
{
    return MODES[mode < RENDER_MODE_COUNT ? mode : RENDER_MODE_DEFAULT];
}
