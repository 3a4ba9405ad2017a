/*
 * Packs unsigned numbers into a byte stream and unpacks them again. Writer and reader each keep a
 * history of recent values and steps, so that a command can name an old entry by its distance;
 * this works as long as both sides start and update their histories alike. The writer collects
 * values in blocks, and Flush picks a command for each, trying commands of one byte before longer
 * ones. Repeats and pairs arise by changing the command written last. The functions for lists and
 * arrays at the end drive both classes and must give the reader the hints that the writer used.
 */
#include "Mesh/E3GCIndexCompressor.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <emmintrin.h>
#include <iterator>

namespace
{

constexpr uint32_t MISSING = 0xFFFFFFFF; // stands for a list that isn't there
// Up to this distance a rise and a fall stay distinct in 32 bits: a rise of 0x7FFFFFFE is stored
// as it is, a fall of the same size as 0x80000002.
constexpr uint32_t MAXSTEP = 0x7FFFFFFE;
constexpr uint32_t CORNERS = 4; // of a face, that the next face's are compared with

// The low four bits of a command; the other four are its parameter.
enum OPCODE : uint8_t {
    RECENT = 0, // one of the last 16 values
    STEP = 1,   // 1 to 3 up or down
    ABOVE = 3,  // the hint, by 1 to 16
    BELOW = 4,
    EARLIER = 5,   // one of the 16 values before the recent ones
    KNOWNSTEP = 6, // one of the last 16 steps
    FARABOVE = 7,  // the hint, by 17 to 32
    FARBELOW = 8,
    RISE = 9, // by SMALLEST to LARGEST: the parameter is the low bits, and a byte follows
    FALL = 10,
    SHORT = 11,  // a value of 12 bits, likewise
    MIDDLE = 12, // a value of 20 bits, with two bytes
    TWORECENT = 13,
    REPEAT = 14,  // 3 to 18 times the value before
    OTHER = 15,   // a constant, or one of the whole commands below
    OPCODES = 15, // mask
};
constexpr uint32_t PARAMETERS = 16; // so many different ones

constexpr uint32_t Command(uint32_t code, uint32_t parameter) { return code | parameter << 4; }

constexpr uint32_t TWICE = Command(TWORECENT, 0); // the value before
constexpr uint32_t THRICE = Command(REPEAT, 0);
constexpr uint32_t LONGESTREPEAT = Command(REPEAT, PARAMETERS - 1);
// Parameters 0 to 10 of OTHER are indexes into CONSTANTS, so the whole commands begin at 11; a
// twelfth constant would take the number of LONG24.
constexpr uint32_t LONG24 = Command(OTHER, 11); // a value of 24 bits follows
constexpr uint32_t LONG32 = Command(OTHER, 12);
constexpr uint32_t LONGREPEAT = Command(OTHER, 13); // 37 times and more: a count of 16 bits follows

// LONGREPEAT takes over when one more value follows two repeats of 18, so a count of 0 means 37
// values and a count of 5 means 42.
constexpr uint32_t TWOREPEATS = 2 * (3 + PARAMETERS - 1); // values of two LONGESTREPEAT
constexpr uint32_t SMALLEST = 3;                          // rise or fall that 12 bits tell
constexpr uint32_t LARGEST = SMALLEST + 0xFFF;

constexpr uint32_t CONSTANTS[] = {0,      1,        2,          3,        4,         0xFF,
                                  0xFF00, 0xFF0000, 0xFF000000, 0xFFFFFF, 0xFFFFFFFF};

uint32_t Distance(uint32_t a, uint32_t b) { return a > b ? a - b : b - a; }

// A distance of 0 wraps to 0xFFFFFFFF by the subtraction and so fails, like the distances above
// MAXSTEP. Both sides decide with this test whether a difference enters the step history.
bool IsStep(uint32_t value, uint32_t previous) { return Distance(value, previous) - 1 < MAXSTEP; }

// How many places before the end the latest equal one of 16 lies; PARAMETERS: nowhere.
uint32_t Find(const uint32_t* end, uint32_t value)
{
    const __m128i wanted = _mm_set1_epi32(static_cast<int>(value));
    const auto same = [&](int i) {
        return _mm_cmpeq_epi32(wanted,
                               _mm_loadu_si128(reinterpret_cast<const __m128i*>(end - 16) + i));
    };
    // The packs narrow the sixteen results to bytes that are still all ones or all zeros, so bit i
    // of the mask stands for end[i - 16].
    const int mask = _mm_movemask_epi8(
        _mm_packs_epi16(_mm_packs_epi32(same(0), same(1)), _mm_packs_epi32(same(2), same(3))));
    // After the shift the newest value is the top bit, so the leading zeros are the places to go
    // back: a match at end[-1] gives 0, one at end[-3] gives 2. Without a match the bit 0x8000
    // stops the count at 16.
    return std::countl_zero(static_cast<uint32_t>(mask) << 16 | 0x8000);
}

} // namespace

