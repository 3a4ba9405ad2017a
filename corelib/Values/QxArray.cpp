#include "Values/QxArray.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "Base/QxLocalContext.h"
#include "Live/QxLiveText.h"
#include "Values/QxSparseArray.h"

namespace QxCore
{

namespace
{

constexpr unsigned MAXINDEX = 0xFFFFFFFF;
constexpr unsigned MAXDENSE = 100; // elements that are written one by one
constexpr unsigned MAXTEXT = 1000;
constexpr size_t MAXDEPTH = 200; // of arrays in arrays, in a text

unsigned sumTo(unsigned a, unsigned b) { return b > MAXINDEX - a ? MAXINDEX : a + b; }

} // namespace

// An element that was never written is null in dense storage, and not there in sparse storage.
struct ArrayData : Heap {
    enum Mode { STATIC, DENSE, SPARSE };

    int count = 1;
    Mode mode = STATIC;
    unsigned length = 0;
    bool uniqueOnCopy = false;
    bool ownsBlock = false;
    const Variant* block = nullptr; // STATIC; null when nothing was stored
    TSimpleArray<Variant> dense;
    TSparseArray<Variant> sparse;

    ArrayData() = default;
    ArrayData(const ArrayData&) = delete;
    ArrayData& operator=(const ArrayData&) = delete;
    ~ArrayData() { clear(); }

    void clear()
    {
        for (int i = 0; i < dense.size(); ++i)
            delete dense[i];
        dense.setSize(0);
        sparse.forEach(TSparseArray<Variant>::destroy, 0);
        sparse.erase();
        if (ownsBlock)
            delete[] block;
        block = nullptr;
        mode = STATIC;
        length = 0;
    }

    // The element, or null when it is missing.
    Variant* find(unsigned index) const
    {
        switch (mode) {
        case STATIC:
            return block && index < length ? const_cast<Variant*>(block + index) : nullptr;
        case DENSE:
            return index < static_cast<unsigned>(dense.size()) ? dense[static_cast<int>(index)]
                                                               : nullptr;
        case SPARSE:
            return sparse.find(static_cast<int>(index));
        }
        return nullptr;
    }

    void put(unsigned index, Variant* element)
    {
        if (mode == SPARSE) {
            sparse.set(static_cast<int>(index), element);
            return;
        }
        const int place = static_cast<int>(index);
        if (place >= dense.size())
            dense.setSize(place + 1);
        dense.edit()[place] = reinterpret_cast<intptr_t>(element);
    }

    void makeSparse()
    {
        TSimpleArray<Variant> elements;
        std::swap(elements, dense);
        mode = SPARSE;
        for (int i = 0; i < elements.size(); ++i)
            if (elements[i])
                sparse.set(i, elements[i]);
    }

