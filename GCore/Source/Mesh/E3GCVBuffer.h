// The container behind every mesh item: one block of equal elements. Buffers are shared between
// meshes: clones use the buffers of their original until one of them changes. Each item that uses a
// buffer holds a reference and counts as a user; with two users or more, whoever wants to change
// the values, sizebuffer or fixedsize makes a copy first (TOBJ3D::Resize and UnShareItem do).
#pragma once

#include "Foundation/E3GCMemory.h"
#include "Graph/E3GCInterface.h"
#include "Graph/E3GCPointer.h"

class e3_VBUFFER : public e3_REFSOURCE
{
public:
    static e3_VBUFFER* Create();

    void DeleteThis() override = 0;
    const char* GetInterfaceName() override = 0;

    // New elements are zero. 1: the block changed; 0: its size stayed; E3_OUTOFMEMORY, also for more
    // than 2 GB: the buffer is empty now.
    virtual E3RESULT SetSize(uint32_t count) = 0;

    // Equal elements; floats may differ by a ten-thousandth of the values' extent.
    virtual bool Compare(e3_VBUFFER* other) = 0;

    // Where the corner lists of the elements lie. A buffer without an arena gets one of its own; null
    // when memory runs out.
    e3_MEM* GetArena();

    // An index list is one pointer to values in the arena (e3_FACE), null while the element has
    // none. It is sizebuffer's word for the element long or, without a size buffer, fixedsize.
    uint32_t GetListSize(uint32_t element) const
    {
        if (!sizebuffer)
            return fixedsize;
        return element < sizebuffer->count ? static_cast<uint16_t*>(sizebuffer->data)[element] : 0;
    }

    void* data = nullptr;          // null while empty
    size_t allocated = 0;          // bytes
    e3_PTR<e3_VBUFFER> sizebuffer; // one uint16_t an element
    uint32_t count = 0;
    uint32_t flags = 0;    // e3_ITEMFLAG without the counted bit
    uint16_t itemid = 0;   // e3_ITEM: what the elements are
    uint16_t elemsize = 0; // sizeof(void*) for index lists and materials; 4 in files
    uint16_t fixedsize = 0;
    uint32_t users = 0; // items, besides the reference count
    e3_PTR<e3_MEM> arena;

protected:
    ~e3_VBUFFER() override = default;
};

class E3_VBUFFER : public e3_VBUFFER
{
public:
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;

    // Picks a short one of several encodings. The settings "q_points", "q_normals" and "q_uv" of the
    // context (0 to 100) allow lossy ones below 100.
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;

    E3RESULT SetSize(uint32_t count) override;
    bool Compare(e3_VBUFFER* other) override;

protected:
    ~E3_VBUFFER() override;
};

// An item's hold on its buffer: a reference, counted as a user. Copies share the buffer.
class e3_BUFFERUSE
{
public:
    e3_BUFFERUSE() = default;
    e3_BUFFERUSE(e3_PTR<e3_VBUFFER> used) : buffer(std::move(used)) { Count(1); }
    e3_BUFFERUSE(const e3_BUFFERUSE& other) : e3_BUFFERUSE(other.buffer) {}
    e3_BUFFERUSE(e3_BUFFERUSE&& other) noexcept = default;
    ~e3_BUFFERUSE() { Count(-1); }
    e3_BUFFERUSE& operator=(e3_BUFFERUSE other) noexcept
    {
        std::swap(buffer, other.buffer);
        return *this;
    }

    e3_VBUFFER* get() const { return buffer.get(); }
    e3_VBUFFER* operator->() const { return buffer.get(); }
    operator e3_VBUFFER*() const { return buffer.get(); }

private:
    void Count(int change)
    {
        if (buffer)
            buffer->users += change;
    }

    e3_PTR<e3_VBUFFER> buffer;
};
