// The silhouette of the scene from straight above, filled on the processor. Polygons are half open:
// a pixel on a side that two of them share belongs to one.
#include "common/Saturate.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCShadow.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace
{

constexpr uint32_t OPAQUE_BLACK = 0xFF000000;
constexpr int WORDBITS = 64;

// A triangle that all sides of the picture cut has 7 corners. Rounding can bend a polygon, and then
// each cut adds up to half of its corners.
constexpr int MAXCORNERS = 13;

// Keeps what lies where a x + b y + c is 0 or more, for the line (a, b, c). Answers the number of
// corners left; fewer than three are none.
int ClipByLine(POINT3D* corners, int count, const POINT3D& line)
{
    const auto distance = [&](const POINT3D& p) { return line.x * p.x + line.y * p.y + line.z; };
    POINT3D kept[MAXCORNERS];
    int left = 0;
    for (int i = 0; i < count; ++i) {
        const POINT3D &here = corners[i], &next = corners[(i + 1) % count];
        const float d = distance(here), e = distance(next);
        if (d >= 0)
            kept[left++] = here;
        if ((d >= 0) == (e >= 0))
            continue;
        // Measured from the corner inside, which is near: one far away would swallow the digits.
        const POINT3D &inside = d >= 0 ? here : next, &outside = d >= 0 ? next : here;
        const float near = d >= 0 ? d : e, far = d >= 0 ? e : d;
        if (!(near - far > 0))
            return 0;
        kept[left++] = inside + (outside - inside) * (near / (near - far));
    }
    if (left < 3)
        return 0;
    std::copy_n(kept, left, corners);
    return left;
}

} // namespace

struct e3_ShadowRender::EDGE {
    int top; // rows
    int bottom;
    int64_t x; // in 1/65536 pixel, like the slope
    int slope;
    EDGE* next;
};

e3_ShadowRender::e3_ShadowRender(e3_SHADOW* shadow)
    : bits(reinterpret_cast<uint32_t*>(shadow->picture->pixels)),
      stride(shadow->picture->stride / 4), width(shadow->picture->width),
      height(shadow->picture->height), projection(&shadow->projection), matrix(shadow->projection),
      rowWords((width + WORDBITS - 1) / WORDBITS), covered(static_cast<size_t>(rowWords) * height)
{
}

void e3_ShadowRender::SetMatrix(const MATRIX3D* object)
{
    if (object)
        matrix.SetMul(*object, *projection);
    else
        matrix = *projection;
}

void e3_ShadowRender::SetPoints(const POINT3D* newPoints, int count)
{
    points = newPoints;
    pointCount = count;
    pixels.resize(count);
    e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i)
            pixels[i] = Round(matrix.PointTransform(points[i]));
    });
}

void e3_ShadowRender::RenderPoints()
{
    for (int i = 0; i < pointCount; ++i) {
        const POINT3D p = matrix.PointTransform(points[i]);
        if (p.x >= 0 && p.x < width && p.y >= 0 && p.y < height)
            FillSpan(static_cast<int>(p.y), static_cast<int>(p.x), static_cast<int>(p.x) + 1);
    }
}

void e3_ShadowRender::RenderTriangle(uint32_t i, uint32_t j, uint32_t k)
{
    const PIXEL corners[] = {pixels[i], pixels[j], pixels[k]};
    const int sides[] = {Outside(corners[0]), Outside(corners[1]), Outside(corners[2])};
    if (!(sides[0] | sides[1] | sides[2]))
        return FillPolygon(corners, 3);
    if (sides[0] & sides[1] & sides[2])
        return;
    POINT3D exact[MAXCORNERS] = {matrix.PointTransform(points[i]), matrix.PointTransform(points[j]),
                                 matrix.PointTransform(points[k])};
    const int count = Clip(exact);
    PIXEL clipped[MAXCORNERS];
    for (int corner = 0; corner < count; ++corner) {
        const PIXEL pixel = Round(exact[corner]);
        clipped[corner] = {std::clamp(pixel.x, 0, width - 1), std::clamp(pixel.y, 0, height - 1)};
    }
    FillPolygon(clipped, count);
}

void e3_ShadowRender::Finish()
{
    e3Parallel(height, 32, [&](uint32_t begin, uint32_t end) {
        for (size_t row = begin; row < end; ++row)
            for (int x = 0; x < width; ++x)
                if (covered[row * rowWords + x / WORDBITS] >> x % WORDBITS & 1)
                    bits[row * stride + x] = OPAQUE_BLACK;
    });
}

e3_ShadowRender::PIXEL e3_ShadowRender::Round(const POINT3D& p) const
{
    return {Saturate<int>(p.x + 0.5), Saturate<int>(p.y + 0.5)};
}

