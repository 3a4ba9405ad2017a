#include "Scripts.h"

namespace
{

class Arrays : public Scripts
{
protected:
    Arrays() { run("var a, o, i, u"); }
};

} // namespace

TEST_F(Arrays, AreMadeFromALengthOrFromElements)
{
    expect({
        {"a = new Array(3); a.length + ':' + (0 in a)", "3:false"},
        {"new Array(3, 4).length", "2"},
        {"new Array('3').join()", "3"},
        {"Array(3).length", "3"},
        {"new Array(1.5)", "41 1.5 is out of range"},
        {"new Array(-1)", "41 -1 is out of range"},
        {"a = [1, 2, 3, 4]; a.length = 2; a.join()", "1,2"},
        {"a.length = 1.5", "41 1.5 is out of range"},
        {"a.length = {valueOf: function () { return 1; }}; a.join()", "1"},
        {"a[5] = 0; a.length", "6"},
    });
}

TEST_F(Arrays, BecomeTexts)
{
    expect({
        {"[1, 'a', null, u].toString()", "1,a,,"},
        {"[1, [2, 3]].join('-')", "1-2,3"},
        {"[1, 2].join(u) + [1, 2].join(null)", "1,21null2"},
        {"a = [1]; a[1] = a; a.toString()", "1,[object Array]"},
        {"a.toSource()", "[1, [object Array]]"},
        {"[1, 'a', u, [2]].toSource()", "[1, \"a\", undefined, [2]]"},
        {"Array.__120__ = true; a = [1, 'a', null, u].toString(); Array.__120__ = false; a",
         "[1, \"a\", , ]"},
        {"a = [{}]; a[0].toString = null; a.join()", "18 Variable or value expected"},
        {"Array.prototype.join.call({length: 2, 0: 'x', 1: 'y'}, '+')", "x+y"},
    });
}

TEST_F(Arrays, GrowAndShrinkAtBothEnds)
{
    expect({
        {"a = []; a.push(1, 2) + ':' + a.push({toString: function () { return 'o'; }}) + ':' + a",
         "2:3:1,2,o"},
        {"a = [1, 2]; a.pop() + ':' + a.length", "2:1"},
        {"typeof [].pop() + [].length", "undefined0"},
        {"a = [1, 2, 3]; a.shift() + ':' + a", "1:2,3"},
        {"a = [1]; a[3] = 4; a.shift(); a.length + ':' + (1 in a) + ':' + a[2]", "3:false:4"},
        {"a = [3]; a.unshift(1, 2) + ':' + a", "3:1,2,3"},
        {"a = []; a.unshift()", "0"},
        {"a = [1]; a[3] = 4; a.unshift(0); a.length + ':' + (2 in a) + ':' + a[4]", "5:false:4"},
        {"o = {length: 1, 0: 'x'}; o.push = a.push; o.push('y') + o.length + o[1]", "4y"},
        {"a = []; a.length = 4294967295; a.push(1)", "41 4.29497e+09 is out of range"},
    });
}

TEST_F(Arrays, GiveAndTakePieces)
{
    expect({
        {"[1].concat([2, [3]], 4).length", "4"},
        {"a = [1, , 3].concat(); a.length + ':' + a", "3:1,,3"},
        {"[1, 2, 3].slice(-2)", "2,3"},
        {"[1, 2, 3].slice(1, -1)", "2"},
        {"[1, 2, 3].slice(5).length", "0"},
        {"a = [1, 2, 3, 4]; a.splice(1) + ':' + a", "2,3,4:1"},
        {"a = [1, 2]; typeof a.splice(1, 0, 9) + ':' + a", "undefined:1,9,2"},
        {"a = [1, 2, 3]; a.splice(-1, 1) + ':' + a", "3:1,2"},
        {"a = [1, 2, 3, 4, 5]; a.splice(1, 3, 'x') + ':' + a", "2,3,4:1,x,5"},
        {"a = [1, 2, 3]; a.splice(1, 1, 'x', 'y', 'z') + ':' + a", "2:1,x,y,z,3"},
        {"a = [1, 2, 3]; a.splice() + ':' + a", "undefined:1,2,3"},
        {"a = [1]; a[4] = 5; a.splice(1, 1); a.length + ':' + a[3] + ':' + (1 in a)", "4:5:false"},
    });
}

