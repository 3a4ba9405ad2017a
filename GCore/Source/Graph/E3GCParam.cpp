#include "Graph/E3GCParam.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCGuid.h"
#include "Foundation/E3GCString.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCMatrix3d.h"

#include <algorithm>
#include <utility>
#include <variant>

namespace
{

using Binary = std::vector<uint8_t>;
using Object = e3_PTR<e3_interface>;
using Value = std::variant<uint32_t, float, double, POINT3D, POINT2D, MATRIX3D, e3_GUID, e3_STRING,
                           Binary, Object>;

// The type code of each alternative of Value. The other string types share that of e3_STRING.
constexpr e3_VALUETYPE TYPES[] = {
    e3_VALUE_INT,    e3_VALUE_FLOAT, e3_VALUE_DOUBLE, e3_VALUE_POINT3D, e3_VALUE_POINT2D,
    e3_VALUE_MATRIX, e3_VALUE_GUID,  e3_VALUE_STRING, e3_VALUE_BINARY,  e3_VALUE_OBJECT,
};
static_assert(std::size(TYPES) == std::variant_size_v<Value>);

// Makes an empty value of the type; false when it can't be stored.
template<size_t... I> bool MakeEmpty(Value& value, e3_VALUETYPE type, std::index_sequence<I...>)
{
    return ((TYPES[I] == type && (value.emplace<I>(), true)) || ...);
}

bool MakeEmpty(Value& value, e3_VALUETYPE type)
{
    return MakeEmpty(value, type, std::make_index_sequence<std::size(TYPES)>());
}

constexpr uint16_t CHUNK_OBJECT = 0x1001;
constexpr size_t LONG = 16; // values from which on an index is quicker than a search

bool Assign(Binary& stored, const void* data, int size)
{
    const auto* bytes = static_cast<const uint8_t*>(data);
    if (size < 0 || (size && !bytes))
        return false;
    stored.assign(bytes, bytes + size);
    return true;
}

// Answers the number of bytes; without room, of those that there are.
int Copy(const Binary& stored, void* room, int size)
{
    const int count = static_cast<int>(stored.size());
    if (!room || size == 0)
        return count;
    size = std::clamp(size, 0, count);
    std::copy_n(stored.begin(), size, static_cast<uint8_t*>(room));
    return size;
}

// Store a caller's value word, as E3Types.h describes it.
template<class T> bool Put(T& stored, e3_WORD value, e3_VALUETYPE)
{
    stored = *reinterpret_cast<const T*>(value);
    return true;
}

bool Put(uint32_t& stored, e3_WORD value, e3_VALUETYPE)
{
    stored = static_cast<uint32_t>(value);
    return true;
}

bool Put(e3_STRING& stored, e3_WORD value, e3_VALUETYPE type)
{
    if (type == e3_VALUE_STRINGA)
        return stored.Set(reinterpret_cast<const char*>(value));
    if (type == e3_VALUE_STRINGW)
        return stored.Set(reinterpret_cast<const wchar_t*>(value));
    return stored.Set(*reinterpret_cast<const e3_STRING*>(value));
}

bool Put(Binary& stored, e3_WORD value, e3_VALUETYPE)
{
    const auto* block = reinterpret_cast<const e3_BINARY*>(value);
    return Assign(stored, block->data, block->size);
}

bool Put(Object& stored, e3_WORD value, e3_VALUETYPE)
{
    auto* object = reinterpret_cast<e3_interface*>(value);
    object->AddRef();
    stored.reset(object);
    return true;
}

// Hand a stored value out through the caller's value word.
template<class T> e3_WORD Take(const T& stored, e3_WORD value, e3_VALUETYPE)
{
    *reinterpret_cast<T*>(value) = stored;
    return 1;
}

e3_WORD Take(uint32_t stored, e3_WORD, e3_VALUETYPE) { return stored; }

e3_WORD Take(float stored, e3_WORD value, e3_VALUETYPE type)
{
    if (type == e3_VALUE_DOUBLE)
        *reinterpret_cast<double*>(value) = stored;
    else
        *reinterpret_cast<float*>(value) = stored;
    return 1;
}

e3_WORD Take(const e3_STRING& stored, e3_WORD value, e3_VALUETYPE type)
{
    if (type == e3_VALUE_STRINGA)
        stored.Get(reinterpret_cast<char*>(value), e3_PARAM::TEXTSIZE);
    else if (type == e3_VALUE_STRINGW)
        stored.Get(reinterpret_cast<wchar_t*>(value), e3_PARAM::TEXTSIZE);
    else
        reinterpret_cast<e3_STRING*>(value)->Set(stored);
    return 1;
}

e3_WORD Take(const Binary& stored, e3_WORD value, e3_VALUETYPE)
{
    const auto* block = reinterpret_cast<const e3_BINARY*>(value);
    return Copy(stored, block->data, block->size);
}

e3_WORD Take(const Object& stored, e3_WORD, e3_VALUETYPE)
{
    return reinterpret_cast<e3_WORD>(stored.get());
}

bool Equal(const MATRIX3D& a, const MATRIX3D& b) { return a.Equal(b, 1e-6f); }
bool Equal(const e3_STRING& a, const e3_STRING& b) { return a.Compare(b) == 0; }
bool Equal(const e3_GUID&, const e3_GUID&) { return false; }
template<class T> bool Equal(const T& a, const T& b) { return a == b; }

// The stream forms.
void Write(uint32_t v, e3_STREAM* stream) { stream->WriteLong(v); }
void Write(float v, e3_STREAM* stream) { stream->_WriteData(&v, 1, sizeof v); }
void Write(double v, e3_STREAM* stream) { stream->_WriteData(&v, 1, sizeof v); }
void Write(const POINT3D& v, e3_STREAM* stream) { stream->_WriteData(&v, 3, 4); }
void Write(const POINT2D& v, e3_STREAM* stream) { stream->_WriteData(&v, 2, 4); }
void Write(const MATRIX3D& v, e3_STREAM* stream) { v.Save(stream, 0, true); }
void Write(const e3_GUID& v, e3_STREAM* stream) { v.Save(stream, 0); }
void Write(const e3_STRING& v, e3_STREAM* stream) { v.Save(stream, 0); }

void Write(const Binary& v, e3_STREAM* stream)
{
    stream->WriteLong(static_cast<uint32_t>(v.size()));
    if (!v.empty())
        stream->Write(v.data(), static_cast<int>(v.size()));
}

template<class T> E3RESULT Store(const T& v, e3_STREAM* stream, e3_CONTEXT*)
{
    return Write(v, stream), 1;
}

E3RESULT Store(const Object& v, e3_STREAM* stream, e3_CONTEXT* context)
{
    if (auto* source = dynamic_cast<e3_REFSOURCE*>(v.get()))
        return stream->Put(source, context, CHUNK_OBJECT);
    e3ASSERT("the object can't be saved");
    stream->NewChunk(0); // readers skip it
    stream->CloseChunk();
    return 1;
}

// False when the stream holds less than the value claims.
bool Read(uint32_t& v, e3_STREAM* stream, e3_CONTEXT*) { return v = stream->ReadLong(), true; }
bool Read(float& v, e3_STREAM* stream, e3_CONTEXT*) { return stream->_ReadData(&v, 1, sizeof v); }
bool Read(double& v, e3_STREAM* stream, e3_CONTEXT*) { return stream->_ReadData(&v, 1, sizeof v); }
bool Read(POINT3D& v, e3_STREAM* stream, e3_CONTEXT*) { return stream->_ReadData(&v, 3, 4); }
bool Read(POINT2D& v, e3_STREAM* stream, e3_CONTEXT*) { return stream->_ReadData(&v, 2, 4); }
bool Read(MATRIX3D& v, e3_STREAM* stream, e3_CONTEXT*) { return v.Load(stream); }
bool Read(e3_GUID& v, e3_STREAM* stream, e3_CONTEXT*) { return v.Load(stream); }
bool Read(e3_STRING& v, e3_STREAM* stream, e3_CONTEXT*) { return v.Load(stream); }

bool Read(Binary& v, e3_STREAM* stream, e3_CONTEXT*)
{
    const uint32_t size = stream->ReadLong();
    if (int64_t(size) > int64_t(stream->GetSize()) - stream->GetPos())
        return false;
    v.resize(size);
    return !size || stream->Read(v.data(), static_cast<int>(size)) == static_cast<int>(size);
}

bool Read(Object& v, e3_STREAM* stream, e3_CONTEXT* context)
{
    if (stream->OpenChunk(nullptr) == CHUNK_OBJECT)
        v = e3GetReference<e3_REFSOURCE>(stream, context);
    return stream->CloseChunk();
}

// Whether another record can follow: inside a chunk up to its end, else up to that of the stream.
bool HasData(e3_STREAM* stream)
{
    return stream->GetCurrentChunkSize() < 0 ? !stream->GetStatus() && !stream->IsEOF()
                                             : stream->CanReadChunk();
}

} // namespace

