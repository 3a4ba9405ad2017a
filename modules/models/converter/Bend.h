// The way between two values that has given slopes at its ends, as FBX and glTF files mean it.
#pragma once

// At t from 0 to 1. The slopes are for the whole way, not for a second.
template<class Number> Number Bend(Number t, Number from, Number out, Number in, Number to)
{
    const Number rest = 1 - t;
    return rest * rest * ((1 + 2 * t) * from + t * out) + t * t * ((1 + 2 * rest) * to - rest * in);
}
