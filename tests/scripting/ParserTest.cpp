#include "scripting/Node.h"
#include "Scripts.h"
#include "TempFolder.h"

using namespace QxScript;

namespace
{

class Parser : public Scripts
{
protected:
    std::unique_ptr<ScopeNode> parseTree(const std::string& text)
    {
        auto* const parser = static_cast<ParserAPI*>(engine->getAPI(API_PARSER));
        return std::unique_ptr<ScopeNode>(
            parser->parse(QxCore::String(text.c_str(), QxCore::Encoder::getUtf8())));
    }

    // The tree without its frame, or the error as "code at line:column+length".
    std::string parse(const std::string& text)
    {
        engine->clearError();
        const std::unique_ptr<ScopeNode> tree = parseTree(text);
        if (const QxCore::ErrorInfo* const first = engine->getError().first()) {
            EXPECT_FALSE(tree);
            return std::to_string(first->code) + " at " + std::to_string(first->line) + ":" +
                   std::to_string(first->column) + "+" + std::to_string(first->length);
        }
        if (!tree)
            return "nothing";
        const std::string all = narrow(tree->toString());
        const std::string frame = "SCOPE:{(){";
        return all.starts_with(frame) ? all.substr(frame.size(), all.size() - frame.size() - 2)
                                      : all;
    }

    int codeOf(const std::string& text)
    {
        const std::string outcome = parse(text);
        return outcome.find(" at ") == std::string::npos ? 0 : std::stoi(outcome);
    }

    void expect(std::initializer_list<Case> rows)
    {
        for (const Case& row : rows)
            EXPECT_EQ(parse(row.script), row.outcome) << row.script;
    }

    void expectErrors(std::initializer_list<std::pair<const char*, int>> rows)
    {
        for (const auto& [script, code] : rows)
            EXPECT_EQ(codeOf(script), code) << script;
    }
};

} // namespace

TEST_F(Parser, OperatorsBindByTheirWeights)
{
    expect({
        {"a+b*c-d", "-(+(a,*(b,c)),d)"},
        {"a||b&&c", "&&(||(a,b),c)"},
        {"a|b^c&d", "&(^(|(a,b),c),d)"},
        {"a AND b XOR c", "^(&(a,b),c)"},
        {"a=b=c", "=(a,=(b,c))"},
        {"a&&b=c", "&&(a,=(b,c))"},
        {"a?b:c?d:e", "?:(?:(a,b,c),d,e)"},
        {"a<b==c in d", "==(<(a,b),in(c,d))"},
        {"typeof a.b+1", "+(typeof((a,.b)),1)"},
        {"new a.b(1).c()", "((new(((a,.b),(1))),.c),())"},
        {"a['b'][0][c](d).e", "(((((a,.b),.0),[c]),(d)),.e)"},
        {"a\n/b/c", "/(/(a,b),c)"},
        {"/b/g.test(c)", "((/b/g,.test),(c))"},
    });
}

TEST_F(Parser, FoldsConstants)
{
    expect({
        {"x = 1 + 2 * 3 - 4", "=(x,3)"},
        {"x = 'a' + 1 + 'b'", "=(x,'a1b')"},
        {"x = [1/0, 1/-0, 0/0, 5%0, 5%1e999]", "=(x,[Infinity,-Infinity,NaN,NaN,5])"},
        {"x = [1<<33, -1>>>28, ~5, +'3', -(1), 5|2, 6&3]", "=(x,[2,15,-6,3,-1,7,2])"},
        {"x = [typeof 'x', typeof 1, typeof /x/, typeof null]",
         "=(x,['string','number','function','object'])"},
        {"x = 0 && 1 || 'c'", "=(x,'c')"},
        {"x = 0 && y", "=(x,&&(0,y))"},
        {"x = 1 ? a : b", "=(x,a)"},
        {"x = (1, 2, f(), 3, 4)", "=(x,{(f,()),4})"},
        {"x = 1 === 1", "=(x,===(1,1))"},
    });
    const Case rows[] = {
        {"x = 'a' && null; x === null", "true"},
        {"null == 0", "false"},
        {"if (delete 0) 1; else 2", "1"},
        {"(0/0) != (0/0)", "true"},
        {"'a' < 'b'", "true"},
        {"!0", "true"},
        {"'10' < 9", "false"},
        {"1 / -0", "-Infinity"},
    };
    for (const Case& row : rows)
        EXPECT_EQ(run(row.script), row.outcome) << row.script;
}

