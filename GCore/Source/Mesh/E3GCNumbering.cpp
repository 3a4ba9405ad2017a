#include "Mesh/E3GCNumbering.h"

#include "Foundation/E3GCWorkers.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

namespace
{

constexpr uint32_t NONE = 0xFFFFFFFF;
constexpr uint32_t HEAPS = 64;
constexpr uint32_t DEAL = 16 * E3_PIECE; // elements that are dealt out at a time

uint32_t Heap(uint64_t hash) { return hash >> 32 & (HEAPS - 1); }

// Elements in heaps by their hash, each heap in rising order. Equal ones share a heap.
struct DEALT {
    e3_LARGEARRAY<uint32_t> elements;
    std::array<uint32_t, HEAPS + 1> starts = {};
};

template<class Record> DEALT Deal(const Record* records, uint32_t count)
{
    std::vector<std::array<uint32_t, HEAPS>> places((size_t(count) + DEAL - 1) / DEAL);
    e3Parallel(count, DEAL, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i)
            ++places[begin / DEAL][Heap(e3HashBits(records[i]))];
    });
    DEALT dealt;
    uint32_t sum = 0;
    for (uint32_t heap = 0; heap < HEAPS; ++heap) {
        dealt.starts[heap] = sum;
        for (auto& place : places)
            sum += std::exchange(place[heap], sum);
    }
    dealt.starts[HEAPS] = sum;
    dealt.elements.resize(count);
    e3Parallel(count, DEAL, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i)
            dealt.elements[places[begin / DEAL][Heap(e3HashBits(records[i]))]++] = i;
    });
    return dealt;
}

// Writes into first, for each element of the heap, the first element that equals it.
template<class Record>
void FindFirsts(const Record* records, const uint32_t* begin, const uint32_t* end, uint32_t* first)
{
    constexpr ptrdiff_t AHEAD = 24; // the elements lie all over the memory
    const size_t mask = std::bit_ceil(2 * size_t(end - begin) + 1) - 1;
    std::vector<uint32_t> table(mask + 1, NONE);
    for (const uint32_t* i = begin; i < end; ++i) {
        if (end - i > AHEAD)
            __builtin_prefetch(&records[i[AHEAD]]);
        size_t place = e3HashBits(records[*i]) & mask;
        while (table[place] != NONE && memcmp(&records[table[place]], &records[*i], sizeof(Record)))
            place = (place + 1) & mask;
        if (table[place] == NONE)
            table[place] = *i;
        first[*i] = table[place];
    }
}

} // namespace

template<size_t Words> e3_NUMBERING e3NumberWords(const void* data, uint32_t count)
{
    const auto* const records = static_cast<const std::array<uint32_t, Words>*>(data);
    e3_NUMBERING result;
    result.numbers.resize(count);
    DEALT dealt = Deal(records, count);
    const uint32_t together = count > DEAL ? 1 : HEAPS; // few elements wake nobody
    e3Parallel(HEAPS, together, [&](uint32_t begin, uint32_t end) {
        for (uint32_t heap = begin; heap < end; ++heap)
            FindFirsts(records, dealt.elements.data() + dealt.starts[heap],
                       dealt.elements.data() + dealt.starts[heap + 1], result.numbers.data());
    });

    std::vector<std::vector<uint32_t>> parts((size_t(count) + E3_PIECE - 1) / E3_PIECE);
    e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i)
            if (result.numbers[i] == i)
                parts[begin / E3_PIECE].push_back(i);
    });
    size_t different = 0;
    for (const std::vector<uint32_t>& part : parts)
        different += part.size();
    result.firsts.reserve(different);
    for (const std::vector<uint32_t>& part : parts)
        result.firsts.insert(result.firsts.end(), part.begin(), part.end());

    e3_LARGEARRAY<uint32_t>& numberOf = dealt.elements; // its memory is free again
    e3Parallel(result.firsts.size(), E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t number = begin; number < end; ++number)
            numberOf[result.firsts[number]] = number;
    });
    e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i)
            result.numbers[i] = numberOf[result.numbers[i]];
    });
    return result;
}

template e3_NUMBERING e3NumberWords<1>(const void*, uint32_t);
template e3_NUMBERING e3NumberWords<2>(const void*, uint32_t);
template e3_NUMBERING e3NumberWords<3>(const void*, uint32_t);
template e3_NUMBERING e3NumberWords<4>(const void*, uint32_t);
template e3_NUMBERING e3NumberWords<6>(const void*, uint32_t);
template e3_NUMBERING e3NumberWords<12>(const void*, uint32_t);
