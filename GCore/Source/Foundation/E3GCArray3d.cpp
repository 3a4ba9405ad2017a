/*
 * Numbers points as they are added and hands the finished list to a mesh. A point is looked up by
 * its bits in an open hash table; a new one becomes a node in the arena, hung on the end of a
 * chain that runs in the order of the indices. Copying the chain therefore fills a mesh array that
 * the indices from Add fit. TPointData and TPointData2D wrap this set for positions and texture
 * points.
 */
#include "Foundation/E3GCArray3d.h"

#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCMeshItem.h"
#include "Mesh/E3GCNumbering.h"
#include "Mesh/E3GCVBuffer.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

namespace
{

template<class Point> bool IsSame(const Point& a, const Point& b)
{
    return !memcmp(&a, &b, sizeof(Point));
}

} // namespace

template<class Point>
e3_POINTSET<Point>::e3_POINTSET(e3_MEM* newArena) : arena(newArena ? newArena : e3_MEM::Create())
{
    if (!arena)
        throw std::bad_alloc();
    // The destructor releases the arena in either case. One created here already holds the
    // reference for that; a caller's needs one more.
    if (newArena)
        arena->AddRef();
}

template<class Point> e3_POINTSET<Point>::~e3_POINTSET() { arena->Release(); }

template<class Point> bool e3_POINTSET<Point>::Grow()
{
    const size_t newSize = slots ? slotCount * 2 : 64;
    std::unique_ptr<NODE*[]> grown(new (std::nothrow) NODE*[newSize]());
    if (!grown)
        return false;
    // Walks the chain, not the old table. Its points all differ, so each just needs the next free
    // slot.
    for (NODE* node = first; node; node = node->next) {
        size_t slot = e3HashBits(node->point) & (newSize - 1);
        while (grown[slot])
            slot = (slot + 1) & (newSize - 1);
        grown[slot] = node;
    }
    slots = std::move(grown);
    slotCount = newSize;
    return true;
}

template<class Point> auto e3_POINTSET<Point>::Add(const Point& point, uint32_t& index) -> NODE*
{
    NODE** place = nullptr;
    if (compacting) {
        // Grows before the search, since place must point into the table that stays. 64 slots
        // become 128 when the 33rd point arrives; the half left free also ends the probing below.
        if (count >= slotCount / 2 && !Grow())
            return nullptr;
        size_t slot = e3HashBits(point) & (slotCount - 1);
        for (; slots[slot]; slot = (slot + 1) & (slotCount - 1))
            if (IsSame(slots[slot]->point, point)) {
                index = slots[slot]->index;
                return slots[slot];
            }
        place = &slots[slot];
    }
    void* const memory = arena->GetMem(sizeof(NODE));
    if (!memory)
        return nullptr;
    NODE* const node = new (memory) NODE{point, nullptr, count};
    if (place)
        *place = node;
    (last ? last->next : first) = node;
    last = node;
    index = count++;
    return node;
}

template<class Point> void e3_POINTSET<Point>::CopyTo(Point* out) const
{
    for (const NODE* node = first; node; node = node->next)
        *out++ = node->point;
}

template<class Point> bool e3_POINTSET<Point>::EnableCompacting(bool on)
{
    const bool previous = compacting;
    // Nodes added while compacting is off are not in the table, so a later switch would leave them
    // unfound.
    if (!count)
        compacting = on;
    return previous;
}

template class e3_POINTSET<POINT3D>;
template class e3_POINTSET<POINT2D>;

e3_ARRAY3D* e3_ARRAY3D::Create(e3_MEM* arena) { return new TPointData(arena); }
e3_ARRAY2D* e3_ARRAY2D::Create(e3_MEM* arena) { return new TPointData2D(arena); }

bool TPointData::Set(e3_MESH* mesh)
{
    if (!set.count || !mesh->CreatePoints(set.count, true))
        return false;
    set.CopyTo(mesh->points);
    return true;
}

bool TPointData2D::Set(e3_MESH* mesh) { return SetEx(mesh, 0); }

bool TPointData2D::SetEx(e3_MESH* mesh, uint16_t channel)
{
    if (!set.count || !mesh->CreateTPointsEx(channel, set.count, true))
        return false;
    // Texture points have an item for each channel, so the array is fetched by number after it has
    // been created.
    const MESHITEM* const item = mesh->GetItem(static_cast<uint16_t>(e3_ITEM_TEXPOINTS + channel));
    POINT2D* const points = item ? item->Elements<POINT2D>().data() : nullptr;
    if (points)
        set.CopyTo(points);
    return points;
}