TEST_F(Parser, LeavesOutWhatNeverRuns)
{
    expect({
        {"while (false) f();", ""},
        {"if (0) f(); g", "g"},
        {"if (1) a; else b;", "a"},
        {"do f; while (false)", "f"},
        {"do { if (x) break; f } while (false)", "do({if(x,break(),),f},)"},
        {"for (;;) ;", ""},
        {"for (;;) f;", "while(,f)"},
        {"L: break L;", ""},
        {"a;;;b", "a,b"},
    });
}

TEST_F(Parser, StatementsEndAtLineBreaksAndBehindBlocks)
{
    expect({
        {"a = 1\nb = 2", "=(a,1),=(b,2)"},
        {"a = 1 /*\n*/ b = 2", "=(a,1),=(b,2)"},
        {"if (x) y = 1 z = 2", "if(x,=(y,1),),=(z,2)"},
        {"{} x = 1", "=(x,1)"},
        {"switch (x) {} y", "switch(x,{}),y"},
        {"while (x) { break\nf }", "while(x,{break(),f})"},
        {"function f() { return\n1 }", "SCOPE:f{(){return(),1}}"},
    });
    expectErrors({{"a = 1 b = 2", 25}, {"f(a b)", 25}});
}

TEST_F(Parser, NamesOfAFunctionHaveTheirPlaces)
{
    expect({
        {"function f(a) { var a; }", "SCOPE:f{(P:a){}}"},
        {"function f() { const d = 1 }", "SCOPE:f{(C:d){const(d,1)}}"},
        {"function f() { function e() {} }", "SCOPE:f{(V:e){SCOPE:e{(){}}}}"},
        {"var b = 1", "SCOPE:{(V:b){=(b,1)}}"},
    });
    expectErrors({{"const a = 1; const a = 2", 40},
                  {"function f(a) { const a = 1 }", 40},
                  {"const arguments = 1", 40}});
}

TEST_F(Parser, ReadsNumbersTextsAndNames)
{
    expect({
        {"[0x1F, 017, 019, 08, .5, 1., 1.e2, 1e-2, 1e999]", "[31,15,19,8,0.5,1,100,0.01,Infinity]"},
        {"1.5.x", "(1.5,.x)"},
        {"'a\\x41\\q\\x4Z\\101\\477'", "'aAqx4ZA'7'"},
        {"'a\\\nb'", "'a\nb'"},
        {"'\\U0001F600' === '\\uD83D\\uDE00'", "===('\xF0\x9F\x98\x80','\xF0\x9F\x98\x80')"},
        {"\\u0069f = 1", "=(if,1)"},
        {"a .\n b", "(a,.b)"},
        {"{a: 1, 'b c': 2, 3: 4}.x", "25 at 0:12+1"},
        {"x = {a: 1, 'b c': 2, 3: 4,}", "=(x,{(a,1),('b c',2),(3,4)})"},
        {"[1,,2,]", "[1,,2]"},
    });
    expectErrors({{"1.x", 6},
                  {"1e", 6},
                  {"0a", 6},
                  {"1.2.3", 6},
                  {"'abc", 4},
                  {"'a\nb'", 4},
                  {"'\\U00110000'", 41},
                  {"/* x", 5},
                  {"x # y", 8},
                  {"x = /abc", 8},
                  {"*/", 8},
                  {"a.if", 9},
                  {"x = /=/", 18}});
}

TEST_F(Parser, SaysWhereAndWhatIsWrong)
{
    expect({
        {"a;\nb = ;", "18 at 1:4+1"},
        {"a;\r\nb = ;", "18 at 1:4+1"},
        {"var if", "9 at 0:4+2"},
        {"x = {get: 1}", "25 at 0:8+1"},
        {"a\n  b c", "25 at 1:4+1"},
        {"a\nbreak\nb", "10 at 1:0+5"},
        {"while (a) break b\nc", "11 at 0:16+1"},
        {"-x++\nb", "3 at 0:2+2"},
        {"", "nothing"},
        {" // only a comment", "nothing"},
    });
    EXPECT_FALSE(engine->eval("a;\nb = ;", nullptr, 0, 0, nullptr, nullptr, 0));
    const RuntimeError& error = engine->getErrorInfo();
    EXPECT_EQ(error.line, 1);
    EXPECT_EQ(error.start, 7);
    EXPECT_EQ(narrow(error.message), "Variable or value expected");
}

