// An engine for tests, and scripts whose outcome is one text.
#pragma once

#include "scripting/QxScript.h"

#include <gtest/gtest.h>
#include <memory>
#include <ostream>
#include <string>

// A row of a table of scripts.
struct Case {
    const char* script;
    const char* outcome;
};

class Scripts : public testing::Test
{
protected:
    // The value of the last expression, or the error as "code message".
    std::string run(const std::string& text)
    {
        QxCore::Variant result;
        engine->clearError();
        if (engine->eval(QxCore::String(text.c_str(), nullptr), &result, 0, 0, nullptr, nullptr, 0))
            return narrow(result.toString());
        return outcome();
    }

    void expect(std::initializer_list<Case> rows)
    {
        for (const Case& row : rows)
            EXPECT_EQ(run(row.script), row.outcome) << row.script;
    }

    std::string outcome() const
    {
        const QxScript::RuntimeError& error = engine->getErrorInfo();
        return error.code ? std::to_string(error.code) + " " + narrow(error.message) : "";
    }

    static std::string narrow(const QxCore::String& text) { return text.encode(nullptr); }

    std::unique_ptr<QxScript::Engine> engine{QxScript::Engine::createEngine()};
};

inline void PrintTo(const Case& row, std::ostream* out) { *out << row.script; }
