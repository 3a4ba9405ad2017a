// What a mesh tells about itself: parameters, bounds, and whether it equals another one.
#include "Foundation/E3GCWorkers.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCMesh.h"

#include <algorithm>

e3_WORD TOBJ3D::SetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    switch (id) {
    case e3_PARAM_SMOOTHANGLE:
        SetSmooth(*reinterpret_cast<const float*>(value));
        return 1;
    case e3_PARAM_MATERIAL:
        SetMaterial(reinterpret_cast<e3_MATERIAL*>(value));
        return 1;
    case e3_PARAM_OUTLINE:
        meshopts = value ? meshopts | e3_MESHOPT_OUTLINE : meshopts & ~e3_MESHOPT_OUTLINE;
        return 1;
    default:
        return e3_RENDERABLE::SetParam(id, value, type);
    }
}

e3_WORD TOBJ3D::GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    switch (id) {
    case e3_PARAM_SMOOTHANGLE:
        *reinterpret_cast<float*>(value) = smoothangle;
        return (renderstate & e3_MESHSTATE_OWNANGLE) != 0;
    case e3_PARAM_MATERIAL:
        return reinterpret_cast<e3_WORD>(GetMaterial());
    case e3_PARAM_OUTLINE:
        return (meshopts & e3_MESHOPT_OUTLINE) != 0;
    case e3_PARAM_POINTCOUNT:
        return pointcount;
    case e3_PARAM_FACECOUNT:
        return facecount;
    case e3_PARAM_TEXPOINTCOUNT:
        return texcount;
    case e3_PARAM_NORMALCOUNT:
        return normalcount;
    default:
        return e3_RENDERABLE::GetParam(id, value, type);
    }
}

bool TOBJ3D::GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT*)
{
    if (!matrix && pointcount && cacheflags & e3_CACHE_BOUNDS) {
        *box = bbox;
        return true;
    }
    std::vector<BOX3D> parts((size_t(pointcount) + E3_PIECE - 1) / E3_PIECE);
    e3Parallel(pointcount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        BOX3D part;
        for (uint32_t i = begin; i < end; ++i)
            part += matrix ? matrix->PointTransform(points[i]) : points[i];
        parts[begin / E3_PIECE] = part;
    });
    *box = {};
    for (const BOX3D& part : parts)
        *box += part;
    if (!matrix && pointcount) {
        bbox = *box;
        cacheflags |= e3_CACHE_BOUNDS;
    }
    return pointcount;
}

bool TOBJ3D::CalcBoundingBox()
{
    cacheflags &= ~e3_CACHE_BOUNDS;
    GetBoundingBox(&bbox, nullptr, nullptr);
    cacheflags |= e3_CACHE_BOUNDS;
    return true;
}

bool TOBJ3D::Compare(e3_GENERIC* other, uint32_t compareFlags)
{
    return other == this || (other && other->IsTypeOf(e3_TYPE_MESH) &&
                             !CompareMesh(this, static_cast<e3_MESH*>(other), compareFlags));
}

int CompareMesh(e3_MESH* a, e3_MESH* b, uint32_t flags)
{
    const bool ignoresMaterials = flags & 1;
    const auto differ = [&](const MESHITEM& item) {
        const MESHITEM* const other = b->GetItem(item.id);
        if (!other)
            return 3;
        if (a->GetItemCount(&item, nullptr) != b->GetItemCount(other, nullptr))
            return 4;
        if (item.flags != other->flags)
            return 5;
        const uint32_t count = item.buffer ? item.buffer->count : 0;
        if (count != (other->buffer ? other->buffer->count : 0))
            return 6;
        return count && !item.buffer->Compare(other->buffer) ? 8 : 0;
    };

    if (a->pointcount != b->pointcount || a->facecount != b->facecount ||
        a->items.size() != b->items.size())
        return 1;
    if (!ignoresMaterials && !a->facematerials && a->material != b->material)
        return 2;
    if (!a->faceflags && a->defflags != b->defflags)
        return 5;
    for (const MESHITEM& item : a->items)
        if (!ignoresMaterials || !(item.flags & e3_ITEMFLAG_MATERIALS))
            if (const int difference = differ(item))
                return difference;
    return 0;
}
