#include "Scripts.h"

namespace
{

class Numbers : public Scripts
{
};

} // namespace

TEST_F(Numbers, FollowIEEEAtTheirEdges)
{
    expect({
        {"1 / Math.abs(-0)", "Infinity"},
        {"Math.acos(1.5)", "NaN"},
        {"1 / Math.asin(-0)", "-Infinity"},
        {"Math.log(0)", "-Infinity"},
        {"Math.log(-1)", "NaN"},
        {"Math.exp(-1 / 0)", "0"},
        {"Math.sqrt(-4)", "NaN"},
        {"Math.round(2.5)", "3"},
        {"Math.round(-2.5)", "-2"},
        {"1 / Math.round(-0.4)", "-Infinity"},
        {"1 / Math.round(0.4)", "Infinity"},
        {"Math.max()", "-Infinity"},
        {"Math.max(1)", "NaN"},
        {"Math.max(1, 5, 9)", "5"},
        {"Math.min()", "Infinity"},
        {"Math.max(3, Number.NaN)", "NaN"},
        {"1 / Math.atan2(-0, 0)", "-Infinity"},
        {"Math.atan2(-0, -0) == -Math.PI", "true"},
        {"Math.atan2(1 / 0, -1 / 0) * 4 / Math.PI", "3"},
        {"Math.pow(Number.NaN, 0)", "1"},
        {"Math.pow(1, 1 / 0)", "NaN"},
        {"Math.pow(1, Number.NaN)", "NaN"},
        {"Math.pow(-0, -3)", "-Infinity"},
        {"Math.pow(-0, -2)", "Infinity"},
        {"Math.pow(2, '3')", "8"},
        {"Math.floor({valueOf: function () { return 2.7; }})", "2"},
        {"Math.PI = 3; Math.PI > 3.1", "true"},
        {"Number.MIN_VALUE == 2.2250738585072014e-308", "true"},
    });
}

TEST_F(Numbers, AreRandomInStepsOfTheirGenerator)
{
    EXPECT_EQ(
        run("var low = 1, high = 0, sum = 0, even = true;"
            "for (var i = 0; i < 5000; i++) {"
            "  var r = Math.random(); sum += r;"
            "  if (r < low) low = r; if (r > high) high = r;"
            "  if (r * 65536 != Math.floor(r * 65536)) even = false;"
            "}"
            "low >= 0 && low < 0.01 && high < 1 && high > 0.99 && even && sum > 2300 && sum < "
            "2700"),
        "true");
}

TEST_F(Numbers, BecomeTextsOfManyForms)
{
    expect({
        {"Number('')", "0"},
        {"Number('  42')", "42"},
        {"Number('12 apples')", "12"},
        {"var near = 1 + Math.pow(2, -52); Number(near) === near", "true"},
        {"Number('12.5')", "12.5"},
        {"Number('0x10')", "16"},
        {"(new Number).valueOf()", "0"},
        {"(5).toString(2)", "101"},
        {"(-5.75).toString(2)", "-101"},
        {"(255).toString(16)", "ff"},
        {"(255).toString(37)", "NaN"},
        {"(1.5).toFixed(2)", "1.50"},
        {"(1.5).toFixed(-1)", "0"},
        {"(1.5).toFixed(101)", "41 101 is out of range"},
        {"(1.5).toExponential(-1)", "41 -1 is out of range"},
        {"(123.456).toPrecision(4)", "123.5"},
        {"(-123.456).toPrecision(4)", "-123.5"},
        {"(123456).toPrecision(2)", "1.2e+5"},
        {"(0.00123).toPrecision(2)", "0.0012"},
        {"(0).toPrecision(3)", "0"},
        {"(1 / 0).toPrecision(3)", "Infinity"},
        {"(1.5).toPrecision(0)", "41 0 is out of range"},
        {"(5).toSource()", "(new Number(5))"},
        {"Boolean('false')", "true"},
        {"Boolean(0) || Boolean(Number.NaN)", "false"},
        {"(new Boolean).toString()", "false"},
        {"true.toSource()", "(new Boolean(true))"},
    });
}
