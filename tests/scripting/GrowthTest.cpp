// What scripts do with long texts, arrays and objects of many members costs as many times more as
// these are longer.
#include "Effort.h"
#include "Scripts.h"

#include <ctime>
#include <gtest/gtest.h>

namespace
{

class Growth : public Scripts
{
};

} // namespace

TEST_F(Growth, IsInStep)
{
    const std::string text = "s = ''; for (i = 0; i < n; i++) s += 'ab '; ";
    const std::string programs[] = {
        "s = ''; for (i = 0; i < n; i++) s = s + i + ','",
        "(function () { var s = ''; for (var i = 0; i < n; i++) s = s + i + ',' })()",
        "a = ['']; for (i = 0; i < n; i++) a[0] += 'abcd'",
        "o = {s: ''}; for (i = 0; i < n; i++) o.s += 'abcd'",
        "o = {p: {s: ''}}; for (i = 0; i < n; i++) o.p.s = o.p.s + i + ','",
        "new function () { this.s = ''; for (i = 0; i < n; i++) this.s = this.s + 'abcd' }",
        "o = {}; for (i = 0; i < n; i++) o['k' + i] = o.k0",
        "o = {}; for (i = 0; i < n; i++) { o['k' + i] = i; delete o['k' + i]; for (k in o); }",
        "a = []; for (i = 0; i < n; i++) a.push(i); delete a[9]; while (a.length) a.shift()",
        "a = []; for (i = 0; i < n; i++) a.unshift(i)",
        "a = [0]; a[20] = 1; for (i = 0; i < n; i++) a.unshift(i); while (a.length) a.shift()",
        "a = []; for (i = 0; i < n; i++) a.push(i); delete a[n - 2]; while (a.length) a.pop()",
        "a = []; for (i = n; i > 0;) a[--i] = i; while (a.length) a.pop()",
        text + "s.replace(/a/g, function () { return 'xy' })",
        text + "s.replace(/[^a]/g, '')",
        text + "s.split(' ')",
    };
    constexpr int ROUNDS = 4000, TIMES = 64;
    for (const std::string& program : programs) {
        const auto measure = [&](int rounds) {
            const std::clock_t start = std::clock();
            run("n = " + std::to_string(rounds) + "; " + program);
            return std::clock() - start;
        };
        EXPECT_TRUE(GrowsLessThan(24 * TIMES, measure, ROUNDS, TIMES * ROUNDS)) << program;
    }
}
