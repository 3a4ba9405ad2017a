#include "scripting/classes/Array.h"

#include "common/Saturate.h"
#include "scripting/DataPool.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"
#include "scripting/Workspace.h"
#include "scripting/WQContext.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <functional>
#include <new>
#include <vector>

using namespace QxCore;

namespace QxScript
{

namespace
{

// --- Lengths

unsigned getLength(Object& object)
{
    Value length;
    if (object.isArray() || !object.read(SYM_LENGTH, length))
        return object.getLength();
    return Saturate<unsigned>(numberOf(Owned(length)));
}

Value lengthValue(double length) { return Value::compact(length); }

void setLength(Object& object, unsigned length)
{
    if (object.isArray())
        object.setLength(length);
    else
        object.write(SYM_LENGTH, lengthValue(length));
}

bool checkRange(Engine& engine, double length)
{
    if (length >= 0 && length <= UINT_MAX && length == std::trunc(length))
        return true;
    engine.setError(ERR_OUTOFRANGE, String().print("%lg", length), -1, false);
    return false;
}

// An index from either end, as arguments have it: negative ones count from behind.
unsigned clampIndex(int index, unsigned length)
{
    if (index < 0)
        return index + static_cast<double>(length) < 0 ? 0 : length + index;
    return std::min<unsigned>(index, length);
}

// --- Elements. A script can give an array a length of 4 billion in one line, so whatever walks one
// looks at the elements that are there, unless they stand close together.

bool isSparse(const Object& object, unsigned count)
{
    return !object.special && count > 4 * static_cast<double>(object.elementCount()) + 1000;
}

std::vector<unsigned> findElements(Object& object, unsigned from, unsigned to)
{
    SimpleArray ids;
    object.getProperties(ids, ENUM_FORIN | ENUM_HIDDEN | ENUM_OWN);
    std::vector<unsigned> found;
    for (int i = 0; i < ids.size(); ++i) {
        unsigned at;
        if (isIndex(static_cast<int>(ids[i]), at) && at >= from && at < to)
            found.push_back(at);
    }
    std::sort(found.begin(), found.end());
    return found;
}

// Calls function(index, value) for each element there is; the value is the function's. It may run
// scripts.
template<typename Function>
void forElements(Object& object, unsigned from, unsigned to, Function function)
{
    RealEngine& engine = *object.getEngine();
    const auto visit = [&](unsigned at) {
        Value value;
        if (object.readElement(at, value))
            function(at, value);
        return engine.good();
    };
    if (from >= to)
        return;
    if (isSparse(object, to - from)) {
        for (const unsigned at : findElements(object, from, to))
            if (!visit(at))
                return;
    } else {
        for (unsigned at = from; at < to && visit(at); ++at) {
        }
    }
}

// As std::rotate, which moves what has constructors one by one.
void rotate(Value* first, Value* middle, Value* last)
{
    struct Plain {
        uint64_t words[sizeof(Value) / sizeof(uint64_t)];
    };
    const auto plain = [](Value* value) { return reinterpret_cast<Plain*>(value); };
    std::rotate(plain(first), plain(middle), plain(last));
}

// What is written to the element afterwards needs no memory. Where elements change places, all of
// these are made first: then none is lost when memory ends.
void makePlace(Object& object, unsigned at)
{
    if (!object.hasOwn(DataPool::get().add(at)))
        object.writeElement(at, Value());
}

// Brings count elements to another place of the same object, holes too. What they leave behind is
// anything: the caller writes over it or deletes it. False, and nothing has moved, when the script
// must end.
[[nodiscard]] bool moveElements(Object& object, unsigned from, unsigned to, unsigned count)
{
    if (from == to || !count)
        return true;
    const unsigned end = std::max(from, to) + count;
    if (Value* const all = object.dense(end)) {
        if (to < from)
            rotate(all + to, all + from, all + from + count);
        else
            rotate(all + from, all + from + count, all + to + count);
        return true;
    }
    std::vector<std::pair<unsigned, Variant>> moved;
    std::vector<unsigned> replaced;
    forElements(object, std::min(from, to), end, [&](unsigned at, Value value) {
        const Owned held(value);
        if (at >= to && at - to < count)
            replaced.push_back(at);
        if (at >= from && at - from < count)
            toVariant(held, moved.emplace_back(at - from + to, Variant()).second);
    });
    if (!object.getEngine()->good()) // some are missing
        return false;
    for (const auto& [at, value] : moved)
        makePlace(object, at);
    for (const auto& [at, value] : moved)
        object.writeElement(at, fromVariant(value));
    auto next = moved.begin();
    for (const unsigned at : replaced) { // by a hole, unless an element has come there
        while (next != moved.end() && next->first < at)
            ++next;
        if (next == moved.end() || next->first != at)
            object.propDelete(DataPool::get().add(at), true);
    }
    return true;
}

// Appends the elements to a list at the given index.
void copyElements(Object& object, unsigned from, unsigned to, Object& list, unsigned at)
{
    forElements(object, from, to,
                [&](unsigned i, Value value) { list.writeElement(at + (i - from), value); });
}

// --- Making

void Array_ctor(Arguments& a)
{
    if (a.code == CODE_CALL) {
        a.realEngine().makeObject(a.answer(), CLASS_ARRAY, a.args, nullptr);
        return;
    }
    if (a.count() == 1 && a.arg(0).tag() == TYPE_NUMBER)
        checkRange(*a.engine, a.arg(0).number());
    jsArrayClass::fillArray(*a.object(), *a.args, a.code != CODE_CTOR);
}

void length(Arguments& a)
{
    Object& self = *a.object();
    if (a.code != CODE_PUT) {
        a.result->setInteger(self.getLength()); // also for others that inherit from an array
        return;
    }
    const Owned wanted(primitiveOf(Owned(fromVariant(a.arg(0))), false));
    if (wanted->tag == Value::OBJECT)
        return;
    const double number = numberOf(wanted);
    if (!checkRange(*a.engine, number))
        return;
    const auto newLength = static_cast<unsigned>(number);
    const unsigned oldLength = self.getLength();
    if (newLength < oldLength)
        self.deleteIndexProperties(newLength, oldLength);
    self.setLength(newLength);
}

// --- Texts

// The text of an element, by the object's own method. An object without one leaves an error.
String textOfElement(RealEngine& engine, Value value, int method)
{
    Object* const object = value.getObject();
    if (!object)
        return Owned(textOf(value))->asText();
    const Owned function(object->get(method));
    if (Object* const callable = function->getObject()) {
        const Owned text(callable->call(value, nullptr, 0));
        if (text->tag != Value::OBJECT)
            return Owned(textOf(text))->asText();
    }
    engine.setError(ERR_VALUEEXPECTED);
    return String();
}

void appendTimes(String& text, const String& part, unsigned times)
{
    if (static_cast<double>(times) * part.length() > INT_MAX)
        throw std::bad_alloc();
    if (times % 2)
        text += part;
    if (times > 1)
        appendTimes(text, part + part, times / 2);
}

// Texts of all elements; write adds one to the text. Missing elements only leave their separators.
template<typename Write> String joinElements(Object& self, const String& separator, Write write)
{
    const unsigned count = getLength(self);
    String text;
    unsigned last = 0; // the element that the text has come to
    forElements(self, 0, count, [&](unsigned at, Value value) {
        const Owned held(value);
        appendTimes(text, separator, at - last);
        last = at;
        if (!held->isNothing())
            write(text, held);
    });
    if (count && self.getEngine()->good())
        appendTimes(text, separator, count - 1 - last);
    return text;
}

void toString(Arguments& a)
{
    Object& self = *a.object();
    const bool isV12 = WQContext::get().array12;
    String text = joinElements(self, isV12 ? ", " : ",", [&](String& out, Value value) {
        if (value.getObject() == &self) {
            out += "[object Array]";
        } else if (isV12 && value.tag == Value::TEXT) {
            out += '"';
            out += value.asText();
            out += '"';
        } else {
            out += textOfElement(a.realEngine(), value, SYM_TOSTRING);
        }
    });
    if (isV12) {
        text.insert("[", 0);
        text += ']';
    }
    a.result->setString(text);
}

void join(Arguments& a)
{
    RealEngine& engine = a.realEngine();
    const String name = a.name->toString();
    const int method = name == "toLocaleString" ? DataPool::get().add(name) : int(SYM_TOSTRING);
    const Owned given(fromVariant(a.arg(0)));
    const String separator =
        given->tag == Value::UNDEFINED ? String(",") : textOfElement(engine, given, method);
    a.result->setString(joinElements(*a.object(), separator, [&](String& out, Value value) {
        out += textOfElement(engine, value, method);
    }));
}

// Of elements that all are there and aren't objects.
Value quickJoin(RealEngine&, Value self, const Value* args, int count)
{
    Object* const array = self.getObject();
    if (!array || !array->isArray() || (count && args->tag != Value::TEXT))
        return Value::hole();
    const unsigned length = array->getLength();
    const Value* const first = array->dense(length);
    const Value* const last = first + length;
    if (!first || std::any_of(first, last, [](Value each) { return each.tag >= Value::OBJECT; }))
        return Value::hole();
    const Owned separator(count ? keep(*args) : Value(String(",")));
    Owned text{Value(String())};
    for (const Value* each = first; each != last; ++each) {
        if (each != first)
            extend(text.value, separator);
        if (!each->isNothing())
            extend(text.value, *each);
    }
    return text.give();
}

void toSource(Arguments& a)
{
    Object& self = *a.object();
    RealEngine& engine = a.realEngine();
    const int method = DataPool::get().add("toSource");
    const unsigned count = getLength(self);
    String text("[");
    for (unsigned at = 0; at < count && engine.good(); ++at) {
        Value value;
        self.readElement(at, value);
        const Owned held(value);
        if (at)
            text += ", ";
        if (value.tag == Value::TEXT) {
            text += '"';
            text += value.asText();
            text += '"';
        } else if (value.getObject() == &self) {
            text += "[object Array]";
        } else {
            text += textOfElement(engine, value, method);
        }
    }
    text += ']';
    a.result->setString(text);
}

// --- Both ends

void pop(Arguments& a)
{
    Object& self = *a.object();
    const unsigned count = getLength(self);
    if (!count)
        return;
    Value last;
    self.readElement(count - 1, last);
    const Owned held(last);
    toVariant(held, *a.result);
    self.deleteIndexProperties(count - 1, count - 1);
    setLength(self, count - 1);
}

void push(Arguments& a)
{
    Object& self = *a.object();
    const double count = getLength(self);
    for (unsigned i = 0; i < a.count(); ++i) {
        if (!checkRange(*a.engine, count + i + 1))
            return;
        self.writeElement(static_cast<unsigned>(count) + i, fromVariant(a.arg(i)));
    }
    a.result->setDouble(count + a.count());
    if (!self.isArray())
        self.write(SYM_LENGTH, lengthValue(count + a.count()));
}

Value quickPush(RealEngine&, Value self, const Value* args, int count)
{
    Object* const array = self.getObject();
    if (!array || !array->isArray() || array->special)
        return Value::hole();
    const unsigned length = array->getLength();
    if (static_cast<double>(length) + count > INT_MAX)
        return Value::hole();
    for (int i = 0; i < count; ++i)
        array->writeElement(length + i, keep(args[i]));
    return Value(static_cast<int>(length) + count);
}

Value quickPop(RealEngine&, Value self, const Value*, int)
{
    Object* const array = self.getObject();
    if (!array || !array->isArray() || array->special || !array->getLength())
        return Value::hole();
    const unsigned last = array->getLength() - 1;
    Value value;
    array->readElement(last, value);
    array->deleteIndexProperties(last, last);
    array->setLength(last);
    return value;
}

Value quickShift(RealEngine&, Value self, const Value*, int)
{
    Value first;
    return self.getObject() && self.asObject()->shiftElements(first) ? first : Value::hole();
}

Value quickUnshift(RealEngine&, Value self, const Value* args, int count)
{
    if (count != 1 || !self.getObject())
        return Value::hole();
    Owned first(keep(args[0]));
    if (!self.asObject()->unshiftElements(first))
        return Value::hole();
    first.give();
    return Value::compact(self.asObject()->getLength());
}

void shift(Arguments& a)
{
    Object& self = *a.object();
    const unsigned count = getLength(self);
    Value first;
    self.readElement(0, first);
    const Owned held(first);
    toVariant(held, *a.result);
    if (!count)
        return;
    if (!moveElements(self, 1, 0, count - 1))
        return;
    self.deleteIndexProperties(count - 1, count - 1);
    setLength(self, count - 1);
}

void unshift(Arguments& a)
{
    Object& self = *a.object();
    const unsigned count = getLength(self), added = a.count();
    const double newLength = static_cast<double>(count) + added;
    if (!checkRange(*a.engine, newLength))
        return;
    if (self.dense(count)) // then all stays in one block
        for (unsigned i = 0; i < added; ++i)
            self.writeElement(count + i, Value());
    if (!moveElements(self, 0, added, count))
        return;
    for (unsigned i = 0; i < added; ++i)
        self.writeElement(i, fromVariant(a.arg(i)));
    a.result->setDouble(newLength);
    if (added || !self.isArray())
        setLength(self, static_cast<unsigned>(newLength));
}

// --- Pieces

void concat(Arguments& a)
{
    RealEngine& engine = a.realEngine();
    const ObjectRef made = ObjectRef::own(engine.quickMakeObject(CLASS_ARRAY));
    double count = 0;
    const auto add = [&](Object& list, unsigned length) {
        if (!checkRange(engine, count + length))
            return false;
        const auto start = static_cast<unsigned>(count);
        if (isSparse(list, length)) {
            copyElements(list, 0, length, *made, start);
        } else {
            for (unsigned i = 0; i < length && engine.good(); ++i) {
                Value value;
                list.readElement(i, value); // a hole becomes an undefined element
                made->writeElement(start + i, value);
            }
        }
        count += length;
        return true;
    };
    bool isGood = add(*a.object(), getLength(*a.object()));
    for (unsigned i = 0; isGood && i < a.count(); ++i) {
        Object* const list = asScript(a.arg(i)).getObject();
        if (list && list->isArray()) {
            isGood = add(*list, list->getLength());
        } else if ((isGood = checkRange(engine, count + 1))) {
            WQVariant item(a.arg(i));
            engine.deRefObject(item, true);
            made->writeElement(static_cast<unsigned>(count++), fromVariant(item));
        }
    }
    if (made->getLength() < count)
        made->setLength(static_cast<unsigned>(count));
    a.answer().setObject(made.get());
}

void slice(Arguments& a)
{
    Object& self = *a.object();
    const unsigned count = getLength(self);
    const unsigned start = clampIndex(a.arg(0).getInteger(), count);
    const unsigned end = a.count() > 1 ? clampIndex(a.arg(1).getInteger(), count) : count;
    const ObjectRef made = ObjectRef::own(a.realEngine().quickMakeObject(CLASS_ARRAY));
    copyElements(self, start, end, *made, 0);
    a.answer().setObject(made.get());
}

void splice(Arguments& a)
{
    if (a.arg(0).tag() == TYPE_UNDEFINED)
        return;
    Object& self = *a.object();
    const unsigned count = getLength(self);
    const unsigned start = clampIndex(a.arg(0).getInteger(), count);
    unsigned removed = count - start;
    if (a.arg(1).tag() != TYPE_UNDEFINED)
        removed = std::min<unsigned>(removed, a.arg(1).getInteger(0, INT_MAX));
    const unsigned added = a.count() > 2 ? a.count() - 2 : 0;
    const double newLength = static_cast<double>(count) - removed + added;
    if (!checkRange(*a.engine, newLength))
        return;

    if (removed) {
        const ObjectRef made = ObjectRef::own(a.realEngine().quickMakeObject(CLASS_ARRAY));
        copyElements(self, start, start + removed, *made, 0);
        a.answer().setObject(made.get());
    }
    const unsigned rest = start + removed;
    if (added > removed && self.dense(count))
        for (double at = count; at < newLength; ++at)
            self.writeElement(static_cast<unsigned>(at), Value());
    if (!moveElements(self, rest, start + added, count - rest))
        return;
    if (newLength < count)
        self.deleteIndexProperties(static_cast<unsigned>(newLength), count - 1);
    if (newLength != count)
        setLength(self, static_cast<unsigned>(newLength));
    for (unsigned i = 0; i < added; ++i)
        self.writeElement(start + i, fromVariant(a.arg(2 + i)));
}

// --- Order

void reverse(Arguments& a)
{
    Object& self = *a.object();
    const unsigned count = getLength(self);
    if (Value* const all = self.dense(count)) {
        std::reverse(all, all + count);
        return;
    }
    std::vector<std::pair<unsigned, Variant>> elements;
    forElements(self, 0, count, [&](unsigned at, Value value) {
        const Owned held(value);
        toVariant(held, elements.emplace_back(count - 1 - at, Variant()).second);
    });
    if (elements.empty() || !a.engine->good())
        return;
    for (const auto& [at, value] : elements)
        makePlace(self, at);
    for (const auto& [at, value] : elements) // a hole comes back as an undefined element
        self.writeElement(count - 1 - at, Value());
    for (const auto& [at, value] : elements)
        self.writeElement(at, fromVariant(value));
}

// A merge sort: it ends whatever a script's comparison answers, and keeps equal elements in order.
// Short runs are sorted by insertion. isAfter must not throw, because items are on the move.
template<typename Item, typename Compare>
void mergeSort(Item* items, Item* room, size_t count, Compare& isAfter)
{
    constexpr size_t SHORT = 8;
    if (count <= SHORT) {
        for (size_t i = 1; i < count; ++i) {
            Item item = std::move(items[i]);
            size_t at = i;
            for (; at > 0 && isAfter(items[at - 1], item); --at)
                items[at] = std::move(items[at - 1]);
            items[at] = std::move(item);
        }
        return;
    }
    const size_t half = count / 2;
    mergeSort(items, room, half, isAfter);
    mergeSort(items + half, room, count - half, isAfter);
    if (!isAfter(items[half - 1], items[half]))
        return;
    std::move(items, items + half, room);
    Item *left = room, *const leftEnd = room + half;
    Item *right = items + half, *const rightEnd = items + count;
    while (left < leftEnd && right < rightEnd)
        *items++ = std::move(isAfter(*left, *right) ? *right++ : *left++);
    std::move(left, leftEnd, items);
}

// By a script's function, or by their texts. Undefined elements come last then.
class Sorter
{
public:
    Sorter(RealEngine& engine, Object* function) : engine(engine), function(function) {}
    Sorter(const Sorter&) = delete;
    Sorter& operator=(const Sorter&) = delete;
    ~Sorter() { std::for_each(values.begin(), values.end(), drop); }