TEST_F(Parser, RefusesWhatIsNoScript)
{
    expectErrors({
        {"-x++", 3},
        {"++x++", 8},
        {"1 = 2", 3},
        {"f() = 1", 3},
        {"a getter b", 7},
        {"x = {get a: function() {}}", 7},
        {"for (1 in o);", 8},
        {"break", 10},
        {"L: { continue L }", 10},
        {"while (1) break M", 11},
        {"while (1) { function f() { break } }", 10},
        {"L: L: x", 11},
        {"}", 13},
        {"{", 14},
        {"switch (x) { case 1:", 14},
        {"[1, 2", 25},
        {"try {}", 15},
        {"catch (e) {}", 16},
        {"var 1", 17},
        {"5[0]", 21},
        {"return 1", 30},
        {"switch (x) { default: default: }", 39},
        {"try {} catch (e) {} catch (f) {}", 42},
        {"try {} catch (e if e) {} catch (f) {}", 0},
    });
}

// Scripts may be deep by their nature or to do harm. What the parser builds with a loop has no
// limit.
TEST_F(Parser, DepthEndsInAResultOrAnError)
{
    const auto repeat = [](const std::string& text) {
        std::string all;
        for (int i = 0; i < 100000; ++i)
            all += text;
        return all;
    };
    for (const char* text : {"a+", "!", "- ", "a?b:"})
        EXPECT_EQ(codeOf(repeat(text) + "x"), 0) << text;
    for (const char* text : {".b", "()", " + 'c'"})
        EXPECT_EQ(codeOf("a" + repeat(text)), 0) << text;
    EXPECT_EQ(codeOf(repeat("if(a)b;else ") + "x"), 0);
    for (const char* text : {"(", "[", "{", "new ", "a=", "if(a)", "function f(){", "f(", "x={a:"})
        EXPECT_EQ(codeOf(repeat(text)), 27) << text;
    EXPECT_EQ(codeOf("a" + repeat("[i]")), 27);
    // The generator and the engine see the same trees.
    for (const char* text : {"1+x+", "!", "x=", "x?x:", "if(x)x;else "})
        run("x = 1;" + repeat(text) + "x");
    EXPECT_EQ(run("1 + 1"), "2");
}

TEST_F(Parser, AnyBeginningOfAScriptAndAnyMissingCharacterEndsWell)
{
    const std::string script = R"(#strict on
var a = 1, b = 'two\x41', c; const k = 0x1F + 1.5e3 - .5; /* a
comment */ function f(x, y) { if (x > y) return g(); else if (x) { return -z } else return z }
for (var i = 0; i < 10; i++) { if (i == 3) continue; a += i }
outer: for (;;) { while (true) { do { break outer } while (a) } }
for (var n in {p: 1, 'q': [1,,2], 3: null}) c = n;
switch (a) { case 1: case 2: a = 3; break; default: a = 4 }
try { throw new Error('x') } catch (e if e > 1) { a = e } catch (e) { a = typeof e } finally { a++ }
with (a) { b = c } a = b ? c : k; a = (1, f(a), this.a[0]['x'][i].y++, !a, delete a.b, a in b);
a = /re\/y/gi.test('s') && a || b & c; a >>>= 2; a = function (q) { return q AND 1 }(3) + new f.g;
export f, *; import B.*, C.d; debugger)";
    ASSERT_EQ(codeOf(script), 0);
    for (size_t i = 0; i < script.size(); ++i) {
        parse(script.substr(0, i));
        parse(script.substr(0, i) + script.substr(i + 1));
    }
}

