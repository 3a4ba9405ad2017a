// Codes unsigned numbers as one-byte commands, most of them complete in one byte, by what mesh data
// repeats: values seen shortly before, small steps, corners close to those of the face before. The
// stream has no header: its reader must know how many values it holds.
#pragma once

#include <cstdint>

class e3_MEM;

class cIndexCompressorD
{
public:
    static constexpr uint32_t NoHint = 0xFFFFFFFF;

    void Initialize(unsigned char* buffer, uint32_t capacity);

    // previous is the value coded before, 0 at the start. False when the command doesn't fit; the
    // stream is then of no use. The last byte of the buffer always stays free.
    bool WriteCommand(uint32_t value, uint32_t previous, uint32_t hint);

    // value brings the previous value, 0 at the start, and takes the next one.
    void ReadCommand(uint32_t& value, uint32_t hint);

private:
    unsigned char* buffer = nullptr;
    uint32_t capacity = 0;
    uint32_t position = 0;
    uint8_t previouscommand = 0;
    uint8_t lastcommand = 0;
    uint32_t values[32] = {}; // a ring of the latest values
    uint32_t valuecursor = 0; // its newest entry
    uint32_t deltas[16] = {}; // a ring of the latest steps, as two's complements
    uint32_t deltacursor = 0;
    uint32_t pendingrepeats = 0; // values that the last command read still owes
    uint8_t pendingdistance = 0; // the ring entry of the next of them, from the newest
};

// Corner lists; a null list is a missing one. List i has sizes[i] values or, without sizes, fixed.
// The compressor answers the length of the stream, 0 when it doesn't fit. The lists that come back
// lie in the arena.
uint32_t CompressIndices(uint32_t count, unsigned char* out, uint32_t capacity, uint32_t** lists,
                         const uint16_t* sizes, uint16_t fixed);
uint32_t DecompressIndices(uint32_t count, const unsigned char* in, uint32_t length,
                           uint32_t** lists, const uint16_t* sizes, uint16_t fixed, e3_MEM* arena);

// Numbers of 32 bits (wide) or 16.
uint32_t CompressUINTs(uint32_t count, unsigned char* out, uint32_t capacity, const void* values,
                       bool wide);
uint32_t DecompressUINTs(uint32_t count, const unsigned char* in, uint32_t length, void* values,
                         bool wide);
