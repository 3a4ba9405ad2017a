// Another value in a variable for as long as this lives, also when an exception ends that.
//
//     const Meanwhile self(defaultThis, object);
#pragma once

#include <type_traits>
#include <utility>

template<typename T> class Meanwhile
{
public:
    Meanwhile(T& place, std::type_identity_t<T> value)
        : place(place), before(std::exchange(place, std::move(value)))
    {
    }
    Meanwhile(const Meanwhile&) = delete;
    Meanwhile& operator=(const Meanwhile&) = delete;
    ~Meanwhile() { place = std::move(before); }

private:
    T& place;
    T before;
};
