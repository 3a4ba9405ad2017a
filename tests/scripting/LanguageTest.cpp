#include "Scripts.h"

namespace
{

class Language : public Scripts
{
};

} // namespace

TEST_F(Language, ComputesWithNumbersTextsAndObjects)
{
    expect({
        {"1 + '2'", "12"},
        {"var three = '3', four = '4'; three * four", "12"},
        {"7 % 0", "NaN"},
        {"7 % (1 / 0)", "7"},
        {"var m = -7; m % 2", "-1"},
        {"var one = 1; one << 33", "2"},
        {"m = -1; m >>> 0", "4294967295"},
        {"var big = 2147483647; big + 1", "2147483648"},
        {"var zero = 0, minus = -1; 1 / (zero * minus)", "-Infinity"},
        {"var nan = zero / zero; [nan < 1, nan >= 1, nan == nan].length", "3"},
        {"nan < 1 || nan >= 1 || nan == nan", "false"},
        {"var nothing; nothing < 1", "false"},
        {"null == nothing", "true"},
        {"null === nothing", "false"},
        {"'1' == one && '1' !== one", "true"},
        {"var o = {valueOf: function () { return 5; }}; o == 5 && o + 1", "6"},
        {"'' + {toString: function () { return 'text'; }}", "text"},
        {"typeof undeclared + typeof null + typeof run + typeof 'a'",
         "undefinedobjectundefinedstring"},
        {"'a' in {a: 1}", "true"},
        {"1 in 5", "21 5 is not an object"},
    });
}

TEST_F(Language, LeavesBlocksLoopsAndSwitchesWhereAJumpSays)
{
    expect({
        {"for (var i = 0, n = 0; i < 3; i++) { do { if (i == 1) break; n++; } while (0); n += 10; "
         "} n",
         "32"},
        {"outer: for (i = 0; i < 5; i++) for (;;) { if (i == 3) break outer; continue outer; } i",
         "3"},
        {"n = 0; for (i = 0; i < 4; i++) { switch (i) { case 1: continue; default: n++; } n += 10; "
         "} n",
         "33"},
        {"n = 0; block: { n = 1; break block; n = 2; } n", "1"},
        {"n = ''; switch (9) { case 1: n += 1; default: n += 'd'; case 2: n += 2; } n", "d2"},
        {"n = 0; switch ('1') { case 1: n = 1; } n", "0"},
        {"n = 0; for (i = 0; i < 3; i++) { i = i + 1; n++; } n", "2"},
        {"n = 0; for (i = 0; i < 3; i++) { i = '2'; n++; } n", "1"},
        {"n = 0; do { n++; } while (false); n", "1"},
        {"var o = {k: 1}; with (o) for (k = 0; k < 3; k++) delete o.k; o.k", "NaN"},
        {"for (loose = 0; loose < 3; loose++) delete loose;", "2 loose is undefined"},
    });
}

// While a finally block runs, the jump that led there must not stop anybody else's loop.
TEST_F(Language, KeepsJumpsApartFromCallsInFinally)
{
    EXPECT_EQ(run("function count(deep) {"
                  "  var n = 0;"
                  "  for (var i = 0; i < 3; i++) {"
                  "    try { if (i == 1) break; } finally { n += deep ? count(false) : 1; }"
                  "  }"
                  "  return n;"
                  "}"
                  "count(true)"),
              "4");
}

TEST_F(Language, HandsThrownValuesToTheClauseThatWantsThem)
{
    expect({
        {"var x; try { throw 5 } catch (e) { x = e + 1 } x", "6"},
        {"try { throw 2 } catch (e if e == 1) { x = 'one' } catch (e if e == 2) { x = 'two' } x",
         "two"},
        {"x = ''; try { try { throw 3 } catch (e if e == 1) {} finally { x += 'f' } } catch (e) { "
         "x += e } x",
         "f3"},
        {"function f() { try { return 1 } finally { x = 'g' } } f() + x", "1g"},
        {"function g() { try { return 1 } finally { return 2 } } g()", "2"},
        {"throw 'away'", "54 Uncaught JavaScript exception: away"},
        {"var r = 0; try { undeclaredName } catch (e) { r = 1 } r", "1"},
    });
}

