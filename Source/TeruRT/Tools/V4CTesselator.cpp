// Seidel's algorithm. The edges are inserted in random order into a decomposition of the plane into
// trapezoids, which a graph of queries finds again. Diagonals across the trapezoids inside split
// the polygon into monotone pieces, and each of these is cut into triangles from its top.
//
// Crossing or flat contours lead the algorithm astray. Every access to a table is checked, and each
// loop uses up some table, so they end in a Breach.
#include "Tools/V4CTesselator.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <initializer_list>
#include <numeric>
#include <random>
#include <utility>

namespace
{

constexpr double EPSILON = 1e-7;
constexpr double FAR_AWAY = 1 << 30;
constexpr int MAX_SEGMENTS = 2000, MAX_TRAPEZOIDS = 16000, MAX_QUERIES = 32000;

struct Breach {
};

template<class T, int SIZE> class Table
{
public:
    T& operator[](int index)
    {
        if (index < 0 || index >= SIZE)
            throw Breach();
        return items[index];
    }

private:
    T items[SIZE] = {};
};

struct point_t {
    double x = 0, y = 0;
};

struct segment_rec {
    point_t from, to;
    bool in_structure = false;
    int root_from = 0, root_to = 0; // queries from which to locate the ends
    int next_seg = 0, prev_seg = 0;
};

struct trap_t {
    int left_seg = 0, right_seg = 0; // here and below, 0 or less: none
    point_t top, bottom;
    int above0 = 0, above1 = 0, below0 = 0, below1 = 0;
    int sink = 0;
    int third_above = 0, third_side = 0; // a third neighbour above, while a segment splits this one
    bool valid = false;                  // not merged into the one above
};

enum QUERY { QUERY_NONE, QUERY_SEGMENT, QUERY_POINT, QUERY_SINK };
enum SIDE { SIDE_LEFT = 1, SIDE_RIGHT };

struct query_node {
    QUERY kind = QUERY_NONE;
    int segment = 0;
    point_t point = {};
    int trapezoid = 0;
    int parent = 0;
    int left = 0, right = 0; // of a point: below, above
};

struct chain_link {
    int vertex = 0, next = 0, prev = 0;
    bool marked = false;
};

// A vertex with the chains that pass through it.
struct vertex_entry {
    point_t pt;
    Table<int, 4> neighbour = {}, link = {};
    int free_slot = 0;
};

Table<segment_rec, MAX_SEGMENTS> tess_seg;
Table<trap_t, MAX_TRAPEZOIDS> tess_tr;
Table<query_node, MAX_QUERIES> tess_qs;
Table<vertex_entry, MAX_SEGMENTS> vert;
Table<chain_link, MAX_TRAPEZOIDS> mchain;
Table<int, MAX_SEGMENTS> mon; // a link of each monotone polygon
Table<bool, MAX_TRAPEZOIDS> visited;
int q_idx = 1, tr_idx = 1, chain_idx, mon_idx;

// Points are ordered by height, and from left to right at one height.
bool _greater_than(const point_t& p, const point_t& q)
{
    return std::abs(p.y - q.y) > EPSILON ? p.y > q.y : p.x > q.x;
}
bool _greater_than_equal_to(const point_t& p, const point_t& q)
{
    return std::abs(p.y - q.y) > EPSILON ? p.y > q.y : p.x >= q.x;
}
bool _less_than(const point_t& p, const point_t& q)
{
    return std::abs(p.y - q.y) > EPSILON ? p.y < q.y : p.x < q.x;
}
bool _equal_to(const point_t& p, const point_t& q)
{
    return std::abs(p.y - q.y) <= EPSILON && std::abs(p.x - q.x) <= EPSILON;
}

double Cross(const point_t& origin, const point_t& a, const point_t& b)
{
    return (a.x - origin.x) * (b.y - origin.y) - (a.y - origin.y) * (b.x - origin.x);
}

bool is_left_of(int segment, const point_t& v)
{
    point_t low = tess_seg[segment].from, high = tess_seg[segment].to;
    if (!_greater_than(high, low))
        std::swap(low, high);
    if (std::abs(high.y - v.y) <= EPSILON)
        return v.x < high.x;
    if (std::abs(low.y - v.y) <= EPSILON)
        return v.x < low.x;
    return Cross(low, high, v) > 0;
}

int newnode(QUERY kind, int parent, int trapezoid = 0)
{
    if (q_idx == MAX_QUERIES) {
        fputs("newnode: Query-table overflow\n", stderr);
        throw Breach();
    }
    tess_qs[q_idx] = {.kind = kind, .trapezoid = trapezoid, .parent = parent};
    if (kind == QUERY_SINK)
        tess_tr[trapezoid].sink = q_idx;
    return q_idx++;
}

int newtrap(const trap_t& like)
{
    if (tr_idx == MAX_TRAPEZOIDS) {
        fputs("newtrap: Trapezoid-table overflow\n", stderr);
        throw Breach();
    }
    tess_tr[tr_idx] = like;
    return tr_idx++;
}

// The trapezoid at v, on the side towards the other end of v's segment.
int locate_endpoint(const point_t& v, const point_t& other, int query)
{
    for (;;) {
        const query_node& node = tess_qs[query];
        bool left;
        if (node.kind == QUERY_SINK)
            return node.trapezoid;
        if (node.kind == QUERY_POINT) {
            left = !_greater_than(_equal_to(v, node.point) ? other : v, node.point);
        } else {
            const segment_rec& segment = tess_seg[node.segment];
            if (!_equal_to(v, segment.from) && !_equal_to(v, segment.to))
                left = is_left_of(node.segment, v);
            else if (std::abs(v.y - other.y) <= EPSILON)
                left = other.x < v.x;
            else
                left = is_left_of(node.segment, other);
        }
        query = left ? node.left : node.right;
    }
}

int init_query_structure(int s)
{
    q_idx = tr_idx = 1;
    segment_rec& segment = tess_seg[s];
    point_t high = segment.from, low = segment.to;
    if (!_greater_than(high, low))
        std::swap(high, low);
    const int left = newtrap({.right_seg = s, .top = high, .bottom = low, .valid = true});
    const int right = newtrap({.left_seg = s, .top = high, .bottom = low, .valid = true});
    const int below = newtrap({.top = low,
                               .bottom = {-FAR_AWAY, -FAR_AWAY},
                               .above0 = left,
                               .above1 = right,
                               .valid = true});
    const int above = newtrap({.top = {FAR_AWAY, FAR_AWAY},
                               .bottom = high,
                               .below0 = left,
                               .below1 = right,
                               .valid = true});
    for (const int beside : {left, right}) {
        tess_tr[beside].above0 = above;
        tess_tr[beside].below0 = below;
    }
    const int root = newnode(QUERY_POINT, 0);
    tess_qs[root].point = high;
    tess_qs[root].right = newnode(QUERY_SINK, root, above);
    const int lower = tess_qs[root].left = newnode(QUERY_POINT, root);
    tess_qs[lower].point = low;
    tess_qs[lower].left = newnode(QUERY_SINK, lower, below);
    const int middle = tess_qs[lower].right = newnode(QUERY_SEGMENT, lower);
    tess_qs[middle].segment = s;
    tess_qs[middle].left = newnode(QUERY_SINK, middle, left);
    tess_qs[middle].right = newnode(QUERY_SINK, middle, right);
    segment.in_structure = true;
    return root;
}

void Rename(int trapezoid, int from, int to) // among the neighbours above
{
    if (trapezoid <= 0)
        return;
    trap_t& t = tess_tr[trapezoid];
    if (t.above0 == from)
        t.above0 = to;
    else if (t.above1 == from)
        t.above1 = to;
}

// Cuts a trapezoid at the height of a point. Answers the lower part.
int SplitAt(const point_t& point, int upper)
{
    const int lower = newtrap(tess_tr[upper]);
    trap_t &u = tess_tr[upper], &l = tess_tr[lower];
    u.bottom = l.top = point;
    u.below0 = lower;
    l.above0 = upper;
    u.below1 = l.above1 = 0;
    Rename(l.below0, upper, lower);
    Rename(l.below1, upper, lower);
    const int query = u.sink;
    tess_qs[query].kind = QUERY_POINT;
    tess_qs[query].point = point;
    tess_qs[query].right = newnode(QUERY_SINK, query, upper);
    tess_qs[query].left = newnode(QUERY_SINK, query, lower);
    return lower;
}

// A segment on its way down through the trapezoids.
struct Insertion {
    point_t upper, lower;
    int last = 0;                // the trapezoid where it ends
    bool bottomTriangle = false; // its lower end was there before
    int edgeAtLower = 0;         // the other edge at that end
};

void LinkAbove(int left, int right, const point_t& lower)
{
    trap_t &t = tess_tr[left], &tn = tess_tr[right];
    if (t.above0 > 0 && t.above1 > 0) { // a chain goes on from above
        const int third = t.third_above;
        if (third > 0 && t.third_side == SIDE_LEFT) {
            tn.above0 = t.above1;
            t.above1 = -1;
            tn.above1 = third;
            tess_tr[t.above0].below0 = left;
            tess_tr[tn.above0].below0 = tess_tr[tn.above1].below0 = right;
        } else if (third > 0) {
            tn.above1 = -1;
            tn.above0 = t.above1;
            t.above1 = t.above0;
            t.above0 = third;
            tess_tr[t.above0].below0 = tess_tr[t.above1].below0 = left;
            tess_tr[tn.above0].below0 = right;
        } else {
            tn.above0 = t.above1;
            t.above1 = tn.above1 = -1;
            tess_tr[tn.above0].below0 = right;
        }
        t.third_above = tn.third_above = 0;
        return;
    }
    trap_t& u = tess_tr[t.above0];
    if (u.below0 <= 0 || u.below1 <= 0) { // a fresh segment
        u.below0 = left;
        u.below1 = right;
    } else if (const int edge = tess_tr[u.below0].right_seg; edge > 0 && !is_left_of(edge, lower)) {
        t.above0 = t.above1 = tn.above1 = -1;
        u.below1 = right;
    } else {
        tn.above0 = tn.above1 = t.above1 = -1;
        u.below0 = left;
    }
}

// With one neighbour below, which is the same member of both halves. Answers where to go on.
int LinkBelow(const Insertion& in, int left, int right, int trap_t::*below)
{
    trap_t &t = tess_tr[left], &tn = tess_tr[right];
    trap_t& next = tess_tr[t.*below];
    if (in.bottomTriangle && _equal_to(t.bottom, tess_tr[in.last].bottom)) {
        if (in.edgeAtLower > 0 && is_left_of(in.edgeAtLower, in.upper)) {
            next.above0 = left;
            tn.below0 = tn.below1 = -1;
        } else {
            next.above1 = right;
            t.below0 = t.below1 = -1;
        }
        return t.*below;
    }
    if (next.above0 > 0 && next.above1 > 0) {
        const bool isFirst = next.above0 == left;
        next.third_above = isFirst ? next.above1 : next.above0;
        next.third_side = isFirst ? SIDE_LEFT : SIDE_RIGHT;
    }
    next.above0 = left;
    next.above1 = right;
    return t.*below;
}

int LinkBelowBoth(const Insertion& in, int left, int right)
{
    trap_t &t = tess_tr[left], &tn = tess_tr[right];
    const int d0 = t.below0, d1 = t.below1;
    const auto setAbove = [](int trapezoid, int above0, int above1) {
        tess_tr[trapezoid].above0 = above0;
        tess_tr[trapezoid].above1 = above1;
    };
    const point_t &u = in.upper, &l = in.lower;
    bool entersLeft;
    if (std::abs(t.bottom.y - u.y) <= EPSILON) {
        entersLeft = t.bottom.x > u.x;
    } else {
        const double part = (t.bottom.y - u.y) / (l.y - u.y);
        entersLeft = _less_than({u.x + part * (l.x - u.x), t.bottom.y}, t.bottom);
    }
    const bool ends = in.bottomTriangle && _equal_to(t.bottom, tess_tr[in.last].bottom);
    if (!ends && entersLeft) {
        setAbove(d0, left, right);
        setAbove(d1, right, -1);
        t.below1 = -1;
        return d0;
    }
    setAbove(d0, left, -1);
    setAbove(d1, ends ? right : left, ends ? -1 : right);
    tn.below0 = d1;
    tn.below1 = -1;
    if (ends)
        t.below1 = -1;
    return ends ? 0 : d1;
}

// Joins the trapezoids along one side of a new segment that no edge divides any more.
void merge_trapezoids(int s, int first, int last, int trap_t::*side)
{
    int steps = 0;
    for (int t = first; t > 0 && _greater_than_equal_to(tess_tr[t].bottom, tess_tr[last].bottom);) {
        if (++steps > 2 * MAX_TRAPEZOIDS)
            throw Breach();
        trap_t& upper = tess_tr[t];
        int next = upper.below0;
        if (next <= 0 || tess_tr[next].*side != s)
            next = upper.below1;
        if (next <= 0 || tess_tr[next].*side != s || tess_tr[next].left_seg != upper.left_seg ||
            tess_tr[next].right_seg != upper.right_seg) {
            t = next;
            continue;
        }
        trap_t& lower = tess_tr[next];
        query_node& parent = tess_qs[tess_qs[lower.sink].parent];
        (parent.left == lower.sink ? parent.left : parent.right) = upper.sink;
        upper.below0 = lower.below0;
        upper.below1 = lower.below1;
        Rename(upper.below0, next, t);
        Rename(upper.below1, next, t);
        upper.bottom = lower.bottom;
        lower.valid = false;
    }
}

void add_segment(int s)
{
    segment_rec& segment = tess_seg[s];
    const bool swapped = _greater_than(segment.to, segment.from);
    Insertion in{.upper = segment.from, .lower = segment.to};
    int upperRoot = segment.root_from, lowerRoot = segment.root_to;
    int edgeAtUpper = segment.prev_seg;
    in.edgeAtLower = segment.next_seg;
    if (swapped) {
        std::swap(in.upper, in.lower);
        std::swap(upperRoot, lowerRoot);
        std::swap(edgeAtUpper, in.edgeAtLower);
    }
    int first = locate_endpoint(in.upper, in.lower, upperRoot);
    if (!tess_seg[edgeAtUpper].in_structure)
        first = SplitAt(in.upper, first);
    in.last = locate_endpoint(in.lower, in.upper, lowerRoot);
    in.bottomTriangle = tess_seg[in.edgeAtLower].in_structure;
    if (!in.bottomTriangle)
        SplitAt(in.lower, in.last);

    int firstRight = 0, lastRight = 0;
    const point_t end = tess_tr[in.last].bottom;
    for (int t = first; t > 0 && _greater_than_equal_to(tess_tr[t].bottom, end);) {
        const int left = t, query = tess_tr[t].sink, right = newtrap(tess_tr[t]);
        tess_qs[query].kind = QUERY_SEGMENT;
        tess_qs[query].segment = s;
        tess_qs[query].left = newnode(QUERY_SINK, query, left);
        tess_qs[query].right = newnode(QUERY_SINK, query, right);
        if (left == first)
            firstRight = right;
        if (_equal_to(tess_tr[left].bottom, end))
            lastRight = right;
        const bool below0 = tess_tr[left].below0 > 0, below1 = tess_tr[left].below1 > 0;
        if (!below0 && !below1) {
            fputs("add_segment: error\n", stderr);
            throw Breach();
        }
        LinkAbove(left, right, in.lower);
        if (below0 && below1)
            t = LinkBelowBoth(in, left, right);
        else
            t = LinkBelow(in, left, right, below0 ? &trap_t::below0 : &trap_t::below1);
        tess_tr[left].right_seg = tess_tr[right].left_seg = s;
    }
    merge_trapezoids(s, first, in.last, &trap_t::right_seg);
    merge_trapezoids(s, firstRight, lastRight, &trap_t::left_seg);
    segment.in_structure = true;
}

// After each phase the ends of the edges that are left are located anew, so that later searches
// start nearby. The phases end at n / log2 n, n / log2 log2 n and so on.
void construct_trapezoids(int n)
{
    static std::minstd_rand random{std::random_device()()};
    int permute[MAX_SEGMENTS];
    std::iota(permute, permute + n, 1);
    std::shuffle(permute, permute + n, random);

    const int root = init_query_structure(permute[0]);
    for (int i = 1; i <= n; ++i)
        tess_seg[i].root_from = tess_seg[i].root_to = root;
    int inserted = 1;
    for (double v = std::log2(n); v >= 1; v = std::log2(v)) {
        for (const int end = int(std::ceil(n / v)); inserted < end; ++inserted)
            add_segment(permute[inserted]);
        for (int i = inserted; i < n; ++i) {
            segment_rec& s = tess_seg[permute[i]];
            s.root_from = tess_tr[locate_endpoint(s.from, s.to, s.root_from)].sink;
            s.root_to = tess_tr[locate_endpoint(s.to, s.from, s.root_to)].sink;
        }
    }
    for (; inserted < n; ++inserted)
        add_segment(permute[inserted]);
}

// Larger for a smaller counter-clockwise turn from the edge p-n to the diagonal p-q.
double get_angle(const point_t& p, const point_t& n, const point_t& q)
{
    const point_t u{n.x - p.x, n.y - p.y}, w{q.x - p.x, q.y - p.y};
    const double cosine = (u.x * w.x + u.y * w.y) / std::hypot(u.x, u.y) / std::hypot(w.x, w.y);
    return Cross(p, n, q) >= 0 ? cosine : -cosine - 2;
}

int ChainTowards(int a, int b) // the slot of a's chain that a diagonal to b splits
{
    int best = 0;
    double bestAngle = -4;
    for (int slot = 0; slot < 4; ++slot) {
        const int neighbour = vert[a].neighbour[slot];
        if (neighbour <= 0)
            continue;
        const double angle = get_angle(vert[a].pt, vert[neighbour].pt, vert[b].pt);
        if (angle > bestAngle) {
            bestAngle = angle;
            best = slot;
        }
    }
    return best;
}

int make_new_monotone_poly(int mcur, int a, int b)
{
    const int mnew = ++mon_idx, ip = ChainTowards(a, b), iq = ChainTowards(b, a);
    vertex_entry &va = vert[a], &vb = vert[b];
    const int p = va.link[ip], q = vb.link[iq], i = ++chain_idx, j = ++chain_idx;
    mchain[i] = {.vertex = a, .next = mchain[p].next, .prev = j};
    mchain[j] = {.vertex = b, .next = i, .prev = mchain[q].prev};
    mchain[mchain[i].next].prev = i;
    mchain[mchain[j].prev].next = j;
    mchain[p].next = q;
    mchain[q].prev = p;
    va.neighbour[ip] = b;
    va.link[va.free_slot] = i;
    va.neighbour[va.free_slot++] = mchain[mchain[i].next].vertex;
    vb.link[vb.free_slot] = j;
    vb.neighbour[vb.free_slot++] = a;
    mon[mcur] = p;
    mon[mnew] = i;
    return mnew;
}

enum WAY { U0, U1, D0, D1 };

void traverse_polygon(int mcur, int t, int from, bool fromAbove);

void Walk(int monotone, int t, std::initializer_list<WAY> ways)
{
    const trap_t& trap = tess_tr[t];
    const int neighbours[] = {trap.above0, trap.above1, trap.below0, trap.below1};
    for (const WAY way : ways)
        traverse_polygon(monotone, neighbours[way], t, way >= D0);
}

// Adds a diagonal wherever a trapezoid has vertices at its top and bottom that no side joins.
void traverse_polygon(int mcur, int t, int from, bool fromAbove)
{
    if (t <= 0 || std::exchange(visited[t], true))
        return;
    const trap_t& trap = tess_tr[t];
    const int u0 = trap.above0, u1 = trap.above1, d0 = trap.below0, d1 = trap.below1;
    const int L = trap.left_seg, R = trap.right_seg; // also the numbers of their first vertices
    const int above = (u0 > 0) + (u1 > 0), below = (d0 > 0) + (d1 > 0);
    using Ways = std::initializer_list<WAY>;
    const auto split = [&](int a, int b, Ways same, Ways other) {
        const int mnew = make_new_monotone_poly(mcur, a, b);
        Walk(mcur, t, same);
        Walk(mnew, t, other);
    };
    const auto leftStart = [&] { return _equal_to(trap.top, tess_seg[L].from); };

    if (above == 0 && below == 2) {
        const int a = tess_tr[d1].left_seg, b = L;
        from == d1 ? split(b, a, {D1}, {D0}) : split(a, b, {D0}, {D1});
    } else if (above == 0 || (below == 0 && above == 1)) {
        Walk(mcur, t, {U0, U1, D0, D1});
    } else if (below == 0) {
        const int a = R, b = tess_tr[u0].right_seg;
        from == u1 ? split(b, a, {U1}, {U0}) : split(a, b, {U0}, {U1});
    } else if (above == 2 && below == 2) {
        const int a = tess_tr[d1].left_seg, b = tess_tr[u0].right_seg;
        from == (fromAbove ? u1 : d1) ? split(b, a, {U1, D1}, {U0, D0})
                                      : split(a, b, {U0, D0}, {U1, D1});
    } else if (above == 2 && _equal_to(trap.bottom, tess_seg[L].to)) {
        const int a = tess_tr[u0].right_seg, b = tess_seg[L].next_seg;
        fromAbove&& from == u0 ? split(b, a, {U0}, {D0, U1, D1}) : split(a, b, {U1, D0, D1}, {U0});
    } else if (above == 2) {
        const int a = R, b = tess_tr[u0].right_seg;
        fromAbove&& from == u1 ? split(b, a, {U1}, {D1, D0, U0}) : split(a, b, {U0, D0, D1}, {U1});
    } else if (below == 2 && leftStart()) {
        const int a = tess_tr[d1].left_seg, b = L;
        !fromAbove&& from == d0 ? split(a, b, {D0}, {U0, U1, D1}) : split(b, a, {D1, U0, U1}, {D0});
    } else if (below == 2) {
        const int a = tess_tr[d1].left_seg, b = tess_seg[R].next_seg;
        !fromAbove&& from == d1 ? split(b, a, {D1}, {U1, U0, D0}) : split(a, b, {U0, D0, U1}, {D1});
    } else {
        int a = 0, b = 0;
        if (leftStart() && _equal_to(trap.bottom, tess_seg[R].from)) {
            a = R;
            b = L;
        } else if (_equal_to(trap.top, tess_seg[R].to) && _equal_to(trap.bottom, tess_seg[L].to)) {
            a = tess_seg[R].next_seg;
            b = tess_seg[L].next_seg;
        }
        if (!a)
            Walk(mcur, t, {U0, D0, U1, D1});
        else
            fromAbove ? split(b, a, {U0, U1}, {D1, D0}) : split(a, b, {D1, D0}, {U0, U1});
    }
}

bool inside_polygon(const trap_t& t)
{
    if (!t.valid || t.left_seg <= 0 || t.right_seg <= 0)
        return false;
    const bool isTriangle = (t.above0 <= 0 && t.above1 <= 0) || (t.below0 <= 0 && t.below1 <= 0);
    return isTriangle && _greater_than(tess_seg[t.right_seg].to, tess_seg[t.right_seg].from);
}

int monotonate_trapezoids(int n)
{
    int start = 1;
    while (start < tr_idx && !inside_polygon(tess_tr[start]))
        ++start;
    if (start == tr_idx)
        throw Breach();
    for (int t = 1; t < tr_idx; ++t)
        visited[t] = false;
    for (int i = 1; i <= n; ++i) {
        const segment_rec& segment = tess_seg[i];
        mchain[i] = {.vertex = i, .next = segment.next_seg, .prev = segment.prev_seg};
        vert[i] = {.pt = segment.from, .free_slot = 1};
        vert[i].neighbour[0] = segment.next_seg;
        vert[i].link[0] = i;
    }
    chain_idx = n;
    mon_idx = 0;
    mon[0] = 1;
    if (const int above = tess_tr[start].above0; above > 0)
        traverse_polygon(0, start, above, true);
    else if (const int below = tess_tr[start].below0; below > 0)
        traverse_polygon(0, start, below, false);
    return mon_idx + 1;
}

class Output
{
public:
    Output(int (*triangles)[3], int room) : triangles(triangles), room(room) {}

