// Searches through a whole text. The time grows in step with the text, whatever stands in it: the
// second kind of text begins with one very long word.
#include "corelib/QxCore.h"

#include <benchmark/benchmark.h>

using namespace QxCore;

namespace
{

// Times regular expression searches over generated text and has the library fit the times to
// linear growth. The text, the expression and the capture list are made once before the loop, so
// only matching is timed. The text holds neither "cat" nor "=", so none of the patterns finds a
// match and no search can stop early.
String makeText(int length, int firstWord)
{
    String text;
    text.setup('x', firstWord);
    // Whole sentences of 50 characters are added, so 100,000 comes out exactly, also after a first
    // word of 2,000; other lengths may overshoot.
    while (text.length() < length)
        text += "the quick brown fox: 42 jumps, over_the lazy dog;\n";
    return text;
}

void search(benchmark::State& state, const char* pattern, int firstWord)
{
    const int length = static_cast<int>(state.range(0));
    const String text = makeText(length, firstWord);
    const RegExp expression(pattern, 0);
    // The caller owns this array and frees it with delete[] below.
    Capture* const captures = expression.createCaptureList();
    for (auto _ : state)
        benchmark::DoNotOptimize(expression.match(text, 0, captures[0]));
    delete[] captures;
    state.SetBytesProcessed(state.iterations() * text.length());
    state.SetComplexityN(length);
}

} // namespace

#define SEARCH(name, ...)                                                                          \
    BENCHMARK_CAPTURE(search, name, __VA_ARGS__)                                                   \
        ->Arg(100000)                                                                              \
        ->Arg(1000000)                                                                             \
        ->Complexity(benchmark::oN)                                                                \
        ->Unit(benchmark::kMillisecond)

SEARCH(literal, "lazy cat", 0);
SEARCH(assignment, "(\\w+)\\s*=\\s*(\\d+)", 0);
SEARCH(alternatives, "(?:fox|d.g)=", 0);
SEARCH(line, "^.*cat$", 0);
// Trying anew from each letter of the long word would take about 2,000 * 2,001 / 2, or two
// million, steps for that word alone.
SEARCH(after_a_long_word, "(\\w+)=", 2000);
