#include "TeruRT.h"
#include "TestHost.h"

#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

// A class with every kind of member, of which scripts make objects.
class Sample : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Sample";
    static constexpr char KIND[] = "sample";

    static V4CWqClass& Class()
    {
        static constexpr Member ROWS[] = {
            {"number", 0, "number", ReadsAndWrites<&Sample::Number, &Sample::SetNumber>()},
            {"loose", 1, "number", ReadsAndWrites<&Sample::Number, &Sample::SetLoose>()},
            {"next", 2, "Sample", ReadsAndWrites<&Sample::Next, &Sample::SetNext>()},
            {"limited", 3, "number", ReadsAndWrites<&Sample::Number, &Sample::SetLimited>()},
            {"nothing", 4, "number", Reads<&Sample::Nothing>()},
            {"KIND", 5, "string", Is<KIND>()},
            {"alias", 0, "number", ReadsAndWrites<&Sample::Number, &Sample::SetNumber>()},
            {"add", 6, "number,number,number", Calls<&Sample::Add>()},
            {"add19", 7, "number,number,number",
             Calls<&Sample::Add>(COUNT_BADARGUMENT | KIND_BADLIST)},
            {"count", 8, "number", Calls<&Sample::Count>()},
            {"fail", 9, "undefined", Calls<&Sample::Fail>()},
            {"copy", 10, "Sample", Calls<&Sample::Copy>()},
        };
        static V4CWqClass type(mClassName, ROWS, nullptr,
                               []() -> V4CWqObject* { return new Sample; });
        return type;
    }

    Sample() : Sample(Class()) {}

protected:
    explicit Sample(V4CWqClass& type) : V4CWqObject(type) {}

    int Construct(const Array& args) override
    {
        if (args.length() > 1)
            return ERR_BADARGUMENTLIST;
        number = args.length() ? args[0].doGetDouble() : 0;
        return 0;
    }

    double Number() const { return number; }
    void SetNumber(double value) { number = value; }
    void SetLoose(Loose<double> value) { number = value.value; }
    ErrorCode SetLimited(double value)
    {
        if (value > 10)
            return ERR_OUTOFRANGE;
        number = value;
        return OK;
    }
    LiveObject* Next() const { return next.get(); }
    void SetNext(Sample* object) { next = object; }
    std::optional<double> Nothing() const { return {}; }
    double Add(double a, std::optional<double> b) { return number + a + b.value_or(0); }
    int Count(Rest rest) { return static_cast<int>(rest.length()); }
    ErrorCode Fail() { return ERR_CANNOTEXECUTE; }
    InterfacePtr<Sample> Copy() const
    {
        auto copy = V4CNew<Sample>();
        copy->number = number;
        return copy;
    }

private:
    double number = 0;
    InterfacePtr<Sample> next;
};

class Derived : public Sample
{
public:
    static V4CWqClass& Class()
    {
        static constexpr Member ROWS[] = {
            {"twice", 20, "number", Reads<&Derived::Twice>()},
            {"loose", 1, "number", Reads<&Derived::Twice>()},
        };
        static V4CWqClass type("Derived", ROWS, &Sample::Class(),
                               []() -> V4CWqObject* { return new Derived; });
        return type;
    }
    Derived() : Sample(Class()) {}

private:
    double Twice() const { return Number() * 2; }
};

class ScriptClass : public testing::Test
{
protected:
    ScriptClass()
    {
        Sample::Class().Setup(true);
        Derived::Class().Setup(true);
    }
    ~ScriptClass() override
    {
        host.Retire();
        Derived::Class().Setup(false);
        Sample::Class().Setup(false);
    }

    // The value, or the number of the error.
    std::wstring Do(const std::string& script)
    {
        return host.Run("var s = new Sample(5), t = new Sample; try { var r = (" + script +
                        "); console.print(r) } catch (e) { console.print('error ' + e.number) }");
    }

    TestHost host;
};

TEST_F(ScriptClass, ServesItsRows)
{
    const std::pair<const char*, const wchar_t*> CASES[] = {
        {"s.number", L"5"},
        {"s.number = 7, s.number", L"7"},
        {"s.number = '7', s.number", L"5"}, // another kind is ignored
        {"s.loose = '7', s.number", L"7"},
        {"s.alias = 3, s.number", L"3"},
        {"s.limited = 11", L"error 41"},
        {"s.next", L"null"},
        {"s.next = t, s.next === t", L"true"},
        {"s.next = t, s.next = {}, s.next === t", L"true"},
        {"s.nothing", L"undefined"},
        {"s.KIND", L"sample"},
        {"s.add(1)", L"6"},
        {"s.add(1, 2)", L"8"},
        {"s.add()", L"error 20"},
        {"s.add(1, 2, 3)", L"error 20"},
        {"s.add('1')", L"error 19"},
        {"s.add(1, '2')", L"error 19"},
        {"s.add19()", L"error 19"},
        {"s.add19('1')", L"error 20"},
        {"s.count()", L"0"},
        {"s.count(1, 'a', null)", L"3"},
        {"s.fail()", L"error 32"},
        {"s.copy().number", L"5"},
        {"new Sample(1, 2)", L"error 20"},
        {"new Derived(4).twice", L"8"},
        {"new Derived(4).number", L"4"}, // a row of its base
        {"new Derived(4).loose", L"8"},  // in place of its base's
        {"s.own = 1, s.own", L"1"},      // scripts may add what they like
    };
    for (const auto& [script, answer] : CASES)
        EXPECT_EQ(Do(script), answer) << script;
}

} // namespace