    void Add(int a, int b, int c)
    {
        if (count == room)
            throw Breach();
        int* const triangle = triangles[count++];
        triangle[0] = a;
        triangle[1] = b;
        triangle[2] = c;
    }
    bool IsFull() const { return count == room; }

private:
    int (*triangles)[3];
    int room;
    int count = 0;
};

void triangulate_single_polygon(int top, bool leftIsEdge, Output& output)
{
    Table<int, MAX_SEGMENTS> chain; // reflex vertices that still wait for their triangles
    int scan = leftIsEdge ? mchain[top].next : top;
    const int end = mchain[leftIsEdge ? top : mchain[top].prev].vertex;
    int count = 0;
    for (; count < 2; scan = mchain[scan].next)
        chain[count++] = mchain[scan].vertex;
    for (;;) {
        const int v = mchain[scan].vertex;
        if (v == end && count <= 2)
            break;
        if (count >= 2 &&
            Cross(vert[v].pt, vert[chain[count - 2]].pt, vert[chain[count - 1]].pt) > 0) {
            output.Add(chain[count - 2], chain[count - 1], v);
            --count;
        } else if (v == end) {
            throw Breach();
        } else {
            chain[count++] = v;
            scan = mchain[scan].next;
        }
    }
    output.Add(chain[count - 2], chain[count - 1], end);
}

void triangulate_monotone_polygons(int polygons, Output& output)
{
    for (int m = 0; m < polygons; ++m) {
        const int start = mon[m], first = mchain[start].vertex;
        int top = start, bottom = start, count = 0, link = start;
        do {
            if (std::exchange(mchain[link].marked, true)) {
                count = 0; // this one is done
                break;
            }
            const point_t& point = vert[mchain[link].vertex].pt;
            if (_greater_than(point, vert[mchain[top].vertex].pt))
                top = link;
            if (_less_than(point, vert[mchain[bottom].vertex].pt))
                bottom = link;
            ++count;
            link = mchain[link].next;
        } while (mchain[link].vertex != first);
        if (count == 3) {
            output.Add(first, mchain[mchain[start].next].vertex, mchain[mchain[start].prev].vertex);
        } else if (count > 3) {
            const point_t& second = vert[mchain[mchain[top].next].vertex].pt;
            triangulate_single_polygon(top, _equal_to(second, vert[mchain[bottom].vertex].pt),
                                       output);
        }
    }
}

} // namespace