    void add(Value value) { values.push_back(value); } // takes it over
    size_t count() const { return values.size(); }

    void sort()
    {
        if (function) {
            std::vector<Value> room(values.size());
            auto isAfter = [this](Value a, Value b) { return compare(a, b) > 0; };
            mergeSort(values.data(), room.data(), values.size(), isAfter);
            return;
        }
        std::vector<Entry> entries, room(values.size());
        for (const Value value : values) {
            const Owned primitive(engine.toScalar(keep(value), true));
            entries.push_back({value, Owned(textOf(primitive))->asText()});
        }
        auto isAfter = [](const Entry& a, const Entry& b) {
            const bool isFirstLast = a.value.tag == Value::UNDEFINED;
            if (isFirstLast || b.value.tag == Value::UNDEFINED)
                return isFirstLast && b.value.tag != Value::UNDEFINED;
            return a.text.cmp(b.text) > 0;
        };
        mergeSort(entries.data(), room.data(), entries.size(), isAfter);
        for (size_t i = 0; i < entries.size(); ++i)
            values[i] = entries[i].value;
    }

    // The defined ones, each with a reference for the taker.
    template<typename Take> void take(Take take) const
    {
        for (size_t i = 0; i < values.size(); ++i) {
            if (values[i].tag != Value::UNDEFINED)
                take(static_cast<unsigned>(i), keep(values[i]));
        }
    }

private:
    struct Entry {
        Value value; // the list's
        String text;
    };

