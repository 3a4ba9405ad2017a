// The built-in operators over numbers, as template arguments. Everything that isn't two numbers
// goes to binary().
#pragma once

#include "scripting/SymbolID.h"
#include "scripting/Value.h"

#include <cmath>

namespace QxScript
{

struct AddKernel {
    static constexpr int OPERATION = OP_ADD;
    static bool integers(int a, int b, Value& result)
    {
        int sum;
        if (__builtin_add_overflow(a, b, &sum))
            return false;
        result = Value(sum);
        return true;
    }
    static Value numbers(double a, double b) { return Value(a + b); }
};

struct SubKernel {
    static constexpr int OPERATION = OP_SUB;
    static bool integers(int a, int b, Value& result)
    {
        int difference;
        if (__builtin_sub_overflow(a, b, &difference))
            return false;
        result = Value(difference);
        return true;
    }
    static Value numbers(double a, double b) { return Value(a - b); }
};

struct MulKernel {
    static constexpr int OPERATION = OP_MUL;
    static bool integers(int a, int b, Value& result)
    {
        int product;
        if (__builtin_mul_overflow(a, b, &product) || !product) // 0 may be -0
            return false;
        result = Value(product);
        return true;
    }
    static Value numbers(double a, double b) { return Value(a * b); }
};

struct DivKernel {
    static constexpr int OPERATION = OP_DIV;
    static bool integers(int, int, Value&) { return false; }
    static Value numbers(double a, double b) { return Value(a / b); }
};

struct ModKernel {
    static constexpr int OPERATION = OP_MOD;
    static bool integers(int a, int b, Value& result)
    {
        if (a < 0 || b <= 0)
            return false;
        result = Value(a % b);
        return true;
    }
    static Value numbers(double a, double b)
    {
        // Whole numbers don't need the slow way either.
        constexpr double EXACT = 9007199254740992.0; // 2^53
        if (a >= 0 && a < EXACT && b >= 1 && b < EXACT) {
            const auto x = static_cast<int64_t>(a), y = static_cast<int64_t>(b);
            if (static_cast<double>(x) == a && static_cast<double>(y) == b && !std::signbit(a))
                return Value::compact(static_cast<double>(x % y));
        }
        return Value(std::isinf(b) && std::isfinite(a) ? a : std::fmod(a, b));
    }
};

template<int Operation> struct BitKernel {
    static constexpr int OPERATION = Operation;
    static bool integers(int a, int b, Value& result)
    {
        switch (Operation) {
        case OP_SHL:
            result = Value(static_cast<int>(static_cast<unsigned>(a) << (b & 31)));
            return true;
        case OP_SHR:
            result = Value(a >> (b & 31));
            return true;
        case OP_USHR:
            result = Value::compact(static_cast<unsigned>(a) >> (b & 31));
            return true;
        case OP_BITAND:
            result = Value(a & b);
            return true;
        case OP_BITOR:
            result = Value(a | b);
            return true;
        default:
            result = Value(a ^ b);
            return true;
        }
    }
};

template<int Operation> struct OrderKernel {
    static constexpr int OPERATION = Operation;
    static constexpr bool IS_STRICT = Operation == OP_SAME || Operation == OP_NOTSAME;
    static constexpr bool IS_EQUALITY =
        IS_STRICT || Operation == OP_EQUAL || Operation == OP_NOTEQUAL;
    template<class Number> static bool test(Number a, Number b)
    {
        switch (Operation) {
        case OP_LESS:
            return a < b;
        case OP_LESSEQUAL:
            return a <= b;
        case OP_GREATER:
            return a > b;
        case OP_GREATEREQUAL:
            return a >= b;
        case OP_EQUAL:
        case OP_SAME:
            return a == b;
        default:
            return a != b;
        }
    }
};

// Calls make with the kernel of an arithmetic operator.
template<class Make> auto withArithmetic(int operation, Make make)
{
    switch (operation) {
    case OP_ADD:
        return make(AddKernel());
    case OP_SUB:
        return make(SubKernel());
    case OP_MUL:
        return make(MulKernel());
    case OP_DIV:
        return make(DivKernel());
    case OP_MOD:
        return make(ModKernel());
    case OP_SHL:
        return make(BitKernel<OP_SHL>());
    case OP_SHR:
        return make(BitKernel<OP_SHR>());
    case OP_USHR:
        return make(BitKernel<OP_USHR>());
    case OP_BITAND:
        return make(BitKernel<OP_BITAND>());
    case OP_BITOR:
        return make(BitKernel<OP_BITOR>());
    default:
        return make(BitKernel<OP_BITXOR>());
    }
}

// The result for two numbers, or a hole.
template<class Kernel> inline Value fastResult(Value a, Value b)
{
    Value result = Value::hole();
    if (a.tag == Value::INTEGER && b.tag == Value::INTEGER &&
        Kernel::integers(a.asInteger(), b.asInteger(), result))
        return result;
    if constexpr (requires { Kernel::numbers(0.0, 0.0); }) {
        if (a.isNumeric() && b.isNumeric())
            return Kernel::numbers(a.asNumber(), b.asNumber());
    }
    return Value::hole();
}

} // namespace QxScript
