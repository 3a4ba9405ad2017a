#include "Scripts.h"
#include "TestAllocator.h"

#include <algorithm>

using namespace QxCore;
using namespace QxScript;

namespace
{

// Every kind of object and statement, so that each can be where the memory ends.
constexpr char EVERYTHING[] = R"(
    function Base(x) { this.x = x }
    Base.prototype.get = function () { return this.x };
    function make(n) {
        var list = [], table = {}, text = '';
        for (var i = 0; i < n; i++) { list[i] = new Base(i); table['k' + i] = i; text += i + ',' }
        const last = list[n - 1];
        return function (add) { text += add; return last.get() + text.length + arguments.length };
    }
    var count = 0;
    for (var name in {a: 1, b: [1, 2, {c: 3}]}) count += name.length;
    try { null.x } catch (e) { count++ } finally { count++ }
    with ({y: 5}) count += y;
    switch (typeof make) { case 'function': count += make(40)('more') }
    try { throw {deep: {deeper: 1}} } catch (e if e.deep) { count += e.deep.deeper }
    var cycle = {}; cycle.me = cycle; cycle.f = function () { return cycle }; cycle = null;
    var queue = [], line = '';
    for (i = 0; i < 30; i++) { queue.unshift(i); queue.push({}); queue.shift(); line = line + i + 'x' }
    line.replace(/(\d)x/g, function (all, digit) { return digit + queue.length });
    make.apply(null, [count & 7]);
    var sparse = []; sparse[5000] = 1; sparse.length = 3; delete sparse[0];
    Base.prototype.toString = function () { return 'base' }; '' + new Base(1);
    var sum = {};
    for (i = 0; i < 14; i++) {
        sum['+'] = function (x) { return x }; count += sum + 1; delete sum['+'];
        sum.watch('p' + i, function (name, old, now) { return now }); sum['p' + i] = i;
        ({}).watch('x', make);
    }
    count
)";

class Memory : public AllocatorTest
{
protected:
    std::unique_ptr<Engine> engine{Engine::createEngine()};
    const String everything{EVERYTHING}, after{"var a = [1]; a[0] + 1"};
};

} // namespace

TEST_F(Memory, MayEndAnywhereInAScript)
{
    Variant wanted;
    ASSERT_TRUE(engine->eval(everything, &wanted, 0, 0, nullptr, nullptr, 0));
    for (int granted = 0;; granted += 1 + granted / 20) {
        engine->clearError();
        Variant result;
        allocator().refusals = 1;
        allocator().grants = granted;
        const bool isDone = engine->eval(everything, &result, 0, 0, nullptr, nullptr, 0);
        const bool wasEnough = allocator().grants >= 0;
        allocator().refusals = allocator().grants = 0;
        if (wasEnough) {
            EXPECT_TRUE(isDone);
            EXPECT_EQ(result.getInteger(), wanted.getInteger());
            break;
        }
        engine->clearError();
        ASSERT_TRUE(engine->eval(after, &result, 0, 0, nullptr, nullptr, 0))
            << "with memory for " << granted << " requests";
        ASSERT_EQ(result.getInteger(), 2);
    }
}

TEST_F(Memory, EndsWithoutHarmToTextsAndLists)
{
    struct {
        const char *first, *change; // of x
    } const rows[] = {
        {"x = 'abcdefghijklmnopqrstuvwxyz'; x += 1", "x += x"},
        {"x = 'abcdefghijklmnopqrstuvwxyz'; x += 1", "x = x + 1 + x"},
        {"x = ['abcdefghijklmnopqrstuvwxyz']; x[0] += 1", "x[0] += x[0]"},
        {"x = [3, 1, 2]", "x.unshift(0)"},
        {"x = [3, 1, 2]", "x.sort()"},
        // A queue with a full block, whose elements have an order of their own.
        {"x = []; for (i = 0; i < 30; i++) x.push(i); for (i = 0; i < 20; i++) x.shift();"
         "x.y = 0; x.push(1); x.push(2)",
         "x.push(3, 4, 5)"},
        // With gaps, and elements far behind the others.
        {"x = [3, 1, , 2]; x.y = 0; x[50] = 5; x[70] = 4", "x.shift()"},
        {"x = [3, 1, , 2]; x.y = 0; x[50] = 5; x[70] = 4", "x.unshift(0)"},
        {"x = [3, 1, , 2]; x.y = 0; x[50] = 5; x[70] = 4", "x.splice(1, 0, 7)"},
        {"x = [3, 1, , 2]; x.y = 0; x[50] = 5; x[70] = 4", "x.sort()"},
        {"x = [3, 1, , 2]; x.y = 0; x[50] = 5; x[70] = 4", "x.reverse()"},
        // Filled from behind, with as many elements as move together into a block.
        {"x = []; for (i = 12; i > 0; i--) x[i * 7 + 10] = i", "x[200] = 1"},
        {"x = []; for (i = 12; i > 0; i--) x[i * 7 + 10] = i", "x.unshift(0)"},
    };
    const String asText("[].concat(x).join('')");
    Variant result;
    const auto run = [&](const String& script) {
        engine->eval(script, &result, 0, 0, nullptr, nullptr, 0);
        engine->clearError();
    };
    const auto getText = [&] {
        run(asText);
        return std::string(result.toString().encode(nullptr));
    };
    for (const auto& [first, change] : rows) {
        const String setUp(first), script(change);
        run(setUp);
        const std::string before = getText();
        run(script);
        const std::string after = getText();
        bool wasEnough = false;
        for (int granted = 0; !wasEnough; ++granted) {
            run(setUp);
            allocator().refusals = 1;
            allocator().grants = granted;
            run(script);
            wasEnough = allocator().grants >= 0;
            allocator().refusals = allocator().grants = 0;
            const std::string now = getText();
            EXPECT_TRUE(now == before || now == after) << change << " leaves " << now;
            run(script); // and life goes on
        }
    }
}

TEST_F(Memory, IsNotFilledByTextsOfListsThatHoldEachOther)
{
    const String script("a = []; for (i = 0; i < 1000; i++) a[i] = 'text'; a[i] = [a]; ");
    for (const char* const text : {"'' + a", "a.join()", "a.toSource()"}) {
        engine->clearError();
        EXPECT_FALSE(engine->eval(script + text, nullptr, 0, 0, nullptr, nullptr, 0));
        EXPECT_EQ(engine->getErrorInfo().code, ERR_STACKOVERRUN);
        EXPECT_LT(std::ranges::max(allocator().sizes), 5000000u);
    }
}

TEST_F(Memory, MayEndWhileAnEngineIsMade)
{
    failEverywhere(
        [] {
            const std::unique_ptr<Engine> made(Engine::createEngine());
            Variant result;
            made->eval("1", &result, 0, 0, nullptr, nullptr, 0);
            if (made->getErrorInfo().code)
                throw std::bad_alloc();
        },
        [] {});
}
