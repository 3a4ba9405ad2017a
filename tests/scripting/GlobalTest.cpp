#include "Scripts.h"

class GlobalFunctions : public Scripts
{
protected:
    void expect(std::initializer_list<Case> rows)
    {
        for (const Case& row : rows)
            EXPECT_EQ(run(row.script), row.outcome) << row.script;
    }
};

class Errors : public GlobalFunctions
{
};

TEST_F(GlobalFunctions, EncodeAndDecodeTexts)
{
    expect({
        {"encodeURI('a b#/?\\u20AC')", "a%20b#/?%E2%82%AC"},
        {"encodeURIComponent('#/?')", "%23%2F%3F"},
        {"decodeURI('%2F%e2%82%ac') == '/\\u20AC'", "true"},
        {"decodeURIComponent('100%')", "31 Bad or invalid URI: 100%"},
        {"escape('a b@+\\u20AC\\xE9')", "a%20b@+%u20AC%E9"},
        {"unescape('%u20ac%E9%zz%') == '\\u20AC\\xE9%zz%'", "true"},
        {"unescape('%+1%u 123')", "%+1%u 123"},
    });
}

TEST_F(GlobalFunctions, ReadNumbers)
{
    expect({
        {"parseInt('  -0x1f')", "-31"},
        {"parseInt('010') + parseInt('08')", "16"},
        {"parseInt('12', 37)", "NaN"},
        {"parseInt('z', 36)", "35"},
        {"parseInt('0x1A', 10)", "0"},
        {"parseInt('1e3')", "1"},
        {"parseInt('- 5')", "NaN"},
        {"parseFloat('3.5abc')", "3.5"},
        {"parseFloat('0x10') + parseFloat('010')", "10"},
        {"parseFloat('-Infinity')", "-Infinity"},
        {"parseFloat('')", "NaN"},
        {"isNaN() && !isFinite() && isFinite(-0) && !isFinite(Infinity)", "true"},
        {"typeof undefined + NaN", "undefinedNaN"},
    });
}

TEST_F(GlobalFunctions, EvaluateTextsWhereTheyAreCalled)
{
    expect({
        {"eval(5)", "5"},
        {"function f(a) { var b = 2; return eval('a + b') } f(1)", "3"},
        {"function g() { eval('var inner = 1'); return inner } g()", "1"},
        {"typeof inner", "undefined"},
        {"({eval: eval}).eval('1')", "43 Evaluation error"},
        {"eval('a b')", "25 Expected: ;"},
        {"try { eval('a b') } catch (e) { e.name }", "SyntaxError"},
        {"uneval('a\"\\\\')", "\"a\\\"\\\\\""},
        {"uneval({a: 1}) + uneval(null)", "({a:1})null"},
        {"__parse('a+b*c-d')", "SCOPE:{(){-(+(a,*(b,c)),d)}}"},
        {"__parse('a||b&&c')", "SCOPE:{(){&&(||(a,b),c)}}"},
    });
}

TEST_F(GlobalFunctions, CalculateWithUnits)
{
    expect({
        {"a = new UnitValue('1 in'); b = new UnitValue('1.27 cm'); a + b", "1.5 in"},
        {"a - b", "0.5 in"}, // every operator, whichever was used before
        {"a * 3", "3 in"},
        {"-a", "-1 in"},
        {"a > b", "true"},
        {"a += b", "1.5 in"},
    });
}

TEST_F(Errors, TellWhatFailed)
{
    expect({
        {"var e = new Error('x'); [e.number, e.line, e.start, e.end].toSource; e.toString()",
         "Error: x"},
        {"e.number + e.name + e.fileName + e.line", "0Error0"},
        {"new Error(25).message", "Expected: "},
        {"new Error(25).name", "SyntaxError"},
        {"e = new Error(25, 'text', 7, 'source'); e.message + e.line + e.source", "text7source"},
        {"new Error('x', 7).line", "0"},
        {"Error('called').message", "called"},
        {"new Error('').toString()", "Error"},
        {"new Error('a\"b\\\\').toSource()", "(new Error (\"a\\\"b\\\\\"))"},
        {"e.description = 'new'; e.message + e.description", "newnew"},
        {"Error.runtimeError(0, 'x'); 1", "1"},
        {"Error.runtimeError(19, 'x')", "19 Bad argument x"},
        {"try { Error.runtimeError(19, 'x') } catch (e) { e.number + e.message }",
         "19Bad argument x"},
        {"try {\n\n  missing } catch (e) { e.line + ' ' + e.name }", "2 ReferenceError"},
        {"o = {a: {}}; o()", "24 o is not a function"},
        {"o.a(1)", "24 o.a is not a function"},
        {"n = 0; try { o(n++) } catch (e) { n }", "1"}, // known once the arguments have run
        {"[2, 1].sort(o)", "24 Object is not a function"},
        {"$.dump(99999)", "undefined"},
        {"throw new Error('mine')", "54 Uncaught JavaScript exception: mine"},
    });
}

TEST_F(Errors, TellTheirLine)
{
    const struct {
        const char* script;
        int line;
    } rows[] = {
        {"1;\nfor (i = 0; i == 0 || null.x; i++)\n 2", 1}, // not in the first round
        {"1;\ndo i = 1; while (null.x)", 1},
        {"1;\nwhile (true)\n i = 1", 1},
        {"try {\n null.x\n} finally {\n 5\n}", 1},
        {"try {\n throw 5\n} catch (e if e == 6) {\n 5\n} finally {\n 7;\n}", 1},
        {"try {\n throw 5\n} catch (e) {\n null.x\n} finally {\n 7;\n}", 3},
    };
    engine->setTimeout(250);
    for (const auto& [script, line] : rows) {
        run(script);
        EXPECT_EQ(engine->getErrorInfo().line, line) << script;
    }
}
