/*
 * Compares, moves and combines points and rectangles by plain arithmetic on their coordinates. The
 * operations on two rectangles build the result before assigning it, so an operand may be the
 * target itself.
 */
#include "Values/QxPoint.h"

#include "Base/QxRoot.h"

#include <algorithm>

namespace QxCore
{

int getVersion() { return 0x3061F; }

int Point::cmp(const Point& other) const
{
    // Not a sorting order: (1, 5) and (2, 3) give -1 both ways.
    return *this == other ? 0 : x < other.x && y < other.y ? 1 : -1;
}

bool Rect::operator==(const Rect& other) const
{
    return left == other.left && top == other.top && right == other.right && bottom == other.bottom;
}

int Rect::cmp(const Rect& other) const
{
    const int first = Point(left, top).cmp(Point(other.left, other.top));
    return first ? first : Point(right, bottom).cmp(Point(other.right, other.bottom));
}

// Moving (1, 1, 4, 3) to (10, 10) gives (10, 10, 13, 12).
void Rect::moveTo(double x, double y) { *this = Rect(x, y, right - left + x, bottom - top + y); }

void Rect::moveBy(double dx, double dy)
{
    left += dx;
    right += dx;
    top += dy;
    bottom += dy;
}

void Rect::inset(double dx, double dy)
{
    // Negative amounts widen. More than half the width leaves right < left, which is empty.
    left += dx;
    right -= dx;
    top += dy;
    bottom -= dy;
}

bool Rect::isInside(double x, double y) const
{
    return left <= x && x <= right && top <= y && y <= bottom;
}

bool Rect::isInside(const Rect& other) const
{
    return isInside(other.left, other.top) && isInside(other.right, other.bottom);
}

bool Rect::combine(const Rect& a, const Rect& b)
{
    // A rectangle of zeros isn't empty, so it draws the union to the origin.
    if (a.isEmpty() || b.isEmpty())
        *this = a.isEmpty() ? a : b;
    else
        *this = Rect(std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
                     std::max(a.bottom, b.bottom));
    return !isEmpty();
}

bool Rect::intersect(const Rect& a, const Rect& b)
{
    *this = Rect(std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                 std::min(a.bottom, b.bottom));
    // Rectangles that only touch share a border of no width, which counts as not empty.
    return !isEmpty();
}

} // namespace QxCore
