// Values and the tables that hold them. Expected: copying scalars and texts allocates nothing, and
// a look-up takes the same time in a table of 10 names and of 100,000, wherever the names differ.
#include "corelib/QxCore.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <random>
#include <vector>

using namespace QxCore;

namespace
{

// Kinds without a case of their own, TYPE_NUMBER among them, get the number 0.5.
Variant makeValue(int kind)
{
    switch (kind) {
    case TYPE_STRING:
        return "some text";
    case TYPE_POINT:
        return Point(1, 2);
    case TYPE_ARRAY: {
        Array array;
        array[9] = 1;
        return array;
    }
    }
    return 0.5;
}

void copyValue(benchmark::State& state)
{
    // Made before the loop, so only the assignment is timed. From the second pass on it also
    // replaces an equal value from the pass before.
    const Variant value = makeValue(state.range(0));
    Variant copy;
    for (auto _ : state) {
        copy = value;
        benchmark::DoNotOptimize(copy);
    }
}

// The two values are made separately but with the same content, so no early difference can end a
// comparison.
void compareValues(benchmark::State& state)
{
    const Variant a = makeValue(state.range(0)), b = makeValue(state.range(0));
    for (auto _ : state) {
        benchmark::DoNotOptimize(a.compare(b));
        benchmark::DoNotOptimize(a == b);
    }
}

void numberToText(benchmark::State& state)
{
    // Grows with each pass, 0.47, 0.84 and so on, so that no text can be used twice in a row.
    double number = 0.1;
    for (auto _ : state)
        benchmark::DoNotOptimize(Variant(number += 0.37).toString().length());
}

void textToNumber(benchmark::State& state)
{
    const Variant text("1234.5678");
    for (auto _ : state)
        benchmark::DoNotOptimize(text.doGetDouble());
}

// The format must take exactly one int, which makes each name different.
void findName(benchmark::State& state, const char* format)
{
    const int count = static_cast<int>(state.range(0));
    HashTable table;
    std::vector<String> names;
    for (int i = 0; i < count; ++i) {
        names.emplace_back(String().print(format, i));
        table.set(names.back(), i + 1, false);
    }
    // The look-ups shouldn't follow the order in which the names were added. The fixed seed gives
    // each run the same order.
    std::shuffle(names.begin(), names.end(), std::mt19937(1));
    names.resize(std::min(count, 1000)); // so that their own memory stays at hand
    size_t next = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(table.find(names[next], false));
        // Goes round the names without a division, whose time would count: with 10 names, 9 is
        // followed by 0.
        next = next + 1 < names.size() ? next + 1 : 0;
    }
}

BENCHMARK(copyValue)->Arg(TYPE_NUMBER)->Arg(TYPE_STRING)->Arg(TYPE_POINT)->Arg(TYPE_ARRAY);
BENCHMARK(compareValues)->Arg(TYPE_NUMBER)->Arg(TYPE_STRING)->Arg(TYPE_POINT)->Arg(TYPE_ARRAY);
BENCHMARK(numberToText);
BENCHMARK(textToNumber);
// Gives 0name to 99999name, different from the first characters on.
BENCHMARK_CAPTURE(findName, differ_at_the_beginning, "%dname")->Arg(10)->Arg(100000);
// Gives property00000000 to property00099999: the first 11 characters are the same in all names,
// so a hash or comparison that looks only at the beginning would show here.
BENCHMARK_CAPTURE(findName, differ_at_the_end, "property%08d")->Arg(10)->Arg(100000);

} // namespace