    double compare(Value a, Value b) noexcept
    {
        if (!engine.good())
            return 0;
        const Value pair[] = {a, b};
        const Owned answer(function->call(Value::object(engine.getGlobal()), pair, 2));
        return answer->isNumeric() || answer->tag == Value::BOOLEAN ? numberOf(answer)
                                                                    : convert(answer);
    }

    double convert(Value answer)
    {
        try {
            return numberOf(answer);
        } catch (...) {
            engine.setException();
            return 0;
        }
    }

    RealEngine& engine;
    Object* const function;
    std::vector<Value> values;
};

void sort(Arguments& a)
{
    const ObjectRef function(a.count() ? asScript(a.arg(0)).getObject() : nullptr);
    if (a.count() && !function) {
        a.engine->setError(ERR_NOTFUNCTION, a.arg(0).toString(), -1, false);
        return;
    }
    Object& self = *a.object();
    const unsigned count = getLength(self);
    Sorter sorter(a.realEngine(), function.get());
    forElements(self, 0, count, [&](unsigned, Value value) { sorter.add(value); });
    if (!a.engine->good()) // some are missing
        return;
    sorter.sort();
    if (count) {
        for (unsigned at = 0; at < sorter.count(); ++at)
            makePlace(self, at);
        self.deleteIndexProperties(0, count - 1);
        sorter.take([&](unsigned at, Value value) { self.writeElement(at, value); });
        setLength(self, count);
    }
    a.answer().setObject(&self);
}

void __120__(Arguments& a)
{
    bool& isV12 = WQContext::get().array12;
    if (a.code == CODE_PUT)
        isV12 = a.arg(0).getBool();
    else
        a.result->setBool(isV12);
}

constexpr PropEntry ROWS[] = {
    {"length", 0, PROPERTY, length, "number"},
    {"__120__", 0, PROPERTY | PROP_STATIC, __120__, "boolean"},
    {"Array", 1, CONSTRUCTOR, Array_ctor, "Array"},
    {"concat", 1, FUNCTION, concat, "Array,item:any"},
    {"join", 1, FUNCTION, join, "string,separator:string"},
    {"reverse", 0, FUNCTION, reverse, "Array"},
    {"slice", 0, FUNCTION, slice, "Array"},
    {"sort", 0, FUNCTION, sort, ""},
    {"pop", 0, FUNCTION, pop, "any"},
    {"push", 1, FUNCTION, push, "number,what:any"},
    {"splice", 0, FUNCTION, splice, "Array"},
    {"shift", 0, FUNCTION, shift, "any"},
    {"toString", 0, FUNCTION, toString, "string"},
    {"toLocaleString", 0, FUNCTION, join, "string"},
    {"unshift", 1, FUNCTION, unshift, "number,what:any"},
    {"toSource", 0, METHOD, toSource, "string"},
    {},
};

constexpr QuickEntry QUICK[] = {
    {"push", quickPush, true},
    {"join", quickJoin},
    {"pop", quickPop},
    {"shift", quickShift},
    {"unshift", quickUnshift, true},
    {},
};

} // namespace

jsArrayClass::jsArrayClass()
{
    registerProperties(0, ROWS, "Array");
    registerQuick(QUICK, "Array");
}

void jsArrayClass::fillArray(Object& array, const Array& values, bool isList)
{
    if (!isList && values.length() == 1 && values[0].tag() == TYPE_NUMBER) {
        array.setLength(Saturate<unsigned>(values[0].number()));
        return;
    }
    for (unsigned i = 0; i < values.length(); ++i) {
        WQVariant item(values[i]);
        array.getEngine()->deRefObject(item, true);
        array.writeElement(i, fromVariant(item));
    }
}

} // namespace QxScript