// --- Writing

cIndexCompressorD::cIndexCompressorD(unsigned char* buffer, uint32_t capacity)
    : start(buffer), out(buffer), end(buffer + capacity)
{
    // The history begins as 31 down to 0, with 0 as the newest, so at first a distance names the
    // value equal to it: a first value of 5 is just RECENT with parameter 5. The reader has to
    // begin with the same numbers.
    for (uint32_t i = 0; i < VALUES; ++i)
        values[i] = VALUES - 1 - i;
    std::fill_n(steps, STEPS, 1);
}

// Nothing is coded before BLOCK values wait or Finish is called.
void cIndexCompressorD::WriteCommand(uint32_t value, uint32_t previous, uint32_t hint)
{
    values[VALUES + waiting] = value;
    previousValues[waiting] = previous;
    hints[waiting] = hint;
    if (++waiting == BLOCK)
        Flush();
}

// Has to follow the last value, as up to 1023 may still be waiting. A stream without values gives
// 0 too.
uint32_t cIndexCompressorD::Finish()
{
    Flush();
    return isFull ? 0 : static_cast<uint32_t>(out - start);
}

void cIndexCompressorD::Flush()
{
    uint32_t stepsBefore[BLOCK];
    uint32_t known = 0;
    for (uint32_t i = 0; i < waiting; ++i) {
        // Code looks back from here, so it can't find the step of value i itself, which the reader
        // learns only after decoding that value.
        stepsBefore[i] = known;
        // Stored in any case, but known moves on only for a real step; otherwise the next value
        // overwrites it.
        steps[STEPS + known] = values[VALUES + i] - previousValues[i];
        known += IsStep(values[VALUES + i], previousValues[i]);
    }
    for (uint32_t i = 0; i < waiting && !isFull; ++i)
        Code(values + VALUES + i, previousValues[i], hints[i], steps + STEPS + stepsBefore[i]);
    // The last 32 values and 16 steps become the history of the next block. With few values
    // waiting, source and target overlap, which memmove allows.
    memmove(values, values + waiting, VALUES * sizeof *values);
    memmove(steps, steps + known, STEPS * sizeof *steps);
    waiting = 0;
}

// EARLIER looks 17 to 32 values back, which works even for the first value of a block because
// VALUES older ones lie in front of it. The order of the tests matters only for the size of the
// stream, except that WriteFar relies on the small distances being gone.
void cIndexCompressorD::Code(const uint32_t* at, uint32_t previous, uint32_t hint,
                             const uint32_t* step)
{
    constexpr uint32_t FARAWAY = 99;
    const uint32_t value = *at;
    const uint32_t recent = Find(at, value);
    if (recent < PARAMETERS)
        return WriteRecent(recent);
    const bool isRise = value > previous;
    const uint32_t distance = Distance(value, previous);
    const bool isAbove = value > hint;
    // A value equal to the hint wraps to the largest number here, so that no hint command fits;
    // FARAWAY, being above 32, does the same when there is no hint.
    const uint32_t away = hint == NoHint ? FARAWAY : Distance(value, hint) - 1;
    uint32_t found;
    // The lowest bit tells the direction: a fall by 2 gets parameter 2, and the reader adds ~1,
    // which is -2.
    if (distance - 1 < 3)
        Emit(Command(STEP, (distance - 1) * 2 + isRise));
    else if (away < PARAMETERS)
        Emit(Command(isAbove ? ABOVE : BELOW, away));
    else if ((found = Find(at - PARAMETERS, value)) < PARAMETERS)
        Emit(Command(EARLIER, found));
    else if (IsStep(value, previous) && (found = Find(step, value - previous)) < PARAMETERS)
        Emit(Command(KNOWNSTEP, found));
    else if (away < 2 * PARAMETERS)
        Emit(Command(isAbove ? FARABOVE : FARBELOW, away - PARAMETERS));
    else
        WriteFar(value, IsStep(value, previous) ? distance : NoHint, isRise);
}

