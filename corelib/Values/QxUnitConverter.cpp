/*
 * Keeps one list that pairs conversions with the converters that can do them, and answers requests
 * by searching it. The static methods hold LOCK_FACTORIES while they use the list, also during
 * calls into converters. Most reach it through getTable, which installs the standard converters on
 * first use. QxUnitConverterSetup must have created the list before any of that and deletes it at
 * the end. The order of registration matters, as some searches take the first match and others the
 * last.
 */
#include "Values/QxUnitConverter.h"

#include "Base/QxErrorCode.h"
#include "Base/QxInitTerm.h"
#include "Base/QxLock.h"
#include "Text/QxString.h"
#include "Values/QxUnitValue.h"
#include "Values/QxVariant.h"

#include <vector>

namespace QxCore
{
namespace
{

struct Entry {
    ConversionTuple tuple;
    InterfacePtr<const UnitConverter> converter;

    // An entry whose target is UNIT_ANY is asked about all types, whatever its source.
    bool concerns(unsigned type) const
    {
        return tuple.from == type || tuple.to == type || tuple.to == UNIT_ANY;
    }
};

struct ConverterList : Root {
    std::vector<Entry> entries;
    InterfacePtr<const UnitConverter> fallback;
    bool installed = false;
};

// Null outside the span between the two calls of QxUnitConverterSetup, and used without a check.
ConverterList* table = nullptr;

bool isWildcard(unsigned type) { return type == UNIT_NONE || type == UNIT_ANY; }

ConverterList& getTable()
{
    if (!table->installed) {
        // Set before installing, so that a call of getTable from within install doesn't start it
        // again.
        table->installed = true;
        StdUnitConverters::install();
    }
    return *table;
}

const UnitConverter* orElse(const UnitConverter* first, const UnitConverter* second)
{
    return first ? first : second;
}

} // namespace

int UnitConverterTable::add(const ConversionTuple** tuples, unsigned count,
                            const UnitConverter& converter)
{
    const Locked hold(LOCK_FACTORIES);
    ConverterList& list = getTable();
    // A first pass checks all tuples before anything is stored, which makes it all or none. A
    // source of UNIT_ANY needs the same target, and a base must be a real unit.
    for (unsigned i = 0; i < count; ++i) {
        const ConversionTuple& tuple = *tuples[i];
        if ((tuple.from == UNIT_ANY && tuple.to != UNIT_ANY) ||
            (tuple.base && isWildcard(tuple.to)))
            return ERR_SYNTAX;
    }
    const InterfacePtr<const UnitConverter> holder(&converter);
    for (unsigned i = 0; i < count; ++i) {
        // There is one fallback, so a later one replaces it.
        if (tuples[i]->from == UNIT_ANY)
            list.fallback = holder;
        else
            list.entries.push_back({*tuples[i], holder});
    }
    return 0;
}

int UnitConverterTable::convert(const UnitValue& value, unsigned to, double& result, Error* error)
{
    const unsigned from = value.type;
    // Without a unit on one side, the number passes unchanged.
    if (from == to || from == UNIT_NONE || to == UNIT_NONE) {
        result = value.value;
        return 0;
    }
    if (from == UNIT_ANY || to == UNIT_ANY)
        return ERR_CANNOTCONVERT;
    const Locked hold(LOCK_FACTORIES);
    const ConverterList& list = getTable();
    const UnitConverter* direct = nullptr;
    const UnitConverter* anyFrom = nullptr;
    const UnitConverter* anyTo = nullptr;
    const Entry* fromBase = nullptr;
    const Entry* toBase = nullptr;
    for (const Entry& entry : list.entries) {
        const ConversionTuple& tuple = entry.tuple;
        // A tuple serves both directions, so its converter must handle either. The last match wins
        // here, while the searches below keep their first.
        if ((tuple.from == from && tuple.to == to) || (tuple.from == to && tuple.to == from))
            direct = entry.converter.get();
        if (tuple.base && tuple.from == from && !fromBase)
            fromBase = &entry;
        if (tuple.base && tuple.from == to && !toBase)
            toBase = &entry;
        if (tuple.to == UNIT_ANY && tuple.from == from)
            anyFrom = orElse(anyFrom, entry.converter.get());
        if (tuple.to == UNIT_ANY && tuple.from == to)
            anyTo = orElse(anyTo, entry.converter.get());
    }
    // Goes through the common base when no entry links the two units. With the metre as base, 2
    // inches become 0.0508 and then about 0.1667 feet. Units with different bases fail at once,
    // without asking the fallback.
    if (!direct && fromBase && toBase) {
        const unsigned base = fromBase->tuple.to;
        if (base != toBase->tuple.to)
            return ERR_CANNOTCONVERT;
        double number;
        const int code = fromBase->converter->convertValue(from, value.value, base, number, error);
        // After a failed first step number may be unset, so the second step is skipped.
        return code ? code : toBase->converter->convertValue(base, number, to, result, error);
    }
    // Preference: a direct entry, one from the source to anything, one from the target to
    // anything, then the fallback.
    const UnitConverter* const converter =
        orElse(orElse(direct, anyFrom), orElse(anyTo, list.fallback.get()));
    return converter ? converter->convertValue(from, value.value, to, result, error)
                     : static_cast<int>(ERR_CANNOTCONVERT);
}

int UnitConverterTable::convert(const UnitValue& value, unsigned to, UnitValue& result,
                                Error* error)
{
    // A local number leaves result untouched on failure and lets value and result be the same
    // object.
    double number;
    const int code = convert(value, to, number, error);
    if (!code) {
        result.type = to;
        result.value = number;
    }
    return code;
}

int UnitConverterTable::findBase(unsigned type, unsigned& base)
{
    if (isWildcard(type))
        return ERR_CANNOTCONVERT;
    const Locked hold(LOCK_FACTORIES);
    int code = ERR_CANNOTCONVERT;
    for (const Entry& entry : getTable().entries) {
        // A base unit counts as its own base, so convertToBase then returns its number unchanged.
        // With several matches the last one stands.
        if (entry.tuple.base && (entry.tuple.from == type || entry.tuple.to == type)) {
            base = entry.tuple.to;
            code = 0;
        }
    }
    return code;
}

int UnitConverterTable::convertToBase(const UnitValue& value, UnitValue& result, Error* error)
{
    unsigned base;
    const int code = findBase(value.type, base);
    return code ? code : convert(value, base, result, error);
}

bool UnitConverterTable::getUnitExpr(const UnitValue& value, String& text)
{
    if (isWildcard(value.type))
        text.print(value.type == UNIT_ANY ? "%f <any type>" : "%f <no type>", value.value);
    // UNIT_ANY answers false although text was written; UNIT_NONE goes on to the converters.
    if (value.type == UNIT_ANY)
        return false;
    const Locked hold(LOCK_FACTORIES);
    const ConverterList& list = getTable();
    bool found = false;
    for (const Entry& entry : list.entries) {
        // Converters answer 0 for success, hence the negation. There is no early exit, so a later
        // converter may write text again.
        if (entry.concerns(value.type))
            found |= !entry.converter->getUnitExpr(value.type, value.value, text);
    }
    return found || (list.fallback && !list.fallback->getUnitExpr(value.type, value.value, text));
}

int UnitConverterTable::getTypeID(const String& name, unsigned& type)
{
    const Locked hold(LOCK_FACTORIES);
    const ConverterList& list = getTable();
    for (const Entry& entry : list.entries) {
        // The first converter that knows the name decides, and the fallback comes after all of
        // them.
        if (!entry.converter->getTypeID(name, type))
            return 0;
    }
    return list.fallback ? list.fallback->getTypeID(name, type)
                         : static_cast<int>(ERR_CANNOTCONVERT);
}

int UnitConverterTable::getTypeName(unsigned type, int form, String& name)
{
    if (isWildcard(type))
        return ERR_CANNOTCONVERT;
    const Locked hold(LOCK_FACTORIES);
    const ConverterList& list = getTable();
    int code = ERR_CANNOTCONVERT;
    for (const Entry& entry : list.entries) {
        if (entry.concerns(type))
            code = entry.converter->getTypeName(type, form, name);
    }
    // The fallback is asked only for ERR_CANNOTCONVERT; other codes go back to the caller.
    return code == ERR_CANNOTCONVERT && list.fallback ? list.fallback->getTypeName(type, form, name)
                                                      : code;
}

// A number, the name of a unit, and maybe another number.
int UnitConverterTable::parse(const String& text, UnitValue& result)
{
    String unit;
    const double number = Variant::scanDouble(text, Variant::SCAN_ANY, &unit);
    int digit = 0;
    // If the scan leaves "ft 6", digit stops at 3, trailing becomes 6 and the unit is "ft".
    // Without a digit, trailing is 0.
    while (digit < unit.length() && (unit[digit] < '0' || unit[digit] > '9'))
        ++digit;
    const double trailing =
        digit < unit.length() ? Variant::scanDouble(unit.substr(digit), Variant::SCAN_ANY, nullptr)
                              : 0;
    unit.adjust(digit);
    unit.strip();
    const Locked hold(LOCK_FACTORIES);
    // Stands when the list is empty; otherwise the caller gets the code of the last converter
    // asked. The fallback takes no part.
    int code = ERR_CANNOTCONVERT;
    for (const Entry& entry : getTable().entries) {
        unsigned type;
        double value;
        code = entry.converter->parse(unit, number, trailing, type, value);
        if (!code) {
            result.type = type;
            result.value = value;
            break;
        }
    }
    return code;
}

void UnitConverterTable::erase()
{
    const Locked hold(LOCK_FACTORIES);
    // Uses table directly, as getTable might install the standard converters just to drop them.
    table->entries.clear();
    table->fallback = nullptr;
    // Keeps the next getTable from bringing the standard converters back.
    table->installed = true;
}

} // namespace QxCore

void QxUnitConverterSetup(bool start)
{
    if (start) {
        // A new list has installed false, so the standard converters come back after a restart.
        QxCore::table = new QxCore::ConverterList;
    } else {
        delete QxCore::table;
        QxCore::table = nullptr;
    }
}
