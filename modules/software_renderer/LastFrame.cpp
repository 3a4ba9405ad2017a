// What a frame has in common with the last one. It is found by comparing what both are made from,
// so nobody has to say what has changed.
#include "Raster.h"

#include <algorithm>

bool SURFACE::HasSameLook(const SURFACE& a, const SURFACE& b)
{
    const auto values = [](const SURFACE& s) {
        return std::tie(s.layer, s.opacity, s.isLine, s.showsFront, s.showsBack, s.hasColors,
                        s.pattern, s.colorMap, s.metalMap, s.opacityMap, s.glowMap,
                        s.material.emissive, s.material.litBase, s.material.litDiffuse,
                        s.material.litSpecular, s.material.specular, s.material.phong);
    };
    return values(a) == values(b);
}

RASTER::LOOK RASTER::GetLook() const
{
    LOOK now;
    const auto add = [&](auto... values) { (now.values.push_back(double(values)), ...); };
    const auto addPoint = [&](const auto& p) { add(p.x, p.y, p.z); };
    const auto addMatrix = [&](const MATRIX3D& matrix) {
        now.values.insert(now.values.end(), &matrix.m[0][0], &matrix.m[0][0] + 16);
    };
    CAMERATRANSFORM& lens = *view.lens;
    add(view.width, view.height, view.hasHighlights, view.hasBackColors, view.background,
        view.hasAlpha, isOrtho, focalLength, centerX, centerY, lens.userPlane.d);
    addMatrix(lens.worldToCamera);
    addPoint(lens.userPlane.abc);
    addPoint(lens.GetOrigin());
    addPoint(lens.GetDirectionVector());
    add(view.lights != nullptr);
    for (const LIGHTCACHE* light : e3Each<LIGHTCACHE>(view.lights)) {
        add(light->type, light->attenuation, light->innerRange, light->outerRange, light->innerCone,
            light->outerCone, light->innerCosine, light->outerCosine, light->a, light->b, light->c);
        addPoint(light->position);
        addPoint(light->toLight);
        addPoint(light->color);
        addMatrix(light->worldToLight);
    }
    now.picture = view.picture;
    now.nearClip = lens.nearClip;
    now.depths = {lens.depthRange, lens.depthFactor, lens.depthBias};
    return now;
}

// Whether all of it lies so far away from the eye.
bool RASTER::IsBeyond(const ENTRY& entry, float distance) const
{
    BOX3D box = entry.copy ? entry.copy->bounds : BOX3D();
    for (const SEGMENT& segment : entry.segments)
        for (const POINT3D& end : {segment.a, segment.b})
            box += end;
    for (const MARK& mark : entry.marks)
        box += mark.point;
    for (const TRIANGLE& triangle : entry.triangles)
        for (const POINT3D& point : triangle.points)
            box += point;
    constexpr float ROUNDING = 1.0001f;
    MATRIX3D toCamera;
    toCamera.SetMul(entry.place.world, view.lens->worldToCamera);
    POINT3D corners[8];
    GetBoundPoints(&box.min, &box.max, corners);
    return box.IsEmpty() || std::ranges::all_of(corners, [&](const POINT3D& corner) {
               return toCamera.PointTransform(corner).z >= distance * ROUNDING;
           });
}

// The near distance fits all that is shown, hints too. It changes only what it cuts.
bool RASTER::IsKept(const ENTRY& entry, const ENTRY& before, const LOOK& newLook) const
{
    if (entry.copy != before.copy || entry.surface != before.surface || entry.size != before.size ||
        entry.firstTriangle != before.firstTriangle || entry.count != before.count ||
        !(entry.place == before.place) || entry.segments != before.segments ||
        entry.marks != before.marks || entry.triangles != before.triangles ||
        entry.quads != before.quads)
        return false;
    if (newLook.depths != look.depths && (!entry.quads.empty() || (isOrtho && entry.place.level)))
        return false;
    return newLook.nearClip == look.nearClip ||
           IsBeyond(entry, std::max(newLook.nearClip, look.nearClip));
}

// So many entries at the start are seen as in the last frame, in the same view.
size_t RASTER::CountKept(const LOOK& newLook) const
{
    const auto surfacesEnd =
        std::mismatch(surfaces.begin(), surfaces.end(), paintedSurfaces.begin(),
                      paintedSurfaces.end(), SURFACE::HasSameLook)
            .first;
    const size_t sameSurfaces = size_t(surfacesEnd - surfaces.begin());
    const auto isKept = [&](const ENTRY& entry, const ENTRY& before) {
        const size_t used = entry.copy ? entry.copy->materialFaces.size() : 1;
        return entry.surface + used <= sameSurfaces && IsKept(entry, before, newLook);
    };
    return size_t(std::mismatch(entries.begin(), entries.end(), paintedEntries.begin(),
                                paintedEntries.end(), isKept)
                      .first -
                  entries.begin());
}
