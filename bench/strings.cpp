// Texts of the core library beside std::u16string. Expected: appending, finding and comparing take
// at most twice its time, and copies cost next to nothing.
#include "corelib/QxCore.h"

#include <benchmark/benchmark.h>
#include <string>

namespace
{

// The pointer belongs to the text and is good only until the text changes or ends.
const unsigned short* units(const std::u16string& text)
{
    return reinterpret_cast<const unsigned short*>(text.data());
}

// Both sides count in 16-bit units, so the size goes over as it is.
QxCore::String toString(const std::u16string& text)
{
    return QxCore::String(units(text), static_cast<int>(text.size()));
}

// Every word is different, so that nothing is found before the end.
std::u16string makeText(int length)
{
    std::u16string text;
    // The multiplication wraps around at 32 bits, but the factor is odd, so no two values of i
    // give the same number. Words are added whole until the length is reached or passed.
    for (unsigned i = 0; static_cast<int>(text.size()) < length; ++i)
        for (const char c : "word" + std::to_string(i * 2654435761u) + " ")
            text += c;
    // Cuts off what the last word has too much. For a length of 10, "word0 " gives 6 units,
    // "word2654435761 " makes it 21, and "word0 word" stays.
    text.resize(length);
    return text;
}

// Each pass begins with an empty text, so the time includes all growing of its memory and the
// release at the end.
void appendUnitsToString(benchmark::State& state)
{
    for (auto _ : state) {
        QxCore::String text;
        for (int i = 0; i < state.range(0); ++i)
            text += static_cast<unsigned short>('a' + i % 26);
        benchmark::DoNotOptimize(text.units());
    }
}

void appendUnitsToStandard(benchmark::State& state)
{
    for (auto _ : state) {
        std::u16string text;
        for (int i = 0; i < state.range(0); ++i)
            text += static_cast<char16_t>('a' + i % 26);
        benchmark::DoNotOptimize(text.data());
    }
}

void appendTextsToString(benchmark::State& state)
{
    // Made before the loop, so that the conversion isn't timed. The word has 11 units: 100000
    // rounds make a text of 1,100,000.
    const QxCore::String word = toString(u"some words ");
    for (auto _ : state) {
        QxCore::String text;
        for (int i = 0; i < state.range(0); ++i)
            text += word;
        benchmark::DoNotOptimize(text.units());
    }
}

void appendTextsToStandard(benchmark::State& state)
{
    const std::u16string word = u"some words ";
    for (auto _ : state) {
        std::u16string text;
        for (int i = 0; i < state.range(0); ++i)
            text += word;
        benchmark::DoNotOptimize(text.data());
    }
}

// The copy ends within the pass, so its release is timed together with its making.
void copyString(benchmark::State& state)
{
    const QxCore::String text = toString(makeText(state.range(0)));
    for (auto _ : state) {
        const QxCore::String copy(text);
        benchmark::DoNotOptimize(copy.units());
    }
}

void copyStandard(benchmark::State& state)
{
    const std::u16string text = makeText(state.range(0));
    for (auto _ : state) {
        const std::u16string copy(text);
        benchmark::DoNotOptimize(copy.data());
    }
}

// In the made text a space or another digit follows each digit, never an x, so the pattern isn't
// there and the search has to go through to the end. Each whole word still begins like the
// pattern, which gives partial matches on the way.
void findInString(benchmark::State& state)
{
    const QxCore::String text = toString(makeText(state.range(0))), pattern = toString(u"word99x");
    for (auto _ : state)
        benchmark::DoNotOptimize(text.find(pattern));
}

void findInStandard(benchmark::State& state)
{
    const std::u16string text = makeText(state.range(0)), pattern = u"word99x";
    for (auto _ : state)
        benchmark::DoNotOptimize(text.find(pattern));
}

// Both texts have the same length and differ in the last unit only, so neither the length nor an
// early unit can settle the comparison. The made text has only letters, digits and spaces, so the
// '~' is sure to be a difference.
void compareStrings(benchmark::State& state)
{
    std::u16string other = makeText(state.range(0));
    const QxCore::String a = toString(other);
    other.back() = u'~';
    const QxCore::String b = toString(other);
    for (auto _ : state) {
        benchmark::DoNotOptimize(a.cmp(b));
        benchmark::DoNotOptimize(a == b);
    }
}

void compareStandard(benchmark::State& state)
{
    const std::u16string a = makeText(state.range(0));
    std::u16string b = a;
    // Needs a text that isn't empty, so the argument must be at least 1.
    b.back() = u'~';
    for (auto _ : state) {
        benchmark::DoNotOptimize(a.compare(b));
        benchmark::DoNotOptimize(a == b);
    }
}

// The argument is the number of appended pieces here and in the next three, and the length of the
// text in the others.
BENCHMARK(appendUnitsToString)->Arg(10)->Arg(100000);
BENCHMARK(appendUnitsToStandard)->Arg(10)->Arg(100000);
BENCHMARK(appendTextsToString)->Arg(10)->Arg(100000);
BENCHMARK(appendTextsToStandard)->Arg(10)->Arg(100000);
BENCHMARK(copyString)->Arg(10)->Arg(100000);
BENCHMARK(copyStandard)->Arg(10)->Arg(100000);
BENCHMARK(findInString)->Arg(10)->Arg(100000);
BENCHMARK(findInStandard)->Arg(10)->Arg(100000);
BENCHMARK(compareStrings)->Arg(10)->Arg(100000);
BENCHMARK(compareStandard)->Arg(10)->Arg(100000);

} // namespace
