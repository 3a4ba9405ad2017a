// A DXF file is a list of values, each behind a line with the code of its meaning. Code 0 begins an
// entity: a thing that is drawn, a layer, a section.
#pragma once

#include "common/Saturate.h"
#include "Curves.h"
#include "Foundation/E3GCMemory.h"

#include <charconv>
#include <cmath>
#include <span>
#include <string>
#include <string_view>
#include <vector>

template<class Number> Number ToNumber(std::string_view text)
{
    text.remove_prefix(text.starts_with('+'));
    Number number = 0;
    const char* const end = text.data() + text.size();
    const char* const rest = std::from_chars(text.data(), end, number).ptr;
    if (rest != end && *rest == ',') { // some programs write "1,5", as people do where they run
        std::string usual(text);
        usual[rest - text.data()] = '.';
        return ToNumber<Number>(usual);
    }
    return std::isfinite(double(number)) ? number : 0;
}

struct DXFVALUE {
    int code;
    std::string_view text;

    double GetNumber() const { return ToNumber<double>(text); }
};

struct ENTITY {
    std::string_view kind;
    std::span<const DXFVALUE> values;

    std::string_view GetText(int code) const
    {
        for (const auto& [its, text] : values)
            if (its == code)
                return text;
        return {};
    }

    double Get(int code, double otherwise = 0) const
    {
        const std::string_view text = GetText(code);
        return text.empty() ? otherwise : ToNumber<double>(text);
    }
    int GetInt(int code) const { return Saturate<int>(Get(code)); }
    VECTOR GetPoint(int code) const { return {Get(code), Get(code + 10), Get(code + 20)}; }
    VECTOR GetNormal() const { return VECTOR(Get(210), Get(220), Get(230, 1)).NormalizeSafe(); }

    std::vector<double> GetAll(int code) const
    {
        std::vector<double> all;
        for (const DXFVALUE& value : values)
            if (value.code == code)
                all.push_back(value.GetNumber());
        return all;
    }

    // Parts that begin with this code, such as the corners of an outline.
    std::vector<ENTITY> Split(int code) const
    {
        std::vector<ENTITY> parts;
        for (size_t i = 0; i < values.size(); ++i)
            if (values[i].code == code)
                parts.push_back({kind, values.subspan(i, 1)});
            else if (!parts.empty())
                parts.back().values = {parts.back().values.data(), &values[i] + 1};
        return parts;
    }

    PATH GetPoints(int code) const
    {
        PATH points;
        for (const ENTITY& part : Split(code))
            points.push_back(part.GetPoint(code));
        return points;
    }
};

class DXFFILE
{
public:
    explicit DXFFILE(std::string_view text);

    std::vector<ENTITY> entities;

private:
    e3_LARGEARRAY<DXFVALUE> values; // of all of them
};
