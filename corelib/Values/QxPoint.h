// Plane geometry values.
#pragma once

#include "Base/QxHeap.h"

namespace QxCore
{

struct Point : Heap {
    double x = 0, y = 0;

    Point() = default;
    Point(double x, double y) : x(x), y(y) {}

    bool operator==(const Point& other) const { return x == other.x && y == other.y; }

    // 1 when this one is less in both coordinates, 0 when equal, else -1.
    int cmp(const Point& other) const;
};

// Empty when right < left or bottom < top.
struct Rect : Heap {
    double left = 0, top = 0, right = 0, bottom = 0;

    Rect() = default;
    Rect(double left, double top, double right, double bottom)
        : left(left), top(top), right(right), bottom(bottom)
    {
    }
    Rect(const Point& topLeft, const Point& bottomRight)
        : Rect(topLeft.x, topLeft.y, bottomRight.x, bottomRight.y)
    {
    }

    bool operator==(const Rect& other) const;
    bool isEmpty() const { return right < left || bottom < top; }
    int cmp(const Rect& other) const; // by the first corner that differs
    void moveTo(double x, double y);  // keeps the size
    void moveBy(double dx, double dy);
    void inset(double dx, double dy);
    bool isInside(double x, double y) const; // the border counts
    bool isInside(const Rect& other) const;
    bool combine(const Rect& a, const Rect& b);   // the union, or whichever is empty
    bool intersect(const Rect& a, const Rect& b); // these answer whether the result isn't empty
};

} // namespace QxCore
