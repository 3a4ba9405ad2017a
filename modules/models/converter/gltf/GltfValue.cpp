#include "GltfValue.h"

#include <stdexcept>
#include <string>

GLTFVALUE::GLTFVALUE(std::string_view name, simdjson::dom::element value) : name(name)
{
    if (!value.is_null())
        element = value;
}

void GLTFVALUE::Refuse() const
{
    throw std::runtime_error("its \"" + std::string(name) + "\" is wrong");
}

template<class Wanted> std::optional<Wanted> GLTFVALUE::As() const
{
    if (!element)
        return {};
    Wanted value;
    if (element->get(value))
        Refuse();
    return value;
}

GLTFVALUE GLTFVALUE::operator[](std::string_view member) const
{
    const auto object = As<simdjson::dom::object>();
    simdjson::dom::element value;
    return object && !object->at_key(member).get(value) ? GLTFVALUE(member, value) : GLTFVALUE();
}

std::vector<GLTFVALUE> GLTFVALUE::GetItems() const
{
    std::vector<GLTFVALUE> items;
    if (simdjson::dom::object object; element && !element->get(object)) {
        for (const auto& [member, value] : object)
            items.push_back({member, value});
    } else if (const auto list = As<simdjson::dom::array>()) {
        for (const simdjson::dom::element value : *list)
            items.push_back({name, value});
    }
    return items;
}

bool GLTFVALUE::HasMembers() const { return element && element->is_object(); }

bool GLTFVALUE::GetFlag() const { return As<bool>().value_or(false); }

double GLTFVALUE::GetNumber(double otherwise) const { return As<double>().value_or(otherwise); }

uint64_t GLTFVALUE::GetSize(uint64_t otherwise) const
{
    constexpr double MOST = uint64_t(1) << 53; // from here on doubles have gaps
    const double size = GetNumber(double(otherwise));
    if (!(size >= 0 && size <= MOST))
        Refuse();
    return uint64_t(size);
}

uint32_t GLTFVALUE::GetIndex(uint32_t otherwise) const
{
    const uint64_t index = GetSize(otherwise);
    if (index > MODEL_NONE)
        Refuse();
    return uint32_t(index);
}

std::string_view GLTFVALUE::GetText(std::string_view otherwise) const
{
    // Babylon.js' exporter for Maya writes some words as numbers, for which As would refuse the
    // file.
    std::string_view text;
    return element && !element->get(text) ? text : otherwise;
}
