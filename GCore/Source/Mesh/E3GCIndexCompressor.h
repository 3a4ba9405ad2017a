// Codes unsigned numbers as one-byte commands, most of them complete in one byte, by what mesh data
// repeats: values seen shortly before, small steps, corners close to those of the face before. The
// stream has no header: its reader must know how many values it holds.
#pragma once

#include <cstdint>

class cIndexCompressorD
{
public:
    static constexpr uint32_t NoHint = 0xFFFFFFFF;
    static constexpr uint32_t VALUES = 32; // that commands can name again
    static constexpr uint32_t STEPS = 16;  // likewise

    // The last byte of the buffer always stays free.
    cIndexCompressorD(unsigned char* buffer, uint32_t capacity);

    // previous is the value coded before, 0 at the start.
    void WriteCommand(uint32_t value, uint32_t previous, uint32_t hint);

    uint32_t Finish(); // the length of the stream; 0 when it doesn't fit

private:
    // Looking for a value right behind one that was stored just now makes the processor wait, so
    // the values of a block are collected first.
    static constexpr uint32_t BLOCK = 1024;

    void Flush();
    void Code(const uint32_t* at, uint32_t previous, uint32_t hint, const uint32_t* step);
    void WriteRecent(uint32_t distance);
    void WriteFar(uint32_t value, uint32_t step, bool isRise);
    void Emit(uint32_t command, uint32_t data = 0, uint32_t bytes = 0);
    void Rewrite(uint32_t command);

    unsigned char* const start;
    unsigned char* out;
    unsigned char* const end;
    bool isFull = false;
    uint8_t previousCommand = 0;
    uint8_t lastCommand = 0;
    uint32_t waiting = 0;
    uint32_t values[VALUES + BLOCK]; // the latest ones in front of the waiting ones
    uint32_t steps[STEPS + BLOCK + 1];
    uint32_t previousValues[BLOCK];
    uint32_t hints[BLOCK];
};

class cIndexDecompressorD
{
public:
    cIndexDecompressorD(const unsigned char* stream, uint32_t length);

    // value brings the previous value, 0 at the start, and takes the next one. False at the end of
    // the stream.
    bool ReadCommand(uint32_t& value, uint32_t hint);

private:
    static constexpr uint32_t VALUES = cIndexCompressorD::VALUES, STEPS = cIndexCompressorD::STEPS;

    uint32_t Recent(uint32_t distance) const { return values[(newest - distance) % VALUES]; }

    const unsigned char* in;
    const unsigned char* const end;
    uint32_t values[VALUES]; // rings
    uint32_t steps[STEPS];
    uint32_t newest = VALUES - 1;
    uint32_t newestStep = STEPS - 1;
    uint32_t pending = 0; // values that the last command still owes
    uint32_t pendingDistance = 0;
};

// Corner lists; a null list is a missing one. List i has sizes[i] values or, without sizes, fixed.
// The compressor answers the length of the stream, 0 when it doesn't fit. The lists that come back
// lie one after another in memory, which has room for all of them; those behind the end of the
// stream are missing.
uint32_t CompressIndices(uint32_t count, unsigned char* out, uint32_t capacity,
                         const uint32_t* const* lists, const uint16_t* sizes, uint16_t fixed);
void DecompressIndices(uint32_t count, const unsigned char* in, uint32_t length, uint32_t** lists,
                       const uint16_t* sizes, uint16_t fixed, uint32_t* memory);

// Numbers of 32 bits (wide) or 16. Behind the end of the stream they are 0.
uint32_t CompressUINTs(uint32_t count, unsigned char* out, uint32_t capacity, const void* values,
                       bool wide);
void DecompressUINTs(uint32_t count, const unsigned char* in, uint32_t length, void* values,
                     bool wide);
