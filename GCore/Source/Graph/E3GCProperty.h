// The properties of an engine class, each written once: a row of the class's table names the
// numbered parameter, the member, how it is stored and what it may be. Setting, reading, saving,
// loading, copying, comparing and moving by keys all go by the table. To add a property, add its
// member and its row:
//
//     {{e3_PARAM_LIGHTMULTIPLIER, 704}, &LIGHT3D::multiplier, 0x1006, 1},
#pragma once

#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"
#include "Math/E3GCPoint.h"

#include <algorithm>
#include <limits>
#include <span>
#include <variant>

class e3_GENERIC;

enum e3_PROPERTYTRAIT : uint32_t {
    e3_PROPERTY_PLAIN = 0,
    e3_PROPERTY_ALWAYSSAVED = 0x1, // even with its default value
    e3_PROPERTY_NOTCOMPARED = 0x2, // objects that differ in it are equal all the same
    e3_PROPERTY_NOTCOPIED = 0x4,
    e3_PROPERTY_QUIET = 0x8, // nobody is told when it changes
    e3_PROPERTY_LONG = 0x10, // an int that has 32 bits in files, not 16
};

// A number, or the parts of a point.
struct e3_DEFAULT {
    constexpr e3_DEFAULT(float all = 0) : x(all), y(all), z(all) {}
    constexpr e3_DEFAULT(float x, float y, float z) : x(x), y(y), z(z) {}

    template<class Value> operator Value() const { return Value(x); }
    operator POINT2D() const { return {x, y}; }
    operator POINT3D() const { return {x, y, z}; }
    operator e3_STRING() const { return {}; }

    float x, y, z;
};

// A numbered parameter as keys and people know it.
struct e3_PARAMETER {
    constexpr e3_PARAMETER(int id, int name = 0, e3_VALUETYPE keys = e3_VALUE_ANY)
        : id(id), name(name), keys(keys)
    {
    }

    int id;
    int name;          // text of the language file; 0: it has none
    e3_VALUETYPE keys; // the type of the keys that move it; e3_VALUE_ANY: none do
};

// As the object has it, or for null the class that has such a parameter; number 0 when there is
// none.
e3_PARAMETER e3FindParameter(int id, e3_GENERIC* object);

template<class Owner> struct e3_PROPERTY {
    static constexpr float ANY = std::numeric_limits<float>::infinity();

    e3_PARAMETER parameter; // 0: it has none. Its keys follow from the member
    // An int or uint32_t parameter travels as the word itself, the others behind a pointer. In
    // files an int has 16 bits and a uint32_t 32.
    std::variant<float Owner::*, POINT2D Owner::*, POINT3D Owner::*, int Owner::*,
                 uint32_t Owner::*, e3_STRING Owner::*>
        member;
    uint16_t chunk = 0;          // 0: not stored. Neighbours may share one, which holds all of them
    e3_DEFAULT defaultValue = 0; // not stored
    uint32_t traits = e3_PROPERTY_PLAIN;
    float min = -ANY; // of a float
    float max = ANY;
};

