// The container behind every mesh item: one block of equal elements. Buffers are shared between
// meshes: clones use the buffers of their original until one of them changes. Each item that uses a
// buffer holds a reference and counts as a user; with two users or more, whoever wants to change
// the values makes a copy first (TOBJ3D::Resize and UnShareItem do).
#pragma once

#include "Graph/E3GCInterface.h"

class e3_MEM;

class e3_VBUFFER : public e3_REFSOURCE
{
public:
    static e3_VBUFFER* Create();

    void DeleteThis() override = 0;
    const char* GetInterfaceName() override = 0;

    // New elements are zero. 1: the block changed; 0: its size stayed; E3_OUTOFMEMORY: the
    // buffer is empty now.
    virtual E3RESULT SetSize(uint32_t count) = 0;

    // Equal elements; floats may differ by a ten-thousandth of the values' extent.
    virtual bool Compare(e3_VBUFFER* other) = 0;

    // An index list is one pointer to values in the arena (e3_FACE), null while the element has
    // none. It is sizebuffer's word for the element long or, without a size buffer, fixedsize.
    void* data = nullptr;             // null while empty
    uint32_t allocated = 0;           // bytes
    e3_VBUFFER* sizebuffer = nullptr; // one uint16_t an element; holds a reference
    uint32_t count = 0;
    uint32_t flags = 0;    // e3_ITEMFLAG without the counted bit
    uint16_t elemsize = 0; // sizeof(void*) for index lists and materials; 4 in files
    uint16_t fixedsize = 0;
    uint32_t users = 0;      // items, besides the reference count
    e3_MEM* arena = nullptr; // holds a reference

protected:
    ~e3_VBUFFER() override = default;
};

class E3_VBUFFER : public e3_VBUFFER
{
public:
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;

    // Picks the smallest of several encodings. Both need a context; its settings "q_points",
    // "q_normals" and "q_uv" (0 to 100) allow lossy ones below 100.
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;

    E3RESULT SetSize(uint32_t count) override;
    bool Compare(e3_VBUFFER* other) override;

protected:
    ~E3_VBUFFER() override;

private:
    // Values as the command stream of the index compressor. The writer opens the chunk itself, and
    // only when the stream is short enough; the caller closes it.
    bool WriteUIC1(e3_STREAM* stream, uint16_t id, const void* values);
    void ReadUIC1(e3_STREAM* stream, uint16_t id, e3_COLLECTION* objects);

    // Index lists as offsets from the smallest value.
    void WriteINDEX8(e3_STREAM* stream, uint32_t base);
    void WriteINDEX16(e3_STREAM* stream, uint32_t base);
    void WriteINDEX32(e3_STREAM* stream);
    void ReadINDEX8(e3_STREAM* stream);
    void ReadINDEX16(e3_STREAM* stream);
    void ReadINDEX32(e3_STREAM* stream);
    uint32_t GetCountMinMax(uint32_t& min, uint32_t& max); // answers the number of all values

    // One float component of all elements; stride counts floats.
    void WriteCMPChannel(e3_STREAM* stream, const float* first, uint32_t stride, uint32_t count,
                         int quality);
    void ReadCMPChannel(e3_STREAM* stream, float* first, uint32_t stride, uint32_t count);

    uint16_t WriteNormals(e3_STREAM* stream, int quality); // opens a chunk and answers its id
    void DecodeNormals(const uint16_t* codes, uint32_t steps);
};
