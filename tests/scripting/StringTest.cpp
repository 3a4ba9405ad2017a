#include "Scripts.h"

class Texts : public Scripts
{
protected:
    // Lists show as their elements in brackets.
    void SetUp() override
    {
        run("function show(a) { if (a === null) return 'null'; var s = '['; for (var i = 0; i < "
            "a.length; i++) s += (i ? '|' : '') + a[i]; return s + ']'; }");
    }

    void expect(std::initializer_list<Case> rows)
    {
        for (const Case& row : rows)
            EXPECT_EQ(run(row.script), row.outcome) << row.script;
    }
};

class Patterns : public Texts
{
};

TEST_F(Texts, AreMadeFromValuesAndCodes)
{
    expect({
        {"String(5) + String()", "5"},
        {"new String(5).valueOf() === '5'", "true"},
        {"new String('a\"b').toSource()", "(new String(\"a\\\"b\"))"},
        {"String.fromCharCode(72, 105) + String.fromCharCode(65601)", "HiA"},
        {"new String('abc')[1] + new String('abc')[5]", "bundefined"},
        {"'abc'.length + 'abc'[2]", "3c"},
        {"var s = new String('abc'); s.charAt(0) + s.length", "a3"},
        {"s.toString.call(5)", "26 String.toString() cannot work with instances of this class"},
        {"s.toString = function () { return 'hello'; }; s.charAt(4) + s.length + s['length'] + "
         "s[1]",
         "o33b"},
    });
}

TEST_F(Texts, GiveTheirParts)
{
    expect({
        {"'abc'.charAt(-1) + 'abc'.charAt(3) + 'abc'.charAt()", "a"},
        {"'abc'.charCodeAt(1) + ' ' + 'abc'.charCodeAt(3)", "98 NaN"},
        {"'hello'.slice(-2) + 'hello'.slice(1, undefined) + 'hello'.slice(1, -1)", "loell"},
        {"'hello'.substring(3, 1) + 'hello'.substring(2, -1)", "elhe"},
        {"'hello'.substr(-3, 2) + 'hello'.substr() + 'hello'.substr(3)", "lllo"},
        {"'a'.concat('b', 1, null)", "ab1null"},
        {"'aBc'.toUpperCase() + 'aBc'.toLowerCase()", "ABCabc"},
        {"'a'.localeCompare('b') + 'b'.localeCompare('a') + 'a'.localeCompare('a')", "0"},
        {"'x'.bold() + 'x'.link('u')", "<b>x</b><a href=\"u\">x</a>"},
    });
}

TEST_F(Texts, FindOthersInThem)
{
    expect({
        {"'banana'.indexOf('an', 2) + ' ' + 'banana'.indexOf('x') + ' ' + 'banana'.indexOf('b', "
         "-5)",
         "3 -1 0"},
        {"'abc'.indexOf('', 2) + ' ' + 'abc'.indexOf('', 9)", "2 -1"},
        {"'banana'.lastIndexOf('a') + ' ' + 'banana'.lastIndexOf('a', 2)", "5 1"},
        {"'abc'.lastIndexOf('', 2) + ' ' + 'abc'.lastIndexOf('')", "2 3"},
        {"'abc'.lastIndexOf('\\0')", "-1"},
        {"show('a,b,,c'.split(','))", "[a|b||c]"},
        {"show('abc'.split(''))", "[a|b|c]"},
        {"show('a,b,c'.split(',', 2)) + show('a,b'.split(',', 0))", "[a|b][]"},
        {"show('abc'.split())", "[abc]"},
        {"'banana'.replace('a', '$&')", "b$&nana"},
    });
}

TEST_F(Patterns, AreMadeAndCopied)
{
    expect({
        {"new RegExp('a/b', 'gg').toString()", "/a/b/g"},
        {"new RegExp('a', 'x')", "8 Syntax error"},
        {"new RegExp('(')", "8 Syntax error"},
        {"var r = /a/im; RegExp(r) === r && new RegExp(r).source + r.ignoreCase + r.global",
         "atruefalse"},
        {"new RegExp(r, 'g')", "19 Bad argument g"},
        {"r.compile('b', 'g'); r.toString() + r.lastIndex", "/b/g0"},
        {"r.source = 'x'; r.source", "b"},
    });
}

TEST_F(Patterns, MatchFromTheirLastIndex)
{
    expect({
        {"var r = /a/; var m = r.exec('bab'); m[0] + m.index + m.input + r.lastIndex", "a1bab2"},
        {"r.exec('bab').index", "1"},
        {"r = /a/g; r.exec('a').index + ' ' + r.exec('a') + r.lastIndex", "0 null0"},
        {"show(/(x)?(b)/.exec('ab'))", "[b||b]"},
        {"/b/('abc').index", "1"},
        {"/^$/.test('') && /^$/.exec('') !== null", "true"},
        {"r = /b/g; r.test('ab') + r.lastIndex", "1"},
        {"r = /b/; 'ab'.search(r) + ' ' + 'ab'.search(r)", "1 -1"},
        {"RegExp.input = 'xay'; /a/.exec().index", "1"},
        {"RegExp.input = ''; /a/.exec()", "8 Syntax error"},
    });
}

