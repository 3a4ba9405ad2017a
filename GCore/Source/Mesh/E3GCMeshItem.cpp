#include "Mesh/E3GCMeshItem.h"

#include "Math/E3GCPoint.h"
#include "Mesh/E3GCRenderVertex.h"

namespace
{

constexpr uint32_t COUNTED = e3_ITEMFLAG_COUNTED;
constexpr uint32_t LISTS = e3_ITEMFLAG_LISTS;
constexpr uint32_t FLOATS = e3_ITEMFLAG_FLOATS;
constexpr uint32_t MATERIALS = e3_ITEMFLAG_MATERIALS;

constexpr uint32_t WORD = sizeof(uint32_t);

// Which corners share a normal decides what the render vertices are.
constexpr uint32_t NORMALS = e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS;
constexpr uint32_t TANGENTS = e3_CACHE_TRIANGLENORMALS; // they go with these

// Texture channels follow below.
constexpr e3_ITEMKIND KINDS[] = {
    {e3_ITEM_POINTS, 0, 0, COUNTED | FLOATS, sizeof(POINT3D), e3_CACHE_ALL},
    {e3_ITEM_NORMALPOINTS, 0, 0, COUNTED | FLOATS, sizeof(POINT3D), NORMALS},
    {e3_ITEM_COLORPOINTS, 0, 0, COUNTED | FLOATS, sizeof(POINT3D), e3_CACHE_ONLIGHT},
    {e3_ITEM_ALPHA, 0, e3_ITEM_COLORPOINTS, FLOATS, sizeof(float), e3_CACHE_ONLIGHT},
    {e3_ITEM_FACESIZES, 0, e3_ITEM_FACES, 0, sizeof(uint16_t), e3_CACHE_ALL},
    {e3_ITEM_FACES, e3_ITEM_POINTS, 0, COUNTED | LISTS, sizeof(e3_FACE), e3_CACHE_ALL},
    {e3_ITEM_NORMALFACES, e3_ITEM_NORMALPOINTS, e3_ITEM_FACES, LISTS, sizeof(e3_FACE), NORMALS},
    {e3_ITEM_COLORFACES, e3_ITEM_COLORPOINTS, e3_ITEM_FACES, LISTS, sizeof(e3_FACE),
     e3_CACHE_ONLIGHT},
    {e3_ITEM_SOURCEFACES, 0, e3_ITEM_FACES, 0, WORD, 0},
    {e3_ITEM_SOURCETRIANGLES, 0, e3_ITEM_FACES, 0, WORD, 0},
    {e3_ITEM_SOURCECORNERS, 0, e3_ITEM_FACES, LISTS, sizeof(e3_FACE), 0},
    {e3_ITEM_SOURCEPOINTS, 0, e3_ITEM_POINTS, 0, WORD, 0},
    {e3_ITEM_FACEMATERIALS, 0, e3_ITEM_FACES, MATERIALS, sizeof(e3_MATERIAL*), e3_CACHE_ALL},
    {e3_ITEM_SMOOTHGROUPS, 0, e3_ITEM_FACES, 0, WORD, NORMALS},
    {e3_ITEM_FACECOLORS, 0, e3_ITEM_FACES, 0, sizeof(POINT3D), e3_CACHE_ONLIGHT},
    {e3_ITEM_FACENORMALS, 0, e3_ITEM_FACES, 0, sizeof(POINT3D), 0},
    {e3_ITEM_FACEFLAGS, 0, e3_ITEM_FACES, 0, WORD, e3_CACHE_ALL},
    {e3_ITEM_LINESIZES, 0, e3_ITEM_LINES, 0, sizeof(uint16_t), 0},
    {e3_ITEM_LINES, e3_ITEM_POINTS, 0, COUNTED | LISTS, sizeof(e3_FACE), 0},
    {e3_ITEM_LINECOLORS, 0, e3_ITEM_LINES, 0, sizeof(POINT3D), 0},
    {e3_ITEM_LINEMATERIALS, 0, e3_ITEM_LINES, MATERIALS, sizeof(e3_MATERIAL*), e3_CACHE_MATERIALS},
    {e3_ITEM_TANGENTS, 0, 0, COUNTED, sizeof(RTriTangent), 0},
};

} // namespace

std::optional<e3_ITEMKIND> GetItemKind(uint16_t id)
{
    constexpr uint16_t CHANNELS = 100;
    if (id >= e3_ITEM_TEXFACES && id < e3_ITEM_TEXFACES + CHANNELS) {
        const auto points = static_cast<uint16_t>(id - e3_ITEM_TEXFACES + e3_ITEM_TEXPOINTS);
        return e3_ITEMKIND{id, points, e3_ITEM_FACES, LISTS, sizeof(e3_FACE), TANGENTS};
    }
    if (id >= e3_ITEM_TEXPOINTS && id < e3_ITEM_TEXPOINTS + CHANNELS)
        return e3_ITEMKIND{id, 0, 0, COUNTED | FLOATS, sizeof(POINT2D), TANGENTS};
    for (const e3_ITEMKIND& kind : KINDS)
        if (kind.id == id)
            return kind;
    return {};
}
