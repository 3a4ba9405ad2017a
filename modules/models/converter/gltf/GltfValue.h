// A value in the text of a glTF file, which may also lack it: then it has the value that the format
// gives it. One that can't be right throws the reason, for people.
#pragma once

#include "Model.h"

#include <array>
#include <optional>
#include <simdjson.h>
#include <string_view>
#include <vector>

class GLTFVALUE
{
public:
    GLTFVALUE() = default;
    GLTFVALUE(std::string_view name, simdjson::dom::element value);

    explicit operator bool() const { return element.has_value(); }
    std::string_view GetName() const { return name; }

    GLTFVALUE operator[](std::string_view member) const;
    bool HasMembers() const;                 // as an object, not as a list
    std::vector<GLTFVALUE> GetItems() const; // of either

    bool GetFlag() const;
    double GetNumber(double otherwise) const;
    uint64_t GetSize(uint64_t otherwise = 0) const;
    uint32_t GetIndex(uint32_t otherwise = MODEL_NONE) const;
    std::string_view GetText(std::string_view otherwise = {}) const;

    template<size_t Size, class Number = float>
    std::array<Number, Size> GetNumbers(std::array<Number, Size> numbers) const
    {
        const std::vector<GLTFVALUE> items = GetItems();
        if (element && items.size() != Size)
            Refuse();
        for (size_t i = 0; i < items.size(); ++i)
            numbers[i] = Number(items[i].GetNumber(0));
        return numbers;
    }

private:
    template<class Wanted> std::optional<Wanted> As() const;
    [[noreturn]] void Refuse() const;

    std::string_view name;
    std::optional<simdjson::dom::element> element;
};