// Repeats and pairs of recent values grow out of the last command.
void cIndexCompressorD::WriteRecent(uint32_t distance)
{
    constexpr uint32_t PAIRED = 4; // distances that fit into TWORECENT
    // Before the first command lastCommand is 0, which looks like a RECENT, but there is no byte
    // yet that could be changed.
    if (distance >= PAIRED || out == start)
        return Emit(Command(RECENT, distance));
    // The same value again. RECENT 0 grows to TWICE, then to THRICE, and then the parameter of
    // REPEAT rises until one byte stands for 18 values.
    if (!distance) {
        if (lastCommand == LONGREPEAT) {
            uint16_t count;
            memcpy(&count, out - sizeof count, sizeof count);
            // A full count of 65535 wraps to 0; the stored one then stays as it is, and a new
            // RECENT begins behind it.
            if (++count) {
                memcpy(out - sizeof count, &count, sizeof count);
                return;
            }
        } else if ((lastCommand & OPCODES) == REPEAT && lastCommand < LONGESTREPEAT) {
            return Rewrite(lastCommand + Command(0, 1));
        } else if (lastCommand == TWICE) {
            return Rewrite(THRICE);
        } else if (lastCommand == LONGESTREPEAT && previousCommand == LONGESTREPEAT) {
            // Two bytes turn into three, the command and a count of 0, so one more must fit
            // besides the byte that stays free.
            if (end - out <= 1) {
                isFull = true;
                return;
            }
            out[-2] = lastCommand = LONGREPEAT;
            out[-1] = *out = 0;
            ++out;
            return;
        }
    }
    // RECENT 2 and then distance 1 become TWORECENT with 2 * 4 + 1 = 9. The second distance counts
    // the first value already, as the reader has stored it by then.
    if ((lastCommand & OPCODES) == RECENT && lastCommand < Command(RECENT, PAIRED))
        return Rewrite(Command(TWORECENT, (lastCommand >> 4) * PAIRED + distance));
    Emit(Command(RECENT, distance));
}

// step is NoHint when the difference is no usable step, which puts it above LARGEST. Otherwise it
// is at least 4, since Code has dealt with less, and step - SMALLEST can't wrap.
void cIndexCompressorD::WriteFar(uint32_t value, uint32_t step, bool isRise)
{
    // Constants come first because they need no data. A rise by 100 that gets past them leaves 97
    // after SMALLEST: parameter 1 and byte 6, read back as 3 + 1 + 16 * 6.
    const uint32_t* const constant = std::ranges::find(CONSTANTS, value);
    if (constant != std::end(CONSTANTS))
        Emit(Command(OTHER, static_cast<uint32_t>(constant - CONSTANTS)));
    else if (step <= LARGEST)
        Emit(Command(isRise ? RISE : FALL, (step - SMALLEST) % PARAMETERS),
             (step - SMALLEST) / PARAMETERS, 1);
    else if (value <= 0xFFF)
        Emit(Command(SHORT, value % PARAMETERS), value / PARAMETERS, 1);
    else if (value <= 0xFFFFF)
        Emit(Command(MIDDLE, value % PARAMETERS), value / PARAMETERS, 2);
    else if (value <= 0xFFFFFF)
        Emit(LONG24, value, 3);
    else
        Emit(LONG32, value, 4);
}