struct TParam {
    int id;
    Value value;

    e3_VALUETYPE Type() const { return TYPES[value.index()]; }
};

e3_PARAM::~e3_PARAM() { e3_PARAM::Clear(); }

e3_PARAM* e3_PARAM::Create() { return new (std::nothrow) e3_PARAM; }

void e3_PARAM::DeleteThis() { delete this; }

const char* e3_PARAM::GetInterfaceName() { return "e3_param"; }

TParam* e3_PARAM::Search(int id, e3_VALUETYPE type, bool create)
{
    if (type == e3_VALUE_STRINGA || type == e3_VALUE_STRINGW)
        type = e3_VALUE_STRING;
    if (const auto place = Find(id); place != records.end()) {
        TParam* record = *place;
        if (type == record->Type() || type == e3_VALUE_ANY || type == e3_VALUE_BOOL)
            return record;
        if (!create)
            return record->Type() == e3_VALUE_FLOAT && type == e3_VALUE_DOUBLE ? record : nullptr;
        Remove(place);
    }
    Value value;
    if (!create || !MakeEmpty(value, type))
        return nullptr;
    auto* record = new (std::nothrow) TParam{id, std::move(value)};
    if (!record)
        return nullptr;
    const auto place = records.insert(records.end(), record);
    if (index) {
        index->emplace(id, place);
    } else if (records.size() > LONG) {
        index = std::make_unique<INDEX>();
        for (auto each = records.begin(); each != records.end(); ++each)
            index->emplace((*each)->id, each);
    }
    return record;
}

