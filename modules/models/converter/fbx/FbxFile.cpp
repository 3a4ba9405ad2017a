#include "FbxFile.h"

#include <algorithm>
#include <assimp/DefaultLogger.hpp>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <zlib.h>

namespace
{

// All else is skipped, above all the meshes.
constexpr std::string_view USED[] = {
    "AnimationCurve", "AnimationCurveNode", "AnimationStack", "Connections",      "Definitions",
    "Deformer",       "FullWeights",        "KeyAttrFlags",   "KeyAttrDataFloat", "KeyAttrRefCount",
    "KeyTime",        "KeyValueFloat",      "Model",          "ObjectType",       "Objects",
    "Properties70",   "PropertyTemplate",   "AnimationLayer"};

bool IsUsed(std::string_view name) { return std::ranges::find(USED, name) != std::end(USED); }

template<class Number> Number Get(std::string_view bytes, size_t place = 0)
{
    Number number = 0;
    if (place <= bytes.size() && bytes.size() - place >= sizeof number)
        memcpy(&number, bytes.data() + place, sizeof number);
    return number;
}

size_t SizeOf(char type)
{
    switch (type) {
    case 'B':
    case 'C':
        return 1;
    case 'Y':
        return 2;
    case 'F':
    case 'I':
        return 4;
    default:
        return 8;
    }
}

// --- Packed files

constexpr std::string_view MARK("Kaydara FBX Binary  \0\x1A\0", 23);

class PACKED
{
public:
    explicit PACKED(std::string_view file)
        : file(file), next(MARK.size()), isWide(Take<uint32_t>() >= 7500)
    {
    }

    void ReadNodes(std::vector<FBXNODE>& nodes, size_t end)
    {
        while (next < end) {
            const size_t nodeEnd = TakeSize(), count = TakeSize();
            TakeSize(); // of the values
            FBXNODE node;
            node.name = TakeBytes(Take<uint8_t>());
            if (nodeEnd <= next || nodeEnd > end) // the last one is empty
                return;
            while (node.values.size() < count && next < nodeEnd)
                node.values.push_back(TakeValue());
            if (IsUsed(node.name))
                ReadNodes(node.children, nodeEnd);
            next = nodeEnd;
            nodes.push_back(std::move(node));
        }
    }

private:
    std::string_view TakeBytes(size_t size)
    {
        const std::string_view bytes = file.substr(std::min(next, file.size()), size);
        next += bytes.size();
        return bytes;
    }

    template<class Number> Number Take() { return Get<Number>(TakeBytes(sizeof(Number))); }
    size_t TakeSize() { return isWide ? Take<uint64_t>() : Take<uint32_t>(); }

    FBXVALUE TakeValue()
    {
        const char type = Take<char>();
        if (type == 'S' || type == 'R')
            return {type, TakeBytes(Take<uint32_t>())};
        if (type >= 'a') // a list: how many, whether and how far it is squeezed
            return {type, TakeBytes(12 + size_t(Get<uint32_t>(file, next + 8)))};
        return {type, TakeBytes(SizeOf(type))};
    }

    std::string_view file;
    size_t next;
    bool isWide;
};

// --- Text

class TEXT
{
public:
    explicit TEXT(std::string_view file) : file(file) {}

    // A node is a name with a colon, then values, then perhaps more nodes in braces.
    void ReadNodes(std::vector<FBXNODE>& nodes)
    {
        for (FBXNODE* node = nullptr;;) {
            const std::string_view word = Take();
            if (word.empty() || word == "}")
                return;
            if (word == "{" && node && IsUsed(node->name))
                ReadNodes(node->children);
            else if (word == "{")
                Skip();
            else if (next < file.size() && file[next] == ':' && word[0] != '"')
                node = &nodes.emplace_back(FBXNODE{word, {}, {}});
            else if (node)
                node->values.push_back({0, word[0] == '"' ? word.substr(1) : word});
        }
    }

private:
    void Skip() // to behind the brace that closes
    {
        for (int open = 1; open && next < file.size(); ++next)
            if (file[next] == '"')
                next = std::min(file.find('"', next + 1), file.size());
            else
                open += (file[next] == '{') - (file[next] == '}');
    }

