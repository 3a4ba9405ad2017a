// Scripts can make an object's text or value out of the object itself, also through others. A
// conversion announces the object here for as long as it lasts.
#pragma once

namespace QxCore
{

class LiveObject;

class Nesting
{
public:
    // innermost is texts or values.
    Nesting(const LiveObject& object, const Nesting*& innermost)
        : object(&object), outer(innermost), innermost(innermost)
    {
        innermost = this;
    }
    Nesting(const Nesting&) = delete;
    Nesting& operator=(const Nesting&) = delete;
    ~Nesting() { innermost = outer; }

    // The object is being converted already, or the stack would run out.
    bool isEndless() const
    {
        int depth = 0;
        for (const Nesting* step = outer; step; step = step->outer) {
            if (step->object == object || ++depth > MAXDEPTH)
                return true;
        }
        return false;
    }

    static inline thread_local const Nesting* texts = nullptr;
    static inline thread_local const Nesting* values = nullptr;

private:
    static constexpr int MAXDEPTH = 200;

    const LiveObject* object;
    const Nesting* outer;
    const Nesting*& innermost;
};

} // namespace QxCore
