// The tree that an FBX file is, as text or packed: of that only what says where parts stand and how
// they move. It consists of views of the file's bytes.
#pragma once

#include <span>
#include <string_view>
#include <vector>

constexpr size_t FBXPROPERTYVALUE = 4; // in a property, after its name, two types and flags

struct FBXVALUE {
    char type = 0; // as packed files mark it; 0: text
    std::string_view bytes;

    double GetNumber() const;               // 0 for endless ones
    std::vector<double> GetNumbers() const; // of a packed list
};

struct FBXNODE {
    std::string_view name;
    std::vector<FBXVALUE> values;
    std::vector<FBXNODE> children;

    const FBXNODE& operator[](std::string_view child) const; // an empty one if there is none
    std::string_view GetText(size_t value) const;            // empty if there is none
    double GetNumber(size_t value) const;                    // 0 if there is none
    double GetProperty(std::string_view property, double usual) const;
    std::vector<double> GetList() const;
};

FBXNODE ReadFbx(std::span<const char> file); // as far as it is sound