TEST_F(Parser, AnyHeapOfWordsIsParsedOrRefused)
{
    static constexpr const char* WORDS[] = {
        "a",       "b",        "if",        "else",       "for",      "while", "do",      "switch",
        "case",    "break",    "return",    "var",        "function", "const", "try",     "catch",
        "with",    "new",      "in",        "delete",     "typeof",   "this",  "null",    "import",
        "export",  "L:",       "AND",       "get",        "(",        ")",     "(",       ")",
        "{",       "}",        "{",         "}",          "[",        "]",     ";",       ",",
        ".",       "?",        ":",         "=",          "+",        "-",     "*",       "/",
        "++",      "!",        "&&",        "|",          "<",        ">>>",   "1",       "0.5",
        "'s'",     "/r/g",     "\n",        ".b",         ".*",       "//x\n", "\\u0061", "default",
        "finally", "continue", "\n#strict", "\n#debug 5", "getter",   "throw",
    };
    unsigned state = 1;
    const auto next = [&state](size_t count) {
        state = state * 1103515245 + 12345;
        return (state >> 8) % count;
    };
    for (int i = 0; i < 5000; ++i) {
        std::string text;
        for (size_t words = next(30); words; --words)
            (text += WORDS[next(std::size(WORDS))]) += next(3) ? " " : "";
        parse(text);
    }
}

// --- Directives and included files

class Directives : public Parser
{
protected:
    std::string include(const std::string& name, const char* rest = "")
    {
        return "#include '" + folder.File(name) + "'\n" + rest;
    }

    TempFolder folder;
};

TEST_F(Directives, SetTheFlagsOfTheFunctionsBehindThem)
{
    const auto flags = [this](const char* text) {
        const std::unique_ptr<ScopeNode> tree = parseTree(text);
        std::string all = std::to_string(tree->info->flags & SCOPE_DIRECTIVES);
        for (const Node* const node : tree->body->items)
            if (const ScopeNode* const function = node->toScopeNode())
                all += " " + std::to_string(function->info->flags);
        return all;
    };
    EXPECT_EQ(flags("#strict on\nfunction f() {}"), "256 256");
    EXPECT_EQ(flags("x\n#strict on\nfunction f() {}\n#strict off\nfunction g() {}"), "0 256 0");
    EXPECT_EQ(flags("#strict on\n#debug 5\nfunction f() {}"), "5 5");
    EXPECT_EQ(flags("#debug 65541\nfunction f() {}"), "5 5");
    EXPECT_EQ(flags("//@strict on\nfunction f() {}"), "256 256");
    EXPECT_EQ(flags("#strict\nfunction f() {}"), "256 256");
    expect({{"// @todo don't\nx", "x"}, {"#target anything\nx", "x"}});
    expectErrors({{"# strict on", 8}, {"#Strict on", 8}, {"#show all", 8}, {"x #strict on", 8}});
}

TEST_F(Directives, IncludedFilesAreReadInPlace)
{
    folder.Write("a.js", "function g(){return 42}");
    EXPECT_EQ(run(include("a.js", "g()")), "42");
    EXPECT_EQ(run(include("a.js", "g.toString()")), "\nfunction g(){return 42}\n");
    EXPECT_EQ(parse(include("a.js", "\n\n\nb = ;")), "18 at 4:4+1");
    EXPECT_EQ(run("#show include\n" + include("a.js", "g.toString()")),
              "\nfunction g(){return 42}\n");
    EXPECT_EQ(parse("#show include\n" + include("a.js", "b = ;")), "18 at 3:4+1");
    EXPECT_EQ(parse("#include 'missing.js'"), "48 at 0:0+21");
    EXPECT_EQ(run("#includepath '/nowhere;" + folder.path.string() + "'\n#include 'a.js'\ng()"),
              "42");
    folder.Write("b.js", "x = ");
    EXPECT_EQ(parse(include("b.js", "1")), "=(x,1)");

    auto* const parser = static_cast<ParserAPI*>(engine->getAPI(API_PARSER));
    EXPECT_TRUE(parser->enableIncludes(false));
    EXPECT_EQ(codeOf(include("b.js", "1")), 53) << "a host may refuse files to scripts";
    EXPECT_FALSE(parser->enableIncludes(true));
}

TEST_F(Directives, FilesThatIncludeEachOtherEndInAnError)
{
    folder.Write("self.js", include("self.js"));
    EXPECT_EQ(codeOf(include("self.js")), 27);
    EXPECT_EQ(codeOf("#show include\n" + include("self.js")), 27);
    // Without a circle, but each file reads the next one twice.
    for (int i = 0; i < 30; ++i) {
        const std::string next = std::to_string(i + 1) + ".js";
        folder.Write(std::to_string(i) + ".js", include(next) + include(next));
    }
    folder.Write("30.js", "x;");
    EXPECT_EQ(codeOf(include("0.js")), 27);
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(codeOf("#show include\n" + include("30.js") + include("30.js")), 0);
}
