#include "scripting/classes/Math.h"

#include "Base/QxTime.h"
#include "common/Random15.h"
#include "scripting/Property.h"

#include <array>
#include <cmath>
#include <limits>
#include <mutex>
#include <numbers>

namespace QxScript
{

using QxCore::fourChars;

namespace
{

constexpr double INFINITE = std::numeric_limits<double>::infinity();
constexpr double NOTANUMBER = std::numeric_limits<double>::quiet_NaN();

// --- Where scripts expect something else than the C library gives, or where it may choose

double round(double n)
{
    const double whole = std::floor(n + 0.5);
    return whole == 0 ? std::copysign(0.0, n) : whole;
}

double pow(double x, double y)
{
    if (std::fabs(x) == 1 && !std::isfinite(y))
        return NOTANUMBER;
    return std::pow(x, y);
}

// With equal zeros the second counts.
double max(double a, double b)
{
    return std::isnan(a) || std::isnan(b) ? NOTANUMBER : a > b ? a : b;
}

double min(double a, double b)
{
    return std::isnan(a) || std::isnan(b) ? NOTANUMBER : a < b ? a : b;
}

// --- Random numbers: a generalised feedback shift register of 250 words

class R250
{
public:
    explicit R250(unsigned seed)
    {
        Random15 random(seed);
        for (uint32_t& word : words)
            word = random();
        for (uint32_t& word : words)
            if (random() > 16384)
                word |= 0x8000;
        // Sixteen words that are independent of each other, so that the sequence is a long one.
        for (uint32_t i = 0, mask = 0xFFFF, bit = 0x8000; i < 16; ++i, mask >>= 1, bit >>= 1)
            words[11 * i + 3] = (words[11 * i + 3] & mask) | bit;
    }

    double operator()() // 0 to below 1, in steps of 1 / 65536
    {
        words[index] ^= words[(index + 103) % words.size()];
        const uint32_t word = words[index];
        index = (index + 1) % words.size();
        return word / 65536.0;
    }

private:
    std::array<uint32_t, 250> words;
    size_t index = 0;
};

double random()
{
    static std::mutex lock;
    static R250 generator(QxCore::Time::getTicks());
    const std::lock_guard guard(lock);
    return generator();
}

// --- The two ways in

template<double (*function)(double)> void one(Arguments& a)
{
    a.result->setDouble(function(a.arg(0).doGetDouble()));
}

template<double (*function)(double)>
Value quickOne(RealEngine&, Value, const Value* args, int count)
{
    return count ? Value::compact(function(numberOf(args[0]))) : Value::hole();
}

template<double (*function)(double, double)> void two(Arguments& a)
{
    a.result->setDouble(function(a.arg(0).doGetDouble(), a.arg(1).doGetDouble()));
}

template<double (*function)(double, double)>
Value quickTwo(RealEngine&, Value, const Value* args, int count)
{
    return count > 1 ? Value::compact(function(numberOf(args[0]), numberOf(args[1])))
                     : Value::hole();
}

// Without arguments: what every other number beats.
template<double (*function)(double, double)> void extreme(Arguments& a)
{
    if (a.count())
        two<function>(a);
    else
        a.result->setDouble(function == max ? -INFINITE : INFINITE);
}

void getRandom(Arguments& a) { a.result->setDouble(random()); }

Value quickRandom(RealEngine&, Value, const Value*, int) { return Value::compact(random()); }

constexpr char OFONE[] = "number,n:number";

constexpr PropEntry ROWS[] = {
    {"abs", 1, NUMBER_FUNCTION, one<std::fabs>, OFONE},
    {"acos", 1, NUMBER_FUNCTION, one<std::acos>, OFONE},
    {"asin", 1, NUMBER_FUNCTION, one<std::asin>, OFONE},
    {"atan", 1, NUMBER_FUNCTION, one<std::atan>, OFONE},
    {"atan2", 2, NUMBER_FUNCTION, two<std::atan2>, "number,y:number,x:number"},
    {"ceil", 1, NUMBER_FUNCTION, one<std::ceil>, OFONE},
    {"cos", 1, NUMBER_FUNCTION, one<std::cos>, OFONE},
    {"exp", 1, NUMBER_FUNCTION, one<std::exp>, OFONE},
    {"floor", 1, NUMBER_FUNCTION, one<std::floor>, OFONE},
    {"log", 1, NUMBER_FUNCTION, one<std::log>, OFONE},
    {"max", 2, NUMBER_FUNCTION, extreme<max>, "number,a:number,b:number"},
    {"min", 2, NUMBER_FUNCTION, extreme<min>, "number,y:number,x:number"},
    {"pow", 2, NUMBER_FUNCTION, two<pow>, "number,x:number,y:number"},
    {"random", 0, NUMBER_FUNCTION, getRandom, "number"},
    {"round", 1, NUMBER_FUNCTION, one<round>, OFONE},
    {"sin", 1, NUMBER_FUNCTION, one<std::sin>, OFONE},
    {"sqrt", 1, NUMBER_FUNCTION, one<std::sqrt>, OFONE},
    {"tan", 1, NUMBER_FUNCTION, one<std::tan>, OFONE},
    {"E", fourChars("e   "), CONSTANT, nullptr, "number"},
    {"LN10", fourChars("ln10"), CONSTANT, nullptr, "number"},
    {"LN2", fourChars("ln2 "), CONSTANT, nullptr, "number"},
    {"LOG2E", fourChars("log2"), CONSTANT, nullptr, "number"},
    {"LOG10E", fourChars("lg10"), CONSTANT, nullptr, "number"},
    {"PI", fourChars("pi  "), CONSTANT, nullptr, "number"},
    {"SQRT1_2", fourChars("sq05"), CONSTANT, nullptr, "number"},
    {"SQRT2", fourChars("sq20"), CONSTANT, nullptr, "number"},
    {},
};

constexpr QuickEntry QUICK[] = {
    {"abs", quickOne<std::fabs>},
    {"acos", quickOne<std::acos>},
    {"asin", quickOne<std::asin>},
    {"atan", quickOne<std::atan>},
    {"atan2", quickTwo<std::atan2>},
    {"ceil", quickOne<std::ceil>},
    {"cos", quickOne<std::cos>},
    {"exp", quickOne<std::exp>},
    {"floor", quickOne<std::floor>},
    {"log", quickOne<std::log>},
    {"max", quickTwo<max>},
    {"min", quickTwo<min>},
    {"pow", quickTwo<pow>},
    {"random", quickRandom},
    {"round", quickOne<round>},
    {"sin", quickOne<std::sin>},
    {"sqrt", quickOne<std::sqrt>},
    {"tan", quickOne<std::tan>},
    {},
};

} // namespace

jsMathClass::jsMathClass()
{
    registerProperties(0, ROWS, "Math");
    registerQuick(QUICK, "Math");
}

void jsMathClass::get(Arguments& a)
{
    switch (a.code) {
    case fourChars("e   "):
        return a.result->setDouble(std::numbers::e);
    case fourChars("ln10"):
        return a.result->setDouble(std::numbers::ln10);
    case fourChars("ln2 "):
        return a.result->setDouble(std::numbers::ln2);
    case fourChars("log2"):
        return a.result->setDouble(std::numbers::log2e);
    case fourChars("lg10"):
        return a.result->setDouble(std::numbers::log10e);
    case fourChars("pi  "):
        return a.result->setDouble(std::numbers::pi);
    case fourChars("sq05"):
        return a.result->setDouble(0.7071067811865476);
    case fourChars("sq20"):
        return a.result->setDouble(std::numbers::sqrt2);
    }
}

} // namespace QxScript