// A bit for each side of the picture that the pixel lies beyond.
int e3_ShadowRender::Outside(const PIXEL& p) const
{
    return (p.x < 0) | (p.x >= width) << 1 | (p.y < 0) << 2 | (p.y >= height) << 3;
}

int e3_ShadowRender::Clip(POINT3D* corners) const
{
    int count = 3;
    for (const POINT3D& line : {POINT3D(1, 0, 0), POINT3D(-1, 0, width - 1.f), POINT3D(0, 1, 0),
                                POINT3D(0, -1, height - 1.f)})
        count = ClipByLine(corners, count, line);
    return count;
}

// The corners lie in the picture and go around a convex polygon. Where rounding has bent it, its
// sides may lead out of the picture.
void e3_ShadowRender::FillPolygon(const PIXEL* corners, int count)
{
    EDGE edges[MAXCORNERS];
    EDGE* first = nullptr;
    int used = 0;
    for (int i = 0; i < count; ++i) {
        const PIXEL *top = &corners[i], *bottom = &corners[(i + 1) % count];
        if (top->y == bottom->y)
            continue;
        if (top->y > bottom->y)
            std::swap(top, bottom);
        EDGE** place = &first;
        while (*place && (*place)->top < top->y)
            place = &(*place)->next;
        EDGE& edge = edges[used++];
        edge = {top->y, bottom->y, top->x * 65536,
                (bottom->x - top->x) * 65536 / (bottom->y - top->y), *place};
        *place = &edge;
    }
    if (used < 2)
        return;

    EDGE *left = first, *right = first->next, *waiting = right->next;
    const EDGE* last = right;
    while (last->next)
        last = last->next;
    const int lastRow = last->bottom - (used == 2 || count == 4); // a flat end is left out
    for (int row = first->top; row <= lastRow; ++row) {
        if (left->x >> 16 > right->x >> 16)
            std::swap(left, right);
        FillSpan(row, static_cast<int>(std::max<int64_t>(left->x >> 16, 0)),
                 static_cast<int>(std::min<int64_t>(right->x >> 16, width)));
        for (EDGE** side : {&left, &right})
            if ((*side)->bottom <= row) {
                if (!waiting)
                    return;
                *side = std::exchange(waiting, waiting->next);
            }
        left->x += left->slope;
        right->x += right->slope;
    }
}

void e3_ShadowRender::FillSpan(int row, int begin, int end)
{
    if (begin >= end)
        return;
    const int firstWord = begin / WORDBITS, lastWord = (end - 1) / WORDBITS;
    for (int word = firstWord; word <= lastWord; ++word) {
        uint64_t span = ~uint64_t();
        if (word == firstWord)
            span &= ~uint64_t() << begin % WORDBITS;
        if (word == lastWord)
            span &= ~uint64_t() >> (WORDBITS - 1 - (end - 1) % WORDBITS);
        const std::atomic_ref<uint64_t> place(covered[static_cast<size_t>(row) * rowWords + word]);
        if (span & ~place.load(std::memory_order_relaxed)) // most find theirs on already
            place.fetch_or(span, std::memory_order_relaxed);
    }
}

int ShadowEnumProc(e3_NODE* node, const MATRIX3D* object, const MATRIX3D*, e3_WORD user)
{
    const TSCENE3D* const scene = node->scene;
    if ((scene->dropShadow && node == scene->dropShadow->node) || node == scene->clipPlaneNode ||
        node->flags & e3_FLAG_HIDDEN || !node->CastObject(e3_TYPE_RENDERABLE))
        return 1;
    const e3_PTR<e3_MESH> mesh(node->object->EvaluateMesh(e3_CLONE_READ, nullptr));
    if (!mesh || !mesh->pointcount)
        return 1;

    auto* const render = reinterpret_cast<e3_ShadowRender*>(user);
    render->SetMatrix(object);
    render->SetPoints(mesh->points, static_cast<int>(mesh->pointcount));
    const RENDER_MODE mode = node->renderMode ? node->renderMode : scene->render->renderType;
    const uint32_t shows = e3GetRenderMode(mode).shows;
    if (shows & RENDER_SHOWS_POINTS && !(shows & RENDER_SHOWS_FACES)) {
        render->RenderPoints();
        return 1;
    }
    mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, nullptr, nullptr);
    e3Parallel(mesh->tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t t = begin; t < end; ++t)
            render->RenderTriangle(mesh->GetTriPoint(t, 0), mesh->GetTriPoint(t, 1),
                                   mesh->GetTriPoint(t, 2));
    });
    return 1;
}