int v4c_char_tesselator::triangulate_polygon(int contour_count, const int* contour_sizes,
                                             const double (*vertices)[2], int (*triangles)[3])
{
    int n = 0, contours = 0;
    for (int c = 0; c < contour_count; ++c) {
        const int size = contour_sizes[c];
        if (size <= 0)
            continue;
        if (size < 3 || size >= MAX_SEGMENTS - n)
            return 0;
        const int first = n + 1, last = n + size;
        for (int i = first; i <= last; ++i) {
            const int next = i == last ? first : i + 1, previous = i == first ? last : i - 1;
            tess_seg[i] = {.from = {vertices[i][0], vertices[i][1]},
                           .to = {vertices[next][0], vertices[next][1]},
                           .next_seg = next,
                           .prev_seg = previous};
        }
        n = last;
        ++contours;
    }
    if (!n)
        return 0;
    const int expected = n + 2 * (contours - 1) - 2;
    // An unlucky order can fill the tables.
    for (int attempt = 0; attempt < 5; ++attempt) {
        try {
            for (int i = 1; i <= n; ++i)
                tess_seg[i].in_structure = false;
            construct_trapezoids(n);
            Output output(triangles, expected);
            triangulate_monotone_polygons(monotonate_trapezoids(n), output);
            if (output.IsFull())
                return expected;
        } catch (const Breach&) {
        }
    }
    q_idx = tr_idx = 1;
    return 0;
}

bool v4c_char_tesselator::is_point_inside_polygon(const double* point)
{
    if (q_idx == 1)
        return false;
    const point_t p{point[0], point[1]};
    const trap_t& t = tess_tr[locate_endpoint(p, p, 1)];
    if (!t.valid || t.left_seg <= 0 || t.right_seg <= 0)
        return false;
    return _greater_than_equal_to(tess_seg[t.right_seg].to, tess_seg[t.right_seg].from);
}