    // Texts have their first quotation mark.
    std::string_view Take()
    {
        constexpr std::string_view GAPS = " \t\r\n,:";
        for (;;) {
            next = std::min(file.find_first_not_of(GAPS, next), file.size());
            if (next == file.size())
                return {};
            if (file[next] != ';') // else it is a remark
                break;
            next = std::min(file.find('\n', next), file.size());
        }
        const size_t start = next;
        if (file[start] == '"') {
            const size_t end = std::min(file.find('"', start + 1), file.size());
            next = std::min(end + 1, file.size());
            return file.substr(start, end - start);
        }
        next = file[start] == '{' || file[start] == '}'
                   ? start + 1
                   : std::min(file.find_first_of(" \t\r\n,:;{}", start), file.size());
        return file.substr(start, next - start);
    }

    std::string_view file;
    size_t next = 0;
};

} // namespace

double FBXVALUE::GetNumber() const
{
    double number = 0;
    switch (type) {
    case 0:
        std::from_chars(bytes.data(), bytes.data() + bytes.size(), number);
        break;
    case 'B':
    case 'C':
        return Get<int8_t>(bytes);
    case 'Y':
        return Get<int16_t>(bytes);
    case 'F':
        number = Get<float>(bytes);
        break;
    case 'I':
        return Get<int32_t>(bytes);
    case 'L':
        return double(Get<int64_t>(bytes));
    default:
        number = Get<double>(bytes);
    }
    return std::isfinite(number) ? number : 0;
}

std::vector<double> FBXVALUE::GetNumbers() const
{
    constexpr uint64_t MOSTSQUEEZED = 1032; // by zlib
    const char element = char(type - 'a' + 'A');
    const std::string_view data = bytes.substr(std::min<size_t>(bytes.size(), 12));
    const uint64_t size = uint64_t(Get<uint32_t>(bytes)) * SizeOf(element);
    const bool isPacked = Get<uint32_t>(bytes, 4);
    std::vector<char> list(size <= data.size() * (isPacked ? MOSTSQUEEZED : 1) ? size : 0);
    uLongf length = list.size();
    if (!isPacked)
        std::copy_n(data.begin(), length, list.begin());
    else if (uncompress(reinterpret_cast<Bytef*>(list.data()), &length,
                        reinterpret_cast<const Bytef*>(data.data()), data.size()) != Z_OK)
        list.clear();
    if (list.size() < size)
        Assimp::DefaultLogger::get()->error("damaged list"); // where other damage is told, too
    std::vector<double> numbers;
    for (size_t i = 0; i < list.size(); i += SizeOf(element))
        numbers.push_back(FBXVALUE{element, {&list[i], SizeOf(element)}}.GetNumber());
    return numbers;
}

const FBXNODE& FBXNODE::operator[](std::string_view child) const
{
    static const FBXNODE NONE;
    const auto found = std::ranges::find(children, child, &FBXNODE::name);
    return found == children.end() ? NONE : *found;
}

std::string_view FBXNODE::GetText(size_t value) const
{
    return value < values.size() ? values[value].bytes : std::string_view();
}

double FBXNODE::GetNumber(size_t value) const
{
    return value < values.size() ? values[value].GetNumber() : 0;
}

double FBXNODE::GetProperty(std::string_view property, double usual) const
{
    for (const FBXNODE& its : (*this)["Properties70"].children)
        if (its.GetText(0) == property)
            return its.GetNumber(FBXPROPERTYVALUE);
    return usual;
}

std::vector<double> FBXNODE::GetList() const
{
    if (!values.empty() && values[0].type >= 'a')
        return values[0].GetNumbers();
    std::vector<double> numbers;
    for (const FBXVALUE& value : (*this)["a"].values) // as text has them
        numbers.push_back(value.GetNumber());
    return numbers;
}

FBXNODE ReadFbx(std::span<const char> file)
{
    const std::string_view bytes(file.data(), file.size());
    FBXNODE top;
    if (bytes.starts_with(MARK))
        PACKED(bytes).ReadNodes(top.children, bytes.size());
    else
        TEXT(bytes).ReadNodes(top.children);
    return top;
}
