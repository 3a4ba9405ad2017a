// An XML file of X3D. Its nodes have fields, which are attributes, and can stand for others.
#pragma once

#include "Model.h"

#include <assimp/types.h>
#include <charconv>
#include <cstring>
#include <list>
#include <map>
#include <pugixml.hpp>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

// White space and commas may lie between the numbers.
template<class Number> std::vector<Number> ReadNumbers(const pugi::xml_attribute& field)
{
    std::vector<Number> numbers;
    const char* next = field.value();
    const char* const end = next + strlen(next);
    for (Number number = 0;; number = 0) {
        next += strspn(next, " \t\r\n,+");
        const char* const start = next;
        next = std::from_chars(start, end, number).ptr;
        if (next == start)
            return numbers;
        numbers.push_back(number);
    }
}

inline std::vector<POINT3D> ReadPoints(const pugi::xml_attribute& field)
{
    const std::vector<float> numbers = ReadNumbers<float>(field);
    std::vector<POINT3D> points(numbers.size() / 3);
    for (size_t i = 0; i < points.size(); ++i)
        points[i] = {numbers[3 * i], numbers[3 * i + 1], numbers[3 * i + 2]};
    return points;
}

inline std::vector<POINT2D> ReadPlaces(const pugi::xml_attribute& field)
{
    const std::vector<float> numbers = ReadNumbers<float>(field);
    std::vector<POINT2D> places(numbers.size() / 2);
    for (size_t i = 0; i < places.size(); ++i)
        places[i] = {numbers[2 * i], numbers[2 * i + 1]};
    return places;
}

inline POINT3D ReadPoint(const pugi::xml_attribute& field, const POINT3D& otherwise)
{
    const std::vector<POINT3D> points = ReadPoints(field);
    return points.empty() ? otherwise : points[0];
}

inline POINT2D ReadPlace(const pugi::xml_attribute& field, const POINT2D& otherwise)
{
    const std::vector<POINT2D> places = ReadPlaces(field);
    return places.empty() ? otherwise : places[0];
}

inline std::vector<aiMatrix4x4> ReadTurns(const pugi::xml_attribute& field)
{
    const std::vector<float> numbers = ReadNumbers<float>(field);
    std::vector<aiMatrix4x4> turns(numbers.size() / 4);
    for (size_t i = 0; i < turns.size(); ++i) {
        aiVector3D axis(numbers[4 * i], numbers[4 * i + 1], numbers[4 * i + 2]);
        if (axis.SquareLength() > 0)
            aiMatrix4x4::Rotation(numbers[4 * i + 3], axis.Normalize(), turns[i]);
    }
    return turns;
}

class X3DFILE
{
public:
    X3DFILE(pugi::xml_document&& from, std::string folder)
        : folder(std::move(folder)), document(std::move(from))
    {
        for (const pugi::xpath_node& node : document.select_nodes("//*[@DEF]"))
            names.emplace(node.node().attribute("DEF").value(), node.node());
    }

    pugi::xml_node GetRoot() const { return document.document_element(); }

    // What the node stands for; itself, mostly. Some programs use names that they never gave.
    pugi::xml_node Follow(const pugi::xml_node& node) const
    {
        const pugi::xml_attribute name = node.attribute("USE");
        const auto found = name ? names.find(name.value()) : names.end();
        return !name ? node : found == names.end() ? pugi::xml_node() : found->second;
    }

    pugi::xml_node Child(const pugi::xml_node& node, const char* name) const
    {
        return Follow(node.child(name));
    }

    // The list in a child. It stays until ForgetLists, or with the file when it has a name: then
    // many nodes may share it.
    template<class Element>
    std::span<const Element> GetList(const pugi::xml_node& node, const char* child,
                                     const char* field) const
    {
        const pugi::xml_node from = Child(node, child);
        std::vector<float>& numbers = GetNumbers(from);
        if (numbers.empty())
            numbers = ReadNumbers<float>(from.attribute(field));
        return View<Element>(numbers);
    }

    std::span<const MODELCOLOR> GetColors(const pugi::xml_node& node) const
    {
        const pugi::xml_node from = Child(node, "Color");
        if (!from)
            return GetList<MODELCOLOR>(node, "ColorRGBA", "color");
        std::vector<float>& numbers = GetNumbers(from);
        if (numbers.empty())
            for (const POINT3D& color : ReadPoints(from.attribute("color")))
                numbers.insert(numbers.end(), {color.x, color.y, color.z, 1});
        return View<MODELCOLOR>(numbers);
    }

    void ForgetLists() const { lists.clear(); }

    const std::string folder; // where it lies; empty for the model itself

private:
    std::vector<float>& GetNumbers(const pugi::xml_node& list) const
    {
        return list.attribute("DEF") ? shared[list] : lists.emplace_back();
    }

    template<class Element> static std::span<const Element> View(const std::vector<float>& numbers)
    {
        return {reinterpret_cast<const Element*>(numbers.data()),
                numbers.size() * sizeof(float) / sizeof(Element)};
    }

    pugi::xml_document document;
    std::unordered_map<std::string_view, pugi::xml_node> names;
    mutable std::map<pugi::xml_node, std::vector<float>> shared;
    mutable std::list<std::vector<float>> lists;
};
