// The directions in which texture coordinates grow on each triangle. Drivers that draw bump maps
// ask for them.

#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCMaterial.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCMesh.h"

#include <algorithm>

namespace
{

MATERIAL3D* MaterialObject(e3_MATERIAL* reference)
{
    return IsMaterialObject(reference) ? static_cast<MATERIAL3D*>(reference) : nullptr;
}

bool HasBumpMap(e3_MATERIAL* reference)
{
    const MATERIAL3D* const material = MaterialObject(reference);
    return material && material->maps[MAP_BUMP].picture;
}

bool AnyBumpMap(const e3_MESH& mesh)
{
    return mesh.facematerials
               ? std::any_of(mesh.facematerials, mesh.facematerials + mesh.facecount, HasBumpMap)
               : HasBumpMap(mesh.material);
}

} // namespace

void ComputeBumpVectors(const POINT2D* uv, const POINT3D* p, POINT3D* tangent, POINT3D* binormal)
{
    MATRIX3D texture, surface, direction;
    for (int corner = 0; corner < 3; ++corner) {
        const double fromTexture[3] = {uv[corner].x, uv[corner].y, 1};
        for (int axis = 0; axis < 3; ++axis) {
            texture.m[corner][axis] = fromTexture[axis];
            surface.m[corner][axis] = p[corner][axis];
        }
    }
    direction.SetMul(texture.Invert(), surface);
    *tangent = direction.VectorTransform({1, 0, 0}).Normalize();
    *binormal = direction.VectorTransform({0, 1, 0}).Normalize();
}

bool TOBJ3D::CalcBumpTangents(uint32_t flags, POINT3D* from, RTriTangent* out)
{
    constexpr uint32_t ONLYWITHMAP = 0x1, ONLYASK = 0x4;
    if (!texfaces || !texpoints || !tricount)
        return false;
    if (flags & ONLYWITHMAP) {
        if (!AnyBumpMap(*this))
            return false;
        if (flags & ONLYASK)
            return true;
    }
    if (!out) {
        MESHITEMINFO info;
        info.id = e3_ITEM_TANGENTS;
        info.flags = e3_ITEMFLAG_COUNTED;
        info.elemsize = sizeof(RTriTangent);
        info.count = tricount;
        if (!CreateItem(&info, false))
            return false;
        out = cacheitem;
    }
    const POINT3D* const source = from ? from : points;
    e3Parallel(tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        MATERIAL3D* current = nullptr;
        e3_FACE* uvFaces = texfaces; // of the current material's bump map
        POINT2D* uvPoints = texpoints;
        uint32_t uvCount = texcount;
        for (uint32_t triangle = begin; triangle < end; ++triangle) {
            const uint32_t face = tris[triangle].face;
            MATERIAL3D* const its = MaterialObject(GetFaceMaterial(face));
            if (its && its != current) {
                const uint16_t channel = its->maps[MAP_BUMP].source;
                const bool isOwn = GetUVChannel(channel, &uvFaces, &uvPoints) > 0;
                uvCount = isOwn ? GetItemCount2(e3_ITEM_TEXPOINTS + channel, nullptr) : texcount;
                current = its;
            }
            out[triangle] = {};
            if (!uvFaces[face])
                continue;
            POINT3D corners[3];
            POINT2D uv[3];
            for (int corner = 0; corner < 3; ++corner) {
                const uint32_t position = GetTriCorner(triangle, corner);
                corners[corner] = source[faces[face][position]];
                const uint32_t number = uvFaces[face][position];
                uv[corner] = number < uvCount ? uvPoints[number] : POINT2D();
                if (its)
                    its->MapPoint(uv[corner], uv[corner], MAP_BUMP);
            }
            ComputeBumpVectors(uv, corners, &out[triangle].tangent, &out[triangle].binormal);
        }
    });
    return true;
}
