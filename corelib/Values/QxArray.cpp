#include "Values/QxArray.h"

#include "Base/QxDeleteInTurn.h"
#include "Base/QxLocalContext.h"
#include "Live/QxLiveText.h"
#include "Values/QxVariant.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <utility>
#include <vector>

namespace QxCore
{

namespace
{

constexpr unsigned MAXINDEX = 0xFFFFFFFF;
constexpr unsigned MAXTEXT = 1000;
constexpr size_t MAXDEPTH = 200; // of arrays in arrays, in a text

unsigned sumTo(unsigned a, unsigned b) { return b > MAXINDEX - a ? MAXINDEX : a + b; }

} // namespace

// The caller's block, or elements of its own. Those are dense from the first one on, as far as the
// gaps between them allow, and lie in a tree by their index beyond that.
struct ArrayData : Root {
    using Element = std::unique_ptr<Variant>; // null when missing

    int count = 1;
    unsigned length = 0;
    bool uniqueOnCopy = false;
    bool ownsBlock = false;
    const Variant* block = nullptr;
    std::vector<Element> dense;
    std::map<unsigned, Element> far; // behind the dense ones

    ArrayData() = default;
    ArrayData(const ArrayData&) = delete;
    ArrayData& operator=(const ArrayData&) = delete;
    ~ArrayData() override
    {
        if (ownsBlock)
            delete[] block;
    }

    bool isView() const { return block && !ownsBlock; }

    // The element, or null when it is missing.
    Variant* find(unsigned index) const
    {
        if (block)
            return index < length ? const_cast<Variant*>(block + index) : nullptr;
        if (index < dense.size())
            return dense[index].get();
        const auto found = far.find(index);
        return found == far.end() ? nullptr : found->second.get();
    }

    void put(unsigned index, Element element)
    {
        if (index >= dense.size() && index <= mostDense()) {
            dense.resize(index + size_t(1));
            while (!far.empty() && far.begin()->first < dense.size()) {
                dense[far.begin()->first] = std::move(far.begin()->second);
                far.erase(far.begin());
            }
        }
        if (index < dense.size())
            dense[index] = std::move(element);
        else
            far[index] = std::move(element);
    }

    template<typename Visit> void visit(Visit function) const
    {
        for (unsigned i = 0; block && i < length; ++i)
            function(i, block[i]);
        for (size_t i = 0; i < dense.size(); ++i)
            if (dense[i])
                function(static_cast<unsigned>(i), *dense[i]);
        for (const auto& [index, element] : far)
            function(index, *element);
    }

    // Elements that are taken out. Their end may change the array, so it comes last.
    struct Removed {
        std::vector<Element> dense;
        std::map<unsigned, Element> far;
    };

    Removed openGap(unsigned index, unsigned size)
    {
        Removed removed;
        if (index < dense.size() && dense.size() + size > mostDense()) {
            std::map<unsigned, Element> tail;
            for (size_t i = index; i < dense.size(); ++i)
                if (dense[i])
                    tail.emplace_hint(tail.end(), static_cast<unsigned>(i), nullptr);
            for (auto& [from, element] : tail)
                element = std::move(dense[from]);
            dense.resize(index);
            far.merge(tail);
        } else if (index < dense.size()) {
            const size_t before = dense.size();
            dense.resize(before + size);
            std::move_backward(dense.begin() + index, dense.begin() + before, dense.end());
        }
        // From the last one down, so that no two ever have one index.
        std::map<unsigned, Element> moved;
        while (!far.empty() && far.rbegin()->first >= index) {
            auto node = far.extract(std::prev(far.end()));
            if (node.key() > MAXINDEX - size) {
                removed.far.insert(std::move(node));
            } else {
                node.key() += size;
                moved.insert(moved.begin(), std::move(node));
            }
        }
        far.merge(moved);
        return removed;
    }

