// STEP files are lists of numbered entities, which name each other: "#12=IFCWALL('a',$,(1,2),#5);".
// Values stay views of the file: "$" is one that is left open.
#pragma once

#include <charconv>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// What isn't there is empty.
struct STEPVALUES : std::vector<std::string_view> {
    explicit STEPVALUES(std::string_view list); // without its brackets
    std::string_view operator[](size_t i) const { return i < size() ? begin()[i] : ""; }
};

struct STEPENTITY {
    uint64_t number = 0;
    std::string_view kind; // such as "IFCWALL"; empty: there is no such entity
    std::string_view text; // its values, without the brackets

    STEPVALUES Split() const { return STEPVALUES(text); }
};

STEPVALUES SplitStepList(std::string_view list); // "(1,2)"

class STEPFILE
{
public:
    explicit STEPFILE(std::string_view text);

    const STEPENTITY& Get(std::string_view reference) const;
    std::vector<const STEPENTITY*> GetAll(std::string_view references) const; // those that exist

    std::vector<STEPENTITY> entities; // by their numbers
    bool isCut = false;               // the file ends too early
    bool isDamaged = false;           // some entities can't be read
};

// All numbers of a list and of the lists in it, one after the other.
template<class Number> std::vector<Number> GetStepNumbers(std::string_view list)
{
    std::vector<Number> numbers;
    for (const char *at = list.data(), *end = at + list.size(); at < end;) {
        if ((*at < '0' || *at > '9') && *at != '-' && *at != '.') {
            ++at;
            continue;
        }
        Number number = 0;
        const char* const next = std::from_chars(at, end, number).ptr;
        numbers.push_back(number);
        at = next + (next == at);
    }
    return numbers;
}

// The first of them, also of "IFCLENGTHMEASURE(0.3)".
double GetStepNumber(std::string_view value, double otherwise = 0);

std::string GetStepText(std::string_view value); // in UTF-8
