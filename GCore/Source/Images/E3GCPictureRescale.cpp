// Pictures in other sizes. A pixel of the result is the average of the area that it covers in the
// source: along the row first, then down the column.
//
// Each row of the result is computed by itself, from the few source rows that it covers. So the
// workers share the rows, and little memory is needed for pictures of any size and shape.
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace
{

constexpr int64_t LARGE = 1 << 20; // pixels from which progress is reported
constexpr int REPORTS = 100;

// Along one axis: the share of a target pixel that a source pixel covers. The shares of one target
// pixel add up to 1.
struct PIXWEIGHT {
    int source;
    int target;
    float weight;
};

// In the order of both axes. Positions are counted in units that divide the pixels of both sides,
// so they are exact.
std::vector<PIXWEIGHT> PrepareRescale(int sourceCount, int targetCount)
{
    std::vector<PIXWEIGHT> weights;
    weights.reserve(size_t(sourceCount) + targetCount);
    int64_t position = 0;
    for (int source = 0, target = 0; source < sourceCount;) {
        const int64_t sourceEnd = (source + int64_t(1)) * targetCount;
        const int64_t targetEnd = (target + int64_t(1)) * sourceCount;
        const int64_t end = std::min(sourceEnd, targetEnd);
        weights.push_back(
            {source, target, static_cast<float>(double(end - position) / sourceCount)});
        source += end == sourceEnd;
        target += end == targetEnd;
        position = end;
    }
    return weights;
}

// To the nearest integer, halves to even: next to 1.5 x 2^23 a float has no room for a fraction, so
// the sum ends in the rounded number.
template<class Sample> Sample Round(float value)
{
    return static_cast<Sample>(std::bit_cast<uint32_t>(value + 12582912.f));
}
template<> float Round(float value) { return value; }

template<class Sample> class RESCALE
{
public:
    RESCALE(TPicture& source, TPicture& target)
        : source(source), target(target), bits(target.header->bits),
          channels(bits / 8 / static_cast<int>(sizeof(Sample))),
          columns(PrepareRescale(source.width, target.width)),
          rows(PrepareRescale(source.height, target.height))
    {
    }

    void Run(e3_CONTEXT* context) const
    {
        const int step = context ? (target.height + REPORTS - 1) / REPORTS : target.height;
        for (int top = 0; top < target.height; top += step) {
            const int count = std::min(step, target.height - top);
            e3Parallel(count, PIECE, [&](uint32_t begin, uint32_t end) {
                MakeRows(top + static_cast<int>(begin), top + static_cast<int>(end));
            });
            if (context)
                context->SetProgress(top + count, target.height, 0);
        }
        if (context)
            context->SetProgress(-1, -1, 0);
    }

private:
    static constexpr int PIECE = 8; // neighbouring rows share source rows

    void MakeRows(int begin, int end) const
    {
        const size_t length = size_t(target.width) * channels;
        std::vector<float> fitted(length), sums(length); // a source row in the new width
        std::vector<unsigned char> converted;
        auto row = std::lower_bound(rows.begin(), rows.end(), begin,
                                    [](const PIXWEIGHT& w, int y) { return w.target < y; });
        for (int last = -1, y = begin; y < end; ++y) {
            std::fill(sums.begin(), sums.end(), 0.f);
            for (; row != rows.end() && row->target == y; ++row) {
                if (row->source != last)
                    FitRow(last = row->source, fitted, converted);
                for (size_t i = 0; i < length; ++i)
                    sums[i] += fitted[i] * row->weight;
            }
            auto* const samples = reinterpret_cast<Sample*>(target.GetLine(y));
            for (size_t i = 0; i < length; ++i)
                samples[i] = Round<Sample>(sums[i]);
        }
    }

    void FitRow(int y, std::vector<float>& fitted, std::vector<unsigned char>& converted) const
    {
        const unsigned char* row = source.GetScanLine(y);
        if (source.header->bits != bits || bits == 8) { // indices become grey levels
            converted.resize(source.ConvertScanLine(y, bits, nullptr));
            source.ConvertScanLine(y, bits, converted.data());
            row = converted.data();
        }
        const auto* const samples = reinterpret_cast<const Sample*>(row);
        std::fill(fitted.begin(), fitted.end(), 0.f);
        switch (channels) { // known counts make fast loops
        case 1:
            return Fit<1>(samples, fitted.data());
        case 3:
            return Fit<3>(samples, fitted.data());
        case 4:
            return Fit<4>(samples, fitted.data());
        }
    }

    template<int CHANNELS> void Fit(const Sample* samples, float* fitted) const
    {
        for (const PIXWEIGHT& column : columns)
            for (int channel = 0; channel < CHANNELS; ++channel)
                fitted[size_t(column.target) * CHANNELS + channel] +=
                    samples[size_t(column.source) * CHANNELS + channel] * column.weight;
    }

    TPicture& source;
    TPicture& target;
    const int bits;
    const int channels;
    const std::vector<PIXWEIGHT> columns, rows;
};

// On the way the rows are converted to the target's format, if that is one of 8, 24 or 32 bits.
bool RescaleInto(TPicture& source, TPicture& target, e3_CONTEXT* context)
{
    if (!source.header || !source.width || !source.height || !target.header)
        return false;
    const int bits = target.header->bits;
    if (bits == 8 || bits == 24 || bits == 32)
        RESCALE<uint8_t>(source, target).Run(context);
    else if (bits != source.header->bits)
        return false;
    else if (bits == 48 || bits == 64)
        RESCALE<uint16_t>(source, target).Run(context);
    else if (bits == 128)
        RESCALE<float>(source, target).Run(context);
    else
        return false;
    return true;
}

} // namespace

bool TPicture::RescaleTo(TPicture* target) { return RescaleInto(*this, *target, nullptr); }

TPicture* TPicture::Rescale(int newWidth, int newHeight, uint32_t options, e3_CONTEXT* context)
{
    if (!header || newWidth <= 0 || newHeight <= 0)
        return nullptr;
    const bool isGray = options & e3_RESCALE_GRAY;
    if (isGray && newWidth == width && newHeight == height)
        return GetGray();
    const bool isDeep = header->bits == 48 || header->bits == 64 || header->bits == 128;
    const int bits = isGray                                       ? 8
                     : isDeep && (options & e3_RESCALE_KEEPDEPTH) ? header->bits
                     : flags & e3_PICTURE_HASALPHA                ? 32
                                                                  : 24;
    e3_PTR<TPicture> result(new TPicture);
    if (!result->Create(bits, newWidth, newHeight))
        return nullptr;
    if (isGray)
        result->CreateGrayScalePalette();
    const int64_t pixels = std::max(int64_t(width) * height, int64_t(newWidth) * newHeight);
    return RescaleInto(*this, *result, pixels > LARGE ? context : nullptr) ? result.release()
                                                                           : nullptr;
}

TPicture* TPicture::obsolete_Rescale(int newWidth, int newHeight, uint32_t options)
{
    return Rescale(newWidth, newHeight, options, nullptr);
}

TPicture* TPicture::obsolete_RescaleToGray(int newWidth, int newHeight, uint32_t)
{
    return Rescale(newWidth, newHeight, e3_RESCALE_GRAY, nullptr);
}