TEST_F(Language, FindsNamesInTheInnermostScopeThatHasThem)
{
    expect({
        {"function outer() { var v = 1; function inner() { return v } v = 2; return inner() } "
         "outer()",
         "2"},
        {"function counter() { var n = 0; return function () { return ++n } }"
         " var a = counter(), b = counter(); a(); a(); b(); a() * 10 + b()",
         "32"},
        {"function self() { return typeof self + typeof callee + arguments.length } self(1, 2)",
         "functionfunction2"},
        {"function alias(a, b) { a = 7; arguments[1] = 8; return arguments[0] * 10 + b } alias(1, "
         "2)",
         "78"},
        {"var p = {q: 9}; with (p) q = 10; p.q", "10"},
        {"function named() { return this == $.global } named()", "true"},
        {"var m = {f: function () { return this.v }, v: 3}; m.f()", "3"},
        {"function keeps() { const c = 1; c = 2; return c } keeps()", "1"},
        {"function twice() { const c = 1; const d = 2; return c + d } twice()", "3"},
        {"function renamed() { var r = typeof renamed; (function () { renamed = 5 })();"
         " return r + renamed } renamed() + typeof renamed",
         "function5function"},
    });
}

TEST_F(Language, InheritsThroughPrototypes)
{
    expect({
        {"function V(x) { this.x = x } V.prototype.twice = function () { return this.x * 2 };"
         " new V(4).twice()",
         "8"},
        {"var v = new V(1); v instanceof V && v.constructor == V", "true"},
        {"V.prototype.x = 9; delete v.x; v.x", "9"},
        {"delete v.twice; new V(3).twice()", "6"},
        {"v.twice = 5; v.twice + new V(1).twice()", "7"},
        {"var base = {a: 1}, above = {b: 2}; base.__proto__ = above; var all = '';"
         " for (var k in base) all += k; all",
         "ab"},
        {"above.__proto__ = base", "19 Bad argument [object Object]"},
    });
}

TEST_F(Language, ListsNamesInTheOrderOfTheirAge)
{
    expect({
        {"var o = {b: 1, a: 2}; o[1] = 3; o.c = 4; delete o.a; o.a = 5; var s = ''; for (var k in "
         "o) s += k; s",
         "b1ca"},
        {"var l = []; l[2] = 'c'; l[0] = 'a'; l.x = 1; l[1] = 'b'; s = ''; for (k in l) s += k; s",
         "20x1"},
        {"l = [1, 2, 3]; for (k in l) if (k == 0) { l[5] = 1; delete l[1] } l.length", "6"},
        {"l = []; s = []; for (i = 1; i < 300; i++) { l[i * 101 % 300] = i; l.y = l[201] = i }"
         " for (k in l) s.push(k + '=' + l[k]); s.length + ' ' + s.slice(0, 6)",
         "300 101=1,201=299,y=299,202=2,3=3,104=4"},
        {"o = {x: 1}; o.watch('x', function (name, old, now) { o.unwatch('x'); delete o.x;"
         " for (i = 0; i < 40; i++) o[i % 4 + 'k'] = i, delete o['k' + i], o['k' + i] = i; });"
         " o.x = 5; s = 0; for (k in o) s++; s + '/' + o.x",
         "44/undefined"},
    });
}

TEST_F(Language, ReportsWhatIsWrongWithTheTextOfTheExpression)
{
    expect({
        {"undeclared.member", "2 undeclared is undefined"},
        {"var o = {}; o.missing()", "24 o.missing is not a function"},
        {"undeclaredFunction(1)", "24 undeclaredFunction is not a function"},
        {"new undeclaredClass", "22 undeclaredClass does not have a constructor"},
        {"null.member", "21 null is not an object"},
        {"undeclaredCounter++", "2 undeclaredCounter is undefined"},
        {"o.count++", "NaN"},
        {"undeclaredSum += 1; undeclaredSum", "NaN"},
        {"Math.PI = 3; Math.PI > 3", "true"},
        {"#strict on\nMath.PI = 3", "46 PI is read only"},
        {"(function () { const c = 1; with ({}) c = 2; return c })()", "1"},
        {"#strict on\n(function () { const c = 1; with ({}) c = 2 })()", "46 c is read only"},
        {"var i = 3, s = 'a b'; o[i]()", "24 o[3] is not a function"},
        {"new o[s]", "22 o[a b] does not have a constructor"},
        {"o[i].missing()", "21 undefined is not an object"},
        {"o[i] = {}; o[i].missing()", "24 o[3].missing is not a function"},
    });
}