e3_PARAM::RECORDS::iterator e3_PARAM::Find(int id)
{
    if (!index)
        return std::find_if(records.begin(), records.end(),
                            [id](TParam* r) { return r->id == id; });
    const auto found = index->find(id);
    return found == index->end() ? records.end() : found->second;
}

void e3_PARAM::Remove(RECORDS::iterator place)
{
    TParam* record = *place;
    if (index)
        index->erase(record->id);
    records.erase(place);
    Delete(record);
}

void e3_PARAM::Delete(TParam* record) { delete record; }

bool e3_PARAM::SetValue(int id, e3_WORD value, e3_VALUETYPE type)
{
    if (type == e3_VALUE_ANY || type == e3_VALUE_BOOL)
        return false;
    if (type == e3_VALUE_OBJECT && !value) {
        DeleteValue(id);
        return true;
    }
    TParam* record = Search(id, type, true);
    return record &&
           std::visit([=](auto& stored) { return ::Put(stored, value, type); }, record->value);
}

e3_WORD e3_PARAM::GetValue(int id, e3_WORD value, e3_VALUETYPE type)
{
    if (type == e3_VALUE_ANY || type == e3_VALUE_BOOL)
        return 0;
    if (TParam* record = Search(id, type, false))
        return std::visit([=](auto& stored) { return Take(stored, value, type); }, record->value);
    return type == e3_VALUE_INT || type == e3_VALUE_OBJECT ? value : 0;
}

bool e3_PARAM::SetValueD(int id, const void* data, int size)
{
    TParam* record = Search(id, e3_VALUE_BINARY, true);
    return record && Assign(std::get<Binary>(record->value), data, size);
}

