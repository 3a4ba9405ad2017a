#include "Text/QxString.h"

#include "Base/QxAtomic.h"
#include "Base/QxInitTerm.h"
#include "Text/QxUnicode.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <limits>
#include <utility>
#include <vector>

namespace QxCore
{

namespace
{

constexpr int MAXSLACK = 2048;

// Fits into the largest block of the heap.
constexpr int64_t MAXCAPACITY = 0x3FFFFF00;

String* emptyObject = nullptr;

// Small texts grow in small steps, which suit the sizes that the heap caches.
int64_t capacityFor(int64_t length)
{
    const int64_t step = length <= 255 ? 16 : length <= 32767 ? 256 : 1024;
    return (length + step) / step * step - 1;
}

unsigned short widen(char byte) { return static_cast<unsigned char>(byte); }

unsigned short asIs(unsigned short unit) { return unit; }

unsigned short upper(unsigned short unit) { return UnicodeUtils::towupper(unit); }

unsigned short upperByte(unsigned short unit)
{
    return unit >= 'a' && unit <= 'z' ? unit - 32 : unit;
}

// -1 at the end.
int unitAt(const unsigned short* text, int index) { return text[index] ? text[index] : -1; }
int unitAt(const char* text, int index) { return text[index] ? widen(text[index]) : -1; }
int unitAt(const String& text, int index) { return index < text.length() ? text[index] : -1; }

// The one comparison: the first pair of different units decides, then the length.
template<typename Other, typename Map, typename MapOther>
int compare(const String& a, const Other& b, int count, Map map, MapOther mapOther)
{
    for (int i = 0; i < count; ++i) {
        const int other = unitAt(b, i);
        if (i >= a.length())
            return other < 0 ? 0 : -1;
        if (other < 0)
            return 1;
        const int difference = map(a[i]) - mapOther(static_cast<unsigned short>(other));
        if (difference)
            return difference;
    }
    return 0;
}

constexpr int ALL = std::numeric_limits<int>::max();

} // namespace

String::Block String::empty = {0, 0, 1, false, {0}};

String::Block* String::allocate(int64_t length)
{
    if (length > MAXCAPACITY)
        throw std::bad_alloc();
    const int64_t capacity = std::min(capacityFor(length), MAXCAPACITY);
    auto* made = static_cast<Block*>(
        Heap::operator new(offsetof(Block, units) + (capacity + 1) * sizeof(unsigned short)));
    made->length = static_cast<int>(length);
    made->capacity = static_cast<int>(capacity);
    made->count = 1;
    made->noShare = false;
    made->units[length] = 0;
    return made;
}

void String::free(Block* block) { Heap::operator delete(block); }

// Whether a text lies in this string's own block, which a change may move or overwrite.
bool String::overlaps(const unsigned short* text) const
{
    return text >= block->units && text <= block->units + block->length;
}

String::String(const char* bytes) : String() { *this = bytes; }

String::String(const unsigned short* units, int count) : String()
{
    if (units && count && *units)
        add(units, count);
}

const String& String::emptyString() { return *emptyObject; }

String& String::operator=(char byte) { return *this = widen(byte); }

String& String::operator=(unsigned short unit)
{
    setup(unit, unit != 0);
    return *this;
}

String& String::operator=(const char* bytes)
{
    const size_t count = bytes ? strlen(bytes) : 0;
    if (!count) {
        erase();
        return *this;
    }
    Block* const made = allocate(count);
    std::transform(bytes, bytes + count, made->units, widen);
    release();
    block = made;
    return *this;
}

String& String::operator=(const unsigned short* units) { return *this = String(units); }

// --- The block

void String::adjust(int length)
{
    if (length <= 0) {
        erase();
        return;
    }
    const int before = block->length;
    unsigned short* const text = resize(length);
    if (length > before)
        std::fill(text + before, text + length, 0);
}

// A private block of the length, with the old units that fit; new ones are the caller's to write.
// It grows by a part of itself, so that appending costs time in step, and shrinks only when much of
// it would stay empty. When it throws, the text is as it was; a private one can always be cut.
unsigned short* String::resize(int64_t length)
{
    if (length > MAXCAPACITY)
        throw std::bad_alloc();
    if (block->count >= 2) {
        Block* const made = allocate(length);
        std::copy_n(block->units, std::min<int64_t>(block->length, length), made->units);
        release();
        block = made;
    } else if (length > block->capacity) {
        reallocate(length + length / 2);
    } else if (block->capacity - length > std::max<int64_t>(MAXSLACK, length)) {
        try {
            reallocate(length);
        } catch (const std::bad_alloc&) {
            // It keeps its room.
        }
    }
    block->length = static_cast<int>(length);
    block->units[length] = 0;
    return block->units;
}

void String::reallocate(int64_t length)
{
    const int64_t room = std::min(capacityFor(length), MAXCAPACITY);
    block = static_cast<Block*>(
        Heap::reAlloc(block, offsetof(Block, units) + (room + 1) * sizeof(unsigned short)));
    block->capacity = static_cast<int>(room);
}

void String::unique()
{
    if (block->count < 2)
        return;
    Block* const made = allocate(block->length);
    std::copy_n(block->units, block->length, made->units);
    release();
    block = made;
}

void String::makeUnique()
{
    unique();
    block->noShare = true;
}

unsigned short* String::edit()
{
    unique();
    return block->units;
}

void String::clear()
{
    if (!block->length)
        return;
    unique();
    block->length = 0;
    block->units[0] = 0;
}

void String::erase()
{
    if (block != &empty) {
        release();
        block = &empty;
        addShare(block->count);
    }
}

void String::erase(int start, int count)
{
    const int length = block->length;
    if (start < 0 || start >= length)
        return;
    count = count < 0 ? length - start : std::min(count, length - start);
    if (count == length) {
        erase();
    } else if (count) {
        unsigned short* const place = edit() + start;
        memmove(place, place + count, (length - start - count) * sizeof *place);
        adjust(length - count);
    }
}

void String::setup(unsigned short unit, int count)
{
    if (count <= 0) {
        erase();
        return;
    }
    Block* const made = allocate(count);
    std::fill_n(made->units, count, unit);
    release();
    block = made;
}

void String::set(int index, unsigned short unit)
{
    if (index >= 0 && index < block->length)
        edit()[index] = unit;
}

void String::add(const unsigned short* units, int count)
{
    if (!units)
        return;
    if (count < 0)
        count = strlen16(units);
    if (!count)
        return;
    const int before = block->length;
    const bool isOwn = overlaps(units); // and moves along with the block
    const ptrdiff_t place = isOwn ? units - block->units : 0;
    unsigned short* const text = resize(int64_t(before) + count);
    std::copy_n(isOwn ? text + place : units, count, text + before);
}

// --- Comparison

bool String::operator==(const String& other) const
{
    return block == other.block || (length() == other.length() &&
                                    !memcmp(units(), other.units(), length() * sizeof *units()));
}

int String::cmp(const char* other) const { return ncmp(other, ALL); }
int String::cmp(const unsigned short* other) const { return ncmp(other, ALL); }
int String::cmp(const String& other) const { return ncmp(other, ALL); }
int String::ucmp(const char* other) const { return nucmp(other, ALL); }
int String::ucmp(const unsigned short* other) const { return nucmp(other, ALL); }
int String::ucmp(const String& other) const { return nucmp(other, ALL); }

int String::ncmp(const char* other, int count) const
{
    return compare(*this, other, count, asIs, asIs);
}

int String::ncmp(const unsigned short* other, int count) const
{
    return compare(*this, other, count, asIs, asIs);
}

int String::ncmp(const String& other, int count) const
{
    return block == other.block ? 0 : compare(*this, other, count, asIs, asIs);
}

int String::nucmp(const char* other, int count) const
{
    return compare(*this, other, count, upper, upperByte);
}

int String::nucmp(const unsigned short* other, int count) const
{
    return compare(*this, other, count, upper, upper);
}

int String::nucmp(const String& other, int count) const
{
    return block == other.block ? 0 : compare(*this, other, count, upper, upper);
}

// --- Search

int String::find(unsigned short unit, int start, bool backward) const
{
    start = std::clamp(start, 0, length());
    const unsigned short* const text = units();
    if (backward) {
        while (start >= 0 && text[start] != unit)
            --start;
        return start;
    }
    const unsigned short* const end = text + length();
    const unsigned short* const found = std::find(text + start, end, unit);
    return found == end ? -1 : static_cast<int>(found - text);
}

// The first place of a pattern. Trying a long one at each place would take the product of both
// lengths; here each unit of the text is looked at once.
template<class Place> static Place search(Place begin, Place end, Place pattern, Place patternEnd)
{
    constexpr int LONG = 64;
    const auto count = static_cast<int>(patternEnd - pattern);
    if (count < LONG)
        return std::search(begin, end, pattern, patternEnd);
    std::vector<int> shorter(count); // the next shorter beginning that such a beginning ends with
    const auto extend = [&](int matched, unsigned short unit) {
        while (matched && pattern[matched] != unit)
            matched = shorter[matched - 1];
        return matched + (pattern[matched] == unit);
    };
    for (int i = 1; i < count; ++i)
        shorter[i] = extend(shorter[i - 1], pattern[i]);
    for (int matched = 0; begin != end; ++begin) {
        matched = extend(matched, *begin);
        if (matched == count)
            return begin - (count - 1);
    }
    return end;
}

int String::find(const String& pattern, int start, bool backward) const
{
    const int count = pattern.length(), last = length() - count;
    const unsigned short *const text = units(), *const wanted = pattern.units();
    if (!backward) {
        start = std::max(start, 0);
        if (start > last)
            return -1;
        const unsigned short* const end = text + length();
        const unsigned short* const found = search(text + start, end, wanted, wanted + count);
        return found == end && count ? -1 : static_cast<int>(found - text);
    }
    start = start < 0 ? last : std::min(start, last);
    if (start < 0)
        return -1;
    const auto end = std::make_reverse_iterator(text);
    const auto found =
        search(std::make_reverse_iterator(text + start + count), end,
               std::make_reverse_iterator(wanted + count), std::make_reverse_iterator(wanted));
    return found == end && count ? -1 : static_cast<int>(found.base() - text) - count;
}

int String::find(const unsigned short* pattern, int start, bool backward) const
{
    if (!pattern || !*pattern)
        return 0;
    return find(String(pattern), start, backward);
}

int String::find(const char* pattern, int start, bool backward) const
{
    return find(String(pattern), start, backward);
}

int String::findAny(const String& set, int start) const
{
    if (set.isEmpty())
        return start;
    if (start < 0 || start > length())
        return -1;
    const unsigned short* const end = units() + length();
    const unsigned short* const found =
        std::find_first_of(units() + start, end, set.units(), set.units() + set.length());
    return found == end ? -1 : static_cast<int>(found - units());
}

int String::findAny(const unsigned short* set, int start) const
{
    return findAny(String(set), start);
}

int String::findAny(const char* set, int start) const { return findAny(String(set), start); }

// --- Editing

void String::insert(const String& text, int position)
{
    const int before = length(), count = text.length();
    if (!count)
        return;
    const String inserted = text; // may be this string
    position = std::clamp(position, 0, before);
    unsigned short* const place = resize(int64_t(before) + count) + position;
    memmove(place + count, place, (before - position) * sizeof *place);
    std::copy_n(inserted.units(), count, place);
}

void String::insert(unsigned short unit, int position)
{
    String text;
    text += unit;
    insert(text, position);
}

void String::insert(const unsigned short* text, int position) { insert(String(text), position); }

void String::insert(const char* text, int position) { insert(String(text), position); }

int String::replace(const String& pattern, const String& replacement, int start)
{
    const String inserted = replacement;
    const int place = find(pattern, start);
    if (place >= 0) {
        const int old = pattern.length(), added = inserted.length(), rest = length() - place - old;
        unsigned short* const text =
            (added > old ? resize(int64_t(length()) + added - old) : edit()) + place;
        memmove(text + added, text + old, rest * sizeof *text);
        std::copy_n(inserted.units(), added, text);
        adjust(place + added + rest);
    }
    return place;
}

int String::replace(unsigned short a, unsigned short b, int start)
{
    const int place = find(a, start);
    if (place >= 0)
        edit()[place] = b;
    return place;
}

int String::replaceAll(const String& pattern, const String& replacement, int start)
{
    if (pattern.isEmpty())
        return 0;
    int count = 0;
    String result;
    int done = 0;
    for (int place = find(pattern, start); place >= 0; place = find(pattern, done)) {
        result.add(units() + done, place - done);
        result += replacement;
        done = place + pattern.length();
        ++count;
    }
    if (count) {
        result.add(units() + done, length() - done);
        *this = result;
    }
    return count;
}

int String::replaceAll(unsigned short a, unsigned short b, int start)
{
    int count = 0;
    for (int i = find(a, start); i >= 0; i = find(a, i + 1)) {
        edit()[i] = b;
        ++count;
    }
    return count;
}

String String::substr(int start, int count) const
{
    start = std::max(start, 0);
    if (start >= length())
        return String();
    const int rest = length() - start;
    count = count < 0 ? rest : std::min(count, rest);
    if (count == length())
        return *this;
    String part;
    part.add(units() + start, count);
    return part;
}

String String::split(char separator) { return split(widen(separator)); }

String String::split(unsigned short separator)
{
    String text;
    text += separator;
    return split(text);
}

String String::split(const String& separator)
{
    if (separator.isEmpty())
        return String();
    const int place = find(separator);
    String front = place < 0 ? *this : substr(0, place);
    erase(0, place < 0 ? -1 : place + separator.length());
    front.strip();
    return front;
}

namespace
{

template<typename Map> bool mapUnits(String& text, Map map)
{
    for (int i = 0; i < text.length(); ++i) {
        if (map(text[i]) == text[i])
            continue;
        unsigned short* const units = text.edit();
        std::transform(units + i, units + text.length(), units + i, map);
        return true;
    }
    return false;
}

} // namespace

bool String::toLower() { return mapUnits(*this, UnicodeUtils::towlower); }

bool String::toUpper() { return mapUnits(*this, UnicodeUtils::towupper); }

bool String::toMixed()
{
    const String before = *this;
    toLower();
    bool wordBegins = true;
    for (int i = 0; i < length(); ++i) {
        const unsigned short capital = UnicodeUtils::towupper(block->units[i]);
        if (wordBegins && capital != block->units[i])
            edit()[i] = capital;
        const unsigned short unit = block->units[i];
        wordBegins = unit == ' ' || unit == ',' || unit == ';' || unit == '.';
    }
    return !(*this == before);
}

void String::strip()
{
    int begin = 0, end = length();
    while (begin < end && units()[begin] >= 1 && units()[begin] <= ' ')
        ++begin;
    while (end > begin && units()[end - 1] <= ' ')
        --end;
    if (end < length())
        erase(end, -1);
    if (begin)
        erase(0, begin);
}

String& String::operator+=(char byte) { return *this += widen(byte); }

String& String::operator+=(unsigned short unit)
{
    const int before = block->length;
    if (block->count == 1 && before < block->capacity) {
        block->units[before] = unit;
        block->units[before + 1] = 0;
        block->length = before + 1;
    } else {
        resize(int64_t(before) + 1)[before] = unit;
    }
    return *this;
}

String& String::operator+=(const char* bytes)
{
    const size_t count = bytes ? strlen(bytes) : 0;
    if (count) {
        const int64_t before = block->length;
        std::transform(bytes, bytes + count, resize(before + count) + before, widen);
    }
    return *this;
}

String& String::operator+=(const unsigned short* units)
{
    add(units, -1);
    return *this;
}

String& String::operator+=(const String& other)
{
    if (isEmpty())
        return *this = other;
    add(other.units(), other.length());
    return *this;
}

} // namespace QxCore

void QxStringSetup(bool start)
{
    if (start)
        QxCore::emptyObject = new QxCore::String;
    else
        delete std::exchange(QxCore::emptyObject, nullptr);
}
