// A glTF 2 file: its text as a tree of values, and the numbers in its buffers. What is missing or
// can't be right throws the reason, for people.
#pragma once

#include "Foundation/E3GCMemory.h"
#include "GltfValue.h"

#include <map>
#include <span>
#include <string_view>
#include <vector>

class ModelFiles;

enum GLTFTYPE : uint64_t {
    GLTF_INT8 = 5120,
    GLTF_UINT8 = 5121,
    GLTF_INT16 = 5122,
    GLTF_UINT16 = 5123,
    GLTF_UINT32 = 5125,
    GLTF_FLOAT32 = 5126,
};

class GLTFFILE
{
public:
    GLTFFILE(std::span<const char> bytes, ModelFiles& files);

    // There everything has names instead of numbers: another format.
    bool IsVersion1() const;

    GLTFVALUE operator[](std::string_view member) const { return root[member]; }
    const std::vector<GLTFVALUE>& GetList(std::string_view name) const { return lists.at(name); }
    const GLTFVALUE& At(std::string_view list, uint32_t index) const;

    std::span<const char> GetView(uint32_t number) const; // a piece of a buffer

    // --- Elements that consist of numbers, by their accessor

    // The accessors of packed parts are empty before that.
    void Unpack(const GLTFVALUE& primitive);

    uint32_t CountElements(uint32_t accessor) const { return uint32_t(Find(accessor).count); }

    // Fills them with the elements that are named, one each. Numbers that these lack are 0, but the
    // fourth is 1.
    template<class Element>
    void ReadInto(std::span<Element> to, uint32_t accessor, std::span<const uint32_t> which) const
    {
        constexpr size_t WIDTH = sizeof(Element) / sizeof(float);
        Read(std::span(reinterpret_cast<float*>(to.data()), to.size() * WIDTH), WIDTH, accessor,
             which);
    }

    // The numbers of the elements that are named, so many each; of all when none is.
    template<class Number>
    e3_LARGEARRAY<Number> ReadAll(uint32_t accessor, size_t width = 1,
                                  std::span<const uint32_t> which = {}) const
    {
        e3_LARGEARRAY<Number> all((which.empty() ? CountElements(accessor) : which.size()) * width);
        Read(std::span(all), width, accessor, which);
        return all;
    }

private:
    void Parse(std::span<const char> text);
    std::span<const char> GetBytes(const GLTFVALUE& place) const;
    std::span<const char> UnpackView(const GLTFVALUE& packed) const;

    struct NUMBERS {
        uint64_t type = GLTF_FLOAT32;
        size_t width = 1; // numbers of an element
        size_t count = 0; // elements
        bool isNormalized = false;
        std::span<const char> bytes; // empty: all are 0
        size_t step = 0;             // from one element to the next
    };

    NUMBERS Find(uint32_t accessor) const;
    NUMBERS Locate(NUMBERS numbers, const GLTFVALUE& place) const;
    template<class Number>
    void Read(std::span<Number> to, size_t width, uint32_t accessor,
              std::span<const uint32_t> which) const;

    simdjson::dom::parser parser; // has all names and texts
    GLTFVALUE root;
    std::map<std::string_view, std::vector<GLTFVALUE>> lists; // such as all nodes
    std::vector<std::span<const char>> buffers;
    std::map<uint32_t, std::span<const char>> views; // that were packed
    std::map<uint32_t, NUMBERS> unpacked;            // by accessor
};
