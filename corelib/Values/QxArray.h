// The array of Variants that carries argument lists and array values. Copies share their data until
// one of them changes. Elements that were never written are missing: they read as undefined, and
// take no memory where there are many of them. An array can also be a view of a caller's block.
#pragma once

#include "Base/QxInitTerm.h"
#include "Base/QxRoot.h"

namespace QxCore
{

struct ArrayData;
class String;
class Variant;

class Array : public Heap
{
public:
    Array();
    Array(const Array& other);

    // A view of the caller's block, which must outlive this array but not its copies. An owned
    // block is freed with delete[].
    Array(const Variant* block, int count, bool owns = false);
    ~Array();
    Array& operator=(const Array& other);
    void setStaticData(const Variant* block, int count, bool owns = false);

    unsigned length() const;
    const Variant& operator[](unsigned index) const; // valid until the next read of a missing one
    Variant& operator[](unsigned index);             // makes the element, and the array longer
    bool isDefined(unsigned index) const;            // whether it was written
    void setLength(unsigned length);               // a longer array ends with an undefined element
    void insertAt(unsigned index, unsigned count); // missing elements
    void removeAt(unsigned index, unsigned count);
    void deleteAt(unsigned index); // it becomes missing; the length stays

    // Equal elements at the same places; missing ones equal only missing ones.
    bool operator==(const Array& other) const;

    // The elements with commas between them. Arrays that hold themselves end as "[this]", and too
    // long ones say so.
    void toString(String& out) const;
    bool parse(const String& text, int mask); // appends the values of a text

    void unique();     // data of its own
    void makeUnique(); // and of every later copy as well

private:
    static void release(ArrayData* data);
    void share(ArrayData* other);
    void makeOwn();
    void copyData();

    ArrayData* data;
};

} // namespace QxCore