    Removed closeGap(unsigned index, unsigned end)
    {
        Removed removed;
        const size_t last = std::min<size_t>(dense.size(), end);
        if (index < last) {
            const auto from = dense.begin() + index, to = dense.begin() + last;
            removed.dense.assign(std::make_move_iterator(from), std::make_move_iterator(to));
            dense.erase(from, to);
        }
        for (auto next = far.lower_bound(index); next != far.end();) {
            auto node = far.extract(next++);
            if (node.key() < end) {
                removed.far.insert(std::move(node));
            } else {
                node.key() -= end - index;
                far.insert(next, std::move(node));
            }
        }
        return removed;
    }

private:
    // Half of the dense places may be missing elements, and a few more.
    size_t mostDense() const { return 2 * dense.size() + 100; }
};

static ArrayData* emptyData = nullptr; // of all empty arrays; holds itself

Array::Array() : data(emptyData) { addShare(data->count); }

// A copy of a view outlives the call that the view was made for, so it takes the values along.
Array::Array(const Array& other) : data(other.data)
{
    addShare(data->count);
    if (data->uniqueOnCopy || data->isView())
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
        deleteInTurn(data);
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
        if (data->uniqueOnCopy || data->isView())
            unique();
    }
    return *this;
}

void Array::setStaticData(const Variant* block, int count, bool owns)
{
    // A view that nobody shares can look elsewhere.
    if (data->count == 1 && data->block && !data->ownsBlock && count > 0) {
        data->block = block;
        data->length = count;
        data->ownsBlock = owns;
        return;
    }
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
    if (data->count >= 2 || data->isView())
        copyData();
}

// Before a change: the elements of a block can't be freed one by one.
void Array::makeOwn()
{
    if (data->count >= 2 || data->block)
        copyData();
}

void Array::copyData()
{
    auto own = std::make_unique<ArrayData>();
    own->dense.reserve(data->block ? data->length : data->dense.size());
    data->visit([&](unsigned index, const Variant& element) {
        own->put(index, std::make_unique<Variant>(element));
    });
    own->length = data->length;
    own->uniqueOnCopy = data->uniqueOnCopy && data->count == 1;
    release(std::exchange(data, own.release()));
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
    makeOwn();
    Variant* element = data->find(index);
    if (!element) {
        auto made = std::make_unique<Variant>();
        element = made.get();
        data->put(index, std::move(made));
    }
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
    if (data->block && data->count == 1)
        data->length = length; // the block stays
    else
        removeAt(length, data->length - length);
}

void Array::insertAt(unsigned index, unsigned count)
{
    if (!data->length || !count)
        return;
    makeOwn();
    const ArrayData::Removed removed = data->openGap(index, count);
    data->length = sumTo(data->length, count);
}

void Array::removeAt(unsigned index, unsigned count)
{
    if (index >= data->length || !count)
        return;
    makeOwn();
    const unsigned end = std::min(sumTo(index, count), data->length);
    const ArrayData::Removed removed = data->closeGap(index, end);
    data->length -= end - index;
}

void Array::deleteAt(unsigned index)
{
    if (!isDefined(index))
        return;
    makeOwn();
    ArrayData::Element removed;
    if (index < data->dense.size()) {
        removed = std::move(data->dense[index]);
    } else {
        removed = std::move(data->far[index]);
        data->far.erase(index);
    }
}

// Arrays in arrays wait for their turn, since there may be any number of them in each other.
bool Array::operator==(const Array& other) const
{
    std::vector<std::pair<const ArrayData*, const ArrayData*>> pairs = {{data, other.data}};
    while (!pairs.empty()) {
        const auto [a, b] = pairs.back();
        pairs.pop_back();
        if (a == b)
            continue;
        if (a->length != b->length)
            return false;
        size_t elements = 0;
        bool same = true;
        b->visit([&](unsigned, const Variant&) { ++elements; });
        a->visit([&](unsigned index, const Variant& element) {
            const Variant* const mate = same ? b->find(index) : nullptr;
            if (!mate)
                same = false;
            else if (element.tag() == TYPE_ARRAY && mate->tag() == TYPE_ARRAY)
                pairs.emplace_back(element.getArray()->data, mate->getArray()->data);
            else
                same = element == *mate;
            --elements;
        });
        if (!same || elements)
            return false;
    }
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
