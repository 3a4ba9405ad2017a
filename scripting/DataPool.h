// The symbol pool: turns every text that names something into an id, once and for all engines.
// Equal texts have equal ids. Entries are never removed, so an id is good until the library stops.
//
// Whole numbers from 0 to SYMBOL_INDEXMASK lie in the id itself, also when they come as texts: "7"
// and 7 are one id, "07" is another. Single characters lie in the id as well where the scanner
// makes one; add("x") makes an entry.
#pragma once

#include "Base/QxRoot.h"
#include "scripting/SymbolID.h"
#include "Text/QxString.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace QxCore
{
class Variant;
}

namespace QxScript
{

// The texts, and a hash table that finds them again.
class DataPoolData : public QxCore::Root
{
public:
    DataPoolData();

    // The entry's number, or -1; then setAfterFind may add the same text.
    int find(const unsigned short* text, int length);
    int setAfterFind(const unsigned short* text, int length);
    int set(const char* text); // a new number even for a text that is there already

    QxCore::String get(int number) const; // empty when there is no such entry
    int count() const { return static_cast<int>(texts.size()); }

private:
    static uint32_t hashOf(const unsigned short* text, int length);
    bool isText(int number, const unsigned short* text, int length) const;
    void grow();

    std::vector<QxCore::String> texts;
    std::vector<int> table; // numbers by hash; -1 where there is none
    size_t position = 0;    // where the last search ended
};

class DataPool;
extern DataPool* gWqPool;

class DataPool : public QxCore::Root
{
public:
    static DataPool& get() { return *gWqPool; }

    DataPool();

    int add(const unsigned short* text);
    int add(const char* text); // bytes are widened
    int add(const QxCore::String& text) { return add(text.units(), text.length()); }
    int add(unsigned value);
    int add(double value);
    int add(const QxCore::Variant& value); // what isn't a number goes by its text

    QxCore::String getSymbol(int id) const;
    // Numbers and single characters as such, and the words null, true and false as their values.
    void getValue(int id, QxCore::Variant& value) const;
    double getNumber(int id) const;
    bool isNumber(int id) const;

    // Whether the id is that of a whole number with 32 bits, "-0" included.
    bool isInteger(int id) const { return isWhole(id, 0x7FFFFFFF); }
    bool isUInteger(int id) const { return isWhole(id, 0xFFFFFFFF); }
    int getInteger(int id) const;
    unsigned getUInteger(int id) const { return static_cast<unsigned>(getInteger(id)); }

    // Whether a script may write the text without quotes, as in "object.name".
    static bool isName(const QxCore::String& text);

private:
    int add(const unsigned short* text, int length);
    bool isWhole(int id, unsigned largest) const
    {
        if (isIntegerSymbol(id))
            return true;
        const int number = id & SYMBOL_INDEXMASK;
        return number <= SYM_LAST ? id == SYM_MINUSZERO
                                  : number >= firstLong && isWholeText(id, largest);
    }
    bool isWholeText(int id, unsigned largest) const;

    mutable DataPoolData data;
    std::atomic<int> firstLong = SYMBOL_INDEXMASK; // the first entry that may be a whole number
};

// The value of a text that is written as a whole number is written, or -1.
int toUInteger(const unsigned short* text, int length);

} // namespace QxScript

// Makes the pool, or with false deletes it.
void WqDataPoolSetup(bool start);
