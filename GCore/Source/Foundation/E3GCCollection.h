// The engine's list: a counted, growing array of pointers, for children, materials, file types and
// nearly everything else. It owns its items only when it has a freeItem function; otherwise whoever
// fills it agrees with its users on that.
#pragma once

#include "Graph/E3GCInterface.h"

class e3_COLLECTION : public e3_interface
{
public:
    // Null when there is no memory for limit items. A delta of 0 makes limit final.
    static e3_COLLECTION* Create(int limit = 32, int delta = 16);

    void DeleteThis() override;

    // An index out of range is reported; the answers are then null or false.
    virtual void* At(int index);
    virtual bool AtDelete(int index);
    virtual bool AtFree(int index);               // also frees the item; never reports
    virtual bool AtInsert(int index, void* item); // index may be count
    virtual bool AtPut(int index, void* item);
    virtual bool DeleteItem(void* item);
    virtual void DeleteAll();                // frees no item
    void DeleteRange(int first, int number); // frees no item either; the shorter side moves up
    virtual int IndexOf(void* item);         // -1 when absent
    virtual int Insert(void* item);          // at the end; the new index, or -1
    virtual void Swap(int a, int b);
    virtual bool IsIndexValid(int index);
    virtual void FreeAll();
    virtual bool FreeItem(void* item);

    // For lists of named objects.
    virtual void* GetByNameA(const char* name);
    virtual void* GetByNameW(const wchar_t* name);

    void (*freeItem)(void* item) = nullptr;
    int delta;
    int limit = 0;
    void** items = nullptr;
    int count = 0;

protected:
    e3_COLLECTION(int limit, int delta);
    ~e3_COLLECTION() override;

private:
    bool MakeRoom();

    void** room = nullptr; // what was allocated; items lie further on when some in front have gone
};

// The items of a list as what they are; no list has none. Items that are added on the way are
// visited, too. Whoever calls back somebody who may take items out walks a ChangingList instead.
//
//     for (FILETYPE* type : e3Each<FILETYPE>(api->fileTypes))
template<class T> class e3Each
{
public:
    explicit e3Each(const e3_COLLECTION* list) : list(list) {}

    struct End {
    };
    class Iterator
    {
    public:
        explicit Iterator(const e3_COLLECTION* list) : list(list) {}
        T* operator*() const { return static_cast<T*>(list->items[index]); }
        void operator++() { ++index; }
        bool operator!=(End) const { return list && index < list->count; }

    private:
        const e3_COLLECTION* list;
        int index = 0;
    };

    Iterator begin() const { return Iterator(list); }
    End end() const { return {}; }

private:
    const e3_COLLECTION* list;
};

// Kept in the order of a compare function, which answers below 0 for an item in front of the key.
class e3_SORTEDCOLLECTION : public e3_COLLECTION
{
public:
    using COMPARE = int (*)(void* item, void* key, e3_WORD parameter);

    static e3_SORTEDCOLLECTION* Create(COMPARE compare, int limit = 32, int delta = 16);

    int IndexOf(void* key) override;
    int Insert(void* item) override; // -1 for an equal item, unless duplicates are on

    // The first equal item, or where the key would go.
    virtual bool Search(void* key, int& position);
    virtual bool EnableDuplicates(bool on); // answers the previous setting

    COMPARE compare;
    e3_WORD parameter = 0; // the third argument of every compare

protected:
    explicit e3_SORTEDCOLLECTION(COMPARE compare);

private:
    bool duplicates = false;
};
