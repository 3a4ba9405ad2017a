// Arrays of floats through a memory stream in both stored byte orders, beside a plain copy of the
// same bytes. The stream should reach at least half the speed of the copy. One of the orders is
// always the processor's own; the other reverses every element.
#include "GCore.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <numeric>
#include <vector>

namespace
{

std::vector<float> Floats(const benchmark::State& state)
{
    std::vector<float> floats(state.range(0));
    std::iota(floats.begin(), floats.end(), 0.5f);
    return floats;
}

// A stream that already has its full size, since growing isn't what is measured here.
e3_PTR<e3_STREAM> StreamOf(const std::vector<float>& floats, E3_STREAM_BINARY_MODE order)
{
    e3_PTR<e3_STREAM> stream(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
    stream->SetBinaryMode(order);
    stream->_WriteData(floats.data(), static_cast<int>(floats.size()), sizeof(float));
    return stream;
}

void CountBytes(benchmark::State& state)
{
    state.SetBytesProcessed(state.iterations() * state.range(0) * sizeof(float));
}

void Copy(benchmark::State& state)
{
    const std::vector<float> source = Floats(state);
    std::vector<float> target(source.size());
    for (auto _ : state) {
        memcpy(target.data(), source.data(), source.size() * sizeof(float));
        benchmark::DoNotOptimize(target.data());
        benchmark::ClobberMemory();
    }
    CountBytes(state);
}

void Write(benchmark::State& state, E3_STREAM_BINARY_MODE order)
{
    const std::vector<float> floats = Floats(state);
    const e3_PTR<e3_STREAM> stream = StreamOf(floats, order);
    for (auto _ : state) {
        stream->Seek(0, e3_SEEK_START);
        if (!stream->_WriteData(floats.data(), static_cast<int>(floats.size()), sizeof(float)))
            state.SkipWithError("not everything was written");
    }
    CountBytes(state);
}

void Read(benchmark::State& state, E3_STREAM_BINARY_MODE order)
{
    const std::vector<float> floats = Floats(state);
    const e3_PTR<e3_STREAM> stream = StreamOf(floats, order);
    std::vector<float> back(floats.size());
    for (auto _ : state) {
        stream->Seek(0, e3_SEEK_START);
        stream->_ReadData(back.data(), static_cast<int>(back.size()), sizeof(float));
    }
    if (back != floats)
        state.SkipWithError("other floats came back");
    CountBytes(state);
}

BENCHMARK(Copy)->Arg(10'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(Write, bigendian, E3_BINARY_BIGENDIAN)->Arg(10'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(Write, littleendian, E3_BINARY_LITTLEENDIAN)->Arg(10'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(Read, bigendian, E3_BINARY_BIGENDIAN)->Arg(10'000)->Arg(1'000'000);
BENCHMARK_CAPTURE(Read, littleendian, E3_BINARY_LITTLEENDIAN)->Arg(10'000)->Arg(1'000'000);

} // namespace
