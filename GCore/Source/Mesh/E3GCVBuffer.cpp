#include "Mesh/E3GCVBuffer.h"

#include "Foundation/E3GCError.h"
#include "Math/E3GCPoint.h"
#include "Mesh/E3GCMeshItem.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <strings.h>

namespace
{

constexpr size_t MAXBYTES = size_t(1) << 31;

constexpr float TOLERANCE = 0.0001f;

// Floats that lie `stride` apart, in two buffers. What the first one spans tells how much they may
// differ.
bool AreClose(const float* a, const float* b, size_t count, size_t stride)
{
    float low = a[0];
    float high = a[0];
    for (size_t i = 0; i < count; ++i) {
        low = std::min(low, a[i * stride]);
        high = std::max(high, a[i * stride]);
    }
    const float extent = high - low;
    const float tolerance = extent > 1 ? TOLERANCE * extent : TOLERANCE;
    for (size_t i = 0; i < count; ++i)
        if (!(std::abs(a[i * stride] - b[i * stride]) < tolerance)) // nor is it what isn't a number
            return false;
    return true;
}

bool HaveEqualLists(const e3_VBUFFER* a, const e3_VBUFFER* b)
{
    if (!a->sizebuffer != !b->sizebuffer || (!a->sizebuffer && a->fixedsize != b->fixedsize))
        return false;
    const auto* const lists1 = static_cast<const e3_FACE*>(a->data);
    const auto* const lists2 = static_cast<const e3_FACE*>(b->data);
    for (uint32_t i = 0; i < a->count; ++i) {
        if (!lists1[i] && !lists2[i])
            continue;
        const uint32_t size = a->GetListSize(i);
        if (!lists1[i] || !lists2[i] || size != b->GetListSize(i))
            return false;
        for (uint32_t k = 0; k < size; ++k) // lists are too short for memcmp
            if (lists1[i][k] != lists2[i][k])
                return false;
    }
    return true;
}

} // namespace

e3_VBUFFER* e3_VBUFFER::Create() { return new E3_VBUFFER; }

e3_MEM* e3_VBUFFER::GetArena()
{
    if (!arena)
        arena = e3Take(e3_MEM::Create());
    return arena;
}

E3_VBUFFER::~E3_VBUFFER()
{
    if (users)
        e3ASSERT(nullptr);
    free(data);
}

const char* E3_VBUFFER::GetInterfaceName() { return "e3_vbuffer"; }

bool E3_VBUFFER::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_vbuffer") || e3_REFSOURCE::IsTypeOf(name);
}

E3RESULT E3_VBUFFER::SetSize(uint32_t newCount)
{
    const size_t bytes = size_t(newCount) * elemsize;
    if (bytes == allocated) {
        count = newCount;
        return 0;
    }
    auto* const block =
        bytes && bytes <= MAXBYTES ? static_cast<char*>(e3AllocLarge(bytes)) : nullptr;
    if (block) {
        const size_t kept = std::min(bytes, allocated);
        if (kept)
            memcpy(block, data, kept);
        e3Zero(block + kept, bytes - kept);
    }
    free(data);
    data = block;
    allocated = block ? bytes : 0;
    count = block || !bytes ? newCount : 0;
    return block || !bytes ? 1 : E3_OUTOFMEMORY;
}

bool E3_VBUFFER::Compare(e3_VBUFFER* other)
{
    constexpr uint32_t KIND = e3_ITEMFLAG_LISTS | e3_ITEMFLAG_FLOATS;
    if (other == this)
        return true;
    if (count != other->count || elemsize != other->elemsize || ((flags ^ other->flags) & KIND))
        return false;
    if (!allocated)
        return true;
    if (flags & e3_ITEMFLAG_LISTS)
        return HaveEqualLists(this, other);
    if (!(flags & e3_ITEMFLAG_FLOATS))
        return !memcmp(data, other->data, allocated);

    const auto* const floats1 = static_cast<const float*>(data);
    const auto* const floats2 = static_cast<const float*>(other->data);
    if (elemsize != sizeof(POINT3D))
        return AreClose(floats1, floats2, allocated / sizeof(float), 1);
    return AreClose(floats1, floats2, count, 3) && AreClose(floats1 + 1, floats2 + 1, count, 3) &&
           AreClose(floats1 + 2, floats2 + 2, count, 3);
}