TEST_F(Language, StopsAtTheSideThatFailed)
{
    expect({
        {"var started = false; function fails() { throw 1 } function starts() { started = true }"
         "try { fails() + starts() } catch (e) {} started",
         "false"},
        {"try { starts(fails(), started = true) } catch (e) {} started", "false"},
        {"try { null[starts()] } catch (e) {} started", "false"},
        {"var kept = 1; try { kept = (null.member = 2) } catch (e) {} kept", "1"},
        {"try { kept = undeclaredCounter++ } catch (e) {} kept", "1"},
        {"try { kept = {toString: fails} in {} } catch (e) {} kept", "1"},
    });
}

TEST_F(Language, EndsRecursionWithAnErrorThatCanBeCaught)
{
    EXPECT_EQ(run("function deep() { return deep() } deep()"), "27 Stack overrun");
    EXPECT_EQ(run("var caught = false; try { deep() } catch (e) { caught = true } caught"), "true");
    EXPECT_EQ(run("var a = {}, b = {}; a.toString = function () { return '' + b };"
                  "b.toString = function () { return '' + a }; '' + a"),
              "27 Stack overrun");
}

// Each goes down twice from every level. Unless the second way ends at once after the first one has
// failed, this takes for ever.
TEST_F(Language, EndsRecursionThroughBuiltInFunctionsSoon)
{
    run("var o = {}, s = {}, x = [], y = [x, x, x]; x[0] = x[1] = y;"
        "function f() { return [1, 2, 3].sort(f) }"
        "function g() { return 'aaa'.replace(/a/g, g) + g.call() }");
    for (const char* const script : {
             "o.valueOf = function () { return Math.max(o, o) }; o + 1",
             "o.valueOf = function () { return Math.min.apply(null, [o, o]) }; o + 1",
             "o.valueOf = function () { return new Date(o, o) }; o + 1",
             "s.toString = function () { return 'a'.concat(s, s) }; '' + s",
             "s.toString = function () { return [s, s].sort() + '' }; '' + s",
             "f()",
             "g()",
             "'' + x",
             "x.toSource()",
         })
        EXPECT_EQ(run(script), "27 Stack overrun") << script;
}

TEST_F(Language, EndsLongChainsOfObjectsWithoutRecursion)
{
    EXPECT_EQ(run("var h = null, i; for (i = 0; i < 300000; i++) h = {n: h}; h = null; i"),
              "300000");
}

TEST_F(Language, CollectsWhatOnlyRefersToItself)
{
    EXPECT_EQ(
        run("function outer() { function inner() {} var a = {}, b = {a: [a]}; a.b = b; return 1 }"
            "for (var i = 0; i < 5000; i++) outer(); $.objects < 2000"),
        "true");
}

TEST_F(Language, ChangesValuesWhileTheyAreBeingUsed)
{
    expect({
        {"var o = {a: 1}; function F() {} F.prototype.a = 5; var f = new F;"
         " f.a += (f.__proto__ = null, 1); f.a",
         "6"},
        {"var s = 'a'; s += (s = 'b', 'c'); s", "ac"},
        {"s = 'a'; s = s + (s = 'b', 'c') + s; s", "acb"},
        {"var o = {s: 'x'}; function h() { this.s = this.s + 1 + this.s } h.call(o); o.s", "x1x"},
        {"var l = [1, 2]; l[0] += (l.length = 0, 5); l[0]", "6"},
        {"v = {valueOf: function () { delete v; return 1 }}; v += 5; v", "6"},
        {"var x = 1; function g() { x = 'changed'; return 2 } x += g(); x", "3"},
        {"function keep() { return 1 } keep.arguments = {a: 1}; keep()", "1"}, // drops it at once
    });
}
