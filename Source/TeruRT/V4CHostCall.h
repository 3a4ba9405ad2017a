// A callback of the host with its client data, which is always the last argument.
#pragma once

#include <utility>

template<class Function> struct V4CHostCallback;

template<class Answer, class... Arguments> struct V4CHostCallback<Answer (*)(Arguments...)> {
    void* clientData = nullptr;
    Answer (*function)(Arguments...) = nullptr;

    explicit operator bool() const { return function; }
    template<class... Given> Answer operator()(Given&&... given) const
    {
        // A copy: the host may change the callback while it runs.
        const V4CHostCallback callback = *this;
        return callback.function(std::forward<Given>(given)..., callback.clientData);
    }
};