void cIndexCompressorD::Emit(uint32_t command, uint32_t data, uint32_t bytes)
{
    // A command is written whole or not at all: without data it needs two free bytes, its own and
    // the last one.
    if (end - out <= 1 + static_cast<int>(bytes)) {
        isFull = true;
        return;
    }
    // WriteRecent needs it to see two full repeats in a row. Rewrite leaves it alone, as it adds
    // no command.
    previousCommand = lastCommand;
    *out++ = lastCommand = static_cast<uint8_t>(command);
    // The low byte goes first, the order in which the reader puts data together.
    for (; bytes; --bytes, data >>= 8)
        *out++ = static_cast<uint8_t>(data);
}

// Right only for commands without data, as out[-1] must be the command itself.
void cIndexCompressorD::Rewrite(uint32_t command)
{
    out[-1] = lastCommand = static_cast<uint8_t>(command);
}

// --- Reading

cIndexDecompressorD::cIndexDecompressorD(const unsigned char* stream, uint32_t length)
    : in(stream), end(stream + length)
{
    for (uint32_t i = 0; i < VALUES; ++i)
        values[i] = VALUES - 1 - i;
    std::fill_n(steps, STEPS, 1);
}

bool cIndexDecompressorD::ReadCommand(uint32_t& value, uint32_t hint)
{
    const uint32_t previous = value;
    // Owed values take no byte, but they enter the history below like the others, so
    // pendingDistance counts from the value given just before.
    if (pending) {
        --pending;
        value = Recent(pendingDistance);
    } else if (in < end) {
        const uint32_t command = *in++;
        const uint32_t k = command >> 4;
        uint32_t data = 0; // what follows, as far as there is any
        const int64_t left = end - in;
        // Near the end the bytes are taken singly, so that nothing behind the stream is read;
        // those that are lacking count as 0.
        if (left >= 4)
            memcpy(&data, in, 4);
        else
            for (int i = 0; i < left; ++i)
                data |= static_cast<uint32_t>(in[i]) << 8 * i;
        int64_t used = 0;
        switch (command & OPCODES) {
        case RECENT:
            value = Recent(k);
            break;
        case STEP:
            value += k & 1 ? (k >> 1) + 1 : ~(k >> 1);
            break;
        case ABOVE:
            value = hint + k + 1;
            break;
        case BELOW:
            value = hint - k - 1;
            break;
        case EARLIER:
            value = Recent(k + PARAMETERS);
            break;
        case KNOWNSTEP:
            // newestStep just counts on. As 16 divides 2^32, the index stays right even when the
            // counter or the subtraction wraps.
            value += steps[(newestStep - k) % STEPS];
            break;
        case FARABOVE:
            value = hint + k + PARAMETERS + 1;
            break;
        case FARBELOW:
            value = hint - k - PARAMETERS - 1;
            break;
        case RISE:
            value += SMALLEST + k + PARAMETERS * (data & 0xFF);
            used = 1;
            break;
        case FALL:
            value -= SMALLEST + k + PARAMETERS * (data & 0xFF);
            used = 1;
            break;
        case SHORT:
            value = k + PARAMETERS * (data & 0xFF);
            used = 1;
            break;
        case MIDDLE:
            value = k + PARAMETERS * (data & 0xFFFF);
            used = 2;
            break;
        case TWORECENT:
            value = Recent(k >> 2);
            pending = 1;
            pendingDistance = k & 3;
            break;
        case REPEAT:
            value = Recent(0);
            // This call gives the first of k + 3 values, so THRICE, with k = 0, still owes two.
            pending = k + 2;
            pendingDistance = 0;
            break;
        case OTHER:
            if (k < std::size(CONSTANTS)) {
                value = CONSTANTS[k];
            } else if (command == LONG24) {
                value = data & 0xFFFFFF;
                used = 3;
            } else if (command == LONG32) {
                value = data;
                used = 4;
            } else if (command == LONGREPEAT) {
                pending = (data & 0xFFFF) + TWOREPEATS;
                pendingDistance = 0;
                used = 2;
            }
            break;
        default: // no writer makes it
            break;
        }
        in += std::min(used, left);
    } else {
        return false;
    }
    values[++newest % VALUES] = value;
    if (IsStep(value, previous))
        steps[++newestStep % STEPS] = value - previous;
    return true;
}

