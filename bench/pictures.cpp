// Textures of 8,192 x 8,192 pixels: loading from a file, with the memory that the whole process
// needs at most (it should stay below 450 MB), conversion, and rescaling to what old drivers take.
#include "tests/fixtures/RunningEngine.h"

#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <unistd.h>

namespace
{

// Times work on one large synthetic picture. Load saves it to a temporary file in the wanted
// format and then reads that file back in each iteration, while Convert and Rescale work on the
// picture in memory. The memory figure comes from Linux's /proc and is reset between saving and
// loading, so that order has to stay.
constexpr int SIDE = 8192;

// Neither flat nor noise: about what photographs compress to.
e3_PTR<TPicture> NewTexture(bool hasAlpha)
{
    e3_PTR<TPicture> picture(new TPicture(SIDE, SIDE, hasAlpha));
    const int channels = hasAlpha ? 4 : 3;
    for (int y = 0; y < SIDE; ++y)
        for (int i = 0; i < SIDE * channels; ++i)
            picture->GetLine(y)[i] = static_cast<uint8_t>((i / 16 * y >> 8) + (i * 7 & 3));
    return picture;
}

// VmHWM is the peak resident memory in kB. The number is read after the six characters of the
// label, so 460800 kB gives 450; without such a line the answer is 0.
double PeakMegabytes()
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:"))
            return atof(line.c_str() + 6) / 1024;
    return 0;
}

// Writing 5 sets the peak back to the present use. The temporary stream is closed, and so flushed,
// at the end of the statement.
void ResetPeak() { std::ofstream("/proc/self/clear_refs") << 5; }

void Load(benchmark::State& state, const char* extension, const e3_GUID& format, bool hasAlpha)
{
    const RunningEngine engine;
    // The process number keeps runs at the same time from sharing a file.
    const std::string file = "/tmp/texture-" + std::to_string(getpid()) + extension;
    if (!NewTexture(hasAlpha)->SaveA(file.c_str(), &format, nullptr, 0.9f))
        state.SkipWithError("the texture could not be written");
    // Without this the peak would include making and saving the texture.
    ResetPeak();
    for (auto _ : state) {
        const e3_PTR<TPicture> picture(new TPicture);
        if (!picture->LoadA(file.c_str(), nullptr))
            state.SkipWithError("the texture could not be read");
    }
    state.counters["peak MB"] = PeakMegabytes();
    remove(file.c_str());
}

void Convert(benchmark::State& state)
{
    const auto picture = NewTexture(false);
    for (auto _ : state)
        e3_PTR<TPicture>(picture->Convert(32));
}

void Rescale(benchmark::State& state)
{
    const auto picture = NewTexture(false);
    const int side = static_cast<int>(state.range(0));
    for (auto _ : state)
        e3_PTR<TPicture>(picture->Rescale(side, side, 0, nullptr));
}

} // namespace

BENCHMARK_CAPTURE(Load, png, ".png", IID_FT_PNG, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Load, png_alpha, ".png", IID_FT_PNG, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Load, jpeg, ".jpg", IID_FT_JPG, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Load, bmp, ".bmp", IID_FT_BMP, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Load, tiff, ".tif", IID_FT_TIF, false)->Unit(benchmark::kMillisecond);
BENCHMARK(Convert)->Unit(benchmark::kMillisecond);
// The first size shrinks the picture to an eighth of its side, the second enlarges it by a single
// pixel.
BENCHMARK(Rescale)->Arg(1024)->Arg(SIDE + 1)->Unit(benchmark::kMillisecond);
