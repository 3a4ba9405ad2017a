#include "common/Random15.h"
#include "Scripts.h"

using namespace QxCore;

namespace
{

// Writes scripts that follow the grammar and make little sense: names are few, so that they meet
// everywhere.
class Writer
{
public:
    explicit Writer(unsigned seed) : random(seed) {}

    std::string script()
    {
        std::string text =
            "var a = [1, 2, 3], b = {a: 1}, c = 'text', f = function (a, b) { return a },"
            " g = function (x) { this.a = x }, o = new g(b), i = 0;\n";
        for (int i = 0; i < 8; ++i)
            text += "try{" + statement(3) + "}catch(e){}\n";
        return text;
    }

private:
    int below(int count) { return random() % count; }
    std::string pick(std::initializer_list<const char*> choices)
    {
        return choices.begin()[below(static_cast<int>(choices.size()))];
    }

    std::string name() { return pick({"a", "b", "c", "f", "g", "o", "i"}); }
    std::string member()
    {
        return pick({"a", "b", "length", "prototype", "__proto__", "constructor", "toString",
                     "valueOf", "callee", "arguments", "name", "x"});
    }
    std::string operation()
    {
        return pick({"+", "-", "*", "/",  "%",  "<",   ">",  "<=", "==", "!=",   "===",
                     "&", "|", "^", "<<", ">>", ">>>", "&&", "||", ",",  " in ", " instanceof "});
    }
    std::string literal()
    {
        return pick({"0", "1", "-1", "2.5", "4294967295", "1e300", "''", "'a'", "'12'", "null",
                     "true", "/a*/g", "undefined", "this", "[]", "[1,,2]", "{}.x", "NaN"});
    }

    std::string place(int depth)
    {
        switch (below(3)) {
        case 0:
            return name();
        case 1:
            return name() + "." + member();
        default:
            return name() + "[" + expression(depth - 1) + "]";
        }
    }

    std::string expression(int depth)
    {
        if (depth <= 0)
            return below(2) ? name() : literal();
        const auto inner = [&] { return expression(depth - 1); };
        switch (below(18)) {
        case 0:
        case 1:
        case 2:
            return "(" + inner() + operation() + inner() + ")";
        case 3:
        case 4:
            return "(" + place(depth) + "=" + inner() + ")";
        case 5:
            return "(" + place(depth) + pick({"+=", "-=", "*=", "|=", "<<="}) + inner() + ")";
        case 6:
            return "(" + place(depth) + pick({"++", "--"}) + ")";
        case 7:
            return "(" + pick({"typeof ", "!", "-", "~", "void ", "+", "delete "}) + place(depth) +
                   ")";
        case 8:
            return "(" + inner() + "?" + inner() + ":" + inner() + ")";
        case 9:
            return "[" + inner() + "," + inner() + "]";
        case 10:
            return "({a:" + inner() + ",b:" + inner() + "})";
        case 11:
            return "(function(a,b){" + statement(depth - 1) + " return " + inner() + "})";
        case 12:
            return name() + "(" + inner() + "," + inner() + ")";
        case 13:
            return name() + "." + member() + "(" + inner() + ")";
        case 14:
            return "(new " + name() + "(" + inner() + "))";
        case 15:
            return name() + "." +
                   pick({"watch('a',", "hasOwnProperty(", "apply(", "call(", "isPrototypeOf(",
                         "push(", "splice(0,", "join(", "concat(", "sort(", "reverse("}) +
                   inner() + ")";
        default:
            return place(depth);
        }
    }

    std::string statement(int depth)
    {
        if (depth <= 0)
            return expression(1) + ";";
        const auto inner = [&] { return statement(depth - 1); };
        const auto value = [&] { return expression(depth); };
        switch (below(16)) {
        case 0:
            return "if(" + value() + "){" + inner() + "}else{" + inner() + "}";
        case 1:
            return "for(i=0;i<3;i++){" + inner() + pick({"break;", "continue;", ""}) + "}";
        case 2:
            return "for(var b in " + value() + "){" + inner() + "}";
        case 3:
            return "try{" + inner() + "throw " + value() + "}catch(c){" + inner() + "}finally{" +
                   inner() + "}";
        case 4:
            return "with(" + value() + "){" + inner() + "}";
        case 5:
            return "switch(" + value() + "){case " + value() + ":" + inner() +
                   "default:" + inner() + "}";
        case 6:
            return "function " + pick({"f", "g"}) + "(a,o){" + inner() + inner() + "return " +
                   value() + "}";
        case 7:
            return "var " + name() + "=" + value() + ";";
        case 8:
            return "do{" + inner() + "}while(false);";
        case 9:
            return "$.gc();";
        default:
            return value() + ";";
        }
    }

    Random15 random;
};

} // namespace

TEST_F(Scripts, DoNoHarmHoweverLittleSenseTheyMake)
{
    constexpr int SCRIPTS = 600, SCRIPTSPERENGINE = 50;
    engine->setTimeout(2500);
    int errors = 0;
    for (int seed = 0; seed < SCRIPTS; ++seed) {
        if (seed % SCRIPTSPERENGINE == 0)
            engine->reset();
        const std::string script = Writer(seed).script();
        Variant result;
        errors += !engine->eval(String(script.c_str()), &result, 0, 0, nullptr, nullptr, 0);
        engine->clearError();
        ASSERT_TRUE(engine->eval("1", &result, 0, 0, nullptr, nullptr, 0)) << script;
    }
    EXPECT_LT(errors, SCRIPTS); // some run to their end
}
