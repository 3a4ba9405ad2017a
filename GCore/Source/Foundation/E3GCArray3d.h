// Sets of points that give equal points the same index. Geometry is built with them, so that each
// position and each texture coordinate is stored once. Points are equal when all their bits are;
// 0 and -0 differ.
#pragma once

#include "Foundation/E3GCMemory.h"
#include "Math/E3GCPoint.h"

#include <memory>

class e3_MESH;

// The points in the order of their indices.
template<class Point> struct e3_POINTNODE {
    Point point;
    e3_POINTNODE* next;
    uint32_t index;
};
using e3_POINTNODE3D = e3_POINTNODE<POINT3D>;
using e3_POINTNODE2D = e3_POINTNODE<POINT2D>;

// The set behind both classes below. Nodes live in the arena and are found through a hash table of
// their own.
template<class Point> class e3_POINTSET
{
public:
    using NODE = e3_POINTNODE<Point>;

    explicit e3_POINTSET(e3_MEM* arena); // adds a reference; null: one of its own
    ~e3_POINTSET();
    e3_POINTSET(const e3_POINTSET&) = delete;
    e3_POINTSET& operator=(const e3_POINTSET&) = delete;

    NODE* Add(const Point& point, uint32_t& index);
    void CopyTo(Point* out) const;
    bool EnableCompacting(bool on);

    uint32_t count = 0;
    NODE* first = nullptr;

private:
    bool Grow();

    e3_MEM* arena;
    bool compacting = true;
    NODE* last = nullptr;
    std::unique_ptr<NODE*[]> slots; // the nodes by their hash; at most half full
    size_t slotCount = 0;           // a power of two
};

class e3_ARRAY3D : public e3_interface
{
public:
    static e3_ARRAY3D* Create(e3_MEM* arena);

    virtual e3_POINTNODE3D* GetRoot() = 0;
    // The node that holds the point; null, and nothing changed, when memory runs out.
    virtual e3_POINTNODE3D* Add(const POINT3D* point, uint32_t& index) = 0;
    virtual uint32_t GetCount() = 0;
    virtual bool Set(e3_MESH* mesh) = 0;        // as the mesh's points
    virtual bool EnableCompacting(bool on) = 0; // only while empty; the previous setting
};

class e3_ARRAY2D : public e3_interface
{
public:
    static e3_ARRAY2D* Create(e3_MEM* arena);

    virtual e3_POINTNODE2D* GetRoot() = 0;
    virtual e3_POINTNODE2D* Add(const POINT2D* point, uint32_t& index) = 0;
    virtual uint32_t GetCount() = 0;
    virtual bool Set(e3_MESH* mesh) = 0; // as the texture points of channel 0
    virtual bool EnableCompacting(bool on) = 0;
    virtual bool SetEx(e3_MESH* mesh, uint16_t channel) = 0;
};

class TPointData : public e3_ARRAY3D
{
public:
    explicit TPointData(e3_MEM* arena) : set(arena) {}

    void DeleteThis() override { delete this; }
    e3_POINTNODE3D* GetRoot() override { return set.first; }
    e3_POINTNODE3D* Add(const POINT3D* point, uint32_t& index) override
    {
        return set.Add(*point, index);
    }
    uint32_t GetCount() override { return set.count; }
    bool Set(e3_MESH* mesh) override;
    bool EnableCompacting(bool on) override { return set.EnableCompacting(on); }

private:
    e3_POINTSET<POINT3D> set;
};

class TPointData2D : public e3_ARRAY2D
{
public:
    explicit TPointData2D(e3_MEM* arena) : set(arena) {}

    void DeleteThis() override { delete this; }
    e3_POINTNODE2D* GetRoot() override { return set.first; }
    e3_POINTNODE2D* Add(const POINT2D* point, uint32_t& index) override
    {
        return set.Add(*point, index);
    }
    uint32_t GetCount() override { return set.count; }
    bool Set(e3_MESH* mesh) override;
    bool EnableCompacting(bool on) override { return set.EnableCompacting(on); }
    bool SetEx(e3_MESH* mesh, uint16_t channel) override;

private:
    e3_POINTSET<POINT2D> set;
};