    std::vector<unsigned> sortedKeys() const
    {
        SimpleArray keys;
        sparse.getKeys(keys);
        std::vector<unsigned> sorted;
        for (int i = 0; i < keys.size(); ++i)
            sorted.push_back(static_cast<unsigned>(keys[i]));
        std::sort(sorted.begin(), sorted.end());
        return sorted;
    }
};

static ArrayData* emptyData = nullptr; // of all empty arrays; holds itself

Array::Array() : data(emptyData) { addShare(data->count); }

// A copy of a view outlives the call that the view was made for, so it takes the values along.
Array::Array(const Array& other) : data(other.data)
{
    addShare(data->count);
    if (data->uniqueOnCopy || (data->block && !data->ownsBlock))
        unique();
}

Array::Array(const Variant* block, int count, bool owns) : Array()
{
    setStaticData(block, count, owns);
}

Array::~Array() { release(data); }

// Elements that end here may change the array that held them, so it has its new data by then.
void Array::release(ArrayData* data)
{
    if (dropShare(data->count) == 0)
        delete data;
}

void Array::share(ArrayData* other)
{
    addShare(other->count);
    release(std::exchange(data, other));
}

Array& Array::operator=(const Array& other)
{
    if (data != other.data) {
        share(other.data);
        if (data->uniqueOnCopy || (data->block && !data->ownsBlock))
            unique();
    }
    return *this;
}

void Array::setStaticData(const Variant* block, int count, bool owns)
{
    auto* const made = new ArrayData;
    if (count > 0) {
        made->block = block;
        made->length = count;
        made->ownsBlock = owns;
    } else if (owns) {
        delete[] block;
    }
    made->uniqueOnCopy = data->uniqueOnCopy;
    release(std::exchange(data, made));
}

unsigned Array::length() const { return data->length; }

void Array::unique()
{
    if (data->count >= 2 || (data->block && !data->ownsBlock))
        copyData();
}

// Before a change: the elements of a block can't be freed one by one.
void Array::makeDense()
{
    if (data->count >= 2 || data->block)
        copyData();
}

void Array::copyData()
{
    auto* const own = new ArrayData;
    if (data->mode == ArrayData::SPARSE) {
        own->mode = ArrayData::SPARSE;
        for (const unsigned key : data->sortedKeys())
            own->put(key, new Variant(*data->find(key)));
    } else if (data->length) {
        const bool isLong = data->length > MAXDENSE && data->mode == ArrayData::STATIC;
        own->mode = isLong && data->count >= 2 ? ArrayData::SPARSE : ArrayData::DENSE;
        for (unsigned i = 0; i < data->length; ++i)
            if (const Variant* element = data->find(i))
                own->put(i, new Variant(*element));
    }
    own->length = data->length;
    own->uniqueOnCopy = data->uniqueOnCopy && data->count == 1;
    release(std::exchange(data, own));
}

void Array::makeUnique()
{
    unique();
    data->uniqueOnCopy = true;
}

const Variant& Array::operator[](unsigned index) const
{
    const Variant* const element = index < data->length ? data->find(index) : nullptr;
    if (element)
        return *element;
    Variant& scratch = LocalContext::get()->scratch;
    scratch.doErase();
    return scratch;
}

Variant& Array::operator[](unsigned index)
{
    makeDense();
    if (data->mode == ArrayData::STATIC)
        data->mode = index < MAXDENSE ? ArrayData::DENSE : ArrayData::SPARSE;
    else if (data->mode == ArrayData::DENSE && index >= MAXDENSE)
        data->makeSparse();
    Variant* element = data->find(index);
    if (!element)
        data->put(index, element = new Variant);
    if (index >= data->length && index != MAXINDEX)
        data->length = index + 1;
    return *element;
}

bool Array::isDefined(unsigned index) const { return index < data->length && data->find(index); }

void Array::setLength(unsigned length)
{
    if (length == data->length)
        return;
    if (!length) {
        share(emptyData);
        return;
    }
    if (length > data->length) {
        (*this)[length - 1];
        return;
    }
    if (data->mode == ArrayData::STATIC && data->count == 1)
        data->length = length; // the block stays
    else
        removeAt(length, data->length - length);
}

void Array::insertAt(unsigned index, unsigned count)
{
    if (!data->length || !count)
        return;
    makeDense();
    if (data->mode == ArrayData::DENSE && sumTo(index, count) > MAXDENSE)
        data->makeSparse();
    if (data->mode == ArrayData::DENSE) {
        data->dense.insertGap(static_cast<int>(index), static_cast<int>(count));
    } else {
        const std::vector<unsigned> keys = data->sortedKeys();
        for (auto key = keys.rbegin(); key != keys.rend() && *key >= index; ++key) {
            Variant* const element = data->sparse.remove(static_cast<int>(*key));
            if (count > MAXINDEX - *key)
                delete element;
            else
                data->put(*key + count, element);
        }
    }
    data->length = sumTo(data->length, count);
}

void Array::removeAt(unsigned index, unsigned count)
{
    if (index >= data->length || !count)
        return;
    makeDense();
    const unsigned end = std::min(sumTo(index, count), data->length);
    std::vector<std::unique_ptr<Variant>>
        removed; // they end last, since they may change this array
    if (data->mode == ArrayData::DENSE) {
        const int first = static_cast<int>(index);
        const int last = std::min(data->dense.size(), static_cast<int>(end));
        removed.reserve(std::max(last - first, 0));
        for (int i = first; i < last; ++i)
            removed.emplace_back(data->dense[i]);
        data->dense.removeGap(static_cast<int>(index), static_cast<int>(end - index));
    } else {
        for (const unsigned key : data->sortedKeys()) {
            if (key < index)
                continue;
            Variant* const element = data->sparse.remove(static_cast<int>(key));
            if (key < end)
                removed.emplace_back(element);
            else
                data->put(key - (end - index), element);
        }
    }
    data->length -= end - index;
}

void Array::deleteAt(unsigned index)
{
    if (!isDefined(index))
        return;
    makeDense();
    const std::unique_ptr<Variant> removed(data->find(index));
    if (data->mode == ArrayData::SPARSE)
        data->sparse.remove(static_cast<int>(index));
    else
        data->dense.edit()[index] = 0;
}

bool Array::operator==(const Array& other) const
{
    if (data == other.data || (!data->length && !other.data->length))
        return true;
    if (data->length != other.data->length || data->mode != other.data->mode)
        return false;
    const auto same = [&](unsigned index) {
        const Variant* const a = data->find(index);
        const Variant* const b = other.data->find(index);
        return a && b ? *a == *b : a == b;
    };
    if (data->mode == ArrayData::SPARSE) {
        const std::vector<unsigned> keys = data->sortedKeys();
        return keys == other.data->sortedKeys() && std::all_of(keys.begin(), keys.end(), same);
    }
    for (unsigned i = 0; i < data->length; ++i)
        if (!same(i))
            return false;
    return true;
}

// Live arrays can hold each other in a circle; whoever comes up again while its text is being made
// ends there.
void Array::toString(String& out) const
{
    static thread_local std::vector<const ArrayData*> active;
    out.erase();
    if (active.size() == MAXDEPTH)
        return;
    if (data->length > MAXTEXT) {
        out = "[too many elements]";
        return;
    }
    String text;
    active.push_back(data);
    try {
        const Array held(*this); // the script of an element may change this array
        for (unsigned i = 0; i < held.length(); ++i) {
            if (i)
                text += ',';
            const Variant* const element = held.data->find(i);
            if (!element || element->tag() == TYPE_UNDEFINED)
                continue;
            const Array* const inner = element->getArray();
            if (inner && std::find(active.begin(), active.end(), inner->data) != active.end())
                text += "[this]";
            else
                text += element->toString();
        }
        out = text;
    } catch (...) {
        out.erase();
    }
    active.pop_back();
}

bool Array::parse(const String& text, int mask)
{
    String values = text;
    values.strip();
    return !values.isEmpty() && QxLiveObjectParseValues(values, *this, mask) == 0;
}

} // namespace QxCore

void QxArraySetup(bool start)
{
    using namespace QxCore;
    if (start)
        emptyData = new ArrayData;
    else
        delete std::exchange(emptyData, nullptr);
}