template<class Owner> class e3_PROPERTYTABLE
{
public:
    using ROW = e3_PROPERTY<Owner>;

    // A row whose number or chunk is another one's doesn't compile.
    template<size_t count> constexpr e3_PROPERTYTABLE(const ROW (&rows)[count]) : rows(rows)
    {
        for (size_t i = 1; i < count; ++i)
            for (size_t k = 0; k < i; ++k) {
                const int id = rows[i].parameter.id, chunk = rows[i].chunk;
                const bool sharesChunk = chunk == rows[i - 1].chunk; // with its neighbour
                if ((id && id == rows[k].parameter.id) ||
                    (chunk && !sharesChunk && chunk == rows[k].chunk))
                    throw "the number or the chunk is taken";
            }
    }

    const ROW* Find(int id) const
    {
        const auto row =
            std::ranges::find(rows, id, [](const ROW& row) { return row.parameter.id; });
        return id && row != rows.end() ? &*row : nullptr;
    }

    e3_PARAMETER Describe(int id) const
    {
        const ROW* const row = Find(id);
        if (!row)
            return 0;
        return {id, row->parameter.name,
                std::visit([](auto member) { return KeysOf(member); }, row->member)};
    }

    // With the words of SetParam and GetParam. Set answers whether the value is another one now.
    static bool Set(Owner& object, const ROW& row, e3_WORD word)
    {
        return std::visit(
            [&](auto member) {
                auto value = object.*member;
                TakeWord(value, word);
                Limit(value, row);
                return !(object.*member == value) && (object.*member = value, true);
            },
            row.member);
    }
    static e3_WORD Get(const Owner& object, const ROW& row, e3_WORD word)
    {
        return std::visit([&](auto member) { return GiveWord(object.*member, word); }, row.member);
    }

    void Save(const Owner& object, e3_STREAM* stream) const
    {
        for (size_t first = 0, end; first < rows.size(); first = end) {
            bool isSaved = false;
            for (end = first; end < rows.size() && rows[end].chunk == rows[first].chunk; ++end)
                isSaved |=
                    rows[end].traits & e3_PROPERTY_ALWAYSSAVED || !IsDefault(object, rows[end]);
            if (!isSaved || !rows[first].chunk)
                continue;
            stream->NewChunk(rows[first].chunk);
            for (size_t i = first; i < end; ++i)
                std::visit([&](auto member) { Write(stream, object.*member, rows[i]); },
                           rows[i].member);
            stream->CloseChunk();
        }
    }

    // Before a load: what the file leaves out has its default value.
    void Reset(Owner& object) const
    {
        for (const ROW& row : rows)
            if (row.chunk)
                std::visit([&](auto member) { SetDefault(object.*member, row); }, row.member);
    }

    // What the open chunk holds; false when it belongs to no property.
    bool Load(Owner& object, int chunk, e3_STREAM* stream) const
    {
        bool isKnown = false;
        for (const ROW& row : rows) {
            if (!chunk || row.chunk != chunk)
                continue;
            isKnown = true;
            std::visit(
                [&](auto member) {
                    Read(stream, object.*member, row);
                    Limit(object.*member, row);
                },
                row.member);
        }
        return isKnown;
    }

    void Copy(Owner& to, const Owner& from) const
    {
        for (const ROW& row : rows)
            if (!(row.traits & e3_PROPERTY_NOTCOPIED))
                std::visit([&](auto member) { to.*member = from.*member; }, row.member);
    }

    bool AreEqual(const Owner& a, const Owner& b) const
    {
        return std::all_of(rows.begin(), rows.end(), [&](const ROW& row) {
            return row.traits & e3_PROPERTY_NOTCOMPARED ||
                   std::visit([&](auto member) { return a.*member == b.*member; }, row.member);
        });
    }

private:
    static e3_VALUETYPE KeysOf(float Owner::*) { return e3_VALUE_FLOAT; }
    static e3_VALUETYPE KeysOf(POINT3D Owner::*) { return e3_VALUE_POINT3D; }
    static e3_VALUETYPE KeysOf(int Owner::*) { return e3_VALUE_INT; }
    template<class Value> static e3_VALUETYPE KeysOf(Value Owner::*) { return e3_VALUE_ANY; }

    template<class Value> static void TakeWord(Value& value, e3_WORD word)
    {
        value = *reinterpret_cast<const Value*>(word);
    }
    static void TakeWord(int& value, e3_WORD word) { value = static_cast<int>(word); }
    static void TakeWord(uint32_t& value, e3_WORD word) { value = static_cast<uint32_t>(word); }

    template<class Value> static e3_WORD GiveWord(const Value& value, e3_WORD word)
    {
        return *reinterpret_cast<Value*>(word) = value, 1;
    }
    static e3_WORD GiveWord(int value, e3_WORD) { return static_cast<uint32_t>(value); }
    static e3_WORD GiveWord(uint32_t value, e3_WORD) { return value; }

    static void Write(e3_STREAM* stream, float value, const ROW&) { stream->WriteFloat(value); }
    static void Write(e3_STREAM* stream, const POINT2D& value, const ROW&)
    {
        stream->WriteFloat(value.x);
        stream->WriteFloat(value.y);
    }
    static void Write(e3_STREAM* stream, const POINT3D& value, const ROW&)
    {
        value.Save(stream, 0);
    }
    static void Write(e3_STREAM* stream, int value, const ROW& row)
    {
        if (row.traits & e3_PROPERTY_LONG)
            stream->WriteLong(static_cast<uint32_t>(value));
        else
            stream->WriteWord(static_cast<uint16_t>(value));
    }
    static void Write(e3_STREAM* stream, uint32_t value, const ROW&) { stream->WriteLong(value); }
    static void Write(e3_STREAM* stream, const e3_STRING& value, const ROW&)
    {
        value.Save(stream, 0);
    }

    static void Read(e3_STREAM* stream, float& value, const ROW&) { value = stream->ReadFloat(); }
    static void Read(e3_STREAM* stream, POINT2D& value, const ROW&)
    {
        value.x = stream->ReadFloat();
        value.y = stream->ReadFloat();
    }
    static void Read(e3_STREAM* stream, POINT3D& value, const ROW&) { value.Load(stream); }
    static void Read(e3_STREAM* stream, int& value, const ROW& row)
    {
        value = row.traits & e3_PROPERTY_LONG ? static_cast<int>(stream->ReadLong())
                                              : stream->ReadWord();
    }
    static void Read(e3_STREAM* stream, uint32_t& value, const ROW&) { value = stream->ReadLong(); }
    static void Read(e3_STREAM* stream, e3_STRING& value, const ROW&) { value.Load(stream); }

    static void Limit(float& value, const ROW& row) { value = std::clamp(value, row.min, row.max); }
    template<class Value> static void Limit(Value&, const ROW&) {}

    template<class Value> static void SetDefault(Value& value, const ROW& row)
    {
        value = static_cast<Value>(row.defaultValue);
    }
    static bool IsDefault(const Owner& object, const ROW& row)
    {
        return std::visit(
            [&](auto member) {
                auto value = object.*member;
                SetDefault(value, row);
                return object.*member == value;
            },
            row.member);
    }

    std::span<const ROW> rows;
};