TEST_F(Arrays, AreBroughtIntoOrder)
{
    expect({
        {"a = [3, 1, 2]; typeof a.reverse() + ':' + a", "undefined:2,1,3"},
        {"a = [1]; a[2] = 3; a.reverse(); a[0] + ':' + (1 in a) + ':' + a[2]", "3:false:1"},
        {"a = [1]; a.length = 3; a.reverse(); (0 in a) + ':' + (1 in a) + ':' + a[2]",
         "true:false:1"},
        {"[10, 9, 1].sort()", "1,10,9"},
        {"[10, 9, 1].sort(function (a, b) { return a - b; })", "1,9,10"},
        {"a = [u, 2, 1].sort(); a.length + ':' + a + ':' + (2 in a)", "3:1,2,:false"},
        {"a = [3, 1]; a.sort() === a", "true"},
        {"[1].sort(5)", "24 5 is not a function"},
        {"a = []; for (i = 0; i < 1000; i++) a[i] = i * 7919 % 1000; a.sort(function (x, y) { "
         "return "
         "x - y; }); for (i = 0; i < 1000 && a[i] == i; i++); i",
         "1000"},
        {"a.sort(function () { return 1; }).length", "1000"},
        {"a.sort(function () { a.length = 0; return -1; }).length", "1000"},
        {"[2, 1].sort(function () { throw new Object; })",
         "54 Uncaught JavaScript exception: [object Object]"},
    });
}

// Elements that come and go at both ends lie in one block, whose begin moves.
TEST_F(Arrays, ServeAsQueues)
{
    run("function names(list) { var all = ''; for (var k in list) all += k; return all; }");
    expect({
        {"a = []; for (i = 0; i < 9; i++) { a.push(i); if (i % 3 == 2) a.shift(); } a.join('')",
         "345678"},
        {"for (i = 0; i < 4; i++) a.unshift(i); a.length + a.join('')", "103210345678"},
        {"names(a)", "0123456789"},
        {"while (a.length > 1) a.shift(); a.push('x'); a.unshift('y'); a.join('')", "y8x"},
        {"a.shift(); a.shift(); a.shift(); a.length + String(a.shift())", "0undefined"},
        {"a.push(1); a.b = 2; a.unshift(3); a.push(4); names(a)", "0b12"},
    });
    run("a = []; for (i = 0; i < 200000; i++) a.unshift(i); var sum = 0;");
    EXPECT_EQ(run("while (a.length) sum += a.shift(); sum"), "19999900000");
}

// One line of a script can claim four billion elements.
TEST_F(Arrays, OfHugeLengthCostOnlyWhatTheyHold)
{
    engine->setTimeout(0);
    expect({
        {"a = new Array(4294967295); a[7] = 'x'; a.reverse(); a[4294967287]", "x"},
        {"a.sort(); a[0]", "x"},
        {"a.shift() + a.length", "x4294967294"},
        {"a[3] = 1; a.slice(2).length", "2"},
        {"a.splice(1, 5).length", "3"},
        {"a.concat([1, 2]).length", "4294967291"},
        {"a.join('').length", "0"},
        {"a.unshift(1, 2, 3, 4, 5, 6, 7)", "41 4.29497e+09 is out of range"},
        {"Array.prototype.join.call({length: -1})", ""},
    });
    EXPECT_EQ(run("a.join()").substr(0, 3), "-28");
    EXPECT_EQ(run("a = []; a[5] = 1; a[7] = 2; a.join('ab')"), "ababababab1abab2");
}

TEST_F(Arrays, LoseNothingWhenTheirTimeIsUp)
{
    const char* const changes[] = {"a.unshift(0); a.shift()", "a.splice(0, 0, 0); a.splice(0, 1)",
                                   "a.sort()"};
    for (const char* const change : changes) {
        run("a = []; for (i = 0; i < 20000; i++) a[2 * i] = 1");
        engine->setTimeout(250);
        EXPECT_EQ(run(std::string("while (true) { ") + change + " }").substr(0, 3), "-35");
        engine->setTimeout(0);
        EXPECT_EQ(run("var ones = 0; for (i in a) ones += a[i]; ones"), "20000") << change;
    }
}
