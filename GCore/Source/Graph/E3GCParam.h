// A typed property bag keyed by integer id: the custom values of every named object, and the
// arguments of Invoke. An id has one value of one type. Names of parameter ids stand with the
// classes that understand them.
#pragma once

#include "Graph/E3GCInterface.h"

#include <list>
#include <memory>
#include <unordered_map>

struct TParam;

// What a value of type e3_VALUE_BINARY points to: the bytes to store, or the room for them.
struct e3_BINARY {
    void* data = nullptr;
    int size = 0;
};

// Which types can be stored, and how they travel in an e3_WORD: E3Types.h. The three string types
// share one storage; text is copied out into buffers of e3_PARAM::TEXTSIZE characters.
class e3_PARAM : public e3_REFSOURCE
{
public:
    static constexpr int TEXTSIZE = 256;

    static e3_PARAM* Create(); // null when memory runs out

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override; // merges into the block

    // The record of an id. With create a record of another type is replaced by a new, empty one.
    virtual TParam* Search(int id, e3_VALUETYPE type, bool create);
    virtual void Delete(TParam* record); // frees a record that is in no list any more
    virtual bool SetValue(int id, e3_WORD value, e3_VALUETYPE type); // a null object deletes
    virtual e3_WORD GetValue(int id, e3_WORD value, e3_VALUETYPE type);
    virtual bool SetValueD(int id, const void* data, int size);
    virtual int GetValueD(int id, void* buffer, int size); // no buffer: the stored size
    virtual bool GetInfo(e3_STREAM* stream);               // a line of text for each value
    virtual void Clear();
    virtual bool DeleteValue(int id);
    virtual int GetCount();
    virtual bool Compare(e3_PARAM* other); // blocks with a GUID never compare equal

protected:
    ~e3_PARAM() override;

private:
    using RECORDS = std::list<TParam*>;
    using INDEX = std::unordered_map<int, RECORDS::iterator>;

    RECORDS::iterator Find(int id);
    void Remove(RECORDS::iterator place);

    RECORDS records;              // in the order in which they were made
    std::unique_ptr<INDEX> index; // of a long block, by id
};
