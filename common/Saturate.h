// Float to integer, the one way that every layer uses: values out of range give the nearest end of
// the range, NaN gives 0. A plain cast is undefined there and differs between processors.
#pragma once

#include <limits>

template<typename Integer, typename Float> constexpr Integer Saturate(Float value)
{
    static_assert(std::numeric_limits<Integer>::digits <= 32, "the ends must be exact in a double");
    constexpr double low = std::numeric_limits<Integer>::min();
    constexpr double high = std::numeric_limits<Integer>::max();
    const double wide = value;
    if (wide != wide)
        return 0;
    return wide <= low    ? std::numeric_limits<Integer>::min()
           : wide >= high ? std::numeric_limits<Integer>::max()
                          : static_cast<Integer>(wide);
}