TEST_F(Patterns, TellOfTheLastMatch)
{
    expect({
        {"/(b)(x)?/.exec('abc'); RegExp.$1 + RegExp.$2 + RegExp.lastMatch + RegExp.leftContext + "
         "RegExp.rightContext",
         "bbac"},
        {"/nothing/.test('x'); RegExp['$&']", "b"},
        {"'a1b2'.replace(/[a-z](.)/g, '<$1>'); RegExp.$1 + RegExp.leftContext", "2<1>"},
        {"/a/.test('bab'); RegExp.lastParen", ""},
        {"RegExp.multiline = true; var m = /^b/.test('a\\nb'); RegExp.multiline = false; m && "
         "!/^b/.test('a\\nb')",
         "true"},
    });
    engine->reset();
    EXPECT_EQ(run("RegExp.$1 + RegExp.leftContext"), "");
}

TEST_F(Patterns, MatchAndSplitTexts)
{
    expect({
        {"show('a1b2'.match(/[a-z]\\d/g))", "[a1|b2]"},
        {"var m = 'xa1'.match(/([a-z])(\\d)(q)?/); show(m) + m.index", "[a1|a|1|undefined]1"},
        {"show('abc'.match(/x/)) + show('abc'.match(/x*/g))", "null[||]"},
        {"show('aa'.match('a+', 'g'))", "[aa]"},
        {"'a'.match('(')", "8 Syntax error"},
        {"show('aXbX'.split(/X/))", "[a|b]"},
        {"show('abc'.split(/(?:)/)) + show('abc'.split(/x*/, 2))", "[a|b|c][a|b]"},
        {"show('a1b2c'.split(/(\\d)/, 2))", "[a|1|b|2]"},
        {"show('a, b ,c'.split(/\\s*,\\s*/))", "[a|b|c]"},
        {"show('a,b,c'.split(/,(?=c)/))", "[a,b|c]"},
        {"show('aab'.split(/(?=b)/))", "[aa|b]"},
    });
}

TEST_F(Patterns, ReplaceWhatTheyFind)
{
    expect({
        {"'abc'.replace(/b/, '[$`|$&|$\\']')", "a[a|b|c]c"},
        {"'abc'.replace(/(a)(b)(c)/, '$10$3$9$$$')", "a0c$$"},
        {"'aaa'.replace(/a/g, 'b') + 'aaa'.replace(/a/, 'b')", "bbbbaa"},
        {"'abc'.replace(/x*/g, '-')", "-a-b-c"},
        {"'a-b'.replace(/\\b/g, '|')", "|a|-|b"},
        {"'aab'.replace(/^a/g, '')", "b"},
        {"'ab'.replace(/a|b/g, '$_')", "ababb"},
        {"'a1b2'.replace(/([a-z])(\\d)/g, function (all, letter, digit, at, text) { return digit + "
         "letter + at })",
         "1a02b3"},
        {"'a-b'.replace(/[ab]/g, function () { return '<' + arguments[2] + '>' })",
         "<a-b>-<<a-b>-b>"},
        {"'abcd'.replace(/[bd]/g, function () { return RegExp.leftContext.length }) + "
         "RegExp.leftContext + RegExp.lastMatch",
         "a1c3a1cd"},
        {"'abc'.replace(/b/g, function () { throw 'out' })",
         "54 Uncaught JavaScript exception: out"},
        {"'aXbX'.replace('x', '-', 'gi')", "a-b-"},
    });
}

// Some patterns have more ways to fit than anybody has time for.
TEST_F(Patterns, EndWithTheTimeOfTheirScript)
{
    run("var s = 'a'; while (s.length < 1000) s += s;");
    engine->setTimeout(5);
    EXPECT_EQ(run("/(?:a*)*(?:a*)*(?:a*)*(a*)*b/.exec(s)").substr(0, 4), "-35 ");
    engine->setTimeout(0);
    EXPECT_EQ(run("/a*/.exec(s)[0].length"), "1024");
}

// Texts as long as a file must not cost more than their length.
TEST_F(Patterns, WorkOnLongTexts)
{
    run("var s = 'a b '; while (s.length < 1000000) s += s;");
    EXPECT_EQ(run("s.replace(/a/g, '').length"), "786432");
    EXPECT_EQ(run("s.replace(/\\b/g, '').length"), "1048576");
    EXPECT_EQ(run("s.replace(/a/g, function () { return 'xy' }).length"), "1310720");
    EXPECT_EQ(run("s.split(/ /).length + s.match(/a/g).length"), "786432");
}
