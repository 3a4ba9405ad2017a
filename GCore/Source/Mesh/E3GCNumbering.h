// Numbers for equal elements: the welding of points and vertices, and whatever else needs to know
// which of many records are the same. Elements are equal when all their bits are; 0 and -0 differ.
// Numbers rise with the first appearance of their elements, however many cores take part.
#pragma once

#include "Foundation/E3GCMemory.h"

#include <cstdint>
#include <cstring>

// Mixes all bits of a record. Whole numbers have their few bits at the top of a float, so every bit
// must reach both ends of the hash.
template<class Record> uint64_t e3HashBits(const Record& record)
{
    uint32_t words[sizeof(Record) / sizeof(uint32_t)];
    memcpy(words, &record, sizeof words);
    uint64_t hash = 0;
    for (const uint32_t word : words) {
        hash = (hash ^ word) * 0x9E3779B97F4A7C15u;
        hash ^= hash >> 32;
    }
    return hash;
}

struct e3_NUMBERING {
    e3_LARGEARRAY<uint32_t> numbers; // one an element
    e3_LARGEARRAY<uint32_t> firsts;  // the first element of each number
};

// Records of so many 32-bit words; E3GCNumbering.cpp has the list of sizes.
template<size_t Words> e3_NUMBERING e3NumberWords(const void* records, uint32_t count);

template<class Record> e3_NUMBERING e3Number(const Record* records, uint32_t count)
{
    static_assert(sizeof(Record) % sizeof(uint32_t) == 0);
    return e3NumberWords<sizeof(Record) / sizeof(uint32_t)>(records, count);
}