// --- Lists and arrays

uint32_t CompressIndices(uint32_t count, unsigned char* out, uint32_t capacity,
                         const uint32_t* const* lists, const uint16_t* sizes, uint16_t fixed)
{
    cIndexCompressorD coder(out, capacity);
    uint32_t previous = 0;
    uint32_t corners[CORNERS] = {};
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t size = !lists[i] ? 0 : sizes ? sizes[i] : fixed;
        if (!size) { // an empty list would confuse the reader
            coder.WriteCommand(MISSING, 0, cIndexCompressorD::NoHint);
            previous = MISSING;
        }
        for (uint32_t k = 0; k < size; ++k) {
            const uint32_t value = lists[i][k];
            coder.WriteCommand(value, previous,
                               k < CORNERS ? corners[k] : cIndexCompressorD::NoHint);
            previous = value;
            // Corners that a short list lacks keep their values from an earlier face, and a
            // missing list changes none. The reader keeps to the same rule, so the hints agree.
            if (k < CORNERS)
                corners[k] = value;
        }
    }
    return coder.Finish();
}

void DecompressIndices(uint32_t count, const unsigned char* in, uint32_t length, uint32_t** lists,
                       const uint16_t* sizes, uint16_t fixed, uint32_t* memory)
{
    cIndexDecompressorD coder(in, length);
    uint32_t value = 0;
    uint32_t corners[CORNERS] = {};
    for (uint32_t i = 0; i < count; ++i) {
        lists[i] = nullptr;
        // The first value tells whether there is a list at all. For a missing one the writer had
        // no hint, which does no harm: it then picks commands that don't use one.
        if (!coder.ReadCommand(value, corners[0]) || value == MISSING)
            continue;
        const uint32_t size = sizes ? sizes[i] : fixed;
        if (!size)
            continue;
        lists[i] = memory;
        for (uint32_t k = 0;;) {
            memory[k] = value;
            if (k < CORNERS)
                corners[k] = value;
            if (++k == size)
                break;
            // A list that the stream breaks off in stays, with zeros for its remaining corners.
            if (!coder.ReadCommand(value, k < CORNERS ? corners[k] : cIndexCompressorD::NoHint))
                value = 0;
        }
        memory += size;
    }
}

namespace
{

template<class T>
uint32_t Compress(const T* values, uint32_t count, unsigned char* out, uint32_t capacity)
{
    cIndexCompressorD coder(out, capacity);
    uint32_t previous = 0;
    for (uint32_t i = 0; i < count; ++i) {
        coder.WriteCommand(values[i], previous, cIndexCompressorD::NoHint);
        previous = values[i];
    }
    return coder.Finish();
}

template<class T>
void Decompress(const unsigned char* in, uint32_t length, T* values, uint32_t count)
{
    cIndexDecompressorD coder(in, length);
    uint32_t value = 0;
    // value keeps its 32 bits as the base of the next step; the cast narrows only what is stored.
    for (uint32_t i = 0; i < count; ++i)
        values[i] =
            coder.ReadCommand(value, cIndexCompressorD::NoHint) ? static_cast<T>(value) : T();
}

} // namespace

uint32_t CompressUINTs(uint32_t count, unsigned char* out, uint32_t capacity, const void* values,
                       bool wide)
{
    return wide ? Compress(static_cast<const uint32_t*>(values), count, out, capacity)
                : Compress(static_cast<const uint16_t*>(values), count, out, capacity);
}

void DecompressUINTs(uint32_t count, const unsigned char* in, uint32_t length, void* values,
                     bool wide)
{
    if (wide)
        Decompress(in, length, static_cast<uint32_t*>(values), count);
    else
        Decompress(in, length, static_cast<uint16_t*>(values), count);
}
