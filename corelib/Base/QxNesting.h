// Scripts can make an object's text or value out of the object itself, also through others, and
// objects can be stored in each other. What is done with an object is announced here for as long as
// it lasts.
#pragma once

namespace QxCore
{

class LiveObject;

class Nesting
{
public:
    // innermost is texts, values or stores.
    Nesting(const LiveObject& object, const Nesting*& innermost)
        : object(&object), outer(innermost), innermost(innermost),
          depth(outer ? outer->depth + 1 : 0)
    {
        innermost = this;
    }
    Nesting(const Nesting&) = delete;
    Nesting& operator=(const Nesting&) = delete;
    ~Nesting() { innermost = outer; }

    // The same is being done with the object already, or the stack would run out.
    bool isEndless() const { return isAround(*object) || isTooDeep(); }

    bool isAround(const LiveObject& other) const
    {
        const Nesting* step = outer;
        while (step && step->object != &other)
            step = step->outer;
        return step;
    }

    bool isTooDeep() const { return depth > MAXDEPTH; }

    static inline thread_local const Nesting* texts = nullptr;
    static inline thread_local const Nesting* values = nullptr;
    static inline thread_local const Nesting* stores = nullptr;

private:
    static constexpr int MAXDEPTH = 200;

    const LiveObject* object;
    const Nesting* outer;
    const Nesting*& innermost;
    const int depth;
};

} // namespace QxCore
