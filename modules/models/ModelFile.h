// Writes the records of Model.h into a file and reads them from memory. A number of elements stands
// before each array, and everything begins at a multiple of eight bytes.
#pragma once

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <type_traits>
#include <unistd.h>
#include <vector>

constexpr size_t MODELFILE_ALIGNMENT = 8;

class ModelWriter
{
public:
    explicit ModelWriter(int file) : file(file) { buffer.reserve(2 * BUFFERSIZE); }

    template<class... Fields> void operator()(Fields&... fields) { (Put(fields), ...); }

    // Whether everything has arrived in the file.
    bool Finish()
    {
        Flush();
        return isGood;
    }

private:
    static constexpr size_t BUFFERSIZE = 1 << 16;

    template<class Element> void Put(std::span<const Element>& elements)
    {
        static_assert(std::is_trivially_copyable_v<Element>);
        PutCount(elements.size());
        PutBytes(elements.data(), elements.size_bytes());
    }
    void Put(std::string_view& text)
    {
        PutCount(text.size());
        PutBytes(text.data(), text.size());
    }
    template<class Record> void Put(std::vector<Record>& records)
    {
        PutCount(records.size());
        for (Record& record : records)
            Put(record);
    }
    template<class Value> void Put(Value& value)
    {
        if constexpr (requires { value.Pass(*this); })
            value.Pass(*this);
        else
            PutBytes(&value, sizeof value);
    }

    void PutCount(uint64_t count) { PutBytes(&count, sizeof count); }

    void PutBytes(const void* bytes, size_t size)
    {
        const auto* const first = static_cast<const char*>(bytes);
        if (size < BUFFERSIZE) {
            buffer.insert(buffer.end(), first, first + size);
        } else {
            Flush();
            Write(first, size);
        }
        buffer.resize(buffer.size() + -size % MODELFILE_ALIGNMENT);
        if (buffer.size() >= BUFFERSIZE)
            Flush();
    }

    void Flush()
    {
        Write(buffer.data(), buffer.size());
        buffer.clear();
    }

    void Write(const char* bytes, size_t size)
    {
        while (isGood && size) {
            const ssize_t written = write(file, bytes, size);
            if (written < 0 && errno == EINTR)
                continue;
            isGood = written > 0;
            bytes += written;
            size -= written;
        }
    }

    int file;
    bool isGood = true;
    std::vector<char> buffer;
};

class ModelReader
{
public:
    explicit ModelReader(std::span<const char> file) : rest(file) {}

    template<class... Fields> void operator()(Fields&... fields) { (Get(fields), ...); }

    // Whether all that was asked for was there; what was not is zero or empty.
    bool IsGood() const { return isGood; }

private:
    template<class Element> void Get(std::span<const Element>& elements)
    {
        static_assert(std::is_trivially_copyable_v<Element> &&
                      alignof(Element) <= MODELFILE_ALIGNMENT);
        const size_t count = GetCount(sizeof(Element));
        elements = {reinterpret_cast<const Element*>(GetBytes(count * sizeof(Element))), count};
    }
    void Get(std::string_view& text)
    {
        const size_t count = GetCount(1);
        text = {GetBytes(count), count};
    }
    template<class Record> void Get(std::vector<Record>& records)
    {
        records.resize(GetCount(MODELFILE_ALIGNMENT));
        for (Record& record : records)
            Get(record);
    }
    template<class Value> void Get(Value& value)
    {
        if constexpr (requires { value.Pass(*this); })
            value.Pass(*this);
        else if (const char* const bytes = GetBytes(sizeof value))
            memcpy(static_cast<void*>(&value), bytes, sizeof value);
    }

    // Elements of at least this size must fit into the rest of the file.
    size_t GetCount(size_t size)
    {
        uint64_t count = 0;
        Get(count);
        isGood = isGood && count <= rest.size() / size;
        return isGood ? count : 0;
    }

    const char* GetBytes(size_t size)
    {
        const size_t padded = size + -size % MODELFILE_ALIGNMENT;
        isGood = isGood && padded <= rest.size();
        if (!isGood)
            return nullptr;
        const char* const bytes = rest.data();
        rest = rest.subspan(padded);
        return bytes;
    }

    std::span<const char> rest;
    bool isGood = true;
};