int e3_PARAM::GetValueD(int id, void* buffer, int size)
{
    TParam* record = Search(id, e3_VALUE_BINARY, false);
    return record ? Copy(std::get<Binary>(record->value), buffer, size) : 0;
}

void e3_PARAM::Clear()
{
    index.reset();
    for (TParam* record : std::exchange(records, {}))
        Delete(record);
}

bool e3_PARAM::DeleteValue(int id)
{
    const auto place = Find(id);
    if (place == records.end())
        return false;
    Remove(place);
    return true;
}

int e3_PARAM::GetCount() { return static_cast<int>(records.size()); }

bool e3_PARAM::Compare(e3_PARAM* other)
{
    if (GetCount() != other->GetCount())
        return false;
    return std::all_of(records.begin(), records.end(), [other](TParam* record) {
        TParam* match = other->Search(record->id, record->Type(), false);
        return match && match->Type() == record->Type() &&
               std::visit(
                   [match](auto& value) {
                       return Equal(value, std::get<std::decay_t<decltype(value)>>(match->value));
                   },
                   record->value);
    });
}

E3RESULT e3_PARAM::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->WriteLong(static_cast<uint32_t>(records.size()));
    for (TParam* record : records) {
        stream->WriteLong(record->id);
        stream->WriteWord(static_cast<uint16_t>(record->Type()));
        const E3RESULT result =
            std::visit([=](auto& value) { return Store(value, stream, context); }, record->value);
        if (result < 0)
            return result;
    }
    return 1;
}

E3RESULT e3_PARAM::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    for (uint32_t count = stream->ReadLong(); count && HasData(stream); --count) {
        const int id = static_cast<int>(stream->ReadLong());
        const auto type = static_cast<e3_VALUETYPE>(stream->ReadWord());
        Value value;
        if (type == e3_VALUE_FLOAT4) { // can't be stored
            float unused[4];
            stream->_ReadData(unused, 4, sizeof(float));
        } else if (MakeEmpty(value, type)) {
            if (!std::visit([=](auto& v) { return Read(v, stream, context); }, value))
                return E3_FAILED;
            const Object* object = std::get_if<Object>(&value);
            if (object && !*object)
                DeleteValue(id);
            else if (TParam* record = Search(id, type, true))
                record->value = std::move(value);
        }
    }
    return 1;
}

bool e3_PARAM::GetInfo(e3_STREAM* stream)
{
    for (TParam* record : records) {
        wchar_t name[TEXTSIZE / 2], line[TEXTSIZE / 2];
        if (!api->GetPropNameW(record->id, name, std::size(name)))
            e3sprintf(name, std::size(name), L"%d", record->id);
        const auto print = [&](const wchar_t* format, auto... values) {
            e3sprintf(line, std::size(line), format, name, values...);
        };
        const Value& value = record->value;
        switch (record->Type()) {
        case e3_VALUE_INT:
            print(L"%s\tint\t%d", std::get<uint32_t>(value));
            break;
        case e3_VALUE_FLOAT:
            print(L"%s\tfloat\t%g", std::get<float>(value));
            break;
        case e3_VALUE_DOUBLE:
            print(L"%s\tdouble\t%g", std::get<double>(value));
            break;
        case e3_VALUE_POINT3D: {
            const POINT3D& p = std::get<POINT3D>(value);
            print(L"%s\tPOINT3D\t%g,%g,%g", p.x, p.y, p.z);
            break;
        }
        case e3_VALUE_POINT2D: {
            const POINT2D& p = std::get<POINT2D>(value);
            print(L"%s\tPOINT2D\t%g,%g", p.x, p.y);
            break;
        }
        case e3_VALUE_MATRIX:
            print(L"%s\tMATRIX3D\t----");
            break;
        case e3_VALUE_GUID: {
            char text[64];
            std::get<e3_GUID>(value).ToStr(text);
            print(L"%s\tGUID\t%hs", text);
            break;
        }
        case e3_VALUE_BINARY:
            print(L"%s\tbinary : size %d", static_cast<int>(std::get<Binary>(value).size()));
            break;
        default:
            print(L"%s\t%d", record->Type());
        }
        stream->WriteLnW(line);
    }
    return true;
}
